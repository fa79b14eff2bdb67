// Which sensor a 16-bit sensor id stands for.
#pragma once

#include <cstdint>
#include <initializer_list>

enum class SensorFamily : uint8_t
{
    None,
    // The first generation, served by classes of camera/classic and what derives from them.
    National9628,
    National9648,
    MT9D001,
    MT9T001,
    MT9P001,
    MT9V403,
    MT9V022,
    MT9M131,
    MT9D131,
    MT9M001,
    MT9J001,
    Kl4,
    Nsc1003,
    EV76C560,
    EV76C570,
    MCB1172,
    MT9P111,
    ICX098,
    ICX204,
    ICX205,
    ICX274,
    ICX414,
    ICX415,
    ICX424,
    // Later ones.
    Tb3, // CCDs with a timing core
    Cmosis,
    SonyImx,
    Python,
    Aptina,
    OV5640,
    BlockCamera,
    MultiIoBoard,
    Zent,
    Multicast,
};

SensorFamily FamilyOf(uint16_t sensorId);

// Single sensors within a family, by the id of the mono one. The colour sensor has the next id.
namespace sensor {
inline constexpr uint16_t kImx174 = 538, kImx249 = 550, kImx250 = 560, kImx264 = 562, kImx290 = 564,
                          kImx178 = 566, kImx265 = 568, kImx252 = 570, kImx267 = 574, kImx255 = 576,
                          kImx253 = 578, kImx304 = 580, kImx273 = 582, kImx287 = 592;
inline constexpr uint16_t kAptinaColor = 547;
// Devices without a sensor of their own, cameras of the Zent SDK, and those that another computer controls.
inline constexpr uint16_t kMultiIoBoard = 0x800, kZent = 0xE00, kWatched = 0xF00;

constexpr bool IsAnyOf(uint16_t sensorId, std::initializer_list<uint16_t> monoIds)
{
    for (uint16_t monoId : monoIds)
        if ((sensorId & ~1) == monoId)
            return true;
    return false;
}
}

bool IsColorSensorId(uint16_t sensorId);
bool IsTb3Only(uint16_t sensorId); // a CCD that is refused at once on a board that it isn't built for

// Of the first generation, not Tb3.
constexpr bool IsCcd(SensorFamily family)
{
    return family >= SensorFamily::ICX098 && family <= SensorFamily::ICX424;
}

constexpr bool IsE2v(SensorFamily family)
{
    return family == SensorFamily::EV76C560 || family == SensorFamily::EV76C570;
}

// A camera module with a processor of its own.
constexpr bool IsModule(SensorFamily family)
{
    return family == SensorFamily::MCB1172 || family == SensorFamily::MT9P111;
}

// The others leave mirroring to the board, or say for themselves.
constexpr bool MirrorsInSensor(SensorFamily family)
{
    return IsE2v(family) || IsModule(family);
}

// A module that regulates exposure and gain together and can deliver JPEG.
constexpr bool IsAutomaticModule(SensorFamily family)
{
    return family == SensorFamily::MT9P111 || family == SensorFamily::OV5640;
}
