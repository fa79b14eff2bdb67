#include "camera/imx/generation1.h"

#include "camera/feature_bits.h"
#include "camera/formats.h"
#include "camera/table_checksum.h"
#include "camera/truncate.h"
#include "link/features/request_manager.h"
#include "link/recording.h"
#include "platform/system.h"

#include <algorithm>
#include <string>

namespace camera::imx {

namespace {

constexpr RegisterValue kStartRegisters[]{
    {0x228, 48},  {0x27E, 8},   {0x2A0, 164}, {0x2A5, 8},   {0x2BE, 69}, {0x2C2, 10},
    {0x2D7, 0},   {0x400, 0},   {0x425, 52},  {0x426, 243}, {0x567, 4},  {0x56C, 5},
    {0x573, 12},  {0x58F, 124}, {0x7B7, 4},   {0x7C5, 133}, {0x7D5, 90}, {0x825, 16},
    {0x82B, 224}, {0x82C, 10},  {0x830, 175}, {0x831, 16},
};
static_assert(Checksum(kStartRegisters, &RegisterValue::address, &RegisterValue::value) == 0x2A847ED4);

constexpr RegisterValue kRegistersAt10Bits[]{
    {0x214, 0}, {0x21C, 0},  {0x2BC, 48}, {0x2BF, 64}, {0x2C0, 1},  {0x2C6, 1},
    {0x2D2, 5}, {0x412, 64}, {0x413, 64}, {0x41A, 15}, {0x568, 34}, {0x575, 11},
};

constexpr RegisterValue kRegistersAt12Bits[]{
    {0x214, 1},  {0x21C, 1},  {0x2BC, 16}, {0x2BF, 32}, {0x2C0, 2},  {0x2C6, 3},
    {0x2D2, 15}, {0x412, 32}, {0x413, 32}, {0x41A, 8},  {0x568, 17}, {0x575, 15},
};

constexpr uint32_t kTriggerControl = 0x213;
constexpr uint32_t kWindows = 0x300; // 9 registers each
constexpr uint32_t kGains = 0x402;
constexpr uint32_t kBlackLevel = 0x458;
constexpr uint32_t kShutterLine = 0x29A;

// Words of the camera's timer.
constexpr uint8_t kFrameWord = 0;
constexpr uint8_t kExposureWord = 2;
constexpr uint8_t kStartWord = 3;

constexpr uint32_t kFirstShutterLine = 10;
constexpr uint32_t kFirstTimerLine = 13;
constexpr uint32_t kDefaultBlackLevel = 4;
constexpr uint32_t kColorSensorKind = 261;
constexpr uint32_t kDefaultRed = 34, kDefaultBlue = 51;

constexpr ColorMatrix kColorMatrix{
    1.1678965510902315,   -0.208577465788093,  0.040680914697861455, -0.20812637566276104, 1.2610446960328732,
    -0.05291832037011201, 0.08338820494605895, -0.8080801383426756,  1.7246919333966166,
};

constexpr uint32_t kHalf = 3, kQuarter = 12; // subsampling both ways
constexpr struct
{
    uint32_t id;
    int32_t x, y;
    uint32_t subsampling;
} kFormats[]{
    {ImageFormatRecord::kMaximum, 0, 0, 0},
    {35, 8, 8, 0},
    {6, 8, 68, 0},
    {20, 168, 8, 0},
    {25, 328, 96, 0},
    {8, 328, 128, 0},
    {9, 328, 248, 0},
    {28, 456, 96, 0},
    {27, 456, 224, 0},
    {29, 84, 4, kHalf},
    {13, 164, 64, kHalf},
    {18, 82, 32, kQuarter},
};

}

CCameraSonyImx_GS_Gen1::CCameraSonyImx_GS_Gen1(uint16_t sensorId, CDriverBase& device,
                                               const CCamera* previous)
    : CCameraSonyImx_GS(sensorId, device, previous)
{
    m_minShutterLine = kFirstShutterLine;
    m_posXInc = 8;
    FillImageFormatList();
    CreateSequencer();
}

void CCameraSonyImx_GS_Gen1::FillImageFormatList()
{
    const int32_t stepX = Ask(&CCamera::GetAoiPosXInc);
    const int32_t stepY = Ask(&CCamera::GetAoiPosYInc);
    int32_t position = 0;
    for (const auto& [id, x, y, subsampling] : kFormats)
        m_formats->AddFormat({
            .id = id,
            .x = x / stepX * stepX,
            .y = y / stepY * stepY,
            .modeA = 0x333,
            .modeB = 0,
            .modeC = subsampling,
            .factor = 0,
            .position = position++,
        });
    m_formats->SetMaxFormatSize(m_model.width, m_model.height);
    m_formats->SetMaxFormatCaption(std::to_string(m_model.width) + " x " + std::to_string(m_model.height) +
                                   " (Maximum)");
}

// Tells which registers the camera's own sequencer has to change for a feature.
void CCameraSonyImx_GS_Gen1::CreateSequencer()
{
    using namespace camera::sequencer;
    m_sequencer = std::make_shared<Sequencer>();
    m_requestManager->GetSequencerObserver().Attach(m_sequencer);
    m_device.driver.GetSequencerObserver().AttachWithMask(m_sequencer, SequencerObserver::Features);

    const auto declare = [&](Feature feature, std::initializer_list<uint32_t> registers) -> RegisterStore& {
        RegisterStore& store = m_sequencer->AddFeature(feature);
        for (uint32_t address : registers)
            m_sequencer->AddRegister(store, RegisterKind::Command, address);
        return store;
    };
    declare(Flash, {});
    declare(Exposure, {kFrameWord, kExposureWord, kStartWord});
    RegisterStore& gain = declare(Gain, {kGains, kGains + 1, kGains + 2, kGains + 3});
    if (m_queue.HasCapabilities(kBoardAppliesGains))
        m_sequencer->AddRegister(gain, RegisterKind::Feature, 2);
    declare(AoiOffsetX, {kWindows + 1, kWindows + 2});
    declare(AoiOffsetY, {kWindows + 3, kWindows + 4});
}

int CCameraSonyImx_GS_Gen1::InitSensor(uint32_t keep)
{
    return Guarded([&] {
        m_set.bitMode = m_set.wantedBitMode = 2;
        UpdatePixelClockList();
        StopDataInterface();
        PowerCycle();

        EnterStandby();
        for (uint32_t address : {0x292, 0x294}) {
            Write(address, 0x10);
            WriteMasked(address + 1, 0, 0x0F);
        }
        SetBitModeChecked(m_set.bitMode);
        SetPixelClock(Ask(&CCamera::GetDefaultPixelClock));
        SetFrameRateInternal(m_model.frameRate);
        if (!keep)
            m_set.blackLevel = kDefaultBlackLevel;
        UpdateBlackLevel();
        WriteMasked(0x215, 0, 0x0F);
        WriteMasked(0x21F, 0, 0x01);
        SetBits(0x21D, 0x01, !m_color);
        WriteAll(kStartRegisters);
        RunUpdateList(Change::All);

        LeaveStandby();
        Check(m_queue.SetIoModeNibble(1));
    });
}

int CCameraSonyImx_GS_Gen1::GetAoiWidthMin(uint32_t* value)
{
    const uint32_t width = ToU32(96.0 / ModeFactor(m_set.subsamplingH) + 0.5);
    return Give(value, std::max(16u, (width + 3) / 4 * 4));
}

int CCameraSonyImx_GS_Gen1::GetAoiHeightMin(uint32_t* value)
{
    if (m_color && m_set.merge.mode != 0)
        return Give(value, 4);
    return CCameraSonyImx_GS::GetAoiHeightMin(value);
}

// The smallest of several areas.
int CCameraSonyImx_GS_Gen1::GetAoiPair150(uint32_t* pair)
{
    pair[0] = pair[1] = 8;
    return kSuccess;
}

int CCameraSonyImx_GS_Gen1::GetDefaultGains(uint32_t* master, uint32_t* red, uint32_t* green, uint32_t* blue)
{
    *master = *green = 0;
    *red = m_color ? kDefaultRed : 0;
    *blue = m_color ? kDefaultBlue : 0;
    return kSuccess;
}

int CCameraSonyImx_GS_Gen1::GetBlackLevelMode(uint32_t* automatic, uint32_t* offset)
{
    *automatic = 0;
    return Give(offset, kDefaultBlackLevel);
}

int CCameraSonyImx_GS_Gen1::GetColorCorrectionMatrix(uint32_t* kind, std::array<ColorCorrectionSet, 3>& sets)
{
    const ColorCorrectionSet set{
        .matrix = kColorMatrix,
        .red = m_color ? kDefaultRed : 0,
        .green = 0,
        .blue = m_color ? kDefaultBlue : 0,
    };
    sets[0] = sets[2] = set;
    return Give(kind, m_color ? kColorSensorKind : 0);
}

// From the start of a frame to the start of its exposure.
int CCameraSonyImx_GS_Gen1::GetFlashParams82(uint32_t* offset, const Now&)
{
    constexpr uint32_t kFirstLine = 22;
    const double line = GetLineTimeUs();
    const uint32_t shutterLine = std::max(m_written.shutterLine, kFirstLine) - kFirstLine;
    *offset = ToU32(m_set.triggered ? 2.75 * line : (shutterLine - 0.5) * line);
    if (m_queue.IsBoardType(0x84)) {
        const uint32_t slow = m_set.bitMode == 4 ? 25 : 30;
        const uint32_t middle = m_set.bitMode == 4 ? 49 : 59;
        uint32_t correction = m_set.triggered ? 35 : 30;
        if (m_set.pixelClock <= slow)
            correction = m_set.triggered ? 20 : 0;
        else if (m_set.pixelClock <= middle)
            correction = m_set.triggered ? 30 : 20;
        *offset -= std::min(*offset, correction);
    }
    return kSuccess;
}

int CCameraSonyImx_GS_Gen1::GetFlashDelayRange(uint32_t* delay, uint32_t* duration, const Now&)
{
    *delay = 0;
    return Give(duration, ToU32(m_set.exposure * 1000) + (m_queue.IsBoardType(0x84) ? 40 : 0));
}

std::span<const RegisterValue> CCameraSonyImx_GS_Gen1::GetBitModeRegisters(uint32_t bitMode) const
{
    return bitMode == 2 ? kRegistersAt10Bits : kRegistersAt12Bits;
}

uint32_t CCameraSonyImx_GS_Gen1::GetMaxPixelClock() const
{
    if (m_queue.IsBoardFamily80())
        return 140;
    const bool slowBoard = m_queue.IsBoardFamily40() || (m_queue.IsBoardFamily60() && !m_queue.extended);
    if (slowBoard)
        return m_queue.typeFlag ? 118 : 40;
    return 500;
}

uint32_t CCameraSonyImx_GS_Gen1::GetFeatureMask() const
{
    const bool highClocks = m_queue.typeFlag || m_queue.IsBoardFamily80();
    const uint32_t always =
        feature::Merge | feature::BlackReference | feature::BitDepth | feature::LevelTrigger;
    return highClocks ? always | feature::WideClock : always;
}

void CCameraSonyImx_GS_Gen1::ApplyPixelClockRegisters(const TimingEntry& entry)
{
    CheckInStandby();
    struct Lanes
    {
        uint8_t lanes, output, mode;
    };
    static constexpr Lanes kLanes[]{{2, 0x20, 0x40}, {4, 0x10, 0x30}, {8, 0x00, 0x10}};
    const auto row = std::ranges::find(kLanes, entry.lanes, &Lanes::lanes);
    Check(row != std::end(kLanes) && std::has_single_bit(entry.divider) ? kSuccess : kInvalidParameter);
    WriteMasked(0x205, row->output, 0xF0);
    WriteMasked(0x21C, row->mode, 0x70);
    WriteMasked(0x221, entry.divider / 2, 0x03);
}

uint32_t CCameraSonyImx_GS_Gen1::GetFrameBlankingLines() const
{
    const auto map = GetTimingMap();
    const auto entry = std::ranges::find(map, m_set.pixelClock, &TimingEntry::clock);
    return entry != map.end() && entry->wideOnly && m_set.merge.mode == 0 ? 57 : 38;
}

void CCameraSonyImx_GS_Gen1::SetSensorAoiWindow(const Area& window, uint32_t index, bool enable)
{
    const uint32_t address = kWindows + 9 * index;
    const uint32_t columns = enable && window.width != 0 ? 1 : 0;
    const uint32_t rows = enable && window.height != 0 ? 2 : 0;
    WriteMasked(address, columns | rows, 3);
    if (!enable)
        return;
    WriteWord(address + 1, window.x);
    WriteWord(address + 3, window.y);
    WriteWord(address + 5, window.width);
    WriteWord(address + 7, window.height);
}

void CCameraSonyImx_GS_Gen1::SetAoiWindow(const Area& window)
{
    SetSensorAoiWindow(window, 0, true);
    ClearFpgaCrop();
}

void CCameraSonyImx_GS_Gen1::SetTriggerModeRegister(bool on)
{
    SetBits(kTriggerControl, 1, on);
    m_set.triggered = m_pending.triggered = on;
    if (const uint32_t settle = ToU32(20 * GetLineTimeUs() / 1000); settle != 0)
        platform::SleepMs(settle + 10);
}

void CCameraSonyImx_GS_Gen1::SetSensorTestPattern(TestPattern pattern)
{
    constexpr uint32_t kControl = 0x43D;
    static constexpr uint8_t kCodes[]{0, 0x40, 0x18, 0x38, 0x28, 0x20, 0x08, 0x10};
    const bool known = pattern.pattern < std::size(kCodes);
    m_set.testImageActive = known && pattern.pattern != 0;

    const auto writeValue = [&](uint32_t address, uint32_t value, uint32_t highMask) {
        Write(address, value & 0xFF);
        WriteMasked(address + 1, value >> 8, highMask);
    };
    SetBits(kControl, 1, pattern.on);
    SetBits(kControl, 2, pattern.pattern != 4 && pattern.pattern != 5);
    WriteMasked(kControl, known ? kCodes[pattern.pattern] : 0, 0xF8);
    writeValue(0x447, pattern.value1, 0x1F);
    writeValue(0x449, pattern.value2, 0x1F);
    writeValue(0x43E, pattern.value3, 0x0F);
    writeValue(0x440, pattern.value4, 0x0F);
    m_set.testPattern = pattern;
    m_set.testPattern.bitMode = m_set.bitMode;
}

void CCameraSonyImx_GS_Gen1::WriteShadowRegisters()
{
    const bool live = m_queue.IsRunningOrThrow();
    const bool triggered = IsTimedByTrigger();
    if (!live && triggered)
        WhileInStandby([&] { SendPending(live, triggered); });
    else
        SendPending(live, triggered);
}

void CCameraSonyImx_GS_Gen1::SendPending(bool live, bool triggered)
{
    const bool atOnce = m_inStandby || (m_set.triggered && !triggered && !live);
    const uint8_t mode = atOnce ? 2 : 1; // 1: with the next frame
    Check(m_registers.BeginBatch());
    const int result = Guarded([&] { SendFrameRegisters(triggered); });
    const int flushed = m_registers.FlushBatch(mode);
    Check(result != kSuccess ? result : flushed);

    if (m_debug & Debug::FrameLengthToSensor) {
        WriteWord(0x217, m_pending.frameLines);
        Write(0x219, m_pending.frameLines >> 16);
    }
    m_written = m_pending;
}

void CCameraSonyImx_GS_Gen1::SendFrameRegisters(bool triggered)
{
    // Several bytes in one command, past the register cache.
    const auto write = [&](uint32_t address, std::initializer_list<uint32_t> values) {
        const uint8_t target[]{static_cast<uint8_t>(address >> 8), static_cast<uint8_t>(address)};
        const std::vector<uint8_t> bytes(values.begin(), values.end());
        Check(m_requestManager->Write(target, bytes));
        for (size_t i = 0; i < bytes.size(); ++i)
            Check(m_registers.Invalidate(address + i));
    };
    const auto byte = [](uint32_t value, int index) { return value >> 8 * index & 0xFF; };
    const auto& [analog, digital, black, shutter, frame, trigger] = m_pending;

    Check(m_requestManager->Write24(kFrameWord, frame - 1));
    Check(m_requestManager->Write24(kExposureWord, frame - shutter));
    Check(m_requestManager->Write24(kStartWord, FirstExposedLine(triggered) + 1));
    write(kGains, {byte(analog, 0), byte(analog, 1), byte(digital, 0), byte(digital, 1)});
    write(kBlackLevel, {byte(black, 0), byte(black, 1)});
    if (!m_set.triggered)
        write(kShutterLine, {byte(shutter, 0), byte(shutter, 1), byte(shutter, 2)});
}

uint32_t CCameraSonyImx_GS_Gen1::FirstExposedLine(bool triggered) const
{
    uint32_t line = m_pending.shutterLine;
    if (triggered && m_set.merge.mode == 0) {
        const uint32_t readout = GetFrameBlankingLines() + m_set.aoi.height;
        const uint32_t exposure = m_pending.frameLines - m_pending.shutterLine;
        const uint32_t offset = ToU32(kExposureOffset / (GetLineTimeUs() / 1000) + 1);
        line = std::max(readout - std::min(readout, exposure), offset + 3);
    }
    return std::max(line, kFirstTimerLine);
}

}
