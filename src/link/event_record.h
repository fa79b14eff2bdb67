// What the application wants to be told about one camera, and the one way to tell it.
#pragma once

#include "link/event_manager.h"
#include "platform/shared_event.h"

#include <array>
#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>

// Three ways lead to the application, each with its own registration: an eventfd for an event number
// (VY_EV_...), a window for a message number (VY_MSG_...), and the camera's event manager.
class CEventHandler
{
public:
    static constexpr uint32_t kCount = 27; // events and messages 0 to 26
    static constexpr uint32_t kRemovalEvent = 128;
    static constexpr uint32_t kRemovalMessage = 0x1000;
    static constexpr uint32_t kDriverEvent = 20, kDriverMessage = 15; // the driver must be asked for them

    CEventHandler() = default;
    CEventHandler(const CEventHandler&) = delete;

    void SetCamera(uint32_t handle, uint32_t deviceId);
    uint32_t CameraHandle() const { return m_cameraHandle; }

    // Tells everybody who wants to know: the message number selects the events that go with it.
    void Signal(uint32_t message);
    void SignalError(uint16_t code); // VY_MSG_ERROR, which carries a code

    // Answer kInvalidParameter for other numbers.
    int InitEvent(int handle,
                  uint32_t event); // keeps a duplicate; 0: none. kInvalidParameter also when it is no eventfd
    int ExitEvent(uint32_t event); // forgets the handle and disables the event
    int EnableEvent(uint32_t event);
    int DisableEvent(uint32_t event);
    int IsEventEnabled(uint32_t* enabled, uint32_t event);
    int SetMessageWindow(uint32_t message, uint32_t window); // 0: none
    int IsMessageEnabled(uint32_t* enabled, uint32_t message);

    void SetEventManager(std::shared_ptr<event_mgr::Event_manager> manager);

private:
    struct Registration
    {
        platform::SharedEvent event;
        bool enabled = false;
        uint32_t window = 0;
    };
    Registration* FindEvent(uint32_t event);
    Registration* FindMessage(uint32_t message);
    void Post(uint32_t message, uint32_t parameter);

    std::atomic<uint32_t> m_cameraHandle{0};
    std::atomic<uint32_t> m_deviceId{0};
    std::mutex m_mutex;
    std::array<Registration, kCount + 1> m_registrations; // the last one: removal
    std::shared_ptr<event_mgr::Event_manager> m_manager;
};
