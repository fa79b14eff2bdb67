/*
 * Reads and changes two settings, the port setting and the memory switch, that share one block of
 * eight bytes in a USB camera. A change reads the whole block, brings it up to date, alters one
 * field and writes it back under a lock, so that neither setting wipes out the other. On top of
 * this, a configurator tells whether a camera has the memory and switches it. The one made from a
 * handle word reads the camera through the system driver; the one made from an open device asks
 * that device and refuses to switch. A setting of the driver decides whether the switch counts at
 * all.
 */
#include "device/memory/configurator.h"

#include "base/command_buffer.h"
#include "base/return_codes.h"
#include "device/device.h"
#include "devicedriver/camera_list.h"
#include "devicedriver/system_drivers.h"
#include "platform/registry.h"

#include <cstring>
#include <mutex>

namespace {

// Marks a handle word that carries a device identifier: 0x8003 means device 3.
constexpr uint32_t kDeviceIdMark = 0x8000;
// Cameras with higher identifiers are not read and count as having no image memory.
constexpr uint32_t kLastUsbDevice = 255;

enum Command : uint32_t
{
    kIsEnabled = 90,
    kSetEnabled = 91,
    kIsSupported = 92,
    kIsAvailable = 102,
};

// The bytes as they lie in the camera, so the order and size of the fields must stay. The version
// tells which fields hold a value that was really set.
struct PortBlock
{
    static constexpr uint8_t kVersion = 3;

    char tag[3];
    uint8_t version;
    uint16_t portSetting;
    uint8_t memoryOn;
    uint8_t reserved;
};
static_assert(sizeof(PortBlock) == 8);

// Cameras that were never configured, or by an older version, have their memory on.
void Normalise(PortBlock& block)
{
    // Without the tag the other bytes mean nothing. Version 0 makes both defaults below apply.
    if (std::memcmp(block.tag, "FWD", 3) != 0) {
        std::memcpy(block.tag, "FWD", 3);
        block.version = 0;
    }
    // The port setting counts from version 2, the switch from version 3. A block of version 2 thus
    // keeps its port setting and gets its memory switched on.
    if (block.version < 2)
        block.portSetting = 0;
    if (block.version < PortBlock::kVersion)
        block.memoryOn = 1;
    block.version = PortBlock::kVersion;
}

// The USB system driver, open while this lives. Its operations return an internal code.
class UsbDriver
{
public:
    UsbDriver() : m_drivers(devicedriver::SystemDrivers())
    {
        m_drivers.OpenDrivers(devicedriver::Usb);
        // May be null; Read and Write then answer kNoDriver.
        m_driver = m_drivers.GetUsbDriver();
    }
    ~UsbDriver() { m_drivers.CloseDrivers(devicedriver::Usb); }
    // A copy would close the drivers a second time.
    UsbDriver(const UsbDriver&) = delete;

    template <class Record>
    int Read(uint32_t deviceId, uint32_t kind, uint32_t address, Record* record)
    {
        if (!m_driver)
            return kNoDriver;
        // The record is filled as raw bytes, so it must be a plain structure with the layout of
        // the stored data.
        return NtStatusToErrorCode(
            m_driver->Read(kind, address, reinterpret_cast<uint8_t*>(record), sizeof *record, deviceId, 0));
    }

    template <class Record>
    int Write(uint32_t deviceId, uint32_t kind, uint32_t address, const Record& record)
    {
        if (!m_driver)
            return kNoDriver;
        return NtStatusToErrorCode(m_driver->Write(kind, address, reinterpret_cast<const uint8_t*>(&record),
                                                   sizeof record, deviceId, true));
    }

private:
    devicedriver::SystemDriverMap& m_drivers;
    std::shared_ptr<devicedriver::CSystemDriver> m_driver;
};

// Only the caller's copy is brought up to date; the camera gets it with the next change. After a
// failure the block must not be used.
int ReadPortBlock(uint32_t deviceId, PortBlock* block)
{
    const int code = UsbDriver().Read(deviceId, PortSettings, 0, block);
    if (code == kSuccess)
        Normalise(*block);
    return code;
}

int ChangePortBlock(uint32_t deviceId, auto change)
{
    // Never deleted, so threads that still run while the program's static objects are destroyed
    // can go on using it.
    static std::mutex& lock = *new std::mutex; // nobody else changes the block in between
    std::lock_guard guard(lock);
    PortBlock block;
    // Nothing is written unless the old block could be read, since the other setting would be
    // lost.
    if (int code = ReadPortBlock(deviceId, &block))
        return code;
    change(block);
    return UsbDriver().Write(deviceId, PortSettings, 0, block);
}

// Whether the driver lets the switch be used at all.
bool IsSwitchable()
{
    uint32_t mode = 0;
    // A setting that can't be read counts like 0: not switchable.
    return ReadImageMemoryCompatibilityMode(&mode) == 0 && mode != 0;
}

class ImageMemoryConfiguratorWithHandle : public ImageMemoryConfigurator
{
public:
    explicit ImageMemoryConfiguratorWithHandle(uint32_t handleWord) : m_deviceId(handleWord & ~kDeviceIdMark)
    {
        // A word without the mark is refused before the camera is touched.
        if (!(handleWord & kDeviceIdMark))
            throw VYIErrorException(kFailure);
        // A failed read gets a second try, and only the failure of that one is thrown. Above 255
        // the blocks stay zero, and IsAvailable says no.
        if (m_deviceId <= kLastUsbDevice && Read() != kSuccess)
            Check(Read());
    }

    // Judges by what the constructor has read and doesn't ask the camera again.
    bool IsAvailable() override
    {
        // Flags of 0x200 pass and 0x300 don't. All the board bits are needed: 0x64 and 0x6C pass,
        // 0x60 doesn't.
        constexpr uint32_t mustBeClear = 0x100, mustBeSet = 0x200;
        constexpr uint8_t boardBits = 0x64;
        return m_deviceId <= kLastUsbDevice && (m_information.status & 0xFFFF) == 1 &&
               (m_information.flags & (mustBeClear | mustBeSet)) == mustBeSet &&
               (m_eeprom.boardType & boardBits) == boardBits;
    }

    void SetEnabled(bool on) override
    {
        // The order of the tests decides which error the caller sees when several apply.
        if (!IsAvailable())
            throw VYIErrorException(kNotSupportedByCamera);
        if (!IsSwitchable())
            throw VYIErrorException(kNotSupported);
        // A camera that is in use must not have its memory switched.
        if (camera_list::IsDeviceIdInUse(m_deviceId))
            throw VYIErrorException(kFailure);
        Check(SetImageMemorySwitch(m_deviceId, on));
    }

    uint32_t GetDeviceId() override { return m_deviceId; }

private:
    int Read()
    {
        // One object for both reads, so the driver stays open between them. The second is left out
        // when the first fails.
        UsbDriver driver;
        const int code = driver.Read(m_deviceId, CameraInformation, 0, &m_information);
        return code ? code : driver.Read(m_deviceId, BoardMemory, kEepromAddress, &m_eeprom);
    }

    const uint32_t m_deviceId;
    CameraInformationBlock m_information{};
    BoardEepromRecord m_eeprom{};
};

class ImageMemoryConfiguratorWithDevice : public ImageMemoryConfigurator
{
public:
    explicit ImageMemoryConfiguratorWithDevice(CDevice& device) : m_device(device) {}

    bool IsAvailable() override { return m_device.link.board.hasCameraMemory; }
    void SetEnabled(bool) override { throw VYIErrorException(kNotSupported); } // only while it is closed
    uint32_t GetDeviceId() override { return m_device.GetDeviceId(); }

private:
    CDevice& m_device;
};

}

bool ImageMemoryConfigurator::IsSupported()
{
    if (!IsAvailable())
        throw VYIErrorException(kNotSupportedByCamera);
    return true;
}

bool ImageMemoryConfigurator::IsEnabled()
{
    // Called for its exception alone.
    IsSupported();
    // Where the driver doesn't let the switch be used, the memory counts as on, whatever the block
    // in the camera says.
    bool on = true;
    if (IsSwitchable())
        Check(GetImageMemorySwitch(GetDeviceId(), &on));
    return on;
}

std::unique_ptr<ImageMemoryConfigurator> MakeImageMemoryConfigurator(uint32_t handleWord)
{
    return std::make_unique<ImageMemoryConfiguratorWithHandle>(handleWord);
}

std::unique_ptr<ImageMemoryConfigurator> MakeImageMemoryConfigurator(CDevice& device)
{
    return std::make_unique<ImageMemoryConfiguratorWithDevice>(device);
}

void ImageMemoryCommand(ImageMemoryConfigurator& configurator, uint32_t command, void* buffer, uint32_t size)
{
    const CommandBuffer parameter{buffer, size, kNullPointer};
    // Turns the bool of a query into a 32-bit 0 or 1 for the caller's buffer.
    auto answer = [&](auto query) { parameter.Out<uint32_t>([&] { return uint32_t{query()}; }); };
    switch (command) {
    case kIsEnabled:
        return answer([&] { return configurator.IsEnabled(); });
    case kSetEnabled:
        // Only 1 switches on; 0, 2 and all other values switch off.
        return configurator.SetEnabled(parameter.In<uint32_t>() == 1);
    case kIsSupported:
        return answer([&] { return configurator.IsSupported(); });
    case kIsAvailable:
        return answer([&] { return configurator.IsAvailable(); });
    }
    throw VYIErrorException(kInvalidParameter);
}

int DeviceFeatureImageMemoryConfig(uint32_t handleWord, uint32_t command, void* buffer, uint32_t size)
{
    // The configurator is made inside Guarded, so exceptions from its constructor become return
    // codes too. It lives for this one command, and the camera is read anew each time.
    return Guarded(
        [&] { ImageMemoryCommand(*MakeImageMemoryConfigurator(handleWord), command, buffer, size); });
}

// After a failure the caller's value is unchanged; GetImageMemorySwitch does the same.
int GetPortSetting(uint32_t deviceId, uint16_t* setting)
{
    PortBlock block;
    const int code = ReadPortBlock(deviceId, &block);
    if (code == kSuccess)
        *setting = block.portSetting;
    return code;
}

int SetPortSetting(uint32_t deviceId, uint16_t setting)
{
    return ChangePortBlock(deviceId, [&](PortBlock& block) { block.portSetting = setting; });
}

int GetImageMemorySwitch(uint32_t deviceId, bool* on)
{
    PortBlock block;
    const int code = ReadPortBlock(deviceId, &block);
    if (code == kSuccess)
        *on = block.memoryOn == 1;
    return code;
}

int SetImageMemorySwitch(uint32_t deviceId, bool on)
{
    // True is stored as 1, the one value that GetImageMemorySwitch takes for on.
    return ChangePortBlock(deviceId, [&](PortBlock& block) { block.memoryOn = on; });
}

int ReadImageMemoryCompatibilityMode(uint32_t* value)
{
    return platform::UsbDriverSettings().ReadDword("Parameters", "ImageMemoryCompatibilityMode", value);
}

int WriteImageMemoryCompatibilityMode(uint32_t value)
{
    // Stored as 0 or 1: whoever writes 5 reads back 1.
    return platform::UsbDriverSettings().WriteDword("Parameters", "ImageMemoryCompatibilityMode", value != 0);
}
