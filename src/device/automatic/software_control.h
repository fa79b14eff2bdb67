// What automatic exposure, gain and white balance share: the regulator, skipped images, speed, hysteresis.
#pragma once

#include "base/now.h"
#include "devicedriver/requests.h"

#include <array>
#include <cstdint>
#include <mutex>
#include <vector>

class CDevice;
struct CDriverBase;

// Turns how far a measurement is off into a change of the exposure or gain that it depends on.
class CAutoRegulator
{
public:
    explicit CAutoRegulator(uint32_t historyLength = 4) : m_inputs(historyLength), m_outputs(historyLength) {}

    void SetFactors(float proportional, float integral, float derivative);
    void FollowSpeed(uint32_t speed); // sets the factors; 0 to 100
    void SetHysteresis(int32_t hysteresis) { m_hysteresis = hysteresis; }
    void SetQuantum(int32_t quantum) { m_quantum = quantum; } // the smallest change that has an effect
    void SetReference(int32_t reference) { m_reference = reference; }
    int32_t GetReference() const { return m_reference; }

    void Reset();
    void ScaleHistory(double factor); // to a value that has shrunk by it
    int32_t GetError(int32_t measured) const { return m_reference - measured; }
    // Of the value, if the measurement, at least 1, followed it in proportion.
    int32_t GetCorrection(int32_t measured, int32_t value) const;
    bool Step(int32_t error, int32_t input, int32_t* output); // true: settled

private:
    int32_t m_reference = 128;
    int32_t m_hysteresis = 2;
    int32_t m_quantum = 0;
    float m_proportional = 0.5f, m_integral = 1.5f, m_derivative = 0;
    std::vector<int32_t> m_inputs, m_outputs; // newest first
};

// The steps of a gain may lie too far apart for the reference. Then two of them would take turns for ever.
class TriedSteps
{
public:
    // The next step is the one that the error of this brightness calls for. True: it was tried since this one
    // had the same error, and was as far off on the other side. This one then stays the best until the error
    // changes. Coarse steps change the error as much as another light does, by up to coarseStep: that counts
    // when the two have taken turns for long.
    bool IsBest(int32_t step, int32_t next, int32_t error, int32_t brightness, double coarseStep = 0);

private:
    struct Try
    {
        int32_t step = -1, error = 0;
    };

    std::array<Try, 8> m_tries; // newest first
    bool m_isBest = false;      // the newest one
};

// A part of the way may be too little to move anything, though a step would come closer: worth it from the
// least way on.
int32_t AtLeastOneStep(int32_t change, int32_t wholeWay, int32_t step, int32_t least);

// The quantum at one step of a gain table; below is -1 at the lowest step, above at the highest.
int32_t GainQuantum(int32_t below, int32_t factor, int32_t above);

// Images left out between two processed ones; there is a count for free run and one for triggered capture.
struct SkipCounts
{
    uint32_t triggered = 0, freeRunning = 4;
};

class SkipCounter
{
public:
    SkipCounts counts;

    void Set(uint32_t count) { Selected() = count; }
    uint32_t Get() const { return m_triggered ? counts.triggered : counts.freeRunning; }
    void SelectTriggered(bool triggered) { m_triggered = triggered; }
    bool Skip(); // true: leave this image out
    void TakeNext() { m_frames = Get(); }

private:
    uint32_t& Selected() { return m_triggered ? counts.triggered : counts.freeRunning; }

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
    WhiteBalance = capability::WhiteBalanceArea,
    Brightness = capability::BrightnessArea,
};

int ProgramStatisticsWindow(CDriverBase& base, Statistics purpose, const ControlArea& area,
                            const Rect& image);

// The settings that both controls have.
class SoftwareControl
{
public:
    int OnTriggerModeChanged();
    ControlArea GetAoi() const;
    ControlArea GetSetArea() const { return Read(m_area); } // not what stands for the whole image
    uint32_t GetSpeed() const { return Read(m_speed); }
    void SetHysteresis(int32_t value); // 0 to 10; anything else is 10
    int32_t GetHysteresis() const { return Read(m_hysteresis); }
    void GetHysteresisRange(int32_t* minimum, int32_t* maximum) const;
    void SetSkipFrames(uint32_t count);
    uint32_t GetSkipFrames() const;
    void GetSkipFramesRange(uint32_t* minimum, uint32_t* maximum) const;
    SkipCounts GetSkipCounts() const { return Read(m_skip.counts); } // for parameter sets, as the next
    void SetSkipCounts(const SkipCounts& counts);

protected:
    explicit SoftwareControl(CDevice& device) : m_device(device) {}
    ~SoftwareControl() = default;

    // kInvalidParameter outside the image. A camera that can measure by itself gets the area too, if it shall
    // measure now.
    int ChangeArea(const ControlArea& area, Statistics purpose, bool cameraMeasures);

    // Of a table that GetGainFactorTable knows; -1 outside. Several gains can have the same factor.
    int32_t FactorAt(uint32_t table, uint32_t gain) const;
    int32_t NextFactor(uint32_t table, uint32_t gain, int32_t direction) const;

    virtual void FollowSpeed() = 0; // hands speed and hysteresis to the regulators

    template <class T>
    T Read(const T& member) const
    {
        std::lock_guard lock(m_mutex);
        return member;
    }

    CDevice& m_device;
    mutable std::recursive_mutex m_mutex; // an image that arrives while a setter holds it is left out
    ControlArea m_area;
    SkipCounter m_skip;
    uint32_t m_speed = 50;
    int32_t m_hysteresis = 2;
};
