#include "camera/imx/generation1.h"

namespace camera::imx {

std::unique_ptr<CCamera> MakeCamera(uint16_t sensorId, CDriverBase& device, const CCamera* previous)
{
    if (!FindModel(sensorId))
        return nullptr;
    return std::make_unique<CCameraSonyImx_GS_Gen1>(sensorId, device, previous);
}

}
