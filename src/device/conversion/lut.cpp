/*
 * Keeps the tone curve as three tables of 128 entries per colour: the application's curve, the
 * gamma alone, and both combined. The setters for the switch, the gamma and the curve change their
 * field and rebuild the tables under the conversion's mutex, then return what Apply says, which
 * picks the camera or the conversion for the work. SetMode rebuilds nothing, since a mode changes
 * only the place. Definitions that go in or out are expanded from, or reduced to, their shorter
 * form.
 */
#include "device/conversion/lut.h"

#include "base/errors.h"
#include "device/conversion/engine.h"
#include "device/device.h"
#include "device/sensor/sensor_base.h"

#include <algorithm>
#include <cmath>

CLut::CLut() : m_user(StraightTable()), m_combined(StraightTable()), m_gammaTable(StraightTable()) {}

// ---- Settings

// Also where nothing can apply the curve now: it acts from the next color mode on that allows it.
int CLut::SetEnabled(uint32_t on)
{
    {
        // Rebuild takes the same mutex again, which works because it is recursive. The inner block
        // ends the lock before Apply turns to the camera and may stop live images.
        const auto lock = LockConversion();
        m_enabled = on;
        Rebuild();
    }
    return Apply();
}

int CLut::SetMode(uint32_t mode)
{
    m_mode = mode;
    return Apply();
}

void CLut::EnterCameraLutMode()
{
    // A repeated call thus doesn't write the camera's table again.
    if (m_mode != kCameraLutMode)
        SetMode(kCameraLutMode);
}

int CLut::SetGamma(double gamma)
{
    if (!m_device)
        return kFailure;
    if (!m_device->sensor.GetGammaSupport())
        return kNotSupported;
    {
        const auto lock = LockConversion();
        m_gamma = gamma;
        Rebuild();
    }
    return Apply();
}

int CLut::SetUserLut(const LutDefinition* definition)
{
    if (!definition || HasNoNumber(*definition))
        return kInvalidParameter;
    {
        const auto lock = LockConversion();
        m_user = Expand(*definition);
        Rebuild();
    }
    return Apply();
}

int CLut::LoadCameraLutFile(const std::filesystem::path& file)
{
    LutDefinition definition{};
    const int code = LutFileRead(file, &definition);
    // A file that can't be read leaves the present curve as it is.
    return code == kSuccess ? SetUserLut(&definition) : code;
}

int CLut::SaveCameraLutFile(const std::filesystem::path& file)
{
    const LutDefinition definition = Reduce(m_user);
    return LutFileWrite(file, &definition);
}

LutDefinition CLut::GetUserLut() const
{
    return Reduce(m_user);
}

LutDefinition CLut::GetCombinedLut() const
{
    return Reduce(m_combined);
}

int CLut::GetLutTables(uint32_t selector, uint32_t entries, double* red, double* green, double* blue) const
{
    if (!red || !green || !blue)
        return kInvalidParameter;
    if (entries != 64 && entries != 128)
        return kNotSupported;
    // Any other selector gets the application's curve without gamma.
    const LutTable& table = selector == VY_CAMERA_LUT_GET_WITH_GAMMA ? m_combined : m_user;
    if (entries == 64) {
        const LutDefinition definition = Reduce(table);
        return LutDefinitionToArrays(&definition, red, green, blue);
    }
    std::ranges::copy(table.channels[0], red);
    std::ranges::copy(table.channels[1], green);
    std::ranges::copy(table.channels[2], blue);
    return kSuccess;
}

// The capture thread copies the tables while it converts.
std::unique_lock<std::recursive_mutex> CLut::LockConversion() const
{
    // Before Attach there is no conversion to keep out, so the lock returned holds no mutex.
    return m_device ? std::unique_lock(m_device->conversion.Mutex())
                    : std::unique_lock<std::recursive_mutex>();
}

void CLut::Rebuild()
{
    const auto lock = LockConversion();
    // A gamma of zero or less counts as 1. With gamma 2 the exponent is 0.5, so an entry of 0.25
    // becomes 0.5.
    const double exponent = m_gamma > 0 ? 1 / m_gamma : 1.0;
    for (size_t channel = 0; channel < 3; ++channel)
        for (size_t i = 0; i < 128; ++i) {
            double& user = m_user.channels[channel][i];
            double& gamma = m_gammaTable.channels[channel][i];
            gamma = std::clamp(std::pow(LutInput(i), exponent), 0.0, 1.0);
            // The limit is written back to the stored curve, but only while the curve is on; one
            // that is off keeps its values.
            if (m_enabled == 1)
                user = std::clamp(user, 0.0, 1.0);
            m_combined.channels[channel][i] =
                m_enabled == 1 ? std::clamp(std::pow(user, exponent), 0.0, 1.0) : gamma;
        }
    // With the curve off, the three channels hold the same gamma values, so there is nothing to
    // compare.
    m_combined.channelsEqual = m_enabled == 1 ? AreChannelsEqual(m_combined) : 1;
}

void CLut::CopyUserTable(LutTable* table) const
{
    *table = m_user;
}
