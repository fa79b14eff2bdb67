// Tone curves, edge enhancement, sharpness and histograms.
#include "api/active_image.h"
#include "api/command.h"
#include "api/frame.h"
#include "device/automatic/measure.h"
#include "device/automatic/pixel_statistics.h"
#include "device/board.h"
#include "device/capture/engine.h"
#include "device/conversion/engine.h"
#include "device/conversion/lut.h"
#include "device/device.h"
#include "device/sensor/sensor_base.h"
#include "img/color_mode_groups.h"
#include "pictures/image_memory.h"
#include "platform/system.h"
#include "renderer/converters.h"
#include "renderer/edge_enhancement.h"
#include "renderer/edge_levels.h"

#include <vyra/vyra.h>

#include <algorithm>
#include <cmath>
#include <filesystem>
#include <iterator>

namespace {

// The name arrives as the untyped parameter of vy_LUT and is read as a wide string up to its
// terminating zero; the size passed with it isn't used. Null is refused here.
std::filesystem::path FileName(const void* name)
{
    Require(name);
    return platform::ToPath(static_cast<const wchar_t*>(name));
}

// ---- Tone curves

int SetLutMode(CLut& lut, uint32_t mode)
{
    // Refused before the curve is touched, so a wrong mode leaves the present one in force.
    Require(mode <= 2 || mode == CLut::kCameraLutMode);
    lut.SetMode(mode); // the state tells where the curve acts now
    return kSuccess;
}

int SwitchLut(CLut& lut, bool on)
{
    // Does nothing if the curve already is in the wanted state, so repeated calls don't set it
    // anew.
    if (on != (lut.IsEnabled() == 1))
        lut.SetEnabled(on); // the state tells whether it acts
    return kSuccess;
}

// The buffer's size tells which record it holds. A full VY_LUT_PRESET is accepted too, so the
// result of VY_LUT_MAKE_PRESET can be passed back as it is; its preset number is then ignored.
int SetLut(CLut& lut, const CommandBuffer& parameter)
{
    const LutDefinition definition =
        parameter.size == sizeof(VY_LUT_PRESET) ? parameter.In<VY_LUT_PRESET>().lut : parameter.In<VY_LUT>();
    return lut.SetUserLut(&definition);
}

// The same record carries the preset's number in and the finished curve out. It only builds the
// curve, without making it the camera's, and a failed build leaves the caller's buffer unchanged.
int MakePreset(const CommandBuffer& parameter)
{
    auto preset = parameter.In<VY_LUT_PRESET>();
    const int code = BuildPresetLut(int32_t(preset.preset), &preset.lut);
    return code == kSuccess ? parameter.Out<VY_LUT_PRESET>([&] { return preset; }) : code;
}

// Uses the three curve pointers of vy_GetCameraLUT for single flags. Red is 1 if the camera has a
// table at all; green and blue are both 1 if there is one for each colour, otherwise 0. Without a
// table nothing is written.
int AskCameraLutLayout(const CLut& lut, double* red, double* green, double* blue)
{
    const HardwareLutKind kind = lut.GetHardwareKind();
    if (kind == HardwareLutKind::None)
        return kFailure;
    *red = 1;
    *green = *blue = HasTableForEachColor(kind);
    return kSuccess;
}

// ---- Sharpness

struct MeasuredImage
{
    ImageMemoryDescriptor memory;
    uint32_t colorMode;
    bool fromStart; // its first pixel is the memory's, wherever the area lies
};

// An image memory that holds all of the sensor's area, in the camera's colour mode or that of the display.
MeasuredImage FindImage(CDevice& device, const void* address)
{
    // A null address stands for the active image, which is what the short record of
    // MeasureSharpness leads to.
    const auto memory =
        address ? device.memory.FindByAddress(address) : device.memory.GetElement(ActiveImage(device));
    if (!memory)
        throw VYIErrorException(kFailure);
    // Describes the conversion that the present settings would use, to learn how pixels lie in the
    // memory: their size and whether the image fills it from the start.
    renderer::ConversionRequest conversion;
    conversion.sourceClass = renderer::SourceClass(device.link.GetSensorInfo().colour);
    conversion.sourcePixelType = device.link.GetPixelTypeIndex();
    const uint32_t colorMode = device.link.colorMode;
    const bool isDisplay = memory->GetMemoryId() == CMemory::kDisplayMemoryId;
    // The display memory may have another colour mode than the camera's, so its own is used for
    // the pixel size and later for the measurement.
    conversion.targetColorMode =
        isDisplay ? img::StoredLike(device.capture.DisplayColorMode(colorMode)) : colorMode;
    const MeasuredImage image{memory->GetDescriptor(), conversion.targetColorMode,
                              FillsTargetFromStart(conversion)};
    const Rect area = device.sensor.geometry.image;
    // The area's position counts only if the image is stored at its absolute place. With x0 = 100
    // and a width of 640, such a memory must be at least 740 pixels wide; in the other cases left
    // is 0 and 640 are enough.
    const uint32_t left = device.conversion.aoiXAbsolute && !image.fromStart ? area.x0 : 0;
    const uint32_t top = device.conversion.aoiYAbsolute && !image.fromStart ? area.y0 : 0;
    // A memory made for another pixel size is refused, for example 4 bytes where the mode now
    // gives 3. Otherwise the measurement would step through the rows with the wrong stride.
    Require(uint32_t(BytesPerTargetPixel(conversion)) == image.memory.BytesPerPixel());
    Require(uint32_t(image.memory.width) >= left + area.width() &&
            uint32_t(image.memory.height) >= top + area.height());
    return image;
}

// Serves two records told apart by size. The long one can name an image memory and gets the value
// as a float; the short one always means the active image and gets a whole number.
int MeasureSharpness(CDevice& device, CMeasure& measure, const CommandBuffer& parameter)
{
    const bool isLong = parameter.size == sizeof(VY_MEASURE_IMAGE);
    // Zeroed so that record.memory is null for the short record, which makes FindImage take the
    // active image.
    VY_MEASURE_IMAGE record{};
    if (isLong)
        record = parameter.In<VY_MEASURE_IMAGE>();
    else
        record.area = parameter.In<VY_MEASURE>().area;

    const MeasuredImage image = FindImage(device, record.memory);
    // The measurement works on the buffer set here, so this must come before MeasureSharpness.
    measure.SetImageBuffer(image.memory.address, image.memory.pitch);
    const MeasureResult result = measure.MeasureSharpness(record.area, image.colorMode, image.fromStart,
                                                          GetLibrary().IsOpenMPEnabled());
    Check(result.code);
    // Asks for the rectangle that belongs to the area, so the caller learns where the value was
    // measured.
    Check(measure.GetRegion(record.area, &record.rect));
    record.value = float(result.value);
    if (isLong)
        return parameter.Out<VY_MEASURE_IMAGE>([&] { return record; });
    return parameter.Out<VY_MEASURE>([&] {
        // The fraction is cut off here: a value of 12.7 is returned as 12.
        return VY_MEASURE{record.area, uint32_t(std::floor(record.value)), record.rect};
    });
}

// Takes the same two records as the measurement but uses only area and rect, so a memory address
// in the long one has no effect.
int SetMeasuredArea(CMeasure& measure, const CommandBuffer& parameter)
{
    if (parameter.size == sizeof(VY_MEASURE_IMAGE)) {
        const auto record = parameter.In<VY_MEASURE_IMAGE>();
        return measure.SetRegion(record.area, record.rect);
    }
    const auto record = parameter.In<VY_MEASURE>();
    return measure.SetRegion(record.area, record.rect);
}

// ---- Histograms

int32_t BitsForHistogram(uint32_t colorMode)
{
    // Only the low seven bits choose the format; modes that differ in higher bits alone get the
    // same answer.
    const uint32_t baseMode = colorMode & 0x7F;
    const bool isRaw = camera::IsSensorRawMode(baseMode);
    switch (img::SamplesOf(baseMode)) {
        using enum img::Samples;
    case Byte:
        return 8;
    case Word10:
    case Word12:
    case Word16:
        // Word formats pass only if they aren't raw sensor data; a raw one breaks out to the throw
        // at the end.
        if (!isRaw)
            return int32_t(img::SourceBits(baseMode));
        break;
    case Bits555:
    case Bits565:
        return 16;
    case ThreeBytes:
        return 24;
    // Three samples of 10 bits make 30, but the pixel takes up 32.
    case FourBytes:
    case Bits101010:
        return 32;
    // Each of the three samples lies in a 16-bit word, whether 10 or 12 of its bits are used.
    case ThreeWords10:
    case ThreeWords12:
        return 48;
    case None:
    case Uyvy:
    case FourWords12:
    case Bits232:
    case Planes: // counts as three bytes
        break;
    }
    throw VYIErrorException(kInvalidColorFormat);
}

}

int32_t vy_LUT(uint32_t camera, uint32_t command, void* parameter, uint32_t size)
{
    return Call("vy_LUT", camera, [&](CDevice& device) -> Answer {
        CLut& lut = *device.sensor.GetLut();
        const CommandBuffer buffer{parameter, size};
        switch (command) {
        case VY_LUT_SET_ON:
            return SwitchLut(lut, buffer.In<uint32_t>() == 1);
        case VY_LUT_SET_MODE:
            return SetLutMode(lut, buffer.In<uint32_t>());
        // Mind the crossed names: this command returns GetState, while VY_LUT_GET_STATE returns
        // GetSupportInfo.
        case VY_LUT_GET_INFO:
            return buffer.Out<VY_LUT_INFO>([&] { return lut.GetState(); });
        case VY_LUT_GET_STATE:
            return buffer.Out<VY_LUT_STATE>([&] { return lut.GetSupportInfo(); });
        case VY_LUT_SET:
            return SetLut(lut, buffer);
        case VY_LUT_GET:
            return buffer.Out<VY_LUT>([&] { return lut.GetUserLut(); });
        case VY_LUT_GET_WITH_GAMMA:
            return buffer.Out<VY_LUT>([&] { return lut.GetCombinedLut(); });
        case VY_LUT_MAKE_PRESET:
            return MakePreset(buffer);
        case VY_LUT_LOAD:
            return lut.LoadCameraLutFile(FileName(parameter));
        case VY_LUT_SAVE:
            return lut.SaveCameraLutFile(FileName(parameter));
        default:
            return kInvalidParameter;
        }
    });
}

int32_t vy_SetCameraLUT(uint32_t camera, uint32_t mode, uint32_t entries, double* red, double* green,
                        double* blue)
{
    return Call("vy_SetCameraLUT", camera, [&](CDevice& device) -> Answer {
        CLut& lut = *device.sensor.GetLut();
        // Checked before any change, so a camera without a table, or a number of entries other
        // than 64, leaves the library's curve and its mode alone.
        if (entries != 64 || lut.GetHardwareKind() == HardwareLutKind::None)
            return kNotSupported; // the library's curve goes on
        lut.EnterCameraLutMode();
        // Both flags are set on each call, so leaving out VY_CAMERA_LUT_ON switches the table off
        // even if the call was meant only to load a curve.
        lut.SetPerColorCameraLut((mode & VY_CAMERA_LUT_PER_COLOR) != 0);
        lut.SetEnabled((mode & VY_CAMERA_LUT_ON) != 0);
        // The three pointers are used only with VY_CAMERA_LUT_SET; a call that just switches may
        // pass null.
        if (mode & VY_CAMERA_LUT_SET)
            Check(device.sensor.SetCameraLut(mode, entries, red, green, blue));
        return lut.Apply() == kSuccess ? kSuccess : kFailure;
    });
}

int32_t vy_GetCameraLUT(uint32_t camera, uint32_t mode, uint32_t entries, double* red, double* green,
                        double* blue)
{
    return Call("vy_GetCameraLUT", camera, [&](CDevice& device) -> Answer {
        const CLut& lut = *device.sensor.GetLut();
        // Required for the layout question as well, since AskCameraLutLayout writes through all
        // three.
        Require(red && green && blue);
        if (mode == VY_CAMERA_LUT_LAYOUT)
            return AskCameraLutLayout(lut, red, green, blue);
        if (!(mode & (VY_CAMERA_LUT_GET | VY_CAMERA_LUT_GET_WITH_GAMMA)))
            return kFailure;
        if (lut.GetHardwareKind() == HardwareLutKind::None)
            return kNotSupported;
        // If both bits are set, the curve with gamma wins.
        const uint32_t curve =
            mode & VY_CAMERA_LUT_GET_WITH_GAMMA ? VY_CAMERA_LUT_GET_WITH_GAMMA : VY_CAMERA_LUT_GET;
        lut.GetLutTables(curve, entries, red, green, blue); // other numbers of entries write nothing
        return kSuccess;
    });
}

int32_t vy_EdgeEnhancement(uint32_t camera, uint32_t command, void* parameter, uint32_t size)
{
    return Call("vy_EdgeEnhancement", camera, [&](CDevice& device) -> Answer {
        constexpr uint32_t kHighestLevel = 9;
        CEdgeEnhancement& enhancement = device.conversion.EdgeEnhancement();
        const CommandBuffer buffer{parameter, size};
        switch (command) {
        case VY_EDGE_ENHANCEMENT_RANGE:
            return buffer.Out<VY_RANGE>([] { return VY_RANGE{0, kHighestLevel, 1}; });
        case VY_EDGE_ENHANCEMENT_DEFAULT:
            return buffer.Out<uint32_t>([] { return 0; });
        case VY_EDGE_ENHANCEMENT_GET:
            // The engine keeps a factor, not a level, so the level is worked out from it on each
            // query.
            return buffer.Out<uint32_t>([&] { return EdgeLevelOfFactor(enhancement.GetFactor()); });
        case VY_EDGE_ENHANCEMENT_SET: {
            // Only the low byte counts: 0x105 is taken as level 5, while 0x0A is 10 and is
            // refused.
            const uint32_t level = buffer.In<uint32_t>() & 0xFF;
            Require(level <= kHighestLevel);
            return int32_t(enhancement.SetFactor(EdgeFactorOfLevel(level)));
        }
        default:
            return kNotSupported;
        }
    });
}

int32_t vy_SetEdgeEnhancement(uint32_t camera, int32_t mode)
{
    return Call("vy_SetEdgeEnhancement", camera, [&](CDevice& device) -> Answer {
        if (mode == VY_GET_EDGE_ENHANCEMENT)
            return Value(int32_t(device.GetEdgeEnhancement()));
        // Tested while still signed, so a negative mode is refused before the cast could turn it
        // into a huge number. These modes 0 to 2 are separate from the levels 0 to 9 of
        // vy_EdgeEnhancement.
        Require(mode >= 0 && mode <= 2);
        return int32_t(device.SetEdgeEnhancement(uint32_t(mode)));
    });
}

int32_t vy_Measure(uint32_t camera, uint32_t command, void* parameter, uint32_t size)
{
    return Call("vy_Measure", camera, [&](CDevice& device) -> Answer {
        CMeasure& measure = device.controls.GetMeasure();
        const Rect area = device.sensor.geometry.image;
        // Done before every command, so that setting areas and measuring both work with the
        // present image area, even after it was moved or resized. The corners are turned into
        // position and size.
        measure.SelectImage(
            {int32_t(area.x0), int32_t(area.y0), int32_t(area.width()), int32_t(area.height())},
            device.conversion.aoiXAbsolute, device.conversion.aoiYAbsolute);
        const CommandBuffer buffer{parameter, size};
        switch (command) {
        case VY_MEASURE_SET_AREA:
            return SetMeasuredArea(measure, buffer);
        case VY_MEASURE_SHARPNESS:
            return MeasureSharpness(device, measure, buffer);
        case VY_MEASURE_SET_AREAS:
            return measure.SetDefaultRegions(buffer.In<uint32_t>());
        case VY_MEASURE_SET_ALGORITHM:
            return measure.SetAlgorithm(buffer.In<uint32_t>());
        default:
            return kNotSupported;
        }
    });
}

int32_t vy_GetImageHistogram(uint32_t camera, int32_t id, int32_t mode, uint32_t* histogram)
{
    return Call("vy_GetImageHistogram", camera, [&](CDevice& device) -> Answer {
        // The histogram comes without a size, so the caller must provide room for all counters
        // that the mode needs; only null can be caught.
        Require(histogram && id != 0);
        // Not used again by name: it holds on to the memory until the histogram is finished.
        const auto keep = device.memory.GetElement(uint32_t(id));
        ImageMemoryDescriptor image;
        Check(device.memory.GetDescriptor(uint32_t(id), image));
        // The pixels are read as mode says, so the memory must have the same pixel size. A 24-bit
        // mode on an 8-bit memory would run far beyond each row.
        Require(BitsForHistogram(uint32_t(mode)) == image.bitsPerPixel);
        ComputeImageHistogram(image, uint32_t(mode), histogram, GetLibrary().IsOpenMPEnabled());
        return kSuccess;
    });
}
