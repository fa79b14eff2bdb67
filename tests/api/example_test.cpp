// The first example, run as its users do, and the picture that it saves.
#include "tests/api/camera_fixture.h"
#include "tests/settings_folder.h"

#include <algorithm>
#include <array>
#include <cstdlib>
#include <numeric>

namespace {

// "zent" takes a camera of the simulated Zent SDK, since there is no other.
struct Example : CameraTest, testing::WithParamInterface<const char*>
{
    // Mean blue, green and red of a square of the picture.
    std::array<double, 3> ColorAt(int32_t left, int32_t top, int32_t columns, int32_t lines) const
    {
        std::array<double, 3> means{};
        for (int32_t y = top; y < top + lines; ++y)
            for (int32_t i = 3 * left; i < 3 * (left + columns); ++i)
                means[i % 3] += uint8_t(picture.address[y * picture.pitch + i]) / double(columns * lines);
        return means;
    }

    SettingsFolder folder;
    Memory picture;
};

INSTANTIATE_TEST_SUITE_P(Cameras, Example, testing::Values("sim", "zent"));

TEST_P(Example, SavesAWellExposedNeutralPicture)
{
    std::string cameras;
    if (GetParam() == std::string("zent")) {
        folder.Write("machine.ini", "[Software\\Orx\\vyra\\Parameters]\nZentCompatibilityModeEnabled = 1\n");
        cameras = "VYRA_SIMULATE= ORX_ZENT_SIMULATE=color ";
    }
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
    // A sanitizer's dlopen doesn't look beside the library.
    setenv("LD_LIBRARY_PATH", std::filesystem::path(VYRA_DRIVER_FILE).parent_path().c_str(), 1);
#endif
    const std::string command =
        "cd '" + folder.Path().string() + "' && " + cameras + "'" VYRA_FIRST_EXAMPLE "' > output";
    ASSERT_EQ(std::system(command.c_str()), 0);
    EXPECT_EQ(folder.Read("output").find("100 pictures"), std::string::npos) << "the automatics never ended";

    Open(world.Plug());
    ASSERT_EQ(vy_SetColorMode(handle, VY_SET_CM_RGB24), 0);
    picture = Allocate(24);
    ASSERT_EQ(vy_SetImageMem(handle, picture.address, picture.id), 0);
    std::wstring file = (folder.Path() / "picture.png").wstring();
    VY_IMAGE_FILE parameters{.name = file.data(), .type = VY_FILE_PNG};
    ASSERT_EQ(vy_ImageFile(handle, VY_IMAGE_FILE_LOAD, &parameters, sizeof parameters), 0);

    const auto whole = ColorAt(0, 0, width, height);
    EXPECT_NEAR(std::accumulate(whole.begin(), whole.end(), 0.0) / 3, 128, 4);

    // The chart's grey wedge: eleven steps between margins, from nearly black to nearly white.
    constexpr int kSteps = 11;
    const double margin = 0.06 * height, step = (width - 2 * margin) / kSteps;
    double darker = 0;
    for (int i = 0; i < kSteps; ++i) {
        const auto color = ColorAt(int32_t(margin + (i + 0.25) * step), int32_t(0.8 * height), 40, 40);
        const auto [least, most] = std::ranges::minmax(color);
        EXPECT_LE(most - least, 2 + 0.02 * most) << "step " << i;
        EXPECT_GT(color[1], darker + 10) << "step " << i;
        darker = color[1];
    }
}

}
