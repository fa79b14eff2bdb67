// Records the register writes by which the sensor code sets a feature, so that the camera's own sequencer can
// repeat them.
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <span>
#include <string_view>
#include <utility>
#include <variant>
#include <vector>

namespace sequencer {

enum Feature : int32_t
{
    Exposure = 1,
    Gain = 2,
    AoiOffsetX = 4,
    AoiOffsetY = 8,
    Flash = 16,
};

inline constexpr std::pair<Feature, std::string_view> kFeatureNames[]{
    {Exposure, "Exposure"},     {Gain, "Gain"},   {AoiOffsetX, "AoiOffsetX"},
    {AoiOffsetY, "AoiOffsetY"}, {Flash, "Flash"},
};

struct GainConfiguration
{
    uint32_t master, red, green, blue;
};

struct FlashParam
{
    uint32_t mode, duration, delay;
};

using FeatureValue = std::variant<int32_t, uint32_t, double, GainConfiguration, FlashParam>;

enum class RegisterKind : uint32_t // how the write went out
{
    List = 0,    // one entry of a register list: its value
    Bus = 1,     // a bus register: its data
    Feature = 3, // a device feature: the whole record, found by its group
    Command = 4, // a record of the command channel, whole
};

struct RegisterKey
{
    RegisterKind kind;
    uint32_t address;
    auto operator<=>(const RegisterKey&) const = default;
};

using RegisterStore = std::map<RegisterKey, std::vector<uint8_t>>; // empty until the first write

}

namespace camera::sequencer {

using namespace ::sequencer;

// The last write to each register that belongs to a feature.
class Sequencer
{
public:
    RegisterStore& AddFeature(int32_t feature);
    void AddRegister(RegisterStore& store, RegisterKind kind, uint32_t address) { store[{kind, address}]; }
    void Record(RegisterKind kind, uint32_t address, std::span<const uint8_t> data);

    RegisterStore& GetRegisterStore(int32_t feature); // throws std::out_of_range
    bool HasFeature(int32_t feature) const { return m_features.contains(feature); }
    uint64_t GetFeatureMask() const { return m_mask; }
    const std::map<int32_t, RegisterStore>& GetFeatures() const { return m_features; }

private:
    uint64_t m_mask = 0;
    std::map<int32_t, RegisterStore> m_features;
};

}

namespace sequencer {

// Stands where register writes leave the library and tells the store of them.
class SequencerObserver
{
public:
    enum Request : uint32_t // what the camera's driver object reports
    {
        BusRegisters = 1,
        RegisterLists = 2,
        Features = 4,
    };

    void Attach(std::shared_ptr<camera::sequencer::Sequencer> store);
    void AttachWithMask(std::shared_ptr<camera::sequencer::Sequencer> store, uint32_t mask);
    bool Wants(uint32_t requests) const { return m_enabled && (m_mask & requests) == requests; }
    bool IsEnabled() const { return m_enabled; }
    void Enable() { m_enabled = true; }
    void Disable() { m_enabled = false; }

    void Record(RegisterKind kind, uint32_t address, std::span<const uint8_t> data)
    {
        if (m_store)
            m_store->Record(kind, address, data);
    }

private:
    std::shared_ptr<camera::sequencer::Sequencer> m_store;
    bool m_enabled = false;
    uint32_t m_mask = 0;
};

}
