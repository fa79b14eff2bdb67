/*
 * Builds command records in one request buffer and has the driver send it. Register accesses turn
 * numbers into bytes in the chip's order, Append puts them behind a record header in space from
 * Reserve, and SendCommand sends the buffer and takes the answer out of it. In a batch, Write
 * stops after Append, and FlushBatch sends what has gathered. Clear empties the buffer after each
 * sending and puts the bus settings back into its header.
 */
#include "link/features/request_manager.h"

#include "base/errors.h"
#include "link/driver.h"
#include "link/recording.h"

#include <algorithm>
#include <vector>

namespace {

constexpr uint8_t kQuery = 1;
constexpr uint8_t kWrite = 2;
constexpr uint8_t kHighestTransferMode = 2;
constexpr size_t kLargestRecord = 256;

using Bytes = std::array<uint8_t, 4>;

// Needs a count of at most 4. In two bytes 0x1234 becomes 12 34 with HighFirst and 34 12 with
// LowFirst; higher bits are dropped.
Bytes ToBytes(uint32_t value, size_t count, ByteOrder order)
{
    Bytes bytes{};
    for (size_t i = 0; i < count; ++i)
        bytes[i] = static_cast<uint8_t>(value >> 8 * (order == ByteOrder::LowFirst ? i : count - 1 - i));
    return bytes;
}

// Reverses ToBytes. Of more than four bytes only the last four taken count, as the others are
// shifted out.
uint32_t FromBytes(std::span<const uint8_t> bytes, ByteOrder order)
{
    uint32_t value = 0;
    for (size_t i = 0; i < bytes.size(); ++i)
        value = value << 8 | bytes[order == ByteOrder::HighFirst ? i : bytes.size() - 1 - i];
    return value;
}

// Of the first record, 0 when there is no whole one.
size_t RecordLength(std::span<const uint8_t> records)
{
    if (records.size() < sizeof(CommandRecord))
        return 0;
    const size_t length = reinterpret_cast<const CommandRecord*>(records.data())->length;
    // A length of less than a record header could keep GetCommand from moving on, and one beyond
    // the span would lead it past the end.
    return length >= sizeof(CommandRecord) && length <= records.size() ? length : 0;
}

}

CRequestManager::CRequestManager(CDriver& driver, const CommandBus& bus)
    : m_driver(driver), m_bus(bus), m_observer(std::make_unique<sequencer::SequencerObserver>())
{
    // Bytes has room for four, so both widths are limited before a register access relies on them.
    m_bus.addressBytes = std::min<uint8_t>(bus.addressBytes, sizeof(uint32_t));
    m_bus.dataBytes = std::min<uint8_t>(bus.dataBytes, sizeof(uint32_t));
    Clear();
}

CRequestManager::CRequestManager(const CRequestManager& other) : CRequestManager(other.m_driver, other.m_bus)
{
}

// Defined here because the header only declares SequencerObserver, and unique_ptr needs the
// complete type to delete it.
CRequestManager::~CRequestManager() = default;

// If the low two bits of flags are 3, the batch stays open and keeps its records. Otherwise it
// ends, and its records are gone even when the driver fails.
int CRequestManager::FlushBatch(uint8_t flags)
{
    if ((flags & 3) > kHighestTransferMode)
        return kInvalidParameter;
    m_batch = false;
    if (m_request.header.count == 0)
        return kSuccess;
    m_request.header.type = kWrite;
    m_request.header.flags |= flags;
    const int result = m_driver.SendCommandBuffer(reinterpret_cast<uint8_t*>(&m_request));
    Clear();
    return result;
}

int CRequestManager::Read(std::span<const uint8_t> address, std::span<uint8_t> answer, CommandOptions options)
{
    if (m_batch)
        return kNotSupported;
    m_request.header.type = kQuery;
    // The answer comes back inside the record that asks for it, so the record must be sent with
    // that much room.
    const std::vector<uint8_t> placeholders(answer.size(), 0xFF);
    const int result = Append(address, placeholders, options);
    return result != kSuccess ? result : SendCommand(kHighestTransferMode, answer);
}

int CRequestManager::Write(std::span<const uint8_t> address, std::span<const uint8_t> data,
                           CommandOptions options)
{
    // Checked in a batch too, though there the flags given to FlushBatch decide.
    if (options.transferMode > kHighestTransferMode)
        return kInvalidParameter;
    m_request.header.type = kWrite;
    const int result = Append(address, data, options);
    return result != kSuccess || m_batch ? result : SendCommand(options.transferMode, {});
}

int CRequestManager::ReadRegister(uint32_t address, uint32_t* value, CommandOptions options)
{
    const Bytes target = ToBytes(address, m_bus.addressBytes, m_bus.addressOrder);
    Bytes bytes{};
    const std::span answer(bytes.data(), m_bus.dataBytes);
    const int result = Read({target.data(), m_bus.addressBytes}, answer, options);
    if (result == kSuccess)
        *value = FromBytes(answer, m_bus.dataOrder);
    return result;
}

int CRequestManager::WriteRegister(uint32_t address, uint32_t value, CommandOptions options)
{
    const Bytes target = ToBytes(address, m_bus.addressBytes, m_bus.addressOrder);
    const Bytes data = ToBytes(value, m_bus.dataBytes, m_bus.dataOrder);
    return Write({target.data(), m_bus.addressBytes}, {data.data(), m_bus.dataBytes}, options);
}

int CRequestManager::Write24(uint8_t address, uint32_t value)
{
    // Low byte first, whatever order the bus has: 0x0A0B0C travels as 0C 0B 0A.
    const Bytes data = ToBytes(value, 3, ByteOrder::LowFirst);
    return Write({&address, 1}, {data.data(), 3}, {.command = {}, .flag = 1});
}

int CRequestManager::AppendRawRecord(std::span<const uint8_t> record)
{
    if (!m_batch)
        return kFailure;
    const size_t length = RecordLength(record);
    uint8_t* const start = length != 0 ? Reserve(length) : nullptr;
    if (!start)
        return kInvalidParameter;
    std::copy_n(record.data(), length, start);
    return kSuccess;
}

std::span<const uint8_t> CRequestManager::GetCommand(unsigned index) const
{
    // SendCommand comes here after the driver has had the buffer, so header.used is not relied on
    // beyond the array's size.
    std::span<const uint8_t> rest(m_request.records.data(),
                                  std::min<size_t>(m_request.header.used, m_request.records.size()));
    for (; index != 0; --index)
        rest = rest.subspan(RecordLength(rest));
    return rest.first(RecordLength(rest));
}

// Counts the record at once, so the caller must fill the space before the buffer is walked or
// sent. The count is a single byte, hence at most 255 records.
uint8_t* CRequestManager::Reserve(size_t length)
{
    CommandBufferHeader& header = m_request.header;
    if (length > m_request.records.size() - header.used || header.count == UINT8_MAX)
        return nullptr;
    uint8_t* const start = m_request.records.data() + header.used;
    header.used += length;
    ++header.count;
    return start;
}

int CRequestManager::Append(std::span<const uint8_t> address, std::span<const uint8_t> data,
                            const CommandOptions& options)
{
    // The limit includes the record header, which keeps the lengths of address and data within
    // their one-byte fields.
    const size_t length = sizeof(CommandRecord) + address.size() + data.size();
    uint8_t* const start = length <= kLargestRecord ? Reserve(length) : nullptr;
    if (!start)
        return kInvalidParameter;

    *reinterpret_cast<CommandRecord*>(start) = {
        .command = options.command.value_or(m_bus.command),
        .length = static_cast<uint16_t>(length),
        .flag = options.flag,
        .addressLength = static_cast<uint8_t>(address.size()),
        .addressBits = m_bus.addressBits,
        .dataLength = static_cast<uint8_t>(data.size()),
        .dataBits = m_bus.dataBits,
        .status = 0,
    };
    std::ranges::copy(data, std::ranges::copy(address, start + sizeof(CommandRecord)).out);

    if (m_request.header.type == kWrite && m_observer->IsEnabled())
        m_observer->Record(sequencer::RegisterKind::Command, FromBytes(address, ByteOrder::HighFirst),
                           {start, length});
    return kSuccess;
}

// Expects a single record in the buffer. The driver's success is not enough: the record must also
// have status 0 and still be long enough for the answer, which forms its last bytes. They are
// copied before Clear wipes them; on failure answer stays as it was.
int CRequestManager::SendCommand(uint8_t transferMode, std::span<uint8_t> answer)
{
    m_request.header.flags = transferMode;
    int result = m_driver.SendCommandBuffer(reinterpret_cast<uint8_t*>(&m_request));
    if (result == kSuccess) {
        const auto record = GetCommand(0);
        if (record.size() < sizeof(CommandRecord) + answer.size() ||
            reinterpret_cast<const CommandRecord*>(record.data())->status != 0)
            result = kIoFailed;
        else
            std::ranges::copy(record.last(answer.size()), answer.begin());
    }
    Clear();
    return result;
}

void CRequestManager::Clear()
{
    m_request.header = {}; // a driver that fails may have written over it
    m_request.header.bus = m_bus.busType;
    m_request.header.option = m_bus.option;
    m_request.header.clock = m_bus.clock;
    m_request.records.fill(0);
}
