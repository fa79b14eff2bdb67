// Puts the packets of an image together, straight in a buffer of the device layer.
#pragma once

#include "devicedriver/multicast/capture_engine.h"
#include "devicedriver/multicast/datagrams.h"
#include "devicedriver/multicast/protocol.h"

#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <span>
#include <thread>
#include <utility>
#include <vector>

namespace multicast {

// How images of the present format are cut: payloads 1 to trailerId - 1, the last one shorter.
struct Cut
{
    Cut() = default;
    Cut(uint64_t imageSize, uint32_t payloadSize); // neither may be 0

    uint64_t imageSize = 0;
    uint32_t payloadSize = 0, lastPayload = 0;
    uint32_t trailerId = 0;

    uint32_t SizeOf(uint32_t id) const { return id == trailerId - 1 ? lastPayload : payloadSize; }
    bool operator==(const Cut&) const = default;
};

// Which packets of an image have come, and where their bytes go.
class PartialImage
{
public:
    void Begin(const Cut& cut, uint8_t* target);
    void End() { m_target = nullptr; }
    bool IsBegun() const { return m_target != nullptr; }

    bool Has(uint32_t id) const { return m_received[id]; }
    NtStatus Add(const StreamPacket& packet); // a payload's bytes, an image information
    void Mark(uint32_t id);
    bool IsComplete() const { return m_count == m_received.size(); }
    void ClearMissing(); // so that no bytes of an older image show

    const Cut& GetCut() const { return m_cut; }
    uint32_t Count() const { return m_count; }
    const std::optional<ImageInfo>& Info() const { return m_info; }

private:
    Cut m_cut;
    uint8_t* m_target = nullptr;
    std::vector<bool> m_received; // by packet id
    uint32_t m_count = 0;
    std::optional<ImageInfo> m_info;
};

class FrameAssembler
{
public:
    using FormatHandler = std::function<void(const ImageInfo&)>; // the camera sends another format

    FrameAssembler(CPMCCaptureEngine& engine, FormatHandler onFormat)
        : m_engine(engine), m_onFormat(std::move(onFormat))
    {
    }

    NtStatus Add(std::span<const uint8_t> datagram); // what is wrong with a packet concerns only this packet
    void Abandon();                                  // gives the buffer back that is being filled

private:
    NtStatus AddLeader(const ImageInfo& info);
    void UseCut();
    NtStatus AddToBuffer(const StreamPacket& packet);
    NtStatus AddToContinuous(const StreamPacket& packet);
    NtStatus BeginBuffer(const StreamPacket& packet);
    bool ContinuousImageIsDue(uint32_t nextId) const;
    NtStatus DeliverContinuous(const StreamPacket& next);
    void EndIncomplete();
    void DeliverBuffer();
    void ReleaseBuffer();

    CPMCCaptureEngine& m_engine;
    const FormatHandler m_onFormat;
    std::mutex m_mutex;
    uint32_t m_payloadSize = 0;
    std::optional<Cut> m_cut;
    bool m_running = false, m_formatFits = false; // at the last leader

    devicedriver::ImageBufferPtr m_buffer;
    ImageKey m_key;
    PartialImage m_image;

    // Only for IncompleteFrames::Continuous
    std::vector<uint8_t> m_continuousBytes;
    PartialImage m_continuous;
    uint32_t m_payloads = 0, m_lastPayload = 0; // since the last delivery
};

// A camera's thread that assembles what the listeners queue.
class CStreamChannelWorker
{
public:
    CStreamChannelWorker(CPMCCaptureEngine& engine, FrameAssembler::FormatHandler onFormat)
        : m_assembler(engine, std::move(onFormat))
    {
    }
    ~CStreamChannelWorker() { Stop(); }

    NtStatus Start();
    NtStatus Stop();
    NtStatus Queue(DatagramPtr datagram); // kStatusNoMemory: too many wait
    void Abandon() { m_assembler.Abandon(); }

private:
    FrameAssembler m_assembler;
    std::mutex m_mutex; // of the next two
    std::shared_ptr<BoundedQueue<DatagramPtr>> m_queue;
    std::thread m_thread;
};

}
