// What happens to the light in the sensor: gains, black level, gamma, binning.
#include "api/command.h"
#include "api/frame.h"
#include "api/settings_gate.h"
#include "device/automatic/auto_controls.h"
#include "device/capture/engine.h"
#include "device/conversion/engine.h"
#include "device/conversion/lut.h"
#include "device/device.h"
#include "device/device_support.h"
#include "device/sensor/kept_settings.h"
#include "device/sensor/sensor_base.h"
#include "img/color_mode_groups.h"

#include <vyra/vyra.h>

#include <array>

using camera::CCamera;

namespace {

constexpr int32_t kHighestGain = 100;

using Gains = std::array<uint32_t, 4>; // master, red, green, blue

// The order of the array is part of the interface: vy_SetHardwareGain and vy_SetHWGainFactor use
// numbers derived from the application's codes as indices into it.
Gains CurrentGains(CDevice& device)
{
    Gains gains{};
    Check(device.sensor.GetCurrentGains(&gains[0], &gains[1], &gains[2], &gains[3]));
    return gains;
}

Gains DefaultGains(CDevice& device)
{
    Gains gains{};
    Check(device.GetDefaultHardwareGains(&gains[0], &gains[1], &gains[2], &gains[3]));
    return gains;
}

// VY_KEEP is the lower bound, so it passes together with the gains up to 100.
void CheckGain(int32_t gain)
{
    Require(gain >= VY_KEEP && gain <= kHighestGain);
}

// All arguments are checked before the automatic gain is switched off, so a refused call leaves it
// running.
int SetGains(CDevice& device, int32_t master, int32_t red, int32_t green, int32_t blue)
{
    Awake(device);
    RequireSensorSettings(device);
    for (int32_t gain : {master, red, green, blue})
        CheckGain(gain);
    const SensorInfoRecord info = SensorInfo(device);
    // A colour channel that the sensor lacks may only be given as VY_KEEP. The master gain isn't
    // part of this test.
    const bool supported = (red == VY_KEEP || info.redGain) && (green == VY_KEEP || info.greenGain) &&
                           (blue == VY_KEEP || info.blueGain);
    Require(supported, kNotSupported);
    // A kept master gain doesn't disturb the automatic control, so the colour gains can be changed
    // while it runs.
    if (master != VY_KEEP)
        device.autoContrast.Enable(CAutoContrastCtrl::Gain, false);
    TakeControlFromCamera(device, kSensorGains);
    return device.sensor.SetHardwareGain(master, red, green, blue);
}

int SetAutomaticGain(CDevice& device, int32_t red, int32_t green, int32_t blue)
{
    Require(SensorInfo(device).masterGain, kFailure);
    Require(ImageController(device).GetMode() == 0, kNotSupported);
    for (int32_t gain : {red, green, blue})
        CheckGain(gain);
    Awake(device);
    // The master gain is left to the automatic control, and only the colours are set by hand. A
    // failure here doesn't stop the switch below; it is kept and returned in preference to the
    // result of the switch.
    const int result = device.sensor.SetHardwareGain(VY_KEEP, red, green, blue);
    const int switched = SwitchGain(device, true);
    return result != kSuccess ? result : switched;
}

// The channel is 0 for master, then red, green and blue, and is added to the command to select the
// table. A failure answers -1, which the exported function hands on as a value.
int32_t FactorOf(CDevice& device, uint32_t channel, uint32_t gain)
{
    uint32_t factor = 0;
    const int result = device.sensor.GetGainFactorTable(VY_GAIN_FACTOR_GET + channel, gain, &factor);
    return result == kSuccess ? static_cast<int32_t>(factor) : -1;
}

constexpr uint32_t kHighestBlackLevel = 255;

struct BlackLevel
{
    uint32_t automatic, offset;
};

BlackLevel CurrentBlackLevel(CDevice& device)
{
    const SensorSettings& settings = device.sensor.settings;
    return {settings.blackLevelMode, settings.blackLevelOffset};
}

// Bit 0 says that the mode can change, bit 1 that the offset can. Where both abilities exist and
// the sensor has keepsAutomaticOffset, the answer is 3 in manual mode but 1 in automatic mode, so
// it has to be asked again after a change of mode.
uint32_t GetBlackLevelAbilities(CDevice& device)
{
    const uint32_t caps = device.sensor.GetBlackLevelCaps();
    const bool onlyByHand = device.sensor.Traits().keepsAutomaticOffset;
    const bool offset =
        (caps & CCamera::kBlackLevelCanChange) && !(onlyByHand && CurrentBlackLevel(device).automatic);
    return (caps & CCamera::kBlackLevelModeCanChange ? 1 : 0) | (offset ? 2 : 0);
}

int SetBlackLevelMode(CDevice& device, uint32_t automatic)
{
    uint32_t standard = 0;
    uint32_t standardOffset = 0;
    Check(device.sensor->GetBlackLevelMode(&standard, &standardOffset));
    // A sensor with a fixed mode still accepts a request for its own default, so applications can
    // set the standard mode without asking for the abilities first.
    if (automatic != standard && !(device.sensor.GetBlackLevelCaps() & CCamera::kBlackLevelModeCanChange))
        return kNotSupported;
    BlackLevel level = CurrentBlackLevel(device);
    if (automatic == level.automatic)
        return kSuccess;
    // Some sensors need a certain offset in automatic mode, and it replaces the current one when
    // that mode is entered. Zero means that there is no such need, and the offset stays.
    const uint8_t needed = device.sensor.Traits().automaticOffset;
    if (automatic == 1 && needed != 0)
        level.offset = needed;
    return device.sensor.SetBlackLevel(automatic, level.offset);
}

int SetBlackLevelOffset(CDevice& device, uint32_t offset)
{
    if (!(device.sensor.GetBlackLevelCaps() & CCamera::kBlackLevelCanChange))
        return kNotSupported;
    const BlackLevel level = CurrentBlackLevel(device);
    // The present offset is accepted without a range check or a write to the sensor. Only a real
    // change must lie within 0 to 255.
    if (offset == level.offset)
        return kSuccess;
    CheckRange(offset, 0, kHighestBlackLevel, 1);
    return device.sensor.SetBlackLevel(level.automatic, offset);
}

constexpr uint32_t kHighestGamma = 1000; // hundredths

// Adding a half before the cast rounds to the nearest number. 1.15 * 100 is slightly below 115 in
// floating point and would be cut to 114; with the half it becomes 115. This works for values from
// zero up, as the cast cuts towards zero.
int32_t Hundredths(double value)
{
    return static_cast<int32_t>(value * 100 + 0.5);
}

// Raw images pass the lookup table only where a device feature says so.
void CheckLutInUse(CDevice& device)
{
    if (!camera::IsSensorRawMode(device.link.colorMode))
        return;
    uint32_t inUse = 0;
    Check(device.DeviceFeatureCommand(VY_DEVICE_FEATURE_GET_RAW_LUT, &inUse, sizeof inUse));
    Require(inUse, kInvalidColorFormat);
}

// Decides for binning and subsampling whether the result is a value or a status. A question
// missing here would have its answer translated like an error code and stored as the last error.
bool IsQuestion(int32_t mode)
{
    return mode == VY_GET_BINNING || mode == VY_GET_BINNING_CAPS || mode == VY_GET_BINNING_KIND ||
           mode == VY_GET_BINNING_X || mode == VY_GET_BINNING_Y;
}

}

int32_t vy_SetHardwareGain(uint32_t camera, int32_t master, int32_t red, int32_t green, int32_t blue)
{
    return Call("vy_SetHardwareGain", camera, [&](CDevice& device) -> Answer {
        // The master argument doubles as the question. The four codes must follow each other in
        // the order of Gains, since the distance to the first is the index: VY_GET_GAIN + 2 reads
        // the green gain. The other arguments are ignored then.
        if (master >= VY_GET_GAIN && master <= VY_GET_BLUE_GAIN)
            return Value(CurrentGains(device)[master - VY_GET_GAIN]);
        if (master >= VY_GET_GAIN_DEFAULT && master <= VY_GET_BLUE_GAIN_DEFAULT)
            return Value(DefaultGains(device)[master - VY_GET_GAIN_DEFAULT]);
        if (master == VY_AUTO_GAIN)
            return SetAutomaticGain(device, red, green, blue);
        return SetGains(device, master, red, green, blue);
    });
}

int32_t vy_SetHWGainFactor(uint32_t camera, int32_t mode, int32_t value)
{
    return Call("vy_SetHWGainFactor", camera, [&](CDevice& device) -> Answer {
        // The lowest two bits of the mode select the channel and the rest is the command, so
        // VY_GAIN_FACTOR_GET + 3 asks for blue. This holds as long as the commands are multiples
        // of four.
        const uint32_t channel = mode & 3;
        switch (mode & ~3) {
        case VY_GAIN_FACTOR_GET:
            return Value(FactorOf(device, channel, CurrentGains(device)[channel]));
        case VY_GAIN_FACTOR_SET: {
            TakeControlFromCamera(device, kSensorGains);
            // The sensor gets the whole mode with its channel bits, not the bare command.
            const int32_t reached = device.sensor.SetHwGainFactor(mode, value, 1);
            // The comparison with the full mode is true for channel 0 only, so setting a colour
            // factor leaves the automatic gain on, and so does a failed attempt.
            if (mode == VY_GAIN_FACTOR_SET && reached != -1)
                device.autoContrast.Enable(CAutoContrastCtrl::Gain, false); // which would change it again
            return Value(reached);
        }
        case VY_GAIN_FACTOR_DEFAULT:
            return Value(FactorOf(device, channel, DefaultGains(device)[channel]));
        case VY_GAIN_FACTOR_OF:
            return Value(FactorOf(device, channel, value));
        default:
            return Value(-1);
        }
    });
}

int32_t vy_SetGainBoost(uint32_t camera, uint32_t mode)
{
    return Call("vy_SetGainBoost", camera, [&](CDevice& device) -> Answer {
        // Both questions are answered before Awake, so asking doesn't wake the camera.
        if (mode == VY_GET_GAIN_BOOST)
            return Value(device.sensor.GetGainBoost());
        if (mode == VY_GET_GAIN_BOOST_CAPS)
            return Value(device.sensor.GetGainBoostSupport());
        Awake(device);
        return device.sensor.SetGainBoost(OnOrOff(mode));
    });
}

int32_t vy_SetGlobalShutter(uint32_t camera, uint32_t mode)
{
    return Call("vy_SetGlobalShutter", camera, [&](CDevice& device) -> Answer {
        if (mode == VY_GET_GLOBAL_SHUTTER)
            return Value(device.sensor.GetGlobalShutterState()); // answers the state
        if (mode == VY_GET_GLOBAL_SHUTTER_CAPS)
            return Value(device.sensor.GetGlobalShutterSupport());
        Awake(device);
        return device.sensor.SetGlobalShutter(OnOrOff(mode));
    });
}

int32_t vy_SetHardwareGamma(uint32_t camera, uint32_t mode)
{
    return Call("vy_SetHardwareGamma", camera, [&](CDevice& device) -> Answer {
        LogNumbers({int32_t(mode)});
        if (mode == VY_GET_HARDWARE_GAMMA)
            return Value(device.sensor.settings.hardwareGamma);
        if (mode == VY_GET_HARDWARE_GAMMA_CAPS)
            return Value(device.sensor.GetHardwareGammaSupport());
        Awake(device);
        return device.sensor.SetHardwareGamma(OnOrOff(mode));
    });
}

int32_t vy_Blacklevel(uint32_t camera, uint32_t command, void* parameter, uint32_t size)
{
    return Call("vy_Blacklevel", camera, [&](CDevice& device) -> Answer {
        const CommandBuffer buffer{parameter, size};
        // GetBlackLevelMode gives mode and offset together; this takes the half that wasn't asked
        // for.
        uint32_t other = 0;
        switch (command) {
        case VY_BLACKLEVEL_CAPS:
            return buffer.Out<uint32_t>([&] { return GetBlackLevelAbilities(device); });
        case VY_BLACKLEVEL_MODE_DEFAULT:
            return buffer.Out<uint32_t>(
                [&](uint32_t& mode) { return device.sensor->GetBlackLevelMode(&mode, &other); });
        case VY_BLACKLEVEL_GET_MODE:
            return buffer.Out<uint32_t>([&] { return CurrentBlackLevel(device).automatic; });
        case VY_BLACKLEVEL_SET_MODE:
            return SetBlackLevelMode(device, OnOrOff(buffer.In<uint32_t>()));
        case VY_BLACKLEVEL_DEFAULT:
            return buffer.Out<uint32_t>(
                [&](uint32_t& offset) { return device.sensor->GetBlackLevelMode(&other, &offset); });
        case VY_BLACKLEVEL_RANGE:
            return buffer.Out<VY_RANGE>([] { return VY_RANGE{0, kHighestBlackLevel, 1}; });
        case VY_BLACKLEVEL_GET:
            return buffer.Out<uint32_t>([&] { return CurrentBlackLevel(device).offset; });
        case VY_BLACKLEVEL_SET:
            return SetBlackLevelOffset(device, buffer.In<uint32_t>());
        default:
            return kNotSupported;
        }
    });
}

int32_t vy_SetBlCompensation(uint32_t camera, int32_t on, int32_t offset)
{
    return Call("vy_SetBlCompensation", camera, [&](CDevice& device) -> Answer {
        const BlackLevel current = CurrentBlackLevel(device);
        BlackLevel standard{};
        // The first argument is either a question, answered at once, or a new mode. VY_KEEP, 0 and
        // 1 go on to the change below, and other numbers are refused before the camera is woken.
        switch (on) {
        case VY_GET_BLACK_LEVEL_MODE:
            return Value(current.automatic);
        case VY_GET_BLACK_LEVEL:
            return Value(current.offset);
        case VY_GET_BLACK_LEVEL_MODE_DEFAULT:
            Check(device.sensor->GetBlackLevelMode(&standard.automatic, &standard.offset));
            return Value(standard.automatic);
        case VY_GET_BLACK_LEVEL_DEFAULT:
            Check(device.sensor->GetBlackLevelMode(&standard.automatic, &standard.offset));
            return Value(standard.offset);
        case VY_GET_BLACK_LEVEL_CAPS:
            return Value(device.sensor.GetBlackLevelCaps());
        case VY_KEEP:
        case 0:
        case 1:
            break;
        default:
            return kInvalidParameter;
        }
        Awake(device);
        if (offset != VY_KEEP)
            CheckRange(offset, 0, kHighestBlackLevel, 1);
        // Kept parts are filled in from the current level, so one write covers both. At mode 1 and
        // offset 30, VY_KEEP with 40 sets mode 1 and offset 40, while VY_KEEP for both writes
        // nothing.
        const uint32_t newMode = on == VY_KEEP ? current.automatic : on;
        const uint32_t newOffset = offset == VY_KEEP ? current.offset : offset;
        if (newMode == current.automatic && newOffset == current.offset)
            return kSuccess;
        return device.sensor.SetBlackLevel(newMode, newOffset);
    });
}

int32_t vy_Gamma(uint32_t camera, uint32_t command, void* parameter, uint32_t size)
{
    return Call("vy_Gamma", camera, [&](CDevice& device) -> Answer {
        // Stands before the switch, so a sensor without gamma refuses the questions too, even the
        // one for the constant default.
        Require(device.sensor.GetGammaSupport(), kNotSupported);
        const CommandBuffer buffer{parameter, size};
        switch (command) {
        case VY_GAMMA_SET: {
            const auto gamma = buffer.In<uint32_t>();
            CheckRange(gamma, 1, kHighestGamma, 1);
            // Has to come before the change: for a raw format that bypasses the table the call
            // fails with kInvalidColorFormat, and the old gamma stays.
            CheckLutInUse(device);
            // The C interface counts in hundredths and the device in plain factors: 220 becomes
            // 2.2, and the limit of 1000 stands for 10.0.
            return device.SetGamma(gamma / 100.0);
        }
        case VY_GAMMA_DEFAULT:
            return buffer.Out<uint32_t>([] { return 100; });
        case VY_GAMMA_GET:
            return buffer.Out<uint32_t>([&] { return Hundredths(device.GetGamma()); });
        default:
            return kInvalidParameter;
        }
    });
}

int32_t vy_SetGamma(uint32_t camera, int32_t gamma)
{
    return Call("vy_SetGamma", camera, [&](CDevice& device) -> Answer {
        if (gamma == VY_GET_GAMMA) {
            if (!device.sensor.GetGammaSupport())
                return kFailure;
            return Value(Hundredths(device.GetGamma()));
        }
        // Here VY_KEEP doesn't keep the present gamma but sets the neutral 1.0, the same as the
        // default that vy_Gamma answers.
        if (gamma == VY_KEEP)
            gamma = 100;
        CheckRange(gamma, 1, kHighestGamma, 1);
        Require(device.sensor.GetGammaSupport(), kNotSupported); // before the curve changes its place
        // Puts the curve into the camera's table before the new gamma is set; a failure of this
        // step throws and leaves the gamma unchanged.
        Check(device.sensor.GetLut()->SetMode(CLut::kCameraLutMode));
        return device.SetGamma(gamma / 100.0);
    });
}

int32_t vy_SetBinning(uint32_t camera, int32_t mode)
{
    return Call("vy_SetBinning", camera, [&](CDevice& device) -> Answer {
        // One function serves questions and changes, so the flag beside the result tells the frame
        // which of them it was.
        return {BinningCommand(camera, device, mode), IsQuestion(mode)};
    });
}

int32_t vy_SetSubSampling(uint32_t camera, int32_t mode)
{
    return Call("vy_SetSubSampling", camera, [&](CDevice& device) -> Answer {
        return {SubsamplingCommand(camera, device, mode), IsQuestion(mode)};
    });
}

int32_t vy_AutoOffsetAdjustment(uint32_t camera)
{
    return Call("vy_AutoOffsetAdjustment", camera, [&](CDevice& device) -> Answer {
        // Starts at 0, so a query that writes nothing counts as not live. A running capture is
        // stopped first, and if that fails the adjustment isn't tried.
        uint32_t live = 0;
        device.link.IsCapturing(&live);
        if (live)
            Check(device.link.StopLive(VY_STOP_NOW)); // not started again
        return device.sensor.AutoOffsetAdjustment();
    });
}

int32_t vy_SetSaturation(uint32_t camera, int32_t u, int32_t v)
{
    return Call("vy_SetSaturation", camera, [&](CDevice& device) -> Answer {
        constexpr uint32_t kHighestSaturation = 200;
        // Each question has its own argument: the one for U is looked for in u and the one for V
        // in v. When both are asked at once, only U is answered.
        if (u == VY_GET_SATURATION_U)
            return Value(Hundredths(device.conversion.GetSaturationU()));
        if (v == VY_GET_SATURATION_V)
            return Value(Hundredths(device.conversion.GetSaturationV()));
        // Both numbers are checked before either is used, so a bad v leaves u unchanged as well.
        // VY_KEEP has no special meaning here; 100 stands for a factor of 1.0 and 200 for 2.0.
        CheckRange(u, 0, kHighestSaturation, 1);
        CheckRange(v, 0, kHighestSaturation, 1);
        device.conversion.SetSaturation(u / 100.0, v / 100.0);
        // The colour correction is applied again after the new factors are stored, so that it is
        // worked out with them and not with the old ones.
        Insist([&] { return device.ReapplyColorCorrection(); });
        return kSuccess;
    });
}

int32_t vy_SetAGC(uint32_t camera, int32_t value)
{
    return Call("vy_SetAGC", camera, [&](CDevice&) -> Answer {
        constexpr int32_t kGetAgc = 0x8000;
        // Only the question has an answer, a constant 0; every attempt to set something is refused
        // as an invalid parameter.
        return value == kGetAgc ? Value(0) : Answer(kInvalidParameter);
    });
}

int32_t vy_SetBrightness(uint32_t camera, int32_t)
{
    // The second argument has no name because it isn't looked at: with a valid handle each number
    // gets the same refusal.
    return CallUnsupported("vy_SetBrightness", camera, kNotSupported);
}

int32_t vy_SetContrast(uint32_t camera, int32_t)
{
    return CallUnsupported("vy_SetContrast", camera, kNotSupported);
}
