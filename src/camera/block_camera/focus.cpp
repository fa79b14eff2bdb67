// The lens: by hand, kept sharp by the module, or one search that ends with an event.
#include "base/command_buffer.h"
#include "camera/block_camera/fcbma130.h"
#include "link/event_record.h"
#include "oslib/stopwatch.h"
#include "platform/system.h"

#include <algorithm>
#include <cstdlib>

using namespace camera::block_camera;

namespace camera {

namespace {

constexpr uint32_t kMoveMs = 2000;
// The distance shares its byte with the direction and has the low six bits, so one command carries
// at most 63 steps.
constexpr int32_t kLongestMove = 63;
constexpr VY_PAIR kWindowPosMin{0, 0}, kWindowPosMax{202, 120}, kWindowSize{27, 27};

struct Preset
{
    uint32_t id;
    int32_t x, y;
};
// An id is 0 or a single bit, and x and y are the window's corner. All lie between kWindowPosMin
// and kWindowPosMax, which SetFocusWindow itself doesn't check.
constexpr Preset kPresets[]{
    {0, 101, 62}, // the centre
    {1, 10, 10},   {2, 10, 110},   {4, 192, 10}, {8, 192, 110},
    {16, 101, 10}, {32, 101, 110}, {64, 10, 62}, {128, 192, 62},
};

}

int CCameraSonyFCBMA130::Focus(uint32_t command, void* buffer, uint32_t size)
{
    return Guarded([&] { FocusCommand(command, {buffer, size, kNullPointer}); });
}

void CCameraSonyFCBMA130::FocusCommand(uint32_t command, const CommandBuffer& buffer)
{
    constexpr uint32_t kAutomatic = 0x1, kByHand = 0x2, kWindow = 0x20;
    switch (command) {
    case VY_FOCUS_CAPS:
        return buffer.Put(kAutomatic | kByHand | kWindow);
    case VY_FOCUS_AUTO_ON:
    case VY_FOCUS_AUTO_OFF:
        return SwitchFocus(command == VY_FOCUS_AUTO_ON);
    case VY_FOCUS_GET_AUTO:
        return buffer.Put(m_autofocus);
    case VY_FOCUS_SET:
        return SetFocusPosition(buffer.In());
    case VY_FOCUS_GET:
        return buffer.Put(m_focusPosition);
    case VY_FOCUS_MIN:
    case VY_FOCUS_INC:
        return buffer.Put(1);
    case VY_FOCUS_MAX:
        return buffer.Put(kFarthest);
    case VY_FOCUS_STEP: {
        const auto way = buffer.In<int32_t>();
        // Widened first, because the absolute value of the lowest int32_t doesn't fit into 32
        // bits. A distance that is refused leaves the autofocus on.
        Require(std::abs(int64_t{way}) <= kLongestMove);
        SwitchFocus(false);
        return MoveFocus(way);
    }
    case VY_FOCUS_ONCE:
        return FocusOnce();
    case VY_FOCUS_ONCE_STATE:
        return buffer.Put(m_focusRun);
    default:
        return FocusWindowCommand(command, buffer);
    }
}

// ---- By hand

void CCameraSonyFCBMA130::SwitchFocus(bool automatic)
{
    // Waits for a running search to end, so the comparison below sees the mode in which that
    // search left the lens.
    const Module::Turn turn = m_module.TakeTurn();
    if (automatic == m_autofocus)
        return;
    m_module.Send(Command::SetFocusMode, automatic ? kFocusContinuously : kFocusByHand);
    m_autofocus = automatic;
    // The module has moved the lens by itself, so the count that MoveFocus continues from has to
    // be read anew.
    if (!automatic)
        ReadFocusPosition();
}

// The module may tell a position just beyond those that it can be given.
void CCameraSonyFCBMA130::ReadFocusPosition()
{
    const int32_t position = m_module.ReadLensPosition();
    // Clamped while still signed: a position of -1 would otherwise become a huge unsigned number.
    m_focusPosition = static_cast<uint32_t>(std::clamp(position, int32_t{kNearest}, int32_t{kFarthest}));
}

void CCameraSonyFCBMA130::MoveFocus(int32_t way)
{
    constexpr uint8_t kUp = 0x40, kDown = 0xC0;
    // 5 steps up give 0x45, 5 down 0xC5. Callers keep the distance within kLongestMove; 64 would
    // run into the direction bits.
    const auto step = static_cast<uint8_t>((way < 0 ? kDown : kUp) | std::abs(way));
    m_module.Do(Command::MoveFocus, step, Report::FocusMoved, kMoveMs);
    // The position is counted, not read back. A move whose report fails to come throws before this
    // and leaves the old count.
    const auto position = static_cast<int32_t>(m_focusPosition.load()) + way;
    m_focusPosition = static_cast<uint32_t>(std::clamp(position, int32_t{kNearest}, int32_t{kFarthest}));
}

// The module only knows steps, so the lens first goes to its end, wherever it is.
void CCameraSonyFCBMA130::SetFocusPosition(uint32_t position)
{
    Require(position >= kNearest && position <= kFarthest);
    const Module::Turn turn = m_module.TakeTurn();
    m_module.Send(Command::SetFocusMode, kFocusByHand);
    m_autofocus = false;
    // Pretends that the lens is at the near end, so the way to kFarthest covers the whole range.
    // Wherever the lens really was, it then stands at the far end and the count is true.
    m_focusPosition = kNearest;
    for (const uint32_t target : {kFarthest, position}) {
        // A way of 100 becomes moves of 63 and 37. If the position wanted is kFarthest itself, the
        // second target sends one move of 0 steps.
        do {
            const auto way = static_cast<int32_t>(target) - static_cast<int32_t>(m_focusPosition.load());
            MoveFocus(std::clamp(way, -kLongestMove, kLongestMove));
        } while (m_focusPosition != target);
    }
}

// ---- One search

// While the module keeps the image sharp anyway, it only begins anew, without an end to tell.
void CCameraSonyFCBMA130::FocusOnce()
{
    // Asked before taking the turn, which would wait for the running search to end instead of
    // refusing at once.
    Require(m_focusRun != kFocusRuns, kFailure);
    const Module::Turn turn = m_module.TakeTurn();
    if (m_autofocus) {
        m_module.Send(Command::SetFocusMode, kFocusByHand);
        m_autofocus = false;
        m_module.Send(Command::SetFocusMode, kFocusContinuously);
        m_autofocus = true;
        return;
    }
    m_module.Send(Command::SetFocusMode, kFocusOnce);
    m_autofocus = true;
    // Set before the worker starts, or it could overwrite the result of a search that ends
    // quickly. BeginFocusRun keeps others waiting even after this method has given its turn back.
    m_focusRun = kFocusRuns;
    m_module.BeginFocusRun();
    // Without a worker nobody else would end the run, and the next TakeTurn would wait for ever.
    if (m_worker->Trigger() != kStatusSuccess) {
        m_focusRun = kFocusFailed;
        m_module.EndFocusRun();
        throw VYIErrorException(kFailure);
    }
}

// On the worker.
void CCameraSonyFCBMA130::FollowFocusRun()
{
    const uint32_t found = AwaitFocusRun();
    if (m_stopping) { // the camera closes, or starts anew
        m_autofocus = false;
        return;
    }
    // The run still counts as going on, so nothing up to EndFocusRun may call TakeTurn or Do: the
    // worker would wait for itself. Send and ReadFocusPosition take no turn.
    const bool ended = Guarded([&] {
                           m_module.Send(Command::SetFocusMode, kFocusByHand);
                           m_autofocus = false;
                       }) == kSuccess;
    // Guarded apart, so that a failed reading keeps the old position but doesn't spoil the result
    // of the search.
    Guarded([&] { ReadFocusPosition(); });
    // The result comes before EndFocusRun, or it could overwrite the state of a search begun right
    // after. The event comes last, so whoever it wakes finds the result and needn't wait for the
    // turn.
    m_focusRun = ended ? found : uint32_t{kFocusFailed};
    m_module.EndFocusRun();
    m_device.link.Events().Signal(VY_MSG_FOCUS_DONE);
}

uint32_t CCameraSonyFCBMA130::AwaitFocusRun()
{
    constexpr uint32_t kLongestRunMs = 20'000, kPauseMs = 20;
    constexpr uint8_t kStillRuns = 1, kIsSharp = 2;
    const oslib::Stopwatch watch;
    for (uint32_t spent = 0; spent < kLongestRunMs; spent = static_cast<uint32_t>(watch.ElapsedMs())) {
        // Half of what is left: 10 s at first. If no report comes in that time, the wait throws,
        // state stays 0 and the search counts as failed. kFocusTimedOut needs a module that goes
        // on reporting kStillRuns until the 20 s are over.
        const uint32_t patienceMs = (kLongestRunMs - spent) / 2; // with a module that tells nothing
        uint8_t state = 0;
        Guarded([&] { state = m_module.WaitFor(Report::FocusRun, patienceMs, &m_stopping); });
        if (state != kStillRuns || m_stopping)
            return state == kIsSharp ? kFocusFound : kFocusFailed;
        platform::SleepMs(kPauseMs);
    }
    return kFocusTimedOut;
}

// ---- The window in which it measures

void CCameraSonyFCBMA130::FocusWindowCommand(uint32_t command, const CommandBuffer& buffer)
{
    // For answers that need the window switched on. The default, the switch itself and the presets
    // don't pass through here and work without it.
    const auto put = [&](const auto& value) {
        buffer.Expect<std::remove_cvref_t<decltype(value)>>();
        Require(m_set.focusWindowOn, kNotSupportedByCamera);
        buffer.PutRecord(value);
    };
    switch (command) {
    case VY_FOCUS_SET_WINDOW: {
        const auto window = buffer.In<VY_RECT>();
        Require(m_set.focusWindowOn, kNotSupportedByCamera);
        Require(window.x >= kWindowPosMin.x && window.x <= kWindowPosMax.x && window.y >= kWindowPosMin.y &&
                window.y <= kWindowPosMax.y);
        return SetFocusWindow(window);
    }
    case VY_FOCUS_GET_WINDOW:
        return put(m_set.focusWindow);
    case VY_FOCUS_WINDOW_DEFAULT:
        return buffer.PutRecord(kCentre);
    case VY_FOCUS_WINDOW_POS_MIN:
        return put(kWindowPosMin);
    case VY_FOCUS_WINDOW_POS_MAX:
        return put(kWindowPosMax);
    case VY_FOCUS_WINDOW_POS_INC:
        return put(VY_PAIR{1, 1});
    case VY_FOCUS_WINDOW_SIZE_MIN:
    case VY_FOCUS_WINDOW_SIZE_MAX:
        return put(kWindowSize);
    case VY_FOCUS_WINDOW_SIZE_INC:
        // The smallest and the largest size are the same, so there is no step between sizes.
        return put(VY_PAIR{0, 0});
    case VY_FOCUS_SET_WINDOW_ON:
        // Opens or shuts the window commands, and values other than 1 shut them. The module isn't
        // told, and the stored window stays.
        m_set.focusWindowOn = buffer.In() == 1;
        return;
    case VY_FOCUS_GET_WINDOW_ON:
        return buffer.Put(m_set.focusWindowOn);
    case VY_FOCUS_SET_PRESET: {
        // Ids have to match exactly: 3, the bits of two presets, is refused.
        const auto preset = std::ranges::find(kPresets, buffer.In(), &Preset::id);
        Require(preset != std::end(kPresets));
        SetFocusWindow({preset->x, preset->y, kCentre.width, kCentre.height});
        m_set.focusPreset = preset->id;
        return;
    }
    case VY_FOCUS_GET_PRESET:
        return buffer.Put(m_set.focusPreset);
    case VY_FOCUS_PRESET_DEFAULT:
        return buffer.Put(0);
    default:
        throw VYIErrorException(kNotSupported);
    }
}

// Live images always use the centre. The module counts from there, in the mirrored image.
void CCameraSonyFCBMA130::SetFocusWindow(const VY_RECT& window)
{
    // In other modes the window is just stored; SetTriggerMode sends it once the camera is ready
    // for stills.
    if (IsReady()) {
        const bool centred = window.x == kCentre.x && window.y == kCentre.y;
        m_module.Write(Register::FocusOnCentre, centred);
        if (!centred) {
            // Mirroring swaps x with 202 - x and y with 120 - y. Unmirrored, x = 10 gives 10 - 115
            // = -105; mirrored it gives 87 - 10 = 77, the same as x = 192 unmirrored. Within the
            // permitted positions the results fit a signed byte.
            const int32_t x = m_set.mirror & VY_MIRROR_LEFT_RIGHT ? 0x57 - window.x : window.x - 0x73;
            const int32_t y = m_set.mirror & VY_MIRROR_UP_DOWN ? 0x2E - window.y : window.y - 0x4A;
            m_module.Write(Register::FocusX, static_cast<uint8_t>(x));
            m_module.Write(Register::FocusY, static_cast<uint8_t>(y));
        }
        m_module.Send(Command::ApplyFocusArea, 4);
    }
    m_set.focusWindow = window;
}

}
