// What every camera can do, tried with each sensor of the simulator's rows and seen in its images.
#include "tests/inside/simulated_camera.h"
#include "tests/settings_folder.h"

#include <cctype>
#include <map>
#include <set>

namespace {

namespace step = sim::step;

struct Case
{
    sim::Sensor sensor;
    size_t board; // in its row
    bool takesWholeImage;

    friend void PrintTo(const Case& tried, std::ostream* out) { *out << tried.sensor.id; }
};

// Each sensor on the usual USB and GigE boards of its row. The other boards go round among the row's sensors.
std::vector<Case> Cases()
{
    std::vector<Case> cases;
    std::map<const sim::Model*, size_t> turns;
    for (const sim::Sensor& sensor : sim::Sensors()) {
        const std::vector<sim::Board>& boards = sensor.model->boards;
        const size_t sensors = sensor.model->monoIds.size() + sensor.model->colourIds.size();
        const size_t turn = turns[sensor.model]++;
        std::set<bool> kinds;
        for (size_t n = 0; n < boards.size(); ++n) {
            const bool isUsual = kinds.insert(boards[n].IsGigE()).second;
            if (isUsual || n % sensors == turn)
                cases.push_back({sensor, n, isUsual && (n == 0) == (turn % 2 == 0)});
        }
    }
    return cases;
}

// imx249_550_board2_60
std::string NameOf(const testing::TestParamInfo<Case>& info)
{
    const auto& [sensor, board, whole] = info.param;
    std::ostringstream text;
    text << sensor.model->name << '_' << sensor.id << "_board" << board << '_' << std::hex
         << int{sensor.model->boards[board].type};
    std::string name = text.str();
    std::ranges::replace_if(
        name, [](unsigned char letter) { return !std::isalnum(letter); }, '_');
    return name;
}

// What an application can ask of the settings that the test makes.
struct Settings
{
    std::vector<int64_t> exact;
    double rate, exposure;
};

class EveryCamera : public SimulatedCameraTest, public testing::WithParamInterface<Case>
{
protected:
    const sim::Model& model = *GetParam().sensor.model;
    VY_SENSOR_INFO info{};

    bool Can(uint32_t wanted) const { return !(model.skips & wanted); }

    // Later steps build on the earlier ones.
    void Run(uint32_t wanted, const char* name, void (EveryCamera::*run)())
    {
        SCOPED_TRACE(name);
        if (Can(wanted) && !HasFailure())
            (this->*run)();
    }

    void RunAll()
    {
        Run(0, "whole image", &EveryCamera::WholeImage);
        Run(step::Area, "area", &EveryCamera::SmallArea);
        Run(step::Colours, "colours", &EveryCamera::Colours);
        Run(0, "live", &EveryCamera::Live);
        Run(step::Clock, "clocks", &EveryCamera::Clocks);
        Run(step::Exposure, "exposure", &EveryCamera::Exposure);
        Run(step::Gain, "gain", &EveryCamera::Gain);
        Run(step::Mirror, "mirrors", &EveryCamera::Mirrors);
        Run(step::Binning, "binning", &EveryCamera::Binning);
        Run(step::Trigger, "software trigger", &EveryCamera::SoftwareTrigger);
        Run(0, "own settings", &EveryCamera::ChooseSettings);
        Run(step::Parameters, "parameters", &EveryCamera::SaveAndLoad);
        Run(step::Replug, "replug", &EveryCamera::ComeBack);
        Run(step::Standby, "standby", &EveryCamera::Standby);
    }

private:
    // ---- What the images should show

    View ExpectedView()
    {
        const VY_RECT area = Area();
        if (!Can(step::Area))
            return {.factorX = double(model.width) / area.width,
                    .factorY = double(model.height) / area.height,
                    .tolerance = 6};
        const auto factor = [&](int32_t question) {
            return std::max({vy_SetBinning(handle, question), vy_SetSubSampling(handle, question), 1});
        };
        const int x = factor(VY_GET_BINNING_X), y = factor(VY_GET_BINNING_Y);
        return {.left = area.x * x,
                .top = area.y * y,
                .factorX = double(x),
                .factorY = double(y),
                .tolerance = x * y > 1 ? 6 : 4};
    }

    // The area of a mirrored image may count from either side of the sensor.
    void ExpectTiles(int32_t mode = VY_CM_MONO8)
    {
        const Picture picture = Take(sim::Tiles, mode);
        const int32_t mirror = Mirror();
        View view = ExpectedView();
        view.leftRight = mirror & VY_MIRROR_LEFT_RIGHT;
        view.upDown = mirror & VY_MIRROR_UP_DOWN;
        const int fromRight = model.width - view.left - int(picture.width * view.factorX);
        const int fromBottom = model.height - view.top - int(picture.height * view.factorY);
        for (const int left : {view.left, view.leftRight ? fromRight : view.left}) {
            for (const int top : {view.top, view.upDown ? fromBottom : view.top}) {
                View other = view;
                other.left = left;
                other.top = top;
                if (ShowsTiles(picture, other))
                    return;
            }
        }
        EXPECT_TRUE(ShowsTiles(picture, view));
    }

    void ExpectTimingAsTold()
    {
        if (!Can(step::Timing))
            return;
        const auto output = camera->Programmed();
        ASSERT_TRUE(output);
        const double periodMs = 1000 / Rate(), exposureMs = ExposureMs();
        EXPECT_NEAR(output->periodMs, periodMs, periodMs * 0.05);
        EXPECT_NEAR(output->exposureMs, exposureMs, exposureMs * 0.05 + 0.1);
    }

    // A wall that neither drowns in black nor is white, as far as the exposure allows.
    uint8_t WallFor(double exposureMs) const
    {
        return uint8_t(std::clamp(60 * model.exposureMs / exposureMs, 10.0, 250.0));
    }

    // ---- Settings

    int32_t Mirror() { return Can(step::Mirror) ? vy_SetRopEffect(handle, VY_GET_MIRROR, 0, 0) : 0; }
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
        const double seconds = std::max(std::min(model.exposureMs * 1.2 / 1000, longest), shortest);
        EXPECT_EQ(vy_SetFrameRate(handle, 1 / seconds, nullptr), 0);
        const double ms = std::min(model.exposureMs, Ask<double>(vy_Exposure, VY_EXPOSURE_MAX));
        EXPECT_EQ(Tell(vy_Exposure, VY_EXPOSURE_SET, ms), 0);
        return ExposureMs();
    }

    bool HasGain() const { return info.gain || info.green_gain; }
    int32_t GainNow(int32_t question)
    {
        return vy_SetHardwareGain(handle, question, VY_KEEP, VY_KEEP, VY_KEEP);
    }

    int32_t SetGain(int32_t gain)
    {
        return info.gain ? vy_SetHardwareGain(handle, gain, VY_KEEP, VY_KEEP, VY_KEEP)
                         : vy_SetHardwareGain(handle, VY_KEEP, gain, gain, gain);
    }

    Settings SettingsNow()
    {
        const VY_RECT area = Area();
        Settings now{{area.x, area.y, area.width, area.height, Mirror(),
                      vy_SetBinning(handle, VY_GET_BINNING), vy_SetSubSampling(handle, VY_GET_BINNING),
                      vy_SetColorMode(handle, VY_GET_COLOR_MODE)},
                     Rate(),
                     Can(step::Exposure) ? ExposureMs() : 0};
        if (Can(step::Clock))
            now.exact.push_back(Ask<uint32_t>(vy_PixelClock, VY_PIXEL_CLOCK_GET));
        if (Can(step::Gain))
            now.exact.insert(now.exact.end(), {GainNow(VY_GET_GAIN), GainNow(VY_GET_RED_GAIN)});
        return now;
    }

    void ExpectChosenSettings()
    {
        const Settings now = SettingsNow();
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
        EXPECT_EQ(info.color != VY_SENSOR_MONO, GetParam().sensor.colour);
        if (!GetParam().takesWholeImage && Can(step::Area))
            return;
        ExpectTiles(info.color == VY_SENSOR_BAYER ? VY_CM_SENSOR_RAW8 : VY_CM_MONO8);
        ExpectTimingAsTold();
    }

    void SmallArea()
    {
        const VY_RECT area = UseSmallArea();
        EXPECT_LT(area.width * area.height, model.width * model.height);
        ExpectTiles();
    }

    void Colours()
    {
        if (!GetParam().sensor.colour)
            return;
        enum
        {
            Blue,
            Green,
            Red
        };
        const Picture picture = Take(sim::Flat(200, 80, 20), VY_CM_BGR8_PACKED, 24);
        EXPECT_GT(picture.Mean(Red), picture.Mean(Green) + 50);
        EXPECT_GT(picture.Mean(Green), picture.Mean(Blue) + 20);
    }

    void Live()
    {
        Prepare();
        camera->Pattern(sim::Flat(200, 200, 200));
        RegisteredEvent images(handle, VY_EV_IMAGE);
        ASSERT_EQ(vy_CaptureVideo(handle, VY_DONT_WAIT), 0);
        for (int n = 0; n < 3; ++n)
            ASSERT_NE(images.Take(kPatienceMs), 0u);
        ASSERT_EQ(vy_StopLiveVideo(handle, VY_WAIT), 0);
        EXPECT_NEAR(InMemory().Mean(), 200, 30);
    }

    void Clocks()
    {
        const auto usual = Ask<uint32_t>(vy_PixelClock, VY_PIXEL_CLOCK_GET);
        const auto range = Ask<VY_RANGE>(vy_PixelClock, VY_PIXEL_CLOCK_RANGE);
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
        m_wall = WallFor(normal);
    }

    void Gain()
    {
        if (!HasGain())
            return;
        ASSERT_EQ(SetGain(0), 0);
        const double least = Brightness(m_wall);
        ASSERT_EQ(SetGain(60), 0);
        EXPECT_GT(Brightness(m_wall), least * 1.1 + 1);
    }

    void Mirrors()
    {
        const int32_t both = VY_MIRROR_LEFT_RIGHT | VY_MIRROR_UP_DOWN, caps = MirrorCaps();
        for (const int32_t mirror : {int32_t{VY_MIRROR_LEFT_RIGHT}, int32_t{VY_MIRROR_UP_DOWN}, both}) {
            if ((caps & mirror) != mirror)
                continue;
            SCOPED_TRACE("mirror " + std::to_string(mirror));
            ASSERT_EQ(vy_SetRopEffect(handle, mirror, 1, 0), 0);
            EXPECT_EQ(Mirror(), mirror);
            ExpectTiles();
            Run(step::Colours, "colours", &EveryCamera::Colours);
            ASSERT_EQ(vy_SetRopEffect(handle, mirror, 0, 0), 0);
        }
        ExpectTiles();
    }

    void Binning()
    {
        for (const auto reduce : {vy_SetBinning, vy_SetSubSampling}) {
            const int32_t mode = reduce(handle, VY_GET_BINNING_CAPS) & (VY_BINNING_X2 | VY_BINNING_Y2);
            if (mode == 0)
                continue;
            SCOPED_TRACE((reduce == vy_SetBinning ? "binning " : "subsampling ") + std::to_string(mode));
            // Half of the smallest area would be too small.
            if (Can(step::Area))
                ASSERT_EQ(Tell(vy_AOI, VY_AOI_SET, VY_RECT{0, 0, model.width, model.height}), 0);
            ASSERT_EQ(reduce(handle, mode), 0);
            EXPECT_EQ(reduce(handle, VY_GET_BINNING), mode);
            if (Can(step::Area))
                UseSmallArea();
            ExpectTiles();
            ASSERT_EQ(reduce(handle, VY_BINNING_OFF), 0);
            ExpectTiles();
        }
        if (Can(step::Area))
            UseSmallArea();
    }

    void SoftwareTrigger()
    {
        if (!(vy_SetExternalTrigger(handle, VY_GET_TRIGGER_CAPS) & VY_TRIGGER_SOFTWARE))
            return;
        ASSERT_EQ(vy_SetExternalTrigger(handle, VY_TRIGGER_SOFTWARE), 0);
        const uint32_t before = camera->Delivered();
        ExpectTiles();
        EXPECT_EQ(camera->Delivered(), before + 1);
        ASSERT_EQ(vy_SetExternalTrigger(handle, VY_TRIGGER_OFF), 0);
        ExpectTiles();
    }

    // None of them is a default.
    void ChooseSettings()
    {
        if (Can(step::Mirror) && (MirrorCaps() & VY_MIRROR_LEFT_RIGHT))
            ASSERT_EQ(vy_SetRopEffect(handle, VY_MIRROR_LEFT_RIGHT, 1, 0), 0);
        if (Can(step::Clock))
            ASSERT_EQ(Tell(vy_PixelClock, VY_PIXEL_CLOCK_SET,
                           Ask<VY_RANGE>(vy_PixelClock, VY_PIXEL_CLOCK_RANGE).min),
                      0);
        if (Can(step::Exposure))
            ASSERT_EQ(Tell(vy_Exposure, VY_EXPOSURE_SET, ExposeNormally() * 0.7), 0);
        if (Can(step::Gain) && HasGain())
            ASSERT_EQ(SetGain(20), 0);
        m_wall = Can(step::Exposure) ? WallFor(ExposureMs()) : m_wall;
        m_brightness = Brightness(m_wall);
        m_chosen = SettingsNow();
    }

    void SaveAndLoad()
    {
        const SettingsFolder folder;
        const std::string file = folder.Path() / "camera.ini";
        ASSERT_EQ(vy_SaveParameters(handle, file.c_str()), 0);
        ASSERT_EQ(vy_ResetToDefault(handle), 0);
        EXPECT_NE(SettingsNow().exact, m_chosen.exact);
        ASSERT_EQ(vy_LoadParameters(handle, file.c_str()), 0);
        ExpectChosenSettings();
    }

    void ComeBack()
    {
        ASSERT_NO_FATAL_FAILURE(Replug());
        ExpectChosenSettings();
    }

    void Standby()
    {
        if (vy_CameraStatus(handle, VY_STATUS_STANDBY_CAPS, VY_GET_STATUS) != 1)
            return;
        ASSERT_EQ(vy_CameraStatus(handle, VY_STATUS_STANDBY, 1), 0);
        EXPECT_FALSE(camera->Programmed()) << "the sensor goes on";
        ASSERT_EQ(vy_CameraStatus(handle, VY_STATUS_STANDBY, 0), 0);
        ExpectChosenSettings();
    }

    uint8_t m_wall = 60;
    Settings m_chosen{};
    double m_brightness = 0; // of the wall, with the chosen settings
};

TEST_P(EveryCamera, Works)
{
    const Case& tried = GetParam();
    ASSERT_NO_FATAL_FAILURE(OpenSensor({.sensorId = tried.sensor.id, .board = model.boards[tried.board]}));
    if (model.skips != step::All)
        RunAll();
    Close();
    EXPECT_FALSE(camera->InUse());
}

INSTANTIATE_TEST_SUITE_P(, EveryCamera, testing::ValuesIn(Cases()), NameOf);

TEST(SimulatorRows, HaveEachSensorOnceAndOnABoard)
{
    std::set<uint16_t> ids;
    for (const sim::Sensor& sensor : sim::Sensors()) {
        EXPECT_TRUE(ids.insert(sensor.id).second) << sensor.id;
        EXPECT_FALSE(sensor.model->boards.empty()) << sensor.id;
    }
}

TEST(SimulatorRows, AreNamedWhenANameIsWrong)
{
    sim::World world;
    try {
        world.PlugAll("imx942");
        FAIL();
    } catch (const std::invalid_argument& error) {
        EXPECT_NE(std::string(error.what()).find("imx249-color, imx249-mono"), std::string::npos);
    }
}

}
