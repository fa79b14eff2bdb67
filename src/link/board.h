// What a camera's board is and can do. The link learns it when the camera opens, and again when it returns.
#pragma once

#include "base/board_types.h"
#include "devicedriver/requests.h"

#include <atomic>
#include <cstdint>

class CDriver;

struct Board
{
    uint8_t type = board::kUsb3KA;
    uint16_t sensorId = 0; // of the sensor that it carries

    // ---- What the camera tells
    int Learn(CDriver& driver); // 0 or an internal return code
    BoardInformationRecord information{};
    std::atomic<uint32_t> capabilities = 0; // bits of capability::, none while the camera is closed
    uint32_t binningModes = 0;              // that it adds to the sensor's, as the C interface has them
    uint32_t subsamplingModes = 0;          // the same
    bool blockStatus = false;               // status 1 or 3; each image has a header of its own
    bool isCompact = false;                 // it crops and mirrors
    bool extended = false;                  // status 1 and the fast pixel clocks
    bool fastLink = false;                  // shorter limits for flash and clock
    bool highPixelClocks = true;            // not on network cameras
    bool lacksTrigger = false;              // type 0x62 without its options: no trigger
    bool canCalibrateFpn = false;
    bool hasCameraMemory = false;
    bool hasPersistentMemory = false;
    bool temperature = false;

    // ---- Settings of the machine, read once
    void ReadMachineSettings();
    uint32_t timingLevel = 3;
    bool unlockMaxPixelClock = false;
    bool openUncalibrated = false;

    bool Has(uint32_t mask) const { return (capabilities & mask) == mask; } // all of them
    bool HasInformationBlock() const { return information.linkFlags & 8; }
    bool IsColor() const { return information.flags & 0x10; }

    uint8_t Family() const { return type & 0xF0; }
    bool Is(uint8_t wanted) const { return type == wanted; }
    bool IsUsb2() const { return Family() == 0x40; }
    bool IsUsb3() const { return Family() == 0x60; }
    bool IsGigE() const { return Family() == 0x80; }
    bool IsNewGigE() const { return type >= board::kNewGigEKH && type <= board::kNewGigEKG; }
    bool IsNewGigEKAOrKG() const { return Is(board::kNewGigEKA) || Is(board::kNewGigEKG); }
    bool IsGigEKGModel() const;
    bool IsZent() const { return Family() == 0xE0; }
    bool IsMulticast() const { return Family() == board::kWatched; }
    bool HasIoExtension() const;
    bool HasFeatureBits() const { return IsUsb3() || IsNewGigE(); } // of features/feature_bits.h
    bool HasTransferControl() const { return IsGigE() || IsMulticast(); }

private:
    int LearnFromBlock(CDriver& driver);
};
