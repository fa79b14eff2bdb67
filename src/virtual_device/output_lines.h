// The lines of a camera. What a line does is told by its direction, source, inverter and user output
// together. So it is given a use, which sets them all.
#pragma once

#include "oslib/nt_status.h"
#include "virtual_device/features.h"

#include <array>
#include <cstdint>
#include <mutex>
#include <optional>
#include <string>

namespace virtual_device::zent {

enum class FlashMode : uint32_t
{
    Off,
    LowWhileExposing,
    HighWhileExposing,
    High,
    Low,
    LowWhileExposing2, // these two as the ones without a number
    HighWhileExposing2,
};

// These are about the line that is selected.
bool IsExposureSource(const std::string& source);
bool FollowsPwm(const NodeMap& features);
FlashMode ReadFlashMode(const NodeMap& features);
void MakeInput(const NodeMap& features);

void SetUserOutput(const NodeMap& features, int number, bool high);
bool GetUserOutput(const NodeMap& features, int number);

// The flash output "Line1", and the pins "Line2" and "Line3", which are bits 0 and 1. Pulses go before the
// flash, and the flash before a pin's own level; each is there again when the one before it has ended. What
// the camera refuses for one line doesn't keep the others from being set.
class OutputLines
{
public:
    explicit OutputLines(NodeMap features) : m_features(std::move(features)) {}

    NtStatus SetFlash(FlashMode mode, uint32_t pins); // that flash, too
    NtStatus SetDirections(uint32_t outputs);
    NtStatus SetLevels(uint32_t pins, uint32_t levels);

    static constexpr uint32_t kFlashOutput = 0x8000; // beside the bits of the pins
    void LeadPulses(uint32_t outputs);               // throws when one can't have them

    // What the camera tells; it may have got other settings.
    struct Uses
    {
        FlashMode flash = FlashMode::Off;
        uint32_t flashPins = 0, pulses = 0, outputs = 0, levels = 0;
    };
    Uses Ask();

private:
    struct Output
    {
        std::string source;
        bool inverted = false;
        std::optional<bool> level = {}; // of the line's user output
    };

    struct Line
    {
        bool flashes = false;
        std::optional<bool> ownLevel = {}; // while the flash holds another one
    };

    bool Select(int line) const; // false: the camera has none
    void Set(int line, const Output& output) const;
    void SetWithoutPulses(int line);
    std::optional<Output> ForFlash(int line, FlashMode mode) const;

    const NodeMap m_features;
    std::mutex m_mutex; // captures start on several threads
    FlashMode m_flash = FlashMode::Off;
    std::array<Line, 3> m_lines{{{.flashes = true}, {}, {}}}; // from "Line1" on
};

}
