// What an initialisation of a running camera keeps, and how it is put back: each setting is read before the
// sensor starts anew and written after it, in an order in which no setting undoes another.
#include "camera/kept_settings.h"

#include "device/errors.h"

using camera::CCamera;

namespace {

constexpr uint32_t kHorizontal = 0x2AAA, kVertical = 0x1555;

// Device features that come back in this order, with their bit in VY_DEVICE_FEATURE_CAPS.
struct FeatureRow
{
    uint32_t capability, get, set;
};
// Save collects the values in the order of these rows and RestoreLevelsAndFeatures writes them in
// the same order. The three log rows share one capability bit, so they are kept or left out
// together, the mode ahead of its value and gain.
constexpr FeatureRow kFeatures[]{
    {0x200000, VY_DEVICE_FEATURE_GET_LEVEL_TRIGGER, VY_DEVICE_FEATURE_SET_LEVEL_TRIGGER},
    {0x800, VY_DEVICE_FEATURE_GET_BLACK_REFERENCE, VY_DEVICE_FEATURE_SET_BLACK_REFERENCE},
    {0x4000, VY_DEVICE_FEATURE_GET_JPEG, VY_DEVICE_FEATURE_SET_JPEG},
    {0x8000, VY_DEVICE_FEATURE_GET_NOISE, VY_DEVICE_FEATURE_SET_NOISE},
    {0x100000, VY_DEVICE_FEATURE_GET_WIDE_RANGE, VY_DEVICE_FEATURE_SET_WIDE_RANGE},
    {0x400, VY_DEVICE_FEATURE_GET_SOURCE_GAIN, VY_DEVICE_FEATURE_SET_SOURCE_GAIN},
    {0x20, VY_DEVICE_FEATURE_GET_LOG_MODE, VY_DEVICE_FEATURE_SET_LOG_MODE},
    {0x20, VY_DEVICE_FEATURE_GET_LOG_VALUE, VY_DEVICE_FEATURE_SET_LOG_VALUE},
    {0x20, VY_DEVICE_FEATURE_GET_LOG_GAIN, VY_DEVICE_FEATURE_SET_LOG_GAIN},
};
// Kept apart from the table above because these are written only after merging has been switched
// on again.
constexpr FeatureRow kMergeFeatures[]{
    {0x100, VY_DEVICE_FEATURE_GET_MERGE_POS, VY_DEVICE_FEATURE_SET_MERGE_POS},
    {0x100, VY_DEVICE_FEATURE_GET_MERGE_HEIGHT, VY_DEVICE_FEATURE_SET_MERGE_HEIGHT},
    {0x100, VY_DEVICE_FEATURE_GET_MERGE_POS_2, VY_DEVICE_FEATURE_SET_MERGE_POS_2},
};

// What the sensor lacks is no failure.
void CheckSupported(int code)
{
    if (code != kNotSupported && code != kNotSupportedByCamera)
        Check(code);
}

}

// ---- Before

void CSensorBase::Save(Kept& kept)
{
    // The return code isn't passed on; value starts at 0, so a query that writes nothing reads as
    // 0.
    const auto feature = [&](uint32_t command) {
        uint32_t value = 0;
        DeviceFeatureCommand(command, &value, sizeof value);
        return value;
    };
    if (camera)
        camera->BeginInit();
    classic->keepSettings = true;
    kept.features = feature(VY_DEVICE_FEATURE_CAPS);
    // The wide clock and the bit depth get fields of their own instead of going into kept.values,
    // so RestoreLevelsAndFeatures doesn't write them.
    if (kept.features & 0x40000)
        kept.wideClock = feature(VY_DEVICE_FEATURE_GET_WIDE_CLOCK);
    if (kept.features & 0x1000)
        kept.bitDepth = feature(VY_DEVICE_FEATURE_GET_BIT_DEPTH);
    for (const FeatureRow& row : kFeatures)
        if (kept.features & row.capability)
            kept.values.push_back({row.set, feature(row.get)});

    kept.image = geometry.image;
    kept.binning = geometry.binning.mode;
    kept.subsampling = geometry.subsampling.mode;
    kept.merge = kept.features & 0x100 ? feature(VY_DEVICE_FEATURE_GET_MERGE) : 0;
    // The merge settings are read while merging is still on. Then it is switched off for the new
    // start, and kept.merge remembers the mode to return to.
    if (kept.merge) {
        for (const FeatureRow& row : kMergeFeatures)
            kept.mergeValues.push_back({row.set, feature(row.get)});
        uint32_t off = 0;
        DeviceFeatureCommand(VY_DEVICE_FEATURE_SET_MERGE, &off, sizeof off);
    }
    SaveAreas(kept);
    // A failed call may have filled part of the structure, so it is emptied.
    if (classic->GetScalerInfo(&kept.scaler) != kSuccess)
        kept.scaler = {};
    uint32_t supported = 0;
    kept.longExposureSupported = GetExposureWord74(&supported) == kSuccess && supported;
    if (kept.longExposureSupported)
        GetLongExposure(&kept.longExposure);

    // The sensor starts with the same part of it, unbinned.
    const uint32_t x = BinningFactorX(kept.binning) * BinningFactorX(kept.subsampling);
    const uint32_t y = BinningFactorY(kept.binning) * BinningFactorY(kept.subsampling);
    const Rect& image = kept.image;
    // Both corners belong to the image, so the far one is scaled as an exclusive end and then
    // moved back by one. With a total factor of 2, columns 100 to 419 become 200 to 839: 320
    // binned columns cover 640 on the sensor.
    if (!image.isZero())
        kept.sensor = {image.x0 * x, image.y0 * y, (image.x1 + 1) * x - 1, (image.y1 + 1) * y - 1};
    // Must stay behind everything that copies from geometry, as the old image and binning now live
    // only in kept.
    geometry.image = geometry.sensor = {};
    geometry.binning = geometry.subsampling = {};
}

void CSensorBase::SaveAreas(Kept& kept)
{
    auto& area = kept.autoArea;
    GetAutoAoiMt9v022(&area[0], &area[1], &area[2], &area[3]);

    uint32_t support = 0;
    GetLineAoiSupport(&support);
    if (support && GetAoiModeFlag()) {
        // lineAreas holds the size of the list in bytes. It serves RestoreAreas both as the sign
        // that there is a list and as the size to hand over.
        const uint32_t bytes = support & 1 ? 32 : 64;
        if (GetLineAoiList(&kept.lineList, bytes) == kSuccess)
            kept.lineAreas = bytes;
    }
    if (GetAoiSequenceSupportE2v(&support) == kSuccess && support) {
        AoiSequenceCommandE2v(84, &kept.sequenceMask, sizeof kept.sequenceMask);
        // Each entry carries its own bit, also when it is off: entry 2 has area 4. The bit is set
        // before the call, so that the command gets it along with the buffer, and RestoreAreas
        // later compares it with the mask.
        for (uint32_t i = 0; i < kept.sequence.size(); ++i) {
            kept.sequence[i].area = 1u << i;
            if (kept.sequenceMask & 1u << i)
                AoiSequenceCommandE2v(82, &kept.sequence[i], sizeof kept.sequence[i]);
        }
    }
    uint32_t count = 0;
    if (camera && GetMultiAoiCount(&count) == kSuccess && count && GetAoiModeFlag()) {
        // The storage must have its final size before the list is made, as the list only points
        // into it.
        kept.areas.resize(count);
        VY_AOI_LIST list{count, kept.areas.data()};
        GetMultiAoiSupport(&list);
    }
}

// ---- After

int CSensorBase::RestoreSensorSettings(const Kept& kept)
{
    // The steps run in stages. A failed Check ends the first block, but the areas are still tried;
    // levels and features follow only when both stages succeeded. The code returned is that of the
    // earliest stage that failed.
    int result = Guarded([&] {
        if (!camera && classic->IsMirrorX())
            Check(SetMirror(settings.mirror));
        if (!kept.image.isZero() && Family() != SensorFamily::MCB1172)
            Check(ApplyAoi(kept.image, 0));
        if (Family() == SensorFamily::MT9J001 || Family() == SensorFamily::MT9P111)
            ApplyTiming(kept.frameRate);
        if (kept.longExposureSupported)
            SetLongExposure(kept.longExposure);
        ApplyExposureAndTrigger(kept.exposure, 0);
        RestoreAutomatic(kept);
        RestoreModule();
        SetGlobalShutter(settings.globalShutter);
        SetShutterMode168(settings.shutterMode);
    });
    // Several areas come back whatever has failed before.
    const int areas = Guarded([&] { RestoreAreas(kept); });
    result = result != kSuccess ? result : areas;
    if (result == kSuccess)
        result = Guarded([&] { RestoreLevelsAndFeatures(kept); });

    // Done after failures too. Only a mode other than 0 is written again, and its error is
    // reported only when nothing failed before it.
    const uint32_t memoryMode = m_base.queue.GetDeviceFeature800000();
    const int memory = memoryMode ? m_base.queue.SetDeviceFeature800000(memoryMode) : kSuccess;
    return result != kSuccess ? result : memory;
}

// Reads a setting that the model still holds and writes it to the sensor.
template <class T, class... More>
void CSensorBase::Reapply(int (CCamera::*get)(T*, More...), int (CCamera::*set)(T, More...), More... more)
{
    T value{};
    const int code = (Sensor().*get)(&value, more...);
    // When the getter fails, its code is judged and the setter isn't called, so an empty value
    // never reaches the sensor. The codes for a missing function pass as success.
    CheckSupported(code != kSuccess ? code : (Sensor().*set)(value, more...));
}

// Each group below depends on its own bits in support, and a sensor without any automatic function
// is left alone. Apart from the optional speed and skip frames, a failure ends the restoring
// unless CheckSupported lets it pass.
void CSensorBase::RestoreAutomatic(const Kept& kept)
{
    uint32_t support = 0, state = 0;
    if (GetSensorAutoSupport(&support) != kSuccess || support == 0)
        return;
    Reapply(&CCamera::GetAutoReference, &CCamera::SetAutoReference);
    uint32_t word = 0;
    if (GetSensorAutoSpeed(&word) == kSuccess)
        Check(SetSensorAutoSpeed(word));
    if (GetSensorAutoSkipFrames(&word) == kSuccess)
        Check(SetSensorAutoSkipFrames(word));
    // One of the two bits is enough: 0x280 is 0x200 or 0x80, and 0x300 below is 0x200 or 0x100.
    if (support & 0x280) {
        double value = 0;
        const int code = GetSensorAutoParam8005(&value);
        CheckSupported(code != kSuccess ? code : SetSensorAutoParam8004(value));
    }
    if (support & 0x300) {
        Reapply(&CCamera::GetAutoParam8003, &CCamera::SetAutoParam8002);
        const auto& area = kept.autoArea;
        CheckSupported(SetAoiExt(area[0], area[1], area[2], area[3]));
    }

    // The same bit tells in support whether the function exists and in state whether it is on.
    const struct
    {
        uint32_t function, bit;
    } switches[]{{0x8808, 0x100}, {0x8810, 0x80}, {0x8812, 0x200}, {0x8806, 0x40}};
    // Read once, before the first switch is written, so switching one function can't alter what is
    // restored for the next. With support 0x1C0 and state 0x140, 0x8808 and 0x8806 are switched
    // on, 0x8810 off, and 0x8812 is skipped.
    Check(GetSensorAutoState(&state));
    for (const auto& one : switches)
        if (support & one.bit)
            Check(SetSensorAutoEnable(one.function, (state & one.bit) != 0));
    CheckSupported(SetSensorAutoParam801E(settings.shutterPhotometry));
    CheckSupported(SetSensorAutoParam801F(settings.gainPhotometry));
    if (support & 0x20000)
        Reapply(&CCamera::GetAutoParam8030, &CCamera::SetAutoParam8029);
    if (support & 0x800)
        RestoreWhiteBalance();
    if (support & 0x10000)
        Reapply(&CCamera::GetAutoParam8025, &CCamera::SetAutoParam8024);
    if (support & 0x40000)
        Reapply(&CCamera::GetAutoParam8032, &CCamera::SetAutoParam8031);
    if (GetSensorAutoSupportExt())
        Reapply(&CCamera::GetAutoParam8037, &CCamera::SetAutoParam8036);
}

void CSensorBase::RestoreWhiteBalance()
{
    uint32_t red = 0, blue = 0, mode = 0;
    // Red and blue are read before the mode is written, so the values written at the end are those
    // from before that write.
    const int knowsRed = SensorAutoCommand(7, &red, sizeof red);
    const int knowsBlue = SensorAutoCommand(8, &blue, sizeof blue);
    Check(SensorAutoCommand(3, &mode, sizeof mode));
    Check(SensorAutoCommand(2, &mode, sizeof mode));
    // On these two sensors mode 1 is restored without the red and blue values. If either colour
    // isn't supported, neither is written.
    const bool automaticOnly = (m_sensorId == 523 || m_sensorId == 119) && mode == 1;
    if (automaticOnly || knowsRed == kNotSupported || knowsBlue == kNotSupported)
        return;
    Check(SensorAutoCommand(5, &red, sizeof red));
    Check(SensorAutoCommand(6, &blue, sizeof blue));
}

// Focus, zoom and their kind: each tells first what it has, and holds its own settings.
void CSensorBase::RestoreModule()
{
    using Command = int (CSensorBase::*)(uint32_t, void*, uint32_t);
    // A failed question answers 0, the same as having no functions, so a module that is missing
    // skips its block. In contrast, a failed tell ends the restoring.
    const auto ask = [&](Command call, uint32_t command) {
        uint32_t value = 0;
        return (this->*call)(command, &value, sizeof value) == kSuccess ? value : 0;
    };
    const auto tell = [&](Command call, uint32_t command, uint32_t value) {
        Check((this->*call)(command, &value, sizeof value));
    };

    if (ask(&CSensorBase::ScenePreset, 1))
        tell(&CSensorBase::ScenePreset, 2, ask(&CSensorBase::ScenePreset, 3));

    // With m_focus set, the module isn't asked and only bit 1 counts: automatic focus may be
    // switched on, but no position is read and the blocks for bits 8 and 0x10 are skipped.
    const uint32_t focus = m_focus ? 1 : ask(&CSensorBase::Focus, 0);
    if (focus & 1) {
        const uint32_t automatic = ask(&CSensorBase::Focus, 3);
        // A position matters only without automatic focus, and needs bit 2. Here 0 means that
        // there is none to write.
        const uint32_t position = !automatic && (focus & 2) ? ask(&CSensorBase::Focus, 8) : 0;
        if (automatic)
            Check(Focus(2, nullptr, 0));
        else if (position)
            tell(&CSensorBase::Focus, 7, position);
    }
    if (focus & 8)
        tell(&CSensorBase::Focus, 4, ask(&CSensorBase::Focus, 5));
    // The value itself chooses the command: anything but 0 goes out with 12, and 0 with 13.
    if (focus & 0x10) {
        const uint32_t value = ask(&CSensorBase::Focus, 14);
        tell(&CSensorBase::Focus, value ? 12 : 13, value);
    }

    if (ask(&CSensorBase::ImageStabilization, 0) & 1)
        Check(ImageStabilization(ask(&CSensorBase::ImageStabilization, 3) ? 2 : 1, nullptr, 0));
    RestoreFaceDetection(ask(&CSensorBase::FaceDetection, 0));
    if (ask(&CSensorBase::Zoom, 0) & 1) {
        // The factor is a double, so it can't go through ask and tell, which carry 32-bit numbers.
        double factor = 1;
        Check(Zoom(4, &factor, sizeof factor));
        Check(Zoom(3, &factor, sizeof factor));
    }
    // Both modules use the same command numbers: 0 for the functions, 1 to read the level and 6 to
    // write it.
    for (Command level : {Command(&CSensorBase::Saturation), Command(&CSensorBase::Sharpness)})
        if (ask(level, 0) & 1)
            tell(level, 6, ask(level, 1));
}

void CSensorBase::RestoreFaceDetection(uint32_t functions)
{
    if (functions == 0)
        return;
    // Unlike the ask in RestoreModule, a failed question ends the restoring here, because
    // functions has already shown that the module answers.
    const auto ask = [&](uint32_t command) {
        uint32_t value = 0;
        Check(FaceDetection(command, &value, sizeof value));
        return value;
    };
    const auto repeat = [&](uint32_t get, uint32_t set) {
        uint32_t value = ask(get);
        Check(FaceDetection(set, &value, sizeof value));
    };
    if (functions & 2) {
        repeat(4, 3);
        Check(FaceDetection(ask(7) ? 5 : 6, nullptr, 0));
    }
    if (functions & 0x1000)
        repeat(16, 15);
    if (functions & 0x2000)
        repeat(18, 17);
    // Comes last, so the settings above are in place before command 2 or 1 is sent according to
    // the state just read.
    Check(FaceDetection(ask(19) ? 2 : 1, nullptr, 0));
}

void CSensorBase::RestoreAreas(const Kept& kept)
{
    // Several areas take precedence over the line list: when both were kept, only the areas are
    // written, and a first area without width or height doesn't bring the line list back.
    if (!kept.areas.empty()) {
        // kept is constant, but the list needs a pointer to areas that may be changed, hence the
        // copy.
        std::vector<VY_AOI_AREA> areas = kept.areas;
        VY_AOI_LIST list{static_cast<uint32_t>(areas.size()), areas.data()};
        if (areas[0].width && areas[0].height)
            Check(ApplyMultiAoi(&list));
    } else if (kept.lineAreas)
        Check(SetLineAoiList(&kept.lineList, kept.lineAreas));

    uint32_t mask = kept.sequenceMask;
    if (mask == 0)
        return;
    // The mask goes first, then the entries whose bit is in it. The loop variable is a copy
    // because the command takes a pointer that isn't constant.
    Check(AoiSequenceCommandE2v(83, &mask, sizeof mask));
    for (VY_SEQUENCE_AOI area : kept.sequence)
        if (mask & area.area)
            Check(AoiSequenceCommandE2v(81, &area, sizeof area));
}

void CSensorBase::RestoreLevelsAndFeatures(const Kept& kept)
{
    // Only the value 1 is written again, here and for the hardware gamma; any other is left as the
    // new start set it.
    if (GetGainBoostSupport() && GetGainBoost() == 1)
        Check(SetGainBoost(1));
    if (GetHardwareGammaSupport() && settings.hardwareGamma == 1)
        Check(SetHardwareGamma(1));
    uint32_t hdr = 0;
    if (GetHdrMode(&hdr) == kSuccess && hdr == 1) {
        // The kneepoints are written before HDR is enabled, and a count of 0 leaves those of the
        // sensor alone.
        if (settings.kneepoints.count)
            Check(SetHdrKneepoints(settings.kneepoints));
        Check(EnableHdr(settings.hdr));
    }

    const auto write = [&](const Kept::Feature& feature) {
        uint32_t value = feature.value;
        CheckSupported(DeviceFeatureCommand(feature.set, &value, sizeof value));
    };
    for (const Kept::Feature& feature : kept.values)
        write(feature);
    // Save had switched merging off, so the exposure written earlier was set without it. After
    // merging is on again, the image is applied, then the merge positions and height, and the
    // exposure once more at the end.
    if (kept.merge) {
        write({VY_DEVICE_FEATURE_SET_MERGE, kept.merge});
        Check(ApplyAoi(kept.image, 0));
        for (const Kept::Feature& feature : kept.mergeValues)
            write(feature);
        ApplyExposureAndTrigger(kept.exposure, 0);
    }

    // A burst needs both numbers; if one is 0, nothing is written.
    uint32_t frames = 0, lines = 0;
    if (m_base.queue.GetTriggerBurst(&frames, &lines) == kSuccess && frames && lines)
        m_base.queue.SetTriggerBurst(frames, lines);
}
