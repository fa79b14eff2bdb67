// What the device layer orders: levels and directions of lines, filters, counters, pulses.
#include "virtual_device/camera_messages.h"

#include "virtual_device/device.h"
#include "virtual_device/message_bytes.h"
#include "virtual_device/output_lines.h"

namespace virtual_device::zent {

using namespace messages;

namespace {

// For kinds of messages that are turned down without touching the camera.
NtStatus Refuse(Device&, const Order&)
{
    return kStatusNotSupported;
}

NtStatus ApplyUserOutputs(Device& device, const Order& message)
{
    const NodeMap& features = device.NodeMap();
    if (!features.HasNodes("UserOutputSelector", "UserOutputValue"))
        return kStatusNotSupported;
    if (message.Get(2) != GeneralPurpose) // the LED
        return kStatusNotSupported;
    return device.Lines().SetLevels(message.Get(3), message.Get(4));
}

NtStatus ApplyCounterReset(Device& device, const Order&)
{
    device.Engine().ResetFrameCounters();
    return kStatusSuccess;
}

// Missing nodes and a wrong group get different answers: the first means that the camera can't do
// it, the second that the order doesn't fit.
NtStatus ApplyLineDirections(Device& device, const Order& message)
{
    const NodeMap& features = device.NodeMap();
    if (!features.HasNodes("LineSelector", "LineMode", "LineSource"))
        return kStatusNotSupported;
    if (message.Get(2) != GeneralPurpose)
        return kStatusIoError;
    return device.Lines().SetDirections(message.Get(3));
}

// Sets the same filter on every line that is an input at the moment, not on a chosen one. The
// selector stays at the last line.
NtStatus ApplyInputFilter(Device& device, const Order& message)
{
    const NodeMap& features = device.NodeMap();
    if (!features.HasNodes("LineSelector", "LineMode"))
        return kStatusNotSupported;
    const bool isOn = message.Get(6) != 0;
    // The message has thousandths of the camera's unit: 2500 becomes 2.5.
    const double duration = message.Get<uint32_t>(7) / 1000.0;
    const auto selector = features.FindNodeAs<EnumerationNode>("LineSelector");
    const auto mode = features.FindNodeAs<EnumerationNode>("LineMode");
    NtStatus result = kStatusSuccess;
    for (const EnumerationEntryNode& line : selector.Entries()) {
        selector.SetCurrentEntry(line);
        if (mode.Value() != "Input")
            continue;
        // Off means the shortest filter that the camera allows. An input without a filter makes
        // the whole order unsupported, but the lines after it are still set.
        if (const auto filter = FindIfPresent<FloatNode>(features, "LineNoiseFilterDuration"))
            filter->SetValue(isOn ? duration : filter->Minimum());
        else
            result = kStatusNotSupported;
    }
    return result;
}

constexpr double kTick = 50e-9; // seconds

// What both forms of the message come down to, so that ApplyPwm needn't tell them apart.
struct PwmSettings
{
    double frequency, dutyCycle;
    uint32_t on, lines; // see OutputLines::LeadPulses
};

PwmSettings ReadPwmSettings(const Order& message)
{
    if (message.Get(2) == PwmHertz)
        return {message.Get<double>(6), message.Get<double>(14), message.Get<uint32_t>(26),
                message.Get<uint32_t>(22)};
    // Ticks are turned into frequency and fraction: a period of 20000 with 5000 high gives 1 /
    // (20000 * 50e-9) = 1000 Hz and 0.25. They are doubles because a division of integers would
    // give 0. This form has the switch before the lines, the other one after them.
    const double period = message.Get<uint32_t>(6), highTime = message.Get<uint32_t>(10);
    return {1 / (period * kTick), highTime / period, message.Get<uint32_t>(14), message.Get<uint32_t>(18)};
}

// Without the nodes, or with another kind of message, nothing is done and that counts as success.
NtStatus ApplyPwm(Device& device, const Order& message)
{
    const NodeMap& features = device.NodeMap();
    const auto kind = message.Get(2);
    if (!features.HasNodes("PWMFrequency", "PWMDutyCycle", "PWMSelector") ||
        (kind != PwmTicks && kind != PwmHertz))
        return kStatusSuccess;
    const PwmSettings pwm = ReadPwmSettings(message);
    // 0.29 is less than 29 hundredths, and so may be the whole ticks that files have.
    const double tolerance = 1e-6 + kTick / 2 * pwm.frequency * kPercent;
    SetEnumerationEntry(features, "PWMSelector", "PWM0");
    features.FindNodeAs<FloatNode>("PWMFrequency").SetValue(pwm.frequency);
    // The cast cuts off: 0.29 * 100 is slightly below 29 and would become 28 without the
    // tolerance. Half a tick at 1000 Hz adds 0.0025 to it.
    features.FindNodeAs<IntegerNode>("PWMDutyCycle")
        .SetValue(static_cast<int64_t>(pwm.dutyCycle * kPercent + tolerance));
    device.Lines().LeadPulses(pwm.lines);
    SetEnumerationEntry(features, "PWMTriggerSource", "UserOutput0"); // a gate
    SetEnumerationEntry(features, "PWMTriggerActivation", "LevelHigh");
    // The gate comes last, so that a PWM that was off starts with its new frequency, duty cycle
    // and lines. Only the lowest bit of the switch counts.
    SetUserOutput(features, 0, pwm.on & 1);
    return kStatusSuccess;
}

// A kind that is refused has its row too, so that its answer is settled here.
constexpr Row<Order> kOrders[] = {
    {ExchangeSpi, Refuse},
    {ForceTrigger, Refuse},
    {UserOutputs, ApplyUserOutputs},
    {ResetCounters, ApplyCounterReset},
    {SetLineDirections, ApplyLineDirections},
    {InputFilter, ApplyInputFilter},
    {Pwm, ApplyPwm},
};

}

NtStatus ApplyCameraMessage(Device& device, std::span<const uint8_t> message)
{
    return CarryOut<Order>(kOrders, device, Order(message));
}

}
