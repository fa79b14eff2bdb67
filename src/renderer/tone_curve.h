// Tone curves: as applications and files know them, and as tables for conversion and cameras.
#pragma once

#include <vyra/vyra.h>

#include <array>
#include <cstddef>
#include <cstdint>
#include <filesystem>

using LutDefinition = VY_LUT; // as applications and files know it: 32 straight pieces a channel

struct LutTable // 64 segments of a 12-bit input scale, each with its value at start and end
{
    std::array<std::array<double, 128>, 3> channels{};
    uint32_t channelsEqual = 0;
};

// Input that belongs to an entry of a table.
constexpr double LutInput(size_t entry)
{
    return static_cast<double>((entry + 1) / 2) / 64;
}

LutTable StraightTable();
bool AreChannelsEqual(const LutTable& table);
LutTable Expand(const LutDefinition& definition);
LutDefinition Reduce(const LutTable& table);
bool HasNoNumber(const LutDefinition& definition); // where there should be one

int LutDefinitionFromArrays(const double* red, const double* green, const double* blue,
                            LutDefinition* definition);
int LutDefinitionToArrays(const LutDefinition* definition, double* red, double* green, double* blue);

int BuildPresetLut(int32_t preset, LutDefinition* definition); // 0 to 14
int LutFileRead(const std::filesystem::path& file, LutDefinition* definition);
int LutFileWrite(const std::filesystem::path& file, const LutDefinition* definition);
