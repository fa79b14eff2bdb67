#include "camera/classic/mt9d001.h"

#include "base/errors.h"
#include "camera/classic/model_name.h"
#include "camera/classic/rolling_shutter.h"
#include "link/control.h"
#include "platform/system.h"

#include <algorithm>
#include <cmath>
#include <cstring>

namespace {

enum Register : uint8_t
{
    ChipVersion = 0x00,
    RowStart = 0x01,
    ColumnStart = 0x02,
    RowSize = 0x03,
    ColumnSize = 0x04,
    HorizontalBlanking = 0x05,
    VerticalBlanking = 0x06,
    OutputControl = 0x07,
    ShutterWidth = 0x09,
    Reset = 0x0D,
    ReadMode1 = 0x1E,
    ReadMode2 = 0x20,
    GreenGain1 = 0x2B,
    BlueGain = 0x2C,
    RedGain = 0x2D,
    GreenGain2 = 0x2E,
    TestData = 0x32,
    GlobalGain = 0x35,
    GainBoostA = 0x42,
    GainBoostB = 0x43,
    BlackLevelTarget = 0x49,
    BlackLevelControl = 0x62,
};

enum OutputBit : uint16_t
{
    Synchronize = 0x0001, // holds changes back until it is cleared
    ChipEnable = 0x0002,
    TestPattern = 0x0004,
    TestValue = 0x0040,
};

constexpr uint16_t kSnapshot = 0x0100; // in ReadMode1

constexpr int32_t kWidth = 1600, kHeight = 1200;
constexpr int32_t kFirstColumn = 24, kFirstRow = 12; // before them are dark pixels
constexpr uint32_t kExtraRows = 3;
constexpr double kRounding = 1e-6; // an exposure that is set again keeps its last row
constexpr uint32_t kMaxBlankRows = 2047;

constexpr uint32_t kWhiteImage = 1, kBlackImage = 2, kTestValueImage = 0x10000;
constexpr uint32_t kHighestTestValue = 4095;

// Skipping: mode bits, factor, and where the sensor wants it.
struct Skip
{
    uint32_t modeX, modeY, factor;
    Register where;
    uint16_t bitX, bitY;
};
constexpr Skip kSkips[]{
    {0x002, 0x001, 2, ReadMode2, 0x08, 0x10},
    {0x008, 0x004, 4, ReadMode1, 0x04, 0x08},
    {0x800, 0x400, 8, ReadMode1, 0x10, 0x20},
};
constexpr uint16_t kSkipBits1 = 0x3C, kSkipBits2 = 0x18;

constexpr std::array<ColorCorrectionSet, 3> kColorSets{{
    {{1.15, -0.12, -0.03, -0.44, 1.72, -0.28, -0.11, -0.50, 1.61}, 4, 0, 3},
    {{1.12, -0.12, 0.00, -0.40, 1.60, -0.20, -0.02, -0.65, 1.67}, 4, 0, 4},
    {{1.04, -0.04, 0.00, -0.40, 1.60, -0.20, -0.02, -0.65, 1.67}, 1, 0, 5},
}};

uint16_t GainToRegister(uint32_t gain)
{
    gain = std::min(gain, 100u);
    return static_cast<uint16_t>(gain <= 52 ? gain + 10 : std::min(96 + (gain - 53) / 6, 103u));
}

// Above 64 the register counts whole steps instead of eighths.
uint32_t GainPercent(uint32_t gain)
{
    const uint32_t value = gain <= 52 ? gain + 10 : 96 + (gain - 53) / 6;
    const double factor = value < 64 ? value * 0.125 : value - 88.0;
    return static_cast<uint32_t>(std::floor(factor * 0.8 * 100 + 0.5));
}

bool IsSet(uint32_t gain)
{
    return gain != camera::kKeep;
}

}

MT9D001::MT9D001(uint16_t sensorId, SensorPort& port)
    : ClassicSensor(sensorId, port), m_chip(port.bus, 0x5D), m_colorSensor(IsColorSensorId(sensorId))
{
}

int MT9D001::GetSensorInfo(SensorInfoRecord* info)
{
    *info = {};
    info->sensorId = m_sensorId;
    const std::string name = ModelName(m_device.queue, {"VY122", "VY522"}, m_colorSensor);
    name.copy(info->model, sizeof info->model - 1);
    info->colour = m_colorSensor ? 2 : 1;
    info->width = kWidth;
    info->height = kHeight;
    info->masterGain = !m_colorSensor;
    info->redGain = info->greenGain = info->blueGain = m_colorSensor;
    return kSuccess;
}

int MT9D001::InitSensor(uint32_t)
{
    switch (m_device.queue.timingLevel) {
    case 1:
    case 2:
        m_minBlankRows = 157;
        m_blankPixels = 25;
        break;
    case 3:
        m_minBlankRows = 32;
        m_blankPixels = 19;
        break;
    }
    m_chip.Write(Reset, 1);
    platform::SleepMs(20);
    m_chip.Write(Reset, 0);
    m_chip.Write(HorizontalBlanking, m_blankPixels);
    m_chip.Modify(ReadMode1, 0, 0x0200);
    m_chip.Modify(BlackLevelControl, 0, 0x0200);
    m_chip.Write(0x4F, 0x000E);
    m_chip.Write(GainBoostA, 0x0004);
    m_chip.Write(GainBoostB, 0x0002);
    m_chip.Write(0x2F, 0x1040);
    const int code = m_chip.Write(0x47, 0x000E);
    m_chip.Read(BlackLevelTarget, &m_blackLevelTarget);
    return code;
}

int MT9D001::StartStream()
{
    return m_chip.Modify(OutputControl, ChipEnable, 0);
}

int MT9D001::StopStream()
{
    return m_chip.Modify(OutputControl, 0, ChipEnable);
}

int MT9D001::SetTriggerMode(uint32_t triggered)
{
    CaptureHold hold(m_device.queue);
    const int code = m_chip.Modify(ReadMode1, kSnapshot, triggered ? kSnapshot : 0);
    WaitForBoard();
    return code;
}

int MT9D001::ReadSensorRegisterWord(uint16_t* chip)
{
    *chip = 0;
    return m_chip.Read(ChipVersion, chip);
}

// One frame with the old settings may still be on its way.
int MT9D001::WaitForBoard()
{
    const uint32_t period = m_device.queue.GetFramePeriodMs();
    return m_device.messages.SendTimedCommand(1, static_cast<uint16_t>(period / 2),
                                              static_cast<uint16_t>(period), period);
}

// ---- Timing

MT9D001::ClockRange MT9D001::GetClockRange() const
{
    const uint32_t factor = m_factorX;
    switch (m_device.queue.GetBoardType()) {
    case 0x40:
    case 0x41:
    case 0x42:
        return {factor == 1 ? 5 : 4 * factor, std::min(7 * factor + 36, 50u), true};
    case 0x80:
    case 0x81:
    case 0x84:
    case 0x86:
        return {5, std::min(5 * (factor + 11), 60u), true};
    default:
        return {5, 5, false};
    }
}

int MT9D001::GetPixelClockRange(uint32_t* minimum, uint32_t* maximum)
{
    const ClockRange range = GetClockRange();
    *minimum = range.minimum;
    if (!range.known)
        return kInvalidCameraType;
    *maximum = range.maximum;
    return kSuccess;
}

int MT9D001::ApplyPixelClock(uint32_t clock, uint32_t)
{
    const ClockRange range = GetClockRange();
    if (clock < range.minimum || (clock > range.maximum && !m_device.queue.unlockMaxPixelClock))
        return kInvalidParameter;
    CaptureHold hold(m_device.queue);
    const int code = m_device.bus.SendMessageA240(static_cast<uint16_t>(clock), nullptr);
    WaitForBoard();
    return code;
}

double MT9D001::RowSeconds(const Now& now) const
{
    if (now.clock == 0)
        return 0;
    const int32_t pixels = static_cast<int32_t>(now.rect.width()) + m_blankPixels - 17;
    return (std::max(pixels, 295) + 322) / (now.clock * 1e6);
}

int MT9D001::GetFrameRate(const Now& now, double* fps)
{
    const double row = RowSeconds(now);
    *fps = row == 0 ? -1.0 : 1 / ((m_blankRows + now.rect.height() + kExtraRows) * row);
    return kSuccess;
}

int MT9D001::SetFrameRate(double fps, const Now& now, double* reached)
{
    *reached = 0;
    const double row = RowSeconds(now);
    if (row == 0 || fps == 0)
        return kFailure;
    const double rows = now.rect.height() + kExtraRows;
    const double blank = std::clamp<double>(1 / (row * fps) - rows, m_minBlankRows, kMaxBlankRows);
    const int code = m_chip.Write(VerticalBlanking, static_cast<uint16_t>(blank));
    if (code != kSuccess)
        return code;
    m_blankRows = static_cast<uint16_t>(blank);
    *reached = 1 / ((m_blankRows + rows) * row);
    return kSuccess;
}

int MT9D001::GetFrameRateRange(double* minimum, double* maximum, double* increment, const Now& now)
{
    const double row = RowSeconds(now);
    if (row == 0)
        return kFailure;
    *minimum = (m_minBlankRows + now.rect.height() + kExtraRows) * row;
    *maximum = (now.rect.height() + 2048) * row;
    *increment = row;
    return kSuccess;
}

int MT9D001::GetExposure(const Now& now, double* ms)
{
    const double row = RowSeconds(now) * 1000;
    *ms = row == 0 ? -1.0 : row * m_shutterRows;
    return kSuccess;
}

int MT9D001::SetExposure(double ms, const Now& now, double* reached)
{
    *reached = -1.0;
    const double row = RowSeconds(now) * 1000;
    if (row == 0)
        return kFailure;
    const uint32_t longest = m_blankRows + now.rect.height();
    uint32_t rows = longest; // exposure 0 asks for it
    if (ms != 0)
        rows = static_cast<uint32_t>(std::clamp<double>(ms / row + kRounding, 1, longest));
    const int code = m_chip.Write(ShutterWidth, static_cast<uint16_t>(rows));
    if (code != kSuccess)
        return code;
    m_shutterRows = static_cast<uint16_t>(rows);
    *reached = row * rows;
    return kSuccess;
}

int MT9D001::GetExposureRangeForTiming(double* minimum, double* maximum, double* increment, const Now& now)
{
    const double row = RowSeconds(now) * 1000;
    if (row == 0)
        return kFailure;
    *minimum = *increment = row;
    *maximum = (now.rect.height() + m_blankRows) * row;
    return kSuccess;
}

int MT9D001::GetFlashDelayRange(uint32_t* delay, uint32_t* duration, const Now& now)
{
    const double row = RowSeconds(now) * 1000;
    FlashWindow window{};
    const int code = row == 0
                         ? kFailure
                         : RollingFlashWindow(m_device.queue, row, now.rect.height(), m_shutterRows, &window);
    *delay = window.delay;
    *duration = window.duration;
    return code;
}

// ---- Area

int MT9D001::SetAoi(int32_t x0, int32_t y0, int32_t x1, int32_t y1, uint32_t)
{
    if (x0 < 0 || y0 < 0 || x0 > x1 || y0 > y1 || x1 >= kWidth || y1 >= kHeight || x0 % 2 || y0 % 2)
        return kInvalidParameter;
    m_chip.Modify(OutputControl, 0, Synchronize);
    const int code = WriteWindow(x0, y0, x1, y1);
    if (code != kSuccess)
        m_device.queue.SetCaptureAoiSize({});
    m_chip.Modify(OutputControl, Synchronize, 0);
    return code;
}

int MT9D001::WriteWindow(int32_t x0, int32_t y0, int32_t x1, int32_t y1)
{
    const int32_t factorX = static_cast<int32_t>(m_factorX), factorY = static_cast<int32_t>(m_factorY);
    int32_t left = x0, right = x1, top = y0, bottom = y1;
    if (factorX > 1) {
        left = factorX * x0;
        right = factorX * (x1 - x0 + 1) + left;
    }
    if (factorY > 1) {
        top = factorY * y0;
        bottom = factorY * (y1 - y0 + 1) - 2 + top;
    }
    const struct
    {
        Register where;
        int32_t value;
    } writes[]{
        {RowStart, top + kFirstRow},
        {ColumnStart, left + kFirstColumn},
        {RowSize, bottom - top},
        {ColumnSize, right - left + 2},
    };
    for (const auto& write : writes)
        if (int code = m_chip.Write(write.where, static_cast<uint16_t>(write.value)); code != kSuccess)
            return code;
    return kSuccess;
}

int MT9D001::SetSubsampling(uint32_t mode)
{
    uint32_t factorX = 1, factorY = 1;
    uint16_t bits1 = 0, bits2 = 0;
    for (const Skip& skip : kSkips) {
        uint16_t& bits = skip.where == ReadMode1 ? bits1 : bits2;
        if (factorX == 1 && (mode & skip.modeX)) {
            factorX = skip.factor;
            bits |= skip.bitX;
        }
        if (factorY == 1 && (mode & skip.modeY)) {
            factorY = skip.factor;
            bits |= skip.bitY;
        }
    }
    if (!m_device.queue.IsBoardFamily80() && factorX > 1 && m_device.queue.GetPixelClock() < 4 * factorX)
        return kInvalidPixelClock;

    uint16_t mode1 = 0, mode2 = 0;
    int code = m_chip.Read(ReadMode1, &mode1);
    if (code == kSuccess)
        code = m_chip.Read(ReadMode2, &mode2);
    if (code == kSuccess)
        code = m_chip.Write(ReadMode1, static_cast<uint16_t>((mode1 & ~kSkipBits1) | bits1));
    if (code == kSuccess)
        code = m_chip.Write(ReadMode2, static_cast<uint16_t>((mode2 & ~kSkipBits2) | bits2));
    if (code != kSuccess)
        return code;
    m_factorX = factorX;
    m_factorY = factorY;
    return kSuccess;
}

// ---- Levels

int MT9D001::SetHardwareGain(uint32_t* master, uint32_t* red, uint32_t* green, uint32_t* blue, uint32_t)
{
    m_chip.Modify(OutputControl, 0, Synchronize);
    const int code = WriteGains(*master, *red, *green, *blue);
    m_chip.Modify(OutputControl, Synchronize, 0);
    if (code != kSuccess)
        return code;
    if (m_colorSensor)
        *master = 0;
    else
        *red = *green = *blue = 0;
    return kSuccess;
}

int MT9D001::WriteGains(uint32_t master, uint32_t red, uint32_t green, uint32_t blue)
{
    const struct
    {
        Register where;
        uint32_t gain;
        bool color;
    } writes[]{
        {GlobalGain, master, false}, {RedGain, red, true},   {GreenGain1, green, true},
        {GreenGain2, green, true},   {BlueGain, blue, true},
    };
    for (const auto& write : writes) {
        if (write.color != m_colorSensor || !IsSet(write.gain))
            continue;
        if (int code = m_chip.Write(write.where, GainToRegister(write.gain)); code != kSuccess)
            return code;
    }
    return kSuccess;
}

int MT9D001::GetHardwareGain(uint32_t gain, uint32_t* master, uint32_t* red, uint32_t* green, uint32_t* blue)
{
    const uint32_t percent = GainPercent(gain);
    *master = m_colorSensor ? 100 : percent;
    *red = *green = *blue = m_colorSensor ? percent : 100;
    return kSuccess;
}

int MT9D001::SetGainBoost(uint32_t on)
{
    const int code = m_chip.Write(GainBoostA, on == 1 ? 0x0007 : 0x0004);
    return code != kSuccess ? code : m_chip.Write(GainBoostB, on == 1 ? 0x0000 : 0x0002);
}

int MT9D001::SetBlackLevel(uint32_t automatic, uint32_t offset, uint32_t)
{
    int code = kSuccess;
    if (IsSet(automatic))
        code = m_chip.Modify(BlackLevelControl, 1, automatic == 0);
    if (code == kSuccess && IsSet(offset))
        code = m_chip.Write(BlackLevelTarget, static_cast<uint16_t>(static_cast<int32_t>(offset) / 4));
    return code;
}

int MT9D001::GetColorCorrectionMatrix(uint32_t* kind, std::array<ColorCorrectionSet, 3>& sets)
{
    sets = kColorSets;
    return Give(kind, m_colorSensor ? 0x107 : 0);
}

// ---- Test images: black, white, or a value of the application

int MT9D001::GetSupportedTestImages(uint32_t* images)
{
    return Give(images, kWhiteImage | kBlackImage | kTestValueImage);
}

int MT9D001::GetTestImageValueRange(uint32_t image, uint32_t* minimum, uint32_t* maximum)
{
    *minimum = 0;
    *maximum = image == kTestValueImage ? kHighestTestValue : 0;
    return image == kTestValueImage ? kSuccess : kNotSupportedByCamera;
}

int MT9D001::SetTestImage(uint32_t image, uint32_t value)
{
    uint16_t pattern = 0, level = m_blackLevelTarget;
    switch (image) {
    case 0:
        break;
    case kWhiteImage:
        level = 0x03FF;
        break;
    case kBlackImage:
        pattern = TestPattern;
        level = 0;
        break;
    case kTestValueImage:
        if (value > kHighestTestValue)
            return kInvalidParameter;
        pattern = TestValue;
        break;
    default:
        return kNotSupportedByCamera;
    }
    int code = m_chip.Modify(OutputControl, TestPattern | TestValue, pattern);
    if (code == kSuccess)
        code = m_chip.Write(BlackLevelTarget, level);
    if (code == kSuccess && image == kTestValueImage)
        code = m_chip.Write(TestData, static_cast<uint16_t>(value));
    return code;
}
