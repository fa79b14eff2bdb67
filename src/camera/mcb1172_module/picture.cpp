// What the MCB1172 does by itself to expose and colour its pictures.
#include "camera/mcb1172_module/mcb1172.h"

#include "camera/level_command.h"
#include "camera/white_balance_command.h"

#include <algorithm>
#include <cmath>
#include <iterator>

namespace camera::mcb1172 {
namespace {

constexpr uint8_t kSceneDone = 0xEB;
constexpr uint32_t kFunctions = VY_AUTO_CAN_SENSOR_EXPOSURE | VY_AUTO_CAN_SENSOR_GAIN |
                                VY_AUTO_CAN_SENSOR_WB | VY_AUTO_CAN_CORRECTION | VY_AUTO_CAN_FACES |
                                VY_AUTO_CAN_BACKLIGHT;
constexpr double kMostCompensation = 2, kNoticeable = 0.1; // EV

// The module's code is the place in these lists.
constexpr uint32_t kWhiteBalances[]{1, 0, 2, 4, 8, 16, 32};
// The place is not the number of the bit, since 32 is left out: 16 has code 4, 64 has code 5 and
// 128 has code 6.
constexpr uint32_t kScenes[]{1, 2, 4, 8, 16, 64, 128};
constexpr uint32_t kFlickers[]{0, 1, 2, 4};

// Turns an application's value into its place in the list. A value that isn't listed throws, so
// callers that convert it in the argument of Tell send nothing for it.
uint8_t CodeOf(const auto& list, uint32_t value)
{
    const auto* found = std::ranges::find(list, value);
    Require(found != std::end(list));
    return uint8_t(found - list);
}

}

// ---- Exposure and gain

int CSonyMCB1172::GetSensorAutoSupport(uint32_t* functions)
{
    return Give(functions, kFunctions);
}

// The mode is kept only once the module has taken it; a throw leaves the old one. Mode 0 means
// that both exposure and gain are automatic, which SetFaceMetering asks for.
void CSonyMCB1172::SetExposureMode(uint8_t mode)
{
    m_processor.Tell(ExposureMode, mode);
    m_exposureMode = mode;
}

void CSonyMCB1172::SetExposureMode()
{
    constexpr uint8_t modes[]{2, 4, 3, 0}; // by the functions: none, exposure, gain, both
    const bool exposure = m_automatic & VY_AUTO_CAN_SENSOR_EXPOSURE,
               gain = m_automatic & VY_AUTO_CAN_SENSOR_GAIN;
    // Exposure counts 1 and gain 2, so gain alone is place 2 and gives mode 3, and both are place
    // 3 and give mode 0.
    SetExposureMode(modes[exposure + 2 * gain]);
}

// Switches gain or exposure, one at a time; a request for any other function is refused before
// anything is sent. The two bits in m_automatic together decide the mode that goes to the module.
int CSonyMCB1172::SwitchAutomatic(uint32_t function, uint32_t on, const Now&, uint32_t* gain, double*)
{
    if (function != VY_AUTO_SET_SENSOR_GAIN && function != VY_AUTO_SET_SENSOR_EXPOSURE)
        return kNotSupported;
    const bool isGain = function == VY_AUTO_SET_SENSOR_GAIN;
    const uint32_t bit = isGain ? VY_AUTO_CAN_SENSOR_GAIN : VY_AUTO_CAN_SENSOR_EXPOSURE, before = m_automatic;
    const int code = Guarded([&] {
        if (isGain && on)
            m_processor.Tell(Gain, 0);
        // Must come before SetExposureMode, which works out the mode from m_automatic.
        m_automatic = on ? before | bit : before & ~bit;
        SetExposureMode();
    });
    if (code != kSuccess) {
        // The mode wasn't taken, so the bits go back to what they were; otherwise the next switch
        // would start from a wrong state.
        m_automatic = before;
        return code;
    }
    if (isGain && on) // what was set by hand is gone
        *gain = 0;
    // Just for exposure that was automatic until now: the value read from the module is written
    // back as the one set by hand. Switching it off a second time writes nothing.
    const bool endsExposure = !isGain && !on && before & bit;
    return endsExposure ? Guarded([&] { WriteExposure(ReadExposure()); }) : kSuccess;
}

int CSonyMCB1172::SetAutoMetering(uint32_t photometry)
{
    constexpr uint32_t modes[]{1, 2, 4, 8};
    constexpr uint8_t codes[]{0, 1, 4, 5};
    // The two lists run in parallel: photometry 4 is at place 2 of the modes and is sent as code
    // 4, and 8 is at place 3 and is sent as 5.
    return Guarded([&] { m_processor.Tell(Photometry, codes[CodeOf(modes, photometry)]); });
}

int CSonyMCB1172::SetExposureCorrection(double ev)
{
    return Guarded([&] {
        Require(std::abs(ev) <= kMostCompensation);
        // Compensation and backlight exclude each other; SetBacklight makes the same test from its
        // side, so a change to one belongs in both.
        Require(m_backlight == 0 || std::abs(ev) <= kNoticeable, kIncompatibleSetting);
        // Sent in thirds as a signed byte: -2 EV becomes -6, which travels as 250. m_compensation
        // keeps the value as asked, not rounded.
        m_processor.Tell(ExposureCompensation, uint8_t(int8_t(std::lround(3 * ev))));
        m_compensation = ev;
    });
}

int CSonyMCB1172::GetExposureCorrectionRange(double* minimum, double* maximum)
{
    *minimum = -kMostCompensation;
    *maximum = kMostCompensation;
    return kSuccess;
}

// It exposes for the faces that it finds, as long as it exposes by itself.
int CSonyMCB1172::SetFaceMetering(uint32_t on)
{
    return Guarded([&] {
        SetFaceSwitch(ExposeFaces, on != 0);
        Require(!on || m_exposureMode == 0, kIncompatibleSetting);
    });
}

int CSonyMCB1172::SetBacklight(double value)
{
    return Guarded([&] {
        // The setting is a number but works as a switch: 0.5 is off, 1 is on, and the sign doesn't
        // matter.
        const bool on = std::abs(value) > 0.9;
        Require(!on || std::abs(m_compensation) <= kNoticeable, kIncompatibleSetting);
        m_processor.Tell(Backlight, on);
        m_backlight = on;
    });
}

int CSonyMCB1172::GetBacklightRange(double* minimum, double* maximum)
{
    *minimum = 0;
    *maximum = 1;
    return kSuccess;
}

int CSonyMCB1172::SetAntiFlicker(uint32_t flicker)
{
    return Guarded([&] {
        // CodeOf throws for an unlisted value before Tell runs, so m_flicker and the module both
        // keep the earlier setting.
        m_processor.Tell(Flicker, CodeOf(kFlickers, flicker));
        m_flicker = flicker;
    });
}

// ---- Colours

void CSonyMCB1172::SetWhiteBalance(uint32_t mode)
{
    // Searches by itself, as CodeOf would throw: here an unlisted mode is sent as code 0, the code
    // of mode 1. Mode 0 has code 1.
    const auto* found = std::ranges::find(kWhiteBalances, mode);
    const bool isKnown = found != std::end(kWhiteBalances);
    m_processor.Tell(WhiteBalance, isKnown ? uint8_t(found - kWhiteBalances) : 0);
    // Every mode but 0 counts as automatic white balance in m_automatic.
    m_automatic = mode ? m_automatic | VY_AUTO_CAN_SENSOR_WB : m_automatic & ~VY_AUTO_CAN_SENSOR_WB;
    m_whiteBalance = mode;
}

void CSonyMCB1172::SetWhiteBalanceOffset(SettingRegister address, int32_t offset, int32_t* kept,
                                         int32_t other)
{
    Require(offset >= -128 && offset <= 127);
    m_processor.Write(address, uint8_t(-2 * offset));
    // One switch serves both colours, so the other colour's offset counts too: red going to 0
    // leaves it on while blue is 5.
    m_processor.Tell(UseWhiteBalanceOffsets, offset != 0 || other != 0);
    *kept = offset;
}

int CSonyMCB1172::SensorAutoCommand(uint32_t command, void* data, uint32_t size)
{
    // All the modes of kWhiteBalances added up: 1 + 2 + 4 + 8 + 16 + 32. A new mode there has to
    // be added here too.
    constexpr uint32_t modes = 63;
    const CommandBuffer buffer{data, size};
    return Guarded([&] {
        switch (command) {
        case SwitchWb:
            return SetWhiteBalance(buffer.In<uint32_t>());
        case AskWb:
            return buffer.Put(m_whiteBalance);
        case AskFunctions:
            return buffer.Put(modes);
        case SetRedOffset:
            return SetWhiteBalanceOffset(WhiteRed, buffer.In<int32_t>(), &m_redOffset, m_blueOffset);
        case SetBlueOffset:
            return SetWhiteBalanceOffset(WhiteBlue, buffer.In<int32_t>(), &m_blueOffset, m_redOffset);
        case RedOffset:
            return buffer.PutRecord(m_redOffset);
        case BlueOffset:
            return buffer.PutRecord(m_blueOffset);
        default:
            throw VYIErrorException(kFailure);
        }
    });
}

void CSonyMCB1172::SetScenePreset(uint32_t preset)
{
    // The preset is looked up first, so an unknown one throws before the module hears of it, and
    // m_scene stays.
    m_processor.TellAndExecute(Scene, CodeOf(kScenes, preset), kSceneDone);
    m_scene = preset;
}

int CSonyMCB1172::ScenePreset(uint32_t command, void* data, uint32_t size)
{
    const CommandBuffer buffer{data, size};
    return Guarded([&] {
        switch (command) {
        case VY_SCENE_PRESET_CAPS: {
            uint32_t all = 0;
            // The answer has one bit for each scene: 1 + 2 + 4 + 8 + 16 + 64 + 128 = 223.
            for (const uint32_t scene : kScenes)
                all |= scene;
            return buffer.Put(all);
        }
        case VY_SCENE_PRESET_SET:
            return SetScenePreset(buffer.In<uint32_t>());
        case VY_SCENE_PRESET_GET:
            return buffer.Put(m_scene);
        case VY_SCENE_PRESET_DEFAULT:
            return buffer.Put(1);
        default:
            throw VYIErrorException(kInvalidParameter);
        }
    });
}

int CSonyMCB1172::Sharpness(uint32_t command, void* buffer, uint32_t size)
{
    return AnswerLevel(command, buffer, size, {m_sharpness, -8, 8}, [&](int32_t level) {
        // Inside the class the bare name means this method, so the command needs its namespace. A
        // negative level goes out as a two's complement byte: -8 as 248.
        m_processor.Tell(mcb1172::Sharpness, static_cast<uint8_t>(level));
        m_sharpness = level;
    });
}

int CSonyMCB1172::Saturation(uint32_t command, void* buffer, uint32_t size)
{
    return AnswerLevel(command, buffer, size, {m_saturation, -32, 32}, [&](int32_t level) {
        // The same conversion as for sharpness: -32 is sent as 224.
        m_processor.Tell(mcb1172::Saturation, static_cast<uint8_t>(level));
        m_saturation = level;
    });
}

}
