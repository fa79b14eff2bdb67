// Exposure, gain and white balance, by hand and by the module itself.
#include "base/command_buffer.h"
#include "camera/block_camera/fcbma130.h"
#include "camera/white_balance_command.h"

#include <algorithm>
#include <array>
#include <cmath>

using namespace camera::block_camera;

namespace camera {

namespace {

// The exposures that the module has, in ms. It counts them from 1.
constexpr double kExposures[]{
    1000.0 / 5000, 1000.0 / 4000, 1000.0 / 3000, 1000.0 / 2500, 1000.0 / 2000, 1000.0 / 1500, 1000.0 / 1250,
    1000.0 / 1000, 1000.0 / 800,  1000.0 / 600,  1000.0 / 500,  1000.0 / 400,  1000.0 / 300,  1000.0 / 250,
    1000.0 / 200,  1000.0 / 150,  1000.0 / 120,  1000.0 / 100,  1000.0 / 80,   1000.0 / 60,   1000.0 / 50,
    1000.0 / 40,   1000.0 / 30,   1000.0 / 25,   1000.0 / 20,   1000.0 / 15,   1000.0 / 12,   1000.0 / 10,
    1000.0 / 8,    1000.0 / 6,    1000.0 / 5,    1000.0 / 4,    1000.0 / 3,    1000.0 / 2.5,  1000.0 / 2,
    650,           1000.0 / 1.25, 1000.0 / 1,
};
static_assert(std::size(kExposures) == 38 && std::ranges::is_sorted(kExposures));

uint8_t CodeOf(const double* exposure)
{
    return static_cast<uint8_t>(exposure - kExposures + 1);
}

// The smaller of two neighbours only when it is nearer.
const double* NearestExposure(double ms)
{
    const double* const above = std::ranges::lower_bound(kExposures, ms);
    Require(above != std::end(kExposures));
    return above != kExposures && ms - above[-1] < *above - ms ? above - 1 : above;
}

constexpr uint8_t GainStep(uint32_t gain) // of a gain from 0 to 100
{
    return static_cast<uint8_t>(gain * 0.08 + 0.5);
}

struct WhiteBalance
{
    uint32_t preset;
    uint8_t code;
};
constexpr WhiteBalance kWhiteBalances[]{{0, 1},  {1, 0},  {2, 2},   {4, 3},  {8, 9},
                                        {16, 5}, {32, 6}, {64, 10}, {128, 4}};

constexpr double kNotNone = 0.1; // above this, a correction excludes making up for light from behind

}

// ---- Exposure

double CCameraSonyFCBMA130::LongestExposure() const
{
    const double frameMs = 1000 / m_set.frameRate;
    return *std::ranges::lower_bound(kExposures, std::min(frameMs, std::end(kExposures)[-1]));
}

int CCameraSonyFCBMA130::GetExposureRangeForTiming(double* minimum, double* maximum, double* increment,
                                                   const Now&)
{
    *minimum = kExposures[0];
    *maximum = LongestExposure();
    *increment = 0.1;
    return kSuccess;
}

int CCameraSonyFCBMA130::SetExposure(double ms, const Now&, double* reached)
{
    *reached = m_set.exposure;
    if (m_set.autoExposure)
        return kAccessDenied;
    return Guarded([&] {
        const double longest = LongestExposure();
        const double* const nearest = NearestExposure(ms == 0 || ms > longest ? longest : ms);
        m_module.Write(Register::Shutter, CodeOf(nearest));
        m_module.Send(Command::SetAutomatic, AutomaticMode(false, m_set.autoGain));
        *reached = m_set.exposure = *nearest;
    });
}

void CCameraSonyFCBMA130::ReadExposure()
{
    std::array<uint8_t, 2> value{}; // 0.1 ms
    const Module::Turn turn = m_module.TakeTurn();
    m_module.Do(Command::MeasureExposure, 0, Report::ExposureMeasured, 2000);
    m_module.Read(Register::ExposureNow, value);
    m_set.exposure = (value[0] | value[1] << 8) / 10.0;
}

int CCameraSonyFCBMA130::SetIoMode(uint32_t bits)
{
    constexpr uint32_t kFlash = 2;
    if (bits != 0 && bits >> 16 != kFlash)
        return kInvalidParameter;
    return Guarded([&] {
        m_module.Write(Register::Flash, bits != 0);
        m_set.flash = bits;
    });
}

// ---- Gain and black level

int CCameraSonyFCBMA130::SetHardwareGain(uint32_t* master, uint32_t*, uint32_t*, uint32_t*, uint32_t)
{
    if (*master == kKeep)
        return kSuccess;
    return Guarded([&] { m_module.Send(Command::SetGain, GainStep(*master)); });
}

int CCameraSonyFCBMA130::GetHardwareGain(uint32_t gain, uint32_t* master, uint32_t* red, uint32_t* green,
                                         uint32_t* blue)
{
    constexpr uint32_t kFactors[]{100, 113, 125, 138, 150, 163, 175, 188, 200}; // percent
    const uint8_t step = GainStep(gain);
    *master = step < std::size(kFactors) ? kFactors[step] : 1;
    *red = *green = *blue = 1;
    return kSuccess;
}

int CCameraSonyFCBMA130::SetBlackLevel(uint32_t, uint32_t offset, uint32_t)
{
    constexpr uint32_t kHighest = 255;
    if (offset > 2 * kHighest)
        return kInvalidParameter;
    const auto code = static_cast<uint8_t>(offset * 7.5 / kHighest + 0.5);
    return code < 16 ? Guarded([&] { m_module.Send(Command::SetBlackLevel, code); }) : kInvalidParameter;
}

// ---- Automatic exposure and gain

int CCameraSonyFCBMA130::GetSensorAutoState(uint32_t* functions)
{
    return Give(functions, (m_set.autoExposure ? VY_AUTO_CAN_SENSOR_EXPOSURE : 0) |
                               (m_set.autoGain ? VY_AUTO_CAN_SENSOR_GAIN : 0) |
                               (m_set.whiteBalance ? VY_AUTO_CAN_SENSOR_WB : 0));
}

uint8_t CCameraSonyFCBMA130::AutomaticMode(bool exposure, bool gain) const
{
    constexpr uint8_t kBoth = 0, kNone = 2, kGain = 3, kExposure = 4;
    if (exposure)
        return gain ? kBoth : kExposure;
    return gain ? kGain : kNone;
}

void CCameraSonyFCBMA130::SwitchControls(bool exposure, bool gain)
{
    m_module.Send(Command::SetAutomatic, AutomaticMode(exposure, gain));
    m_set.autoExposure = exposure;
    m_set.autoGain = gain;
}

int CCameraSonyFCBMA130::SetSensorAutoEnable(uint32_t function, uint32_t on)
{
    if (function != VY_AUTO_SET_SENSOR_GAIN && function != VY_AUTO_SET_SENSOR_EXPOSURE)
        return kNotSupported;
    if (!on && m_set.stabilised)
        return kAccessDenied;
    return Guarded([&] {
        if (function == VY_AUTO_SET_SENSOR_GAIN)
            return SwitchControls(m_set.autoExposure, on);
        const bool endsNow = m_set.autoExposure && !on;
        if (endsNow)
            ReadExposure();
        SwitchControls(on, m_set.autoGain);
        if (endsNow) { // by hand it goes on from there
            double reached = 0;
            Check(SetExposure(m_set.exposure, {}, &reached));
        }
    });
}

int CCameraSonyFCBMA130::SetAutoExposureMax(double longestMs, const Now&)
{
    return Guarded([&] {
        // The limit that it has stays when it is set again, also if the frames are shorter now.
        const double most =
            std::max(LongestExposure(), m_set.longestAutoExposure == longestMs ? longestMs : 0);
        const double any = std::end(kExposures)[-1]; // also when the frames become longer
        const double limit = longestMs == 0 ? any : std::min(longestMs, most);
        m_module.Write(Register::LongestShutter,
                       CodeOf(std::ranges::lower_bound(kExposures, limit - kLostDigits)));
        m_module.Send(Command::LimitExposure, 0);
        m_set.longestAutoExposure = limit;
    });
}

int CCameraSonyFCBMA130::GetAutoExposureMax(double* longestMs, const Now&)
{
    return Give(longestMs, m_set.longestAutoExposure);
}

int CCameraSonyFCBMA130::SetAutoMetering(uint32_t metering)
{
    constexpr uint32_t kMeterings[]{1, 2, 16};
    if (metering == 0)
        return kNotSupported;
    const auto found = std::ranges::find(kMeterings, metering);
    if (found == std::end(kMeterings))
        return kInvalidParameter;
    return Guarded([&] { m_module.Send(Command::SetMetering, static_cast<uint8_t>(found - kMeterings)); });
}

int CCameraSonyFCBMA130::SetExposureCorrection(double correction)
{
    if (!(std::abs(correction) <= 2))
        return kInvalidParameter;
    if (m_set.backlight > kNotNone && std::abs(correction) > kNotNone)
        return kIncompatibleSetting;
    return Guarded([&] {
        const auto thirds = static_cast<int8_t>(correction * 3 + (correction > 0 ? 0.5 : -0.5));
        m_module.Send(Command::SetCorrection, static_cast<uint8_t>(thirds));
        m_set.correction = correction;
    });
}

int CCameraSonyFCBMA130::GetExposureCorrectionRange(double* least, double* greatest)
{
    *least = -2;
    *greatest = 2;
    return kSuccess;
}

int CCameraSonyFCBMA130::SetBacklight(double backlight)
{
    const bool on = std::abs(backlight) > 0.9;
    if (on && std::abs(m_set.correction) > kNotNone)
        return kIncompatibleSetting;
    return Guarded([&] {
        m_module.Send(Command::SetBacklight, on);
        m_set.backlight = on;
    });
}

int CCameraSonyFCBMA130::GetBacklightRange(double* least, double* greatest)
{
    *least = 0;
    *greatest = 1;
    return kSuccess;
}

int CCameraSonyFCBMA130::SetAntiFlicker(uint32_t antiFlicker)
{
    constexpr uint32_t kModes[]{0, 1, 2, 4};
    const auto found = std::ranges::find(kModes, antiFlicker);
    if (found == std::end(kModes))
        return kInvalidParameter;
    return Guarded([&] {
        m_module.Send(Command::SetAntiFlicker, static_cast<uint8_t>(found - kModes));
        m_set.antiFlicker = antiFlicker;
    });
}

// ---- White balance

int CCameraSonyFCBMA130::SensorAutoCommand(uint32_t command, void* buffer, uint32_t size)
{
    const CommandBuffer word{buffer, size, kNullPointer};
    return Guarded([&] {
        switch (command) {
        case SwitchWb:
            return SetWhiteBalance(word.In());
        case AskWb:
            return word.Put(m_set.whiteBalance);
        case AskFunctions:
            return word.Put(0xFF);
        case SetRedOffset:
        case SetBlueOffset:
            return SetColourOffset(command == SetRedOffset, word.In<int32_t>());
        case RedOffset:
            return word.PutRecord(m_set.redOffset);
        case BlueOffset:
            return word.PutRecord(m_set.blueOffset);
        case RedOffsetDefault:
        case BlueOffsetDefault:
            return word.Put(0);
        default:
            throw VYIErrorException(kFailure);
        }
    });
}

void CCameraSonyFCBMA130::SetWhiteBalance(uint32_t preset)
{
    const auto found = std::ranges::find(kWhiteBalances, preset, &WhiteBalance::preset);
    Require(found != std::end(kWhiteBalances));
    m_module.Send(Command::SetWhiteBalance, found->code);
    m_set.whiteBalance = preset;
}

void CCameraSonyFCBMA130::SetColourOffset(bool red, int32_t value)
{
    constexpr int kStep = 254;
    Require(value >= -128 && value <= 127);
    const int32_t other = red ? m_set.blueOffset : m_set.redOffset;
    m_module.Write(red ? Register::RedOffset : Register::BlueOffset, static_cast<uint8_t>(value * kStep));
    m_module.Send(Command::UseColourOffsets, other || value);
    (red ? m_set.redOffset : m_set.blueOffset) = value;
}

}
