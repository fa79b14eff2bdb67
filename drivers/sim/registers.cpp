#include "drivers/sim/registers.h"

#include "drivers/sim/sim.h"

#include <algorithm>
#include <cstddef>
#include <cstring>

namespace sim {
namespace {

constexpr uint8_t kWrite = 1, kRead = 2; // operation of a bus request
constexpr uint8_t kQuery = 1;            // type of a command buffer; 2 writes

uint32_t BigEndian(std::span<const uint8_t> bytes)
{
    uint32_t value = 0;
    for (const uint8_t byte : bytes)
        value = value << 8 | byte;
    return value;
}

void PutBigEndian(std::span<uint8_t> bytes, uint32_t value)
{
    for (size_t i = bytes.size(); i-- > 0; value >>= 8)
        bytes[i] = static_cast<uint8_t>(value);
}

}

uint32_t Registers::Get(uint32_t device, uint32_t address) const
{
    const std::lock_guard lock(m_mutex);
    const Address where{device, address};
    if (const auto fixed = m_fixed.find(where); fixed != m_fixed.end())
        return fixed->second;
    const auto written = m_values.find(where);
    return written == m_values.end() ? 0 : written->second;
}

void Registers::Set(uint32_t device, uint32_t address, uint32_t value)
{
    const std::lock_guard lock(m_mutex);
    m_values[{device, address}] = value;
}

void Registers::Fix(uint32_t device, uint32_t address, uint32_t value)
{
    const std::lock_guard lock(m_mutex);
    m_fixed[{device, address}] = value;
}

void Registers::PowerUp()
{
    const std::lock_guard lock(m_mutex);
    m_values.clear();
}

NtStatus Registers::Bus(std::span<uint8_t> request)
{
    if (request.size() < sizeof(BusRegisterRequest))
        return kStatusInvalidParameter;
    BusRegisterRequest& bus = *reinterpret_cast<BusRegisterRequest*>(request.data());
    if (bus.length > sizeof bus.data)
        return kStatusInvalidParameter;
    // One address holds up to four bytes; longer transfers run over the next addresses.
    const std::span<uint8_t> data(bus.data, bus.length);
    for (size_t at = 0; at < data.size(); at += 4) {
        const auto value = data.subspan(at, std::min<size_t>(4, data.size() - at));
        const uint32_t address = bus.address + static_cast<uint32_t>(at);
        if (bus.operation == kWrite)
            Set(bus.device, address, BigEndian(value));
        else if (bus.operation == kRead)
            PutBigEndian(value, Get(bus.device, address));
    }
    return kStatusSuccess;
}

NtStatus Registers::List(std::span<uint8_t> request)
{
    constexpr size_t start = offsetof(RegisterListRequest, entries);
    if (request.size() < sizeof(RegisterListRequest))
        return kStatusInvalidParameter;
    RegisterListRequest& list = *reinterpret_cast<RegisterListRequest*>(request.data());
    if (list.count > (request.size() - start) / sizeof(RegisterListEntry))
        return kStatusInvalidParameter;
    for (RegisterListEntry& entry : std::span(list.entries, list.count)) {
        if (list.direction)
            Set(Camera::Fpga, entry.address, entry.value);
        else
            entry.value = Get(Camera::Fpga, entry.address);
    }
    return kStatusSuccess;
}

NtStatus Registers::Commands(std::span<uint8_t> request)
{
    CommandBufferHeader header;
    if (request.size() < sizeof header)
        return kStatusInvalidParameter;
    std::memcpy(&header, request.data(), sizeof header);
    auto records = request.subspan(sizeof header);
    if (header.used > records.size())
        return kStatusInvalidParameter;
    records = records.first(header.used);
    while (records.size() >= sizeof(CommandRecord)) {
        const size_t length = reinterpret_cast<CommandRecord*>(records.data())->length;
        if (length < sizeof(CommandRecord) || length > records.size())
            return kStatusInvalidParameter;
        if (const NtStatus status = Command(header.type, header.bus, records.first(length)))
            return status;
        records = records.subspan(length);
    }
    return kStatusSuccess;
}

NtStatus Registers::Command(uint8_t type, uint8_t bus, std::span<uint8_t> record)
{
    constexpr uint8_t i2c = 1;
    CommandRecord& command = *reinterpret_cast<CommandRecord*>(record.data());
    const auto body = record.subspan(sizeof command);
    if (body.size() < size_t(command.addressLength) + command.dataLength)
        return kStatusInvalidParameter;
    command.status = 0;

    const uint32_t address = BigEndian(body.first(command.addressLength));
    const auto data = body.subspan(command.addressLength, command.dataLength);
    if (command.flag) { // a camera timer word, low byte first
        std::ranges::reverse(data);
        if (type == kQuery)
            PutBigEndian(data, Get(Camera::TimerWords, address));
        else
            Set(Camera::TimerWords, address, BigEndian(data));
        std::ranges::reverse(data);
        return kStatusSuccess;
    }
    const uint32_t device = bus == i2c ? command.command : uint32_t{Camera::SensorChip};
    const size_t width = std::max(1, (command.dataBits + 7) / 8);
    for (size_t at = 0; at + width <= data.size(); at += width) {
        const uint32_t place = address + static_cast<uint32_t>(at / width);
        if (type == kQuery)
            PutBigEndian(data.subspan(at, width), Get(device, place));
        else
            Set(device, place, BigEndian(data.subspan(at, width)));
    }
    return kStatusSuccess;
}

}
