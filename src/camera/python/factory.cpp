/*
 * Picks the camera class for a sensor by the design in its model. A sensor without a model gives a
 * null pointer, so callers have to check; they own the camera they get.
 */
#include "camera/python/large.h"
#include "camera/python/small.h"

namespace camera::python {

std::unique_ptr<CCamera> MakeCamera(uint16_t sensorId, CDriverBase& device, const CCamera* previous)
{
    const Model* model = FindModel(sensorId);
    if (!model)
        return nullptr;
    switch (model->design) {
    case Design::Large:
        return std::make_unique<CCameraOnSemiPythonLarge>(sensorId, device, previous);
    case Design::Small:
        return std::make_unique<CCameraOnSemiPythonSmall>(sensorId, device, previous);
    case Design::Python480:
        return std::make_unique<CCameraOnSemiPython480>(sensorId, device, previous);
    }
    return nullptr;
}

}
