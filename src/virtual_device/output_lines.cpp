/*
 * Puts the output lines of a camera to one of three uses, which are pulses, the flash or a level
 * of their own, and reads back from the camera which use they have. Mode, source and inverter
 * belong to the line that LineSelector points to, so a line is selected before these are read or
 * set. SetFlash, SetDirections and the end of pulses in LeadPulses go through SetWithoutPulses,
 * which chooses between flash and own level by what m_flash and m_lines remember. The public
 * methods hold m_mutex throughout, as they share the camera's selectors as well as these fields.
 */
#include "virtual_device/output_lines.h"

#include "virtual_device/message_bytes.h"

#include <stdexcept>
#include <utility>

namespace virtual_device::zent {

using namespace messages;

namespace {

constexpr int kFlashLine = 1;

bool IsOutput(const NodeMap& features) // or can't be anything else
{
    const auto mode = features.FindNodeAs<EnumerationNode>("LineMode");
    return !mode.IsReadable() || mode.Value() == "Output";
}

bool CarriesPulses(const NodeMap& features)
{
    // An input may still have PWM0 as its source. It doesn't count here, so SetDirections gives it
    // a new source when it turns into an output.
    return IsOutput(features) && FollowsPwm(features);
}

bool HasUserOutputs(const NodeMap& features)
{
    return features.HasNodes("UserOutputSelector", "UserOutputValue");
}

}

bool IsExposureSource(const std::string& source)
{
    return source == "ExposureActive" || source == "FlashActive";
}

bool FollowsPwm(const NodeMap& features)
{
    return ReadIfReadable<EnumerationNode>(features, "LineSource") == "PWM0";
}

FlashMode ReadFlashMode(const NodeMap& features)
{
    const std::string source = ReadIfReadable<EnumerationNode>(features, "LineSource").value_or("");
    const bool inverted = ReadIfReadable<BooleanNode>(features, "LineInverter").value_or(false);
    if (IsExposureSource(source))
        return inverted ? FlashMode::LowWhileExposing : FlashMode::HighWhileExposing;
    // Only the user output of the flash line counts as a constant flash. Another source, PWM0
    // among them, reads as Off.
    if (source != Numbered("UserOutput", kFlashLine))
        return FlashMode::Off;
    const bool high = !HasUserOutputs(features) || GetUserOutput(features, kFlashLine);
    // The inverter flips the level: a high user output with the inverter on gives true != true, so
    // Low, and a low one gives High.
    return high != inverted ? FlashMode::High : FlashMode::Low;
}

void MakeInput(const NodeMap& features)
{
    const auto mode = features.FindNodeAs<EnumerationNode>("LineMode");
    // A line that is an input already keeps its inverter, which then isn't left over from an
    // output.
    if (!mode.IsReadable() || mode.Value() == "Input")
        return;
    mode.SetCurrentEntry("Input");
    TrySetBoolean(features, "LineInverter", false); // it was the output's
}

void SetUserOutput(const NodeMap& features, int number, bool high)
{
    // UserOutputValue belongs to the output that the selector points to, so the selector is
    // written first. It stays there afterwards.
    SetEnumerationEntry(features, "UserOutputSelector", Numbered("UserOutput", number));
    features.FindNodeAs<BooleanNode>("UserOutputValue").SetValue(high);
}

bool GetUserOutput(const NodeMap& features, int number)
{
    SetEnumerationEntry(features, "UserOutputSelector", Numbered("UserOutput", number));
    return features.FindNodeAs<BooleanNode>("UserOutputValue").Value();
}

// ---- One line

bool OutputLines::Select(int line) const
{
    return TrySetEnumerationEntry(m_features, "LineSelector", Numbered("Line", line));
}

// Of the selected line. The level comes first, so that none is seen that nobody wants.
void OutputLines::Set(int line, const Output& output) const
{
    if (output.level && HasUserOutputs(m_features))
        SetUserOutput(m_features, line, *output.level);
    if (!IsOutput(m_features))
        SetEnumerationEntry(m_features, "LineMode", "Output");
    // These two are only tried and their results dropped. Who depends on the source has to read it
    // back, as LeadPulses does.
    TrySetEnumerationEntry(m_features, "LineSource", output.source);
    TrySetBoolean(m_features, "LineInverter", output.inverted);
}

std::optional<OutputLines::Output> OutputLines::ForFlash(int line, FlashMode mode) const
{
    const auto source = FindIfPresent<EnumerationNode>(m_features, "LineSource");
    const char* const exposure = source && source->HasEntry("FlashActive") ? "FlashActive" : "ExposureActive";
    switch (mode) {
    case FlashMode::LowWhileExposing:
    case FlashMode::LowWhileExposing2:
        return Output{.source = exposure, .inverted = true};
    case FlashMode::HighWhileExposing:
    case FlashMode::HighWhileExposing2:
        return Output{.source = exposure};
    case FlashMode::High:
    case FlashMode::Low:
        // The inverter stays off, so that the level of the user output is also that of the line.
        return Output{.source = Numbered("UserOutput", line), .level = mode == FlashMode::High};
    default:
        return std::nullopt;
    }
}

void OutputLines::SetWithoutPulses(int line)
{
    Line& wanted = m_lines[line - kFlashLine];
    if (wanted.flashes && m_flash != FlashMode::Off) {
        const auto output = ForFlash(line, m_flash);
        if (!output)
            return;
        // Only the first level is put aside, as a later call would read the flash's own. A low pin
        // under FlashMode::High keeps false here; a change to FlashMode::Low leaves that alone,
        // and the end of the flash sets the pin low again.
        if (output->level && !wanted.ownLevel && HasUserOutputs(m_features))
            wanted.ownLevel = GetUserOutput(m_features, line);
        Set(line, *output);
    } else if (line == kFlashLine) {
        Set(line, {.source = "Off"});
    } else {
        // Without a level put aside, Set leaves the user output as it is. After the reset,
        // SetLevels writes to the camera again.
        Set(line, {.source = Numbered("UserOutput", line), .level = wanted.ownLevel});
        wanted.ownLevel.reset();
    }
}

// ---- What the lines are used for

NtStatus OutputLines::SetFlash(FlashMode mode, uint32_t pins)
{
    const std::lock_guard lock(m_mutex);
    m_flash = mode;
    const uint32_t followers = mode == FlashMode::Off ? 0 : pins;
    return ForLinesFrom(kFlashLine, [&](int line) {
        Line& wanted = m_lines[line - kFlashLine];
        // The flash line counts as flashing even with Off, so that SetWithoutPulses gets to switch
        // its source off. For the pins, a value of 2 means that Line3 follows and Line2 doesn't.
        const bool flashes = line == kFlashLine || (followers >> (line - kFirstGeneralLine) & 1);
        // Noted before the return below, so that a line with pulses now gets the right use from
        // LeadPulses when they end.
        const bool flashed = std::exchange(wanted.flashes, flashes);
        if ((!flashes && !flashed) || !Select(line) || CarriesPulses(m_features))
            return;
        if (flashes || IsOutput(m_features)) // one that has stopped may be an input by now
            SetWithoutPulses(line);
    });
}

NtStatus OutputLines::SetDirections(uint32_t outputs)
{
    const std::lock_guard lock(m_mutex);
    return ForGeneralLines([&](int line, int bit) {
        SetEnumerationEntry(m_features, "LineSelector", Numbered("Line", line));
        if (!(outputs >> bit & 1))
            MakeInput(m_features);
        else if (!CarriesPulses(m_features))
            SetWithoutPulses(line);
    });
}

NtStatus OutputLines::SetLevels(uint32_t pins, uint32_t levels)
{
    const std::lock_guard lock(m_mutex);
    return ForGeneralLines([&](int line, int bit) {
        if (!(pins >> bit & 1))
            return;
        const bool high = levels >> bit & 1;
        // While the flash holds the user output, a new level only replaces the one put aside, or
        // it would change the flash.
        if (auto& waiting = m_lines[line - kFlashLine].ownLevel)
            waiting = high;
        else
            SetUserOutput(m_features, line, high);
    });
}

OutputLines::Uses OutputLines::Ask()
{
    const std::lock_guard lock(m_mutex);
    Uses uses;
    if (!m_features.HasNodes("LineSelector", "LineMode"))
        return uses;
    if (Select(kFlashLine)) {
        uses.flash = ReadFlashMode(m_features);
        // With pulses on it, this line has just read as Off, which is why a pin may tell the mode
        // below.
        uses.pulses = FollowsPwm(m_features) ? kFlashOutput : 0;
    }
    ForGeneralLines([&](int line, int bit) {
        if (!Select(line) || !IsOutput(m_features))
            return;
        const uint32_t pin = 1u << bit;
        uses.outputs |= pin;
        uses.pulses |= FollowsPwm(m_features) ? pin : 0;
        if (IsExposureSource(ReadIfReadable<EnumerationNode>(m_features, "LineSource").value_or(""))) {
            uses.flashPins |= pin;
            if (uses.pulses & kFlashOutput) // only the pins still tell the flash
                uses.flash = ReadFlashMode(m_features);
        }
        if (HasUserOutputs(m_features) && GetUserOutput(m_features, line))
            uses.levels |= pin;
    });
    return uses;
}

void OutputLines::LeadPulses(uint32_t outputs)
{
    const std::lock_guard lock(m_mutex);
    for (int line = kFlashLine; line < kLines; ++line) {
        const uint32_t bit = line == kFlashLine ? kFlashOutput : 1u << (line - kFirstGeneralLine);
        const bool exists = Select(line);
        if (outputs & bit) {
            if (exists)
                Set(line, {.source = "PWM0"});
            // Set doesn't tell whether the camera took the source, so it is read back. Lines
            // before this one keep what they have been given when this throws.
            if (!exists || !FollowsPwm(m_features))
                throw std::runtime_error("No pulses for " + Numbered("Line", line));
        } else if (exists && CarriesPulses(m_features)) {
            SetWithoutPulses(line);
        }
    }
}

}
