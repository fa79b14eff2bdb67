// Image memories, the sequence that live images fill in turn, and what is known of each image.
#include "api/command.h"
#include "api/frame.h"
#include "base/errors.h"
#include "device/capture/engine.h"
#include "device/device.h"
#include "display/display.h"
#include "pictures/image_memory.h"
#include "platform/system.h"

#include <vyra/vyra.h>

#include <algorithm>
#include <cstddef>
#include <cstring>

namespace {

uint8_t* Bytes(char* memory)
{
    return reinterpret_cast<uint8_t*>(memory);
}

char* Chars(uint8_t* memory)
{
    return reinterpret_cast<char*>(memory);
}

// The number and the address that the application names have to belong together.
std::shared_ptr<CMemoryElement> FindMemory(CDevice& device, const char* address, int32_t id)
{
    // An unknown address and a number that belongs to another memory end in the same kFailure. The
    // functions that pause live call this first, so a wrong pair is turned down before anything
    // has been paused or changed.
    std::shared_ptr<CMemoryElement> memory = device.memory.FindByAddress(address);
    if (!memory || memory->GetMemoryId() != uint32_t(id))
        throw VYIErrorException(kFailure);
    return memory;
}

// Number 0 stands for the first memory of the sequence.
int Find(CDevice& device, uint32_t id, ImageMemoryDescriptor& memory)
{
    // Places count from 0 here. The number found replaces the local id only, and when there is no
    // such place the code goes back with the descriptor as the caller left it.
    if (id == 0)
        if (int code = device.sequence.GetImageAt(0, &id))
            return code;
    return device.memory.GetDescriptor(id, memory);
}

// Find for callers that have no use for a partial answer: a failure goes to Check instead of
// coming back as a code.
ImageMemoryDescriptor Describe(CDevice& device, uint32_t id)
{
    ImageMemoryDescriptor memory;
    Check(Find(device, id, memory));
    return memory;
}

// The descriptor carries data both ways. Callers set the memory type, or the address and pitch,
// beforehand; after AllocateMemory it holds the new number and, for library memory, the address.
// The application's id is written on success only.
int Allocate(CDevice& device, ImageMemoryDescriptor& memory, int32_t width, int32_t height, int32_t bits,
             int32_t* id)
{
    memory.width = width;
    memory.height = height;
    memory.bitsPerPixel = bits;
    const int code = device.memory.AllocateMemory(memory);
    if (code == kSuccess)
        *id = int32_t(memory.memoryId);
    return code;
}

int CopyLines(CDevice& device, const char* source, int32_t id, int32_t lines, char* destination)
{
    const ImageMemoryDescriptor memory = FindMemory(device, source, id)->GetDescriptor();
    // The order of these tests matters: no lines is a success even with a null destination, while
    // a negative count is refused whatever the destination is.
    if (lines < 0)
        return kInvalidParameter;
    if (lines == 0)
        return kSuccess;
    if (!destination)
        return kInvalidParameter;
    // Adding 1 before the division lets 15 bits count as two bytes: 16 / 8 = 2. The usual depths
    // keep their size, as 8 bits give 9 / 8 = 1 and 24 bits give 25 / 8 = 3.
    const size_t lineBytes = size_t(memory.width) * ((memory.bitsPerPixel + 1) / 8);
    for (int32_t line = 0; line < std::min(lines, memory.height); ++line)
        std::memcpy(destination + line * lineBytes, memory.address + size_t(line) * memory.pitch, lineBytes);
    return kSuccess;
}

// Address first, else number: the id of the memory, or its place in the sequence from 1.
uint32_t FindInSequence(CDevice& device, int32_t number, const char* address)
{
    // Without an address, -1 is refused even before the length is looked at; other numbers below 1
    // are refused only once the sequence is known to have entries.
    if (!address && number == -1)
        throw VYIErrorException(kInvalidParameter);
    if (device.sequence.GetLength() == 0)
        throw VYIErrorException(kFailure);
    // An address makes the number irrelevant, and it need not belong to the sequence. An unknown
    // one becomes id 0, which LockImage or UnlockImage then has to answer.
    if (address) {
        auto memory = device.memory.FindByAddress(address);
        return memory ? memory->GetMemoryId() : 0;
    }
    if (number <= 0)
        throw VYIErrorException(kInvalidParameter);
    // With VY_SEQ_BUF_BY_ID the remaining bits are the id itself, and it has to be in the
    // sequence. Without it, 3 means the third entry, which GetImageAt counts as 2.
    uint32_t id = number & ~VY_SEQ_BUF_BY_ID;
    if (!(number & VY_SEQ_BUF_BY_ID))
        device.sequence.GetImageAt(number - 1, &id);
    else if (!device.sequence.Contains(id))
        throw VYIErrorException(kInvalidParameter);
    return id;
}

}

int32_t vy_AllocImageMem(uint32_t camera, int32_t width, int32_t height, int32_t bits, char** memory,
                         int32_t* id)
{
    return Call("vy_AllocImageMem", camera, [&](CDevice& device) -> Answer {
        LogNumbers({width, height, bits});
        // Both are needed before anything is allocated, because vy_FreeImageMem asks for the
        // address and the number together.
        if (!memory || !id)
            return kInvalidParameter;
        ImageMemoryDescriptor wanted;
        wanted.memoryType = kLibraryMemory;
        const int code = Allocate(device, wanted, width, height, bits, id);
        if (code == kSuccess)
            *memory = Chars(wanted.address);
        return code;
    });
}

int32_t vy_SetAllocatedImageMem(uint32_t camera, int32_t width, int32_t height, int32_t bits, char* memory,
                                int32_t* id)
{
    return Call("vy_SetAllocatedImageMem", camera, [&](CDevice& device) -> Answer {
        LogNumbers({width, height, bits});
        if (!id)
            return kInvalidParameter;
        ImageMemoryDescriptor wanted;
        wanted.bitsPerPixel = bits;
        wanted.address = Bytes(memory);
        // The lines of the application's own memory follow each other without padding, so the
        // pitch is derived from the width. The bits have to be in the descriptor before
        // BytesPerPixel is asked; Allocate sets them again to the same value.
        wanted.pitch = width * wanted.BytesPerPixel();
        return Allocate(device, wanted, width, height, bits, id);
    });
}

int32_t vy_FreeImageMem(uint32_t camera, char* memory, int32_t id)
{
    return Call("vy_FreeImageMem", camera, [&](CDevice& device) -> Answer {
        LogNumbers({id});
        FindMemory(device, memory, id);
        PausedLive live(&device);
        live.Pause();
        // Live is paused by now, and the memory has to be acquired before anything is taken apart.
        // If that fails, it stays allocated and keeps its place in the sequence.
        if (!device.memory.AcquireImage(id))
            return kImageLocked;
        // The sequence gives up the number before the memory goes, or it would still name a memory
        // that no longer exists. Capture is told of each change to the sequence in the same way
        // throughout these functions.
        if (device.sequence.Contains(id)) {
            Check(device.sequence.RemoveImage(id));
            device.capture.MarkSequenceChanged();
        }
        // The code is kept while the display finishes, so the application learns how the freeing
        // went.
        const int result = device.memory.FreeMemory(id);
        device.display.FinishDrawing();
        return result;
    });
}

int32_t vy_SetImageMem(uint32_t camera, char* memory, int32_t id)
{
    return Call("vy_SetImageMem", camera, [&](CDevice& device) -> Answer {
        LogAddress(reinterpret_cast<uintptr_t>(memory));
        LogNumbers({id});
        FindMemory(device, memory, id);
        PausedLive live(&device);
        live.Pause();
        // The chosen memory becomes the only one: if the old sequence can't be cleared, nothing is
        // added to it.
        Check(device.sequence.Clear());
        const int code = device.sequence.AddImage(id);
        device.capture.SetImageMemoryChanged(id);
        device.capture.MarkSequenceChanged();
        // This has to follow AddImage, as it concerns the next add: a later vy_AddToSequence
        // begins a sequence of its own instead of extending this one.
        device.sequence.StartAnewWithNextAdd();
        return code;
    });
}

int32_t vy_AddToSequence(uint32_t camera, char* memory, int32_t id)
{
    return Call("vy_AddToSequence", camera, [&](CDevice& device) -> Answer {
        // Only the low 14 bits are the number, for the lookup as well as for the add: 0x4005 means
        // memory 5. The other functions take the id whole.
        constexpr int32_t kNumberBits = 0x3FFF;
        FindMemory(device, memory, id & kNumberBits);
        PausedLive live(&device);
        live.Pause();
        const int code = device.sequence.AddImage(id & kNumberBits);
        device.capture.MarkSequenceChanged();
        return code;
    });
}

int32_t vy_ClearSequence(uint32_t camera)
{
    return Call("vy_ClearSequence", camera, [&](CDevice& device) -> Answer {
        uint32_t running = 0, live = 0;
        device.link.IsCapturing(&running);
        device.link.IsLiveEndless(&live); // also when they only go on later
        // Live is stopped here and not just paused, since the sequence that it would go on with is
        // about to be emptied.
        const int stopped = running || live ? device.link.StopLive(VY_STOP_NOW) : kSuccess;
        if (stopped != kSuccess && device.CheckPresence() == kSuccess) // one that is gone has ended them
            return stopped;
        const int code = device.sequence.Clear();
        device.capture.MarkSequenceChanged();
        return code;
    });
}

int32_t vy_GetActSeqBuf(uint32_t camera, int32_t* number, char** active, char** last)
{
    return Call("vy_GetActSeqBuf", camera, [&](CDevice& device) -> Answer {
        ActiveImageState state;
        Check(device.capture.GetActiveImageState(state));
        ImageMemoryDescriptor activeMemory{}, lastMemory{};
        // The code of this lookup is dropped: without an active memory the descriptor stays zeroed
        // and the application gets a null address. Only the lookup of the last image decides
        // whether the call fails.
        Find(device, state.nextImage, activeMemory);
        const int code = Find(device, state.lastImage, lastMemory);
        Store(active, Chars(activeMemory.address));
        Store(last, Chars(lastMemory.address));
        // Both addresses have been stored by now, even if the last image wasn't found or the
        // application wants no number.
        if (!number || code != kSuccess)
            return code;

        // The number is both question and answer, so the flags have to be read before it is
        // overwritten. A flag counts as asked only when all of its bits are set.
        const int32_t mode = *number;
        auto asked = [&](int32_t bits) { return (mode & bits) == bits; };
        *number = active && activeMemory.address ? int32_t(activeMemory.memoryId) : 0;
        // Later answers replace earlier ones: the id or 0, then the place from 1, then the ids
        // asked for by flags, the last image winning. Active memory 7 in the third place gives 3,
        // or 7 with VY_SEQ_BUF_ACTIVE_ID.
        uint32_t position = 0;
        const int positionCode = device.sequence.GetSequencePosition(activeMemory.memoryId, &position);
        if (positionCode == kSuccess)
            *number = int32_t(position) + 1;
        if (asked(VY_SEQ_BUF_ACTIVE_ID))
            *number = int32_t(activeMemory.memoryId);
        if (asked(VY_SEQ_BUF_LAST_ID))
            *number = int32_t(lastMemory.memoryId);
        // If the last image is to be locked, the result of locking is the answer and a failed
        // search for the position goes unmentioned. Otherwise an active memory outside the
        // sequence ends in that search's code, though the values are already stored.
        return asked(VY_SEQ_BUF_LOCK_LAST) ? device.memory.LockImage(lastMemory.memoryId) : positionCode;
    });
}

int32_t vy_LockSeqBuf(uint32_t camera, int32_t number, char* memory)
{
    return Call("vy_LockSeqBuf", camera, [&](CDevice& device) -> Answer {
        return device.memory.LockImage(FindInSequence(device, number, memory));
    });
}

int32_t vy_UnlockSeqBuf(uint32_t camera, int32_t number, char* memory)
{
    return Call("vy_UnlockSeqBuf", camera, [&](CDevice& device) -> Answer {
        return device.memory.UnlockImage(FindInSequence(device, number, memory));
    });
}

int32_t vy_GetActiveImageMem(uint32_t camera, char** memory, int32_t* id)
{
    return Call("vy_GetActiveImageMem", camera, [&](CDevice& device) -> Answer {
        // Tested first to give an empty sequence its own code; number 0 would otherwise be looked
        // up in it and fail with the code of GetImageAt.
        if (device.sequence.GetLength() == 0)
            return kNoActiveMemory;
        ActiveImageState state;
        Check(device.capture.GetActiveImageState(state));
        const ImageMemoryDescriptor active = Describe(device, state.nextImage);
        Store(memory, Chars(active.address));
        Store(id, int32_t(active.memoryId));
        return kSuccess;
    });
}

int32_t vy_GetImageMem(uint32_t camera, void** memory)
{
    return Call("vy_GetImageMem", camera, [&](CDevice& device) -> Answer {
        ImageMemoryDescriptor last;
        // Guarded turns a failure into a code instead of letting it leave the function, so the
        // store below takes place either way.
        const int code = Guarded([&] {
            ActiveImageState state;
            Check(device.capture.GetActiveImageState(state));
            last = Describe(device, state.lastImage);
        });
        Store(memory, last.address);
        return code;
    });
}

int32_t vy_GetImageMemPitch(uint32_t camera, int32_t* pitch)
{
    return Call("vy_GetImageMemPitch", camera, [&](CDevice& device) -> Answer {
        // The pitch is that of the first memory of the sequence, whichever one is being filled,
        // and an empty sequence makes the call fail.
        const ImageMemoryDescriptor memory = Describe(device, 0);
        Store(pitch, int32_t(memory.pitch));
        return kSuccess;
    });
}

int32_t vy_InquireImageMem(uint32_t camera, char* memory, int32_t id, int32_t* width, int32_t* height,
                           int32_t* bits, int32_t* pitch)
{
    return Call("vy_InquireImageMem", camera, [&](CDevice& device) -> Answer {
        const ImageMemoryDescriptor found = FindMemory(device, memory, id)->GetDescriptor();
        Store(width, found.width);
        Store(height, found.height);
        Store(bits, found.bitsPerPixel);
        Store(pitch, int32_t(found.pitch));
        return kSuccess;
    });
}

int32_t vy_CopyImageMem(uint32_t camera, char* source, int32_t id, char* destination)
{
    return Call("vy_CopyImageMem", camera, [&](CDevice& device) -> Answer {
        // The height of the memory is the line count, so the whole image is copied. The pair is
        // looked up here for the height and again in CopyLines.
        return CopyLines(device, source, id, FindMemory(device, source, id)->GetHeight(), destination);
    });
}

int32_t vy_CopyImageMemLines(uint32_t camera, char* source, int32_t id, int32_t lines, char* destination)
{
    return Call("vy_CopyImageMemLines", camera,
                [&](CDevice& device) -> Answer { return CopyLines(device, source, id, lines, destination); });
}

int32_t vy_GetImageInfo(uint32_t camera, int32_t id, VY_IMAGE_INFO* info, int32_t size)
{
    return Call("vy_GetImageInfo", camera, [&](CDevice& device) -> Answer {
        // Number 0 is refused here, so the shorthand for the first memory of the sequence does not
        // work in this function.
        if (id <= 0 || !info || size <= 0)
            return kFailure;
        const ImageMemoryDescriptor memory = Describe(device, id);
        // A record longer than the one known here is refused, as its further fields could not be
        // filled. An unknown image is reported before that.
        if (size > int32_t(sizeof *info))
            return kInvalidParameter;

        const ImageInformation& image = memory.information;
        const platform::CalendarTime time = platform::ToCalendar(image.systemTime);
        VY_IMAGE_INFO all{};
        all.device_time = image.deviceTime;
        all.year = time.year;
        all.month = time.month;
        all.day = time.day;
        all.hour = time.hour;
        all.minute = time.minute;
        all.second = time.second;
        all.ms = time.milliseconds;
        // One word holds both groups of lines: bits 0 to 2 are the inputs, bits 4 to 9 the gpios
        // further down. 0x2A5 gives inputs 5 and gpios 0x2A.
        all.inputs = image.ioState & 7;
        all.embedded_kind = image.embeddedKind;
        all.embedded_value = image.embeddedValue;
        all.frame_number = image.frameNumber;
        all.buffers = image.buffers;
        all.buffers_used = image.buffersUsed;
        all.value64 = image.deviceWordB;
        all.height = memory.height;
        all.width = memory.width;
        all.focus = image.reserved100;
        all.gpios = image.ioState >> 4 & 0x3F;
        all.compressed_size = image.compressedSize;
        all.focus_busy = image.reserved108;
        all.color = memory.pixelFormat;

        // Older programs pass a shorter record. A field is written when the record reaches its end.
        constexpr ptrdiff_t kShortest = offsetof(VY_IMAGE_INFO, inputs);
        // A record that ends before inputs stays untouched, though the call still succeeds. One
        // that ends exactly there gets the fields in front of it, but not inputs itself.
        const auto tell = [&](const void* field, ptrdiff_t length) {
            const ptrdiff_t offset = static_cast<const char*>(field) - reinterpret_cast<const char*>(&all);
            if (std::max(kShortest, offset + length) <= size)
                std::memcpy(reinterpret_cast<char*>(info) + offset, field, length);
        };
        const auto tellEach = [&](const auto&... fields) { (tell(&fields, sizeof fields), ...); };
        tellEach(all.r1, all.device_time);
        // One copy for seven fields, which works only while they lie side by side and have the
        // same type.
        tell(&all.year, 7 * sizeof all.year); // to the milliseconds, together
        tellEach(all.inputs, all.embedded_kind, all.embedded_value, all.frame_number, all.buffers,
                 all.buffers_used, all.value64, all.height, all.width, all.focus, all.gpios,
                 all.compressed_size, all.focus_busy, all.color);
        return kSuccess;
    });
}
