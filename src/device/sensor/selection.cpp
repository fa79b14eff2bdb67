// Which object drives the sensor: one of the camera factory, or that of a camera which needs the device's
// other parts.
#include "device/sensor/sensor_base.h"

#include "base/errors.h"
#include "camera/factory.h"
#include "camera/focus.h"
#include "device/sensor/multicast_sensor.h"

std::unique_ptr<camera::CCamera> CSensorBase::MakeCamera(uint16_t id, CDriverBase& device,
                                                         const camera::CCamera* previous)
{
    switch (FamilyOf(id)) {
    case SensorFamily::Multicast:
        return std::make_unique<multicast::CPassiveMulticastSensor>(id, device);
    default:
        return camera::MakeCamera(id, device, previous);
    }
}

// After a failure the previous object stays, so that the next attempt can still take over its settings.
int CSensorBase::CreateCameraForSensor()
{
    if (camera->StaysAtStart())
        return kSuccess;
    return Guarded([&] {
        auto made = makeCamera(m_sensorId, m_base, camera.get());
        Require(made != nullptr, kNotSupported);
        camera = std::move(made);
    });
}

void CSensorBase::SelectSensor(uint32_t id)
{
    m_sensorId = static_cast<uint16_t>(id);
    m_color = IsColorSensorId(m_sensorId);
    camera = camera::MakeIdleCamera(m_sensorId, m_base);
    Guarded([&] { camera = camera::MakeDescribingCamera(m_sensorId, m_base); });
}

void CSensorBase::AttachFocusBoard()
{
    if (!m_focus && m_base.link.board.Has(capability::LiquidLens))
        m_focus = camera::MakeFocusBoard(m_base, geometry.image);
}
