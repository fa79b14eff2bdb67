// How the device reaches the sensor outside its operations.
#include "device/sensor/sensor_base.h"

#include "base/errors.h"
#include "camera/focus.h"

void CSensorBase::StopWorkers()
{
    camera->StopWorkers();
    if (m_focus)
        m_focus->EndSearch();
}

int CSensorBase::SaveFocusBoardState()
{
    return m_focus ? m_focus->SaveState() : kSuccess;
}

int CSensorBase::RestoreFocusBoardState()
{
    return m_focus ? m_focus->RestoreState() : kSuccess;
}
