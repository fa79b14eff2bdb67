// A board with four channels, each with a level and an output, that opens like a camera but has no sensor.
#pragma once

#include "camera/camera.h"
#include "camera/register_map.h"

#include <array>
#include <cstdint>
#include <optional>
#include <span>

namespace miob {

class CMultiIoBoard : public camera::CCamera
{
public:
    static constexpr uint32_t kChannels = 4;
    static constexpr uint32_t kHighestLevel = 255;

    CMultiIoBoard(uint16_t sensorId, CDriverBase& device, const CCamera* previous = nullptr);

    int PrepareDevice() override;
    int InitSensor(uint32_t keep) override;
    int GetSensorInfo(SensorInfoRecord* info) override;

    int SetAoi(const Rect& area, bool moveOnly) override;
    int GetAoi(Rect* area) override { return Give(area, {0, 0, kSize - 1, kSize - 1}); }
    int GetAoiWidthMin(uint32_t* value) override { return Give(value, kSize); }
    int GetAoiHeightMin(uint32_t* value) override { return Give(value, kSize); }
    int GetAoiWidthMax(uint32_t* value) override { return Give(value, kSize); }
    int GetAoiHeightMax(uint32_t* value) override { return Give(value, kSize); }
    int GetPixelClockRange(uint32_t* minimum, uint32_t* maximum) override;
    int GetDefaultPixelClock(uint32_t* clock) override { return Give(clock, 0); }
    int GetFrameRateRange(double* minimum, double* maximum, double* increment, const Now& now) override;
    int GetExposureRangeForTiming(double* minimum, double* maximum, double* increment,
                                  const Now& now) override;
    int GetDefaultExposure(double* ms) override { return Give(ms, kExposure); }
    int GetExposure(const Now&, double* ms) override { return Give(ms, kExposure); }
    int SetExposure(double, const Now&, double* reached) override { return Give(reached, kExposure); }

    int SetOutput(uint32_t channel, uint32_t on);
    int GetOutput(uint32_t channel, uint32_t* on);
    int SetLevel(uint32_t channel, uint32_t level);
    int GetLevel(uint32_t channel, uint32_t* level);

    // Messages to the board's firmware. A query's answer replaces its data.
    int Send(uint8_t subCode, std::span<const uint8_t> data);
    int Query(uint8_t subCode, std::span<uint8_t> data);

private:
    static constexpr uint32_t kSize = 16; // pixels, of the image that there never is
    static constexpr double kExposure = 1000;

    // What the application has set, for a board that comes back without it.
    struct Settings
    {
        std::optional<uint32_t> outputs; // of all channels
        std::array<std::optional<uint32_t>, kChannels> levels;
    };

    CRegisterMapI2C m_levels;  // AD5254
    CRegisterMapI2C m_outputs; // PCA9555
    Settings m_settings;
};

}

// The commands of vy_IO from 0x400 on. Any other camera, or none, answers kFailure.
int MultiIoBoardIoCommand(camera::CCamera* camera, uint32_t command, void* buffer, uint32_t size);
