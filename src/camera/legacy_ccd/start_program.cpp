/*
 * Plays tables of steps into the front end, where a value is set in the register image before it
 * is sent. One flag runs through all steps of a call and drops at the first lost message.
 * StartProgram::Run first fills in the timing values, then plays its pieces as one sequence.
 */
#include "camera/legacy_ccd/start_program.h"

namespace legacy_ccd {
namespace {

uint16_t ValueOf(const Step& step, const CAD9895& frontEnd, const StartOptions& options)
{
    switch (step.value) {
    case Step::kVdLines:
        return options.vdLines;
    case Step::kSubLines:
        return options.subLines;
    case Step::kGateLine:
        // Read when the step runs, so a step that sets SGACTLINE has to come earlier.
        return frontEnd.Get12("SGACTLINE");
    default:
        return step.value;
    }
}

void RunStep(CAD9895& frontEnd, const Step& step, const StartOptions& options, bool* arrived)
{
    if (step.action == Step::SendSync) {
        frontEnd.SetSync(static_cast<uint8_t>(step.value));
        return;
    }
    // For SendCells the value is a count of cells and mustn't land in the register.
    if (step.action != Step::SendCells)
        frontEnd.Set(step.reg, ValueOf(step, frontEnd, options));
    // After a loss the image is still completed; sync messages, handled above, still go out too.
    if (step.action == Step::SetOnly || (options.stopsAtLoss && !*arrived))
        return;
    if (!(step.action == Step::Write ? frontEnd.Write(step.reg)
                                     : frontEnd.SendCellRange(step.reg, step.value)))
        *arrived = false;
}

}

bool RunSteps(CAD9895& frontEnd, std::span<const Step> steps, const StartOptions& options)
{
    bool arrived = true;
    for (const Step& step : steps)
        RunStep(frontEnd, step, options, &arrived);
    return arrived;
}

bool StartProgram::Run(CAD9895& frontEnd, const StartOptions& options) const
{
    TimingValues& timing = frontEnd.timing;
    timing.hdOffsetting = true;
    timing.vdOffset = vdOffset;
    timing.hdOffsetLeft = hdOffsetLeft;
    timing.hdOffsetRight = hdOffsetRight;
    timing.hdLength = hdLength;
    timing.subEnd = subEnd;
    timing.sgStart = sgStart;
    timing.SetVdLen(options.vdLines);

    bool arrived = true;
    for (const std::span<const Step> piece : pieces)
        for (const Step& step : piece)
            RunStep(frontEnd, step, options, &arrived);
    return arrived;
}

}
