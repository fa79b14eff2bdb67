// Image memories to files and back.
#include "api/active_image.h"
#include "api/command.h"
#include "api/frame.h"
#include "base/errors.h"
#include "base/file_bytes.h"
#include "core/long_work.h"
#include "device/board.h"
#include "device/capture/engine.h"
#include "device/device.h"
#include "img/memory_format.h"
#include "img/pixel_types.h"
#include "pictures/image_file.h"
#include "pictures/image_memory.h"
#include "platform/dialogs.h"
#include "platform/system.h"

#include <vyra/vyra.h>

#include <cstring>
#include <filesystem>
#include <optional>
#include <utility>

namespace {

using Path = std::filesystem::path;

constexpr int32_t kStandardQuality = -1;

// Empty: the user is asked.
Path FromName(const char* name)
{
    // Null and an empty string mean the same, so the later steps need only ask whether the path is
    // empty.
    return name && *name ? WholePath(name) : Path();
}

void CheckType(int32_t type)
{
    if (type < VY_FILE_BMP || type > VY_FILE_RAW || type == 3) // which is none
        throw VYIErrorException(kInvalidParameter);
}

bool HasQuality(int32_t type)
{
    return type == VY_FILE_JPEG || type == VY_FILE_PNG;
}

// Zero takes the place of a quality that doesn't apply: JPEG with 80 keeps 80, JPEG with -1 gives
// 0, and BMP with 80 gives 0.
int32_t QualityFor(int32_t type, int32_t quality)
{
    return HasQuality(type) && quality != kStandardQuality ? quality : 0;
}

// Address and id must belong to the same memory. An unknown address is kFailure, while the code
// for a wrong id is the caller's choice: vy_ImageFile wants kInvalidParameter, the older functions
// kFailure.
uint32_t FindMemory(CDevice& device, const char* address, int32_t id, int codeForOther)
{
    const auto memory = device.memory.FindByAddress(address);
    if (!memory)
        throw VYIErrorException(kFailure);
    if (memory->GetMemoryId() != uint32_t(id))
        throw VYIErrorException(codeForOther);
    return memory->GetMemoryId();
}

// What a file is made of.
struct Picture
{
    std::unique_ptr<CMemoryElement> image; // a copy
    Path name;                             // empty: the user is asked
    ImageFileType type;
    int32_t quality;
    uint32_t window;
};

// Everything that writing the file needs is gathered here, pixels included, so that SavePicture
// can go on without the camera. Types from the application must have passed CheckType, because the
// cast doesn't test them.
Picture TakePicture(CDevice& device, uint32_t id, Path name, int32_t type, int32_t quality)
{
    const SettingsLock::Loan loan(device.controls.settingsLock); // the memory may just be filled
    return {device.memory.CopyImage(id), std::move(name), ImageFileType(type), QualityFor(type, quality),
            device.capture.GetDisplayWindow()};
}

// Compressing and writing take long, so others have the camera meanwhile: their images would be lost.
int32_t SavePicture(const char* function, uint32_t camera, auto take)
{
    const platform::Uncancelled thisCall;
    if (GetLibrary().CheckCameraHandle(camera) != kSuccess)
        return RefuseHandle(function);
    const LongWork work;
    std::optional<ImageFileType> chosenType;
    const int code = Guarded([&] {
        // The lock on the camera is a temporary and ends with this statement. The picture is a
        // copy, so the long work below doesn't need it.
        Picture picture = take(*LockedCamera(camera));
        // Has to be asked before SaveImageFile, which is given the name and the type to work on.
        // The type is remembered only if the user was asked and the file was written.
        const bool isUserAsked = picture.name.empty();
        Check(SaveImageFile(*picture.image, picture.type, picture.name, picture.window, picture.quality));
        if (isUserAsked)
            chosenType = picture.type;
    });
    // A success with a given name leaves nothing to do in the camera, so it isn't locked again. A
    // failure goes on, to be recorded by FinishCall, and so does a type the user has chosen.
    if (code == kSuccess && !chosenType)
        return ReportResult(function, code);
    std::shared_ptr<CDevice> device;
    // The camera was unlocked during the writing and may be gone. The result of the writing is
    // then still reported, only without a camera to keep it in.
    if (BeginCall(camera, &device) != kSuccess) // closed in the meantime
        return ReportResult(function, code);
    if (chosenType)
        device->memory.SetLastFileType(*chosenType);
    return FinishCall(function, camera, std::move(device), code);
}

// A memory in which the camera left a compressed frame takes pixels again once the camera sends them, too.
void ForgetCompressedFrame(CMemoryElement& memory, uint32_t colorMode)
{
    uint8_t bytes = 0;
    const bool isCompressed = memory.GetPixelFormat() == kJpegFormat && colorMode != VY_CM_JPEG;
    // The pixel size must match: a memory of 8 bits is changed for a mode of 1 byte, as 1 * 8 = 8,
    // but not for one of 3 bytes, which gives 24. The mask serves the lookup only; SetColorMode
    // gets the full mode.
    if (isCompressed && BytesPerPixelOfColorMode(colorMode & 0x7F, &bytes) &&
        memory.GetDescriptor().bitsPerPixel == bytes * 8)
        memory.SetColorMode(colorMode);
}

int Load(CDevice& device, uint32_t id, const Path& name)
{
    const std::shared_ptr<CMemoryElement> element = device.memory.GetElement(id);
    if (!element)
        return kInvalidMemoryId;
    // Held until the function returns, so that the memory isn't taken for another use while the
    // file is read into it. A missing memory has been reported before, with a code of its own.
    const ImageLock memory = device.memory.AcquireImage(id);
    if (!memory)
        return kImageLocked;
    // Must come before the loading, so that the file meets a memory that holds pixels again.
    ForgetCompressedFrame(*element, device.link.colorMode);
    return device.memory.LoadImageFile(id, name, device.capture.GetDisplayWindow());
}

// A memory of the file's size and format, filled; no memory is left when that fails.
int LoadIntoNew(CDevice& device, const Path& name, ImageFileType type, char** memory, int32_t* id)
{
    ImageMemoryDescriptor wanted;
    // A file that can't be described ends the call here, before a memory exists. The application's
    // two pointers are then left unwritten; they get null and -1 only when the reading itself
    // fails.
    Check(CodeOfImageFile(ImageFileGetDescriptor(type, name, &wanted)));
    wanted.memoryType = kLibraryMemory;
    // Fills in the id and the address in the same descriptor, and the lines below rely on both.
    Check(device.memory.AllocateMemory(wanted));
    CMemoryElement& image = *device.memory.GetElement(wanted.memoryId);
    const int code = CodeOfImageFile(ImageFileRead(DetectImageFileType(name), image, name));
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
    // The filters' order matters: a list for bitmaps only is simply the first entry, and LoadFile
    // takes the chosen filter as the file type.
    return platform::AskFile(platform::Purpose::Open, std::span(filters).first(bitmapsOnly ? 1 : 3), 0, "bmp",
                             0);
}

Picture PictureFor(CDevice& device, VY_IMAGE_FILE& record)
{
    // Both pointers are needed to name a memory. With only one of them the active image is taken,
    // without an error.
    const uint32_t id = record.memory && record.id
                            ? FindMemory(device, *record.memory, *record.id, kInvalidParameter)
                            : ActiveImage(device);
    CheckType(int32_t(record.type));
    if (!HasQuality(int32_t(record.type)))
        record.quality = 0;
    Path name = record.name ? platform::ToPath(record.name) : Path();
    if (!name.empty()) {
        name = std::filesystem::absolute(name);
        // The folder must exist already; the file itself needn't, since it is about to be written.
        Require(std::filesystem::exists(name.parent_path()), kNoSuchPath);
    }
    return TakePicture(device, id, std::move(name), int32_t(record.type), int32_t(record.quality));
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
    // With both pointers the file gets a new memory, whose address and id go back through them.
    // Otherwise it is read into the active image.
    if (record.memory && record.id)
        return LoadIntoNew(device, name, ImageFileType(record.type), record.memory, record.id);
    return Load(device, ActiveImage(device), name);
}

}

uint32_t ActiveImage(CDevice& device)
{
    ActiveImageState state;
    Check(device.capture.GetActiveImageState(state));
    // The last image goes first, then the next one, and then the first of the sequence. If there
    // is none, the id stays 0, and it is for the caller to find no memory for it.
    uint32_t id = state.lastImage ? state.lastImage : state.nextImage;
    if (id == 0)
        device.sequence.GetImageAt(0, &id);
    return id;
}

int32_t vy_ImageFile(uint32_t camera, uint32_t command, void* parameter, uint32_t size)
{
    const CommandBuffer buffer{parameter, size};
    // Works on a copy and writes it back before the code is checked, so changes to the record
    // reach the application even when the work fails. If In refuses the parameter, nothing is
    // written.
    const auto withRecord = [&](auto work) {
        auto record = buffer.In<VY_IMAGE_FILE>();
        const int code = Guarded([&] { work(record); });
        std::memcpy(parameter, &record, sizeof record);
        Check(code);
    };
    // Saving stays outside Call because SavePicture locks and finishes by itself; inside Call the
    // camera would be held during the writing.
    if (command == VY_IMAGE_FILE_SAVE)
        return SavePicture("vy_ImageFile", camera, [&](CDevice& device) {
            Picture picture;
            withRecord([&](VY_IMAGE_FILE& record) { picture = PictureFor(device, record); });
            return picture;
        });
    return Call("vy_ImageFile", camera, [&](CDevice& device) -> Answer {
        Require(command == VY_IMAGE_FILE_LOAD, kNotSupported);
        withRecord([&](VY_IMAGE_FILE& record) { Check(LoadFile(device, record)); });
        return kSuccess;
    });
}

int32_t vy_SaveImage(uint32_t camera, const char* file)
{
    return SavePicture("vy_SaveImage", camera, [&](CDevice& device) {
        // The type is the one SavePicture stored when the user last chose one in the dialog, so it
        // carries over from one call to the next.
        return TakePicture(device, ActiveImage(device), FromName(file),
                           int32_t(device.memory.GetLastFileType()), 0);
    });
}

int32_t vy_SaveImageEx(uint32_t camera, const char* file, int32_t type, int32_t quality)
{
    return SavePicture("vy_SaveImageEx", camera, [&](CDevice& device) {
        CheckType(type);
        return TakePicture(device, ActiveImage(device), FromName(file), type, quality);
    });
}

int32_t vy_SaveImageMem(uint32_t camera, const char* file, char* memory, int32_t id)
{
    return SavePicture("vy_SaveImageMem", camera, [&](CDevice& device) {
        return TakePicture(device, FindMemory(device, memory, id, kFailure), FromName(file), VY_FILE_BMP, 0);
    });
}

int32_t vy_SaveImageMemEx(uint32_t camera, const char* file, char* memory, int32_t id, int32_t type,
                          int32_t quality)
{
    return SavePicture("vy_SaveImageMemEx", camera, [&](CDevice& device) {
        CheckType(type);
        return TakePicture(device, FindMemory(device, memory, id, kFailure), FromName(file), type, quality);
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
        // The new memory could be neither used nor freed by the application without its address
        // and id, so both pointers are demanded before the user is asked for a file.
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
