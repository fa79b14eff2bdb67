// Cameras that another host controls: it may change the size and the format of their images at any time.
#pragma once

#include <cstdint>

class CDevice;
class CDrvQueueMgr;

// Lays out the area, the buffers and the colour modes anew when a watched camera now sends other images,
// which ends a running capture. Does nothing for other cameras.
int FollowStream(CDevice& device);

// The same before a capture, which needs a colour mode that is possible.
int FollowStreamForCapture(CDevice& device);

// The same before a call, so that questions are answered for the images that a start would bring. A running
// capture stays as it is.
void FollowStreamWhileIdle(CDevice& device);

// Whose pixels the images have: of a watched camera the sensor that its host drives, else the camera's own.
uint16_t ShownSensorId(CDevice& device);

// Images of 10 and 12 bits, as another host may have chosen them, can't be shown with 8. A mode that isn't
// possible gives way to the one that comes closest.
void ChooseColorModeOfStream(CDrvQueueMgr& link, uint32_t wanted);
