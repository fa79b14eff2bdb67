// Start, levels and test images of the MT9J001.
#include "camera/classic/mt9j001.h"

#include "base/board_types.h"
#include "camera/classic/mt9j001_registers.h"
#include "camera/color_sets.h"
#include "camera/factors.h"
#include "camera/formats.h"
#include "camera/truncate.h"
#include "oslib/one_of.h"
#include "platform/system.h"

#include <algorithm>
#include <bit>

using namespace mt9j001;
using camera::BothWays;
using camera::kKeep;
using camera::ToU32;

namespace {

// PrepareDevice checks the chip against it, and WaitUntilReady polls until the register reads as
// this value.
constexpr uint16_t kModelId = 0x2C01;

// Each factor is a whole number of sixteenths, the unit of the scaler: 1.125 is 18 and the
// greatest, 5.625, is 90. A new entry has to keep to that and stay within kGreatestScale.
constexpr ImageFormatRecord kFormats[]{
    {.id = 21, .factor = 1.0},
    {.id = 1, .factor = 1.0},
    {.id = 2, .factor = 1.125},
    {.id = 3, .factor = 1.125},
    {.id = 4, .factor = 1.375},
    {.id = 26, .factor = 1.3125},
    {.id = 5, .factor = 1.75},
    {.id = 6, .modeB = BothWays(2), .factor = 1.0},
    {.id = 22, .factor = 2.0},
    {.id = 7, .modeB = BothWays(2), .factor = 1.0},
    {.id = 20, .modeB = BothWays(2), .factor = 1.125},
    {.id = 30, .modeB = BothWays(2), .factor = 1.3125},
    {.id = 25, .modeB = BothWays(2), .factor = 1.3125},
    {.id = 8, .modeB = BothWays(2), .factor = 1.375},
    {.id = 9, .modeB = BothWays(2), .factor = 1.5},
    {.id = 28, .modeB = BothWays(2), .factor = 1.3125},
    {.id = 27, .modeB = BothWays(2), .factor = 1.0},
    {.id = 11, .modeB = BothWays(2), .factor = 2.0},
    {.id = 29, .modeB = BothWays(2), .factor = 2.25},
    {.id = 12, .modeB = BothWays(2), .factor = 2.375},
    {.id = 24, .modeB = BothWays(2), .factor = 2.0},
    {.id = 13, .modeB = BothWays(2), .factor = 2.75},
    {.id = 14, .modeB = BothWays(2), .factor = 3.0},
    {.id = 15, .modeB = BothWays(2), .factor = 4.75},
    {.id = 16, .modeB = BothWays(2), .factor = 4.75},
    {.id = 18, .modeB = BothWays(2), .factor = 5.625},
    {.id = 17, .modeB = BothWays(2), .factor = 3.875},
    {.id = 19, .modeB = BothWays(2), .factor = 4.25},
};

// Callers choose a register by its index, so the order must not change. 0x3ECE stands here twice,
// and dropping one would shift those behind it.
constexpr ExtendedRegister kExtended[]{
    {0x316C}, {0x3174}, {0x3E40}, {0x3E42}, {0x3E44}, {0x3E46}, {0x3ECE}, {0x3ED4}, {0x3ED6},
    {0x3ED8}, {0x3EDA}, {0x3EDC}, {0x3EDE}, {0x3EE0}, {0x3EE2}, {0x3EEC}, {0x3ECE}, {0x301A},
    {0x3064}, {0x301E}, {0x3004}, {0x3008}, {0x3002}, {0x3006}, {0x0340}, {0x0342}, {0x034C},
    {0x034E}, {0x3040}, {0x3178}, {0x3014}, {0x3018}, {0x3170}, {0x0002}, {0x300A}, {0x300C},
};

// The middle set is the identity; GetColorCorrectionMatrix offers only the outer ones, and only
// for color sensors.
constexpr std::array<ColorCorrectionSet, 3> kColorSets{{
    {{1.11, -0.06, -0.05, -0.35, 1.76, -0.38, -0.06, -0.58, 1.64}, 35, 0, 32},
    {{1, 0, 0, 0, 1, 0, 0, 0, 1}, 35, 0, 32},
    {{1.11, -0.06, -0.05, -0.35, 1.73, -0.38, -0.06, -0.58, 1.64}, 35, 0, 32},
}};

// ---- Gains: stages that all colors share, and nine bits for each color

struct Stages
{
    uint8_t column, adc; // a gain of column * 8 / (8 - adc)
};
// One entry for every four steps of gain from 0 to 96, in rising order from 8 / 7 = 1.14 to 56 / 5
// = 11.2. The highest stands twice, so gains from 90 on are all the same.
constexpr Stages kMasterGains[]{
    {1, 1}, {1, 2}, {1, 3}, {2, 0}, {2, 1}, {2, 2}, {3, 0}, {2, 3}, {3, 1}, {4, 0}, {4, 1}, {3, 3}, {5, 0},
    {4, 2}, {5, 1}, {6, 0}, {4, 3}, {5, 2}, {6, 1}, {7, 0}, {6, 2}, {7, 2}, {6, 3}, {7, 3}, {7, 3},
};
// The column goes to bits 12 to 14 and the adc to bits 9 and 10. The remaining bits of a gain word
// belong to neither mask and keep what was read from the sensor.
constexpr uint32_t kMasterBits = 0x7600, kColorBits = 0x01FF;

const Stages& StagesFor(uint32_t gain)
{
    // Rounds to the nearest entry: a gain of 5 takes entry 1, and 6 takes entry 2. The limit of 24
    // keeps larger gains inside the table.
    return kMasterGains[std::min(gain / 4 + (gain % 4 >= 2), 24u)];
}

uint32_t ColorCode(uint32_t gain)
{
    // Each range starts about where the last one ends, with a further doubling bit set: 31 gives
    // 127 (factor 1.98), 32 gives 195 (2.09), 62 gives 255 (3.97) and 63 gives 449 (4.06). From 95
    // on the code stays at 511, the most that nine bits hold.
    return gain < 32 ? gain + 96 : gain < 63 ? 2 * gain + 131 : gain < 95 ? 2 * gain + 323 : kColorBits;
}

double ColorFactor(uint32_t code)
{
    // The low seven bits count 64ths, and bits 7 and 8 each double them: 195 is 67 / 64 * 2 =
    // 2.09.
    return (code & 0x7F) / 64.0 * (code & 0x80 ? 2 : 1) * (code & 0x100 ? 2 : 1);
}

// ---- Test images

constexpr uint32_t kOneColor = 1;
constexpr uint32_t kHighestTestValue = 4095;
constexpr uint32_t kImagesWithoutColor = VY_TEST_IMAGE_WHITE | VY_TEST_IMAGE_BLACK;
// Pairs of an image flag and the value for TestPattern that shows it. Images missing here are made
// with kOneColor and levels.
constexpr std::pair<uint32_t, uint32_t> kPatterns[]{{0x400, 2}, {0x2000, 3}};
constexpr uint32_t kRedImage = 0x1000000, kGreenImage = 0x2000000, kBlueImage = 0x4000000;

}

MT9J001::MT9J001(uint16_t sensorId, CDriverBase& device)
    : ClassicSensor(sensorId, device), m_chip(device.bus, 0x10, Chip::Bits::k16, Chip::Bits::k16)
{
    m_formats->AddInOrder(kFormats);
}

// Of the ids that are named as mono, only these are treated so.
bool MT9J001::IsColor() const
{
    // Decides whether the caller's color gains count, and which test images and color matrices are
    // offered.
    return !IsOneOf(m_sensorId, {62, 64, 516});
}

bool MT9J001::IsOnGigeBoard() const
{
    return IsOneOf(m_device.link.board.type,
                   {board::kGigEKA, board::kGigEKB, board::kGigEKG, board::kGigEPoE});
}

// ---- Access

int MT9J001::WriteTogether(const std::function<int()>& write)
{
    return m_chip.Bytes().RunWithBits(GroupHold, 1, write);
}

// A sensor that isn't streaming just gets the change. Otherwise the streaming bit is cleared
// first, and if that fails the change is not attempted.
int MT9J001::WhileStopped(const std::function<int()>& change)
{
    const Chip bytes = m_chip.Bytes();
    uint8_t control = 0;
    if (const int code = bytes.Read(StreamControl, &control); code != kSuccess)
        return code;
    if (!(control & kStreams))
        return change();
    int code = bytes.Write(StreamControl, control & ~kStreams);
    if (code == kSuccess)
        code = change();
    // Written back even after a failed change and tried twice, since otherwise a sensor that was
    // running would stay stopped. An error of the change takes precedence over one from here.
    int started = bytes.Write(StreamControl, control);
    if (started != kSuccess)
        started = bytes.Write(StreamControl, control);
    return code != kSuccess ? code : started;
}

int MT9J001::WaitUntilReady()
{
    constexpr uint32_t kTries = 256, kPauseMs = 10;
    // Gives the sensor at least 2.5 seconds, 256 tries with pauses of 10 ms, and turns any error
    // of the polling into kFailure.
    return m_chip.Poll(ModelId, 0xFFFF, kModelId, kTries, kPauseMs) == kSuccess ? kSuccess : kFailure;
}

// ---- Start

int MT9J001::PrepareDevice()
{
    constexpr uint8_t kOlder = 0x20, kNewer = 0x30;
    constexpr uint32_t kStartClock = 25;
    // The fields go back to an unreduced, unscaled image before SetAoi below sets the full area.
    m_factorX = m_factorY = 1;
    m_skipsRows = m_binsColumns = false;
    m_scale = kUnscaled;
    m_scalerMode = 0;

    uint16_t id = 0;
    uint8_t revision = 0;
    // A failed read and a foreign id give the same error, so callers can't tell a silent bus from
    // another sensor.
    if (m_chip.Read(ModelId, &id) != kSuccess || id != kModelId)
        return kInvalidChipId;
    int code = m_chip.Bytes().Read(Revision, &revision);
    if (code == kSuccess && revision != kOlder && revision != kNewer)
        return kFailure;
    // Of the older revision there are two kinds, and one needs other levels.
    uint16_t level = 0;
    // For a newer revision the level stays 0, so the comparison with 0x9817 below can't match and
    // the other levels are left out.
    if (code == kSuccess && revision == kOlder)
        code = m_chip.Read(0x3ED8, &level);
    if (code == kSuccess)
        code = m_chip.Modify(PadControl, 0xFFF0, 0x4470);
    if (code == kSuccess)
        code = ChangeClock(kStartClock);
    if (code == kSuccess)
        code = m_chip.Run({
            {0x316C, 0x0429},
            {0x3174, 0x8000},
            {0x3E40, 0xDC05},
            {0x3E42, 0x6E22},
            {0x3E44, 0xDC22},
            {0x3E46, 0xFF00},
            {0x3ED6, 0x9789},
            {0x3EDE, 0xE424},
            {0x3EE0, 0xA43F},
            {0x3EE2, revision == kOlder ? 0xA4B7u : 0xA49Bu},
            {0x3EEC, 0x1C1C},
        });
    if (code == kSuccess && level == 0x9817)
        code = m_chip.Run({{0x3ED8, 0x5803}, {0x3EDA, 0xD7C3}, {0x3EDC, 0xD7E4}});
    if (code == kSuccess)
        code = WaitUntilReady();
    if (code == kSuccess)
        code = m_chip.Write(0x31AE, 0x0301);
    // The corners are inclusive, hence the - 1: a width of 3840 ends at column 3839.
    if (code == kSuccess)
        code = SetAoi({0, 0, facts.width - 1u, facts.height - 1u}, false);
    // Reached only if every step before succeeded, area included.
    if (code == kSuccess)
        code = m_chip.Run(
            {Chip::Step::Modify(0x315E, 0, 0x0030), Chip::Step::Modify(ResetControl, 0x0018, 0x11C6)});
    return code;
}

int MT9J001::InitSensor(uint32_t)
{
    constexpr uint8_t kResumeClock = 3;
    constexpr uint32_t kFactoryBlock = 0x1000;
    // The settings are made and the gain words read while the sensor is stopped; WhileStopped then
    // restores the streaming state it found.
    int code = WhileStopped([&] {
        int changed = WaitUntilReady();
        if (changed == kSuccess)
            changed = m_chip.Run({{ShutterRows, 0x0180},
                                  {0x3064, 0x0805},
                                  {0x3ED4, 0xF1C7},
                                  Chip::Step::Modify(ClockControl, 0x0060, 0x0010)});
        // The four gain registers lie two addresses apart. SetHardwareGain builds on these copies
        // and compares with them, so they have to be read before the first gain is set.
        for (size_t n = 0; n < m_gainWords.size() && changed == kSuccess; ++n)
            changed = m_chip.Read(GreenGain1 + 2 * n, &m_gainWords[n]);
        return changed;
    });
    if (!IsColor()) {
        std::array<uint8_t, 14> block{};
        // The block starts as zeros, so if nothing arrives, the check below fails and
        // m_factoryGains stays as it is.
        m_device.driver.DeviceRead(FactoryBlocks, kFactoryBlock, block.data(), block.size());
        // The block holds red, green, green, blue from byte 10 on, while the registers go green,
        // blue, red, green; hence the order 11, 13, 10, 12.
        if (block[0] == 'N' && block[1] == 'F' && block[2] == '1' && block[4] > 5 && block[9] == 0xC5)
            m_factoryGains = {block[11], block[13], block[10], block[12]};
    }
    // This is done even if the setup failed, but then the earlier error is returned.
    if (m_device.link.board.blockStatus) {
        platform::SleepMs(20);
        const int clocked = m_device.bus.SendMessageA240(facts.defaultClock, &kResumeClock);
        code = code != kSuccess ? code : clocked;
    }
    return code;
}

int MT9J001::BeginStandby()
{
    return m_chip.Bytes().Modify(StreamControl, kStreams, 0);
}

int MT9J001::EndStandby()
{
    // Streaming is switched on only once the sensor answers with its id again.
    const int code = WaitUntilReady();
    return code != kSuccess ? code : m_chip.Bytes().Modify(StreamControl, 0, kStreams);
}

int MT9J001::SetTriggerMode(uint32_t triggered)
{
    m_triggered = triggered;
    // Entering triggered mode writes nothing here; only leaving it clears TriggerHold.
    return triggered ? kSuccess : m_chip.Bytes().Write(TriggerHold, 0);
}

int MT9J001::GetExtendedRegister(uint32_t index, uint16_t* value)
{
    return ReadExtended(m_chip, kExtended, index, value);
}

int MT9J001::SetExtendedRegister(uint32_t index, uint16_t value)
{
    return WriteExtended(m_chip, kExtended, index, value);
}

// ---- Levels

// The colors of a mono sensor even out its pixels, as the factory has measured them.
int MT9J001::SetHardwareGain(uint32_t* master, uint32_t* red, uint32_t* green, uint32_t* blue, uint32_t)
{
    constexpr uint32_t kLowestUsualGain = 10;
    const std::array<uint32_t, 4> given{*green, *blue, *red, *green}; // as the registers follow each other
    // Works on a copy, so that m_gainWords still tells what the sensor holds until a write
    // succeeds.
    std::array<uint16_t, 4> words = m_gainWords;
    for (size_t n = 0; n < words.size(); ++n) {
        // A mono sensor ignores the caller's color gains and takes its factory values.
        const uint32_t gain = IsColor() ? given[n] : m_factoryGains[n];
        uint32_t word = words[n];
        if (gain != kKeep)
            word = (word & ~kColorBits) | ColorCode(gain);
        // A master gain of 8 takes the stages {1, 3}, thus 0x1600. All four words get the same
        // stages.
        if (*master != kKeep)
            word = (word & ~kMasterBits) | StagesFor(*master).column << 12 | StagesFor(*master).adc << 9;
        words[n] = static_cast<uint16_t>(word);
    }
    // The words and the low gain bit are written in one group, so that no image mixes old and new
    // gains.
    const int code = WriteTogether([&] {
        int written = kSuccess;
        if (*master != kKeep)
            written = m_chip.Modify(LowGainControl, 0x0002, *master < kLowestUsualGain ? 0x0002 : 0);
        for (size_t n = 0; n < words.size() && written == kSuccess; ++n) {
            // Unchanged words cost no write. Each copy is updated right after its own register, so
            // after an error the copies still match the registers that were reached.
            if (words[n] != m_gainWords[n])
                written = m_chip.Write(GreenGain1 + 2 * n, words[n]);
            if (written == kSuccess)
                m_gainWords[n] = words[n];
        }
        return written;
    });
    // Reports back that the color gains given had no effect.
    if (code == kSuccess && !IsColor())
        *red = *green = *blue = 0;
    return code;
}

int MT9J001::GetHardwareGain(uint32_t gain, uint32_t* master, uint32_t* red, uint32_t* green, uint32_t* blue)
{
    const auto [column, adc] = StagesFor(gain);
    // Master percentages are relative to the lowest stages: a gain of 0 gives 114, then (114 * 7 +
    // 4) / 8 = 100, where the 4 rounds to the nearest. The colors are divided by 1.5 because
    // ColorCode starts at that factor, so they begin at 100, too.
    const uint32_t percent = column * 800 / (8 - adc);
    *master = ToU32((percent * 7 + 4) / 8 * 0.855 + 15); // as measured
    *red = *green = *blue = ToU32(ColorFactor(ColorCode(gain)) * 100 / 1.5 + 0.5);
    return kSuccess;
}

int MT9J001::SetBlackLevel(uint32_t automatic, uint32_t offset, uint32_t)
{
    // The level can't be set without the automatic. An offset of 10 is written as 36, and kKeep
    // writes nothing.
    if (automatic == 0)
        return kInvalidParameter;
    return offset == kKeep ? kSuccess : m_chip.Write(BlackLevel, 2 * offset + 16);
}

int MT9J001::GetColorCorrectionMatrix(uint32_t* kind, std::array<ColorCorrectionSet, 3>& sets)
{
    sets = kColorSets;
    return Give(kind, IsColor() ? camera::kOuterColorSets : 0);
}

// ---- Test images

int MT9J001::GetSupportedTestImages(uint32_t* images)
{
    *images = kImagesWithoutColor;
    // The two patterns of kPatterns are offered for color sensors only, like the single colors.
    if (IsColor())
        *images |= kRedImage | kGreenImage | kBlueImage | 0x400 | 0x2000;
    return kSuccess;
}

int MT9J001::GetTestImageValueRange(uint32_t image, uint32_t* minimum, uint32_t* maximum)
{
    *minimum = 0;
    // Only the single colors take a value; for other images the maximum becomes 0 along with the
    // error.
    return IsOneOf(image, {kRedImage, kGreenImage, kBlueImage}) ? Give(maximum, kHighestTestValue)
                                                                : Give(maximum, 0, kNotSupportedByCamera);
}

int MT9J001::SetTestImage(uint32_t image, uint32_t value)
{
    uint32_t offered = 0;
    GetSupportedTestImages(&offered);
    if (image == VY_TEST_IMAGE_OFF)
        return m_chip.Write(TestPattern, 0);
    // Refuses combined flags such as red with green, and images that GetSupportedTestImages
    // doesn't offer for this sensor.
    if (!std::has_single_bit(image) || !(image & offered))
        return kNotSupportedByCamera;
    for (const auto& [patternImage, pattern] : kPatterns)
        if (image == patternImage)
            return m_chip.Write(TestPattern, pattern);

    // White and black ignore the value. For a single color it is written as given, so the caller
    // has to keep to the range of GetTestImageValueRange.
    const uint32_t level = image == VY_TEST_IMAGE_WHITE ? 0xFFFF : image == VY_TEST_IMAGE_BLACK ? 0 : value;
    // A grey image passes all three branches below and sets all four levels; a single color sets
    // only its own.
    const bool isGrey = image & kImagesWithoutColor;
    int code = m_chip.Write(TestPattern, kOneColor);
    if (code == kSuccess && (isGrey || image == kRedImage))
        code = m_chip.Write(TestRed, level);
    if (code == kSuccess && (isGrey || image == kGreenImage))
        code = m_chip.Run({{TestGreen1, level}, {TestGreen2, level}});
    if (code == kSuccess && (isGrey || image == kBlueImage))
        code = m_chip.Write(TestBlue, level);
    return code;
}
