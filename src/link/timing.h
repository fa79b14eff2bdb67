// How long the driver waits for an image, and which part of the sensor it gets.
#pragma once

#include "base/now.h"
#include "devicedriver/requests.h"

#include <atomic>
#include <cstdint>
#include <mutex>

class CDrvQueueMgr;

namespace CapEng {

class CaptureControl;

// Works out the driver's time-outs. While images arrive, a shorter time-out waits for some frames, because
// the ones on their way were still exposed with the old settings.
class CTimeoutControl
{
public:
    void Attach(CaptureControl* control, CDrvQueueMgr* link); // null: detached

    int SetUserTimeout(uint32_t ms); // 0: none
    int GetUserTimeout(uint32_t* ms) const;
    void SetMinimumTimeout(uint32_t ms) { m_minimum = ms; }
    void SetChangeDelayFrames(uint32_t frames) { m_delayFrames = frames; }
    void SetTriggerWindow(uint32_t microseconds) { m_triggerWindow = microseconds; }
    void SetTriggerFactor(double factor) { m_triggerFactor = factor; }
    void SetFramePeriod(uint32_t tenMicroseconds);
    uint32_t GetFramePeriod() const; // 10 microseconds
    uint32_t GetFramePeriodMs() const { return GetFramePeriod() / 100; }

    // These only keep the values; UpdateTimeout uses them.
    void SetExposureAndFrameRate(double exposureMs, double framesPerSecond);
    void SetExposure(double ms);
    double GetExposureMs() const { return m_exposure / 1000.0; } // for any thread; the sensor may be busy
    void SetLongExposure(bool on, double ms);

    int UpdateTimeout(uint32_t mode); // 0, 1 automatic, else the application's wait in 10 ms
    void OnFrame(bool force);

private:
    struct Pair
    {
        uint32_t a = 0, b = 0; // milliseconds
        bool operator==(const Pair&) const = default;
    };

    bool IsAttached() const { return m_control && m_link; }
    double FreeRunningMs() const;
    double AdjustForSensor(double ms) const;
    int Adopt(Pair pair, uint32_t delayFrames);
    int Write(Pair pair);

    std::atomic<CaptureControl*> m_control = nullptr;
    std::atomic<CDrvQueueMgr*> m_link = nullptr;
    std::atomic<uint32_t> m_user = 0, m_minimum = 0, m_delayFrames = 1;
    std::atomic<uint32_t> m_framePeriod = 0;                                       // 10 microseconds
    std::atomic<uint32_t> m_triggerWindow = 0, m_exposure = 0, m_longExposure = 0; // microseconds
    std::atomic<bool> m_isLongExposure = false;
    std::atomic<double> m_triggerFactor = 0;

    std::recursive_mutex m_lock; // of the three below
    Pair m_current, m_pending;
    uint32_t m_countdown = 0; // frames until the pending pair holds
};

// The geometry part of the capture configuration.
class ImgGeometryClass
{
public:
    void Reset(); // as new

    void SetAoi(const Rect& area, uint32_t sensorWidth, uint32_t sensorHeight);
    void SetSize(uint32_t width, uint32_t height);
    void AddExtraWidth(uint32_t pixels);
    bool SetMemoryRect(const Rect& area); // whether its end is news to the driver of a network camera
    void NoteMemoryRectTold();
    bool SetPixelType(uint32_t index);   // 1 to 67
    void SetBoardBinning(uint32_t mode); // mode bits of the C interface, as the next three
    void SetBoardSubsampling(uint32_t mode);
    void SetSensorFactors(uint32_t binning, uint32_t subsampling);
    void SetExtraColumns(uint32_t columns);
    void SetColorTypeFlag(bool bayer);

    CaptureGeometryRecord GetRecord() const;
    uint32_t GetPixelTypeIndex() const;

private:
    void Change(auto change);

    mutable std::mutex m_lock;
    CaptureGeometryRecord m_record{};
    uint32_t m_toldEnd = 0;
};

}
