#include "parameters/zent_parameter_set.h"

#include "base/errors.h"
#include "camera/parameter_record.h"
#include "device/device.h"
#include "device/digital_io.h"
#include "device/sensor/kept_settings.h"
#include "device/sensor/sensor_base.h"
#include "link/control.h"
#include "virtual_device/device.h"
#include "virtual_device/insist.h"
#include "virtual_device/io_settings.h"
#include "virtual_device/sensor.h"

#include <functional>
#include <tuple>

namespace parameter_set::zent {
namespace {

using virtual_device::zent::FindOpenDevice;

constexpr const char* kUserSet = "UserSet0";

virtual_device::zent::Sensor* SensorOf(CDevice& device) // null: opened without it
{
    return dynamic_cast<virtual_device::zent::Sensor*>(device.sensor.camera.get());
}

// The camera has other settings now, and the library has to know them. Its colour mode can be kept.
void TakeOverSettings(CDevice& device, std::optional<int32_t> colorMode = {})
{
    device.link.Control()->ForceConfigPush(); // what it was told before is no longer there
    auto* const sensor = SensorOf(device);
    if (!sensor)
        return;
    CameraParameterRecord record{};
    Check(sensor->RefreshSensorState(record));
    if (colorMode)
        Provide(record, &CameraParameterRecord::ColorMode, static_cast<uint16_t>(*colorMode));
    ApplyParameterSet(device, record); // what it refuses it has already
    if (device.IsColorCamera())
        std::ignore = MakeSurely([&] { return device.ReapplyColorCorrection(); }); // its matrix may be off
    const uint32_t pulses = FindOpenDevice(device.GetDeviceId())->Lines().Ask().pulses;
    std::ignore = MakeSurely([&] { return device.io.StartUp(); }); // asks for the pulses' times
    std::ignore = MakeSurely([&] { return device.io.SetPwmMode(pulses); });
}

// As after opening, where the library controls exposure and gain.
void StartWithSettings(CDevice& device, std::optional<int32_t> colorMode = {})
{
    if (const auto* const sensor = SensorOf(device))
        Check(sensor->EndAutomaticControl());
    TakeOverSettings(device, colorMode);
}

// Which the camera otherwise hears of when images start.
void HandOverTrigger(CDevice& device, const virtual_device::zent::NodeMap& features)
{
    CaptureTriggerBlock trigger{};
    trigger.mode = device.link.GetTriggerMode();
    device.link.GetTriggerInput(&trigger.input);
    device.link.GetTriggerDelay(&trigger.delay);
    device.link.GetImagesPerTrigger(&trigger.count);
    virtual_device::zent::SetTrigger(features, trigger);
    device.link.Control()->OnTriggerHandedOver(); // the next start may want the one before
}

class ParameterSet : public IParameterSetImpl
{
public:
    explicit ParameterSet(CDevice& device) : m_device(device), m_camera(FindOpenDevice(device.GetDeviceId()))
    {
    }

    void LoadFromCameraSet() override
    {
        Require(IsCameraSetAvailable(), kNoParameterSet);
        const PausedLive paused = Pause();
        Load([&] { m_camera->LoadUserSet(kUserSet); });
    }

    void SaveToCameraSet() override
    {
        Require(IsCameraSetAvailable(), kNoParameterSet);
        Save([&] { m_camera->SaveUserSet(kUserSet); });
    }

    void EraseCameraSet() override { throw VYIErrorException(kNotSupported); }

    bool IsCameraSetAvailable() override
    {
        bool available = false;
        Guarded([&] { available = m_camera->HasUserSet(kUserSet); });
        return available;
    }

    void LoadFromFile(const std::filesystem::path& file) override
    {
        const std::filesystem::path source = file.empty() ? Chosen(AskIniFileToOpen(m_device)) : file;
        const PausedLive paused = Pause();
        int loaded = kSuccess; // also a file that fits only in part leaves settings
        Load([&] { loaded = Guarded([&] { m_camera->NodeMap().LoadFromFile(source.string()); }); });
        Require(loaded == kSuccess, kIncompatibleSetting);
    }

    void SaveToFile(const std::filesystem::path& file) override
    {
        const std::filesystem::path target = file.empty() ? Chosen(AskIniFileToSave(m_device)) : file;
        Save([&] { m_camera->NodeMap().StoreToFile(target.string()); });
    }

    uint32_t GetCameraSetCount() override { return 1; }

private:
    static std::filesystem::path Chosen(const std::optional<std::filesystem::path>& file)
    {
        Require(file.has_value(), kFailure);
        return *file;
    }

    // Many colour modes have the same pixel format. Where that stays, the camera can't tell a better one than
    // the present, for which the application has its memory.
    void Load(const auto& load) const
    {
        const auto format = [&] {
            using namespace virtual_device::zent;
            std::optional<std::string> name;
            virtual_device::zent::Insist(
                [&] { name = ReadIfReadable<EnumerationNode>(m_camera->NodeMap(), "PixelFormat"); });
            return name;
        };
        const auto before = format();
        const int32_t colorMode = m_device.GetApplicationsColorMode();
        load();
        TakeOverSettings(m_device, format() == before ? std::optional(colorMode) : std::nullopt);
    }

    // The camera's pixel format may be the one that a display needs.
    void Save(const std::function<void()>& save)
    {
        const PausedLive paused = Pause();
        HandOverTrigger(m_device, m_camera->NodeMap());
        const int32_t shown = m_device.GetColorMode(), own = m_device.GetApplicationsColorMode();
        if (shown == own)
            return save();
        const int code = Guarded([&] {
            UsePixelTypeOf(own);
            save();
        });
        UsePixelTypeOf(shown);
        Check(code);
    }

    void UsePixelTypeOf(int32_t colorMode)
    {
        uint32_t supported = 0, converter = 0, standard = 0;
        Check(m_device.link.GetConverterInfo(colorMode, &supported, &converter, &standard));
        Check(m_device.ChooseSensorPixelType(colorMode, converter));
    }

    PausedLive Pause()
    {
        PausedLive paused(&m_device);
        paused.Pause();
        return paused;
    }

    CDevice& m_device;
    const std::shared_ptr<virtual_device::zent::Device> m_camera;
};

}

}

std::shared_ptr<parameter_set::IParameterSetImpl> CreateZentParameterSet(CDevice& device)
{
    return std::make_shared<parameter_set::zent::ParameterSet>(device);
}

void LoadInitialZentSet(CDevice& device)
{
    // Applications allocate memory for the colour mode that a camera always starts with.
    const int32_t colorMode = device.GetColorMode();
    virtual_device::zent::FindOpenDevice(device.GetDeviceId())->LoadInitialUserSet();
    parameter_set::zent::StartWithSettings(device, colorMode);
}

int ResetZentToDefault(CDevice& device)
{
    // Also what the library does itself, like gamma or the automatic functions.
    ApplyDefaultParameterSet(device);
    return Guarded([&] {
        virtual_device::zent::FindOpenDevice(device.GetDeviceId())->LoadUserSet("Default");
        parameter_set::zent::StartWithSettings(device);
    });
}
