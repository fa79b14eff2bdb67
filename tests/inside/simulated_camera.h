// A simulated camera behind the C interface, on the test clock, and what its images show. For the tests of
// sensor families:
//
//     TEST_F(Example, ShowsItsArea)     // struct Example : SimulatedCameraTest {};
//     {
//         ASSERT_NO_FATAL_FAILURE(OpenSensor({.sensorId = 7}));
//         const VY_RECT area = UseSmallArea();
//         EXPECT_TRUE(ShowsTiles(Take(sim::Tiles), {.left = area.x, .top = area.y}));
//         EXPECT_EQ(camera->Register(0x5D, 2), area.x + 24);
//     }
#pragma once

#include "platform/system.h"
#include "tests/api/camera_fixture.h"
#include "tests/api/registered_event.h"

#include <algorithm>
#include <chrono>
#include <functional>
#include <utility>
#include <vector>

struct Picture
{
    int32_t width = 0, height = 0, bits = 0, pitch = 0; // all 0: there was no image
    std::vector<uint8_t> bytes = {};

    bool operator==(const Picture&) const = default;
    explicit operator bool() const { return width > 0; }
    friend void PrintTo(const Picture& picture, std::ostream* out)
    {
        *out << picture.width << " x " << picture.height << ", mean " << picture.Mean();
    }

    // Of a pixel of 24 or 32 bits, one of its bytes; else all of it.
    uint32_t At(int32_t x, int32_t y, int channel = 0) const
    {
        const uint8_t* pixel = &bytes.at(size_t(y) * pitch + x * ((bits + 7) / 8) + channel);
        return bits > 8 && bits <= 16 ? pixel[0] | pixel[1] << 8 : pixel[0];
    }

    double Mean(int channel = 0) const // of the middle
    {
        const int32_t across = std::min(width, 16), down = std::min(height, 16);
        double sum = 0;
        for (int32_t n = 0; n < across * down; ++n)
            sum += At((width - across) / 2 + n % across, (height - down) / 2 + n / across, channel);
        return sum / std::max(across * down, 1);
    }
};

// The part of the sensor that an image should show.
struct View
{
    int left = 0, top = 0;           // in pixels of the sensor
    double factorX = 1, factorY = 1; // pixels of the sensor for each of the image
    bool leftRight = false, upDown = false;
    int tolerance = 4; // pixels of the sensor by which the image may be off, at most 7
};

// Of an image of sim::Tiles with 8 bits a sample.
inline testing::AssertionResult ShowsTiles(const Picture& picture, const View& view)
{
    const auto isInside = [&](int place) {
        return place % sim::kTileSize >= view.tolerance &&
               place % sim::kTileSize < sim::kTileSize - view.tolerance;
    };
    // Of large images some lines and columns are enough. Odd steps come to all places within a tile.
    const int stepX = picture.width / 64 | 1, stepY = picture.height / 32 | 1;
    int compared = 0;
    for (int y = 0; y < picture.height; y += stepY) {
        const int row = view.top + int((view.upDown ? picture.height - 1 - y : y) * view.factorY);
        for (int x = 0; x < picture.width && isInside(row); x += stepX) {
            const int column = view.left + int((view.leftRight ? picture.width - 1 - x : x) * view.factorX);
            if (!isInside(column))
                continue;
            const int expected = sim::TileValue(column, row), is = int(picture.At(x, y));
            if (std::abs(is - expected) > (sim::kBrightTile - sim::kDarkTile) / 3)
                return testing::AssertionFailure()
                       << "at " << x << ", " << y << " of " << picture.width << " x " << picture.height
                       << ": " << is << ", not " << expected;
            ++compared;
        }
    }
    return compared > 0 ? testing::AssertionSuccess() : testing::AssertionFailure() << "no image";
}

class SimulatedCameraTest : public CameraTest
{
protected:
    static constexpr int kPatienceMs = 30000;

    // A board of the options decides between USB and GigE. Images come at once, whatever the frame rate is.
    void OpenSensor(const sim::CameraOptions& options, bool gigE = false)
    {
        Close();
        if (camera)
            camera->Unplug();
        gigE |= options.board.value_or(sim::Board{options.boardType}).IsGigE();
        sim::Camera& plugged = gigE ? world.PlugGigE(options) : world.Plug(options);
        plugged.FramePeriod(std::chrono::milliseconds(1));
        Open(plugged);
    }

    void Close()
    {
        if (handle != 0)
            EXPECT_EQ(vy_ExitCamera(std::exchange(handle, 0)), 0);
        memory = {};
    }

    void Replug()
    {
        RegisteredEvent removed(handle, VY_EV_REMOVED), again(handle, VY_EV_CONNECTED_AGAIN);
        PullCable();
        ASSERT_EQ(removed.Take(kPatienceMs), 1u);
        PutCableBack();
        ASSERT_EQ(again.Take(kPatienceMs), 1u);
    }

    VY_RECT Area() { return Ask<VY_RECT>(vy_AOI, VY_AOI_GET); }

    std::vector<VY_IMAGE_FORMAT> ImageFormats()
    {
        struct
        {
            uint32_t entrySize = sizeof(VY_IMAGE_FORMAT), count, reserved[4] = {};
            VY_IMAGE_FORMAT entries[32] = {};
        } list{.count = Ask(vy_ImageFormat, VY_IMAGE_FORMAT_COUNT)};
        const size_t size = offsetof(decltype(list), entries) + list.count * list.entrySize;
        EXPECT_EQ(vy_ImageFormat(handle, VY_IMAGE_FORMAT_LIST, &list, uint32_t(size)), 0);
        return {list.entries, list.entries + list.count};
    }

    // About 128 x 64 pixels, or the least that the camera takes, off the middle of the sensor.
    VY_RECT UseSmallArea()
    {
        const auto least = Ask<VY_PAIR>(vy_AOI, VY_AOI_SIZE_MIN),
                   size = Ask<VY_PAIR>(vy_AOI, VY_AOI_SIZE_INC);
        const auto most = Ask<VY_PAIR>(vy_AOI, VY_AOI_SIZE_MAX), place = Ask<VY_PAIR>(vy_AOI, VY_AOI_POS_INC);
        const auto onGrid = [](int32_t value, int32_t step) { return value - value % std::max(step, 1); };
        VY_RECT area{};
        area.width = least.x + onGrid(std::max(128 - least.x, 0), size.x);
        area.height = least.y + onGrid(std::max(64 - least.y, 0), size.y);
        area.x = onGrid((most.x - area.width) / 3, place.x);
        area.y = onGrid((most.y - area.height) / 4, place.y);
        EXPECT_EQ(Tell(vy_AOI, VY_AOI_SET, area), 0);
        return Area();
    }

    // Some modules have no grey images: of theirs, blue is as good.
    bool HasGrey()
    {
        int32_t current = 0, standard = 0, offered = 0;
        return vy_GetColorConverter(handle, VY_CM_MONO8, &current, &standard, &offered) != 0 || offered != 0;
    }

    // Sets the mode, and makes `memory` the active one, in the size of the area.
    void Prepare() { HasGrey() ? Prepare(VY_CM_MONO8) : Prepare(VY_CM_BGR8_PACKED, 24); }
    void Prepare(int32_t mode, int32_t bits = 8)
    {
        if (vy_SetColorMode(handle, VY_GET_COLOR_MODE) != mode)
            EXPECT_EQ(vy_SetColorMode(handle, mode), 0);
        const VY_RECT area = Area();
        if (memory.width != area.width || memory.height != area.height || memory.bits != bits) {
            if (memory.address)
                EXPECT_EQ(vy_FreeImageMem(handle, memory.address, memory.id), 0);
            width = area.width;
            height = area.height;
            memory = Allocate(bits);
        } else {
            memory.Fill(0);
        }
        EXPECT_EQ(vy_SetImageMem(handle, memory.address, memory.id), 0);
    }

    Picture InMemory() const
    {
        char* const end = memory.address + size_t(memory.pitch) * memory.height;
        return {memory.width, memory.height, memory.bits, memory.pitch, {memory.address, end}};
    }

    virtual void Show(sim::Pattern pattern) { camera->Pattern(pattern); }
    virtual void PullCable() { camera->Unplug(); }
    virtual void PutCableBack() { camera->Replug(); }

    // Grey, unless told otherwise. Fails the test when there is no image.
    Picture Take(sim::Pattern pattern)
    {
        Prepare();
        return TakePrepared(pattern);
    }
    Picture Take(sim::Pattern pattern, int32_t mode, int32_t bits = 8)
    {
        Prepare(mode, bits);
        return TakePrepared(pattern);
    }
    Picture TakePrepared(sim::Pattern pattern)
    {
        Show(pattern);
        const int32_t result = vy_FreezeVideo(handle, patience);
        EXPECT_EQ(result, 0) << "no image";
        return result == 0 ? InMemory() : Picture{};
    }

    double Brightness(uint8_t wall = 60) { return Take(sim::Wall(wall, wall, wall)).Mean(); }

    // Calls the operation again and again; its first request fails, then its second, and so on, or every
    // step-th. `afterwards` gets its result, checks the camera and makes it as it was. Ends at a failed
    // check.
    void ForEachFailingRequest(const std::function<int32_t()>& operation,
                               const std::function<void(int32_t result)>& afterwards, uint32_t step = 1)
    {
        for (uint32_t n = 1; !HasFailure(); n += step) {
            SCOPED_TRACE("request " + std::to_string(n) + " fails");
            camera->ForgetRequests();
            camera->FailRequest(n, failingStatus);
            const int32_t result = operation();
            camera->FailRequest(0);
            const bool wasReached = camera->Requests().size() >= n;
            afterwards(result);
            if (!wasReached) {
                EXPECT_GT(n, 1u) << "the operation sends nothing";
                EXPECT_EQ(result, 0);
                return;
            }
        }
    }

    // An error or a camera with images, whichever request of an open fails. Leaves the camera closed.
    void ExpectOpenToFailCleanly(uint32_t step = 1, bool canSetArea = true)
    {
        const auto open = [&] {
            camera->Replug(); // so that no register is right from the last time
            uint32_t opened = 0;
            const int32_t result = vy_InitCamera(&opened, 0);
            handle = result == 0 ? opened : 0;
            return result;
        };
        const auto check = [&](int32_t result) {
            if (result == 0 && canSetArea)
                UseSmallArea();
            if (result == 0)
                Take(sim::Tiles);
            Close();
            EXPECT_FALSE(camera->InUse());
        };
        Close();
        ForEachFailingRequest(open, check, step);
    }

    // Images go on, whichever request of the change fails, and the way back is open.
    void ExpectChangeToFailCleanly(const std::function<int32_t()>& change,
                                   const std::function<int32_t()>& back, uint32_t step = 1)
    {
        const auto check = [&](int32_t) {
            Take(sim::Tiles);
            EXPECT_EQ(back(), 0);
        };
        ForEachFailingRequest(change, check, step);
    }

    void TearDown() override { Close(); }

    const platform::TimeLapse noWaiting;
    int32_t patience = VY_WAIT; // for an image
    Memory memory;
    uint32_t failingStatus = 0xC00000E9; // an I/O error
};
