/*
 * Turns the camera's settings into register writes for one family of sensors and keeps out
 * combinations of settings that it can't run together. Shared state lives in m_set (what the user
 * chose) and m_pending (values waiting to be sent). Overridden methods do the part that depends on
 * the register layout and leave the rest to the base class. Initialization runs the base class
 * first and then compares the sensor's identity with the model. Window, trigger and clock settings
 * are written at once, while frame length, shutter line, gains and black level wait in m_pending
 * for SendFrameRegisters.
 */
#include "camera/imx/generation2.h"

#include "camera/feature_bits.h"
#include "camera/truncate.h"

namespace camera::imx {

namespace {

constexpr uint16_t kTriggerControl = 0x20B;
constexpr uint16_t kReadoutMode = 0x20D;
constexpr uint16_t kDivider = 0x21B;
constexpr uint16_t kLongExposure = 0x224;
constexpr uint16_t kShutterLine = 0x28D;
constexpr uint16_t kReadoutDrive = 0x29C;
constexpr uint16_t kIdentification = 0x348; // two registers
constexpr uint16_t kBlackLevel = 0x454;
constexpr uint16_t kOutputWidth = 0x474;
constexpr uint16_t kWindowsOn = 0x500; // two bits for each
constexpr uint16_t kWindows = 0x510;   // each: the words x, y, width, height
constexpr uint16_t kWindowRegisters = 8;
constexpr uint16_t kLongExposureDrive = 0x12B3;
constexpr uint16_t kLastLines[]{0x12B5, 0x12BA}; // words, of a frame's readout

constexpr uint16_t kWindowX[]{kWindows, kWindows + 1};
constexpr uint16_t kWindowY[]{kWindows + 2, kWindows + 3};

enum ReadoutBit : uint8_t
{
    SkipRows = 0x01,
    BinRows = 0x02,
    SkipColumns = 0x10,
    BinColumns = 0x20,
};

constexpr uint32_t kTwoRows = 0x1, kTwoColumns = 0x2; // modes of binning and subsampling

constexpr GainCurve kColorGain{{0, 1}, {100, 5}};

}

// SetAoiWindow has the board cut off offsetX columns, and MakeTestPattern moves a test column by
// the same number, so both follow a change here.
constexpr Wiring CCameraSonyImx_GS_Gen2::kWiring{
    .lineLength = 0x214,
    .frameLength = 0x210,
    .mirror = 0x20E,
    .sequencer = {kExposureWords, kGainRegisters, kWindowX, kWindowY},
    .pixelSize = 345,
    .minWidth = 256,
    .windows = 8,
    .minWindowWidth = 8,
    .minWindowHeight = 2,
    .offsetX = 4,
    .pauseLines = 25,
    .longExposureGain = 1.24, // though GetSourceGains tells another default for it
    .exposureOffset = kExposureOffset,
    .linkSettleTime = 10,
};

CCameraSonyImx_GS_Gen2::CCameraSonyImx_GS_Gen2(uint16_t sensorId, CDriverBase& device,
                                               const CCamera* previous)
    : CCameraSonyImx_GS(sensorId, device, kWiring, kColorGain, previous)
{
}

int CCameraSonyImx_GS_Gen2::InitSensor(uint32_t keep)
{
    return Guarded([&] {
        Check(CCameraSonyImx_GS::InitSensor(keep));
        VerifySensorId();
    });
}

// Of the 16 bits the highest says mono, the next nine are Sony's number.
void CCameraSonyImx_GS_Gen2::VerifySensorId()
{
    uint32_t low = 0;
    uint32_t high = 0;
    Check(m_registers.Read(kIdentification, &low));
    Check(m_registers.Read(kIdentification + 1, &high));
    // The number lies across both registers: for 287 the low seven bits of the high one hold 71
    // and the top two bits of the low one hold 3, as 71 * 4 + 3 = 287.
    const uint32_t number = (high & 0x7F) << 2 | low >> 6;
    const bool mono = high & 0x80;
    const bool plain = (low & 0x3F) == 0;
    // The mono bit has to be the opposite of m_color. The six lowest bits matter just for models
    // with plainIdentification, where they must be zero.
    Require(number == m_model.number && mono != m_color && (plain || !m_model.plainIdentification),
            kSensorInitFailed);
}

uint32_t CCameraSonyImx_GS_Gen2::GetFeatureMask() const
{
    uint32_t mask = feature::SourceGain | feature::BlackReference;
    if (m_timingMaps.tenBits.count != 0)
        mask |= feature::BitDepth;
    // These models lose both LevelTrigger and Merge on a compact board; slow USB further down
    // costs Merge alone.
    if (m_model.onCompactBoards && m_link.board.Is(kBoardLevelCamera))
        return mask;
    const bool slowUsb = m_link.board.IsUsb3() && !m_link.board.extended;
    return mask | feature::LevelTrigger | (slowUsb ? 0u : feature::Merge);
}

int CCameraSonyImx_GS_Gen2::DeviceFeature(uint32_t command, void* data, uint32_t size)
{
    return Guarded([&] {
        // The exclusions are checked before the base class acts, so a refused command leaves the
        // settings as they were.
        Require(!RefusesNow(command, {data, size}), kNotSupported);
        Check(CCameraSonyImx_GS::DeviceFeature(command, data, size));
    });
}

// Settings that exclude one another.
bool CCameraSonyImx_GS_Gen2::RefusesNow(uint32_t command, const CommandBuffer& buffer) const
{
    // The buffer's value isn't looked at, so switching the reference off is refused too while
    // several areas or line scan are on.
    if (command == VY_DEVICE_FEATURE_SET_BLACK_REFERENCE)
        return m_model.blackReferenceAlone && (m_set.severalAreas || m_set.merge.IsOn());
    if (command != VY_DEVICE_FEATURE_SET_MERGE)
        return false;
    const bool on = buffer.In() != LineScan::kOff;
    // With the black reference on, line scan can't be switched on, and model 287 refuses even the
    // command that switches it off.
    if (m_model.blackReferenceAlone && m_set.blackReference)
        return on || m_model.number == 287;
    return on && m_set.mirror != 0 && !m_model.lineScanEndsMirror;
}

// ---- Readout

int CCameraSonyImx_GS_Gen2::GetAoiWidthInc(uint32_t* value)
{
    if (m_model.number == 273 && IsOnCompactBoard())
        return Give(value, 8);
    return CCameraSonyImx_GS::GetAoiWidthInc(value);
}

int CCameraSonyImx_GS_Gen2::GetSupportedSubsampling(uint32_t* modes)
{
    const bool columnsToo = m_model.subsampling != 0 && IsOnCompactBoard();
    return Give(modes, m_model.subsampling | (columnsToo ? kTwoColumns : 0));
}

int CCameraSonyImx_GS_Gen2::SetSubsampling(uint32_t mode)
{
    constexpr uint32_t kSkippedRowModes = 0x1501;
    // One bit stands for skipped rows, whichever mode of the mask asks for it. Mode 0x3 gives
    // 0x11, rows and columns.
    const uint32_t bits = (mode & kSkippedRowModes ? SkipRows : 0) | (mode & kTwoColumns ? SkipColumns : 0);
    const int result = m_registers.WriteMasked(kReadoutMode, bits, SkipRows | SkipColumns);
    // The base class learns of the mode after the register has taken it, so a failed write leaves
    // the stored setting alone.
    return result == kSuccess ? CCameraSonyImx_GS::SetSubsampling(mode) : result;
}

// The area counts binned pixels.
void CCameraSonyImx_GS_Gen2::ApplyBinning(uint32_t mode)
{
    // Color cameras support no binning, so here their mode becomes 0 and both bits are cleared.
    mode &= Ask(&CCamera::GetSupportedBinning);
    SetBits(kReadoutMode, BinRows, mode & kTwoRows);
    SetBits(kReadoutMode, BinColumns, mode & kTwoColumns);

    // The size changes only when binning does: a height of 1000 becomes 500 when it goes on and
    // 1000 again when it goes off, and applying the same mode twice leaves it alone.
    const auto change = [](uint32_t& binning, uint32_t wanted, uint32_t& size) {
        if (binning != wanted)
            size = wanted ? size / 2 : size * 2;
        binning = wanted;
    };
    change(m_set.binningV, mode & kTwoRows, m_set.aoi.height);
    change(m_set.binningH, mode & kTwoColumns, m_set.aoi.width);
}

// A board that bins colors, or a compact one, can't follow when their order changes; the library mirrors
// then.
bool CCameraSonyImx_GS_Gen2::IsMirrorX()
{
    return !m_color || !(m_link.boardBinning & kTwoColumns || IsOnCompactBoard());
}

void CCameraSonyImx_GS_Gen2::SetReadoutMirror()
{
    CCameraSonyImx_GS::SetReadoutMirror();
    ChangeCaptureWord(kMirroredColumnsBit, m_set.mirror & VY_MIRROR_LEFT_RIGHT);
}

void CCameraSonyImx_GS_Gen2::SetSensorAoiWindow(const Area& window, uint32_t index, bool enable)
{
    // The window counts pixels after binning or skipping, the output width counts columns before
    // it: 640 pixels become 1280 columns, times the model's factor. Binning and skipping together
    // still count as 2.
    if (enable && m_model.outputWidthFactor != 0) {
        const uint32_t columnsPerPixel = m_set.binningH || m_set.subsamplingH ? 2 : 1;
        WriteWord(kOutputWidth, window.width * columnsPerPixel * m_model.outputWidthFactor);
    }
    // Four windows share a register. Window 5 has bits 2 and 3 of 0x501, and its words start at
    // 0x510 + 8 * 5 = 0x538. Switching a window off clears its two bits and leaves the words as
    // they are.
    const uint32_t shift = 2 * (index % 4);
    WriteMasked(kWindowsOn + index / 4, (enable ? BandsOf(window) : 0) << shift, 0x03 << shift);
    if (enable)
        WriteWindow(kWindows + kWindowRegisters * index, window);
}

// The sensor reads a margin that the board cuts off. That also keeps the order of the colors in a mirrored
// image.
void CCameraSonyImx_GS_Gen2::SetAoiWindow(const Area& window)
{
    // There is no margin and no crop here: the sensor reads exactly the window.
    if (m_link.board.isCompact)
        return SetSensorAoiWindow(window, 0, true);
    const uint32_t margin = m_set.subsamplingH ? 16 : 8;
    SetSensorAoiWindow({window.x, window.y, window.width + margin, window.height + 2}, 0, true);
    // Read from below, an even number of rows starts with the other row of the color pattern.
    // Dropping one of the two extra rows puts the order right.
    const uint32_t firstRow = m_color && m_set.mirror & VY_MIRROR_UP_DOWN ? 1 : 0;
    SetFpgaCrop(m_wiring.offsetX, m_set.aoi.width, firstRow, window.height);
}

// ---- Timing

void CCameraSonyImx_GS_Gen2::ApplyPixelClockRegisters(const TimingEntry& entry)
{
    WriteLanes(m_model.lanes, entry.lanes, 0xF0);
    // The register takes half the divider, so 4 is written as 2 and 1 as 0.
    WriteMasked(kDivider, entry.divider / 2, 0x03);
}

uint32_t CCameraSonyImx_GS_Gen2::GetFrameBlankingLines() const
{
    const Blanking& lines = m_model.blanking;
    // Line scan goes before several areas when both are set.
    return m_set.merge.IsOn() ? lines.lineScan : m_set.severalAreas ? lines.severalAreas : lines.oneArea;
}

void CCameraSonyImx_GS_Gen2::SetTriggerModeRegister(bool on)
{
    WriteTrigger(kTriggerControl, on);
}

void CCameraSonyImx_GS_Gen2::SendFrameRegisters()
{
    // Setters such as ApplyGainFactors and SetExposureLines just fill m_pending; here their values
    // reach the sensor together.
    WriteTimerWords();
    WriteDirect(kShutterLine, m_pending.shutterLine & kLongestFrame, 3);
    WriteDirect(kGains, m_pending.analogGain, 2);
    WriteDirect(kGains + 2, m_pending.digitalGain, 2);
    WriteDirect(kBlackLevel, m_pending.blackLevel, 2);
}

int CCameraSonyImx_GS_Gen2::SetLongExposureMode(bool on)
{
    return Apply([&] {
        // With 1000 rows and 40 blanking lines the last line is 1039, so a frame needs at least
        // 1040 lines before the mode can go on. Switching it off has no such condition.
        const uint32_t last = m_set.aoi.height - 1 + GetFrameBlankingLines();
        Require(!on || m_pending.frameLines > last, kFailure);
        const auto program = [&] {
            SetBits(kLongExposure, 0x01, on);
            Write(kReadoutDrive, on ? 44 : 4);
            Write(kLongExposureDrive, on ? 0xFF : 0);
            for (const uint16_t address : kLastLines)
                if (on)
                    WriteWord(address, last, 0x0F);
        };
        // If the mode stays as it is, the registers are written again without standby, which
        // brings the last line up to date after a change of height. A real switch needs standby,
        // and the flag follows once that is done.
        if (on == m_isLongExposureMode)
            return program();
        WhileInStandby(program);
        m_isLongExposureMode = on;
    });
}

// From the start of a frame to the start of its exposure.
int CCameraSonyImx_GS_Gen2::GetFlashOffset(uint32_t* offset, const Now&)
{
    // At 10 microseconds a line, a triggered frame gives 30, and the boards named below add 86 to
    // the free-running offset.
    const double line = GetLineTimeUs();
    if (m_set.triggered)
        return Give(offset, ToU32(3 * line));
    return Give(offset,
                GetFreeRunFlashOffset() + (m_link.board.IsNewGigEKAOrKG() ? ToU32(8.6146 * line) : 0));
}

// ---- Levels

int CCameraSonyImx_GS_Gen2::SetHardwareGain(uint32_t* master, uint32_t* red, uint32_t* green, uint32_t* blue,
                                            uint32_t clock)
{
    if (m_color)
        return CCameraSonyImx_GS::SetHardwareGain(master, red, green, blue, clock);
    // Without color the three gains are replaced by kKeep. They are variables because the base
    // class takes pointers, and the caller's own values stay untouched.
    uint32_t ignored[]{kKeep, kKeep, kKeep};
    return CCameraSonyImx_GS::SetHardwareGain(master, &ignored[0], &ignored[1], &ignored[2], clock);
}

void CCameraSonyImx_GS_Gen2::SetSensorTestPattern(const TestPattern& pattern)
{
    static constexpr PatternRegisters kAt{.control = 0x438,
                                          .value1 = 0x444,
                                          .value2 = 0x446,
                                          .column = 0x439,
                                          .row = 0x43C,
                                          .columnMask = 0x1F};
    WriteTestPattern(kAt, pattern);
}

}
