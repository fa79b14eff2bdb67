// What the benchmarks of the C interface share: open simulated cameras that are faster than anybody can
// convert, and a clock. One thread converts, so that the figures compare.
#pragma once

#include "drivers/sim/sim.h"

#include <vyra/vyra.h>

#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <ctime>
#include <source_location>
#include <thread>
#include <vector>

namespace bench {

using namespace std::chrono_literals;

// A call that fails is quick, and its time worthless.
inline void Must(int32_t answer, std::source_location where = std::source_location::current())
{
    if (answer == 0)
        return;
    std::fprintf(stderr, "%s:%u: error %d\n", where.file_name(), where.line(), answer);
    std::exit(1);
}

double SecondsEach(int count, auto work)
{
    const auto start = std::chrono::steady_clock::now();
    for (int i = 0; i < count; ++i)
        work(i);
    return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count() / count;
}

// Processor time of the whole process, simulated cameras included.
inline double ProcessorSeconds()
{
    return double(std::clock()) / CLOCKS_PER_SEC;
}

// The share of a processor that is used while the program does nothing.
inline double IdleLoad(std::chrono::duration<double> time)
{
    std::this_thread::sleep_for(100ms); // images that had arrived before are still converted
    const double before = ProcessorSeconds();
    std::this_thread::sleep_for(time);
    return (ProcessorSeconds() - before) / time.count();
}

struct Memory
{
    char* address = nullptr;
    int32_t id = 0;
};

constexpr auto kFramePeriod = 100us;

// Whether threads share the work on an image.
inline void ShareImages(bool on)
{
    uint32_t value = on;
    Must(vy_Configuration(VY_CONFIGURATION_SET_OPENMP, &value, sizeof value));
}

// The first camera that there is.
class OpenCamera
{
public:
    OpenCamera()
    {
        ShareImages(false);
        Must(vy_InitCamera(&handle, 0));
        Must(vy_GetSensorInfo(handle, &sensor));
    }
    ~OpenCamera() { vy_ExitCamera(handle); }
    OpenCamera(const OpenCamera&) = delete;

    Memory Allocate(int32_t bits) const
    {
        Memory memory;
        Must(vy_AllocImageMem(handle, int32_t(sensor.width), int32_t(sensor.height), bits, &memory.address,
                              &memory.id));
        return memory;
    }

    // The memories that live images fill from now on, in BGR.
    std::vector<Memory> MakeSequence(size_t length) const
    {
        Must(vy_SetColorMode(handle, VY_SET_CM_RGB24));
        Must(vy_ClearSequence(handle));
        std::vector<Memory> memories(length);
        for (Memory& memory : memories) {
            memory = Allocate(24);
            Must(vy_AddToSequence(handle, memory.address, memory.id));
        }
        return memories;
    }

    uint32_t handle = 0;
    VY_SENSOR_INFO sensor{};
};

struct WorldWithCamera
{
    WorldWithCamera()
    {
        sim::Camera& camera = world.Plug({.sensorId = 551});
        camera.FramePeriod(kFramePeriod);
        camera.Pattern(sim::Flat(90, 120, 100));
    }

    sim::World world;
};

class ColorCamera : private WorldWithCamera, public OpenCamera
{
};

}
