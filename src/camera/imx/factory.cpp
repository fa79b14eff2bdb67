/*
 * Creates the camera object whose class fits the design of the sensor's model. The sensor id is
 * looked up first; an unknown id, or a design that has no case here, gives a null pointer, which
 * the caller has to test.
 */
#include "camera/imx/generation1.h"
#include "camera/imx/generation2.h"
#include "camera/imx/imx178.h"
#include "camera/imx/imx290.h"

namespace camera::imx {

std::unique_ptr<CCamera> MakeCamera(uint16_t sensorId, CDriverBase& device, const CCamera* previous)
{
    const Model* model = FindModel(sensorId);
    if (!model)
        return nullptr;
    switch (model->design) {
    case Design::Generation1:
        return std::make_unique<CCameraSonyImx_GS_Gen1>(sensorId, device, previous);
    case Design::Generation2:
        return std::make_unique<CCameraSonyImx_GS_Gen2>(sensorId, device, previous);
    case Design::Imx178:
        return std::make_unique<CCameraSonyImx178>(sensorId, device, previous);
    case Design::Imx290:
        return std::make_unique<CCameraSonyImx290>(sensorId, device, previous);
    }
    return nullptr;
}

}
