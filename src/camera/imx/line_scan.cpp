// Line scan: an image of many short readings of the same lines.
#include "camera/imx/imx_camera.h"

#include <algorithm>

namespace camera::imx {

void CCameraSonyImx::DeviceFeatureLineScan(uint32_t command, const CommandBuffer& buffer)
{
    if (command == VY_DEVICE_FEATURE_SET_MERGE)
        return SetMergeMode(buffer.In());
    if (m_set.merge.RunCommand(command, buffer, GetBandRules()))
        WhileInStandby([&] { RunUpdateList(Change::LineScan); });
}

BandRules CCameraSonyImx::GetBandRules()
{
    return {
        .color = m_color,
        .sensorHeight = m_model.height,
        .minHeight = Ask(&CCamera::GetAoiHeightMin),
        .imageHeight = m_set.aoi.height,
        .hasSecondBand = m_model.secondBand,
    };
}

void CCameraSonyImx::SetMergeMode(uint32_t mode)
{
    CheckRange(mode, 0, LineScan::kHighestMode, 1);
    if (mode != LineScan::kOff)
        Check(SetLongExposure(0)); // the readings are short
    WhileInStandby([&] {
        LineScan& merge = m_set.merge;
        merge.mode = mode;
        if (!merge.IsOn())
            return EndMerging();
        m_set.maxHeight = m_link.board.IsUsb3()            ? 8000
                          : m_link.board.IsNewGigEKAOrKG() ? m_model.tallestOnLargeGige
                                                           : 4000;
        merge.FillImage(GetBandRules());
        SetTriggerFlag(mode != LineScan::kFreeRunning);
        SetArea(m_set.aoi);
        RunUpdateList(Change::LineScan);
    });
}

void CCameraSonyImx::EndMergingOnBoard()
{
    ClearFpgaCropIfAny();
    EndLineScanOnBoard(*this);
}

void CCameraSonyImx::EndMerging()
{
    EndMergingOnBoard();
    m_set.maxHeight = m_model.height;
    const Area& area = m_set.aoi;
    if (area.height == 0) // there is none before the first start
        return;
    const auto [top, height] =
        WithoutMerging({area.y, area.height}, m_set.maxHeight, Ask(&CCamera::GetAoiHeightMin));
    m_set.frameRate = 0; // was that of merged images; the one from before has kept its place
    SetArea(Area{area.x, top, area.width, height});
}

// Where a band is lower than the sensor can read, the board cuts off the rest.
void CCameraSonyImx::ProgramMergeWindows()
{
    const LineScan& merge = m_set.merge;
    const Area& aoi = m_set.aoi;
    Require(ReadingsPerImage() != 0);
    const uint32_t lines = aoi.height / ReadingsPerImage() / (merge.IsSplit() ? 2 : 1);
    const uint32_t minimum = Ask(&CCamera::GetAoiHeightMin);
    if (lines >= minimum)
        ClearFpgaCrop();
    else if (merge.IsSplit())
        SetFpgaCrop(0, aoi.width, minimum - 1, 2 * lines);
    else
        SetFpgaCrop(0, aoi.width, 0, lines);

    const uint32_t read = std::max(lines, minimum);
    SetSensorAoiWindow({aoi.x + m_wiring.offsetX, merge.position + m_wiring.offsetY, aoi.width, read}, 0,
                       true);
    SetSensorAoiWindow({0, merge.secondPosition + m_wiring.offsetY, 0, read}, 1, merge.IsSplit());
}

}
