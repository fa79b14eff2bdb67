// Trigger, flash, I/O and the other words of the capture configuration.
#include "base/errors.h"
#include "base/sensor_traits.h"
#include "link/control.h"
#include "link/driver_base.h"
#include "link/queue.h"
#include "link/timing.h"

#include <algorithm>
#include <utility>

namespace {

// Trigger modes in which a capture may start without any image being taken.
bool AllowsZeroCount(uint32_t triggerMode)
{
    const uint32_t mode = triggerMode & 0xFFFF; // the bits above tell of the shutter
    return mode == trigger_mode::FreeRunRising || mode == trigger_mode::FreeRunFalling;
}

constexpr uint32_t kMaxTriggerCount = 1023;
constexpr uint32_t kExtensionBits = 0x03F00000; // of the I/O mode, which has a word of its own for them

// Sent even when nothing seems to change: the camera may have missed an earlier change, or only its answer
// got lost. What it hasn't heard of isn't kept.
int ChangeIo(CapEng::CaptureControl& control, auto change)
{
    // The block is copied inside the same edit that changes it, so the copy is what a failed push
    // has to put back.
    CaptureIoBlock before;
    const bool isOpen = control.Edit([&](CaptureConfigRecord& config) {
        before = config.io;
        change(config.io);
    });
    if (!isOpen)
        return kFailure;
    if (control.PushIoBlock())
        return kSuccess;
    control.Edit([&](CaptureConfigRecord& config) { config.io = before; });
    return kFailure;
}

}

int CDrvQueueMgr::EditConfig(auto change)
{
    return m_open && m_control->Edit(change) ? kSuccess : kFailure;
}

// The target is written only on success, and GetTriggerDelayValue builds on that.
template <class Value>
int CDrvQueueMgr::ReadConfig(Value* value, auto read)
{
    if (!m_open)
        return kFailure;
    *value = read(m_control->GetWantedConfig());
    return kSuccess;
}

// ---- trigger

int CDrvQueueMgr::HasTrigger(uint32_t* has)
{
    if (!m_open)
        return kFailure;
    // For Zent boards the answer depends on the flags that RefreshIoState reads from the camera,
    // so a trigger shows up only once they have been fetched.
    constexpr uint32_t canTrigger = 1;
    *has = board.IsGigE() || (board.IsZent() && m_ioFlags & canTrigger) ||
           (board.IsUsb3() && !board.lacksTrigger);
    return kSuccess;
}

int CDrvQueueMgr::CheckTrigger()
{
    uint32_t has;
    if (int code = HasTrigger(&has))
        return code;
    return has ? kSuccess : kNotSupported;
}

int CDrvQueueMgr::GetImagesPerTriggerRange(ValueRange* range)
{
    if (int code = CheckTrigger())
        return code;
    const uint32_t least = AllowsZeroCount(GetTriggerMode()) ? 0 : 1;
    *range = {least, kMaxTriggerCount, 1, least, 0};
    return kSuccess;
}

int CDrvQueueMgr::SetImagesPerTrigger(uint32_t count)
{
    ValueRange range;
    if (int code = GetImagesPerTriggerRange(&range))
        return code;
    CheckRange(count, range.minimum, range.maximum, range.increment);
    // Marks the count as chosen, so that ApplyTriggerMode doesn't put 0 in its place when a
    // free-run mode follows.
    m_countForced = true;
    if (int code = EditConfig([&](CaptureConfigRecord& config) { config.trigger.count = count; }))
        return code;
    return m_control->PushTiming() ? kSuccess : kFailure;
}

int CDrvQueueMgr::GetImagesPerTrigger(uint32_t* count)
{
    if (int code = CheckTrigger())
        return code;
    return ReadConfig(count, [](const CaptureConfigRecord& config) { return config.trigger.count; });
}

int CDrvQueueMgr::ApplyTriggerMode(uint32_t mode, bool low16Only)
{
    const bool hasCount = CheckTrigger() == kSuccess;
    return EditConfig([&](CaptureConfigRecord& config) {
        CaptureTriggerBlock& trigger = config.trigger;
        // With low16Only the upper half survives a change of the trigger alone: 0x20000 with a new
        // mode of 0x8 becomes 0x20008.
        trigger.mode = low16Only ? (trigger.mode & 0xFFFF0000) | (mode & 0xFFFF) : mode;
        if (!hasCount)
            return;
        // While m_countForced is false, entering a free-run mode sets the count to 0 and raises
        // the flag. Leaving it turns 0 into 1 and clears the flag, so the next entry gives 0
        // again. A chosen count of 5 stays 5 through both changes.
        if (AllowsZeroCount(mode)) {
            if (!std::exchange(m_countForced, true)) // a count that was chosen stays
                trigger.count = 0;
        } else if (trigger.count == 0) {
            trigger.count = 1;
            m_countForced = false;
        }
    });
}

uint32_t CDrvQueueMgr::GetTriggerMode()
{
    return m_open ? m_control->GetWantedConfig().trigger.mode : 0;
}

// When closed, the mode reads as 0, so the output is defined even for a caller that ignores the
// result, as SetFlashParams does.
bool CDrvQueueMgr::TestTriggerBits(uint32_t mask, uint32_t* any)
{
    *any = (GetTriggerMode() & mask) != 0;
    return m_open;
}

bool CDrvQueueMgr::IsTriggerActive(uint32_t* active)
{
    return TestTriggerBits(0xFFFF, active); // the bits above tell of the shutter, also in free run
}

int CDrvQueueMgr::IsOneShotTrigger(uint32_t* result)
{
    if (int code = CheckTrigger())
        return code;
    const uint32_t mode = GetTriggerMode();
    *result = mode == trigger_mode::Software || mode == trigger_mode::Rising || mode == trigger_mode::Falling;
    return kSuccess;
}

int CDrvQueueMgr::SetTriggerDelay(uint32_t microseconds)
{
    // 0 means no delay and must stay 0; other values are raised to the minimum.
    const uint32_t delay = microseconds ? std::max(microseconds, GetMinTriggerDelay()) : 0;
    if (EditConfig([&](CaptureConfigRecord& config) { config.trigger.delay = delay; }))
        return kFailure;
    // The delay is part of the time an image may take, so the time-outs must be worked out again.
    return UpdateCaptureTimeout(0);
}

int CDrvQueueMgr::GetTriggerDelay(uint32_t* microseconds)
{
    return ReadConfig(microseconds, [](const CaptureConfigRecord& config) { return config.trigger.delay; });
}

uint32_t CDrvQueueMgr::GetTriggerDelayValue()
{
    // ReadConfig leaves its target alone when closed, so the answer is then 0xFFFFFFFF.
    uint32_t delay = 0xFFFFFFFF;
    GetTriggerDelay(&delay);
    return delay;
}

int CDrvQueueMgr::SetGlobalResetTime(uint32_t microseconds)
{
    // std::clamp needs a lower bound no higher than the upper one, so GetMinTriggerDelay must not
    // exceed 16383.
    const uint32_t value = microseconds ? std::clamp(microseconds, GetMinTriggerDelay(), 16383u) : 0;
    return EditConfig([&](CaptureConfigRecord& config) { config.trigger.globalResetTime = value; });
}

int CDrvQueueMgr::GetGlobalResetTime(uint32_t* microseconds)
{
    return ReadConfig(microseconds,
                      [](const CaptureConfigRecord& config) { return config.trigger.globalResetTime; });
}

int CDrvQueueMgr::TellShutterMode(bool on)
{
    return ChangeTriggerBit(0x20000, on);
}

int CDrvQueueMgr::TellGlobalShutter(bool on)
{
    return ChangeTriggerBit(0x10000, on);
}

int CDrvQueueMgr::ChangeTriggerBit(uint32_t bit, bool on)
{
    if (!m_open)
        return kFailure;
    CaptureHold hold(*this);
    if (hold.Result())
        return hold.Result();
    const int code = EditConfig([&](CaptureConfigRecord& config) {
        config.trigger.mode = on ? config.trigger.mode | bit : config.trigger.mode & ~bit;
    });
    // Released by hand and not by leaving the scope, so that its result can be returned. This
    // happens even when the edit failed, and the edit's error then comes first.
    const int released = hold.Release();
    return code != kSuccess ? code : released;
}

// ---- flash

uint32_t CDrvQueueMgr::GetFlashDelayMin() const
{
    return IsNetworkCamera() || board.fastLink ? 1 : 40;
}

int CDrvQueueMgr::SetFlashParams(uint32_t delay, uint32_t duration, uint32_t period)
{
    if (!m_open)
        return kFailure;
    if (TraitsOf(board.sensorId).flashFollowsFrames) {
        // For these sensors the caller's period doesn't count. It becomes the frame period times
        // ten, so 4000 gives 40000, or 0 if the duration is 0 or no trigger is active.
        uint32_t triggered;
        IsTriggerActive(&triggered);
        period = duration && triggered ? GetFramePeriod() * 10 : 0;
    }
    return StoreFlash(delay ? std::max(delay, GetFlashDelayMin()) : 0, duration, period);
}

int CDrvQueueMgr::SetFlashDelayDuration(uint32_t delay, uint32_t duration, uint32_t offset)
{
    if (!m_open)
        return kFailure;
    const CapEng::FlashTimes wanted{delay, duration, offset};
    // The sum is formed in 64 bits so that it can't overflow. With a minimum of 40, a delay of -10
    // and an offset of 50 begin at 40 and are kept; an offset of 49 begins at 39, and both become
    // 0.
    const int64_t begin = int64_t{static_cast<int32_t>(delay)} + offset; // a delay may be negative
    if (begin < GetFlashDelayMin())
        delay = offset = 0;
    const int code = StoreFlash(delay, duration, offset);
    // StoreFlash has just noted the adjusted times as wanted, so this must come after it to put
    // the caller's own in their place.
    if (code == kSuccess)
        m_control->SetWantedFlash(wanted);
    return code;
}

int CDrvQueueMgr::StoreFlash(uint32_t delay, uint32_t duration, uint32_t period)
{
    if (duration)
        duration = std::max(duration, GetFlashDurationMin());
    const int code = !m_open ? int{kFailure} : ChangeIo(*m_control, [&](CaptureIoBlock& io) {
        io.flashDelay = delay;
        io.flashDuration = duration;
        io.flashPeriod = period;
    });
    // Only times that were pushed successfully become the wanted ones; after a failed push
    // ChangeIo has restored the old block.
    if (code == kSuccess)
        m_control->SetWantedFlash({delay, duration, period});
    return code;
}

int CDrvQueueMgr::GetFlashTimes(uint32_t* flashDelay, uint32_t* flashDuration)
{
    CaptureIoBlock io;
    if (ReadConfig(&io, [](const CaptureConfigRecord& config) { return config.io; }))
        return kFailure;
    *flashDelay = io.flashDelay;
    *flashDuration = io.flashDuration;
    return kSuccess;
}

// ---- I/O

int CDrvQueueMgr::SetIoModeBits(uint32_t bits)
{
    return !m_open ? int{kFailure} : ChangeIo(*m_control, [&](CaptureIoBlock& io) {
        // The low half of the mode, where SetIoModeNibble keeps its four bits, is preserved. The
        // six extension bits move down into their own word: 0x80500000 puts 0x80000000 into the
        // mode and 5 into the extension.
        io.ioMode = (io.ioMode & 0xFFFF) | (bits & ~kExtensionBits);
        io.ioModeExtension = (bits & kExtensionBits) >> 20;
        if (TraitsOf(board.sensorId).flashFollowsFrames)
            io.flashPeriod = 0;
    });
}

int CDrvQueueMgr::GetIoModeBits(uint32_t* bits)
{
    return ReadConfig(bits, [](const CaptureConfigRecord& config) {
        // The reverse of SetIoModeBits: 5 << 20 and 0x80000000 make 0x80500000 again. The low half
        // is left out.
        return config.io.ioModeExtension << 20 | (config.io.ioMode & 0xFFFF0000);
    });
}

void CDrvQueueMgr::SetIoModeNibble(uint32_t value)
{
    m_control->Edit(
        [&](CaptureConfigRecord& config) { config.io.ioMode = (config.io.ioMode & ~0xFu) | (value & 0xF); });
    m_control->PushIoBlock();
}

int CDrvQueueMgr::PushIoBlock()
{
    return m_open && m_control->PushIoBlock() ? kSuccess : kFailure;
}

uint32_t CDrvQueueMgr::GetIoExtensionState() const
{
    return board.IsZent() ? m_ioExtension : 0;
}

bool CDrvQueueMgr::IsIoFlag2() const
{
    return board.IsZent() && m_ioFlags & 4;
}

int CDrvQueueMgr::RefreshIoState()
{
    if (!board.IsZent())
        return kNotSupported;
    constexpr uint8_t length = 18;
    CameraMessage message{.number = 0x2240, .data = {}};
    if (int code = m_driver.ExchangeShortMessage(&message, length))
        return code;
    struct
    {
        uint16_t ioMode;
        uint16_t reserved2;
        uint32_t extension;
        uint32_t flags;
    } answer; // at byte 6 of the message
    // The 12 bytes of the struct run from byte 6 to the end of the 18-byte message. Its members
    // follow each other without gaps, so adding or reordering one would shift what is read.
    std::copy_n(message.data + 4, sizeof answer, reinterpret_cast<uint8_t*>(&answer));
    m_ioExtension = answer.extension;
    m_ioFlags = answer.flags;
    // The camera's 16 bits become the upper half and the lower half is cleared. The extension goes
    // to m_ioExtension only, not into the configuration.
    return EditConfig([&](CaptureConfigRecord& config) { config.io.ioMode = uint32_t{answer.ioMode} << 16; });
}

// ---- single words

int CDrvQueueMgr::SetCaptureAoiMode(uint32_t aoiMode)
{
    // Only the wanted configuration changes here, without a push, as with the capture format and
    // the trigger input. SetReadoutDelay also pushes the timing.
    return EditConfig([&](CaptureConfigRecord& config) { config.aoiMode = aoiMode; });
}

int CDrvQueueMgr::GetCaptureAoiMode(uint32_t* aoiMode)
{
    return ReadConfig(aoiMode, [](const CaptureConfigRecord& config) { return config.aoiMode; });
}

int CDrvQueueMgr::SetCaptureFormat(uint8_t value)
{
    return EditConfig([&](CaptureConfigRecord& config) { config.captureFormat = value; });
}

int CDrvQueueMgr::GetCaptureFormat(uint32_t* value)
{
    return ReadConfig(value, [](const CaptureConfigRecord& config) { return config.captureFormat; });
}

int CDrvQueueMgr::SetReadoutDelay(uint32_t value)
{
    if (EditConfig([&](CaptureConfigRecord& config) { config.readoutDelay = value; }))
        return kFailure;
    return m_control->PushTiming() ? kSuccess : kFailure;
}

int CDrvQueueMgr::SetTriggerInput(uint32_t value)
{
    return EditConfig([&](CaptureConfigRecord& config) { config.trigger.input = value; });
}

int CDrvQueueMgr::GetTriggerInput(uint32_t* value)
{
    return ReadConfig(value, [](const CaptureConfigRecord& config) { return config.trigger.input; });
}

int CDrvQueueMgr::SetExtraDataWords(uint8_t value)
{
    // A board needs block status or the compact form, one of the two being enough; others are
    // refused and the configuration stays as it was.
    if (!board.blockStatus && !board.isCompact)
        return kNotSupported;
    return EditConfig([&](CaptureConfigRecord& config) { config.extraDataWords = value; });
}
