// What the camera tells of itself, its device features, and the registers for service.
#include "camera/cmosis/cmv_camera.h"

#include "base/board_types.h"
#include "camera/feature_bits.h"
#include "camera/sequencer_registers.h"
#include "link/features/request_manager.h"
#include "oslib/one_of.h"
#include "platform/registry.h"

namespace camera::cmosis {

namespace {

// The request manager gets these bus settings for its register accesses. One access carries one
// address byte, of which 7 bits count, and one data byte, so wider values are split over
// consecutive addresses.
constexpr CommandBus kSerialBus{
    .busType = 0,
    .addressBytes = 1,
    .addressBits = 7,
    .dataBytes = 1,
    .dataBits = 8,
    .command = 0x14,
    .clock = 10'000'000,
};

// Three consecutive byte registers hold one exposure, as ProgramTiming writes it with a length of
// 3.
constexpr uint16_t kExposureRegisters[]{reg::Exposure, reg::Exposure + 1, reg::Exposure + 2};
constexpr uint16_t kRowRegisters[]{reg::WindowRow, reg::WindowRow + 1, reg::WindowRow + 2,
                                   reg::WindowRow + 3};

}

// Members are initialized in the order of their declaration, so m_model must stay declared before
// m_color and m_mostLines, which read it.
CCameraCmosisCmv::CCameraCmosisCmv(uint16_t sensorId, CDriverBase& device, const CCamera* previous)
    : CCamera(sensorId, device),
      m_model(ModelOf(sensorId)),
      m_color(sensorId == m_model.colorId),
      m_link(device.link),
      m_lvds(device),
      m_fpnControl(device.driver),
      m_mostLines(m_model.height)
{
    // The cast yields null when there is no predecessor and also when it is of another class; both
    // cases take the else branch. Of the predecessor's settings in m_set only secondPercent is
    // carried over, the others start from their defaults.
    if (const auto camera = dynamic_cast<const CCameraCmosisCmv*>(previous)) {
        m_wideClocks = camera->m_wideClocks;
        m_knowsBlackCalibration = camera->m_knowsBlackCalibration;
        m_blackCalibration = camera->m_blackCalibration;
        m_fpnWanted = camera->m_fpnWanted;
        m_set.secondPercent = camera->m_set.secondPercent;
    } else {
        // Wide clocks need the machine's setting to be exactly 1 and a board that has neither
        // blockStatus nor belongs to the new GigE types. The setting is read only here, so a later
        // change of it does not reach a camera that has a predecessor of this class.
        m_wideClocks =
            platform::LibrarySetting(platform::Root::Machine, "CMOSIS_KG1_CompatibilityMode") == 1 &&
            !m_link.board.blockStatus && !m_link.board.IsNewGigEKAOrKG();
    }
    m_formats->AddCentered(m_model.formats, kWidth, m_model.height, 4, 2);

    // The sequencer is built on the request manager, so this must exist before MakeSequencer
    // dereferences it.
    m_requestManager = std::make_shared<CRequestManager>(device.driver, kSerialBus);
    m_sequencer = MakeSequencer(device, *m_requestManager, {kExposureRegisters, {}, {}, kRowRegisters});
    m_sequencer->AddRegister(m_sequencer->GetRegisterStore(sequencer::AoiOffsetX),
                             sequencer::RegisterKind::Feature, capability::CropX);
}

int CCameraCmosisCmv::GetSensorInfo(SensorInfoRecord* info)
{
    if (!IsOneOf(m_link.board.type, {board::kUsb3KA, board::kUsb3KB, board::kUsb3KG, board::kGigEKG,
                                     board::kNewGigEKH, board::kNewGigEKA, board::kNewGigEKG}))
        return kInvalidParameter;
    // Color is decided first, then the near infrared id; any other id of the model counts as
    // monochrome.
    const Spectrum spectrum = m_color                                ? Spectrum::Color
                              : m_sensorId == m_model.nearInfraredId ? Spectrum::NearInfrared
                                                                     : Spectrum::Mono;
    // The height is m_mostLines and not that of the model, so a call of SetLineCount changes what
    // is reported here.
    return FillSensorInfo(info, {.model = ModelName(m_link.board, m_model.code, spectrum),
                                 .color = uint8_t(m_color ? VY_SENSOR_BAYER : VY_SENSOR_MONO),
                                 .width = kWidth,
                                 .height = m_mostLines,
                                 .pixelSize = 550,
                                 .globalShutter = true,
                                 .firstPixel = 1});
}

// ---- Device features

int CCameraCmosisCmv::DeviceFeature(uint32_t command, void* data, uint32_t size)
{
    const CommandBuffer buffer{data, size};
    // The helpers below throw their return codes, and so does Change. Guarded turns them back into
    // the code that this public operation answers.
    return Guarded([&] {
        Require(data != nullptr);
        switch (command) {
        case VY_DEVICE_FEATURE_CAPS:
            // The bool serves as a factor of 0 or 1: the correction's bit disappears once
            // SwitchFpnCorrection has learned that the camera holds no such data.
            return buffer.Put(feature::Merge | feature::SourceGain | feature::BlackReference |
                              feature::BitDepth | feature::RawTemperature |
                              m_hasFpnData * feature::FpnCorrection);

        case VY_DEVICE_FEATURE_SOURCE_GAIN_RANGE:
        case VY_DEVICE_FEATURE_SOURCE_GAIN_DEFAULT:
        case VY_DEVICE_FEATURE_GET_SOURCE_GAIN:
        case VY_DEVICE_FEATURE_SET_SOURCE_GAIN:
            return SourceGainFeature(command, buffer);

        case VY_DEVICE_FEATURE_BLACK_REFERENCE_CAPS:
            return buffer.Put(1);
        case VY_DEVICE_FEATURE_BLACK_REFERENCE_DEFAULT:
            return buffer.Put(0);
        case VY_DEVICE_FEATURE_GET_BLACK_REFERENCE:
            return buffer.Put(m_set.blackReference);
        case VY_DEVICE_FEATURE_SET_BLACK_REFERENCE:
            // The range is checked outside Change, so a bad value is refused before any setting or
            // register is touched.
            CheckRange(buffer.In(), 0, 1, 1);
            return Change([&] {
                m_set.blackReference = buffer.In() == 1;
                // The register also holds the gain boost, so GainControl builds the whole value
                // from the settings instead of writing this bit alone.
                Write(reg::GainControl, GainControl());
            });

        case VY_DEVICE_FEATURE_BIT_DEPTHS:
            return buffer.Put(uint32_t(Depth::Bits10) | uint32_t(Depth::Bits12));
        case VY_DEVICE_FEATURE_BIT_DEPTH_DEFAULT:
            return buffer.Put(uint32_t(Depth::Bits10));
        case VY_DEVICE_FEATURE_GET_BIT_DEPTH:
            return buffer.Put(uint32_t(m_clock.depth));

        case VY_DEVICE_FEATURE_RAW_TEMPERATURE:
            buffer.Expect();
            // The low byte comes from the first register and the high byte from the next: 0x34 and
            // 0x12 give 0x1234. The shift binds tighter than the bitwise or.
            return buffer.Put(Read(reg::Temperature) | Read(reg::Temperature + 1) << 8);

        default:
            // What is left must be a command of the line merging; anything else ends here with
            // kNotSupported.
            Require(LineScan::IsCommand(command), kNotSupported);
            return MergeFeature(command, buffer);
        }
    });
}

// Gains are signed steps around the base that belongs to the current clock. The default branch is
// the setter, which relies on DeviceFeature passing on no more than these four commands.
void CCameraCmosisCmv::SourceGainFeature(uint32_t command, const CommandBuffer& buffer)
{
    constexpr int32_t kLowest = -10, kHighest = 4;
    switch (command) {
    case VY_DEVICE_FEATURE_SOURCE_GAIN_RANGE:
        return buffer.PutRecord(std::array<int32_t, 3>{kLowest, kHighest, 1});
    case VY_DEVICE_FEATURE_SOURCE_GAIN_DEFAULT:
        return buffer.PutRecord(int32_t{0});
    case VY_DEVICE_FEATURE_GET_SOURCE_GAIN:
        return buffer.PutRecord(m_set.sourceGain);
    default:
        const auto gain = buffer.In<int32_t>();
        Require(gain >= kLowest && gain <= kHighest);
        Change([&] {
            m_set.sourceGain = gain;
            // Only the offset is kept in m_set, as the base depends on the clock. With a base of
            // 40, a gain of -3 would write 37, and ProgramSettings can form the sum anew at any
            // time.
            Write(reg::Gain, m_clock.GainBase() + gain);
        });
    }
}

// ---- Registers

void CCameraCmosisCmv::Write16(uint16_t address, uint32_t value)
{
    // Write keeps just the lowest 8 bits, so the value needs no mask here: 0x3F86 puts 0x86 at the
    // address and 0x3F at the next one. Bits above the sixteenth are dropped.
    Write(address, value);
    Write(address + 1, value >> 8);
}

uint32_t CCameraCmosisCmv::Read(uint16_t address)
{
    uint32_t value = 0;
    Check(m_device.spi.ReadRegister(address, &value));
    return value & 0xFF;
}

uint32_t CCameraCmosisCmv::ExposureControl() const
{
    return bits::UsualExposure | (m_set.secondPercent != kSameExposure ? bits::DualExposure : 0);
}

uint32_t CCameraCmosisCmv::GainControl() const
{
    return (m_set.gainBoost ? bits::GainBoost : 0) | (m_set.blackReference ? bits::BlackReference : 0);
}

// After a change that failed half-way.
void CCameraCmosisCmv::ProgramSettings()
{
    // Apply restores m_set before it calls this, so the former state is what gets written. The
    // first failing step throws and skips the rest; Apply then keeps m_needsProgramming set, and
    // the next change starts with another attempt.
    ClearWindows();
    ProgramArea();
    Write(reg::ExposureControl, ExposureControl());
    Write(reg::Gain, m_clock.GainBase() + m_set.sourceGain);
    ProgramTiming();
    ShowTestImage();
}

// The next change of the timing writes its own values again.
int CCameraCmosisCmv::SetExtendedRegister(uint32_t address, uint16_t value)
{
    // The address is compared in its full 32 bits, so the cast below cannot turn a larger number
    // into one of the permitted registers. The value goes straight to the sensor and m_set does
    // not learn of it.
    if (!IsOneOf(address, {reg::BlackLevel, reg::BlackLevel + 1, reg::GainControl}))
        return kInvalidParameter;
    return m_device.spi.WriteRegister(static_cast<uint16_t>(address), value);
}

int CCameraCmosisCmv::GetExtendedRegister(uint32_t address, uint16_t* value)
{
    if (!value || !IsOneOf(address, {reg::BlackLevel, reg::BlackLevel + 1, reg::GainControl}))
        return kFailure;
    // The sensor is asked and not m_set, so a value from SetExtendedRegister can be read back
    // until the timing is programmed again.
    uint32_t found = 0;
    const int code = m_device.spi.ReadRegister(static_cast<uint16_t>(address), &found);
    return Give(value, static_cast<uint16_t>(found), code);
}

}
