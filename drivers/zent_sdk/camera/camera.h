// A simulated camera, whether or not anybody has it open.
#pragma once

#include "drivers/zent_sdk/camera/features.h"
#include "drivers/zent_sdk/camera/frames.h"
#include "drivers/zent_sdk/camera/signals.h"

namespace zent_sim {

// The network of the GigE interface.
inline constexpr uint32_t kHostAddress = 0xC0A80001; // 192.168.0.1
inline constexpr uint32_t kHostMask = 0xFFFFFF00;

struct IpConfiguration
{
    uint32_t address, mask;
    const char* origin; // an entry of "GevDeviceIPConfigurationStatus"
};

enum class Fate
{
    Arrives,
    Incomplete,
    Dropped,
    FindsNoBuffer,
};

struct Frame
{
    uint64_t id = 0;
    uint64_t timestamp = 0; // nanoseconds since the camera has power
    Fate fate = Fate::Arrives;
    bool hasChunks = false;
    FrameRecipe recipe{};
};

class CameraState
{
public:
    CameraState(const CameraOptions& options, uint32_t number); // the number makes serial and addresses

    bool HasColorSensor() const
    {
        return options.model == Model::Color || options.model == Model::PackedColor;
    }
    bool IsReachable() const;

    void PowerOn();
    void PowerOff();
    void Close(); // the computer lets go

    void StartAcquisition();
    void StopAcquisition();
    bool IsAcquiring() const { return m_acquiring; }

    std::optional<Clock::time_point> NextFrameTime() const; // none: not as things are
    Frame Expose(Clock::time_point due);
    uint64_t Exposed() const { return m_exposed; }

    CameraOptions options; // with the names filled in
    const uint64_t macAddress;
    Features features;
    Signals signals{features};

    bool powered = false;
    bool linked = true;
    uint32_t life = 0; // counts the times that it has started; handles are for one of them
    bool open = false;
    bool usedElsewhere = false;
    IpConfiguration ip{};

    std::map<std::string, std::vector<uint8_t>> files;
    std::map<std::string, Features::Settings> userSets;
    std::map<uint8_t, std::map<uint16_t, uint8_t>> i2cChips;

    // What tests arrange
    std::shared_ptr<const Scene> scene;
    std::vector<std::pair<int, int>> hotPixels;
    std::deque<Fate> nextFates;
    Clock::duration fixedPeriod{};
    Clock::duration nextDelay{};
    double clockRate = 1;
    bool silent = false;
    bool waitsForBuffers = false;

private:
    Clock::duration Microseconds(const std::string& feature) const;
    Clock::duration Period() const;
    IpConfiguration StartingAddress() const;

    bool m_acquiring = false;
    uint64_t m_exposed = 0;
    Clock::time_point m_poweredAt, m_startedAt;
    std::optional<Clock::time_point> m_lastFrame;
};

// The rows of a camera, by topic.
void AddDeviceFeatures(CameraState& camera);
void AddAreaFeatures(CameraState& camera);
void AddImageFeatures(CameraState& camera);
void AddAcquisitionFeatures(CameraState& camera);
void AddStorageFeatures(CameraState& camera);
void AddI2cFeatures(CameraState& camera);

void FitArea(Features& features); // after a change of what limits it
void FitFrameRate(Features& features);
Axis HorizontalAxis(const Features& features);
Axis VerticalAxis(const Features& features);
FrameRecipe RecipeOf(const CameraState& camera);

}
