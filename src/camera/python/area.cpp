// The area of interest, binning and subsampling, and line scan.
#include "camera/python/python_camera.h"

#include "camera/factors.h"
#include "img/color_mode_groups.h"

#include <algorithm>

namespace camera::python {

namespace {

constexpr uint32_t kTallestLineScan = 8000;

}

// ---- Limits

uint32_t CCameraOnSemiPython::FactorX() const
{
    return camera::FactorX(m_set.binning) * camera::FactorX(m_set.subsampling);
}

uint32_t CCameraOnSemiPython::FactorY() const
{
    return camera::FactorY(m_set.binning) * camera::FactorY(m_set.subsampling);
}

uint32_t CCameraOnSemiPython::Rows() const
{
    return m_set.merge.IsOn() ? kTallestLineScan : m_model.height;
}

uint32_t CCameraOnSemiPython::MinHeight() const
{
    return m_color && !IsSensorRawMode(m_link.colorMode) ? 4 : 2;
}

int CCameraOnSemiPython::GetAoiPosXMax(uint32_t* value)
{
    return Give(value, RoundDown((m_model.width - m_set.aoi.width) / FactorX(), m_figures.step));
}

int CCameraOnSemiPython::GetAoiPosYMax(uint32_t* value)
{
    return Give(value, (Rows() - m_set.aoi.height) / FactorY());
}

int CCameraOnSemiPython::GetSensorAoiAbsolute(Rect* area)
{
    return Give(area, {0, 0, m_model.width - 1, m_model.height - 1});
}

int CCameraOnSemiPython::GetSensorArraySize(uint32_t* width, uint32_t* height)
{
    *width = m_model.width;
    return Give(height, m_model.height);
}

// ---- The area

int CCameraOnSemiPython::SetAoi(const Rect& area, bool moveOnly)
{
    return Apply([&] {
        Require(HasPixels(area));
        const uint32_t x = RoundDown(area.x0, m_figures.step), y = RoundDown(area.y0, FirstRowStep());
        const uint32_t width = RoundDown(area.width(), m_figures.step);
        const uint32_t height = RoundDown(area.height(), kRowStep);
        Require(width != 0 && height != 0 && x + width <= MaxWidth() && y + height <= MaxHeight());

        const uint32_t rowFactor = m_set.merge.IsOn() ? 1 : FactorY();
        const Area onSensor{x * FactorX(), y * rowFactor, width * FactorX(), height * rowFactor};
        if (!moveOnly || onSensor.width != m_set.aoi.width || onSensor.height != m_set.aoi.height)
            return ChangeGeometry([&] {
                m_set.aoi = onSensor;
                if (m_set.merge.IsOn())
                    m_set.merge.FillImage(GetBandRules());
            });
        m_set.aoi = onSensor;
        ProgramWindows();
        UpdateFpnCorrection();
    });
}

void CCameraOnSemiPython::FollowGeometry()
{
    Require(!m_set.merge.IsOn() || m_set.aoi.height >= BandHeight());
    WhileStopped([&] {
        ProgramTrigger();
        ProgramReduction();
        ProgramWindows();
        ProgramBoardForWindows();
        ProgramTiming(RateOfShare(), m_set.exposure);
        UpdateFpnCorrection();
        ConfigureLink();
    });
}

void CCameraOnSemiPython::WriteWindow(uint32_t index, const Area& window)
{
    const uint32_t first = reg::Windows + 3 * index;
    Write(first, (window.x + window.width - 1) / m_model.kernel << 8 | window.x / m_model.kernel);
    Write(first + 1, window.y);
    Write(first + 2, window.y + window.height - 1);
}

void CCameraOnSemiPython::ProgramWindows()
{
    if (m_set.severalAreas)
        return ProgramSeveralAreas();
    const LineScan& merge = m_set.merge;
    Area window = m_set.aoi;
    if (merge.IsOn()) {
        window.y = merge.position * FactorY();
        window.height = std::max(BandHeight(), m_color ? 1u : 2u); // the board drops the second of two
    }
    WriteWindow(0, window);
    const bool split = merge.IsOn() && merge.IsSplit();
    if (split) {
        window.y = merge.secondPosition;
        WriteWindow(1, window);
    }
    WriteField(reg::ActiveWindows, (1u << m_model.windows) - 1, split ? 0b11 : 0b01);
}

void CCameraOnSemiPython::ProgramBoardForWindows()
{
    const LineScan& merge = m_set.merge;
    const bool crops = m_link.board.Has(capability::CropY);
    if (merge.IsOn() && !m_color && BandHeight() == 1) {
        Require(crops, kFailure);
        Check(m_link.SetVerticalCrop(merge.position, 1));
    } else if (crops)
        Check(m_link.ClearVerticalCrop());
    if (merge.IsOn())
        Check(SetUpBoardForLineScan(*this, merge.mode, Readings()));
}

// ---- Binning and subsampling. The window stays as it is until the next area is set.

int CCameraOnSemiPython::GetSupportedBinning(uint32_t* modes)
{
    return Give(modes, HasBinning() && !Record().topOfRange && !m_set.hdr ? kBothWays : 0);
}

int CCameraOnSemiPython::SetBinning(uint32_t mode)
{
    return Apply([&] {
        Require((mode & ~kBothWays) == 0);
        Require(mode == 0 || !Record().topOfRange, kNotSupported);
        WhileStopped([&] {
            m_set.binning = mode;
            ProgramReduction();
            ProgramTiming(m_set.frameRate, m_set.exposure);
            ConfigureLink();
        });
    });
}

int CCameraOnSemiPython::SetSubsampling(uint32_t mode)
{
    return Apply([&] {
        Require((mode & ~kBothWays) == 0);
        ChangeGeometry([&] { m_set.subsampling = mode; });
    });
}

void CCameraOnSemiPython::ProgramReduction()
{
    SetBits(reg::Integration, bits::BinColumns, m_set.binning & kColumns);
    SetBits(reg::Integration, bits::BinRows, m_set.binning & kRows);
    SetBits(reg::Sequencer, bits::Binning, m_set.binning != 0);
    SetBits(reg::Integration, bits::SkipColumns, m_set.subsampling & kColumns);
    SetBits(reg::Integration, bits::SkipRows, m_set.subsampling & kRows);
    SetBits(reg::Sequencer, bits::Subsampling, m_set.subsampling != 0);
}

// ---- Line scan

// On the sensor; of each of the two, when there is a second.
uint32_t CCameraOnSemiPython::BandHeight() const
{
    return m_set.merge.lines / (m_set.merge.IsSplit() ? 2 : 1) * FactorY();
}

uint32_t CCameraOnSemiPython::Readings() const
{
    return m_set.merge.IsOn() ? m_set.aoi.height / BandHeight() : 1;
}

void CCameraOnSemiPython::LineScanFeature(uint32_t command, const CommandBuffer& buffer)
{
    if (command == VY_DEVICE_FEATURE_SET_MERGE)
        return SetMergeMode(buffer.In());
    if (m_set.merge.RunCommand(command, buffer, GetBandRules()))
        FollowGeometry();
}

BandRules CCameraOnSemiPython::GetBandRules() const
{
    return {
        .color = m_color,
        .sensorHeight = m_model.height,
        .minHeight = MinHeight(),
        .imageHeight = m_set.aoi.height,
    };
}

void CCameraOnSemiPython::SetMergeMode(uint32_t mode)
{
    CheckRange(mode, 0, LineScan::kHighestMode, 1);
    const bool on = mode != LineScan::kOff;
    Require(!on || (HasLineScan() && !m_set.blackReference && !m_set.hdr), kNotSupported);
    WhileStopped([&] {
        ChangeGeometry([&] {
            m_set.merge.mode = mode;
            m_set.triggered = m_set.merge.IsTriggered(m_set.triggered);
            if (on) {
                SwitchLongExposure(false); // the readings are short
                m_set.merge.FillImage(GetBandRules());
            } else {
                const auto [top, height] =
                    WithoutMerging({m_set.aoi.y, m_set.aoi.height}, m_model.height, MinHeight());
                m_set.aoi.y = top;
                m_set.aoi.height = height;
            }
        });
        if (!on)
            EndLineScanOnBoard(*this);
    });
}

}
