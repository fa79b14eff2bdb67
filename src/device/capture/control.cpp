/*
 * Defines a constructor that initialises two members, and a defaulted destructor.
 */
#include "device/capture/control.h"

namespace CapEng {

CaptureControl::CaptureControl(CDrvQueueMgr& queue, ImgGeometryClass& geometry)
    : m_queue(queue), m_geometry(geometry)
{
}

CaptureControl::~CaptureControl() = default;

}
