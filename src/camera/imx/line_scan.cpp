// Line scan: an image of many short readings of the same lines.
#include "camera/imx/imx_camera.h"

#include <algorithm>

namespace camera::imx {

namespace {

constexpr uint32_t kHighestMode = 6;
constexpr uint32_t kDefaultLines = 2;

}

bool CCameraSonyImx::MergeTriggers(bool otherwise) const
{
    return m_set.merge.mode == 0 ? otherwise : m_set.merge.mode > 1;
}

void CCameraSonyImx::DeviceFeatureLineScan(uint32_t command, const CommandBuffer& buffer)
{
    const Merge& merge = m_set.merge;
    const auto change = [&](void (CCameraSonyImx::*set)(uint32_t)) {
        const uint32_t value = buffer.In();
        Check(merge.mode != 0 ? kSuccess : kNotSupported);
        (this->*set)(value);
    };
    switch (command) {
    case VY_DEVICE_FEATURE_MERGE_DEFAULT:
    case VY_DEVICE_FEATURE_MERGE_POS_DEFAULT:
    case VY_DEVICE_FEATURE_SECOND_POS_DEFAULT:
        return buffer.Put(0);
    case VY_DEVICE_FEATURE_GET_MERGE:
        return buffer.Put(merge.mode);
    case VY_DEVICE_FEATURE_SET_MERGE:
        return SetMergeMode(buffer.In());

    case VY_DEVICE_FEATURE_MERGE_HEIGHT_DEFAULT:
        return buffer.Put(kDefaultLines);
    case VY_DEVICE_FEATURE_MERGE_HEIGHT_COUNT:
        return buffer.Put(static_cast<uint32_t>(GetMergeHeights().size()));
    case VY_DEVICE_FEATURE_MERGE_HEIGHTS: {
        const std::vector<uint32_t> heights = GetMergeHeights();
        Check(buffer.size == heights.size() * sizeof(uint32_t) ? kSuccess : kInvalidParameter);
        std::ranges::copy(heights, static_cast<uint32_t*>(buffer.data));
        return;
    }
    case VY_DEVICE_FEATURE_GET_MERGE_HEIGHT:
        return buffer.Put(merge.lines);
    case VY_DEVICE_FEATURE_SET_MERGE_HEIGHT:
        return change(&CCameraSonyImx::SetMergeLines);

    case VY_DEVICE_FEATURE_MERGE_POS_RANGE:
        return buffer.PutRecord(GetMergePositions());
    case VY_DEVICE_FEATURE_GET_MERGE_POS:
        return buffer.Put(merge.position);
    case VY_DEVICE_FEATURE_SET_MERGE_POS:
        return change(&CCameraSonyImx::SetMergePosition);

    case VY_DEVICE_FEATURE_SECOND_POS_RANGE:
        return buffer.PutRecord(GetSecondMergePositions());
    case VY_DEVICE_FEATURE_GET_SECOND_POS:
        return buffer.Put(merge.secondPosition);
    case VY_DEVICE_FEATURE_SET_SECOND_POS:
        if (!m_model.secondMergePosition)
            return Check(buffer.In() == 0 ? kSuccess : kNotSupported);
        return change(&CCameraSonyImx::SetSecondMergePosition);

    default:
        throw VYIErrorException(kNotSupported);
    }
}

void CCameraSonyImx::SetMergeMode(uint32_t mode)
{
    CheckRange(mode, 0, kHighestMode, 1);
    WhileInStandby([&] {
        Merge& merge = m_set.merge;
        const Area area = m_set.aoi;
        merge.mode = mode;
        if (mode == 0) {
            if (m_queue.HasCapabilities(0x800))
                Check(m_queue.ClearDeviceFeature800());
            if (m_queue.HasCapabilities(0x80000))
                Check(m_queue.ClearDeviceFeature80000());
            Check(CallBoardFeature(0, 0, 0, 0));
            m_set.maxHeight = m_model.height;
            const uint32_t end = std::min(area.y + area.height, m_set.maxHeight);
            SetArea(area.x, area.y, area.x + area.width - 1, end - 1);
            return;
        }
        const bool large = m_queue.IsBoardFamily60() || m_queue.IsBoardType8B8C();
        m_set.maxHeight = large ? 8000 : 4000;
        if (merge.lines > area.height)
            merge.lines = kDefaultLines;
        merge.count = area.height / merge.lines;
        SetTriggerFlag(mode != 1);
        SetArea(area);
        RunUpdateList(Change::LineScan);
    });
}

void CCameraSonyImx::SetMergePosition(uint32_t position)
{
    Merge& merge = m_set.merge;
    if (position == merge.position)
        return;
    const bool anyLine = !m_color && merge.lines == 2 && merge.secondPosition != 0;
    const bool valid = (position % 2 == 0 || anyLine) && position <= m_model.height - merge.lines;
    Check(valid ? kSuccess : kInvalidParameter);
    merge.position = position;
    if (merge.secondPosition != 0) {
        const uint32_t half = merge.lines / 2;
        merge.secondPosition =
            std::min(std::max(merge.secondPosition, position + half), m_model.height - half);
    }
    WhileInStandby([&] { RunUpdateList(Change::LineScan); });
}

void CCameraSonyImx::SetMergeLines(uint32_t lines)
{
    Merge& merge = m_set.merge;
    if (lines == merge.lines)
        return;
    const std::vector<uint32_t> heights = GetMergeHeights();
    Check(std::ranges::find(heights, lines) != heights.end() ? kSuccess : kInvalidParameter);
    merge.lines = lines;
    merge.count = m_set.aoi.height / lines;
    merge.position = std::min(merge.position, m_model.height - lines);
    if (merge.secondPosition != 0) {
        const uint32_t half = lines / 2;
        merge.secondPosition =
            std::min(std::max(merge.secondPosition, merge.position + half), m_model.height - half);
        if (lines % 4 != 0)
            merge.secondPosition = 0;
    }
    WhileInStandby([&] { RunUpdateList(Change::LineScan); });
}

void CCameraSonyImx::SetSecondMergePosition(uint32_t position)
{
    Merge& merge = m_set.merge;
    Check(merge.lines % 4 == 0 || (!m_color && merge.lines == 2) ? kSuccess : kNotSupported);
    if (position == merge.secondPosition)
        return;
    const uint32_t half = merge.lines / 2;
    const bool behindFirst = position >= merge.position + half && position <= m_model.height - half;
    Check(position == 0 || (position % 2 == 0 && behindFirst) ? kSuccess : kInvalidParameter);

    const uint32_t minimum = Ask(&CCamera::GetAoiHeightMin);
    merge.secondPosition = position;
    merge.position = merge.position / minimum * minimum;
    if (position != 0 && merge.lines <= minimum)
        merge.position += minimum - 1;
    WhileInStandby([&] { RunUpdateList(Change::LineScan); });
}

VY_RANGE CCameraSonyImx::GetMergePositions()
{
    const Merge& merge = m_set.merge;
    const uint32_t minimum = Ask(&CCamera::GetAoiHeightMin);
    if (!m_color && merge.lines <= minimum && merge.secondPosition != 0)
        return {minimum - merge.lines / 2, m_model.height - 3 * merge.lines / 2, 2};
    return {0, m_model.height - merge.lines, 2};
}

VY_RANGE CCameraSonyImx::GetSecondMergePositions()
{
    const auto& [mode, lines, position, secondPosition, count] = m_set.merge;
    const uint32_t minimum = Ask(&CCamera::GetAoiHeightMin);
    const bool divisible = lines % (2 * minimum) == 0 || (!m_color && lines == 2);
    if (!m_model.secondMergePosition || !divisible)
        return {0, 0, 0};
    const uint32_t first = minimum < lines ? lines / 2 + position : (position / minimum + 1) * minimum;
    const uint32_t last = m_model.height - std::max(minimum, lines / 2);
    return first <= last ? VY_RANGE{first, last, 2} : VY_RANGE{0, 0, 0};
}

std::vector<uint32_t> CCameraSonyImx::GetMergeHeights()
{
    std::vector<uint32_t> heights;
    const uint32_t minimum = Ask(&CCamera::GetAoiHeightMin);
    const uint32_t height = m_set.aoi.height;
    if (!m_color)
        heights.push_back(1);
    if (minimum > 2)
        heights.push_back(2);
    for (uint32_t lines = minimum; lines < m_model.height && lines <= height; lines += 2)
        if (height % lines == 0 && (m_set.merge.secondPosition == 0 || lines > minimum || lines == 2))
            heights.push_back(lines);
    return heights;
}

}
