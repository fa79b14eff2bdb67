#include "camera/classic/mt9d001.h"

#include "base/errors.h"
#include "link/control.h"
#include "platform/system.h"

#include <algorithm>
#include <cmath>

namespace {

enum Address : uint8_t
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

constexpr uint32_t kFirstColumn = 24, kFirstRow = 12; // before them are dark pixels

constexpr ClockBand kClocks[]{
    {.boards = kUsb2Boards, .minimum = 5, .maximum = 50, .base = 36, .perFactor = 7, .minimumPerFactor = 4},
    {.boards = kClassicGigeBoards, .minimum = 5, .maximum = 60},
};

constexpr uint32_t kWhiteImage = 1, kBlackImage = 2, kTestValueImage = 0x10000;
constexpr uint32_t kHighestTestValue = 4095;

// Skipping: mode bits, factor, and where the sensor wants it.
struct Skip
{
    uint32_t modeX, modeY, factor;
    Address where;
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

MT9D001::MT9D001(uint16_t sensorId, SensorPort& port) : RowTimedSensor(sensorId, port), m_chip(port.bus, 0x5D)
{
}

int MT9D001::GetSensorInfo(SensorInfoRecord* info)
{
    return Describe(info, {.code = {"VY122", "VY522"}});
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

// ---- Timing

std::optional<ClockRange> MT9D001::GetClockRange() const
{
    return FindClockRange(kClocks, m_device.queue.GetBoardType(), m_factorX);
}

int MT9D001::GetPixelClockRange(uint32_t* minimum, uint32_t* maximum)
{
    *minimum = 5; // also on a board that it doesn't know
    return GiveClockRange(GetClockRange(), minimum, maximum);
}

int MT9D001::ApplyPixelClock(uint32_t clock, uint32_t)
{
    return ChangeBoardClock(clock, GetClockRange());
}

RowTiming MT9D001::Timing(const Rect& area) const
{
    const int32_t pixels = static_cast<int32_t>(area.width()) + m_blankPixels - 17;
    return {.rowClocks = std::max(pixels, 295) + 322.0,
            .readRows = area.height() + 3,
            .minBlank = m_minBlankRows,
            .maxBlank = 2047,
            .longestFrame = area.height() + 2048};
}

int MT9D001::WriteBlankRows(uint32_t rows)
{
    return m_chip.Write(VerticalBlanking, rows);
}

int MT9D001::WriteShutterRows(uint32_t rows)
{
    return m_chip.Write(ShutterWidth, rows);
}

// ---- Area

int MT9D001::SetAoi(int32_t x0, int32_t y0, int32_t x1, int32_t y1, uint32_t)
{
    if (!IsWindowValid(x0, y0, x1, y1))
        return kInvalidParameter;
    const ScopedBits together(m_chip, OutputControl, Synchronize);
    return FinishWindow(WriteWindow(x0, y0, x1, y1));
}

int MT9D001::WriteWindow(uint32_t x0, uint32_t y0, uint32_t x1, uint32_t y1)
{
    uint32_t left = x0, right = x1, top = y0, bottom = y1;
    if (m_factorX > 1) {
        left = m_factorX * x0;
        right = m_factorX * (x1 - x0 + 1) + left;
    }
    if (m_factorY > 1) {
        top = m_factorY * y0;
        bottom = m_factorY * (y1 - y0 + 1) - 2 + top;
    }
    return m_chip.Run({
        {RowStart, top + kFirstRow},
        {ColumnStart, left + kFirstColumn},
        {RowSize, bottom - top},
        {ColumnSize, right - left + 2},
    });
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
        code = m_chip.Write(ReadMode1, (mode1 & ~kSkipBits1) | bits1);
    if (code == kSuccess)
        code = m_chip.Write(ReadMode2, (mode2 & ~kSkipBits2) | bits2);
    if (code != kSuccess)
        return code;
    m_factorX = factorX;
    m_factorY = factorY;
    return kSuccess;
}

// ---- Levels

int MT9D001::SetHardwareGain(uint32_t* master, uint32_t* red, uint32_t* green, uint32_t* blue, uint32_t)
{
    const ScopedBits together(m_chip, OutputControl, Synchronize);
    if (const int code = WriteGains(*master, *red, *green, *blue); code != kSuccess)
        return code;
    if (IsColor())
        *master = 0;
    else
        *red = *green = *blue = 0;
    return kSuccess;
}

int MT9D001::WriteGains(uint32_t master, uint32_t red, uint32_t green, uint32_t blue)
{
    const struct
    {
        Address where;
        uint32_t gain;
        bool color;
    } writes[]{
        {GlobalGain, master, false}, {RedGain, red, true},   {GreenGain1, green, true},
        {GreenGain2, green, true},   {BlueGain, blue, true},
    };
    for (const auto& write : writes) {
        if (write.color != IsColor() || !IsSet(write.gain))
            continue;
        if (int code = m_chip.Write(write.where, GainToRegister(write.gain)); code != kSuccess)
            return code;
    }
    return kSuccess;
}

int MT9D001::GetHardwareGain(uint32_t gain, uint32_t* master, uint32_t* red, uint32_t* green, uint32_t* blue)
{
    const uint32_t percent = GainPercent(gain);
    *master = IsColor() ? 100 : percent;
    *red = *green = *blue = IsColor() ? percent : 100;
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
    return Give(kind, IsColor() ? 0x107 : 0);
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
        code = m_chip.Write(TestData, value);
    return code;
}
