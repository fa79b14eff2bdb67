// Colour temperatures in kelvin: the colour gains that make such light white, and tracking it image by image.
#pragma once

#include <cstdint>

class CDevice;

class ColorTemperatureCtrl
{
public:
    static constexpr uint32_t kDefault = 5000, kMaximum = 10000, kIncrement = 10; // kelvin

    void SetDevice(CDevice* device) { m_device = device; }

    int SetColorModel(uint32_t model);
    void SetColorModelValue(uint32_t model) { m_colorModel = model; } // unchecked, for parameter sets
    uint32_t GetColorModel() const { return m_colorModel; }
    uint32_t GetTemperature() const { return m_temperature; }
    void SetTemperature(uint32_t kelvin) { m_temperature = kelvin; }
    int GetMinimumTemperature(uint32_t* kelvin) const;

    // Gain factors, 100 for the colour that needs least.
    int ComputeGains(uint32_t kelvin, uint32_t* red, uint32_t* green, uint32_t* blue) const;
    // Of means from 0 to 255; -1 when no light has that colour.
    int EstimateTemperature(int32_t red, int32_t green, int32_t blue, uint32_t* kelvin) const;

private:
    CDevice* m_device = nullptr; // borrowed: the device owns this object
    uint32_t m_temperature = kDefault;
    uint32_t m_colorModel = 1;
};

bool IsColorModel(uint32_t model); // one of VY_COLOR_MODEL_...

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
