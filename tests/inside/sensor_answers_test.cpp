// What the sensor core answers where a sensor lacks something: one without a class, a classic one, a camera
// object.
#include "base/errors.h"
#include "device/sensor/sensor_base.h"
#include "platform/system.h"
#include "tests/inside/recording_driver.h"

#include <gtest/gtest.h>

#include <functional>

namespace {

// Adds nothing but the inherited constructors, so the camera column of the table shows how
// CSensorBase answers when the object behind it overrides none of CCamera's methods.
struct BareCamera : camera::CCamera
{
    using CCamera::CCamera;
};

// One row of the table: a call, the label printed when it fails, and the exact answer expected
// from each of three differently equipped sensors.
struct Question
{
    const char* name;
    // Returning double lets calls that yield int, unsigned or double share one signature. 32-bit
    // integers convert exactly, so comparing with == is sound, but signedness counts: a signed -1
    // becomes -1.0, while an unsigned 0xFFFFFFFF would become 4294967295.
    std::function<double(CSensorBase&)> ask;
    // Rows are filled by position, so this order has to match the last three numbers of each row.
    // The second one is compared with the sensor called classic in the test, the one that selects
    // 7.
    double unknown, mt9d001, camera; // answers
};

// Scratch target shared by many rows and not reset between them. Only return values are compared,
// so a new row must not rely on what this holds; one that needs a particular input should set it
// itself, as an earlier row may have changed it.
uint32_t word = 0;
// The range rows pass this same address for all three results, so the results overwrite each
// other. That is enough here because those rows compare the return code alone.
double value = 0;
// Zero-initialised list shared by the multi-AOI rows that need only a valid address. It is handed
// over by non-const pointer, so it is scratch space like the two variables above.
VY_AOI_LIST noAreas{};

// Rows call through either s. or s->. Since s is a reference, the arrow goes through an operator->
// of CSensorBase, so swapping one form for the other may change what is tested. Paired rows show
// where the argument decides: SetHardwareGamma(1) expects 7 from all three sensors and
// SetHardwareGamma(0) expects 0, yet SetBadPixelCorrection with 0 still expects 32 from the sensor
// without a class.
const Question kQuestions[]{
    {"GetSensorInfo",
     [](CSensorBase& s) {
         // Only supplies a valid address. The next row passes nullptr instead and expects 32 from
         // all three sensors, including the two that answer 0 here.
         SensorInfoRecord info;
         return s.GetSensorInfo(&info);
     },
     32, 0, 0},
    {"GetSensorInfo, nowhere", [](CSensorBase& s) { return s.GetSensorInfo(nullptr); }, 32, 32, 32},
    {"BeginStandby", [](CSensorBase& s) { return s.BeginStandby(); }, 7, 0, 0},
    {"EndStandby", [](CSensorBase& s) { return s.EndStandby(); }, 0, 0, 0},
    {"GetAoiPosXInc", [](CSensorBase& s) { return s.GetAoiPosXInc(); }, 4, 4, 4},
    {"GetAoiPosYInc", [](CSensorBase& s) { return s.GetAoiPosYInc(); }, 2, 2, 2},
    {"GetAoiWidthMin", [](CSensorBase& s) { return s.GetAoiWidthMin(0, 0); }, 16, 16, 0},
    {"SetMirror", [](CSensorBase& s) { return s.SetMirror(8); }, 5, 5, 5},
    {"GetMirror", [](CSensorBase& s) { return s->GetMirror(&word); }, 32, 32, 0},
    {"SetHardwareGain", [](CSensorBase& s) { return s.SetHardwareGain(1, 1, 1, 1); }, 32, 0, 0},
    {"LoadGainFactorTables", [](CSensorBase& s) { return s.LoadGainFactorTables(); }, -1, 0, 0},
    {"SetGainBoost", [](CSensorBase& s) { return s.SetGainBoost(1); }, 7, 0, 0},
    {"GetGainBoost", [](CSensorBase& s) { return s.GetGainBoost(); }, 7, 0, 0},
    {"SetBlackLevel", [](CSensorBase& s) { return s.SetBlackLevel(0, 0); }, 32, 0, 0},
    {"GetBlackLevelCaps", [](CSensorBase& s) { return s.GetBlackLevelCaps(); }, 0, 0x20, 0},
    {"SetHardwareGamma", [](CSensorBase& s) { return s.SetHardwareGamma(1); }, 7, 7, 7},
    {"SetHardwareGamma, off", [](CSensorBase& s) { return s.SetHardwareGamma(0); }, 0, 0, 0},
    {"EnableHdr", [](CSensorBase& s) { return s.EnableHdr(1); }, 7, 7, 7},
    {"SetBadPixelCorrection", [](CSensorBase& s) { return s.SetBadPixelCorrection(1, 0); }, 32, 32, 0},
    {"SetBadPixelCorrection, off", [](CSensorBase& s) { return s.SetBadPixelCorrection(0, 0); }, 32, 0, 0},
    {"SetHotPixelMode", [](CSensorBase& s) { return s.SetHotPixelMode(1); }, 5, 5, 5},
    {"GetSensorHotPixelState", [](CSensorBase& s) { return s.GetSensorHotPixelState(&word); }, 5, 5, 0},
    {"IsFpnCalibrationBusy", [](CSensorBase& s) { return s->IsFpnCalibrationBusy(); }, 1, 1, 0},
    {"GetPixelClockStep", [](CSensorBase& s) { return s.GetPixelClockStep(); }, 1, 1, 1},
    {"GetPixelClockCount", [](CSensorBase& s) { return s->GetPixelClockCount(&word); }, 5, 5, 5},
    {"GetFrameTimeRange", [](CSensorBase& s) { return s.GetFrameTimeRange(&value, &value, &value); }, 32, -1,
     0},
    {"GetFrameRate", [](CSensorBase& s) { return s.GetFrameRate(); }, 0, -1, 1},
    {"GetCurrentExposure", [](CSensorBase& s) { return s.GetCurrentExposure(); }, -1, -1, 0},
    {"GetExposureTime", [](CSensorBase& s) { return s.GetExposureTime(&value); }, 5, 5, 0},
    {"SetLongExposure", [](CSensorBase& s) { return s.SetLongExposure(1); }, 5, 5, 7},
    {"SetGlobalShutter", [](CSensorBase& s) { return s.SetGlobalShutter(1); }, 7, 7, 7},
    {"GetGlobalShutterState", [](CSensorBase& s) { return s.GetGlobalShutterState(); }, 7, 7, 7},
    {"GetGlobalFlash", [](CSensorBase& s) { return s.GetGlobalFlash(&word, &word); }, 7, -1, 0},
    {"PrepareCapture", [](CSensorBase& s) { return s.PrepareCapture(1); }, 7, 0, 7},
    {"GetExtendedRegister",
     [](CSensorBase& s) {
         uint16_t v;
         return s.GetExtendedRegister(0, &v);
     },
     -1, -1, -1},
    {"SetSensorTestImage", [](CSensorBase& s) { return s.SetSensorTestImage(4, 0); }, 7, 7, 32},
    {"SetSensorTestImage, off", [](CSensorBase& s) { return s.SetSensorTestImage(0, 0); }, 0, 0, 0},
    {"ImageFormat 3", [](CSensorBase& s) { return s.ImageFormat(3, &word, 4); }, -1, -1, 32},
    {"ImageFormat 1", [](CSensorBase& s) { return s.ImageFormat(1, &word, 4); }, 5, 5, 0},
    {"SetSensorAutoReference", [](CSensorBase& s) { return s.SetSensorAutoReference(1); }, 5, 5, 0},
    {"SetSensorAutoEnable", [](CSensorBase& s) { return s.SetSensorAutoEnable(0x8808, 1); }, 5, 5, 7},
    {"SetExposureCorrection", [](CSensorBase& s) { return s->SetExposureCorrection(1); }, 7, 7, 7},
    {"GetExposureCorrection", [](CSensorBase& s) { return s.GetExposureCorrection(nullptr); }, 32, 32, 32},
    {"Sharpness, null", [](CSensorBase& s) { return s.Sharpness(7, &word, 4); }, 7, 7, 7},
    {"Saturation 1", [](CSensorBase& s) { return s.Saturation(1, &word, 4); }, 7, 7, 7},
    {"Focus 0", [](CSensorBase& s) { return s.Focus(0, &word, 4); }, 0, 0, 0},
    {"Focus 3", [](CSensorBase& s) { return s.Focus(3, &word, 4); }, 5, 5, 7},
    {"ScenePreset 1", [](CSensorBase& s) { return s.ScenePreset(1, &word, 4); }, 7, 7, 7},
    {"SensorAutoCommand 3", [](CSensorBase& s) { return s.SensorAutoCommand(3, &word, 4); }, 0, 0, 0},
    {"SensorAutoCommand 2", [](CSensorBase& s) { return s.SensorAutoCommand(2, &word, 4); }, 7, 7, 7},
    {"ApplyMultiAoi",
     [](CSensorBase& s) {
         // A fresh empty list for each call, so nothing that other rows leave in noAreas can
         // influence the expected -1.
         VY_AOI_LIST l{};
         return s.ApplyMultiAoi(&l);
     },
     -1, -1, -1},
    {"ResetMultiAoi", [](CSensorBase& s) { return s->ResetMultiAoi(); }, 5, 5, 5},
    {"GetMultiAoiSizeMin",
     [](CSensorBase& s) {
         // Two words, as the call gets a single pointer for a pair; the shared single word would
         // not offer the room.
         uint32_t pair[2];
         return s->GetMultiAoiSizeMin(pair);
     },
     -1, -1, -1},
    {"SetAoiExt", [](CSensorBase& s) { return s->SetAoiExt(0, 0, 0, 0); }, 5, 5, 5},
    {"GetSensorScalerInfo",
     [](CSensorBase& s) {
         // The true size is passed here and gives 5. The next row passes 4 and expects 32 from the
         // same three sensors, so a wrong size has to be reported ahead of the missing feature.
         VY_SENSOR_SCALER i;
         return s.GetSensorScalerInfo(&i, sizeof i);
     },
     5, 5, 5},
    {"GetSensorScalerInfo, small", [](CSensorBase& s) { return s.GetSensorScalerInfo(&word, 4); }, 32, 32,
     32},
    {"WriteTimingRegister", [](CSensorBase& s) { return s.WriteTimingRegister(0, 1, 0); }, 32, 32, 32},
    {"ReadFpgaRegister", [](CSensorBase& s) { return s.ReadFpgaRegister(0, &word, 4); }, 7, 7, 7},
    {"ReadFpgaRegisterCamera", [](CSensorBase& s) { return s.ReadFpgaRegisterCamera(0, &word); }, 5, 5, 5},
    {"DeviceFeature 23", [](CSensorBase& s) { return s.DeviceFeatureCommand(23, &word, 4); }, 5, 5, 7},
    {"DeviceFeature 1, wrong size", [](CSensorBase& s) { return s.DeviceFeatureCommand(1, &word, 8); }, 32,
     32, 32},
    {"AutoOffsetAdjustment", [](CSensorBase& s) { return s.AutoOffsetAdjustment(); }, 32, 32, 0},
    {"SetAoi",
     [](CSensorBase& s) {
         return s->SetAoi({0, 0, 99, 99}, false);
     },
     32, 0, 0},
    {"SetBinning", [](CSensorBase& s) { return s->SetBinning(0); }, 32, 32, 0},
    {"SetSubsampling", [](CSensorBase& s) { return s->SetSubsampling(0); }, 32, 0, 0},
    {"SetTriggerMode", [](CSensorBase& s) { return s->SetTriggerMode(0); }, 32, 0, 0},
    {"ExtendPixelClocks", [](CSensorBase& s) { return s->ExtendPixelClocks(0); }, 7, 7, 0},
    {"GetAoiWidthInc", [](CSensorBase& s) { return s.GetAoiWidthInc(); }, 4, 4, 4},
    {"GetAoiHeightInc", [](CSensorBase& s) { return s.GetAoiHeightInc(); }, 2, 2, 2},
    {"GetAoiHeightMin", [](CSensorBase& s) { return s.geometry.maxHeight = 480, s.GetAoiHeightMin(0, 0); },
     480, 4, 0},
    {"GetPixelClockRange", [](CSensorBase& s) { return s->GetPixelClockRange(&word, &word); }, 32, 0, 0},
    {"GetDefaultPixelClock", [](CSensorBase& s) { return s.GetDefaultPixelClock(); }, 0, 21, 10},
    {"GetPixelClockList", [](CSensorBase& s) { return s->GetPixelClockList(&word); }, 5, 5, 5},
    {"ApplyTiming", [](CSensorBase& s) { return s.ApplyTiming(10); }, -1, 0, 1},
    {"GetExposureRange", [](CSensorBase& s) { return s.GetExposureRange(&value, &value, &value); }, 32, -1,
     0},
    {"GetExposureIncrement", [](CSensorBase& s) { return s.GetExposureIncrement(&value, &value, &value); }, 5,
     5, 0},
    {"GetLongExposure", [](CSensorBase& s) { return s->GetLongExposure(&word); }, 5, 5, 0},
    {"GetGammaSupport", [](CSensorBase& s) { return s.GetGammaSupport(); }, 1, 1, 1},
    {"EnableHdr, off", [](CSensorBase& s) { return s.EnableHdr(0); }, 0, 0, 0},
    {"SetHdrKneepoints", [](CSensorBase& s) { return s.SetHdrKneepoints({}); }, 7, 7, 7},
    {"SetHardwareLut", [](CSensorBase& s) { return s.SetHardwareLut(0, 0, nullptr, 0); }, 7, 7, 7},
    {"FpnCalibrationStep", [](CSensorBase& s) { return s.FpnCalibrationStep({}, {}, 0, 0); }, 5, 5, 5},
    {"GetSupportedTestImageMask", [](CSensorBase& s) { return s.GetSupportedTestImageMask(&word); }, 7, 0, 0},
    {"GetSensorAutoGain", [](CSensorBase& s) { return s.GetSensorAutoGain(&word); }, 5, 5, 5},
    {"GetAutoReferenceDefault", [](CSensorBase& s) { return s.GetAutoReferenceDefault(&word); }, 5, 5, 0},
    {"SetGainMetering", [](CSensorBase& s) { return s.SetGainMetering(1); }, 5, 5, 5},
    {"SetAntiFlicker", [](CSensorBase& s) { return s->SetAntiFlicker(1); }, 7, 7, 7},
    {"Zoom 0", [](CSensorBase& s) { return s.Zoom(0, &word, 4); }, 0, 0, 0},
    {"Zoom 3", [](CSensorBase& s) { return s.Zoom(3, &value, 8); }, 7, 7, 7},
    {"FaceDetection 2", [](CSensorBase& s) { return s.FaceDetection(2, nullptr, 0); }, 5, 5, 7},
    {"ImageStabilization 2", [](CSensorBase& s) { return s.ImageStabilization(2, nullptr, 0); }, 5, 5, 7},
    {"GetLineAoiList", [](CSensorBase& s) { return s->GetLineAoiList(&word, 4); }, 5, 5, 5},
    {"AoiSequenceCommandE2v", [](CSensorBase& s) { return s.AoiSequenceCommandE2v(84, &word, 4); }, 5, 5, 5},
    {"GetMultiAoiSupport", [](CSensorBase& s) { return s.GetMultiAoiSupport(&noAreas); }, 5, 5, 0},
    {"GetDefaultMultiAoi", [](CSensorBase& s) { return s.GetDefaultMultiAoi(&noAreas); }, 5, 5, 5},
    {"CheckMultiAoi", [](CSensorBase& s) { return s->CheckMultiAoi(&noAreas, &word, &word, &word); }, -1, -1,
     0},
    {"SetExtendedRegister", [](CSensorBase& s) { return s->SetExtendedRegister(0, 0); }, -1, -1, -1},
    {"SetAgc", [](CSensorBase& s) { return s.SetAgc(0); }, 32, 32, 32},
};

// Puts each question to three sensors on one recorded device. EXPECT rather than ASSERT lets the
// loop go on after a mismatch, so one run lists each differing row by name.
TEST(SensorAnswers, DependOnWhatThereIs)
{
    // A named local, so it lives until the test ends; an unnamed temporary would be gone before
    // the first question is asked.
    const platform::TimeLapse noWaits;
    // Declared ahead of the sensors because they are built on its base, which has to outlive them.
    RecordedDevice device;
    // Set once before any sensor exists, on the link that all three share, so the board is the
    // same for each column.
    device.base.link.SetBoardType(0x40);
    for (const Question& question : kQuestions) {
        // New sensors for each row keep settings from leaking: the GetAoiHeightMin row writes 480
        // into geometry.maxHeight, and the next row must not see it. The device underneath is
        // shared and does carry over from row to row.
        CSensorBase unknown(device.base), classic(device.base), camera(device.base);
        unknown.SelectSensor(5);
        classic.SelectSensor(7);
        // Selects the same 5 as unknown, so the two differ only by the camera object.
        // BeginStandby, for example, gives 7 without it and 0 with it.
        camera.SelectSensor(5);
        // Installed after the selection, so whatever SelectSensor does to this member, the bare
        // object is the one that gets asked.
        camera.camera = std::make_unique<BareCamera>(5, device.base);
        EXPECT_EQ(question.ask(unknown), question.unknown) << question.name;
        EXPECT_EQ(question.ask(classic), question.mt9d001) << question.name;
        EXPECT_EQ(question.ask(camera), question.camera) << question.name;
    }
}

TEST(SensorAnswers, FailingCameraObjectGetsTheUsualOnes)
{
    // Most overrides pair a value with the failure code -1. The 99 is a marker: if CSensorBase
    // ignored the code and used the output anyway, 99 would turn up in an expectation below.
    struct FailingCamera : camera::CCamera
    {
        using CCamera::CCamera;
        int GetAoiPosXInc(uint32_t* out) override { return Give(out, 99, -1); }
        int GetAoiHeightInc(uint32_t* out) override { return Give(out, 99, -1); }
        int GetAoiWidthMin(uint32_t* out) override { return Give(out, 99, -1); }
        // The one override that succeeds. With the minimum failing, it gives GetAoiWidthMin
        // something to fall back on, hence the 640 expected below.
        int GetAoiWidthMax(uint32_t* out) override { return Give(out, 640); }
        int GetAoiPosXMax(uint32_t* out) override { return Give(out, 99, -1); }
        // Hands out 0 instead of 99 along with the failure; the expected step is still 1, so
        // neither the output nor a zero step may get through.
        int GetPixelClockStep(uint32_t* out) override { return Give(out, 0, -1); }
        int GetExposure(const Now&, double* out) override { return Give(out, 99, -1); }
        int GetTimerDelayRange(uint32_t*, uint32_t* maximum) override { return Give(maximum, 99, -1); }
    };
    RecordedDevice device;
    CSensorBase sensor(device.base);
    // No SelectSensor call comes before this, so the answers rest on the camera object and the
    // fallbacks in CSensorBase.
    sensor.camera = std::make_unique<FailingCamera>(5, device.base);
    // The same 4 that the table expects from all three sensors, so a failing object counts like
    // one that says nothing.
    EXPECT_EQ(sensor.GetAoiPosXInc(), 4u);
    EXPECT_EQ(sensor.GetAoiHeightInc(), 2u);
    EXPECT_EQ(sensor.GetAoiWidthMin(0, 0), 640u) << "a fixed width";
    EXPECT_EQ(sensor.GetAoiPosXMax(), 0u);
    EXPECT_EQ(sensor.GetPixelClockStep(), 1u);
    EXPECT_EQ(sensor.GetCurrentExposure(), -1.0);
    EXPECT_EQ(sensor.GetFlashDelayMax(), 0u);
    EXPECT_EQ(sensor.GetFlashDurationMax(), 4000000u) << "the board's, as the camera has none";

    // Starts at 0 so that the 30 read back must have been written by the call, taken from the
    // pixel clock placed directly in the settings.
    uint32_t clock = 0;
    sensor.settings.pixelClock = 30;
    EXPECT_EQ(sensor.GetDeviceClockFrequency(&clock), 0);
    EXPECT_EQ(clock, 30u);
}

TEST(SensorAnswers, GainFactorsAreFoundFromBothEnds)
{
    RecordedDevice device;
    CSensorBase sensor(device.base);
    sensor.SelectSensor(7);
    // ASSERT, because the lookups below depend on loaded tables and would only add misleading
    // failures without them.
    ASSERT_EQ(sensor.LoadGainFactorTables(), 0);
    // 104 is 4 away from 100 and 6 from 110, and the answer is 100. Below, 106 with -1 as the last
    // argument is 4 away from 110 and gives 110.
    EXPECT_EQ(sensor.SetHwGainFactor(0x8004, 104, 1), 100) << "100 and 110 enclose it";
    // The setting stores the position in the table, not the factor: 0 for 100, then 1 for 110.
    EXPECT_EQ(sensor.settings.gains[0], 0u);
    EXPECT_EQ(sensor.SetHwGainFactor(0x8004, 106, -1), 110);
    EXPECT_EQ(sensor.settings.gains[0], 1u);
    // A factor beyond the table is refused with -1 instead of being clamped to the largest entry.
    EXPECT_EQ(sensor.SetHwGainFactor(0x8004, 5000, 1), -1);
    // 100 was an acceptable factor for 0x8004, so it is the selector 0x8008 that causes the
    // refusal here.
    EXPECT_EQ(sensor.SetHwGainFactor(0x8008, 100, 1), -1);
    uint32_t factor = 0;
    EXPECT_EQ(sensor.GetGainFactorTable(0x8001, 5, &factor), 0);
    EXPECT_EQ(factor, 100u) << "a mono sensor";
    // Index 5 was accepted for the same selector, while 101 lies past the end and fails.
    EXPECT_EQ(sensor.GetGainFactorTable(0x8001, 101, &factor), -1);
}

// These helpers are static, so no device or sensor is set up. Two directions are covered: from
// mode bits to a factor, and from a factor to its bit.
TEST(SensorAnswers, ModeBitsHaveOneFactor)
{
    // Both horizontal checks contain 0x2, yet adding 0x8 gives 1 and adding 0x1 gives 2. A lookup
    // that stopped as soon as it saw 0x2 would answer both alike.
    EXPECT_EQ(CSensorBase::BinningFactorX(0x2 | 0x8), 1u);
    EXPECT_EQ(CSensorBase::BinningFactorX(0x2 | 0x1), 2u);
    EXPECT_EQ(CSensorBase::BinningFactorY(0x1000), 16u);
    EXPECT_EQ(CSensorBase::FactorToVerticalBit(6), 0x100u);
    // A factor without a matching bit yields 0, meaning no bit at all, whereas 6 has one in the
    // vertical direction.
    EXPECT_EQ(CSensorBase::FactorToHorizontalBit(7), 0u);
}

}
