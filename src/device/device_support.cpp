/*
 * Carries out requests that need several parts of an open camera at once: reducing the image,
 * choosing an image format, taking a trigger mode from a parameter record, reading and writing the
 * camera's memories, and writing registers. Binning and subsampling go through ChangeReduction,
 * which stops live images, applies the mode, lets the display follow the new size and starts the
 * images again. Formats build on those two commands or, depending on the sensor's traits, keep the
 * reduction first and send it with the next area. That second way relies on device.reapplyAoi,
 * without which an unchanged area would not be sent. Some helpers throw their failures through
 * Check, others return a code.
 */
#include "device/device_support.h"

#include "camera/formats.h"
#include "camera/parameter_record.h"
#include "device/automatic/auto_controls.h"
#include "device/automatic/auto_white_balance.h"
#include "device/capture/engine.h"
#include "device/device.h"
#include "device/functions/eeprom.h"
#include "device/sensor/kept_settings.h"
#include "device/sensor/sensor_base.h"
#include "device/sequencer/control.h"
#include "devicedriver/system_drivers.h"
#include "link/device_configuration.h"
#include "link/settings_together.h"
#include "oslib/one_of.h"
#include "platform/system.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <functional>
#include <optional>
#include <string_view>
#include <tuple>

// What the image was reduced by before ends: it would also limit the size.
int ShowFixedSize(CDevice& device, const Rect& area, uint32_t binning, uint32_t subsampling)
{
    CSensorBase& sensor = device.sensor;
    // A full copy, because the lines below overwrite the geometry and a refused area has to bring
    // back both the modes and the image.
    const SensorGeometry before = sensor.geometry;
    const auto choose = [&](uint32_t binned, uint32_t subsampled) {
        std::ignore = sensor->SetBinning(binned); // both only kept for the next area
        std::ignore = sensor->SetSubsampling(subsampled);
        // The link keeps its own copy of what the sensor reduces by, so it has to change together
        // with the sensor's geometry, on the way back as well.
        device.link.sensorBinning = sensor.geometry.binning.inSensor;
        device.link.sensorSubsampling = sensor.geometry.subsampling.inSensor;
        sensor.UpdateMaxImageSize();
        // The area may have the same numbers as before and differ only in its reduction.
        // ApplyImageAoi would then send nothing, and the modes kept above would not take effect.
        device.reapplyAoi = true;
    };
    sensor.geometry.binning = sensor.geometry.subsampling = {};
    choose(binning, subsampling);
    const auto place = [&](const Rect& image) {
        return device.ApplyImageAoi(static_cast<int32_t>(image.x0), static_cast<int32_t>(image.y0),
                                    static_cast<int32_t>(image.width()), static_cast<int32_t>(image.height()),
                                    0);
    };
    // The area can be sensor.geometry.image itself, since KeepSizeIfNeeded passes it by reference.
    // It has to keep its value until place has read it here.
    const int code = place(area);
    if (code != kSuccess) {
        sensor.geometry.binning = before.binning;
        sensor.geometry.subsampling = before.subsampling;
        choose(before.binning.mode, before.subsampling.mode);
        std::ignore = place(before.image); // the first failure counts
    }
    return code;
}

namespace {

// Where there is no size of twice the width and height, it stays when a reduction ends.
int KeepSizeIfNeeded(CDevice& device, uint32_t mode, int code)
{
    // Only the end of a reduction is helped here, and only when the size was the reason for the
    // refusal. Other codes, success included, pass through unchanged.
    const bool hasNoLarger = code == kInvalidImageSize && mode == 0 && device.sensor.Traits().hasFixedSizes;
    return hasNoLarger ? ShowFixedSize(device, device.sensor.geometry.image, 0, 0) : code;
}

// Applies a mode while no live images arrive, and starts them again.
int ChangeReduction(CDevice& device, bool hotPixelsWhileLive, const std::function<int()>& apply)
{
    if (sequencer::KeepsImageSize(device))
        return kNotSupported;
    Awake(device);
    // Asked before the pause, as the answer afterwards would describe the paused camera.
    uint32_t live = 0;
    device.link.IsCapturing(&live);
    PausedLive paused(&device);
    paused.Pause();
    // Declared after the pause, so that when something below throws, the destructors run in the
    // right order too: the settings end first, then live images start again.
    std::optional<SettingsTogether> together(device.driver);
    if (!live || hotPixelsWhileLive)
        std::ignore = device.ApplyHotPixelMode(device.sensor.settings.badPixelMode); // again with the area
    constexpr uint32_t onlySequencer = 0;
    TakeControlFromCamera(device, onlySequencer);
    // A failed mode skips the display's update, but live images still start again below. The
    // answer is the first failure, and that of the restart counts only when the rest went well.
    int result = apply();
    if (result == kSuccess)
        result = FollowImageSize(device);
    // The group of settings has to end before live images start, not at the end of the function,
    // which is why it sits in an optional.
    together.reset();
    const int restarted = paused.Resume();
    return result != kSuccess ? result : restarted;
}

// Subsampling with several areas works only where the windows are joined by rows and the image
// isn't mirrored in either direction. When the mirror can't be read, it counts as off.
bool MayReduceSeveralAreas(CDevice& device)
{
    uint32_t mirror = 0;
    return device.sensor.Traits().windows == JoinedWindows::Rows &&
           (device.GetRopEffect(&mirror) != kSuccess || mirror == 0);
}

// Within all that the sensor shows with the format's reduction.
Rect InTheMiddle(CSensorBase& sensor, uint32_t width, uint32_t height, const CImageFormatEl& format)
{
    // Rounds down to the sensor's step, which has to be a power of two for this mask. With a width
    // of 1936, a format of 1280 and a step of 16, half the difference is 328 and x becomes 320;
    // the right edge is inclusive, so 1599. The format must not be larger than the area, as the
    // difference is unsigned.
    const uint32_t x = (width - format.width) / 2 & ~(sensor.GetAoiPosXInc() - 1);
    const uint32_t y = (height - format.height) / 2 & ~(sensor.GetAoiPosYInc() - 1);
    return {x, y, x + format.width - 1, y + format.height - 1};
}

// Must come after the reduction, because the middle is measured in the size that the link then
// reports. Failing to get that size is thrown, while a refused area is returned.
int PlaceInTheMiddle(CDevice& device, const CImageFormatEl& format)
{
    Rect all;
    Check(device.link.GetSensorGeometry(&all));
    if (all.width() == format.width && all.height() == format.height)
        return kSuccess;
    const Rect image = InTheMiddle(device.sensor, all.width(), all.height(), format);
    return device.ApplyImageAoi(image.x0, image.y0, format.width, format.height, 0);
}

// True only if modes, scaler and position all match, so that choosing the same format twice
// doesn't stop live images for nothing. A factor of 0 or NaN means no scaling and is compared as
// 1.
bool IsShown(CSensorBase& sensor, const CImageFormatEl& format)
{
    const SensorGeometry& now = sensor.geometry;
    const double scaler = format.factor != 0 && !std::isnan(format.factor) ? format.factor : 1;
    return now.binning.mode == format.modeB && now.subsampling.mode == format.modeC && now.scaler == scaler &&
           now.image == InTheMiddle(sensor, now.maxWidth, now.maxHeight, format) &&
           sensor.GetAoiModeFlag() != 1 && !sensor.AreAreasMerged();
}

// Used at two points of ApplyReducedFormat: with the old binning still on for sensors that would
// slow down, and once the reductions have ended.
int ShowWholeSensor(CDevice& device)
{
    CSensorBase& sensor = device.sensor;
    std::ignore = sensor.SetImagePos(0, 0); // the next places it again
    return device.ApplyImageAoi(0, 0, sensor.GetAoiWidthMax(), sensor.GetAoiHeightMax(), 0);
}

// The whole sensor first, then what makes the format smaller.
void ApplyReducedFormat(uint32_t handle, CDevice& device, const CImageFormatEl& format)
{
    CSensorBase& sensor = device.sensor;
    uint32_t count = 0;
    const bool hasFormats = sensor.ImageFormat(VY_IMAGE_FORMAT_COUNT, &count, sizeof count) == kSuccess;
    // Not every board can do what the sensor's formats need.
    const bool canReduce = (format.modeB & ~sensor.GetSupportedBinning()) == 0 &&
                           (format.modeC & ~sensor.GetSupportedSubsamplingAll()) == 0;
    // Refuses before anything has changed. A mode is possible only if the board supports each of
    // its bits: mode 5 with support for 4 leaves 1, and the format is refused.
    Check(hasFormats && count != 0 && canReduce ? kSuccess : kNotSupported);
    if (IsShown(sensor, format))
        return;
    // If it binned a small area on the way there and the whole of itself on the way back, it would get slower
    // with each round.
    if (sensor->SlowsDownForGood() && sensor.geometry.binning.mode != 0)
        Check(ShowWholeSensor(device));
    // Each of these commands pauses and restarts live images by itself. They also refuse some
    // arrangements of several areas, and Check then ends the whole change.
    Check(BinningCommand(handle, device, 0));
    Check(SubsamplingCommand(handle, device, 0));

    VY_SENSOR_SCALER scaler{};
    const int scalerResult = sensor.GetSensorScalerInfo(&scaler, sizeof scaler);
    const bool hasScaler = scalerResult == kSuccess;
    const int switchedOff = hasScaler ? sensor.SetSensorScaler(0, 0) : scalerResult;
    // A sensor without a scaler answers kNotSupported, which is no reason to stop. Other failures
    // are, whether they come from the query or from switching off.
    Check(switchedOff == kNotSupported ? kSuccess : switchedOff);

    Check(ShowWholeSensor(device));
    if (format.modeB != 0)
        Check(BinningCommand(handle, device, format.modeB));
    if (format.modeC != 0)
        Check(SubsamplingCommand(handle, device, format.modeC));
    if (hasScaler && format.factor != 0 && !std::isnan(format.factor)) {
        // Bit 0 switches the scaler on, and bit 1 is taken over only if the scaler reports it:
        // modes of 3 give 3, modes of 1 give 1.
        Check(sensor.SetSensorScaler(1 | (scaler.modes & 2), format.factor));
        // The scaler is set directly and not through ChangeReduction, so the display has to be
        // told of the new size here.
        Check(FollowImageSize(device));
    }
    Check(PlaceInTheMiddle(device, format));
}

// A camera may carry a name of its own behind a tag in its memory.
void TakeTaggedName(CDevice& device, SensorInfoRecord& sensor)
{
    constexpr std::string_view kTag = "EMN";
    constexpr size_t kNameLength = 15;
    std::array<uint8_t, 512> memory{};
    if (device.eeprom.ReadDeviceMemory(0, memory.data(), memory.size()) != kSuccess)
        return;
    // The search ends at 496, so a tag starts at 493 at the latest. Its name then takes bytes 496
    // to 510, and the copy below can't run past the 512 bytes.
    const auto end = memory.end() - kNameLength - 1; // the last byte is never part of a name
    const auto tag = std::search(memory.begin(), end, kTag.begin(), kTag.end());
    if (tag == end)
        return;
    // Clearing first leaves nothing of a longer old name behind the new one. The model field needs
    // room for at least 15 characters.
    std::ranges::fill(sensor.model, 0);
    std::copy_n(tag + kTag.size(), kNameLength, sensor.model);
}

}

// The later source wins: a tagged name replaces the one already in the record, and for the two
// listed products the name from the camera list replaces both. If a source has nothing, the name
// before it stays.
void FixupSensorInfoName(CDevice& device, SensorInfoRecord& sensor)
{
    TakeTaggedName(device, sensor);
    const bool goesByListedName = IsOneOf(device.link.board.information.usbProductId, {0x548, 0xA48});
    CameraInfoRecord listed{};
    if (goesByListedName &&
        devicedriver::SystemDrivers().FindCameraListEntry(device.GetDeviceId(), &listed) == kSuccess)
        std::copy_n(listed.fullModelName, sizeof sensor.model - 1, sensor.model);
}

// Where binning goes out with the area, the sensor may hold a mode that the current image doesn't
// have yet. That one is the answer, and the mode in use serves as fallback if it can't be read.
uint32_t GetStoredBinning(CSensorBase& sensor)
{
    uint32_t mode = 0;
    const bool isStored = sensor.Traits().binsWithArea && sensor->GetBinning(&mode) == kSuccess;
    return isStored ? mode : sensor.GetBinningMode();
}

// Takes effect only with an ApplyImageAoi after it; the flag makes that call send the area even if
// its numbers are the same.
void StoreModuleBinning(CDevice& device, uint32_t mode)
{
    std::ignore = device.sensor->SetBinning(mode); // only kept for the next area
    device.reapplyAoi = true;
}

// Call it after the sensor's geometry has changed, because the renderer's size is read from there.
// DirectDraw is looked at first, and modes with neither bit need nothing.
int FollowImageSize(CDevice& device)
{
    const uint32_t mode = device.capture.GetDisplayMode();
    if (mode & kDirectDrawDisplay)
        return device.capture.RenewSurface();
    if (mode & kRendererDisplay) {
        const Rect& area = device.sensor.geometry.image;
        return device.capture.SetImageSize(area.width(), area.height(), false);
    }
    return kSuccess;
}

// The query modes return their value in place of a return code and are answered before the
// refusals below, so they work with several areas too. Other values are binning modes to set, with
// 0 ending it.
int BinningCommand(uint32_t, CDevice& device, int32_t mode)
{
    CSensorBase& sensor = device.sensor;
    switch (mode) {
    case VY_GET_BINNING:
        return static_cast<int>(GetStoredBinning(sensor));
    case VY_GET_BINNING_CAPS:
        return sensor.GetSupportedBinning();
    case VY_GET_BINNING_KIND:
        return sensor.GetBinningFactor();
    case VY_GET_BINNING_X:
        return CSensorBase::BinningFactorX(sensor.GetBinningMode());
    case VY_GET_BINNING_Y:
        return CSensorBase::BinningFactorY(sensor.GetBinningMode());
    }
    // Merged areas still allow binning to end, whereas with several areas even mode 0 is refused.
    if (sensor.GetAoiModeFlag() == 1 || (mode != 0 && sensor.AreAreasMerged()))
        return kNotSupported;
    return ChangeReduction(device, false, [&] {
        const int code = KeepSizeIfNeeded(device, mode, sensor.ApplyBinning(mode, 0));
        // Done only after the binning has succeeded, so a refused mode leaves the automatic white
        // balance as it was.
        if (code == kSuccess && !DoesBinningKeepColors(device))
            device.autoWhiteBalance.EnableNoThrow(VY_WB_OFF);
        return code;
    });
}

int SubsamplingCommand(uint32_t, CDevice& device, int32_t mode)
{
    CSensorBase& sensor = device.sensor;
    switch (mode) {
    case VY_GET_BINNING:
        return sensor.GetSubsamplingMode();
    case VY_GET_BINNING_CAPS:
        return sensor.GetSupportedSubsamplingAll();
    case VY_GET_BINNING_KIND:
        return sensor.GetSubsamplingFactor();
    case VY_GET_BINNING_X:
        return CSensorBase::SubsamplingFactorX(sensor.GetSubsamplingMode());
    case VY_GET_BINNING_Y:
        return CSensorBase::SubsamplingFactorY(sensor.GetSubsamplingMode());
    }
    // Unlike binning, this allows several areas where MayReduceSeveralAreas agrees, but refuses
    // merged ones for mode 0 as well.
    if ((sensor.GetAoiModeFlag() == 1 && !MayReduceSeveralAreas(device)) || sensor.AreAreasMerged())
        return kNotSupported;
    // True sends the hot pixel mode again even if live images were running, which binning does
    // only when none were.
    return ChangeReduction(device, true,
                           [&] { return KeepSizeIfNeeded(device, mode, sensor.ApplySubsampling(mode, 0)); });
}

int ApplyImageFormat(uint32_t handle, CDevice& device, uint32_t id)
{
    CSensorBase& sensor = device.sensor;
    if (sensor.Traits().isBlockCamera) {
        VY_IMAGE_FORMAT format{};
        format.id = id;
        const int result = sensor.ImageFormat(VY_IMAGE_FORMAT_GET, &format, sizeof format);
        return result != kSuccess ? result
                                  : device.ApplyImageAoi(format.x, format.y, format.width, format.height, 0);
    }

    CImageFormatEl format;
    if (int result = sensor.GetImageFormatElement(id, &format); result != kSuccess)
        return result;
    // Edges are inclusive, so a width of 640 ends at 639. The size starts at the corner, and the
    // format's own position isn't used.
    if (sensor.Traits().hasFixedSizes)
        return ShowFixedSize(device, {0, 0, format.width - 1, format.height - 1}, format.modeB, format.modeC);
    if (sensor.Traits().binsWithArea) {
        // Binning has to be stored first, since the area that follows carries it to the camera.
        // The format's subsampling plays no part on this path.
        StoreModuleBinning(device, format.modeB);
        return device.ApplyImageAoi(format.x, format.y, format.width, format.height, 0);
    }
    // ApplyReducedFormat reports failures by throwing; Guarded turns them into the return code
    // that callers expect.
    return Guarded([&] { ApplyReducedFormat(handle, device, format); });
}

// ---- the trigger

int ApplyTriggerModeFromRecord(CDevice& device, const CameraParameterRecord& record)
{
    constexpr uint32_t kLiveAllowed = 0x1000; // live images under the trigger
    constexpr uint32_t kModes[] = {VY_TRIGGER_FALLING, VY_TRIGGER_RISING, VY_TRIGGER_SOFTWARE,
                                   VY_TRIGGER_SYNC_FALLING, VY_TRIGGER_SYNC_RISING};
    const auto wanted = Given(record, &CameraParameterRecord::TriggerMode);
    if (!wanted)
        return kSuccess;
    // The live bit is taken off for the comparison and put back when the mode is set. An unknown
    // mode switches the trigger off, while a known one that this camera doesn't support leaves the
    // trigger as it is and counts as success.
    uint32_t mode = *wanted & ~kLiveAllowed;
    if (std::ranges::find(kModes, mode) == std::end(kModes))
        mode = VY_TRIGGER_OFF;
    else if (!(mode & device.GetSupportedTriggerModes()))
        return kSuccess;
    const uint32_t before = device.capture.GetTriggerMode();
    if (int code = device.capture.SetExternalTrigger(mode ? mode | kLiveAllowed : 0))
        return code == kNotSupported ? kSuccess : code;

    uint32_t answer = 0;
    // When the bits can't be tested, the new trigger stays set and the automatic controls aren't
    // told of it.
    if (!device.link.TestTriggerBits(kSynchronousTrigger, &answer))
        return kSuccess;
    // The trigger then lasts as long as the exposure, which nobody else may change.
    if (answer && device.autoContrast.Enable(CAutoContrastCtrl::Exposure, false) == kSuccess)
        if (const uint32_t time = device.link.GetWantedTimeout() / 100)
            platform::SleepMs(2 * time + 10);
    // The two synchronous modes count as not triggered here, the same as no trigger at all.
    const bool isTriggered =
        mode == VY_TRIGGER_FALLING || mode == VY_TRIGGER_RISING || mode == VY_TRIGGER_SOFTWARE;
    const int code = device.autoContrast.SetExternalTrigger(isTriggered, 0);
    if (code != kSuccess) // driver and sensor have to agree, also when the camera is back
        std::ignore = device.capture.SetExternalTrigger(before);
    return code == kFailure ? kIoFailed : code; // the time-outs that go with it got lost
}

// ---- the camera's memories

namespace {

enum MemoryArea : int32_t
{
    UserArea = 1,
    WholeEeprom = 2, // needs VY_EEPROM_KEY
};

// Throws kInvalidParameter. The key matters only for the whole memory. Refusing negative sizes
// also keeps the special negative counts of ReadEeprom out of reach of these calls.
void CheckMemoryRequest(int32_t area, int32_t offset, const void* buffer, int32_t size, uint32_t key)
{
    const bool allowed = area == UserArea || (area == WholeEeprom && key == VY_EEPROM_KEY);
    Check(allowed && offset >= 0 && size >= 0 && buffer ? kSuccess : kInvalidParameter);
}

// Subtracting instead of adding offset and size avoids an overflow, but needs CheckMemoryRequest
// to have refused negative values before. With 64 bytes, for instance, offset 60 allows a size of
// 4 and refuses 5.
void CheckConfigurationRange(int32_t offset, int32_t size)
{
    const int32_t all = static_cast<int32_t>(sizeof(UserConfiguration::Data));
    Check(size != 0 && offset <= all && size <= all - offset ? kSuccess : kInvalidParameter);
}

}

int ReadCameraMemoryEx(CDevice& device, int32_t area, int32_t offset, void* buffer, int32_t size,
                       uint32_t key)
{
    CheckMemoryRequest(area, offset, buffer, size, key);
    auto* bytes = static_cast<uint8_t*>(buffer);
    if (area == UserArea)
        return device.ReadEeprom(offset, bytes, size);
    if (!device.link.board.IsGigE())
        return device.eeprom.ReadDeviceMemory(offset, bytes, size);

    // Unlike the paths above, this one refuses a size of 0. The range is checked before the camera
    // is asked, and the block is read whole even for a single byte.
    CheckConfigurationRange(offset, size);
    UserConfiguration::Data data;
    UserConfiguration(device.GetDeviceId()).Read(data);
    std::copy_n(data.begin() + offset, size, bytes);
    return kSuccess;
}

int WriteCameraMemoryEx(CDevice& device, int32_t area, int32_t offset, const void* buffer, int32_t size,
                        uint32_t key)
{
    CheckMemoryRequest(area, offset, buffer, size, key);
    const auto* bytes = static_cast<const uint8_t*>(buffer);
    if (area == UserArea)
        return device.WriteEeprom(offset, bytes, size);
    if (!device.link.board.IsGigE())
        return device.eeprom.WriteDeviceMemory(offset, bytes, size);

    // The configuration is written as a whole, so it is read first and only the requested bytes
    // are replaced; without that, the others would be lost.
    CheckConfigurationRange(offset, size);
    UserConfiguration configuration(device.GetDeviceId());
    UserConfiguration::Data data;
    configuration.Read(data);
    std::copy_n(bytes, size, data.begin() + offset);
    configuration.Write(data);
    return kSuccess;
}

// ---- registers of the camera's logic, and switches that look like registers

int WriteFpgaRegisterChecked(CDevice& device, uint16_t address, uint32_t value)
{
    // Addresses below 2048 are registers and take the value as it is. From 2048 to 2051 they are
    // switches that take only 0 or 1, and higher ones are refused.
    enum Switch : uint16_t
    {
        Live = 2048,
        CaptureHold,
        Power,
        BoardTiming,
    };
    if (address < Live)
        return device.messages.WriteFpgaRegister(address, value);
    if (value > 1)
        return kInvalidParameter;
    switch (address) {
    case Live:
        return value ? device.capture.CaptureVideo(1, 0) : device.link.StopLive(VY_STOP_NOW);
    case CaptureHold:
        // The sense is reversed: 1 releases the hold and 0 enters it.
        return value ? device.link.ReleaseCaptureHold() : device.link.EnterCaptureHold();
    case Power:
        return device.base.SetSwitchState(value != 0);
    case BoardTiming:
        // Reversed as well: 1 sends the timing for supplies that are off, 0 for supplies that are
        // on.
        return device.sensor.SendBoardTiming(value ? Supplies::Off : Supplies::On, 1);
    default:
        return kInvalidParameter;
    }
}
