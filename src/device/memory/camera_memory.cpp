/*
 * Keeps a list of the images that a camera holds in its own memory and turns requests for them
 * into orders to the camera. Completion records come in through OnTransferCompleted: events add
 * and drop parts in the list, while any other record ends a requested transfer and lets the next
 * one through. Callers name images and parts by number; the list translates these into the
 * camera's buffers, which Send passes on. The images and the request flag have a mutex each, and
 * where both are held, that of the flag is taken first.
 */
#include "device/memory/camera_memory.h"

#include "base/command_buffer.h"
#include "base/errors.h"
#include "device/capture/engine.h"
#include "device/device.h"
#include "link/features/records.h"

#include <vyra/vyra.h>

#include <algorithm>
#include <map>
#include <mutex>
#include <vector>

namespace {

enum Command : uint32_t
{
    kRequest = 1,
    kRelease = 2,
    kSwitch = 3, // value 1 on, 2 off
};

// Check turns a failure of the driver into an exception, so Activate throws when the camera
// doesn't take the order.
void Switch(CDriver& driver, bool on)
{
    DevFeatureCameraMemory order;
    order.command = kSwitch;
    order.value = on ? 1 : 2;
    Check(driver.SetFeature(capability::CameraMemory, 0, order));
}

// For a camera that has the memory but is to send its images at once. The range, request and
// release calls stay those of the base class and throw.
class CameraMemoryAccessDisabled : public ICameraMemoryAccessProvider
{
public:
    explicit CameraMemoryAccessDisabled(CDriver& driver) : m_driver(driver) {}

    void Activate() override { Switch(m_driver, false); }

private:
    CDriver& m_driver;
};

// An image stays in the list only while it has parts: whatever removes a part also drops the
// images this leaves empty.
struct StoredImage
{
    uint32_t id;
    bool complete = false;
    std::map<uint32_t, uint32_t> parts{}; // by number; the camera's buffer of each
};

// What the camera tells about an image in its memory.
struct Report
{
    // The fourth word is packed: bits 0 to 7 are the state, bits 8 to 15 the mark for overwriting.
    // 0x0101 thus means state 1 and an overwritten buffer.
    explicit Report(const CompletionRecord& record)
        : buffer(record.rest[0]),
          image(record.rest[1]),
          part(record.rest[2]),
          state(record.rest[3] & 0xFF),
          overwrites((record.rest[3] >> 8 & 0xFF) == 1),
          overwritten(record.rest[4])
    {
    }

    uint32_t buffer, image, part, state;
    bool overwrites;
    // Means something only when overwrites is true.
    uint32_t overwritten; // a buffer
};

class CameraMemoryAccessProvider : public ICameraMemoryAccessProvider
{
public:
    CameraMemoryAccessProvider(CDriver& driver, std::function<void()> notification)
        : m_driver(driver), m_notification(std::move(notification))
    {
    }

    void Activate() override { Switch(m_driver, true); }
    void OnTransferCompleted(const CompletionRecord& record) override;
    void Reset() override;
    Range GetImageRange() override;
    Range GetImageParts(uint32_t imageId) override;
    void RequestPart(Part part) override;
    void ReleaseImage(uint32_t imageId) override;
    void ReleasePart(Part part) override;
    void ReleaseAll() override;

private:
    using Images = std::vector<StoredImage>; // in the order in which they were first reported

    void Update(const Report& report);
    StoredImage& CompleteImage(uint32_t imageId);
    uint32_t BufferOf(Part part);
    void Send(uint32_t command, const std::vector<uint32_t>& buffers);

    CDriver& m_driver;
    const std::function<void()> m_notification;
    std::mutex m_requests; // of the flag, held while a request is sent
    bool m_requested = false;
    // Recursive, because ReleaseAll calls ReleaseImage and that calls GetImageRange, and each of
    // them locks it again.
    std::recursive_mutex m_lock; // of the images
    Images m_images;
};

void CameraMemoryAccessProvider::OnTransferCompleted(const CompletionRecord& record)
{
    // Without the Event bit the record only says that the requested transfer is over; the list
    // doesn't change.
    if (!(record.tag & CompletionRecord::Event)) {
        std::lock_guard lock(m_requests);
        m_requested = false;
        return;
    }
    const Report report(record);
    Update(report);
    // Runs after Update has let go of the images, so a slow handler doesn't keep other threads
    // from the list.
    if (report.state != 0 && m_notification)
        m_notification();
}

void CameraMemoryAccessProvider::Update(const Report& report)
{
    std::lock_guard lock(m_lock);
    if (report.overwrites) {
        // The search ends at the first image that held the buffer: erase_if returns how many parts
        // it removed.
        for (StoredImage& image : m_images) {
            if (std::erase_if(image.parts,
                              [&](const auto& part) { return part.second == report.overwritten; }))
                break;
        }
        std::erase_if(m_images, [](const StoredImage& image) { return image.parts.empty(); });
    }
    // Looked up only after the removal, which moves the elements and may have dropped this very
    // image. It is then entered again at the end.
    auto image = std::ranges::find(m_images, report.image, &StoredImage::id);
    if (image == m_images.end())
        image = m_images.insert(image, StoredImage{report.image});
    image->complete = report.state == 1;
    // A part that is reported again keeps the buffer it was first reported with.
    image->parts.try_emplace(report.part, report.buffer);
}

// Forgets the images without telling the camera. The locks are taken one after the other, never
// together, because RequestPart takes them in the opposite order and the two could block each
// other.
void CameraMemoryAccessProvider::Reset()
{
    {
        std::lock_guard lock(m_lock);
        m_images.clear();
    }
    std::lock_guard lock(m_requests);
    m_requested = false;
}

// Call it with m_lock held; the reference points into the vector and is good only until images are
// added or erased. Unknown and incomplete images both throw kFailure.
StoredImage& CameraMemoryAccessProvider::CompleteImage(uint32_t imageId)
{
    const auto image = std::ranges::find(m_images, imageId, &StoredImage::id);
    if (image == m_images.end() || !image->complete)
        throw VYIErrorException(kFailure);
    return *image;
}

uint32_t CameraMemoryAccessProvider::BufferOf(Part part)
{
    const StoredImage& image = CompleteImage(part.imageId);
    const auto found = image.parts.find(part.number);
    if (found == image.parts.end())
        throw VYIErrorException(kFailure);
    return found->second;
}

// First and last go by the order of the reports, not by the size of the numbers. With 4
// incomplete, 5 and 6 complete and 7 incomplete, the answer is 5 to 6.
ICameraMemoryAccessProvider::Range CameraMemoryAccessProvider::GetImageRange()
{
    std::lock_guard lock(m_lock);
    const auto first = std::ranges::find(m_images, true, &StoredImage::complete);
    if (first == m_images.end())
        throw VYIErrorException(kFailure);
    // This search can't fail, since the one above has found a complete image.
    const auto last =
        std::find_if(m_images.rbegin(), m_images.rend(), [](auto& image) { return image.complete; });
    return {first->id, last->id};
}

ICameraMemoryAccessProvider::Range CameraMemoryAccessProvider::GetImageParts(uint32_t imageId)
{
    std::lock_guard lock(m_lock);
    const StoredImage& image = CompleteImage(imageId);
    // The map is sorted by part number and is never empty here, so both ends exist.
    return {image.parts.begin()->first, image.parts.rbegin()->first};
}

void CameraMemoryAccessProvider::RequestPart(Part part)
{
    // Held until the flag is set: a completion that arrives at once on another thread has to wait,
    // and can't clear the flag before it is set.
    std::lock_guard request(m_requests);
    if (m_requested)
        throw VYIErrorException(kMultiplexerBusy);
    std::lock_guard lock(m_lock);
    // If this throws, the flag is still clear and the next request isn't blocked.
    Send(kRequest, {BufferOf(part)});
    m_requested = true; // until the part has arrived as an image
}

void CameraMemoryAccessProvider::Send(uint32_t command, const std::vector<uint32_t>& buffers)
{
    DevFeatureCameraMemoryMultiImage request(command);
    for (uint32_t buffer : buffers)
        request.Add(buffer);
    // A failure ends the loop, but the records before it have already been sent.
    for (const DevFeatureCameraMemory& record : request.records)
        Check(m_driver.SetFeature(capability::CameraMemory, 0, record));
}

// An image leaves the list only after the camera was told: until then it keeps the memory.
void CameraMemoryAccessProvider::ReleaseImage(uint32_t imageId)
{
    std::lock_guard lock(m_lock);
    const uint32_t first = GetImageRange().first;
    std::vector<uint32_t> buffers;
    uint32_t id = first;
    // For first 5 and imageId 7 this visits 5, 6 and 7. A missing or incomplete image throws
    // before anything is sent or erased.
    do { // ends at the first that is missing, too: an image before all others was never there
        for (const auto& [number, buffer] : CompleteImage(id).parts)
            buffers.push_back(buffer);
    } while (id++ != imageId);
    Send(kRelease, buffers);
    // The unsigned distance from the first image also holds when the numbers wrap: from 0xFFFFFFFE
    // to 1 it is 3, which covers 0xFFFFFFFE, 0xFFFFFFFF, 0 and 1.
    std::erase_if(m_images, [&](const StoredImage& image) { return image.id - first <= imageId - first; });
}

void CameraMemoryAccessProvider::ReleasePart(Part part)
{
    std::lock_guard lock(m_lock);
    // The camera is told first, so a failure leaves the part in the list.
    Send(kRelease, {BufferOf(part)});
    StoredImage& image = CompleteImage(part.imageId);
    image.parts.erase(part.number);
    std::erase_if(m_images, [](const StoredImage& stored) { return stored.parts.empty(); });
}

void CameraMemoryAccessProvider::ReleaseAll()
{
    std::lock_guard lock(m_lock);
    while (!m_images.empty()) {
        // A complete front image is also the first of the range, so ReleaseImage removes just that
        // one and the loop moves on. An incomplete one throws, and the images released before it
        // stay released.
        CompleteImage(m_images.front().id);
        ReleaseImage(m_images.front().id);
    }
}

[[noreturn]] void NotAvailable()
{
    throw VYIErrorException(kNotSupportedByCamera);
}

}

// ---- cameras without such a memory

ICameraMemoryAccessProvider::Range ICameraMemoryAccessProvider::GetImageRange()
{
    NotAvailable();
}

ICameraMemoryAccessProvider::Range ICameraMemoryAccessProvider::GetImageParts(uint32_t)
{
    NotAvailable();
}

void ICameraMemoryAccessProvider::RequestPart(Part)
{
    NotAvailable();
}

void ICameraMemoryAccessProvider::ReleaseImage(uint32_t)
{
    NotAvailable();
}

void ICameraMemoryAccessProvider::ReleasePart(Part)
{
    NotAvailable();
}

void ICameraMemoryAccessProvider::ReleaseAll()
{
    NotAvailable();
}

std::shared_ptr<ICameraMemoryAccessProvider>
CreateCameraMemoryAccess(bool supported, uint32_t mode, CDriver& driver, std::function<void()> notification)
{
    // Tested before the mode, so that a camera without the memory gets a provider whose Activate
    // sends nothing.
    if (!supported)
        return std::make_shared<ICameraMemoryAccessProvider>();
    if (mode == VY_TRANSFER_AT_ONCE)
        return std::make_shared<CameraMemoryAccessDisabled>(driver);
    return std::make_shared<CameraMemoryAccessProvider>(driver, std::move(notification));
}

// ---- commands

void CameraMemoryCommand(CDevice& device, uint32_t command, void* buffer, uint32_t size)
{
    const CommandBuffer parameter{buffer, size, kNullPointer};
    const auto memory = device.capture.GetCameraMemory();
    if (!memory)
        NotAvailable();
    switch (command) {
    case VY_IMAGE_BUFFER_IMAGES:
        parameter.Out<ICameraMemoryAccessProvider::Range>([&] { return memory->GetImageRange(); });
        return;
    // The same buffer serves both ways: the image number comes in, and the range of its parts goes
    // back beside it.
    case VY_IMAGE_BUFFER_PARTS: {
        auto parts = parameter.In<VY_IMAGE_PARTS>();
        const auto range = memory->GetImageParts(parts.image);
        parts.first = range.first;
        parts.last = range.last;
        parameter.Out<VY_IMAGE_PARTS>([&] { return parts; });
        return;
    }
    case VY_IMAGE_BUFFER_REQUEST:
        return memory->RequestPart(parameter.In<ICameraMemoryAccessProvider::Part>());
    case VY_IMAGE_BUFFER_RELEASE:
        return memory->ReleaseImage(parameter.In<uint32_t>());
    }
    throw VYIErrorException(kNotSupported);
}

void CaptureTransferModeCommand(CDevice& device, uint32_t command, void* buffer, uint32_t size)
{
    // The answer to VY_TRANSFER_MODES combines the modes as bits: 1 | 2 is 3.
    constexpr uint32_t withMemory = 1, bothModes = 3, withoutMemory = 2;
    const CommandBuffer parameter{buffer, size, kNullPointer};
    const bool supported = device.link.board.IsGigE();
    switch (command) {
    case VY_TRANSFER_SET_MODE: {
        const auto mode = parameter.In<uint32_t>();
        // An unknown number fails first, with the default error. Mode 2 is accepted for each
        // camera, mode 1 only for GigE.
        Require(mode == withMemory || mode == withoutMemory);
        Require(mode == withoutMemory || supported, kNotSupported);
        device.capture.SetCameraMemoryMode(mode, supported);
        return;
    }
    case VY_TRANSFER_GET_MODE:
        parameter.Out<uint32_t>([&] { return device.capture.GetCameraMemoryMode(); });
        return;
    case VY_TRANSFER_MODES:
        parameter.Out<uint32_t>([&] { return supported ? bothModes : withoutMemory; });
        return;
    }
}
