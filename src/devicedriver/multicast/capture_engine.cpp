#include "devicedriver/multicast/capture_engine.h"

#include "img/pixel_types.h"

#include <cstring>

namespace multicast {
namespace {

constexpr uint8_t kWrongFormat = 0xE0, kIncomplete = 0xE5; // codes of failures

// The end of a trailer is the image information; the fields before it have meanings of their own.
static_assert(sizeof(ImageTrailer) == 80 + sizeof(ImageInfo));

ImageTrailer TrailerOf(const ImageInfo& info, uint64_t handledBefore)
{
    constexpr uint64_t ticksPerSecond = 10'000'000;
    ImageTrailer trailer{};
    std::memcpy(reinterpret_cast<uint8_t*>(&trailer) + 80, &info, sizeof info);
    trailer.timeStamp = info.timeStamp;
    trailer.timeStampFrequency = ticksPerSecond;
    trailer.correction = static_cast<int64_t>(info.timeStamp);
    trailer.correctionFrequency = ticksPerSecond;
    trailer.frameNumber = handledBefore; // applications get it as the frame's number
    return trailer;
}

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
    const bool same = info.HasFormatOf(m_info);
    m_info = info;
    if (same)
        return Format::Same;
    PushEvent(FormatChanged);
    return Format::Changed;
}

bool CPMCCaptureEngine::FitsBuffers() const
{
    const std::lock_guard lock(m_lock);
    const VyraImageLayout* const layout = FirstLayout();
    uint32_t pixelType = 0;
    return layout && FindPixelTypeIndex(m_info.pixelType, &pixelType) && layout->pixelType == pixelType &&
           layout->right - layout->left + 1 == static_cast<int64_t>(m_info.width) &&
           layout->bottom - layout->top + 1 == static_cast<int64_t>(m_info.height) &&
           layout->pitch == m_info.pitch;
}

NtStatus CPMCCaptureEngine::Execute(CaptureCode code)
{
    if (code == CaptureCode::Run) {
        m_handled = m_dropped = 0;
        m_left = m_images;
    }
    return VirtualCaptureEngine::Execute(code);
}

void CPMCCaptureEngine::DeliverImage(const devicedriver::ImageBufferPtr& buffer, const ImageInfo& info)
{
    constexpr uint32_t withoutBuffer = CompletionRecord::Failed | CompletionRecord::Event;
    const std::lock_guard lock(m_lock);
    if (m_state != CaptureCode::Run || info.timeStamp == 0) {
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
        DeliverNotice(info.flags);
        ++m_handled;
        return;
    }
    ImageTrailer trailer = TrailerOf(info, m_handled++);
    trailer.sequence = m_imageSequence;
    trailer.lostFrames = m_dropped;
    trailer.headerWords[1] = BufferCount();
    trailer.headerWords[2] = BufferCount() - FreeCount();
    buffer->SetTrailer(trailer);
    m_dropped = 0;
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
    if (m_state != CaptureCode::Run)
        return;
    ++m_dropped;
    ++m_handled;
}

void CPMCCaptureEngine::ReportWrongFormat()
{
    const std::lock_guard lock(m_lock);
    if (m_state != CaptureCode::Run)
        return;
    DeliverNotice(CompletionRecord::Failed | kWrongFormat);
    ++m_handled;
}

void CPMCCaptureEngine::OnRemoving()
{
    if (onRemoving)
        onRemoving();
}

}
