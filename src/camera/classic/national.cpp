#include "camera/classic/national.h"

#include "camera/color_sets.h"
#include "link/queue.h"
#include "link/settings_together.h"

NationalSensor::NationalSensor(uint16_t sensorId, CDriverBase& device, const NationalModel& model)
    : RowTimedSensor(sensorId, device), m_chip(device.bus, 0x55, Chip::Bits::k8), m_model(model)
{
}

int NationalSensor::ReadSensorRegisterWord(uint16_t* version)
{
    constexpr uint8_t kVersion = 0x01;
    *version = 0;
    return m_chip.Read(kVersion, version);
}

int NationalSensor::GetPixelClockRange(uint32_t* minimum, uint32_t* maximum)
{
    return GiveClockRange(GetClockRange(), minimum, maximum);
}

int NationalSensor::GetColorCorrectionMatrix(uint32_t* kind, std::array<ColorCorrectionSet, 3>& sets)
{
    sets = m_model.colors;
    return Give(kind, IsColor() ? camera::kAllColorSets : 0);
}

void NationalSensor::LetFramesPass(uint32_t frames) const
{
    if (const uint32_t period = m_device.link.GetFramePeriodMs())
        LetImagesPass(frames * period + 10);
}
