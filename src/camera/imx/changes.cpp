// One setting seldom changes alone: a new area moves the range of the frame rate, that the range of the
// exposure, and all of it ends in the registers that are written last.
#include "camera/imx/imx_camera.h"

namespace camera::imx {

void CCameraSonyImx::UpdateCaptureFlags()
{
    ChangeCaptureWord(kLevelTriggerBit, m_set.levelTrigger);
    ChangeCaptureWord(kBlackReferenceBit, m_set.blackReference);
}

void CCameraSonyImx::UpdateAoiWindows()
{
    if (m_set.severalAreas)
        return ProgramSeveralAreas();
    if (m_set.merge.IsOn())
        ProgramMergeWindows();
    else {
        SetAoiWindow(InWholeSteps(m_set.aoi));
        SetSensorAoiWindow({}, 1, false);
    }
    for (uint32_t index = 2; index < m_wiring.windows; ++index)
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
    SetBlackLevelRegister(m_set.testPattern.pattern != Pattern::None ? 0 : m_set.blackLevel);
}

void CCameraSonyImx::UpdateTiming()
{
    UpdateFrameRate();
    UpdateExposure();
    UpdateGains();
    FlushShadowRegisters();
}

void CCameraSonyImx::FlushShadowRegisters()
{
    m_pending.timerStart = GetTimerStart(IsTriggeredByInput());
    if (m_pending != m_written)
        WriteShadowRegisters();
}

// The values go out in one request, which the camera holds back until the next frame begins. Where no frame
// will come by itself it has to pass them on at once.
void CCameraSonyImx::WriteShadowRegisters()
{
    constexpr uint8_t kWithNextFrame = 1, kAtOnce = 2;
    const bool live = m_link.IsRunningOrThrow();
    const bool byInput = IsTriggeredByInput();

    const auto send = [&] {
        const bool atOnce = m_inStandby || (m_set.triggered && !byInput && !live);
        Check(m_registers.BeginBatch());
        const int result = Guarded([&] { SendFrameRegisters(); });
        const int flushed = m_registers.FlushBatch(atOnce ? kAtOnce : kWithNextFrame);
        Check(result != kSuccess ? result : flushed);

        if (m_debug & Debug::FrameLengthToSensor && m_wiring.frameLength != 0) {
            WriteWord(m_wiring.frameLength, m_pending.frameLines);
            Write(m_wiring.frameLength + 2, m_pending.frameLines >> 16);
        }
        m_written = m_pending;
        AfterFrameRegisters(live, byInput);
    };
    if (!live && byInput)
        WhileInStandby(send);
    else
        send();
}

}
