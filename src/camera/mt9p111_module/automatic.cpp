// The module's own control of exposure, gain and white balance.
#include "camera/mt9p111_module/mt9p111.h"

#include "base/command_buffer.h"
#include "camera/truncate.h"
#include "camera/white_balance_command.h"

#include <algorithm>
#include <cmath>

using namespace mt9p111;

namespace {

constexpr uint32_t kRedOffset = 143, kBlueOffset = 128; // a register has so much less the value
struct Range
{
    uint32_t standard, least, most;
};
// The register values cover the same range in reverse: red 22 is 143 - 22 = 121 and red 121 is 22;
// blue 34 is 94 and blue 94 is 34.
constexpr Range kRed{79, 22, 121}, kBlue{63, 34, 94};

}

int MT9P111::GetSensorAutoSupport(uint32_t* functions)
{
    return Give(functions, VY_AUTO_CAN_SENSOR_BOTH | VY_AUTO_CAN_SENSOR_WB | VY_AUTO_CAN_SENSOR_REFERENCE |
                               VY_AUTO_CAN_BACKLIGHT);
}

int MT9P111::GetSensorAutoState(uint32_t* functions)
{
    // Exposure and gain share one flag here, so they are reported together or not at all.
    return Give(functions, m_set.autoExposure ? VY_AUTO_CAN_SENSOR_BOTH : 0);
}

// ---- Exposure and gain

int MT9P111::SwitchAutomatic(uint32_t function, uint32_t on, const Now&, uint32_t* gain, double*)
{
    switch (function) {
    case VY_AUTO_SET_SENSOR_BOTH:
        // Read while the automatic still runs, so that the caller learns the gain it had come to.
        // This also updates m_set.gain.
        if (!on)
            GetAutoGainReached(gain);
        return Guarded([&] { SwitchAutoExposure(on != 0); });
    // The module's exposure and gain are only switched together, through VY_AUTO_SET_SENSOR_BOTH.
    case VY_AUTO_SET_SENSOR_GAIN:
    case VY_AUTO_SET_SENSOR_EXPOSURE:
        return kNotSupported;
    default:
        return kNotSupportedByCamera;
    }
}

// Switching off takes over what the automatic had reached; switching on programs both limits
// again, as they may have changed while it was off.
void MT9P111::SwitchAutoExposure(bool on)
{
    constexpr uint32_t kRuns = 0x0001; // of StateControl
    if (!on)
        ReadExposure();
    m_set.autoExposure = on;
    const uint32_t mode = on ? 2 : 0;
    // Modify is given the mask, so the other bits of StateControl stay as they are.
    m_registers.Modify(reg::StateControl, kRuns, on ? kRuns : 0);
    m_registers.Run({Byte(0x840E, mode), Byte(0x8416, mode), Byte(0x841E, mode)});
    if (!on) {
        // The exposure set by hand goes on from the lines that the module now holds.
        m_set.exposureLines = m_registers.Read(reg::ManualLines);
        return;
    }
    SendCommand(Command::ChangeMode);
    ProgramHighestGain();
    ProgramLongestExposure();
    // ChangeLimit sets the flag when a limit changes while the automatic is off. It is cleared
    // only after Refresh has gone through, so a throw leaves it set for the next attempt.
    if (m_set.limitsChanged)
        SendCommand(Command::Refresh);
    m_set.limitsChanged = false;
}

void MT9P111::ProgramHighestGain()
{
    m_registers.Write(reg::HighestGain, GainCode(m_set.highestGain));
}

void MT9P111::ProgramLongestExposure()
{
    m_registers.Write(reg::LongestExposure, ExposureLines(m_set.longestExposure));
}

// The limit counts in lines, and ends with the frame.
void MT9P111::RenewLongestExposure()
{
    // The same time can be a different number of lines after a change of timing, so the register
    // is compared with a fresh conversion. If they agree, no Refresh is sent. With the automatic
    // off there is nothing to do, as SwitchAutoExposure programs the limit when it switches on.
    if (!m_set.autoExposure || m_registers.Read(reg::LongestExposure) == ExposureLines(m_set.longestExposure))
        return;
    ProgramLongestExposure();
    SendCommand(Command::Refresh);
}

int MT9P111::SetAutoGainMax(uint32_t highestGain)
{
    if (highestGain == m_set.highestGain)
        return kSuccess;
    // The new value is handed over as a step to run, so that ChangeLimit can copy the settings
    // before it.
    return ChangeLimit([&] { m_set.highestGain = highestGain; });
}

int MT9P111::SetAutoExposureMax(double longestExposure, const Now&)
{
    if (longestExposure == m_set.longestExposure)
        return kSuccess;
    return ChangeLimit([&] { m_set.longestExposure = longestExposure; });
}

// The module takes them when its automatic exposure runs.
int MT9P111::ChangeLimit(auto change)
{
    const Settings before = m_set;
    // Comes before the programming, because ProgramHighestGain and ProgramLongestExposure take
    // their values from m_set.
    change();
    if (!m_set.autoExposure) {
        // Nothing is sent now; the next switch to automatic programs the limits and sends Refresh.
        m_set.limitsChanged = true;
        return kSuccess;
    }
    const int result = Guarded([&] {
        ProgramHighestGain();
        ProgramLongestExposure();
        SendCommand(Command::Refresh);
    });
    // After a failure the settings go back to the copy, so asking for the same limit again isn't
    // taken for no change.
    if (result != kSuccess)
        m_set = before;
    return result;
}

int MT9P111::GetAutoExposureMax(double* longestExposure, const Now&)
{
    return Give(longestExposure, m_set.longestExposure);
}

int MT9P111::GetAutoGainReached(uint32_t* gain)
{
    *gain = 0;
    // The register counts from 76 in steps of 4.32, and the 0.5 rounds to the nearest: 508 gives
    // 432 / 4.32 + 0.5 = 100.5, hence 100. On a failure the caller has the 0 from above.
    return Guarded(
        [&] { *gain = m_set.gain = camera::ToU32((m_registers.Read(reg::ManualGain) - 76) / 4.32 + 0.5); });
}

int MT9P111::SetAutoReference(uint32_t brightness)
{
    constexpr uint32_t kDarkest = 16, kBrightest = 240;
    if (brightness > 255)
        return kInvalidParameter;
    return Guarded([&] {
        // The module gets 16 to 240, though 0 to 255 is accepted: 5 is written as 16 and 250 as
        // 240. m_set.autoReference keeps the number that was asked for.
        m_registers.WriteByte(reg::BrightnessTarget, std::clamp(brightness, kDarkest, kBrightest));
        m_set.autoReference = brightness;
    });
}

int MT9P111::SetBacklight(double backlight)
{
    constexpr uint32_t kBacklight = 0x08;
    return Guarded([&] {
        // Only this bit of the register changes. The value works as a switch, so 0.5 turns it off,
        // yet m_set.backlight keeps the 0.5.
        m_registers.ModifyByte(reg::AutomaticMode, kBacklight, std::abs(backlight) > 0.9 ? kBacklight : 0);
        m_set.backlight = backlight;
    });
}

int MT9P111::GetBacklightRange(double* minimum, double* maximum)
{
    *minimum = 0;
    *maximum = 1;
    return kSuccess;
}

// ---- White balance

int MT9P111::SensorAutoCommand(uint32_t command, void* buffer, uint32_t size)
{
    return Guarded([&] { WhiteBalanceCommand(command, {buffer, size}); });
}

void MT9P111::WhiteBalanceCommand(uint32_t command, const CommandBuffer& buffer)
{
    // Shared by red and blue. An offset can be set only while the white balance is manual; the
    // register gets the difference, so red 100 is written as 143 - 100 = 43. The setting is stored
    // last and stays unchanged if the write throws.
    const auto set = [&](uint32_t* value, const Range& range, uint32_t address, uint32_t offset) {
        const auto wanted = buffer.In();
        Require(!m_set.autoWhite, kAccessDenied);
        CheckRange(wanted, range.least, range.most, 1);
        m_registers.WriteByte(address, offset - wanted);
        *value = wanted;
    };
    // While the automatic runs, the stored value is out of date, so the register is read and
    // converted back: red 43 is 143 - 43 = 100.
    const auto get = [&](uint32_t value, uint32_t address, uint32_t offset) {
        buffer.Expect();
        buffer.Put(m_set.autoWhite ? offset - m_registers.ReadByte(address) : value);
    };
    switch (command) {
    case SwitchWb:
        // Takes 0 or 1 and nothing else.
        CheckRange(buffer.In(), 0, 1, 1);
        return SwitchAutoWhite(buffer.In() == 1);
    case AskWb:
        return buffer.Put(m_set.autoWhite);
    case AskFunctions:
        return buffer.Put(VY_WB_ON);
    case SetRedOffset:
        return set(&m_set.whiteRed, kRed, reg::WhiteRed, kRedOffset);
    case SetBlueOffset:
        return set(&m_set.whiteBlue, kBlue, reg::WhiteBlue, kBlueOffset);
    case RedOffset:
        return get(m_set.whiteRed, reg::WhiteRed, kRedOffset);
    case BlueOffset:
        return get(m_set.whiteBlue, reg::WhiteBlue, kBlueOffset);
    case RedOffsetDefault:
        return buffer.Put(kRed.standard);
    case BlueOffsetDefault:
        return buffer.Put(kBlue.standard);
    case RedOffsetMin:
        return buffer.Put(kRed.least);
    case RedOffsetMax:
        return buffer.Put(kRed.most);
    case BlueOffsetMin:
        return buffer.Put(kBlue.least);
    case BlueOffsetMax:
        return buffer.Put(kBlue.most);
    default:
        throw VYIErrorException(kFailure);
    }
}

void MT9P111::SwitchAutoWhite(bool on)
{
    // Off is 1 here, whereas SwitchAutoExposure uses 0 for it.
    const uint32_t mode = on ? 2 : 1;
    m_registers.Run({Byte(0x8410, mode), Byte(0x8418, mode), Byte(0x8420, mode), Byte(0x8438, mode)});
    SendCommand(Command::ChangeMode);
    // Needs the old m_set.autoWhite, which is why that is set last. Switching off when it is off
    // already keeps the offsets set by hand. A red register of 64 becomes 143 - 64 = 79, the
    // standard value.
    if (!on && m_set.autoWhite) { // it goes on from where the automatic had come
        m_set.whiteRed = kRedOffset - m_registers.ReadByte(reg::WhiteRed);
        m_set.whiteBlue = kBlueOffset - m_registers.ReadByte(reg::WhiteBlue);
    }
    m_set.autoWhite = on;
}
