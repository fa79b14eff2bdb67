// Live images and stills, their size and rate.
#include "base/command_buffer.h"
#include "camera/block_camera/fcbma130.h"
#include "camera/formats.h"
#include "oslib/stopwatch.h"

#include <algorithm>

using namespace camera::block_camera;

namespace camera {

namespace {

constexpr uint32_t kChangeMs = 5000;

// Works for PrepareStills and GoLive, whose stabilised forms have the next code: 0x37 becomes
// 0x38. Other commands have no such neighbour; Settle would turn into MeasureExposure.
constexpr Command Stabilised(Command command, bool on)
{
    return static_cast<Command>(static_cast<uint8_t>(command) + on);
}

}

bool CCameraSonyFCBMA130::HasSizeIn(Size size, State state) const
{
    constexpr uint32_t kStill = 0x10, kLive = 0x01; // of a format's modes
    // The rectangle names its last column and row: 640 x 480 is looked up as 0, 0, 639, 479. A
    // size without a format gives false.
    const CImageFormatEl* format = m_formats->GetFormatByRect({0, 0, size.width - 1u, size.height - 1u});
    return format && format->modeA & (state == Ready ? kStill : kLive);
}

void CCameraSonyFCBMA130::ChangeState(Command command, uint8_t parameter, State state, uint32_t timeoutMs)
{
    // A stabilised state is one above the plain one, and ApplyMode masks that bit off again. The
    // new state is stored once the module has confirmed it; a timeout throws and keeps the old
    // one.
    const auto target = static_cast<uint8_t>(state + m_set.stabilised);
    m_module.ChangeState(command, parameter, target, timeoutMs);
    m_set.state = target;
}

// The exposure of stills doesn't last longer than a live image, either.
void CCameraSonyFCBMA130::SendFrameRate()
{
    // The register counts half frames: 7.5 becomes 15. SetFrameRate keeps the rate at multiples of
    // 0.5, so the cast loses nothing.
    const auto rate = static_cast<uint8_t>(m_set.frameRate * 2);
    m_module.Write(Register::FrameRate, rate);
    m_module.Write(Register::FrameRateToo, rate);
}

// With the settings that belong to it. A state that lasts only for a moment is read from the module.
void CCameraSonyFCBMA130::ApplyMode(uint8_t state)
{
    // Held over all steps, so that no other thread's command comes between the settings and the
    // change of state. ChangeState takes it again, which the recursive lock permits.
    const Module::Turn turn = m_module.TakeTurn();
    switch (state & ~1) {
    case Ready:
        SendFrameRate();
        ChangeState(Stabilised(Command::PrepareStills, m_set.stabilised), 0, Ready, kChangeMs);
        break;
    case Live:
        m_module.Write(WordRegister::LiveWidth, m_set.size.width);
        m_module.Write(WordRegister::LiveHeight, m_set.size.height);
        // What the module was last given for live images; SetAoi compares with it to spare a
        // restart.
        m_liveSize = m_set.size;
        SendFrameRate();
        ChangeState(Stabilised(Command::GoLive, m_set.stabilised), 0, Live, kChangeMs);
        break;
    default:
        m_set.state = m_module.Read(Register::State);
    }
}

int CCameraSonyFCBMA130::SetTriggerMode(uint32_t triggered)
{
    constexpr uint32_t kStillMs = 10'000; // from trigger to image
    const State state = triggered ? Ready : Live;
    // Stills aren't checked here, so that the camera can be switched to the trigger first and
    // given a size for stills afterwards.
    if (!triggered && !HasSizeIn(m_set.size, state))
        return kWrongCaptureMode;
    return ChangeMode([&] {
        ApplyMode(state);
        if (triggered) {
            // Must follow ApplyMode, because SetFocusWindow writes to the module only when the
            // camera is ready for stills.
            SetFocusWindow(m_set.focusWindow);
        } else {
            // Written directly, so that m_set.focusWindow survives live operation and returns with
            // the next trigger mode.
            m_module.Write(Register::FocusOnCentre, 1);
            m_module.Send(Command::ApplyFocusArea, 4);
        }
        m_device.link.SetTimeoutParameter(triggered ? kStillMs : 0);
    });
}

// ---- Stills

int CCameraSonyFCBMA130::FreezeBegin()
{
    constexpr uint32_t kStillMs = 2000;
    constexpr uint8_t kKeepsFocus = 4, kKeepsExposure = 2;
    return Guarded([&] {
        Require(IsReady(), kFailure);
        // Kept until the still is on its way. WaitFor acknowledges only the report it wants, so
        // another thread's wait in between would be stuck behind StillTaken.
        const Module::Turn turn = m_module.TakeTurn();
        SendStillSize();
        // The options add up: with autofocus and automatic exposure or gain they are 4 | 2 = 6.
        uint8_t options = m_autofocus ? kKeepsFocus : 0;
        if (m_set.autoExposure || m_set.autoGain) {
            options |= kKeepsExposure;
            Guarded([&] { Settle(); }); // if it can't, the image will do as it is
        }
        ChangeState(Command::TakeStill, options, StillTaken, kStillMs);
        m_module.WaitFor(Report::StillTaken, kStillMs);
        ChangeState(Command::SendStill, 0, StillSent, kStillMs);
    });
}

int CCameraSonyFCBMA130::FreezeEnd()
{
    // Leads back to Ready, without which FreezeBegin refuses the next still.
    return Guarded([&] { ChangeState(Command::EndStill, 0, Ready, 8000); });
}

void CCameraSonyFCBMA130::SendStillSize()
{
    if (m_set.size == m_stillSize)
        return;
    m_module.Write(WordRegister::StillWidth, m_set.size.width);
    m_module.Write(WordRegister::StillHeight, m_set.size.height);
    m_module.Write(WordRegister::StillWidthToo, m_set.size.width);
    m_module.Write(WordRegister::StillHeightToo, m_set.size.height);
    // Remembered last: if a write fails, the next still sends all four values again.
    m_stillSize = m_set.size;
}

// Until the automatic functions have arrived.
void CCameraSonyFCBMA130::Settle()
{
    constexpr uint8_t kStillMoving = 0x83;
    constexpr uint32_t kPatienceMs = 5000;
    const oslib::Stopwatch watch;
    // The command is repeated while its report has a bit of kStillMoving set: 0x81 goes on, 0x04
    // ends it. The time is checked between rounds and a round may itself take 5 s, so the whole
    // can last almost 10 s. A round without a report throws, which FreezeBegin tolerates.
    while (m_module.Do(Command::Settle, 1, Report::Settled, kPatienceMs) & kStillMoving &&
           watch.ElapsedMs() < kPatienceMs) {
    }
}

// ---- Area

int CCameraSonyFCBMA130::SetAoi(const Rect& area, bool)
{
    if (!m_formats->HasFormatWithRect(area))
        return kInvalidImageSize;
    const Size size{static_cast<uint16_t>(area.width()), static_cast<uint16_t>(area.height())};
    // Live images may have another size than stills: the trigger leaves theirs, and so does a start.
    if (size != m_set.size && !HasSizeIn(size, IsReady() ? Ready : Live))
        return kWrongCaptureMode;
    // Unless live images run, storing is enough: SendStillSize or the next ApplyMode passes the
    // size on. A live size that the module already has needs no restart either.
    if (!IsLive() || size == m_liveSize) {
        m_set.size = size;
        return kSuccess;
    }
    return ChangeMode([&] {
        // Set first, because ApplyMode takes the size from here.
        m_set.size = size;
        ApplyMode(m_set.state);
    });
}

int CCameraSonyFCBMA130::ImageFormat(uint32_t command, void* buffer, uint32_t size)
{
    if (command != VY_IMAGE_FORMAT_ANY_SIZE)
        return CCamera::ImageFormat(command, buffer, size);
    // Answers that sizes are bound to the list of formats; all other commands go to the base
    // class.
    CommandBuffer{buffer, size, kNullPointer}.Put(0); // its formats only
    return kSuccess;
}

void CCameraSonyFCBMA130::ProgramMirror(uint32_t mode)
{
    constexpr uint8_t kLeftRight = 5, kUpDown = 10;
    // Both directions together give 15.
    const int code =
        (mode & VY_MIRROR_LEFT_RIGHT ? kLeftRight : 0) + (mode & VY_MIRROR_UP_DOWN ? kUpDown : 0);
    m_module.Do(Command::SetMirror, static_cast<uint8_t>(code), Report::Mirrored, 5000);
}

// The focus window counts from the corner of the mirrored image.
int CCameraSonyFCBMA130::SetMirror(uint32_t mode)
{
    const uint32_t before = m_set.mirror;
    const int result = Guarded([&] {
        ProgramMirror(mode);
        // Stored before the window is sent, since SetFocusWindow computes its coordinates from it.
        m_set.mirror = mode;
        if (IsReady())
            SetFocusWindow(m_set.focusWindow);
    });
    if (result != kSuccess) {
        // The old mirroring is put back as far as the module allows. The caller gets the first
        // error, whatever becomes of this attempt.
        m_set.mirror = before;
        Guarded([&] { ProgramMirror(before); });
    }
    return result;
}

// ---- Rate

int CCameraSonyFCBMA130::GetPixelClockRange(uint32_t* minimum, uint32_t* maximum)
{
    *minimum = *maximum = kClock;
    return kSuccess;
}

int CCameraSonyFCBMA130::GetFrameRateRange(double* minimum, double* maximum, double* increment, const Now&)
{
    // The range is in seconds per frame, so the fastest rate gives the minimum. The increment
    // leads from there to the next slower rate: with 30 as the fastest, 1/29.5 - 1/30, about
    // 0.00057 s. Between slower rates the steps are longer.
    constexpr double kStep = 0.5; // frames a second
    *minimum = 1 / kFastest;
    *maximum = 1 / kSlowest;
    *increment = 1 / (1 / *minimum - kStep) - *minimum;
    return kSuccess;
}

int CCameraSonyFCBMA130::SetFrameRate(double fps, const Now&, double* reached)
{
    const int result = ChangeMode([&] {
        // Rounds down to half frames: 12.7 becomes 25.4, then 25, then 12.5. The caller learns the
        // stored rate through reached, also after a failure.
        m_set.frameRate = static_cast<uint8_t>(std::clamp(fps, kSlowest, kFastest) * 2) * 0.5;
        ApplyMode(m_set.state);
    });
    *reached = m_set.frameRate;
    return result;
}

int CCameraSonyFCBMA130::ImageStabilization(uint32_t command, void* buffer, uint32_t size)
{
    const CommandBuffer word{buffer, size, kNullPointer};
    switch (command) {
    case VY_IMAGE_STABILIZATION_CAPS:
        word.Put(1);
        return kSuccess;
    case VY_IMAGE_STABILIZATION_GET:
        word.Put(m_set.stabilised);
        return kSuccess;
    case VY_IMAGE_STABILIZATION_ON:
    case VY_IMAGE_STABILIZATION_OFF: {
        const bool on = command == VY_IMAGE_STABILIZATION_ON;
        // Switching on needs both automatic exposure and automatic gain; switching off is possible
        // at any time.
        if (on && !(m_set.autoExposure && m_set.autoGain))
            return kAccessDenied;
        return ChangeMode([&] {
            // ApplyMode picks the command and the expected state by this flag, so it has to change
            // first.
            m_set.stabilised = on;
            ApplyMode(m_set.state);
        });
    }
    default:
        return kNotSupported;
    }
}

}
