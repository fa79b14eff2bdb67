// Merging: the sensor reads a band of a few rows again and again, and the board stacks them to an image. The
// band may be split in two halves at different places.
#include "camera/cmosis/cmv_camera.h"

#include "link/control.h"

#include <algorithm>

namespace camera::cmosis {

namespace {

void KeepSecondBehindFirst(LineScan& merge, uint32_t sensorHeight)
{
    const uint32_t half = merge.lines / 2;
    if (merge.IsSplit())
        merge.secondPosition = std::clamp(merge.secondPosition, merge.position + half, sensorHeight - half);
}

}

void CCameraCmosisCmv::MergeFeature(uint32_t command, const CommandBuffer& buffer)
{
    const uint32_t height = m_model.height;
    LineScan merge = m_set.merge;
    const auto newValue = [&] {
        const uint32_t value = buffer.In();
        Require(merge.IsOn(), kNotSupported);
        return value;
    };
    switch (command) {
    case VY_DEVICE_FEATURE_MERGE_DEFAULT:
    case VY_DEVICE_FEATURE_MERGE_POS_DEFAULT:
    case VY_DEVICE_FEATURE_SECOND_POS_DEFAULT:
        return buffer.Put(0);
    case VY_DEVICE_FEATURE_GET_MERGE:
        return buffer.Put(merge.mode);
    case VY_DEVICE_FEATURE_SET_MERGE:
        buffer.Expect();
        return Change([&] { SetMergeMode(buffer.In()); });

    case VY_DEVICE_FEATURE_MERGE_POS_RANGE:
        return buffer.PutRecord(VY_RANGE{0, height - merge.lines, MergeStep()});
    case VY_DEVICE_FEATURE_GET_MERGE_POS:
        return buffer.Put(merge.position);
    case VY_DEVICE_FEATURE_SET_MERGE_POS:
        merge.position = newValue();
        CheckRange(merge.position, 0, height - merge.lines, MergeStep());
        return ChangeBands(merge);

    case VY_DEVICE_FEATURE_MERGE_HEIGHT_DEFAULT:
        return buffer.Put(MergeStep());
    case VY_DEVICE_FEATURE_MERGE_HEIGHT_COUNT:
        return buffer.Put(BuildMergeHeightList().size());
    case VY_DEVICE_FEATURE_MERGE_HEIGHTS: {
        const std::vector<uint32_t> heights = BuildMergeHeightList();
        buffer.Check(heights.size() * sizeof(uint32_t));
        std::memcpy(buffer.data, heights.data(), buffer.size);
        return;
    }
    case VY_DEVICE_FEATURE_GET_MERGE_HEIGHT:
        return buffer.Put(merge.lines);
    case VY_DEVICE_FEATURE_SET_MERGE_HEIGHT:
        merge.lines = newValue();
        Require(std::ranges::count(BuildMergeHeightList(), merge.lines) != 0);
        merge.position = std::min(merge.position, height - merge.lines);
        if (!CanSplit(merge.lines))
            merge.secondPosition = 0;
        return ChangeBands(merge);

    case VY_DEVICE_FEATURE_SECOND_POS_RANGE:
        return buffer.PutRecord(SecondPositions());
    case VY_DEVICE_FEATURE_GET_SECOND_POS:
        return buffer.Put(merge.secondPosition);
    case VY_DEVICE_FEATURE_SET_SECOND_POS: {
        merge.secondPosition = newValue();
        Require(CanSplit(merge.lines), kNotSupported);
        const VY_RANGE range = SecondPositions();
        if (merge.IsSplit())
            CheckRange(merge.secondPosition, range.min, range.max, range.inc);
        return ChangeBands(merge);
    }
    default:
        throw VYIErrorException(kNotSupported);
    }
}

std::vector<uint32_t> CCameraCmosisCmv::BuildMergeHeightList() const
{
    return HeightsOfBand(MergeStep(), m_set.area.height(), m_model.height);
}

VY_RANGE CCameraCmosisCmv::SecondPositions() const
{
    const LineScan& merge = m_set.merge;
    const uint32_t half = merge.lines / 2;
    return CanSplit(merge.lines) ? VY_RANGE{merge.position + half, m_model.height - half, MergeStep()}
                                 : VY_RANGE{};
}

void CCameraCmosisCmv::ChangeBands(const LineScan& bands)
{
    Change([&] {
        const CaptureHold hold(m_queue);
        Check(hold.Result());
        ChangeGeometry([&] {
            m_set.merge = bands;
            KeepSecondBehindFirst(m_set.merge, m_model.height);
        });
    });
}

// An image may be higher than the sensor only while merging.
void CCameraCmosisCmv::SetMergeMode(uint32_t mode)
{
    Require(mode <= LineScan::kHighestMode);
    ChangeGeometry([&] {
        Rect& area = m_set.area;
        m_set.merge.mode = mode;
        if (area.y1 >= Rows())
            area = {area.x0, 0, area.x1, Rows() - 1};
        if (area.height() % m_set.merge.lines != 0)
            m_set.merge.lines = MergeStep();
    });
    if (IsMerging()) {
        m_set.exposure = Exposures().max;
        ProgramTiming();
    }
}

}
