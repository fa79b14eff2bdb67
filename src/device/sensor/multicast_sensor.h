// The camera object of a watched camera: tells what the stream shows and refuses to change anything.
#pragma once

#include "camera/camera.h"
#include "devicedriver/multicast/manager.h"

#include <memory>

namespace multicast {

class CPassiveMulticastSensor : public camera::CCamera
{
public:
    CPassiveMulticastSensor(uint16_t sensorId, CDriverBase& base);
    ~CPassiveMulticastSensor() override;

    int GetSensorInfo(SensorInfoRecord* info) override;
    int SetAoi(const Rect& area, bool moveOnly) override;
    int GetAoi(Rect* area) override;
    int GetAoiWidthMin(uint32_t* value) override { return Give(value, Image().width); }
    int GetAoiWidthMax(uint32_t* value) override { return Give(value, Image().width); }
    int GetAoiHeightMin(uint32_t* value) override { return Give(value, Image().height); }
    int GetAoiHeightMax(uint32_t* value) override { return Give(value, Image().height); }
    int GetAoiWidthInc(uint32_t* value) override { return Give(value, 1); }
    int GetAoiHeightInc(uint32_t* value) override { return Give(value, 1); }
    int GetColorCorrectionMatrix(uint32_t* kind, std::array<ColorCorrectionSet, 3>& sets) override;
    int GetPixelTypes(uint64_t* pixelTypes) override { return Give(pixelTypes, Image().pixelType); }
    int SetPixelFormat(uint64_t) override { return kFailure; } // the camera's host decides it
    int ColorConverter(uint32_t colorMode, uint32_t* converters) override;

private:
    struct RealSensor;

    const ImageInfo& Image(); // as the camera sends it now, or did last

    const DevicePtr m_camera; // null: the driver belongs to no watched camera
    const std::unique_ptr<RealSensor> m_real;
    ImageInfo m_image{};
    Rect m_told; // the whole image, for whoever then sets it; the camera may send another by now
};

}
