// Line scan: an image of many short readings of the same lines.
#include "camera/imx/imx_camera.h"

#include <algorithm>

namespace camera::imx {

void CCameraSonyImx::DeviceFeatureLineScan(uint32_t command, const CommandBuffer& buffer)
{
    if (command == VY_DEVICE_FEATURE_SET_MERGE)
        return SetMergeMode(buffer.In());
    const LineScanLimits limits{
        .color = m_color,
        .sensorHeight = m_model.height,
        .minHeight = Ask(&CCamera::GetAoiHeightMin),
        .imageHeight = m_set.aoi.height,
        .hasSecondBand = m_model.secondMergePosition,
    };
    if (m_set.merge.RunCommand(command, buffer, limits))
        WhileInStandby([&] { RunUpdateList(Change::LineScan); });
}

void CCameraSonyImx::SetMergeMode(uint32_t mode)
{
    CheckRange(mode, 0, LineScan::kHighestMode, 1);
    WhileInStandby([&] {
        LineScan& merge = m_set.merge;
        const Area area = m_set.aoi;
        merge.mode = mode;
        if (mode == 0) {
            if (m_queue.HasCapabilities(0x800))
                Check(m_queue.ClearDeviceFeature800());
            if (m_queue.HasCapabilities(0x80000))
                Check(m_queue.ClearDeviceFeature80000());
            Check(SetUpBoardForLineScan(*this, LineScan::kOff, 0));
            m_set.maxHeight = m_model.height;
            const uint32_t end = std::min(area.y + area.height, m_set.maxHeight);
            SetArea(area.x, area.y, area.x + area.width - 1, end - 1);
            return;
        }
        const bool large = m_queue.IsBoardFamily60() || m_queue.IsBoardType8B8C();
        m_set.maxHeight = large ? 8000 : 4000;
        if (merge.lines > area.height)
            merge.lines = LineScan::kDefaultLines;
        SetTriggerFlag(mode != 1);
        SetArea(area);
        RunUpdateList(Change::LineScan);
    });
}

}
