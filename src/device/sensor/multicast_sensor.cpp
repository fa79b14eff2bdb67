/*
 * Answers for a camera that another host drives, from two sources: the image description in the
 * watched camera's state, and a private sensor model whose driver is attached to nothing. The
 * constructor selects that model by the device type and sensor id in the state, and leaves it
 * unselected when the state has none. Image() refreshes the remembered image, on which the answers
 * about size, area and pixel type build. GetSensorInfo() also notes the full area it has told, and
 * SetAoi() accepts that area alone.
 */
#include "device/sensor/multicast_sensor.h"

#include "device/sensor/sensor_base.h"
#include "img/pixel_types.h"
#include "link/event_record.h"

#include <algorithm>
#include <array>
#include <cstdio>

namespace multicast {
namespace {

// A camera with colours may send without them.
bool IsGrey(uint64_t pixelType)
{
    return std::ranges::any_of(std::array{img::Raw8, img::Raw10, img::Raw12},
                               [&](img::PixelType type) { return pixelType == PixelTypeOfIndex(type); });
}

}

// What the library knows of the sensor that the other host drives. Its driver is not attached, so that
// nothing can reach the camera.
struct CPassiveMulticastSensor::RealSensor
{
    // Members are built from top to bottom, and each initializer uses the ones above it, so this
    // order has to stay.
    DeviceHost host;
    CEventHandler events;
    CDriverBase base{host, events};
    CSensorBase sensor{base};
};

CPassiveMulticastSensor::CPassiveMulticastSensor(uint16_t sensorId, CDriverBase& base)
    : CCamera(sensorId, base),
      m_camera(GetPassiveMulticastManager().FindDeviceByIndex(base.driver.GetDeviceIndex())),
      m_real(std::make_unique<RealSensor>())
{
    const auto info = m_camera ? m_camera->state.GetDeviceInfo() : std::nullopt;
    if (!info)
        return;
    m_real->base.link.SetBoardType(info->deviceType);
    m_real->base.link.SetSensorId(info->sensorId);
    m_real->sensor.SelectSensor(info->sensorId);
}

// Defined here because unique_ptr can delete a RealSensor only where that type is complete.
CPassiveMulticastSensor::~CPassiveMulticastSensor() = default;

const ImageInfo& CPassiveMulticastSensor::Image()
{
    // While the state has no image, the last one known is kept; before the first, the width is 0.
    if (m_camera)
        m_image = m_camera->state.GetImageInfo().value_or(m_image);
    return m_image;
}

int CPassiveMulticastSensor::GetSensorInfo(SensorInfoRecord* info)
{
    SensorInfoRecord real{};
    m_real->sensor.GetSensorInfo(&real);
    *info = {};
    info->sensorId = m_sensorId;
    // 28 characters of the name, 3 of the suffix and the closing zero make 32 bytes at most.
    std::snprintf(info->model, sizeof info->model, "%.28s-RO", real.model);
    info->pixelSize = real.pixelSize;
    info->firstPixel = real.firstPixel;
    const bool known = Image().width > 0;
    info->width = known ? m_image.width : real.width;
    info->height = known ? m_image.height : real.height;
    // The corners are inclusive: a width of 1920 gives x1 = 1919.
    m_told = {0, 0, info->width - 1, info->height - 1};
    info->colour = real.colour;
    if (known && real.colour != VY_SENSOR_MONO)
        info->colour = IsGrey(m_image.pixelType) ? VY_SENSOR_MONO : VY_SENSOR_BAYER;
    return kSuccess;
}

int CPassiveMulticastSensor::SetAoi(const Rect& area, bool)
{
    return area == m_told ? kSuccess : kFailure;
}

int CPassiveMulticastSensor::GetAoi(Rect* area)
{
    const ImageInfo& image = Image();
    *area = {0, 0, image.width - 1, image.height - 1};
    return kSuccess;
}

int CPassiveMulticastSensor::GetColorCorrectionMatrix(uint32_t* kind, std::array<ColorCorrectionSet, 3>& sets)
{
    m_real->sensor.GetColorCorrectionMatrix(kind, sets);
    return kSuccess;
}

// A colour mode that the stream can be converted to leaves the converters as they are.
int CPassiveMulticastSensor::ColorConverter(uint32_t colorMode, uint32_t* converters)
{
    constexpr uint32_t bgr8 = 1, none = 0xFFFF;
    struct Depth
    {
        std::array<uint32_t, 3> pixelTypes; // rows of the table: mono, Bayer, raw
        std::array<uint32_t, 6> colorModes;
    };
    static constexpr Depth depths[] = {
        {{1, 5, 28},
         {VY_CM_SENSOR_RAW8, VY_CM_MONO8, bgr8, VY_CM_RGB8_PACKED, VY_CM_BGRA8_PACKED, VY_CM_RGBA8_PACKED}},
        {{2, 6, 29},
         {VY_CM_SENSOR_RAW10, VY_CM_MONO10, VY_CM_BGR10_UNPACKED, VY_CM_RGB10_UNPACKED, none, none}},
        {{3, 7, 30},
         {VY_CM_SENSOR_RAW12, VY_CM_MONO12, VY_CM_BGR12_UNPACKED, VY_CM_RGB12_UNPACKED, VY_CM_BGRA12_UNPACKED,
          VY_CM_RGBA12_UNPACKED}},
    };
    uint32_t pixelType = 0;
    FindPixelTypeIndex(Image().pixelType, &pixelType);
    // Both have to be in the same row: index 6 goes with VY_CM_MONO10, but with VY_CM_MONO8 the
    // converters become 0. Index 0 is in no row.
    const bool accepted = std::ranges::any_of(depths, [&](const Depth& depth) {
        return std::ranges::count(depth.pixelTypes, pixelType) &&
               std::ranges::count(depth.colorModes, colorMode);
    });
    if (!accepted)
        *converters = 0;
    return kSuccess;
}

}
