// What it brings when threads share the work on images, for 1 to 16 cameras whose images are converted at
// once, and what that costs a live one: beside the same with one thread for each image.
#include "bench/color_camera.h"

#include <algorithm>
#include <atomic>
#include <list>

namespace {

using namespace bench;

constexpr int kRounds = 5;

struct ConvertingCamera : OpenCamera
{
    ConvertingCamera()
    {
        Must(vy_SetColorMode(handle, VY_SET_CM_BAYER));
        raw = Allocate(8);
        Must(vy_SetImageMem(handle, raw.address, raw.id));
        Must(vy_FreezeVideo(handle, VY_WAIT));
        picture = MakeSequence(1).front();
    }

    void Convert() const
    {
        VY_CONVERT convert{};
        convert.mode = VY_SET_CM_RGB24;
        convert.quality = VY_BAYER_SIMPLE;
        convert.gamma = 100;
        convert.from = raw.address;
        convert.to = picture.address;
        Must(vy_Convert(handle, VY_CONVERT_IMAGE, &convert, sizeof convert));
    }

    Memory raw, picture;
};

// Of the first cameras, each with a thread of the program.
double ImagesASecond(const std::list<ConvertingCamera>& cameras, int count)
{
    std::atomic<int> images = 0;
    std::vector<std::jthread> threads;
    for (auto camera = cameras.begin(); count > 0; ++camera, --count)
        threads.emplace_back([&images, &camera = *camera](std::stop_token stop) {
            for (; !stop.stop_requested(); ++images)
                camera.Convert();
        });
    std::this_thread::sleep_for(100ms); // all have begun
    const int before = images;
    return 1 / SecondsEach(1, [](int) { std::this_thread::sleep_for(400ms); }) * (images - before);
}

double LiveLoad(const OpenCamera& camera)
{
    Must(vy_CaptureVideo(camera.handle, VY_WAIT));
    const double load = IdleLoad(1500ms);
    Must(vy_StopLiveVideo(camera.handle, VY_WAIT));
    return load;
}

// The middle one of some rounds. Each measures both, as the machine is at that moment.
double SharedToAlone(auto measure)
{
    std::vector<double> ratios(kRounds);
    for (double& ratio : ratios) {
        ShareImages(false);
        const double alone = measure();
        ShareImages(true);
        ratio = measure() / alone;
    }
    std::ranges::sort(ratios);
    return ratios[kRounds / 2];
}

}

int main()
{
    constexpr struct
    {
        int cameras;
        double least;
    } kAims[] = {{1, 2}, {2, 1.5}, {4, 1}, {8, 0.9}, {16, 0.9}};
    constexpr double kMostLoad = 1.9;

    sim::World world;
    std::list<ConvertingCamera> cameras;
    while (cameras.size() < 16) {
        sim::Camera& camera = world.Plug({.sensorId = 551});
        camera.FramePeriod(33ms);
        camera.Pattern(sim::Flat(90, 120, 100));
        cameras.emplace_back();
    }
    const VY_SENSOR_INFO& sensor = cameras.front().sensor;
    std::printf("%u x %u to BGR, work shared : one thread for each image\n", sensor.width, sensor.height);
    bool areGood = true;
    for (const auto& [count, least] : kAims) {
        const double ratio = SharedToAlone([&] { return ImagesASecond(cameras, count); });
        std::printf("%2d cameras, images a second: %.2f (aim: %.1f)\n", count, ratio, least);
        areGood &= ratio >= least;
    }
    const double load = SharedToAlone([&] { return LiveLoad(cameras.front()); });
    std::printf("processor time of a live camera: %.2f (aim: below %.1f)\n", load, kMostLoad);
    return areGood && load < kMostLoad ? 0 : 1;
}
