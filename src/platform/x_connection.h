// A connection to the X server on which nobody waits for events.
#pragma once

#include <cstdlib>
#include <xcb/xcb.h>

namespace platform {

// They come from requests for windows that are gone.
inline void DropErrors(xcb_connection_t* connection)
{
    while (xcb_generic_event_t* event = xcb_poll_for_event(connection))
        std::free(event);
}

// False once the server has ended: xcb notices that only when it reads.
inline bool IsConnected(xcb_connection_t* connection)
{
    DropErrors(connection);
    return !xcb_connection_has_error(connection);
}

}
