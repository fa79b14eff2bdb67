// Opening and closing a camera, and what a fresh one is set to.
#include "api/frame.h"
#include "api/multicast_commands.h"
#include "api/network_diagnosis.h"
#include "base/errors.h"
#include "camera/initial_parameter_set.h"
#include "device/automatic/auto_contrast.h"
#include "device/capture/engine.h"
#include "device/conversion/engine.h"
#include "device/conversion/lut.h"
#include "device/device.h"
#include "device/functions/functions.h"
#include "device/sensor/kept_settings.h"
#include "link/event_record.h"
#include "parameters/parameter_sets.h"
#include "parameters/zent_parameter_set.h"
#include "platform/registry.h"
#include "platform/system.h"
#include "renderer/color_correction.h"

#include <vyra/vyra.h>

#include <tuple>

namespace {

// Opens a camera, brings it to its default settings and closes it again. Open takes the board
// through the library, runs SetUp under the camera's lock, and on failure closes the board again.
// SetUp starts the sensor unless the caller declined that, and then loads a stored parameter set
// if one is configured, so that the set overrides the defaults. The idle state policy switched on
// in SetUp is switched off again by a failed opening or by vy_ExitBoard.
constexpr uint32_t kNoWindow = UINT32_MAX; // start the sensor, but leave its settings alone

// Results don't count: the camera works with the settings that it started with.
void SetDefaultTiming(CDevice& device)
{
    CSensorBase& sensor = device.sensor;
    uint32_t clock = 0;
    const uint32_t standard = sensor.GetDefaultPixelClock();
    // A camera already at its standard clock keeps its frame rate and exposure as well.
    if (sensor.GetDeviceClockFrequency(&clock) != kSuccess || clock == standard)
        return;
    if (sensor.SetPixelClock(standard) != kSuccess)
        return;
    // Only after the clock has changed: if that failed, the old frame rate and exposure still
    // belong to the old clock.
    device.capture.SetFrameRate(sensor.GetDefaultFrameRate());
    sensor.ApplyExposureAndTrigger(sensor.GetDefaultExposure(), 0);
}

void SetDefaultColors(CDevice& device)
{
    const CColorCorrection& correction = device.conversion.ColorCorrection();
    if (correction.IsModeSupported(VY_COLOR_CORRECTION_SENSORS_OWN) != kSuccess ||
        device.SetColorCorrection(VY_COLOR_CORRECTION_SENSORS_OWN, nullptr) != kSuccess)
        return;
    // Read after the correction was set, since they are the gains that go with it.
    const auto [red, green, blue] = correction.GetSetGains();
    CheckHeard(device.sensor.SetHardwareGain(static_cast<uint32_t>(VY_KEEP), red, green, blue));
}

// What single sensors need before their first image.
void SetUpSpecialSensor(CDevice& device)
{
    const SensorTraits& traits = device.sensor.Traits();
    if (traits.wantsEachFormatOnce) {
        // Ends with the format it began with, so the sensor is left in RGB24.
        constexpr uint32_t kModes[] = {VY_SET_CM_RGB24, VY_SET_CM_RGB32, VY_CM_CBYCRY_PACKED,
                                       VY_SET_CM_RGB24};
        for (uint32_t colorMode : kModes)
            Check(device.sensor.ApplyColorModeToSensor(colorMode, VY_CONVERTER_JPEG));
    }
    if (traits.correctsColumns &&
        platform::LibrarySetting(platform::Root::Machine, "NoCmosisCorrection") != 1) {
        // A camera without calibration data may still be opened. Any other failure ends the
        // opening.
        if (const int32_t code = device.sensor->SetFpnCorrection(1); code != kNotCalibrated)
            Check(code);
    }
}

void SetDefaultGamma(CDevice& device)
{
    uint32_t first = 0, second = 0, gammaPercent = 100;
    device.sensor.GetDefaultProcessingValues(&first, &second, &gammaPercent);
    // The table wants a factor: 160 percent becomes 1.6. The 100 set above stands for no change,
    // if the sensor gives no value.
    if (const auto lut = device.sensor.GetLut())
        lut->SetGamma(gammaPercent / 100.0);
}

// Cameras of the SDK may start with any of their formats. One that keeps it, as it has none for the colour
// mode, is converted from that.
void ChoosePixelType(CDevice& device)
{
    device.conversion.SetConvertedByIpl(device.sensor->GetPixelFormatFlag());
    const uint32_t colorMode = device.link.colorMode;
    uint32_t supported = 0, converter = 0, standard = 0;
    if (device.link.GetConverterInfo(colorMode, &supported, &converter, &standard) == kSuccess)
        std::ignore = MakeSurely(
            [&] { return device.ChooseSensorPixelType(static_cast<int32_t>(colorMode), converter); });
}

void StartSensor(CDevice& device, uint32_t window)
{
    // Only the sensor's start takes place here: no window, clock, colours or gamma are set, and a
    // failure doesn't stop the opening.
    if (window == kNoWindow) {
        std::ignore = device.sensor.SensorBaseReinit(
            StartWith::Defaults, FitToLink::Yes); // such a program looks after the sensor itself
        return;
    }
    device.capture.SetDisplayWindow(window);
    Check(device.sensor.SensorBaseReinit(StartWith::Defaults, FitToLink::Yes));
    if (device.link.board.IsZent())
        ChoosePixelType(device);
    SetDefaultTiming(device);
    // Comes before SetDefaultColors, which relies on the correction and its supported modes.
    Check(device.InitColorCorrection());
    SetDefaultColors(device);
    device.functions.SetXOffset(static_cast<uint32_t>(device.sensor.GetCcdTimingWord()));
    std::ignore = MakeSurely([&] { return device.InitHotPixelCorrection(); }); // few cameras have a list
    SetUpSpecialSensor(device);
    SetDefaultGamma(device);
}

void LoadInitialParameters(CDevice& device)
{
    constexpr const char* kSets[] = {nullptr, "/cam/set1", "/cam/set2"};
    const uint32_t set = ReadInitialParameterSetSetting();
    // 0 means that no set is wanted, and numbers from 3 on have no entry, so both leave the
    // defaults in place.
    if (set == 0 || set >= std::size(kSets))
        return;
    // The result is dropped: a set that can't be loaded doesn't keep the camera from opening. For
    // a Zent camera only the fact that a set is wanted counts, not its number.
    Guarded([&] {
        if (device.link.board.IsZent())
            LoadInitialZentSet(device);
        else
            LoadParametersFromSource(device, kSets[set]);
    });
}

void SetUp(CDevice& device, uint32_t handle, uint32_t window, bool startSensor)
{
    Check(GetLibrary().ApplyCpuIdleStatePolicy(true));
    device.events.SetCamera(handle, device.GetDeviceId());
    if (startSensor)
        StartSensor(device, window);
    device.autoContrast.InitSupportedFeatures();
    LoadInitialParameters(device);
}

// A camera that can't be set up is closed again.
int32_t Open(uint32_t* handleWord, uint32_t window, bool startSensor)
{
    const platform::Uncancelled thisCall;
    constexpr const char* kName = "vyi_InitBoard";
    CLibrary& library = GetLibrary();
    library.apiLog.WriteTimeStamp();
    // So it is spelt in the logs.
    library.apiLog.Printf("Thread 0x%08X entering %s", platform::ThreadId(), "vyi_InitBjoard");
    if (!handleWord)
        return kFailure;

    // Works on a copy, so that it is still there for the diagnosis after the caller's word has
    // been set to 0.
    uint32_t handle = *handleWord;
    if (int32_t code = Guarded([&] { Check(library.InitBoard(&handle)); })) {
        *handleWord = 0;
        // If the diagnosis itself fails, the code of InitBoard stays as it was.
        Guarded([&] { code = DiagnoseNetworkOpenFailure(handle, code); });
        return TranslateReturnCode(code);
    }
    *handleWord = handle;

    const int32_t code = Guarded([&] {
        // The lock ends with this block, before a failed camera is closed below.
        const LockedCamera device(handle);
        SetUp(*device, handle, window, startSensor);
    });
    if (code != kSuccess) {
        // Guarded one by one, so that the policy is reset even if closing throws.
        Guarded([&] { library.ExitBoard(handle, false, false); });
        Guarded([&] { library.ApplyCpuIdleStatePolicy(false); });
    } else {
        Guarded([&] { multicast::FollowGroupOfCamera(handle); });
    }
    library.UnlockDevice(handle);
    return ReportResult(kName, code);
}

}

int32_t vy_InitBoard(uint32_t* camera, uint32_t window)
{
    bool startSensor = true;
    // The flag is taken out of the caller's word here, so that the library sees the plain camera
    // number.
    if (camera && (*camera & VY_NO_SENSOR)) {
        *camera &= ~uint32_t{VY_NO_SENSOR};
        startSensor = false;
    }
    return Open(camera, window, startSensor);
}

int32_t vy_InitCamera(uint32_t* camera, uint32_t window)
{
    if (!camera)
        return VY_ERROR_PARAMETER;
    const uint32_t wanted = *camera;
    int32_t result = vy_InitBoard(camera, window);
    // One more attempt. The first has changed the caller's word, so the wanted camera must be put
    // back before it.
    if (result == TranslateReturnCode(kSensorInitFailed)) {
        *camera = wanted;
        result = vy_InitBoard(camera, window);
    }
    // Lets the application call again with the same word once the firmware is there.
    if (result == TranslateReturnCode(kNeedsFirmware))
        *camera = wanted;
    return result;
}

int32_t vy_ExitBoard(uint32_t camera)
{
    const platform::Uncancelled thisCall;
    CLibrary& library = GetLibrary();
    if (library.CheckCameraHandle(camera) != kSuccess)
        return RefuseHandle("vy_ExitBoard");
    const int32_t code = Guarded([&] {
        library.ExitBoard(camera, false, false);
        library.ApplyCpuIdleStatePolicy(false);
    });
    if (library.CheckCameraHandle(camera) != kSuccess) // else it couldn't be closed, and still sends images
        Guarded([&] { multicast::LeaveGroupOfCamera(camera); });
    return ReportResult("vy_ExitBoard", code);
}

int32_t vy_ExitCamera(uint32_t camera)
{
    return vy_ExitBoard(camera);
}

int32_t vy_InitTorvil(uint32_t* camera, uint32_t window)
{
    return vy_InitBoard(camera, window);
}

int32_t vy_ExitTorvil(uint32_t camera)
{
    return vy_ExitBoard(camera);
}
