// Tests of camera modules, which show all of their sensor in a few sizes, and focus.
#pragma once

#include "tests/inside/simulated_camera.h"
#include "tests/settings_folder.h"

// Numbers of the image formats, as Use hands them to the library. The type is fixed because the
// parameter is a 32-bit value.
enum ModuleFormat : uint32_t
{
    k5M = 4,
    k3M = 5,
    kFullHd = 6,
    k1280x960 = 8,
    kHd = 9,
    kVga = 13,
    kQvga = 18,
    kFastVga = 31,
    kFastWvga = 32,
};

class ModuleCameraTest : public SimulatedCameraTest
{
protected:
    // The sensor size is only what the tests expect of the image; a fixture for a module with
    // another sensor passes its own.
    explicit ModuleCameraTest(double width = 2592, double height = 1944)
        : sensorWidth(width), sensorHeight(height)
    {
    }

    int32_t Use(uint32_t format) { return Tell(vy_ImageFormat, VY_IMAGE_FORMAT_SET, format); }

    // Asks without changing the rate. If the call fails, the test is marked as failed and the
    // result is 0.
    double Rate()
    {
        double fps = 0;
        EXPECT_EQ(vy_SetFrameRate(handle, VY_GET_FRAME_RATE, &fps), 0);
        return fps;
    }

    // The shortest frame time, in seconds, gives the highest rate. After a failed call the result
    // is infinite, so a comparison with it says nothing more.
    double HighestRate()
    {
        double shortest = 0;
        EXPECT_EQ(vy_GetFrameTimeRange(handle, &shortest, nullptr, nullptr), 0);
        return 1 / shortest;
    }

    // An image that shows the middle of the sensor, as much of it as fits.
    testing::AssertionResult ShowsTheMiddle(const Picture& picture, double zoom = 1)
    {
        // Sensor pixels for each image pixel; the smaller ratio is the one at which the image
        // still fits. For 1920 x 1080 on 2592 x 1944 these are 1.35 and 1.8, so 1.35 counts: the
        // full width is shown, and about 243 rows are missing above and below. A zoom of 2 halves
        // the factor and so shows half the width and height.
        const double factor = std::min(sensorWidth / picture.width, sensorHeight / picture.height) / zoom;
        return ShowsTiles(picture, {.left = int(sensorWidth - picture.width * factor) / 2,
                                    .top = int(sensorHeight - picture.height * factor) / 2,
                                    .factorX = factor,
                                    .factorY = factor,
                                    .tolerance = 5});
    }

    void ExpectTheMiddleInEachSize()
    {
        const std::vector<VY_IMAGE_FORMAT> formats = ImageFormats();
        // The exact count also keeps the loop from passing on an empty list.
        EXPECT_EQ(formats.size(), 10u);
        for (const VY_IMAGE_FORMAT& format : formats) {
            SCOPED_TRACE(format.id);
            ASSERT_EQ(Use(format.id), 0);
            const VY_RECT area = Area();
            EXPECT_EQ(uint32_t(area.width), format.width);
            EXPECT_EQ(uint32_t(area.height), format.height);
            // Both ways to a colour image have to show the same part of the sensor, so a format
            // that is only right for one of them is found.
            for (const int32_t converter : {VY_CONVERTER_MONO, VY_CONVERTER_JPEG}) {
                ASSERT_EQ(vy_SetColorConverter(handle, VY_CM_BGR8_PACKED, converter), 0);
                EXPECT_TRUE(ShowsTheMiddle(Take(sim::Tiles, VY_CM_BGR8_PACKED, 24)));
            }
        }
        // Such a module has no free window. It says so when asked, refuses an area, and must go on
        // with the last format as if nothing had happened.
        EXPECT_EQ(Ask<uint32_t>(vy_ImageFormat, VY_IMAGE_FORMAT_ANY_SIZE), 0u);
        EXPECT_NE(Tell(vy_AOI, VY_AOI_SET, VY_RECT{0, 0, 100, 100}), 0);
        EXPECT_TRUE(ShowsTheMiddle(Take(sim::Tiles))) << "as before";
    }

    void ExpectStrongerCompressionAtLowerLevels()
    {
        std::vector<uint32_t> sizes;
        for (const uint32_t level : {1, 5, 9}) {
            ASSERT_EQ(Tell(vy_DeviceFeature, VY_DEVICE_FEATURE_SET_JPEG, level), 0);
            EXPECT_EQ(Ask<uint32_t>(vy_DeviceFeature, VY_DEVICE_FEATURE_GET_JPEG), level);
            // The compressed size belongs to an image in memory, so each level needs a new one
            // before it can be asked for.
            Take(sim::Tiles, VY_CM_JPEG, 24);
            VY_IMAGE_INFO info{};
            ASSERT_EQ(vy_GetImageInfo(handle, memory.id, &info, sizeof info), 0);
            sizes.push_back(info.compressed_size);
        }
        // A step of four levels has to make the image more than a fifth larger; mere differences
        // between two images aren't enough.
        EXPECT_LT(sizes[0] * 1.2, sizes[1]);
        EXPECT_LT(sizes[1] * 1.2, sizes[2]);
        // Level 10 lies beyond the 9 tested above and has to be refused.
        EXPECT_NE(Tell(vy_DeviceFeature, VY_DEVICE_FEATURE_SET_JPEG, 10u), 0);
    }

    // Sizes that it has for stills alone, and live images, from either state.
    void ExpectStillsAndLiveImagesToComeBackFromFiles(uint32_t largeFormat)
    {
        const SettingsFolder folder;
        const std::string live = folder.Path() / "live.ini", still = folder.Path() / "still.ini";
        ASSERT_EQ(Use(kVga), 0);
        ASSERT_EQ(vy_SaveParameters(handle, live.c_str()), 0);
        // The trigger comes before the large format, because without it a size for stills alone
        // isn't to be had. Loading the second file has to keep to the same order.
        ASSERT_EQ(vy_SetExternalTrigger(handle, VY_TRIGGER_SOFTWARE), 0);
        ASSERT_EQ(Use(largeFormat), 0);
        const VY_RECT large = Area();
        ASSERT_EQ(vy_SaveParameters(handle, still.c_str()), 0);
        // The first round leaves a still state that was set by hand, the second one that came from
        // a file.
        for (int round = 0; round < 2; ++round) {
            ASSERT_EQ(vy_LoadParameters(handle, live.c_str()), 0);
            EXPECT_EQ(vy_SetExternalTrigger(handle, VY_GET_TRIGGER), VY_TRIGGER_OFF);
            EXPECT_EQ(Area().width, 640);
            EXPECT_TRUE(ShowsTheMiddle(Take(sim::Tiles)));
            ASSERT_EQ(vy_LoadParameters(handle, still.c_str()), 0);
            // The trigger was set without the flag for live images, but is read back with it.
            EXPECT_EQ(vy_SetExternalTrigger(handle, VY_GET_TRIGGER),
                      VY_TRIGGER_SOFTWARE | VY_TRIGGER_ALLOW_LIVE);
            EXPECT_EQ(Area().width, large.width);
            EXPECT_TRUE(ShowsTheMiddle(Take(sim::Tiles)));
        }
    }

    void ExpectItsFocusWindowToComeBackFromAFile()
    {
        const VY_RECT window{50, 20, 27, 27};
        // The result is ignored on purpose, since a module without the switch refuses the call and
        // can still have a window.
        Tell(vy_Focus, VY_FOCUS_SET_WINDOW_ON, 1u); // where it has that switch
        ASSERT_EQ(Tell(vy_Focus, VY_FOCUS_SET_WINDOW, window), 0);
        const SettingsFolder folder;
        const std::string file = folder.Path() / "focus.ini";
        ASSERT_EQ(vy_SaveParameters(handle, file.c_str()), 0);
        ASSERT_EQ(vy_ResetToDefault(handle), 0);
        // Makes sure that the reset has moved the window. Otherwise the values below could be
        // leftovers and not come from the file.
        EXPECT_NE(Ask<VY_RECT>(vy_Focus, VY_FOCUS_GET_WINDOW).x, window.x);
        ASSERT_EQ(vy_LoadParameters(handle, file.c_str()), 0);
        const auto loaded = Ask<VY_RECT>(vy_Focus, VY_FOCUS_GET_WINDOW);
        EXPECT_EQ(loaded.x, window.x);
        EXPECT_EQ(loaded.height, window.height);
    }

    // Once it no longer exposes by itself, it goes on from where it was, also in another size.
    void ExpectItsLastExposureToStay()
    {
        // Several rounds give the automatic exposure time to come to rest before its value is
        // taken.
        for (int settles = 0; settles < 3; ++settles)
            Brightness(60);
        const double chosen = camera->Programmed()->exposureMs;
        double off = 0;
        ASSERT_EQ(vy_SetAutoParameter(handle, VY_AUTO_SET_SENSOR_EXPOSURE, &off, nullptr), 0);
        // Switching off may round the exposure, within 30 percent, but must not fall back to a
        // default.
        EXPECT_NEAR(camera->Programmed()->exposureMs, chosen, chosen * 0.3);
        const double byHand = Ask<double>(vy_Exposure, VY_EXPOSURE_GET);
        // What the library reports has to be what the sensor does. This value, not the automatic
        // one, is then expected after a change of size and after a replug.
        EXPECT_NEAR(camera->Programmed()->exposureMs, byHand, 0.1);
        ASSERT_EQ(Use(kVga), 0);
        EXPECT_NEAR(camera->Programmed()->exposureMs, byHand, 0.1);
        ASSERT_NO_FATAL_FAILURE(Replug());
        EXPECT_NEAR(camera->Programmed()->exposureMs, byHand, 0.1);
    }

    // Registers of the module from a file of the folder.
    int32_t LoadPreset(const SettingsFolder& folder, const char* name)
    {
        // The path goes over in wide characters with its length in bytes, without the final zero.
        // With four bytes for each, 20 characters give 80. It is a local copy, so it lasts only
        // for the call.
        std::wstring path = (folder.Path() / name).wstring();
        return vy_ColorTemperature(handle, VY_COLOR_TEMPERATURE_LOAD_PRESET, path.data(),
                                   uint32_t(path.size() * sizeof(wchar_t)));
    }

    uint32_t Focus(uint32_t question) { return Ask<uint32_t>(vy_Focus, question); }
    // For commands without a parameter, hence the null pointer with size 0.
    int32_t TellFocus(uint32_t command) { return vy_Focus(handle, command, nullptr, 0); }

    // Live images until the autofocus says that it has finished.
    void FocusOnce()
    {
        // The event is registered before the command, so an autofocus that finishes quickly isn't
        // missed.
        RegisteredEvent done(handle, VY_EV_FOCUS_DONE);
        ASSERT_EQ(TellFocus(VY_FOCUS_ONCE), 0);
        // The focus is found on running images, so without the live video the event wouldn't come.
        // The video is stopped before the event goes out of scope.
        ASSERT_EQ(vy_CaptureVideo(handle, VY_DONT_WAIT), 0);
        EXPECT_EQ(done.Take(kPatienceMs), 1u);
        ASSERT_EQ(vy_StopLiveVideo(handle, VY_WAIT), 0);
    }

    // In pixels; ShowsTheMiddle works out from these which part of the sensor an image should
    // show.
    const double sensorWidth, sensorHeight;
};
