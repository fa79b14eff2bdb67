// Computes how to correct each column of a sensor, from images of an evenly lit scene.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

// Takes away what the light and the lens make of an even scene: a quadratic surface. The mean stays.
void RemoveFrameShading(std::span<float> frame, uint32_t width, bool parallel);

// The ends are mirrored: there have to be more than six sigma values. Throws kInvalidParameter.
std::vector<float> GaussianSmooth1D(std::span<const float> values, double sigma);

// The means of all columns at one brightness, and what they would be without a fixed pattern.
struct ColumnLevel
{
    std::vector<float> means, smooth;
};

// gain * (value - offset) brings each column onto the smooth curve of every level. Throws kFailure when a
// column doesn't tell them: it is black, or the same at all levels.
void FitColumnGainOffset(std::span<const ColumnLevel> levels, std::vector<double>& gains,
                         std::vector<double>& offsets);

// Offsets from 0 in units of 12 bits; gains so large that no column loses its full scale.
void NormalizeFpnCoefficients(std::vector<double>& gains, std::vector<double>& offsets, uint32_t fullScale);
