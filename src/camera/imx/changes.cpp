// One setting seldom changes alone: a new area moves the range of the frame rate, that the range of the
// exposure, and all of it ends in the registers that are written last.
#include "camera/imx/imx_camera.h"

#include <algorithm>

namespace camera::imx {

void CCameraSonyImx::UpdateCaptureFlags()
{
    ChangeConfigExtraWord(kLevelTriggerBit, m_set.levelTrigger);
    ChangeConfigExtraWord(kBlackReferenceBit, m_set.blackReference);
}

void CCameraSonyImx::UpdateTestPattern()
{
    const bool scales = m_set.testImage == TestImage::Grey || m_set.testImage == TestImage::GreyPair ||
                        m_set.testImage == TestImage::GreyPattern;
    if (scales && m_set.testPattern.bitMode != m_set.bitMode)
        for (uint32_t* value : {&m_set.testPattern.value1, &m_set.testPattern.value2})
            *value = m_set.bitMode == 2 ? *value >> 2 : *value * 4 + (*value & 3);
    SetSensorTestPattern(m_set.testPattern);
}

void CCameraSonyImx::UpdateAoiWindows()
{
    const LineScan& merge = m_set.merge;
    const Area& aoi = m_set.aoi;
    if (merge.mode == 0) {
        SetAoiWindow(aoi);
        SetSensorAoiWindow({}, 1, false);
    } else {
        const uint32_t lines = aoi.height / ReadingsPerImage() / (merge.secondPosition ? 2 : 1);
        const uint32_t minimum = Ask(&CCamera::GetAoiHeightMin);
        if (lines >= minimum)
            ClearFpgaCrop();
        else if (merge.secondPosition)
            SetFpgaCrop(0, aoi.width, minimum - 1, 2 * lines);
        else
            SetFpgaCrop(0, aoi.width, 0, lines);
        const uint32_t read = std::max(lines, minimum);
        SetSensorAoiWindow({aoi.x, merge.position, aoi.width, read}, 0, true);
        SetSensorAoiWindow({0, merge.secondPosition, 0, read}, 1, merge.secondPosition != 0);
    }
    for (uint32_t index = 2; index < GetWindowCount(); ++index)
        SetSensorAoiWindow({}, index, false);
}

void CCameraSonyImx::UpdateLineScanConfig()
{
    if (m_set.merge.IsOn())
        Check(SetUpBoardForLineScan(*this, m_set.merge.mode, ReadingsPerImage()));
}

void CCameraSonyImx::UpdateBlackLevel()
{
    // An offset would falsify the test image.
    SetBlackLevelRegister(m_set.testImageActive ? 0 : m_set.blackLevel);
}

void CCameraSonyImx::FlushShadowRegisters()
{
    if (m_pending != m_written)
        WriteShadowRegisters();
}

}
