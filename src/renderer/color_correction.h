// The colour matrix that the conversion applies: the sensor's sets, a loaded one, saturation.
#pragma once

#include "img/color_matrix.h"

#include <vyra/vyra.h>

#include <array>
#include <cstdint>
#include <tuple>
#include <utility>

inline constexpr uint32_t kColorCorrectionChoices =
    VY_COLOR_CORRECTION_SET_1 | VY_COLOR_CORRECTION_SET_2 | VY_COLOR_CORRECTION_SET_3 |
    VY_COLOR_CORRECTION_LOADED | VY_COLOR_CORRECTION_SECOND_ORDER; // of vy_SetColorCorrection

namespace infrared_filter { // some of VY_REVISION_INFO.filter

inline constexpr uint16_t kNormal = 0x200, kNewer = 0x400, kNone = 0x500;

}

class CColorCorrection
{
public:
    int Init(uint32_t infraredFilter, uint32_t supportedModes, uint32_t proposedMode,
             const std::array<ColorCorrectionSet, 3>& sets);
    int Set(uint32_t apiMode, const double* parameter); // a factor, a matrix or nothing
    int SetFactor(double factor);
    int SetSaturation(double u, double v);
    std::pair<double, double> GetSaturation() const; // u and v
    void Update();
    uint32_t GetApiMode() const;
    bool IsOn() const { return (m_state & 1) != 0; }
    int IsModeSupported(uint32_t apiMode) const; // a return code
    bool IsCurrentIdentity() const;
    int GetCurrentMatrix(double* matrix) const;
    int GetMatrixOfSet(uint32_t set, double* matrix) const;
    int GetLoadedMatrix(double* matrix) const;
    bool HasLoadedMatrix() const { return m_isLoaded; }
    std::tuple<uint32_t, uint32_t, uint32_t> GetSetGains() const; // red, green, blue
    double GetFactor() const { return m_factor; }
    std::pair<double, double> GetFactorRange() const { return {0, 1}; }
    uint32_t GetDefaultMode() const { return m_defaultMode; }
    uint32_t GetSupportedModes() const { return m_supportedModes; }

private:
    uint32_t m_state = 0;
    uint32_t m_supportedModes = 0, m_defaultMode = 0, m_sensorsOwnMode = 0;
    double m_factor = 1.0;
    uint32_t m_setIndex = 1;
    std::array<ColorCorrectionSet, 5> m_sets;
    bool m_isLoaded = false; // the last of them, by the application
    ColorMatrix m_current{1, 0, 0, 0, 1, 0, 0, 0, 1};
    double m_saturationU = 1.0, m_saturationV = 1.0;
};
