// Which object drives the sensor.
#include "device/sensor/sensor_base.h"

#include "base/errors.h"
#include "camera/imx/imx_camera.h"
#include "camera/multi_io_board.h"
#include "device/sensor/multicast_sensor.h"

// Null: a classic sensor.
std::unique_ptr<camera::CCamera> CSensorBase::MakeCamera(uint16_t id, CDriverBase& device,
                                                         const camera::CCamera* previous)
{
    switch (FamilyOf(id)) {
    case SensorFamily::SonyImx:
        return camera::imx::MakeCamera(id, device, previous);
    case SensorFamily::MultiIoBoard:
        return std::make_unique<miob::CMultiIoBoard>(id, device);
    case SensorFamily::Multicast:
        return std::make_unique<multicast::CPassiveMulticastSensor>(id, device);
    default:
        return nullptr;
    }
}

int CSensorBase::CreateCameraForSensor()
{
    // The old camera object is passed to its successor and stays alive until the assignment
    // replaces it, so the new one may read from it while it is being built. A null result is told
    // as kNotSupported.
    camera = makeCamera(m_sensorId, m_base, camera.get());
    return camera ? kSuccess : kNotSupported;
}

void CSensorBase::SelectSensor(uint32_t id)
{
    // The id comes first, cut to 16 bits, because both the color flag and the choice of camera
    // object read m_sensorId.
    SetSensorId(static_cast<uint16_t>(id));
    m_color = IsColorSensorId(m_sensorId);
    CreateCameraForSensor();
}
