// One simulated camera, plugged in or not, and how it answers requests.
#pragma once

#include "devicedriver/requests.h"
#include "drivers/sim/capture.h"
#include "drivers/sim/electronics.h"
#include "drivers/sim/pins.h"
#include "drivers/sim/remote_events.h"
#include "drivers/sim/sim.h"

#include <atomic>
#include <chrono>
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <span>
#include <string>
#include <utility>
#include <vector>

namespace sim {

// What a test wants of the images.
struct ImageWishes
{
    std::chrono::microseconds period{0};
    sim::Pattern pattern = Scene;
    double noise = 0;
    bool silent = false;
    bool checksums = false;

    // For the next image only
    uint32_t lost = 0;
    uint8_t failure = 0;
    bool damaged = false;
};

// What a camera on the network keeps and tells about itself.
struct NetworkSettings
{
    uint32_t address, netmask = 0x000000FF, gateway = 0; // as they travel
    uint32_t group = 0;
    bool streamsToGroup = false;
};

class Session;

class CameraState
{
public:
    using OwnAnswer = std::function<uint32_t(std::span<uint8_t>)>;

    CameraState(const CameraOptions& wanted, bool network, uint32_t number, bool recording);

    const CameraOptions options;
    const Sensor sensor;
    const Board board;
    const bool gigE;
    const uint32_t index; // under which the driver knows it, from 1

    void PlugIn(); // with a new key; registers forget what was written
    void PullOut();
    void MoveTo(UsbPort port);             // while it is pulled out
    uint32_t Key() const { return m_key; } // another at each plugging; 0: pulled out
    bool IsPluggedIn() const { return m_key != 0; }
    std::optional<CameraInfoRecord> ListEntry() const; // nothing: pulled out

    NtStatus Answer(uint32_t code, std::span<uint8_t> buffer, Capture& capture, RemoteEvents& events);
    // Of network cameras
    NtStatus Configuration(std::span<uint8_t> buffer, bool write);
    NtStatus ConfigureIp(std::span<uint8_t> buffer);
    NtStatus DeviceInformation(std::span<uint8_t> buffer) const;
    void SetCameraId(uint8_t cameraId);
    NtStatus Memory(uint32_t kind, uint32_t address, std::span<uint8_t> data, bool write);
    NtStatus MemoryRequest(std::span<uint8_t> buffer, bool write);

    Electronics electronics{sensor, board, options.plainChip};
    Pins pins{sensor.id};
    std::atomic<uint32_t> keyInUse{0};
    bool InUse() const { return IsPluggedIn() && keyInUse == m_key; }
    std::atomic<uint32_t> delivered{0};
    std::weak_ptr<Session> session; // of whoever has it open; the world's lock guards it

    ImageWishes Wishes() const;
    ImageWishes TakeWishes(); // those for the next image are used up
    void ChangeWishes(const std::function<void(ImageWishes&)>& change);

    // For tests
    void Log(uint32_t code, std::span<const uint8_t> buffer);
    std::vector<Request> Requests() const;
    void ForgetRequests();
    void FailRequest(uint32_t n, uint32_t status, bool withRepetition);
    void LoseAnswer(uint32_t n);
    void FailInARow(uint32_t requests);
    void Override(uint32_t code, OwnAnswer answer);
    std::optional<NtStatus> TestAnswer(uint32_t code, std::span<uint8_t> buffer);
    bool LosesAnswer(uint32_t code);

private:
    bool Fails(uint32_t code, std::span<const uint8_t> buffer);
    uint64_t PixelTypes() const;
    uint8_t CameraId() const;
    void FillMemory();
    NtStatus BoardInformation(std::span<uint8_t> buffer) const;
    NtStatus Message(std::span<uint8_t> buffer, Capture& capture);
    NtStatus PixelClock(std::span<uint8_t> buffer);
    std::vector<uint8_t> FirstBlock(uint32_t tag, std::span<const uint8_t> request) const;

    std::atomic<uint32_t> m_key{0};
    std::atomic<UsbPort> m_port{board.fastLink ? UsbPort::Fast : UsbPort::Slow};

    mutable std::mutex m_mutex;
    std::map<uint32_t, std::vector<uint8_t>> m_memory;                      // by kind
    std::map<std::pair<uint32_t, uint32_t>, std::vector<uint8_t>> m_blocks; // by tag and selector
    uint32_t m_pixelClock = 0;
    uint32_t m_timeoutMs = 10'000; // of the driver
    NetworkSettings m_network;
    ImageWishes m_wishes;

    const bool m_recording;
    std::vector<Request> m_requests;
    uint32_t m_failAt = 0, m_failStatus = 0;
    uint32_t m_failInARow = 1, m_stillFailing = 0;
    bool m_failsRepetition = false;
    std::optional<Request> m_awaitedRepetition; // of one that got lost
    uint32_t m_loseAnswerAt = 0;
    std::map<uint32_t, OwnAnswer> m_overrides;
};

// An opened camera. It ends with the plugging during which it was opened.
class Session
{
public:
    Session(std::shared_ptr<CameraState> camera, uint32_t key) : m_camera(std::move(camera)), m_key(key) {}

    NtStatus Control(uint32_t code, std::span<uint8_t> buffer);
    void PullOut();
    void Trigger();
    void SetInUse(bool inUse);

private:
    NtStatus CarryOut(uint32_t code, std::span<uint8_t> buffer);

    const std::shared_ptr<CameraState> m_camera;
    const uint32_t m_key;
    RemoteEvents m_events;
    Capture m_capture{*m_camera, m_events};
    std::atomic<bool> m_gone{false};
};

}
