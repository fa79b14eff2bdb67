// The parts of a device around capture, on a simulated camera, without the device and without the library.
#pragma once

#include "drivers/sim/sim.h"
#include "img/pixel_types.h"
#include "link/control.h"
#include "link/driver_base.h"
#include "link/event_record.h"
#include "link/pool.h"
#include "link/timing.h"
#include "platform/shared_event.h"

#include <gtest/gtest.h>
#include <vyra/vyra.h>

#include <algorithm>
#include <cstring>
#include <functional>
#include <mutex>
#include <thread>
#include <tuple>
#include <vector>

// Wait reads its time through the pointer, so it must not be null. Running out of time is reported
// as a status.
class SharedRemoteEvent : public devicedriver::IRemoteEvent
{
public:
    NtStatus Set() override { return m_event.Set(), 0; }
    NtStatus Reset() override { return m_event.Reset(), 0; }
    NtStatus Wait(const int32_t* ms) override { return m_event.Wait(uint32_t(*ms)) ? 0 : kStatusTimeout; }
    int GetHandle() override { return m_event.Handle(); }

private:
    platform::SharedEvent m_event{false, false};
};

// Reaches a camera of the driver module directly.
class ModuleDriver : public devicedriver::CDriver
{
public:
    explicit ModuleDriver(const char* device) : m_device(VyraDriverOpen(device, &m_status)) {}
    ~ModuleDriver() override { Close(); }

    NtStatus Open() override { return m_status; }
    // Taking the pointer out first makes a second call do nothing, which is needed because the
    // destructor closes again.
    NtStatus Close() override
    {
        if (void* device = std::exchange(m_device, nullptr))
            VyraDriverClose(device);
        return 0;
    }
    bool IsOpen() override { return m_device; }
    NtStatus IoControl(uint32_t code, void* buffer, uint32_t size, uint32_t* returned, uint32_t*) override
    {
        // Only requests for the event list take the mutex. A test that holds it delays these while
        // images and other requests pass.
        std::unique_lock inTurn(eventList, std::defer_lock);
        if (code == request::CaptureEvents)
            inTurn.lock();
        return VyraDriverControl(m_device, code, buffer, size, returned);
    }
    NtStatus RegisterRemoteEvent(devicedriver::RemoteEventPtr& slot, uint32_t creation, uint32_t identifier,
                                 uint32_t resetKind, uint32_t initialState) override
    {
        // With another creation mode the slot must already hold an event, since its handle is sent
        // either way.
        if (creation == devicedriver::CreateEvent)
            slot = std::make_shared<SharedRemoteEvent>();
        RemoteEventDescriptor event{identifier, 0, uint64_t(slot->GetHandle()), resetKind, initialState};
        return IoControl(request::RegisterEvent, &event, sizeof event, nullptr, nullptr);
    }
    NtStatus UnregisterRemoteEvent(devicedriver::RemoteEventPtr& slot, uint32_t mode) override
    {
        RemoteEventDescriptor event{0, 0, uint64_t(slot->GetHandle()), 2, 0};
        IoControl(request::UnregisterEvent, &event, sizeof event, nullptr, nullptr);
        if (mode == devicedriver::DeleteEvent)
            slot.reset();
        return 0;
    }

    std::mutex eventList; // while a test has it, the driver's events wait

private:
    // Must stay declared before m_device: VyraDriverOpen writes the status while m_device is
    // initialised, and this initialiser would overwrite it if it ran later.
    uint32_t m_status = 0;
    void* m_device;
};

// Runs a real link against the simulated camera with two threads: the test's own, which starts and
// stops captures, and captureThread, which fetches images and passes them to onImage.
class CaptureTest : public testing::Test
{
protected:
    struct Image
    {
        CompletionRecord record;
        ImageSlot* slot;
    };

    static sim::CameraOptions Mono() { return {.sensorId = 550, .boardType = 0x60, .plainChip = true}; }

    void Open(uint32_t width = 1936, uint32_t height = 1216)
    {
        auto opened = std::make_unique<ModuleDriver>("vyra_usb-1");
        // Kept because the driver moves into the device on the next line. The pointer is good only
        // while the device lives.
        driver = opened.get();
        device = std::make_unique<CDriverBase>(host, events, std::move(opened));
        device->link.SetBoardType(0x60);
        device->link.SetSensorId(550);
        sensor.sensorId = 550;
        sensor.colour = 1;
        sensor.width = width;
        sensor.height = height;
        ASSERT_TRUE(device->link.InitCapture());
        ASSERT_EQ(device->link.InitSensorGeometry(sensor, 0, 0, true, 1024), 0);
        captureThread = std::thread([this] { HandleTransfers(); });
    }

    void TearDown() override
    {
        // A test that never called Open has neither a device nor a thread to end.
        if (!device)
            return;
        std::ignore = device->link.StopLive(VY_DONT_WAIT); // some tests leave a camera that doesn't answer
        // Set before the wake-up, so that the woken thread finds it and leaves its loop. The link
        // may be closed only after the join, as the thread uses it until then.
        ending = true;
        device->link.turns.Wake();
        captureThread.join();
        device->link.turns.Forget();
        device->link.CloseCapture();
    }

    // As the capture engine does it.
    void HandleTransfers()
    {
        CDrvQueueMgr& link = device->link;
        while (!ending) {
            // Without a turn the loop goes back to look at the ending flag, which is how TearDown
            // gets the thread out.
            if (!link.turns.Begin())
                continue;
            link.PollCompletions();
            link.WaitRequestIdle(60000);
            Image image;
            while (link.PeekCompletion(&image.record, &image.slot) &&
                   image.record.tag != CompletionRecord::NothingWaits && !link.turns.MustLeave()) {
                // Called before the completion is taken, so the slot still belongs to this image
                // while the test reads it.
                onImage(image);
                // Counted after onImage has returned, so a test that has waited for the number
                // also sees what its callback stored. Records without a slot count too.
                ++arrived;
                uint32_t remaining;
                if (image.slot && !link.TakeCompletion(&remaining))
                    break;
            }
            link.turns.End();
        }
    }

    // The number is the total since the fixture was made, not since this call: a second single
    // image needs a count of 2.
    bool WaitForImages(uint32_t count, uint32_t ms = 2000)
    {
        for (uint32_t waited = 0; arrived < count && waited < ms; ++waited)
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        return arrived >= count;
    }

    size_t CountOf(uint32_t code) const
    {
        return std::ranges::count(camera.Requests(), code, &sim::Request::code);
    }

    std::vector<uint32_t> StateRequests() const
    {
        std::vector<uint32_t> codes;
        for (const sim::Request& request : camera.Requests()) {
            // The first byte is the low byte of the state code, which is enough for codes below
            // 256.
            if (request.code == request::CaptureState)
                codes.push_back(request.bytes[0]);
        }
        return codes;
    }

    sim::World world;
    sim::Camera& camera = world.Plug(Mono());
    DeviceHost host;
    CEventHandler events;
    SensorInfoRecord sensor{};
    // Declared after the world, host and events it works with, so it is destroyed before them.
    std::unique_ptr<CDriverBase> device;
    ModuleDriver* driver = nullptr; // the device's

    std::thread captureThread;
    std::atomic<bool> ending = false;
    std::atomic<uint32_t> arrived = 0;
    // Runs on captureThread, so whatever it shares with the test's own thread needs an atomic or a
    // wait on arrived.
    std::function<void(const Image&)> onImage = [](const Image&) {};
};
