/*
 * Brings a T3 camera from its model configuration to the running state and carries it through
 * standby and changes of the pixel clock. The factory builds the core and calls
 * InitFromModelConfig; PrepareDevice then loads the calibration, and InitSensor applies defaults
 * and narrows the clock range by it, so that order matters. A new clock passes from
 * ApplyPixelClock through the pixel format object back into ProgramPixelClock, which switches the
 * hardware and remembers the clocks as a way back. Helpers throw, and Guarded turns that into the
 * result codes that callers get.
 */
#include "camera/tb3/tb3_camera.h"

#include "camera/ccd/t3/factory.h"
#include "camera/formats.h"
#include "camera/tb3/calibration_block.h"
#include "platform/system.h"

#include <algorithm>

namespace camera {

namespace {

namespace t3 = ccd::t3;
using Mode = ccd::CT3Entity::Mode;

constexpr uint16_t kResetClock = 10; // MHz, as the next
constexpr uint32_t kFastClock = 40;
constexpr uint32_t kWakingMs = 25;
constexpr uint32_t kLevelCodeId = t3::TCSTATUS2; // in a calibration it stands for the substrate voltage
constexpr MappedRegisterDescriptor kBlackLevel{t3::CLAMPLEVEL, 0, 1023, 0, 255};

class CDummyTb3Sensor : public CCamera
{
public:
    // The base is initialized before m_config, so modelId is read before the configuration is
    // moved away.
    CDummyTb3Sensor(cfg::CCfg config, CDriverBase& device)
        : CCamera(config.modelId, device), m_config(std::move(config))
    {
    }

    int GetSensorInfo(SensorInfoRecord* info) override { return Give(info, m_config.sensorInfo); }
    int GetColorCorrectionMatrix(uint32_t* kind, std::array<ColorCorrectionSet, 3>& sets) override
    {
        return Give(kind, m_config.GetColorCorrections(sets));
    }

private:
    const cfg::CCfg m_config;
};

}

std::unique_ptr<CCamera> tb3::MakeCamera(uint16_t id, CDriverBase& device)
{
    const Board& board = device.link.board;
    auto config = cfg::CreateModelConfig(id, board.type, board.sensorId);
    if (!config)
        return nullptr;
    // Built only once a configuration is found, so an unsupported pair of sensor and board returns
    // before a core exists.
    auto core = ccd::CT3Factory::Build(ccd::CreateTimingStructure(id), board.Family(), device.spi);
    auto camera = std::make_unique<CCameraTb3>(id, device, std::move(core));
    // InitFromModelConfig reports by code; Check throws it, so a half initialized camera is
    // destroyed here and not returned.
    Check(camera->InitFromModelConfig(&*config));
    return camera;
}

std::unique_ptr<CCamera> tb3::MakeDescribingCamera(uint16_t id, CDriverBase& device)
{
    constexpr uint32_t kBoardOfEverySensor = 0x81;
    auto config = cfg::CreateModelConfig(id, kBoardOfEverySensor, id);
    return config ? std::make_unique<CDummyTb3Sensor>(std::move(*config), device) : nullptr;
}

// ---- Start

CCameraTb3::CCameraTb3(uint16_t sensorId, CDriverBase& device, std::unique_ptr<ccd::CT3Entity> core)
    : CCamera(sensorId, device),
      m_core(std::move(core)),
      m_registers(m_core->GetRegisters()),
      m_field(m_core->GetField()),
      m_blackLevel(m_registers, kBlackLevel),
      m_masterGain(m_registers, {}),
      m_calibration(m_registers, 0, 0)
{
}

int CCameraTb3::InitFromModelConfig(cfg::CCfg* config)
{
    return Guarded([&] {
        m_config = *config;
        SensorInfoRecord& info = m_config.sensorInfo;
        info.masterGain = 1;
        info.redGain = info.greenGain = info.blueGain = IsColorSensor();

        m_aoi.emplace(*m_core, m_config);
        // The lambda keeps this, so the camera must stay at its address while m_format lives.
        m_format.emplace(*m_core, IsColorSensor(), [this](uint32_t board, uint32_t pixel) {
            ProgramPixelClock({board, pixel});
        });
        if (m_config.flags & cfg::CCfg::kHasLevelTable)
            m_levels.emplace(m_device.bus);
        m_formats->Clear();
        int32_t position = 0;
        for (uint32_t id : m_config.sensor.imageFormats)
            m_formats->AddFormat(
                {.id = id, .modeA = ImageFormatRecord::kEveryCaptureMode, .position = position++});

        m_field.InitFromConfig(m_config.sensor.margins, m_config.pixelClock.min, m_config.maxFramePeriod);
        ApplyGainDefaults();
    });
}

int CCameraTb3::ResetSensor(uint32_t)
{
    return m_device.bus.SendMessageA240(kResetClock, nullptr);
}

int CCameraTb3::PrepareDevice()
{
    return Guarded([&] {
        m_masterGain.ApplyDefault();
        LoadCalibration();
    });
}

void CCameraTb3::LoadCalibration()
{
    static_cast<calibration::CCalibration&>(m_calibration) = {m_config.pixelClock.min,
                                                              m_config.pixelClock.max};
    m_calibration.AllCalibrated = true; // until the sensor has started

    std::array<uint8_t, calibration::kLargestBlock> block{};
    const int read = calibration::ReadTc3Block(m_device.driver, block);
    // A missing calibration or one too large for the buffer goes on to the fallback below, while
    // other failures are thrown at once.
    if (read != kNotCalibrated && read != kBufferTooSmall) // no block has such a length
        Check(read);
    if (read != kSuccess || m_calibration.ParseBlock(block) != kSuccess) {
        // Without a usable block the camera opens only if the board allows it; otherwise the
        // caller gets kNotCalibrated, whatever the parser said.
        Require(m_device.link.board.openUncalibrated, kNotCalibrated);
        m_calibration.AddDefaultTables();
    }
    m_calibration.callback = [this](uint32_t id, uint32_t value) { OnCalibratedRegister(id, value); };
}

void CCameraTb3::OnCalibratedRegister(uint32_t id, uint32_t value)
{
    if (id == t3::VGA_GAIN)
        SetLowestRawGain(value);
    if (id == kLevelCodeId) {
        // A level code for a model without a level table is refused, not ignored.
        Require(m_levels.has_value(), kFailure);
        m_levels->SetByCode(value);
    }
}

int CCameraTb3::InitSensor(uint32_t)
{
    const int result = Guarded([&] {
        ApplyStoredLevel();
        m_blackLevel.ApplyDefault();
        m_registers.WriteNow({{t3::GAIN_ON, IsColorSensor()}, {t3::BS_STYPE, 0}});
        for (auto& gain : m_colorGains)
            gain.ApplyDefault();
        NarrowToCalibratedClocks();
    });
    // Runs after a failed start as well; the result of the start is returned unchanged.
    m_device.link.SetIoModeNibble(1);
    return result;
}

void CCameraTb3::NarrowToCalibratedClocks()
{
    // Replaces the true that LoadCalibration left, before the version and the range are judged by
    // it.
    m_calibration.AllCalibrated = m_device.link.board.openUncalibrated;
    Require(m_calibration.Version != 0 || m_calibration.AllCalibrated, kNotCalibrated);
    uint32_t low = 0, high = 0;
    Check(m_calibration.GetCalibratedRange(&low, &high));
    cfg::CCfg::Clocks& range = m_config.pixelClock;
    // A model range of 5 to 30 MHz and a calibrated one of 10 to 40 leave 10 to 30.
    range.min = std::max(range.min, low);
    range.max = std::min(range.max, high);
}

void CCameraTb3::ApplyStoredLevel()
{
    if (!m_levels)
        return;
    const int result = Guarded([&] {
        uint32_t code = 0;
        Check(calibration::ReadVersionStamp(m_device.driver, &code));
        m_levels->SetByCode(code);
    });
    // Both a code that can't be read and one that can't be set end here: the usual code steps in
    // if the board allows it, else the first failure is thrown.
    if (result != kSuccess) {
        Require(m_device.link.board.openUncalibrated, result);
        m_levels->SetByCode(CVscLevelTable::kUsualCode);
    }
}

int CCameraTb3::AddFeatureIdentifiers(std::set<int>& i2cAddresses)
{
    if (m_levels)
        i2cAddresses.insert(CVscLevelTable::kBusDevice);
    return kSuccess;
}

int CCameraTb3::GetSensorInfo(SensorInfoRecord* info)
{
    return Give(info, m_config.sensorInfo);
}

// ---- Standby and trigger

int CCameraTb3::BeginStandby()
{
    return Guarded([&] {
        m_core->SetMode(Mode::Standby);
        m_registers.WriteNow(t3::AFE_STANDBY, 1);
    });
}

int CCameraTb3::EndStandby()
{
    return Guarded([&] {
        platform::SleepMs(kWakingMs);
        ApplyStoredLevel();
        m_registers.WriteNow(t3::AFE_STANDBY, 0);
        ResetTimingGenerator();
        m_core->SetMode(Mode::Running);
        // ApplyPixelClock returns a code and doesn't throw, so without Check its failure would be
        // lost here.
        Check(ApplyPixelClock(m_format->GetPixelClock(), 0));
    });
}

int CCameraTb3::GetSupportedCaptureModes(uint32_t* modes)
{
    constexpr uint32_t kEverySupply = 7; // can be switched off in standby
    return Give(modes, kEverySupply);
}

int CCameraTb3::SetTriggerMode(uint32_t triggered)
{
    return Guarded([&] { m_core->SetMode(triggered ? Mode::Triggered : Mode::FreeRun); });
}

// ---- Pixel clock

int CCameraTb3::GetPixelClockRange(uint32_t* minimum, uint32_t* maximum)
{
    *minimum = m_config.pixelClock.min;
    return Give(maximum, m_config.pixelClock.max);
}

int CCameraTb3::ApplyPixelClock(uint32_t clock, uint32_t)
{
    return Guarded([&] {
        // The unlock lifts the upper limit only; the lower one holds, and ProgramPixelClock still
        // asks for a calibration of the clock.
        const uint32_t highest =
            m_device.link.board.unlockMaxPixelClock ? INT32_MAX : m_config.pixelClock.max;
        CheckRange(clock, m_config.pixelClock.min, highest, 1);
        m_format->SetPixelClock(clock);
        FitTimingToClock(clock);
    });
}

// A change that fails half way would leave the core asleep, or with a clock that nobody knows of.
void CCameraTb3::ProgramPixelClock(Clocks clocks)
{
    // Checked before the hardware is touched, so a refused clock leaves the running one alone.
    Require(m_calibration.IsClockCalibrated(clocks.pixel) && m_calibration.HasValues(clocks.pixel));
    // This first result is what gets thrown; the outcome of going back to the earlier clocks
    // doesn't replace it.
    const int result = Guarded([&] { SwitchClock(clocks); });
    if (result != kSuccess && m_clocks)
        Guarded([&] { SwitchClock(*m_clocks); });
    Check(result);
    m_clocks = clocks;
}

void CCameraTb3::SwitchClock(Clocks clocks)
{
    // After a failed switch m_lvds still holds the values from before it; reading again would take
    // up whatever the interrupted switch left in the registers.
    if (!m_lvds)
        m_lvds = {m_registers.ReadNow(t3::LVDS_040), m_registers.ReadNow(t3::LVDS_041)};
    m_core->SetMode(Mode::Sleep);
    m_registers.WriteNow(t3::FREQ_40PLUS, clocks.pixel >= kFastClock);
    // The board gets its own clock: 20 MHz pixels at 12 bits need 40 here, yet leave FREQ_40PLUS
    // off.
    Check(m_device.bus.SendMessageA240(static_cast<uint16_t>(clocks.board), nullptr));
    m_core->SetMode(Mode::Standby);
    ResetTimingGenerator();
    m_registers.WriteNow({{t3::LVDS_040, m_lvds->power}, {t3::LVDS_041, m_lvds->transmitter}});
    // Dropped only after both writes went through, so an earlier failure keeps the values for the
    // switch back.
    m_lvds.reset();
    m_calibration.ApplyClock(clocks.pixel);
    m_core->SetMode(Mode::Running);
}

void CCameraTb3::ResetTimingGenerator() const
{
    platform::SleepMs(ccd::kSettlingMs);
    // 0 starts the reset pulse and 1 ends it, so this order matters, with settling time on both
    // sides.
    m_registers.WriteNow({{t3::TGCORE_RSTB, 0}, {t3::TGCORE_RSTB, 1}});
    platform::SleepMs(ccd::kSettlingMs);
}

// ---- Area and binning

int CCameraTb3::SetAoi(const Rect& area, bool)
{
    return Guarded([&] { m_aoi->SetAoi(area); });
}

int CCameraTb3::SetBinning(uint32_t mode)
{
    return Guarded([&] { m_aoi->SetDecimation(dec_binning, mode); });
}

int CCameraTb3::SetSubsampling(uint32_t mode)
{
    return Guarded([&] { m_aoi->SetDecimation(dec_subsampling, mode); });
}

// ---- The core's registers, for the application

int CCameraTb3::WriteMappedRegister(uint32_t id, const uint32_t* value, uint32_t size)
{
    // A register passes as one uint32_t, so a size other than 4 is refused before the value is
    // read.
    if (!value || size != sizeof *value)
        return kInvalidParameter;
    return Guarded([&] { m_registers.Write(id, *value); });
}

int CCameraTb3::ReadMappedRegister(uint32_t id, uint32_t* value, uint32_t size)
{
    if (!value || size != sizeof *value)
        return kInvalidParameter;
    try {
        return Give(value, m_registers.GetRegisterMap().ReadRegister(id));
    } catch (const Register::Error& error) {
        return CRegisterMap::ErrorToResult(error);
    }
}

}
