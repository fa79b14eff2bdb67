#include "camera/imx/imx_camera.h"

#include "camera/classic/model_name.h"
#include "camera/color_mode_groups.h"
#include "device/capture/timing.h"
#include "device/features/request_manager.h"
#include "platform/system.h"

#include <cstdio>

namespace camera::imx {

namespace {

constexpr uint32_t kStandbyRegister = 0x200;
constexpr uint16_t kDataLinkRegister = 0x1A1; // of the FPGA

// Power lines of the sensor, with the parameter that the board wants.
constexpr uint8_t kAllSupplies = 7;
constexpr uint8_t kMainSupply = 1;
constexpr uint16_t kSupplyParameter = 0x4A;

constexpr uint32_t kBlackReferenceOn = 2; // as the C interface tells it

enum Feature : uint32_t // of GetFeatureMask
{
    BitDepth = 0x1000,
    WideClocks = 0x40000,
};

constexpr bool IsKnownBoard(uint8_t type)
{
    return type == 0x60 || type == 0x62 || type == 0x64 || type == 0x84 || (type >= 0x8A && type <= 0x8C);
}

uint32_t Take(const void* buffer, uint32_t size)
{
    Check(size == sizeof(uint32_t) ? kSuccess : kInvalidParameter);
    return *static_cast<const uint32_t*>(buffer);
}

void Put(void* buffer, uint32_t size, uint32_t value)
{
    Check(size == sizeof(uint32_t) ? kSuccess : kInvalidParameter);
    *static_cast<uint32_t*>(buffer) = value;
}

bool TakeSwitch(const void* buffer, uint32_t size)
{
    const uint32_t value = Take(buffer, size);
    CheckRange(value, 0, 1, 1);
    return value == 1;
}

}

CCameraSonyImx::CCameraSonyImx(uint16_t sensorId, CDriverBase& device, const CommandBus& bus,
                               const CCamera* previous)
    : CCamera(sensorId, device),
      m_model(*FindModel(sensorId)),
      m_color(sensorId & 1),
      m_queue(device.queue),
      m_link(device),
      m_registers(std::make_unique<RegisterIO::CRegisterIO_RequestMgr>(
          m_requestManager = std::make_shared<CRequestManager>(device.driver, bus))),
      m_maxHeight(m_model.height)
{
    if (auto camera = dynamic_cast<const CCameraSonyImx*>(previous))
        m_set.gainBoost = camera->m_set.gainBoost;
}

int CCameraSonyImx::GetSensorInfo(SensorInfoRecord* info)
{
    return Guarded([&] {
        Check(info ? kSuccess : kInvalidParameter);
        Check(IsKnownBoard(m_queue.GetBoardType()) ? kSuccess : kInvalidParameter);
        const std::string name = ModelName(m_queue, m_model.code, m_color);
        std::snprintf(info->model, sizeof info->model, "%s", name.c_str());
        info->sensorId = m_sensorId;
        info->colour = m_color ? 2 : 1;
        info->width = m_model.width;
        info->height = m_maxHeight;
        info->masterGain = 1;
        info->redGain = info->greenGain = info->blueGain = m_color;
        info->globalShutter = 1;
        info->pixelSize = m_model.pixelSize;
        info->firstPixel = 0;
    });
}

int CCameraSonyImx::StartStream()
{
    return Guarded([&] {
        EnterStandby();
        Check(m_device.messages.SetControlBits(0, kMainSupply, kSupplyParameter));
    });
}

int CCameraSonyImx::StopStream()
{
    const Settings kept = m_set;
    const int result = InitSensor(1);
    if (result != kSuccess || kept.pixelClock == 0) // 0: there was nothing yet to put back
        return result;
    return Guarded([&] {
        WhileInStandby([&] {
            WriteBitModeRegisters(kept.bitMode);
            m_set = kept;
            UpdatePixelClockList();
            SetPixelClock(kept.pixelClock);
            SetFrameRateInternal(kept.frameRate);
            SetExposureLines(ExposureLines(kept.exposure));
            RunUpdateList(Change::All);
        });
    });
}

int CCameraSonyImx::DeviceFeature(uint32_t command, void* buffer, uint32_t size)
{
    const auto need = [&](uint32_t feature) { Check(GetFeatureMask() & feature ? kSuccess : kNotSupported); };
    return Guarded([&] {
        Check(buffer ? kSuccess : kInvalidParameter);
        switch (command) {
        case VY_DEVICE_FEATURE_CAPS:
            return Put(buffer, size, GetFeatureMask());

        case VY_DEVICE_FEATURE_BLACK_REFERENCE_CAPS:
            return Put(buffer, size, kBlackReferenceOn);
        case VY_DEVICE_FEATURE_BLACK_REFERENCE_DEFAULT:
            return Put(buffer, size, 0);
        case VY_DEVICE_FEATURE_GET_BLACK_REFERENCE:
            return Put(buffer, size, m_blackReference ? kBlackReferenceOn : 0);
        case VY_DEVICE_FEATURE_SET_BLACK_REFERENCE:
            if (const bool on = Take(buffer, size) == kBlackReferenceOn; on != m_blackReference)
                WhileInStandby([&] {
                    ChangeConfigExtraWord(kBlackReferenceBit, on);
                    m_blackReference = on;
                });
            return;

        case VY_DEVICE_FEATURE_BIT_DEPTHS:
            need(Feature::BitDepth);
            return Put(buffer, size, 2 | 4);
        case VY_DEVICE_FEATURE_BIT_DEPTH_DEFAULT:
            need(Feature::BitDepth);
            return Put(buffer, size, 2);
        case VY_DEVICE_FEATURE_GET_BIT_DEPTH:
            need(Feature::BitDepth);
            return Put(buffer, size, m_set.bitMode);
        case VY_DEVICE_FEATURE_SET_BIT_DEPTH:
            need(Feature::BitDepth);
            return SelectTimingMap(Take(buffer, size));

        case VY_DEVICE_FEATURE_WIDE_CLOCK_DEFAULT:
            need(Feature::WideClocks);
            return Put(buffer, size, 0);
        case VY_DEVICE_FEATURE_GET_WIDE_CLOCK:
            need(Feature::WideClocks);
            return Put(buffer, size, m_wideClocks);
        case VY_DEVICE_FEATURE_SET_WIDE_CLOCK:
            need(Feature::WideClocks);
            if (const bool on = TakeSwitch(buffer, size); on != m_wideClocks) {
                m_wideClocks = on;
                WhileInStandby([&] { RunUpdateList(Change::WideClocks); });
            }
            return;

        case VY_DEVICE_FEATURE_LEVEL_TRIGGER_DEFAULT:
            return Put(buffer, size, 0);
        case VY_DEVICE_FEATURE_GET_LEVEL_TRIGGER:
            return Put(buffer, size, m_levelTrigger);
        case VY_DEVICE_FEATURE_SET_LEVEL_TRIGGER:
            if (const bool on = TakeSwitch(buffer, size); on != m_levelTrigger)
                WhileInStandby([&] {
                    ChangeConfigExtraWord(kLevelTriggerBit, on);
                    m_levelTrigger = on;
                });
            return;

        case VY_DEVICE_FEATURE_GET_KEEP_RATE:
            return Put(buffer, size, m_keepFrameRate);
        case VY_DEVICE_FEATURE_SET_KEEP_RATE:
            m_keepFrameRate = Take(buffer, size) != 0;
            return;

        default:
            return DeviceFeatureLineScan(command, buffer, size);
        }
    });
}

int CCameraSonyImx::WriteFpgaRegister(uint32_t address, uint32_t value)
{
    if (address != kDebugRegister)
        return m_registers.Write(address, value, true);
    return Guarded([&] {
        const bool pulse = ((m_debug ^ value) & Debug::StepStandby) || (value & Debug::PulseStandby);
        m_debug = value & 0xFF & ~Debug::PulseStandby;
        if (pulse)
            WhileInStandby([] {});
    });
}

int CCameraSonyImx::ReadFpgaRegister(uint32_t address, uint32_t* value)
{
    if (address == kDebugRegister)
        return Give(value, m_debug);
    *value = 0xFF;
    return m_registers.Read(address, value, true);
}

int CCameraSonyImx::ColorConverter(uint32_t colorMode, uint32_t* converters)
{
    constexpr uint32_t kCameraItself = 8;
    if (IsSensorRawMode(colorMode))
        return kSuccess;
    if (m_channels > 1)
        *converters &= ~kCameraItself;
    if (!IsEightBitMode(colorMode) && m_channels > (m_queue.IsBoardFamily80() ? 1 : 2))
        *converters = 0;
    if (m_color && m_set.aoi.height == 2)
        *converters = 0;
    return kSuccess;
}

CCameraSonyImx::Standby CCameraSonyImx::EnterStandby()
{
    Standby state;
    uint32_t endless = 0;
    if (m_queue.IsRunningOrThrow() && m_queue.IsLiveAndFlag(&endless)) {
        state.wasLive = true;
        m_queue.StopLive(0x4000);
    }
    if (!m_inStandby) {
        StopDataInterface();
        SetBits(kStandbyRegister, 1, true);
        m_inStandby = true;
        state.entered = true;
    }
    return state;
}

void CCameraSonyImx::LeaveStandby(Standby state)
{
    if (m_inStandby && state.entered) {
        SetBits(kStandbyRegister, 1, false);
        StartDataInterface();
        if (m_triggerActive)
            platform::SleepMs(20);
        else {
            // The first frame may still be exposed with the old settings.
            m_queue.GetTimeoutControl()->SetExposureAndFrameRate(m_set.exposure, m_set.frameRate);
            const uint32_t frame = m_queue.GetFramePeriodMs();
            Check(m_device.messages.SendTimedCommand(1, frame, frame, frame));
        }
        m_inStandby = false;
    }
    if (state.wasLive)
        m_queue.Host().CaptureVideo(0, 0);
}

void CCameraSonyImx::StopDataInterface()
{
    Check(m_link.PowerDown());
    ChangeFpga(kDataLinkRegister, 1, 0);
}

void CCameraSonyImx::StartDataInterface()
{
    ChangeFpga(kDataLinkRegister, 0, 1);
    if (const uint32_t settle = GetDataInterfaceSettleMs(); settle != 0)
        platform::SleepMs(settle + 10);
    Check(m_link.PowerUp());
}

void CCameraSonyImx::PowerCycle()
{
    Check(m_device.messages.SetControlBits(0, kAllSupplies, kSupplyParameter));
    Check(m_device.bus.SendMessageA240(kSupplyParameter, nullptr));
    Check(m_device.messages.SetControlBits(1, kAllSupplies, kSupplyParameter));
    platform::SleepMs(20);

    // The sensor has forgotten everything.
    m_registers.InvalidateAll();
    m_written = {};
}

void CCameraSonyImx::WriteWord(uint32_t address, uint32_t value)
{
    Write(address, value & 0xFF);
    Write(address + 1, value >> 8 & 0xFF);
}

void CCameraSonyImx::WriteAll(std::span<const RegisterValue> values)
{
    for (const auto& [address, value] : values)
        Write(address, value);
}

void CCameraSonyImx::WriteBitModeRegisters(uint32_t bitMode)
{
    Check(bitMode == 2 || bitMode == 4 ? kSuccess : kInvalidParameter);
    CheckInStandby();
    WriteAll(GetBitModeRegisters(bitMode));
}

void CCameraSonyImx::ChangeFpga(uint16_t address, uint32_t clear, uint32_t set)
{
    uint32_t value = 0;
    Check(m_device.messages.ReadFpgaRegister(address, &value));
    Check(m_device.messages.WriteFpgaRegister(address, (value & ~clear) | set));
}

void CCameraSonyImx::ChangeConfigExtraWord(uint32_t bit, bool set)
{
    uint32_t word = 0;
    Check(m_queue.GetConfigExtraWord(&word));
    Check(m_queue.SetConfigExtraWord(set ? word | bit : word & ~bit));
}

}
