// What automatic exposure, gain and white balance share: the regulator, skipped images, speed, hysteresis.
#pragma once

#include "device/now.h"

#include <cstdint>
#include <string>
#include <vector>

class CDriverBase;

class CAutoRegulator
{
public:
    explicit CAutoRegulator(std::string name, int32_t reference = 128, uint32_t historyLength = 4);

    void SetFactors(float proportional, float integral, float derivative);
    void SetHysteresis(int32_t hysteresis) { m_hysteresis = hysteresis; }
    void SetReference(int32_t reference) { m_reference = reference; }
    int32_t GetReference() const { return m_reference; }

private:
    std::string m_name;
    int32_t m_reference;
    int32_t m_hysteresis = 2;
    float m_proportional = 0, m_integral = 0, m_derivative = 0;
    std::vector<int32_t> m_history;
};

// Images left out between two processed ones; there is a count for free run and one for triggered capture.
class SkipCounter
{
public:
    void Set(uint32_t count) { Selected() = count; }
    uint32_t Get() const { return m_triggered ? m_triggerCount : m_freerunCount; }
    void SelectTriggered(bool triggered) { m_triggered = triggered; }
    bool Skip(); // true: leave this image out

private:
    uint32_t& Selected() { return m_triggered ? m_triggerCount : m_freerunCount; }

    uint32_t m_triggerCount = 0, m_freerunCount = 4;
    uint32_t m_frames = 0;
    bool m_triggered = false;
};

struct ControlArea
{
    uint32_t x = 0, y = 0, width = 0, height = 0; // sensor coordinates; width or height 0: the whole image

    bool IsSet() const { return width != 0 && height != 0; }
    bool FitsInto(const Rect& image) const;
    ControlArea OrWhole(const Rect& image) const { return IsSet() ? *this : Whole(image); }
    static ControlArea Whole(const Rect& image)
    {
        return {image.x0, image.y0, image.width(), image.height()};
    }
};

// Cameras that measure the images themselves do so in an area of their own for each purpose.
enum class Statistics : uint32_t // feature group, and capability
{
    WhiteBalance = 0x100,
    Brightness = 0x200,
};

int ProgramStatisticsWindow(CDriverBase& base, Statistics purpose, const ControlArea& area,
                            const Rect& image);
