/*
 * Builds one table of sensor traits indexed by sensor id and answers lookups in it. The
 * constructor lets the sensor families enter their models through Add, then enters four ids of its
 * own; a later entry replaces an earlier one with the same id. TraitsOf creates the table on its
 * first call and keeps it, and FamilyOf asks through TraitsOf. An id without an entry gets default
 * traits, so a lookup has no failure to report.
 */
#include "camera/sensor_table.h"

namespace camera {

std::string SensorKey(uint16_t id)
{
    const std::string digits = std::to_string(id);
    // The length is unsigned, so without the comparison 3 - size would wrap for ids of four or
    // five digits: 1234 gives "sid_1234".
    return "sid_" + std::string(digits.size() < 3 ? 3 - digits.size() : 0, '0') + digits;
}

SensorTable::SensorTable()
{
    AddClassicSensors(*this);
    aptina::AddSensors(*this);
    cmosis::AddSensors(*this);
    imx::AddSensors(*this);
    python::AddSensors(*this);
    tb3::AddSensors(*this);
    Add({118}, {.correctsHotPixels = false}); // the mono one of the next, which nothing drives
    Add({119}, {.family = SensorFamily::OV5640,
                .correctsHotPixels = false,
                .lumaFirst = true,
                .takesToneWithJpeg = true,
                .startsWithGamma = true,
                .wantsEachFormatOnce = true,
                .regulated = Regulated::Nothing,
                .regulatesAsOne = true,
                .regulatesAtFirst = true,
                .hasFixedPlace = true,
                .hasFixedSizes = true,
                .choosesClock = true,
                .resetsPins = false});
    SensorTraits blockCamera{.family = SensorFamily::BlockCamera,
                             .isBlockCamera = true,
                             .correctsHotPixels = false,
                             .regulated = Regulated::Nothing,
                             .leastTimeoutMs = 2000,
                             .liveUnderTrigger = false,
                             .startsSlowly = true};
    Add({540}, blockCamera);
    // Add has copied the traits already, so these changes reach 541 but not 540.
    blockCamera.regulatesAtFirst = true;
    blockCamera.tellsAutomaticGain = false;
    blockCamera.resetsPins = false;
    Add({541}, blockCamera);
}

void SensorTable::Add(std::initializer_list<uint16_t> ids, const SensorTraits& traits)
{
    for (uint16_t id : ids) {
        // Ids skipped by the growth get default traits. The sum is an int, so id 65535 does not
        // wrap.
        if (id >= m_sensors.size())
            m_sensors.resize(id + 1);
        m_sensors[id] = traits;
    }
}

const SensorTraits& SensorTable::operator[](uint16_t id) const
{
    static constexpr SensorTraits board{.family = SensorFamily::MultiIoBoard, .hasSettings = false};
    static constexpr SensorTraits zent{.family = SensorFamily::Zent, .changesByItself = true};
    static constexpr SensorTraits watched{
        .family = SensorFamily::Multicast, .hasSettings = false, .hasAnySize = true};
    static constexpr SensorTraits unknown;
    // These ids are answered before the table is looked at, so an entry added under one of them
    // has no effect.
    switch (id) {
    case sensor::kMultiIoBoard:
        return board;
    case sensor::kZent:
        return zent;
    case sensor::kWatched:
        return watched;
    default:
        return id < m_sensors.size() ? m_sensors[id] : unknown;
    }
}

}

const SensorTraits& TraitsOf(uint16_t sensorId)
{
    static const auto& sensors = *new camera::SensorTable; // threads may ask while the process ends
    return sensors[sensorId];
}

SensorFamily FamilyOf(uint16_t sensorId)
{
    return TraitsOf(sensorId).family;
}
