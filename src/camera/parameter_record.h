// All settings of a camera in one record, as cameras store it.
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstring>
#include <optional>
#include <type_traits>

// The layout is that of parameter sets in cameras. A new value goes to the end of the second part: a set that
// an older version stored is shorter, and the first part has no more room there.
#pragma pack(push, 1)
struct SequenceAoiEntry
{
    int32_t StartX, StartY;
    double Exposure;
    uint16_t Gain, ReadoutCycle;
    double ScalerFactor;
    uint16_t BinningMode, SubsamplingMode, DetachImageParameter;
};

struct FocusAfAoiEntry
{
    int32_t Number, PosX, PosY, Width, Height, Weight;
};

struct CameraParameterRecord
{
    uint32_t Part1Size = offsetof(CameraParameterRecord, Part2Size);
    uint32_t RecordStamp; // version of the library that wrote it
    uint32_t Reserved8;
    uint32_t Reserved12;
    char SensorName[32];
    int32_t StartX;
    int32_t StartY;
    uint8_t StartXAbsolute;
    uint8_t StartYAbsolute;
    int32_t Width;
    int32_t Height;
    uint16_t Binning;
    uint16_t Subsampling;
    uint16_t PixelClock;
    double FrameRate;
    double Exposure;
    uint16_t ColorMode;
    uint16_t Brightness;
    uint16_t Contrast;
    double Gamma;
    uint8_t HardwareGamma;
    uint8_t BlackLevelMode;
    int32_t BlackLevelOffset;
    uint8_t HotPixelMode;
    int32_t HotPixelThreshold;
    uint16_t MasterGain;
    uint16_t RedGain;
    uint16_t GreenGain;
    uint16_t BlueGain;
    uint8_t GainBoost;
    uint8_t GlobalShutter;
    uint16_t EdgeEnhancement;
    uint16_t RopEffect;
    uint16_t WhiteBalance;
    double WhiteBalanceRed;
    double WhiteBalanceGreen;
    double WhiteBalanceBlue;
    uint8_t ColorCorrection;
    uint8_t AutoFrameRate;
    uint8_t AutoExposure;
    uint8_t AutoGain;
    uint8_t BrightnessControlOnce;
    uint16_t BrightnessReference;
    uint16_t BrightnessMaxGain;
    double BrightnessMaxExposure;
    uint16_t BrightnessSpeed;
    int32_t BrightnessAoiLeft;
    int32_t BrightnessAoiTop;
    int32_t BrightnessAoiWidth;
    int32_t BrightnessAoiHeight;
    uint8_t AutoWhiteBalance;
    uint8_t AutoWbOnce;
    int16_t AutoWbOffsetR;
    int16_t AutoWbOffsetB;
    uint16_t AutoWbGainMin;
    uint16_t AutoWbGainMax;
    uint16_t AutoWbSpeed;
    int32_t AutoWbAoiLeft;
    int32_t AutoWbAoiTop;
    int32_t AutoWbAoiWidth;
    int32_t AutoWbAoiHeight;
    int32_t TriggerDelay;
    uint16_t FlashStrobe;
    int32_t FlashDelay;
    int32_t FlashDuration;
    uint16_t BayerConversion;
    double ColorCorrectionFactor;
    uint8_t SelectedConverters[26]; // CColormodeInf knows which byte belongs to which colour mode
    uint8_t Reserved266[6];
    uint8_t SensorAutoFrameRate;
    uint8_t SensorAutoExposure;
    uint8_t SensorAutoGain;
    int32_t BrightnessHysteresis;
    int32_t BrightnessSkipFrames;
    int32_t AutoWbHysteresis;
    int32_t AutoWbSkipFrames;
    int32_t ColorCorrectionSatU;
    int32_t ColorCorrectionSatV;
    uint8_t FocusAfEnable;
    int32_t FocusManualValue;
    uint8_t Reserved304;
    uint8_t ImageStabilizationEnable;
    uint8_t SensorAutoExposurePhotometry;
    uint8_t SensorAutoGainPhotometry;
    uint8_t FaceDetectionSearchAngle;
    uint8_t FaceDetectionSearchAngleEnable;
    uint8_t FaceDetectionMaxOverlays;
    uint8_t FaceDetectionOverlayLineWidth;
    uint8_t FaceDetectionEnable;
    int32_t ScenePreset;
    double SensorBrightnessCorrection;
    uint8_t FocusAfUseFdtAoi;
    uint8_t SensorBrightnessUseFdtAoi;
    uint8_t SensorBacklightCompensation;
    uint8_t AntiFlickerMode;
    double DigitalZoomFactor;
    int32_t Saturation;
    int32_t Sharpness;
    int32_t WhiteBalanceSensorMode;
    int16_t AutoWbSensorOffsetR;
    int16_t AutoWbSensorOffsetB;
    int32_t TriggerDebounceMode;
    int32_t TriggerDebounceDelayTime;
    uint32_t ImageDelayUs;
    uint32_t PacketIntervalUs;
    uint8_t MultiAoiEnabled;
    int32_t MultiAoiMode;
    int32_t MultiAoiX1;
    int32_t MultiAoiX2;
    int32_t MultiAoiX3;
    int32_t MultiAoiX4;
    int32_t MultiAoiY1;
    int32_t MultiAoiY2;
    int32_t MultiAoiY3;
    int32_t MultiAoiY4;
    int32_t ShutterMode;
    int32_t LinescanNumber;
    double ScalerFactor;
    int32_t ScalerMode;
    uint8_t SensorHotPixel;
    int32_t TriggerBurstSize;
    int32_t LongExposure;
    int32_t BrightnessSkipFramesTrigger;
    int32_t BrightnessSkipFramesFreerun;
    int32_t AutoWbSkipFramesTrigger;
    int32_t AutoWbSkipFramesFreerun;
    int32_t AutoWbType;
    int32_t AutoWbRgbColorModel;
    int32_t TriggerMode;
    int32_t TriggerTimeout;
    uint8_t EdgeEnhancementFactor;
    int32_t PwmMode;
    int32_t PwmFrequency;
    int32_t PwmDutyCycle;
    int32_t GpioState;
    int32_t GpioDirection;
    uint8_t AllowRawWithLut;
    uint8_t JpegCompression;
    uint8_t NoiseMode;
    uint8_t SelectedConverters2[4];
    uint8_t LscModel;
    uint8_t ImageEffect;
    uint8_t WideDynamicRange;
    uint8_t TriggerInput;

    // ---- Second part
    uint16_t Part2Size =
        offsetof(CameraParameterRecord, Part3Size) - offsetof(CameraParameterRecord, Part2Size);
    uint8_t SequenceAoiCount;
    SequenceAoiEntry SequenceAoi[3];
    uint8_t LogMode;
    int8_t LogModeManualValue;
    uint8_t LogModeManualGain;
    int32_t SensorBitDepth;
    int8_t SensorSourceGain;
    uint8_t FpnCorrectionMode;
    uint8_t BlackReferenceMode;
    uint8_t DualExposureRatio;
    uint8_t VerticalAoiMergeMode;
    int32_t VerticalAoiMergePosition;
    int32_t VerticalAoiMergeHeight;
    int32_t VerticalAoiMergeAdditionalPosition;
    uint8_t ExtendedPixelClockRange;
    uint8_t FlashAutoFreerun;
    int32_t AutoWbRgbColorTemperature;
    uint8_t TriggerPrescalerFrame;
    uint8_t TriggerPrescalerLine;
    uint8_t FocusAfZonePreset;
    int32_t LevelControlledTriggerMode;
    uint16_t SensorDigitalGain;
    uint8_t I2cRepeatedStart;
    int32_t Gpio1Config;
    int32_t Gpio2Config;
    uint8_t CameraMemoryMode;
    uint8_t AutoImageControlWhiteChannel;
    double AutoImageControlExposureMinimum;
    uint8_t AutoImageControlMode;
    uint8_t SettingsReplacementMethod;
    uint8_t KneepointHdrMode;
    double Kneepoint1ResetLevel;
    double Kneepoint2ResetLevel;
    double Kneepoint1ResetTime;
    double Kneepoint2ResetTime;
    uint8_t AdaptiveHotPixelEnable;
    uint8_t AdaptiveHotPixelMode;
    uint8_t AdaptiveHotPixelSensitivity;
    uint8_t AutoImageControlWhiteGranularity;
    uint8_t AutoImageControlWhiteChannelMode;
    uint8_t FocusAfSharpnessAlgorithm;
    uint8_t FocusAfOnceSearchAlgorithm;
    int16_t FocusAfLimitMin;
    int16_t FocusAfLimitMax;
    uint16_t FocusAfSkipFrames;
    uint8_t FocusAfHysteresis;
    uint8_t FocusAfAoiCount;
    FocusAfAoiEntry FocusAfAoi[1];

    // ---- Third part, which is never stored: whether each value is there
    uint32_t Part3Size = sizeof Part3Size + sizeof PresenceFlags;
    uint8_t PresenceFlags[205];
};
#pragma pack(pop)
static_assert(offsetof(CameraParameterRecord, SelectedConverters) == 240 &&
                  offsetof(CameraParameterRecord, SelectedConverters2) == 491 &&
                  offsetof(CameraParameterRecord, Part2Size) == 499 &&
                  offsetof(CameraParameterRecord, FocusAfAoi) == 712,
              "cameras hold sets in which these values have other places: add new ones behind them");

// A value by its names in parameter files; parameter_fields.h has them all.
struct ParameterField
{
    enum class Type : uint8_t
    {
        U8,
        I8,
        U16,
        I16,
        U32,
        I32,
        F64,
    };

    const char *section, *key;
    uint16_t offset;
    Type type;
    uint16_t companion = 0; // offset of the value without which this one doesn't count; 0: none

    constexpr uint16_t Group() const { return companion ? companion : offset; }
    double Load(const CameraParameterRecord& record) const;
    void Store(CameraParameterRecord& record, double value) const; // of integers, the low bytes
};

// Marks what a stored set of that many bytes in its two parts can hold.
void MarkStoredFields(CameraParameterRecord& record, uint32_t firstPart, uint32_t secondPart);

// Index of the flag of the value that begins there. Values of a group share it.
size_t PresenceFlagOf(size_t offset);

template <class T>
size_t OffsetOf(T CameraParameterRecord::*member)
{
    static constexpr CameraParameterRecord record{};
    return reinterpret_cast<const char*>(&(record.*member)) - reinterpret_cast<const char*>(&record);
}

// A value, if the record holds it: Given(record, &CameraParameterRecord::Gamma).
template <class T>
std::optional<T> Given(const CameraParameterRecord& record, T CameraParameterRecord::*member)
{
    const size_t offset = OffsetOf(member);
    if (!record.PresenceFlags[PresenceFlagOf(offset)])
        return std::nullopt;
    T value;
    std::memcpy(&value, reinterpret_cast<const char*>(&record) + offset, sizeof value);
    return value;
}

// Adds a value to a record.
template <class T>
void Provide(CameraParameterRecord& record, T CameraParameterRecord::*member, std::type_identity_t<T> value)
{
    const size_t offset = OffsetOf(member);
    std::memcpy(reinterpret_cast<char*>(&record) + offset, &value, sizeof value);
    record.PresenceFlags[PresenceFlagOf(offset)] = 1;
}
