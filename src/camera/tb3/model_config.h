// All that differs between the cameras of the Tb3 generation: nine CCD sensors, mono and color, on five
// boards.
#pragma once

#include "camera/ccd/t3/field.h"
#include "camera/tb3/decimation.h"
#include "camera/tb3/mapped_register.h"
#include "devicedriver/requests.h"
#include "img/color_matrix.h"

#include <array>
#include <optional>
#include <string>
#include <vector>

namespace camera::cfg {

struct CfgNamedCode
{
    const char* name = "";
    uint32_t code = 0;
};

struct ModelNameParts
{
    std::string model, colourSuffix, revision;
};

struct SensorDescription
{
    static constexpr uint32_t kMono = 1, kBayer = 2;

    const char* name = "SENSOR";
    uint32_t colourKind = 0;
    uint32_t totalWidth = 0, totalHeight = 0; // with the margins
    ccd::Borders margins;
    uint32_t minAoiWidth = 0, minAoiHeight = 0;
    std::vector<uint32_t> imageFormats;
    // The master gain in percent is about scale * exp(rate * percent of its raw range).
    double gainCurveScale = 99.48, gainCurveRate = 0.03099;
    uint16_t pixelSize = 0; // hundredths of a micron

    uint32_t Width() const { return totalWidth - margins.left - margins.right; }
    uint32_t Height() const { return totalHeight - margins.top - margins.bottom; }
};

class CCfg
{
public:
    enum Flags : uint32_t
    {
        kCcd = 1,
        kHasLevelTable = 4,
    };
    struct Clocks // MHz
    {
        uint32_t min = 10, max = 10, def = 10;
    };

    bool IsColor() const { return sensor.colourKind != SensorDescription::kMono; }
    std::string ClassName() const; // "CCfg_ICX415_MONO_USB_KA"
    // Answers which of the sets are the sensor's, a bit for each; the others are left neutral.
    uint32_t GetColorCorrections(std::array<ColorCorrectionSet, 3>& sets) const;

    SensorInfoRecord sensorInfo{}; // tells of no gains
    uint16_t modelId = 0xFFFF;     // the sensor id
    CfgNamedCode bus, line;        // with board family and board type
    uint32_t flags = 0;
    ModelNameParts name;
    SensorDescription sensor;
    Clocks pixelClock;
    double defaultExposure = 0;  // ms
    double defaultFrameRate = 0; // 1/s
    double maxFramePeriod = 0;   // s
    double maxLongExposure = 0;  // ms
    MappedRegisterDescriptor masterGain, redGain, greenGain, blueGain;
    std::array<ColorCorrectionSet, 3> colourSettings;
    std::vector<DecInfoStruct> binningModes;
};

// The sensor word is the id as the device reports it; its high byte tells the series. Nothing: no such model.
std::optional<CCfg> CreateModelConfig(uint16_t sensorId, uint32_t boardType, uint32_t deviceSensorWord);

}
