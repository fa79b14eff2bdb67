// Which pixels make the frame, and in which format.
#include "drivers/zent_sdk/camera/camera.h"

#include <algorithm>

namespace zent_sim {
namespace {

// The feature names and steps of one direction, so that the same code serves width and height.
struct Direction
{
    const char *sensor, *binning, *decimation, *offset, *size, *reverse;
    int offsetStep, sizeStep, smallest;
};

// Lines are whole bytes in every format.
constexpr Direction kHorizontal{
    "SensorWidth", "BinningHorizontal", "DecimationHorizontal", "OffsetX", "Width", "ReverseX", 2, 8, 16};
constexpr Direction kVertical{
    "SensorHeight", "BinningVertical", "DecimationVertical", "OffsetY", "Height", "ReverseY", 2, 2, 2};

Axis AxisOf(const Features& f, const Direction& names)
{
    const auto of = [&](const char* name, int least) {
        // Clamped as 64 bits before the cast, so a huge value becomes 65535 instead of wrapping.
        // Sizes and factors are at least 1, offsets may be 0.
        return static_cast<int>(std::clamp<int64_t>(f.Int(name), least, UINT16_MAX));
    };
    const auto factor = [&](const char* name) { return std::min(of(name, 1), 16); };
    return {of(names.sensor, 1), factor(names.binning), factor(names.decimation),
            of(names.offset, 0), of(names.size, 1),     f.Int(names.reverse) != 0};
}

// For values from 0 up: 1214 with step 8 gives 1208. A negative value is rounded towards 0, so
// callers bring it into range before or after.
int RoundDown(int value, int step)
{
    return value - value % step;
}

// Offset and size leave room for each other.
void AddDirection(CameraState& camera, const Direction& names, const Direction& other, int sensorSize)
{
    // The lambdas below outlive this call. They refer to the camera's features and to the two
    // Directions, which therefore must be constants that last, never temporaries.
    Features& f = camera.features;
    f.Integer(names.sensor, sensorSize).ReadOnly();
    f.Integer(names.offset).Within([&](auto&) {
        const Axis axis = AxisOf(f, names);
        // With 1936 pixels after reduction and a width of 1280, the offset may go up to 656; an
        // area that is too large leaves just 0.
        return Limits(0, RoundDown(std::max(axis.Reduced() - axis.size, 0), names.offsetStep),
                      names.offsetStep);
    });
    f.Integer(names.size, RoundDown(sensorSize, names.sizeStep)).Locked().Within([&](auto&) {
        const Axis axis = AxisOf(f, names);
        const int room = RoundDown(axis.Reduced() - axis.offset, names.sizeStep);
        // The maximum must not fall below the minimum, even when the offset leaves less room than
        // the smallest size.
        return Limits(names.smallest, std::max(room, names.smallest), names.sizeStep);
    });
    f.Boolean(names.reverse);
    f.Integer(names.decimation, 1).Within(1, 8, 1).Locked();

    Feature& binning = f.Integer(names.binning, 1).OneOf({1, 2, 3, 4}).Locked();
    // Both directions get this link, so whichever binning is set, the other follows.
    if (camera.options.coupledBinning)
        binning.Then([&] { f.Set(other.binning, f.Get(names.binning)); });
}

// Brings an area back inside the sensor after binning, decimation or another change has shrunk the
// room. The size is kept if it can be and the offset gives way: with room for 968, offset 400 and
// size 600 become 368 and 600. A width of 1280 at offset 100 becomes 968 at offset 0.
void Fit(Features& f, const Direction& names)
{
    const Axis axis = AxisOf(f, names);
    if (axis.offset + axis.size <= axis.Reduced())
        return;
    const int size =
        std::clamp(RoundDown(axis.Reduced(), names.sizeStep), std::min(names.smallest, axis.size), axis.size);
    f.Set(names.size, size);
    f.Set(names.offset,
          std::min(axis.offset, RoundDown(std::max(axis.Reduced() - size, 0), names.offsetStep)));
}

std::string ColorFilterOf(const CameraState& camera)
{
    // The list can't be empty here, since the camera's constructor fills in the model's formats
    // when none are given.
    const std::string& first = camera.options.formats.front();
    if (!camera.HasColorSensor())
        return "None";
    // "BayerGB8" gives "BayerGB"; a colour camera whose first format isn't a Bayer one counts as
    // BayerRG.
    return first.starts_with("Bayer") ? first.substr(0, std::string_view("BayerRG").size()) : "BayerRG";
}

}

Axis HorizontalAxis(const Features& features)
{
    return AxisOf(features, kHorizontal);
}

Axis VerticalAxis(const Features& features)
{
    return AxisOf(features, kVertical);
}

void FitArea(Features& features)
{
    Fit(features, kHorizontal);
    Fit(features, kVertical);
}

void AddAreaFeatures(CameraState& camera)
{
    Features& f = camera.features;
    AddDirection(camera, kHorizontal, kVertical, camera.options.width);
    AddDirection(camera, kVertical, kHorizontal, camera.options.height);
    f.Integer("UsableOffsetX").ReadOnly();
    f.Integer("UsableOffsetY").ReadOnly();

    f.Float("SensorPixelHeight", 5.86).ReadOnly();
    f.Enumeration("SensorShutterMode", {"Global", "Rolling"}).ReadOnly();
    f.Enumeration("SensorOperationMode", {"Default", "Linescan"}).ReadOnly();
    f.Enumeration("PixelColorFilter", {"None", "BayerRG", "BayerGR", "BayerGB", "BayerBG"})
        .Computed([&camera](auto&) { return ColorFilterOf(camera); });

    // The entries get the ids of their formats as values, in place of what Enumeration gave them.
    for (Feature::Entry& entry : f.Enumeration("PixelFormat", camera.options.formats).Locked().entries)
        entry.value = FormatNamed(entry.symbol).id;
    // Whole lines are counted: 1216 lines of 1936 bytes make 2354176.
    f.Integer("PayloadSize").Computed([&f](auto&) {
        const size_t line = FormatNamed(f.Text("PixelFormat")).LineBytes(HorizontalAxis(f).size);
        return static_cast<int64_t>(line * VerticalAxis(f).size);
    });
}

}
