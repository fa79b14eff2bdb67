// Messages as the device layer writes them: 64 bytes, of which drivers may pass on fewer.
#pragma once

#include "base/errors.h"
#include "oslib/nt_status.h"
#include "virtual_device/features.h"

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <span>
#include <stdexcept>
#include <string>

namespace virtual_device::zent {

class Device;

namespace messages {

enum Command : uint8_t // the second byte
{
    ExchangeSpi = 0x03,
    ForceTrigger = 0x0A,
    LineStates = 0x0E,
    UserOutputs = 0x0F,
    Counters = 0x10,
    ResetCounters = 0x11,
    FlashConfiguration = 0x22,
    LineDirections = 0x2E,
    SetLineDirections = 0x2F,
    InputFilter = 0x33,
    Pwm = 0x34,
    Throughput = 0xAD,
};

enum LineGroup : uint8_t // the third byte
{
    TriggerAndFlash = 0,
    GeneralPurpose = 8, // "Line2" and "Line3", which are bits 0 and 1
    AlsoGeneralPurpose = 3,
    Capabilities = 0x18,
};

constexpr int kFirstGeneralLine = 2, kLines = 4;

// The bytes of a message, by their offsets from its start. What lies outside throws.
template <class Byte>
class Message
{
public:
    explicit Message(std::span<Byte> bytes) : m_bytes(bytes) {}

    bool Holds(size_t size) const { return m_bytes.size() >= size; }

    template <class Value = uint8_t>
    Value Get(size_t offset) const
    {
        Value value;
        std::memcpy(&value, At(offset, sizeof value), sizeof value);
        return value;
    }

    template <class Value>
    void Put(size_t offset, const Value& value) const
    {
        std::memcpy(At(offset, sizeof value), &value, sizeof value);
    }

private:
    Byte* At(size_t offset, size_t size) const
    {
        if (!Holds(offset + size))
            throw std::out_of_range("The message is too short");
        return m_bytes.data() + offset;
    }

    std::span<Byte> m_bytes;
};

using Answer = Message<uint8_t>;
using Order = Message<const uint8_t>;

// Pulses are told in ticks or in hertz.
enum PwmUnit : uint8_t
{
    PwmTicks = 0,
    PwmHertz = 1,
};

constexpr double kPercent = 100; // of the camera's duty cycle

inline std::string Numbered(const std::string& name, int number)
{
    return name + std::to_string(number);
}

// One line is carried out although the one before it fails.
NtStatus ForLinesFrom(int first, const auto& action,
                      std::source_location where = std::source_location::current())
{
    NtStatus result = kStatusSuccess;
    for (int line = first; line < kLines; ++line) {
        if (!Attempt([&] { action(line); }, where))
            result = kStatusIoError;
    }
    return result;
}

// With their bits.
NtStatus ForGeneralLines(const auto& action, std::source_location where = std::source_location::current())
{
    return ForLinesFrom(
        kFirstGeneralLine, [&](int line) { action(line, line - kFirstGeneralLine); }, where);
}

template <class Message>
struct Row
{
    uint8_t command;
    NtStatus (*handler)(Device&, const Message&);
};

// Commands for what these cameras don't have succeed without an effect.
template <class Message>
NtStatus CarryOut(std::span<const Row<Message>> rows, Device& device, const Message& message)
{
    try {
        const auto row = std::ranges::find(rows, message.Get(1), &Row<Message>::command);
        return row == rows.end() ? kStatusSuccess : row->handler(device, message);
    } catch (const std::exception&) {
        TellSlip();
        return kStatusIoError;
    }
}

}
}
