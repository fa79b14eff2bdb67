// What a camera model of the newer kind can do; each operation answers here for models without it.
#pragma once

#include "device/driver_base.h"
#include "device/now.h"

#include <vyra/vyra.h>

#include <algorithm>
#include <cstring>
#include <memory>
#include <set>
#include <string>
#include <vector>

class CRequestManager;
struct HdrKneepoints;

namespace camera {
namespace cfg {
class CCfg;
}

class CCamera
{
public:
    CCamera(uint16_t sensorId, CDriverBase& device) : m_device(device), m_sensorId(sensorId) {}
    virtual ~CCamera() = default;

    virtual int InitFromModelConfig(cfg::CCfg*) { return 0; }
    virtual int ResetSensor(uint32_t) { return 0; }
    virtual int PrepareDevice() { return 0; }
    virtual int BeginInit() { return 0; }
    virtual int InitSensor(uint32_t) { return 0; }
    virtual int AddFeatureIdentifiers(std::set<int>&) { return 0; }
    virtual int ReadSensorRegisterWord(uint16_t* out0)
    {
        *out0 = 0;
        return 0;
    }
    virtual int GetSensorInfo(SensorInfoRecord* out)
    {
        out->sensorId = m_sensorId;
        std::strcpy(out->model, "Sensor");
        return 0;
    }
    virtual int QueryInitWord9(uint32_t* out0)
    {
        *out0 = 0;
        return 0;
    }
    virtual int QueryInitWord10(uint32_t* out0)
    {
        *out0 = 0;
        return 0;
    }
    virtual int StartStream() { return 0; }
    virtual int StopStream() { return 0; }
    virtual int GetSupportedCaptureModes(uint32_t* out0)
    {
        *out0 = 0;
        return 0;
    }
    virtual int SetTriggerMode(uint32_t) { return 0; }
    virtual int QueryRange15(uint32_t* out0, const Now&)
    {
        *out0 = 0;
        return 0;
    }
    virtual int FreezeBegin() { return 0; }
    virtual int FreezeEnd() { return 0; }
    virtual int AutoOffsetAdjust() { return 0; }
    virtual int SetAoi(int32_t, int32_t, int32_t, int32_t, uint32_t) { return 0; }
    virtual int GetAoi(uint32_t* out0)
    {
        std::fill_n(out0, 4, 0);
        return 0;
    }
    virtual int GetAoiPosXMin(uint32_t* out0)
    {
        *out0 = 0;
        return 0;
    }
    virtual int GetAoiPosYMin(uint32_t* out0)
    {
        *out0 = 0;
        return 0;
    }
    virtual int GetAoiPosXMax(uint32_t* out0)
    {
        *out0 = 0;
        return 0;
    }
    virtual int GetAoiPosYMax(uint32_t* out0)
    {
        *out0 = 0;
        return 0;
    }
    virtual int GetAoiWidthMin(uint32_t* out0)
    {
        *out0 = 0;
        return 0;
    }
    virtual int GetAoiHeightMin(uint32_t* out0)
    {
        *out0 = 0;
        return 0;
    }
    virtual int GetAoiWidthMax(uint32_t* out0)
    {
        *out0 = 0;
        return 0;
    }
    virtual int GetAoiHeightMax(uint32_t* out0)
    {
        *out0 = 0;
        return 0;
    }
    virtual int GetAoiPosXInc(uint32_t* out0)
    {
        *out0 = 4;
        return 0;
    }
    virtual int GetAoiPosYInc(uint32_t* out0)
    {
        *out0 = 2;
        return 0;
    }
    virtual int GetAoiWidthInc(uint32_t* out0)
    {
        *out0 = 4;
        return 0;
    }
    virtual int GetAoiHeightInc(uint32_t* out0)
    {
        *out0 = 2;
        return 0;
    }
    virtual int SetBinning(uint32_t) { return 0; }
    virtual int GetBinning(uint32_t* out0)
    {
        *out0 = 0;
        return 0;
    }
    virtual int GetSupportedBinning(uint32_t* out0)
    {
        *out0 = 0;
        return 0;
    }
    virtual int GetBinningFactor(uint32_t* out0)
    {
        *out0 = 0;
        return 0;
    }
    virtual int SetSubsampling(uint32_t) { return 0; }
    virtual int GetSubsampling(uint32_t* out0)
    {
        *out0 = 0;
        return 0;
    }
    virtual int GetSupportedSubsampling(uint32_t* out0)
    {
        *out0 = 0;
        return 0;
    }
    virtual int GetSubsamplingFactor(uint32_t* out0)
    {
        *out0 = 0;
        return 0;
    }
    virtual int GetDefaultGains(uint32_t* out0, uint32_t* out1, uint32_t* out2, uint32_t* out3)
    {
        *out0 = 0;
        *out1 = 0;
        *out2 = 0;
        *out3 = 0;
        return 0;
    }
    virtual int SetHardwareGain(uint32_t*, uint32_t*, uint32_t*, uint32_t*, uint32_t) { return 0; }
    virtual int GetHardwareGain(uint32_t, uint32_t*, uint32_t*, uint32_t*, uint32_t*) { return 0; }
    virtual int SetHardwareGamma(uint32_t on) { return on != 0 ? 7 : 0; }
    virtual int GetHardwareGammaSupport(uint32_t* out0)
    {
        *out0 = 0;
        return 0;
    }
    virtual int GetGammaSupport(uint32_t* out0)
    {
        *out0 = 1;
        return 0;
    }
    virtual int SetGainBoost(uint32_t) { return 0; }
    virtual int GetGainBoost(uint32_t* out0)
    {
        *out0 = 0;
        return 0;
    }
    virtual int GetGainBoostSupport(uint32_t* out0)
    {
        *out0 = 0;
        return 0;
    }
    virtual int ApplyPixelClock(uint32_t, uint32_t) { return 0; }
    virtual int GetPixelClockRange(uint32_t* out0, uint32_t* out1)
    {
        *out0 = 10;
        *out1 = 10;
        return 0;
    }
    virtual int GetDefaultPixelClock(uint32_t* out0)
    {
        *out0 = 10;
        return 0;
    }
    virtual int SetByteFlag53(uint8_t) { return 0; }
    virtual int GetPixelClockSetIsFree(uint32_t* out0)
    {
        *out0 = 1;
        return 0;
    }
    virtual int SetBlackLevel(uint32_t, uint32_t, uint32_t) { return 0; }
    virtual int GetBlackLevelMode(uint32_t* out0, uint32_t* out1)
    {
        *out0 = 0;
        *out1 = 0;
        return 0;
    }
    virtual int GetBlackLevelCaps(uint32_t* out0)
    {
        *out0 = 0;
        return 0;
    }
    virtual int SetBadPixelCorrection(uint32_t, uint32_t) { return 0; }
    virtual int GetFrameRateRange(double* out0, double* out1, double* out2, const Now&)
    {
        *out0 = 0.0;
        *out1 = 0.0;
        *out2 = 0.0;
        return 0;
    }
    virtual int GetExposureRangeForTiming(double* out0, double* out1, double* out2, const Now&)
    {
        *out0 = 0.0;
        *out1 = 0.0;
        *out2 = 0.0;
        return 0;
    }
    virtual int GetExposureRangeForTiming2(double* out0, double* out1, double* out2, const Now&)
    {
        *out0 = 0.0;
        *out1 = 0.0;
        *out2 = 0.0;
        return 0;
    }
    virtual int GetDefaultExposure(double* out0)
    {
        *out0 = 0.0;
        return 0;
    }
    virtual int GetDefaultFrameRate(double* out0)
    {
        *out0 = 0.0;
        return 0;
    }
    virtual int GetFrameRate(const Now&, double* out0)
    {
        *out0 = 1.0;
        return 0;
    }
    virtual int SetFrameRate(double, const Now&, double* out0)
    {
        *out0 = 1.0;
        return 0;
    }
    virtual int GetExposure(const Now&, double* out0)
    {
        *out0 = 0.0;
        return 0;
    }
    virtual int SetAutoReference(uint32_t) { return 0; }
    virtual int GetAutoReference(uint32_t* out0)
    {
        *out0 = 0;
        return 0;
    }
    virtual int GetAutoReferenceDefault(uint32_t* out0)
    {
        *out0 = 0;
        return 0;
    }
    std::shared_ptr<CRequestManager>& GetRequestManager() { return m_requestManager; }
    virtual int SetExposure(double, const Now&, double* out0)
    {
        *out0 = 0.0;
        return 0;
    }
    virtual int GetExposureWord72(uint32_t* out0)
    {
        *out0 = 0;
        return 0;
    }
    virtual int GetExposureTime(double* out0, uint32_t)
    {
        *out0 = 0.0;
        return 32;
    }
    virtual int GetExposureWord74(uint32_t* out0)
    {
        *out0 = 0;
        return 0;
    }
    virtual int GetExposureRange(double* out0, double* out1, double* out2, uint32_t)
    {
        *out0 = 0.0;
        *out1 = 0.0;
        *out2 = 0.0;
        return 0;
    }
    virtual int SetLongExposure(uint32_t on) { return on != 0 ? 7 : 0; }
    virtual int GetLongExposure(uint32_t* out0)
    {
        *out0 = 0;
        return 0;
    }
    virtual int SetExposureSub78(double) { return 7; }
    virtual int GetExposureSub79(double*) { return 7; }
    virtual int GetColorCorrectionFactorBits(uint32_t* out0)
    {
        *out0 = 4;
        return 0;
    }
    virtual int GetColorCorrectionMatrix(uint32_t* kind, double (*a)[9], double (*b)[9], double (*c)[9]);
    virtual int GetFlashParams82(uint32_t* out0)
    {
        *out0 = 0;
        return 0;
    }
    virtual int GetFlashDelayRange(uint32_t* out0, uint32_t* out1, const Now&)
    {
        *out0 = 0;
        *out1 = 0;
        return 0;
    }
    virtual int GetSupportedTestImages(uint32_t* out0)
    {
        *out0 = 0;
        return 0;
    }
    virtual int GetTestImageValueRange(uint32_t, uint32_t*, uint32_t*) { return 0; }
    virtual int SetTestImage(uint32_t, uint32_t) { return 0; }
    virtual int GetCapabilityMask64(uint64_t* out0)
    {
        *out0 = 0;
        return 0;
    }
    virtual int SetPixelFormat(uint32_t, uint32_t) { return 7; }
    virtual int HasHardwareLut() { return 0; }
    virtual int SetHardwareLut(uint32_t, uint32_t, uint32_t, uint32_t) { return 7; }
    virtual int SetMirror(uint32_t) { return 5; }
    virtual int GetMirror(uint32_t* out0)
    {
        *out0 = 0;
        return 0;
    }
    virtual bool IsMirrorX() { return false; }
    virtual int IsHotPixelSupported(uint32_t* out0)
    {
        *out0 = 0;
        return 0;
    }
    virtual int GetHotPixelState(uint32_t* out0)
    {
        *out0 = 0;
        return 0;
    }
    virtual int SetHotPixelMode(uint32_t) { return 5; }
    virtual int Sharpness(uint32_t, void*, uint32_t);
    virtual int Saturation(uint32_t, void*, uint32_t);
    virtual int Zoom(uint32_t, void*, uint32_t);
    virtual int FaceDetection(uint32_t, void*, uint32_t);
    virtual int DeviceFeature(uint32_t, void*, uint32_t);
    virtual int Focus(uint32_t, void*, uint32_t);
    virtual int ImageStabilization(uint32_t, void*, uint32_t);
    virtual int ImageFormat(uint32_t, void*, uint32_t);
    virtual int ScenePreset(uint32_t, void*, uint32_t) { return 7; }
    virtual int SensorAutoCommand(uint32_t, void*, uint32_t);
    virtual int SetAutoParam8031(double) { return 7; }
    virtual int GetAutoParam8032(double*) { return 7; }
    virtual int GetAutoParam8033(double*, double*) { return 7; }
    virtual int GetAutoParam8034(double*) { return 7; }
    virtual int GetAutoParam8035(double*) { return 7; }
    virtual int GetAutoParam8025(double*) { return 7; }
    virtual int SetAutoParam8024(double) { return 7; }
    virtual int GetAutoParam8026(double*, double*) { return 7; }
    virtual int GetAutoParam8027(double*) { return 7; }
    virtual int GetAutoParam8028(double*) { return 7; }
    virtual int SetAutoParam8029(uint32_t) { return 7; }
    virtual int GetAutoParam8030(uint32_t*) { return 7; }
    virtual int SetAutoParam8036(uint32_t) { return 7; }
    virtual int GetSensorAutoSupportExt(uint32_t* out0)
    {
        *out0 = 0;
        return 0;
    }
    virtual int GetAutoParam8037(uint32_t* out0)
    {
        *out0 = 0;
        return 0;
    }
    virtual int GetAutoParam8038(uint32_t* out0)
    {
        *out0 = 0;
        return 0;
    }
    virtual int GetSensorAutoState(uint32_t* out0)
    {
        *out0 = 0;
        return 0;
    }
    virtual int GetSensorAutoSupport(uint32_t* out0)
    {
        *out0 = 0;
        return 0;
    }
    virtual int SetSensorAutoEnable(uint32_t, uint32_t) { return 7; }
    virtual int SetAutoParam801E(uint32_t) { return 5; }
    virtual int GetAutoInfo127(uint32_t* out0)
    {
        *out0 = 0;
        return 0;
    }
    virtual int SetAutoParam8022(uint32_t* out0)
    {
        *out0 = 0;
        return 0;
    }
    virtual int GetAutoInfo129(uint32_t* out0)
    {
        *out0 = 0;
        return 0;
    }
    virtual int SetAutoParam8023(uint32_t* out0)
    {
        *out0 = 0;
        return 0;
    }
    virtual int Operation131(uint32_t, uint32_t, uint32_t) { return 5; }
    virtual int GetModelFlag132() { return 0; }
    virtual int WriteFpgaRegister(uint32_t, uint32_t) { return 5; }
    virtual int ReadFpgaRegister(uint32_t, uint32_t*) { return 5; }
    virtual int GetPixelClockCount(uint32_t*) { return 5; }
    virtual int GetPixelClockList(uint32_t*) { return 5; }
    virtual int HasDiscretePixelClocks() { return 0; }
    virtual int ColorConverter(uint32_t, uint32_t*) { return 0; }
    virtual int GetSensorAoiAbsolute(uint32_t*) { return 5; }
    virtual int CallBoardFeature(uint32_t, uint32_t, uint32_t, uint32_t);
    virtual int GetSensorArraySize(uint32_t* out0, uint32_t* out1)
    {
        *out0 = 0;
        *out1 = 0;
        return 5;
    }
    virtual int GetMultiAoiCount(uint32_t* out0)
    {
        *out0 = 0;
        return 0;
    }
    virtual int GetMultiAoiSupport(VY_AOI_LIST*);
    virtual int GetDefaultMultiAoi(VY_AOI_LIST*);
    virtual int ApplyMultiAoi(VY_AOI_LIST*);
    virtual int ResetMultiAoi() { return 5; }
    virtual int CheckMultiAoi(VY_AOI_LIST*, uint32_t* out0, uint32_t* out1, uint32_t* out2)
    {
        *out0 = 0;
        *out1 = 0;
        *out2 = 0;
        return 0;
    }
    virtual int GetDeviceClockFrequency(uint32_t* out0)
    {
        *out0 = 0;
        return 5;
    }
    virtual int GetAoiFlag149(uint32_t* out0)
    {
        *out0 = 0;
        return 5;
    }
    virtual int GetAoiPair150(uint32_t* out0)
    {
        std::fill_n(out0, 2, 0);
        return -1;
    }
    virtual int GetWord151(uint32_t* out0)
    {
        *out0 = 0;
        return 0;
    }
    virtual int IsAoiMergeSupported() { return 0; }
    virtual int StopWorkers() { return 0; }
    virtual int BoardHook154() { return 0; }
    virtual int SetDeviceParam155(uint32_t, uint32_t) { return 0; }
    virtual int SetAutoParam8004(double) { return 5; }
    virtual int GetAutoParam8005(double*) { return 5; }
    virtual int SetAutoParam8002(uint32_t) { return 5; }
    virtual int GetAutoParam8003(uint32_t*) { return 5; }
    virtual int GetAutoParam160(uint32_t*) { return 5; }
    virtual int SetAoiExt(uint32_t, uint32_t, uint32_t, uint32_t) { return 5; }
    virtual int GetIoMode(uint32_t*) { return 0; }
    virtual int SetIoMode(uint32_t) { return 0; }
    virtual int GetWord164(uint32_t* out0)
    {
        *out0 = 0;
        return 0;
    }
    virtual int SetGlobalShutter(uint32_t) { return 7; }
    virtual int GetGlobalShutterSupport(uint32_t* out0)
    {
        *out0 = 0;
        return 5;
    }
    virtual int GetGlobalShutter(uint32_t* out0)
    {
        *out0 = 0;
        return 0;
    }
    virtual int SetShutterMode168(uint32_t) { return 7; }
    virtual int GetShutterMode169(uint32_t* out0)
    {
        *out0 = 0;
        return 5;
    }
    virtual int SetExtendedRegister(uint32_t, uint16_t) { return -1; }
    virtual int GetExtendedRegister(uint32_t, uint16_t* out0)
    {
        *out0 = 0;
        return -1;
    }
    virtual int SetTimer(uint32_t, uint32_t, uint32_t) { return 0; }
    virtual int GetTimerDurationRange(uint32_t* out0, uint32_t* out1)
    {
        *out0 = 0;
        *out1 = 0;
        return 5;
    }
    virtual int GetTimerDelayRange(uint32_t* out0, uint32_t* out1)
    {
        *out0 = 0;
        *out1 = 0;
        return 5;
    }
    virtual int IsBlackLevelFlag175() { return 0; }
    virtual int GetHdrMode(uint32_t* out0)
    {
        *out0 = 0;
        return 0;
    }
    virtual int GetWord177(uint32_t* out0)
    {
        *out0 = 0;
        return 0;
    }
    virtual int EnableHdr(uint32_t on) { return on == 1 ? 7 : 0; }
    virtual int SetHdrKneepoints(const HdrKneepoints&) { return 7; }
    virtual int GetHdrKneepoints(HdrKneepoints*) { return 7; }
    virtual int GetHdrKneepointInfo(HdrKneepoints*) { return 7; }
    virtual int DeviceFeature182(uint32_t) { return 5; }
    virtual int IsFpnCorrectionActive() { return 0; }
    virtual bool GetFlag184() { return false; }
    virtual int SetOutputMode185(uint32_t, uint32_t) { return 0; }
    virtual int GetLutEntries(uint32_t* out0)
    {
        *out0 = 1024;
        return 0;
    }
    virtual int GetColorTemperaturePresets(uint32_t*) { return 5; }
    virtual int SetColorTemperatureText(std::wstring) { return 5; }
    virtual int ApplyColorTemperature(uint32_t) { return 5; }
    virtual int GetColorTemperatureA(uint32_t*) { return 5; }
    virtual int GetColorTemperatureB(uint32_t*) { return 5; }
    virtual int FpnCalibrationHook192(uint32_t) { return 0; }
    virtual int FpnCalibrationHook193() { return 0; }
    virtual int FpnCalibrationHook194() { return 0; }
    virtual int FpnCalibrationStep(std::vector<uint64_t>, std::vector<uint64_t>, uint32_t, uint32_t)
    {
        return 5;
    }
    virtual bool IsFpnCalibrationBusy() { return false; }

protected:
    CDriverBase& m_device;
    std::shared_ptr<CRequestManager> m_requestManager;
    uint16_t m_sensorId;
};
}
