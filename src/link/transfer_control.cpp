/*
 * Keeps the transfer parameters that the driver last accepted and answers queries from them. Start
 * checks and sends a record and so opens the way for Command, which refuses requests before that
 * and again after Stop. Change puts one value into a copy, checks it and sends the whole record;
 * m_record follows only once the driver has taken it. Start, Stop and Command take the lock, and
 * Change and Send rely on their callers holding it.
 */
#include "link/transfer_control.h"

#include "link/driver.h"
#include "link/queue.h"

#include <vyra/vyra.h>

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
    // m_record stays, so that Start(true) can send it again.
    m_started = false;
}

NtStatus TransferControl::Change(uint32_t index, uint32_t value)
{
    TransferParamRecord record = m_record;
    record.parameters[index] = value;
    if (!IsValid(record))
        return kStatusInvalidParameter;
    // A value that is already set counts as success without a request to the driver.
    return value == m_record.parameters[index] ? kStatusSuccess : Send(record);
}

NtStatus TransferControl::Command(uint32_t command, void* parameter, uint32_t size)
{
    // The maximum is one below 0xFFFFFFFF, which IsValid refuses for both parameters.
    constexpr ValueRange range{0, 0xFFFFFFFE, 1, 0, 0xFFFFFFFF};
    constexpr uint32_t capabilities = 0x21;
    constexpr uint32_t imageDelay = 0, packetInterval = 5; // parameters, in microseconds

    const bool asksRange = command == VY_TRANSFER_DELAY_RANGE || command == VY_TRANSFER_INTERVAL_RANGE;
    std::lock_guard lock(m_lock);
    if (!m_started)
        return kStatusNoSuchDevice;
    // This check makes the copies below fit: 4 bytes, or a whole ValueRange for the two range
    // commands, whose first 4 bytes are read into value but not used.
    if (!parameter || size != (asksRange ? sizeof range : sizeof(uint32_t)))
        return kStatusInvalidParameter;

    auto answer = [&](const auto& value) {
        std::memcpy(parameter, &value, sizeof value);
        return kStatusSuccess;
    };
    uint32_t value;
    std::memcpy(&value, parameter, sizeof value);
    switch (command) {
    case VY_TRANSFER_CAPS:
        return answer(capabilities);
    case VY_TRANSFER_SET_DELAY:
        return Change(imageDelay, value);
    case VY_TRANSFER_SET_INTERVAL:
        return Change(packetInterval, value);
    case VY_TRANSFER_GET_DELAY:
        return answer(m_record.parameters[imageDelay]);
    case VY_TRANSFER_GET_INTERVAL:
        return answer(m_record.parameters[packetInterval]);
    case VY_TRANSFER_DELAY_RANGE:
    case VY_TRANSFER_INTERVAL_RANGE:
        return answer(range);
    }
    return kStatusInvalidParameter;
}
