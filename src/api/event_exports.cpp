// How applications are told that something has happened: eventfds, window messages, events made by the
// library, and a function for every raw image.
#include "api/command.h"
#include "api/frame.h"
#include "device/capture/engine.h"
#include "device/device.h"
#include "link/event_record.h"

#include <vyra/vyra.h>

#include <algorithm>
#include <vector>

namespace {

constexpr uint32_t kDriverEvent = CEventHandler::kDriverEvent;
constexpr uint32_t kDriverMessage = CEventHandler::kDriverMessage;

// The driver has one notification for both ways of telling, the event and the window message. The
// two functions below therefore come here only when the other way isn't in use.
int32_t SwitchDriverEvent(CDevice& device, bool on)
{
    EventConfigurationRecord request{};
    request.on = on;
    return device.driver.DeviceIoRequest(request::EventConfiguration, &request, sizeof request);
}

// The driver's notification stays on while the message has a window.
int32_t SwitchUnlessMessage(CDevice& device, bool on)
{
    uint32_t hasWindow = 0;
    device.events.IsMessageEnabled(&hasWindow, kDriverMessage);
    // While the message has a window, disabling the event leaves the driver alone and still counts
    // as success; otherwise the window would get no more messages.
    return hasWindow ? int32_t{kSuccess} : SwitchDriverEvent(device, on);
}

// The counterpart for changes to the message: the driver stays as it is while the event is
// enabled.
int32_t SwitchUnlessEvent(CDevice& device, bool on)
{
    uint32_t isEnabled = 0;
    device.events.IsEventEnabled(&isEnabled, kDriverEvent);
    return isEnabled ? int32_t{kSuccess} : SwitchDriverEvent(device, on);
}

}

int32_t vy_InitEvent(uint32_t camera, int handle, uint32_t event)
{
    const platform::Uncancelled thisCall;
    // The library's own events need no camera, so they are handled before Call looks for one.
    // Without Call, the internal code has to be translated here.
    if (GetLibrary().IsKnownEvent(event))
        return TranslateReturnCode(GetLibrary().InitEvent(event, handle));
    return Call("vy_InitEvent", camera,
                [&](CDevice& device) -> Answer { return device.events.InitEvent(handle, event); });
}

int32_t vy_ExitEvent(uint32_t camera, uint32_t event)
{
    const platform::Uncancelled thisCall;
    // For the library's events, exit is an init with handle 0; there is no separate function as
    // there is for a camera.
    if (GetLibrary().IsKnownEvent(event))
        return GetLibrary().InitEvent(event, 0);
    return Call("vy_ExitEvent", camera,
                [&](CDevice& device) -> Answer { return device.events.ExitEvent(event); });
}

int32_t vy_EnableEvent(uint32_t camera, uint32_t event)
{
    const platform::Uncancelled thisCall;
    if (GetLibrary().IsKnownEvent(event))
        return TranslateReturnCode(GetLibrary().SetEventEnabled(event, 1));
    return Call("vy_EnableEvent", camera, [&](CDevice& device) -> Answer {
        // The driver comes first: if it refuses, the event isn't enabled. A number the camera's
        // manager doesn't hold is refused only after this step.
        if (event == kDriverEvent)
            Check(SwitchUnlessMessage(device, true));
        if (!device.GetEventManager().Contains(event))
            return kNotSupported;
        return device.events.EnableEvent(event);
    });
}

int32_t vy_DisableEvent(uint32_t camera, uint32_t event)
{
    const platform::Uncancelled thisCall;
    if (GetLibrary().IsKnownEvent(event))
        return TranslateReturnCode(GetLibrary().SetEventEnabled(event, 0));
    return Call("vy_DisableEvent", camera, [&](CDevice& device) -> Answer {
        if (event == kDriverEvent)
            Check(SwitchUnlessMessage(device, false));
        return device.events.DisableEvent(event);
    });
}

int32_t vy_EnableMessage(uint32_t camera, uint32_t message, uint32_t window)
{
    const platform::Uncancelled thisCall;
    if (message == VY_MSG_GONE || message == VY_MSG_NEW)
        return TranslateReturnCode(GetLibrary().EnableMessage(message, window));
    return Call("vy_EnableMessage", camera, [&](CDevice& device) -> Answer {
        // Window 0 means that the message is switched off, so the same call serves both
        // directions. The driver is set before the window is stored, and a refusal leaves the old
        // window in place.
        if (message == kDriverMessage)
            Check(SwitchUnlessEvent(device, window != 0));
        return device.events.SetMessageWindow(message, window);
    });
}

int32_t vy_Callback(uint32_t camera, uint32_t command, void* parameter, uint32_t size)
{
    const int32_t result = Call("vy_Callback", camera, [&](CDevice& device) -> Answer {
        constexpr uint32_t kImageProcessing = 1;
        const CommandBuffer p{parameter, size};
        switch (command) {
        case VY_CALLBACK_ADD: {
            // A copy, since Register writes the new id into it. Out then sends the whole record
            // back through the same parameter, and the application needs that id for
            // VY_CALLBACK_REMOVE.
            auto record = p.In<VY_CALLBACK>();
            if (record.kind != kImageProcessing)
                return kInvalidParameter;
            Check(device.capture.imageCallback.Register(record.function, record.context, &record.id));
            return p.Out<VY_CALLBACK>([&] { return record; });
        }
        case VY_CALLBACK_REMOVE:
            return device.capture.imageCallback.Unregister(p.In<uint32_t>());
        default:
            return kInvalidParameter;
        }
    });
    // Done after Call has returned and thus without the camera's lock. Waiting while holding it
    // could block a callback that calls the library for the same camera.
    if (command == VY_CALLBACK_REMOVE && result == VY_OK)
        AwaitCallback(camera);
    return result;
}

namespace {

template <class T>
std::vector<T> ReadList(const void* data, size_t size)
{
    // Twelve bytes give three numbers of four bytes. A remainder would be cut off by the division,
    // but listOf has refused such sizes before. Copying also avoids relying on the alignment of
    // the application's memory.
    std::vector<T> list(size / sizeof(T));
    std::memcpy(list.data(), data, list.size() * sizeof(T));
    return list;
}

// Who has the event: the library, or the camera.
event_mgr::Event_manager& ManagerOf(uint32_t number, const std::shared_ptr<CDevice>& camera)
{
    event_mgr::Event_manager& ofLibrary = GetLibrary().ManagedEvents();
    // The library is asked first, so its events work with a camera that doesn't exist. Only a
    // number it doesn't hold makes the missing camera an error.
    if (ofLibrary.Contains(number))
        return ofLibrary;
    if (!camera)
        throw VYIErrorException(kFailure);
    return camera->GetEventManager();
}

// Works through the list one by one and stops at the first failure; the events created before it
// remain. With three entries and a failure at the second, the first exists and the third was never
// tried.
void Create(uint32_t camera, const std::vector<VY_NEW_EVENT>& events)
{
    const std::shared_ptr<CDevice> device = GetLibrary().GetDevice(camera);
    for (const VY_NEW_EVENT& wanted : events) {
        event_mgr::Event_manager& manager = ManagerOf(wanted.event, device);
        Require(manager.Contains(wanted.event), kNotSupported);
        Check(manager.InitEvent(wanted.event, wanted.manual == 1, wanted.set == 1));
    }
}

void Close(uint32_t camera, const std::vector<uint32_t>& numbers)
{
    // May be null, which ManagerOf tolerates for the library's events. Closing stops at the first
    // failure too, and nothing is restored.
    const std::shared_ptr<CDevice> device = GetLibrary().GetDevice(camera);
    for (uint32_t number : numbers)
        Check(ManagerOf(number, device).CloseEvent(number));
}

// The events of the library, then those of the camera. All must exist.
event_mgr::EventList Find(uint32_t camera, const std::vector<uint32_t>& numbers)
{
    event_mgr::EventList events = GetLibrary().ManagedEvents().GetEvents(numbers);
    if (const std::shared_ptr<CDevice> device = GetLibrary().GetDevice(camera)) {
        const auto own = device->GetEventManager().GetEvents(numbers);
        events.insert(events.end(), own.begin(), own.end());
    }
    // Only the totals are compared: three numbers of which two are found give 2 against 3, and the
    // whole call is refused. The result lists the library's events first, so its order can differ
    // from that of the numbers.
    if (events.size() != numbers.size())
        throw VYIErrorException(kInvalidParameter);
    return events;
}

void Enable(uint32_t camera, const std::vector<uint32_t>& numbers, bool on)
{
    // Comes before any switching, so an unknown number in the list leaves the driver and the
    // events as they were.
    const event_mgr::EventList events = Find(camera, numbers);
    // Only the driver's event needs the camera itself. Its lock is held for this one statement and
    // is free again before the events are switched.
    if (std::find(numbers.begin(), numbers.end(), kDriverEvent) != numbers.end())
        Check(SwitchUnlessMessage(*LockedCamera(camera), on));
    for (uint32_t number : numbers) {
        if (GetLibrary().IsKnownEvent(number))
            Check(GetLibrary().SetEventEnabled(number, on));
    }
    for (const auto& event : events)
        event->Enable(on);
}

void Wait(uint32_t camera, const CommandBuffer& parameter)
{
    // The size tells the two records apart: one event, or a pointer to a list of them.
    if (parameter.size == sizeof(VY_WAIT_EVENT)) {
        auto wait = parameter.In<VY_WAIT_EVENT>();
        // Taking the front is possible because Find has thrown unless exactly one event was found.
        // The list lives until the statement ends and keeps the event for the whole wait.
        const event_mgr::WaitResult result = Find(camera, {wait.event}).front()->Wait(wait.ms);
        wait.signaled = result.number;
        wait.count = result.count;
        // Written back before the status is checked, so the application gets the number and count
        // after a time-out as well. The wait for several events does the same.
        std::memcpy(parameter.data, &wait, sizeof wait);
        Check(result.status);
        return;
    }
    auto wait = parameter.In<VY_WAIT_EVENTS>();
    if (!wait.events || wait.count == 0)
        throw VYIErrorException(kInvalidParameter);
    // The application's list is copied into a vector of its own before waiting, from the first
    // number up to count.
    const event_mgr::EventList events = Find(camera, {wait.events, wait.events + wait.count});
    const event_mgr::WaitResult result = event_mgr::Event::WaitMultiple(events, wait.all == 1, wait.ms);
    wait.signaled = result.number;
    wait.pending = result.count;
    std::memcpy(parameter.data, &wait, sizeof wait);
    Check(result.status);
}

void RunEventCommand(uint32_t camera, uint32_t command, const CommandBuffer& parameter)
{
    // The argument serves only to name the element type; its value isn't used. Null data or a size
    // that isn't a multiple of the element is refused, so 10 bytes can't be a list of four-byte
    // numbers.
    const auto listOf = [&]<class T>(T) {
        if (parameter.size % sizeof(T) != 0 || !parameter.data)
            throw VYIErrorException(kInvalidParameter);
        return ReadList<T>(parameter.data, parameter.size);
    };
    switch (command) {
    case VY_EVENT_CREATE:
        return Create(camera, listOf(VY_NEW_EVENT{}));
    case VY_EVENT_CLOSE:
        return Close(camera, listOf(uint32_t{}));
    case VY_EVENT_ENABLE:
    case VY_EVENT_DISABLE:
        return Enable(camera, listOf(uint32_t{}), command == VY_EVENT_ENABLE);
    case VY_EVENT_SET:
        // The events are found before the first is set, so an unknown number changes nothing. A
        // failure of Set itself stops the loop with the earlier ones already set.
        for (const auto& event : Find(camera, listOf(uint32_t{})))
            Check(event->Set());
        return;
    case VY_EVENT_RESET:
        for (const auto& event : Find(camera, listOf(uint32_t{})))
            Check(event->Reset());
        return;
    case VY_EVENT_WAIT:
        return Wait(camera, parameter);
    default:
        throw VYIErrorException(parameter.data ? kNotSupported : kInvalidParameter);
    }
}

}

// Without the usual frame: events need no camera's lock, and a time-out doesn't count as its last error.
int32_t vy_Event(uint32_t camera, uint32_t command, void* parameter, uint32_t size)
{
    return WithoutFrame([&] {
        RunEventCommand(camera, command, {parameter, size});
        return VY_OK;
    });
}
