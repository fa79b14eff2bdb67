// The part of the sensor that is read, and the areas that the automatic functions look at.
#include "api/command.h"
#include "api/frame.h"
#include "api/image_area.h"
#include "device/automatic/auto_contrast.h"
#include "device/automatic/auto_white_balance.h"
#include "device/capture/engine.h"
#include "device/conversion/engine.h"
#include "device/device.h"
#include "device/device_support.h"
#include "device/sensor/sensor_base.h"

#include <vyra/vyra.h>

namespace {

constexpr int32_t kPosition = 0x7FFF; // the bits of a position that are not flags

VY_PAIR Pair(uint32_t x, uint32_t y)
{
    return {static_cast<int32_t>(x), static_cast<int32_t>(y)};
}

// ---- The image's area

int GetImageArea(CDevice& device, VY_RECT& area)
{
    Rect image;
    const int code = device.link.GetSensorGeometry(&image);
    area = {static_cast<int32_t>(image.x0), static_cast<int32_t>(image.y0),
            static_cast<int32_t>(image.width()), static_cast<int32_t>(image.height())};
    return code;
}

// The lines that the sensor adds below the image are none of the application's business.
int GetVisibleArea(CDevice& device, VY_RECT& area)
{
    const int code = GetImageArea(device, area);
    area.height -= static_cast<int32_t>(device.link.embeddedLines);
    return code;
}

int32_t WithExtraLines(CDevice& device, int32_t height)
{
    Require(height >= 1);
    return static_cast<int32_t>(static_cast<uint32_t>(height) + device.link.embeddedLines);
}

// Binning and subsampling leave it as it was set, unless no image can be so small. Else, and without them, it
// is what the image shows, which they may have left smaller, or moved to where it fits.
VY_RECT OriginalArea(const SensorGeometry& geometry)
{
    struct Span
    {
        double start, size;
    };
    const auto span = [](const Span& set, uint32_t start, uint32_t size, double factor) {
        const bool isAsSet = factor != 1 && size * factor <= set.size;
        return isAsSet ? set : Span{start * factor, size * factor};
    };
    const Rect& image = geometry.image;
    const auto [x, width] = span({geometry.x, geometry.width}, image.x0, image.width(), geometry.FactorX());
    const auto [y, height] =
        span({geometry.y, geometry.height}, image.y0, image.height(), geometry.FactorY());
    return {int32_t(x) & ~1, int32_t(y) & ~1, int32_t(width) & ~3, int32_t(height) & ~1};
}

// Two areas of the sensor are read as one; then the image always begins at the top.
bool IsMerging(CDevice& device)
{
    return device.sensor.AreAreasMerged();
}

uint32_t FarthestRow(CDevice& device)
{
    return IsMerging(device) ? 0 : device.sensor.GetAoiPosYMax();
}

// Ends several areas where they are a grid, also when their image has this place and size already.
int SetSingleArea(CDevice& device, const VY_RECT& area)
{
    if (device.sensor.Traits().windows != JoinedWindows::Grid)
        RequireSingleArea(device);
    const int code = SetImageArea(device, area);
    if (code != kSuccess || !device.sensor.GetAoiModeFlag())
        return code;
    device.reapplyAoi = true;
    return SetImageArea(device, area);
}

int SetVisibleArea(CDevice& device, VY_RECT area)
{
    area.height = WithExtraLines(device, area.height);
    return SetSingleArea(device, area);
}

int MoveImage(CDevice& device, int32_t x, int32_t y)
{
    const Rect& now = device.sensor.geometry.image;
    return SetSingleArea(device, {x, y, int32_t(now.width()), int32_t(now.height())});
}

// Without an interruption of live images.
int MoveLiveImage(CDevice& device, const VY_PAIR& to)
{
    Require(!device.sensor.IsCcdSensor(), kNotSupportedByCamera);
    VY_RECT area{};
    Check(GetImageArea(device, area));
    Require(((to.x & VY_AOI_ABSOLUTE) != 0) == device.conversion.aoiXAbsolute &&
            ((to.y & VY_AOI_ABSOLUTE) != 0) == device.conversion.aoiYAbsolute);
    return device.ApplyImageAoi(to.x, to.y, area.width, area.height, 1);
}

int ResizeImage(CDevice& device, int32_t width, int32_t height)
{
    const VY_RECT now = GetAreaToRestore(device);
    return SetVisibleArea(device, {now.x, now.y, width, height});
}

// ---- The areas of automatic brightness and white balance

int SetBrightnessArea(CDevice& device, const VY_RECT& area)
{
    uint32_t functions = 0;
    device.sensor->GetSensorAutoSupport(&functions);
    if (functions)
        Check(device.sensor->SetAoiExt(area.x, area.y, area.width, area.height));
    return device.autoContrast.SetAoi(area.x, area.y, area.width, area.height);
}

VY_RECT RectOf(const ControlArea& area)
{
    return {int32_t(area.x), int32_t(area.y), int32_t(area.width), int32_t(area.height)};
}

int GetBrightnessArea(CDevice& device, VY_RECT& area)
{
    uint32_t functions = 0;
    device.sensor->GetSensorAutoState(&functions);
    ControlArea measured;
    int code = kSuccess;
    if (functions)
        code = device.sensor.GetAutoAoiMt9v022(&measured.x, &measured.y, &measured.width, &measured.height);
    else
        measured = device.autoContrast.GetAoi();
    area = RectOf(measured);
    return code;
}

int SetWhiteBalanceArea(CDevice& device, const VY_RECT& area, int refusal)
{
    if (refusal == kSuccess)
        return device.autoWhiteBalance.SetAoi(area.x, area.y, area.width, area.height);
    device.autoWhiteBalance.SetAoi(0, 0, 0, 0);
    return refusal;
}

// Why the white balance can't look at an area now.
int WhiteBalanceRefusal(CDevice& device)
{
    if (!IsAwbColorModeSupported(device.link.colorMode))
        return kNoColorsToBalance;
    const uint8_t color = device.link.GetSensorInfo().colour;
    return color == VY_SENSOR_BAYER || color == VY_SENSOR_YCBCR ? kSuccess : kInvalidParameter;
}

VY_RECT CheckedArea(const CommandBuffer& parameter)
{
    const auto area = parameter.In<VY_RECT>();
    Require(area.x >= 0 && area.y >= 0 && area.width >= 1 && area.height >= 1);
    return area;
}

int AreaCommand(CDevice& device, uint32_t command, const CommandBuffer& p)
{
    CSensorBase& sensor = device.sensor;
    switch (command) {
    case VY_AOI_SET: {
        RequireSingleArea(device);
        const auto area = p.In<VY_RECT>();
        Require(!(area.y & kPosition) || !IsMerging(device));
        return SetVisibleArea(device, area);
    }
    case VY_AOI_GET:
        return p.Out<VY_RECT>([&](VY_RECT& area) { return GetVisibleArea(device, area); });
    case VY_AOI_SET_POS: {
        RequireSingleArea(device);
        const auto to = p.In<VY_PAIR>();
        Require(!(to.y & kPosition) || !IsMerging(device));
        return MoveImage(device, to.x, to.y);
    }
    case VY_AOI_GET_POS:
        return p.Out<VY_PAIR>([&](VY_PAIR& position) {
            VY_RECT area{};
            const int code = GetVisibleArea(device, area);
            position = {area.x, area.y};
            return code;
        });
    case VY_AOI_SET_SIZE: {
        RequireSingleArea(device);
        const auto size = p.In<VY_PAIR>();
        return ResizeImage(device, size.x, size.y);
    }
    case VY_AOI_GET_SIZE:
        return p.Out<VY_PAIR>([&](VY_PAIR& size) {
            VY_RECT area{};
            const int code = GetVisibleArea(device, area);
            size = {area.width, area.height};
            return code;
        });
    case VY_AOI_POS_MIN:
        return p.Out<VY_PAIR>([&] { return Pair(sensor.GetAoiPosXMin(), sensor.GetAoiPosYMin()); });
    case VY_AOI_POS_MAX:
        return p.Out<VY_PAIR>([&] { return Pair(sensor.GetAoiPosXMax(), FarthestRow(device)); });
    case VY_AOI_POS_INC:
        return p.Out<VY_PAIR>([&] { return Pair(sensor.GetAoiPosXInc(), sensor.GetAoiPosYInc()); });
    case VY_AOI_SIZE_MIN:
        return p.Out<VY_PAIR>([&] {
            const uint32_t subsampling = sensor.GetSubsamplingMode(), binning = sensor.GetBinningMode();
            return Pair(sensor.GetAoiWidthMin(subsampling, binning),
                        sensor.GetAoiHeightMin(subsampling, binning));
        });
    case VY_AOI_SIZE_MAX:
        return p.Out<VY_PAIR>([&] { return Pair(sensor.GetAoiWidthMax(), sensor.GetAoiHeightMax()); });
    case VY_AOI_SIZE_INC:
        return p.Out<VY_PAIR>([&] { return Pair(sensor.GetAoiWidthInc(), sensor.GetAoiHeightInc()); });
    case VY_AOI_X_ABSOLUTE:
        return p.Out<uint32_t>([&] { return device.conversion.aoiXAbsolute ? VY_AOI_ABSOLUTE : 0; });
    case VY_AOI_Y_ABSOLUTE:
        return p.Out<uint32_t>([&] { return device.conversion.aoiYAbsolute ? VY_AOI_ABSOLUTE : 0; });
    case VY_AOI_GET_ORIGINAL:
        return p.Out<VY_RECT>([&] { return OriginalArea(sensor.geometry); });
    case VY_AOI_MOVE:
        RequireSingleArea(device);
        return MoveLiveImage(device, p.In<VY_PAIR>());
    case VY_AOI_MOVE_CAPS:
        return p.Out<uint32_t>([&] { return !sensor.IsCcdSensor(); });

    case VY_AOI_SET_BRIGHTNESS:
        return SetBrightnessArea(device, CheckedArea(p));
    case VY_AOI_GET_BRIGHTNESS:
        return p.Out<VY_RECT>([&](VY_RECT& area) { return GetBrightnessArea(device, area); });
    case VY_AOI_SET_WB:
        return SetWhiteBalanceArea(device, CheckedArea(p), WhiteBalanceRefusal(device));
    case VY_AOI_GET_WB:
        return p.Out<VY_RECT>([&] { return RectOf(device.autoWhiteBalance.GetAoi()); });
    default:
        return SeveralAreasCommand(device, command, p);
    }
}

uint32_t ImageSizeQuestion(CDevice& device, int32_t question)
{
    CSensorBase& sensor = device.sensor;
    switch (question) {
    case VY_GET_WIDTH:
        return sensor.geometry.image.width();
    case VY_GET_HEIGHT:
        return sensor.geometry.image.height() - device.link.embeddedLines;
    case VY_GET_WIDTH_INC:
        return sensor.GetAoiWidthInc();
    case VY_GET_HEIGHT_INC:
        return sensor.GetAoiHeightInc();
    case VY_GET_WIDTH_MIN:
        return sensor.GetAoiWidthMin(sensor.GetSubsamplingMode(), sensor.GetBinningMode());
    case VY_GET_HEIGHT_MIN:
        return sensor.GetAoiHeightMin(sensor.GetSubsamplingMode(), sensor.GetBinningMode());
    case VY_GET_WIDTH_MAX:
        return sensor.GetAoiWidthMax();
    case VY_GET_HEIGHT_MAX:
        return sensor.GetAoiHeightMax();
    default:
        return 0;
    }
}

bool IsPositionQuestion(int32_t x)
{
    return x == VY_GET_X || x == VY_GET_Y || (x >= VY_GET_X_ABSOLUTE && x <= 0xCFFF);
}

uint32_t ImagePositionQuestion(CDevice& device, int32_t question)
{
    CSensorBase& sensor = device.sensor;
    switch (question) {
    case VY_GET_X:
        return sensor.geometry.image.x0;
    case VY_GET_Y:
        return sensor.geometry.image.y0;
    case VY_GET_X_ABSOLUTE:
        return device.conversion.aoiXAbsolute ? 0x8000 : 0;
    case VY_GET_Y_ABSOLUTE:
        return device.conversion.aoiYAbsolute ? 0x8000 : 0;
    case VY_GET_X_INC:
        return sensor.GetAoiPosXInc();
    case VY_GET_Y_INC:
        return sensor.GetAoiPosYInc();
    case VY_GET_X_MIN:
        return sensor.GetAoiPosXMin();
    case VY_GET_Y_MIN:
        return sensor.GetAoiPosYMin();
    case VY_GET_X_MAX:
        return sensor.GetAoiPosXMax();
    case VY_GET_Y_MAX:
        return FarthestRow(device);
    default:
        return 0;
    }
}

}

int SetImageArea(CDevice& device, const VY_RECT& area)
{
    return device.ApplyImageAoi(area.x, area.y, area.width, area.height, 0);
}

VY_RECT GetAreaToRestore(CDevice& device)
{
    const Rect& area = device.sensor.geometry.image;
    return {static_cast<int32_t>(area.x0) | (device.conversion.aoiXAbsolute ? VY_AOI_ABSOLUTE : 0),
            static_cast<int32_t>(area.y0) | (device.conversion.aoiYAbsolute ? VY_AOI_ABSOLUTE : 0),
            static_cast<int32_t>(area.width()), static_cast<int32_t>(area.height())};
}

int32_t vy_AOI(uint32_t camera, uint32_t command, void* parameter, uint32_t size)
{
    return Call("vy_Aoi", camera, [&](CDevice& device) -> Answer { // so it is called in the logs
        Awake(device);
        return AreaCommand(device, command, {parameter, size});
    });
}

int32_t vy_SetAOI(uint32_t camera, int32_t type, int32_t* x, int32_t* y, int32_t* width, int32_t* height)
{
    return Call("vy_SetAOI", camera, [&](CDevice& device) -> Answer {
        Require(x && y && width && height);
        Awake(device);
        VY_RECT area{*x, *y, *width, *height};
        int code = kInvalidParameter;
        switch (type) {
        case VY_AREA_SET_BRIGHTNESS:
            return SetBrightnessArea(device, area);
        case VY_AREA_SET_IMAGE:
            return SetVisibleArea(device, area);
        case VY_AREA_SET_WB: {
            const bool isRefused =
                IsOneOf(device.link.colorMode.load(), {VY_CM_UYVY_PACKED, VY_CM_CBYCRY_PACKED});
            return SetWhiteBalanceArea(device, area, isRefused ? kNoColorsToBalance : kSuccess);
        }
        case VY_AREA_GET_BRIGHTNESS:
            code = GetBrightnessArea(device, area);
            break;
        case VY_AREA_GET_IMAGE:
            code = GetVisibleArea(device, area);
            break;
        case VY_AREA_GET_WB:
            area = RectOf(device.autoWhiteBalance.GetAoi());
            code = kSuccess;
            break;
        }
        if (code == kSuccess || type == VY_AREA_GET_IMAGE) {
            *x = area.x;
            *y = area.y;
            *width = area.width;
            *height = area.height;
        }
        return code;
    });
}

int32_t vy_SetImageAOI(uint32_t camera, int32_t x, int32_t y, int32_t width, int32_t height)
{
    return Call("vy_SetImageAOI", camera, [&](CDevice& device) -> Answer {
        LogNumbers({x, y, width, height});
        Awake(device);
        return SetVisibleArea(device, {x, y, width, height});
    });
}

int32_t vy_SetImageSize(uint32_t camera, int32_t width, int32_t height)
{
    return Call("vy_SetImageSize", camera, [&](CDevice& device) -> Answer {
        LogNumbers({width, height});
        if (width >= VY_GET_WIDTH)
            return Value(static_cast<int32_t>(ImageSizeQuestion(device, width)));
        Awake(device);
        return ResizeImage(device, width, height);
    });
}

int32_t vy_SetImagePos(uint32_t camera, int32_t x, int32_t y)
{
    return Call("vy_SetImagePos", camera, [&](CDevice& device) -> Answer {
        LogNumbers({x, y});
        if (IsPositionQuestion(x))
            return Value(static_cast<int32_t>(ImagePositionQuestion(device, x)));
        Awake(device);
        return MoveImage(device, x, y);
    });
}
