// The switch for the image memory that some USB cameras have, and the port setting beside it.
#pragma once

#include <cstdint>
#include <memory>

class CDevice;

class ImageMemoryConfigurator
{
public:
    virtual ~ImageMemoryConfigurator() = default;

    virtual bool IsAvailable() = 0;
    virtual void SetEnabled(bool on) = 0;
    virtual uint32_t GetDeviceId() = 0;
    bool IsEnabled();
    bool IsSupported(); // true, or throws kNotSupportedByCamera
};

// Of a closed camera, named by a handle word with bit 0x8000 and its device identifier. Throws.
std::unique_ptr<ImageMemoryConfigurator> MakeImageMemoryConfigurator(uint32_t handleWord);
std::unique_ptr<ImageMemoryConfigurator> MakeImageMemoryConfigurator(CDevice& device);

// Commands 90, 91, 92 and 102 of vy_DeviceFeature; buffer of one u32. The first throws, the second doesn't.
void ImageMemoryCommand(ImageMemoryConfigurator& configurator, uint32_t command, void* buffer, uint32_t size);
int DeviceFeatureImageMemoryConfig(uint32_t handleWord, uint32_t command, void* buffer, uint32_t size);

// Settings in the camera; these return an internal code.
int GetPortSetting(uint32_t deviceId, uint16_t* setting);
int SetPortSetting(uint32_t deviceId, uint16_t setting);
int GetImageMemorySwitch(uint32_t deviceId, bool* on);
int SetImageMemorySwitch(uint32_t deviceId, bool on);

// How the USB driver lays out image memory; kept with the driver's settings.
int ReadImageMemoryCompatibilityMode(uint32_t* value);
int WriteImageMemoryCompatibilityMode(uint32_t value);
