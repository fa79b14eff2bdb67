#include "drivers/sim/firmware.h"

#include <algorithm>

namespace sim {
namespace {

constexpr uint32_t kCapabilityGroup = 0;
constexpr uint32_t kValid = 1; // in the id of an answer

// Bit n stands for the factor n + 1.
constexpr uint16_t kBinningFactors = 0x000B;     // up to 4, without 3
constexpr uint16_t kSubsamplingFactors = 0x80BF; // up to 6, 8 and 16

}

void Firmware::SetFeature(const FeatureHeader& header, std::span<const uint8_t> parameters)
{
    m_features[header.group].assign(parameters.begin(), parameters.end());
}

// Most groups read back what was set.
void Firmware::GetFeature(FeatureHeader& header, Buffer parameters) const
{
    const bool has = m_board.capabilities & header.group;
    switch (header.group) {
    case kCapabilityGroup:
        header.id |= kValid;
        return Store(parameters, 0, m_board.capabilities);
    case capability::BinningX:
    case capability::BinningY:
        return Store<uint16_t>(parameters, 0, has ? kBinningFactors : 0);
    case capability::SubsamplingX:
    case capability::SubsamplingY:
        return Store<uint16_t>(parameters, 0, has ? kSubsamplingFactors : 0);
    default:
        const auto set = Setting(header.group);
        std::copy_n(set.begin(), std::min(set.size(), parameters.size()), parameters.begin());
    }
}

std::span<const uint8_t> Firmware::Setting(uint32_t group) const
{
    const auto set = m_features.find(group);
    return set == m_features.end() ? std::span<const uint8_t>() : set->second;
}

void Firmware::Process(Output& output, const Situation& situation) const
{
    Shape(output, situation);
    if (const auto set = Setting(capability::ColourGains); !set.empty()) {
        const auto gain = [&](size_t offset) { return Load<uint32_t>(set, offset) / 256.0; };
        output.gains = output.gains * Gains{gain(4), gain(8), gain(12)};
    }
}

Axis Firmware::Cropped(const Axis& axis, uint32_t group) const
{
    const auto count = Load<uint16_t>(Setting(group), 2);
    return count == 0 ? axis : axis.Cut(Load<uint16_t>(Setting(group), 0), count);
}

void Firmware::Shape(Output& output, const Situation& situation) const
{
    Axis columns = Cropped(output.columns, capability::CropX);
    Axis rows = Cropped(output.rows, capability::CropY);

    // Line scan: so many frames of the sensor make one image.
    const auto scan = Setting(capability::LineScan);
    if (const auto frames = Load<uint16_t>(scan, 0); frames > 1 && Load<uint32_t>(scan, 4) != 0) {
        rows = rows.RepeatedTo(std::min(rows.Count() * frames, int{UINT16_MAX}));
        output.periodMs *= frames;
    }

    const auto reduced = [&](const Axis& axis, SensorFactor binning, SensorFactor subsampling) {
        const int factor = ConfiguredFactor(binning.value, subsampling.value);
        return axis.Reduced(factor, m_sensor.colour ? kInPairs : kSingly);
    };
    const CaptureGeometryRecord& geometry = situation.config.geometry;
    columns = columns.Cut(static_cast<int>(geometry.extraColumns), columns.Count());
    output.columns = reduced(columns, geometry.binningHorizontal, geometry.subsamplingHorizontal);
    output.rows = reduced(rows, geometry.binningVertical, geometry.subsamplingVertical);
}

}
