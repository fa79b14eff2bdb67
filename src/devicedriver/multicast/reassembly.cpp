#include "devicedriver/multicast/reassembly.h"

#include <algorithm>
#include <cstring>
#include <utility>

namespace multicast {
namespace {

constexpr uint32_t kMostPackets = 0xFFFFFF; // that ids can tell apart

}

Cut::Cut(uint64_t size, uint32_t payload)
    : imageSize(size),
      payloadSize(payload),
      lastPayload(static_cast<uint32_t>(size % payload ? size % payload : payload)),
      trailerId(static_cast<uint32_t>(std::min<uint64_t>((size + payload - 1) / payload + 1, UINT32_MAX)))
{
}

void PartialImage::Begin(const Cut& cut, uint8_t* target)
{
    m_cut = cut;
    m_target = target;
    m_received.assign(cut.trailerId + 1, false);
    m_count = 0;
    m_info.reset();
}

NtStatus PartialImage::Add(const StreamPacket& packet)
{
    if (packet.kind != PacketKind::Payload) {
        const auto info = packet.GetImageInfo();
        if (info)
            m_info = info;
        return info ? kStatusSuccess : kStatusInvalidParameter;
    }
    if (packet.id == 0 || packet.id >= m_cut.trailerId || packet.data.size() != m_cut.SizeOf(packet.id))
        return kStatusInvalidParameter;
    std::ranges::copy(packet.data, m_target + uint64_t{packet.id - 1} * m_cut.payloadSize);
    return kStatusSuccess;
}

void PartialImage::Mark(uint32_t id)
{
    if (!m_received[id])
        ++m_count;
    m_received[id] = true;
}

void PartialImage::ClearMissing()
{
    for (uint32_t id = 1; id < m_cut.trailerId; ++id) {
        if (!m_received[id])
            std::memset(m_target + uint64_t{id - 1} * m_cut.payloadSize, 0, m_cut.SizeOf(id));
    }
}

NtStatus FrameAssembler::Add(std::span<const uint8_t> datagram)
{
    const ParsedPacket parsed = ParseStreamPacket(datagram);
    if (!parsed.packet)
        return parsed.status;
    const StreamPacket& packet = *parsed.packet;
    const std::lock_guard lock(m_mutex);
    if (packet.kind == PacketKind::Leader) {
        const auto info = packet.GetImageInfo();
        const NtStatus status = info ? AddLeader(*info) : kStatusInvalidParameter;
        if (status)
            return status;
    } else if (packet.kind == PacketKind::Payload && packet.id == 1 && packet.data.size() != m_payloadSize) {
        m_payloadSize = static_cast<uint32_t>(packet.data.size());
        UseCut();
    }
    if (!m_running || !m_formatFits)
        return kStatusSuccess;
    if (!m_cut || packet.id > m_cut->trailerId)
        return kStatusFailed;
    return m_engine.GetIncompleteFrames() == IncompleteFrames::Continuous ? AddToContinuous(packet)
                                                                          : AddToBuffer(packet);
}

NtStatus FrameAssembler::AddLeader(const ImageInfo& info)
{
    const auto format = m_engine.Accept(info);
    if (format == CPMCCaptureEngine::Format::Refused)
        return kStatusRefused;
    if (format == CPMCCaptureEngine::Format::Changed) {
        m_onFormat(info);
        UseCut();
    }
    m_formatFits = m_engine.FitsBuffers();
    const bool runs = m_engine.IsRunning();
    if (runs && !m_running) {
        ReleaseBuffer();
        m_continuous.End();
    }
    m_running = runs;
    if (!m_formatFits)
        m_engine.ReportWrongFormat();
    return kStatusSuccess;
}

// Sizes come from the network: they count when the buffers of the device layer have room for them.
void FrameAssembler::UseCut()
{
    const uint64_t imageSize = m_engine.GetImageInfo().ImageSize();
    std::optional<Cut> cut;
    if (imageSize > 0 && m_payloadSize > 0)
        cut = Cut(imageSize, m_payloadSize);
    if (cut && cut->trailerId > kMostPackets)
        cut.reset();
    if (cut == m_cut)
        return;
    ReleaseBuffer();
    m_continuous.End();
    m_cut = cut;
}

NtStatus FrameAssembler::AddToBuffer(const StreamPacket& packet)
{
    const IncompleteFrames mode = m_engine.GetIncompleteFrames();
    if (m_buffer && packet.key != m_key && mode != IncompleteFrames::FillUp)
        EndIncomplete();
    if (!m_buffer) {
        if (const NtStatus status = BeginBuffer(packet))
            return status;
    }
    if (m_image.Has(packet.id) && mode != IncompleteFrames::FillUp)
        return kStatusCancelled; // came twice
    if (const NtStatus status = m_image.Add(packet))
        return status;
    m_image.Mark(packet.id);
    if (m_image.IsComplete())
        DeliverBuffer();
    return kStatusSuccess;
}

NtStatus FrameAssembler::BeginBuffer(const StreamPacket& packet)
{
    if (packet.startsNoImage)
        return kStatusNotImplemented;
    devicedriver::ImageBufferPtr buffer = m_engine.TakeFree();
    if (!buffer)
        return kStatusCancelled;
    if (buffer->Room() < m_cut->imageSize) {
        m_engine.Requeue(buffer);
        return kStatusInvalidParameter;
    }
    m_buffer = std::move(buffer);
    m_key = packet.key;
    m_image.Begin(*m_cut, m_buffer->Data());
    return kStatusSuccess;
}

void FrameAssembler::EndIncomplete()
{
    if (m_engine.GetIncompleteFrames() == IncompleteFrames::Deliver && m_image.Info()) {
        m_image.ClearMissing();
        DeliverBuffer();
        return;
    }
    m_image.End();
    m_engine.DropImage(std::exchange(m_buffer, nullptr));
}

void FrameAssembler::DeliverBuffer()
{
    m_image.End();
    m_engine.DeliverImage(std::exchange(m_buffer, nullptr), *m_image.Info());
}

void FrameAssembler::ReleaseBuffer()
{
    m_image.End();
    if (m_buffer)
        m_engine.Requeue(std::exchange(m_buffer, nullptr));
}

void FrameAssembler::Abandon()
{
    const std::lock_guard lock(m_mutex);
    ReleaseBuffer();
    m_running = false;
}

// The image goes out when the next one begins, if nearly all of it has been renewed.
bool FrameAssembler::ContinuousImageIsDue(uint32_t nextId) const
{
    const uint32_t last = m_cut->trailerId;
    return m_payloads > (last + 1) / 2 && m_lastPayload > 2 * uint64_t{last} / 3 && nextId < last / 3 &&
           m_continuous.Info() && m_continuous.Count() == last - 1;
}

NtStatus FrameAssembler::AddToContinuous(const StreamPacket& packet)
{
    if (!m_continuous.IsBegun()) {
        m_continuousBytes.assign(m_cut->imageSize, 0);
        m_continuous.Begin(*m_cut, m_continuousBytes.data());
        m_payloads = m_lastPayload = 0;
    }
    if (ContinuousImageIsDue(packet.id)) {
        if (const NtStatus status = DeliverContinuous(packet))
            return status;
    }
    if (const NtStatus status = m_continuous.Add(packet))
        return status;
    if (packet.kind == PacketKind::Payload) {
        m_continuous.Mark(packet.id);
        ++m_payloads;
        m_lastPayload = packet.id;
    }
    return kStatusSuccess;
}

NtStatus FrameAssembler::DeliverContinuous(const StreamPacket& next)
{
    ReleaseBuffer();
    if (const NtStatus status = BeginBuffer(next))
        return status;
    std::ranges::copy(m_continuousBytes, m_buffer->Data());
    m_image.End();
    m_engine.DeliverImage(std::exchange(m_buffer, nullptr), *m_continuous.Info());
    m_payloads = m_lastPayload = 0;
    return kStatusSuccess;
}

NtStatus CStreamChannelWorker::Start()
{
    const std::lock_guard lock(m_mutex);
    if (m_thread.joinable())
        return kStatusFailed;
    m_queue = std::make_shared<BoundedQueue<DatagramPtr>>(kQueueLength);
    m_thread = std::thread([this, queue = m_queue] {
        while (const auto datagram = queue->Take())
            m_assembler.Add((*datagram)->Bytes());
    });
    return kStatusSuccess;
}

NtStatus CStreamChannelWorker::Stop()
{
    std::unique_lock lock(m_mutex);
    if (!m_thread.joinable())
        return kStatusFailed;
    std::thread ending = std::move(m_thread);
    std::exchange(m_queue, nullptr)->Close();
    lock.unlock();
    ending.join();
    m_assembler.Abandon();
    return kStatusSuccess;
}

NtStatus CStreamChannelWorker::Queue(DatagramPtr datagram)
{
    std::unique_lock lock(m_mutex);
    const auto queue = m_queue;
    lock.unlock();
    return queue && queue->Push(std::move(datagram)) ? kStatusSuccess : kStatusNoMemory;
}

}
