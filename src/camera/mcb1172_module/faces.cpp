// Face detection of the MCB1172.
#include "camera/mcb1172_module/faces.h"

#include "camera/mcb1172_module/mcb1172.h"
#include "platform/system.h"

#include <algorithm>
#include <cstddef>
#include <cstring>

namespace camera::mcb1172 {
namespace {

constexpr uint32_t kReadingMs = 500, kOldMs = 1000;
constexpr int32_t kFrameWidth = 320, kFrameHeight = 240; // in which places are told
constexpr uint32_t kFaceCaps = 0x3FB3;

// The module's registers of one face.
VY_FACE FaceOf(const uint8_t (&registers)[4])
{
    // The top two bits of the flags give 0 to 3, so the four entries cover every value: flags of
    // 0x80 give index 2 and 90 degrees.
    constexpr int32_t angles[]{0, 270, 90, -1};
    const auto [flags, fromMiddle, fromCentre, height] = registers;
    VY_FACE face{};
    // Across, the distance is unsigned and bit 0 of the flags gives its sign; down, the byte
    // itself is signed. With bit 0 set and a distance of 40 the face is at x = 160 - 40 = 120, and
    // a fromCentre of 0xF6 is -10, so y = 110.
    face.x = kFrameWidth / 2 + (flags & 1 ? -fromMiddle : fromMiddle);
    face.y = kFrameHeight / 2 + int8_t(fromCentre);
    face.height = height;
    face.angle = angles[flags >> 6];
    face.attribute = flags >> 2 & 0x0F;
    const platform::CalendarTime now = platform::ToCalendar(platform::SystemFileTime());
    const uint16_t time[]{now.year,   now.month,  now.day,          now.hour,
                          now.minute, now.second, now.milliseconds, 0};
    std::ranges::copy(time, face.time);
    return face;
}

}

// ---- Reading

FaceReader::FaceReader(Processor& processor)
    : m_processor(processor), m_reader(kReadingMs, [this](oslib::Reason reason) {
          // Runs when the timer fires, so it takes the mutex before it looks at m_isHeld or
          // m_faces. Guarded() keeps the exceptions of Read() from leaving the callback.
          const std::lock_guard lock(m_mutex);
          if (!m_isHeld && reason != oslib::Reason::Stopping)
              Guarded([&] { Read(); });
      })
{
}

void FaceReader::Start()
{
    {
        const std::lock_guard lock(m_mutex);
        m_faces.reset();
    }
    if (!m_reader.IsRunning())
        Require(m_reader.Start() == kStatusSuccess, kFailure);
}

void FaceReader::Stop()
{
    // The mutex isn't taken yet, because the timer's callback takes it too and a stop that waits
    // for that callback would never return. Clearing comes last, so that a reading made just
    // before the stop doesn't stay.
    if (m_reader.IsRunning())
        m_reader.Stop();
    const std::lock_guard lock(m_mutex);
    m_faces.reset();
}

void FaceReader::Hold(bool on)
{
    const std::lock_guard lock(m_mutex);
    m_isHeld = on;
}

// The caller must hold m_mutex. Clearing first and storing last means that a failed register read
// leaves nothing, not a partly filled list.
void FaceReader::Read()
{
    m_faces.reset();
    m_readAt = platform::TickMs();
    VY_FACES found{};
    found.face_size = sizeof(VY_FACE);
    // The module's count is kept as told, while room says how many entries are filled: a count of
    // 6 gives a room of 4 and four faces read.
    found.count = m_processor.ReadByte(FaceCount);
    found.room = std::min(found.count, kMostFaces);
    for (uint32_t i = 0; i < found.room; ++i) {
        uint8_t registers[4]{};
        for (uint8_t n = 0; n < std::size(registers); ++n)
            registers[n] = m_processor.ReadByte(uint8_t(FirstFace + 4 * i + n));
        found.faces[i] = FaceOf(registers);
    }
    m_faces = found;
}

std::optional<VY_FACES> FaceReader::Faces()
{
    const std::lock_guard lock(m_mutex);
    // While held, the kept result is returned whatever its age, and if there is none the caller
    // gets nothing. Otherwise a failed Read() has emptied m_faces, so old faces aren't passed off
    // as new.
    if (!m_isHeld && (!m_faces || platform::TickMs() - m_readAt > kOldMs))
        Guarded([&] { Read(); });
    return m_faces;
}

// ---- Commands

void CSonyMCB1172::SetFaceSwitch(FaceSwitch which, bool on)
{
    const auto switches = uint8_t(on ? m_faceSwitches | which : m_faceSwitches & ~which);
    // ExposeFaces turned on while FindFaces is off is only remembered; turning FindFaces on later
    // sends 0x80 | 0x02 = 0x82, both at once.
    const bool isHeard = which == FindFaces || which == HoldFaces || m_faceSwitches & FindFaces;
    if (isHeard) { // else the module hears of it when it is to find faces
        Require(!IsTriggered() || which == HoldFaces, kWrongCaptureMode);
        m_processor.Tell(mcb1172::Faces, switches);
    }
    m_faceSwitches = switches;
}

void CSonyMCB1172::WriteFaceRegister(SettingRegister address, uint8_t* kept, uint8_t value)
{
    m_processor.Write(address, value);
    *kept = value;
    m_processor.Tell(mcb1172::Faces, m_faceSwitches); // takes it over
}

void CSonyMCB1172::ListFaces(const CommandBuffer& buffer)
{
    constexpr size_t header = offsetof(VY_FACES, faces);
    Require(buffer.data && buffer.size >= header + sizeof(VY_FACE));
    Require(m_faceSwitches & FindFaces, kFailure);
    auto* list = static_cast<VY_FACES*>(buffer.data);
    Require(list->face_size == sizeof(VY_FACE));
    const std::optional<VY_FACES> found = m_faces.Faces();
    // Written before the check, so that the list says 0 faces when the reading fails.
    list->count = found ? found->count : 0;
    Require(found.has_value(), kFailure);
    const size_t fits = (buffer.size - header) / sizeof(VY_FACE);
    // A room of 0 counts as 1. With 3 faces read, a room of 2 and a large buffer, 2 are copied
    // while count still says 3.
    const size_t told = std::min({size_t{found->room}, size_t{std::max(list->room, 1u)}, fits});
    std::memcpy(static_cast<uint8_t*>(buffer.data) + header, found->faces, told * sizeof(VY_FACE));
}

int CSonyMCB1172::FaceDetection(uint32_t command, void* data, uint32_t size)
{
    constexpr uint8_t angleBits = 0x03, oneAngle = 0x0C, anyAngle = 0x08; // of the angle register
    constexpr uint32_t angles[]{0, 270, 90};
    constexpr uint8_t marks = 0x0F, thickest = 15; // of the marks register; the line's width stands above
    const CommandBuffer buffer = NumberIn(data, size);
    return Guarded([&] {
        switch (command) {
        case VY_FACE_DETECTION_CAPS:
            return buffer.Put(kFaceCaps);
        case VY_FACE_DETECTION_ON:
            SetFaceSwitch(FindFaces, true);
            return m_faces.Start();
        case VY_FACE_DETECTION_OFF:
            m_faces.Stop();
            Require(!IsTriggered(), kFailure);
            return SetFaceSwitch(FindFaces, false);
        case VY_FACE_DETECTION_GET:
            return buffer.Put((m_faceSwitches & FindFaces) != 0);
        case VY_FACE_DETECTION_COUNT: {
            buffer.Expect();
            const auto found = m_faceSwitches & FindFaces ? m_faces.Faces() : std::nullopt;
            Require(found.has_value(), kFailure);
            return buffer.Put(found->count);
        }
        case VY_FACE_DETECTION_LIST:
            return ListFaces({data, size});
        case VY_FACE_DETECTION_FRAME_WIDTH:
            return buffer.Put(kFrameWidth);
        case VY_FACE_DETECTION_FRAME_HEIGHT:
            return buffer.Put(kFrameHeight);
        case VY_FACE_DETECTION_HOLD:
        case VY_FACE_DETECTION_RELEASE:
            SetFaceSwitch(HoldFaces, command == VY_FACE_DETECTION_HOLD);
            return m_faces.Hold(command == VY_FACE_DETECTION_HOLD);
        case VY_FACE_DETECTION_GET_HOLD:
            return buffer.Put((m_faceSwitches & HoldFaces) != 0);
        case VY_FACE_DETECTION_ANGLE_ON:
            // Only bits 2 and 3 change, so the chosen angle in bits 0 and 1 survives: 0x09 becomes
            // 0x01 here and 0x09 again with VY_FACE_DETECTION_ANGLE_OFF.
            return WriteFaceRegister(FaceAngle, &m_faceAngle, m_faceAngle & ~oneAngle);
        case VY_FACE_DETECTION_ANGLE_OFF:
            return WriteFaceRegister(FaceAngle, &m_faceAngle, (m_faceAngle & ~oneAngle) | anyAngle);
        case VY_FACE_DETECTION_GET_ANGLE_ON:
            return buffer.Put((m_faceAngle & oneAngle) == 0);
        case VY_FACE_DETECTION_SET_ANGLE: {
            // The place in the table is the register's code: 90 is found at 2, while 180 isn't
            // found and is refused.
            const auto* angle = std::ranges::find(angles, buffer.In<uint32_t>());
            Require(angle != std::end(angles));
            return WriteFaceRegister(FaceAngle, &m_faceAngle,
                                     uint8_t((m_faceAngle & ~angleBits) | (angle - angles)));
        }
        case VY_FACE_DETECTION_GET_ANGLE: {
            // Two bits can also hold 3, for which the table has no angle; without the check the
            // lookup would run past its end.
            const uint32_t angle = m_faceAngle & angleBits;
            Require(angle < std::size(angles), kFailure);
            return buffer.Put(angles[angle]);
        }
        case VY_FACE_DETECTION_MARKS_MAX:
            return buffer.Put(FaceReader::kMostFaces);
        case VY_FACE_DETECTION_SET_MARKS: {
            const auto count = buffer.In<uint32_t>();
            Require(count <= FaceReader::kMostFaces);
            return WriteFaceRegister(FaceMarks, &m_faceMarks, uint8_t((m_faceMarks & ~marks) | count));
        }
        case VY_FACE_DETECTION_GET_MARKS:
            return buffer.Put(m_faceMarks & marks);
        case VY_FACE_DETECTION_SET_LINE_WIDTH: {
            // The register holds half the width in its upper four bits: a width of 7 gives 3,
            // stored as 0x30 and read back as 6; 100 is capped at 15 and reads back as 30.
            const uint32_t half = std::min<uint32_t>(buffer.In<uint32_t>() / 2, thickest);
            return WriteFaceRegister(FaceMarks, &m_faceMarks, uint8_t((m_faceMarks & marks) | half << 4));
        }
        case VY_FACE_DETECTION_GET_LINE_WIDTH:
            return buffer.Put(std::max((m_faceMarks >> 4) * 2, 2));
        default: // 8 and 9 are for other modules
            throw VYIErrorException(command <= VY_FACE_DETECTION_FRAME_HEIGHT ? kNotSupported
                                                                              : kInvalidParameter);
        }
    });
}

}
