// The sensor's own control of exposure, gain and white balance.
#include "camera/omnivision/ov5640.h"

#include "base/command_buffer.h"
#include "camera/omnivision/registers.h"
#include "camera/white_balance_command.h"

#include <algorithm>
#include <utility>

using namespace camera::omnivision;

namespace camera {

namespace {

// The gain of a colour, as the application counts it.
struct WhiteGain
{
    uint16_t address;
    int32_t minimum, maximum, standard;
};
constexpr WhiteGain kRed{reg::WhiteRed, 22, 121, 79}, kBlue{reg::WhiteBlue, 34, 94, 63};
constexpr int32_t kLowestWhite = 16, kHighestWhite = 4095; // of the registers
constexpr uint8_t kUsualGreen[]{0x04, 0x00};

int32_t Map(int32_t value, int32_t from0, int32_t from1, int32_t to0, int32_t to1)
{
    const int32_t from = from1 - from0;
    return (2 * (value - from0) * (to1 - to0) + from) / (2 * from) + to0;
}

uint16_t WhiteWord(uint16_t word)
{
    return word & 0x0FFF;
}

}

int CCameraOmniOV5640::GetSensorAutoSupport(uint32_t* functions)
{
    return Give(functions, 0x1A38); // VY_AUTO_CAN_SENSOR_BOTH and _WB, and what goes with them
}

int CCameraOmniOV5640::GetSensorAutoState(uint32_t* functions)
{
    return Give(functions, (m_set.autoExposure ? VY_AUTO_CAN_SENSOR_BOTH : 0) |
                               (m_set.autoWhite ? VY_AUTO_CAN_SENSOR_WB : 0));
}

int CCameraOmniOV5640::SetSensorAutoEnable(uint32_t function, uint32_t on)
{
    switch (function) {
    case VY_AUTO_SET_SENSOR_BOTH:
        return Guarded([&] { SwitchExposureAndGain(on); });
    case VY_AUTO_SET_WB:
        return Guarded([&] { SwitchWhiteBalance(on); });
    default:
        return kNotSupported;
    }
}

int CCameraOmniOV5640::SwitchAutomatic(uint32_t function, uint32_t on, const Now&, uint32_t* gain, double*)
{
    const int code = SetSensorAutoEnable(function, on);
    if (code == kSuccess && !on && function == VY_AUTO_SET_SENSOR_BOTH)
        GetAutoGainReached(gain);
    return code;
}

// ---- Exposure and gain

// By hand, the exposure goes on from where the sensor has left it. The gain is again the one that was set.
void CCameraOmniOV5640::SwitchExposureAndGain(bool on)
{
    if (on)
        Check(SetAutoGainMax(m_set.highestGain));
    m_registers.WriteRegisterBits(reg::Automatic, on ? 0 : 0xFF, bits::ManualExposureAndGain);
    m_set.autoExposure = on;
    if (on)
        return;
    ProgramExposure(ReadExposure());
    ProgramGain(m_set.gain);
}

int CCameraOmniOV5640::SetAutoReference(uint32_t brightness)
{
    constexpr uint32_t kDarkest = 15, kBrightest = 255;
    const auto level = static_cast<int>(std::clamp(brightness, kDarkest, kBrightest) - kDarkest);
    const auto around = [&](int distance) {
        return static_cast<uint8_t>(std::clamp(level + distance, 0, 255));
    };
    return Guarded([&] {
        WriteTogether({
            {reg::AutomaticHigh, around(2)},
            {reg::AutomaticLow, around(-2)},
            {reg::AutomaticUpper, around(5)},
            {reg::AutomaticLower, around(-5)},
        });
        m_set.autoReference = brightness;
    });
}

int CCameraOmniOV5640::SetAutoGainMax(uint32_t highestGain)
{
    const uint32_t percent = std::min(highestGain, 100u);
    return Guarded([&] {
        WriteTogether({{reg::AutomaticGain, 0, 0x03}, {reg::AutomaticGain + 1, RegisterGain(percent)}});
        m_set.highestGain = percent;
    });
}

int CCameraOmniOV5640::GetAutoGainReached(uint32_t* gain)
{
    return Guarded([&] {
        CaptureAutoResults();
        *gain = m_set.gain;
    });
}

// Where the sensor has arrived.
void CCameraOmniOV5640::CaptureAutoResults()
{
    const uint32_t gain = m_registers.ReadWord(reg::Gain) & 0x3FF;
    const uint16_t red = m_registers.ReadWord(reg::WhiteRed), blue = m_registers.ReadWord(reg::WhiteBlue);
    m_set.gain = GainPercent(gain);
    m_set.whiteRed = WhiteWord(red);
    m_set.whiteBlue = WhiteWord(blue);
}

// ---- White balance

void CCameraOmniOV5640::SwitchWhiteBalance(bool on)
{
    m_registers.WriteRegisterBits(reg::WhiteBalance, on ? 0 : 0xFF, bits::ManualWhite);
    if (!on)
        m_registers.WriteRegisterBurst(reg::WhiteGreen, kUsualGreen);
    if (std::exchange(m_set.autoWhite, on) && !on)
        CaptureAutoResults();
}

int CCameraOmniOV5640::SensorAutoCommand(uint32_t command, void* buffer, uint32_t size)
{
    if (command < SwitchWb || command > BlueOffsetMax)
        return kFailure;
    const CommandBuffer word{buffer, size, kNullPointer};
    word.Expect();
    return Guarded([&] {
        switch (command) {
        case SwitchWb:
            CheckRange(word.In(), 0, 1, 1);
            return SwitchWhiteBalance(word.In() == 1);
        case AskWb:
            return word.Put(m_set.autoWhite);
        case AskFunctions:
            return word.Put(VY_WB_ON);
        case SetRedOffset:
        case SetBlueOffset:
            return SetWhiteGain(word, command == SetRedOffset);
        case RedOffset:
        case BlueOffset:
            return word.Put(GetWhiteGain(command == RedOffset));
        case RedOffsetDefault:
            return word.Put(kRed.standard);
        case BlueOffsetDefault:
            return word.Put(kBlue.standard);
        case RedOffsetMin:
            return word.Put(kRed.minimum);
        case RedOffsetMax:
            return word.Put(kRed.maximum);
        case BlueOffsetMin:
            return word.Put(kBlue.minimum);
        default:
            return word.Put(kBlue.maximum);
        }
    });
}

// Answers the value that it took.
void CCameraOmniOV5640::SetWhiteGain(const CommandBuffer& buffer, bool red)
{
    Require(!m_set.autoWhite, kAccessDenied);
    const WhiteGain& color = red ? kRed : kBlue;
    const int32_t value = std::clamp(buffer.In<int32_t>(), color.minimum, color.maximum);
    buffer.PutRecord(value);
    uint32_t& known = red ? m_set.whiteRed : m_set.whiteBlue;
    const bool isKnown = static_cast<uint32_t>(value) == GetWhiteGain(red); // the sensor may count finer
    const auto gain =
        isKnown
            ? known
            : static_cast<uint32_t>(Map(value, color.minimum, color.maximum, kLowestWhite, kHighestWhite));
    const uint8_t bytes[]{static_cast<uint8_t>(gain >> 8), static_cast<uint8_t>(gain)};
    m_registers.WriteRegisterBurst(color.address, bytes);
    known = gain;
}

uint32_t CCameraOmniOV5640::GetWhiteGain(bool red)
{
    const WhiteGain& color = red ? kRed : kBlue;
    const uint32_t known = red ? m_set.whiteRed : m_set.whiteBlue;
    const uint32_t gain = m_set.autoWhite ? WhiteWord(m_registers.ReadWord(color.address)) : known;
    return static_cast<uint32_t>(Map(static_cast<int32_t>(std::max<uint32_t>(gain, kLowestWhite)),
                                     kLowestWhite, kHighestWhite, color.minimum, color.maximum));
}

}
