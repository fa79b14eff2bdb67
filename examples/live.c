/* Live images in a window, until a key is pressed or the window is closed. */
#include <vyra/vyra.h>

#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <xcb/xcb.h>

static xcb_window_t open_window(xcb_connection_t* x, uint16_t width, uint16_t height)
{
    const xcb_screen_t* screen = xcb_setup_roots_iterator(xcb_get_setup(x)).data;
    /* XCB takes the values in ascending order of their mask bits, so the background comes before
       the event mask. */
    const uint32_t values[] = {screen->black_pixel,
                               XCB_EVENT_MASK_KEY_PRESS | XCB_EVENT_MASK_STRUCTURE_NOTIFY};
    const char* title = "Live images";
    const xcb_window_t window = xcb_generate_id(x);
    xcb_create_window(x, XCB_COPY_FROM_PARENT, window, screen->root, 0, 0, width, height, 0,
                      XCB_WINDOW_CLASS_INPUT_OUTPUT, screen->root_visual,
                      XCB_CW_BACK_PIXEL | XCB_CW_EVENT_MASK, values);
    xcb_change_property(x, XCB_PROP_MODE_REPLACE, window, XCB_ATOM_WM_NAME, XCB_ATOM_STRING, 8,
                        (uint32_t)strlen(title), title);
    xcb_map_window(x, window);
    free(xcb_get_input_focus_reply(x, xcb_get_input_focus(x), NULL)); /* now it is there for others too */
    return window;
}

int main(void)
{
    uint32_t camera = 0; /* 0: the first free camera */
    xcb_connection_t* x = xcb_connect(NULL, NULL);
    /* The camera is opened only when the screen connection works, since || stops at the first
       failure. */
    if (xcb_connection_has_error(x) || vy_InitCamera(&camera, 0)) {
        fprintf(stderr, "This needs a screen and a camera.\n");
        return 1;
    }

    VY_SENSOR_INFO sensor;
    vy_GetSensorInfo(camera, &sensor);
    vy_SetColorMode(camera, VY_CM_BGRA8_PACKED);
    /* Half of each side, a quarter of the area: a sensor of 1936 x 1216 pixels gives a window of
       968 x 608. */
    vy_SetHwnd(camera, open_window(x, (uint16_t)(sensor.width / 2), (uint16_t)(sensor.height / 2)));
    /* A nonzero code is an error, so the second mode is tried only when the first is refused. */
    if (vy_SetDisplayMode(camera, VY_DISPLAY_OPENGL))
        vy_SetDisplayMode(camera, VY_DISPLAY_DIRECT3D); /* without the graphics card */
    vy_DirectRenderer(camera, VY_DIRECT_RENDERER_STRETCH, NULL, 0);
    vy_CaptureVideo(camera, VY_DONT_WAIT);

    int done = 0;
    while (!done) {
        xcb_generic_event_t* event = xcb_wait_for_event(x); /* none: the window manager closed the window */
        /* The mask removes the top bit, which marks events that another client has sent. A null
           event, when the connection has broken, counts as a destroyed window and ends the loop. */
        const int type = event ? event->response_type & 0x7F : XCB_DESTROY_NOTIFY;
        done = type == XCB_KEY_PRESS || type == XCB_DESTROY_NOTIFY;
        free(event);
    }
    vy_StopLiveVideo(camera, VY_WAIT);
    return vy_ExitCamera(camera);
}
