/*
 * Allocates large memory blocks, divides them into image slots and registers those with the
 * driver, which writes images straight into them. Initialize, LayOut and Register have to run in
 * this order; Release ends what they began. Rebuild goes through the same steps when the area, the
 * pixel format or a memory setting changes. Completed images come in through Exchange, which also
 * carries used slots back to the driver; PeekCompletion shows the oldest record and TakeCompletion
 * gives its slot back. The slot vector must keep its elements in place while registered, because
 * the driver holds pointers into them.
 */
#include "link/pool.h"

#include "base/errors.h"
#include "img/pixel_types.h"
#include "link/control.h"
#include "link/driver_base.h"
#include "link/outage.h"
#include "platform/registry.h"
#include "platform/system.h"

#include <vyra/vyra.h>

#include <algorithm>
#include <chrono>
#include <cstring>
#include <new>
#include <span>
#include <tuple>
#include <utility>

namespace {

constexpr size_t kPageBytes = 4096;
constexpr size_t kBlockSpare = 32;
constexpr size_t kSlotSpare = 248;    // for aligning the image and its trailer
constexpr size_t kSlotsPerBlock = 16; // a block holds one image of the largest size, or up to 16 small ones
constexpr uint32_t kGuardLines = 8;
constexpr uint32_t kMaxMinimumBlocks = 256;
// Others may wait for the capture thread, which asks again at its next turn: once it has waited in vain, only
// for a moment.
constexpr std::chrono::milliseconds kCompletionPatience{500}, kNextPatience{10};
constexpr size_t kRequestTail = 3; // bytes that drivers expect behind the records

// A stored 0 becomes 1, because a minimum of 0 blocks is how Initialize recognises that the
// settings were never read.
uint32_t Setting(std::string_view name, uint32_t standard)
{
    return std::max(platform::LibrarySetting(platform::Root::Machine, name).value_or(standard), 1u);
}

uint32_t BytesPerPixel(uint32_t pixelType) // 0: packed
{
    uint8_t bytes = 0;
    PixelTypeBytesPerPixel(pixelType, &bytes);
    return bytes;
}

// The outer remainder turns a full step into 0, so an aligned address stays as it is. Address 4097
// with an alignment of 4096 gets (4096 - 1) % 4096 = 4095 added and becomes 8192.
uint8_t* AlignUp(uint8_t* address, size_t alignment)
{
    return address + (alignment - reinterpret_cast<uintptr_t>(address) % alignment) % alignment;
}

// With the Failed bit set, PeekCompletion reports the record without looking for a slot, so the
// tag can carry the cause where it would otherwise have an index.
CompletionRecord LostImage(uint32_t sequence)
{
    constexpr uint32_t cause = VY_LOST_CONVERSION;
    return {.tag = CompletionRecord::Failed | cause, .sequence = sequence, .rest = {}};
}

// The area is held twice, once for the conversion and once for the driver, which got a pointer to
// its copy from SendTable. Both must change together.
void SetArea(ImageSlot& slot, const renderer::ConversionRequest& layout)
{
    slot.layout.aoiLeft = slot.driverLayout.left = layout.aoiLeft;
    slot.layout.aoiTop = slot.driverLayout.top = layout.aoiTop;
    slot.layout.aoiRight = slot.driverLayout.right = layout.aoiRight;
    slot.layout.aoiBottom = slot.driverLayout.bottom = layout.aoiBottom;
}

}

// ---- settings

uint32_t ImageMemoryPool::GetDefaultMinimumBlocks() const
{
    return m_link.board.IsZent() ? 10 : 5;
}

uint32_t ImageMemoryPool::GetDefaultTargetMemory() const
{
    return m_link.board.IsZent() ? 32 : 16;
}

void ImageMemoryPool::SetMinimumBlocks(uint32_t blocks)
{
    // The default is also the lower limit: without a Zent board 3 becomes 5, and 1000 becomes 256.
    ChangeSetting(m_minimumBlocks, std::max(std::min(blocks, kMaxMinimumBlocks), GetDefaultMinimumBlocks()));
}

void ImageMemoryPool::SetTargetMemory(uint32_t mib)
{
    ChangeSetting(m_targetMemory, mib);
}

void ImageMemoryPool::ChangeSetting(uint32_t& setting, uint32_t value)
{
    const auto rebuild = [this] { Require(Rebuild(m_layout, true), kFailure); };
    // The new value goes in before the attempt, because RequireFreeMemory and Allocate read the
    // member itself.
    const uint32_t before = std::exchange(setting, value);
    const int code = Guarded([&] {
        RequireFreeMemory();
        rebuild();
    });
    if (code == kSuccess)
        return;
    // If the allocation failed, the old slots are still registered and restoring the number is
    // enough. The second rebuild is for the case that they had been given up already.
    setting = before;
    if (!m_registered) // the driver refused the new slots
        Guarded(rebuild);
    throw VYIErrorException(code);
}

// Blocks take their memory only when images arrive, and then it would be too late to refuse.
void ImageMemoryPool::RequireFreeMemory() const
{
    // The present blocks count as available, since the new ones replace them. A target of 32 MiB
    // is shifted to 33554432 bytes.
    const size_t own = m_blocks.list.size() * m_blocks.bytes;
    const size_t wanted = std::max(m_minimumBlocks * m_blocks.bytes, size_t{m_targetMemory} << 20);
    Require(wanted <= own + platform::GetSystemSummary().availablePhysical, kOutOfMemory);
}

// ---- blocks and slots

size_t ImageMemoryPool::Sizes::Slot() const
{
    // An upper bound for what PlaceSlot uses: up to a page is lost in moving the image to a page
    // boundary, and guard lines stand on both sides. A part added there has to be added here too.
    return image + extra + kPageBytes + 2 * guard + kSlotSpare + sizeof(ImageTrailer);
}

std::optional<ImageMemoryPool::Sizes>
ImageMemoryPool::SizesOf(uint32_t width, uint32_t height, const renderer::ConversionRequest& layout) const
{
    PixelTypeSize size;
    if (!PixelTypeImageSize(width, height, layout.sourcePixelType, layout.xPadding, layout.yPadding,
                            kGuardLines, &size))
        return std::nullopt;
    // Extra data is counted in 32-bit words: 15 words take 60 bytes.
    return Sizes{size.size, size.pitch, size.block, layout.extraDataWords * sizeof(uint32_t)};
}

bool ImageMemoryPool::Initialize()
{
    // Existing blocks are left alone, so a caller that wants new ones has to call Release first.
    if (IsActive())
        return false;
    if (m_minimumBlocks == 0) { // what the application chose outlasts a new start of the sensor
        m_minimumBlocks = Setting("MinNumImageMem", GetDefaultMinimumBlocks());
        m_targetMemory = Setting("TargetMemUsage_MB", GetDefaultTargetMemory());
    }
    m_blocks = Allocate(m_link.LargestLayout());
    return IsActive();
}

ImageMemoryPool::Blocks ImageMemoryPool::Allocate(const renderer::ConversionRequest& wanted) const
{
    renderer::ConversionRequest largest = m_link.LargestLayout();
    largest.sourcePixelType = wanted.sourcePixelType;
    // The smallest slot is for a quarter of the sensor's width and height, rounded up: 1921
    // columns give (1921 + 3) / 4 = 481. It takes the pixel type of the wanted layout, not the
    // present one.
    auto quarter = SizesOf((largest.width() + 3) / 4, (largest.height() + 3) / 4, largest);
    const auto whole = SizesOf(wanted.width(), wanted.height(), wanted);
    if (!quarter || !whole)
        return {};
    quarter->guard *= 2;
    Blocks blocks{.list = {},
                  .smallestSlot = quarter->Slot(),
                  .bytes = std::max(quarter->Slot() * kSlotsPerBlock, whole->Slot())};

    // Fresh pages cost nothing until the driver writes into them, so the system would promise any number.
    const size_t bytes = blocks.bytes + kBlockSpare;
    // The target decides unless it falls short of the minimum: 16 MiB in blocks of about 5 MiB
    // yield 3, so a minimum of 5 wins. The check below divides the physical memory instead of
    // multiplying the count, which could overflow.
    const size_t count = std::max<size_t>(m_minimumBlocks, (size_t{m_targetMemory} << 20) / bytes);
    if (count > platform::GetSystemSummary().totalPhysical / bytes)
        throw std::bad_alloc();
    blocks.list.resize(count);
    // An exception in this loop takes the blocks gathered so far with it, as they belong to the
    // local list; m_blocks isn't touched.
    for (auto& block : blocks.list) {
        block = platform::AllocateLarge(bytes, platform::Use::InParts);
        if (!block)
            throw std::bad_alloc();
    }
    return blocks;
}

bool ImageMemoryPool::LayOut(const renderer::ConversionRequest& layout)
{
    // The old slots go first, so a false return leaves the pool without any. Records still to be
    // handed back go too, since their indices refer to the old division.
    m_slots.clear();
    m_handedBack.clear();
    if (!IsActive() || layout.width() <= 0 || layout.height() <= 0)
        return false;
    const auto sizes = SizesOf(layout.width(), layout.height(), layout);
    if (!sizes || sizes->Slot() > m_blocks.bytes)
        return false;
    m_layout = layout;
    m_layout.sourcePitch = sizes->pitch;

    // If a block is just 16 smallest slots long, it takes 16 images up to that size, but 16 / 3 =
    // 5 images that need three times as much. The check above ensures that at least one fits.
    const size_t slotBytes = std::max(sizes->Slot(), m_blocks.smallestSlot);
    const size_t perBlock = std::min(kSlotsPerBlock, m_blocks.bytes / slotBytes);
    m_slots.resize(perBlock * m_blocks.list.size()); // the driver keeps addresses of these
    for (size_t i = 0; i < m_slots.size(); ++i) {
        m_slots[i].index = static_cast<uint32_t>(i);
        // With 5 slots to a block, slot 17 stands in block 17 / 5 = 3 at place 17 % 5 = 2.
        PlaceSlot(m_slots[i], m_blocks.list[i / perBlock].get() + i % perBlock * slotBytes, *sizes);
    }
    std::ignore = m_link.ApplyMemoryArea(*GetAreaOfInterest()); // the next start tells it in any case
    return true;
}

void ImageMemoryPool::PlaceSlot(ImageSlot& slot, uint8_t* start, const Sizes& sizes)
{
    slot.dataArea = start;
    // Looking for the page boundary behind the guard bytes leaves at least that many in front of
    // the image.
    slot.image = AlignUp(start + sizes.guard, kPageBytes);
    slot.guardBytes = sizes.guard;
    slot.imageBytes = sizes.image;
    slot.extraData = sizes.extra ? slot.image + sizes.image : nullptr;
    slot.extraBytes = static_cast<uint32_t>(sizes.extra);
    uint8_t* trailer = AlignUp(slot.image + sizes.image + sizes.extra + sizes.guard, alignof(uint64_t));
    // The trailer is constructed inside the block's memory, so it must not be deleted on its own.
    slot.trailer = new (trailer) ImageTrailer{};

    slot.layout = m_layout;
    // The area begins below the padding lines: with a yPadding of 4 and a pitch of 2048, the
    // source starts 8192 bytes into the image, and its size shrinks by as much.
    slot.layout.sourceBuffer = slot.image + sizes.pitch * m_layout.yPadding;
    slot.layout.sourceDataSize = sizes.image - sizes.pitch * m_layout.yPadding;
    slot.driverLayout.firstLine = slot.layout.sourceBuffer;
    slot.driverLayout.pitch = static_cast<uint32_t>(sizes.pitch);
    slot.driverLayout.pixelType = m_layout.sourcePixelType;
    slot.driverLayout.extraData = slot.extraData;
    slot.driverLayout.extraBytes = slot.extraBytes;
    SetArea(slot, m_layout);
}

// A driver that doesn't let go of the slots may write into them until its camera is closed.
void ImageMemoryPool::Release()
{
    // The two steps are guarded separately, so an exception while unregistering doesn't keep the
    // rest from being cleared.
    Guarded([this] { Unregister(); });
    Guarded([this] {
        // Moving a vector keeps its elements where they are, so the addresses that the driver
        // holds stay valid. Register tries again later to get rid of this memory.
        if (m_registered && !m_link.Driver().IsGone())
            m_refused.push_back({std::move(m_blocks), std::move(m_slots)});
    });
    m_registered = false;
    m_slots.clear();
    m_completions.clear();
    m_handedBack.clear();
    m_blocks = {};
}

// ---- the driver's knowledge of the slots

bool ImageMemoryPool::Register()
{
    if (m_registered || m_slots.empty())
        return false;
    // Memory that an earlier Release had to keep is freed once the driver accepts its
    // unregistration.
    std::erase_if(m_refused,
                  [this](Memory& memory) { return SendTable(request::UnregisterBuffers, memory.slots); });
    auto isAccepted = [](const ImageSlot& slot) { return slot.driverValue != 0; };
    m_registered = SendTable(request::RegisterBuffers, m_slots);
    // A successful request isn't enough: a slot whose driverValue is still 0 was not accepted, and
    // then the whole table is withdrawn.
    if (m_registered && std::ranges::all_of(m_slots, isAccepted))
        return true;
    if (SendTable(request::UnregisterBuffers, m_slots)) // it may have taken some
        m_registered = false;
    return false;
}

// Slots that the driver doesn't let go of stay registered: it goes on writing into them.
bool ImageMemoryPool::Unregister()
{
    if (!m_registered || !SendTable(request::UnregisterBuffers, m_slots))
        return false;
    m_registered = false;
    return true;
}

// Request and answer share one buffer: a header, one record per slot at the place of its index,
// and the tail. The driver's values are read back from the same records.
bool ImageMemoryPool::SendTable(uint32_t code, std::vector<ImageSlot>& slots)
{
    const auto count = static_cast<uint32_t>(slots.size());
    const BufferTableHeader header{count, count};
    std::vector<uint8_t> buffer(sizeof header + count * sizeof(DriverBufferRecord) + kRequestTail);
    std::memcpy(buffer.data(), &header, sizeof header);
    auto recordAt = [&](size_t i) { return buffer.data() + sizeof header + i * sizeof(DriverBufferRecord); };

    for (const ImageSlot& slot : slots) {
        DriverBufferRecord record{};
        record.dataArea = slot.dataArea;
        record.image = record.image2 = slot.image;
        record.trailer = reinterpret_cast<uint8_t*>(slot.trailer);
        record.trailerOffset = record.trailer - slot.image;
        // Counted from the first byte of the image to the end of the trailer, so extra data, guard
        // lines and alignment gaps are included.
        record.bytes = static_cast<uint32_t>(record.trailerOffset + sizeof(ImageTrailer));
        record.afterPadding = slot.image - slot.guardBytes;
        record.driverValue = slot.driverValue;
        record.index = slot.index;
        // The address lies inside the slot itself, which lets UpdateAreaOfInterest move the area
        // without sending a new table.
        record.layout = &slot.driverLayout;
        std::memcpy(recordAt(slot.index), &record, sizeof record);
    }
    const auto send = [&] {
        const auto size = static_cast<uint32_t>(buffer.size());
        return m_link.Driver().DeviceIoRequest(code, buffer.data(), size) == kSuccess;
    };
    if (!send() && !send()) // a camera without buffers would be silent for ever
        return false;
    for (ImageSlot& slot : slots) {
        DriverBufferRecord answer;
        std::memcpy(&answer, recordAt(slot.index), sizeof answer);
        slot.driverValue = answer.driverValue;
    }
    return true;
}

// ---- changes

bool ImageMemoryPool::Rebuild(const renderer::ConversionRequest& layout, bool reallocate)
{
    const renderer::ConversionRequest wanted = layout; // may be our own, which changes
    CaptureTurns::SlotChange change(m_link.turns);
    if (!change || !IsActive())
        return false;
    const auto sizes = SizesOf(wanted.width(), wanted.height(), wanted);
    // A layout that outgrows the blocks forces new ones even if the caller didn't ask for them.
    reallocate = reallocate || (sizes && sizes->Slot() > m_blocks.bytes);
    Blocks blocks; // the old ones stay until the new ones are there
    if (reallocate) {
        blocks = Allocate(wanted);
        if (blocks.list.empty())
            return false;
    }
    // The driver must let go of the slots before their memory is replaced. If it refuses, the old
    // blocks and slots stay in use and the new blocks are dropped.
    if (m_registered && !Unregister())
        return false;
    if (reallocate)
        m_blocks = std::move(blocks);
    return LayOut(wanted) && Register();
}

std::optional<Rect> ImageMemoryPool::GetAreaOfInterest() const
{
    if (m_slots.empty())
        return std::nullopt;
    return Rect{uint32_t(m_layout.aoiLeft), uint32_t(m_layout.aoiTop), uint32_t(m_layout.aoiRight),
                uint32_t(m_layout.aoiBottom)};
}

bool ImageMemoryPool::UpdateAreaOfInterest(const Rect& area)
{
    if (!IsActive())
        return false;
    renderer::ConversionRequest layout = m_layout;
    layout.xPadding = m_link.LargestLayout().xPadding;
    layout.aoiLeft = area.x0;
    layout.aoiTop = area.y0;
    layout.aoiRight = area.x1;
    layout.aoiBottom = area.y1;
    // With size and padding unchanged, pitch and slot sizes stay too, and only coordinates differ:
    // a move from columns 0 to 639 to columns 100 to 739 keeps the width of 640.
    if (!m_registered || layout.xPadding != m_layout.xPadding || layout.width() != m_layout.width() ||
        layout.height() != m_layout.height())
        return Rebuild(layout, false);

    // Only moved: images go on arriving, but the driver must not fill a slot meanwhile. Those that have
    // arrived show the old place. Most of them go first, as triggers may get lost while the capture is held.
    m_link.turns.AwaitArrived();
    {
        const CaptureHold hold(m_link);
        // Deals with images that came in between the first wait and the hold.
        m_link.turns.AwaitArrived();
        // Pairs with GetLayout, so that a reader gets the old area or the new one, but no mixture.
        std::lock_guard lock(m_areaMutex);
        m_layout = layout;
        for (ImageSlot& slot : m_slots)
            SetArea(slot, layout);
    }
    const int code = m_link.ApplyMemoryArea(area);
    return code == kSuccess || code == kNotSupported; // such a driver hears of it with the next start
}

renderer::ConversionRequest ImageMemoryPool::GetLayout(const ImageSlot& slot) const
{
    std::lock_guard lock(m_areaMutex);
    return slot.layout;
}

bool ImageMemoryPool::UpdatePixelFormat(uint32_t pixelType)
{
    if (!IsActive())
        return false;
    if (m_registered && m_layout.sourcePixelType == pixelType)
        return true;
    renderer::ConversionRequest layout = m_layout;
    layout.sourcePixelType = pixelType;
    // Packed formats count as 0 bytes, so a change from one to another compares as equal. Rebuild
    // still allocates anew if the slot no longer fits its block.
    return Rebuild(layout, BytesPerPixel(pixelType) != BytesPerPixel(m_layout.sourcePixelType));
}

// ---- completions

bool ImageMemoryPool::HandBack(const CompletionRecord& record)
{
    // The record stays queued until the driver has answered, so a slot whose return got no answer
    // goes along with the next exchange.
    m_handedBack.push_back(record);
    return Exchange();
}

bool ImageMemoryPool::Exchange()
{
    // Room for two records per slot: 80 slots allow 160 in the answer.
    const CompletionHeader header{static_cast<uint32_t>(2 * m_slots.size()),
                                  static_cast<uint32_t>(m_handedBack.size())};
    std::vector<uint8_t> buffer(sizeof header + header.capacity * sizeof(CompletionRecord) + kRequestTail);
    const auto exchange = [&] {
        // Filled again on each call, because an answer may have overwritten the request in the
        // same buffer.
        std::memcpy(buffer.data(), &header, sizeof header);
        std::ranges::copy(std::as_bytes(std::span(m_handedBack)),
                          reinterpret_cast<std::byte*>(buffer.data() + sizeof header));
        return m_link.Driver().DeviceIoRequest(request::Completions, buffer.data(),
                                               static_cast<uint32_t>(buffer.size()));
    };
    const int code =
        AskDriver(exchange, m_isAnswered ? kCompletionPatience : kNextPatience, [] { return false; });
    // Any other error is still an answer: the driver has heard of the returned slots, so they are
    // forgotten below although no completions are read.
    m_isAnswered = code != kIoFailed && code != kTimeout;
    if (!m_isAnswered) {
        m_link.turns.Wake();
        return false;
    }
    m_handedBack.clear();
    if (code != kSuccess)
        return false;

    CompletionHeader answer;
    std::memcpy(&answer, buffer.data(), sizeof answer);
    // The driver's count is limited to the room that was offered, as a larger one would lead
    // beyond the buffer.
    for (uint32_t i = 0; i < std::min(answer.count, header.capacity); ++i) {
        CompletionRecord record;
        std::memcpy(&record, buffer.data() + sizeof header + i * sizeof record, sizeof record);
        m_completions.push_back(record);
    }
    return true;
}

void ImageMemoryPool::LoseCompletions(const ImageSlot* inHand)
{
    // PeekCompletion leaves the record of the slot in hand at the front, so that is the one to
    // drop. The caller must pass null if nothing was peeked.
    if (inHand)
        m_completions.pop_front();
    PollCompletions();
    for (size_t i = 0; i < m_completions.size(); ++i) { // exchanges add to them
        // A copy and an index, not a reference or iterator, because HandBack may append to the
        // deque. The failure takes the image's place, so the order is kept.
        const CompletionRecord record = m_completions[i];
        const uint32_t index = record.tag & CompletionRecord::Index;
        if (record.tag & (CompletionRecord::Failed | CompletionRecord::Event) || index >= m_slots.size())
            continue;
        // The sequence number has to be read before the slot goes back, as the driver may then
        // overwrite the trailer.
        m_completions[i] = LostImage(m_slots[index].trailer->sequence);
        HandBack(record);
    }
}

void ImageMemoryPool::AddLostImage(uint32_t sequence)
{
    m_completions.push_back(LostImage(sequence));
}

// False means that the pool is inactive or that the front record was unusable and has been
// dropped. A record with a slot stays at the front until TakeCompletion, so a second peek shows
// the same one.
bool ImageMemoryPool::PeekCompletion(CompletionRecord* record, ImageSlot** slot)
{
    *slot = nullptr;
    if (!IsActive())
        return false;
    if (m_completions.empty()) {
        *record = {.tag = CompletionRecord::NothingWaits, .sequence = 0, .rest = {}};
        return true;
    }
    *record = m_completions.front();
    if (record->tag == CompletionRecord::Invalid) {
        m_completions.pop_front();
        return false;
    }
    if (record->tag & (CompletionRecord::Failed | CompletionRecord::Event)) {
        m_completions.pop_front();
        return true;
    }
    const uint32_t index = record->tag & CompletionRecord::Index;
    if (index >= m_slots.size()) {
        m_completions.pop_front();
        return false;
    }
    *slot = &m_slots[index];
    return true;
}

bool ImageMemoryPool::TakeCompletion(const ImageSlot* slot, uint32_t* remaining)
{
    if (m_completions.empty())
        return false;
    const CompletionRecord record = m_completions.front();
    m_completions.pop_front();
    const uint32_t index = record.tag & CompletionRecord::Index;
    if (!slot || index != slot->index)
        return false;
    // The exchange may bring new completions, so what remains is counted after it.
    const bool exchanged = HandBack(record);
    *remaining = GetWaitingCompletions();
    return exchanged;
}
