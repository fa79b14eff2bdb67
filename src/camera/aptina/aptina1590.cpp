// What the camera tells of itself, its device features, and the registers for service.
#include "camera/aptina/aptina1590.h"

#include "base/board_types.h"
#include "base/command_buffer.h"
#include "camera/feature_bits.h"
#include "camera/formats.h"
#include "camera/model_name.h"
#include "camera/sensor_table.h"
#include "camera/sequencer_registers.h"
#include "link/features/request_manager.h"
#include "oslib/one_of.h"
#include "platform/registry.h"
#include "platform/system.h"

namespace camera::aptina {

namespace {

constexpr ModelCode kModelCode{"VY160", "VY560"};

constexpr CommandBus BusOf(uint8_t address)
{
    return {.busType = 1,
            .addressBytes = 2,
            .addressBits = 16,
            .dataBytes = 2,
            .dataBits = 16,
            .command = address,
            .clock = 400'000,
            .option = 2};
}

constexpr uint16_t kExposureRegisters[]{reg::ExposureLines};
constexpr uint16_t kGainRegisters[]{
    reg::MasterGain, reg::RedGain, reg::GreenOfRedGain, reg::BlueGain, reg::GreenOfBlueGain, 0x3ECC,
    0x3F1A,          0x3F44};
constexpr uint16_t kColumnRegisters[]{reg::FirstColumn, reg::LastColumn};
constexpr uint16_t kRowRegisters[]{reg::FirstRow, reg::LastRow};

constexpr CenteredFormat kFormats[]{
    {ImageFormatRecord::kMaximum},
    {39},
    {37},
    {21},
    {38},
    {4}, //
    {35, 0, VY_BINNING_X2 | VY_BINNING_Y2},
    {6, 0, VY_BINNING_X2 | VY_BINNING_Y2},
    {20, 0, VY_BINNING_X2 | VY_BINNING_Y2},
    {30, 0, VY_BINNING_X2 | VY_BINNING_Y2},
    {25, 0, VY_BINNING_X2 | VY_BINNING_Y2},
    {8, 0, VY_BINNING_X2 | VY_BINNING_Y2},
    {9, 0, VY_BINNING_X2 | VY_BINNING_Y2},
};
constexpr uint32_t kSmallFormats[]{27, 13}; // binned as far as the link allows

// Beyond the sensor's registers.
enum Service : uint32_t
{
    FirstService = 0x8000,
    BoardMultipliesColors = 0x8001,
    FirstUnused = 0x8002,
    LastUnused = 0x8005,
    ExtraPeriods = 0x8101,
    AlwaysZero = 0x8201,
    ChoiceOfClocks = 0x8301,
    RestartLink = 0x8901,
    RestartStream = 0x8902,
    RestartAll = 0x8903,
    MirroredLines = 0x8991,
    LastCommand = 0x8999,
};

bool IsIdle(uint32_t address)
{
    return (address >= FirstUnused && address <= LastUnused) || address == AlwaysZero ||
           (address > MirroredLines && address <= LastCommand);
}

bool IsCommand(uint32_t address)
{
    return (address >= RestartLink && address <= RestartAll) || address == MirroredLines;
}

}

CCameraAptina1590::CCameraAptina1590(uint16_t sensorId, CDriverBase& device, const CCamera* previous)
    : CCamera(sensorId, device),
      m_onMipi(device.link.board.isCompact),
      m_canStartTogether(device.link.board.blockStatus),
      m_hasLongExposure(platform::LibrarySetting(platform::Root::Machine, "Mtp001LongExpSupport") == 1),
      m_link(device.link),
      m_lvds(device),
      m_mipi(device)
{
    constexpr uint32_t kLinkRetryMs = 100;
    m_lvds.SetRetryDelay(kLinkRetryMs);
    ConnectTo(kBusAddress);

    m_set.choice.onMipi = m_onMipi;
    m_set.choice.bits = m_onMipi ? 8 : 10;
    if (const auto camera = dynamic_cast<const CCameraAptina1590*>(previous)) {
        const Settings& old = camera->m_set;
        if (old.choice.onMipi == m_onMipi) {
            m_set.choice.bits = old.choice.bits;
            m_set.onlyTenBits = old.onlyTenBits;
        }
        m_set.choice.twoAtOnce = old.choice.twoAtOnce;
        m_set.choice.fourAtOnce = old.choice.fourAtOnce;
        m_set.mirror = old.mirror;
        m_set.defectCorrection = old.defectCorrection;
        m_set.ioMode = old.ioMode;
        m_set.flashDuration = old.flashDuration;
    }
    m_set.clock = ClockNear(kUsualClock);
    m_set.boardMultipliesColors = m_canStartTogether;
    GetDefaultGains(&m_set.gains.master, &m_set.gains.red, &m_set.gains.green, &m_set.gains.blue);

    std::vector<CenteredFormat> formats(std::begin(kFormats), std::end(kFormats));
    for (const uint32_t id : kSmallFormats)
        formats.push_back({id, 0, m_onMipi ? kHalf : VY_BINNING_X4 | VY_BINNING_Y4});
    m_formats->AddCentered(formats, kColumns, kRows, kColumnStep, kRowStep);
    m_formats->SetMaxFormatCaption("4912 x 3684  (18M)");
}

void CCameraAptina1590::ConnectTo(uint8_t busAddress)
{
    m_busAddress = busAddress;
    m_requestManager = std::make_shared<CRequestManager>(m_device.driver, BusOf(busAddress));
    m_registers = std::make_unique<RegisterIO::CRegisterCache>(
        std::make_unique<RegisterIO::CRegisterIO_RequestMgr>(m_requestManager));
    // The master gain changes the others.
    for (const uint16_t address : {reg::MasterGain, reg::RedGain, reg::GreenOfRedGain, reg::GreenOfBlueGain,
                                   reg::BlueGain, reg::BlackLevel})
        m_registers->SetRegisterCached(address, false);
    m_sequencer = MakeSequencer(m_device, *m_requestManager,
                                {kExposureRegisters, kGainRegisters, kColumnRegisters, kRowRegisters});
}

int CCameraAptina1590::ReadSensorRegisterWord(uint16_t* chip)
{
    uint32_t revision = 0;
    const int code = m_registers->Read(reg::Revision, &revision);
    return Give(chip, static_cast<uint16_t>(revision), code);
}

int CCameraAptina1590::GetSensorInfo(SensorInfoRecord* info)
{
    if (!IsOneOf(m_link.board.type, {board::kUsb3KA, board::kUsb3KB, board::kUsb3KG}))
        return kInvalidParameter;
    return FillSensorInfo(info, {.model = ModelName(m_link.board, kModelCode, true),
                                 .color = VY_SENSOR_BAYER,
                                 .width = kColumns,
                                 .height = kRows,
                                 .pixelSize = 125});
}

// ---- Device features

int CCameraAptina1590::DeviceFeature(uint32_t command, void* data, uint32_t size)
{
    constexpr uint32_t kDepths = 6, kUsualDepth = 2;
    const CommandBuffer buffer{data, size};
    const auto answerDepth = [&](uint32_t value) {
        Require(!m_onMipi, kNotSupported);
        buffer.Put(value);
    };
    const auto answer = [&] {
        Require(data != nullptr, kNullPointer);
        switch (command) {
        case VY_DEVICE_FEATURE_CAPS:
            return buffer.Put(feature::RawTemperature |
                              (m_canStartTogether ? uint32_t{feature::BitDepth} : 0));
        case VY_DEVICE_FEATURE_BIT_DEPTHS:
            return answerDepth(kDepths);
        case VY_DEVICE_FEATURE_BIT_DEPTH_DEFAULT:
            return answerDepth(kUsualDepth);
        case VY_DEVICE_FEATURE_GET_BIT_DEPTH:
            return answerDepth(m_set.choice.bits == 12 ? 4 : 2);
        case VY_DEVICE_FEATURE_TEMPERATURE: // degrees Celsius
            buffer.Expect<double>();
            return buffer.PutRecord((ReadTemperature() - 331.92) / 1.2261);
        case VY_DEVICE_FEATURE_RAW_TEMPERATURE:
            buffer.Expect();
            return buffer.Put(ReadTemperature());
        default:
            Check(kNotSupported);
        }
    };
    if (command == VY_DEVICE_FEATURE_SET_BIT_DEPTH)
        return Apply([&] {
            Require(data != nullptr, kNullPointer);
            Require(!m_onMipi, kNotSupported);
            SetBitDepth(buffer.In());
        });
    return Guarded(answer);
}

void CCameraAptina1590::SetBitDepth(uint32_t depth)
{
    constexpr uint32_t kTenBits = 2, kTwelveBits = 4;
    Require(depth == kTenBits || depth == kTwelveBits);
    Require(depth == kTenBits || m_canStartTogether, kNotSupported);
    m_set.onlyTenBits = depth == kTenBits;
    ChangeBits(depth == kTenBits ? 10 : 12);
}

uint32_t CCameraAptina1590::ReadTemperature()
{
    constexpr uint32_t kMeasure = 0x0021, kHold = 0x0011;
    Check(m_registers->Write(reg::TemperatureControl, kMeasure, true));
    Check(m_registers->Write(reg::TemperatureControl, kHold, true));
    platform::SleepMs(2);
    return Read(reg::Temperature, true);
}

// ---- Registers

uint32_t CCameraAptina1590::Read(uint16_t address, bool direct)
{
    uint32_t value = 0;
    Check(m_registers->Read(address, &value, direct));
    return value;
}

void CCameraAptina1590::WriteAtOnce(std::span<const RegisterValue> values)
{
    constexpr uint8_t kInOneTransfer = 2;
    const uint32_t control = Read(reg::Control) & ~uint32_t{bits::Hold};
    Check(m_registers->BeginBatch());
    const int written = Guarded([&] {
        Write(reg::Control, control | bits::Hold);
        for (const auto& [address, value] : values)
            Write(address, value);
        Write(reg::Control, control);
    });
    const int sent = m_registers->FlushBatch(kInOneTransfer);
    Check(written != kSuccess ? written : sent);
}

int CCameraAptina1590::ReadFpgaRegister(uint32_t address, uint32_t* value)
{
    *value = 0;
    const ClockChoice& choice = m_set.choice;
    if (address < FirstService)
        return m_registers->Read(address, value, true);
    switch (address) {
    case BoardMultipliesColors:
        return Give(value, m_set.boardMultipliesColors);
    case ExtraPeriods:
        return Give(value, m_set.extraPeriods);
    case ChoiceOfClocks:
        return Give(value, choice.high | choice.onFourLanes << 1 | choice.limitsTwelveBits << 2);
    default:
        return IsIdle(address) || IsCommand(address) ? kSuccess : kInvalidParameter;
    }
}

int CCameraAptina1590::WriteFpgaRegister(uint32_t address, uint32_t value)
{
    if (address < FirstService)
        return m_registers->Write(address, value & 0xFFFF, true);
    if (IsIdle(address))
        return kSuccess;
    return Apply([&] { RunServiceCommand(address, value & 0xFFFF); });
}

void CCameraAptina1590::RunServiceCommand(uint32_t address, uint32_t value)
{
    constexpr uint32_t kLongRestMs = 2000;
    switch (address) {
    case BoardMultipliesColors:
        Require(value == 0 || !m_onMipi, kNotSupported); // the small board can't
        m_set.boardMultipliesColors = value != 0;
        return ProgramGains();
    case ExtraPeriods:
        m_set.extraPeriods = value;
        Require(LineLength() <= UINT16_MAX);
        return ProgramTiming();
    case ChoiceOfClocks:
        m_set.choice.high = value & 1;
        m_set.choice.onFourLanes = value & 2;
        m_set.choice.limitsTwelveBits = value & 4;
        Require(ClockNear(m_set.clock.mhz).mhz == m_set.clock.mhz);
        return SetClock(ClockNear(m_set.clock.mhz), true);
    case RestartLink:
        Check(Link().PowerDown());
        return Check(Link().PowerUp());
    case RestartStream:
        return WhileStopped([] {});
    case RestartAll:
        return WhileStopped([&] { RestartSensor(kLongRestMs); });
    case MirroredLines:
        return ProgramBoard(value & 1);
    default:
        Check(kInvalidParameter);
    }
}

void AddSensors(SensorTable& table)
{
    SensorTraits traits{
        .family = SensorFamily::Aptina,
        .mirrorsRowsToo = false,
        .timeoutFactor = 10,
        .startsRowsTogether = true,
        .hasLessTimeTogether = true,
        .compactBoardCutsLines = false,
        .compactBoardHasPwm = false,
        .compactBoardRestMs = 310,
        .flashesOnlyTriggered = true,
    };
    table.Add({546}, traits);
    traits.exposureFollowsTriggerDelay = true;
    traits.compactBoardDebounces = false;
    table.Add({547}, traits);
}

}
