/*
 * Passes requests to the attached driver, turns its status into an error code, and packs an I2C
 * write into such a request.
 */
#include "device/driver.h"

#include "api/return_codes.h"
#include "device/errors.h"

#include <algorithm>

CDriver::CDriver(std::unique_ptr<devicedriver::CDriver> attached) : m_driver(std::move(attached)) {}
CDriver::~CDriver() = default;

bool CDriver::IsOpen() const
{
    return m_driver && m_driver->IsOpen();
}

int CDriver::DeviceIoRequest(uint32_t code, void* buffer, uint32_t size, uint32_t* returned,
                             uint32_t* systemError)
{
    // Must come first, as m_driver may be null.
    if (!IsOpen())
        return kNoDriver;
    return NtStatusToErrorCode(m_driver->IoControl(code, buffer, size, returned, systemError));
}

int CDriver::WriteI2C(uint8_t device, uint32_t address, uint32_t length, const uint8_t* data, uint32_t flag,
                      uint16_t)
{
    if (length > 62)
        return kInvalidParameter;
    // The address is cut to 16 bits, and bytes of data beyond length stay zero.
    BusRegisterRequest request{1,      static_cast<uint8_t>(flag != 0), static_cast<uint16_t>(address),
                               device, static_cast<uint8_t>(length),    {}};
    std::copy_n(data, length, request.data);
    // The whole structure is sent, however short the data.
    return DeviceIoRequest(request::BusRegister, &request, sizeof request);
}
