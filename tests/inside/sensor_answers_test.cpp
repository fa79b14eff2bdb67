// What the sensor core answers where a sensor lacks something: one without a class, a classic one, a camera
// object.
#include "camera/sensor_base.h"
#include "device/errors.h"
#include "platform/system.h"
#include "tests/inside/recording_driver.h"

#include <gtest/gtest.h>

#include <functional>

namespace {

struct BareCamera : camera::CCamera
{
    using CCamera::CCamera;
};

struct Question
{
    const char* name;
    std::function<double(CSensorBase&)> ask;
    double unknown, mt9d001, camera; // answers
};

uint32_t word = 0;
double value = 0;

const Question kQuestions[]{
    {"GetSensorInfo",
     [](CSensorBase& s) {
         SensorInfoRecord info;
         return s.GetSensorInfo(&info);
     },
     32, 0, 0},
    {"GetSensorInfo, nowhere", [](CSensorBase& s) { return s.GetSensorInfo(nullptr); }, 32, 32, 32},
    {"StartStream", [](CSensorBase& s) { return s.StartStream(); }, 7, 0, 0},
    {"StopStream", [](CSensorBase& s) { return s.StopStream(); }, 0, 0, 0},
    {"GetAoiPosXInc", [](CSensorBase& s) { return s.GetAoiPosXInc(); }, 4, 4, 4},
    {"GetAoiPosYInc", [](CSensorBase& s) { return s.GetAoiPosYInc(); }, 2, 2, 2},
    {"GetAoiWidthMin", [](CSensorBase& s) { return s.GetAoiWidthMin(0, 0); }, 16, 16, 0},
    {"SetMirror", [](CSensorBase& s) { return s.SetMirror(8); }, 5, 5, 5},
    {"GetMirror", [](CSensorBase& s) { return s.GetMirror(&word); }, 32, 32, 0},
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
    {"IsFpnCalibrationBusy", [](CSensorBase& s) { return s.IsFpnCalibrationBusy(); }, 1, 1, 0},
    {"GetPixelClockSetIsFree", [](CSensorBase& s) { return s.GetPixelClockSetIsFree(); }, 1, 1, 1},
    {"GetPixelClockCount", [](CSensorBase& s) { return s.GetPixelClockCount(&word); }, 5, 5, 5},
    {"GetFrameTimeRange", [](CSensorBase& s) { return s.GetFrameTimeRange(&value, &value, &value); }, 32, -1,
     0},
    {"GetFrameRate", [](CSensorBase& s) { return s.GetFrameRate(); }, 0, -1, 1},
    {"GetCurrentExposure", [](CSensorBase& s) { return s.GetCurrentExposure(); }, -1, -1, 0},
    {"GetExposureTime", [](CSensorBase& s) { return s.GetExposureTime(&value); }, 5, 5, 0},
    {"SetLongExposure", [](CSensorBase& s) { return s.SetLongExposure(1); }, 5, 5, 7},
    {"SetGlobalShutter", [](CSensorBase& s) { return s.SetGlobalShutter(1); }, 7, 7, 7},
    {"GetGlobalShutterSupport", [](CSensorBase& s) { return s.GetGlobalShutterSupport(); }, 7, 7, 7},
    {"GetGlobalFlashDelays", [](CSensorBase& s) { return s.GetGlobalFlashDelays(&word, &word); }, 7, -1, 0},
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
    {"SetSensorAutoParam8024", [](CSensorBase& s) { return s.SetSensorAutoParam8024(1); }, 7, 7, 7},
    {"GetSensorAutoParam8025", [](CSensorBase& s) { return s.GetSensorAutoParam8025(nullptr); }, 32, 32, 32},
    {"Sharpness, null", [](CSensorBase& s) { return s.Sharpness(7, &word, 4); }, 7, 7, 7},
    {"Saturation 1", [](CSensorBase& s) { return s.Saturation(1, &word, 4); }, 7, 7, 7},
    {"Focus 0", [](CSensorBase& s) { return s.Focus(0, &word, 4); }, 0, 0, 0},
    {"Focus 3", [](CSensorBase& s) { return s.Focus(3, &word, 4); }, 5, 5, 7},
    {"ScenePreset 1", [](CSensorBase& s) { return s.ScenePreset(1, &word, 4); }, 7, 7, 7},
    {"SensorAutoCommand 3", [](CSensorBase& s) { return s.SensorAutoCommand(3, &word, 4); }, 0, 0, 0},
    {"SensorAutoCommand 2", [](CSensorBase& s) { return s.SensorAutoCommand(2, &word, 4); }, 7, 7, 7},
    {"ApplyMultiAoi",
     [](CSensorBase& s) {
         VY_AOI_LIST l{};
         return s.ApplyMultiAoi(&l);
     },
     -1, -1, -1},
    {"ResetMultiAoi", [](CSensorBase& s) { return s.ResetMultiAoi(); }, 5, 5, 5},
    {"GetMultiAoiPair",
     [](CSensorBase& s) {
         uint32_t pair[2];
         return s.GetMultiAoiPair(pair);
     },
     -1, -1, -1},
    {"SetAoiExt", [](CSensorBase& s) { return s.SetAoiExt(0, 0, 0, 0); }, 5, 5, 5},
    {"GetSensorScalerInfo",
     [](CSensorBase& s) {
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
    {"SetAgc", [](CSensorBase& s) { return s.SetAgc(0); }, 32, 32, 32},
};

TEST(SensorAnswers, DependOnWhatThereIs)
{
    const platform::TimeLapse noWaits;
    RecordedDevice device;
    device.base.queue.SetBoardType(0x40);
    for (const Question& question : kQuestions) {
        CSensorBase unknown(device.base), classic(device.base), camera(device.base);
        unknown.SelectSensor(5);
        classic.SelectSensor(7);
        camera.SelectSensor(5);
        camera.camera = std::make_unique<BareCamera>(5, device.base);
        EXPECT_EQ(question.ask(unknown), question.unknown) << question.name;
        EXPECT_EQ(question.ask(classic), question.mt9d001) << question.name;
        EXPECT_EQ(question.ask(camera), question.camera) << question.name;
    }
}

TEST(SensorAnswers, GainFactorsAreFoundFromBothEnds)
{
    RecordedDevice device;
    CSensorBase sensor(device.base);
    sensor.SelectSensor(7);
    ASSERT_EQ(sensor.LoadGainFactorTables(), 0);
    EXPECT_EQ(sensor.SetHwGainFactor(0x8004, 104, 1), 100) << "100 and 110 enclose it";
    EXPECT_EQ(sensor.settings.gains[0], 0u);
    EXPECT_EQ(sensor.SetHwGainFactor(0x8004, 106, -1), 110);
    EXPECT_EQ(sensor.settings.gains[0], 1u);
    EXPECT_EQ(sensor.SetHwGainFactor(0x8004, 5000, 1), -1);
    EXPECT_EQ(sensor.SetHwGainFactor(0x8008, 100, 1), -1);
    uint32_t factor = 0;
    EXPECT_EQ(sensor.GetGainFactorTable(0x8001, 5, &factor), 0);
    EXPECT_EQ(factor, 100u) << "a mono sensor";
    EXPECT_EQ(sensor.GetGainFactorTable(0x8001, 101, &factor), -1);
}

TEST(SensorAnswers, ModeBitsHaveOneFactor)
{
    EXPECT_EQ(CSensorBase::BinningFactorX(0x2 | 0x8), 1u);
    EXPECT_EQ(CSensorBase::BinningFactorX(0x2 | 0x1), 2u);
    EXPECT_EQ(CSensorBase::BinningFactorY(0x1000), 16u);
    EXPECT_EQ(CSensorBase::FactorToVerticalBit(6), 0x100u);
    EXPECT_EQ(CSensorBase::FactorToHorizontalBit(7), 0u);
}

}
