/*
 * Keeps the image memories of a camera, decides who may write to them, and holds the order in
 * which live images go there. Elements are handed out as shared pointers, so one that is freed or
 * replaced lives on until its last user lets go. Writers take an ImageLock, which holds m_busy and
 * respects the application's own count of locks. The sequence stores bare numbers and looks them
 * up anew for its checks. Mutexes nest in one order: the sequence's, m_busy, that of CMemory,
 * m_state.
 */
#include "pictures/image_memory.h"

#include "base/errors.h"
#include "img/color_mode_groups.h"
#include "platform/desktop.h"

#include <algorithm>
#include <chrono>
#include <cstring>
#include <new>

namespace {

// Answers 0 for a layout that cannot be used, which the constructor turns into an error. The cast
// makes the product a size_t: 50000 x 50000 pixels of 4 bytes are 10,000,000,000 bytes, too many
// for 32 bits.
size_t SizeInBytes(const ImageMemoryDescriptor& memory)
{
    constexpr int32_t kMostBits = 64; // a pixel of VY_CM_BGRA12_UNPACKED
    if (memory.width <= 0 || memory.height <= 0 || memory.bitsPerPixel <= 0 ||
        memory.bitsPerPixel > kMostBits)
        return 0;
    return size_t(memory.width) * memory.height * memory.BytesPerPixel();
}

}

// ---- one memory

CMemoryElement::CMemoryElement(const ImageMemoryDescriptor& wanted) : m_layout(wanted)
{
    const bool isUserMemory = wanted.memoryType == kUserMemory;
    m_size = SizeInBytes(wanted);
    // An application's memory must bring an address and a library memory must not; either mismatch
    // is refused.
    if (m_size == 0 || isUserMemory != (wanted.address != nullptr))
        throw VYIErrorException(kInvalidParameter);
    if (!isUserMemory) {
        m_buffer = platform::AllocateLarge(m_size, platform::Use::Whole);
        if (!m_buffer)
            throw VYIErrorException(kOutOfMemory);
        m_layout.address = m_buffer.get();
        // In a buffer of its own the lines lie end to end: 640 pixels of 3 bytes give a pitch of
        // 1920. For the application's memory the given pitch stays.
        m_layout.pitch = wanted.width * wanted.BytesPerPixel();
    } else {
        std::memset(m_layout.address, 0, m_size);
    }
    // The information changes with the images and is kept in m_information under m_state;
    // GetDescriptor joins the two again.
    m_layout.information = {};
    m_pixelFormat = wanted.pixelFormat;
}

uint32_t CMemoryElement::GetPixelFormat() const
{
    std::lock_guard lock(m_state);
    return m_pixelFormat;
}

ImageMemoryDescriptor CMemoryElement::GetDescriptor() const
{
    std::lock_guard lock(m_state);
    ImageMemoryDescriptor descriptor = m_layout;
    descriptor.pixelFormat = m_pixelFormat;
    descriptor.information = m_information;
    return descriptor;
}

// Does not take m_busy itself: CopyImage holds it, so that no holder of an ImageLock changes the
// pixels halfway. The copy starts without the application's locks and display settings.
std::unique_ptr<CMemoryElement> CMemoryElement::Copy() const
{
    ImageMemoryDescriptor layout = GetDescriptor();
    // Gives the copy a buffer of its own; the constructor would refuse a library memory that still
    // has an address.
    layout.memoryType = kLibraryMemory;
    layout.address = nullptr;
    auto copy = std::make_unique<CMemoryElement>(layout);
    copy->SetInformation(layout.information);
    copy->m_layout.memoryType = m_layout.memoryType; // files tell it
    copy->m_colorMode = GetColorMode();
    std::memcpy(copy->GetAddress(), GetAddress(), m_size);
    return copy;
}

ImageMemoryDescriptor CMemoryElement::GetPicture() const
{
    ImageMemoryDescriptor picture = GetDescriptor();
    // Pixels of 16 bits may also be split otherwise, such as with 6 bits for green, so the size
    // alone does not tell and the colour mode decides.
    const bool hasFiveBits = img::StoredLike(GetColorMode()) == VY_CM_BGR5_PACKED;
    if (picture.bitsPerPixel == 16 && hasFiveBits)
        picture.bitsPerPixel = 15;
    return picture;
}

ImageInformation CMemoryElement::GetInformation() const
{
    std::lock_guard lock(m_state);
    return m_information;
}

void CMemoryElement::SetInformation(const ImageInformation& information)
{
    std::lock_guard lock(m_state);
    m_information = information;
}

// An unknown mode is stored all the same and leaves a pixel format of 0; the former values are not
// restored.
bool CMemoryElement::SetColorMode(uint32_t colorMode)
{
    std::lock_guard lock(m_state);
    m_colorMode = colorMode;
    m_pixelFormat = PixelFormatOfColorMode(colorMode);
    return m_pixelFormat != 0;
}

uint32_t CMemoryElement::GetColorMode() const
{
    std::lock_guard lock(m_state);
    return m_colorMode;
}

void CMemoryElement::SetFirstRed(std::optional<FirstRed> site)
{
    std::lock_guard lock(m_state);
    m_firstRed = site;
}

std::optional<FirstRed> CMemoryElement::GetFirstRed() const
{
    std::lock_guard lock(m_state);
    return m_firstRed;
}

bool CMemoryElement::IsLocked() const
{
    std::lock_guard lock(m_state);
    return m_userLocks > 0;
}

void CMemoryElement::Unlock()
{
    std::lock_guard lock(m_state);
    // One unlock too many is ignored; otherwise the unsigned count would wrap round and the memory
    // would look locked for good.
    if (m_userLocks > 0)
        --m_userLocks;
}

void CMemoryElement::SetDisplayWindow(uint32_t window, uint32_t mode)
{
    std::lock_guard lock(m_state);
    m_window = window;
    // A window replaces an earlier drawable. A mode of 0 keeps the mode as it was.
    m_drawable = 0;
    if (mode != 0)
        m_displayMode = mode;
}

void CMemoryElement::SetTargetDrawable(uint32_t drawable)
{
    std::lock_guard lock(m_state);
    m_drawable = drawable;
    // GetWindow thus answers with the drawable if the desktop knows it as a window, and with 0 if
    // not.
    m_window = drawable;
}

int CMemoryElement::SetDisplayRect(const DisplayRect& rect)
{
    // Added in 64 bits, since x = 1 and a width of 2147483647 would overflow an int32_t instead of
    // being refused.
    if (rect.x < 0 || rect.y < 0 || int64_t(rect.x) + rect.width > m_layout.width ||
        int64_t(rect.y) + rect.height > m_layout.height)
        return kInvalidParameter;
    std::lock_guard lock(m_state);
    m_displayRect = rect;
    return kSuccess;
}

void CMemoryElement::SetDisplayMode(uint32_t mode)
{
    std::lock_guard lock(m_state);
    if (mode != 0)
        m_displayMode = mode;
}

void CMemoryElement::SetKeyColor(uint32_t color)
{
    std::lock_guard lock(m_state);
    m_keyColor = color;
}

uint32_t CMemoryElement::GetWindow() const
{
    uint32_t window;
    {
        // Held just for reading the number, so that nobody waits for m_state while the desktop is
        // asked.
        std::lock_guard lock(m_state);
        window = m_window;
    }
    if (window == 0)
        return 0;
    return platform::Desktop::Get()->IsWindow(window) ? window : 0;
}

uint32_t CMemoryElement::GetDrawable() const
{
    std::lock_guard lock(m_state);
    return m_drawable;
}

bool CMemoryElement::IsDisplayable() const
{
    constexpr uint32_t kShown = 1;
    std::lock_guard lock(m_state);
    // The lowest bit alone counts: the initial mode 3 is shown, a mode of 2 is not.
    return m_displayMode & kShown;
}

uint32_t CMemoryElement::GetKeyColor() const
{
    std::lock_guard lock(m_state);
    return m_keyColor;
}

DisplayRect CMemoryElement::GetDisplayRect() const
{
    std::lock_guard lock(m_state);
    return m_displayRect;
}

// Stays empty, and lets go of m_busy, if the memory is null, busy for over five seconds, locked by
// the application or freed.
ImageLock::ImageLock(std::shared_ptr<CMemoryElement> memory)
{
    if (!memory)
        return;
    // A function of the application may keep it, and wait for whoever waits here.
    constexpr std::chrono::seconds kPatience(5);
    std::unique_lock busy(memory->m_busy, kPatience);
    if (!busy)
        return;
    std::lock_guard state(memory->m_state);
    // The caller may have fetched its pointer before FreeMemory emptied the slot, so the flag has
    // to be checked here, with m_busy held.
    if (memory->m_userLocks != 0 || memory->m_isFreed)
        return;
    m_memory = std::move(memory);
    m_lock = std::move(busy);
}

// The destructor needs no such care: members end in reverse order, so m_lock unlocks before
// m_memory lets go.
ImageLock& ImageLock::operator=(ImageLock&& other) noexcept
{
    m_lock = std::move(other.m_lock); // first: the mutex may end with its memory
    m_memory = std::move(other.m_memory);
    return *this;
}

// ---- all memories

int CMemory::AllocateMemory(ImageMemoryDescriptor& memory)
{
    if (memory.size != sizeof memory || memory.memoryType > kLibraryMemory)
        return kInvalidParameter;
    memory.memoryId = 0;
    std::shared_ptr<CMemoryElement> element;
    try {
        // Allocated before m_mutex is taken, so that other threads can look up memories meanwhile.
        element = std::make_shared<CMemoryElement>(memory);
    } catch (const VYIErrorException& error) {
        return error.code;
    }

    std::unique_lock lock(m_mutex);
    // The lowest free slot is used again: after memory 2 of 3 is freed, the next one gets number
    // 2.
    auto slot = std::ranges::find(m_elements, nullptr);
    // Numbers stay below kDisplayMemoryId, 16383. With 16382 slots and none free, 16382 + 1
    // reaches it and the call fails.
    if (slot == m_elements.end() && m_elements.size() + 1 >= kDisplayMemoryId)
        return kOutOfMemory;
    if (slot == m_elements.end())
        slot = m_elements.insert(slot, nullptr);
    element->m_layout.memoryId = uint32_t(slot - m_elements.begin()) + 1;
    memory.memoryId = element->m_layout.memoryId;
    memory.address = element->m_layout.address;
    memory.pitch = element->m_layout.pitch;
    *slot = std::move(element);
    return kSuccess;
}

int CMemory::FreeMemory(uint32_t memoryId)
{
    std::shared_ptr<CMemoryElement> element = GetElement(memoryId);
    if (!element || memoryId == kDisplayMemoryId)
        return kInvalidMemoryId;
    // Waits for a writer to finish, and keeps new ones out until the slot is empty.
    ImageLock image(element);
    if (!image)
        return kImageLocked;
    {
        std::lock_guard state(element->m_state); // the capture thread may have chosen it already
        element->m_isFreed = true;
    }
    std::unique_lock lock(m_mutex);
    // Emptied, not erased, because the numbers of the memories behind it follow from their places.
    m_elements[memoryId - 1] = nullptr;
    return kSuccess;
}

void CMemory::SetDisplayMemory(std::shared_ptr<CMemoryElement> memory)
{
    if (memory)
        memory->m_layout.memoryId = kDisplayMemoryId;
    std::unique_lock lock(m_mutex);
    // The application still relies on this buffer, so it moves to the list that
    // UnlockFormerDisplay works through.
    if (m_display && m_display->IsLocked())
        m_lockedDisplays.push_back(std::move(m_display));
    m_display = std::move(memory);
}

int CMemory::LendDisplayMemory(ImageMemoryDescriptor& memory)
{
    std::unique_lock lock(m_mutex);
    // This second reference keeps the lent address valid after SetDisplayMemory has replaced the
    // memory.
    m_lentDisplay = m_display;
    if (!m_display)
        return kInvalidImageId;
    memory = m_display->GetDescriptor();
    return kSuccess;
}

std::shared_ptr<CMemoryElement> CMemory::GetElement(uint32_t memoryId) const
{
    std::shared_lock lock(m_mutex);
    if (memoryId == kDisplayMemoryId)
        return m_display;
    // Number 0 needs no test of its own: 0 - 1 wraps to 4294967295, which is beyond the list, and
    // gives null.
    return memoryId - 1 < m_elements.size() ? m_elements[memoryId - 1] : nullptr;
}

// Finds numbered memories by the start of their buffer; the display memory is not searched.
std::shared_ptr<CMemoryElement> CMemory::FindByAddress(const void* address) const
{
    std::shared_lock lock(m_mutex);
    auto found = std::ranges::find_if(
        m_elements, [&](const auto& element) { return element && element->GetAddress() == address; });
    return found == m_elements.end() ? nullptr : *found;
}

int CMemory::GetDescriptor(uint32_t memoryId, ImageMemoryDescriptor& memory) const
{
    std::shared_ptr<CMemoryElement> element = GetElement(memoryId);
    if (!element)
        return kInvalidImageId;
    memory = element->GetDescriptor();
    return kSuccess;
}

int CMemory::LockImage(uint32_t memoryId)
{
    std::shared_ptr<CMemoryElement> element = GetElement(memoryId);
    if (!element)
        return kInvalidImageId;
    // Held just while the count goes up. From then on the count itself makes an ImageLock fail, so
    // the application need not keep a mutex.
    std::unique_lock busy(element->m_busy, std::try_to_lock);
    if (!busy)
        return kImageLocked;
    std::lock_guard lock(element->m_state);
    ++element->m_userLocks;
    return kSuccess;
}

int CMemory::UnlockImage(uint32_t memoryId)
{
    std::shared_ptr<CMemoryElement> element = GetElement(memoryId);
    // If the present display memory has no lock, the call can only be meant for one that was
    // replaced while locked.
    if (memoryId == kDisplayMemoryId && !(element && element->IsLocked()))
        return UnlockFormerDisplay();
    if (!element)
        return kInvalidImageId;
    element->Unlock();
    return kSuccess;
}

int CMemory::UnlockFormerDisplay()
{
    std::unique_lock lock(m_mutex);
    if (m_lockedDisplays.empty())
        return m_display ? kSuccess : kInvalidImageId;
    // The one replaced last comes first. It leaves the list, and may end, when its count reaches
    // 0.
    m_lockedDisplays.back()->Unlock();
    if (!m_lockedDisplays.back()->IsLocked())
        m_lockedDisplays.pop_back();
    return kSuccess;
}

int CMemory::UnlockAllImages()
{
    std::shared_lock lock(m_mutex);
    // The display memories are not in this list and keep their locks.
    for (const auto& element : m_elements) {
        if (element)
            element->Unlock();
    }
    return kSuccess;
}

bool CMemory::IsFree(uint32_t memoryId) const
{
    const std::shared_ptr<CMemoryElement> element = GetElement(memoryId);
    return element && !element->IsLocked();
}

ImageLock CMemory::AcquireImage(uint32_t memoryId)
{
    return ImageLock(GetElement(memoryId));
}

std::unique_ptr<CMemoryElement> CMemory::CopyImage(uint32_t memoryId) const
{
    constexpr std::chrono::seconds kPatience(2);
    const std::shared_ptr<CMemoryElement> memory = GetElement(memoryId);
    Require(memory != nullptr, kInvalidMemoryId);
    // Only m_busy matters here: a lock of the application forbids writing, and a copy just reads.
    const std::unique_lock busy(memory->m_busy, kPatience);
    Require(busy.owns_lock(), kImageLocked);
    return memory->Copy();
}

// ---- the sequence

int CSequence::AddImage(uint32_t memoryId)
{
    std::lock_guard lock(m_mutex);
    // Clear takes m_mutex a second time, which works because the mutex is recursive.
    if (m_clearFirst) {
        Clear();
        m_clearFirst = false;
    }
    if (!m_memory.GetElement(memoryId))
        return kInvalidImageId;
    m_images.push_back(memoryId);
    return kSuccess;
}

int CSequence::CheckRemoval(uint32_t memoryId) const
{
    if (m_images.empty())
        return kSequenceEmpty;
    if (!m_memory.GetElement(memoryId))
        return kInvalidImageId;
    // Tests by taking the write lock, which ends with this condition. It may wait up to five
    // seconds for a writer, and the memory is not held afterwards.
    if (!m_memory.AcquireImage(memoryId))
        return kImageLocked;
    return Contains(memoryId) ? kSuccess : kInvalidChannelId;
}

int CSequence::RemoveImage(uint32_t memoryId)
{
    std::lock_guard lock(m_mutex);
    const int code = CheckRemoval(memoryId);
    if (code == kSuccess)
        std::erase(m_images, memoryId);
    return code;
}

int CSequence::Clear()
{
    std::lock_guard lock(m_mutex);
    // All are checked before one is removed, so a locked memory leaves the sequence whole. An
    // empty sequence skips the loop and succeeds, unlike in RemoveImage.
    for (uint32_t image : m_images)
        if (int code = CheckRemoval(image))
            return code;
    m_images.clear();
    return kSuccess;
}

void CSequence::StartAnewWithNextAdd()
{
    std::lock_guard lock(m_mutex);
    // The present images stay in the sequence until AddImage is called.
    m_clearFirst = true;
}

uint32_t CSequence::GetLength() const
{
    std::lock_guard lock(m_mutex);
    return uint32_t(m_images.size());
}

int CSequence::GetImageAt(uint32_t index, uint32_t* memoryId) const
{
    std::lock_guard lock(m_mutex);
    *memoryId = index < m_images.size() ? m_images[index] : 0;
    // No memory has number 0, so it stands for an index past the end.
    return *memoryId != 0 ? kSuccess : kInvalidParameter;
}

int CSequence::GetSequencePosition(uint32_t memoryId, uint32_t* index) const
{
    std::lock_guard lock(m_mutex);
    if (m_images.empty())
        return kSequenceEmpty;
    if (!m_memory.GetElement(memoryId))
        return kInvalidImageId;
    // Gives the first place of a memory that stands there more than once.
    auto found = std::ranges::find(m_images, memoryId);
    if (found == m_images.end())
        return kInvalidChannelId;
    *index = uint32_t(found - m_images.begin());
    return kSuccess;
}

bool CSequence::Contains(uint32_t memoryId) const
{
    std::lock_guard lock(m_mutex);
    return std::ranges::find(m_images, memoryId) != m_images.end();
}
