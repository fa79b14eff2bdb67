#include "device/board.h"

#include "base/errors.h"
#include "device/automatic/auto_contrast.h"
#include "device/automatic/auto_image_controller.h"
#include "device/automatic/auto_white_balance.h"
#include "device/automatic/measure.h"
#include "device/automatic/pixel_statistics.h"
#include "device/capture/engine.h"
#include "device/conversion/engine.h"
#include "device/device.h"
#include "device/digital_io.h"
#include "device/functions/eeprom.h"
#include "device/functions/functions.h"
#include "device/sensor/sensor_base.h"
#include "link/device_configuration.h"
#include "link/event_record.h"
#include "pictures/image_memory.h"

#include <vyra/vyra.h>

#include <algorithm>
#include <array>

namespace {

bool ControlsBrightness(const CDevice& device)
{
    return device.autoContrast.IsEnabled(CAutoContrastCtrl::Exposure) ||
           device.autoContrast.IsEnabled(CAutoContrastCtrl::Gain);
}

// An image that the camera has converted is only copied, and nothing is measured on the way.
renderer::ImageMeans OrMeasure(const renderer::ImageMeans& converted, const CapturedImage& image)
{
    if (converted.overall != 0)
        return converted;
    const ColorMeans colors = MeasureColors(image, {});
    return {MeasureBrightness(image, {}).value_or(0), colors.red, colors.green, colors.blue};
}

// Of those that an e2v sensor reads in turn with the main one: they have exposures of their own.
bool ShowsFurtherArea(CDevice& device, const ImageInformation& image)
{
    uint32_t areas = 0;
    return image.embeddedKind != 0 &&
           device.sensor.AoiSequenceCommandE2v(VY_AOI_GET_SEQUENCE, &areas, sizeof areas) == kSuccess &&
           areas != 0;
}

struct Exposed // what the brightness of a raw image depends on, beside the light
{
    double ms;
    std::array<uint32_t, 4> gains;

    bool operator==(const Exposed&) const = default;
};

Exposed HowExposed(CSensorBase& sensor)
{
    return {sensor.GetCurrentExposure(), sensor.settings.gains};
}

}

CBoard::CBoard(CDevice& device)
    : m_device(device),
      m_controller(std::make_unique<AutoImageControl::AutoImageController>(device)),
      m_measure(std::make_unique<CMeasure>())
{
    m_controller->SetFinishedCallback([this] { m_device.events.Signal(VY_MSG_BRIGHTNESS_DONE); });
}

CBoard::~CBoard() = default;

int CBoard::InitBoard()
{
    m_device.link.ReadMachineSettings();
    if (m_device.io.StartUp() != kSuccess || m_device.capture.InitCaptureEngine() != kSuccess)
        return kBoardInitFailed;
    return kSuccess;
}

void CBoard::ExitBoard(bool canBeResumed)
{
    Guarded([this] { m_device.sensor->OnBoardClose(); }); // threads and driver end all the same
    if (canBeResumed)
        m_device.capture.Shutdown();
    else
        m_device.capture.ExitCaptureEngine();
    m_outdatedCompletions = 0; // they are gone
    m_device.functions.CloseDevice();
}

uint32_t CBoard::GetCameraId(uint32_t address, uint32_t deviceId)
{
    if (m_device.link.board.IsGigE()) {
        EepromConfigurationBlock block{};
        return ReadDeviceConfiguration(deviceId, block) == kSuccess ? block.cameraId : 0;
    }
    uint8_t id = 0;
    for (int attempt = 0; attempt < 2; ++attempt)
        if (m_device.eeprom.ReadEeprom(static_cast<int32_t>(address), &id, 1) == kSuccess)
            return id;
    return 0;
}

void CBoard::PerImageStep(const CapturedImage& image, CMemoryElement& memory)
{
    // The controls leave out an image that arrives while the application changes settings.
    constexpr std::chrono::milliseconds kPatience{2};
    CDrvQueueMgr& link = m_device.link;
    if (HasControlsOn() && m_outdatedCompletions == 0 &&
        !ShowsFurtherArea(m_device, memory.GetInformation())) {
        if (const std::unique_lock turn{settingsLock, kPatience}) {
            const Exposed before = HowExposed(m_device.sensor);
            RunControls(image);
            // What waits now doesn't show a change yet: a sensor may take its time for it, and a program may
            // be slower than its camera.
            if (HowExposed(m_device.sensor) != before)
                Guarded([&] {
                    link.PollCompletions();
                    m_outdatedCompletions = link.GetWaitingCompletions();
                });
        }
    }
    Guarded([&] {
        ImageInformation information = memory.GetInformation();
        m_device.sensor.FocusPerImage(image, information.systemTime, &information);
        memory.SetInformation(information);
    });
}

void CBoard::OnCompletionHandled()
{
    if (m_outdatedCompletions > 0)
        --m_outdatedCompletions;
}

bool CBoard::HasControlsOn() const
{
    return ControlsBrightness(m_device) || m_device.autoWhiteBalance.IsEnabled() ||
           m_controller->GetMode() != 0;
}

void CBoard::RunControls(const CapturedImage& image)
{
    Guarded([&] {
        const renderer::ImageMeans means = OrMeasure(m_device.conversion.GetChannelMeans(), image);
        if (ControlsBrightness(m_device))
            m_device.autoContrast.ProcessImage(image, means.overall);
        if (m_device.autoWhiteBalance.IsEnabled())
            m_device.autoWhiteBalance.ProcessImage(image, means.red, means.green, means.blue);
    });
    Guarded([&] {
        if (m_controller->GetMode() != 0)
            m_controller->ProcessImage(image);
    });
}
