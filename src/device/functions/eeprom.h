// The small memories of a camera that applications read and write, and its bus.
#pragma once

#include "link/driver_base.h"

#include <cstdint>

class CFunctions;

class CEEProm
{
public:
    CEEProm(CDriverBase& base, CFunctions& functions) : m_base(base), m_functions(functions) {}

    // 64 user bytes. Negative counts name records: -2 BoardEepromRecord, -3 CCD calibration, -4 the camera's
    // number, -5 serial text, -6 (write only) serial text without its tag.
    int ReadEeprom(int32_t offset, uint8_t* buffer, int32_t count);
    int WriteEeprom(int32_t offset, const uint8_t* buffer, int32_t count);

    int ReadDeviceMemory(uint32_t offset, uint8_t* buffer,
                         int32_t count); // 512 bytes, not on network cameras
    int WriteDeviceMemory(uint32_t offset, const uint8_t* buffer, int32_t count);

    int ReadI2C(uint8_t device, uint32_t address, uint8_t* data, uint32_t length);
    int WriteI2C(uint8_t device, uint32_t address, const uint8_t* data, uint32_t length, uint32_t flag);

private:
    bool HasCcdRecord();

    CDriverBase& m_base;
    CFunctions& m_functions;
};
