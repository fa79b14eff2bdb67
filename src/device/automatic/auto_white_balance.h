// Automatic white balance by software: moves the colour gains until red, green and blue agree, or follows the
// scene's colour temperature.
#pragma once

#include "device/automatic/color_temperature.h"
#include "device/automatic/pixel_statistics.h"
#include "device/automatic/software_control.h"
#include "img/captured_image.h"

#include <vyra/vyra.h>

#include <array>
#include <atomic>
#include <cstdint>
#include <mutex>

class CDevice;

struct AutoChannelInfo
{
    int32_t mean = 0, error = 0; // error: how far the mean lies below its reference
    uint32_t status = 4;         // 1 moving, 2 balanced or at a limit, 4 not regulated
};

class CAutoWBCtrl : public SoftwareControl
{
public:
    explicit CAutoWBCtrl(CDevice& device);

    // With the means of the whole image, 0 to 255. -1 when the image was left out.
    int ProcessImage(const CapturedImage& image, int32_t red, int32_t green, int32_t blue);
    bool IsEnabled() const { return m_enabled != 0; }

    void CheckPossible() const; // throws why it can't be enabled
    void Enable(uint32_t mode); // the same
    int EnableNoThrow(uint32_t mode);
    void GetEnabled(uint32_t* mode) const { *mode = m_enabled; }
    void SetKind(uint32_t kind);
    void GetKind(uint32_t* kind) const { *kind = Read(m_kind); }
    int SetOffsets(const double* red, const double* blue);
    int GetOffsets(double* red, double* blue) const;
    int SetGainRange(const double* minimum, const double* maximum);
    int GetGainRange(double* minimum, double* maximum) const;
    int SetSpeed(uint32_t speed);
    int SetOnce(uint8_t once);
    uint8_t GetOnce() const { return Read(m_once); }
    int SetAoi(uint32_t x, uint32_t y, uint32_t width, uint32_t height);
    int GetActiveChannel() const;  // 8 red, 16 green, 32 blue, -1 none
    int SetFullRange(uint32_t on); // not 0: dark and bright images count as well
    uint32_t GetFullRange() const { return Read(m_fullRange); }
    int SetColorModel(uint32_t model);
    int GetColorModel(uint32_t* model) const;
    int GetSupportedColorModels(uint32_t kind, uint32_t* models) const;
    AutoChannelInfo GetInfo(uint32_t channel) const; // 0 red, 1 green, 2 blue

private:
    enum Color : uint32_t
    {
        Red,
        Green,
        Blue,
    };
    struct Channel
    {
        CAutoRegulator regulator{5};
        TriedSteps tried;
        AutoChannelInfo info;
        int32_t offset = 0; // added to the reference
    };
    using Gains = std::array<uint32_t, 3>; // indices into the sensor's tables

    void FollowSpeed() override;
    void StartGains();
    void ResetRegulators();

    ColorMeans Measure(const CapturedImage& image, const ColorMeans& ofWholeImage) const;
    bool TrackTemperature(const ColorMeans& means); // true: once is done, as the next
    bool RegulateGains();
    bool IsExposedWell() const;
    bool FollowGreen(Color color, const Gains& gains, int32_t* change);
    bool RegulateGreen(const Gains& gains, int32_t* change);
    bool FinishOnce();
    void Apply(Color color, uint32_t gain, int32_t change);

    Gains CurrentGains() const;
    int32_t Factor(Color color, uint32_t gain) const; // -1 outside the table
    int32_t Quantum(Color color, uint32_t gain) const;
    bool IsAtLimit(uint32_t gain) const { return gain == m_minimumGain || gain == m_maximumGain; }

    std::atomic<uint32_t> m_enabled = 0;
    uint32_t m_kind = VY_WB_KIND_COLOR_TEMPERATURE;
    uint32_t m_fullRange = 0;
    uint8_t m_once = 0;
    bool m_isOnceByMode = false; // then it ends with that mode, also before it is done
    uint32_t m_onceImages = 0;
    std::array<Channel, 3> m_channels;
    Color m_next = Red; // one colour an image
    bool m_isStarted = false;
    uint32_t m_minimumGain = 0, m_maximumGain = 100;
    int32_t m_minimumFactor = 100, m_maximumFactor = 100;
    AwbTemperatureModel m_temperature;
};

constexpr uint32_t kSupportedWbKinds = VY_WB_KIND_GAINS | VY_WB_KIND_COLOR_TEMPERATURE;

constexpr bool IsWbKind(uint32_t value) // or none
{
    return value <= VY_WB_KIND_COLOR_TEMPERATURE;
}

constexpr bool IsWbEnableMode(uint32_t value)
{
    return value <= VY_WB_ONCE;
}

bool IsAwbColorMode(uint32_t colorMode);
bool IsAwbColorModeSupported(uint32_t colorMode);
