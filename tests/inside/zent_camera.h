// A camera of the simulated Zent SDK behind the C interface.
#pragma once

#include "drivers/zent_sdk/simulation.h"
#include "tests/inside/simulated_camera.h"

#include <cmath>

// The library looks for the SDK's cameras only in this mode.
class ZentMode
{
public:
    ZentMode() { Set(1); }
    ~ZentMode() { Set(0); }
    ZentMode(const ZentMode&) = delete;

private:
    static void Set(uint32_t on)
    {
        EXPECT_EQ(vy_Configuration(VY_CONFIGURATION_SET_ZENT_ONCE, &on, sizeof on), 0);
    }
};

// Base: SimulatedCameraTest, or one that is made of it.
template <class Base = SimulatedCameraTest>
class ZentCameraTest : public Base
{
protected:
    using Base::Base, Base::handle;

    void OpenZent(const zent_sim::CameraOptions& options = {})
    {
        zent = &sdk.Plug(options);
        zent->FramePeriod(std::chrono::milliseconds(1));
        zent->WaitForBuffers(true);
        this->patience = this->kPatienceMs / 10; // a busy machine needs longer than a few frames
        Reopen();
    }

    void Reopen()
    {
        this->Close();
        uint32_t opened = 0;
        ASSERT_EQ(vy_InitCamera(&opened, 0), 0);
        handle = opened;
    }

    // Tiles and flat areas are as bright as they say, whatever exposure and gain are.
    void Show(sim::Pattern pattern) override
    {
        using Kind = sim::Pattern::Kind;
        const double exposed = pattern.kind == Kind::Wall
                                   ? 1
                                   : 10'000 / zent->Float("ExposureTime") / zent->Float("Gain", "AnalogAll");
        const auto level = [=](uint8_t value) {
            return static_cast<uint16_t>(std::min(std::round(value * 16 * exposed), 65535.0));
        };
        if (pattern.kind == Kind::Tiles)
            zent->Show([=](int x, int y) {
                const uint16_t grey = level(sim::TileValue(x, y));
                return zent_sim::Light{grey, grey, grey};
            });
        else
            zent->Show([=](int, int) {
                return zent_sim::Light{level(pattern.red), level(pattern.green), level(pattern.blue)};
            });
    }

    void PullCable() override { zent->Unplug(); }
    void PutCableBack() override { zent->Replug(); }

    const ZentMode mode;
    zent_sim::World sdk;
    zent_sim::Camera* zent = nullptr;
};
