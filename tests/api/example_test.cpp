// The first example and the programs that README.md and the header show, run as their users do, and the
// pictures that they save.
#include "tests/api/camera_fixture.h"
#include "tests/settings_folder.h"

#include <algorithm>
#include <array>
#include <cstdlib>
#include <numeric>

namespace {

struct Example : CameraTest
{
    // In a folder of its own, where it leaves picture.png and its output.
    int Run(const std::string& environment, const char* program = VYRA_FIRST_EXAMPLE) const
    {
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
        // A sanitizer's dlopen doesn't look beside the library.
        setenv("LD_LIBRARY_PATH", kLibraries.c_str(), 1);
#endif
        const std::string command =
            "cd '" + folder.Path().string() + "' && " + environment + " '" + program + "' > output 2>&1";
        return std::system(command.c_str());
    }

    void UseZentSdk() const
    {
        folder.Write("machine.ini", "[Software\\Orx\\vyra\\Parameters]\nZentCompatibilityModeEnabled = 1\n");
    }

    // Into a new memory of its size.
    void LoadPicture()
    {
        std::wstring file = (folder.Path() / "picture.png").wstring();
        VY_IMAGE_FILE parameters{
            .name = file.data(), .type = VY_FILE_PNG, .memory = &picture.address, .id = &picture.id};
        ASSERT_EQ(vy_ImageFile(handle, VY_IMAGE_FILE_LOAD, &parameters, sizeof parameters), 0);
        ASSERT_EQ(vy_InquireImageMem(handle, picture.address, picture.id, &picture.width, &picture.height,
                                     &picture.bits, &picture.pitch),
                  0);
    }

    // Mean blue, green and red of a square of the picture.
    std::array<double, 3> ColorAt(int32_t left, int32_t top, int32_t columns, int32_t lines) const
    {
        std::array<double, 3> means{};
        for (int32_t y = top; y < top + lines; ++y)
            for (int32_t i = 3 * left; i < 3 * (left + columns); ++i)
                means[i % 3] += uint8_t(picture.address[y * picture.pitch + i]) / double(columns * lines);
        return means;
    }

    const std::filesystem::path kLibraries = std::filesystem::path(VYRA_DRIVER_FILE).parent_path();
    SettingsFolder folder;
    Memory picture;
};

struct ExampleWith : Example, testing::WithParamInterface<const char*>
{
};

// A camera of the library's own drivers comes first, one of the SDK is taken when there is no other.
INSTANTIATE_TEST_SUITE_P(Cameras, ExampleWith, testing::Values("", "VYRA_SIMULATE= ORX_ZENT_SIMULATE=color"));

TEST_P(ExampleWith, SavesAWellExposedNeutralPicture)
{
    UseZentSdk();
    ASSERT_EQ(Run(GetParam()), 0);
    EXPECT_EQ(folder.Read("output").find("100 pictures"), std::string::npos) << "the automatics never ended";

    Open(world.Plug());
    LoadPicture();

    const auto whole = ColorAt(0, 0, width, height);
    EXPECT_NEAR(std::accumulate(whole.begin(), whole.end(), 0.0) / 3, 128, 4);

    // The chart's grey wedge: eleven steps between margins, from nearly black to nearly white.
    constexpr int kSteps = 11;
    const double margin = 0.06 * height, step = (width - 2 * margin) / kSteps;
    double darker = 0;
    for (int i = 0; i < kSteps; ++i) {
        const auto color = ColorAt(int32_t(margin + (i + 0.25) * step), int32_t(0.8 * height), 40, 40);
        const auto [least, most] = std::ranges::minmax(color);
        EXPECT_LE(most - least, 3 + 0.02 * most) << "step " << i;
        EXPECT_GT(color[1], darker + 10) << "step " << i;
        darker = color[1];
    }
}

TEST_F(Example, TellsTheNumberOfItsError)
{
    EXPECT_NE(Run("VYRA_SIMULATE="), 0);
    EXPECT_NE(folder.Read("output").find(std::to_string(VY_ERROR_NO_DEVICE)), std::string::npos);
}

TEST_F(Example, SaysNothingWhenItIsToUseNoDriver)
{
    EXPECT_NE(Run("VYRA_DRIVER=", VYRA_README_EXAMPLE), 0);
    EXPECT_EQ(folder.Read("output"), "");
}

// A camera that is larger than most, and modules, which begin with less than their whole sensor.
TEST_F(Example, ShownToReadersTakesAWholePictureWithEveryCamera)
{
    Open(world.Plug());
    for (const char* program : {VYRA_README_EXAMPLE, VYRA_HEADER_EXAMPLE}) {
        for (const std::string sensor : {"python5000-color", "mcb1172", "ov5640"}) {
            SCOPED_TRACE(program + (" with " + sensor));
            ASSERT_EQ(Run("VYRA_SIMULATE=" + sensor, program), 0);
            LoadPicture();
            EXPECT_EQ(picture.bits, 24);
            for (const int32_t side : {0, 1}) { // the chart is grey at its edges
                const auto color = ColorAt(side * (picture.width - 16), side * (picture.height - 16), 16, 16);
                EXPECT_GT(std::ranges::min(color), 8) << "in a corner";
                EXPECT_LT(std::ranges::max(color), 248) << "in a corner";
            }
            EXPECT_EQ(vy_FreeImageMem(handle, picture.address, picture.id), 0);
        }
    }
}

// As in a hardened service or a small container.
TEST_F(Example, RunsWithoutSharedMemoryAndWithAHomeThatCannotBeWritten)
{
    const std::string mounts = "unshare --mount sh -c 'mount -t tmpfs -o ro none /dev/shm && exec \"$0\"'";
    if (std::system((mounts + " true 2>/dev/null").c_str()) != 0)
        GTEST_SKIP() << "needs root for file systems of its own";
    EXPECT_EQ(Run("HOME=/proc VYRA_CONFIG_DIR= " + mounts), 0);
    EXPECT_TRUE(std::filesystem::exists(folder.Path() / "picture.png"));
}

#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)
TEST_F(Example, NeedsNoSdkForOtherCameras)
{
    for (const char* library : {"libvyra.so.4", "libvyra_driver.so"})
        std::filesystem::copy(kLibraries / library, folder.Path() / library);
    UseZentSdk();
    EXPECT_EQ(Run("LD_LIBRARY_PATH=."), 0);
    EXPECT_NE(Run("LD_LIBRARY_PATH=. VYRA_SIMULATE="), 0) << "there is an SDK nevertheless";
}
#endif

}
