// Gain and black level. The C interface counts gains from 0 to 100 and the black level from 0 to 255,
// whatever range the camera has.
#include "virtual_device/sensor.h"

#include "camera/parameter_record.h"
#include "camera/truncate.h"

#include <algorithm>

using camera::kKeep;
using camera::ToU32;

namespace virtual_device::zent {
namespace {

// Translates between the C interface's whole numbers and the range of the camera's float nodes, by
// way of a share from 0 to 1. Gains lie behind GainSelector, so SelectGain has to run before the
// Gain node's value or limits are used, and it leaves the selector where it put it. AskForLevels
// reads the starting values into m_state and the parameter record; GetDefaultGains and
// GetBlackLevelMode later answer from that state. The ranges that GetHardwareGain needs are kept
// in m_gainRanges.
constexpr int32_t kHighestGain = 100, kHighestLevel = 255;
// Matters because the fraction is cut off: 0.29 * 100 is 28.999999999999996 in a double and would
// come back as 28 instead of 29.
constexpr double kTolerance = 1e-6; // a step that was set is read a little lower

// The reverse of ShareOf. In a range from 2 to 10 a share of 0.25 gives 4. The share isn't limited
// here, so callers clamp it before.
double FromShare(const FloatNode& node, double share)
{
    const double minimum = node.Minimum();
    return minimum + (node.Maximum() - minimum) * share;
}

// Where its value lies in its range, from 0 to 1; 0 when there is no range.
double ShareOf(const FloatNode& node)
{
    const double minimum = node.Minimum(), range = node.Maximum() - minimum;
    // The test keeps a node whose limits are equal from causing a division by zero.
    return range > 0 ? std::clamp((node.Value() - minimum) / range, 0.0, 1.0) : 0;
}

}

// ---- Gain

bool Sensor::SelectGain(Channel channel) const
{
    // Channel is the index of the row. The same order is used for the arrays of gains and pointers
    // below.
    static constexpr const char* kNames[][3] = {{"AnalogAll", "DigitalAll", "All"},
                                                {"AnalogRed", "DigitalRed", "Red"},
                                                {"AnalogGreen", "DigitalGreen", "Green"},
                                                {"AnalogBlue", "DigitalBlue", "Blue"}};
    const EnumerationNode selector = Needed<EnumerationNode>("GainSelector");
    // Goes through the camera's entries, not the names above, so if it has both an analog and a
    // digital gain, the one it lists first is used.
    for (const EnumerationEntryNode& entry : selector.Entries()) {
        const std::string name = entry.SymbolicValue();
        if (std::ranges::count(kNames[channel], name)) {
            selector.SetCurrentEntry(name);
            return true;
        }
    }
    // No entry fits. The selector then still stands at whatever it was, so callers must not use
    // the Gain node for this channel.
    return false;
}

uint32_t Sensor::AskForGain(Channel channel) const
{
    // Stays kKeep if anything fails, such as while the sequencer is on. A channel that the camera
    // doesn't have gives 0 instead, so the two cases can be told apart.
    uint32_t gain = kKeep;
    Answer([&] {
        Require(!IsOn("SequencerMode"), kFailure);
        gain =
            SelectGain(channel) ? ToU32(ShareOf(Needed<FloatNode>("Gain")) * kHighestGain + kTolerance) : 0;
    });
    return gain;
}

int Sensor::SetHardwareGain(uint32_t* master, uint32_t* red, uint32_t* green, uint32_t* blue, uint32_t)
{
    return Answer([&] {
        Require(!IsOn("SequencerMode"), kFailure);
        // Asked before the loop, so that a camera without a readable selector answers
        // kNotSupported and not a plain failure.
        Require(ReadIfReadable<EnumerationNode>(Features(), "GainSelector").has_value(), kNotSupported);
        uint32_t* const gains[] = {master, red, green, blue};
        for (const Channel channel : {Master, Red, Green, Blue}) {
            uint32_t& gain = *gains[channel];
            // The order counts: SelectGain changes the selector and runs only for a channel that
            // is really to be set.
            if (gain == kKeep || (channel != Master && !m_state.color) || !SelectGain(channel))
                continue;
            // A value of 250 becomes 100. One above INT32_MAX turns negative in the cast and
            // becomes 0. The caller gets the limited value back through the reference.
            const int32_t wanted = std::clamp(static_cast<int32_t>(gain), 0, kHighestGain);
            gain = static_cast<uint32_t>(wanted);
            const FloatNode node = Needed<FloatNode>("Gain");
            // The limits are read after the selection, since they may differ between channels.
            node.SetValue(FromShare(node, static_cast<double>(wanted) / kHighestGain));
        }
    });
}

std::array<Sensor::GainRange, 4> Sensor::AskForGainRanges() const
{
    // One node serves all channels: what it tells depends on the selector, which the loop moves
    // on.
    const FloatNode node = Needed<FloatNode>("Gain");
    std::array<GainRange, 4> ranges;
    for (const Channel channel : {Master, Red, Green, Blue}) {
        if (channel != Master && !m_state.color)
            continue;
        // Here a missing channel is a failure, unlike in SetHardwareGain, which skips it.
        Require(SelectGain(channel), kFailure);
        ranges[channel] = {node.Minimum(), node.Maximum()};
    }
    return ranges;
}

// The device layer asks for all gains from 0 up, which would be thousands of requests to the camera.
int Sensor::GetHardwareGain(uint32_t gain, uint32_t* master, uint32_t* red, uint32_t* green, uint32_t* blue)
{
    return Answer([&] {
        // A gain of 0 starts a new pass, so the ranges are asked for again then. The other gains
        // use the stored ones.
        if (gain == 0 || !m_gainRanges)
            m_gainRanges = AskForGainRanges();
        uint32_t* const factors[] = {master, red, green, blue};
        for (const Channel channel : {Master, Red, Green, Blue}) {
            const auto [minimum, maximum] = (*m_gainRanges)[channel];
            // The result is in hundredths: with a range from 1 to 4, a gain of 50 gives (1 + 3 *
            // 0.5) * 100 = 250.
            const double share = static_cast<double>(gain) / kHighestGain;
            *factors[channel] = ToU32((minimum + (maximum - minimum) * share) * 100);
        }
    });
}

// The gains are those that the camera had. Without the usual filter the colour correction's own gains don't
// fit it, which kNoIrFilter tells.
int Sensor::GetDefaultGains(uint32_t* master, uint32_t* red, uint32_t* green, uint32_t* blue)
{
    *master = m_state.gains[Master];
    *red = m_state.gains[Red];
    *green = m_state.gains[Green];
    *blue = m_state.gains[Blue];
    // A camera that doesn't name its filter, or fails to answer, counts as having the usual one.
    bool isUsual = true;
    Answer([&] {
        const auto filter = ReadIfReadable<EnumerationNode>(Features(), "DeviceOpticalFilterType");
        isUsual = !filter || filter == "HQ" || filter == "DL" || filter == "GL";
    });
    return isUsual ? kSuccess : kNoIrFilter;
}

// ---- Black level

int Sensor::SetBlackLevel(uint32_t automatic, uint32_t offset, uint32_t)
{
    return Answer([&] {
        if (!Features().HasNode("BlackLevelSelector"))
            return;
        if (const auto level = FindIfPresent<FloatNode>(Features(), "BlackLevel")) {
            // An offset of 51 becomes a share of 51 / 255 = 0.2 of the camera's range. One above
            // INT32_MAX turns negative in the cast and is set as 0.
            const int32_t wanted = std::clamp(static_cast<int32_t>(offset), 0, kHighestLevel);
            WriteStopped(*level, [&] {
                // Asked inside WriteStopped, because whether a node can be written may depend on
                // whether images are being taken.
                if (level->IsWritable())
                    level->SetValue(FromShare(*level, static_cast<double>(wanted) / kHighestLevel));
            });
        }
        if (const auto mode = FindIfPresent<EnumerationNode>(Features(), "BlackLevelAuto")) {
            // The automatic mode that is chosen depends on the offset as it was passed in. Any
            // value of automatic other than 1 switches it off.
            const char* const running = offset == 0 ? "Continuous" : "ContinuousWithOffset";
            WriteStopped(*mode, [&] {
                if (mode->IsWritable())
                    mode->SetCurrentEntry(automatic == 1 ? running : "Off");
            });
        }
    });
}

int Sensor::GetBlackLevelMode(uint32_t* automatic, uint32_t* offset)
{
    *automatic = 0;
    *offset = m_state.blackLevel;
    // A failure leaves automatic at 0, and the offset is the one that AskForLevels stored, so both
    // outputs are set in any case.
    Answer([&] {
        const auto mode = FindIfPresent<EnumerationNode>(Features(), "BlackLevelAuto");
        *automatic = mode && mode->IsWritable() && mode->Value() != "Off";
    });
    return kSuccess;
}

int Sensor::GetBlackLevelCaps(uint32_t* bits)
{
    *bits = 0;
    Answer([&] {
        if (!Features().HasNode("BlackLevelSelector"))
            return;
        // The two bits are independent: a camera may let its level be changed without having an
        // automatic mode, and the other way round.
        if (Features().HasNode("BlackLevel"))
            *bits |= kBlackLevelCanChange;
        const auto mode = FindIfPresent<EnumerationNode>(Features(), "BlackLevelAuto");
        if (mode && mode->IsReadable())
            *bits |= kBlackLevelModeCanChange;
    });
    return kSuccess;
}

// ---- What there was at the start

void Sensor::AskForLevels(CameraParameterRecord& record)
{
    using Record = CameraParameterRecord;
    if (const auto level = FindIfPresent<FloatNode>(Features(), "BlackLevel"); level && level->IsReadable()) {
        // Has to be stored before GetBlackLevelMode is called, which hands out this very value as
        // the offset.
        m_state.blackLevel = ToU32(ShareOf(*level) * kHighestLevel + kTolerance);
        uint32_t automatic = 0, offset = 0;
        GetBlackLevelMode(&automatic, &offset);
        Provide(record, &Record::BlackLevelMode, static_cast<uint8_t>(automatic));
        Provide(record, &Record::BlackLevelOffset, static_cast<int32_t>(offset));
    }
    constexpr uint16_t Record::*kGains[] = {&Record::MasterGain, &Record::RedGain, &Record::GreenGain,
                                            &Record::BlueGain};
    for (const Channel channel : {Master, Red, Green, Blue}) {
        // The state takes the answer even if it is kKeep, while the record gets just the gains
        // that could be read. Those lie between 0 and 100 and fit into 16 bits.
        const uint32_t gain = m_state.gains[channel] = AskForGain(channel);
        if (gain != kKeep)
            Provide(record, kGains[channel], static_cast<uint16_t>(gain));
    }
}

}
