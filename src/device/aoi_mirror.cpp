// The image's area on the sensor, and mirrored images.
#include "base/errors.h"
#include "device/capture/engine.h"
#include "device/device.h"
#include "device/sensor/kept_settings.h"
#include "device/sensor/sensor_base.h"
#include "device/sequencer/control.h"
#include "files/device_support.h"
#include "link/control.h"
#include "oslib/one_of.h"
#include "renderer/engine.h"

#include <algorithm>
#include <optional>

namespace {

constexpr uint32_t kLeftRight = 0x40, kUpDown = 0x8;

// Positions carry a flag: the image stands in memory where it stands on the sensor. There are three bits for
// it.
constexpr int32_t kAbsolute = 0x10000000, kAbsoluteBits = kAbsolute | 0x10000 | 0x8000;

struct Position
{
    explicit Position(int32_t word) : value(word & 0x7FFF), isAbsolute((word & kAbsoluteBits) != 0) {}

    uint32_t value;
    bool isAbsolute;
};

constexpr uint32_t kSwitchMergeMode = 83; // command of e2v sensors, which read out two areas as one

// These show the picture upside down by themselves.
bool IsBuiltInUpsideDown(uint16_t sensorId)
{
    using enum SensorFamily;
    constexpr uint16_t kFirstUprightE2v = 512;
    const SensorFamily family = FamilyOf(sensorId);
    return family == MCB1172 || family == Cmosis || (IsE2v(family) && sensorId < kFirstUprightE2v);
}

uint8_t WithBits(uint8_t byte, uint8_t bits, bool on)
{
    return on ? byte | bits : byte & ~bits;
}

}

int CDevice::ApplyImageAoi(int32_t x, int32_t y, int32_t width, int32_t height, uint32_t keepSize)
{
    if (queue.IsMulticastBoard())
        sensor.UpdateMaxImageSize(); // its own host may have changed the image
    if (x < 0 || y < 0 || width < 16 || height < 1)
        return kInvalidParameter;
    const Position left(x), top(y);
    const auto newWidth = static_cast<uint32_t>(width), newHeight = static_cast<uint32_t>(height);
    const Rect area{left.value, top.value, left.value + newWidth - 1, top.value + newHeight - 1};
    const Rect old = sensor.geometry.image;
    const bool hasNewSize = newWidth != old.width() || newHeight != old.height();
    const bool isTooLarge =
        newWidth > sensor.geometry.maxWidth || newHeight > sensor.geometry.maxHeight + queue.embeddedLines;
    if (hasNewSize && (keepSize || isTooLarge)) // merged images are higher than the sensor
        return kInvalidParameter;
    if (hasNewSize && sequencer::KeepsImageSize(*this))
        return kNotSupported;

    const bool wasXAbsolute = engine.aoiXAbsolute, wasYAbsolute = engine.aoiYAbsolute;
    const bool hasNewFlags = left.isAbsolute != wasXAbsolute || top.isAbsolute != wasYAbsolute;
    const bool isForced = std::exchange(reapplyAoi, false);
    if (area == old && !hasNewFlags && !isForced)
        return kSuccess;

    PausedLive paused(this);
    if (!keepSize)
        if (int result = paused.Stop())
            return result;
    engine.aoiXAbsolute = left.isAbsolute;
    engine.aoiYAbsolute = top.isAbsolute;
    int result = sensor.SetImageArea(area, keepSize);
    if (result != kSuccess && !IsRefusal(result))
        result = sensor.SetImageArea(area, keepSize);
    if (result != kSuccess) {
        engine.aoiXAbsolute = wasXAbsolute;
        engine.aoiYAbsolute = wasYAbsolute;
        if (!IsRefusal(result) || sensor.geometry.image != old)
            sensor.SetImageArea(old, 0);
        return result;
    }
    // Where only the place on the sensor is another, renderers keep their memory, and its overlay.
    const bool needsMemory = hasNewSize || hasNewFlags || isForced || left.isAbsolute || top.isAbsolute;
    const bool follows = needsMemory || (capture.GetDisplayMode() & kDirectDrawDisplay);
    const int followed = follows ? FollowImageSize(*this) : kSuccess;
    const int restarted = paused.Resume();
    return followed != kSuccess ? followed : restarted;
}

int CDevice::SetAoiSequence(uint32_t on)
{
    uint32_t supported = 0, aoiMode = 0;
    if (sensor.GetAoiSequenceSupportE2v(&supported) != kSuccess || !supported)
        return kNotSupported;
    if (on && (sensor.GetAoiModeFlag() || IsSequencerActive(*this)))
        throw VYIErrorException(kNotSupported);
    queue.GetCaptureAoiMode(&aoiMode);
    const Rect area = sensor.geometry.image;
    const uint32_t height = area.height() - queue.embeddedLines; // as the application sees it
    {
        PausedLive paused(this);
        if (int result = paused.Stop())
            return result;
        if (int result = sensor.AoiSequenceCommandE2v(kSwitchMergeMode, &on, sizeof on))
            return result;
        const bool needsLines = (queue.GetBoardType() & 0x60) == 0x40 && !queue.blockStatus;
        queue.embeddedLines = on && needsLines ? 2 : 0;
        queue.SetCaptureAoiMode(on ? aoiMode | 1 : aoiMode & ~1u);
    }
    if (sensor.GetAoiModeFlag())
        return kSuccess;
    reapplyAoi = true;
    return ApplyImageAoi(static_cast<int32_t>(area.x0), static_cast<int32_t>(area.y0),
                         static_cast<int32_t>(area.width()),
                         static_cast<int32_t>(height + queue.embeddedLines), 0);
}

int CDevice::GetRopEffect(uint32_t* flags)
{
    if (!queue.IsOpen())
        return kFailure;
    if (sensor.IsSensorMirror())
        return sensor->GetMirror(flags);
    const int result = capture.GetRopEffect(flags);
    if (result == kSuccess && IsBuiltInUpsideDown(ReportedSensorId()))
        *flags ^= kUpDown;
    return result;
}

int CDevice::SetRopEffect(uint32_t effect, uint32_t binningMode)
{
    if (!queue.IsOpen())
        return kFailure;
    int result;
    if (sensor.IsSensorMirror()) {
        result = sensor.SetMirror(effect);
    } else {
        result = MirrorClassicSensor(effect, binningMode);
        if (result == kSuccess)
            queue.mirror = effect;
    }
    // The color mode stays; a sensor that isn't running yet may have none.
    const int paused = WhilePaused(*this, [&] {
        queue.SetColorMode(queue.colorMode);
        return int{kSuccess};
    });
    UpdateHotPixelGeometry();
    ResetAdaptiveHotPixelDetection();
    return result != kSuccess ? result : paused;
}

// The driver learns of the image's format; live images pause.
int CDevice::UpdateCaptureFormat(uint32_t colorMode)
{
    return WhilePaused(*this, [&] { return queue.SetColorMode(colorMode); });
}

namespace {

constexpr uint32_t kMirrorByte = 0x20; // register of most Micron sensors

struct Word // of a sensor register; the high byte comes first
{
    uint8_t high = 0, low = 0;
};

int ChangeRegister(CDrvRegisterIO& bus, uint8_t device, uint32_t address, auto change)
{
    Word value;
    const int result = bus.ReadRegister16(device, address, &value.high, &value.low);
    if (result != kSuccess)
        return result;
    change(value);
    return bus.WriteRegister16(device, address, value.high, value.low, 0);
}

// As most Micron sensors do it.
int MirrorColumns(CDrvRegisterIO& bus, uint8_t device, bool mirrored)
{
    return ChangeRegister(bus, device, kMirrorByte,
                          [&](Word& value) { value.high = WithBits(value.high, 0x40, mirrored); });
}

// A mirrored image begins at another column. When that can't be told, the sensor goes back to how it was.
int MirrorWithStart(CDrvRegisterIO& bus, uint8_t device, bool mirrored, bool wasMirrored, auto changeStart)
{
    constexpr uint32_t kColumnStart = 2;
    int result = MirrorColumns(bus, device, mirrored);
    if (result == kSuccess)
        result = ChangeRegister(bus, device, kColumnStart, changeStart);
    if (result != kSuccess)
        MirrorColumns(bus, device, wasMirrored);
    return result;
}

}

// Some cameras mirror in the sensor; the others leave it to the conversion, which bit 0x80 tells.
int CDevice::MirrorClassicSensor(uint32_t& effect, uint32_t binningMode)
{
    const uint16_t id = queue.GetSensorId();
    const SensorFamily family = FamilyOf(id);
    const bool mirrored = (effect & kLeftRight) != 0, wasMirrored = (queue.mirror & kLeftRight) != 0;
    constexpr uint16_t kMt9t001Color = 10, kMt9j001WithoutMirror = 516;

    if (family == SensorFamily::National9648) {
        uint8_t value = 0;
        const int result = bus.ReadRegister8(0x55, 0x13, &value);
        return result != kSuccess ? result
                                  : bus.WriteRegister8(0x55, 0x13, WithBits(value, 0x04, !mirrored), 0);
    }
    if (IsOneOf(id, {8, kMt9t001Color, 48, 49})) { // with MT9D001, MT9T001 and MT9M001
        std::optional<CaptureHold> hold;
        if (!queue.blockStatus || !queue.IsUsb2Board())
            hold.emplace(queue);
        int result = MirrorColumns(bus, 0x5D, mirrored);
        if (result == kSuccess && id == kMt9t001Color) { // its window begins elsewhere when it is binned
            const uint32_t before = queue.mirror.exchange(effect);
            result = sensor.ApplyAoi(sensor.geometry.image, 1);
            if (result != kSuccess) {
                queue.mirror = before;
                MirrorColumns(bus, 0x5D, wasMirrored);
                sensor.ApplyAoi(sensor.geometry.image, 1);
            }
        }
        if (result == kSuccess)
            StoreMirrorOffset(mirrored, true);
        return result;
    }
    if (IsOneOf(id, {11, 12, 47, 57})) // MT9P001
        return MirrorStopped(1, [&] {
            Word skipped;
            int result = bus.ReadRegister16(0x48, 0x23, &skipped.high, &skipped.low);
            if (result == kSuccess)
                result = MirrorWithStart(bus, 0x48, mirrored, wasMirrored, [&](Word& start) {
                    const bool even = mirrored && ((binningMode & 0x8) || (skipped.low & 3));
                    start.low = WithBits(start.low, 1, !even);
                });
            if (result == kSuccess)
                StoreMirrorOffset(mirrored, true);
            return result;
        });
    if (IsOneOf(id, {18, 19, 34, 35})) { // MT9V022
        std::optional<CaptureHold> hold;
        if (!queue.blockStatus)
            hold.emplace(queue);
        return ChangeRegister(bus, 0x48, 0x0D,
                              [&](Word& value) { value.low = WithBits(value.low, 0x20, mirrored); });
    }
    if (IsOneOf(id, {21, 23, 37, 39})) { // MT9M131 and MT9D131
        const CaptureHold hold(queue);
        return ChangeRegister(bus, 0x5D, kMirrorByte,
                              [&](Word& value) { value.low = WithBits(value.low, 0x02, mirrored); });
    }
    if (family == SensorFamily::MT9J001 && id != kMt9j001WithoutMirror)
        return MirrorStopped(2, [&] {
            uint8_t value = 0;
            int result = bus.ReadRegister8(0x10, 0x301D, &value);
            if (result == kSuccess)
                result = bus.WriteRegister8(0x10, 0x301D, WithBits(value, 0x01, mirrored), 0);
            StoreMirrorOffset(mirrored, false);
            return result;
        });

    if (mirrored)
        effect = (effect & 0xFF3F) | 0x80;
    if (family == SensorFamily::Cmosis)
        effect ^= kUpDown;
    return kSuccess;
}

// The first column of a mirrored image has another colour: the raw data are read one pixel later, here or by
// the camera itself.
void CDevice::StoreMirrorOffset(bool mirrored, bool newerCrop)
{
    if (driver.IsNetworkCamera() || (newerCrop && (queue.blockStatus || queue.status2)))
        queue.SetExtraColumns(mirrored);
    else
        queue.rawStart = mirrored;
}

// Sensors that can't be mirrored while they run. They need some images' time before they start again.
int CDevice::MirrorStopped(uint32_t firstHalves, const std::function<int()>& change)
{
    uint32_t live = 0;
    queue.IsLiveEndless(&live);
    return WhilePaused(*this, [&] {
        const int result = change();
        if (live) {
            const uint32_t time = queue.GetWantedTimeout() / 100;
            messages.SendTimedCommand(1, static_cast<uint16_t>(time * firstHalves / 2),
                                      static_cast<uint16_t>(time * firstHalves), 2 * time);
        }
        return result;
    });
}
