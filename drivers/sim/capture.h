// The images of one opened camera: a thread that fills the buffers of the library.
#pragma once

#include "devicedriver/user_space/capture_engine.h"
#include "drivers/sim/delivery.h"
#include "drivers/sim/image_memory.h"
#include "drivers/sim/remote_events.h"
#include "drivers/sim/sim.h"

#include <algorithm>
#include <chrono>
#include <cstdint>
#include <mutex>
#include <span>
#include <thread>

namespace sim {

class CameraState;
struct ImageWishes;

class Capture : private devicedriver::CaptureSignals, public devicedriver::VirtualCaptureEngine
{
public:
    Capture(CameraState& camera, RemoteEvents& events);
    ~Capture() override;

    void Trigger(); // as many images as are wanted for each, when the capture waits for a trigger
    void ApplyTiming(const CaptureTimingRecord& timing);     // also while images come
    void MemoryCommand(std::span<const uint8_t> parameters); // of network cameras
    void End();                                              // no more images; gives all buffers up

    NtStatus ApplyCaptureConfig(const CaptureConfigRecord& config) override;
    NtStatus HandleStateRequest(CaptureStateRequest& request) override;

private:
    using Clock = std::chrono::steady_clock;

    void ImageReady() override { m_events.Signal(TransferWanted); }
    void EventsWaiting() override { m_events.Signal(CaptureEventsWaiting); }

    void Run();
    void TakeOverConfig(std::unique_lock<std::recursive_mutex>& lock);
    bool AwaitsTrigger() const;
    Clock::time_point EndOfPatience() const;
    void TimeOut();
    void Expose(std::unique_lock<std::recursive_mutex>& lock);
    std::optional<Delivery> AskSensor(const sim::Pattern& pattern);
    ImageTrailer Fill(const VyraImageLayout& layout, size_t room, uint32_t number, Clock::time_point exposed,
                      const Delivery& delivery, const ImageWishes& wishes);
    void WriteHeader(const VyraImageLayout& layout, uint32_t checksum, uint64_t timeStamp) const;
    bool CountDown(); // true: that was the last image
    bool WasLastOfTrigger() const { return m_pending % std::max(m_config.trigger.count, 1u) == 0; }

    CameraState& m_camera;
    RemoteEvents& m_events;
    const Clock::time_point m_opened = Clock::now();

    // Under the engine's lock
    bool m_end = false;
    bool m_configWaits = false;
    CaptureConfigRecord m_config{};
    uint32_t m_pending = 0; // images for which there was a trigger
    ImageMemory m_memory;
    uint32_t m_number = 0; // of the next image since the start
    uint32_t m_left = 0;   // images to go, 0: endless
    Clock::time_point m_next;
    Clock::time_point m_quietSince; // the last image, failure or start

    // For the thread alone
    std::chrono::microseconds m_lastImage{0};
    uint32_t m_lostFrames = 0; // since opening
    std::thread m_thread;
};

}
