// What capturing costs: live images beside converting the same images alone, and an open camera that does
// nothing.
#include "bench/color_camera.h"

#include <algorithm>

namespace {

using namespace bench;

// Both ways read and write as many images in turn, so that the processor's cache helps both alike.
constexpr size_t kRawImages = 6; // the driver's buffers
constexpr size_t kPictures = 4;
constexpr int kRounds = 41, kImagesARound = 120;

std::vector<Memory> TakeRawImages(const ColorCamera& camera)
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
        Must(vy_WaitForNextImage(camera, 1000, &image.address, &image.id));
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

void CompareLiveWithConverting(const ColorCamera& camera)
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
    std::printf("%u x %u to BGR: %.0f images a second live, %.0f converted alone: ratio %.2f (aim: 0.9)\n",
                camera.sensor.width, camera.sensor.height, 1 / live, 1 / alone, alone / live);
}

}

int main()
{
    const ColorCamera camera;
    CompareLiveWithConverting(camera);
    std::printf("an open camera that does nothing: %.2f %% of a processor\n", 100 * IdleLoad(3s));
}
