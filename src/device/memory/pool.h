// The memory into which a driver writes images: blocks, divided into slots that fit the present image.
#pragma once

#include "device/now.h"
#include "device/requests.h"
#include "drivers/vyra_driver.h"
#include "renderer/request.h"

#include <cstddef>
#include <cstdint>
#include <cstdlib>
#include <deque>
#include <memory>
#include <optional>
#include <vector>

class CDrvQueueMgr;

// One image's place: guard lines, image, extra data, guard lines, trailer.
struct ImageSlot
{
    uint32_t index;
    uint8_t* dataArea;
    uint8_t* image; // at the start of a page
    size_t imageBytes;
    uint8_t* extraData; // a header that some cameras send behind the image; null without
    uint32_t extraBytes;
    ImageTrailer* trailer;
    renderer::ConversionRequest layout; // of the image; the source stands at its first line
    VyraImageLayout driverLayout;       // what the driver needs of it
    uint64_t driverValue;
};

class ImageMemoryPool
{
public:
    explicit ImageMemoryPool(CDrvQueueMgr& queue) : m_queue(queue) {}

    bool Initialize(); // reads the settings and allocates
    bool LayOut(const renderer::ConversionRequest& layout);
    bool Register();
    bool Unregister();
    void Release();

    // Both lay the slots out anew when they have to.
    bool UpdateAreaOfInterest(const Rect& area);
    bool UpdatePixelFormat(uint32_t pixelType);
    bool Rebuild(const renderer::ConversionRequest& layout, bool reallocate);
    bool RebuildCurrent();
    std::optional<Rect> GetAreaOfInterest() const;

    uint32_t GetMinimumBlocks() const { return m_minimumBlocks; }
    uint32_t GetDefaultMinimumBlocks() const;
    void SetMinimumBlocks(uint32_t blocks);
    uint32_t GetTargetMemory() const { return m_targetMemory; } // MiB
    uint32_t GetDefaultTargetMemory() const;
    void SetTargetMemory(uint32_t mib);

    // Completions: what the driver filled, oldest first.
    bool PollCompletions();
    bool PeekCompletion(CompletionRecord* record, ImageSlot** slot);
    bool TakeCompletion(const ImageSlot* slot, uint32_t* remaining);
    uint32_t GetWaitingCompletions() const { return static_cast<uint32_t>(m_completions.size()); }
    void ClearCompletions() { m_completions.clear(); }

    // Figures of the present layout
    size_t GetBlockBytes() const { return m_blockBytes; }
    size_t GetSlotBytes() const { return m_slotBytes; }
    size_t GetBlockCount() const { return m_blocks.size(); }
    size_t GetSlotCount() const { return m_slots.size(); }

private:
    struct Free
    {
        void operator()(uint8_t* block) const { std::free(block); }
    };
    struct Sizes
    {
        size_t image, guard, slot;
        uint32_t pitch;
    };

    std::optional<Sizes> SizesOf(uint32_t width, uint32_t height, const renderer::ConversionRequest& layout,
                                 uint32_t guardLines) const;
    bool Allocate();
    void PlaceSlot(ImageSlot& slot, uint8_t* start, const Sizes& sizes);
    bool SendTable(uint32_t code);
    bool Exchange(const CompletionRecord* handBack);

    CDrvQueueMgr& m_queue;
    uint32_t m_minimumBlocks = 0, m_targetMemory = 0;

    std::vector<std::unique_ptr<uint8_t, Free>> m_blocks;
    size_t m_blockBytes = 0, m_slotBytes = 0; // of a block without its head; of a slot when allocated
    std::vector<ImageSlot> m_slots;
    renderer::ConversionRequest m_layout;
    bool m_registered = false;
    std::deque<CompletionRecord> m_completions;
};
