// When frames are taken. Times are microseconds.
#include "drivers/zent_sdk/camera/camera.h"

namespace zent_sim {
namespace {

constexpr double kLineTime = 5;
constexpr int kBlankLines = 34; // with them, 1216 lines come 160 times a second

double HighestFrameRate(const Features& f)
{
    // Only the height counts, not the width: 608 lines take 5 * (608 + 34) = 3210 microseconds,
    // which allows about 311 frames a second.
    return 1e6 / (kLineTime * (VerticalAxis(f).size + kBlankLines));
}

}

// Runs after changes of features, because more lines lower the limit: a rate of 200 falls to 160
// at 1216 lines. It only ever lowers the rate; fewer lines later don't bring the old one back.
void FitFrameRate(Features& f)
{
    const auto highest = static_cast<double>(f.LimitsOf(f["AcquisitionFrameRate"]).maximum);
    if (f.Real("AcquisitionFrameRate") > highest)
        f.Set("AcquisitionFrameRate", highest);
}

void AddAcquisitionFeatures(CameraState& camera)
{
    Features& f = camera.features;
    f.Float("DeviceClockFrequency", 74'250'000).ReadOnly();
    // The limit is a function, not a number, because it moves with the height of the area.
    f.Float("AcquisitionFrameRate", 25).Within([&f](auto&) { return Limits{0.5, HighestFrameRate(f)}; });
    f.Enumeration("ExposureMode", {"Timed", "TriggerControlled"}).ReadOnly().Kept(Keeping::Setting);
    f.Float("ExposureTime", 10'000).Within(20, 1'000'000, kLineTime).WritableIf([&f](auto&) {
        return f.Text("ExposureAuto") == "Off";
    });

    f.Enumeration("AcquisitionMode", {"Continuous", "SingleFrame"}).Kept(Keeping::Transient);
    f.Command("AcquisitionStart", [&camera] { camera.StartAcquisition(); }).TakesTime();
    f.Command("AcquisitionStop", [&camera] { camera.StopAcquisition(); }).TakesTime();
    // Closing the camera sets this back to 0.
    f.Integer("TLParamsLocked").Within(0, 1, 1).Kept(Keeping::Transient);
    f.Integer("TransferQueueMaxBlockCount", 16).ReadOnly();
    f.Integer("TransferQueueCurrentBlockCount").ReadOnly();

    // Chunks tell of the buffer that was last given to NodeMap_UpdateChunkNodes.
    f.Boolean("ChunkModeActive").Locked().Kept(Keeping::Permanent);
    f.Integer("ChunkTimestamp").ReadOnly();
    // Both offsets are taken from the features when they are asked for, not stored with a frame.
    f.Integer("ChunkUsableOffsetX").Computed([&f](auto&) { return f.Get("UsableOffsetX"); });
    f.Integer("ChunkUsableOffsetY").Computed([&f](auto&) { return f.Get("UsableOffsetY"); });
}

}
