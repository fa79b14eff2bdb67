// Tone curves and the images that are converted while they change.
#include "core/library.h"
#include "device/conversion/engine.h"
#include "device/conversion/lut.h"
#include "device/device.h"
#include "device/sensor/sensor_base.h"
#include "devicedriver/requests.h"
#include "platform/system.h"

#include "tests/api/camera_fixture.h"
#include "tests/settings_folder.h"

#include <chrono>
#include <future>
#include <utility>

namespace {

// Begins to convert an image when it is asked to, on a thread of its own as the capture does, and looks at
// the curve before and afterwards.
class Conversions
{
public:
    explicit Conversions(CDevice& device) : m_device(device) {}

    void Begin()
    {
        Finish();
        std::promise<void> begins;
        const std::future<void> begun = begins.get_future();
        m_running = std::async(std::launch::async, [this, begins = std::move(begins)]() mutable {
            const std::lock_guard converting(m_device.conversion.Mutex());
            const auto before = Curve();
            begins.set_value();
            std::this_thread::sleep_for(std::chrono::milliseconds(5));
            m_changed += Curve() != before;
        });
        begun.wait();
    }

    int CountWithAnotherCurveAtTheEnd()
    {
        Finish();
        return m_changed;
    }

private:
    void Finish()
    {
        if (m_running.valid())
            m_running.get();
    }

    std::pair<uint32_t, uint32_t> Curve() const // on, and where it acts
    {
        const std::shared_ptr<CLut> lut = m_device.sensor.GetLut();
        return {lut->IsEnabled(), lut->GetState().place};
    }

    CDevice& m_device;
    std::future<void> m_running;
    int m_changed = 0;
};

TEST_F(CameraTest, ToneCurvesChangeOnlyBetweenImages)
{
    constexpr uint32_t kTable = 4, kUsualCapabilities = 0x81802;
    const platform::TimeLapse noWaiting;
    const SettingsFolder folder;
    const std::string withoutCurve = folder.Path() / "settings.ini";
    sim::Camera& plugged =
        world.Plug({.sensorId = 551, .boardType = 0x64, .capabilities = kUsualCapabilities | kTable});
    Open(plugged);
    ASSERT_EQ(vy_SaveParameters(handle, withoutCurve.c_str()), 0);
    VY_LUT_PRESET negative{.preset = VY_LUT_PRESET_NEGATIVE};
    ASSERT_EQ(vy_LUT(handle, VY_LUT_MAKE_PRESET, &negative, sizeof negative), 0);
    ASSERT_EQ(vy_LUT(handle, VY_LUT_SET, &negative, sizeof negative), 0);

    CDevice& device = *GetLibrary().GetDevice(handle);
    Conversions conversions(device);
    // The camera hears of each step, so an image arrives between any two of them.
    plugged.Answer(request::SetFeature, [&](std::span<uint8_t> buffer) {
        if (buffer[0] == kTable)
            conversions.Begin();
        return 0;
    });
    uint32_t on = 1, inConversion = 2;
    conversions.Begin();
    EXPECT_EQ(vy_LUT(handle, VY_LUT_SET_ON, &on, sizeof on), 0);
    EXPECT_EQ(device.sensor.GetLut()->IsEnabled(), 1u);
    EXPECT_EQ(conversions.CountWithAnotherCurveAtTheEnd(), 0);
    conversions.Begin();
    EXPECT_EQ(vy_LUT(handle, VY_LUT_SET_MODE, &inConversion, sizeof inConversion), 0);
    EXPECT_EQ(conversions.CountWithAnotherCurveAtTheEnd(), 0);
    EXPECT_EQ(vy_LoadParameters(handle, withoutCurve.c_str()), 0);
    EXPECT_EQ(device.sensor.GetLut()->IsEnabled(), 0u);
    EXPECT_EQ(conversions.CountWithAnotherCurveAtTheEnd(), 0);
    plugged.Answer(request::SetFeature, nullptr);
}

}
