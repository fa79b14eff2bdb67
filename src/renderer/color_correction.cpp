/*
 * Keeps the choice of a colour matrix, its factor and the saturation, and derives the one matrix
 * in effect from them. Init fills the sets and must come first, since no set counts as supported
 * before. Set, SetFactor and SetSaturation check their input, change the state and call Update,
 * which builds the matrix anew from the stored set each time, so repeated changes don't pile up.
 */
#include "renderer/color_correction.h"

#include "base/errors.h"

#include <algorithm>
#include <cmath>

namespace {

// On must stay 1, because IsOn in the header tests that bit by number. SetBits covers the
// stateBits of kChoices, one bit for each set.
enum State : uint32_t
{
    On = 1,
    FactorActive = 2,
    SaturationActive = 4,
    SetBits = 0xF0,
};

enum ApiMode : uint32_t
{
    Selection = kColorCorrectionChoices,
    OwnMode = VY_COLOR_CORRECTION_SENSORS_OWN,
    WithFactor = VY_COLOR_CORRECTION_WITH_FACTOR,
    WithMatrix = VY_COLOR_CORRECTION_LOAD,
    FirstQuestion = 0x8000,
};

// Index of the last entry of m_sets. 1 to 3 are the sensor's sets; 0 stands for no set.
constexpr uint32_t kLoadedSet = 4;
constexpr ColorMatrix kIdentity{1, 0, 0, 0, 1, 0, 0, 0, 1};

struct Choice
{
    uint32_t apiMode, stateBits, set;
};

constexpr Choice kChoices[] = {{VY_COLOR_CORRECTION_SET_1, 0x10, 1},
                               {VY_COLOR_CORRECTION_SET_2, 0x20, 2},
                               {VY_COLOR_CORRECTION_SET_3, 0x40, 3},
                               {VY_COLOR_CORRECTION_LOADED, 0x80, kLoadedSet}};

// Searches the same table by either column, so that API modes and state bits translate both ways.
// Null when nothing matches, as for the second-order mode, which has no set.
const Choice* FindChoice(uint32_t value, uint32_t Choice::*member)
{
    auto found = std::ranges::find(kChoices, value, member);
    return found == std::end(kChoices) ? nullptr : found;
}

ColorMatrix operator*(const ColorMatrix& a, const ColorMatrix& b)
{
    ColorMatrix product{};
    for (int row = 0; row < 3; ++row)
        for (int column = 0; column < 3; ++column)
            for (int i = 0; i < 3; ++i)
                product[3 * row + column] += a[3 * row + i] * b[3 * i + column];
    return product;
}

// Towards the identity; grey stays grey.
void Weaken(ColorMatrix& matrix, double factor)
{
    // With factor 0.5, a row of 1.5, -0.3, -0.2 becomes 1.25, -0.15, -0.1.
    for (double& element : matrix)
        element = element > 1 ? (element - 1) * factor + 1 : element * factor;
    for (int row = 0; row < 3; ++row) {
        double* first = &matrix[3 * row];
        const double sum = first[0] + first[1] + first[2];
        // Factor 0 turns a row without an element above 1 into zeros. It gets its 1 on the
        // diagonal instead of a division by zero.
        if (sum == 0)
            first[row] = 1;
        else
            std::for_each_n(first, 3, [&](double& element) { element /= sum; });
    }
}

// With u and v at 0 each row is 0.299, 0.587, 0.114, which is plain grey. With both at 1 it is
// nearly the identity; 0.0001 remains in the second row.
ColorMatrix SaturationMatrix(double u, double v)
{
    return {0.299 + 0.701 * v,
            0.587 * (1 - v),
            0.114 * (1 - v),
            0.299 + 0.0581 * u - 0.357 * v,
            0.587 + 0.114 * u + 0.299 * v,
            0.114 - 0.172 * u + 0.058 * v,
            0.299 * (1 - u),
            0.587 * (1 - u),
            0.114 + 0.886 * u};
}

// Also false for NaN, as both comparisons fail.
bool IsFraction(double value)
{
    return value >= 0 && value <= 1;
}

int CopyMatrix(const ColorMatrix& from, double* to)
{
    if (!to)
        return kInvalidParameter;
    std::ranges::copy(from, to);
    return kSuccess;
}

}

int CColorCorrection::Init(uint32_t infraredFilter, uint32_t supportedModes, uint32_t proposedMode,
                           const std::array<ColorCorrectionSet, 3>& sets)
{
    std::ranges::copy(sets, m_sets.begin() + 1);
    m_sets[kLoadedSet] = {};
    m_isLoaded = false;
    // Any other proposed mode takes the gains of the first set.
    const ColorCorrectionSet& proposed = sets[proposedMode == VY_COLOR_CORRECTION_SET_2   ? 1
                                              : proposedMode == VY_COLOR_CORRECTION_SET_3 ? 2
                                                                                          : 0];
    // No set and the loaded set bring no gains, so they borrow those of the proposed set.
    for (ColorCorrectionSet* withoutOwnGains : {&m_sets[0], &m_sets[kLoadedSet]}) {
        withoutOwnGains->red = proposed.red;
        withoutOwnGains->green = proposed.green;
        withoutOwnGains->blue = proposed.blue;
    }
    // A camera without any correction doesn't get the loaded matrix either.
    m_supportedModes = supportedModes ? supportedModes | VY_COLOR_CORRECTION_LOADED : 0;
    m_defaultMode = supportedModes & proposedMode ? proposedMode : 0;
    m_sensorsOwnMode = 0;
    if (infraredFilter == infrared_filter::kNormal)
        m_sensorsOwnMode = supportedModes & VY_COLOR_CORRECTION_SET_2;
    if (infraredFilter == infrared_filter::kNewer)
        m_sensorsOwnMode = supportedModes & VY_COLOR_CORRECTION_SET_3;
    return Set(m_defaultMode, nullptr);
}

int CColorCorrection::Set(uint32_t apiMode, const double* parameter)
{
    // Replaces the request for the sensor's own mode by the set that Init found for its filter;
    // the other bits, such as the factor's, stay.
    if (apiMode & OwnMode) {
        if (m_sensorsOwnMode == 0)
            return m_defaultMode ? kNoIrFilter : kFailure;
        apiMode = (apiMode & ~(Selection | OwnMode)) | m_sensorsOwnMode;
    }
    if (apiMode & WithMatrix) {
        if (!parameter)
            return kInvalidParameter;
        std::copy_n(parameter, 9, m_sets[kLoadedSet].matrix.begin());
        m_isLoaded = true;
        // Without a choice, or while another set is in use, the call only stores the matrix and
        // leaves the mode alone. Otherwise it goes on and sets the mode too.
        if (m_setIndex != kLoadedSet || !(apiMode & Selection)) {
            Update();
            return kSuccess;
        }
    }
    const uint32_t selection = apiMode & Selection;
    if (apiMode >= FirstQuestion || IsModeSupported(selection) != kSuccess)
        return kFailure;

    uint32_t state = 0;
    double factor = 1.0;
    if (selection != 0) {
        const bool withFactor = apiMode & WithFactor;
        if (withFactor &&
            (!parameter || (selection != VY_COLOR_CORRECTION_LOADED && !IsFraction(*parameter))))
            return kInvalidParameter;
        const Choice* choice = FindChoice(selection, &Choice::apiMode);
        state = choice ? choice->stateBits | On : 0;
        if (withFactor) {
            state |= FactorActive;
            factor = *parameter;
        }
    }
    // The state was rebuilt from 0, so an active saturation must be carried over. Otherwise it
    // would be lost, and SetSaturation with the same values would return early without restoring
    // it.
    if ((m_state & (On | SaturationActive)) == (On | SaturationActive))
        state |= On | SaturationActive;
    m_state = state;
    m_factor = factor;
    Update();
    return kSuccess;
}

int CColorCorrection::SetFactor(double factor)
{
    if (!IsFraction(factor))
        return kInvalidParameter;
    m_factor = factor;
    // At 1.0 the bit goes away, so Update skips Weaken, which would still divide each row by its
    // sum.
    m_state = factor != 1.0 ? m_state | FactorActive : m_state & ~FactorActive;
    Update();
    return kSuccess;
}

int CColorCorrection::SetSaturation(double u, double v)
{
    // Written as a negation so that NaN is refused too.
    if (!(u >= 0 && u <= 2 && v >= 0 && v <= 2))
        return kInvalidParameter;
    if (u == m_saturationU && v == m_saturationV)
        return kSuccess;
    m_saturationU = u;
    m_saturationV = v;
    // On is shared with the sets, so it goes only if none is chosen: 0x25 becomes 0x21, but 5
    // becomes 0.
    if (u != 1 || v != 1)
        m_state |= On | SaturationActive;
    else
        m_state &= m_state & SetBits ? ~SaturationActive : ~(SaturationActive | On);
    Update();
    return kSuccess;
}

std::pair<double, double> CColorCorrection::GetSaturation() const
{
    return {m_saturationU, m_saturationV};
}

void CColorCorrection::Update()
{
    // The index is set even when the correction is off, because Set and GetSetGains read it.
    const Choice* choice = FindChoice(m_state & SetBits, &Choice::stateBits);
    m_setIndex = choice ? choice->set : 0;
    m_current = kIdentity;
    if (!(m_state & On))
        return;
    m_current = m_sets[m_setIndex].matrix;
    if (m_state & FactorActive)
        Weaken(m_current, m_factor);
    // Comes after Weaken, so the factor doesn't reduce the saturation.
    if (m_state & SaturationActive)
        m_current = m_current * SaturationMatrix(m_saturationU, m_saturationV);
}

uint32_t CColorCorrection::GetApiMode() const
{
    const Choice* choice = m_state & On ? FindChoice(m_state & SetBits, &Choice::stateBits) : nullptr;
    return (choice ? choice->apiMode : 0) | (m_state & FactorActive ? uint32_t(WithFactor) : 0);
}

int CColorCorrection::IsModeSupported(uint32_t apiMode) const
{
    const uint32_t selection = apiMode & Selection;
    return selection == 0 || (selection & m_supportedModes) ? kSuccess : kFailure;
}

bool CColorCorrection::IsCurrentIdentity() const
{
    // The tolerance absorbs rounding from the products and divisions.
    return std::ranges::equal(m_current, kIdentity,
                              [](double a, double b) { return std::abs(a - b) <= 5e-7; });
}

int CColorCorrection::GetCurrentMatrix(double* matrix) const
{
    return CopyMatrix(m_current, matrix);
}

int CColorCorrection::GetMatrixOfSet(uint32_t set, double* matrix) const
{
    return set < m_sets.size() ? CopyMatrix(m_sets[set].matrix, matrix) : kInvalidParameter;
}

int CColorCorrection::GetLoadedMatrix(double* matrix) const
{
    return CopyMatrix(m_sets[kLoadedSet].matrix, matrix);
}

std::tuple<uint32_t, uint32_t, uint32_t> CColorCorrection::GetSetGains() const
{
    const ColorCorrectionSet& set = m_sets[m_setIndex];
    return {set.red, set.green, set.blue};
}
