// The capture side of a camera that is only watched: hands received images to the device layer.
#pragma once

#include "devicedriver/multicast/protocol.h"
#include "devicedriver/user_space/capture_engine.h"
#include "devicedriver/user_space/frame_clock.h"

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <functional>
#include <thread>

namespace multicast {

// What happens to an image when packets of the next one arrive before it is complete.
enum class IncompleteFrames : uint32_t
{
    Drop,
    Deliver,   // with the bytes that came
    FillUp,    // packets of later images complete it
    Continuous // later images replace earlier ones part by part
};

class CPMCCaptureEngine : public devicedriver::VirtualCaptureEngine
{
public:
    explicit CPMCCaptureEngine(devicedriver::CaptureSignals& signals);
    ~CPMCCaptureEngine() override;

    NtStatus SetBuffers(std::span<const DriverBufferRecord> buffers) override;
    void ApplyTiming(const CaptureTimingRecord& timing);
    NtStatus ApplyGeometry(const CaptureGeometryRecord& geometry) override;

    void SetIncompleteFrames(IncompleteFrames mode) { m_incomplete = mode; }
    IncompleteFrames GetIncompleteFrames() const { return m_incomplete; }

    // Takes over what a leader tells; refuses one that is not newer than the last.
    enum class Format
    {
        Refused,
        Same,
        Changed,
    };
    Format Accept(const ImageInfo& info);
    void ReportNewFormat();   // once all who are asked for it know it
    bool FitsBuffers() const; // the device layer laid them out for this format

    // Buffers come from TakeFree. None is delivered while the capture is stopped.
    void DeliverImage(const devicedriver::ImageBufferPtr& buffer, const ImageInfo& info);
    void DropImage(const devicedriver::ImageBufferPtr& buffer);
    void ReportWrongFormat();
    void ReportNoBuffer(); // an image found none that was free

    std::function<void()> onRemoving; // the device layer takes its buffers back

protected:
    NtStatus Execute(CaptureCode code) override;
    void OnRemoving() override;

private:
    using Clock = std::chrono::steady_clock;

    void CountDown();
    void ReportLost(uint32_t tag);
    void ReportSilence(); // a thread
    Clock::time_point EndOfPatience() const;

    std::atomic<IncompleteFrames> m_incomplete{IncompleteFrames::Drop};
    ImageInfo m_info{};
    VyraImageLayout m_layout{}; // of all buffers
    devicedriver::FrameClock m_clock;
    uint64_t m_localTimeAtZero = 0; // of the camera's clock, 100 ns
    uint32_t m_left = 0;            // images to go, 0: endless
    uint64_t m_handled = 0;         // since the capture started
    uint32_t m_dropped = 0;         // since the last delivery

    uint32_t m_timeoutMs = 0; // 0: none
    Clock::time_point m_quietSince;
    std::condition_variable_any m_patienceChanged;
    bool m_end = false;
    std::thread m_silence;
};

}
