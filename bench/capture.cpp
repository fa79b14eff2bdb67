// What capturing costs: live images beside converting the same images alone, and an open camera that does
// nothing.
#include "bench/color_camera.h"
#include "drivers/zent_sdk/simulation.h"

#include <algorithm>

namespace {

using namespace bench;

// Both ways read and write as many images in turn, so that the processor's cache helps both alike.
constexpr size_t kRawImages = 6; // the driver's buffers
constexpr size_t kPictures = 4;
constexpr int kRounds = 41, kImagesARound = 120;

struct WorldWithSdk
{
    WorldWithSdk()
    {
        uint32_t on = 1;
        Must(vy_Configuration(VY_CONFIGURATION_SET_ZENT_ONCE, &on, sizeof on));
        zent_sim::Camera& camera = sdk.Plug({.width = 1936, .height = 1216});
        camera.FramePeriod(kFramePeriod);
        camera.WaitForBuffers(true);
        camera.Show(zent_sim::Wall(90, 120, 100));
    }

    sim::World noOthers;
    zent_sim::World sdk;
};

class SdkCamera : private WorldWithSdk, public OpenCamera
{
public:
    SdkCamera()
    {
        Must(vy_SetFrameRate(handle, 1, nullptr)); // that it tells; a busy machine then has time for an image
    }
};

std::vector<Memory> TakeRawImages(const OpenCamera& camera)
{
    Must(vy_SetColorMode(camera.handle, VY_SET_CM_BAYER));
    std::vector<Memory> images(kRawImages);
    for (Memory& image : images) {
        image = camera.Allocate(8);
        Must(vy_SetImageMem(camera.handle, image.address, image.id));
        Must(vy_FreezeVideo(camera.handle, VY_WAIT));
    }
    return images;
}

double SecondsALiveImage(uint32_t camera)
{
    const auto fetch = [&](int) {
        Memory image;
        int32_t code = VY_ERROR_OPEN;
        while (code == VY_ERROR_OPEN) // an image was lost
            code = vy_WaitForNextImage(camera, 1000, &image.address, &image.id);
        Must(code);
        Must(vy_UnlockSeqBuf(camera, VY_KEEP, image.address));
    };
    Must(vy_InitImageQueue(camera, 0));
    Must(vy_CaptureVideo(camera, VY_DONT_WAIT));
    fetch(0);
    const double seconds = SecondsEach(kImagesARound, fetch);
    Must(vy_StopLiveVideo(camera, VY_WAIT));
    Must(vy_ExitImageQueue(camera));
    return seconds;
}

double SecondsAConversion(uint32_t camera, const std::vector<Memory>& raw,
                          const std::vector<Memory>& pictures)
{
    VY_CONVERT convert{};
    convert.mode = VY_SET_CM_RGB24;
    convert.quality = VY_BAYER_SIMPLE;
    convert.gamma = 100;
    return SecondsEach(kImagesARound, [&](int i) {
        convert.from = raw[i % raw.size()].address;
        convert.to = pictures[i % pictures.size()].address;
        Must(vy_Convert(camera, VY_CONVERT_IMAGE, &convert, sizeof convert));
    });
}

void CompareLiveWithConverting(const char* name, const OpenCamera& camera)
{
    const std::vector<Memory> raw = TakeRawImages(camera);
    const std::vector<Memory> pictures = camera.MakeSequence(kPictures);
    // Each round measures both, as the machine is at that moment. The one with the middle ratio counts.
    struct Round
    {
        double alone, live;
    };
    std::vector<Round> rounds(kRounds);
    for (Round& round : rounds)
        round = {SecondsAConversion(camera.handle, raw, pictures), SecondsALiveImage(camera.handle)};
    std::ranges::sort(rounds, {}, [](const Round& round) { return round.alone / round.live; });
    const auto [alone, live] = rounds[kRounds / 2];
    std::printf(
        "%s, %u x %u to BGR: %.0f images a second live, %.0f converted alone: ratio %.2f (aim: 0.9)\n", name,
        camera.sensor.width, camera.sensor.height, 1 / live, 1 / alone, alone / live);
}

}

int main()
{
    CompareLiveWithConverting("camera of the Zent SDK", SdkCamera());
    const ColorCamera camera;
    CompareLiveWithConverting("USB camera", camera);
    std::printf("an open camera that does nothing: %.2f %% of a processor\n", 100 * IdleLoad(3s));
}
