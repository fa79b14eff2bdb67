// Which object drives a sensor. A family of cameras adds its line to factory.cpp and nothing elsewhere.
// Constructors do no I/O and work without a driver.
#pragma once

#include "base/rect.h"

#include <cstdint>
#include <memory>

struct CDriverBase;

namespace focus {
struct iface;
}

namespace camera {

class CCamera;

// Made at each start of the sensor; takes over what the previous object was set to. Some families have an
// object that stays instead, which CCamera::StaysAtStart tells. An id that nothing drives gets one that
// refuses everything. Null: nothing drives the sensor on this board. Other failures are thrown.
std::unique_ptr<CCamera> MakeCamera(uint16_t id, CDriverBase& device, const CCamera* previous);

// Until the sensor's first start: the object that stays, or one that refuses everything.
std::unique_ptr<CCamera> MakeIdleCamera(uint16_t id, CDriverBase& device);

// Of the cameras of the Zent SDK. Their object needs their open device, so virtual_device/ makes it.
std::unique_ptr<CCamera> MakeZentCamera(uint16_t id, CDriverBase& device, const CCamera* previous);

// For a camera that another host drives: an object that tells the sensor's name, size and colors.
std::unique_ptr<CCamera> MakeDescribingCamera(uint16_t id, CDriverBase& device);

// For a camera with a lens drive. The image's area is the sensor core's own and outlives the board.
std::unique_ptr<focus::iface> MakeFocusBoard(CDriverBase& device, const Rect& imageArea); // throws

}
