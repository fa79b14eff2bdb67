// What every camera can do: the steps, each of which builds on the earlier ones, and how the images show
// them.
#pragma once

#include "tests/inside/simulated_camera.h"
#include "tests/settings_folder.h"

// What an application can ask of the settings that the test makes.
struct CameraSettings
{
    // Compared as a whole. Clock and gains are appended only where the camera has these steps, so
    // two lists match up only if they come from the same camera.
    std::vector<int64_t> exact;
    // Compared with a tolerance. The exposure stays 0 where it cannot be set.
    double rate, exposure;
};

class CameraSteps : public SimulatedCameraTest
{
protected:
    struct Tried
    {
        // Only a reference: the model has to outlive the fixture.
        const sim::Model& model;
        bool colour;
        // If false, the picture of the whole sensor is left out, but only where a smaller area can
        // be set instead.
        bool takesWholeImage;
    };

    explicit CameraSteps(const Tried& camera) : tried(camera) {}

    const Tried tried;
    // Bound through the member above, which therefore has to stay declared first.
    const sim::Model& model = tried.model;
    // Filled by WholeImage. Until then HasGain says no.
    VY_SENSOR_INFO info{};

    // Zero asks for nothing special and is true for every camera, which is how RunAll marks the
    // steps that are never skipped.
    bool Can(uint32_t wanted) const { return !(model.skips & wanted); }

    // Later steps build on the earlier ones.
    void Run(uint32_t wanted, const char* name, void (CameraSteps::*run)())
    {
        SCOPED_TRACE(name);
        // HasFailure counts failed EXPECTs too, so the first step with any failure is the last one
        // that runs.
        if (Can(wanted) && !HasFailure())
            (this->*run)();
    }

    // The order carries state: WholeImage fills info, SmallArea leaves the area that later steps
    // use, Exposure chooses the wall for Gain, and ChooseSettings records what the last three
    // steps expect to find again.
    void RunAll()
    {
        Run(0, "whole image", &CameraSteps::WholeImage);
        Run(sim::step::Area, "area", &CameraSteps::SmallArea);
        Run(sim::step::Colours, "colours", &CameraSteps::Colours);
        Run(0, "live", &CameraSteps::Live);
        Run(sim::step::Clock, "clocks", &CameraSteps::Clocks);
        Run(sim::step::Exposure, "exposure", &CameraSteps::Exposure);
        Run(sim::step::Gain, "gain", &CameraSteps::Gain);
        Run(sim::step::Mirror, "mirrors", &CameraSteps::Mirrors);
        Run(sim::step::Binning, "binning", &CameraSteps::Binning);
        Run(sim::step::Trigger, "software trigger", &CameraSteps::SoftwareTrigger);
        Run(0, "own settings", &CameraSteps::ChooseSettings);
        Run(sim::step::Parameters, "parameters", &CameraSteps::SaveAndLoad);
        Run(sim::step::Replug, "replug", &CameraSteps::ComeBack);
        Run(sim::step::Standby, "standby", &CameraSteps::Standby);
    }

    // What the camera does, by its own account
    virtual std::optional<sim::Output> Programmed() { return camera->Programmed(); }
    virtual uint64_t Delivered() { return camera->Delivered(); }

private:
    // ---- What the images should show

    View ExpectedView()
    {
        const VY_RECT area = Area();
        if (!Can(sim::step::Area)) { // as much of the sensor as fits
            // The smaller ratio keeps the view inside the sensor, and the rest is split evenly
            // between both sides. A sensor of 1280 x 1024 with an image of 640 x 480 gives factor
            // 2, left 0 and top (1024 - 960) / 2 = 32.
            const double factor =
                std::min(double(model.width) / area.width, double(model.height) / area.height);
            return {.left = int(model.width - area.width * factor) / 2,
                    .top = int(model.height - area.height * factor) / 2,
                    .factorX = factor,
                    .factorY = factor,
                    .tolerance = 6};
        }
        const auto factor = [&](int32_t question) {
            // Takes the larger factor, not the product, so binning and subsampling must not be on
            // together in one direction. The 1 stands in for any smaller answer.
            return std::max({vy_SetBinning(handle, question), vy_SetSubSampling(handle, question), 1});
        };
        const int x = factor(VY_GET_BINNING_X), y = factor(VY_GET_BINNING_Y);
        // The area counts in reduced pixels, the view in those of the sensor: x = 100 with factor
        // 2 begins at 200. Averaged or skipped pixels get the wider tolerance.
        return {.left = area.x * x,
                .top = area.y * y,
                .factorX = double(x),
                .factorY = double(y),
                .tolerance = x * y > 1 ? 6 : 4};
    }

    // The area of a mirrored image may count from either side of the sensor, or begin a few pixels early.
    void ExpectTiles() { ExpectTiles(Take(sim::Tiles)); }
    void ExpectTiles(const Picture& picture)
    {
        const int32_t mirror = Mirror();
        View view = ExpectedView();
        view.leftRight = mirror & VY_MIRROR_LEFT_RIGHT;
        view.upDown = mirror & VY_MIRROR_UP_DOWN;
        // The same distance counted from the other side: on a sensor 1280 wide, 640 pixels from
        // 100 on become 1280 - 100 - 640 = 540.
        const int fromRight = model.width - view.left - int(picture.width * view.factorX);
        const int fromBottom = model.height - view.top - int(picture.height * view.factorY);
        const int earlier = 4;
        // Without a mirror the three candidates are the same, so only mirrored images get any
        // leeway. One match is enough.
        for (const int left : {view.left, view.leftRight ? fromRight : view.left,
                               view.leftRight ? view.left - earlier : view.left}) {
            for (const int top : {view.top, view.upDown ? fromBottom : view.top,
                                  view.upDown ? view.top - earlier : view.top}) {
                View other = view;
                other.left = left;
                other.top = top;
                if (ShowsTiles(picture, other))
                    return;
            }
        }
        // Nothing matched, so this repeats the plain comparison to fail with its message.
        EXPECT_TRUE(ShowsTiles(picture, view));
    }

    void ExpectTimingAsTold()
    {
        if (!Can(sim::step::Timing))
            return;
        const auto output = Programmed();
        ASSERT_TRUE(output);
        const double periodMs = 1000 / Rate(), exposureMs = ExposureMs();
        EXPECT_NEAR(output->periodMs, periodMs, periodMs * 0.05);
        // The extra 0.1 ms matters for short exposures: at 0.2 ms, five percent alone would allow
        // only 0.01 ms.
        EXPECT_NEAR(output->exposureMs, exposureMs, exposureMs * 0.05 + 0.1);
    }

    // A wall that neither drowns in black nor is white, as far as the exposure allows.
    uint8_t WallFor(double exposureMs) const
    {
        // Brightness times exposure stays the same: the model's own exposure gives 60, a third of
        // it 180. A tenth would give 600 and is held at 250.
        return uint8_t(std::clamp(60 * model.exposureMs / exposureMs, 10.0, 250.0));
    }

    // ---- Settings

    int32_t Mirror() { return Can(sim::step::Mirror) ? vy_SetRopEffect(handle, VY_GET_MIRROR, 0, 0) : 0; }
    int32_t MirrorCaps() { return vy_SetRopEffect(handle, VY_GET_MIRROR_CAPS, 0, 0); }
    double ExposureMs() { return Ask<double>(vy_Exposure, VY_EXPOSURE_GET); }

    double Rate()
    {
        double rate = 0;
        EXPECT_EQ(vy_SetFrameRate(handle, VY_GET_FRAME_RATE, &rate), 0);
        return rate;
    }

    // As close as the camera comes to the exposure that shows the scene as it is.
    double ExposeNormally()
    {
        double shortest = 0, longest = 0;
        EXPECT_EQ(vy_GetFrameTimeRange(handle, &shortest, &longest, nullptr), 0);
        // The frame time is set first, a fifth longer than the exposure to leave room for it: 10
        // ms ask for 12 ms, about 83 frames per second. The camera's limits win over the wish.
        const double seconds = std::max(std::min(model.exposureMs * 1.2 / 1000, longest), shortest);
        EXPECT_EQ(vy_SetFrameRate(handle, 1 / seconds, nullptr), 0);
        // Asked only now, as the longest exposure is limited by the frame time just set.
        const double ms = std::min(model.exposureMs, Ask<double>(vy_Exposure, VY_EXPOSURE_MAX));
        EXPECT_EQ(Tell(vy_Exposure, VY_EXPOSURE_SET, ms), 0);
        // What the camera reports, which may differ from what was asked.
        return ExposureMs();
    }

    bool HasGain() const { return info.gain || info.green_gain; }
    int32_t GainNow(int32_t question)
    {
        return vy_SetHardwareGain(handle, question, VY_KEEP, VY_KEEP, VY_KEEP);
    }

    int32_t SetGain(int32_t gain)
    {
        // Where there is no master gain, the three colors get the same value, which brightens a
        // grey wall alike.
        return info.gain ? vy_SetHardwareGain(handle, gain, VY_KEEP, VY_KEEP, VY_KEEP)
                         : vy_SetHardwareGain(handle, VY_KEEP, gain, gain, gain);
    }

    CameraSettings SettingsNow()
    {
        const VY_RECT area = Area();
        CameraSettings now{{area.x, area.y, area.width, area.height, Mirror(),
                            vy_SetBinning(handle, VY_GET_BINNING), vy_SetSubSampling(handle, VY_GET_BINNING),
                            vy_SetColorMode(handle, VY_GET_COLOR_MODE)},
                           Rate(),
                           Can(sim::step::Exposure) ? ExposureMs() : 0};
        if (Can(sim::step::Clock))
            now.exact.push_back(Ask<uint32_t>(vy_PixelClock, VY_PIXEL_CLOCK_GET));
        if (Can(sim::step::Gain))
            now.exact.insert(now.exact.end(), {GainNow(VY_GET_GAIN), GainNow(VY_GET_RED_GAIN)});
        return now;
    }

    void ExpectChosenSettings()
    {
        // Reported settings alone could be right while the sensor runs with others, so a picture,
        // its brightness and the programmed timing are checked as well.
        const CameraSettings now = SettingsNow();
        EXPECT_EQ(now.exact, m_chosen.exact);
        EXPECT_NEAR(now.rate, m_chosen.rate, m_chosen.rate * 0.01);
        EXPECT_NEAR(now.exposure, m_chosen.exposure, m_chosen.exposure * 0.02);
        ExpectTiles();
        EXPECT_NEAR(Brightness(m_wall), m_brightness, 3) << "the sensor has them too";
        ExpectTimingAsTold();
    }

    // ---- The steps

    void WholeImage()
    {
        ASSERT_EQ(vy_GetSensorInfo(handle, &info), 0);
        EXPECT_EQ(int(info.width), model.width);
        EXPECT_EQ(int(info.height), model.height);
        EXPECT_EQ(info.color != VY_SENSOR_MONO, tried.colour);
        // The sizes above are checked all the same; only the picture is left out.
        if (!tried.takesWholeImage && Can(sim::step::Area))
            return;
        // Raw for a Bayer sensor, so that the tiles are compared without interpolated colors.
        ExpectTiles(info.color == VY_SENSOR_BAYER ? Take(sim::Tiles, VY_CM_SENSOR_RAW8) : Take(sim::Tiles));
        ExpectTimingAsTold();
    }

    void SmallArea()
    {
        const VY_RECT area = UseSmallArea();
        EXPECT_LT(area.width * area.height, model.width * model.height);
        ExpectTiles();

        // Between its steps the camera refuses a position, or tells which one it has taken. Where it takes
        // more than it offers, colors keep their places all the same.
        const auto step = Ask<VY_PAIR>(vy_AOI, VY_AOI_POS_INC);
        // Half a step off the grid: with a step of 8 the area moves by 4. With a step of 1 it
        // stays where it is.
        const VY_RECT between{area.x + step.x / 2, area.y + step.y / 2, area.width, area.height};
        if (Tell(vy_AOI, VY_AOI_SET, between) == 0) {
            // An odd shift would swap the colors of a Bayer pattern, so the position must be even
            // wherever the step is at least 2. For a step of 1 the remainder is always 0.
            EXPECT_EQ(Area().x % std::min(step.x, 2), 0);
            EXPECT_EQ(Area().y % std::min(step.y, 2), 0);
            ExpectTiles();
        }
        // Later steps expect the area as UseSmallArea left it.
        ASSERT_EQ(Tell(vy_AOI, VY_AOI_SET, area), 0);
    }

    void Colours()
    {
        if (!tried.colour)
            return;
        // The order of the bytes in the packed format.
        enum
        {
            Blue,
            Green,
            Red
        };
        const Picture picture = Take(sim::Flat(200, 80, 20), VY_CM_BGR8_PACKED, 24);
        // The scene is 200 red, 80 green and 20 blue. The margins leave room for color processing,
        // but swapped channels break the order.
        EXPECT_GT(picture.Mean(Red), picture.Mean(Green) + 50);
        EXPECT_GT(picture.Mean(Green), picture.Mean(Blue) + 20);
    }

    void Live()
    {
        Prepare();
        Show(sim::Flat(200, 200, 200));
        // Registered before the capture starts, so that the first image cannot be missed.
        RegisteredEvent images(handle, VY_EV_IMAGE);
        ASSERT_EQ(vy_CaptureVideo(handle, VY_DONT_WAIT), 0);
        for (int n = 0; n < 3; ++n)
            ASSERT_NE(images.Take(kPatienceMs), 0u);
        // Waits for the end, so that the memory is no longer being written when its mean is taken.
        ASSERT_EQ(vy_StopLiveVideo(handle, VY_WAIT), 0);
        EXPECT_NEAR(InMemory().Mean(), 200, 30);
    }

    void Clocks()
    {
        const auto usual = Ask<uint32_t>(vy_PixelClock, VY_PIXEL_CLOCK_GET);
        const auto range = Ask<VY_RANGE>(vy_PixelClock, VY_PIXEL_CLOCK_RANGE);
        // The usual clock comes last, which also restores it for the later steps.
        for (const uint32_t clock : {range.min, range.max, usual}) {
            SCOPED_TRACE(std::to_string(clock) + " MHz");
            ASSERT_EQ(Tell(vy_PixelClock, VY_PIXEL_CLOCK_SET, clock), 0);
            EXPECT_EQ(Ask<uint32_t>(vy_PixelClock, VY_PIXEL_CLOCK_GET), clock);
            ExpectTiles();
            ExpectTimingAsTold();
        }
    }

    void Exposure()
    {
        const double normal = ExposeNormally();
        const double bright = Brightness(WallFor(normal));
        ExpectTimingAsTold();
        ASSERT_EQ(Tell(vy_Exposure, VY_EXPOSURE_SET, normal / 3), 0);
        EXPECT_LT(Brightness(WallFor(normal)), bright * 0.8);
        ExpectTimingAsTold();
        // The exposure stays at a third while the wall is the one for the whole. The picture is
        // therefore dark and leaves Gain room to brighten it.
        m_wall = WallFor(normal);
    }

    void Gain()
    {
        if (!HasGain())
            return;
        ASSERT_EQ(SetGain(0), 0);
        const double least = Brightness(m_wall);
        ASSERT_EQ(SetGain(60), 0);
        // The added 1 demands a visible difference even when the darker picture is almost black:
        // from 20 it has to rise above 23.
        EXPECT_GT(Brightness(m_wall), least * 1.1 + 1);
    }

    void Mirrors()
    {
        const int32_t both = VY_MIRROR_LEFT_RIGHT | VY_MIRROR_UP_DOWN, caps = MirrorCaps();
        for (const int32_t mirror : {int32_t{VY_MIRROR_LEFT_RIGHT}, int32_t{VY_MIRROR_UP_DOWN}, both}) {
            // Both at once are tried only if the camera offers each of them.
            if ((caps & mirror) != mirror)
                continue;
            SCOPED_TRACE("mirror " + std::to_string(mirror));
            ASSERT_EQ(vy_SetRopEffect(handle, mirror, 1, 0), 0);
            EXPECT_EQ(Mirror(), mirror);
            ExpectTiles();
            // Reading a Bayer sensor backwards can shift its color pattern, so the colors are
            // checked again for each mirror.
            Run(sim::step::Colours, "colours", &CameraSteps::Colours);
            ASSERT_EQ(vy_SetRopEffect(handle, mirror, 0, 0), 0);
        }
        ExpectTiles();
    }

    void Binning()
    {
        // Both functions take the same constants, so one loop serves for both. Each is switched
        // off before the next, as ExpectedView needs.
        for (const auto reduce : {vy_SetBinning, vy_SetSubSampling}) {
            // May be one direction only, if the camera offers no more.
            const int32_t mode = reduce(handle, VY_GET_BINNING_CAPS) & (VY_BINNING_X2 | VY_BINNING_Y2);
            if (mode == 0)
                continue;
            SCOPED_TRACE((reduce == vy_SetBinning ? "binning " : "subsampling ") + std::to_string(mode));
            // Half of the smallest area would be too small.
            if (Can(sim::step::Area))
                ASSERT_EQ(Tell(vy_AOI, VY_AOI_SET, VY_RECT{0, 0, model.width, model.height}), 0);
            ASSERT_EQ(reduce(handle, mode), 0);
            EXPECT_EQ(reduce(handle, VY_GET_BINNING), mode);
            // The area is chosen anew because its numbers now count reduced pixels.
            if (Can(sim::step::Area))
                UseSmallArea();
            ExpectTiles();
            ASSERT_EQ(reduce(handle, VY_BINNING_OFF), 0);
            ExpectTiles();
        }
        if (Can(sim::step::Area))
            UseSmallArea();
    }

    void SoftwareTrigger()
    {
        if (!(vy_SetExternalTrigger(handle, VY_GET_TRIGGER_CAPS) & VY_TRIGGER_SOFTWARE))
            return;
        ASSERT_EQ(vy_SetExternalTrigger(handle, VY_TRIGGER_SOFTWARE), 0);
        // The count shows that one trigger yields exactly one image, which the picture alone would
        // not.
        const uint64_t before = Delivered();
        ExpectTiles();
        EXPECT_EQ(Delivered(), before + 1);
        ASSERT_EQ(vy_SetExternalTrigger(handle, VY_TRIGGER_OFF), 0);
        ExpectTiles();
    }

    // None of them is a default.
    void ChooseSettings()
    {
        if (Can(sim::step::Mirror) && (MirrorCaps() & VY_MIRROR_LEFT_RIGHT))
            ASSERT_EQ(vy_SetRopEffect(handle, VY_MIRROR_LEFT_RIGHT, 1, 0), 0);
        // The clock comes before the exposure, so that ExposeNormally asks for the limits that
        // hold with the new clock.
        if (Can(sim::step::Clock))
            ASSERT_EQ(Tell(vy_PixelClock, VY_PIXEL_CLOCK_SET,
                           Ask<VY_RANGE>(vy_PixelClock, VY_PIXEL_CLOCK_RANGE).min),
                      0);
        if (Can(sim::step::Exposure))
            ASSERT_EQ(Tell(vy_Exposure, VY_EXPOSURE_SET, ExposeNormally() * 0.7), 0);
        if (Can(sim::step::Gain) && HasGain())
            ASSERT_EQ(SetGain(20), 0);
        // Fits the wall to the shorter exposure, so that the brightness recorded next is far from
        // black and white, where changes would not show.
        m_wall = Can(sim::step::Exposure) ? WallFor(ExposureMs()) : m_wall;
        m_brightness = Brightness(m_wall);
        // Read last, after every change, and from the camera rather than from the wishes above.
        m_chosen = SettingsNow();
    }

    void SaveAndLoad()
    {
        const SettingsFolder folder;
        const std::string file = folder.Path() / "camera.ini";
        ASSERT_EQ(vy_SaveParameters(handle, file.c_str()), 0);
        ASSERT_EQ(vy_ResetToDefault(handle), 0);
        // Proves that the reset took the settings away. Otherwise the check after loading would
        // pass even if loading did nothing.
        EXPECT_NE(SettingsNow().exact, m_chosen.exact);
        ASSERT_EQ(vy_LoadParameters(handle, file.c_str()), 0);
        ExpectChosenSettings();
    }

    void ComeBack()
    {
        // Nothing is loaded or set after this: the settings have to come back by themselves.
        ASSERT_NO_FATAL_FAILURE(Replug());
        ExpectChosenSettings();
    }

    void Standby()
    {
        if (vy_CameraStatus(handle, VY_STATUS_STANDBY_CAPS, VY_GET_STATUS) != 1)
            return;
        ASSERT_EQ(vy_CameraStatus(handle, VY_STATUS_STANDBY, 1), 0);
        // In standby the sensor has no output at all, so the check after waking shows that it was
        // programmed again.
        EXPECT_FALSE(Programmed()) << "the sensor goes on";
        ASSERT_EQ(vy_CameraStatus(handle, VY_STATUS_STANDBY, 0), 0);
        ExpectChosenSettings();
    }

    // The start value serves cameras whose exposure cannot be set.
    uint8_t m_wall = 60;
    CameraSettings m_chosen{};
    double m_brightness = 0; // of the wall, with the chosen settings
};
