#include "parameters/feature_values.h"

#include "base/errors.h"
#include "camera/parameter_fields.h"
#include "device/device.h"
#include "parameters/abilities.h"

#include <algorithm>

namespace {

using enum camera::feature::Bit;

struct FeatureValue
{
    size_t offset;       // in the record
    uint32_t capability; // bit of VY_DEVICE_FEATURE_CAPS; 0: any camera may have it
    uint32_t get;
    uint32_t standard = 0; // the question for it; 0: all cameras have the same, in parameter_defaults.cpp
    uint32_t set = 0;      // 0: a step of ParameterApplier sets it, because others depend on it
};

#define PLACE(member) offsetof(CameraParameterRecord, member)
constexpr FeatureValue kValues[] = {
    {PLACE(AllowRawWithLut), 0, VY_DEVICE_FEATURE_GET_RAW_LUT},
    {PLACE(LogMode), 0, VY_DEVICE_FEATURE_GET_LOG_MODE, 0, VY_DEVICE_FEATURE_SET_LOG_MODE},
    {PLACE(LogModeManualValue), 0, VY_DEVICE_FEATURE_GET_LOG_VALUE, 0, VY_DEVICE_FEATURE_SET_LOG_VALUE},
    {PLACE(LogModeManualGain), 0, VY_DEVICE_FEATURE_GET_LOG_GAIN, 0, VY_DEVICE_FEATURE_SET_LOG_GAIN},
    {PLACE(VerticalAoiMergeMode), Merge, VY_DEVICE_FEATURE_GET_MERGE, VY_DEVICE_FEATURE_MERGE_DEFAULT},
    {PLACE(VerticalAoiMergePosition), Merge, VY_DEVICE_FEATURE_GET_MERGE_POS,
     VY_DEVICE_FEATURE_MERGE_POS_DEFAULT},
    {PLACE(VerticalAoiMergeHeight), Merge, VY_DEVICE_FEATURE_GET_MERGE_HEIGHT,
     VY_DEVICE_FEATURE_MERGE_HEIGHT_DEFAULT},
    {PLACE(VerticalAoiMergeAdditionalPosition), Merge, VY_DEVICE_FEATURE_GET_SECOND_POS,
     VY_DEVICE_FEATURE_SECOND_POS_DEFAULT},
    {PLACE(SensorSourceGain), SourceGain, VY_DEVICE_FEATURE_GET_SOURCE_GAIN,
     VY_DEVICE_FEATURE_SOURCE_GAIN_DEFAULT},
    {PLACE(BlackReferenceMode), BlackReference, VY_DEVICE_FEATURE_GET_BLACK_REFERENCE},
    {PLACE(JpegCompression), Jpeg, VY_DEVICE_FEATURE_GET_JPEG, VY_DEVICE_FEATURE_JPEG_DEFAULT,
     VY_DEVICE_FEATURE_SET_JPEG},
    {PLACE(NoiseMode), Noise, VY_DEVICE_FEATURE_GET_NOISE, VY_DEVICE_FEATURE_NOISE_DEFAULT,
     VY_DEVICE_FEATURE_SET_NOISE},
    {PLACE(ImageEffect), Effect, VY_DEVICE_FEATURE_GET_EFFECT, VY_DEVICE_FEATURE_EFFECT_DEFAULT,
     VY_DEVICE_FEATURE_SET_EFFECT},
    {PLACE(ExtendedPixelClockRange), WideClock, VY_DEVICE_FEATURE_GET_WIDE_CLOCK},
    {PLACE(WideDynamicRange), WideRange, VY_DEVICE_FEATURE_GET_WIDE_RANGE,
     VY_DEVICE_FEATURE_WIDE_RANGE_DEFAULT, VY_DEVICE_FEATURE_SET_WIDE_RANGE},
    {PLACE(LevelControlledTriggerMode), 0, VY_DEVICE_FEATURE_GET_LEVEL_TRIGGER,
     VY_DEVICE_FEATURE_LEVEL_TRIGGER_DEFAULT},
    {PLACE(I2cRepeatedStart), I2cRestart, VY_DEVICE_FEATURE_GET_I2C_RESTART,
     VY_DEVICE_FEATURE_I2C_RESTART_DEFAULT},
};
#undef PLACE

const ParameterField& FieldOf(const FeatureValue& value)
{
    return *std::ranges::find(kParameterFields, value.offset, &ParameterField::offset);
}

void AskForAll(CDevice& device, CameraParameterRecord& record, uint32_t FeatureValue::*question, bool mark)
{
    const uint32_t capabilities = parameters::FeaturesOf(device);
    for (const FeatureValue& value : kValues) {
        const bool isThere = value.capability == 0 || capabilities & value.capability;
        uint32_t answer = 0;
        if (!isThere || value.*question == 0 ||
            device.DeviceFeatureCommand(value.*question, &answer, sizeof answer) != kSuccess)
            continue;
        FieldOf(value).Store(record, static_cast<int32_t>(answer));
        if (mark)
            record.PresenceFlags[PresenceFlagOf(value.offset)] = 1;
    }
}

}

void CollectFeatures(CDevice& device, CameraParameterRecord& record)
{
    AskForAll(device, record, &FeatureValue::get, false);
}

void ProvideStandardFeatures(CDevice& device, CameraParameterRecord& record)
{
    AskForAll(device, record, &FeatureValue::standard, true);
}

void ForEachFeature(const CameraParameterRecord& record,
                    const std::function<void(uint32_t command, uint32_t value)>& set)
{
    for (const FeatureValue& value : kValues)
        if (value.set != 0 && record.PresenceFlags[PresenceFlagOf(value.offset)])
            set(value.set, static_cast<uint32_t>(static_cast<int32_t>(FieldOf(value).Load(record))));
}
