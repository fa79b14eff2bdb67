#include "camera/classic/mt9d001.h"

#include "camera/factors.h"
#include "link/control.h"

#include <algorithm>
#include <cmath>

namespace {

enum Address : uint8_t
{
    Reset = 0x0D,
    GainBoostA = 0x42,
    GainBoostB = 0x43,
    BlackLevelTarget = 0x49,
    BlackLevelControl = 0x62,
};

constexpr uint32_t kFirstColumn = 24, kFirstRow = 12; // before them are dark pixels
constexpr uint16_t kNormalGainA = 0x0004, kNormalGainB = 0x0002;

constexpr ClockBand kClocks[]{
    {.boards = kUsb2Boards, .minimum = 5, .maximum = 50, .base = 36, .perFactor = 7, .minimumPerFactor = 4},
    {.boards = kClassicGigeBoards, .minimum = 5, .maximum = 60},
};

constexpr MicronModel kModel{
    .colors = {{
        {{1.15, -0.12, -0.03, -0.44, 1.72, -0.28, -0.11, -0.50, 1.61}, 4, 0, 3},
        {{1.12, -0.12, 0.00, -0.40, 1.60, -0.20, -0.02, -0.65, 1.67}, 4, 0, 4},
        {{1.04, -0.04, 0.00, -0.40, 1.60, -0.20, -0.02, -0.65, 1.67}, 1, 0, 5},
    }},
    .clocks = kClocks,
    .testImages = VY_TEST_IMAGE_WHITE | VY_TEST_IMAGE_BLACK | MicronModel::kValueImage,
};

}

MT9D001::MT9D001(uint16_t sensorId, CDriverBase& device) : MicronSkippingSensor(sensorId, device, kModel) {}

int MT9D001::InitSensor(uint32_t)
{
    using Step = Chip::Step;
    const int code = m_chip.Run({
        {Reset, 1},
        Step::Wait(20),
        {Reset, 0},
        {HorizontalBlanking, BlankPixels()},
        Step::Modify(ReadMode1, 0, 0x0200),
        Step::Modify(BlackLevelControl, 0, 0x0200),
        {0x4F, 0x000E},
        {GainBoostA, kNormalGainA},
        {GainBoostB, kNormalGainB},
        {0x2F, 0x1040},
        {0x47, 0x000E},
    });
    if (code != kSuccess)
        return code;
    const int read = m_chip.Read(BlackLevelTarget, &m_usualBlackLevel);
    m_blackLevel = m_usualBlackLevel;
    return read;
}

int MT9D001::BeginStandby()
{
    return m_chip.Modify(OutputControl, ChipEnable, 0);
}

int MT9D001::EndStandby()
{
    return m_chip.Modify(OutputControl, 0, ChipEnable);
}

int MT9D001::SetTriggerMode(uint32_t triggered)
{
    CaptureHold hold(m_device.link);
    const int code = m_chip.Modify(ReadMode1, kSnapshot, triggered ? kSnapshot : 0);
    WaitForBoard();
    return code;
}

// ---- Timing and area

int MT9D001::GetPixelClockRange(uint32_t* minimum, uint32_t* maximum)
{
    *minimum = 5; // also on a board that it doesn't know
    return MicronSensor::GetPixelClockRange(minimum, maximum);
}

uint32_t MT9D001::BlankPixels() const
{
    return ByTimingLevel(25, 19);
}

RowTiming MT9D001::Timing(const Rect& area) const
{
    const uint32_t pixels = area.width() + BlankPixels() - 17;
    return {.rowClocks = std::max(pixels, 295u) + 322.0,
            .readRows = area.height() + 3,
            .minBlank = ByTimingLevel(157, 32),
            .maxBlank = 2047,
            .longestFrame = area.height() + 2048};
}

int MT9D001::ProgramWindow(const Rect& area)
{
    return WriteTogether([&] { return WriteWindow(WindowOf(area, kFirstColumn, kFirstRow)); });
}

int MT9D001::SetSubsampling(uint32_t mode)
{
    const uint32_t factorX = camera::FactorX(mode);
    if (!m_device.link.board.IsGigE() && factorX > 1 && m_device.link.GetPixelClock() < 4 * factorX)
        return kInvalidPixelClock;
    return MicronSkippingSensor::SetSubsampling(mode);
}

// ---- Levels

uint16_t MT9D001::GainToRegister(uint32_t gain) const
{
    gain = std::min(gain, 100u);
    return static_cast<uint16_t>(gain <= 52 ? gain + 10 : std::min(96 + (gain - 53) / 6, 103u));
}

// Above 64 the register counts whole steps instead of eighths.
int MT9D001::GetHardwareGain(uint32_t gain, uint32_t* master, uint32_t* red, uint32_t* green, uint32_t* blue)
{
    const uint32_t value = GainToRegister(gain);
    const double factor = value < 64 ? value * 0.125 : value - 88.0;
    return AnswerGainFactor(static_cast<uint32_t>(std::floor(factor * 0.8 * 100 + 0.5)),
                            {master, red, green, blue});
}

int MT9D001::SetGainBoost(uint32_t on)
{
    return WriteGainBoost(on == 1, kNormalGainA, kNormalGainB);
}

int MT9D001::SetBlackLevel(uint32_t automatic, uint32_t offset, uint32_t)
{
    int code = kSuccess;
    if (automatic != camera::kKeep)
        code = m_chip.Modify(BlackLevelControl, 1, automatic == 0);
    if (code != kSuccess || offset == camera::kKeep)
        return code;
    const auto target = static_cast<uint16_t>(offset / 4);
    code = m_chip.Write(BlackLevelTarget, target);
    if (code == kSuccess) // a start ends with the usual level unless another one was chosen
        m_blackLevel = offset == facts.blackLevelOffset ? m_usualBlackLevel : target;
    return code;
}

int MT9D001::SetTestImage(uint32_t image, uint32_t value)
{
    uint16_t pattern = 0, level = m_blackLevel;
    switch (image) {
    case VY_TEST_IMAGE_OFF:
        break;
    case VY_TEST_IMAGE_WHITE:
        level = 0x03FF;
        break;
    case VY_TEST_IMAGE_BLACK:
        pattern = TestPattern;
        level = 0;
        break;
    case MicronModel::kValueImage:
        if (value > MicronModel::kHighestTestValue)
            return kInvalidParameter;
        pattern = TestValue;
        break;
    default:
        return kNotSupportedByCamera;
    }
    int code = m_chip.Modify(OutputControl, TestPattern | TestValue, pattern);
    if (code == kSuccess)
        code = m_chip.Write(BlackLevelTarget, level);
    if (code == kSuccess && image == MicronModel::kValueImage)
        code = m_chip.Write(TestData, value);
    return code;
}
