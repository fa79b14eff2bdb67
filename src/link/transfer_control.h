// The transfer parameters of network cameras, which vy_Transfer reads and sets.
#pragma once

#include "devicedriver/requests.h"
#include "oslib/nt_status.h"

#include <cstdint>
#include <mutex>

class CDriver;

class TransferControl
{
public:
    explicit TransferControl(CDriver& driver) : m_driver(driver) {}

    NtStatus Start(bool keep); // keep: the parameters of before, else the defaults
    void Stop();
    NtStatus Command(uint32_t command, void* parameter, uint32_t size);

private:
    NtStatus Change(uint32_t index, uint32_t value);
    NtStatus Send(TransferParamRecord record);

    CDriver& m_driver;
    std::mutex m_lock;
    TransferParamRecord m_record;
    bool m_started = false;
};
