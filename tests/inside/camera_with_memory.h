/*
 * Answers the two memory requests of a camera from plain byte vectors, one for each memory kind,
 * and builds the function and EEPROM layers on top. Requests come to Access through the callback
 * handed to the recording base. A code that is not a memory request goes to otherRequests if a
 * test has set it, and succeeds with 0 otherwise.
 */
#pragma once

#include "device/functions/eeprom.h"
#include "device/functions/functions.h"
#include "tests/inside/recording_driver.h"

#include <algorithm>
#include <map>

// A camera whose memories can be read and written.
struct CameraWithMemory : RecordedDevice
{
    CameraWithMemory()
        : RecordedDevice([this](uint32_t code, std::span<uint8_t> buffer) { return Access(code, buffer); })
    {
    }

    NtStatus Access(uint32_t code, std::span<uint8_t> buffer)
    {
        if (code != request::ReadMemory && code != request::WriteMemory)
            return otherRequests ? otherRequests(code, buffer) : 0;
        DeviceMemoryHeader header;
        std::memcpy(&header, buffer.data(), sizeof header);
        std::vector<uint8_t>& memory = memories[header.kind];
        // Grows the memory to the end of the access, so bytes never written read as zero: 4 bytes
        // at address 16 of an empty kind make it 20 bytes long.
        memory.resize(std::max<size_t>(memory.size(), header.address + header.size));
        uint8_t* data = buffer.data() + sizeof header;
        if (code == request::ReadMemory)
            std::copy_n(&memory[header.address], header.size, data);
        else
            std::copy_n(data, header.size, &memory[header.address]);
        writes += code == request::WriteMemory;
        return 0;
    }

    void Put(uint32_t kind, uint32_t address, const std::vector<uint8_t>& bytes)
    {
        memories[kind].resize(std::max(memories[kind].size(), address + bytes.size()));
        std::copy(bytes.begin(), bytes.end(), &memories[kind][address]);
    }

    std::map<uint32_t, std::vector<uint8_t>> memories;
    int writes = 0;
    RecordingDriver::Answer otherRequests;
    CFunctions functions{base};
    CEEProm eeprom{base, functions};
};
