/*
 * Translates an area of interest from image pixels to sensor pixels, checks it and programs the
 * window and the decimation into the core. SetAoi keeps the pixels cut off on each side in
 * m_outside; the position and size limits are computed from these and the current factors.
 * SetDecimation changes the factors but not m_outside, so the limits combine new factors with the
 * old window until SetAoi is called again.
 */
#include "camera/tb3/aoi.h"

#include "camera/factors.h"

#include <algorithm>

namespace camera {

namespace {

constexpr uint32_t kWidthStep = 4, kHeightStep = 2; // pixels of the sensor

struct Extent
{
    uint32_t size, smallest, positionStep, sizeStep;
};

// The sensor's pixels before and behind those from first to last of the image.
std::pair<uint32_t, uint32_t> Outside(uint32_t first, uint32_t last, uint32_t factor, const Extent& sensor)
{
    // The products are formed in 64 bits so that a huge coordinate can't wrap and pass the checks.
    // The end is exclusive: pixels 10 to 109 with factor 2 cover 20 up to 220, that is 200 sensor
    // pixels.
    const uint64_t start = uint64_t{first} * factor;
    const uint64_t end = (uint64_t{last} + 1) * factor;
    // Adding on the left avoids an unsigned difference that would wrap for reversed coordinates.
    // Once this holds, the subtractions below can't wrap either.
    Require(start + sensor.smallest <= end && end <= sensor.size);
    Require(start % sensor.positionStep == 0 && (end - start) % sensor.sizeStep == 0);
    return {start, sensor.size - end};
}

// What remains of the largest image when so many pixels of the sensor are taken. A limit between two steps
// would be refused.
uint32_t Remaining(uint32_t sensorSize, uint32_t taken, uint32_t factor, uint32_t sizeStep, uint32_t step)
{
    // With 1000 sensor pixels, 300 taken, factor 2 and steps of 4, 500 - 150 = 350 remain, rounded
    // down to 348. The minimum matters when rounding has cut the largest size below what is taken:
    // 1002 taken of 1002 leaves 0.
    const uint32_t largest = RoundDown(sensorSize / factor, sizeStep);
    return RoundDown(largest - std::min(taken / factor, largest), step);
}

}

CAoiTB3::CAoiTB3(ccd::CT3Entity& core, const cfg::CCfg& config)
    : m_core(core),
      m_sensor(config.sensor),
      m_positionStep(config.IsColor() ? 2 : 1),
      m_columns(DecimationAxis::Horizontal(config.binningModes)),
      m_rows(DecimationAxis::Vertical(config.binningModes))
{
}

void CAoiTB3::SetAoi(const Rect& area)
{
    const auto [left, right] = Outside(area.x0, area.x1, m_columns.Factor(),
                                       {m_sensor.Width(), m_sensor.minAoiWidth, m_positionStep, kWidthStep});
    const auto [top, bottom] =
        Outside(area.y0, area.y1, m_rows.Factor(),
                {m_sensor.Height(), m_sensor.minAoiHeight, m_positionStep, kHeightStep});
    // Both directions have passed their checks here, so a refused area changes neither the limits
    // nor the window.
    m_outside = {left, right, top, bottom};

    const ccd::Borders& margins = m_sensor.margins;
    const ccd::Borders window{margins.left + left, margins.right + right, margins.top + top,
                              margins.bottom + bottom};
    m_core.WhileStopped([&] {
        m_core.GetRegisters().WriteTogetherWithFrontEnd([&] { m_core.GetField().SetWindow(window); });
    });
}

Rect CAoiTB3::GetFullArea() const
{
    return {0, 0, m_sensor.Width() / m_columns.Factor() - 1, m_sensor.Height() / m_rows.Factor() - 1};
}

// The room for moving follows from the window's size, while GetWidthMax follows from its left
// edge.
uint32_t CAoiTB3::GetPosXMax() const
{
    const uint32_t width = m_sensor.Width() - m_outside.left - m_outside.right;
    return Remaining(m_sensor.Width(), width, m_columns.Factor(), kWidthStep, m_positionStep);
}

uint32_t CAoiTB3::GetPosYMax() const
{
    const uint32_t height = m_sensor.Height() - m_outside.top - m_outside.bottom;
    return Remaining(m_sensor.Height(), height, m_rows.Factor(), kHeightStep, m_positionStep);
}

uint32_t CAoiTB3::GetWidthMax() const
{
    return Remaining(m_sensor.Width(), m_outside.left, m_columns.Factor(), kWidthStep, kWidthStep);
}

uint32_t CAoiTB3::GetHeightMax() const
{
    return Remaining(m_sensor.Height(), m_outside.top, m_rows.Factor(), kHeightStep, kHeightStep);
}

void CAoiTB3::SetDecimation(DecMode mode, uint32_t codes)
{
    const DecInfoStruct& rows = m_rows.Find(codes, mode);
    const DecInfoStruct& columns = m_columns.Find(codes, mode);
    // Both modes were looked up before, so a lookup that throws leaves the registers alone. If
    // programming fails, the former factors are written back; the result of that is ignored so
    // that the caller gets the first error.
    const int result = Guarded([&] { Program(rows, columns); });
    if (result != kSuccess) // the image still has the former size
        Guarded([&] { Program(m_rows.current, m_columns.current); });
    Check(result);
    m_rows.current = rows;
    m_columns.current = columns;
}

// Lines are added up in the sensor, columns in the core.
void CAoiTB3::Program(const DecInfoStruct& rows, const DecInfoStruct& columns) const
{
    m_core.GetField().SetVerticalBinning(rows.Factor);
    m_core.GetRegisters().Write({
        {ccd::t3::BS_ON, columns.Factor > 1},
        {ccd::t3::BS_MODE, columns.Mode == dec_binning},
        {ccd::t3::BS_HRZ_NO, columns.Factor - 1},
    });
}

}
