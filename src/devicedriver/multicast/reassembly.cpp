/*
 * Turns datagrams into images. The last accepted leader gives the image size and payload 1 the
 * packet size; together they make the cut, which tells where a payload's bytes lie. Packets that
 * fit the cut go into a buffer of the engine or, in continuous mode, into memory kept here and
 * copied out whole. The assembler's mutex is held from parsing to delivery. The worker puts a
 * queue and a thread in front, so that whoever receives datagrams need not wait for the copying.
 */
#include "devicedriver/multicast/reassembly.h"

#include "base/errors.h"

#include <algorithm>
#include <cstring>
#include <utility>

namespace multicast {
namespace {

constexpr uint32_t kMostPackets = 0xFFFFFF; // that ids can tell apart

}

// 10000 bytes in payloads of 1400 make ids 1 to 8, the last with 200 bytes, and trailer 9. 9800
// bytes divide evenly, so the last of 7 has the full 1400. The cap keeps a huge count from
// wrapping round to a small id that UseCut would accept.
Cut::Cut(uint64_t size, uint32_t payload)
    : imageSize(size),
      payloadSize(payload),
      lastPayload(static_cast<uint32_t>(size % payload ? size % payload : payload)),
      trailerId(static_cast<uint32_t>(std::min<uint64_t>((size + payload - 1) / payload + 1, UINT32_MAX)))
{
}

bool Cut::HasPlaceFor(const StreamPacket& packet) const
{
    if (packet.kind == PacketKind::Payload)
        return packet.id < trailerId && packet.data.size() == SizeOf(packet.id);
    return packet.kind == PacketKind::Leader || packet.id == trailerId;
}

void PartialImage::Begin(const Cut& cut, uint8_t* target)
{
    m_cut = cut;
    m_target = target;
    // One flag each for the leader (id 0), the payloads and the trailer: 10 if the trailer is 9.
    // The target isn't cleared, so gaps hold old bytes until ClearMissing.
    m_received.assign(cut.trailerId + 1, false);
    m_missing = m_received.size();
    m_info.reset();
}

void PartialImage::Add(const StreamPacket& packet)
{
    // Not std::ranges::copy, which takes a span to a pointer byte by byte.
    if (packet.kind == PacketKind::Payload)
        std::memcpy(PlaceOf(packet.id), packet.data.data(), packet.data.size());
    else
        m_info = packet.GetImageInfo();
    if (!m_received[packet.id])
        --m_missing;
    m_received[packet.id] = true;
}

bool PartialImage::HasAllPayloads() const
{
    // True if nothing but leader or trailer is lacking: with just the trailer absent, 1 missing
    // equals 0 + 1.
    return m_missing == size_t{!Has(0)} + size_t{!Has(m_cut.trailerId)};
}

void PartialImage::ClearMissing()
{
    for (uint32_t id = 1; id < m_cut.trailerId; ++id) {
        if (!m_received[id])
            std::memset(PlaceOf(id), 0, m_cut.SizeOf(id));
    }
}

void FrameAssembler::Add(std::span<const uint8_t> datagram)
{
    const std::lock_guard lock(m_mutex);
    Process(datagram);
}

void FrameAssembler::Add(DatagramBatch batch)
{
    const std::lock_guard lock(m_mutex);
    for (const oslib::Datagram& datagram : batch)
        Process(datagram.Bytes());
}

void FrameAssembler::Abandon()
{
    const std::lock_guard lock(m_mutex);
    ReleaseBuffer();
    // An empty start makes Assemble turn packets away until a leader is accepted in a running
    // capture.
    m_start.reset();
}

void FrameAssembler::Process(std::span<const uint8_t> datagram)
{
    const std::optional<StreamPacket> packet = ParseStreamPacket(datagram).packet;
    if (!packet)
        return;
    if (packet->kind == PacketKind::Leader && !AcceptLeader(*packet))
        return;
    // The conversion believes what a trailer tells of the image's lines.
    if (packet->kind == PacketKind::Trailer && !packet->GetImageInfo().HasFormatOf(m_leader))
        return;
    if (packet->kind == PacketKind::Payload && packet->id == 1 && packet->data.size() != m_payloadSize)
        AcceptPayloadSize(*packet);
    Assemble(*packet);
}

bool FrameAssembler::AcceptLeader(const StreamPacket& leader)
{
    const ImageInfo info = leader.GetImageInfo();
    const auto format = m_engine.Accept(info);
    if (format == CPMCCaptureEngine::Format::Refused)
        return false;
    m_leader = info;
    m_leaderKey = leader.key;
    if (m_ended == leader.key)
        m_ended.reset(); // keys come round again
    if (format == CPMCCaptureEngine::Format::Changed) {
        // Runs with m_mutex held: a handler that calls Add or Abandon of this assembler would lock
        // it twice.
        m_onFormat(info);
        m_engine.ReportNewFormat();
        UseCut();
    }
    const auto start = m_engine.IsRunning() ? std::optional(m_engine.LastStart()) : std::nullopt;
    // Another start number, or none, means that what was collected belongs to a capture that is
    // over and must not end up in the next.
    if (std::exchange(m_start, start) != start) {
        ReleaseBuffer();
        m_continuous.reset();
    }
    m_formatFits = m_engine.FitsBuffers();
    if (!m_formatFits)
        m_engine.ReportWrongFormat();
    return true;
}

// An image tells how it is cut only after its leader, which therefore has to be added anew.
void FrameAssembler::AcceptPayloadSize(const StreamPacket& first)
{
    m_payloadSize = static_cast<uint32_t>(first.data.size());
    UseCut();
    // Without the leader of this very image, m_leader describes another one and must not stand in
    // for it.
    if (first.key != m_leaderKey)
        return;
    const std::span info(reinterpret_cast<const uint8_t*>(&m_leader), sizeof m_leader);
    Assemble({.kind = PacketKind::Leader, .key = m_leaderKey, .id = 0, .startsNoImage = false, .data = info});
}

void FrameAssembler::UseCut()
{
    ReleaseBuffer();
    m_continuous.reset();
    m_cut.reset();
    if (m_leader.ImageSize() == 0 || m_payloadSize == 0)
        return;
    const Cut cut(m_leader.ImageSize(), m_payloadSize);
    if (cut.trailerId <= kMostPackets)
        m_cut = cut;
}

// Sizes come from the network: they count when the buffers of the device layer are laid out for them.
void FrameAssembler::Assemble(const StreamPacket& packet)
{
    if (m_start != m_engine.LastStart() || !m_formatFits || !m_cut || !m_cut->HasPlaceFor(packet))
        return;
    if (m_engine.GetIncompleteFrames() == IncompleteFrames::Continuous)
        AddToContinuous(packet);
    else
        AddToBuffer(packet);
}

// ---- straight into a buffer

void FrameAssembler::AddToBuffer(const StreamPacket& packet)
{
    if (m_ended == packet.key)
        return;
    if (m_buffer && packet.key != m_key)
        MeetOtherImage(packet);
    if (!m_buffer && !BeginBuffer(packet))
        return;
    // In FillUp mode a second arrival overwrites the first, as packets of a later image share this
    // buffer.
    if (m_image.Has(packet.id) && m_engine.GetIncompleteFrames() != IncompleteFrames::FillUp)
        return; // came twice
    m_image.Add(packet);
    if (m_image.Missing() > 0)
        return;
    DeliverBuffer(*m_image.Info());
    m_ended = m_key;
}

// The buffer is incomplete, and here is a packet of another image.
void FrameAssembler::MeetOtherImage(const StreamPacket& packet)
{
    const IncompleteFrames mode = m_engine.GetIncompleteFrames();
    if (mode == IncompleteFrames::FillUp) {
        if (packet.kind != PacketKind::Leader)
            return;
        if (m_image.Missing() > 1 || m_image.Has(0)) {
            // The new image ends with the last gap that it fills. Were its rest to begin the next buffer,
            // every image from here on would be made of two.
            m_key = packet.key;
            return;
        }
        DeliverBuffer(*m_image.Info()); // lacks only its leader, and its trailer tells the same
    } else if (mode == IncompleteFrames::Deliver && m_image.Info()) {
        m_image.ClearMissing();
        DeliverBuffer(*m_image.Info());
    } else {
        m_engine.DropImage(std::exchange(m_buffer, nullptr));
    }
    // Stragglers of the image just ended would otherwise claim a buffer of their own or end the
    // new image early.
    m_ended = m_key;
}

bool FrameAssembler::BeginBuffer(const StreamPacket& packet)
{
    if (packet.startsNoImage)
        return false;
    if (m_unplaced && *m_unplaced != packet.key)
        LoseUnplaced();
    m_buffer = m_engine.TakeFree();
    if (!m_buffer || m_buffer->Room() < m_cut->imageSize) {
        // This also clears m_unplaced, so it has to come before the key is noted. The loss is
        // reported when the trailer, or a packet of another image, finds the image still without a
        // buffer.
        ReleaseBuffer();
        m_unplaced = packet.key; // its next packet may be luckier
        if (packet.kind == PacketKind::Trailer)
            LoseUnplaced();
        return false;
    }
    m_unplaced.reset();
    m_key = packet.key;
    m_image.Begin(*m_cut, m_buffer->Data());
    return true;
}

void FrameAssembler::LoseUnplaced()
{
    m_engine.ReportNoBuffer();
    m_ended = std::exchange(m_unplaced, std::nullopt);
}

void FrameAssembler::DeliverBuffer(const ImageInfo& info)
{
    m_engine.DeliverImage(std::exchange(m_buffer, nullptr), info);
}

void FrameAssembler::ReleaseBuffer()
{
    m_unplaced.reset();
    if (m_buffer)
        m_engine.Requeue(std::exchange(m_buffer, nullptr));
}

// ---- continuously

void FrameAssembler::AddToContinuous(const StreamPacket& packet)
{
    if (!m_continuous) {
        m_continuous = ContinuousImage{};
        m_continuous->bytes.resize(m_cut->imageSize);
        // parts keeps a bare pointer into bytes, which must not be resized or copied elsewhere
        // from here on.
        m_continuous->parts.Begin(*m_cut, m_continuous->bytes.data());
    }
    ContinuousImage& image = *m_continuous;
    if (ContinuousImageIsDue(packet.id)) {
        // Without a buffer this packet is left out and the counts stay, so that the next early
        // packet tries again.
        if (!BeginBuffer(packet))
            return;
        std::memcpy(m_buffer->Data(), image.bytes.data(), image.bytes.size());
        DeliverBuffer(*image.parts.Info());
        image.payloads = image.lastPayload = 0;
    }
    image.parts.Add(packet);
    if (packet.kind == PacketKind::Payload) {
        ++image.payloads;
        image.lastPayload = packet.id;
    }
}

// The image goes out when the next one begins, if most of it has been renewed. One of few packets has no
// thirds.
bool FrameAssembler::ContinuousImageIsDue(uint32_t nextId) const
{
    const ContinuousImage& image = *m_continuous;
    const uint32_t last = m_cut->trailerId;
    // With trailer 9, more than 5 payloads must have come since the last delivery, the latest of
    // them with id 7 or 8, and the next packet must have an id from 0 to 2. With trailer 3, one
    // payload and then id 0 will do.
    const bool isRenewed =
        last < 4 ? image.payloads > 0 && nextId == 0
                 : image.payloads > (last + 1) / 2 && image.lastPayload > 2 * last / 3 && nextId < last / 3;
    return isRenewed && image.parts.Info() && image.parts.HasAllPayloads();
}

// ---- the thread

NtStatus CStreamChannelWorker::Start()
{
    const std::lock_guard lock(m_mutex);
    if (m_thread.joinable())
        return kStatusFailed;
    m_queue = std::make_shared<DatagramQueue>();
    // The thread has its own share of the queue, so Stop can let go of m_queue while Take still
    // runs.
    m_thread = std::thread([this, queue = m_queue] {
        while (std::optional<DatagramBatch> batch = queue->Take())
            Guarded([&] { m_assembler.Add(std::move(*batch)); });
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
    // Joining under the lock would hold up Queue until the thread ends. The thread itself, for
    // instance in the format handler, must not call Stop: it would wait for its own end.
    lock.unlock();
    ending.join();
    // Only after the join, or the thread could take another buffer afterwards.
    m_assembler.Abandon();
    return kStatusSuccess;
}

NtStatus CStreamChannelWorker::Queue(DatagramBatch batch)
{
    std::unique_lock lock(m_mutex);
    const auto queue = m_queue;
    lock.unlock();
    // A worker that isn't running answers kStatusNoMemory too.
    return queue && queue->Push(std::move(batch)) ? kStatusSuccess : kStatusNoMemory;
}

}
