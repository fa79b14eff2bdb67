// A focus drive that sits on a board of its own in front of the sensor.
#pragma once

#include "img/captured_image.h"

#include <cstdint>

namespace focus {

struct iface
{
    virtual ~iface() = default;
    virtual int Focus(uint32_t command, void* buffer, uint32_t size) = 0; // as vy_Focus
    virtual int SaveState() = 0;                                          // before the camera is opened again
    virtual int RestoreState() = 0;
    virtual void EndSearch() = 0; // the camera is gone, and no image would end it
    virtual bool focusing() = 0;  // a run searches
    virtual bool focused() = 0;   // a run goes on and has found where the image is sharp
    // On the capture thread, which others may help when parallel is set.
    virtual void OnImage(const CapturedImage& image, uint64_t time, bool parallel) = 0;
    // The same thread then calls the application's function for the sharpness, with no lock held: it may wait
    // for a thread that makes a setting.
    virtual void TellSharpness() = 0;
};

}
