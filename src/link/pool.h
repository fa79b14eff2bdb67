// The memory into which a driver writes images: blocks, divided into slots that fit the present image.
#pragma once

#include "base/now.h"
#include "devicedriver/requests.h"
#include "drivers/vyra_driver.h"
#include "img/conversion_request.h"
#include "platform/large_buffer.h"

#include <cstddef>
#include <cstdint>
#include <deque>
#include <memory>
#include <mutex>
#include <optional>
#include <vector>

class CDrvQueueMgr;

// One image's place: guard lines, image, extra data, guard lines, trailer.
struct ImageSlot
{
    uint32_t index = 0;
    uint8_t* dataArea = nullptr;
    uint8_t* image = nullptr; // at the start of a page
    size_t imageBytes = 0, guardBytes = 0;
    uint8_t* extraData = nullptr; // a header that some cameras send behind the image; null without
    uint32_t extraBytes = 0;
    ImageTrailer* trailer = nullptr;
    renderer::ConversionRequest layout; // the source stands at the first line of the area
    VyraImageLayout driverLayout{};     // what the driver needs of it
    uint64_t driverValue = 0;           // given at registration
};

class ImageMemoryPool
{
public:
    explicit ImageMemoryPool(CDrvQueueMgr& link) : m_link(link) {}

    // Reads the settings and allocates blocks that hold the sensor's largest image. False: did so before, or
    // the format has no size.
    bool Initialize();
    bool LayOut(const renderer::ConversionRequest& layout);
    bool Register();
    void Release();
    bool IsActive() const { return !m_blocks.list.empty(); }

    // These lay the slots out anew when they have to.
    bool UpdateAreaOfInterest(const Rect& area);
    bool UpdatePixelFormat(uint32_t pixelType);
    bool Rebuild(const renderer::ConversionRequest& layout, bool reallocate);
    std::optional<Rect> GetAreaOfInterest() const;
    renderer::ConversionRequest GetLayout(const ImageSlot& slot) const; // while the area may move

    // The setters throw when the memory can't be had, and leave value and slots as they were.
    uint32_t GetMinimumBlocks() const { return m_minimumBlocks; }
    uint32_t GetDefaultMinimumBlocks() const;
    void SetMinimumBlocks(uint32_t blocks);
    uint32_t GetTargetMemory() const { return m_targetMemory; } // MiB
    uint32_t GetDefaultTargetMemory() const;
    void SetTargetMemory(uint32_t mib);

    // What the driver has completed, oldest first. Peek gives no slot for failures and events, which are then
    // forgotten, and when nothing waits; Take hands the slot back to the driver.
    void PollCompletions() { Exchange(); }
    bool PeekCompletion(CompletionRecord* record, ImageSlot** slot);
    bool TakeCompletion(const ImageSlot* slot, uint32_t* remaining);
    uint32_t GetWaitingCompletions() const { return static_cast<uint32_t>(m_completions.size()); }
    // Hands the slots of all images that wait back, and makes failures of them. One may be in hand: that is
    // not lost, but its slot is about to go.
    void LoseCompletions(const ImageSlot* inHand);
    void AddLostImage(uint32_t sequence);

private:
    struct Blocks
    {
        std::vector<platform::LargeBuffer> list;
        size_t smallestSlot = 0, bytes = 0; // of each
    };
    struct Memory
    {
        Blocks blocks;
        std::vector<ImageSlot> slots;
    };
    struct Sizes // of a slot's parts, bytes
    {
        size_t image, pitch, guard, extra;
        size_t Slot() const;
    };

    std::optional<Sizes> SizesOf(uint32_t width, uint32_t height,
                                 const renderer::ConversionRequest& layout) const;
    // Blocks for the sensor's images, and for a larger one, as line scan makes. None: the format has no size.
    Blocks Allocate(const renderer::ConversionRequest& wanted) const;
    void RequireFreeMemory() const;
    void ChangeSetting(uint32_t& setting, uint32_t value);
    void PlaceSlot(ImageSlot& slot, uint8_t* start, const Sizes& sizes);
    bool Unregister();
    bool SendTable(uint32_t code, std::vector<ImageSlot>& slots);
    bool HandBack(const CompletionRecord& record);
    bool Exchange();

    CDrvQueueMgr& m_link;
    uint32_t m_minimumBlocks = 0, m_targetMemory = 0; // no blocks: the settings were never read

    Blocks m_blocks;
    renderer::ConversionRequest m_layout;
    std::vector<ImageSlot> m_slots;
    mutable std::mutex m_areaMutex; // of the slots' areas
    bool m_registered = false;      // the driver writes into them
    std::deque<CompletionRecord> m_completions;
    bool m_isAnswered = true;                   // the last question for completions
    std::vector<CompletionRecord> m_handedBack; // of which the driver has not heard yet
    std::vector<Memory> m_refused;              // released, but the driver doesn't let go of it
};
