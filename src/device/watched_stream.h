// Cameras that another host controls: it may change the size and the format of their images at any time.
#pragma once

class CDevice;

// Lays out the area, the buffers and the colour modes anew when a watched camera now sends other images,
// which ends a running capture. Does nothing for other cameras. The colour mode stays, though it may have
// become impossible.
int FollowStream(CDevice& device);

// The same before a capture, which needs a colour mode that is possible.
int FollowStreamForCapture(CDevice& device);
