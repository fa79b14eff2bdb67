// Starting the module, putting it to sleep, and what it tells of itself.
#include "camera/omnivision/ov5640.h"

#include "camera/formats.h"
#include "camera/omnivision/registers.h"
#include "camera/omnivision/start_tables.h"
#include "link/event_record.h"
#include "platform/system.h"

using namespace camera::omnivision;

namespace camera {

// A camera that takes the place of another of the same kind carries on with its settings, so that
// InitSensor() can restore them later.
CCameraOmniOV5640::CCameraOmniOV5640(uint16_t sensorId, CDriverBase& device, const CCamera* previous)
    : CCamera(sensorId, device),
      m_registers(device.driver, sensorId),
      m_lens(m_registers),
      m_autofocus(m_lens, [&events = device.link.Events()] { events.Signal(VY_MSG_FOCUS_DONE); })
{
    // The cast gives null for no previous camera and for one of another kind; then m_set keeps the
    // values that Settings begins with.
    if (const auto camera = dynamic_cast<const CCameraOmniOV5640*>(previous)) {
        m_set = camera->m_set;
        m_set.lensPosition = camera->m_lens.LastPosition();
    }
    // Positions count up from 0 in the order of SensorFormats(), so moving a row of that table
    // moves the format here too.
    int32_t position = 0;
    for (const SensorFormat& format : SensorFormats())
        m_formats->AddFormat({.id = format.id,
                              .modeA = 3,
                              .modeC = format.halved ? VY_BINNING_X2 | VY_BINNING_Y2 : 0u,
                              .position = position++});
}

int CCameraOmniOV5640::AddFeatureIdentifiers(std::set<int>& i2cAddresses)
{
    i2cAddresses.insert(kBusAddress);
    return kSuccess;
}

int CCameraOmniOV5640::GetSensorInfo(SensorInfoRecord* info)
{
    return FillSensorInfo(info, {.model = "VY5203KF", .width = kWidth, .height = kHeight, .pixelSize = 140});
}

// ---- Start

int CCameraOmniOV5640::InitSensor(uint32_t keep)
{
    constexpr uint8_t kLensSpeed = 0x0C;
    return Guarded([&] {
        // If Program() throws, the sensor is woken all the same and m_started stays as it was.
        WhileAsleep([&] { Program(keep); });
        m_started = true;
        m_registers.WriteRegisterBits(reg::LensLow, kLensSpeed, bits::LensSpeed);
        if (keep)
            return RestoreImage();
        Check(SetSensorAutoEnable(VY_AUTO_SET_SENSOR_BOTH, 1));
        Check(Focus(VY_FOCUS_AUTO_ON, nullptr, 0));
    });
}

void CCameraOmniOV5640::Program(uint32_t keep)
{
    m_registers.WriteRegisterList(kReset);
    ResetBlocks();
    m_registers.WriteRegisterList(kStart);
    ApplySensorMode();
    WriteGammaCurve();
    if (!keep)
        Check(SetAutoReference(kUsualReference));
    SetJpegOutput(m_set.jpeg);
}

// The sensor goes on without this, too.
void CCameraOmniOV5640::ResetBlocks()
{
    constexpr int kTries = 5;
    // It is read back before each attempt, so registers that are right already aren't written, and
    // five writes are the most. A failed write ends it without an error.
    for (int tries = 0; tries < kTries && !m_registers.VerifyRegisterList(kBlocksOn); ++tries)
        if (Guarded([&] { m_registers.WriteRegisterList(kBlocksOn); }) != kSuccess)
            return;
}

void CCameraOmniOV5640::WriteGammaCurve()
{
    constexpr int kTries = 30;
    for (int tries = 0; tries < kTries; ++tries) {
        // A failed write counts like a wrong value read back: both lead to another attempt after 1
        // ms. After 30 of them the start fails.
        const int written = Guarded([&] { m_registers.WriteRegisterList(kGammaCurve); });
        if (written == kSuccess && m_registers.VerifyRegisterList(kGammaCurve))
            return;
        platform::SleepMs(1);
    }
    throw VYIErrorException(kFailure);
}

// What nobody else sets again.
void CCameraOmniOV5640::RestoreImage()
{
    Check(SetSensorAutoEnable(VY_AUTO_SET_SENSOR_BOTH, m_set.autoExposure));
    ProgramColorPreset(m_set.colorPreset);
    ProgramMirror(m_set.mirror);
    SetEffect(m_set.effect);
    if (m_set.lensPosition != 0)
        m_lens.SetPosition(m_set.lensPosition);
    if (m_set.autofocus)
        StartFocusRun(Autofocus::Run::Continuous);
}

// Without images no search would end by itself.
void CCameraOmniOV5640::StopWorkers()
{
    m_autofocus.Stop();
}

// ---- Standby

int CCameraOmniOV5640::BeginStandby()
{
    return Guarded([&] { FallAsleep(); });
}

// Also where an earlier attempt got lost.
int CCameraOmniOV5640::EndStandby()
{
    // A count of 1 makes WakeUp() go through to the sensor whatever it was before: 0, or 2 after a
    // lost call, becomes 1 and then 0.
    m_sleepers = 1;
    return Guarded([&] { WakeUp(); });
}

void CCameraOmniOV5640::FallAsleep()
{
    constexpr uint32_t kSettlingMs = 5;
    // The count rises before anything can fail, so the WakeUp() that follows always has something
    // to take back. Only the step from 0 to 1 touches the sensor.
    if (m_sleepers++ != 0)
        return;
    m_lens.Park();
    m_registers.WriteRegisterBits(reg::SystemControl, bits::PowerDown, bits::PowerDown);
    platform::SleepMs(kSettlingMs);
}

void CCameraOmniOV5640::WakeUp()
{
    constexpr uint32_t kSettlingMs = 5;
    // A call too many must not take the unsigned count below 0. From 2 to 1 the sensor goes on
    // sleeping; from 1 to 0 it wakes.
    if (m_sleepers == 0 || --m_sleepers != 0)
        return;
    const auto wake = [&] { m_registers.WriteRegisterBits(reg::SystemControl, 0, bits::PowerDown); };
    int woken = Guarded(wake);
    if (woken != kSuccess) // there would be no images any more
        woken = Guarded(wake);
    // Reached after a failure as well, so that the lens is brought back before the code is thrown.
    platform::SleepMs(kSettlingMs);
    m_lens.Return();
    Check(woken);
}

void CCameraOmniOV5640::WriteTogether(std::span<const RegValue> list)
{
    // A batch is launched with an image and LaunchBatch() waits for that, which in a sleeping
    // sensor would end in kTimeout.
    if (m_sleepers != 0)
        m_registers.WriteRegisterList(list);
    else
        m_registers.WriteRegisterListBatched(list);
}

}
