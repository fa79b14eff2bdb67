// Several areas of the sensor: joined in one image, or in turn from image to image.
#include "api/command.h"
#include "api/image_area.h"
#include "device/device.h"
#include "device/sensor/kept_settings.h"

#include <vyra/vyra.h>

#include <algorithm>
#include <array>
#include <tuple>

namespace {

constexpr uint32_t kMirrored = VY_MIRROR_UP_DOWN | VY_MIRROR_LEFT_RIGHT;

// The image gets their size first. When they are refused it goes back to the area that it had.
int UseSeveralAreas(CDevice& device, uint32_t width, uint32_t height, auto tellSensor)
{
    const VY_RECT before = GetAreaToRestore(device);
    Check(SetImageArea(device, {0, 0, int32_t(width), int32_t(height)}));
    const int code = tellSensor();
    if (code != kSuccess)
        SetImageArea(device, before);
    return code;
}

VY_AOI_LIST AreaList(CDevice& device, const CommandBuffer& parameter)
{
    Require(parameter.data && parameter.size >= sizeof(VY_AOI_LIST));
    VY_AOI_LIST list;
    std::memcpy(&list, parameter.data, sizeof list);
    uint32_t count = 0;
    Check(device.sensor->GetMultiAoiCount(&count));
    Require(list.count == count && list.areas);
    return list;
}

// The e2v sensors' readout of several areas in turn.
uint32_t SequenceMode(CDevice& device)
{
    uint32_t mode = 0;
    std::ignore = device.sensor.AoiSequenceCommandE2v(VY_AOI_GET_SEQUENCE, &mode, sizeof mode); // others: 0
    return mode;
}

int SetAreas(CDevice& device, const CommandBuffer& parameter, bool onlyCheck)
{
    CSensorBase& sensor = device.sensor;
    uint32_t mirror = 0;
    device.GetRopEffect(&mirror);
    const bool isPlain = !sensor.GetSubsamplingMode() && !sensor.GetBinningMode() && !(mirror & kMirrored) &&
                         !device.link.mergeMode && !IsSequencerActive(device) && !SequenceMode(device);
    Require(isPlain, kNotSupported);

    VY_AOI_LIST list = AreaList(device, parameter);
    uint32_t valid = 0, width = 0, height = 0;
    Check(sensor->CheckMultiAoi(&list, &valid, &width, &height));
    Require(valid);
    if (onlyCheck)
        return kSuccess;

    return UseSeveralAreas(device, width, height, [&] { return sensor.ApplyMultiAoi(&list); });
}

// Moves start and end, which is not included, to steps that the sensor can do; answers what lies between.
uint32_t AlignWindow(uint32_t (&window)[2], uint32_t startStep, uint32_t sizeStep, uint32_t limit)
{
    auto& [start, end] = window;
    Require(start <= end && end <= limit);
    const uint32_t size = end - start;
    start -= start % std::max(startStep, 1u);
    end = start + size - size % std::max(sizeStep, 1u);
    return end - start;
}

// Of two windows in a row the second may be empty.
uint32_t AlignPair(uint32_t (&windows)[2][2], uint32_t startStep, uint32_t sizeStep, uint32_t least,
                   uint32_t limit)
{
    const uint32_t first = AlignWindow(windows[0], startStep, sizeStep, limit);
    Require(first >= least);
    return first + AlignWindow(windows[1], startStep, sizeStep, limit);
}

int SetGrid(CDevice& device, const CommandBuffer& parameter)
{
    CSensorBase& sensor = device.sensor;
    auto grid = parameter.In<VY_AOI_GRID>();

    const SensorGeometry& limits = sensor.geometry;
    const uint32_t width = AlignPair(grid.x, sensor.GetAoiPosXInc(), sensor.GetAoiWidthInc(),
                                     sensor.GetAoiWidthMin(0, 0), limits.maxWidth);
    const uint32_t height = AlignPair(grid.y, sensor.GetAoiPosYInc(), sensor.GetAoiHeightInc(),
                                      sensor.GetAoiHeightMin(0, 0), limits.maxHeight);
    Check(UseSeveralAreas(device, width, height, [&] { return sensor.SetLineAoiList(&grid, sizeof grid); }));
    return parameter.Out<VY_AOI_GRID>([&] { return grid; });
}

int SetRows(CDevice& device, const CommandBuffer& parameter)
{
    CSensorBase& sensor = device.sensor;
    auto windows = parameter.In<VY_AOI_ROWS>();

    const SensorGeometry& limits = sensor.geometry;
    const uint32_t step = sensor.GetAoiPosYInc(), sizeStep = sensor.GetAoiHeightInc();
    uint32_t height = 0;
    for (auto& window : windows.rows) {
        const uint32_t size = AlignWindow(window, step, sizeStep, limits.maxHeight);
        Require(window[0] == 0 || size >= sensor.GetAoiHeightMin(0, 0));
        const bool isEmpty = window[0] == 0 && window[1] == 0;
        Require(!isEmpty || height == 0); // empty ones stand first
        height += size;
    }
    Check(sensor->CheckLineAoiList(&windows, sizeof windows));
    Check(UseSeveralAreas(device, limits.maxWidth, height,
                          [&] { return sensor.SetLineAoiList(&windows, sizeof windows); }));
    return parameter.Out<VY_AOI_ROWS>([&] { return windows; });
}

int SetWindows(CDevice& device, uint32_t command, const CommandBuffer& parameter)
{
    const bool isGrid = command == VY_AOI_SET_GRID;
    const bool hasThem =
        device.sensor.Traits().windows == (isGrid ? JoinedWindows::Grid : JoinedWindows::Rows);
    Require(hasThem && !SequenceMode(device) && !device.sensor.AreAreasMerged(), kNotSupported);
    return isGrid ? SetGrid(device, parameter) : SetRows(device, parameter);
}

int ReadAllOfSensor(CDevice& device, uint32_t command)
{
    CSensorBase& sensor = device.sensor;
    const JoinedWindows windows = sensor.Traits().windows;
    const bool areSeveral = sensor.GetAoiModeFlag() == 1;
    const bool isKnown = command == VY_AOI_RESET_MULTI  ? areSeveral
                         : command == VY_AOI_RESET_GRID ? windows != JoinedWindows::Rows
                                                        : windows != JoinedWindows::Grid;
    Require(isKnown && !SequenceMode(device) && !device.sensor.AreAreasMerged(), kNotSupported);
    Check(sensor->ResetMultiAoi());
    device.reapplyAoi |= areSeveral; // their image may have had this size already
    return SetImageArea(device,
                        {0, 0, int32_t(sensor.geometry.maxWidth), int32_t(sensor.geometry.maxHeight)});
}

int SetSequenceArea(CDevice& device, const CommandBuffer& parameter)
{
    CSensorBase& sensor = device.sensor;
    RequireSingleArea(device);
    auto area = parameter.In<VY_SEQUENCE_AOI>();
    Require(area.x <= sensor.GetAoiPosXMax() && area.y <= sensor.GetAoiPosYMax());
    area.x -= area.x % std::max(sensor.GetAoiPosXInc(), 1u);
    area.y -= area.y % std::max(sensor.GetAoiPosYInc(), 1u);
    Check(sensor.AoiSequenceCommandE2v(VY_AOI_SET_SEQUENCE_AREA, &area, sizeof area));
    return parameter.Out<VY_SEQUENCE_AOI>([&] { return area; });
}

int SetSequence(CDevice& device, const CommandBuffer& parameter)
{
    CSensorBase& sensor = device.sensor;
    RequireSingleArea(device);
    Require(!device.sensor.AreAreasMerged(), kNotSupported);
    const auto mode = parameter.In<uint32_t>();
    Require(IsOneOf(mode, {0, 1, 3, 7}));
    VY_SENSOR_SCALER scaler{};
    const bool isScaled = sensor.GetSensorScalerInfo(&scaler, sizeof scaler) == kSuccess && scaler.mode;
    Require(!isScaled && !sensor.GetBinningMode(), kNotSupported);
    Check(device.SetAoiSequence(mode));

    uint32_t master = 0, red = 0, green = 0, blue = 0; // the sensor forgets them
    if (sensor.GetCurrentGains(&master, &red, &green, &blue) == kSuccess)
        CheckHeard(sensor.SetHardwareGain(master, red, green, blue));
    return kSuccess;
}

}

int SeveralAreasCommand(CDevice& device, uint32_t command, const CommandBuffer& p)
{
    CSensorBase& sensor = device.sensor;
    switch (command) {
    case VY_AOI_SEQUENCE_CAPS:
        return p.Out<uint32_t>([&](uint32_t& caps) { return sensor.GetAoiSequenceSupportE2v(&caps); });
    case VY_AOI_SET_SEQUENCE_AREA:
        return SetSequenceArea(device, p);
    case VY_AOI_SET_SEQUENCE:
        return SetSequence(device, p);
    case VY_AOI_GET_SEQUENCE_AREA:
    case VY_AOI_GET_SEQUENCE:
        return sensor.AoiSequenceCommandE2v(command, p.data, p.size);

    case VY_AOI_SET_MULTI:
    case VY_AOI_CHECK_MULTI:
        return SetAreas(device, p, command == VY_AOI_CHECK_MULTI);
    case VY_AOI_GET_MULTI: {
        VY_AOI_LIST list = AreaList(device, p);
        return sensor.GetMultiAoiSupport(&list);
    }
    case VY_AOI_MULTI_DEFAULT: {
        VY_AOI_LIST list = AreaList(device, p);
        return sensor.GetDefaultMultiAoi(&list);
    }
    case VY_AOI_MULTI_COUNT:
        return p.Out<uint32_t>([&](uint32_t& count) { return sensor->GetMultiAoiCount(&count); });
    case VY_AOI_MULTI_MIN:
        return p.Out<std::array<uint32_t, 2>>(
            [&](auto& size) { return sensor->GetMultiAoiSizeMin(size.data()); });
    case VY_AOI_IS_MULTI:
        return p.Out<uint32_t>([&] { return sensor.GetAoiModeFlag(); });
    case VY_AOI_WINDOWS_CAPS:
        return p.Out<uint32_t>([&](uint32_t& caps) { return sensor->GetLineAoiSupport(&caps); });
    case VY_AOI_SET_GRID:
    case VY_AOI_SET_ROWS:
        return SetWindows(device, command, p);
    case VY_AOI_GET_GRID:
        Require(sensor.Traits().windows == JoinedWindows::Grid, kNotSupported);
        return sensor->GetLineAoiList(p.data, p.size);
    case VY_AOI_GET_ROWS:
        Require(sensor.Traits().windows == JoinedWindows::Rows, kNotSupported);
        return sensor->GetLineAoiList(p.data, p.size);
    case VY_AOI_RESET_MULTI:
    case VY_AOI_RESET_GRID:
    case VY_AOI_RESET_ROWS:
        return ReadAllOfSensor(device, command);
    default:
        return kInvalidParameter;
    }
}
