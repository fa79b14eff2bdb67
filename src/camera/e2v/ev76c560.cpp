#include "camera/e2v/ev76c560.h"

#include "base/board_types.h"
#include "camera/feature_bits.h"
#include "camera/truncate.h"
#include "link/control.h"
#include "oslib/one_of.h"
#include "platform/registry.h"
#include "platform/system.h"

#include <algorithm>
#include <cmath>

using camera::ToU32;
namespace feature = camera::feature;

namespace e2v {

namespace {

constexpr ImageFormatRecord kFormats[]{
    {.id = 25, .x = 0, .y = 0, .factor = 1.0},                 // 1280 x 1024
    {.id = 8, .x = 0, .y = 32, .factor = 1.0},                 // 1280 x 960
    {.id = 9, .x = 0, .y = 152, .factor = 1.0},                // 1280 x 720
    {.id = 27, .x = 0, .y = 24, .factor = 1.25},               // 1024 x 768
    {.id = 11, .x = 32, .y = 168, .factor = 1.25},             // 960 x 480
    {.id = 29, .x = 26, .y = 40, .factor = 1.5},               // 800 x 600
    {.id = 12, .x = 26, .y = 100, .factor = 1.5},              // 800 x 480
    {.id = 24, .x = 8, .y = 26, .factor = 1.625},              // 768 x 576
    {.id = 13, .x = 0, .y = 16, .modeB = 3, .factor = 1.0},    // 640 x 480
    {.id = 14, .x = 0, .y = 76, .modeB = 3, .factor = 1.0},    // 640 x 360
    {.id = 15, .x = 12, .y = 50, .modeB = 3, .factor = 1.5},   // 400 x 240
    {.id = 16, .x = 6, .y = 2, .modeB = 3, .factor = 1.75},    // 352 x 288
    {.id = 17, .x = 88, .y = 10, .modeB = 3, .factor = 1.375}, // 288 x 352
    {.id = 18, .x = 0, .y = 8, .modeB = 3, .factor = 2.0},     // 320 x 240
    {.id = 19, .x = 92, .y = 10, .modeB = 3, .factor = 1.5},   // 240 x 320
};

constexpr RegisterValue kShadows[]{
    {ConversionTime, 0xD05A}, {Control, 0x0A01},    {ClockSelect, 0xDB21},
    {Readout, 0x0200},        {RunControl, 0x0005}, {ClampControl, 0x1F5A},
    {ClampWindow, 0x80C0},    {PixelBias, 0x0300},  {PixelLevels, 0x0013},
};

constexpr RegisterValue kWideStart[]{
    {ClampWindow, 0x80AF}, {0x3F, 0x1E1E},       {0x44, 0x5C00},
    {PixelLevels, 0x0013}, {SampleTime, 0x7676}, {0x7A, 0x0004},
};

constexpr Model kModel{
    .nearInfraredIds = {98, 100, 512},
    .formats = kFormats,
    .shadows = kShadows,
    .colors = {{1.15, -0.15, 0.0, -0.3, 1.42, -0.12, 0.0, -0.8, 1.8}, 12, 0, 18},
    .gammaWord = 0x5A,
    .greatestScale = 4,
    .longestFrame = 2,
    .slowestRate = 0.5,
    .lineScanRow = 512,
    .globalBlackLevel = 116,
    .rollingBlackLevel = 128,
    .lineScanBlackLevel = 128,
    .leastLogValue = -2,
    .greatestLogValue = 12,
    .logValueOffset = 2,
    .greatestLogGain = 4,
};

constexpr uint32_t kLowestClock = 7;

// In the camera's memory: a tag, then the black offsets of the two sensors.
constexpr uint32_t kBlackTagAddress = 0x6800, kBlackOffsetsAddress = 0x6804;
constexpr std::array<uint8_t, 4> kBlackTag{'B', 'L', 'D', 4};

bool IsExtendedRegister(uint32_t index)
{
    return IsOneOf(index, {kMainArea.gain, ClampControl, 0x41});
}

}

CE2vEV76C560::CE2vEV76C560(uint16_t sensorId, CDriverBase& device) : E2vSensor(sensorId, device, kModel)
{
    m_logGain = DefaultLogGain();
}

int CE2vEV76C560::ResetSensor(uint32_t)
{
    return Guarded([&] { PauseBoardClock(); });
}

void CE2vEV76C560::BeginClockRange(bool extended)
{
    m_startsWide = extended;
    m_sendsTimedCommands = false;
}

int CE2vEV76C560::InitSensor(uint32_t)
{
    return Guarded([&] {
        BeginStart();
        m_blackOffsets.reset();
        m_wideMode = m_startsWide;
        if (m_wideMode)
            m_registers.SetShadow(ConversionTime, 0xFF5A);
        WritePll();
        StartWindow();
        if (!m_wideMode)
            m_registers.Write(ClampWindow, m_registers.Shadow(ClampWindow));
        StartClocks();
        m_registers.Write(ClampControl, m_isNearInfrared ? 0x145A : m_registers.Shadow(ClampControl));
        StartReadout();
        if (m_wideMode)
            m_registers.Write(kWideStart);
        LoadModeTable(m_wideMode ? Table::WideGlobal : Table::Global, true);
        FinishStart(1);
    });
}

int CE2vEV76C560::BeginStandby()
{
    const int code = E2vSensor::BeginStandby();
    return code != kSuccess ? code : Chip(m_device.spi).Poll(Status, StateBits, 0, 100, 10);
}

int CE2vEV76C560::GetExtendedRegister(uint32_t index, uint16_t* value)
{
    if (!IsExtendedRegister(index))
        return kNotSupported;
    return Guarded([&] { *value = m_registers.Read(index); });
}

int CE2vEV76C560::SetExtendedRegister(uint32_t index, uint16_t value)
{
    if (!IsExtendedRegister(index))
        return kNotSupported;
    return Guarded([&] {
        if (index == ClampControl)
            m_registers.Write(ClampControl, value);
        else
            m_registers.WritePastShadow(index, value);
    });
}

// ---- Timing

std::optional<ClockRange> CE2vEV76C560::Clocks() const
{
    const auto upTo = [](uint32_t highest) { return ClockRange{kLowestClock, highest}; };
    if (IsOnUsbBoard())
        return upTo(HasFastClocks() ? ListedClocks().back()
                                    : ScaledUsb2Clock(m_link.board.blockStatus ? 86 : 85));
    if (m_link.board.Is(board::kGigEKD))
        return upTo(85);
    if (IsOnPlainGigeBoard())
        return upTo(BinsAfterStart() || IsMerging() ? 85 : 71);
    if (SensorsSideBySide() > 1)
        return upTo(BinsAfterStart() ? 85 : 43);
    if (m_link.board.IsNewGigE())
        return upTo(86);
    return std::nullopt;
}

std::vector<uint32_t> CE2vEV76C560::ListedClocks() const
{
    return ClocksBetween(kLowestClock, m_offersWideClocks ? 128 : 86);
}

double CE2vEV76C560::SensorClockMHz() const
{
    return RunsFast() ? 171 : m_wideMode ? 120 : 114;
}

void CE2vEV76C560::WritePll()
{
    m_registers.Write(Pll, RunsFast() ? 0x6371 : m_wideMode ? 0x634F : 0x6125);
}

void CE2vEV76C560::FollowClock(uint32_t)
{
    if (m_wideMode)
        WritePll();
}

void CE2vEV76C560::FinishClockChange()
{
    LoadModeTable(TableNow(), false);
    if (NeedsLongerBlanking())
        WriteFrameRate(FrameRate());
    WriteResponse();
}

uint32_t CE2vEV76C560::ShortestLine()
{
    constexpr double kMargin = 1.02;
    const double sampling = std::ceil(LineForSampling() * (m_wideMode ? 1 : kMargin));
    return ToU32(std::max(sampling, LineForPixels(kMargin))) / 8;
}

E2vSensor::ReadoutKind CE2vEV76C560::KindOfReadout(bool fewRows) const
{
    if (fewRows)
        return {0x1000, 2};
    return m_wideMode ? ReadoutKind{0x4000, 5} : ReadoutKind{0x8000, 9};
}

// A USB 2 board needs more time between two small, fast frames.
bool CE2vEV76C560::NeedsLongerBlanking() const
{
    const bool isFast = m_correctsDefects ? m_scale > 2.25 && m_clock > 80 : m_scale > 2 && m_clock > 70;
    return m_link.board.IsUsb2() && IsScaling() && isFast;
}

uint32_t CE2vEV76C560::AddedBlankRows() const
{
    if (!NeedsLongerBlanking())
        return 0;
    const uint32_t rows = m_scale == 2.5 ? 2 : m_scale > 2.25 && m_scale < 4;
    if (m_correctsDefects)
        return rows;
    if (m_scale == 2.125)
        return rows + 2;
    if (m_scale == 2.25 || m_scale == 2.5)
        return rows + 3;
    return rows + (m_scale == 3 ? 5 : 4);
}

E2vSensor::Span CE2vEV76C560::ExposureLimits() const
{
    const double shortest = 512 / (SensorClockMHz() * 1000 * 0.5);
    return {m_wideMode ? std::max(shortest, 0.009) : shortest, LongestExposureOfFrame()};
}

uint32_t CE2vEV76C560::GlobalFlashOffset() const
{
    return ToU32(LineMs() * 9000 - 11);
}

E2vSensor::FlashTimes CE2vEV76C560::GlobalFlashWindow(double startUs, double) const
{
    return {startUs - (13 * LineMs() * 1000 + 5), ExposureMs() * 1000};
}

void CE2vEV76C560::PrepareMerge()
{
    if (!keepSettings)
        return;
    Check(SetTriggerMode(0));
    m_registers.Write(AbortFrame, 1);
}

// ---- Levels

uint32_t CE2vEV76C560::BlackTarget(uint32_t offset) const
{
    constexpr uint32_t kLift = 4, kHighest = 255;
    const bool isDarker = m_table == Table::Global && !m_isNearInfrared;
    return E2vSensor::BlackTarget(isDarker ? std::min(offset + kLift, kHighest) : offset);
}

void CE2vEV76C560::WriteTestImage(uint32_t image)
{
    constexpr uint16_t kClamps = 0x40;
    constexpr uint8_t kPixelTest = 0x7B;
    constexpr uint16_t kWhitePixels = 0x04;
    m_registers.Switch(ClampControl, kClamps, image == 0);
    WriteTestPattern(image);
    m_registers.Switch(kPixelTest, kWhitePixels, image == VY_TEST_IMAGE_WHITE);
    if (SensorsSideBySide() > 1)
        RestartSensorLink();
}

uint32_t CE2vEV76C560::AutomaticLogValue() const
{
    const double ms = ExposureMs();
    if (!HasGlobalShutter())
        return ms > 10 ? 0 : 1;
    return ms > 50 ? 0 : ms < 0.1 ? 2 : 1;
}

E2vSensor::Response CE2vEV76C560::ResponseOf(LogMode mode, uint32_t gain) const
{
    if (mode == LogMode::Manual)
        return {.logValue = m_logValue,
                .raisedBias = gain <= 2,
                .doublesGain = gain % 2 == 0,
                .switchesLevel = gain == 0};
    const uint32_t value = mode == LogMode::Automatic ? AutomaticLogValue() : mode == LogMode::Factory;
    return {.logValue = value, .raisedBias = m_isNearInfrared};
}

// ---- Device features

void CE2vEV76C560::WriteShutterTable()
{
    LoadModeTable(TableNow(), true);
    const bool knowsAutomaticOnly = !m_wideMode && !m_scansLine;
    if (knowsAutomaticOnly && !m_autoBlackLevel)
        m_registers.Change(BlackLevel, 0xFF, ~DefaultBlackLevel() & 0xFF);
}

void CE2vEV76C560::WriteLineScanTable()
{
    WriteShutterTable();
    WriteResponse();
}

// The alternative timing keeps the voltages of its table, and takes longer to come to rest under a trigger.
void CE2vEV76C560::SetShutter(uint32_t kind)
{
    Require(!m_scansLine, kNotSupported);
    const Shutter shutter{kind};
    const bool isAlternative = shutter == Shutter::GlobalAlternative;
    Require(isAlternative || shutter == Shutter::Global || shutter == Shutter::Rolling ||
            shutter == Shutter::GlobalStart);

    const CaptureHold hold(m_link);
    WriteShutterBits(shutter);
    if (isAlternative)
        WriteResponse();
    WriteShutterTable();
    AnnounceShutter();
    if (!isAlternative)
        WriteResponse();
    SendChangeTiming(isAlternative && m_triggered ? 6 : 1);
}

uint32_t CE2vEV76C560::OwnFeatures() const
{
    uint32_t features = static_cast<uint32_t>(Shutter::GlobalAlternative);
    if (m_link.board.Is(board::kUsb2Type42))
        features |= feature::I2cRestart;
    if (m_link.board.IsUsb3() && m_link.board.fastLink &&
        platform::LibrarySetting(platform::Root::Machine, "ExtendedPixelClockE2V") == 1)
        features |= feature::WideClock;
    return features;
}

void CE2vEV76C560::OwnCommand(uint32_t command, const CommandBuffer& buffer)
{
    switch (command) {
    case VY_DEVICE_FEATURE_WIDE_CLOCK_DEFAULT:
    case VY_DEVICE_FEATURE_GET_WIDE_CLOCK:
    case VY_DEVICE_FEATURE_SET_WIDE_CLOCK:
        return WideClockCommand(command, buffer);
    case feature::kSetSensorHalves:
    case VY_DEVICE_FEATURE_SET_SENSOR_HALF:
    case VY_DEVICE_FEATURE_GET_BLACK_OFFSETS:
    case VY_DEVICE_FEATURE_SET_BLACK_OFFSETS:
        return TwoSensorCommand(command, buffer);
    case VY_DEVICE_FEATURE_SET_I2C_RESTART:
        return SetI2cRestart(buffer.In());
    case VY_DEVICE_FEATURE_GET_I2C_RESTART:
        return buffer.Put(m_i2cRestart);
    case VY_DEVICE_FEATURE_I2C_RESTART_DEFAULT:
        return buffer.Put(0);
    default:
        throw VYIErrorException(kNotSupported);
    }
}

// The sensor has been started in the new mode before.
void CE2vEV76C560::WideClockCommand(uint32_t command, const CommandBuffer& buffer)
{
    Require(m_link.board.blockStatus, kNotSupported);
    if (command != VY_DEVICE_FEATURE_SET_WIDE_CLOCK)
        return buffer.Put(command == VY_DEVICE_FEATURE_GET_WIDE_CLOCK && m_offersWideClocks);
    Require(buffer.In() <= 1);
    m_offersWideClocks = buffer.In();
}

void CE2vEV76C560::SetI2cRestart(uint32_t value)
{
    constexpr uint32_t kMessageBytes = 6;
    Require(m_link.board.Is(board::kUsb2Type42), kNotSupported);
    CameraMessage message{0xA840, {0, 0, static_cast<uint8_t>(value)}};
    Check(m_device.messages.Send(&message, kMessageBytes));
    m_i2cRestart = static_cast<uint8_t>(value);
}

// ---- The board with two sensors

// The driver does the selecting; here the values are only checked.
void CE2vEV76C560::TwoSensorCommand(uint32_t command, const CommandBuffer& buffer)
{
    Require(SensorsSideBySide() > 1, kNotSupported);
    const uint32_t value = buffer.In();
    switch (command) {
    case feature::kSetSensorHalves:
        return Require(value < 5);
    case VY_DEVICE_FEATURE_SET_SENSOR_HALF:
        Require(value < 3);
        m_selectedHalf = value;
        return;
    case VY_DEVICE_FEATURE_SET_BLACK_OFFSETS:
        return WriteBlackLevelOffsets(buffer.In<BlackOffsets>());
    default:
        const auto offsets = ReadBlackLevelOffsets();
        Require(offsets.has_value(), kFailure);
        buffer.PutRecord(*offsets);
    }
}

void CE2vEV76C560::RestartSensorLink()
{
    constexpr uint32_t kBoardRegisters = 4, kReset = 0x0A0A0004; // kind of memory, address
    uint32_t before = 0;
    Check(m_device.driver.DeviceRead(kBoardRegisters, kReset, &before, sizeof before,
                                     m_device.driver.GetDeviceId()));
    for (const uint32_t value : {before & ~1u, before | 1u})
        Check(m_device.driver.DeviceWrite(kBoardRegisters, kReset, &value, sizeof value,
                                          m_device.driver.GetDeviceId(), 0));
}

int CE2vEV76C560::SetBlackLevelHalf(uint32_t automatic, uint32_t offset, uint32_t clock, uint32_t half)
{
    return Guarded([&] {
        const uint32_t own = ReadBlackLevelOffsets().value_or(BlackOffsets{})[half == 2];
        Check(
            SetBlackLevel(automatic, offset == camera::kKeep ? offset : std::min(offset + own, 255u), clock));
    });
}

std::optional<CE2vEV76C560::BlackOffsets> CE2vEV76C560::ReadBlackLevelOffsets()
{
    if (m_blackOffsets)
        return m_blackOffsets;
    std::array<uint8_t, 4> tag{};
    Check(m_device.driver.DeviceRead(FactoryBlocks, kBlackTagAddress, tag.data(), tag.size()));
    if (tag != kBlackTag)
        return std::nullopt;
    BlackOffsets offsets{};
    Check(m_device.driver.DeviceRead(FactoryBlocks, kBlackOffsetsAddress, offsets.data(), sizeof offsets));
    return m_blackOffsets = offsets;
}

// The tag is there only while the offsets behind it are whole.
void CE2vEV76C560::WriteBlackLevelOffsets(BlackOffsets offsets)
{
    constexpr std::array<uint8_t, 3> kNoTag{0xFF, 0xFF, 0xFF};
    const auto write = [&](uint32_t address, const auto& data) {
        return m_device.driver.DeviceWrite(FactoryBlocks, address, data.data(), sizeof data);
    };
    m_blackOffsets.reset();
    Check(write(kBlackTagAddress, kNoTag));
    int code = write(kBlackOffsetsAddress, offsets);
    if (code == kSuccess)
        code = write(kBlackTagAddress, kBlackTag);
    if (code != kSuccess)
        write(kBlackTagAddress, kNoTag);
    Check(code);
    m_blackOffsets = offsets;
}

}
