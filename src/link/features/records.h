// Device-feature records: what the library sets and asks in a camera's firmware, one group of features at a
// time.
#pragma once

#include "base/errors.h"
#include "devicedriver/requests.h"
#include "link/driver.h"

#include <cstdint>
#include <list>

enum class FeatureGroup : uint32_t
{
    CameraMemory = 0x20000,
    Sequencer = 0x200000,
    FixedPatternNoise = 0x400000,
    LiquidLens = 0x8000000,
};

#pragma pack(push, 1)

// A get request is answered in place: its parameters then hold the firmware's answer.
template <class Parameters, FeatureGroup Group, request::Code Code>
struct DevFeature
{
    static constexpr request::Code code = Code;

    FeatureGroup group = Group;
    uint32_t id = 0;
    uint32_t size = sizeof(Parameters);
    Parameters parameters{};
};

template <class Parameters, FeatureGroup Group>
using DevFeatureSet = DevFeature<Parameters, Group, request::SetFeature>;

template <class Parameters, FeatureGroup Group>
using DevFeatureGet = DevFeature<Parameters, Group, request::GetFeature>;

struct SequencerParameters
{
    uint32_t command;
    uint32_t value;
};

struct CameraMemoryParameters
{
    static constexpr uint8_t kImages = 32;

    uint32_t command;
    uint32_t reserved;
    union
    {
        struct
        {
            uint8_t count;
            uint32_t images[kImages];
        } list; // first, so that all of it begins as 0
        uint32_t value;
    };
};

#pragma pack(pop)

using DevFeatureSequencer = DevFeatureSet<SequencerParameters, FeatureGroup::Sequencer>;
using DevFeatureSequencerStatus = DevFeatureGet<SequencerParameters, FeatureGroup::Sequencer>;
using DevFeatureCameraMemory = DevFeatureSet<CameraMemoryParameters, FeatureGroup::CameraMemory>;
static_assert(sizeof(DevFeatureSequencer) == 20 && sizeof(DevFeatureCameraMemory) == 149);

// One camera-memory command for any number of images, in as many records as they need.
class DevFeatureCameraMemoryMultiImage
{
public:
    explicit DevFeatureCameraMemoryMultiImage(uint32_t command) : m_command(command) {}

    void Add(uint32_t image)
    {
        if (records.empty() || records.back().parameters.list.count == CameraMemoryParameters::kImages)
            records.emplace_back().parameters.command = m_command;
        auto& list = records.back().parameters.list;
        list.images[list.count++] = image;
    }

    std::list<DevFeatureCameraMemory> records;

private:
    uint32_t m_command;
};

// Throws the driver's answer when it is no success.
template <class Record>
void SendDevFeature(CDriver& driver, Record& record)
{
    Check(driver.DeviceIoRequest(Record::code, &record, sizeof record));
}
