/*
 * Translates capture requests, which arrive as a code and raw bytes, into calls of the engine.
 * AnswerCaptureRequest looks up the code in kRows, checks the size against the row and calls its
 * handler. Handlers copy records out of the buffer, call the engine, and write their results back
 * into the same bytes. They keep no state of their own.
 */
#include "devicedriver/user_space/capture_requests.h"

#include "devicedriver/requests.h"
#include "devicedriver/user_space/capture_engine.h"
#include "devicedriver/user_space/records.h"

#include <algorithm>
#include <vector>

namespace devicedriver {
namespace {

using Buffer = std::span<uint8_t>;
using Engine = VirtualCaptureEngine;

template <class Record>
std::vector<Record> LoadList(Buffer buffer, size_t offset, size_t count)
{
    // Copied into a vector of its own, as the bytes may lie at any address and are overwritten
    // later by the answer. The caller must have checked that count records fit behind the offset.
    std::vector<Record> records(count);
    std::copy_n(buffer.begin() + offset, count * sizeof(Record), reinterpret_cast<uint8_t*>(records.data()));
    return records;
}

template <class Record>
void Store(Buffer buffer, size_t offset, std::span<const Record> records)
{
    const auto* const bytes = reinterpret_cast<const uint8_t*>(records.data());
    std::copy_n(bytes, records.size_bytes(), buffer.begin() + offset);
}

template <class Record>
size_t RoomFor(Buffer buffer, size_t header)
{
    // Counts whole records; a remainder shorter than one is ignored. The buffer must be at least
    // as long as the header, as the unsigned difference would wrap.
    return (buffer.size() - header) / sizeof(Record);
}

NtStatus RegisterBuffers(Engine& engine, Buffer buffer)
{
    constexpr size_t start = sizeof(BufferTableHeader);
    const uint32_t count = Load<BufferTableHeader>(buffer).count2;
    // The count comes from the request, so it is compared with the real size before anything is
    // read by it.
    if (count > RoomFor<DriverBufferRecord>(buffer, start))
        return kStatusInvalidParameter;
    auto records = LoadList<DriverBufferRecord>(buffer, start, count);
    const NtStatus status = engine.SetBuffers(records);
    if (status)
        return status;
    // Runs after the engine has made its own copies, so the changed value concerns the caller's
    // table alone: 0 becomes 1, other values stay.
    for (DriverBufferRecord& record : records)
        record.driverValue = std::max<uint64_t>(record.driverValue, 1); // 0 would mean refused
    Store<DriverBufferRecord>(buffer, start, records);
    return kStatusSuccess;
}

NtStatus UnregisterBuffers(Engine& engine, Buffer buffer)
{
    return engine.RemoveBuffers(Load<BufferTableHeader>(buffer).count2);
}

NtStatus ExchangeCompletions(Engine& engine, Buffer buffer)
{
    constexpr size_t start = sizeof(CompletionHeader);
    auto header = Load<CompletionHeader>(buffer);
    const size_t room = RoomFor<CompletionRecord>(buffer, start);
    if (header.count > room)
        return kStatusInvalidParameter;

    NtStatus status = kStatusSuccess;
    // Buffers are given back before ready ones are taken, since both lists use the same place in
    // the buffer. The first refused tag ends the loop; the buffers before it stay queued.
    for (const CompletionRecord& record : LoadList<CompletionRecord>(buffer, start, header.count)) {
        status = engine.QueueByIndex(record.tag);
        if (status)
            break;
    }
    // After a refusal the header says 0, so that the caller doesn't take its own list for
    // completed images. The ready ones stay in the engine for the next request.
    header.count = 0;
    if (!status) {
        // Limited by what the caller asks for and by what fits. A capacity of 10 with room for 4
        // fetches at most 4.
        std::vector<CompletionRecord> ready(std::min<size_t>(header.capacity, room));
        header.count = engine.TakeReady(ready);
        Store<CompletionRecord>(buffer, start, std::span(ready).first(header.count));
    }
    Store<CompletionHeader>(buffer, 0, std::span(&header, 1));
    return status;
}

NtStatus ReadEvents(Engine& engine, Buffer buffer)
{
    constexpr size_t start = sizeof(CaptureEventHeader);
    auto header = Load<CaptureEventHeader>(buffer);
    std::vector<CaptureEventEntry> events(
        std::min<size_t>(header.capacity, RoomFor<CaptureEventEntry>(buffer, start)));
    header.count = engine.TakeEvents(events);
    // Counted from the capacity in the header, not from the real room: capacity 10 and 3 events
    // leave 7. The count never exceeds the capacity, so this can't wrap.
    header.roomLeft = header.capacity - header.count;
    Store<CaptureEventHeader>(buffer, 0, std::span(&header, 1));
    Store<CaptureEventEntry>(buffer, start, std::span(events).first(header.count));
    return kStatusSuccess;
}

NtStatus ChangeState(Engine& engine, Buffer buffer)
{
    auto request = Load<CaptureStateRequest>(buffer);
    const NtStatus status = engine.HandleStateRequest(request);
    // Written back whatever the status is, as the engine puts its reply into this copy.
    Store<CaptureStateRequest>(buffer, 0, std::span(&request, 1));
    return status;
}

NtStatus ResetBuffers(Engine& engine, Buffer)
{
    engine.RequeueAll();
    return kStatusSuccess;
}

// For requests that need no action here: the answer is success and the buffer stays untouched.
NtStatus Accept(Engine&, Buffer)
{
    return kStatusSuccess;
}

struct Row
{
    uint32_t code;
    size_t least, most; // bytes
    NtStatus (*answer)(Engine&, Buffer);
};

constexpr size_t kAnySize = SIZE_MAX;
constexpr size_t kTableSize = sizeof(BufferTableHeader) + 3;

// A new request needs a row here. A handler that reads the buffer needs a least size above 0 that
// covers its header, because a 0 turns the whole size check off.
constexpr Row kRows[] = {
    {request::CaptureEvents, sizeof(CaptureEventHeader) + 39, kAnySize, ReadEvents},
    {request::CaptureConfiguration, sizeof(CaptureConfigRecord), sizeof(CaptureConfigRecord),
     [](Engine& engine, Buffer buffer) {
         return engine.ApplyCaptureConfig(Load<CaptureConfigRecord>(buffer));
     }},
    {request::TransferParameters, 0, kAnySize, Accept},
    {request::RegisterBuffers, kTableSize, kAnySize, RegisterBuffers},
    {request::UnregisterBuffers, kTableSize, kAnySize, UnregisterBuffers},
    {request::ResetBuffers, 0, kAnySize, ResetBuffers},
    {request::Geometry, sizeof(CaptureGeometryRecord), sizeof(CaptureGeometryRecord),
     [](Engine& engine, Buffer buffer) { return engine.ApplyGeometry(Load<CaptureGeometryRecord>(buffer)); }},
    {request::Completions, kTableSize, kAnySize, ExchangeCompletions},
    {request::CaptureState, sizeof(CaptureStateRequest), sizeof(CaptureStateRequest), ChangeState},
};

}

std::optional<NtStatus> AnswerCaptureRequest(VirtualCaptureEngine* engine, uint32_t code,
                                             std::span<uint8_t> buffer, NtStatus whenClosed)
{
    const auto row = std::ranges::find(kRows, code, &Row::code);
    if (row == std::end(kRows))
        return std::nullopt;
    // Comes before the question whether the driver is closed, so a request of wrong size gets the
    // same answer either way. Rows with least 0 let even a null buffer through; their handlers
    // don't touch it.
    if (row->least > 0 && (!buffer.data() || buffer.size() < row->least || buffer.size() > row->most))
        return kStatusInvalidParameter;
    return engine ? row->answer(*engine, buffer) : whenClosed;
}

}
