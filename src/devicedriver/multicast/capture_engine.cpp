#include "devicedriver/multicast/capture_engine.h"

#include "img/pixel_types.h"

#include <vyra/vyra.h>

#include <algorithm>
#include <cstring>

namespace multicast {
namespace {

// Codes of failures
constexpr uint8_t kNoBuffer = VY_LOST_NO_BUFFER, kTimedOut = VY_LOST_TIMEOUT;
constexpr uint8_t kWrongFormat = 0xE0, kIncomplete = 0xE5;

constexpr uint32_t kMostNotices = 1000; // that wait while the application's function keeps still

// The end of a trailer is the image information; the fields before it have meanings of their own.
static_assert(sizeof(ImageTrailer) == 80 + sizeof(ImageInfo));

ImageTrailer TrailerOf(const ImageInfo& info, uint64_t handledBefore)
{
    constexpr uint64_t ticksPerSecond = 10'000'000;
    ImageTrailer trailer{};
    std::memcpy(reinterpret_cast<uint8_t*>(&trailer) + 80, &info, sizeof info);
    trailer.timeStamp = info.timeStamp;
    trailer.timeStampFrequency = ticksPerSecond;
    trailer.frameNumber = handledBefore; // applications get it as the frame's number
    return trailer;
}

}

CPMCCaptureEngine::CPMCCaptureEngine(devicedriver::CaptureSignals& signals)
    : VirtualCaptureEngine(signals), m_silence([this] { ReportSilence(); })
{
}

CPMCCaptureEngine::~CPMCCaptureEngine()
{
    {
        const std::lock_guard lock(m_lock);
        m_end = true;
        m_patienceChanged.notify_all();
    }
    m_silence.join();
}

// The device layer may write into its own description while images arrive.
NtStatus CPMCCaptureEngine::SetBuffers(std::span<const DriverBufferRecord> buffers)
{
    const std::lock_guard lock(m_lock);
    const NtStatus status = VirtualCaptureEngine::SetBuffers(buffers);
    if (status == kStatusSuccess)
        m_layout = *FirstLayout();
    return status;
}

void CPMCCaptureEngine::ApplyTiming(const CaptureTimingRecord& timing)
{
    const std::lock_guard lock(m_lock);
    m_timeoutMs = std::max(timing.timeoutA, timing.timeoutB);
    m_patienceChanged.notify_all();
}

NtStatus CPMCCaptureEngine::ApplyGeometry(const CaptureGeometryRecord& geometry)
{
    // The camera belongs to somebody else: only its whole image can be had.
    const bool whole = geometry.startX == 0 && geometry.startY == 0 &&
                       geometry.subsamplingVertical.code == 0 && geometry.subsamplingHorizontal.code == 0 &&
                       geometry.binningVertical.code == 0 && geometry.binningHorizontal.code == 0;
    return whole ? kStatusSuccess : kStatusInvalidParameter;
}

CPMCCaptureEngine::Format CPMCCaptureEngine::Accept(const ImageInfo& info)
{
    const std::lock_guard lock(m_lock);
    if (info.timeStamp <= m_info.timeStamp) {
        m_info.timeStamp = info.timeStamp; // the camera's clock may have begun again
        return Format::Refused;
    }
    m_localTimeAtZero = m_clock.Beginning(info.timeStamp); // an incomplete image is delivered much later
    const bool same = info.HasFormatOf(m_info);
    m_info = info;
    return same ? Format::Same : Format::Changed;
}

void CPMCCaptureEngine::ReportNewFormat()
{
    PushEvent(FormatChanged);
}

bool CPMCCaptureEngine::FitsBuffers() const
{
    const std::lock_guard lock(m_lock);
    uint32_t pixelType = 0;
    return FindPixelTypeIndex(m_info.pixelType, &pixelType) && m_layout.pixelType == pixelType &&
           m_layout.right - m_layout.left + 1 == static_cast<int64_t>(m_info.width) &&
           m_layout.bottom - m_layout.top + 1 == static_cast<int64_t>(m_info.height) &&
           m_layout.pitch == m_info.pitch;
}

NtStatus CPMCCaptureEngine::Execute(CaptureCode code)
{
    if (code == CaptureCode::Run) {
        m_handled = m_dropped = 0;
        m_left = m_images;
    }
    m_quietSince = Clock::now();
    m_patienceChanged.notify_all();
    return VirtualCaptureEngine::Execute(code);
}

void CPMCCaptureEngine::ReportSilence()
{
    std::unique_lock lock(m_lock);
    while (!m_end) {
        if (!IsRunning() || m_timeoutMs == 0) {
            m_patienceChanged.wait(lock);
        } else if (Clock::now() < EndOfPatience()) {
            m_patienceChanged.wait_until(lock, EndOfPatience());
        } else {
            m_quietSince = Clock::now();
            CountDown();
            DeliverNotice(CompletionRecord::Failed | kTimedOut);
        }
    }
}

CPMCCaptureEngine::Clock::time_point CPMCCaptureEngine::EndOfPatience() const
{
    return m_quietSince + std::chrono::milliseconds(m_timeoutMs);
}

void CPMCCaptureEngine::DeliverImage(const devicedriver::ImageBufferPtr& buffer, const ImageInfo& info)
{
    constexpr uint32_t withoutBuffer = CompletionRecord::Failed | CompletionRecord::Event;
    const std::lock_guard lock(m_lock);
    if (!IsRunning() || info.timeStamp == 0) {
        Requeue(buffer);
        return;
    }
    const uint32_t flags = info.flags & ~CompletionRecord::Index;
    if (flags & CompletionRecord::Failed && static_cast<uint8_t>(info.flags) == kIncomplete) {
        DropImage(buffer);
        return;
    }
    if (flags & withoutBuffer) {
        Requeue(buffer);
        ReportLost(info.flags);
        return;
    }
    ImageTrailer trailer = TrailerOf(info, m_handled++);
    trailer.systemTime = m_localTimeAtZero;
    trailer.sequence = m_imageSequence;
    trailer.lostFrames = m_dropped;
    trailer.headerWords[1] = BufferCount();
    trailer.headerWords[2] = BufferCount() - FreeCount();
    buffer->SetTrailer(trailer);
    m_dropped = 0;
    m_quietSince = Clock::now();
    CountDown();
    Deliver(buffer, flags);
}

void CPMCCaptureEngine::CountDown()
{
    if (m_left > 0 && --m_left == 0)
        ChangeState(CaptureCode::Stop);
}

void CPMCCaptureEngine::DropImage(const devicedriver::ImageBufferPtr& buffer)
{
    const std::lock_guard lock(m_lock);
    Requeue(buffer);
    if (!IsRunning())
        return;
    ++m_dropped;
    ++m_handled;
}

void CPMCCaptureEngine::ReportWrongFormat()
{
    const std::lock_guard lock(m_lock);
    if (!IsRunning())
        return;
    m_quietSince = Clock::now();
    ReportLost(CompletionRecord::Failed | kWrongFormat);
}

// Told as an event: whoever waits for a single image gets the next one.
void CPMCCaptureEngine::ReportNoBuffer()
{
    const std::lock_guard lock(m_lock);
    if (!IsRunning())
        return;
    m_quietSince = Clock::now();
    ReportLost(CompletionRecord::Failed | CompletionRecord::Event | kNoBuffer);
}

void CPMCCaptureEngine::ReportLost(uint32_t tag)
{
    ++m_handled;
    if (ReadyCount() < kMostNotices)
        DeliverNotice(tag);
    else
        ++m_dropped; // the next image tells their number
}

void CPMCCaptureEngine::OnRemoving()
{
    if (onRemoving)
        onRemoving();
}

}
