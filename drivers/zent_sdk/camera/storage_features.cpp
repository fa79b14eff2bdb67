// What the camera keeps without power: user sets and files.
#include "drivers/zent_sdk/camera/camera.h"

#include <algorithm>

namespace zent_sim {
namespace {

constexpr int64_t kFileCapacity = 65536;
constexpr int64_t kFileBufferSize = 4096;

void AddUserSets(CameraState& camera)
{
    Features& f = camera.features;
    // Looks up the selector at the time of the call and returns a reference, so that saving can
    // assign to the set. The commands below copy this lambda, as the local one ends with the
    // function.
    const auto selected = [&]() -> auto&
    {
        return camera.userSets[f.Text("UserSetSelector")];
    };
    f.Enumeration("UserSetSelector", {"Default", "UserSet0", "UserSet1"}).Kept(Keeping::Transient);
    f.Command("UserSetLoad", [=, &f] { f.Restore(selected()); }).Locked().TakesTime();
    f.Command("UserSetSave", [=, &f] { selected() = f.Save(); }).Locked().TakesTime().WritableIf([&f](auto&) {
        return f.Text("UserSetSelector") != "Default";
    });
}

// Reading and writing go on from the offset and move it; the last piece may be short.
bool Transfer(Features& f, std::vector<uint8_t>& file, bool write)
{
    std::string buffer = f.Text("FileAccessBuffer");
    const int64_t offset = f.Int("FileAccessOffset");
    // Writing may go up to the capacity, reading up to the end of the file. Reading 4096 bytes at
    // offset 4096 of a file of 5000 gives the last 904.
    const int64_t room = (write ? kFileCapacity : std::ssize(file)) - offset;
    const int64_t length = std::min(f.Int("FileAccessLength"), room);
    // Also the case for an offset at or past the end. The operation then fails and the offset
    // stays.
    if (length <= 0)
        return false;
    if (write) {
        // A buffer longer than the length is cut, a shorter one is filled up with zeros.
        buffer.resize(length);
        // A file grows but never shrinks here. A gap before the offset is filled with 0xFF:
        // writing at 100 into an empty file puts 100 such bytes first.
        file.resize(std::max(std::ssize(file), offset + length), 0xFF);
        std::ranges::copy(buffer, file.begin() + offset);
    } else {
        f.Set("FileAccessBuffer", std::string(file.begin() + offset, file.begin() + offset + length));
    }
    f.Set("FileAccessOffset", offset + length);
    return true;
}

bool OperateOnFile(CameraState& camera)
{
    Features& f = camera.features;
    const std::string operation = f.Text("FileOperationSelector");
    const bool isOpen = f.Text("FileOpenStatus") == "Open";
    if (operation == "Open" || operation == "Close") {
        // Opening an open file fails, and so does closing a closed one. The names of the
        // operations are also those of the status, so the operation can be stored as it is.
        if (isOpen == (operation == "Open"))
            return false;
        f.Set("FileOpenStatus", operation);
        // Each opening therefore begins at the start of the file.
        f.Set("FileAccessOffset", 0);
        return true;
    }
    // A file opened for reading can't be written, nor the other way round.
    return isOpen && operation == f.Text("FileOpenMode") &&
           Transfer(f, camera.files[f.Text("FileSelector")], operation == "Write");
}

void AddFiles(CameraState& camera)
{
    using enum Keeping;
    Features& f = camera.features;
    // File and mode are fixed while a file is open, so that reading and writing go to the file
    // that was opened.
    const auto whileClosed = [&f](auto&) { return f.Text("FileOpenStatus") == "Close"; };
    f.Enumeration("FileSelector", {"UserData1", "UserData2"}).WritableIf(whileClosed).Kept(Transient);
    f.Enumeration("FileOpenMode", {"Read", "Write"}).WritableIf(whileClosed).Kept(Transient);
    f.Enumeration("FileOpenStatus", {"Close", "Open"}).ReadOnly().Kept(Transient);
    f.Enumeration("FileOperationSelector", {"Open", "Close", "Read", "Write"}).Kept(Transient);
    f.Enumeration("FileOperationStatus", {"Success", "Failure"}).ReadOnly().Kept(Transient);
    f.Integer("FileAccessOffset").Within(0, kFileCapacity, 1).Kept(Transient);
    f.Integer("FileAccessLength", kFileBufferSize).Within(0, kFileBufferSize, 1).Kept(Transient);
    f.Add("FileAccessBuffer", ZENT_NODE_TYPE_REGISTER, "").Within(0, kFileBufferSize).Kept(Transient);
    f.Integer("FileSize").Per("FileSelector").Within(0, kFileCapacity, 1).Computed([&camera](auto& name) {
        return std::ssize(camera.files[name]);
    });
    // A failed operation shows in the status; OperateOnFile returns false for it and the command
    // itself doesn't throw on that account.
    f.Command("FileOperationExecute",
              [&] { f.Set("FileOperationStatus", OperateOnFile(camera) ? "Success" : "Failure"); })
        .Locked()
        .TakesTime();
}

}

void AddStorageFeatures(CameraState& camera)
{
    AddUserSets(camera);
    AddFiles(camera);
}

}
