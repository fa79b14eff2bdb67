// A camera's settings as a parameter record: lens, module, several areas and whatever else only some cameras
// have.
#include "parameters/parameter_collect.h"

#include "base/errors.h"
#include "camera/parameter_record.h"
#include "device/device.h"
#include "device/sensor/sensor_base.h"
#include "parameters/abilities.h"

#include <array>
#include <bit>
#include <cstring>
#include <iterator>

using namespace parameters;

namespace {

using Record = CameraParameterRecord;

// ---- Lens and module

void CollectFocus(CSensorBase& sensor, Record& r)
{
    constexpr Function kFocus = &CSensorBase::Focus;
    r.FocusAfLimitMin = r.FocusAfLimitMax = -1;
    const uint32_t abilities = AskModule(sensor, kFocus, VY_FOCUS_CAPS);
    if (abilities == 0)
        return;
    r.FocusAfEnable = AskModule(sensor, kFocus, VY_FOCUS_GET_AUTO);
    r.FocusManualValue = AskModule(sensor, kFocus, VY_FOCUS_GET);
    r.FocusAfUseFdtAoi = AskModule(sensor, kFocus, VY_FOCUS_GET_FACES) != 0;
    r.FocusAfZonePreset = AskModule(sensor, kFocus, VY_FOCUS_GET_PRESET);
    if (abilities & FocusMeasure)
        r.FocusAfSharpnessAlgorithm = AskModule(sensor, kFocus, VY_FOCUS_GET_MEASURE);
    if (abilities & FocusSearch)
        r.FocusAfOnceSearchAlgorithm = AskModule(sensor, kFocus, VY_FOCUS_GET_SEARCH);
    if (abilities & FocusLimits) {
        const auto limits = AskModule(sensor, kFocus, VY_FOCUS_GET_LIMITS, std::array<int32_t, 2>{-1, -1});
        r.FocusAfLimitMin = limits[0];
        r.FocusAfLimitMax = limits[1];
    }
    if (abilities & FocusLensTime)
        r.FocusAfSkipFrames = AskModule<uint16_t>(sensor, kFocus, VY_FOCUS_GET_LENS_MS);
    if (abilities & FocusHysteresis)
        r.FocusAfHysteresis = AskModule<uint8_t>(sensor, kFocus, VY_FOCUS_GET_HYSTERESIS);
    if (abilities & FocusAreas && AskModule(sensor, kFocus, VY_FOCUS_AREA_COUNT) > 0) {
        r.FocusAfAoiCount = 1;
        r.FocusAfAoi[0] = AskModule(sensor, kFocus, VY_FOCUS_GET_AREA,
                                    FocusAfAoiEntry{0, 0, 0, 0, 0, kStandardFocusWeight});
    } else if (abilities & FocusWindow) { // which is an area, too
        const auto window = AskModule(sensor, kFocus, VY_FOCUS_GET_WINDOW, VY_RECT{});
        r.FocusAfAoiCount = window.width != 0;
        r.FocusAfAoi[0] = {0, window.x, window.y, window.width, window.height, kStandardFocusWeight};
    }
}

void CollectModule(CSensorBase& sensor, Record& r)
{
    const auto has = [&](Function function, uint32_t command = 0) {
        return AskModule(sensor, function, command);
    };
    if (has(&CSensorBase::ImageStabilization))
        r.ImageStabilizationEnable =
            AskModule(sensor, &CSensorBase::ImageStabilization, VY_IMAGE_STABILIZATION_GET);
    if (has(&CSensorBase::FaceDetection)) {
        constexpr Function kFaces = &CSensorBase::FaceDetection;
        const uint32_t angle = AskModule(sensor, kFaces, VY_FACE_DETECTION_GET_ANGLE);
        r.FaceDetectionSearchAngle = angle == 90 ? 1 : angle == 270 ? 3 : 0;
        r.FaceDetectionSearchAngleEnable = AskModule(sensor, kFaces, VY_FACE_DETECTION_GET_ANGLE_ON);
        r.FaceDetectionMaxOverlays = AskModule(sensor, kFaces, VY_FACE_DETECTION_GET_MARKS);
        r.FaceDetectionOverlayLineWidth = AskModule(sensor, kFaces, VY_FACE_DETECTION_GET_LINE_WIDTH);
        r.FaceDetectionEnable = AskModule(sensor, kFaces, VY_FACE_DETECTION_GET);
    }
    if (has(&CSensorBase::ScenePreset, VY_SCENE_PRESET_CAPS))
        r.ScenePreset = AskModule(sensor, &CSensorBase::ScenePreset, VY_SCENE_PRESET_GET);
    r.DigitalZoomFactor =
        has(&CSensorBase::Zoom) & 1 ? AskModule(sensor, &CSensorBase::Zoom, VY_ZOOM_GET, 1.0) : 1.0;
    if (has(&CSensorBase::Saturation) & 1)
        r.Saturation = AskModule(sensor, &CSensorBase::Saturation, VY_SATURATION_GET);
    if (has(&CSensorBase::Sharpness) & 1)
        r.Sharpness = AskModule(sensor, &CSensorBase::Sharpness, VY_SHARPNESS_GET);

    const uint32_t shading =
        AskModule(sensor, &CSensorBase::ColorTemperatureCommand, VY_COLOR_TEMPERATURE_GET_PRESET);
    if (shading != 0)
        r.LscModel = std::countr_zero(shading);
}

// ---- Several areas, shutter, high dynamic range

void CollectLineAreas(CSensorBase& sensor, Record& r)
{
    const JoinedWindows windows = sensor.Traits().windows;
    if (windows == JoinedWindows::None)
        return;
    const bool isOn = sensor.GetAoiModeFlag() == 1, isPair = windows == JoinedWindows::Grid;
    r.MultiAoiEnabled = isOn;
    r.MultiAoiMode = isPair ? 1 : 2;
    VY_AOI_ROWS list{};
    if (!isOn || sensor->GetLineAoiList(&list, isPair ? 32 : sizeof list) != kSuccess)
        return;
    int32_t words[8];
    for (size_t i = 0; i < std::size(words); ++i)
        words[i] = isPair ? (&list.rows[0][0])[i] : list.rows[i][1] << 16 | (list.rows[i][0] & 0xFFFF);
    std::memcpy(reinterpret_cast<char*>(&r) + offsetof(Record, MultiAoiX1), words, sizeof words);
}

int CollectAreaSequence(CSensorBase& sensor, Record& r)
{
    uint32_t supported = 0, used = 0;
    if (int code = sensor.GetAoiSequenceSupportE2v(&supported))
        return code;
    if (sensor.AoiSequenceCommandE2v(VY_AOI_GET_SEQUENCE, &used, sizeof used) == kSuccess)
        r.SequenceAoiCount = used;
    for (uint32_t i = 0; i < std::size(r.SequenceAoi); ++i) {
        VY_SEQUENCE_AOI area{};
        area.area = 1u << i;
        if (sensor.AoiSequenceCommandE2v(VY_AOI_GET_SEQUENCE_AREA, &area, sizeof area) != kSuccess)
            continue;
        const bool followsMainArea = area.in_use == 0 && area.own == 0 && area.cycles == 1;
        if (followsMainArea)
            continue;
        SequenceAoiEntry& entry = r.SequenceAoi[i];
        entry.StartX = area.x;
        entry.StartY = area.y;
        entry.Exposure = area.exposure;
        entry.Gain = area.gain;
        entry.ReadoutCycle = area.cycles;
        entry.ScalerFactor = area.scaler;
        entry.BinningMode = area.binning;
        entry.SubsamplingMode = area.subsampling;
        entry.DetachImageParameter = area.own;
    }
    return kSuccess;
}

void CollectShutter(CDevice& device, Record& r)
{
    uint32_t mode = 0, line = 0;
    const auto ask = [&](uint32_t feature, uint32_t& value) {
        return device.DeviceFeatureCommand(feature, &value, sizeof value) == kSuccess;
    };
    if (ask(VY_DEVICE_FEATURE_GET_LINE_SCAN, mode) && mode == feature::LineScan) {
        r.ShutterMode = feature::LineScan;
        if (ask(VY_DEVICE_FEATURE_GET_LINE_SCAN_ROW, line))
            r.LinescanNumber = line;
    } else if (ask(VY_DEVICE_FEATURE_GET_SHUTTER, mode)) {
        r.ShutterMode = mode;
    }
}

void CollectKneepoints(CSensorBase& sensor, Record& r)
{
    uint32_t mode = 0;
    VY_KNEEPOINTS points{};
    if (sensor->GetHdrMode(&mode) != kSuccess || mode == 0)
        return;
    r.KneepointHdrMode = sensor.settings.hdr == 1;
    if (sensor->GetHdrKneepoints(&points) != kSuccess)
        return;
    if (points.count >= 1) {
        r.Kneepoint1ResetTime = points.points[0].x;
        r.Kneepoint1ResetLevel = points.points[0].y;
    }
    if (points.count >= 2) {
        r.Kneepoint2ResetTime = points.points[1].x;
        r.Kneepoint2ResetLevel = points.points[1].y;
    }
}

}

int CollectSpecialFeatures(CDevice& device, CameraParameterRecord& record)
{
    CollectFocus(device.sensor, record);
    CollectModule(device.sensor, record);
    CollectLineAreas(device.sensor, record);
    CollectShutter(device, record);
    CollectKneepoints(device.sensor, record);
    return CollectAreaSequence(device.sensor, record);
}
