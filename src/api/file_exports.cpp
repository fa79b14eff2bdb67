// Image memories to files and back.
#include "api/active_image.h"
#include "api/command.h"
#include "api/frame.h"
#include "base/errors.h"
#include "device/board.h"
#include "device/capture/engine.h"
#include "device/device.h"
#include "device/memory/images.h"
#include "files/image_file.h"
#include "platform/dialogs.h"
#include "platform/system.h"

#include <vyra/vyra.h>

#include <cstring>
#include <filesystem>

namespace {

using Path = std::filesystem::path;

constexpr int32_t kStandardQuality = -1;

// Empty: the user is asked.
Path FromName(const char* name)
{
    constexpr size_t kLongestName = 259;
    if (!name || !*name)
        return {};
    std::error_code error;
    const Path whole = std::filesystem::absolute(name, error);
    Require(!error && std::strlen(name) <= kLongestName && whole.native().size() <= kLongestName);
    return whole;
}

void CheckType(int32_t type)
{
    if (type < VY_FILE_BMP || type > VY_FILE_RAW || type == 3)
        throw VYIErrorException(kInvalidParameter);
}

bool HasQuality(int32_t type)
{
    return type == VY_FILE_JPEG || type == VY_FILE_PNG;
}

int32_t QualityFor(int32_t type, int32_t quality)
{
    return HasQuality(type) && quality != kStandardQuality ? quality : 0;
}

uint32_t FindMemory(CDevice& device, const char* address, int32_t id, int codeForOther)
{
    const auto memory = device.memory.FindByAddress(address);
    if (!memory)
        throw VYIErrorException(kFailure);
    if (memory->GetMemoryId() != uint32_t(id))
        throw VYIErrorException(codeForOther);
    return memory->GetMemoryId();
}

// Keeps new images out while a memory is saved.
class KeptImage
{
public:
    KeptImage(CMemory& memory, uint32_t id) : m_memory(memory), m_id(id) { Check(memory.LockImage(id)); }
    ~KeptImage() { m_memory.UnlockImage(m_id); }
    KeptImage(const KeptImage&) = delete;

private:
    CMemory& m_memory;
    uint32_t m_id;
};

int Save(CDevice& device, uint32_t id, const Path& name, int32_t type, int32_t quality)
{
    const SettingsLock::Loan loan(device.board.settingsLock);
    return device.memory.SaveImageFile(id, ImageFileType(type), name, device.capture.GetDisplayWindow(),
                                       QualityFor(type, quality));
}

int Load(CDevice& device, uint32_t id, const Path& name)
{
    if (!device.memory.GetElement(id))
        return kInvalidMemoryId;
    const ImageLock memory = device.memory.AcquireImage(id);
    return memory ? device.memory.LoadImageFile(id, name, device.capture.GetDisplayWindow()) : kImageLocked;
}

// A memory of the file's size and format, filled; no memory is left when that fails.
int LoadIntoNew(CDevice& device, const Path& name, ImageFileType type, char** memory, int32_t* id)
{
    ImageMemoryDescriptor wanted;
    if (const NtStatus status = ImageFileGetDescriptor(type, name, &wanted))
        return status == kStatusRefused ? kInvalidBitmap : NtStatusToErrorCode(status);
    wanted.memoryType = kLibraryMemory;
    Check(device.memory.AllocateMemory(wanted));
    const int code = Load(device, wanted.memoryId, name);
    if (code != kSuccess)
        device.memory.FreeMemory(wanted.memoryId);
    *memory = code == kSuccess ? reinterpret_cast<char*>(wanted.address) : nullptr;
    *id = code == kSuccess ? int32_t(wanted.memoryId) : -1;
    return code;
}

std::optional<platform::Choice> AskForFile(bool bitmapsOnly)
{
    const platform::Filter filters[] = {
        {"Bitmap Format (*.BMP)", "*.bmp"},
        {"JPEG Format (*.JPG)", "*.jpg"},
        {"PNG Format (*.PNG)", "*.png"},
    };
    return platform::AskFile(platform::Purpose::Open, std::span(filters).first(bitmapsOnly ? 1 : 3), 0, "bmp",
                             0);
}

int SaveFile(CDevice& device, VY_IMAGE_FILE& record)
{
    const uint32_t id = record.memory && record.id
                            ? FindMemory(device, *record.memory, *record.id, kInvalidParameter)
                            : ActiveImage(device);
    CheckType(int32_t(record.type));
    if (!HasQuality(int32_t(record.type)))
        record.quality = 0;
    const KeptImage kept(device.memory, id);
    Path name = record.name ? platform::ToPath(record.name) : Path();
    if (!name.empty()) {
        name = std::filesystem::absolute(name);
        if (!std::filesystem::exists(name.parent_path()))
            return kNoSuchPath;
    }
    return Save(device, id, name, int32_t(record.type), int32_t(record.quality));
}

int LoadFile(CDevice& device, VY_IMAGE_FILE& record)
{
    Path name = record.name ? platform::ToPath(record.name) : Path();
    if (name.empty()) {
        const auto choice = AskForFile(false);
        if (!choice)
            return kFailure;
        name = choice->path;
        record.type = uint32_t(choice->filter);
    }
    name = std::filesystem::absolute(name);
    if (!std::filesystem::exists(name))
        return kNoSuchPath;
    if (record.memory && record.id)
        return LoadIntoNew(device, name, ImageFileType(record.type), record.memory, record.id);
    return Load(device, ActiveImage(device), name);
}

}

uint32_t ActiveImage(CDevice& device)
{
    ActiveImageState state;
    Check(device.capture.GetActiveImageState(state));
    uint32_t id = state.lastImage ? state.lastImage : state.nextImage;
    if (id == 0)
        device.sequence.GetImageAt(0, &id);
    return id;
}

int32_t vy_ImageFile(uint32_t camera, uint32_t command, void* parameter, uint32_t size)
{
    return Call("vy_ImageFile", camera, [&](CDevice& device) -> Answer {
        if (command != VY_IMAGE_FILE_LOAD && command != VY_IMAGE_FILE_SAVE)
            return kNotSupported;
        auto record = CommandBuffer{parameter, size}.In<VY_IMAGE_FILE>();
        const int code = Guarded([&] {
            Check(command == VY_IMAGE_FILE_LOAD ? LoadFile(device, record) : SaveFile(device, record));
        });
        std::memcpy(parameter, &record, sizeof record);
        return code;
    });
}

int32_t vy_SaveImage(uint32_t camera, const char* file)
{
    return Call("vy_SaveImage", camera, [&](CDevice& device) -> Answer {
        const uint32_t id = ActiveImage(device);
        const KeptImage kept(device.memory, id);
        return Save(device, id, FromName(file), int32_t(device.memory.GetLastFileType()), 0);
    });
}

int32_t vy_SaveImageEx(uint32_t camera, const char* file, int32_t type, int32_t quality)
{
    return Call("vy_SaveImageEx", camera, [&](CDevice& device) -> Answer {
        CheckType(type);
        return Save(device, ActiveImage(device), FromName(file), type, quality);
    });
}

int32_t vy_SaveImageMem(uint32_t camera, const char* file, char* memory, int32_t id)
{
    return Call("vy_SaveImageMem", camera, [&](CDevice& device) -> Answer {
        const KeptImage kept(device.memory, FindMemory(device, memory, id, kFailure));
        return Save(device, id, FromName(file), VY_FILE_BMP, 0);
    });
}

int32_t vy_SaveImageMemEx(uint32_t camera, const char* file, char* memory, int32_t id, int32_t type,
                          int32_t quality)
{
    return Call("vy_SaveImageMemEx", camera, [&](CDevice& device) -> Answer {
        CheckType(type);
        return Save(device, FindMemory(device, memory, id, kFailure), FromName(file), type, quality);
    });
}

int32_t vy_LoadImage(uint32_t camera, const char* file)
{
    return Call("vy_LoadImage", camera,
                [&](CDevice& device) -> Answer { return Load(device, ActiveImage(device), FromName(file)); });
}

int32_t vy_LoadImageMem(uint32_t camera, const char* file, char** memory, int32_t* id)
{
    return Call("vy_LoadImageMem", camera, [&](CDevice& device) -> Answer {
        if (!memory || !id)
            return kInvalidParameter;
        Path name = FromName(file);
        if (name.empty()) {
            const auto choice = AskForFile(true);
            if (!choice)
                return kFailure;
            name = choice->path;
        }
        return LoadIntoNew(device, name, ImageFileType::Bmp, memory, id);
    });
}
