#include "virtual_device/capture_engine.h"

#include "base/errors.h"
#include "virtual_device/features.h"
#include "virtual_device/insist.h"

#include <vyra/vyra.h>

#include <algorithm>
#include <utility>

namespace virtual_device::zent {

using devicedriver::ImageBufferPtr;
using ::zent::core::Buffer;
using ::zent::core::DataStream;
using Lock = std::unique_lock<std::recursive_mutex>;

namespace {

enum FailureCode : uint8_t // VY_LOST_..., and some that have no name there
{
    AcquisitionFailed = 0xB1,
    NoBuffer = VY_LOST_NO_BUFFER,
    Incomplete = 0xC7,
    TimedOut = VY_LOST_TIMEOUT,
    Dropped = 0xE4,
};

std::optional<DataStream> OpenFirstStream(const ::zent::core::Device& camera)
{
    const auto streams = camera.DataStreams();
    return streams.empty() ? std::nullopt : std::optional(streams.front().OpenDataStream());
}

}

CaptureEngine::CaptureEngine(devicedriver::CaptureSignals& signals, const ::zent::core::Device& camera,
                             const NodeMap& features, OutputLines& lines)
    : VirtualCaptureEngine(signals), m_features(features), m_lines(lines), m_stream(OpenFirstStream(camera))
{
    if (m_stream)
        m_worker.emplace(*m_stream, m_features, static_cast<AcquisitionListener&>(*this));
}

CaptureEngine::~CaptureEngine()
{
    StopAcquisition();
    RevokeBuffers();
}

// ---- settings

NtStatus CaptureEngine::ApplyCaptureConfig(const CaptureConfigRecord& config)
{
    const std::lock_guard inTurn(m_requests);
    if (m_worker)
        m_worker->SetTimeout(std::max(config.timeoutA, config.timeoutB));
    if (const NtStatus status = SetFlash(config.io))
        return status;
    if (const NtStatus status = SetTrigger(m_features, config.trigger))
        return status;
    m_trigger = config.trigger;
    if (const NtStatus status = CountMissedTriggers(m_features))
        return status;
    PushEvent(ConfigApplied);
    return kStatusSuccess;
}

NtStatus CaptureEngine::SetTriggerRecord(const CaptureTimingRecord& timing)
{
    const std::lock_guard inTurn(m_requests);
    if (m_worker)
        m_worker->SetTimeout(std::max(timing.timeoutA, timing.timeoutB));
    // The capture thread sends this with every new time-out, while others may be setting the camera's lines.
    if (timing.triggerDelay == m_trigger.delay && timing.triggerCount == m_trigger.count)
        return kStatusSuccess;
    CaptureTriggerBlock trigger = m_trigger;
    trigger.delay = timing.triggerDelay;
    trigger.count = timing.triggerCount;
    const NtStatus status = SetTrigger(m_features, trigger);
    if (status == kStatusSuccess)
        m_trigger = trigger;
    return status;
}

NtStatus CaptureEngine::SetFlashBlock(const CaptureIoBlock& io)
{
    const std::lock_guard inTurn(m_requests);
    return SetFlash(io);
}

NtStatus CaptureEngine::SetFlash(const CaptureIoBlock& io)
{
    const NtStatus timed = SetFlashTimes(m_features, io, m_flashDuration);
    const NtStatus led = m_lines.SetFlash(FlashMode{io.ioMode >> 16}, io.ioModeExtension);
    return timed ? timed : led;
}

NtStatus CaptureEngine::GetOrSetStoredTimeout(uint32_t& ms)
{
    if (ms == 0)
        ms = m_storedTimeoutMs;
    else
        m_storedTimeoutMs = ms;
    return kStatusSuccess;
}

std::string CaptureEngine::GetStatusText() const
{
    const Lock lock(m_lock);
    return "ZentCapEngStatus: { free=" + std::to_string(FreeCount()) +
           " , finished=0 , ready=" + std::to_string(ReadyCount()) + " }\n";
}

FrameCounters CaptureEngine::GetFrameCounters()
{
    const uint32_t missed = GetMissedTriggers(m_features);
    return {m_delivered, missed};
}

void CaptureEngine::ResetFrameCounters()
{
    m_delivered = 0;
    ResetMissedTriggers(m_features);
}

// ---- starting and stopping

NtStatus CaptureEngine::HandleStateRequest(CaptureStateRequest& request)
{
    const std::lock_guard inTurn(m_requests);
    if (IsTooLate(request))
        return kStatusSuccess;
    request.reply = CaptureStateRequest::kWillReach | request.request;
    if (!m_worker)
        return kStatusIoError;
    const CaptureCode code{request.request};
    if (code == CaptureCode::Run) {
        if (m_worker->IsRunning())
            return kStatusFailed;
        NoteRequest(request);
        return Start();
    }
    if (code == CaptureCode::Stop) {
        StopAcquisition();
        m_goesOn = false;
    }
    NoteRequest(request);
    ChangeState(code);
    return kStatusSuccess;
}

NtStatus CaptureEngine::Start()
{
    StopAcquisition();
    m_goesOn = false;
    const Lock lock(m_lock); // the first image must not come before the new state
    if (const NtStatus status = StartAcquisition())
        return status;
    ChangeState(CaptureCode::Run);
    return kStatusSuccess;
}

NtStatus CaptureEngine::StartAcquisition()
{
    const Lock lock(m_lock);
    try {
        QueueBuffers();
        if (m_announced.empty())
            return kStatusNoMemory;
        m_dropped = 0;
        m_underruns = static_cast<uint32_t>(m_stream->NumUnderruns());
        m_worker->Start(m_images);
        return kStatusSuccess;
    } catch (const std::exception&) {
        TellSlip();
        RevokeBuffers(); // some may be missing
        return kStatusFailed;
    }
}

// Also waits for one that is coming to its end. Whether it was running.
bool CaptureEngine::StopAcquisition()
{
    const bool wasRunning = m_worker && m_worker->IsRunning();
    if (m_worker)
        m_worker->Stop();
    return wasRunning;
}

void CaptureEngine::Pause()
{
    const std::lock_guard inTurn(m_requests);
    ++m_pauses;
    m_goesOn |= StopAcquisition();
}

void CaptureEngine::Resume()
{
    const std::lock_guard inTurn(m_requests);
    if (--m_pauses > 0 || !std::exchange(m_goesOn, false) || !StartAcquisition() || !StartAcquisition())
        return;
    if (m_images == 0) // a network camera may not answer for a moment
        RequestRestart();
    else
        OnMissing(Arrival::Failed, true);
}

// ---- buffers

// The stream forgets what it had, because an image that was on its way may have kept a buffer.
void CaptureEngine::QueueBuffers()
{
    const size_t payload = ReadIfPresent<IntegerNode>(m_features, "PayloadSize").value_or(kNoPayload);
    if (m_announced.empty() || payload != m_payload) {
        RevokeBuffers();
        m_payload = payload;
        AnnounceBuffers();
    }
    m_stream->Flush();
    for (const ImageBufferPtr& buffer : m_free) {
        if (buffer->Position() < m_announced.size())
            m_stream->QueueBuffer(m_announced[buffer->Position()]);
    }
}

// Some streams want to know of more buffers than the device layer has for large images. The others are never
// queued, so they take no memory but their addresses.
void CaptureEngine::AnnounceBuffers()
{
    for (const ImageBufferPtr& buffer : m_buffers) {
        if (buffer->Room() < m_payload)
            return;
        m_announced.push_back(m_stream->AnnounceBuffer(buffer->Data(), m_payload));
    }
    const size_t wanted = m_stream->NumBuffersAnnouncedMinRequired();
    for (size_t count = m_announced.size(); count > 0 && count < wanted; ++count) {
        m_unused.push_back(std::make_unique_for_overwrite<uint8_t[]>(m_payload));
        m_stream->AnnounceBuffer(m_unused.back().get(), m_payload);
    }
}

void CaptureEngine::RevokeBuffers()
{
    const Lock lock(m_lock);
    if (m_announced.empty())
        return;
    Insist([&] { m_stream->Flush(); });
    Insist([&] { m_stream->RevokeAllBuffers(); });
    m_announced.clear();
    m_unused.clear();
}

void CaptureEngine::OnFree(const ImageBufferPtr& buffer)
{
    if (buffer->Position() < m_announced.size())
        Insist([&] { m_stream->QueueBuffer(m_announced[buffer->Position()]); });
}

void CaptureEngine::OnRemoving()
{
    const std::lock_guard inTurn(m_requests);
    const bool wasRunning = StopAcquisition();
    RevokeBuffers();
    if (wasRunning)
        ChangeState(CaptureCode::Stop);
}

// ---- images, on the worker's thread

void CaptureEngine::OnBufferFinished(const Buffer& frame, bool isLast)
{
    if (isLast)
        AnnounceEnd();
    ImageBufferPtr image;
    try {
        image = TakeFree(static_cast<uint8_t*>(frame.BasePtr()));
        if (!image)
            ReportFailure(NoBuffer);
        else if (Fill(image, frame))
            Deliver(std::exchange(image, nullptr));
    } catch (const std::exception&) {
        TellSlip();
        ReportFailure(AcquisitionFailed);
    }
    if (image)
        Requeue(image);
    ++m_delivered;
}

bool CaptureEngine::Fill(const ImageBufferPtr& image, const Buffer& frame)
{
    if (frame.IsIncomplete()) {
        ReportFailure(Incomplete);
        return false;
    }
    ImageTrailer trailer = DescribeFrame(frame, m_features, m_clock);
    trailer.imagesBefore = m_delivered;
    trailer.sequence = image->information.sequence;
    image->SetTrailer(trailer);
    ReportLosses();
    return true;
}

// One notice for each growth of a count, however many images it stands for.
void CaptureEngine::ReportLosses()
{
    const auto report = [&](uint32_t& last, auto count, FailureCode code) {
        const auto now = static_cast<uint32_t>(count);
        if (now > std::exchange(last, now))
            ReportFailure(code);
    };
    Attempt([&] { // else the next image tells
        const auto dropped = ReadIfPresent<IntegerNode>(m_stream->FirstNodeMap(), "StreamDroppedFrameCount");
        report(m_dropped, dropped.value_or(0), Dropped);
        report(m_underruns, m_stream->NumUnderruns(), NoBuffer);
    });
}

void CaptureEngine::OnMissing(Arrival arrival, bool isLast)
{
    if (isLast)
        AnnounceEnd();
    ReportFailure(arrival == Arrival::TimedOut ? TimedOut : AcquisitionFailed);
}

void CaptureEngine::ReportFailure(uint8_t code)
{
    DeliverNotice(CompletionRecord::Failed | code);
}

void CaptureEngine::AnnounceEnd()
{
    Lock lock(m_lock);
    ChangeState(CaptureCode::Stop);
    AwaitEventsTaken(lock);
}

}
