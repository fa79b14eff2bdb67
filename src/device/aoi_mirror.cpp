// The image's area on the sensor, and mirrored images.
#include "base/errors.h"
#include "device/capture/engine.h"
#include "device/conversion/engine.h"
#include "device/device.h"
#include "device/device_support.h"
#include "device/sensor/kept_settings.h"
#include "device/sensor/sensor_base.h"
#include "device/sequencer/control.h"
#include "device/watched_stream.h"
#include "img/conversion_request.h"
#include "link/control.h"

#include <tuple>
#include <utility>

namespace {

// Positions carry a flag: the image stands in memory where it stands on the sensor. There are three bits for
// it.
constexpr int32_t kAbsoluteBits = VY_AOI_ABSOLUTE | 0x10000 | 0x8000;

// Splits a position word into the coordinate, its low 15 bits, and the flag, for which any one of
// the three bits is enough. 0x8010 gives 16 and absolute.
struct Position
{
    explicit Position(int32_t word) : value(word & 0x7FFF), isAbsolute((word & kAbsoluteBits) != 0) {}

    uint32_t value;
    bool isAbsolute;
};

}

// Moves or resizes the image area. With keepSize set, a new size is refused and live images aren't
// stopped first. An area that fails is replaced by the old one, so geometry and flags keep
// describing the same image.
int CDevice::ApplyImageAoi(int32_t x, int32_t y, int32_t width, int32_t height, uint32_t keepSize)
{
    if (link.board.IsMulticast())
        sensor.UpdateMaxImageSize(); // its own host may have changed the image
    if (x < 0 || y < 0 || width < 16 || height < 1)
        return kInvalidParameter;
    const Position left(x), top(y);
    const auto newWidth = static_cast<uint32_t>(width), newHeight = static_cast<uint32_t>(height);
    // Corners are inclusive: left 8 and width 16 end at 23.
    const Rect area{left.value, top.value, left.value + newWidth - 1, top.value + newHeight - 1};
    const Rect old = sensor.geometry.image;
    const bool hasNewSize = newWidth != old.width() || newHeight != old.height();
    const bool isTooLarge =
        newWidth > sensor.geometry.maxWidth || newHeight > sensor.geometry.maxHeight + link.embeddedLines;
    if (hasNewSize && (keepSize || isTooLarge)) // merged images are higher than the sensor
        return kInvalidParameter;
    if (hasNewSize && sequencer::KeepsImageSize(*this))
        return kNotSupported;

    const bool wasXAbsolute = conversion.aoiXAbsolute, wasYAbsolute = conversion.aoiYAbsolute;
    const bool hasNewFlags = left.isAbsolute != wasXAbsolute || top.isAbsolute != wasYAbsolute;
    // Clears the request as it is read, so it forces a single pass. The refusals above return
    // earlier and leave it standing.
    const bool isForced = std::exchange(reapplyAoi, false);
    if (area == old && !hasNewFlags && !isForced)
        return kSuccess;

    PausedLive paused(this);
    if (!keepSize)
        if (int result = paused.Stop())
            return result;
    conversion.aoiXAbsolute = left.isAbsolute;
    conversion.aoiYAbsolute = top.isAbsolute;
    int result = sensor.SetImageArea(area, keepSize);
    // A refusal is final; other failures get a second try.
    if (result != kSuccess && !IsRefusal(result))
        result = sensor.SetImageArea(area, keepSize);
    if (result != kSuccess) {
        conversion.aoiXAbsolute = wasXAbsolute;
        conversion.aoiYAbsolute = wasYAbsolute;
        // After a refusal the old area is written back only if the geometry has moved away from
        // it. After other failures the sensor's state is uncertain, so it is written regardless.
        if (!IsRefusal(result) || sensor.geometry.image != old)
            std::ignore = sensor.SetImageArea(old, 0); // the first failure counts
        return result;
    }
    // Where only the place on the sensor is another, displays keep their memory, and what was drawn over it.
    const bool needsMemory = hasNewSize || hasNewFlags || isForced || left.isAbsolute || top.isAbsolute;
    // An absolute position takes this path even for a mere move, because the image's place in
    // memory moves with it.
    const int followed = needsMemory ? FollowImageSize(*this) : kSuccess;
    // Live images resume even if the memory couldn't follow; that earlier error is the one
    // returned.
    const int restarted = paused.Resume();
    return followed != kSuccess ? followed : restarted;
}

// Lack of support is returned as a code, but switching on beside the sensor's AOI mode or a
// running sequencer throws.
int CDevice::SetAoiSequence(uint32_t on)
{
    uint32_t supported = 0, aoiMode = 0;
    if (sensor.GetAoiSequenceSupportE2v(&supported) != kSuccess || !supported)
        return kNotSupported;
    if (on && (sensor.GetAoiModeFlag() || IsSequencerActive(*this)))
        throw VYIErrorException(kNotSupported);
    link.GetCaptureAoiMode(&aoiMode);
    const Rect area = sensor.geometry.image;
    // Taken off with the old count of embedded lines and added again with the new one. 1026 rows
    // with 2 embedded lines are kept as 1024, and switching off then asks for 1024.
    const uint32_t height = area.height() - link.embeddedLines; // as the application sees it
    {
        // The block ends this pause before ApplyImageAoi begins its own.
        PausedLive paused(this);
        if (int result = paused.Stop())
            return result;
        if (int result = sensor.AoiSequenceCommandE2v(VY_AOI_SET_SEQUENCE, &on, sizeof on))
            return result;
        const bool needsLines = (link.board.type & 0x60) == 0x40 && !link.board.blockStatus;
        link.embeddedLines = on && needsLines ? 2 : 0;
        // Changes bit 0 alone; the other mode bits go back as they were read.
        if (int result = link.SetCaptureAoiMode(on ? aoiMode | 1 : aoiMode & ~1u))
            return result;
    }
    if (sensor.GetAoiModeFlag())
        return kSuccess;
    // The area may equal the present one, and ApplyImageAoi would then return before writing
    // anything.
    reapplyAoi = true;
    // Builds the word that Position takes apart again, so the flags survive the round trip.
    const auto place = [](uint32_t position, bool isAbsolute) {
        return static_cast<int32_t>(position) | (isAbsolute ? VY_AOI_ABSOLUTE : 0);
    };
    return ApplyImageAoi(place(area.x0, conversion.aoiXAbsolute), place(area.y0, conversion.aoiYAbsolute),
                         static_cast<int32_t>(area.width()),
                         static_cast<int32_t>(height + link.embeddedLines), 0);
}

int CDevice::GetRopEffect(uint32_t* flags)
{
    if (!link.IsOpen())
        return kFailure;
    // An effect still waiting for the sensor goes before what the hardware reports.
    if (const uint32_t* toCome = sensor.MirrorToCome()) {
        *flags = *toCome;
        return kSuccess;
    }
    if (sensor.IsSensorMirror())
        return sensor->GetMirror(flags);
    const int result = capture.GetRopEffect(flags);
    // Mirror inverts this bit for such sensors; inverting it again gives the effect as the caller
    // asked for it.
    if (TraitsOf(ShownSensorId(*this)).isUpsideDown)
        *flags ^= VY_MIRROR_UP_DOWN;
    *flags |= sensor->GetColumnMirror();
    return result;
}

int CDevice::SetRopEffect(uint32_t effect)
{
    if (!link.IsOpen())
        return kFailure;
    const int result = WhilePaused(*this, [&] {
        const int mirrored = Mirror(effect);
        // Recorded only after success, or GetRopEffect would report an effect that was refused.
        if (uint32_t* toCome = sensor.MirrorToCome(); toCome && mirrored == kSuccess)
            *toCome = effect;
        // Stays; a sensor that isn't running yet may have none.
        std::ignore = link.SetColorMode(link.colorMode);
        std::ignore = UpdateHotPixelGeometry();
        return mirrored;
    });
    // Done even after a failure: pixels found in one orientation don't fit another.
    ResetAdaptiveHotPixelDetection();
    return result;
}

// A sensor turns its images, or only their columns, or nothing; the conversion does the rest.
int CDevice::Mirror(uint32_t effect)
{
    const SensorTraits& traits = TraitsOf(ShownSensorId(*this));
    const bool bySensor = sensor.IsSensorMirror();
    const int code = bySensor ? sensor.SetMirror(effect) : sensor->SetColumnMirror(effect);
    // A sensor without a column mirror may say kNotSupported, and the conversion takes over. Where
    // the sensor does the mirroring itself, each failure ends here.
    if (code != kSuccess && (bySensor || code != kNotSupported))
        return code;
    // Collects what the sensor leaves undone. If both directions are asked for and only the column
    // mirror worked, up-down remains; if that wasn't supported either, both do.
    uint32_t rest = 0;
    if (!bySensor || !traits.mirrorsRowsToo)
        rest |= effect & VY_MIRROR_UP_DOWN;
    if (code != kSuccess && (effect & VY_MIRROR_LEFT_RIGHT))
        rest |= renderer::Mirrored;
    // On an upside-down sensor, effect 0 still needs the rows turned, while a request for up-down
    // cancels out.
    link.mirror = traits.isUpsideDown ? rest ^ VY_MIRROR_UP_DOWN : rest;
    return kSuccess;
}

// The driver learns of the image's format; live images pause.
int CDevice::UpdateCaptureFormat(uint32_t colorMode)
{
    return WhilePaused(*this, [&] { return link.SetColorMode(colorMode); });
}
