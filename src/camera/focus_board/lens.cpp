/*
 * Drives the liquid lens through the camera and notes from when images show the new focus. MoveTo
 * plans a movement and leaves it in m_next; the timer thread's CarryOut then sends a first value,
 * waits and sends the target. SetFocus does without that thread: it withdraws the plan, cuts the
 * wait short and sends the value itself. m_moving covers the whole way of the lens, m_moveMutex
 * the plan alone.
 */
#include "camera/focus_board/lens.h"

#include "base/errors.h"
#include "devicedriver/network_requests.h"
#include "link/timing.h"
#include "platform/system.h"

#include <algorithm>
#include <cstring>

namespace focus {
namespace {

constexpr uint64_t kMs = 10'000; // of file times

// Network cameras tell it in a block of their configuration, the others in a memory of its own. 0: not told.
uint8_t ReadLensType(CDriverBase& device)
{
    if (device.link.board.type & 0x80) {
        constexpr uint32_t lensBlock = 0x3FBF0007;
        constexpr uint16_t blockSize = 15;
        std::array<uint8_t, 256> block{};
        std::memcpy(&block[0], &lensBlock, sizeof lensBlock);
        std::memcpy(&block[6], &blockSize, sizeof blockSize);
        const auto camera = devicedriver::NetworkTarget::Device(device.driver.GetDeviceId());
        const NtStatus status =
            devicedriver::SendConfiguration(request::DeviceConfiguration, camera, block, block);
        return status == kStatusSuccess ? block[16] : 0;
    }
    constexpr uint32_t lensMemory = 22;
    std::array<uint8_t, 15> bytes{};
    return device.driver.DeviceRead(lensMemory, 0, bytes.data(), bytes.size()) == kSuccess ? bytes[8] : 0;
}

double ReadTemperature(uint32_t deviceId) // degrees Celsius
{
    constexpr double usual = 40, unit = 0.0625;
    DeviceInformationRecord information{};
    const NtStatus status = devicedriver::ReadDeviceInformation(deviceId, &information);
    const auto steps = static_cast<int16_t>(information.temperature);
    // The reading is signed and counts sixteenths of a degree: 640 steps are 40 degrees. A reading
    // of 0 is taken for none, so it gives the usual value as a failed call does.
    return status == kStatusSuccess && steps != 0 ? steps * unit : usual;
}

}

Lens::Lens(CDriverBase& device)
    : m_device(device),
      m_model(FindLensModel(ReadLensType(device))),
      m_mover(oslib::TimerThread::kNoPeriod, [this](oslib::Reason reason) {
          if (reason == oslib::Reason::Triggered)
              CarryOut();
      })
{
    const LiquidLensStatus status = ReadStatus();
    m_range = {status.minimum, status.maximum, status.increment};
    m_focus = status.focus;
    Require(m_mover.Start() == kStatusSuccess, kOutOfMemory);
}

Lens::~Lens()
{
    m_cancelled = true;
    m_mover.Stop();
}

LiquidLensStatus Lens::ReadStatus()
{
    LiquidLensStatus status{};
    Check(m_device.driver.GetFeature(capability::LiquidLens, status));
    return status;
}

void Lens::Send(uint32_t focus)
{
    const LiquidLensParameters order{LiquidLensParameters::kSetFocus, focus, 0};
    Check(m_device.driver.SetFeature(capability::LiquidLens, 0, order));
    // What the camera reports is kept, not what was asked for, since the next movement reckons its
    // distance from here.
    m_focus = ReadStatus().focus;
}

void Lens::SetFocus(uint32_t focus)
{
    {
        // Cancelling comes before the wait for m_moving, or this would sit through the whole hold.
        // The block ends first because CarryOut takes m_moveMutex while it has m_moving; holding
        // both here in the other order could deadlock.
        const std::lock_guard lock(m_moveMutex);
        m_next.reset();
        m_cancelled = true;
    }
    const std::lock_guard lock(m_moving);
    m_isMoving = false;
    Send(focus);
}

void Lens::MoveTo(Action action, uint32_t focus)
{
    Require(m_model != nullptr, kNotSupported);
    const double temperature = ReadTemperature(m_device.driver.GetDeviceId());
    // The model's times are for the usual response of 40 ms: with a responseMs of 60, a single
    // run's 40 becomes 60. With 20, the 0 of Set becomes -20, which counts as 0 below.
    const int settleMs = m_model->settleMs[static_cast<uint8_t>(action)] + responseMs - int{kUsualResponseMs};
    const double exposureMs =
        action == Action::SingleRun ? m_device.link.GetTimeoutControl()->GetExposureMs() : 0;
    {
        const std::lock_guard lock(m_moveMutex);
        m_next = {m_model->drive(action, m_range, m_focus, focus, temperature), focus,
                  std::max(settleMs, 0) + static_cast<uint32_t>(exposureMs)};
        m_cancelled = false;
        m_isMoving = true;
        m_target = focus;
    }
    m_mover.Trigger();
}

// Ends early when the movement does.
void Lens::Hold(uint32_t ms)
{
    // Short sleeps let a cancellation be noticed soon: 12 ms are slept as 5, 5 and 2.
    constexpr uint32_t kStep = 5;
    for (; ms > 0 && !m_cancelled; ms -= std::min(ms, kStep))
        platform::SleepMs(std::min(ms, kStep));
}

void Lens::CarryOut()
{
    const std::lock_guard moving(m_moving);
    std::optional<Move> move;
    {
        const std::lock_guard lock(m_moveMutex);
        move = std::exchange(m_next, std::nullopt);
    }
    // SetFocus has withdrawn the plan, or an earlier trigger has already taken it.
    if (!move)
        return;
    Guarded([&] { // a camera that goes meanwhile is noticed elsewhere
        Send(move->drive.value);
        Hold(move->drive.holdMs);
        if (!m_cancelled && move->drive.value != move->target)
            Send(move->target);
    });
    m_arrivedAt = platform::LocalFileTime();
    // Both times are stored before m_isMoving can fall, or ShowsTarget would judge an image by the
    // previous movement. The flag stays up when MoveTo has left another plan meanwhile.
    m_settledAt = m_arrivedAt + move->settleMs * kMs;
    const std::lock_guard lock(m_moveMutex);
    m_isMoving = m_next.has_value();
}

// When the clock was set back meanwhile, no image would be late enough.
bool Lens::ShowsTarget(uint64_t imageTime) const
{
    return !m_isMoving && (imageTime > m_settledAt || platform::LocalFileTime() < m_arrivedAt);
}

}
