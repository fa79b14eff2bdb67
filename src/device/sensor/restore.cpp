// What a running camera keeps when its sensor starts anew, as after the cable was out. A setting comes back
// in one of five ways; a new one takes the first that fits:
// - A sensor's own: its object keeps it and writes it in InitSensor. A new object takes it over from the one
//   before, in its constructor, where most families name each such setting.
// - One that most sensors have: in SensorSettings, which CSensorBase::ApplySettings writes at every start.
// - One that a start changes, or that others have to come before: in Kept. It is read before the start and
//   written here after it, in an order in which no setting undoes another. Device features have tables.
// - The board's: CDrvQueueMgr keeps it and writes it in RestoreBoardFeatures.
// - One of the device's other parts, such as pins, sequencer or colour correction: the part keeps it, and
//   CDevice::Restore has a line for it.
#include "device/sensor/kept_settings.h"

#include "base/errors.h"
#include "camera/feature_bits.h"
#include "camera/white_balance_command.h"
#include "device/device.h"

#include <algorithm>
#include <tuple>
#include <utility>

using camera::CCamera;
namespace feature = camera::feature;

namespace {

// Device features come back in the order of their rows.
struct FeatureRow
{
    // A row is saved when its capability bit is in kept.features: get is asked for the value, and
    // set is stored with it for the way back.
    uint32_t capability, get, set;
};
constexpr FeatureRow kCameraFeatures[]{
    {feature::SourceGain, VY_DEVICE_FEATURE_GET_SOURCE_GAIN, VY_DEVICE_FEATURE_SET_SOURCE_GAIN},
    {feature::BlackReference, VY_DEVICE_FEATURE_GET_BLACK_REFERENCE, VY_DEVICE_FEATURE_SET_BLACK_REFERENCE},
};
constexpr FeatureRow kFeatures[]{
    {feature::LogMode, VY_DEVICE_FEATURE_GET_LOG_MODE, VY_DEVICE_FEATURE_SET_LOG_MODE},
    {feature::Jpeg, VY_DEVICE_FEATURE_GET_JPEG, VY_DEVICE_FEATURE_SET_JPEG},
    {feature::Noise, VY_DEVICE_FEATURE_GET_NOISE, VY_DEVICE_FEATURE_SET_NOISE},
    {feature::WideRange, VY_DEVICE_FEATURE_GET_WIDE_RANGE, VY_DEVICE_FEATURE_SET_WIDE_RANGE},
};
// Both rows go by the capability of the log mode, as they have none of their own. They are saved
// after kFeatures, so that the mode is written before its value and gain.
constexpr FeatureRow kManualLogFeatures[]{
    {feature::LogMode, VY_DEVICE_FEATURE_GET_LOG_VALUE, VY_DEVICE_FEATURE_SET_LOG_VALUE},
    {feature::LogMode, VY_DEVICE_FEATURE_GET_LOG_GAIN, VY_DEVICE_FEATURE_SET_LOG_GAIN},
};
constexpr FeatureRow kLineScanFeatures[]{
    {feature::LineScan, VY_DEVICE_FEATURE_GET_LINE_SCAN, VY_DEVICE_FEATURE_SET_LINE_SCAN},
    {feature::LineScan, VY_DEVICE_FEATURE_GET_LINE_SCAN_ROW, VY_DEVICE_FEATURE_SET_LINE_SCAN_ROW},
};

// The sensor's own automatic functions.
enum Automatic : uint32_t
{
    // The same bits are tested in the support word, for what the sensor can do, and in the state
    // word, for what is switched on.
    FrameRate = 0x40,
    Exposure = 0x80,
    Gain = 0x100,
    ExposureAndGain = 0x200,
    SensorRate = 0x400,
    WhiteBalance = 0x800,
};

// What the sensor lacks is no failure.
void CheckSupported(int code)
{
    // Any other code goes to Check, which ends the Guarded step around it, so that the settings
    // after it in that step are not written.
    if (code != kNotSupported && code != kNotSupportedByCamera)
        Check(code);
}

// One of the sensor's functions that take a command and a word.
struct Commands
{
    // Holding the function as a member pointer lets focus, zoom, face detection and the rest share
    // these helpers. Ask is for capabilities and optional values, where a failure may count as 0.
    // Try leaves the code to the caller. Tell, Read and Repeat pass failures to Check.
    CSensorBase& sensor;
    int (CSensorBase::*call)(uint32_t command, void* buffer, uint32_t size);

    uint32_t Ask(uint32_t command) const // 0 without an answer
    {
        uint32_t value = 0;
        return (sensor.*call)(command, &value, sizeof value) == kSuccess ? value : 0;
    }
    int Try(uint32_t command, uint32_t value) const { return (sensor.*call)(command, &value, sizeof value); }
    void Tell(uint32_t command, uint32_t value) const { Check(Try(command, value)); }
    void Tell(uint32_t command) const { Check((sensor.*call)(command, nullptr, 0)); }

    template <class T = uint32_t>
    T Read(uint32_t command) const
    {
        T value{};
        Check((sensor.*call)(command, &value, sizeof value));
        return value;
    }

    template <class T = uint32_t>
    void Repeat(uint32_t get, uint32_t set) const
    {
        // Both commands get the size of T, so it has to fit the two of them. If the read fails,
        // nothing is written.
        T value = Read<T>(get);
        Check((sensor.*call)(set, &value, sizeof value));
    }
};

Commands Features(CSensorBase& sensor)
{
    return {sensor, &CSensorBase::DeviceFeatureCommand};
}

// ---- Functions of camera modules: each tells first what it has, and holds its own settings

void RestoreScene(CSensorBase& sensor)
{
    const Commands scene{sensor, &CSensorBase::ScenePreset};
    if (scene.Ask(VY_SCENE_PRESET_CAPS))
        scene.Repeat(VY_SCENE_PRESET_GET, VY_SCENE_PRESET_SET);
}

void RestoreFocusBoard(CSensorBase& sensor)
{
    const Commands focus{sensor, &CSensorBase::Focus};
    // Read before the off command, after which the answer could be another. Off is sent in either
    // case, and on follows only if it was on before.
    const uint32_t automatic = focus.Read(VY_FOCUS_GET_AUTO);
    focus.Tell(VY_FOCUS_AUTO_OFF);
    if (automatic)
        focus.Tell(VY_FOCUS_AUTO_ON);
}

void RestoreFocus(CSensorBase& sensor)
{
    constexpr uint32_t kAutomatic = 1, kManual = 2, kRanges = 8, kFaces = 0x10; // what it has
    constexpr uint32_t kSetRange = 4, kGetRange = 5;
    const Commands focus{sensor, &CSensorBase::Focus};
    const uint32_t functions = focus.Ask(VY_FOCUS_CAPS);
    if (functions & kAutomatic) {
        // A position is written only if the automatic is off, the module has manual focus and the
        // position isn't 0. With functions = 3, automatic off and position 120, 120 is set; with
        // functions = 1 nothing is.
        if (focus.Read(VY_FOCUS_GET_AUTO))
            focus.Tell(VY_FOCUS_AUTO_ON);
        else if (const uint32_t position = functions & kManual ? focus.Read(VY_FOCUS_GET) : 0)
            focus.Tell(VY_FOCUS_SET, position);
    }
    if (functions & kRanges)
        focus.Repeat(kGetRange, kSetRange);
    if (functions & kFaces) {
        const uint32_t on = focus.Read(VY_FOCUS_GET_FACES);
        focus.Tell(on ? VY_FOCUS_FACES_ON : VY_FOCUS_FACES_OFF, on);
    }
}

void RestoreStabilization(CSensorBase& sensor)
{
    const Commands stabilization{sensor, &CSensorBase::ImageStabilization};
    if (stabilization.Ask(VY_IMAGE_STABILIZATION_CAPS) & 1) {
        const bool on = stabilization.Read(VY_IMAGE_STABILIZATION_GET);
        stabilization.Tell(on ? VY_IMAGE_STABILIZATION_ON : VY_IMAGE_STABILIZATION_OFF);
    }
}

void RestoreFaceDetection(CSensorBase& sensor)
{
    constexpr uint32_t kAngle = 2, kMarks = 0x1000, kLineWidth = 0x2000; // what it has
    const Commands faces{sensor, &CSensorBase::FaceDetection};
    const uint32_t functions = faces.Ask(VY_FACE_DETECTION_CAPS);
    if (functions == 0)
        return;
    if (functions & kAngle) {
        faces.Repeat(VY_FACE_DETECTION_GET_ANGLE, VY_FACE_DETECTION_SET_ANGLE);
        const bool on = faces.Read(VY_FACE_DETECTION_GET_ANGLE_ON);
        faces.Tell(on ? VY_FACE_DETECTION_ANGLE_ON : VY_FACE_DETECTION_ANGLE_OFF);
    }
    if (functions & kMarks)
        faces.Repeat(VY_FACE_DETECTION_GET_MARKS, VY_FACE_DETECTION_SET_MARKS);
    if (functions & kLineWidth)
        faces.Repeat(VY_FACE_DETECTION_GET_LINE_WIDTH, VY_FACE_DETECTION_SET_LINE_WIDTH);
    // The function itself is switched last, so that it starts with angle, marks and line width
    // already in place.
    faces.Tell(faces.Read(VY_FACE_DETECTION_GET) ? VY_FACE_DETECTION_ON : VY_FACE_DETECTION_OFF);
}

void RestoreZoom(CSensorBase& sensor, std::optional<double> factor)
{
    if (!sensor->CanZoom())
        return;
    const Commands zoom{sensor, &CSensorBase::Zoom};
    // The factor is empty when Save() could not read one. It is a double, which Tell can't carry,
    // so the command is called directly.
    if (zoom.Ask(VY_ZOOM_CAPS) & 1 && factor)
        Check(sensor.Zoom(VY_ZOOM_SET, &*factor, sizeof *factor));
}

void RestoreSaturationAndSharpness(CSensorBase& sensor)
{
    const Commands saturation{sensor, &CSensorBase::Saturation};
    if (saturation.Ask(VY_SATURATION_CAPS) & 1)
        saturation.Repeat(VY_SATURATION_GET, VY_SATURATION_SET);
    const Commands sharpness{sensor, &CSensorBase::Sharpness};
    if (sharpness.Ask(VY_SHARPNESS_CAPS) & 1)
        sharpness.Repeat(VY_SHARPNESS_GET, VY_SHARPNESS_SET);
}

}

// ---- Before

void CSensorBase::Save(Kept& kept)
{
    camera->BeginInit();
    camera->keepSettings = true;
    // Copied first, since the geometry is emptied at the end of this function.
    kept.image = geometry.image;
    kept.binning = geometry.binning.mode;
    kept.subsampling = geometry.subsampling.mode;
    if (m_device)
        m_device->GetRopEffect(&kept.mirror);
    kept.gainBoost = GetGainBoost();
    // The optional values stay empty when the camera doesn't answer, and nothing is written for
    // them later. A value of 0 that was read is kept and written back.
    if (uint32_t percent = 0; camera->GetDualExposure(&percent) == kSuccess)
        kept.dualExposure = percent;
    if (uint32_t gain = 0; camera->GetDigitalGain(&gain, false) == kSuccess)
        kept.digitalGain = gain;
    const bool simpleGigeBoard = m_base.link.board.IsGigE() && !m_base.link.board.IsNewGigE();
    // Other boards, and a test image of 0, leave this empty, so that RestoreFeatures() doesn't
    // touch the test image.
    if (const uint32_t image = Value(&CCamera::GetTestImage, 0); image != 0 && simpleGigeBoard)
        kept.testImage = image;
    if (camera->GetScalerInfo(&kept.scaler) != kSuccess)
        kept.scaler = {};
    if (double zoom = 0; Zoom(VY_ZOOM_GET, &zoom, sizeof zoom) == kSuccess)
        kept.zoom = zoom;
    if (Traits().startsUnbinned)
        std::ignore = camera->SetBinning(0); // the start does it, too
    // This has to run before kept.sensor is worked out below: with merging on, it takes the area
    // out of kept.image.
    SaveFeatures(kept);
    SaveAreas(kept);
    uint32_t supported = 0;
    kept.longExposureSupported = camera->GetLongExposureSupport(&supported) == kSuccess && supported;
    if (kept.longExposureSupported)
        camera->GetLongExposure(&kept.longExposure);
    // Without long exposures the rate isn't asked for, and RestoreImageAndTiming() slows nothing
    // down unless it is above 0.
    if (kept.longExposure && camera->GetLongExposureRate(&kept.longExposureRate) != kSuccess)
        kept.longExposureRate = GetFrameRate(); // they have no limit
    if (kept.longExposure)
        std::ignore = camera->GetUsualFrameRate(CurrentTiming(), &kept.usualRate);

    // The sensor starts with the same part of it, unbinned.
    const uint32_t x = BinningFactorX(kept.binning) * BinningFactorX(kept.subsampling);
    const uint32_t y = BinningFactorY(kept.binning) * BinningFactorY(kept.subsampling);
    const Rect& image = kept.image;
    // The ends are inclusive, hence the 1 added before and taken off after. With a factor of 2,
    // columns 100 to 739 become 200 to 1479, so 640 columns cover 1280 of the sensor. An empty
    // image leaves kept.sensor unset.
    if (!image.isZero())
        kept.sensor = {image.x0 * x, image.y0 * y, (image.x1 + 1) * x - 1, (image.y1 + 1) * y - 1};
    geometry.image = geometry.sensor = {};
    geometry.binning = geometry.subsampling = {};
}

void CSensorBase::SaveFeatures(Kept& kept)
{
    const Commands features = Features(*this);
    // Has to come before the calls of save, which tests each row against these capabilities.
    kept.features = features.Ask(VY_DEVICE_FEATURE_CAPS);
    // Values are appended in the order of the rows, and the order of the calls below is therefore
    // the order of writing. A read that fails is stored as 0.
    const auto save = [&](const auto& rows, std::vector<Kept::Feature>& values) {
        for (const FeatureRow& row : rows)
            if (kept.features & row.capability)
                values.push_back({row.set, features.Ask(row.get)});
    };
    kept.keepsRate = features.Ask(VY_DEVICE_FEATURE_GET_KEEP_RATE);
    if (kept.features & feature::WideClock)
        kept.wideClock = features.Ask(VY_DEVICE_FEATURE_GET_WIDE_CLOCK);
    if (kept.features & feature::BitDepth)
        kept.bitDepth = features.Ask(VY_DEVICE_FEATURE_GET_BIT_DEPTH);
    // Added before the table of camera features, so it is also the first of them to be written
    // back.
    if (features.Ask(VY_DEVICE_FEATURE_GET_LEVEL_TRIGGER)) // some have it without telling its capability
        kept.cameraValues.push_back({VY_DEVICE_FEATURE_SET_LEVEL_TRIGGER, 1});
    save(kCameraFeatures, kept.cameraValues);
    save(kFeatures, kept.values);
    if (features.Ask(VY_DEVICE_FEATURE_GET_LOG_MODE) == feature::kLogModeManual)
        save(kManualLogFeatures, kept.values);
    // Only for a sensor that forgets its readout, and only while line scan is on. The rate kept
    // here also serves as the sign for RestoreFeatures() that line scan has to be set up again.
    if (Traits().forgetsReadout && features.Ask(VY_DEVICE_FEATURE_GET_LINE_SCAN)) {
        save(kLineScanFeatures, kept.values);
        kept.lineScanRate = GetFrameRate();
    }
    if (kept.features & feature::MultiExposure)
        SaveMultiExposure(kept);

    kept.merge = features.Ask(VY_DEVICE_FEATURE_GET_MERGE); // some have it without telling its capability
    if (kept.merge) {
        kept.mergedBands = {.position = features.Ask(VY_DEVICE_FEATURE_GET_MERGE_POS),
                            .height = features.Ask(VY_DEVICE_FEATURE_GET_MERGE_HEIGHT),
                            .secondPosition = features.Ask(VY_DEVICE_FEATURE_GET_SECOND_POS)};
        // A merged image may be higher than the sensor, which therefore starts with the whole of itself.
        kept.mergeArea = std::exchange(kept.image, {});
        // The bands and the area are read before merging goes off, and the usual rate after it.
        // Save() may still replace that rate when long exposures are on.
        features.Try(VY_DEVICE_FEATURE_SET_MERGE, 0);
        kept.usualRate = GetFrameRate();
    }
    // A camera that came back has forgotten it, and the start needs it.
    if (kept.features & feature::I2cRestart)
        Guarded(
            [&] { features.Repeat(VY_DEVICE_FEATURE_GET_I2C_RESTART, VY_DEVICE_FEATURE_SET_I2C_RESTART); });
}

void CSensorBase::SaveMultiExposure(Kept& kept)
{
    constexpr uint32_t kFromTable = 1;
    constexpr size_t kCountWord = 23, kEntryBytes = 16;
    // The mode alone is enough unless the exposures come from a table; only then is the table
    // read, too.
    kept.multiExposure = Features(*this).Ask(VY_DEVICE_FEATURE_GET_MULTI_EXPOSURE);
    uint32_t limits[32]{};
    if (kept.multiExposure != kFromTable ||
        DeviceFeatureCommand(VY_DEVICE_FEATURE_MULTI_EXPOSURE_LIMITS, limits, sizeof limits) != kSuccess)
        return;
    std::vector<uint8_t>& table = kept.exposureTable;
    // The table is sized by the number of entries in the limits, at 16 bytes each: 4 entries take
    // 64 bytes.
    table.resize(limits[kCountWord] * kEntryBytes);
    std::ignore = DeviceFeatureCommand(VY_DEVICE_FEATURE_GET_MULTI_EXPOSURES, table.data(),
                                       static_cast<uint32_t>(table.size())); // as the library keeps them
}

void CSensorBase::SaveAreas(Kept& kept)
{
    auto& area = kept.autoArea;
    // These four values go to SetAoiExt() in the same order when the automatic functions come
    // back.
    GetAutoAoiMt9v022(&area[0], &area[1], &area[2], &area[3]);

    // Kept apart because applying the areas again may change the flag; RestoreAreas() puts it back
    // at its end.
    kept.setAsAreas = m_multiAoiApplied;
    uint32_t support = 0;
    camera->GetLineAoiSupport(&support);
    if (support && GetAoiModeFlag()) {
        // The lowest support bit selects the short list of 32 bytes. The size is also the mark
        // that there is a list: kept.lineAreas is set only after the read has succeeded, and 0
        // means none.
        const uint32_t bytes = support & 1 ? 32 : 64;
        if (camera->GetLineAoiList(&kept.lineList, bytes) == kSuccess)
            kept.lineAreas = bytes;
    }
    if (GetAoiSequenceSupportE2v(&support) == kSuccess && support) {
        // What the library keeps can always be read.
        std::ignore =
            AoiSequenceCommandE2v(VY_AOI_GET_SEQUENCE, &kept.sequenceMask, sizeof kept.sequenceMask);
        // Every entry gets the bit of its area, but only those in the mask are read. A mask of 5
        // reads the entries 0 and 2.
        for (uint32_t i = 0; i < kept.sequence.size(); ++i) {
            kept.sequence[i].area = 1u << i;
            if (kept.sequenceMask & 1u << i)
                std::ignore = AoiSequenceCommandE2v(VY_AOI_GET_SEQUENCE_AREA, &kept.sequence[i],
                                                    sizeof kept.sequence[i]);
        }
    }
    uint32_t count = 0;
    const bool isGrid = Traits().windows == JoinedWindows::Grid; // which came with the lines
    if (!isGrid && camera->GetMultiAoiCount(&count) == kSuccess && count && GetAoiModeFlag()) {
        // The list only points to these entries, so they need their full number before
        // GetMultiAoiSupport() gets it.
        kept.areas.resize(count);
        VY_AOI_LIST list{count, kept.areas.data()};
        GetMultiAoiSupport(&list);
    }
}

// ---- After

int CSensorBase::RestoreSensorSettings(const Kept& kept)
{
    // The first failure in a Guarded step skips the rest of that step. Image and timing come
    // first, and levels, sequence and features follow only if both they and the areas have
    // succeeded. The first failure is the one returned.
    int result = Guarded([&] {
        RestoreImageAndTiming(kept);
        RestoreAutomatic(kept);
        m_focus ? RestoreFocusBoard(*this) : RestoreFocus(*this);
        RestoreStabilization(*this);
        RestoreFaceDetection(*this);
        RestoreZoom(*this, kept.zoom);
        CheckHeard(SetGlobalShutter(settings.globalShutter));
        CheckHeard(SetShutterMode(settings.shutterMode));
    });
    // Several areas come back whatever has failed before.
    const int areas = Guarded([&] { RestoreAreas(kept); });
    result = result != kSuccess ? result : areas;
    if (result == kSuccess)
        result = Guarded([&] {
            RestoreLevels(kept);
            RestoreSequence(kept);
            RestoreHdr();
            RestoreFeatures(kept);
            RestoreSaturationAndSharpness(*this);
            Check(camera->ResumeAutomaticControl()); // it would refuse exposure and gain before
        });

    // Written even after a failure above, whose code then takes precedence over this one. A mode
    // of 0 needs no writing.
    const uint32_t memoryMode = m_base.link.GetMemoryMode();
    const int memory = memoryMode ? m_base.link.SetMemoryMode(memoryMode) : kSuccess;
    return result != kSuccess ? result : memory;
}

void CSensorBase::RestoreMirror(const Kept& kept)
{
    uint32_t now = 0;
    const bool isForgotten = Traits().forgetsReadout || Traits().changesByItself;
    // A sensor that mirrors by itself, and each block camera, gets the setting from
    // SensorSettings. For the others the device's present effect is compared with the one from
    // before, and is written only if they differ.
    if (Traits().isBlockCamera || (isForgotten && IsSensorMirror()))
        Check(SetMirror(settings.mirror));
    else if (m_device && m_device->GetRopEffect(&now) == kSuccess && now != kept.mirror)
        CheckSupported(m_device->SetRopEffect(kept.mirror));
}

void CSensorBase::RestoreImageAndTiming(const Kept& kept)
{
    const SensorTraits& traits = Traits();
    RestoreMirror(kept);
    RestoreScene(*this);
    // The area comes before the rate and the exposure because the range of rates depends on it.
    // Sensors that take their area last are left out here.
    if (!kept.image.isZero() && !traits.takesAreaLast)
        Check(ApplyAoi(kept.image, 0));
    if (traits.takesRateLast)
        ApplyTiming(kept.frameRate);
    if (kept.longExposureSupported)
        CheckHeard(SetLongExposure(kept.longExposure));
    ApplyExposureAndTrigger(kept.exposure, 0);
    // Comes after the exposure, and only if Save() found long exposures switched on.
    if (kept.longExposureRate > 0)
        Check(SlowLongExposures(kept.longExposureRate));
    if (IsCcdSensor())
        camera->WaitForBoard(2);
}

// Reads a setting that the model still holds and writes it to the sensor.
template <class T, class... More>
void CSensorBase::Reapply(int (CCamera::*get)(T*, More...), int (CCamera::*set)(T, More...), More... more)
{
    // The extra arguments go to both functions alike. If the reading fails, its code is judged in
    // place of the writing's, and nothing is written. A setting that the sensor lacks passes in
    // both cases.
    T value{};
    const int code = (camera.get()->*get)(&value, more...);
    CheckSupported(code != kSuccess ? code : (camera.get()->*set)(value, more...));
}

void CSensorBase::RestoreAutomatic(const Kept& kept)
{
    uint32_t support = 0;
    if (camera->GetSensorAutoSupport(&support) != kSuccess || support == 0)
        return;
    // Reference, speed and limits are written before SwitchAutomaticAgain(), so that the automatic
    // functions don't start with other bounds than before.
    Reapply(&CCamera::GetAutoReference, &CCamera::SetAutoReference);
    uint32_t word = 0;
    // Speed and skipped frames are simply left out when they can't be read, whatever the code;
    // once read, they have to be accepted.
    if (GetSensorAutoSpeed(&word) == kSuccess)
        Check(SetSensorAutoSpeed(word));
    if (GetSensorAutoSkipFrames(&word) == kSuccess)
        Check(SetSensorAutoSkipFrames(word));
    // The combined function needs both limits, so a support word of just 0x200 enters this block
    // and the next.
    if (support & (Exposure | ExposureAndGain)) {
        double value = 0;
        const int code = GetSensorAutoExposureMax(&value);
        CheckSupported(code != kSuccess ? code : SetSensorAutoExposureMax(value));
    }
    if (support & (Gain | ExposureAndGain)) {
        Reapply(&CCamera::GetAutoGainMax, &CCamera::SetAutoGainMax);
        const auto& area = kept.autoArea;
        CheckSupported(camera->SetAoiExt(area[0], area[1], area[2], area[3]));
    }

    SwitchAutomaticAgain(kept, support);
    CheckSupported(SetExposureMetering(settings.shutterPhotometry));
    CheckSupported(SetGainMetering(settings.gainPhotometry));
    if (support & VY_AUTO_CAN_FACES) {
        uint32_t on = 0;
        int code = camera->GetFaceMetering(&on);
        if (code == kSuccess)
            code = camera->SetFaceMetering(on);
        if (code != kIncompatibleSetting) // set, but without effect as long as it is exposed by hand
            CheckSupported(code);
    }
    if (support & WhiteBalance)
        RestoreWhiteBalance();
    if (support & VY_AUTO_CAN_CORRECTION)
        Reapply(&CCamera::GetExposureCorrection, &CCamera::SetExposureCorrection);
    if (support & VY_AUTO_CAN_BACKLIGHT)
        Reapply(&CCamera::GetBacklight, &CCamera::SetBacklight);
    if (GetSensorAutoSupportExt())
        Reapply(&CCamera::GetAntiFlicker, &CCamera::SetAntiFlicker);
}

void CSensorBase::SwitchAutomaticAgain(const Kept& kept, uint32_t support)
{
    const struct
    {
        uint32_t function, bit;
    } switches[]{
        {VY_AUTO_SET_SENSOR_GAIN, Gain},
        {VY_AUTO_SET_SENSOR_EXPOSURE, Exposure},
        {VY_AUTO_SET_SENSOR_BOTH, ExposureAndGain},
        {VY_AUTO_SET_RATE, FrameRate},
    };
    uint32_t state = 0;
    // The state is read once, before the first switch, since switching one function could change
    // what is told of another.
    Check(camera->GetSensorAutoState(&state));
    for (const auto& [function, bit] : switches) {
        if (!(support & bit))
            continue;
        // Supported functions are also switched off explicitly, because the start may have left
        // them on.
        const bool on = state & bit;
        Check(SetSensorAutoEnable(function, on));
        if (bit == ExposureAndGain && !on && kept.digitalGain) // where the automatic had left it
            Check(camera->SetDigitalGain(*kept.digitalGain));
    }
    // The sensor's own rate control follows the others, and is only ever switched on here.
    if (state & SensorRate)
        Check(SetSensorAutoEnable(VY_AUTO_SET_SENSOR_RATE, 1));
}

void CSensorBase::RestoreWhiteBalance()
{
    uint32_t red = 0, blue = 0, mode = 0;
    // The offsets are read before the balance is switched and written after it, as the switching
    // may replace them. They are not written if either is unsupported, or if an automatic module
    // is in mode 1.
    const int knowsRed = SensorAutoCommand(RedOffset, &red, sizeof red);
    const int knowsBlue = SensorAutoCommand(BlueOffset, &blue, sizeof blue);
    Check(SensorAutoCommand(AskWb, &mode, sizeof mode));
    Check(SensorAutoCommand(SwitchWb, &mode, sizeof mode));
    const bool automaticOnly = IsAutomaticModule(Family()) && mode == 1;
    if (automaticOnly || knowsRed == kNotSupported || knowsBlue == kNotSupported)
        return;
    Check(SensorAutoCommand(SetRedOffset, &red, sizeof red));
    Check(SensorAutoCommand(SetBlueOffset, &blue, sizeof blue));
}

void CSensorBase::RestoreAreas(const Kept& kept)
{
    // Several areas take precedence over a list of lines. They are copied because the list needs a
    // pointer through which they could be changed, while kept is const.
    if (!kept.areas.empty()) {
        std::vector<VY_AOI_AREA> areas = kept.areas;
        VY_AOI_LIST list{static_cast<uint32_t>(areas.size()), areas.data()};
        // At least one entry needs a width and a height; a list of empty ones is not sent.
        if (std::ranges::any_of(areas, [](const VY_AOI_AREA& area) { return area.width && area.height; }))
            Check(ApplyMultiAoi(&list));
    } else if (kept.lineAreas)
        Check(SetLineAoiList(&kept.lineList, kept.lineAreas));
    m_multiAoiApplied = kept.setAsAreas;
}

void CSensorBase::RestoreLevels(const Kept& kept)
{
    if (GetGainBoostSupport() && kept.gainBoost == 1)
        Check(SetGainBoost(1));
    // Also written when gamma was off but the sensor starts with it on, as it would otherwise stay
    // on.
    if (GetHardwareGammaSupport() && (settings.hardwareGamma == 1 || Traits().startsWithGamma))
        Check(SetHardwareGamma(settings.hardwareGamma));
    if (Traits().startsWithGlobalShutter) {
        const Commands features = Features(*this);
        // Only a shutter other than the one it starts with has to be written. 0 means that there
        // was no answer.
        const uint32_t shutter = features.Ask(VY_DEVICE_FEATURE_GET_SHUTTER);
        if (shutter != 0 && shutter != feature::GlobalShutter) // refused while it exposes several times
            CheckSupported(features.Try(VY_DEVICE_FEATURE_SET_SHUTTER, shutter));
    }
}

void CSensorBase::RestoreSequence(const Kept& kept)
{
    uint32_t mask = kept.sequenceMask;
    if (mask == 0)
        return;
    // The device also tells the driver, and adds the lines that name an image's area.
    Check(m_device ? m_device->SetAoiSequence(mask)
                   : AoiSequenceCommandE2v(VY_AOI_SET_SEQUENCE, &mask, sizeof mask));
    // The areas follow once the sequence is set. With a mask of 5, only entries with area 1 or 4
    // that are in use are written. Each is a copy, since the command takes a pointer to data it
    // may change.
    for (VY_SEQUENCE_AOI area : kept.sequence)
        if (mask & area.area && area.in_use) // else it goes on lying where the main one does
            Check(AoiSequenceCommandE2v(VY_AOI_SET_SEQUENCE_AREA, &area, sizeof area));
}

void CSensorBase::RestoreHdr()
{
    uint32_t mode = 0;
    if (camera->GetHdrMode(&mode) != kSuccess || mode != 1)
        return;
    // The kneepoints come before the switch, so that HDR starts with them. With a count of 0, the
    // sensor's present ones stay.
    if (settings.kneepoints.count)
        Check(SetHdrKneepoints(settings.kneepoints));
    Check(EnableHdr(settings.hdr));
}

void CSensorBase::RestoreFeatures(const Kept& kept)
{
    const Commands features = Features(*this);
    if (kept.merge) {
        // The rate from before has its place in the range of this area, which may be too high without
        // merging.
        if (!camera->RestoresRate() && ApplyAoi(kept.mergeArea, 0) == kSuccess)
            ApplyTiming(kept.frameRate);
        // Merging goes on before the area is written for good, since only then can it be higher
        // than the sensor. Bands, rate and exposure follow, because they belong to the merged
        // image.
        RestoreMerge(kept.merge);
        Check(ApplyAoi(kept.mergeArea, 0));
        Check(SetMergedBands(kept.mergedBands));
        ApplyTiming(kept.frameRate);
        ApplyExposureAndTrigger(kept.exposure, 0);
    }
    // These go to the camera object directly, while kept.values go through DeviceFeatureCommand().
    // Each has its own Guarded, which turns a failure into a code for CheckHeard. The pair is
    // copied, as the call takes a pointer to the value.
    for (auto [set, value] : kept.cameraValues)
        CheckHeard(Guarded([&] { Check(camera->DeviceFeature(set, &value, sizeof value)); }));
    if (kept.dualExposure)
        Check(SetDualExposure(*kept.dualExposure));
    if (kept.testImage)
        Check(camera->SetTestImage(*kept.testImage, 0));

    m_base.link.RestoreTriggerPrescalers();
    // Prepares the exposure before the loop below switches line scan on. The rate follows after
    // the loop, when line scan and its row are set.
    if (kept.lineScanRate > 0)
        ExposeForLineScan(*this, kept.exposure);
    for (const auto& [set, value] : kept.values)
        CheckSupported(features.Try(set, value));
    if (kept.lineScanRate > 0)
        ApplyTiming(kept.lineScanRate);
    // Comes last, when the rates above have been written.
    if (kept.keepsRate)
        features.Tell(VY_DEVICE_FEATURE_SET_KEEP_RATE, 1);
}

// Several exposures in an image need the global shutter.
void CSensorBase::RestoreMultiExposure(const Kept& kept)
{
    if (kept.multiExposure == 0)
        return;
    const Commands features = Features(*this);
    // The shutter can't be changed while several exposures are on, so they go off first, then the
    // shutter is set, then the mode comes back. The table follows the mode that uses it, and is
    // empty in other modes.
    features.Tell(VY_DEVICE_FEATURE_SET_MULTI_EXPOSURE, 0);
    features.Tell(VY_DEVICE_FEATURE_SET_SHUTTER, feature::GlobalShutter);
    features.Tell(VY_DEVICE_FEATURE_SET_MULTI_EXPOSURE, kept.multiExposure);
    if (std::vector<uint8_t> table = kept.exposureTable; !table.empty())
        Check(DeviceFeatureCommand(VY_DEVICE_FEATURE_SET_MULTI_EXPOSURES, table.data(),
                                   static_cast<uint32_t>(table.size())));
}
