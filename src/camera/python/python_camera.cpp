// What the camera tells of itself, its device features, and the registers for service.
#include "camera/python/python_camera.h"

#include "base/board_types.h"
#include "camera/feature_bits.h"
#include "camera/sequencer_registers.h"
#include "link/features/request_manager.h"

#include <fstream>
#include <utility>

namespace camera::python {

namespace {

// Builds the camera object for one sensor model, answers the device feature commands and gives
// service access to the registers. Feature commands run inside Apply, which turns thrown codes
// into a return value and puts m_set back when a step fails, so a handler may change a setting
// before the hardware has followed. Register addresses below reg::Count go straight to the
// register access, while three addresses beyond them stand for switches, line length and a dump,
// all handled in software. Several handlers rely on the setting being stored first, because the
// code they call next takes its values from m_set.
constexpr CommandBus kSerialBus{
    .busType = 0,
    .addressBytes = 2,
    .addressBits = 9,
    .dataBytes = 2,
    .dataBits = 16,
    .command = 20,
    .clock = 1'500'000,
};

// These four lists go to MakeSequencer in the order exposure, gain, columns, rows; the constructor
// must keep that order.
constexpr uint16_t kExposureWords[]{kExposureWord, kAfterExposureWord, kPrescalerWord};
constexpr uint16_t kGainRegisters[]{reg::AnalogGain, reg::DigitalGain};
constexpr uint16_t kColumnRegisters[]{reg::Windows};
constexpr uint16_t kRowRegisters[]{reg::Windows + 1, reg::Windows + 2};

constexpr uint8_t kBoardWithoutLineScan = board::kUsb3KB;

// Bits of the capture configuration's extra word.
constexpr uint32_t kBlackReferenceBit = 2, kLevelTriggerBit = 8;

// Beyond the sensor's registers.
constexpr uint32_t kSwitchRegister = 0x1001, kLineLengthRegister = 0x1002, kDumpRegister = 0x1099;

}

// The sensor id must belong to a known model, since the result of FindModel is dereferenced at
// once. The lowest bit of the id tells colour from mono. The request manager is created within the
// initializer of m_registers because register access and, later, the sequencer share it.
CCameraOnSemiPython::CCameraOnSemiPython(uint16_t sensorId, CDriverBase& device, const CCamera* previous)
    : CCamera(sensorId, device),
      m_model(*FindModel(sensorId)),
      m_figures(m_model.figures),
      m_color(sensorId & 1),
      m_link(device.link),
      m_registers(std::make_unique<RegisterIO::CRegisterIO_RequestMgr>(
          m_requestManager = std::make_shared<CRequestManager>(device.driver, kSerialBus))),
      m_lvds(device),
      m_fpnControl(device.driver)
{
    m_set.aoi = {0, 0, m_model.width, m_model.height};
    // A null pointer or a camera of another family fails the cast, and the defaults stay. Only the
    // settings listed here are taken over; area, clock and gains begin anew. HDR survives only if
    // the new model has a program for it.
    if (const auto camera = dynamic_cast<const CCameraOnSemiPython*>(previous)) {
        const Settings& old = camera->m_set;
        m_set.fpnWanted = old.fpnWanted;
        m_set.sourceGain = old.sourceGain;
        m_set.levelTrigger = old.levelTrigger;
        m_set.hdr = old.hdr && !m_model.tables.hdrProgram.empty();
        m_set.knees = old.knees;
        m_set.beforeLong = old.beforeLong;
    }
    m_sequencer = MakeSequencer(device, *m_requestManager,
                                {kExposureWords, kGainRegisters, kColumnRegisters, kRowRegisters});
}

void CCameraOnSemiPython::BuildImageFormatList()
{
    // Works on a copy because the model's own table is const. Where binned formats are preferred,
    // each entry trades its subsampling for binning.
    std::vector<CenteredFormat> formats(m_model.formats.begin(), m_model.formats.end());
    if (PrefersBinnedFormats())
        for (CenteredFormat& format : formats)
            std::swap(format.binning, format.subsampling);
    m_formats->Clear();
    m_formats->AddCentered(formats, m_model.width, m_model.height, m_figures.step, kRowStep);
    if (m_model.maximumCaption)
        m_formats->SetMaxFormatCaption(m_model.maximumCaption);
}

int CCameraOnSemiPython::GetSensorInfo(SensorInfoRecord* info)
{
    // Colour is decided first, so the near infrared id only matters for a sensor without colour.
    const Spectrum spectrum = m_color                         ? Spectrum::Color
                              : m_sensorId == kNearInfraredId ? Spectrum::NearInfrared
                                                              : Spectrum::Mono;
    return FillSensorInfo(info, {.model = ModelName(m_link.board, m_model.code, spectrum),
                                 .color = uint8_t(m_color ? VY_SENSOR_BAYER : VY_SENSOR_MONO),
                                 .width = m_model.width,
                                 .height = Rows(),
                                 .pixelSize = 480,
                                 .globalShutter = true});
}

// ---- Device features

int CCameraOnSemiPython::DeviceFeature(uint32_t command, void* data, uint32_t size)
{
    // Queries pass through Apply as well, so even a read may first trigger a pending recovery. The
    // null check stands inside the lambda so that its failure comes back as a return code.
    const CommandBuffer buffer{data, size};
    return Apply([&] {
        Require(data != nullptr);
        switch (command) {
        case VY_DEVICE_FEATURE_CAPS:
            return buffer.Put(GetFeatureMask());

        case VY_DEVICE_FEATURE_SOURCE_GAIN_RANGE:
        case VY_DEVICE_FEATURE_SOURCE_GAIN_DEFAULT:
        case VY_DEVICE_FEATURE_GET_SOURCE_GAIN:
        case VY_DEVICE_FEATURE_SET_SOURCE_GAIN:
            return SourceGainFeature(command, buffer);

        case VY_DEVICE_FEATURE_BLACK_REFERENCE_CAPS:
        case VY_DEVICE_FEATURE_BLACK_REFERENCE_DEFAULT:
        case VY_DEVICE_FEATURE_GET_BLACK_REFERENCE:
        case VY_DEVICE_FEATURE_SET_BLACK_REFERENCE:
            return BlackReferenceFeature(command, buffer);

        case VY_DEVICE_FEATURE_WIDE_CLOCK_DEFAULT:
        case VY_DEVICE_FEATURE_GET_WIDE_CLOCK:
        case VY_DEVICE_FEATURE_SET_WIDE_CLOCK:
            return WideClockFeature(command, buffer);

        case VY_DEVICE_FEATURE_LEVEL_TRIGGER_DEFAULT:
            return buffer.Put(0);
        case VY_DEVICE_FEATURE_GET_LEVEL_TRIGGER:
            return buffer.Put(m_set.levelTrigger);
        case VY_DEVICE_FEATURE_SET_LEVEL_TRIGGER:
            return SetLevelTrigger(buffer.In());

        default:
            // Whatever line scan doesn't claim ends in FpnFeature, including commands that nobody
            // knows.
            return LineScan::IsCommand(command) ? LineScanFeature(command, buffer)
                                                : FpnFeature(command, buffer);
        }
    });
}

// The answer can change while the camera is in use: CanCorrectFpn follows the automatic black
// level, so the correction bit vanishes when that is off.
uint32_t CCameraOnSemiPython::GetFeatureMask()
{
    uint32_t mask = feature::BlackReference | feature::SourceGain;
    if (!m_link.IsNetworkCamera() && IsExtendedRangeSupported())
        mask |= feature::WideClock;
    if (HasLineScan() && !m_link.board.Is(kBoardWithoutLineScan))
        mask |= feature::Merge;
    if (CanCorrectFpn())
        mask |= feature::FpnCorrection;
    return mask;
}

void CCameraOnSemiPython::SourceGainFeature(uint32_t command, const CommandBuffer& buffer)
{
    constexpr int32_t kHighest = 30;
    switch (command) {
    case VY_DEVICE_FEATURE_SOURCE_GAIN_RANGE:
        return buffer.PutRecord(std::array<int32_t, 3>{Settings::kAutomatic, kHighest, 1});
    case VY_DEVICE_FEATURE_SOURCE_GAIN_DEFAULT:
        return buffer.PutRecord(Settings::kAutomatic);
    case VY_DEVICE_FEATURE_GET_SOURCE_GAIN:
        return buffer.PutRecord(m_set.sourceGain);
    default:
        // Read as signed, since -1 means automatic: -1 to 30 pass, while -2 and 31 are refused.
        // ProgramGains takes the gain from m_set, so it has to be stored before the call.
        const auto gain = buffer.In<int32_t>();
        Require(gain >= Settings::kAutomatic && gain <= kHighest);
        m_set.sourceGain = gain;
        ProgramGains();
    }
}

void CCameraOnSemiPython::BlackReferenceFeature(uint32_t command, const CommandBuffer& buffer)
{
    constexpr uint32_t kOn = 2; // as the C interface tells it
    switch (command) {
    case VY_DEVICE_FEATURE_BLACK_REFERENCE_CAPS:
        return buffer.Put(kOn);
    case VY_DEVICE_FEATURE_BLACK_REFERENCE_DEFAULT:
        return buffer.Put(0);
    case VY_DEVICE_FEATURE_GET_BLACK_REFERENCE:
        return buffer.Put(m_set.blackReference ? kOn : 0);
    default:
        CheckRange(buffer.In(), 0, kOn, kOn);
        const bool on = buffer.In() == kOn;
        // Leaves early so that an unchanged value doesn't interrupt a running sensor.
        if (on == m_set.blackReference)
            return;
        // Only switching on is refused with several areas or line scan; switching off stays
        // possible in these modes.
        Require(!on || !(m_set.severalAreas || m_set.merge.IsOn()), kNotSupported);
        WhileStopped([&] {
            ConfigureLink();
            ChangeCaptureWord(kBlackReferenceBit, on);
            m_set.blackReference = on;
        });
    }
}

void CCameraOnSemiPython::WideClockFeature(uint32_t command, const CommandBuffer& buffer)
{
    Require(!m_link.IsNetworkCamera(), kNotSupported);
    buffer.Expect();
    Require(IsExtendedRangeSupported(), kNotSupported);
    // The default and the current state share this line: for the default command the comparison is
    // false, which gives 0.
    if (command != VY_DEVICE_FEATURE_SET_WIDE_CLOCK)
        return buffer.Put(command == VY_DEVICE_FEATURE_GET_WIDE_CLOCK && m_set.wideClocks);
    CheckRange(buffer.In(), 0, 1, 1);
    // KeepClockOffered gets no argument, so the new choice must already be in m_set when it runs.
    m_set.wideClocks = buffer.In() == 1;
    KeepClockOffered();
}

void CCameraOnSemiPython::SetLevelTrigger(uint32_t on)
{
    CheckRange(on, 0, 1, 1);
    if (m_set.levelTrigger == (on == 1))
        return;
    // The change runs in Guarded so that a failure can't skip the release of the hold. If both
    // fail, the code of the change is reported, being the earlier cause. The setting is stored
    // only after both succeeded.
    Check(m_link.EnterCaptureHold());
    const int changed = Guarded([&] { ChangeCaptureWord(kLevelTriggerBit, on == 1); });
    const int released = m_link.ReleaseCaptureHold();
    Check(changed != kSuccess ? changed : released);
    m_set.levelTrigger = on == 1;
}

// ---- Registers

uint32_t CCameraOnSemiPython::Read(uint32_t address, bool direct)
{
    uint32_t value = 0;
    Check(m_registers.Read(address, &value, direct));
    return value;
}

int CCameraOnSemiPython::WriteFpgaRegister(uint32_t address, uint32_t value)
{
    // These writes bypass Apply: m_set doesn't learn of them, and a later reprogramming from the
    // settings may overwrite them.
    if (address < reg::Count)
        return m_registers.Write(address, value, true);
    return Apply([&] {
        if (address == kSwitchRegister)
            return SetSwitches(value & 0xFF);
        if (address == kLineLengthRegister) {
            // The register takes half the length, so the half must fit 16 bits and not be 0: 1 is
            // refused, 2 to 131071 pass. What gets written is half of GetTiming's length, not of
            // the value itself.
            CheckRange(value / 2, 1, UINT16_MAX, 1);
            m_set.fixedLineLength = value;
            return Write(reg::TimeUnit, GetTiming().lineLength / 2);
        }
        Require(address == kDumpRegister && value == 1, kFailure);
        DumpRegisters();
    });
}

// The pointer must be valid, as it is written before anything else. The line length read here is
// the one in effect, which may differ from the fixed one last written. The dump address reads as 0
// with success.
int CCameraOnSemiPython::ReadFpgaRegister(uint32_t address, uint32_t* value)
{
    *value = 0;
    switch (address) {
    case kSwitchRegister:
        return Give(value, m_set.switches);
    case kLineLengthRegister:
        return Give(value, GetTiming().lineLength);
    case kDumpRegister:
        return kSuccess;
    default:
        return address < reg::Count ? m_registers.Read(address, value, true) : kFailure;
    }
}

void CCameraOnSemiPython::SetSwitches(uint32_t switches)
{
    constexpr uint32_t kClockOfBothTables = 240;
    // Stores the new switches and keeps the bits that differ: from 0x48 to 0x08 leaves 0x40, so
    // only StartAnew acts. Storing first lets the steps below work with the new state. Switches
    // without a step here are merely looked up later through IsOn.
    const uint32_t changed = switches ^ std::exchange(m_set.switches, switches);
    if (changed & FixedLineLength)
        Write(reg::TimeUnit, GetTiming().lineLength / 2);
    // Reacts to a change in either direction, so clearing the bit reprograms the sensor just as
    // setting it does.
    if (changed & StartAnew)
        WhileStopped([&] { Reprogram(); });
    // Setting or clearing this switch moves the camera to the same fixed clock, whatever clock it
    // had before.
    if (changed & EightBitClocks)
        SetPixelClock(kClockOfBothTables);
}

void CCameraOnSemiPython::DumpRegisters()
{
    // Goes to the working directory and replaces an earlier dump. Addresses and values are both
    // hexadecimal, so register 16 appears as 10. A failed read throws and leaves the file
    // incomplete.
    std::ofstream file("RegisterMap.txt");
    Require(file.is_open(), kCannotOpenFile);
    file << "Registermap Dump\n\nRegister | Value \n" << std::hex;
    for (uint32_t address = 0; address < reg::Count; ++address)
        file << address << "  | " << Read(address, true) << '\n';
    // Closing flushes the buffer, so a full disk may show only now; the check has to come after
    // it.
    file.close();
    Require(!file.fail(), kCannotOpenFile);
}

}
