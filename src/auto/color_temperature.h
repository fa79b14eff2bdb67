// Colour temperatures in kelvin: to colour gains and back.
#pragma once

#include <cstdint>
#include <memory>

class CDevice;

namespace ColorTemperature {
class ColorConversion;
}

class ColorTemperatureCtrl
{
public:
    void SetDevice(CDevice* device) { m_device = device; }
    std::shared_ptr<ColorTemperature::ColorConversion> GetConversion();

    int SetColorModel(int32_t model, uint8_t rethrow);
    void SetColorModelValue(uint32_t model) { m_colorModel = model; } // unchecked, for parameter sets
    int GetColorModel(uint32_t* model) const;
    int GetTemperature(uint32_t* kelvin) const;
    int SetTemperature(uint32_t kelvin);
    int GetDefaultTemperature(uint32_t* kelvin) const;
    int GetMinimumTemperature(uint32_t* kelvin);
    int GetMaximumTemperature(uint32_t* kelvin) const;
    int GetTemperatureIncrement(uint32_t* kelvin) const;
    int GetSupportedColorModels(uint32_t* models) const;
    int GetDefaultColorModel(uint32_t* model) const;
    int ComputeGains(uint32_t kelvin, uint32_t* red, uint32_t* green, uint32_t* blue);
    int EstimateTemperature(double red, double green, double blue, uint32_t* kelvin);

private:
    CDevice* m_device = nullptr; // borrowed: the device owns this object
    std::shared_ptr<ColorTemperature::ColorConversion> m_conversion;
    uint32_t m_temperature = 5000;
    uint32_t m_colorModel = 1;
};

int ValidateColorModel(uint32_t value, uint32_t* model, uint8_t rethrow);
