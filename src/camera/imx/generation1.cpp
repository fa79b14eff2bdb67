/*
 * Programs the sensors of one design: start values, windows, trigger, test patterns and long
 * exposure. Windows, lanes and modes are written at the call, whereas the values of a frame wait
 * in m_pending until SendFrameRegisters writes them, between the start and the flush of a batch.
 * SetLongExposureMode prepares two line numbers that go out with them, so it has to run before
 * that send. Some clocks, flash times and limits depend on the board behind the sensor.
 */
#include "camera/imx/generation1.h"

#include "base/board_types.h"
#include "camera/feature_bits.h"
#include "camera/truncate.h"

#include <algorithm>

namespace camera::imx {

namespace {

constexpr uint16_t kTriggerControl = 0x213;
constexpr uint16_t kMonoControl = 0x21D;
constexpr uint16_t kDivider = 0x221;
constexpr uint16_t kLongExposure = 0x22A;
constexpr uint16_t kLongExposureLines = 0x244; // two numbers of 3 bytes
constexpr uint16_t kLongExposureDrive = 0x25C;
constexpr uint16_t kShutterLine = 0x29A;
constexpr uint16_t kReadoutDrive = 0x2A0;
constexpr uint16_t kWindows = 0x300; // each: what is on, then the words x, y, width, height
// One byte for what is on and four words of two bytes; window 3 therefore begins at 0x300 + 27 =
// 0x31B.
constexpr uint16_t kWindowRegisters = 9;
constexpr uint16_t kBlackLevel = 0x458;

constexpr uint16_t kWindowX[]{kWindows + 1, kWindows + 2};
constexpr uint16_t kWindowY[]{kWindows + 3, kWindows + 4};

constexpr uint8_t kSlowFlashBoard = board::kGigEKG; // a board type

}

constexpr Wiring CCameraSonyImx_GS_Gen1::kWiring{
    .lineLength = 0x21A,
    .frameLength = 0x217,
    .sequencer = {kExposureWords, kGainRegisters, kWindowX, kWindowY},
    .pixelSize = 586,
    .minWidth = 96,
    .stepX = 8,
    .windows = 4,
    .minWindowWidth = 8,
    .minWindowHeight = 8,
    .longExposureGain = 1.2,
    .exposureOffset = kExposureOffset,
    .linkSettleTime = 10,
};

CCameraSonyImx_GS_Gen1::CCameraSonyImx_GS_Gen1(uint16_t sensorId, CDriverBase& device,
                                               const CCamera* previous)
    : CCameraSonyImx_GS(sensorId, device, kWiring, kFourfoldColorGain, previous)
{
}

int CCameraSonyImx_GS_Gen1::InitSensor(uint32_t keep)
{
    return Guarded([&] { StartSensor(keep); });
}

void CCameraSonyImx_GS_Gen1::ProgramStart(bool keep)
{
    WriteWord(0x292, 0x10, 0x0F);
    WriteWord(0x294, 0x10, 0x0F);
    SetBitModeChecked(m_set.bitMode);
    SetPixelClock(Ask(&CCamera::GetDefaultPixelClock));
    SetFrameRateInternal(m_model.defaultRate.fast); // the same on every board
    if (!keep)
        m_set.blackLevel = m_wiring.defaultBlackLevel;
    WriteMasked(0x215, 0, 0x0F);
    WriteMasked(0x21F, 0, 0x01);
    SetBits(kMonoControl, 0x01, !m_color);
    WriteStartRegisters();
}

int CCameraSonyImx_GS_Gen1::GetDefaultPixelClock(uint32_t* clock)
{
    const BoardClocks& clocks = m_model.defaultClock;
    // Both properties are needed for the fast clock, and they are tested before GigE, so a GigE
    // board that has them gets it too.
    if (m_link.board.blockStatus && m_link.board.extended)
        return Give(clock, clocks.fast);
    return Give(clock, m_link.board.IsGigE() ? clocks.gige : clocks.slow);
}

int CCameraSonyImx_GS_Gen1::GetAoiHeightMin(uint32_t* value)
{
    // Merged color images need four rows even in raw mode, where CCameraSonyImx would settle for
    // two.
    if (m_color && m_set.merge.IsOn())
        return Give(value, 4);
    return CCameraSonyImx_GS::GetAoiHeightMin(value);
}

// From the start of a frame to the start of its exposure.
int CCameraSonyImx_GS_Gen1::GetFlashOffset(uint32_t* offset, const Now&)
{
    *offset = m_set.triggered ? ToU32(2.75 * GetLineTimeUs()) : GetFreeRunFlashOffset();
    // In microseconds. Triggered, with 12 bits, a clock of 40 and a line time of 10 us, the offset
    // of 27 would be corrected by 30; the smaller of the two is taken off, so that it stops at 0
    // instead of wrapping.
    if (m_link.board.Is(kSlowFlashBoard)) {
        const uint32_t slow = m_set.bitMode == kTwelveBits ? 25 : 30;
        const uint32_t middle = m_set.bitMode == kTwelveBits ? 49 : 59;
        uint32_t correction = m_set.triggered ? 35 : 30;
        if (m_set.pixelClock <= slow)
            correction = m_set.triggered ? 20 : 0;
        else if (m_set.pixelClock <= middle)
            correction = m_set.triggered ? 30 : 20;
        *offset -= std::min(*offset, correction);
    }
    return kSuccess;
}

int CCameraSonyImx_GS_Gen1::GetGlobalFlash(uint32_t* delay, uint32_t* duration, const Now& now)
{
    const int result = CCameraSonyImx_GS::GetGlobalFlash(delay, duration, now);
    if (m_link.board.Is(kSlowFlashBoard))
        *duration += 40;
    return result;
}

uint32_t CCameraSonyImx_GS_Gen1::GetFeatureMask() const
{
    const bool highClocks = m_link.board.highPixelClocks || m_link.board.IsGigE();
    const uint32_t always =
        feature::Merge | feature::BlackReference | feature::BitDepth | feature::LevelTrigger;
    return highClocks ? always | feature::WideClock : always;
}

void CCameraSonyImx_GS_Gen1::ApplyPixelClockRegisters(const TimingEntry& entry)
{
    static constexpr LaneCodes kLanes[]{{2, 0x20, 0x40}, {4, 0x10, 0x30}, {8, 0x00, 0x10}};
    WriteLanes(kLanes, entry.lanes, 0x70);
    // The field has two bits and holds half the divider: 2 and 4 go out as 1 and 2.
    WriteMasked(kDivider, entry.divider / 2, 0x03);
}

uint32_t CCameraSonyImx_GS_Gen1::GetFrameBlankingLines() const
{
    const TimingMap& map = GetTimingMap();
    const auto entry = std::ranges::find(map, m_set.pixelClock, &TimingEntry::clock);
    // The end must be tested first, since a clock that isn't in the map has no entry to read; it
    // gets 38.
    return entry != map.end() && entry->wideOnly && !m_set.merge.IsOn() ? 57 : 38;
}

void CCameraSonyImx_GS_Gen1::SetSensorAoiWindow(const Area& window, uint32_t index, bool enable)
{
    // The index has to stay below the four windows of the wiring. Switching off clears only the
    // two enabling bits; position and size stay in the registers.
    const uint32_t address = kWindows + kWindowRegisters * index;
    WriteMasked(address, enable ? BandsOf(window) : 0, 0x03);
    if (enable)
        WriteWindow(address + 1, window);
}

void CCameraSonyImx_GS_Gen1::SetAoiWindow(const Area& window)
{
    SetSensorAoiWindow(window, 0, true);
    ClearFpgaCrop();
}

void CCameraSonyImx_GS_Gen1::SetTriggerModeRegister(bool on)
{
    WriteTrigger(kTriggerControl, on);
}

void CCameraSonyImx_GS_Gen1::SetSensorTestPattern(const TestPattern& pattern)
{
    static constexpr PatternRegisters kAt{.control = 0x43D,
                                          .value1 = 0x447,
                                          .value2 = 0x449,
                                          .column = 0x43E,
                                          .row = 0x440,
                                          .columnMask = 0x0F};
    WriteTestPattern(kAt, pattern);
}

void CCameraSonyImx_GS_Gen1::SendFrameRegisters()
{
    WriteTimerWords();
    // One write of four bytes: analog gain 0x12 and digital gain 3 make 0x00030012. The analog
    // gain must fit into 16 bits, or it runs into the digital one.
    WriteAtOnce(kGains, m_pending.analogGain | m_pending.digitalGain << 16, 4);
    WriteAtOnce(kBlackLevel, m_pending.blackLevel, 2);
    if (!m_set.triggered)
        WriteAtOnce(kShutterLine, m_pending.shutterLine, 3);
    if (m_longExposureLines) {
        WriteAtOnce(kLongExposureLines, m_longExposureLines->end, 3);
        WriteAtOnce(kLongExposureLines + 3, m_longExposureLines->frame, 3);
    }
}

int CCameraSonyImx_GS_Gen1::SetLongExposureMode(bool on)
{
    constexpr uint32_t kLead = 18; // lines
    return Apply([&] {
        // Takes effect only at clocks marked wideOnly; at others the call switches the mode off,
        // as if on were false.
        const bool active = on && GetTiming(m_set.pixelClock).wideOnly;
        SetBits(kLongExposure, 0x01, active);
        WriteMasked(kReadoutDrive, active ? 6 : 4, 0x0F);
        Write(kLongExposureDrive, active ? 0xFF : 0);
        // Emptied first, so that no line numbers are sent while the mode is off. When active
        // without merging, an area of 1000 rows gives 57 + 1000 - 18 = 1039 and a frame of 5000
        // lines gives 4982, so the frame length must be pending already and longer than 18 lines.
        m_longExposureLines.reset();
        if (active)
            m_longExposureLines = {GetFrameBlankingLines() + m_set.aoi.height - kLead,
                                   m_pending.frameLines - kLead};
    });
}

}
