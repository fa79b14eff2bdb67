// Images of a camera of the SDK: they are written straight into the buffers of the device layer.
#pragma once

#include "devicedriver/user_space/capture_engine.h"
#include "virtual_device/acquisition_worker.h"
#include "virtual_device/frame_header.h"
#include "virtual_device/io_settings.h"
#include "virtual_device/output_lines.h"
#include "zent/device.h"

#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

namespace virtual_device::zent {

struct FrameCounters
{
    uint32_t deliveredFrames = 0, missedTriggers = 0;
};

class CaptureEngine : public devicedriver::VirtualCaptureEngine, private AcquisitionListener
{
public:
    // Opens the camera's first data stream; without one every start fails.
    CaptureEngine(devicedriver::CaptureSignals& signals, const ::zent::core::Device& camera,
                  const ::zent::core::NodeMap& features, OutputLines& lines);
    ~CaptureEngine() override;

    NtStatus ApplyCaptureConfig(const CaptureConfigRecord& config) override;
    NtStatus SetTriggerRecord(const CaptureTimingRecord& timing);
    NtStatus SetFlashBlock(const CaptureIoBlock& io);
    NtStatus HandleStateRequest(CaptureStateRequest& request) override;

    NtStatus GetOrSetStoredTimeout(uint32_t& ms); // 0 asks
    std::string GetStatusText() const;
    FrameCounters GetFrameCounters();
    void ResetFrameCounters();

    // The device layer doesn't notice a pause; see acquisition_stop.h.
    void Pause();
    void Resume();

private:
    static constexpr size_t kNoPayload = 0;

    void OnBufferFinished(const ::zent::core::Buffer& frame, bool isLast) override;
    void OnMissing(Arrival arrival, bool isLast) override;
    void OnFree(const devicedriver::ImageBufferPtr& buffer) override;
    void OnRemoving() override;

    NtStatus Start();
    NtStatus StartAcquisition();
    bool StopAcquisition();
    void QueueBuffers();
    void AnnounceBuffers();
    void RevokeBuffers();
    NtStatus SetFlash(const CaptureIoBlock& io);

    bool Fill(const devicedriver::ImageBufferPtr& image, const ::zent::core::Buffer& frame);
    void ReportLosses();
    void ReportFailure(uint8_t code);
    void AnnounceEnd();

    const ::zent::core::NodeMap m_features;
    OutputLines& m_lines;
    std::optional<::zent::core::DataStream> m_stream;
    std::optional<AcquisitionWorker> m_worker;

    // The worker's end is awaited under this lock, and the worker's callbacks take only the base's.
    std::mutex m_requests;
    CaptureTriggerBlock m_trigger{}; // that the camera has
    uint32_t m_flashDuration = 0;
    int m_pauses = 0;
    bool m_goesOn = false; // after the last pause

    std::vector<::zent::core::Buffer> m_announced;    // by position in the device layer's table
    std::vector<std::unique_ptr<uint8_t[]>> m_unused; // announced as well
    size_t m_payload = kNoPayload;                    // that they were announced for

    devicedriver::FrameClock m_clock;
    uint32_t m_dropped = 0, m_underruns = 0; // as the stream counted them last
    std::atomic<uint32_t> m_delivered = 0;
    std::atomic<uint32_t> m_storedTimeoutMs = 60000;
};

}
