// Colour temperatures in kelvin: the colour gains that make such light white, and tracking it image by image.
#pragma once

#include <cstdint>

class CDevice;

class ColorTemperatureCtrl
{
public:
    void SetDevice(CDevice* device) { m_device = device; }

    int SetColorModel(int32_t model, uint8_t rethrow);
    void SetColorModelValue(uint32_t model) { m_colorModel = model; } // unchecked, for parameter sets
    int GetColorModel(uint32_t* model) const;
    int GetTemperature(uint32_t* kelvin) const;
    int SetTemperature(uint32_t kelvin);
    int GetDefaultTemperature(uint32_t* kelvin) const;
    int GetMinimumTemperature(uint32_t* kelvin) const;
    int GetMaximumTemperature(uint32_t* kelvin) const;
    int GetTemperatureIncrement(uint32_t* kelvin) const;
    int GetSupportedColorModels(uint32_t* models) const;
    int GetDefaultColorModel(uint32_t* model) const;

    // Gain factors, 100 for the colour that needs least.
    int ComputeGains(uint32_t kelvin, uint32_t* red, uint32_t* green, uint32_t* blue) const;
    // Of means from 0 to 255; -1 when no light has that colour.
    int EstimateTemperature(int32_t red, int32_t green, int32_t blue, uint32_t* kelvin) const;

private:
    CDevice* m_device = nullptr; // borrowed: the device owns this object
    uint32_t m_temperature = 5000;
    uint32_t m_colorModel = 1;
};

int ValidateColorModel(uint32_t value, uint32_t* model, uint8_t rethrow);

// Moves the sensor's colour temperature towards that of the scene.
class AwbTemperatureModel
{
public:
    explicit AwbTemperatureModel(CDevice& device) : m_device(device) {}

    void Step(int32_t red, int32_t green, int32_t blue); // means of an image
    bool IsSettled() const { return m_isSettled; }

    ColorTemperatureCtrl estimator;

private:
    CDevice& m_device;
    uint32_t m_temperature = 5500;
    bool m_isSettled = false;
};
