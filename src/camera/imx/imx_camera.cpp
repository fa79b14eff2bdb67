/*
 * Builds the state that all cameras of the family share, answers their device feature commands and
 * offers the register writes that the designs are made of. A feature command checks its input,
 * changes m_set and, where the sensor has to follow, does so in standby. The checks throw, and
 * Apply turns that into an error code and puts m_set and m_pending back. Register helpers differ
 * in their path: some go through the cache, others send their bytes directly or in one command.
 */
#include "camera/imx/imx_camera.h"

#include "base/board_types.h"
#include "camera/feature_bits.h"
#include "camera/model_name.h"
#include "img/color_mode_groups.h"
#include "platform/registry.h"

namespace camera::imx {

namespace {

constexpr uint32_t kBlackReferenceOn = 2; // as the C interface tells it

constexpr bool IsKnownBoard(uint8_t type)
{
    return type == board::kUsb3KA || type == board::kUsb3KB || type == board::kUsb3KG ||
           type == board::kGigEKG || (type >= 0x8A && type <= 0x8C);
}

// Asked once for each camera, when its timing maps are built, so a changed setting counts from the
// next camera object on. Values other than 1 leave the clock out.
bool OffersAdditionalClock()
{
    return platform::LibrarySetting(platform::Root::Machine, "SonyAdditional10BitPixelclockSupported") == 1;
}

// A value other than 0 or 1 is an error, not "on".
bool GetSwitch(const CommandBuffer& buffer)
{
    const uint32_t value = buffer.In();
    CheckRange(value, 0, 1, 1);
    return value == 1;
}

}

// FindModel's answer is dereferenced unchecked, so the sensor number has to be one of this
// family's models. An odd number means a color sensor. The request manager is created inside the
// initializer of m_registers because the register access needs it.
CCameraSonyImx::CCameraSonyImx(uint16_t sensorId, CDriverBase& device, const Wiring& wiring,
                               const CCamera* previous)
    : CCamera(sensorId, device),
      m_model(*FindModel(sensorId)),
      m_wiring(wiring),
      m_color(sensorId & 1),
      m_link(device.link),
      m_lvds(device),
      m_registers(std::make_unique<RegisterIO::CRegisterIO_RequestMgr>(
          m_requestManager = std::make_shared<CRequestManager>(device.driver, wiring.bus))),
      m_timingMaps(BuildTimingMaps(m_model.clocks, m_link.board.IsGigE(), OffersAdditionalClock()))
{
    m_set.maxHeight = m_model.height;
    m_set.sourceGain = wiring.sourceGain;
    // Null if there was no previous camera or it was of another family; then the defaults stay.
    if (auto camera = dynamic_cast<const CCameraSonyImx*>(previous)) {
        m_set.gainBoost = camera->m_set.gainBoost;
        m_set.beforeLong = camera->m_set.beforeLong;
        m_set.longExposureRate = camera->m_set.longExposureRate;
        // It starts without the long exposure.
        m_set.sourceGain =
            camera->m_set.longExposure ? camera->m_set.usualSourceGain : camera->m_set.sourceGain;
        // A sensor without a mirror register starts unmirrored, whatever the previous one had.
        m_set.mirror = wiring.mirror ? camera->m_set.mirror : 0;
    }
    FillImageFormatList();
    m_sequencer = MakeSequencer(device, *m_requestManager, wiring.sequencer);
}

void CCameraSonyImx::FillImageFormatList()
{
    // Modes that the sensor or the board can do; a compact board offers none. The sum of both
    // belongs to the second branch.
    const uint32_t possible = IsOnCompactBoard() ? 0 : m_model.subsampling | m_link.board.subsamplingModes;
    // A copy, as the model's table is constant and shared.
    std::vector<CenteredFormat> formats(m_model.formats.begin(), m_model.formats.end());
    for (CenteredFormat& format : formats)
        if (format.subsampling & ~possible) // then it is a smaller part of the sensor
            format.subsampling = 0;
    m_formats->AddCentered(formats, m_model.width, m_model.height, m_wiring.stepX, 2);
}

int CCameraSonyImx::GetSensorInfo(SensorInfoRecord* info)
{
    // The answer is given for known boards only, since the model name depends on the board.
    if (!IsKnownBoard(m_link.board.type))
        return kInvalidParameter;
    return FillSensorInfo(info, {.model = ModelName(m_link.board, m_model.code, m_color),
                                 .color = uint8_t(m_color ? VY_SENSOR_BAYER : VY_SENSOR_MONO),
                                 .width = m_model.width,
                                 .height = m_set.maxHeight,
                                 .pixelSize = m_wiring.pixelSize,
                                 .globalShutter = true});
}

int CCameraSonyImx::DeviceFeature(uint32_t command, void* data, uint32_t size)
{
    // Everything below runs inside Apply, so each failed check leaves the settings as they were.
    const CommandBuffer buffer{data, size};
    // Refuses commands for features that GetFeatureMask does not name.
    const auto need = [&](feature::Bit bit) { Check(GetFeatureMask() & bit ? kSuccess : kNotSupported); };
    return Apply([&] {
        Check(data ? kSuccess : kInvalidParameter);
        switch (command) {
        case VY_DEVICE_FEATURE_CAPS:
            return buffer.Put(GetFeatureMask());

        case VY_DEVICE_FEATURE_BLACK_REFERENCE_CAPS:
            return buffer.Put(kBlackReferenceOn);
        case VY_DEVICE_FEATURE_BLACK_REFERENCE_DEFAULT:
            return buffer.Put(0);
        case VY_DEVICE_FEATURE_GET_BLACK_REFERENCE:
            return buffer.Put(m_set.blackReference ? kBlackReferenceOn : 0);
        case VY_DEVICE_FEATURE_SET_BLACK_REFERENCE:
            // Only 0 and 2 pass, the step being 2. A value that is already set does not send the
            // sensor through standby.
            CheckRange(buffer.In(), 0, kBlackReferenceOn, kBlackReferenceOn);
            if (const bool on = buffer.In() == kBlackReferenceOn; on != m_set.blackReference)
                WhileInStandby([&] {
                    ChangeCaptureWord(kBlackReferenceBit, on);
                    m_set.blackReference = on;
                });
            return;

        case VY_DEVICE_FEATURE_BIT_DEPTHS:
            need(feature::BitDepth);
            return buffer.Put(kTenBits | kTwelveBits);
        case VY_DEVICE_FEATURE_BIT_DEPTH_DEFAULT:
            need(feature::BitDepth);
            return buffer.Put(kTenBits);
        case VY_DEVICE_FEATURE_GET_BIT_DEPTH:
            need(feature::BitDepth);
            return buffer.Put(m_set.bitMode);
        case VY_DEVICE_FEATURE_SET_BIT_DEPTH:
            need(feature::BitDepth);
            return SelectTimingMap(buffer.In());

        case VY_DEVICE_FEATURE_WIDE_CLOCK_DEFAULT:
            need(feature::WideClock);
            return buffer.Put(0);
        case VY_DEVICE_FEATURE_GET_WIDE_CLOCK:
            need(feature::WideClock);
            return buffer.Put(m_set.wideClocks);
        case VY_DEVICE_FEATURE_SET_WIDE_CLOCK:
            need(feature::WideClock);
            if (const bool on = GetSwitch(buffer); on != m_set.wideClocks) {
                // Set before the steps run, because they read the choice from m_set.
                m_set.wideClocks = on;
                WhileInStandby([&] { RunUpdateList(Change::WideClocks); });
            }
            return;

        case VY_DEVICE_FEATURE_LEVEL_TRIGGER_DEFAULT:
            return buffer.Put(0);
        case VY_DEVICE_FEATURE_GET_LEVEL_TRIGGER:
            return buffer.Put(m_set.levelTrigger);
        case VY_DEVICE_FEATURE_SET_LEVEL_TRIGGER:
            if (const bool on = GetSwitch(buffer); on != m_set.levelTrigger)
                WhileInStandby([&] {
                    ChangeCaptureWord(kLevelTriggerBit, on);
                    m_set.levelTrigger = on;
                });
            return;

        case VY_DEVICE_FEATURE_SOURCE_GAIN_RANGE:
        case VY_DEVICE_FEATURE_SOURCE_GAIN_DEFAULT:
        case VY_DEVICE_FEATURE_GET_SOURCE_GAIN:
        case VY_DEVICE_FEATURE_SET_SOURCE_GAIN:
            need(feature::SourceGain);
            return DeviceFeatureSourceGain(command, buffer);

        case VY_DEVICE_FEATURE_GET_KEEP_RATE:
            return buffer.Put(m_keepFrameRate);
        case VY_DEVICE_FEATURE_SET_KEEP_RATE:
            // Any number but 0 switches it on, unlike the switches above. It is not part of m_set,
            // so Apply does not restore it.
            m_keepFrameRate = buffer.In() != 0;
            return;

        default:
            // Commands not known here are left to the line scan, which has the last word on them.
            return DeviceFeatureLineScan(command, buffer);
        }
    });
}

int CCameraSonyImx::WriteFpgaRegister(uint32_t address, uint32_t value)
{
    if (address != kDebugRegister)
        return m_registers.Write(address, value, true);
    return Apply([&] {
        // A pulse follows when StepStandby changes in either direction, or on each write with
        // PulseStandby. From 0, the value 0xC0 gives a pulse and leaves 0x40; writing 0x40 again
        // gives none.
        const bool pulse = ((m_debug ^ value) & Debug::StepStandby) || (value & Debug::PulseStandby);
        m_debug = value & 0xFF & ~Debug::PulseStandby;
        if (pulse)
            WhileInStandby([] {});
    });
}

int CCameraSonyImx::ReadFpgaRegister(uint32_t address, uint32_t* value)
{
    // The debug switches exist in this object only, so no register is read for them.
    if (address == kDebugRegister)
        return Give(value, m_debug);
    *value = 0xFF;
    return m_registers.Read(address, value, true);
}

int CCameraSonyImx::ColorConverter(uint32_t colorMode, uint32_t* converters)
{
    constexpr uint32_t kCameraItself = 8;
    const bool processed = !IsSensorRawMode(colorMode);
    // With more than one channel the camera cannot convert by itself; the other converters stay.
    if (processed && m_channels > 1)
        *converters &= ~kCameraItself;
    // More than 8 bits leave no converter from two channels on with GigE, from three on otherwise.
    if (!IsEightBitMode(colorMode) && m_channels > (m_link.board.IsGigE() ? 1 : 2))
        *converters = 0;
    if (processed && m_color && m_set.aoi.height == 2)
        *converters = 0;
    return kSuccess;
}

void CCameraSonyImx::WriteWord(uint32_t address, uint32_t value)
{
    // 0x0BF4 puts 0xF4 at the address and 0x0B at the next one.
    Write(address, value & 0xFF);
    Write(address + 1, value >> 8 & 0xFF);
}

void CCameraSonyImx::WriteWord(uint32_t address, uint32_t value, uint32_t highMask)
{
    Write(address, value & 0xFF);
    WriteMasked(address + 1, value >> 8, highMask);
}

void CCameraSonyImx::WriteDirect(uint32_t address, uint32_t value, uint32_t bytes)
{
    // The shift is worked out before the mask, so each round takes the next higher byte.
    for (uint32_t i = 0; i < bytes; ++i)
        WriteDirect(address + i, value >> 8 * i & 0xFF);
}

// Goes past the register cache.
void CCameraSonyImx::WriteAtOnce(uint32_t address, uint32_t value, uint32_t bytes)
{
    // The address goes high byte first, the data low byte first. There is room for four bytes of
    // data.
    const uint8_t target[]{static_cast<uint8_t>(address >> 8), static_cast<uint8_t>(address)};
    std::array<uint8_t, sizeof value> data{};
    for (uint32_t i = 0; i < bytes; ++i) {
        data[i] = static_cast<uint8_t>(value >> 8 * i);
        // Comes before the write, so that the cache holds no old value even if the write fails.
        Check(m_registers.Invalidate(address + i));
    }
    Check(m_requestManager->Write(target, std::span(data).first(bytes)));
}

void CCameraSonyImx::WriteStartRegisters()
{
    for (const auto& [address, value] : m_model.registers.start)
        Write(address, value);
}

void CCameraSonyImx::WriteBitModeRegisters(uint32_t bitMode)
{
    // Throws outside standby, before the first register is touched. Any mode other than ten bits
    // takes the values for twelve.
    CheckInStandby();
    for (const auto& [address, tenBits, twelveBits] : m_model.registers.depth)
        Write(address, bitMode == kTenBits ? tenBits : twelveBits);
}

void CCameraSonyImx::ChangeFpga(uint16_t address, uint32_t clear, uint32_t set)
{
    uint32_t value = 0;
    Check(m_device.messages.ReadFpgaRegister(address, &value));
    // Reads, changes and writes back, so the other bits survive. A bit in both masks ends up set.
    Check(m_device.messages.WriteFpgaRegister(address, (value & ~clear) | set));
}

}
