// The area of interest of a Tb3 camera, with binning and subsampling. Everything is told and answered in
// pixels of the image; limits are those that follow from the area last set. Failures are thrown.
#pragma once

#include "base/rect.h"
#include "camera/ccd/t3/entity.h"
#include "camera/tb3/model_config.h"

namespace camera {

class CAoiTB3
{
public:
    CAoiTB3(ccd::CT3Entity& core, const cfg::CCfg& config);

    void SetAoi(const Rect& area);
    Rect GetFullArea() const;
    uint32_t GetPosXMax() const;
    uint32_t GetPosYMax() const;
    uint32_t GetWidthMin() const { return m_sensor.minAoiWidth; }
    uint32_t GetHeightMin() const { return m_sensor.minAoiHeight; }
    uint32_t GetWidthMax() const;
    uint32_t GetHeightMax() const;

    // A direction without a bit in the codes has neither binning nor subsampling afterwards. The window on
    // the sensor stays until the next SetAoi.
    void SetDecimation(DecMode mode, uint32_t codes);
    uint32_t GetDecimation(DecMode mode) const { return m_columns.Code(mode) | m_rows.Code(mode); }
    uint32_t GetSupported(DecMode mode) const { return m_columns.Supported(mode) | m_rows.Supported(mode); }

private:
    void Program(const DecInfoStruct& rows, const DecInfoStruct& columns) const;

    ccd::CT3Entity& m_core;
    cfg::SensorDescription m_sensor;
    uint32_t m_positionStep; // pixels of the sensor, as the next
    ccd::Borders m_outside;  // without the sensor's margins
    DecimationAxis m_columns, m_rows;
};

}
