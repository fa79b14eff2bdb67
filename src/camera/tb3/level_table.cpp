/*
 * Sets a voltage by looking up the converter value in a fixed table, either by the sensor's code
 * or by the nearest level in volts, and sends it over the camera's bus. Both ways end in WriteRaw,
 * and a request that matches no entry throws before anything is written.
 */
#include "camera/tb3/level_table.h"

#include "base/errors.h"
#include "link/driver_base.h"

#include <algorithm>
#include <cmath>

namespace {

struct LevelEntry
{
    uint32_t code;
    uint16_t value; // 10 bits
    float level;    // V
};

// The codes are characters: 67 is 'C', the usual code, and gives 9.6 V. A higher level needs a
// lower value.
constexpr LevelEntry kLevels[]{
    {50, 1023, 8.0f}, {51, 988, 8.2f},   {52, 952, 8.4f},   {54, 908, 8.6f},   {55, 868, 8.8f},
    {56, 824, 9.0f},  {57, 788, 9.2f},   {65, 748, 9.4f},   {67, 700, 9.6f},   {100, 656, 9.8f},
    {69, 616, 10.0f}, {102, 576, 10.2f}, {71, 540, 10.4f},  {104, 504, 10.6f}, {74, 460, 10.8f},
    {75, 408, 11.0f}, {76, 372, 11.2f},  {109, 332, 11.4f}, {78, 292, 11.6f},  {80, 244, 11.8f},
    {82, 196, 12.0f}, {83, 152, 12.2f},  {85, 112, 12.4f},  {86, 68, 12.6f},   {87, 32, 12.8f},
};

// The converter takes its bits above two that don't count.
uint16_t RawValueWhere(auto condition)
{
    const LevelEntry* entry = std::ranges::find_if(kLevels, condition);
    Require(entry != std::end(kLevels));
    return entry->value * 4;
}

}

void CVscLevelTable::SetByCode(uint32_t code) const
{
    WriteRaw(RawValueWhere([&](const LevelEntry& entry) { return entry.code == code; }));
}

void CVscLevelTable::SetByLevel(float volts) const
{
    // The levels lie 0.2 V apart: 9.05 picks 9.0 V and sends 824 * 4 = 3296, as the bytes 0x0C and
    // 0xE0.
    WriteRaw(RawValueWhere([&](const LevelEntry& entry) { return std::abs(entry.level - volts) <= 0.1f; }));
}

void CVscLevelTable::WriteRaw(uint16_t value) const
{
    Check(m_bus.WriteRegister16(kBusDevice, 0, value >> 8, value & 0xFF, 0));
}
