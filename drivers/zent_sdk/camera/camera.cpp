/*
 * Runs a camera's life from power to frames. The constructor fills in the options, adds the
 * features and powers on; closing or losing power stops the acquisition. While it runs,
 * NextFrameTime tells when a frame is due, from the trigger or the start, the exposure and the
 * last frame, and Expose then makes that frame and moves the beat on. The features hold most
 * settings, so a change to them acts on the next calculation.
 */
#include "drivers/zent_sdk/camera/camera.h"

namespace zent_sim {
namespace {

constexpr uint64_t kFirstMacAddress = 0x020000A1B200; // locally administered

CameraOptions WithNames(CameraOptions options, uint32_t number)
{
    constexpr const char* kEndings[] = {"3260-C", "3260-M", "3560-C", "3560-M"};
    if (options.serial.empty())
        options.serial = std::to_string(4100000000 + number);
    if (options.modelName.empty()) {
        options.modelName = options.transport == Transport::GigE ? "ZG-" : "ZU-";
        // The model's value is the index, so the endings must stay in the order of the
        // enumeration.
        options.modelName += kEndings[static_cast<int>(options.model)];
    }
    if (options.formats.empty())
        options.formats = FormatsOf(options.model);
    return options;
}

Clock::duration Seconds(double seconds)
{
    return std::chrono::round<Clock::duration>(std::chrono::duration<double>(seconds));
}

}

CameraState::CameraState(const CameraOptions& wanted, uint32_t number)
    : options(WithNames(wanted, number)), macAddress(kFirstMacAddress + number)
{
    AddDeviceFeatures(*this);
    AddAreaFeatures(*this);
    AddImageFeatures(*this);
    AddAcquisitionFeatures(*this);
    AddStorageFeatures(*this);
    AddI2cFeatures(*this);
    // Set only now that the features exist, because both Fit functions look them up by name. The
    // area comes first, as its height decides the highest frame rate. The lambda keeps this, so
    // the object must stay where it is.
    features.changed = [this] {
        FitArea(features);
        FitFrameRate(features);
        Turn::WakeAll();
    };
    PowerOn();
}

bool CameraState::IsReachable() const
{
    return options.transport == Transport::Usb || (ip.address & kHostMask) == (kHostAddress & kHostMask);
}

IpConfiguration CameraState::StartingAddress() const
{
    if (options.transport == Transport::GigE && features.Int("GevCurrentIPConfigurationPersistentIP")) {
        return {static_cast<uint32_t>(features.Int("GevPersistentIPAddress")),
                static_cast<uint32_t>(features.Int("GevPersistentSubnetMask")), "PersistentIP"};
    }
    // The last part of the address runs from 100 to 249: camera 1 gets 101, and camera 151 gets
    // 101 again.
    const auto leased = static_cast<uint32_t>(100 + (macAddress - kFirstMacAddress) % 150);
    return {(kHostAddress & kHostMask) + leased, kHostMask, "DHCP"};
}

void CameraState::PowerOn()
{
    // Powering on a running camera restarts it: it is closed and its features lose power before
    // the starting address is read from them.
    PowerOff();
    powered = true;
    linked = true;
    ip = StartingAddress();
    m_exposed = 0;
    m_poweredAt = Clock::now();
}

void CameraState::PowerOff()
{
    Close();
    features.LosePower();
    signals.LosePower();
    powered = false;
    ++life;
}

void CameraState::Close()
{
    StopAcquisition();
    features.Set("TLParamsLocked", 0);
    open = false;
}

void CameraState::StartAcquisition()
{
    m_acquiring = true;
    m_startedAt = Clock::now();
    // Without a last frame, the first one waits only for its exposure, not for a whole period
    // after a frame of an earlier run.
    m_lastFrame.reset();
    signals.Start();
}

void CameraState::StopAcquisition()
{
    m_acquiring = false;
    signals.Stop();
}

Clock::duration CameraState::Microseconds(const std::string& feature) const
{
    return Seconds(features.Real(feature) / 1e6);
}

// A long exposure holds the frames up; a trigger need not wait for the frame rate.
Clock::duration CameraState::Period() const
{
    if (fixedPeriod.count())
        return fixedPeriod;
    const Feature& rate = features["AcquisitionFrameRate"];
    const Number perSecond =
        signals.IsTriggered() ? features.LimitsOf(rate).maximum : features.Real(rate.name);
    // At 25 frames a second the period is 40 ms, but an exposure of 50 ms makes it 50 ms.
    return std::max(Seconds(1 / perSecond), Microseconds("ExposureTime"));
}

// Nothing is due while the camera is stopped, silent or without a link, or while it waits for a
// trigger.
std::optional<Clock::time_point> CameraState::NextFrameTime() const
{
    if (!m_acquiring || silent || !linked)
        return std::nullopt;
    const std::optional<Clock::time_point> trigger = signals.WaitingTrigger();
    if (!trigger && !signals.RunsFreely())
        return std::nullopt;

    const Clock::time_point begin = trigger ? *trigger + Microseconds("TriggerDelay") : m_startedAt;
    const Clock::time_point end = begin + (fixedPeriod.count() ? fixedPeriod : Microseconds("ExposureTime"));
    // With 10 ms of exposure and 25 frames a second, the first frame is due 10 ms after the start
    // and the second at 50 ms, one period after the first.
    return (m_lastFrame ? std::max(end, *m_lastFrame + Period()) : end) + nextDelay;
}

Frame CameraState::Expose(Clock::time_point due)
{
    // The beat is kept, but what a busy machine has slept through is not made up for.
    const Clock::time_point now = Clock::now();
    // With a period of 40 ms and a frame due at 100, waking at 110 still counts as 100, while
    // waking at 150 starts a new beat there.
    m_lastFrame = now - due < Period() ? due : now;
    // The delay holds for one frame only.
    nextDelay = {};
    ++m_exposed;
    signals.Expose();

    Frame frame{.id = m_exposed,
                .timestamp = static_cast<uint64_t>(
                    std::chrono::nanoseconds(*m_lastFrame - m_poweredAt).count() * clockRate),
                .hasChunks = features.Int("ChunkModeActive") != 0,
                .recipe = RecipeOf(*this)};
    // Fates are used up in order, one for each frame; a frame without one keeps the default.
    if (!nextFates.empty()) {
        frame.fate = nextFates.front();
        nextFates.pop_front();
    }
    // Stops only after the frame has been put together, so the single frame is still returned.
    if (features.Text("AcquisitionMode") == "SingleFrame")
        StopAcquisition();
    return frame;
}

}
