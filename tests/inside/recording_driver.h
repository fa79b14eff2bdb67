// A camera driver for tests of single classes: keeps every request and answers as the test says.
#pragma once

#include "link/driver_base.h"
#include "link/event_record.h"

#include <cstring>
#include <functional>
#include <span>
#include <vector>

struct RecordedRequest
{
    uint32_t code;
    std::vector<uint8_t> bytes; // as they came

    bool operator==(const RecordedRequest&) const = default;
};

class RecordingDriver : public devicedriver::CDriver
{
public:
    using Answer = std::function<NtStatus(uint32_t code, std::span<uint8_t> buffer)>;

    RecordingDriver(std::vector<RecordedRequest>& log, Answer answer)
        : m_log(log), m_answer(std::move(answer))
    {
    }

    NtStatus Open() override { return 0; }
    NtStatus Close() override { return 0; }
    bool IsOpen() override { return true; }

    NtStatus IoControl(uint32_t code, void* buffer, uint32_t size, uint32_t*, uint32_t*) override
    {
        const std::span bytes(static_cast<uint8_t*>(buffer), size);
        m_log.push_back({code, {bytes.begin(), bytes.end()}});
        return m_answer ? m_answer(code, bytes) : 0;
    }

    NtStatus RegisterRemoteEvent(devicedriver::RemoteEventPtr&, uint32_t, uint32_t, uint32_t,
                                 uint32_t) override
    {
        return 0;
    }
    NtStatus UnregisterRemoteEvent(devicedriver::RemoteEventPtr&, uint32_t) override { return 0; }

private:
    std::vector<RecordedRequest>& m_log;
    Answer m_answer;
};

// A device without a camera behind it. Requests of its last moments are logged as well.
struct RecordedDevice
{
    explicit RecordedDevice(RecordingDriver::Answer answer = {})
        : base(host, events, std::make_unique<RecordingDriver>(log, std::move(answer)))
    {
    }

    std::vector<RecordedRequest> log;
    DeviceHost host;
    CEventHandler events;
    CDriverBase base;
};
