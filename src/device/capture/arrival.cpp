// The way of one image: from the driver's slot through the conversion into an image memory.
#include "base/errors.h"
#include "correction/hot_pixels.h"
#include "device/board.h"
#include "device/capture/engine.h"
#include "device/capture/engine_parts.h"
#include "device/device.h"
#include "device/memory/camera_memory.h"
#include "device/sensor/sensor_base.h"
#include "display/direct_renderer.h"
#include "display/display.h"
#include "img/captured_image.h"
#include "img/pixel_layout.h"
#include "img/pixel_types.h"
#include "link/event_record.h"
#include "link/pool.h"
#include "link/timing.h"
#include "oslib/crc32.h"
#include "oslib/stopwatch.h"
#include "process/process.h"
#include "renderer/converters.h"

#include <vyra/vyra.h>

#include <algorithm>
#include <cstring>

namespace {

// These go into the low byte of a status; StatusOf adds the bit that marks it as failed.
enum FailureCode : uint8_t
{
    NoFreeMemory = VY_LOST_NO_MEMORY,
    ConversionFailed = VY_LOST_CONVERSION,
    ChecksumFailed = VY_LOST_CHECKSUM,
    NothingArrived = 180,
    TimedOut = VY_LOST_TIMEOUT,
    FramesLost = VY_LOST_IN_CAMERA,
};

constexpr uint32_t StatusOf(uint8_t code)
{
    return CompletionRecord::Failed | code;
}

// What newer cameras send behind each image; older ones send less of it.
#pragma pack(push, 1)
struct ImageHeader
{
    // HasWrongChecksum reads just these first four bytes, so it works with shorter headers too.
    uint32_t checksum;
    uint64_t timeStamp; // 100 ns
    uint16_t ioState;
    uint8_t embeddedLineKind, embeddedLineValue;
    uint32_t counter, lostFrames; // 24 bits each
    uint32_t reserved24;
    uint32_t lumaCount, luma, colorCount, red, green, blue;
    uint32_t conversionFlags;
    uint16_t buffersUsed, buffers;
};
#pragma pack(pop)
// The header is copied byte by byte from what the camera sent, so any change of size or order here
// would shift every later field.
static_assert(sizeof(ImageHeader) == 60 && offsetof(ImageHeader, conversionFlags) == 52);

// Grey is what a sensor without colours has measured; from others it is the camera's work.
uint32_t PixelTypeFrom(renderer::SourceClass sensor, uint32_t told)
{
    // Only the three grey types listed change, and only for a sensor without colours; others pass
    // as told.
    if (sensor != renderer::SourceClass::Mono)
        return told;
    switch (told) {
    case img::Mono8:
        return img::Raw8;
    case img::Mono10:
        return img::Raw10;
    case img::Mono12:
        return img::Raw12;
    default:
        return told;
    }
}

// A line of packed samples may end within a byte, and drivers tell only whole ones.
size_t BytesOfLine(const renderer::ConversionRequest& request)
{
    // Five samples of 12 bits take 60 bits, or 7.5 bytes, which no pitch in whole bytes can
    // express. A pitch of 0 marks such a type, and the size computed for one line is used instead.
    PixelTypeSize line{};
    const bool isPacked =
        PixelTypeImageSize(request.width(), 1, request.sourcePixelType, 0, 0, 1, &line) && line.pitch == 0;
    return isPacked ? line.size : request.sourcePitch;
}

// As far as the driver tells; some don't.
size_t BytesSent(const renderer::ConversionRequest& request, const ImageTrailer& trailer)
{
    // Lines say nothing about the length of compressed data, so its own size goes first. Without
    // any number the whole buffer counts as sent.
    if (request.sourcePixelType == renderer::Jpeg && trailer.deviceWordA != 0)
        return trailer.deviceWordA;
    return trailer.lines != 0 ? trailer.lines * BytesOfLine(request) : request.sourceDataSize;
}

uint16_t EmbeddedKind(uint32_t value)
{
    // Maps 0, 1, 2 and 3 to 0, 1, 2 and 4; anything beyond the table becomes 0.
    constexpr uint16_t kinds[] = {0, 1, 2, 4};
    return value < std::size(kinds) ? kinds[value] : 0;
}

bool BothSet(uint32_t word, uint32_t bits)
{
    // A plain test of word & bits would also be true with just one of them set.
    return (word & bits) == bits;
}

}

// Carries one image through the steps of ProcessImage. The slot and the trailer are only referred
// to and must outlive it; the target holds its memory until it is emptied.
struct CCaptureEngine::Arrival
{
    const ImageSlot& slot;
    const ImageTrailer& trailer;
    renderer::ConversionRequest request;
    ImageLock target;
    // The value of m_starts when the image arrived. If the two differ later, the position belongs
    // to an earlier start and must not be written back.
    uint32_t start = 0;    // of the sequence
    uint32_t position = 0; // in the sequence
    uint16_t embeddedKind = 0, embeddedValue = 0;
    bool isStolen = false;  // out of a running display
    bool isDisplay = false; // for the library's display alone
};

void StoreTimes(const ImageTrailer& trailer, ImageInformation& information)
{
    // The product needs 128 bits: 10^12 ticks times 10^7 no longer fit into 64 signed ones. For
    // example, 50,000 ticks at 1 MHz are 500,000 units, or 50 ms. A frequency of 0 gives 0.
    const auto in100ns = [](__int128 ticks, uint64_t frequency) {
        return frequency ? static_cast<uint64_t>(ticks * 10'000'000 / frequency) : 0;
    };
    if (trailer.timeStampFrequency != 0)
        information.deviceTime = in100ns(trailer.timeStamp, trailer.timeStampFrequency);
    // A negative correction becomes a large unsigned number, and the sum wraps around to the
    // right, smaller time.
    information.systemTime = trailer.systemTime + information.deviceTime +
                             in100ns(trailer.correction, trailer.correctionFrequency); // may be negative
}

uint32_t FrameCounter::Advance(uint32_t counter, bool isNewCapture)
{
    // A counter below the last one at the start of a capture has begun anew, so it is counted from
    // 0: after 10, a 2 means 2 and not almost a full round.
    if (isNewCapture && counter < m_last)
        m_last = 0;
    // The mask lets the difference survive an overflow of the counter: from kRestarted - 2 to 1 it
    // is 3. A counter with the kRestarted bit set gives no difference and makes 0 the next base.
    const uint32_t difference = (counter - m_last) & (kRestarted - 1);
    m_last = counter & kRestarted ? 0 : counter;
    return counter & kRestarted ? 0 : difference;
}

// ---- what the driver completed

void CCaptureEngine::HandleCompletion(const CompletionRecord& record, ImageSlot* slot)
{
    CDrvQueueMgr& link = m_device.link;
    if (auto cameraMemory = GetCameraMemory())
        cameraMemory->OnTransferCompleted(record);
    const bool isEvent = record.tag & CompletionRecord::Event;
    // Bits 8 to 23 hold a number that goes with the code in the low byte; for an event it is
    // reported as the count of lost frames.
    const uint32_t detail = record.tag >> 8 & 0xFFFF;
    if (isEvent) {
        if (detail != 0) {
            SetResult(std::nullopt, kTransferError);
            ReportFailure(FramesLost, detail);
        }
    } else {
        // Cleared before the outcome is known. SignalFrameDone sets the last two again at the end,
        // whether the image succeeded or failed.
        m_frameReceived = false;
        m_frameDone = false;
        m_transferFailed = false;
        if (auto timeouts = link.GetTimeoutControl())
            timeouts->OnFrame(false);
    }
    if (record.tag & CompletionRecord::Failed) {
        HandleFailedTransfer(record);
        return;
    }
    if (isEvent || !slot || m_leavesImages)
        return;
    // When more completions wait than allowed, this image is dropped without conversion so that
    // the backlog can shrink. It isn't reported as a failure, just by its own event.
    if (imageLimit != 0 && link.GetWaitingCompletions() > imageLimit) {
        m_device.events.Signal(VY_MSG_DROPPED);
        return;
    }

    // A copy, because the header of the camera overwrites parts of it.
    ImageTrailer trailer = *slot->trailer;
    ReadImageHeader(*slot, trailer);
    {
        std::lock_guard lock(m_stateMutex);
        m_previous = std::exchange(m_current, trailer);
    }
    // The transfer itself went through, but its status can still be a failure. The status has the
    // layout of a tag, so it is handled like a failed record.
    if (trailer.transferStatus < 0) {
        HandleFailedTransfer(
            {.tag = uint32_t(trailer.transferStatus), .sequence = trailer.sequence, .rest = {}});
        return;
    }
    // An exception must not leave the image without an outcome: FailImage also wakes those who
    // wait for it.
    if (Guarded([&] { ProcessImage(*slot, trailer); }) != kSuccess)
        FailImage(trailer, ConversionFailed, kException);
}

void CCaptureEngine::HandleFailedTransfer(const CompletionRecord& record)
{
    const auto code = uint8_t(record.tag);
    uint32_t sequence = record.sequence;
    bool report = true;
    uint32_t state = 0, lastRequest = 0;
    // If the state can't be had, the failure is reported with the sequence of the record.
    if (code == NothingArrived && m_device.link.GetCaptureState(&state, &lastRequest)) {
        // Once for each capture, and not for one that is being stopped.
        sequence = lastRequest;
        // The exchange is evaluated only while the capture runs, so a failure during a stop
        // doesn't use up the one report for that sequence.
        report = state == uint32_t(CaptureCode::Run) &&
                 m_lastReportedSequence.exchange(lastRequest) != lastRequest;
    }
    SetResult(record.tag, code == TimedOut ? kTimeout : kTransferError);
    const bool isEvent = record.tag & CompletionRecord::Event; // its details are counted already
    if (report)
        ReportFailure(code, isEvent ? 0 : record.tag >> 8 & 0xFFFF);
    // An event is not the end of an image, so nobody is woken for it. A failure that isn't
    // reported wakes the waiting threads without m_transferFailed.
    if (!isEvent)
        SignalFrameDone(sequence, report);
}

void CCaptureEngine::ReadImageHeader(const ImageSlot& slot, ImageTrailer& trailer)
{
    CDrvQueueMgr& link = m_device.link;
    if (!link.board.blockStatus || !slot.extraData)
        return;
    ImageHeader header{};
    const bool isComplete = slot.extraBytes >= sizeof header;
    // Copies no more than was sent; the fields of a shorter header stay 0.
    std::memcpy(&header, slot.extraData, std::min<size_t>(slot.extraBytes, sizeof header));

    trailer.cameraTimeStamp = header.timeStamp;
    trailer.timeStamp = header.timeStamp;
    // The time stamp counts units of 100 ns, so there are ten million in a second.
    trailer.timeStampFrequency = 10'000'000;
    trailer.headerWords[0] = header.ioState;
    trailer.embeddedLineKind = header.embeddedLineKind;
    trailer.embeddedLineValue = header.embeddedLineValue;
    const renderer::ChannelSums sums{header.luma, header.red,       header.green,
                                     header.blue, header.lumaCount, header.colorCount};
    static_assert(sizeof sums == sizeof trailer.conversionParameters);
    std::memcpy(trailer.conversionParameters, &sums, sizeof sums);
    // The counters are used only from a full header. Zeros in their place would look like counters
    // that went back.
    if (isComplete) {
        trailer.headerWords[1] = header.buffers + 1;
        trailer.headerWords[2] = header.buffersUsed;
        // Read and cleared once for both counters; a second exchange would tell the other one that
        // no capture has begun.
        const bool isNewCapture = m_isNewCapture.exchange(false);
        trailer.lostFrames = m_lostFrames.Advance(header.lostFrames, isNewCapture);
        trailer.counterDifference = m_otherCount.Advance(header.counter, isNewCapture);
    }

    // The sums hold for the image as the camera sends it, so only when nothing is converted here.
    uint32_t supported = 0, selected = 0, standard = 0;
    link.GetConverterInfo(link.colorMode, &supported, &selected, &standard);
    trailer.conversionFlags = header.conversionFlags;
    // With these flags cleared, nothing later takes the sums for given. They would describe the
    // image before the conversion done here.
    if (selected != VY_CONVERTER_CAMERA || !isComplete)
        trailer.conversionFlags &= ~(renderer::ColorMeansGiven | renderer::OverallMeanGiven);
    if (IsRawPixelType(slot.layout.sourcePixelType))
        trailer.conversionFlags &= ~renderer::SkipHotPixels;
}

// ---- one image

void CCaptureEngine::AnnounceImage(const ImageTrailer& trailer)
{
    if (trailer.lostFrames > 0) {
        // Keeps the last status, since this image itself has arrived. The failure enters the queue
        // before the image does.
        SetResult(std::nullopt, kTransferError);
        ReportFailure(FramesLost, trailer.lostFrames);
    }
    m_frameReceived = true;
    uint32_t triggered = 0;
    if (m_device.link.IsTriggerActive(&triggered) && triggered)
        m_device.events.Signal(VY_MSG_TRIGGERED_IMAGE);
    m_device.events.Signal(VY_MSG_ARRIVED);
    std::lock_guard lock(m_stateMutex);
    ++m_state.received;
}

void CCaptureEngine::ProcessImage(const ImageSlot& slot, const ImageTrailer& trailer)
{
    const oslib::Stopwatch stopwatch;
    CDrvQueueMgr& link = m_device.link;
    AnnounceImage(trailer);

    // Held from the choice of the memory until PassOn has stored the position, except during the
    // callback, so that settings can't change the memories in between.
    std::unique_lock lock(m_memoryMutex);
    Arrival image{
        .slot = slot, .trailer = trailer, .request = link.GetLayout(slot), .target = {}, .start = m_starts};
    if (!ChooseTarget(image)) {
        // Released first, so that whoever is woken by the failure can get at the memories at once.
        lock.unlock();
        FailImage(trailer, NoFreeMemory, kAllMemoriesInUse);
        return;
    }
    FillRequest(image);
    // Must come after FillRequest, which sets the size and skips embedded lines, and before
    // Convert, which moves the start of the source further.
    const bool isDamaged = HasWrongChecksum(image);
    InvokeCallback(image, lock);
    // The mutex was free during the callback, so the display may have got another memory. The
    // image is then finished without being called a failure.
    if (image.isDisplay && &*image.target != GetDisplayMemory().get()) {
        SignalFrameDone(trailer.sequence, false); // the display has changed meanwhile
        return;
    }
    if (int code = Convert(image)) {
        GiveUp(image, lock, code);
        return;
    }
    // Goes before the controls, which read this information and write it back with their
    // additions.
    StoreInformation(image);
    ShowWithConversion(image);
    // While the capture is being stopped the controls are left out for this image.
    if (link.TryLockStop()) {
        m_device.controls.PerImageStep(Describe(image), *image.target);
        link.UnlockStop();
    }
    if (m_displayMode & kBitmapDisplay) {
        ImageInformation information = image.target->GetInformation();
        information.processingTime = uint32_t(stopwatch.ElapsedUs());
        image.target->SetInformation(information);
    }
    // Needed below for the display, but PassOn empties the target.
    const uint32_t memoryId = image.target->GetMemoryId();
    const bool wrapped = PassOn(image, isDamaged);
    lock.unlock();
    Guarded([this] { imageCallback.Run([this] { m_device.sensor.TellSharpness(); }); });

    // A damaged image has been converted and passed on all the same; only its result is a failure.
    if (isDamaged) {
        FailImage(trailer, ChecksumFailed, kWrongChecksum);
    } else {
        SetResult(trailer.transferStatus, kSuccess);
        SignalFrameDone(trailer.sequence, false);
        m_device.events.Signal(VY_MSG_IMAGE);
    }
    if (wrapped)
        m_device.events.Signal(VY_MSG_SEQUENCE);
    ShowAfterwards(memoryId, image.isStolen);
}

// An image whose conversion failed.
void CCaptureEngine::GiveUp(Arrival& image, std::unique_lock<std::recursive_mutex>& memories, int code)
{
    // Moves past this memory for a normal image, unless the sequence was restarted during the
    // callback.
    if (!image.isDisplay && !image.isStolen && image.start == m_starts)
        m_position = image.position; // the next memory may fit
    image.target = {};
    memories.unlock();
    m_stealRequest = false;
    if (image.isStolen) {
        // The result is stored before the event is set, so that the thread it wakes finds it.
        m_stealResult = code;
        m_displayDone.Set();
    }
    FailImage(image.trailer, ConversionFailed, code);
}

bool CCaptureEngine::ChooseTarget(Arrival& image)
{
    const bool isForDisplay = m_displayMode & kLibraryDisplay;
    image.isStolen = isForDisplay && m_stealRequest;
    if (!isForDisplay || image.isStolen) {
        // The search begins behind the given position, so a stolen image tries position 1 first
        // and 0 last. With a single memory that is 0 at once.
        image.position = image.isStolen ? 0 : m_position;
        image.target = FindNextFreeMemory(&image.position);
        if (image.target || !image.isStolen)
            return bool(image.target);
        // The request stays set, so a later image tries again.
        image.isStolen = false; // there is no room for it yet: the display goes on
    }
    image.isDisplay = true;
    image.target = m_memory.AcquireImage(CMemory::kDisplayMemoryId);
    return bool(image.target);
}

// Behind the given position; all around when it has to. Waits for those that are being saved.
ImageLock CCaptureEngine::FindNextFreeMemory(uint32_t* position)
{
    const uint32_t count = m_device.sequence.GetLength();
    // With length 4 and position 2 it tries 3, 0, 1 and 2. If all are in use, the position ends
    // where it began. An empty sequence skips the loop and with it the division by 0.
    for (uint32_t tried = 0; tried < count; ++tried) {
        *position = (*position + 1) % count;
        uint32_t memoryId = 0;
        m_device.sequence.GetImageAt(*position, &memoryId);
        if (ImageLock memory = m_memory.AcquireImage(memoryId))
            return memory;
    }
    return {};
}

void CCaptureEngine::FillRequest(Arrival& image)
{
    CDrvQueueMgr& link = m_device.link;
    renderer::ConversionRequest& request = image.request;
    request.target = image.target->GetDescriptor();
    request.targetColorMode = TargetColorMode(image);
    request.orientationFlags = link.mirror;
    request.useOpenMp = GetProcess().IsOpenMPEnabled();
    if (link.board.IsZent() && image.trailer.sourcePixelType != 0)
        request.sourcePixelType = PixelTypeFrom(request.sourceClass, image.trailer.sourcePixelType);
    if (image.trailer.lineBytes != 0)
        request.sourcePitch = image.trailer.lineBytes;
    // Type and pitch must be final here, since BytesSent computes with both. The minimum keeps a
    // wrong number from the driver within the buffer.
    request.sourceDataSize = std::min(BytesSent(request, image.trailer), request.sourceDataSize);
    SkipEmbeddedLines(image);
}

void CCaptureEngine::SkipSource(renderer::ConversionRequest& request, size_t bytes)
{
    // Limits the step to what is left, else the size would wrap around and the pointer leave the
    // buffer.
    bytes = std::min(bytes, request.sourceDataSize);
    request.sourceBuffer += bytes;
    request.sourceDataSize -= bytes;
}

// Some cameras put lines with their settings before the image; a small header tells how many.
void CCaptureEngine::SkipEmbeddedLines(Arrival& image)
{
    const CDrvQueueMgr& link = m_device.link;
    renderer::ConversionRequest& request = image.request;
    // Without lines before the image, what the trailer tells is used.
    if (link.embeddedLines == 0) {
        image.embeddedKind = EmbeddedKind(image.trailer.embeddedLineKind);
        image.embeddedValue = image.trailer.embeddedLineValue;
        return;
    }
    constexpr size_t kHeaderBytes = 9;
    if (request.sourceDataSize >= kHeaderBytes) {
        const uint8_t* header = request.sourceBuffer;
        // Bytes 7 and 8 hold the number of lines, high byte first. With 1028 told and a height of
        // 1024 there are 4 extra lines, which give EmbeddedKind(2), that is 2.
        const int lines = (header[7] << 8 | header[8]) - request.height();
        image.embeddedValue = header[0];
        // Any other difference means that these bytes can't be relied on as such a header, so
        // nothing is skipped. An odd number of lines gives kind 0, but its bytes are skipped.
        if (lines >= 0 && lines <= 6) {
            image.embeddedKind = lines % 2 == 0 ? EmbeddedKind(lines / 2) : 0;
            SkipSource(request, header[5] << 8 | header[6]);
        }
    }
    // Taken off whether or not a header was recognised.
    request.aoiBottom -= int32_t(link.embeddedLines);
}

uint32_t CCaptureEngine::TargetColorMode(const Arrival& image)
{
    if (image.isDisplay)
        return DisplayColorMode(image.request.targetColorMode);
    return image.isStolen ? GetStealColorMode() : m_device.link.colorMode.load();
}

uint32_t CCaptureEngine::GetStealColorMode()
{
    return m_displayMode & kRendererDisplay ? Renderer().GetStealColorMode() : m_stolenColorMode.load();
}

uint32_t CCaptureEngine::DisplayColorMode(uint32_t unchanged)
{
    const uint32_t mode = m_displayMode;
    // Mono goes before Bayer when both are set, and colour is what remains.
    const int kind = mode & kMonoDisplay ? 0 : mode & kBayerDisplay ? 1 : 2;
    // Unless both direct drawing bits are set or a renderer is in use, the display gets UYVY
    // whatever its depth.
    if (!BothSet(mode, kDirectDrawDisplay | kBackBufferDisplay) && !(mode & kRendererDisplay)) {
        constexpr uint32_t modes[] = {VY_SET_CM_UYVY_MONO, VY_SET_CM_UYVY_BAYER, VY_CM_UYVY_PACKED};
        return modes[kind];
    }
    struct ModesOfDepth
    {
        int32_t bitsPerPixel;
        uint32_t modes[3]; // mono, raw Bayer, colour
    };
    constexpr ModesOfDepth table[] = {
        {15, {GreyBgr5, RawBgr5, VY_CM_BGR5_PACKED}},
        {16, {GreyBgr565, RawBgr565, VY_CM_BGR565_PACKED}},
        {24, {GreyBgr8, RawBgr8, VY_CM_BGR8_PACKED}},
        {32, {GreyBgra8, RawBgra8, VY_CM_BGRA8_PACKED}},
    };
    ImageMemoryDescriptor display;
    m_memory.GetDescriptor(CMemory::kDisplayMemoryId, display);
    // 16 bits alone don't tell UYVY or CbYCrY from BGR565, so the chosen display mode decides
    // before the table is searched.
    if (display.bitsPerPixel == 16 &&
        (m_displayColorMode == VY_CM_UYVY_PACKED || m_displayColorMode == VY_CM_CBYCRY_PACKED))
        return m_displayColorMode;
    auto row = std::ranges::find(table, display.bitsPerPixel, &ModesOfDepth::bitsPerPixel);
    // For example, 32 bits with mono give GreyBgra8. A depth that isn't in the table keeps the
    // mode of the request.
    return row == std::end(table) ? unchanged : row->modes[kind];
}

bool CCaptureEngine::HasWrongChecksum(const Arrival& image)
{
    const ImageSlot& slot = image.slot;
    if (!m_device.link.board.blockStatus || slot.extraBytes < sizeof(uint32_t) || !slot.extraData ||
        GetProcess().GetConfigurationFlag() == 0)
        return false;
    const renderer::ConversionRequest& request = image.request;
    uint8_t bytesPerPixel = 0;
    size_t bytes = request.sourceDataSize;
    // Only pixels up to the right and bottom edges count, not what follows them in the buffer:
    // right 639 and bottom 479 at one byte give 307,200 bytes. Packed and compressed data count as
    // a whole.
    if (PixelTypeBytesPerPixel(request.sourcePixelType, &bytesPerPixel)) // not packed or compressed
        bytes = std::min(bytes, size_t(request.aoiRight + 1) * (request.aoiBottom + 1) * bytesPerPixel);
    uint32_t expected = 0;
    std::memcpy(&expected, slot.extraData, sizeof expected);
    return oslib::WordCrc32Msb(0, {request.sourceBuffer, bytes}) != expected;
}

// Gives the memories back meanwhile: settings need them, and the function may wait for whoever makes one.
void CCaptureEngine::InvokeCallback(const Arrival& image, std::unique_lock<std::recursive_mutex>& memories)
{
    // What the mutex guards may be different when it is locked again. The target stays reserved
    // through its ImageLock, but callers must check the sequence and the display memory anew.
    memories.unlock();
    const ImageMemoryDescriptor& target = image.request.target;
    S_VY_CALLBACK_FDBK_IMAGE_PROCESSING answer{};
    imageCallback.Invoke({.source = image.request.sourceBuffer,
                          .source_size = image.request.sourceDataSize,
                          .target = target.address,
                          .target_size = size_t(target.pitch) * target.height},
                         &answer);
    memories.lock();
}

int CCaptureEngine::Convert(Arrival& image)
{
    uint8_t bytesPerPixel = 0;
    PixelTypeBytesPerPixel(image.request.sourcePixelType, &bytesPerPixel);
    // The start is given in pixels: 2 pixels of 2 bytes skip 4 bytes. Types without whole bytes
    // per pixel give 0 here, and the number then counts bytes.
    SkipSource(image.request, m_device.link.rawStart * std::max<size_t>(bytesPerPixel, 1));

    renderer::ChannelSums sums;
    std::memcpy(&sums, image.trailer.conversionParameters, sizeof sums);
    const uint32_t flags = image.trailer.conversionFlags;
    // The display is to show the stolen image as well, so it is converted twice, first into the
    // display memory. If that fails, the application's memory isn't converted into.
    if (image.isStolen && (m_stealMode || (m_displayMode & kRendererDisplay))) {
        ImageLock display = m_memory.AcquireImage(CMemory::kDisplayMemoryId);
        if (!display)
            return kFailure;
        renderer::ConversionRequest request = image.request;
        request.target = display->GetDescriptor();
        request.targetColorMode = DisplayColorMode(request.targetColorMode);
        if (int code = m_device.conversion.ConvertWithEngine(request, flags, &sums))
            return code;
        display->SetColorMode(request.targetColorMode);
        // The second conversion sees the same pixels again, and the adaptive correction has to
        // know that it isn't a new image.
        m_device.conversion.HotPixels().adaptive.ExpectSameImage();
    }
    const int code = m_device.conversion.ConvertWithEngine(image.request, flags, &sums);
    if (code == kSuccess) {
        // Set only on success, so a failed conversion leaves the memory's description as it was.
        image.target->SetColorMode(image.request.targetColorMode);
        image.target->SetFirstRed(FirstRedIn(image.request));
    }
    return code;
}

void CCaptureEngine::StoreInformation(const Arrival& image)
{
    constexpr uint32_t kJpeg = VY_CM_JPEG;
    const ImageTrailer& trailer = image.trailer;
    const renderer::ConversionRequest& request = image.request;
    // Starts from what the memory already holds, so fields that aren't set here are kept.
    ImageInformation information = image.target->GetInformation();
    StoreTimes(trailer, information);
    information.frameNumber = trailer.frameNumber;
    information.ioState = trailer.headerWords[0];
    information.buffers = trailer.headerWords[1];
    information.buffersUsed = trailer.headerWords[2];
    information.deviceWordB = trailer.deviceWordB;
    information.left = request.aoiLeft;
    information.top = request.aoiTop;
    information.right = request.aoiRight;
    information.bottom = request.aoiBottom;
    information.embeddedKind = image.embeddedKind;
    information.embeddedValue = image.embeddedValue;
    information.compressedSize = request.targetColorMode == kJpeg ? trailer.deviceWordA : 0;
    image.target->SetInformation(information);
}

CapturedImage CCaptureEngine::Describe(const Arrival& image) const
{
    const renderer::ConversionRequest& request = image.request;
    // An image that fills its target from the start isn't at its sensor position there, so the
    // absolute flags count only for the others.
    const bool isPlaced = !renderer::FillsTargetFromStart(request);
    return {.address = request.target.address,
            .pitch = request.target.pitch,
            .colorMode = img::StoredLike(request.targetColorMode),
            .left = request.aoiLeft,
            .top = request.aoiTop,
            .right = request.aoiRight,
            .bottom = request.aoiBottom,
            .statusFlags = image.trailer.conversionFlags,
            .xAbsolute = isPlaced && m_device.conversion.aoiXAbsolute,
            .yAbsolute = isPlaced && m_device.conversion.aoiYAbsolute};
}

// Hands the image to the application; answers whether it was the last one of the sequence.
bool CCaptureEngine::PassOn(Arrival& image, bool isDamaged)
{
    const uint32_t memoryId = image.target->GetMemoryId();
    if (image.isDisplay || image.isStolen) {
        image.target = {};
        std::lock_guard lock(m_stateMutex);
        m_state.lastImage = m_state.nextImage = CMemory::kDisplayMemoryId;
        return false;
    }
    const bool isQueued = imageQueue.IsOpen();
    // Locked before the target is released, otherwise another image could take the memory before
    // the application has read this one.
    if (isQueued)
        m_memory.LockImage(memoryId);
    image.target = {};
    uint32_t next = image.position;
    // Only looks ahead: the lock it returns is dropped at once, and the memory is chosen anew when
    // the next image arrives.
    FindNextFreeMemory(&next);
    const uint32_t nextId = MemoryAt(next);
    if (image.start == m_starts) { // else the next image goes to the first memory
        m_position = image.position;

        std::lock_guard lock(m_stateMutex);
        m_state.lastImage = memoryId;
        m_state.nextImage = nextId;
        m_state.position = next;
    }
    // A negative number tells the reader of the queue that the image is damaged.
    if (isQueued)
        imageQueue.Push(isDamaged ? -int32_t(memoryId) : int32_t(memoryId));
    // In a sequence of four, going from position 3 to 0 ends a round and from 1 to 2 doesn't. With
    // one memory, or when no other is free, every image ends one.
    return next <= image.position;
}

// ---- display

void CCaptureEngine::ShowWithConversion(Arrival& image)
{
    // Read once, so that both tests see the same mode even if it changes meanwhile.
    const uint32_t mode = m_displayMode;
    if ((mode & kDirectDrawDisplay) && (!image.isStolen || m_stealMode))
        if (auto display = GetDisplayMemory())
            m_device.display.UpdateSurfaceMemory(*display);
    if ((mode & kRendererDisplay) && !image.isStolen)
        Renderer().RenderImage(*image.target);
}

void CCaptureEngine::ShowAfterwards(uint32_t memoryId, bool isStolen)
{
    const uint32_t mode = m_displayMode;
    // Runs after the memories were given back, and so works with the number of the memory instead
    // of its lock.
    if (m_displayWindow != 0 && !(mode & (kRendererDisplay | kOverlayDisplay)) &&
        (!isStolen || m_stealMode)) {
        if (!(mode & kDirectDrawDisplay))
            m_device.display.RenderLive(memoryId, m_displayWindow);
        else if (!(mode & kBackBufferDisplay))
            RenderActiveMemory();
    }
    if (!isStolen)
        return;
    // ShowWithConversion left a stolen image to this place; the display memory has its own copy
    // from Convert.
    if (mode & kRendererDisplay)
        if (auto display = GetDisplayMemory())
            Renderer().RenderImage(*display);
    // Cleared before the waiting thread is woken, so that a new request of its own isn't wiped
    // out.
    m_stealRequest = false;
    m_displayDone.Set();
    m_device.events.Signal(VY_MSG_STOLEN);
}

// ---- what became of it

void CCaptureEngine::ReportFailure(uint8_t code, uint32_t detail)
{
    m_device.link.CountCaptureError(code, detail);
    // A 0 in the queue stands for a failure, as opposed to the number of a memory.
    imageQueue.Push(0);
    m_device.events.Signal(VY_MSG_FAILED);
}

void CCaptureEngine::FailImage(const ImageTrailer& trailer, uint8_t code, int result)
{
    SetResult(StatusOf(code), result);
    // An image that found no memory doesn't count as failed in the state, though the capture
    // errors below include it.
    if (code != NoFreeMemory) {
        std::lock_guard lock(m_stateMutex);
        ++m_state.failed;
    }
    m_device.events.SignalError(code);
    m_device.link.CountCaptureError(code, 0);
    if (code != ChecksumFailed) // that image is in the queue
        imageQueue.Push(0);
    m_device.events.Signal(VY_MSG_FAILED);
    // Comes last, so that threads woken by it find the result and the counters already stored.
    SignalFrameDone(trailer.sequence, true);
}

// Images are awaited, but the capture that was to bring them has ended.
void CCaptureEngine::ReportInterruption()
{
    uint32_t state = 0, sequence = 0;
    // If this fails, the sequence stays 0.
    m_device.link.GetCaptureState(&state, &sequence);
    SetResult(StatusOf(NothingArrived), kTransferError);
    ReportFailure(NothingArrived, 0);
    SignalFrameDone(sequence, true);
}

void CCaptureEngine::SetResult(std::optional<uint32_t> status, int result)
{
    std::lock_guard lock(m_stateMutex);
    // Without a new status the last one is kept, and just the result changes.
    m_state.lastStatus = status.value_or(m_state.lastStatus);
    m_state.lastResult = result;
}

void CCaptureEngine::SignalFrameDone(uint32_t sequence, bool failed)
{
    // Set before m_frameDone, so that whoever sees the image done also finds how it ended.
    m_transferFailed = failed;
    m_frameDone = true;
    {
        // Taking the mutex between setting the flags and notifying keeps a thread that checks them
        // under it from missing the wake-up.
        std::lock_guard lock(m_stateMutex);
        m_finishedSequence = sequence;
    }
    m_stateChanged.notify_all();
}
