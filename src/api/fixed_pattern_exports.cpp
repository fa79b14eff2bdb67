// The fixed pattern of a sensor: measured, stored in the camera and removed from there.
#include "api/command.h"
#include "api/frame.h"
#include "base/board_types.h"
#include "device/device.h"
#include "device/fpn_calibration.h"
#include "device/sensor/sensor_base.h"
#include "link/fpn_eeprom.h"
#include "parameters/parameter_sets.h"

#include <vyra/vyra.h>

#include <algorithm>
#include <tuple>
#include <utility>
#include <vector>

namespace {

// Throws unless the sensor can correct its pattern and the board qualifies: USB 2 and USB 3 boards
// need canCalibrateFpn or must be kUsb3KB, while others pass on the sensor's ability alone.
void CheckCalibrationAllowed(CDevice& device, bool isForced)
{
    const CDrvQueueMgr& link = device.link;
    const bool isOlderBoard = link.board.IsUsb3() || link.board.IsUsb2();
    Require(device.sensor->CanCorrectFpn(), kNotSupported);
    Require(!isOlderBoard || link.board.canCalibrateFpn || link.board.Is(board::kUsb3KB), kNotSupported);
    uint32_t hasData = 0;
    Check(device.DeviceFeatureCommand(VY_DEVICE_FEATURE_FPN_DATA, &hasData, sizeof hasData));
    // Refuses only when three things meet: data is present, the call isn't forced and the sensor
    // reports busy. With hasData 0 a busy sensor passes too.
    Require(hasData != 1 || isForced || !device.sensor->IsFpnCalibrationBusy(), kNotSupported);
}

void RunCalibrationPasses(CDevice& device, bool isForced)
{
    constexpr uint32_t kFrames = 8, kLevels = 2;
    const CalibratedClocks& plan = TraitsOf(device.GetSensorId()).calibratedClocks;
    const uint32_t passes = device.link.IsNetworkCamera() ? plan.onNetwork : plan.count;
    Require(passes != 0, kNotSupported);
    // Starting at passes lets the first pass run before the real count is known. With 4 passes
    // planned and GetPixelClockCount answering 2, passes 0 and 1 run and the loop ends before pass
    // 2.
    uint32_t clocks = passes; // some boards have fewer, which shows once the calibration runs
    for (uint32_t pass = 0; pass < std::min(passes, clocks); pass++) {
        const uint32_t colorMode = pass < plan.firstWith8Bits ? VY_CM_SENSOR_RAW10 : VY_CM_SENSOR_RAW8;
        std::vector<double> gains, offsets;
        CalibrateFpnSoftware(device, colorMode, kFrames, kLevels, pass, gains, offsets);
        Check(device.sensor->GetPixelClockCount(&clocks));
        Check(device.sensor.FpnCalibrationStep(std::move(gains), std::move(offsets), isForced, pass));
    }
}

// Forced, it replaces even a calibration that is locked: applications give VY_EEPROM_KEY for it.
int32_t CalibrateFixedPattern(CDevice& device, bool isForced)
{
    CheckCalibrationAllowed(device, isForced);
    Check(ApplyDefaultParameterSet(device));
    uint32_t off = 0;
    // The stored correction and the hardware gains go to zero before the first frame, or the
    // passes would measure a pattern that is already corrected or amplified.
    Check(device.DeviceFeatureCommand(VY_DEVICE_FEATURE_SET_FPN, &off, sizeof off));
    Check(device.sensor.SetHardwareGain(0, 0, 0, 0));

    // Guarded turns an exception into a code, so that the clean-up and the timing below run after
    // a failed pass as well.
    const int result = Guarded([&] { RunCalibrationPasses(device, isForced); });
    if (result != kSuccess) // takes the camera out of its calibration; the first failure counts
        std::ignore = device.sensor->SetFpnCorrection(0);
    uint32_t clock = 0;
    device.sensor.GetDeviceClockFrequency(&clock);
    device.sensor.ApplyTiming(device.sensor.GetDefaultFrameRate());
    return result;
}

}

int32_t vy_CalibrateFPN(uint32_t camera, uint32_t command, void* parameter, uint32_t size)
{
    return Call("vy_CalibrateFPN", camera, [&](CDevice& device) -> Answer {
        // The word is optional for a run: only four bytes that hold VY_EEPROM_KEY force it, and a
        // missing word, another size or another value gives an unforced calibration instead of an
        // error.
        const bool hasWord = parameter && size == sizeof(uint32_t);
        const CommandBuffer word{parameter, size};
        switch (command) {
        case VY_CALIBRATE_FPN_RUN:
            return CalibrateFixedPattern(device, hasWord && word.In<uint32_t>() == VY_EEPROM_KEY);
        case VY_CALIBRATE_FPN_LOCKED:
            return hasWord ? word.Out<uint32_t>([&] { return device.sensor->IsFpnCalibrationBusy(); })
                           : kSuccess;
        case VY_CALIBRATE_FPN_ERASE:
            return device.link.GetFpnCorrectionAccess()->EraseFpnBlock();
        default:
            return kInvalidParameter;
        }
    });
}
