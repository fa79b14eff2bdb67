/*
 * Builds the description of a camera model by crossing a table of sensors with a table of boards.
 * CreateModelConfig finds one row in each, Combine merges them, ApplyExceptions then overwrites
 * what doesn't follow from the tables, and FinishModelConfig completes the name and fills the info
 * record from the result. A color sensor has no row of its own: its id is the mono id plus one,
 * and it shares the row of the mono sensor. AddSensors enters the same sensors into the general
 * sensor table, so a new row reaches both.
 */
#include "camera/tb3/model_config.h"

#include "camera/ccd/sensor_ids.h"
#include "camera/model_name.h"
#include "camera/sensor_table.h"

#include <vyra/vyra.h>

#include <algorithm>

namespace camera::cfg {

namespace {

struct Size
{
    uint32_t width, height;
};

// A LineRow points to one of these members, which is how the board chooses the limit of the
// sensor.
struct HighestClocks // MHz
{
    uint32_t usb, gigeKa, gigeKd;
};

// Mono and color differ in scale only; DescribeSensor picks one of the two and the rate serves
// both.
struct GainCurve
{
    double monoScale, colorScale, rate;
};

struct SensorRow
{
    // The id that follows must stay free for the color variant.
    uint16_t monoId;
    const char* name;
    ModelCode code;
    // Includes the margins. For ICX204, 1034 - 6 - 4 by 779 - 6 - 5 leaves an image of 1024 by
    // 768.
    Size total;
    ccd::Borders margins;
    Size smallest;
    uint16_t pixelSize;
    HighestClocks highestClock;
    GainCurve gainCurve;
    // The raw value that stands for a master gain of 0 on the user's scale; the upper end is 1023
    // for each sensor.
    uint32_t lowestRawGain;
    // Exposures are in milliseconds and the rate is in frames per second, as in CCfg.
    double defaultExposure, defaultFrameRate, maxLongExposure;
    // Goes into the entries for no binning and for vertical binning; those for horizontal binning
    // get 0.
    uint32_t binningPattern;
    // ICX655 uses all sixteen places and so has no closing 0; the search in DescribeSensor then
    // stops at the end of the array. A longer list needs a larger array.
    uint8_t formats[16]; // 0: no more
    ColorCorrectionSet colors;
};

constexpr SensorRow kSensors[]{
    {
        .monoId = ccd::kIcx204,
        .name = "ICX204",
        .code = {"VY231", "VY631"},
        .total = {1034, 779},
        .margins = {.left = 6, .right = 4, .top = 6, .bottom = 5},
        .smallest = {16, 120},
        .pixelSize = 465,
        .highestClock = {40, 40, 40},
        .gainCurve = {87.0, 89.0, 0.03099},
        .lowestRawGain = 180,
        .defaultExposure = 40.0,
        .defaultFrameRate = 20.0,
        .maxLongExposure = 120000.0,
        .binningPattern = 0x7F,
        .formats = {11, 12, 13, 14, 15, 16, 17, 18, 19, 24, 27, 29},
        .colors = {{1.0, 0.0, 0.0, -0.25, 1.52, -0.27, 0.0, -0.39, 1.39}, 12, 0, 18},
    },
    {
        .monoId = ccd::kIcx424,
        .name = "ICX424",
        .code = {"VY232", "VY632"},
        .total = {659, 494},
        .margins = {.left = 8, .right = 11, .top = 6, .bottom = 8},
        .smallest = {16, 120},
        .pixelSize = 740,
        .highestClock = {40, 60, 60},
        .gainCurve = {92.5, 88.8, 0.03099},
        .lowestRawGain = 130,
        .defaultExposure = 15.0,
        .defaultFrameRate = 50.0,
        .maxLongExposure = 120000.0,
        .binningPattern = 0x7F,
        .formats = {13, 14, 15, 16, 17, 18, 19},
        .colors = {{1.2, -0.2, 0.0, -0.22, 1.43, -0.21, 0.0, -0.5, 1.5}, 6, 0, 17},
    },
    {
        .monoId = ccd::kIcx267,
        .name = "ICX267",
        .code = {"VY233", "VY633"},
        .total = {1392, 1040},
        .margins = {.left = 15, .right = 17, .top = 8, .bottom = 8},
        .smallest = {16, 120},
        .pixelSize = 465,
        .highestClock = {43, 47, 47},
        .gainCurve = {99.48, 99.48, 0.03099},
        .lowestRawGain = 130,
        .defaultExposure = 50.0,
        .defaultFrameRate = 10.0,
        .maxLongExposure = 120000.0,
        .binningPattern = 0x7F,
        .formats = {8, 9, 11, 12, 13, 24, 27, 28, 29, 30},
        .colors = {{1.28, -0.28, 0.0, -0.18, 1.4, -0.22, 0.08, -0.73, 1.65}, 11, 0, 14},
    },
    {
        .monoId = ccd::kIcx414,
        .name = "ICX414",
        .code = {"VY234", "VY634"},
        .total = {659, 494},
        .margins = {.left = 10, .right = 9, .top = 6, .bottom = 8},
        .smallest = {16, 120},
        .pixelSize = 990,
        .highestClock = {40, 60, 60},
        .gainCurve = {89.1, 89.5, 0.03099},
        .lowestRawGain = 130,
        .defaultExposure = 15.0,
        .defaultFrameRate = 50.0,
        .maxLongExposure = 120000.0,
        .binningPattern = 0x7F,
        .formats = {13, 14, 15, 16, 17, 18, 19},
        .colors = {{1.2, -0.2, 0.0, -0.22, 1.43, -0.21, 0.0, -0.5, 1.5}, 8, 0, 15},
    },
    {
        .monoId = ccd::kIcx415,
        .name = "ICX415",
        .code = {"VY235", "VY635"},
        .total = {782, 582},
        .margins = {.left = 8, .right = 6, .top = 2, .bottom = 4},
        .smallest = {16, 120},
        .pixelSize = 830,
        .highestClock = {41, 58, 58},
        .gainCurve = {85.5, 83.0, 0.03099},
        .lowestRawGain = 180,
        .defaultExposure = 30.0,
        .defaultFrameRate = 30.0,
        .maxLongExposure = 120000.0,
        .binningPattern = 0x7F,
        .formats = {13, 14, 15, 16, 17, 18, 19, 24},
        .colors = {{1.2, -0.2, 0.0, -0.2, 1.42, -0.22, 0.0, -0.6, 1.6}, 8, 0, 16},
    },
    {
        .monoId = ccd::kIcx274,
        .name = "ICX274",
        .code = {"VY236", "VY636"},
        .total = {1628, 1236},
        .margins = {.left = 13, .right = 15, .top = 18, .bottom = 18},
        .smallest = {16, 240},
        .pixelSize = 440,
        .highestClock = {42, 56, 56},
        .gainCurve = {88.5, 89.0, 0.03099},
        .lowestRawGain = 130,
        .defaultExposure = 15.0,
        .defaultFrameRate = 50.0,
        .maxLongExposure = 12000.0,
        .binningPattern = 0x7F,
        .formats = {8, 9, 11, 12, 13, 20, 24, 25, 27, 28, 29, 30},
        .colors = {{1.0, 0.0, 0.0, -0.25, 1.52, -0.27, 0.0, -0.39, 1.39}, 12, 0, 13},
    },
    {
        .monoId = ccd::kIcx692,
        .name = "ICX692",
        .code = {"VY237", "VY637"},
        .total = {1296, 736},
        .margins = {.left = 9, .right = 7, .top = 8, .bottom = 8},
        .smallest = {1280, 720},
        .pixelSize = 408,
        .highestClock = {43, 60, 60},
        .gainCurve = {106.0, 104.0, 0.03099},
        .lowestRawGain = 130,
        .defaultExposure = 15.0,
        .defaultFrameRate = 50.0,
        .maxLongExposure = 120000.0,
        .binningPattern = 0x7F,
        .formats = {9}, // the smallest image is the whole one
        .colors = {{1.28, -0.28, 0.0, -0.23, 1.44, -0.21, 0.08, -0.61, 1.53}, 10, 0, 23},
    },
    {
        .monoId = ccd::kIcx445,
        .name = "ICX445",
        .code = {"VY238", "VY638"},
        .total = {1296, 966},
        .margins = {.left = 7, .right = 9, .top = 4, .bottom = 2},
        .smallest = {16, 4},
        .pixelSize = 375,
        .highestClock = {41, 46, 65},
        .gainCurve = {99.48, 99.48, 0.03099},
        .lowestRawGain = 280,
        .defaultExposure = 50.0,
        .defaultFrameRate = 12.5,
        .maxLongExposure = 30000.0,
        .binningPattern = 0x3C,
        .formats = {8, 9, 11, 12, 13, 14, 15, 16, 17, 18, 19, 24, 27, 29},
        .colors = {{1.0, 0.0, 0.0, -0.32, 1.48, -0.16, 0.0, -0.43, 1.43}, 9, 0, 24},
    },
    {
        .monoId = ccd::kIcx655,
        .name = "ICX655",
        .code = {"VY239", "VY639"},
        .total = {2456, 2058},
        .margins = {.left = 4, .right = 4, .top = 4, .bottom = 6},
        .smallest = {16, 240},
        .pixelSize = 345,
        .highestClock = {43, 56, 66},
        .gainCurve = {99.48, 99.48, 0.03},
        .lowestRawGain = 0,
        .defaultExposure = 300.0,
        .defaultFrameRate = 3.0,
        .maxLongExposure = 60000.0,
        .binningPattern = 0x63,
        .formats = {5, 6, 7, 8, 9, 11, 12, 13, 20, 24, 25, 26, 27, 28, 29, 30},
        .colors = {{1.25, -0.2, -0.05, -0.2, 1.39, -0.19, 0.0, -0.5, 1.5}, 11, 0, 23},
    },
};

// The code decides between the USB and the GigE model code in Combine, and which exceptions apply.
constexpr CfgNamedCode kUsb{"USB", 0x40}, kGigE{"GIGE", 0x80};
// Named because CreateModelConfig refuses one sensor on this board.
constexpr uint32_t kPoweredByEthernet = 0x86;

struct LineRow
{
    uint32_t boardType;
    const char* name;
    CfgNamedCode bus;
    const char* letters;
    // For ICX445 this gives 41 MHz on both USB boards, 65 on the KD board and 46 on the two KA
    // boards of GigE.
    uint32_t HighestClocks::*highestClock;
};

constexpr LineRow kLines[]{
    {0x40, "USB_KA", kUsb, "KA", &HighestClocks::usb},
    {0x41, "USB_KC", kUsb, "KC", &HighestClocks::usb},
    {0x80, "GIGE_KD", kGigE, "KD", &HighestClocks::gigeKd},
    {0x81, "GIGE_KA", kGigE, "KA", &HighestClocks::gigeKa},
    {kPoweredByEthernet, "GIGE_KAP", kGigE, "KA PoE", &HighestClocks::gigeKa},
};

SensorDescription DescribeSensor(const SensorRow& row, bool color)
{
    // The list of formats ends before the first 0, so 0 can't be a format code here.
    return {
        .name = row.name,
        .colourKind = color ? SensorDescription::kBayer : SensorDescription::kMono,
        .totalWidth = row.total.width,
        .totalHeight = row.total.height,
        .margins = row.margins,
        .minAoiWidth = row.smallest.width,
        .minAoiHeight = row.smallest.height,
        .imageFormats = {row.formats, std::ranges::find(row.formats, 0)},
        .gainCurveScale = color ? row.gainCurve.colorScale : row.gainCurve.monoScale,
        .gainCurveRate = row.gainCurve.rate,
        .pixelSize = row.pixelSize,
    };
}

// The entry for no binning has to stay first, because ApplyExceptions cuts the list down to it for
// a sensor that can't bin. Each of the others works in one direction, and DecimationAxis sorts
// them out by their code.
std::vector<DecInfoStruct> BinningModes(uint32_t pattern)
{
    return {
        {VY_BINNING_OFF, 1, 0, dec_none, pattern},   {VY_BINNING_Y2, 2, 2, dec_binning, pattern},
        {VY_BINNING_Y3, 3, 2, dec_binning, pattern}, {VY_BINNING_Y4, 4, 2, dec_binning, pattern},
        {VY_BINNING_X2, 2, 2, dec_binning, 0},       {VY_BINNING_X3, 3, 2, dec_binning, 0},
        {VY_BINNING_X4, 4, 2, dec_binning, 0},
    };
}

CCfg Combine(const SensorRow& row, bool color, const LineRow& line)
{
    using ccd::t3::kGainOfOne;
    // Anything that isn't USB takes the GigE code, so a third bus would need a case of its own.
    const std::string code = line.bus.code == kUsb.code ? row.code.usb : row.code.gige;
    // The flag for color counts as 0 or 1 in the model id. ICX415 in mono on the USB_KA board
    // becomes "VY235KA", "-M" and " R3". The gains for red, green and blue range from one to five
    // times the raw value of unity. Of the three color sets the first and the third are the
    // sensor's, and the middle one stays neutral.
    return {
        .modelId = static_cast<uint16_t>(row.monoId + color),
        .bus = line.bus,
        .line = {line.name, line.boardType},
        .flags = CCfg::kCcd,
        .name = {code + line.letters, color ? "-C" : "-M", " R3"},
        .sensor = DescribeSensor(row, color),
        .pixelClock = {.min = 10, .max = row.highestClock.*line.highestClock, .def = 21},
        .defaultExposure = row.defaultExposure,
        .defaultFrameRate = row.defaultFrameRate,
        .maxFramePeriod = 10.0,
        .maxLongExposure = row.maxLongExposure,
        .masterGain = {ccd::t3::VGA_GAIN, row.lowestRawGain, 1023},
        .redGain = {ccd::t3::GAIN_RED, kGainOfOne, 5 * kGainOfOne},
        .greenGain = {ccd::t3::GAIN_GREEN, kGainOfOne, 5 * kGainOfOne},
        .blueGain = {ccd::t3::GAIN_BLUE, kGainOfOne, 5 * kGainOfOne},
        .colourSettings = {row.colors, {}, row.colors},
        .binningModes = BinningModes(row.binningPattern),
    };
}

// Has to run after Combine, whose values it replaces. The sensor is compared by its mono id, so a
// case holds for both variants unless it also asks for color.
void ApplyExceptions(CCfg& config)
{
    const uint16_t sensor = ccd::MonoId(config.modelId);
    const bool colorOnGigE = config.IsColor() && config.bus.code == kGigE.code;
    // The tables give 60 MHz for this sensor on GigE, which remains the limit for mono.
    if (sensor == ccd::kIcx424 && colorOnGigE)
        config.pixelClock.max = 50;
    // Replaces the 50 frames per second of the table; mono and USB keep them.
    if (sensor == ccd::kIcx692 && colorOnGigE)
        config.defaultFrameRate = 20.0;
    // Leaves the entry for no binning alone. This sensor has no smaller image either: 1280 by 720
    // is both the least size and the whole.
    if (sensor == ccd::kIcx692)
        config.binningModes.resize(1);
    // AddSensors singles out the same sensor with bus device 15, the address that CVscLevelTable
    // writes to. A further sensor with such a table needs both places changed.
    if (sensor == ccd::kIcx655)
        config.flags |= CCfg::kHasLevelTable;
}

// Must come last, since the record copies the name and the size as they are at this point.
void FinishModelConfig(CCfg& config, uint32_t deviceSensorWord)
{
    constexpr uint32_t kSeriesBits = 0xFF00, kNewerSeries = 0x0500;
    // The copy stops after this many characters and adds no closing zero; it relies on the record
    // having been cleared when the CCfg was made.
    constexpr size_t kLongestName = 30;
    // These are references, so the change of a letter below reaches config.name itself.
    auto& [model, colourSuffix, revision] = config.name;
    const size_t letters = model.find("KA");
    // Only the high byte counts: with the word 0x0512, "VY235KA" becomes "VY235KP". Names with
    // "KC" or "KD" have no match and stay.
    if ((deviceSensorWord & kSeriesBits) == kNewerSeries && letters != std::string::npos)
        model[letters + 1] = 'P';

    SensorInfoRecord& info = config.sensorInfo;
    info.sensorId = config.modelId;
    (model + colourSuffix + revision).copy(info.model, kLongestName);
    info.colour = static_cast<uint8_t>(config.sensor.colourKind);
    // The size without the margins, unlike the totals of the table.
    info.width = config.sensor.Width();
    info.height = config.sensor.Height();
    info.globalShutter = 1;
    info.pixelSize = config.sensor.pixelSize;
}

}

std::string CCfg::ClassName() const
{
    // Built from the name of the board and not from the model name, so the newer series with its
    // "KP" keeps "USB_KA" here.
    return std::string("CCfg_") + sensor.name + (IsColor() ? "_COLOR_" : "_MONO_") + line.name;
}

uint32_t CCfg::GetColorCorrections(std::array<ColorCorrectionSet, 3>& sets) const
{
    // Cleared first, so a mono camera answers 0 and leaves three neutral sets behind, whatever the
    // caller passed in.
    sets = {};
    if (!IsColor())
        return 0;
    sets[0] = colourSettings[0];
    sets[2] = colourSettings[2];
    // Bits 0 and 2, for the two sets copied above.
    return 0b101;
}

std::optional<CCfg> CreateModelConfig(uint16_t sensorId, uint32_t boardType, uint32_t deviceSensorWord)
{
    // The id is reduced to that of the mono sensor first, so both variants find the same row.
    const SensorRow* sensor = std::ranges::find(kSensors, ccd::MonoId(sensorId), &SensorRow::monoId);
    const LineRow* line = std::ranges::find(kLines, boardType, &LineRow::boardType);
    if (sensor == std::end(kSensors) || line == std::end(kLines))
        return std::nullopt;
    // Both rows exist, but this pair is no model.
    if (sensor->monoId == ccd::kIcx692 && boardType == kPoweredByEthernet)
        return std::nullopt;
    // The row was found by the mono id, so an id that differs from it is the color variant.
    CCfg config = Combine(*sensor, sensorId != sensor->monoId, *line);
    ApplyExceptions(config);
    FinishModelConfig(config, deviceSensorWord);
    return config;
}

}

void camera::tb3::AddSensors(SensorTable& table)
{
    // Both ids of a row are entered at once and share the same traits.
    for (const cfg::SensorRow& sensor : cfg::kSensors)
        table.Add({sensor.monoId, uint16_t(sensor.monoId + 1)},
                  {
                      .family = SensorFamily::Tb3,
                      .colorSet = sensor.monoId == ccd::kIcx274 ? ColorSet::ByFilter : ColorSet::Third,
                      .flaggedBusDevice = uint8_t(sensor.monoId == ccd::kIcx655 ? 15 : 0),
                  });
}
