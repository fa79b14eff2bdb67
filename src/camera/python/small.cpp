#include "camera/python/small.h"

#include "camera/python/readout_delay.h"
#include "img/color_mode_groups.h"
#include "platform/registry.h"

#include <algorithm>
#include <string_view>

namespace camera::python {

namespace {

// clang-format off
constexpr uint32_t kClocks[]{
    20, 40, 80, 88, 96, 104, 112, 120, 128, 136, 144, 152, 160, 168, 176, 184, 192, 200, 208, 216, 224, 232,
    240, 248, 256, 264, 272, 280, 288, 296, 304, 312, 316, 320};

constexpr ReadoutDelay kFirstDelays[]{
    {20, 2}, {40, 4}, {96, 6}, {128, 7}, {168, 8}, {216, 9}, {248, 10}, {256, 8}, {280, 6}, {320, 5}};
constexpr ReadoutDelay kSecondDelays[]{{88, 1}, {200, 2}, {320, 3}};
// clang-format on

constexpr uint32_t kLowestUsualClock = 120, kHighestRegularClock = 288, kHighestOverclock = 312;
constexpr uint32_t kUncalibratedClock = 316;
constexpr ShortLineRow kOverclockedShortLines[]{{316, 0x2F00, 0}};

// The 480 has every second clock from here on.
constexpr uint32_t kLowestClock480 = 30;

std::optional<uint32_t> MachineSetting(std::string_view name)
{
    return platform::LibrarySetting(platform::Root::Machine, name);
}

}

CCameraOnSemiPythonSmall::CCameraOnSemiPythonSmall(uint16_t sensorId, CDriverBase& device,
                                                   const CCamera* previous)
    : CCameraOnSemiPython(sensorId, device, previous),
      m_offersExtendedRange(MachineSetting("OnSemiSmallExtendedRangeSupported") == 1),
      m_overclocks(MachineSetting("OnSemiSmallExtendedRangeOverclocking") == 1),
      m_highestCalibrationClock(
          MachineSetting("OnSemiSmallCalibrateHighestClock").value_or(kHighestRegularClock))
{
    BuildImageFormatList();
}

bool CCameraOnSemiPythonSmall::PrefersBinnedFormats() const
{
    return m_model.design == Design::Small && !m_color && !Record().topOfRange;
}

// ---- Start

// The factory notes in the camera's memory which sensor board it has built in.
bool CCameraOnSemiPythonSmall::CheckSensorBoardPartNumber()
{
    constexpr uint32_t kAddress = 0x1BD0;
    constexpr std::string_view kTag = "SBN", kSecondBoards[]{"VYS-0201", "VYS-0202"};
    const auto read = [&](uint32_t offset, size_t length) {
        std::string text(length, '\0');
        Check(m_device.driver.DeviceRead(MemoryKind::FactoryBlocks, kAddress + offset, text.data(), length));
        return text;
    };
    return read(0, kTag.size()) == kTag &&
           std::ranges::count(kSecondBoards, read(kTag.size(), kSecondBoards[0].size())) != 0;
}

void CCameraOnSemiPythonSmall::StartLogicClock()
{
    constexpr uint32_t kClocksField = bits::AnalogClock | bits::LogicClock | bits::FromPll;
    WriteFieldDirect(reg::ClockGenerator, kClocksField, 0);
    Write(reg::ClockInput, 1);
    Write(reg::ResetClockGenerator, 0);
    WriteFieldDirect(reg::ClockGenerator, kClocksField, bits::LogicClock);
    Write(reg::LogicEnable, 1);
}

void CCameraOnSemiPythonSmall::UploadSensorRegisters()
{
    constexpr uint16_t kBias = 0x5367, kBiasOfSecondBoard = 0x53C8, kShortLineReadout = 0x3828;
    m_isOnSecondBoard = CheckSensorBoardPartNumber();
    Write(reg::ChipConfiguration, m_color);
    StartLogicClock();
    for (const auto& [address, value] : m_model.tables.start)
        WriteDirect(address, address == reg::Bias && m_isOnSecondBoard ? kBiasOfSecondBoard : value);
    UploadProgramAndLinkCodes();
    if (!m_isOnSecondBoard)
        WriteDirect(reg::Bias, kBias);
    SelectLineOverhead();
    if (Record().topOfRange)
        Write(reg::ReadoutPointer, kShortLineReadout);
}

void CCameraOnSemiPythonSmall::SetLvdsChannelCount(uint32_t lanes)
{
    WriteFieldDirect(reg::ClockGenerator, bits::LanesField, (lanes == 4 ? 0 : lanes == 2 ? 1 : 3) << 4);
}

// ---- Clocks

std::vector<uint32_t> CCameraOnSemiPythonSmall::OfferedClocks() const
{
    const bool gige = m_link.board.IsGigE();
    uint32_t lowest = kLowestUsualClock;
    size_t count = 0;
    if (m_set.wideClocks) {
        if (gige || IsOn(AllClocks))
            lowest = kClocks[0];
        count = gige ? 10 : IsOn(AllClocks) ? 34 : 27;
        if (m_set.binning != 0 || m_set.hdr) // the last two always have short lines
            count -= 2;
    } else if (gige)
        count = IsEightBitMode(m_link.colorMode) ? 5 : 3;
    else if (m_link.board.IsUsb2() || m_link.board.IsUsb3())
        count = 22;
    if (m_link.IsDirectColorMode(m_link.colorMode))
        count = std::min<size_t>(count, m_set.wideClocks ? 18 : 11);

    const auto first = std::ranges::find(kClocks, lowest);
    std::vector<uint32_t> clocks(first, first + count);
    if (m_set.calibrating)
        std::erase(clocks, kUncalibratedClock);
    return clocks;
}

PixelClockRecord CCameraOnSemiPythonSmall::RecordOf(uint32_t clock) const
{
    const bool shortLines = clock > (m_overclocks ? kHighestOverclock : kHighestRegularClock);
    const uint32_t lanes = clock >= 80 ? 4 : clock >= 40 ? 2 : 1;
    const uint32_t lvdsClock = !shortLines ? clock * 5 / lanes : m_overclocks ? 400 : 360;
    PixelClockRecord record = RegularRecord(clock, lanes, lvdsClock);
    record.topOfRange = shortLines;
    return record;
}

std::span<const ShortLineRow> CCameraOnSemiPythonSmall::ShortLineRows() const
{
    if (!m_offersExtendedRange)
        return {};
    return m_overclocks ? kOverclockedShortLines : m_model.shortLines;
}

uint32_t CCameraOnSemiPythonSmall::GetFpnDataSetIndex() const
{
    return std::ranges::lower_bound(kClocks, m_set.pixelClock) - kClocks;
}

// ---- Times

uint32_t CCameraOnSemiPythonSmall::LineLength(bool shortLines) const
{
    return 2 * Kernels(ColumnsRead()) + (shortLines ? 4 : 78);
}

void CCameraOnSemiPythonSmall::AdjustForKnees(Timing& timing) const
{
    timing.opening = 160 * timing.period;
    timing.closing = 800 * timing.period;
}

double CCameraOnSemiPythonSmall::FrameOverlap(const Timing& timing) const
{
    return (double(m_model.width - ColumnsRead()) / m_model.width + 1.175) * timing.line;
}

std::array<uint32_t, 2> CCameraOnSemiPythonSmall::LinesAfterKnees(uint32_t first, uint32_t second) const
{
    first = std::max(first, 7u);
    return {first, std::clamp(second, 2u, first - 1)};
}

// ---- Test images

void CCameraOnSemiPythonSmall::WriteCalibrationDelay()
{
    const auto delays = m_set.testValue == 1 ? std::span<const ReadoutDelay>(kFirstDelays) : kSecondDelays;
    WriteField(reg::CalibrationStep, bits::DelayField, GetReadoutDelayForClock(delays, m_set.pixelClock));
}

void CCameraOnSemiPythonSmall::ShowTestImage()
{
    static constexpr uint32_t kSteps[]{0, 0x144, 0x288, 0x3FF};
    constexpr uint32_t kUsualReadout = 0x28, kVoltageReadout = 0x4A;
    if (m_set.testImage == kCalibrationImage) {
        WriteField(reg::ReadoutPointer, bits::PointerField,
                   m_set.testValue == 0 ? kBlackReadout : kVoltageReadout);
        if (m_set.testValue != 0)
            WriteCalibrationDelay();
    } else if (!m_set.hdr)
        WriteField(reg::ReadoutPointer, bits::PointerField, kUsualReadout);
    WhileStopped([&] { WriteTestPattern(kSteps); });
}

// ---- The 480

void CCameraOnSemiPython480::UploadSensorRegisters()
{
    Write(reg::ChipConfiguration, m_color);
    Write(reg::ClockGenerator, 0x2000);
    StartLogicClock();
    for (const auto& [address, value] : m_model.tables.start)
        WriteDirect(address, value);
    UploadProgramAndLinkCodes();
    WriteDirect(reg::Bias, 0xA91F);
    SelectLineOverhead();
}

// Its addresses count four columns or rows.
void CCameraOnSemiPython480::WriteWindow(uint32_t index, const Area& window)
{
    const auto band = [unit = 2 * m_model.kernel](uint32_t start, uint32_t size) {
        return (start + size - 1) / unit << 8 | start / unit;
    };
    Write(reg::Windows + 2 * index, band(window.x, window.width));
    Write(reg::Windows + 2 * index + 1, band(window.y, window.height));
}

std::vector<uint32_t> CCameraOnSemiPython480::OfferedClocks() const
{
    const bool isFast = m_link.board.IsGigE() || (m_link.board.IsUsb3() && m_link.board.extended);
    const bool isSlow = m_link.board.IsUsb2() || m_link.board.IsUsb3();
    const uint32_t highest = m_set.wideClocks ? 80 : isFast ? 70 : isSlow ? kLowestClock480 : 0;
    std::vector<uint32_t> clocks;
    for (uint32_t clock = kLowestClock480; clock <= highest; clock += 2)
        clocks.push_back(clock);
    return clocks;
}

uint32_t CCameraOnSemiPython480::GetFpnDataSetIndex() const
{
    return (m_set.pixelClock - kLowestClock480) / 2;
}

void CCameraOnSemiPython480::ShowTestImage()
{
    constexpr uint32_t kUsualReadout = 0x3B2A, kVoltageReadout = 0x3366;
    constexpr uint32_t kUsualOverhead = 4, kVoltageOverhead = 20000;
    if (m_set.testImage != kCalibrationImage) {
        WriteFieldDirect(reg::Sequencer, bits::LongLineOverhead, 0);
        WriteDirect(reg::LineOverhead, kUsualOverhead);
        WriteDirect(reg::ReadoutPointer, kUsualReadout);
    } else if (m_set.testValue == 0)
        WriteField(reg::ReadoutPointer, bits::PointerField, kBlackReadout);
    else {
        WriteDirect(reg::ReadoutPointer, kVoltageReadout);
        WriteCalibrationDelay();
        WriteFieldDirect(reg::Sequencer, bits::LongLineOverhead, bits::LongLineOverhead);
        WriteDirect(reg::LineOverhead, kVoltageOverhead);
    }
    Write(reg::TestControl, ShowsTestPattern() ? TestLevel() << 4 | bits::TestPatternOn : 0);
}

}
