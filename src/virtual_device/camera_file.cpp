/*
 * Reads and writes parts of the camera's user files by way of copies of the whole files. Each call
 * first stops the images, then loads the file into memory; a read copies from there, while a write
 * changes the copy and sends all of it back. The camera's file nodes work in steps that depend on
 * each other: select, open, move piece by piece, close. The file is closed before the images go
 * on, since the temporary object ends before the guard does. Failures come out as exceptions.
 */
#include "virtual_device/camera_file.h"

#include "virtual_device/acquisition_stop.h"
#include "virtual_device/device.h"
#include "virtual_device/features.h"
#include "virtual_device/insist.h"

#include <algorithm>
#include <stdexcept>
#include <string>
#include <vector>

namespace virtual_device::zent {
namespace {

// A file in the camera, which can only be read and written as a whole.
class CameraFile
{
public:
    CameraFile(const NodeMap& features, const std::string& name);
    ~CameraFile();
    CameraFile(const CameraFile&) = delete;

    void Read(uint32_t offset, std::span<uint8_t> bytes) const;
    void Write(uint32_t offset, std::span<const uint8_t> bytes);

private:
    void Execute() const;
    void Operate() const;
    void Open(const char* mode) const;
    void Close() const;
    size_t PieceLength() const;
    void Load();
    void Store() const;
    size_t Check(uint32_t offset, size_t size) const;

    const NodeMap& m_features;
    std::vector<uint8_t> m_contents; // its whole capacity; what the file doesn't fill is 0xFF
};

CameraFile::CameraFile(const NodeMap& features, const std::string& name) : m_features(features)
{
    Close(); // the one that was used before
    // The file nodes speak of the selected file, so the former one must be closed before this
    // changes.
    SetEnumerationEntry(m_features, "FileSelector", name);
    try {
        Load();
    } catch (const std::exception&) {
        // The destructor doesn't run when a constructor throws, so the file is closed here.
        Insist([&] { Close(); });
        throw;
    }
}

CameraFile::~CameraFile()
{
    Insist([&] { Close(); });
}

void CameraFile::Execute() const
{
    m_features.FindNodeAs<CommandNode>("FileOperationExecute").ExecuteAndWait();
}

// The end of the command doesn't tell whether it worked, so the status is read after it.
void CameraFile::Operate() const
{
    Execute();
    if (m_features.FindNodeAs<EnumerationNode>("FileOperationStatus").Value() != "Success")
        throw std::runtime_error("Failure!");
}

// Leaves the operation at reading or writing, so that each Operate after it moves one piece. The
// mode's name serves for both nodes.
void CameraFile::Open(const char* mode) const
{
    SetEnumerationEntry(m_features, "FileOpenMode", mode);
    SetEnumerationEntry(m_features, "FileOperationSelector", "Open");
    Execute();
    SetEnumerationEntry(m_features, "FileOperationSelector", mode);
}

// May be called twice: a file that is closed already is left alone, as when the destructor follows
// Load.
void CameraFile::Close() const
{
    if (m_features.FindNodeAs<EnumerationNode>("FileOpenStatus").Value() == "Close")
        return;
    SetEnumerationEntry(m_features, "FileOperationSelector", "Close");
    Execute();
}

// A length of 0 would keep the loops of Load and Store from ever ending.
size_t CameraFile::PieceLength() const
{
    const int64_t length = m_features.FindNodeAs<IntegerNode>("FileAccessLength").Value();
    if (length <= 0)
        throw std::runtime_error("Failure!");
    return static_cast<size_t>(length);
}

// The node's maximum is the capacity, its value the part in use. With 1024 and 100, and pieces of
// 64, it reads 64 and 36 bytes, and the other 924 stay 0xFF.
void CameraFile::Load()
{
    Open("Read");
    const auto size = m_features.FindNodeAs<IntegerNode>("FileSize");
    m_contents.assign(std::max<int64_t>(size.Maximum(), 0), 0xFF);
    const size_t end = std::clamp<int64_t>(size.Value(), 0, std::ssize(m_contents));
    for (size_t offset = 0; offset < end;) {
        const size_t length = std::min(PieceLength(), end - offset);
        // Reading fills the buffer by the operation, so that comes first; in Store the buffer has
        // to be filled before it.
        Operate();
        const auto piece = m_features.FindNodeAs<RegisterNode>("FileAccessBuffer").Read(length);
        std::ranges::copy(piece, m_contents.begin() + offset);
        offset += length;
    }
    Close();
}

void CameraFile::Store() const
{
    Open("Write");
    for (size_t offset = 0; offset < m_contents.size();) {
        const size_t length = std::min(PieceLength(), m_contents.size() - offset);
        m_features.FindNodeAs<RegisterNode>("FileAccessBuffer")
            .Write(std::span(m_contents).subspan(offset, length));
        Operate();
        offset += length;
    }
    Close();
}

// Compares with what is left after the offset, so no sum can overflow. Of 1024 bytes, 24 at offset
// 1000 pass and 25 throw.
size_t CameraFile::Check(uint32_t offset, size_t size) const
{
    if (offset > m_contents.size() || size > m_contents.size() - offset)
        throw std::out_of_range("Invalid size");
    return offset;
}

void CameraFile::Read(uint32_t offset, std::span<uint8_t> bytes) const
{
    std::copy_n(m_contents.begin() + Check(offset, bytes.size()), bytes.size(), bytes.begin());
}

// The range is checked before a byte is changed, so a wrong one never reaches the camera.
void CameraFile::Write(uint32_t offset, std::span<const uint8_t> bytes)
{
    std::ranges::copy(bytes, m_contents.begin() + Check(offset, bytes.size()));
    Store();
}

std::string NameOf(UserFile file)
{
    return file == UserFile::First ? "UserData1" : "UserData2";
}

}

void ReadUserData(Device& device, UserFile file, uint32_t offset, std::span<uint8_t> bytes)
{
    const AcquisitionStopGuard stopped(device.Engine());
    CameraFile(device.NodeMap(), NameOf(file)).Read(offset, bytes);
}

void WriteUserData(Device& device, UserFile file, uint32_t offset, std::span<const uint8_t> bytes)
{
    const AcquisitionStopGuard stopped(device.Engine());
    CameraFile(device.NodeMap(), NameOf(file)).Write(offset, bytes);
}

}
