// What capturing costs: live images beside converting the same images alone, a cheap call, and an open camera
// that does nothing. One thread converts, so that the figures compare.
#include "drivers/sim/sim.h"

#include <vyra/vyra.h>

#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <ctime>
#include <thread>

namespace {

using Clock = std::chrono::steady_clock;
using namespace std::chrono_literals;

double Seconds(Clock::duration time)
{
    return std::chrono::duration<double>(time).count();
}

struct Memory
{
    char* address = nullptr;
    int32_t id = 0;
};

Memory Allocate(uint32_t camera, const VY_SENSOR_INFO& sensor, int32_t bits)
{
    Memory memory;
    vy_AllocImageMem(camera, int32_t(sensor.width), int32_t(sensor.height), bits, &memory.address,
                     &memory.id);
    return memory;
}

double ImagesASecond(uint32_t camera)
{
    vy_InitImageQueue(camera, 0);
    vy_CaptureVideo(camera, VY_DONT_WAIT);
    int images = 0;
    const auto start = Clock::now();
    while (Clock::now() < start + 2s) {
        char* memory = nullptr;
        int32_t id = 0;
        if (vy_WaitForNextImage(camera, 1000, &memory, &id) != 0)
            break;
        vy_UnlockSeqBuf(camera, id, memory);
        ++images;
    }
    const double rate = images / Seconds(Clock::now() - start);
    vy_StopLiveVideo(camera, VY_WAIT);
    vy_ExitImageQueue(camera);
    return rate;
}

double ConversionsASecond(uint32_t camera, Memory raw, Memory picture)
{
    VY_CONVERT convert{};
    convert.from = raw.address;
    convert.to = picture.address;
    convert.mode = VY_SET_CM_RGB24;
    convert.quality = VY_BAYER_SIMPLE;
    convert.gamma = 100;
    int conversions = 0;
    const auto start = Clock::now();
    while (Clock::now() < start + 2s && vy_Convert(camera, VY_CONVERT_IMAGE, &convert, sizeof convert) == 0)
        ++conversions;
    return conversions / Seconds(Clock::now() - start);
}

double NanosecondsACall(uint32_t camera)
{
    constexpr int kCalls = 1'000'000;
    int32_t finished = 0;
    const auto start = Clock::now();
    for (int i = 0; i < kCalls; ++i)
        vy_IsVideoFinish(camera, &finished);
    return Seconds(Clock::now() - start) * 1e9 / kCalls;
}

double IdleLoad()
{
    const std::clock_t before = std::clock();
    std::this_thread::sleep_for(3s);
    return double(std::clock() - before) / CLOCKS_PER_SEC / 3;
}

}

int main()
{
    setenv("OMP_NUM_THREADS", "1", 1);
    sim::World world;
    sim::Camera& simulated = world.Plug({.sensorId = 551});
    simulated.FramePeriod(100us); // faster than anybody can convert
    simulated.Pattern(sim::Flat(90, 120, 100));
    uint32_t camera = 0;
    if (vy_InitCamera(&camera, 0) != 0)
        return 1;
    VY_SENSOR_INFO sensor{};
    vy_GetSensorInfo(camera, &sensor);

    vy_SetColorMode(camera, VY_SET_CM_BAYER);
    const Memory raw = Allocate(camera, sensor, 8);
    vy_SetImageMem(camera, raw.address, raw.id);
    vy_FreezeVideo(camera, VY_WAIT);
    const Memory picture = Allocate(camera, sensor, 24);
    const double alone = ConversionsASecond(camera, raw, picture);

    vy_SetColorMode(camera, VY_SET_CM_RGB24);
    vy_ClearSequence(camera);
    for (int i = 0; i < 4; ++i) {
        const Memory memory = Allocate(camera, sensor, 24);
        vy_AddToSequence(camera, memory.address, memory.id);
    }
    const double live = ImagesASecond(camera);
    std::printf("%u x %u to BGR: %.0f images a second live, %.0f converted alone: ratio %.2f (aim: 0.9)\n",
                sensor.width, sensor.height, live, alone, live / alone);
    std::printf("vy_IsVideoFinish: %.0f ns (aim: below 200)\n", NanosecondsACall(camera));
    std::printf("an open camera that does nothing: %.2f %% of a processor\n", 100 * IdleLoad());
    return vy_ExitCamera(camera);
}
