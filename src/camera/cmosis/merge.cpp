// Merging: the sensor reads a band of a few rows again and again, and the board stacks them to an image. The
// band may be split in two halves at different places.
#include "camera/cmosis/cmv_camera.h"

#include "link/control.h"

#include <algorithm>

namespace camera::cmosis {

namespace {

// The second half begins at the earliest where the first ends, and at the latest half a band
// before the sensor's end. With 8 lines at position 100 of 1088 rows it is kept within 104 to
// 1084. The clamp needs the whole band to fit on the sensor from its position, which the checks in
// MergeFeature see to.
void KeepSecondBehindFirst(LineScan& merge, uint32_t sensorHeight)
{
    const uint32_t half = merge.lines / 2;
    if (merge.IsSplit())
        merge.secondPosition = std::clamp(merge.secondPosition, merge.position + half, sensorHeight - half);
}

}

void CCameraCmosisCmv::MergeFeature(uint32_t command, const CommandBuffer& buffer)
{
    const uint32_t height = m_model.height, step = MergeStep();
    // A copy takes the new value, so a request that fails a check leaves m_set as it was. The
    // limits below come from the band in force before the change.
    LineScan merge = m_set.merge;
    const uint32_t half = merge.lines / 2;
    const LineScanLimits limits{
        .defaultHeight = step,
        .heights = HeightsOfBand(step, m_set.area.height(), height),
        .positions = {0, height - merge.lines, step},
        .secondPositions =
            CanSplit(merge.lines) ? VY_RANGE{merge.position + half, height - half, step} : VY_RANGE{},
    };
    if (merge.Answer(command, buffer, limits))
        return;
    switch (command) {
    case VY_DEVICE_FEATURE_SET_MERGE:
        buffer.Expect();
        return Change([&] { SetMergeMode(buffer.In()); });
    case VY_DEVICE_FEATURE_SET_MERGE_POS:
        merge.position = merge.NewValue(buffer);
        CheckRange(merge.position, limits.positions.min, limits.positions.max, step);
        return ChangeBands(merge);
    case VY_DEVICE_FEATURE_SET_MERGE_HEIGHT:
        merge.lines = merge.NewValue(buffer);
        Require(std::ranges::count(limits.heights, merge.lines) != 0);
        // A higher band near the end moves up to fit: position 1080 with 16 lines on 1088 rows
        // becomes 1072.
        merge.position = std::min(merge.position, height - merge.lines);
        if (!CanSplit(merge.lines))
            merge.secondPosition = 0;
        return ChangeBands(merge);
    case VY_DEVICE_FEATURE_SET_SECOND_POS:
        merge.secondPosition = merge.NewValue(buffer);
        Require(CanSplit(merge.lines), kNotSupported);
        // A value that leaves the band in one piece has no range to keep.
        if (merge.IsSplit())
            CheckRange(merge.secondPosition, limits.secondPositions.min, limits.secondPositions.max, step);
        return ChangeBands(merge);
    default:
        throw VYIErrorException(kNotSupported);
    }
}

void CCameraCmosisCmv::ChangeBands(const LineScan& bands)
{
    Change([&] {
        // The hold lasts until ChangeGeometry is done, and its result is checked before m_set is
        // touched.
        const CaptureHold hold(m_link);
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
        // The mode goes in before Rows() is asked, as the highest possible image depends on it.
        m_set.merge.mode = mode;
        if (area.y1 >= Rows())
            area = {area.x0, 0, area.x1, Rows() - 1};
        // The image must consist of whole bands, so a band height that doesn't divide it falls
        // back to MergeStep().
        if (area.height() % m_set.merge.lines != 0)
            m_set.merge.lines = MergeStep();
    });
    if (IsMerging()) {
        m_set.exposure = Exposures().max;
        ProgramTiming();
    }
}

}
