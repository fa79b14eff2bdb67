// Power, start and stop of the sensor, and the way back from a change that failed half-way.
#include "camera/python/python_camera.h"

#include "camera/truncate.h"
#include "link/control.h"
#include "platform/system.h"

#include <algorithm>
#include <utility>

namespace camera::python {

namespace {

// Power lines of the sensor.
constexpr uint8_t kAllSupplies = 7, kMainSupply = 1;
constexpr uint16_t kClockWhileOff = 20;
// Waited twice by PowerUpSensor, after the supplies go off and after they come on.
constexpr uint32_t kSupplySettlingMs = 20;

constexpr uint32_t kAnalogReset = 0x999, kClockGeneratorReset = 0x9, kPllReset = 0x99;

// By these the receiver tells frames, lines and black lines apart. The last is the training word.
constexpr uint16_t kSyncCodes[]{0x2A, 0x15, 0x35, 0x25, 0x2B, 0x16, 0x36, 0x26, 0x59, 0x3A6};

}

int CCameraOnSemiPython::InitSensor(uint32_t keep)
{
    return Guarded([&] {
        Require(!OfferedClocks().empty());
        // Clock and frame rate must be set before PowerUpSensor and ProgramSettings, which work
        // from the stored settings.
        m_set.pixelClock = OfferedNear(UsualClock());
        Check(GetDefaultFrameRate(&m_set.frameRate));
        m_asleep = false;
        PowerUpSensor();
        ProgramSettings();
        BuildImageFormatList();
        if (!keep) // the board may still stack readings; one that can't refuses
            SetUpBoardForLineScan(*this, LineScan::kOff, 0);
        // Last, so that the sensor starts with everything programmed.
        EnableSensor();
        m_link.SetIoModeNibble(1);
    });
}

int CCameraOnSemiPython::BeginStandby()
{
    return Apply([&] {
        DisableSensor();
        ShutdownSensor();
        m_asleep = true;
        // DisableSensor may just have noted paused live images. Dropping the note keeps them from
        // starting again by themselves when standby ends.
        m_livePaused = m_needsRecovery = false;
    });
}

int CCameraOnSemiPython::EndStandby()
{
    // Without a clock the sensor was never initialized, so the whole start is made up for. The 1
    // leaves the board's stacking of readings as it is.
    if (m_set.pixelClock == 0)
        return InitSensor(1);
    // Cleared before the work begins, since TakeBack and Reprogram do nothing while it is set.
    m_asleep = false;
    return Apply([&] {
        DisableSensor();
        PowerUpSensor();
        ProgramSettings();
        EnableSensor();
        m_link.SetIoModeNibble(1);
    });
}

// Returns whether the sensor was running. The stop is counted in m_stops either way, but a second
// call in a row touches no registers.
bool CCameraOnSemiPython::DisableSensor()
{
    ++m_stops;
    if (!std::exchange(m_running, false))
        return false;
    if (m_link.IsRunningOrThrow()) {
        uint32_t endless = 0;
        m_link.IsLiveEndless(&endless);
        // Only endless live images are stopped and noted here; EnableSensor starts them again.
        m_livePaused = endless != 0;
        if (m_livePaused)
            Check(m_link.StopLive(VY_STOP_NOW));
    }
    // The receiver goes down before the sensor stops sending. The blocks then lose power in the
    // reverse of the order in which EnableSensor switches them on, with the analog reset at the
    // end.
    Check(m_lvds.PowerDown());
    SetBits(reg::Sequencer, bits::Run, false);
    Write(reg::LvdsPower, 0);
    Write(reg::FrontEndPower, 0);
    Write(reg::ColumnPower, 0);
    SetBits(reg::ChargePump, bits::Pumps, false);
    Write(reg::BiasPower, 0);
    Write(reg::ResetAnalog, kAnalogReset);
    return true;
}

void CCameraOnSemiPython::EnableSensor()
{
    SetBits(reg::ClockGenerator, bits::AnalogClock, true);
    Write(reg::ResetAnalog, 0);
    Write(reg::BiasPower, 1);
    SetBits(reg::ChargePump, bits::Pumps, true);
    Write(reg::ColumnPower, 3);
    Write(reg::FrontEndPower, 1);
    Write(reg::LvdsPower, 7);

    // Lanes first, then the receiver, and only then the sequencer, so that the receiver is ready
    // for the first frame.
    SetLvdsChannelCount(Record().lanes);
    Check(m_lvds.PowerUp());
    SetBits(reg::Sequencer, bits::Run, true);
    // The driver still has the period from before. It may be that of an image of many readings.
    const uint32_t reading =
        std::min(ToU32(1000 / (m_set.frameRate * Readings())), m_link.GetFramePeriodMs());
    // With 10 frames per second and 4 readings, one reading lasts 1000 / 40 = 25 ms, and 25, 50
    // and 50 are sent unless the driver's period is shorter.
    Check(m_device.messages.SendTimedCommand(1, reading, 2 * reading, 2 * reading));
    // Set only after every step above has succeeded, so a failure on the way leaves the sensor
    // marked as stopped.
    m_running = true;

    if (m_livePaused)
        Check(m_link.Host().CaptureVideo(0, 0));
    // Cleared after the capture has started. If that fails, the note is still there for Recover.
    m_livePaused = false;
}

void CCameraOnSemiPython::ShutdownSensor()
{
    // Takes back the start of UploadSensorRegisters: logic first, then its clocks, the generator
    // and the PLL, and the main supply last.
    WriteDirect(reg::LogicEnable, 0);
    WriteFieldDirect(reg::ClockGenerator, bits::AnalogClock | bits::LogicClock, 0);
    WriteDirect(reg::ResetClockGenerator, kClockGeneratorReset);
    WriteDirect(reg::PllPower, 0);
    WriteDirect(reg::ResetPll, kPllReset);
    WriteDirect(reg::ClockInput, 0);
    Check(m_device.SendControlBits(Supplies::Off, kMainSupply, Record().ClockGenerator()));
}

// From any state to a stopped sensor with its program.
void CCameraOnSemiPython::PowerUpSensor()
{
    m_running = false;
    Check(m_lvds.PowerDown());
    Check(m_device.SendControlBits(Supplies::Off, kAllSupplies, kClockWhileOff));
    // The sensor loses its registers with the power, so the values remembered from before no
    // longer hold.
    m_registers.InvalidateAll();
    platform::SleepMs(kSupplySettlingMs);

    // These designs get their link set up before power too; for all of them it is done once more
    // after the registers are loaded.
    if (m_model.design != Design::Python480)
        ConfigureLink();
    const uint16_t generator = Record().ClockGenerator();
    Check(m_device.bus.SendMessageA240(generator, nullptr));
    Check(m_device.SendControlBits(Supplies::On, kAllSupplies, generator));
    platform::SleepMs(kSupplySettlingMs);

    const uint32_t variant = Read(reg::Variant, true) & bits::VariantField;
    // A model without a variant compares the value with itself and so accepts whatever was read.
    // The others must match, as 0x200 for the 800 x 600 model.
    Require(variant == m_model.variant.value_or(variant), kFailure);
    UploadSensorRegisters();
    ConfigureLink();
}

void CCameraOnSemiPython::UploadProgramAndLinkCodes()
{
    for (uint32_t address = reg::Program; const uint16_t word : m_model.tables.program)
        WriteDirect(address++, word);
    // Band 2 becomes 0x2000 in the register.
    WriteFieldDirect(reg::ClockGenerator, bits::ClockBandField, Record().band << 12);
    for (uint32_t address = reg::SyncCodes; const uint16_t code : kSyncCodes)
        WriteDirect(address++, code);
}

void CCameraOnSemiPython::SelectLineOverhead()
{
    constexpr uint32_t kSixBlackLines = 0x0206; // two of them unused
    const bool shortLines = Record().topOfRange;
    // Written in both cases, so that the bit is also cleared when a clock below the top is chosen.
    WriteFieldDirect(reg::Sequencer, bits::ShortLines, shortLines ? bits::ShortLines : 0);
    if (shortLines)
        Write(reg::BlackLines, kSixBlackLines);
}

void CCameraOnSemiPython::ProgramSettings()
{
    ProgramTrigger();
    // PowerUpSensor has loaded the usual program, so the HDR one has to replace it here at each
    // start, before the timing is written.
    if (m_set.hdr)
        UploadHdrProgram();
    ProgramReduction();
    ProgramWindows();
    ProgramBoardForWindows();
    ProgramTiming(m_set.frameRate, m_set.exposure);
    ProgramBlackLevel();
    if (m_set.testImage != VY_TEST_IMAGE_OFF)
        ShowTestImage();
    WriteLineDelay();
    UpdateFpnCorrection();
}

void CCameraOnSemiPython::Reprogram()
{
    // Settings changed in standby are only stored; EndStandby programs them.
    if (m_asleep)
        return;
    // Leaves the sensor powered and programmed but stopped. Callers wrap it in WhileStopped, which
    // takes care of running it again.
    ShutdownSensor();
    PowerUpSensor();
    ProgramSettings();
    m_link.SetIoModeNibble(1);
}

void CCameraOnSemiPython::ConfigureLink()
{
    using namespace data_interface;
    const PixelClockRecord record = Record();
    // Halving of rows doesn't count, as the link sees only the width: 1280 columns become 640 with
    // either binning or subsampling of columns.
    const bool halved = (m_set.binning | m_set.subsampling) & kColumns;
    const CLvdsInterfaceConfig link(record.lvdsClock, record.lanes, record.restricted, record.extendedRange,
                                    record.eightBit ? DataFormat::Bits8 : DataFormat::Bits10,
                                    m_link.board.type);
    const uint32_t width = m_set.aoi.width / (halved ? 2 : 1);
    Check(m_lvds.Configure(CLvdsInterfaceConfig_OnSemi_Python(link, width, halved, m_color, m_model.kernel)));
}

// What a running sensor takes is written again; one that was stopped half-way starts anew. Refusals come
// before any writing.
void CCameraOnSemiPython::TakeBack(bool wasStopped, int failure)
{
    if (m_asleep || m_set.pixelClock == 0)
        return;
    // A sensor that was stopped may be half programmed, so it goes through a full power-up.
    if (wasStopped)
        Recover();
    else if (failure != kInvalidParameter && failure != kNotSupported && failure != kNotCalibrated)
        Guarded([&] {
            ProgramWindows();
            ProgramTiming(m_set.frameRate, m_set.exposure);
            ProgramBlackLevel();
            UpdateFpnCorrection();
        });
}

// Should the camera fail again, the next change begins with another attempt, and live images with the next
// start.
void CCameraOnSemiPython::Recover()
{
    const int result = Guarded([&] {
        PowerUpSensor();
        ProgramSettings();
        EnableSensor();
    });
    // Kept for the next change after a failed attempt, and cleared by a successful one or by
    // standby.
    m_needsRecovery = result != kSuccess;
    // EnableSensor clears the flag itself when it has restarted the images, so it is still set
    // here only if the attempt failed before that.
    if (std::exchange(m_livePaused, false)) // by then the application may have stopped them for good
        m_link.Control()->StartLiveLater();
}

}
