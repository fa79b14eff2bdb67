// The fixed-pattern-noise blocks in a camera's memory.
#pragma once

#include <cstdint>

// Reads, writes, disables and erases these blocks through a driver that it only refers to, so the
// driver must outlive it; nothing is remembered between calls, and what counts is what the
// camera's memory holds.
class CDriver;

class EepromFpnCorrectionAccess
{
public:
    explicit EepromFpnCorrectionAccess(CDriver& driver) : m_driver(driver) {}

    bool HasFpnBlock();
    int GetFpnDisabled(bool* disabled);
    int SetFpnDisabled(bool disable);
    int ReadFpnData(uint8_t* buffer, uint32_t capacity, uint16_t* length);
    int ReadFpnDataChecked(uint8_t* buffer, uint16_t expectedLength, uint16_t* length, bool* locked,
                           bool* disabled);
    int WriteFpnData(const uint8_t* data, uint16_t length);
    int WriteFpnDataWithFlags(const uint8_t* data, uint16_t length, uint8_t flags);
    int EraseFpnBlock();
    int EraseAllFpnBlocks();

private:
    CDriver& m_driver;
};
