// The image memories of a camera, the sequence that live images fill in turn, and who may touch them when.
#pragma once

#include "img/image_descriptor.h"
#include "img/memory_format.h"
#include "oslib/fair_mutex.h"
#include "platform/large_buffer.h"

#include <cstdint>
#include <filesystem>
#include <memory>
#include <mutex>
#include <optional>
#include <shared_mutex>
#include <vector>

// Where the mosaic of a raw image has its first red sample: column and line 0 or 1.
struct FirstRed
{
    uint8_t x = 0, y = 0;
};

struct DisplayRect
{
    int32_t x = 0, y = 0, width = 0, height = 0;
};

// One image memory: buffer, geometry, how it is shown, and the image last stored in it.
class CMemoryElement
{
public:
    // Allocates the buffer unless the memory is the application's. Throws VYIErrorException.
    explicit CMemoryElement(const ImageMemoryDescriptor& wanted);

    uint32_t GetMemoryId() const { return m_layout.memoryId; }
    uint32_t GetMemoryType() const { return m_layout.memoryType; }
    uint8_t* GetAddress() const { return m_layout.address; }
    int32_t GetWidth() const { return m_layout.width; }
    int32_t GetHeight() const { return m_layout.height; }
    int32_t GetBitsPerPixel() const { return m_layout.bitsPerPixel; }
    uint32_t GetPitch() const { return m_layout.pitch; }
    size_t GetSizeInBytes() const { return m_size; }
    uint32_t GetPixelFormat() const;
    ImageMemoryDescriptor GetDescriptor() const;
    std::unique_ptr<CMemoryElement> Copy() const;
    // As it is to be read: 15 bits per pixel where a memory of 16 holds 5 for each colour.
    ImageMemoryDescriptor GetPicture() const;

    ImageInformation GetInformation() const;
    void SetInformation(const ImageInformation& information);
    bool SetColorMode(uint32_t colorMode); // how the stored image is to be read; false: unknown mode
    uint32_t GetColorMode() const;
    void SetFirstRed(std::optional<FirstRed> site); // none: it holds no raw image of a camera
    std::optional<FirstRed> GetFirstRed() const;

    // Where and how it is shown. The display code reads these while it draws.
    void SetDisplayWindow(uint32_t window, uint32_t mode);
    void SetTargetDrawable(uint32_t drawable); // a window or pixmap to draw into
    int SetDisplayRect(const DisplayRect& rect);
    void SetDisplayMode(uint32_t mode);
    void SetKeyColor(uint32_t color); // 0x00BBGGRR
    uint32_t GetWindow() const;       // 0: none, or it is gone
    uint32_t GetDrawable() const;
    bool IsDisplayable() const;
    uint32_t GetKeyColor() const;
    DisplayRect GetDisplayRect() const;

private:
    friend class CMemory;
    friend class ImageLock;

    bool IsLocked() const; // by the application
    void Unlock();

    ImageMemoryDescriptor m_layout; // without information
    size_t m_size = 0;
    platform::LargeBuffer m_buffer; // null: the application's memory

    oslib::FairMutex m_busy;    // held while the image is written, copied, read from a file or freed
    mutable std::mutex m_state; // guards all below
    uint32_t m_userLocks = 0;
    bool m_isFreed = false; // the application may have given its buffer to somebody else
    uint32_t m_pixelFormat = 0;
    uint32_t m_colorMode = 0;
    std::optional<FirstRed> m_firstRed;
    ImageInformation m_information;
    uint32_t m_window = 0, m_drawable = 0;
    uint32_t m_displayMode = 3;
    uint32_t m_keyColor = 0xFFFFFFFF; // none
    DisplayRect m_displayRect;
};

// The right to write into an image memory, which stays alive meanwhile. Empty when others keep it.
class ImageLock
{
public:
    ImageLock() = default;
    explicit ImageLock(std::shared_ptr<CMemoryElement> memory); // waits for others that write
    ImageLock(ImageLock&&) = default;
    ImageLock& operator=(ImageLock&& other) noexcept;

    explicit operator bool() const { return m_memory != nullptr; }
    CMemoryElement* operator->() const { return m_memory.get(); }
    CMemoryElement& operator*() const { return *m_memory; }

private:
    std::shared_ptr<CMemoryElement> m_memory;
    std::unique_lock<oslib::FairMutex> m_lock;
};

enum class ImageFileType : int32_t; // pictures/image_file.h

// All image memories of a camera, numbered from 1. These are the numbers that the application knows.
class CMemory
{
public:
    // What the library's displays show lies in a memory of its own, beside the application's.
    static constexpr uint32_t kDisplayMemoryId = 0x3FFF;

    // Takes kind, size, bits and, for the application's memory, address and pitch; fills in number, address
    // and pitch. The memory is cleared.
    int AllocateMemory(ImageMemoryDescriptor& memory);
    int FreeMemory(uint32_t memoryId); // 119 while the application has it locked
    // Null: none. The application may have the former one's address: then that memory stays until it is
    // unlocked, or until the application asks for the address again.
    void SetDisplayMemory(std::shared_ptr<CMemoryElement> memory);
    int LendDisplayMemory(ImageMemoryDescriptor& memory);

    std::shared_ptr<CMemoryElement> GetElement(uint32_t memoryId) const; // null: no such memory
    std::shared_ptr<CMemoryElement> FindByAddress(const void* address) const;
    int GetDescriptor(uint32_t memoryId, ImageMemoryDescriptor& memory) const;

    // The application's claim on an image: nothing overwrites it until it is unlocked as often as locked.
    int LockImage(uint32_t memoryId); // 119 while it is being written
    int UnlockImage(uint32_t memoryId);
    int UnlockAllImages();                // each once
    bool IsFree(uint32_t memoryId) const; // the application has no claim on it
    ImageLock AcquireImage(uint32_t memoryId);

    // The image as one moment has it: waits for a memory that is just being written. Throws
    // VYIErrorException, kImageLocked when that takes long: a callback may be waiting for whoever waits here.
    std::unique_ptr<CMemoryElement> CopyImage(uint32_t memoryId) const;

    // An empty name asks the user. Owner is the window that the question belongs to.
    int LoadImageFile(uint32_t memoryId, std::filesystem::path name, uint32_t owner);
    void SetLastFileType(ImageFileType type) { m_lastFileType = type; } // that the user chose when asked
    ImageFileType GetLastFileType() const { return m_lastFileType; }

private:
    int UnlockFormerDisplay();

    mutable std::shared_mutex m_mutex;
    std::vector<std::shared_ptr<CMemoryElement>> m_elements; // by number - 1; null: free
    std::shared_ptr<CMemoryElement> m_display, m_lentDisplay;
    std::vector<std::shared_ptr<CMemoryElement>> m_lockedDisplays; // that were replaced meanwhile
    ImageFileType m_lastFileType{};                                // BMP
};

// An empty name asks the user, who may choose another type.
int SaveImageFile(CMemoryElement& image, ImageFileType& type, std::filesystem::path name, uint32_t owner,
                  int32_t quality);

// The memories that live images go to, in order. A memory may stand there more than once.
class CSequence
{
public:
    explicit CSequence(CMemory& memory) : m_memory(memory) {}

    int AddImage(uint32_t memoryId);
    // Both answer kImageLocked, and remove nothing, while the application has one of them locked.
    int RemoveImage(uint32_t memoryId); // every place it has
    int Clear();
    void StartAnewWithNextAdd(); // the next added memory replaces all

    uint32_t GetLength() const;
    int GetImageAt(uint32_t index, uint32_t* memoryId) const;
    int GetSequencePosition(uint32_t memoryId, uint32_t* index) const;
    bool Contains(uint32_t memoryId) const;

private:
    int CheckRemoval(uint32_t memoryId) const;

    CMemory& m_memory;
    mutable std::recursive_mutex m_mutex;
    std::vector<uint32_t> m_images;
    bool m_clearFirst = true;
};
