// Automatic exposure, gain and frame rate by software: keeps the brightness of the images at a reference.
#pragma once

#include "device/automatic/software_control.h"
#include "img/captured_image.h"

#include <array>
#include <atomic>
#include <cstdint>
#include <mutex>

class CDevice;

class CAutoContrastCtrl : public SoftwareControl
{
public:
    // The values index m_enabled, which is why that array has four places although 2 isn't a
    // channel.
    enum Channel : uint32_t
    {
        Gain = 0,
        Exposure = 1,
        FrameRate = 3,
    };

    explicit CAutoContrastCtrl(CDevice& device);

    // Evaluates one image. It returns kSuccess for images passed over as well, and kFailure when
    // neither gain nor exposure is on.
    int ProcessImage(const CapturedImage& image, int32_t converterBrightness);
    // Has to run before channels are offered to callers: until then the supported features are 0,
    // and SwitchBrightness answers kNotSupported.
    int InitSupportedFeatures();
    int OnAoiChanged(uint32_t x, uint32_t y, uint32_t width, uint32_t height);

    int Enable(uint32_t channel, uint8_t on);
    uint8_t IsEnabled(uint32_t channel) const;
    int SetReference(uint32_t channel, uint32_t value);
    int GetReference(uint32_t channel) const;
    int SetSpeed(uint32_t speed);
    int SetOnce(uint8_t once);
    uint8_t GetOnce() const { return Read(m_once); }
    int SetMaximum(uint32_t channel, double value);
    double GetMaximum(uint32_t channel);
    int SetAoi(uint32_t x, uint32_t y, uint32_t width, uint32_t height);
    double SetFrameRate(double framesPerSecond);
    int SetExternalTrigger(uint32_t mode, uint32_t flags);

    // What vy_GetAutoInfo tells.
    uint32_t GetSupportedFeatures() const { return m_supportedFeatures; }
    int32_t GetBrightness() const { return Read(m_brightness); }
    int32_t GetError() const { return Read(m_error); }
    uint32_t GetStatus() const { return Read(m_status); }
    uint32_t GetActiveChannel() const; // 1 exposure, 2 gain

private:
    enum Status : uint32_t
    {
        Regulating = 1,
        Reached = 2, // the reference, or a limit
        Off = 4,
    };
    // Passed from Regulate to Apply. The regulator tells the unit of the value, so the two must be
    // set together.
    struct Correction
    {
        CAutoRegulator* regulator = nullptr; // null: none
        int32_t value = 0;                   // microseconds, or gain factor
    };

    bool IsOn(Channel channel) const { return m_enabled[channel] != 0; }
    void Switch(uint32_t channel, uint8_t on);
    void ReadExposureRange();
    double ExposureLimit() const;
    int32_t GainFactor(uint32_t index) const;
    uint32_t MasterGain() const;
    void SetMasterGain(uint32_t index);
    void FollowSpeed() override;
    void LimitGain();

    Correction Regulate();
    Correction RegulateExposure();
    Correction RegulateGain();
    void Apply(const Correction& correction);
    void RaiseFrameRate();
    bool MakeRoomFor(double exposure);
    void ApplyExposure(double change);
    void ApplyGain(int32_t change);
    void WriteGain(int32_t factor, int32_t direction);
    void SelectRegulator();
    bool FinishOnce();

    CAutoRegulator m_gainRegulator, m_exposureRegulator;
    TriedSteps m_triedGains;
    // Points into this object. Null before the first channel is enabled, and again when
    // SelectRegulator finds both off.
    CAutoRegulator* m_active = nullptr;              // one of the two
    std::array<std::atomic<uint8_t>, 4> m_enabled{}; // by channel; asked without the lock
    uint32_t m_supportedFeatures = 0;
    uint8_t m_once = 0;
    uint32_t m_reachedImages = 0; // in a row
    // From the last evaluated image. The error is negative when the image was too bright.
    int32_t m_error = 0, m_brightness = 0;
    uint32_t m_status = Off;

    // Starting values, replaced by the first successful ReadExposureRange.
    double m_exposureMin = 0, m_exposureMax = 1, m_exposureInc = 1; // ms
    // Kept even while it doesn't apply; ExposureLimit decides that at each call.
    double m_userExposureMax = 0;                                   // ms, 0: none
    // The factor belongs to the index and is looked up by LimitGain, so a new maximum must go
    // through there.
    int32_t m_gainMax = 100, m_gainFactorLimit = 100;               // index, its factor
    // What WriteGain last asked for, to notice a repeated request; a factor of 0 means there is
    // nothing to compare with.
    int32_t m_lastGainFactor = 0, m_lastGainDirection = 0;
};
