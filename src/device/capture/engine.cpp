/*
 * Starts, awaits and ends captures of single and of live images, and runs the thread that handles
 * what the driver reports. A start checks trigger, flash mode and memories, resets the flags of
 * the last image and gets a sequence number from the driver. The capture thread works through the
 * completions in turns, and a waiting caller sleeps on m_stateChanged until m_finishedSequence
 * equals its number or WakeWaiters interrupts it. m_stateMutex guards the state of the images and
 * m_memoryMutex the memories; where both are needed, m_memoryMutex is taken first.
 * InitCaptureEngine comes before a capture, while Shutdown and ResumeCapture stop and renew the
 * thread in between without a new initialisation.
 */
#include "device/capture/engine.h"

#include "base/errors.h"
#include "base/sensor_traits.h"
#include "device/board.h"
#include "device/capture/engine_parts.h"
#include "device/conversion/engine.h"
#include "device/device.h"
#include "device/memory/camera_memory.h"
#include "device/watched_stream.h"
#include "link/event_record.h"
#include "link/pool.h"
#include "link/timing.h"
#include "platform/cancellation.h"
#include "process/process.h"

#include "img/pixel_types.h"

#include <vyra/vyra.h>

#include <algorithm>
#include <chrono>
#include <tuple>

namespace {

// Times 10 this is 4294967290 ms, the last multiple of 10 that 32 bits hold.
constexpr int32_t kLongestWait = 429496729; // in 10 ms; more does not fit the driver's time-outs
constexpr int32_t kShortestLiveWait = 4, kShortestWait = 5; // 10 ms
constexpr uint32_t kStartTimeoutMs = 60000;
constexpr auto kWaitSlice = std::chrono::milliseconds(100);

// The table is read both ways: SetExternalTrigger searches by the low byte of apiMode,
// GetExternalTrigger by code.
struct TriggerCode
{
    uint32_t apiMode, code;
};

constexpr TriggerCode kTriggerCodes[] = {
    {VY_TRIGGER_OFF, trigger_mode::Off},
    {VY_TRIGGER_SOFTWARE, trigger_mode::Software},
    {VY_TRIGGER_RISING, trigger_mode::Rising},
    {VY_TRIGGER_SYNC_RISING, trigger_mode::SyncRising},
    {VY_TRIGGER_FALLING, trigger_mode::Falling},
    {VY_TRIGGER_SYNC_FALLING, trigger_mode::SyncFalling},
    {VY_TRIGGER_FREERUN_RISING, trigger_mode::FreeRunRising},
    {VY_TRIGGER_FREERUN_FALLING, trigger_mode::FreeRunFalling},
};
}

CCaptureEngine::CCaptureEngine(CDevice& device, CMemory& memory)
    : imageQueue(memory), m_device(device), m_memory(memory), m_parts(std::make_unique<Parts>())
{
}

CCaptureEngine::~CCaptureEngine()
{
    ExitCaptureEngine();
}

// ---- start and end

int CCaptureEngine::InitCaptureEngine()
{
    // Must come before the lock, since ExitCaptureEngine takes m_initMutex itself.
    if (m_initialised)
        ExitCaptureEngine();
    std::lock_guard lock(m_initMutex);
    m_displayMode = kBitmapDisplay;
    m_displayWindow = 0;
    m_keyColor = 0xFF00FF;
    ResetImageState(1);
    if (!m_device.link.InitCapture())
        return kFailure;
    // Before the first capture there is nothing to wait for, so IsVideoFinish already answers 1.
    m_frameReceived = true;
    m_frameDone = true;
    m_displayDone.Reset();
    m_leavesImages = false;
    m_initialised = true;
    StartCaptureThread();
    std::ignore = ApplyColorCorrection(0, nullptr); // the camera itself begins without any
    // An exception here doesn't undo the start; the engine then works without new access to the
    // camera's memory.
    Guarded([&] { SetCameraMemoryMode(VY_TRANSFER_AT_ONCE, m_device.link.board.IsGigE()); });
    return kSuccess;
}

void CCaptureEngine::ExitCaptureEngine()
{
    std::lock_guard lock(m_initMutex);
    // The exchange lets one caller through; a second call, such as the destructor's after an
    // explicit exit, returns at once.
    if (!m_initialised.exchange(false))
        return;
    CDrvQueueMgr& link = m_device.link;
    uint32_t live = 0;
    if (link.IsCapturing(&live) && live)
        std::ignore = link.StopLive(VY_STOP_NOW); // closing stops it in any case
    imageQueue.Exit();
    // Waiters are released and the thread is ended before the capture is closed, as the thread
    // works with the link to its last turn.
    WakeWaiters();
    StopCaptureThread();
    link.CloseCapture();
    ReleaseDisplayMemory();
    ResetImageState(1);
    m_lastReportedSequence = 0;
}

void CCaptureEngine::Shutdown()
{
    // m_initialised and the display memory stay as they are, unlike in ExitCaptureEngine, so that
    // ResumeCapture can go on from here.
    if (!m_initialised)
        return;
    CDrvQueueMgr& link = m_device.link;
    uint32_t running = 0, live = 0;
    const bool awaitsImage = link.IsCapturing(&running) && running && !link.IsLiveEndless(&live);
    if (awaitsImage)
        m_transferFailed = true; // before anybody hears that the capture is over
    WakeWaiters();
    std::ignore = link.StopLive(VY_DONT_WAIT); // a camera that is gone has stopped
    link.turns.AwaitArrivedOfGoneCamera();
    StopCaptureThread();
    // Asked once the thread has stopped, because until then it might still have finished the
    // image.
    if (awaitsImage && !IsFinished())
        ReportInterruption();
    link.CloseCaptureControl();
}

int CCaptureEngine::ResumeCapture()
{
    if (!m_initialised)
        return kFailure;
    if (int code = m_device.link.ReloadCaptureControl())
        return code;
    // The thread starts only after the control is loaded again, because it works with the link
    // from its first turn.
    StartCaptureThread();
    if (auto memory = GetCameraMemory()) {
        memory->Reset();
        memory->Activate();
    }
    return kSuccess;
}

void CCaptureEngine::WakeWaiters()
{
    {
        // A count, not a flag: each waiter compares it with the value it read at its start, so one
        // interruption ends all waits under way and none that begin later. Under the mutex, so
        // that no waiter misses it between its test and its sleep.
        std::lock_guard lock(m_stateMutex);
        ++m_interruptions;
    }
    m_stateChanged.notify_all();
    // These serve callers that poll with IsVideoFinish or wait in WaitForDisplayDone, not on the
    // condition variable.
    m_frameReceived = true;
    m_frameDone = true;
    m_displayDone.Set();
}

// ---- the capture thread

void CCaptureEngine::StartCaptureThread()
{
    if (m_thread.joinable())
        return;
    // StopCaptureThread leaves this true; it has to be cleared before the thread exists, or its
    // loop would end at once.
    m_exit = false;
    m_isIdle = true;
    m_thread = std::thread([this] { RunCaptureThread(); });
}

void CCaptureEngine::StopCaptureThread()
{
    // Set before the wake below, so that the thread finds it when it tests its loop again.
    m_exit = true;
    if (!m_thread.joinable())
        return;
    // A thread can't join itself.
    if (m_thread.get_id() == std::this_thread::get_id()) {
        // The application's function has called exit(), so this thread never returns to its image.
        m_thread.detach();
    } else {
        m_device.link.turns.Wake();
        m_thread.join();
    }
    m_device.link.turns.Forget();
}

void CCaptureEngine::RunCaptureThread()
{
    const platform::Uncancelled throughout; // functions of the application may cancel their thread
    CDrvQueueMgr& link = m_device.link;
    while (!m_exit) {
        // Without a turn the loop just tests m_exit again.
        if (!link.turns.Begin())
            continue;
        m_isIdle = false;
        // If something throws before HandleCompletions has answered, this stays true and the
        // thread counts as idle.
        bool isIdle = true;
        Guarded([&] {               // what is left over is handled with the next image
            link.PollCompletions(); // a driver that doesn't answer may have told of some before
            link.WaitRequestIdle(kStartTimeoutMs);
            isIdle = HandleCompletions();
        });
        link.turns.End();
        if (isIdle) {
            // Under the mutex, or AwaitIdle could test m_isIdle just before the change and sleep
            // through the notification.
            std::lock_guard lock(m_stateMutex);
            m_isIdle = true;
        }
        // Sent after each turn, idle or not: WaitForImage listens here, too.
        m_stateChanged.notify_all();
    }
}

// Those that wait now. Answers whether no others have come meanwhile: they get the next turn.
bool CCaptureEngine::HandleCompletions()
{
    CDrvQueueMgr& link = m_device.link;
    // The number is fetched once, so completions that arrive during the loop wait for the next
    // turn and can't keep this one going for ever.
    for (uint32_t left = link.GetWaitingCompletions(); left > 0; --left) {
        CompletionRecord record{};
        ImageSlot* slot = nullptr;
        if (m_exit || link.turns.MustLeave() || !link.PeekCompletion(&record, &slot) ||
            record.tag == CompletionRecord::NothingWaits)
            return true;
        // The tag is a set of bits, apart from NothingWaits, which is compared as a whole. An
        // acknowledged stop may therefore come along with a completion that still has to be
        // handled.
        if (record.tag & CompletionRecord::NewTimeout)
            link.OnStopAcknowledged(record.sequence);
        HandleCompletion(record, slot);
        // Whatever became of the image, the driver needs its slot again. One that is gone doesn't take it.
        uint32_t remaining = 0;
        if (slot)
            link.TakeCompletion(&remaining);
        m_device.controls.OnCompletionHandled();
    }
    const bool isIdle = link.GetWaitingCompletions() == 0;
    // The thread has to be woken for the rest, as their own arrival may have fallen into this
    // turn.
    if (!isIdle)
        link.turns.Wake();
    return isIdle;
}

// ---- starting a capture

int CCaptureEngine::CaptureVideo(int32_t wait, bool checkMemories)
{
    CDrvQueueMgr& link = m_device.link;
    if (!m_initialised)
        return kFailure;
    // 0 starts the capture and returns without waiting.
    if (wait < 0 || wait > kLongestWait)
        return kInvalidParameter;
    uint32_t running = 0, live = 0, triggered = 0;
    if (!link.IsCapturing(&running))
        return kFailure;
    // Live images and a single one still on its way refuse a new start. A single image that has
    // come counts as over, even if the driver still says that it runs.
    if (running && ((link.IsLiveEndless(&live) && live) || !IsFinished()))
        return kCaptureRunning;
    if (running) {
        if (int code = link.StopLive(VY_DONT_WAIT)) // a start would take it for its own
            return code;
    }
    if (!link.IsTriggerActive(&triggered))
        return kFailure;
    if (triggered && !m_allowsLiveWithTrigger)
        return kNotWithTrigger;
    if (int code = AdaptFlashMode(triggered))
        return code;
    if (int code = FollowStreamForCapture(m_device))
        return code;
    // Without the check the sequence goes on from its present position; only the next memory is
    // worked out anew.
    if (checkMemories) {
        if (int code = PrepareSequence())
            return code;
    } else {
        FollowSequence();
    }

    if (int code = PrepareStart(wait, true))
        return code;
    const SettingsLock::Loan loan(m_device.controls.settingsLock, wait != 0);
    uint32_t sequence = 0;
    // 0 asks for live images; FreezeVideo passes 1 for a single one.
    int result = link.StartCapture(&sequence, 0);
    if (result != kSuccess)
        return result;
    if (wait != 0) {
        result = WaitForImage(wait, kShortestLiveWait, sequence);
        // Live images go on after one that is lost, unless the camera itself has given up.
        if (result == kSuccess && link.IsCapturing(&running) && !running)
            result = ResultOfImage();
    }
    return result;
}

int CCaptureEngine::FreezeVideo(int32_t wait)
{
    CDrvQueueMgr& link = m_device.link;
    uint32_t running = 0, live = 0;
    if (!m_initialised || !link.IsCapturing(&running))
        return kFailure;
    if (int code = FollowStreamForCapture(m_device))
        return code;
    // PrepareSequence clears the flag when the memory fits, so a series of single images is
    // checked once and not before each.
    if (m_checkMemories) {
        if (int code = PrepareSequence())
            return code;
    }
    // Stops live images, or a capture whose image has come. A single image still awaited is left
    // alone, and StartCapture's code decides.
    if (running && ((link.IsLiveEndless(&live) && live) || IsFinished())) {
        if (int code = link.StopLive(VY_DONT_WAIT))
            return code;
    }

    if (int code = PrepareStart(wait, false))
        return code;
    const SettingsLock::Loan loan(m_device.controls.settingsLock, wait != 0);
    uint32_t sequence = 0;
    if (int code = link.StartCapture(&sequence, 1))
        return code;
    if (wait == 0)
        return kSuccess;
    if (wait < 0 || wait > kLongestWait)
        return kInvalidParameter; // the image comes all the same
    const int code = WaitForImage(wait, kShortestWait, sequence);
    // With the image it has ended, though the driver's word of it may still be on its way.
    std::ignore = link.StopLive(VY_DONT_WAIT);
    // A timeout goes before the image's own result, which may still be that of an earlier state.
    return code != kSuccess ? code : ResultOfImage();
}

// Of a capture of one image, the driver's word that it stopped may still be on its way.
bool CCaptureEngine::IsFinished()
{
    uint32_t state = 0, sequence = 0;
    // If the driver doesn't answer, the image counts as not finished. Otherwise its number
    // decides: state 7 at the driver and 7 in m_finishedSequence mean that the thread has handled
    // it.
    if (!m_device.link.GetCaptureState(&state, &sequence))
        return false;
    std::lock_guard lock(m_stateMutex);
    return m_finishedSequence == sequence;
}

int CCaptureEngine::Pause(bool* paused)
{
    CDrvQueueMgr& link = m_device.link;
    uint32_t running = 0, live = 0;
    if (!link.IsOpen() || !link.IsCapturing(&running))
        return kSuccess;
    // Here and in the other early returns *paused is not written, so the caller has to set it
    // beforehand.
    if (!running) {
        link.turns.AwaitArrived();
        return kSuccess;
    }
    link.IsLiveEndless(&live);
    // Noted before the stop: Resume needs to know what ran and at what size.
    m_paused.wasLive = live;
    link.GetCaptureSize(&m_paused.width, &m_paused.height, false, false);
    if (link.StopLive(VY_STOP_NOW) != kSuccess)
        return kFailure;
    *paused = live || !IsFinished(); // a single image may have come just before
    return kSuccess;
}

int CCaptureEngine::Resume(bool waitForFirstImage)
{
    CDrvQueueMgr& link = m_device.link;
    uint32_t width = 0, height = 0, sequence = 0;
    link.GetCaptureSize(&width, &height, false, false);
    const auto memory = GetCameraMemory();
    if (memory && (width != m_paused.width || height != m_paused.height))
        memory->Reset();   // images of the former size can't be fetched any more
    if (!m_paused.wasLive) // else CaptureVideo does it
        FollowSequence();

    // Live images start through CaptureVideo with all its checks, a single one directly at the
    // driver.
    const int code =
        m_paused.wasLive ? link.Host().CaptureVideo(waitForFirstImage, 0) : link.StartCapture(&sequence, 1);
    // Somebody may still be waiting for images that now don't come.
    if (code != kSuccess)
        ReportInterruption();
    return code;
}

// Flash modes exist for triggered and for free running cameras; each has its counterpart.
int CCaptureEngine::AdaptFlashMode(bool triggered)
{
    struct Pair
    {
        uint32_t freeRunning, triggered;
    };
    constexpr Pair pairs[] = {{VY_FLASH_LIVE_LOW, VY_FLASH_TRIGGERED_LOW},
                              {VY_FLASH_LIVE_HIGH, VY_FLASH_TRIGGERED_HIGH}};
    uint32_t bits = 0;
    if (int code = m_device.link.GetIoModeBits(&bits))
        return code;
    constexpr uint32_t kModeBits = 7 << 16; // above them are the pins that flash, too
    for (const Pair& pair : pairs) {
        const uint32_t wrong = triggered ? pair.freeRunning : pair.triggered;
        const uint32_t right = triggered ? pair.triggered : pair.freeRunning;
        // Only the two pairs above are changed; another mode passes through. With a trigger,
        // VY_FLASH_LIVE_HIGH in bits 16 to 18 becomes VY_FLASH_TRIGGERED_HIGH, and the bits around
        // it stay.
        if ((bits & kModeBits) != wrong << 16)
            continue;
        const auto adapt = [&] { return m_device.link.SetIoModeBits((bits & ~kModeBits) | right << 16); };
        const int code = adapt();
        // A refused setting is tried once more, and the second answer counts.
        return code != kSuccess ? adapt() : code;
    }
    return kSuccess;
}

int CCaptureEngine::PrepareStart(int32_t wait, bool endless)
{
    CDrvQueueMgr& link = m_device.link;
    if (m_displayMode & kDirectDrawDisplay)
        RedrawDisplay();
    // Cleared before the start, because the image may arrive before StartCapture has returned.
    m_frameReceived = false;
    m_frameDone = false;
    m_transferFailed = false;
    {
        std::lock_guard lock(m_stateMutex);
        m_previous.frameNumber = m_current.frameNumber = 0; // the first frame rate is told by the driver
    }
    // For a single image a failed time-out setting is no reason to give up; for live images it is.
    if (int code = link.UpdateCaptureTimeout(wait); code != kSuccess && endless)
        return code;
    if (int code = UpdateDeviceColorCorrection())
        return code;
    m_isNewCapture = true;
    return kSuccess;
}

uint32_t CCaptureEngine::MemoryAt(uint32_t position)
{
    // The display memory is the only target then, whatever the position. Otherwise an id of 0
    // means that the sequence has nothing there.
    if (m_displayMode & kLibraryDisplay)
        return CMemory::kDisplayMemoryId;
    uint32_t memoryId = 0;
    m_device.sequence.GetImageAt(position, &memoryId);
    return memoryId;
}

// That the next image goes to, unless the application locks or unlocks some meanwhile. Doesn't wait: the
// capture thread may need the memory mutex before it lets go of an image.
uint32_t CCaptureEngine::NextMemory()
{
    // At least 1, or an empty sequence would divide by zero below.
    const uint32_t count = std::max(m_device.sequence.GetLength(), 1u);
    // Begins behind the current position and ends with it: with 3 memories and m_position 2 the
    // order is 0, 1, 2. If none is free, the first of these is named all the same.
    for (uint32_t step = 1; step <= count; ++step) {
        const uint32_t memoryId = MemoryAt((m_position + step) % count);
        if (m_memory.IsFree(memoryId))
            return memoryId;
    }
    return MemoryAt((m_position + 1) % count);
}

int CCaptureEngine::PrepareSequence()
{
    std::lock_guard lock(m_memoryMutex);
    if (!(m_displayMode & kLibraryDisplay)) {
        const uint32_t length = m_device.sequence.GetLength();
        if (length == 0)
            return kNoActiveMemory;
        // The step to the next image then leads to the beginning: with 3 memories 2 + 1 is 3, and
        // modulo 3 that is 0. Set before CheckMemorySize, which asks NextMemory.
        m_position = length - 1;
        ++m_starts;
    }
    if (int code = CheckMemorySize())
        return code;
    // Only after success, so that a memory that is too small is found again by the next
    // FreezeVideo.
    m_checkMemories = false;
    ResetImageState(MemoryAt(0));
    FollowSequence();
    return kSuccess;
}

// For whoever asks before the next image comes. The application may have changed the sequence meanwhile.
void CCaptureEngine::FollowSequence()
{
    std::lock_guard memories(m_memoryMutex);
    // Worked out before the state is locked, so that m_stateMutex is held only for the assignment.
    const uint32_t next = NextMemory(), first = MemoryAt(0);
    std::lock_guard lock(m_stateMutex);
    m_state.nextImage = next;
    // The memory of the last image may have been freed meanwhile; the first of the sequence stands
    // in for it.
    if (!m_memory.GetElement(m_state.lastImage))
        m_state.lastImage = first;
}

int CCaptureEngine::CheckMemorySize()
{
    CDrvQueueMgr& link = m_device.link;
    const renderer::CEngine& conversion = m_device.conversion;
    uint32_t width = 0, height = 0;
    if (int code = link.GetCaptureSize(&width, &height, conversion.aoiXAbsolute, conversion.aoiYAbsolute))
        return code;
    ImageMemoryDescriptor memory;
    // Only the memory that comes next is looked at, not the whole sequence.
    if (int code = m_memory.GetDescriptor(NextMemory(), memory))
        return code;
    uint8_t bytesPerPixel = 0;
    // For planar images and the display memory bytesPerPixel stays 0, so the test of the pitch
    // below is always met.
    const bool isPlanar = link.colorMode & renderer::Planar;
    if (!(m_displayMode & kLibraryDisplay) && !isPlanar)
        BytesPerPixelOfColorMode(link.colorMode & 0x7F, &bytesPerPixel);
    // An image 1280 wide with 3 bytes per pixel needs a pitch of 3840. Embedded lines need no
    // room: with 2 of them, 1024 lines are enough for a height of 1026.
    const bool fits = uint32_t(memory.width) >= width && memory.height + link.embeddedLines >= height &&
                      memory.pitch >= size_t(width) * bytesPerPixel;
    return fits ? kSuccess : kBufferTooSmall;
}

// Budget and wait count 10 ms; at least one slice passes.
int CCaptureEngine::WaitForImage(int32_t wait, int32_t shortest, uint32_t sequence)
{
    // A slice of 100 ms costs 10. With wait 100 the budget is 101: after ten slices 1 is left, the
    // eleventh makes it -9, so the time-out comes after about 1.1 s. A wait of 1 has no limit and
    // ends only with the image, an interruption or a busy handle.
    int32_t budget = std::max(wait + 1, shortest);
    std::unique_lock lock(m_stateMutex);
    const uint64_t interruptions = m_interruptions;
    auto isOver = [&] { return m_finishedSequence == sequence || m_interruptions != interruptions; };
    while (!m_stateChanged.wait_for(lock, kWaitSlice, isOver)) {
        if (GetProcess().IsCurrentHandleBusy())
            return kTimeout;
        budget -= 10;
        if (wait != 1 && budget < 0)
            return kTimeout;
    }
    // An interruption ends the loop as well; unless the image has come, it counts as a timeout.
    return m_finishedSequence == sequence ? kSuccess : kTimeout;
}

int CCaptureEngine::ResultOfImage()
{
    ActiveImageState state;
    GetActiveImageState(state);
    // The top bit marks a failure and the low byte says which: 0x80000005 is failure 5, while
    // 0x80000000 has no code and passes as success.
    const bool failed = int32_t(state.lastStatus) < 0;
    const auto code = uint8_t(state.lastStatus);
    if (!failed || code == 0)
        return kSuccess;
    if (CaptureStatusRecord::IsCounted(code)) // the image's own way has told the application
        return state.lastResult;
    SetResult(state.lastStatus, kFailure);
    m_device.events.SignalError(code);
    return kFailure;
}

void CCaptureEngine::ResetImageState(uint32_t memoryId)
{
    std::lock_guard lock(m_stateMutex);
    // Everything not named here, such as the status and result of the last image, goes back to its
    // default.
    m_state = {.lastImage = memoryId, .nextImage = memoryId};
}

void CCaptureEngine::SetImageMemoryChanged(uint32_t memoryId)
{
    ResetImageState(memoryId);
}

// ---- trigger and frame rate

// Whoever has just got an image may be faster than the thread that brought it.
bool CCaptureEngine::AwaitIdle()
{
    constexpr auto kPatience = std::chrono::milliseconds(300);
    // The capture thread would wait for itself until the time is up.
    if (m_device.link.turns.IsCaptureThread())
        return false;
    std::unique_lock lock(m_stateMutex);
    return m_stateChanged.wait_for(lock, kPatience, [&] { return m_isIdle.load(); });
}

int CCaptureEngine::ForceTrigger()
{
    constexpr uint16_t kTriggerMessage = 0x0A40;
    if (!m_initialised)
        return kFailure;
    CameraMessage message{};
    message.number = kTriggerMessage;
    // Without a status block the message is only sent, and not while the thread is busy with an
    // image. With one the camera replies, and the reply tells whether it triggered.
    if (!m_device.link.board.blockStatus)
        return AwaitIdle() ? m_device.driver.SendMessage(&message, 2) : kFailure;
    if (int code = m_device.driver.ExchangeMessage(&message, 4, 5, 3))
        return code;
    return message.data[2] != 0 ? kSuccess : kFailure;
}

int CCaptureEngine::SetExternalTrigger(uint32_t mode)
{
    const uint32_t base = mode & 0xFF;
    // The bits above the low byte, which carry options, must not keep a mode from being found.
    auto row =
        std::ranges::find_if(kTriggerCodes, [&](auto& entry) { return (entry.apiMode & 0xFF) == base; });
    if (row == std::end(kTriggerCodes))
        return kInvalidParameter;
    const bool synchronous = base == VY_TRIGGER_SYNC_FALLING || base == VY_TRIGGER_SYNC_RISING;
    if (synchronous && !TraitsOf(m_device.link.board.sensorId).triggersSynchronously)
        return kNotSupported;
    if (int code = m_device.link.ApplyTriggerMode(row->code, true))
        return code;
    // Changed only when the driver has taken the mode. Synchronous modes allow live images in any
    // case, the others only with the flag.
    m_allowsLiveWithTrigger = synchronous || (mode & VY_TRIGGER_ALLOW_LIVE);
    return kSuccess;
}

int CCaptureEngine::GetExternalTrigger(uint32_t* mode)
{
    if (!m_initialised)
        return kFailure;
    const uint32_t code = m_device.link.GetTriggerMode();
    if (code == UINT32_MAX)
        return kFailure;
    // Only the lower 16 bits name the mode. *mode is written on success alone, and GetTriggerMode
    // relies on that to keep VY_TRIGGER_OFF.
    auto row = std::ranges::find(kTriggerCodes, code & 0xFFFF, &TriggerCode::code);
    if (row == std::end(kTriggerCodes))
        return kInvalidParameter;
    *mode = row->apiMode;
    return kSuccess;
}

uint32_t CCaptureEngine::GetTriggerMode()
{
    uint32_t mode = VY_TRIGGER_OFF;
    GetExternalTrigger(&mode);
    return m_allowsLiveWithTrigger ? mode | VY_TRIGGER_ALLOW_LIVE : mode;
}

double CCaptureEngine::SetFrameRate(double framesPerSecond)
{
    if (!m_initialised)
        return 0;
    if (framesPerSecond > 0) {
        // The unit is 10 µs: 25 images a second give 4000.5, cut to 4000, and 30 give 3333. The
        // limit keeps tiny rates within 32 bits. A rate of 0 or less changes nothing and is simply
        // returned.
        const double period = std::min(100000 / framesPerSecond + 0.5, 4e9);
        m_device.link.SetFramePeriodUnits(uint32_t(period));
    }
    return framesPerSecond;
}

double CCaptureEngine::GetFramesPerSecond()
{
    std::lock_guard lock(m_stateMutex);
    if (!m_initialised)
        return 0;
    double seconds = 0;
    // Two images are needed for the camera's time stamps: 40000 ticks at 1 MHz are 0.04 s, so 25
    // images a second. Until then the driver's two times count, in µs. The differences are signed,
    // so stamps that run backwards give 0.
    if (m_previous.frameNumber != 0 && m_current.timeStampFrequency != 0)
        seconds = double(int64_t(m_current.timeStamp - m_previous.timeStamp)) / m_current.timeStampFrequency;
    else
        seconds = double(int64_t(m_current.driverTimeB - m_current.driverTimeA)) / 1e6;
    return seconds > 0 ? 1 / seconds : 0;
}

// ---- questions

int CCaptureEngine::IsVideoFinish(bool reportFailures)
{
    if (!m_initialised || !m_frameDone)
        return 0;
    // 3 is finished, too, but with a failed transfer; callers that don't ask for failures get 1.
    return reportFailures && m_transferFailed ? 3 : 1;
}

int CCaptureEngine::IsVideoFinishEvent()
{
    return m_initialised && m_frameReceived;
}

int CCaptureEngine::WaitForDisplayDone(uint32_t timeoutMs)
{
    if (!m_initialised)
        return kFailure;
    // WakeWaiters sets this event as well, so a return without a timeout doesn't prove that an
    // image was shown.
    if (m_displayDone.Wait(timeoutMs) == kStatusSuccess)
        return m_stealResult;
    m_stealRequest = false; // nobody waits for it any more
    return kTimeout;
}

int CCaptureEngine::GetActiveImageState(ActiveImageState& state)
{
    if (!m_initialised)
        return kFailure;
    std::lock_guard lock(m_stateMutex);
    // Copied as a whole under the mutex, so that the fields belong to the same image.
    state = m_state;
    return kSuccess;
}

// Of the conversion's flags, that for left and right differs from the interface's. Nobody sets 0x100, which
// is another one for up and down.
int CCaptureEngine::GetRopEffect(uint32_t* effect)
{
    uint32_t mirror = m_device.link.mirror;
    if (mirror & renderer::Mirrored)
        mirror = (mirror & ~uint32_t{renderer::Mirrored}) | VY_MIRROR_LEFT_RIGHT;
    if (mirror & 0x100)
        mirror = (mirror & ~0x100u) | VY_MIRROR_UP_DOWN;
    *effect = mirror;
    return kSuccess;
}

void CCaptureEngine::RequestSteal()
{
    // The request comes last: the capture thread may see it at once, and a reset after that could
    // wipe out its answer.
    m_displayDone.Reset();
    m_stealResult = kSuccess;
    m_stealRequest = true;
}

// ---- memory in the camera

void CCaptureEngine::SetCameraMemoryMode(uint32_t mode, bool supported)
{
    std::lock_guard lock(m_cameraMemoryMutex);
    // Choosing the same mode again keeps the present access and what it holds.
    if (m_cameraMemory && m_cameraMemoryMode == mode)
        return;
    auto provider = CreateCameraMemoryAccess(supported, mode, m_device.driver,
                                             [this] { m_device.events.Signal(VY_MSG_IMAGE_IN_CAMERA); });
    // Activated before it is published; if this throws, the former access and its mode remain.
    provider->Activate();
    m_cameraMemory = provider;
    m_cameraMemoryMode = mode;
}

std::shared_ptr<ICameraMemoryAccessProvider> CCaptureEngine::GetCameraMemory()
{
    std::lock_guard lock(m_cameraMemoryMutex);
    // The caller's copy keeps the access alive even if SetCameraMemoryMode replaces it meanwhile.
    return m_cameraMemory;
}
