#include "auto/auto_image_controller.h"

#include "camera/sensor_base.h"
#include "device/device.h"
#include "device/errors.h"

#include <cstddef>
#include <cstring>
#include <mutex>

namespace AutoImageControl {

namespace {

constexpr uint32_t kVersion = 1;
constexpr uint32_t kMaxSkippedImages = 1000;

// White pixels: their share aimed at, and how far it may be off.
constexpr uint32_t kMaxTarget = 20, kMaxTolerance = 10; // %

uint32_t StepsPerPercent(uint32_t granularity)
{
    return granularity == 0 ? 1 : granularity == 1 ? 10 : 100;
}

VY_PEAK_WHITE DefaultConfiguration()
{
    VY_PEAK_WHITE configuration{};
    configuration.version = kVersion;
    configuration.skip_frames = 4;
    configuration.tolerance = 1;
    configuration.target = kMaxTarget;
    configuration.channel = 7;
    return configuration;
}

bool IsValid(const VY_PEAK_WHITE& c, const Rect& image)
{
    const uint32_t steps = StepsPerPercent(c.granularity);
    const bool isChannel = c.channel == 1 || c.channel == 2 || c.channel == 4 || c.channel == 7;
    const bool hasArea = c.area.width != 0 && c.area.height != 0;
    const bool fits = c.area.x >= int32_t(image.x0) && c.area.y >= int32_t(image.y0) &&
                      int64_t(c.area.x) + c.area.width <= int64_t(image.x1) + 1 &&
                      int64_t(c.area.y) + c.area.height <= int64_t(image.y1) + 1;
    const bool isInOrder = c.exposure_min == 0 || c.exposure_max == 0 || c.exposure_min < c.exposure_max;
    return c.granularity <= 2 && c.channel_mode <= 2 && isChannel && c.skip_frames <= kMaxSkippedImages &&
           c.tolerance <= kMaxTolerance * steps && c.target >= 1 && c.target <= kMaxTarget * steps &&
           (!hasArea || fits) && isInOrder;
}

int Fill(void* record, const VY_PEAK_WHITE& configuration)
{
    uint32_t version = 0;
    std::memcpy(&version, record, sizeof version);
    if (version != kVersion)
        return kInvalidParameter;
    std::memcpy(record, &configuration, offsetof(VY_PEAK_WHITE, r));
    return kSuccess;
}

}

struct AutoImageController::State
{
    explicit State(CDevice& device) : device(device) {}

    CDevice& device;
    std::mutex mutex; // of all below
    uint32_t mode = 0;
    VY_PEAK_WHITE configuration = DefaultConfiguration();
    std::function<void()> finished;
};

AutoImageController::AutoImageController(CDevice& device) : m_state(std::make_unique<State>(device)) {}

AutoImageController::~AutoImageController() = default;

uint32_t AutoImageController::GetMode() const
{
    std::lock_guard lock(m_state->mutex);
    return m_state->mode;
}

void AutoImageController::SetFinishedCallback(std::function<void()> call)
{
    std::lock_guard lock(m_state->mutex);
    m_state->finished = std::move(call);
}

int AutoImageController::GetConfiguration(void* params) const
{
    std::lock_guard lock(m_state->mutex);
    return Fill(params, m_state->configuration);
}

int AutoImageController::GetDefaultConfiguration(void* params) const
{
    return Fill(params, DefaultConfiguration());
}

int AutoImageController::SetConfiguration(const void* params)
{
    VY_PEAK_WHITE configuration;
    std::memcpy(&configuration, params, sizeof configuration);
    if (configuration.version != kVersion || !IsValid(configuration, m_state->device.sensor.geometry.image))
        return kInvalidParameter;
    std::lock_guard lock(m_state->mutex);
    m_state->configuration = configuration;
    return kSuccess;
}

}
