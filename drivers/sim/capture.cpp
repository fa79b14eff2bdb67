/*
 * A thread of its own turns what the simulated sensor puts out into filled buffers, notices and
 * timeouts. The public methods change shared state under the engine's recursive lock and, where
 * the thread must look again, wake it through m_changed. Run then decides from the top: a waiting
 * configuration first, then state and free buffers, trigger, time of the next image, and exposure.
 * Expose asks the sensor, paints with the lock released and checks the state again before it
 * delivers.
 */
#include "drivers/sim/capture.h"

#include "drivers/sim/camera.h"
#include "drivers/sim/frames.h"
#include "oslib/crc32.h"

#include <vyra/vyra.h>

#include <algorithm>
#include <cstring>
#include <ctime>

namespace sim {
namespace {

using namespace std::chrono_literals;
using Ticks = std::chrono::duration<uint64_t, std::ratio<1, 10'000'000>>; // of time stamps and system time
using Lock = std::unique_lock<std::recursive_mutex>;

constexpr auto kWhileSensorRests = 5ms; // from one look at it to the next
constexpr auto kForNewSettings = 2s;    // a busy machine needs long to write all registers of a sensor

// A wished period wins; otherwise the longer of frame period and exposure counts, so 40 ms and 50
// ms give 50,000 µs. If neither is above 0 it is 1 ms, and the cap of an hour keeps even an
// infinite value within int64_t.
std::chrono::microseconds PeriodOf(const Output& output, const ImageWishes& wishes)
{
    constexpr double longestMs = 3'600'000;
    if (wishes.period > 0us)
        return wishes.period;
    const double ms = std::max(output.periodMs, output.exposureMs);
    return std::chrono::microseconds(static_cast<int64_t>((ms > 0 ? std::min(ms, longestMs) : 1) * 1000));
}

double MeanLevel(const Pattern& pattern)
{
    constexpr double ofCharts = 0.5;
    if (pattern.kind != Pattern::Kind::Flat && pattern.kind != Pattern::Kind::Wall)
        return ofCharts;
    return Colour{pattern.red, pattern.green, pattern.blue}.Through(Clear) / 255.0;
}

// Local time since 1601.
Ticks SystemTime()
{
    constexpr Ticks from1601To1970 = std::chrono::seconds(11'644'473'600);
    const auto now = std::chrono::system_clock::now();
    const std::time_t seconds = std::chrono::system_clock::to_time_t(now);
    std::tm local{};
    localtime_r(&seconds, &local);
    // West of Greenwich tm_gmtoff is negative and wraps in the unsigned Ticks, but the sum wraps
    // back to the right value.
    return std::chrono::duration_cast<Ticks>(now.time_since_epoch()) + from1601To1970 +
           Ticks(std::chrono::seconds(local.tm_gmtoff));
}

}

Capture::Capture(CameraState& camera, RemoteEvents& events)
    : VirtualCaptureEngine(static_cast<CaptureSignals&>(*this)),
      m_camera(camera),
      m_events(events),
      m_thread([this] { Run(); })
{
}

Capture::~Capture()
{
    // Run leaves its loop only on m_end, so joining before this would wait forever.
    End();
    m_thread.join();
}

void Capture::End()
{
    {
        const Lock lock(m_lock);
        m_end = true;
        m_changed.notify_all();
    }
    RemoveBuffers(BufferCount());
}

void Capture::Trigger()
{
    const Lock lock(m_lock);
    // A count of 0 still gives one image. With a count of 3, two triggers in a row leave 6
    // pending.
    m_pending += std::max(m_config.trigger.count, 1u);
    m_changed.notify_all();
}

// Leaves m_configWaits alone, so the capture goes on without giving buffers back; the wake-up
// makes the thread work out its deadline anew.
void Capture::ApplyTiming(const CaptureTimingRecord& timing)
{
    const Lock lock(m_lock);
    m_config.trigger.count = timing.triggerCount;
    m_config.timeoutA = timing.timeoutA;
    m_config.timeoutB = timing.timeoutB;
    m_changed.notify_all();
}

void Capture::MemoryCommand(std::span<const uint8_t> parameters)
{
    const Lock lock(m_lock);
    auto part = m_memory.Command(parameters);
    const devicedriver::ImageBufferPtr buffer = part ? TakeFree() : nullptr;
    if (!buffer)
        return;
    std::copy_n(part->bytes.begin(), std::min(part->bytes.size(), buffer->Room()), buffer->Data());
    part->trailer.sequence = m_imageSequence;
    buffer->SetTrailer(part->trailer);
    Deliver(buffer);
}

NtStatus Capture::ApplyCaptureConfig(const CaptureConfigRecord& config)
{
    const Lock lock(m_lock);
    m_config = config;
    // Success is returned before the thread has acted on this; ConfigApplied tells when it has.
    m_configWaits = true;
    m_changed.notify_all();
    return kStatusSuccess;
}

NtStatus Capture::HandleStateRequest(CaptureStateRequest& request)
{
    const Lock lock(m_lock);
    if (IsTooLate(request))
        return kStatusSuccess;
    NoteRequest(request);
    switch (static_cast<CaptureCode>(request.request)) {
    case CaptureCode::Run:
        // Only a fresh start resets these. Release enters below them, so numbering, countdown and
        // pending triggers go on after a Hold.
        m_number = 0;
        m_left = m_images;
        m_pending = 0;
        [[fallthrough]];
    case CaptureCode::Release:
        request.reply = CaptureStateRequest::kWillReach | static_cast<uint32_t>(CaptureCode::Run);
        m_quietSince = Clock::now();
        ChangeState(CaptureCode::Run);
        return kStatusSuccess;
    case CaptureCode::Hold:
        request.reply = CaptureStateRequest::kWillReach | static_cast<uint32_t>(CaptureCode::Hold);
        ChangeState(CaptureCode::Hold);
        return kStatusSuccess;
    case CaptureCode::Stop:
        request.reply = CaptureStateRequest::kWillStop;
        ChangeState(CaptureCode::Stop);
        return kStatusSuccess;
    }
    return kStatusInvalidParameter;
}

// The waits give up the lock, so nothing learnt before them may be relied on: each round asks the
// conditions afresh, which also makes a wake-up without cause harmless.
void Capture::Run()
{
    Lock lock(m_lock);
    while (!m_end) {
        if (m_configWaits)
            TakeOverConfig(lock);
        else if (m_state != CaptureCode::Run || FreeCount() == 0)
            m_changed.wait(lock);
        else if (AwaitsTrigger() && Clock::now() < EndOfPatience())
            m_changed.wait_until(lock, EndOfPatience());
        else if (AwaitsTrigger())
            TimeOut();
        else if (Clock::now() < m_next)
            m_changed.wait_until(lock, m_next);
        else
            Expose(lock);
    }
}

bool Capture::AwaitsTrigger() const
{
    // The driver itself gives the software trigger, for every image that is wanted.
    const uint32_t mode = TriggerKind(m_config);
    return mode != 0 && mode != trigger_mode::Software && m_pending == 0;
}

Capture::Clock::time_point Capture::EndOfPatience() const
{
    constexpr uint32_t noLimit = 0xFFFFFFFF;
    // The longer one decides: 500 and 0 give 500 ms, while 0xFFFFFFFF in either means no limit.
    const uint32_t ms = std::max(m_config.timeoutA, m_config.timeoutB);
    return ms == 0 || ms == noLimit ? Clock::time_point::max() : m_quietSince + std::chrono::milliseconds(ms);
}

void Capture::TimeOut()
{
    // Starts a new period of patience; without it the next round would time out at once. The
    // failure also uses up one of the wanted images.
    m_quietSince = Clock::now();
    CountDown();
    DeliverNotice(CompletionRecord::Failed | uint32_t{VY_LOST_TIMEOUT});
}

// The library first gives back the buffers that it holds, which may wait for an image that it handles.
void Capture::TakeOverConfig(Lock& lock)
{
    // Cleared before the waiting below, which releases the lock: a configuration that arrives
    // meanwhile sets it again and gets its own round.
    m_configWaits = false;
    if (m_events.Has(BuffersGivenBack)) {
        // Takes away an old signal, so that only an answer to this request ends the loop.
        m_events.Take(BuffersGivenBack);
        PushEvent(GiveBuffersBack);
        const auto patience = Clock::now() + 4s;
        while (!m_events.Take(BuffersGivenBack)) {
            if (m_end || Clock::now() > patience)
                return;
            m_changed.wait_for(lock, 200us);
        }
        RequeueAll();
    }
    PushEvent(ConfigApplied);
}

std::optional<Delivery> Capture::AskSensor(const sim::Pattern& pattern)
{
    // Needs a buffer in the queue, which Run ensures by FreeCount().
    const VyraImageLayout& layout = *FirstLayout();
    return m_camera.electronics.NextImage({
        .config = m_config,
        .left = layout.left,
        .top = layout.top,
        .width = layout.right - layout.left + 1,
        .height = layout.bottom - layout.top + 1,
        .pixelType = layout.pixelType,
        .lineBytes = static_cast<int>(layout.pitch),
        .number = m_number,
        .sceneLevel = MeanLevel(pattern),
    });
}

void Capture::Expose(Lock& lock)
{
    const Clock::time_point exposed = Clock::now(); // painting may take long, but is no part of it
    const std::optional<Delivery> delivery = AskSensor(m_camera.Wishes().pattern);
    if (!delivery) {
        m_next = Clock::now() + kWhileSensorRests;
        // A resting sensor gets at least 2 s, even if the library's timeout is 500 ms; a timeout
        // of 3 s stays 3 s.
        if (m_next > std::max(EndOfPatience(), m_quietSince + kForNewSettings))
            TimeOut();
        return;
    }
    // Taken only now, so that looks at a resting sensor use up no wishes.
    const ImageWishes wishes = m_camera.TakeWishes();
    // Counts from the planned time to keep the mean rate: planned for 100 ms and begun at 103,
    // with a period of 40 the next is due at 140. After a long delay it is due at once, without a
    // burst to catch up.
    m_next = std::max(m_next + PeriodOf(delivery->output, wishes), Clock::now());
    m_quietSince = Clock::now();
    if (wishes.silent)
        return;
    m_camera.pins.Flash(TriggerKind(m_config) != 0);
    if (m_pending > 0)
        --m_pending;
    if (wishes.failure) {
        CountDown();
        DeliverNotice(CompletionRecord::Failed | wishes.failure);
        return;
    }

    const devicedriver::ImageBufferPtr buffer = TakeFree();
    if (!buffer)
        return;
    // Remembered under the lock, because after a stop and a new start during painting the state is
    // Run again; only the sequence then shows that this image is from before.
    const uint32_t sequence = m_imageSequence;
    const uint32_t number = m_number++;
    const VyraImageLayout layout = buffer->Layout(); // may change once the capture is held
    lock.unlock();
    ImageTrailer trailer = Fill(layout, buffer->Room(), number, exposed, *delivery, wishes);
    trailer.sequence = sequence;
    buffer->SetTrailer(trailer);
    lock.lock();
    // An image that was on its way when the capture ended is lost.
    if (m_state != CaptureCode::Run || sequence != m_imageSequence) {
        Requeue(buffer);
        return;
    }
    ++m_camera.delivered;
    m_camera.electronics.ImageSent();
    if (m_memory.IsOn()) {
        const uint8_t* const image = layout.firstLine;
        const size_t bytes = size_t{trailer.lines} * trailer.lineBytes;
        // The buffer served only for painting here, and a notice reports the image. With a trigger
        // count of 3, pending falls to 2, 1 and 0, and 0 marks the last of the trigger.
        const CompletionRecord report = m_memory.Keep({image, image + bytes}, trailer, WasLastOfTrigger());
        Requeue(buffer);
        DeliverNotice(report);
        return;
    }
    // On the last image the state changes to Stop first; the image follows after the wait for the
    // events.
    if (CountDown())
        AwaitEventsTaken(lock);
    Deliver(buffer);
}

bool Capture::CountDown()
{
    // 0 is endless and stays 0; 1 falls to 0, stops the capture and gives true.
    if (m_left == 0 || --m_left > 0)
        return false;
    ChangeState(CaptureCode::Stop);
    return true;
}

// Cameras with a fast link send these words behind each image.
void Capture::WriteHeader(const VyraImageLayout& layout, uint32_t checksum, uint64_t timeStamp) const
{
    constexpr size_t timeStampAt = 4, pinsAt = 12, lostFramesAt = 20;
    constexpr uint32_t counterMask = 0xFFFFFF;
    uint8_t header[60]{};
    const uint32_t lost = m_lostFrames & counterMask;
    std::memcpy(header, &checksum, sizeof checksum);
    std::memcpy(header + timeStampAt, &timeStamp, sizeof timeStamp);
    const uint16_t pins = m_camera.pins.InHeader();
    std::memcpy(header + pinsAt, &pins, sizeof pins);
    std::memcpy(header + lostFramesAt, &lost, sizeof lost);
    std::memcpy(layout.extraData, header, std::min<size_t>(layout.extraBytes, sizeof header));
}

// Runs without the lock, so of the capture's changing members it uses only those of the thread.
ImageTrailer Capture::Fill(const VyraImageLayout& layout, size_t room, uint32_t number,
                           Clock::time_point exposed, const Delivery& delivery, const ImageWishes& wishes)
{
    const Ticks sinceOpen = std::chrono::duration_cast<Ticks>(exposed - m_opened);
    const double seconds = std::chrono::duration<double>(sinceOpen).count();
    const Frame frame{m_camera.sensor, delivery, wishes.pattern, wishes.noise, number, seconds};
    const FrameSize size = Paint(frame, layout, room);

    m_lostFrames += wishes.lost;
    const size_t sent = size.compressedBytes ? size.compressedBytes : size_t{size.lines} * size.lineBytes;
    const std::span bytes(layout.firstLine, sent);
    if (layout.extraData)
        WriteHeader(layout, wishes.checksums ? oslib::WordCrc32Msb(0, bytes) : 0, sinceOpen.count());
    // Done after the checksum, so that the two disagree.
    if (wishes.damaged && sent > 0)
        bytes[0] ^= 1;
    if (layout.extraData && delivery.output.header)
        delivery.output.header({layout.extraData, layout.extraBytes});

    ImageTrailer trailer{};
    const auto now = std::chrono::duration_cast<std::chrono::microseconds>(sinceOpen);
    // The first image has no predecessor, so its A lies one period before B.
    trailer.driverTimeA = (number == 0 ? now - PeriodOf(delivery.output, wishes) : m_lastImage).count();
    trailer.driverTimeB = now.count();
    m_lastImage = now;
    const Ticks systemNow = SystemTime();
    // Both clocks are read after painting, so its duration drops out of the difference; adding
    // timeStamp gives the system time of the exposure.
    const Ticks cameraNow = std::chrono::duration_cast<Ticks>(Clock::now() - m_opened);
    trailer.systemTime = (systemNow - cameraNow).count(); // when the camera's clock began
    trailer.timeStamp = sinceOpen.count();
    trailer.timeStampFrequency = Ticks::period::den;
    trailer.frameNumber = number + 1;
    trailer.deviceWordA = size.compressedBytes;
    trailer.lines = size.lines;
    trailer.lineBytes = size.lineBytes;
    trailer.lostFrames = wishes.lost;
    return trailer;
}

}
