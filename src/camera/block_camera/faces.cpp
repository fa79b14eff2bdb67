// The faces that the module finds in live images.
#include "base/command_buffer.h"
#include "camera/block_camera/fcbma130.h"
#include "platform/system.h"

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstring>
#include <span>

using namespace camera::block_camera;

namespace camera {

namespace {

constexpr uint32_t kMostFaces = 8;

// Of the search: the angle, and where it may look besides.
constexpr uint32_t kAngleBits = 3, k270Degrees = 1, k90Degrees = 2, kOneAngleOnly = 4, kAllAngles = 8;

using RawFace = std::array<uint8_t, 16>;

VY_FACE FaceOf(const RawFace& raw, const platform::CalendarTime& now)
{
    constexpr int32_t kAngles[]{0, -1, 270, 90};
    const auto word = [&](size_t at) { return raw[at] | raw[at + 1] << 8; };
    return {
        .x = word(0),
        .y = word(2),
        .width = word(4),
        .height = word(4),
        .angle = kAngles[raw[6] >> 6],
        .attribute = raw[6] >> 2 & 0xFu,
        .time = {now.year, now.month, now.day, now.hour, now.minute, now.second, now.milliseconds, 0},
        .r = {},
    };
}

}

int CCameraSonyFCBMA130::FaceDetection(uint32_t command, void* buffer, uint32_t size)
{
    return Guarded([&] { FaceCommand(command, {buffer, size, kNullPointer}); });
}

void CCameraSonyFCBMA130::FaceCommand(uint32_t command, const CommandBuffer& buffer)
{
    const uint32_t search = m_set.faceSearch;
    switch (command) {
    case VY_FACE_DETECTION_CAPS:
        return buffer.Put(0x3FF3);
    case VY_FACE_DETECTION_ON:
    case VY_FACE_DETECTION_OFF:
        return SwitchFaceDetection(command == VY_FACE_DETECTION_ON);
    case VY_FACE_DETECTION_GET:
        return buffer.Put(m_set.detectsFaces);
    case VY_FACE_DETECTION_SET_ANGLE: {
        const auto angle = buffer.In();
        Require(angle == 0 || angle == 90 || angle == 270);
        return SetFaceSearch((search & ~kAngleBits) | (angle == 90 ? k90Degrees : angle ? k270Degrees : 0));
    }
    case VY_FACE_DETECTION_GET_ANGLE: {
        constexpr int32_t kAngles[]{0, 270, 90, -1};
        return buffer.PutRecord(kAngles[search & kAngleBits]);
    }
    case VY_FACE_DETECTION_ANGLE_ON:
        return SetFaceSearch(search & ~(kOneAngleOnly | kAllAngles));
    case VY_FACE_DETECTION_ANGLE_OFF:
        return SetFaceSearch((search & ~kOneAngleOnly) | kAllAngles);
    case VY_FACE_DETECTION_GET_ANGLE_ON:
        return buffer.Put(!(search & (kOneAngleOnly | kAllAngles)));
    case VY_FACE_DETECTION_LIST:
        return ListFaces(buffer);
    case VY_FACE_DETECTION_COUNT:
        buffer.Expect();
        ReadFaces();
        return buffer.Put(static_cast<uint32_t>(m_faces.size()));
    case VY_FACE_DETECTION_MARKS_MAX:
        return buffer.Put(kMostFaces);
    case VY_FACE_DETECTION_SET_MARKS: {
        const auto count = buffer.In();
        Require(count <= kMostFaces);
        m_module.Write(Register::FaceMarks, static_cast<uint8_t>(count));
        m_module.Send(Command::ApplyFaceMarks, 0);
        m_set.faceMarks = static_cast<uint8_t>(count);
        return;
    }
    case VY_FACE_DETECTION_GET_MARKS:
        return buffer.Put(m_set.faceMarks);
    case VY_FACE_DETECTION_SET_LINE_WIDTH: {
        const uint32_t half = buffer.In() / 2;
        Require(half <= 15);
        const auto both = static_cast<uint8_t>(half << 4 | half);
        m_module.Write(Register::FaceLineWidth, both);
        m_set.faceLineWidth = both;
        return m_module.Send(Command::ApplyFaceMarks, 0);
    }
    case VY_FACE_DETECTION_GET_LINE_WIDTH:
        return buffer.Put((m_set.faceLineWidth >> 4) * 2u);
    case VY_FACE_DETECTION_FRAME_WIDTH:
        return buffer.Put(320);
    case VY_FACE_DETECTION_FRAME_HEIGHT:
        return buffer.Put(240);
    case 8:
    case 9:
    case VY_FACE_DETECTION_HOLD:
    case VY_FACE_DETECTION_RELEASE:
        throw VYIErrorException(kNotSupported);
    default:
        throw VYIErrorException(kInvalidParameter);
    }
}

void CCameraSonyFCBMA130::SwitchFaceDetection(bool on)
{
    m_faces.clear();
    m_module.Send(Command::DetectFaces, on ? 0x80 : 0);
    m_set.detectsFaces = on;
    m_sinceFaces.Restart();
}

void CCameraSonyFCBMA130::SetFaceSearch(uint32_t bits)
{
    m_module.Write(Register::FaceSearch, static_cast<uint8_t>(bits));
    m_set.faceSearch = static_cast<uint8_t>(bits);
    m_module.Send(Command::DetectFaces, m_set.detectsFaces ? 0x80 : 0); // which takes it over
}

// At most twice a second.
void CCameraSonyFCBMA130::ReadFaces()
{
    constexpr int64_t kPauseMs = 500;
    constexpr uint32_t kAtOnce = 2;
    Require(m_set.detectsFaces && !IsReady(), kFailure);
    if (m_sinceFaces.ElapsedMs() <= kPauseMs)
        return;
    const platform::CalendarTime now = platform::ToCalendar(platform::SystemFileTime());
    std::array<RawFace, kMostFaces> raw{};
    uint32_t count = 0;
    const int result =
        Guarded([&] { count = std::min<uint32_t>(m_module.Read(Register::FaceCount), kMostFaces); });
    for (uint32_t n = 0; n < count; n += kAtOnce) {
        const uint32_t bytes = std::min(kAtOnce, count - n) * sizeof(RawFace);
        m_module.Read(Register::Faces, {raw[n].data(), bytes}, static_cast<uint16_t>(n * sizeof(RawFace)));
    }
    m_faces.clear();
    for (uint32_t n = 0; n < count; ++n)
        m_faces.push_back(FaceOf(raw[n], now));
    m_sinceFaces.Restart();
    Check(result);
}

void CCameraSonyFCBMA130::ListFaces(const CommandBuffer& buffer)
{
    constexpr size_t kHeader = offsetof(VY_FACES, faces);
    Require(buffer.data && buffer.size >= kHeader + sizeof(VY_FACE));
    VY_FACES list;
    std::memcpy(&list, buffer.data, kHeader);
    Require(list.face_size == sizeof(VY_FACE));
    ReadFaces();
    list.count = static_cast<uint32_t>(m_faces.size());
    const size_t room = std::min<size_t>(list.room, (buffer.size - kHeader) / sizeof(VY_FACE));
    const std::span told = std::span(m_faces).first(std::min(room, m_faces.size()));
    std::memcpy(buffer.data, &list, kHeader);
    std::ranges::copy(std::as_bytes(told), static_cast<std::byte*>(buffer.data) + kHeader);
}

}
