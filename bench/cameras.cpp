// Processor time of opening and closing a camera with each sensor, image memory included, and of an open one
// that does nothing. Waits that a sensor prescribes don't count.
#include "bench/color_camera.h"
#include "drivers/sim/models.h"

#include <set>
#include <string>

namespace {

using namespace bench;

constexpr double kMostToOpen = 0.05, kMostIdle = 0.005; // s, share of a processor

bool Measure(const sim::Sensor& sensor)
{
    sim::World world;
    world.Plug({.sensorId = sensor.id});
    const double before = ProcessorSeconds();
    uint32_t camera = 0;
    Must(vy_InitCamera(&camera, 0));
    VY_SENSOR_INFO info{};
    Must(vy_GetSensorInfo(camera, &info));
    Memory memory;
    Must(
        vy_AllocImageMem(camera, int32_t(info.width), int32_t(info.height), 24, &memory.address, &memory.id));
    const double opened = ProcessorSeconds() - before;

    const double idle = IdleLoad(500ms);
    const double beforeExit = ProcessorSeconds();
    Must(vy_ExitCamera(camera));
    const double seconds = opened + ProcessorSeconds() - beforeExit;

    const bool isGood = seconds < kMostToOpen && idle < kMostIdle;
    std::printf("%-14s %6.1f ms to open and close, %5.2f %% idle%s\n", sensor.model->name, 1e3 * seconds,
                100 * idle, isGood ? "" : "  <-- above the aim");
    return isGood;
}

}

int main()
{
    std::printf("aims: below %.0f ms, below %.1f %%\n", 1e3 * kMostToOpen, 100 * kMostIdle);
    std::set<std::string> seen;
    bool areGood = true;
    for (const sim::Sensor& sensor : sim::Sensors()) {
        if (seen.insert(sensor.model->name).second)
            areGood &= Measure(sensor);
    }
    return areGood ? 0 : 1;
}
