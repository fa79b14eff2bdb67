// What the sequencer and the image memory of a camera's firmware are told, as parameters of their features.
#pragma once

#include <cstdint>
#include <vector>

struct DevFeatureSequencer
{
    uint32_t command, value;
};
using DevFeatureSequencerStatus = DevFeatureSequencer; // the value is the answer

#pragma pack(push, 1)

struct DevFeatureCameraMemory
{
    static constexpr uint8_t kImages = 32;

    uint32_t command = 0;
    uint32_t reserved = 0;
    union
    {
        struct
        {
            uint8_t count;
            uint32_t images[kImages];
        } list{};
        uint32_t value;
    };
};
static_assert(sizeof(DevFeatureCameraMemory) == 137);

#pragma pack(pop)

// One command for any number of images, in as many records as they need.
class DevFeatureCameraMemoryMultiImage
{
public:
    explicit DevFeatureCameraMemoryMultiImage(uint32_t command) : m_command(command) {}

    void Add(uint32_t image)
    {
        if (records.empty() || records.back().list.count == DevFeatureCameraMemory::kImages)
            records.emplace_back().command = m_command;
        auto& list = records.back().list;
        list.images[list.count++] = image;
    }

    std::vector<DevFeatureCameraMemory> records;

private:
    uint32_t m_command;
};
