// A camera on another host, and an application that watches it through the C interface.
#pragma once

#include "tests/camera_stream.h"
#include "tests/other_host.h"
#include "tests/settings_folder.h"

#include <vyra/vyra.h>

#include <chrono>
#include <memory>
#include <thread>

class OtherCamera
{
public:
    static constexpr const char* kGroup = "239.1.2.3";

    explicit OtherCamera(CameraStream sent = {}) : stream(sent) {}
    ~OtherCamera() { Leave(); }

    void SendMessage(const Packet& packet) { host.Send("255.255.255.255", multicast::kMessagePort, packet); }
    void Send(const Packet& packet) { host.Send(kGroup, multicast::kStreamPort, packet); }
    void SendImage()
    {
        for (const Packet& packet : stream.Packets(++lastImage))
            Send(packet);
    }

    // Starts the receiver and tells it of the camera. Mode: what becomes of incomplete images, 1 to 4.
    bool Add(uint32_t mode)
    {
        uint32_t on = 1;
        VY_MULTICAST_DEVICE device{inet_addr(OtherHost::kAddress), inet_addr(kGroup), 9, mode};
        return vy_Multicast(0, VY_MULTICAST_SET_RECEIVER, &on, sizeof on) == 0 &&
               vy_Multicast(0, VY_MULTICAST_START, nullptr, 0) == 0 &&
               vy_Multicast(0, VY_MULTICAST_ADD, &device, sizeof device) == 0;
    }

    // Its entry in the list of cameras; zeros when it has none.
    static VY_CAMERA_INFO Listed()
    {
        constexpr uint32_t watchedSensor = 0xF00;
        const auto list = std::make_unique<VY_CAMERA_LIST>();
        list->count = std::size(list->cameras);
        vy_GetCameraList(list.get());
        for (uint32_t i = 0; i < list->count; ++i) {
            if (list->cameras[i].sensor_id == watchedSensor)
                return list->cameras[i];
        }
        return {};
    }

    // Lets the camera speak until it is listed as free, and opens it; usually for raw images.
    bool Open(bool raw = true)
    {
        for (int tries = 0; tries < 2000 && Listed().status != 1; ++tries) {
            SendMessage(CameraStream::Description(sensorId ? sensorId : stream.IsBayer() ? 551 : 550));
            ++lastImage;
            Send(CameraStream::Leader(lastImage, stream.Info(lastImage)));
            std::this_thread::sleep_for(std::chrono::milliseconds(5));
        }
        uint32_t opened = VY_BY_DEVICE | Listed().device_id;
        if (vy_InitCamera(&opened, 0) != 0)
            return false;
        handle = opened;
        return !raw || vy_SetColorMode(handle, VY_CM_SENSOR_RAW8) == 0;
    }

    // Live images into the image queue.
    bool StartLive(int memories, int32_t bits = 8)
    {
        for (int i = 0; i < memories; ++i) {
            char* memory = nullptr;
            int32_t id = 0;
            vy_AllocImageMem(handle, int32_t(stream.width), int32_t(stream.height), bits, &memory, &id);
            vy_AddToSequence(handle, memory, id);
        }
        return vy_InitImageQueue(handle, 0) == 0 && vy_CaptureVideo(handle, VY_DONT_WAIT) == 0;
    }

    void Leave()
    {
        if (handle != 0)
            vy_ExitCamera(handle);
        handle = 0;
        vy_Multicast(0, VY_MULTICAST_STOP, nullptr, 0);
    }

    const SettingsFolder settings;
    const OtherHost host;
    CameraStream stream;
    uint16_t sensorId = 0;  // 0: an IMX249
    uint32_t lastImage = 0; // that was sent
    uint32_t handle = 0;
};
