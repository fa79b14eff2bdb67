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
    bool HasPlaceFor(const StreamPacket& packet) const;
};

// Which packets of an image have come, and where their bytes go.
class PartialImage
{
public:
    void Begin(const Cut& cut, uint8_t* target);

    bool Has(uint32_t id) const { return m_received[id]; }
    void Add(const StreamPacket& packet); // one that the cut has a place for
    size_t Missing() const { return m_missing; }
    bool HasAllPayloads() const;
    void ClearMissing(); // so that no bytes of an older image show

    const std::optional<ImageInfo>& Info() const { return m_info; }

private:
    uint8_t* PlaceOf(uint32_t id) const { return m_target + uint64_t{id - 1} * m_cut.payloadSize; }

    Cut m_cut;
    uint8_t* m_target = nullptr;
    std::vector<bool> m_received; // by packet id
    size_t m_missing = 0;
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

    // What is wrong with a packet concerns only this packet.
    void Add(std::span<const uint8_t> datagram);
    void Add(DatagramBatch batch);
    void Abandon(); // gives the buffer back that is being filled

private:
    // Later images replace earlier ones part by part, in memory of our own.
    struct ContinuousImage
    {
        std::vector<uint8_t> bytes;
        PartialImage parts;
        uint32_t payloads = 0, lastPayload = 0; // since the last delivery
    };

    void Process(std::span<const uint8_t> datagram);
    bool AcceptLeader(const StreamPacket& leader);
    void AcceptPayloadSize(const StreamPacket& first);
    void UseCut();
    void Assemble(const StreamPacket& packet);

    void AddToBuffer(const StreamPacket& packet);
    void MeetOtherImage(const StreamPacket& packet);
    bool BeginBuffer(const StreamPacket& packet);
    void LoseUnplaced();
    void DeliverBuffer(const ImageInfo& info);
    void ReleaseBuffer();

    void AddToContinuous(const StreamPacket& packet);
    bool ContinuousImageIsDue(uint32_t nextId) const;

    CPMCCaptureEngine& m_engine;
    const FormatHandler m_onFormat;
    std::mutex m_mutex;

    // As of the last leader
    ImageKey m_leaderKey;
    ImageInfo m_leader{};
    std::optional<uint32_t> m_start; // of the capture, for which all is collected; empty: it was stopped
    bool m_formatFits = false;

    uint32_t m_payloadSize = 0;
    std::optional<Cut> m_cut;

    devicedriver::ImageBufferPtr m_buffer; // null: the next two mean nothing
    ImageKey m_key;
    PartialImage m_image;
    std::optional<ImageKey> m_ended;    // image that was delivered or lost last: its packets come too late
    std::optional<ImageKey> m_unplaced; // image that has found no free buffer yet

    std::optional<ContinuousImage> m_continuous;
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
    NtStatus Queue(DatagramBatch batch); // kStatusNoMemory: too many wait
    void Abandon() { m_assembler.Abandon(); }

private:
    FrameAssembler m_assembler;
    std::mutex m_mutex; // of the next two
    std::shared_ptr<DatagramQueue> m_queue;
    std::thread m_thread;
};

}
