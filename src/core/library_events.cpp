#include "core/library.h"

#include "base/errors.h"
#include "devicedriver/driver.h"
#include "platform/desktop.h"

#include <vyra/vyra.h>

using devicedriver::AllTechnologies;
using devicedriver::GigE;
using devicedriver::Usb;

void CLibrary::InitEvents()
{
    constexpr struct
    {
        uint32_t number;
        uint32_t technologies;
    } kRows[] = {
        {VY_EV_GONE, AllTechnologies},  {VY_EV_NEW, AllTechnologies},  {VY_EV_CHANGED, AllTechnologies},
        {VY_EV_USB_GONE, Usb},          {VY_EV_USB_NEW, Usb},          {VY_EV_USB_CHANGED, Usb},
        {VY_EV_GIGE_GONE, GigE},        {VY_EV_GIGE_NEW, GigE},        {VY_EV_GIGE_CHANGED, GigE},
        {VY_MSG_GONE, AllTechnologies}, {VY_MSG_NEW, AllTechnologies}, {VY_MSG_CHANGED, AllTechnologies},
    };
    for (const auto& row : kRows)
        m_events[row.number].technologies = row.technologies;
}

bool CLibrary::IsKnownEvent(uint32_t event) const
{
    return m_events.contains(event);
}

// Somebody waits for changes as long as the event is wanted. The first look at the cameras comes before it is
// wanted, as those that are there already are no news.
void CLibrary::SwitchEvent(EventHandle& entry, bool on)
{
    if (on)
        StartDeviceChangeMonitoring(entry.technologies);
    if (entry.enabled.exchange(on))
        StopDeviceChangeMonitoring(entry.technologies, true); // what the last switching on has started
}

int CLibrary::SetEventEnabled(uint32_t event, uint32_t enable)
{
    return Guarded([&] { SwitchEvent(m_events.at(event), enable != 0); });
}

int CLibrary::EnableMessage(uint32_t message, uint32_t window)
{
    m_events.at(message).window = window;
    return SetEventEnabled(message, window != 0);
}

int CLibrary::InitEvent(uint32_t event, int handle)
{
    platform::SharedEvent adopted;
    if (handle != 0) {
        adopted = platform::SharedEvent::Adopt(handle);
        if (adopted.IsEmpty())
            return kInvalidParameter;
    }
    EventHandle& entry = m_events.at(event);
    std::lock_guard lock(entry.mutex);
    entry.event = std::move(adopted);
    return kSuccess;
}

void CLibrary::SignalLibraryEvent(uint32_t event)
{
    if (event >= VY_EV_GONE && event <= VY_EV_CHANGED) {
        const uint32_t message = event - VY_EV_GONE + VY_MSG_GONE;
        const EventHandle& entry = m_events.at(message);
        if (const uint32_t window = entry.window; window && entry.enabled)
            platform::Desktop::Get()->Post(window, VY_WINDOW_MESSAGE, message, 0);
    }
    if (auto entry = m_events.find(event); entry != m_events.end() && entry->second.enabled) {
        std::lock_guard lock(entry->second.mutex);
        entry->second.event.Set();
    }
    m_eventManager.Notify({&event, 1}, true);
}
