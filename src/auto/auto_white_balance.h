// Automatic white balance by software: moves the colour gains until red, green and blue agree.
#pragma once

#include "auto/captured_image.h"
#include "auto/software_control.h"

#include <cstdint>
#include <mutex>

class CDevice;

struct AutoChannelInfo
{
    int32_t mean, error;
    uint32_t status;
};

class CAutoWBCtrl
{
public:
    explicit CAutoWBCtrl(CDevice& device);

    int ProcessImage(const CapturedImage& image, int32_t red, int32_t green,
                     int32_t blue); // means, 8-bit scale
    int OnTriggerModeChanged();
    // Any mode but 0 counts as on.
    bool IsEnabled() const { return m_enabled != 0; }

    void Enable(uint32_t mode); // throws 7 or 5
    // Turns what Enable throws into a return code, or into a VYIErrorException if rethrow is set.
    int EnableNoThrow(uint32_t mode, uint8_t rethrow);
    // Hands out the mode itself, where IsEnabled tells only on from off.
    void GetEnabled(uint32_t* mode) const { *mode = m_enabled; }
    void SetKind(uint32_t kind) { m_kind = kind; }
    void GetKind(uint32_t* kind) const { *kind = m_kind; }
    int SetOffsets(const double* red, const double* blue);
    int GetOffsets(double* red, double* blue) const;
    int SetGainRange(const double* minimum, const double* maximum);
    int GetGainRange(double* minimum, double* maximum) const;
    int SetSpeed(uint32_t speed);
    uint32_t GetSpeed() const { return m_speed; }
    void SetHysteresis(int32_t value);
    int32_t GetHysteresis() const;
    void GetHysteresisRange(int32_t* minimum, int32_t* maximum) const;
    void SetSkipFrames(uint32_t count);
    uint32_t GetSkipFrames() const;
    // Returns a copy taken under the lock, so the counts belong together.
    SkipCounts GetSkipCounts() const; // for parameter sets, as the next
    void SetSkipCounts(const SkipCounts& counts);
    void GetSkipFramesRange(uint32_t* minimum, uint32_t* maximum) const;
    int SetOnce(uint8_t once);
    uint8_t GetOnce() const { return m_once; }
    // Fails with kInvalidParameter if the area doesn't fit into the image. Colour modes whose
    // statistics the camera can't supply still store the area and succeed.
    int SetAoi(uint32_t x, uint32_t y, uint32_t width, uint32_t height);
    // Gives the area after OrWhole has been applied with the current image, not the one stored.
    // All four pointers are written unchecked and must be valid.
    int GetAoi(uint32_t* x, uint32_t* y, uint32_t* width, uint32_t* height) const;
    int GetActiveChannel() const; // 8 red, 16 green, 32 blue, -1 none
    int SetFullRange(uint32_t on);
    uint32_t GetFullRange() const { return m_fullRange; }
    int SetColorModel(uint32_t model, uint8_t rethrow);
    int GetColorModel(uint32_t* model, uint8_t rethrow) const;
    int GetSupportedColorModels(uint32_t kind, uint32_t* models, uint8_t rethrow) const;
    AutoChannelInfo GetInfo(uint32_t channel) const; // 0 red, 1 green, 2 blue

private:
    void SwitchOff();

    // Borrowed: the device must outlive this object.
    CDevice& m_device;
    // Mutable, as const getters such as GetAoi lock it too.
    mutable std::mutex m_mutex;
    // Kept as SetAoi got it; OrWhole is applied at each use, so a changed image size is taken into
    // account.
    ControlArea m_area;
    // OnTriggerModeChanged tells it whether images are triggered or free running.
    SkipCounter m_skip;
    uint32_t m_enabled = 0;
    uint32_t m_kind = 1;
    uint32_t m_speed = 50;
    uint32_t m_fullRange = 0;
    uint8_t m_once = 0;
};

void GetSupportedWbKinds(uint32_t* kinds);
int ValidateWbKind(uint32_t value, uint32_t* kind, uint8_t rethrow);
int ValidateEnableMode(uint32_t value, uint32_t* mode, uint8_t rethrow);
// True for the YUV modes 12, 13, 14 and 23 too, which IsAwbColorModeSupported rejects.
bool IsAwbColorMode(uint32_t colorMode);
bool IsAwbColorModeSupported(uint32_t colorMode);
