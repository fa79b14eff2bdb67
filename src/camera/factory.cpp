/*
 * Picks the object that drives a sensor by its family, which FamilyOf tells from the id.
 * MakeCamera has the families that get a new object at a start, and hands on the previous one
 * where the constructor takes it. Other families go on to MakeIdleCamera, whose objects are made
 * without a previous one. MakeDescribingCamera builds on both. A family that no case names, and
 * that is not a CCD, ends as a plain ClassicSensor.
 */
#include "camera/factory.h"

#include "base/sensor_family.h"
#include "camera/aptina/aptina1590.h"
#include "camera/block_camera/fcbma130.h"
#include "camera/classic/mt9d001.h"
#include "camera/classic/mt9d131.h"
#include "camera/classic/mt9j001.h"
#include "camera/classic/mt9m001.h"
#include "camera/classic/mt9m131.h"
#include "camera/classic/mt9p001.h"
#include "camera/classic/mt9t001.h"
#include "camera/classic/mt9v022.h"
#include "camera/classic/mt9v403.h"
#include "camera/classic/national.h"
#include "camera/classic/serial_head.h"
#include "camera/cmosis/cmv_camera.h"
#include "camera/e2v/ev76c560.h"
#include "camera/e2v/ev76c570.h"
#include "camera/focus_board/focus_addon_board.h"
#include "camera/imx/imx_camera.h"
#include "camera/legacy_ccd/sony_icx.h"
#include "camera/mcb1172_module/mcb1172.h"
#include "camera/mt9p111_module/mt9p111.h"
#include "camera/multi_io_board.h"
#include "camera/omnivision/ov5640.h"
#include "camera/python/python_camera.h"
#include "camera/tb3/tb3_camera.h"

namespace camera {

std::unique_ptr<CCamera> MakeCamera(uint16_t id, CDriverBase& device, const CCamera* previous)
{
    switch (FamilyOf(id)) {
    case SensorFamily::SonyImx:
        return imx::MakeCamera(id, device, previous);
    case SensorFamily::Python:
        return python::MakeCamera(id, device, previous);
    case SensorFamily::Aptina:
        return std::make_unique<aptina::CCameraAptina1590>(id, device, previous);
    case SensorFamily::Cmosis:
        return std::make_unique<cmosis::CCameraCmosisCmv>(id, device, previous);
    case SensorFamily::Tb3:
        // Null is a regular answer here. The sensor then gets its idle object, unless IsTb3Only
        // holds: in that case the null goes on to the caller, who has to expect it.
        if (auto camera = tb3::MakeCamera(id, device))
            return camera;
        return IsTb3Only(id) ? nullptr : MakeIdleCamera(id, device);
    case SensorFamily::OV5640:
        return std::make_unique<CCameraOmniOV5640>(id, device, previous);
    case SensorFamily::BlockCamera:
        return std::make_unique<CCameraSonyFCBMA130>(id, device, previous);
    case SensorFamily::MultiIoBoard:
        return std::make_unique<miob::CMultiIoBoard>(id, device, previous);
    case SensorFamily::Zent:
        return MakeZentCamera(id, device, previous);
    // Not an error: families whose object stays at a start have their cases in MakeIdleCamera.
    // What the previous object was set to is not handed on along this way.
    default:
        return MakeIdleCamera(id, device);
    }
}

std::unique_ptr<CCamera> MakeIdleCamera(uint16_t id, CDriverBase& device)
{
    // One class drives the CCD families, so they are sorted out before the switch and need no case
    // in it.
    if (IsCcd(FamilyOf(id)))
        return std::make_unique<legacy_ccd::CSonyICX>(id, device);
    switch (FamilyOf(id)) {
    case SensorFamily::EV76C560:
        return std::make_unique<e2v::CE2vEV76C560>(id, device);
    case SensorFamily::EV76C570:
        return std::make_unique<e2v::CE2vEV76C570>(id, device);
    case SensorFamily::MCB1172:
        return std::make_unique<mcb1172::CSonyMCB1172>(id, device);
    case SensorFamily::MT9D001:
        return std::make_unique<MT9D001>(id, device);
    case SensorFamily::MT9J001:
        return std::make_unique<MT9J001>(id, device);
    case SensorFamily::MT9P001:
        return std::make_unique<MT9P001>(id, device);
    case SensorFamily::MT9P111:
        return std::make_unique<MT9P111>(id, device);
    case SensorFamily::MT9V022:
        return std::make_unique<MT9V022>(id, device);
    case SensorFamily::Kl4:
    case SensorFamily::Nsc1003:
        return std::make_unique<SerialHead>(id, device);
    case SensorFamily::MT9D131:
        return std::make_unique<MT9D131>(id, device);
    case SensorFamily::MT9M001:
        return std::make_unique<MT9M001>(id, device);
    case SensorFamily::MT9M131:
        return std::make_unique<MT9M131>(id, device);
    case SensorFamily::MT9T001:
        return std::make_unique<MT9T001>(id, device);
    case SensorFamily::MT9V403:
        return std::make_unique<MT9V403>(id, device);
    case SensorFamily::National9628:
        return std::make_unique<National9628>(id, device);
    case SensorFamily::National9648:
        return std::make_unique<National9648>(id, device);
    // The families with a case of their own in MakeCamera have none in this switch, so before
    // their first start they come here too. A new case there does not need one here.
    default:
        return std::make_unique<ClassicSensor>(id, device);
    }
}

std::unique_ptr<CCamera> MakeDescribingCamera(uint16_t id, CDriverBase& device)
{
    // Tb3 has its own way to describe a camera. The others get the object they would get at a
    // start, with no earlier settings to take over.
    auto camera = FamilyOf(id) == SensorFamily::Tb3 ? tb3::MakeDescribingCamera(id, device)
                                                    : MakeCamera(id, device, nullptr);
    // Each path of MakeIdleCamera ends in make_unique, so the caller gets an object even where
    // MakeCamera gave null. Failures are still thrown.
    return camera ? std::move(camera) : MakeIdleCamera(id, device);
}

std::unique_ptr<focus::iface> MakeFocusBoard(CDriverBase& device, const Rect& imageArea)
{
    return std::make_unique<focus::focus_addon_board>(device, imageArea);
}

}
