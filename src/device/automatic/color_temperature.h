// Colour temperatures in kelvin: the colour gains that make such light white, and tracking it image by image.
#pragma once

#include <array>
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
    // -1 when no light has that colour. Only the ratios count.
    int EstimateTemperature(double red, double green, double blue, uint32_t* kelvin) const;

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

    void Start();                                        // after others changed the gains
    void Step(int32_t red, int32_t green, int32_t blue); // means of an image
    bool IsSettled() const { return m_isSettled; }

    ColorTemperatureCtrl estimator;

private:
    int EstimateLight(const std::array<int32_t, 3>& means, uint32_t* kelvin) const;

    CDevice& m_device;
    uint32_t m_temperature = 5500;
    int32_t m_lastDifference = 0; // that moved it
    int32_t m_jumps = 0;          // of coarse gains over the light's temperature: each doubles the tolerance
    bool m_isSet = false, m_isSettled = false;
};
