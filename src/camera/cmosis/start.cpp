// Start of the sensor, which every other clock or depth needs anew, and the data path behind it.
#include "camera/cmosis/cmv_camera.h"

#include "camera/table_checksum.h"
#include "link/bus_address.h"
#include "platform/system.h"

#include <algorithm>

namespace camera::cmosis {

namespace {

constexpr uint16_t kReceiverControl = 0x123; // in the camera's FPGA
constexpr uint32_t kReceives10Bits = 0x100, kReceives12Bits = 0x200;

// Messages that tell the board the clock of a lane.
constexpr uint8_t kClockOfSensor = 7, kClockOfReceiver = 4;

constexpr uint8_t kMainSupply = 1, kSupplies = 3;

// ---- The chips that switch the supplies

constexpr uint8_t kExpander = 0x41, kOtherExpander = 0x24;

enum ExpanderRegister : uint8_t
{
    Inputs = 0,
    Outputs = 1,
    Directions = 3, // a bit for each pin, 0 for outputs
};
constexpr uint8_t kAllInputs = 0xFF, kLastPin = 0xF7, kFourPins = 0xF0; // as directions and when all are off

// ---- Registers at the start, in the order of writing

struct RegisterValue
{
    uint16_t address;
    uint32_t value;
};

// Some values depend on the camera; StartValue puts them in.
constexpr RegisterValue kStart[]{
    {113, 0},
    {115, 1},
    {74, 8},
    {82, 7},
    {reg::LowLanes, 0},
    {reg::HighLanes, 0},
    {reg::LaneCode, 0},
    {102, 0},
    {77, 0},
    {83, 3},
    {84, 4},
    {85, 1},
    {86, 10},
    {87, 14},
    {75, 12},
    {76, 12},
    {88, 64},
    {91, 64},
    {94, 99},
    {reg::DepthTiming, 0},
    {98, 109},
    {99, 109},
    {95, 106},
    {reg::DepthConverter, 0},
    {reg::DepthOutput, 0},
    {reg::OverheadRows, 0},
    {reg::BlackLevel, 0},
    {reg::BlackLevel + 1, 62},
    {123, 98},
    {120, 64},
    {reg::ExposureControl, bits::UsualExposure},
    {reg::GainControl, 0},
    {reg::SinglePixels, 0},
    {104, 8},
    {105, 8},
    {106, 8},
    {107, 8},
    {118, 0},
};
// Changing an address in the table stops the build until this number is brought up to date.
static_assert(Checksum(kStart, &RegisterValue::address) == 0xFF92C58E);

struct LaneRow
{
    uint32_t lanes, code, mask;
};
// The mask goes to both LowLanes and HighLanes, so each has a bit for half of the lanes: 0x11 in
// both makes four.
constexpr LaneRow kLanes[]{{2, 3, 0x01}, {4, 2, 0x11}, {8, 1, 0x55}};

}

// Needs m_clock to be set, with 2, 4 or 8 lanes as in the clock tables, because the row found is
// used without a check. Addresses that aren't listed keep the value from kStart.
uint32_t CCameraCmosisCmv::StartValue(uint16_t address, uint32_t usual) const
{
    const bool has12Bits = m_clock.depth == Depth::Bits12;
    const LaneRow& lanes = *std::ranges::find(kLanes, m_clock.lanes, &LaneRow::lanes);
    switch (address) {
    case reg::LowLanes:
    case reg::HighLanes:
        return lanes.mask;
    case reg::LaneCode:
        return lanes.code;
    case reg::DepthTiming:
        return has12Bits ? 96 : 64;
    case reg::DepthConverter:
        return has12Bits ? 0 : 1;
    case reg::DepthOutput:
        return has12Bits ? 2 : 0;
    case reg::OverheadRows:
        return m_model.overheadRows;
    case reg::SinglePixels:
        return !m_color;
    default:
        return usual;
    }
}

// Programs may reach the supplies.
int CCameraCmosisCmv::AddFeatureIdentifiers(std::set<int>& i2cAddresses)
{
    i2cAddresses.erase(kExpander);
    i2cAddresses.erase(kOtherExpander);
    return kSuccess;
}

// Writes all registers first and then sets m_set to match a sensor fresh from its start. If keep
// is set, the share of the second exposure and the wanted column correction survive; merging and
// areas don't.
int CCameraCmosisCmv::InitSensor(uint32_t keep)
{
    return Guarded([&] {
        for (const RegisterValue& row : kStart)
            Write(row.address, StartValue(row.address, row.value));
        m_set = {.area = {0, 0, kWidth - 1, m_model.height - 1},
                 .secondPercent = keep ? m_set.secondPercent : kSameExposure};
        // The table has just written the usual exposure, but a second percentage that was kept may
        // need another value.
        Write(reg::ExposureControl, ExposureControl());
        m_needsProgramming = false;
        // m_set was replaced as a whole above, so the band height has to be set anew.
        m_set.merge.lines = MergeStep();
        if (IsSimpleGigeBoard())
            ShowTestImage();
        ProgramTiming();
        ReadBlackLevelCalibration();
        if (keep) {
            const int corrected = SetFpnCorrection(m_fpnWanted);
            Check(corrected == kNotCalibrated ? kSuccess : corrected); // the application has erased it
        }
    });
}

int CCameraCmosisCmv::InitCmosis(uint32_t keep, uint32_t clock, uint32_t depth, uint32_t slow)
{
    // An impossible clock is refused before anything is switched, and FindClock below is sure to
    // have a result.
    if (LookupClockTable(clock, depth) != kSuccess)
        return kNotSupported;
    return Guarded([&] {
        // Clock and depth must be in place before SupplySensor and InitSensor, which take lane
        // clock, lanes and register values from m_clock.
        m_clock = *FindClock(clock, Depth{depth}, Rules());
        m_slow = slow;
        SupplySensor();
        Write(reg::Gain, m_clock.GainBase());
        Check(InitSensor(keep));
        platform::SleepMs(110);
        // SwitchSuppliesOn does nothing for these boards, so their one supply comes on here, after
        // the registers. 0xFF raises the pin that SwitchSuppliesOff pulled low, and kLastPin keeps
        // it the only output.
        if (m_powerSwitch == PowerSwitch::LastOnly) {
            WritePins(kExpander, {Outputs, 0xFF});
            WritePins(kExpander, {Directions, kLastPin});
            platform::SleepMs(20);
        }
        // The receiver comes up last, when the sensor already has its lanes and depth.
        ConnectLink();
    });
}

// ---- The data path. The sensor can't be reached while it is down.

// From any state to a sensor with power and clock.
void CCameraCmosisCmv::SupplySensor()
{
    // The tables give lane clocks of 480 at most, so 16 bits are enough.
    const auto laneClock = static_cast<uint16_t>(m_clock.LaneClock());
    const bool has12Bits = m_clock.depth == Depth::Bits12;

    // Everything goes down first, so a restart takes the same way as a first start. The receiver's
    // depth and the new clock are set while the supplies are off.
    PowerDataPathDown(laneClock);
    Check(m_device.SendControlBits(Supplies::Off, kSupplies, laneClock));
    Check(
        m_device.messages.WriteFpgaRegister(kReceiverControl, has12Bits ? kReceives12Bits : kReceives10Bits));
    Check(m_device.bus.SendMessageA240(laneClock, &kClockOfReceiver));
    uint32_t clockOfDriver = laneClock;
    Check(m_device.driver.DeviceIoRequest(request::PixelClock, &clockOfDriver, sizeof clockOfDriver));
    const int supplied = m_device.SendControlBits(Supplies::On, kSupplies, laneClock);
    // A failed transfer at this point is reported as a sensor that didn't start; other errors pass
    // unchanged.
    Check(supplied == kIoFailed ? kSensorInitFailed : supplied);
    platform::SleepMs(30);
    SwitchSuppliesOn();
    Check(m_device.SetSwitchState(false));
    platform::SleepMs(30);
}

void CCameraCmosisCmv::ConnectLink()
{
    using namespace data_interface;
    const DataFormat format = m_clock.depth == Depth::Bits12 ? DataFormat::Bits12 : DataFormat::Bits10;
    // The interface takes half the lane clock, in whole numbers: 400 becomes 200, and the 195 of
    // the slowest clock becomes 97.
    Check(m_lvds.Configure(CLvdsInterfaceConfig(m_clock.LaneClock() / 2, static_cast<uint8_t>(m_clock.lanes),
                                                m_clock.highRate, false, format, m_link.board.type)));
    Check(m_lvds.PowerUp());
}

// Goes from the link inwards: the receiver stops before the switch is set and the sensor loses its
// supplies. SwitchSuppliesOff also finds out which chip the board has, which SwitchSuppliesOn
// relies on later.
void CCameraCmosisCmv::PowerDataPathDown(uint16_t laneClock)
{
    Check(m_device.bus.SendMessageA240(laneClock, &kClockOfSensor));
    Check(m_lvds.PowerDown());
    Check(m_device.SetSwitchState(true));
    SwitchSuppliesOff();
}

int CCameraCmosisCmv::ResetDataPath()
{
    return Guarded([&] {
        PowerDataPathDown(0);
        // Only the main supply is named here, while SupplySensor switches all of kSupplies.
        Check(m_device.SendControlBits(Supplies::Off, kMainSupply, 0));
    });
}

// Boards have one of two chips for it, or none. The pins of the first tell how many of them are in use.
CCameraCmosisCmv::PowerSwitch CCameraCmosisCmv::DetectBoardVariant()
{
    if (m_powerSwitch != PowerSwitch::Unknown)
        return m_powerSwitch;
    // Set before the chips are asked, so every early return leaves an answer and the search runs
    // only once.
    m_powerSwitch = PowerSwitch::None;
    CDriver& driver = m_device.driver;
    uint8_t directions = 0, pins = 0;
    if (driver.ReadI2C(kExpander, Directions, 1, &directions, m_sensorId) != kSuccess) {
        if (driver.ReadI2C(kOtherExpander, bus_address::kNone, 1, &pins, m_sensorId) == kSuccess)
            m_powerSwitch = PowerSwitch::ActiveLow;
        return m_powerSwitch;
    }
    // As inputs the pins show what the board puts on them rather than what the chip drives. Their
    // directions are restored below.
    if (!WritePins(kExpander, {Directions, kAllInputs}))
        return m_powerSwitch;
    driver.ReadI2C(kExpander, Inputs, 1, &pins, m_sensorId);
    // One low pin, 0xF7, means a single supply to switch; four low pins, 0xF0, mean that they are
    // switched in turn. Any other pattern counts as no switch.
    m_powerSwitch = pins == kLastPin    ? PowerSwitch::LastOnly
                    : pins == kFourPins ? PowerSwitch::OneByOne
                                        : PowerSwitch::None;
    WritePins(kExpander, {Directions, directions});
    return m_powerSwitch;
}

// A start goes on without an answer, but a lost request would leave the sensor without power.
bool CCameraCmosisCmv::WritePins(uint8_t device, std::initializer_list<uint8_t> bytes)
{
    // For the first chip the leading byte is the register number; the other chip takes just the
    // byte for its pins.
    const auto write = [&] {
        return m_device.driver.WriteI2C(device, bus_address::kNone, static_cast<uint32_t>(bytes.size()),
                                        bytes.begin(), 0, m_sensorId) == kSuccess;
    };
    // The second try is made only if the first fails.
    return write() || write();
}

void CCameraCmosisCmv::SwitchSuppliesOff()
{
    switch (DetectBoardVariant()) {
    case PowerSwitch::LastOnly:
    case PowerSwitch::OneByOne: {
        const uint8_t pins = m_powerSwitch == PowerSwitch::LastOnly ? kLastPin : kFourPins;
        // The levels are written before the directions, so a pin that becomes an output is already
        // off.
        WritePins(kExpander, {Outputs, pins});
        WritePins(kExpander, {Directions, pins});
        return;
    }
    case PowerSwitch::ActiveLow:
        WritePins(kOtherExpander, {0xFF});
        return;
    default:
        return;
    }
}

void CCameraCmosisCmv::SwitchSuppliesOn()
{
    struct Step
    {
        uint8_t pins, activeLowPins;
        uint32_t ms;
    };
    // Each step adds one supply. From 0xF0 the first chip raises bits 1, 0, 2 and 3; from 0xFF the
    // other lowers bits 2, 1, 0 and 3. The waits add up to 200 ms, and boards without such steps
    // leave the loop at once.
    static constexpr Step kSteps[]{{0xF2, 0xFB, 30}, {0xF3, 0xF9, 30}, {0xF7, 0xF8, 110}, {0xFF, 0xF0, 30}};
    for (const auto& [pins, activeLowPins, ms] : kSteps) {
        if (m_powerSwitch == PowerSwitch::OneByOne)
            WritePins(kExpander, {Outputs, pins});
        else if (m_powerSwitch == PowerSwitch::ActiveLow)
            WritePins(kOtherExpander, {activeLowPins});
        else
            return;
        platform::SleepMs(ms);
    }
}

// ---- Black levels from the factory

void CCameraCmosisCmv::ReadBlackLevelCalibration()
{
    constexpr uint32_t kAddress = 0x6800;
    constexpr uint8_t kTag[]{'B', 'L', 'D', 9};
    constexpr size_t kLevels = 4;
    // The levels are read once and kept over later starts.
    if (m_knowsBlackCalibration)
        return;
    uint8_t tag[sizeof kTag], levels[2 * kLevels + 1];
    // A failed read doesn't set m_knowsBlackCalibration, so the next start tries again.
    if (m_device.driver.DeviceRead(FactoryBlocks, kAddress, tag, sizeof tag) != kSuccess)
        return;
    // Without the tag the camera has no levels: m_blackCalibration isn't filled, yet the question
    // counts as answered.
    if (std::ranges::equal(tag, kTag)) {
        if (m_device.driver.DeviceRead(FactoryBlocks, kAddress + sizeof tag, levels, sizeof levels) !=
            kSuccess)
            return;
        BlackCalibration& calibration = m_blackCalibration.emplace();
        // Each level has its high byte first: 0x01, 0x2C is 300.
        for (size_t n = 0; n < kLevels; ++n)
            calibration[n] = static_cast<uint16_t>(levels[2 * n] << 8 | levels[2 * n + 1]);
    }
    m_knowsBlackCalibration = true;
}

}
