#include "link/transfer_control.h"

#include "link/driver.h"
#include "link/queue.h"

#include <cstring>

namespace {

constexpr uint32_t kImpossible = 0xFFFFFFFF;

bool IsValid(const TransferParamRecord& record)
{
    const uint32_t(&p)[6] = record.parameters;
    return record.size == sizeof record && p[0] != kImpossible && p[1] != kImpossible &&
           p[3] != kImpossible && p[5] != kImpossible && p[2] >= 1 && p[2] <= 65535 && p[4] >= 1 &&
           p[4] <= 65534;
}

}

NtStatus TransferControl::Send(TransferParamRecord record)
{
    const TransferParamRecord sent = record; // the driver answers in place
    if (m_driver.DeviceIoRequest(request::TransferParameters, &record, sizeof record))
        return kStatusIoError;
    m_record = sent;
    return kStatusSuccess;
}

NtStatus TransferControl::Start(bool keep)
{
    std::lock_guard lock(m_lock);
    if (!keep)
        m_record = {};
    const NtStatus status = IsValid(m_record) ? Send(m_record) : kStatusNoSuchDevice;
    m_started = status == kStatusSuccess;
    return status;
}

void TransferControl::Stop()
{
    std::lock_guard lock(m_lock);
    m_started = false;
}

NtStatus TransferControl::Change(uint32_t index, uint32_t value)
{
    TransferParamRecord record = m_record;
    record.parameters[index] = value;
    if (!IsValid(record))
        return kStatusInvalidParameter;
    return value == m_record.parameters[index] ? kStatusSuccess : Send(record);
}

NtStatus TransferControl::Command(uint32_t command, void* parameter, uint32_t size)
{
    constexpr ValueRange range{0, 0xFFFFFFFE, 1, 0, 0xFFFFFFFF};
    constexpr uint32_t capabilities = 0x21;
    constexpr uint32_t imageDelay = 0, packetInterval = 5; // parameters, in microseconds

    const bool asksRange = command == 3000 || command == 3005;
    std::lock_guard lock(m_lock);
    if (!m_started)
        return kStatusNoSuchDevice;
    if (!parameter || size != (asksRange ? sizeof range : sizeof(uint32_t)))
        return kStatusInvalidParameter;

    auto answer = [&](const auto& value) {
        std::memcpy(parameter, &value, sizeof value);
        return kStatusSuccess;
    };
    uint32_t value;
    std::memcpy(&value, parameter, sizeof value);
    switch (command) {
    case 0:
        return answer(capabilities);
    case 1000:
        return Change(imageDelay, value);
    case 1005:
        return Change(packetInterval, value);
    case 2000:
        return answer(m_record.parameters[imageDelay]);
    case 2005:
        return answer(m_record.parameters[packetInterval]);
    case 3000:
    case 3005:
        return answer(range);
    }
    return kStatusInvalidParameter;
}
