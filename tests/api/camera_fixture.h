// A simulated camera, opened as applications do it.
#pragma once

#include "drivers/sim/sim.h"

#include <vyra/vyra.h>

#include <gtest/gtest.h>

#include <cstring>
#include <sstream>
#include <string>

// Opens a simulated camera through the public vy_ calls and hands out image memories whose pixels
// can be compared with the simulator's ramp. A test plugs a camera into world and passes it to
// Open, which fills handle, width and height. Allocate sizes memories from that width and height,
// so a test that changes the area must update both before it allocates. TearDown closes whatever
// handle still holds.
struct Memory
{
    char* address = nullptr;
    int32_t id = 0, width = 0, height = 0, bits = 0, pitch = 0;

    void Fill(int value) const { std::memset(address, value, size_t(pitch) * height); }

    uint32_t At(int32_t x, int32_t y) const
    {
        const char* pixel = address + size_t(y) * pitch + x * (bits > 8 ? 2 : 1);
        // Goes through uint8_t because char may be signed: 0xEE would otherwise widen to 0xFFEE.
        uint16_t word = uint8_t(*pixel);
        if (bits > 8)
            std::memcpy(&word, pixel, sizeof word);
        return word;
    }

    // Empty when the memory holds that frame of a capture, with all pixels.
    std::string FirstDifferenceFromRamp(uint32_t frame, int32_t left = 0, int32_t top = 0) const
    {
        for (int32_t y = 0; y < height; ++y) {
            for (int32_t x = 0; x < width; ++x) {
                const uint32_t expected = sim::RampValue(left + x, top + y, frame, bits);
                if (At(x, y) != expected) {
                    std::ostringstream text;
                    text << "at " << x << ", " << y << ": " << At(x, y) << ", not " << expected;
                    return text.str();
                }
            }
        }
        return "";
    }
};

class CameraTest : public testing::Test
{
protected:
    void Open(sim::Camera& opened)
    {
        camera = &opened;
        OpenFirst();
    }

    void OpenFirst()
    {
        // With handle still 0 this asks for no particular camera, so the one given to Open should
        // be the first in world.
        ASSERT_EQ(vy_InitCamera(&handle, 0), 0);
        VY_SENSOR_INFO sensor{};
        ASSERT_EQ(vy_GetSensorInfo(handle, &sensor), 0);
        width = int32_t(sensor.width);
        height = int32_t(sensor.height);
    }

    // For functions with a command and a parameter: Ask<double>(vy_Exposure, VY_EXPOSURE_GET).
    template <class Value = uint32_t>
    Value Ask(auto function, uint32_t command)
    {
        Value value{};
        EXPECT_EQ(function(handle, command, &value, sizeof value), 0) << "command " << command;
        return value;
    }
    int32_t Tell(auto function, uint32_t command, auto value)
    {
        // The size sent is that of the argument's own type, so pass exactly the type the command
        // expects: 1.0 sends eight bytes, 1u four.
        return function(handle, command, &value, sizeof value);
    }

    Memory Allocate(int32_t bits)
    {
        Memory memory{.width = width, .height = height, .bits = bits};
        EXPECT_EQ(vy_AllocImageMem(handle, width, height, bits, &memory.address, &memory.id), 0);
        EXPECT_EQ(
            vy_InquireImageMem(handle, memory.address, memory.id, nullptr, nullptr, nullptr, &memory.pitch),
            0);
        return memory;
    }

    // A small area of grey images, and a memory for them.
    Memory PrepareSmallImages()
    {
        width = 320;
        height = 120;
        EXPECT_EQ(vy_SetColorMode(handle, VY_CM_MONO8), 0);
        EXPECT_EQ(vy_SetImageAOI(handle, 0, 0, width, height), 0);
        const Memory memory = Allocate(8);
        EXPECT_EQ(vy_SetImageMem(handle, memory.address, memory.id), 0);
        return memory;
    }

    template <class Record>
    Record LastSent(uint32_t code) const
    {
        Record record{};
        // Later matches overwrite earlier ones, so the last wins. Shorter requests are skipped,
        // and without a match the record stays zero.
        for (const sim::Request& sent : camera->Requests())
            if (sent.code == code && sent.bytes.size() >= sizeof record)
                std::memcpy(&record, sent.bytes.data(), sizeof record);
        return record;
    }

    void TearDown() override
    {
        // A test that closes the camera itself must set handle back to 0.
        if (handle != 0)
            EXPECT_EQ(vy_ExitCamera(handle), 0);
    }

    sim::World world;
    sim::Camera* camera = nullptr;
    uint32_t handle = 0;
    int32_t width = 0, height = 0;
};
