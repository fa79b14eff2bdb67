/*
 * Works out what a camera's board can do from two records that the driver delivers. Learn takes
 * the first, and a flag in it decides whether LearnFromBlock reads the second, which adds the
 * rest. Both test the board's type, so that must be set beforehand. ReadMachineSettings needs no
 * camera, and the two queries at the end combine the type with the traits of the sensor.
 */
#include "link/board.h"

#include "base/board_types.h"
#include "base/return_codes.h"
#include "base/sensor_traits.h"
#include "link/driver.h"
#include "platform/registry.h"

int Board::Learn(CDriver& driver)
{
    constexpr uint8_t kFastLink = 4;
    if (const int code = driver.DeviceIoRequest(request::BoardInformation, &information, sizeof information))
        return code;
    fastLink = information.linkFlags & kFastLink;
    highPixelClocks = !Is(board::kUsb3WithoutPins) && !Is(board::kUsb2WithoutPins) && !IsGigE() &&
                      !IsZent() && (!IsUsb2() || Is(board::kUsb2KA));
    if (IsGigE())
        temperature = driver.IsNetworkCamera();
    if (HasInformationBlock())
        return LearnFromBlock(driver);
    hasPersistentMemory = false;
    if (IsZent())
        temperature = true;
    return kSuccess;
}

int Board::LearnFromBlock(CDriver& driver)
{
    CameraInformationBlock block{};
    if (const int code = driver.DeviceRead(CameraInformation, 0, &block, sizeof block))
        return code;
    const bool bit3 = block.flags & 8, bit8 = block.flags & 0x100, bit9 = block.flags & 0x200;
    blockStatus = block.status == 1 || block.status == 3;
    isCompact = block.status == 2;
    hasPersistentMemory = !bit8 && bit9;
    // Learn has already set the temperature flag of a network camera; the next assignment would
    // overwrite it.
    if (IsGigE())
        return kSuccess;

    temperature = block.status == 1 || block.status == 2;
    // With status 1 and flags 0x208, bits 3 and 9 are set and bit 8 is not, so extended and
    // canCalibrateFpn both become true.
    extended = block.status == 1 && !bit8 && bit9;
    canCalibrateFpn = extended && bit3;
    lacksTrigger = Is(board::kUsb3KB) && !bit8 && !bit9;
    hasCameraMemory = extended && (Is(board::kUsb3KG) || Is(board::kUsb3KA));
    return kSuccess;
}

void Board::ReadMachineSettings()
{
    const auto setting = [](const char* name) {
        return platform::LibrarySetting(platform::Root::Machine, name);
    };
    timingLevel = setting("TimingLevel").value_or(3);
    unlockMaxPixelClock = setting("UnlockMaxPclk") == 1;
    openUncalibrated = setting("OpenUncalibratedCameras") == 1;
}

bool Board::IsGigEKGModel() const
{
    return Is(board::kGigEKG) && TraitsOf(sensorId).onSimpleGigEBoards;
}

bool Board::HasIoExtension() const
{
    return Is(board::kUsb3KB) &&
           (TraitsOf(sensorId).hasIoExtension || (FamilyOf(sensorId) == SensorFamily::Aptina && blockStatus));
}
