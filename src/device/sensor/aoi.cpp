// The area of interest: its three forms, its limits, several areas at once, and the sensor's scaler.
#include "device/sensor/kept_settings.h"

#include "base/errors.h"
#include "camera/focus.h"
#include "correction/hot_pixels.h"
#include "device/automatic/auto_contrast.h"
#include "device/automatic/auto_image_controller.h"
#include "device/automatic/auto_white_balance.h"
#include "device/board.h"
#include "device/conversion/engine.h"
#include "device/device.h"
#include "device/sensor/shown_part.h"
#include "link/settings_together.h"
#include "link/timing.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <tuple>

using camera::CCamera;
using camera::RoundDown;

namespace {

constexpr uint32_t kAutoExposureRuns = 0x40; // sensor's automatic functions

// Stops at 0 where an unsigned subtraction would wrap: 640 less 1280 gives 0, so an image larger
// than its room leaves no space to move.
uint32_t Difference(uint32_t a, uint32_t b)
{
    return a > b ? a - b : 0;
}

// The corners of Rect are inclusive, hence the - 1: a width of 640 at x = 0 ends at 639.
Rect Area(uint32_t x, uint32_t y, uint32_t width, uint32_t height)
{
    return {x, y, x + width - 1, y + height - 1};
}

}

// How many sensor pixels one image pixel spans through reduction on the board: binning by 2 with
// subsampling by 2 gives 4. ApplyAoi multiplies by it, and the limits divide by it.
uint32_t CSensorBase::BoardFactorX() const
{
    return BinningFactorX(geometry.binning.onBoard) * SubsamplingFactorX(geometry.subsampling.onBoard);
}

uint32_t CSensorBase::BoardFactorY() const
{
    return BinningFactorY(geometry.binning.onBoard) * SubsamplingFactorY(geometry.subsampling.onBoard);
}

// ---- Setting the area

int CSensorBase::ApplyAoi(const Rect& wanted, uint32_t moveOnly)
{
    // The area is rounded and checked in image pixels, then converted to sensor pixels and
    // programmed. Only after that do trigger, exposure, buffers and the areas of other functions
    // follow. Until ProgramAoi has succeeded, geometry stays untouched.
    const bool hasSteps = camera->RoundsPlace();
    const bool ignoresPlace = Traits().ignoresPlace; // older files have one
    const uint32_t stepX = camera->PositionStepTaken(GetAoiPosXInc());
    // Only the place is rounded, the size stays as wanted: with a step of 4, x0 = 103 becomes 100
    // and x1 moves along by 3.
    const Rect area = ignoresPlace ? Area(0, 0, wanted.width(), wanted.height())
                      : hasSteps   ? Area(RoundDown(wanted.x0, stepX), RoundDown(wanted.y0, GetAoiPosYInc()),
                                          wanted.width(), wanted.height())
                                   : wanted;
    const Rect old = geometry.image;
    const bool sameSize = area.width() == old.width() && area.height() == old.height();
    // A wish to move only is dropped when the size differs too, because then exposure, timing and
    // buffers must follow.
    const bool move = moveOnly && sameSize;

    // Asked before anything changes, so a failure here leaves sensor and geometry alone. The
    // answer is needed later for the frames until the sensor settles.
    uint32_t triggered = 0;
    if (!m_base.link.IsTriggerActive(&triggered))
        return kFailure;
    if (int code = CheckAoi(area, geometry.maxWidth, geometry.maxHeight); code != kSuccess)
        return code;
    // With a board factor of 2, x0 = 100 and width 640 become 200 and 1280 on the sensor.
    const Rect onSensor = Area(area.x0 * BoardFactorX(), area.y0 * BoardFactorY(),
                               area.width() * BoardFactorX(), area.height() * BoardFactorY());

    // An IMX takes even a move only in standby. Its images go on when all that describes them has followed.
    const bool stopsImages = !move || Family() == SensorFamily::SonyImx;
    // Declared outside the condition so that it lives until the function returns, on the early
    // returns as well.
    PausedLive live(m_device);
    if (stopsImages && m_device)
        live.Pause();
    // Leaving here keeps geometry.image as it was. SetImageArea takes just that as the sign that
    // nothing has reached the sensor.
    if (int code = ProgramAoi(onSensor, move); code != kSuccess)
        return code;

    m_unrestored.reset(); // the application carries on from what a failed start has left
    RenewRowReadout();

    // The sensor has the new area: whatever fails from here on, the rest has to follow it.
    int result = move ? kSuccess : UpdateTriggerWord(); // a row takes another time
    // Image and sensor areas are kept together, in their two units. The calls below work with the
    // new values, so this must come before the exposure follows.
    geometry.image = area;
    geometry.sensor = onSensor;
    if (ignoresPlace)
        geometry.x = geometry.y = 0;
    const double frames = camera->FramesUntilSettled(triggered);
    const int followed = move ? kSuccess : FollowAoiWithExposure(frames);
    // The list is built before the loop runs, so the buffers learn the new size even when the
    // exposure has failed. The first failure is the one returned.
    for (const int code : {followed, m_base.link.SetCaptureAoiSize(area)}) {
        if (result == kSuccess)
            result = code;
    }
    m_base.link.SetAoiRect(onSensor);

    if (!move) {
        // Needed only for a new size; a mere move keeps timing, exposure and dependent areas.
        m_base.link.SetSize(onSensor.width(), onSensor.height());
        if (settings.triggerMode == 0)
            LetImagesPass(camera->SettlingMs(frames, settings.frameRate));
        // The areas are reset even when the same area is set again; the flag only decides whether
        // the focus starts anew.
        const int reset = ResetDependentAreas(area != old);
        if (result == kSuccess)
            result = reset;
    }
    // Done for moves and after failures too, since the correction depends on where the image now
    // lies on the sensor.
    MoveHotPixels(m_device);
    return result;
}

// The module clock follows only an area that the camera has accepted.
int CSensorBase::ProgramAoi(const Rect& onSensor, bool move)
{
    const int code = camera->SetAoi(onSensor, move);
    if (code == kSuccess)
        FollowModuleClock();
    return code;
}

// Finds the exposure for the new area, applies it and then tells the link which frame rate to
// expect. The wish is kept apart from what the sensor made of it, so that repeated area changes
// don't add up their rounding.
int CSensorBase::FollowAoiWithExposure(double frames)
{
    double shortest = 0, longest = 0, step = 0;
    const bool isRangeKnown = GetExposureRange(&shortest, &longest, &step) == kSuccess;
    const bool unset = settings.exposure == 0;
    // What the last area has rounded off comes back.
    const bool isFollowed = settings.exposure == m_followedExposure.reached;
    const double wish = isFollowed ? m_followedExposure.wanted : settings.exposure;
    const bool isSlowedDown = Family() == SensorFamily::Zent; // by exposures beyond the range
    // An exposure of 0 means not set yet and becomes the longest possible. Otherwise the wish is
    // held within the range, where the shortest has the last word; without a known range it goes
    // out unchanged.
    const double wanted = !isRangeKnown ? wish
                          : unset       ? longest
                                        : std::max(isSlowedDown ? wish : std::min(wish, longest), shortest);
    const bool exposed = ApplyExposureAndTrigger(wanted, Traits().exposesWholeFrames) != -1.0;
    RenewTiming(*this);
    // Cleared before the test, so a failed or strongly changed exposure leaves nothing to come
    // back.
    m_followedExposure = {};
    // A sensor that exposes by itself has another one than was wanted, which isn't to come back.
    const bool isRounded = std::abs(wanted - settings.exposure) <= 2 * step;
    if (exposed && isRounded)
        m_followedExposure = {wanted, settings.exposure};

    // The sensor may then choose an exposure up to the longest at any time, so the timeout can't
    // go by the one that was set.
    uint32_t automatic = 0;
    if (camera->GetSensorAutoState(&automatic) == kSuccess && (automatic & kAutoExposureRuns))
        m_base.link.GetTimeoutControl()->SetLongExposure(true, longest);
    // While images take several frames to settle, the link has to expect fewer: 30 per second and
    // 2 frames give 15.
    m_base.link.SetFrameRate(settings.frameRate / frames);
    return exposed || !IsCcdSensor() ? kSuccess
                                     : kFailure; // a CCD learns its frame's length with the exposure
}

// The areas of all automatic functions become the whole image.
int CSensorBase::ResetDependentAreas(bool changed)
{
    // Without a device there are no such functions in the library, but those on the sensor are
    // still reset below.
    if (m_device) {
        m_device->autoContrast.OnAoiChanged(0, 0, 0, 0);
        m_device->autoWhiteBalance.SetAoi(0, 0, 0, 0);
        auto& controller = m_device->controls.GetAutoImageController();
        VY_PEAK_WHITE configuration = controller.GetConfiguration();
        configuration.area = {};
        // Only the area is replaced; the rest of the configuration is read first and handed back
        // as it was.
        controller.SetConfiguration(configuration);
    }
    uint32_t functions = 0;
    int code = camera->GetSensorAutoSupport(&functions);
    if (code == kSuccess && functions)
        code = camera->SetAoiExt(0, 0, 0, 0);
    // A camera without such an area is no failure, so the focus still gets its turn.
    if (code != kSuccess && code != kNotSupported)
        return code;
    if (m_focus && changed)
        RestartFocus();
    return kSuccess;
}

// Expects m_focus to be set, which the callers check. Whether autofocus runs must be read before
// it is switched off, as it is switched on again only when it was known to run.
void CSensorBase::RestartFocus()
{
    uint32_t automatic = 0, middle = 1;
    const int known = Guarded([&] { // the area changes also when the lens doesn't answer
        Check(m_focus->Focus(VY_FOCUS_GET_AUTO, &automatic, sizeof automatic));
    });
    m_focus->Focus(VY_FOCUS_AUTO_OFF, nullptr, 0);
    m_focus->Focus(VY_FOCUS_SET_AREA_PRESET, &middle, sizeof middle);
    if (known == kSuccess && automatic)
        m_focus->Focus(VY_FOCUS_AUTO_ON, nullptr, 0);
}

// Works in image pixels. While settings are restored, the width step and the least size aren't
// enforced, because the modes on which they depend may not be back yet.
int CSensorBase::CheckAoi(const Rect& area, uint32_t maxWidth, uint32_t maxHeight)
{
    if (Traits().hasAnySize)
        return kSuccess; // the camera object refuses all others
    const uint32_t width = area.width(), height = area.height();
    const uint32_t subsampling = geometry.subsampling.mode, binning = geometry.binning.mode;
    uint32_t step = GetAoiWidthInc();
    // A step of 0 would divide by zero in the remainder below.
    step = step ? step : 4;
    // A mirror may have changed the step since the width was set.
    const bool isNewWidth = !m_isRestoring && width != geometry.image.width();
    // With a step of 4 a new width of 642 is refused, while a width already in use passes. Odd
    // heights are left to CCD cameras.
    if ((isNewWidth && width % step != 0) || (height % 2 != 0 && !IsCcdCamera()))
        return kInvalidImageSize;
    // So may the colour mode have changed the least size.
    const bool isTooSmall =
        height < GetAoiHeightMin(subsampling, binning) || width < GetAoiWidthMin(subsampling, binning);
    if (isTooSmall && !m_isRestoring)
        return kInvalidImageSize;

    SensorInfoRecord info;
    if (int code = GetSensorInfo(&info); code != kSuccess)
        return code;
    const uint32_t modes = subsampling | binning;
    // Such a sensor reads more than the image shows and scales afterwards, so its edges can't be
    // judged by the image's size.
    const bool scaledLater = Traits().readsMoreToScale && camera->keepSettings;
    // With a vertical mode on, the lower edge must fit: y0 = 200 and height 600 exceed a maxHeight
    // of 768.
    if ((modes & camera::kVerticalModes) && !scaledLater && area.y0 + height > maxHeight)
        return kInvalidParameter;
    if ((modes & camera::kHorizontalModes) && !scaledLater && area.x0 + width > maxWidth)
        return kInvalidParameter;
    // For a CCD the least height holds even while settings are restored, when the test above lets
    // it pass.
    return IsCcdSensor() && height < GetAoiHeightMin(0, 0) ? kInvalidParameter : kSuccess;
}

// What stays keeps its measure at full resolution, which the image's factors may have rounded.
int CSensorBase::SetImageArea(const Rect& area, uint32_t moveOnly)
{
    // A full copy, because old has to keep the former image while geometry changes.
    const SensorGeometry before = geometry;
    const Rect& old = before.image;
    // Measures go to full resolution by the factor: x = 101 shown with factor 2 is image column
    // 50, which would come back as 100. The comparisons below restore 101 when the column hasn't
    // changed.
    SetImageAoiScaled(area.x0, area.y0, area.width(), area.height());
    if (area.x0 == old.x0)
        geometry.x = before.x;
    if (area.y0 == old.y0)
        geometry.y = before.y;
    if (area.width() == old.width())
        geometry.width = before.width;
    if (area.height() == old.height())
        geometry.height = before.height;

    const int code = ApplyAoi(area, moveOnly);
    // Undone only if ApplyAoi stopped before the sensor took the area. After a later failure the
    // sensor has the new one, and geometry must keep describing it.
    if (code != kSuccess && geometry.image == old)
        geometry = before;
    return code;
}

int CSensorBase::SetImagePos(int32_t x, int32_t y)
{
    const Rect& now = geometry.image;
    // The 0 makes even a shift take the full path in ApplyAoi: images pause, and exposure and
    // dependent areas are set anew.
    return SetImageArea(Area(static_cast<uint32_t>(x), static_cast<uint32_t>(y), now.width(), now.height()),
                        0);
}

// Position and size change at once: a merged image may fit nowhere on the sensor.
int CSensorBase::ShowWholeSensorAgain()
{
    uint32_t width = 0, height = 0;
    if (const int code = camera->GetSensorArraySize(&width, &height); code != kSuccess)
        return code;
    settings.mostMergedLines = static_cast<int32_t>(height); // as the most lines of an image
    return SetImageArea(Area(0, 0, width, height), 0);
}

// The reverse of the division in FollowScaler: 640 columns with a factor of 2 are kept as 1280.
void CSensorBase::SetImageAoiScaled(uint32_t x, uint32_t y, uint32_t width, uint32_t height)
{
    geometry.x = x * geometry.FactorX();
    geometry.width = width * geometry.FactorX();
    geometry.y = y * geometry.FactorY();
    geometry.height = height * geometry.FactorY();
}

void CSensorBase::UpdateMaxImageSize()
{
    SensorInfoRecord info;
    if (GetSensorInfo(&info) != kSuccess)
        return;
    // With steps of 4 and 2, a sensor width of 2054 at factor 1.5 gives 1369 and then 1368. If the
    // sensor's data can't be read, the former limits stay.
    const uint32_t stepX = Traits().hasAnySize ? 1 : 4, stepY = Traits().hasAnySize ? 1 : 2;
    geometry.maxWidth = RoundDown(static_cast<uint32_t>(info.width / geometry.FactorX()), stepX);
    geometry.maxHeight = RoundDown(static_cast<uint32_t>(info.height / geometry.FactorY()), stepY);
}

// ---- Limits

uint32_t CSensorBase::CameraLimit(Question<uint32_t> question, uint32_t boardFactor, uint32_t step)
{
    uint32_t value = 0;
    if ((camera.get()->*question)(&value) != kSuccess)
        return 0;
    // Some cameras count sensor pixels: a limit of 1300 with a board factor of 4 gives 325, and
    // 324 with a step of 4.
    return Traits().boardReduction.limitsCountSensorPixels ? RoundDown(value / boardFactor, step) : value;
}

uint32_t CSensorBase::GetAoiPosXMin()
{
    return Value(&CCamera::GetAoiPosXMin, 0);
}

uint32_t CSensorBase::GetAoiPosYMin()
{
    return 0;
}

uint32_t CSensorBase::GetAoiPosXMax()
{
    if (Traits().hasFixedPlace)
        return 0;
    if (camera->TellsLimits())
        return CameraLimit(&CCamera::GetAoiPosXMax, BoardFactorX(), GetAoiPosXInc());
    // The room that the present width leaves: 1280 less 640 allows positions up to 640.
    return RoundDown(Difference(geometry.maxWidth, geometry.image.width()), GetAoiPosXInc());
}

uint32_t CSensorBase::GetAoiPosYMax()
{
    if (Traits().hasFixedPlace)
        return 0;
    if (camera->TellsLimits())
        return CameraLimit(&CCamera::GetAoiPosYMax, BoardFactorY(), GetAoiPosYInc());
    // Lines that the link embeds add to the room: 1024 lines and 2 embedded ones let an image of
    // 1000 start as low as 26.
    const uint32_t lines = geometry.maxHeight + m_base.link.embeddedLines;
    return RoundDown(Difference(lines, geometry.image.height()), GetAoiPosYInc());
}

uint32_t CSensorBase::GetAoiWidthMax()
{
    if (!camera->TellsLimits())
        return RoundDown(Difference(geometry.maxWidth, geometry.image.x0), GetAoiPosXInc());
    return CameraLimit(&CCamera::GetAoiWidthMax, BoardFactorX(), GetAoiWidthInc());
}

uint32_t CSensorBase::GetAoiHeightMax()
{
    if (!camera->TellsLimits())
        return RoundDown(Difference(geometry.maxHeight, geometry.image.y0), GetAoiPosYInc());
    return CameraLimit(&CCamera::GetAoiHeightMax, BoardFactorY(), GetAoiHeightInc());
}

uint32_t CSensorBase::GetAoiWidthMin(uint32_t, uint32_t binning)
{
    uint32_t width = 0;
    // Least and greatest width are then the same, so CheckAoi accepts no narrower one.
    if (camera->GetBinnedWidthMin(binning, &width) != kSuccess) // a fixed width
        return GetAoiWidthMax();
    if (!Traits().boardReduction.shrinksWidths)
        return width;
    // The board's reduction narrows the image, but never below 16: a camera minimum of 32 with a
    // factor of 4 gives 16 and not 8.
    return std::max(RoundDown(width / BoardFactorX(), GetAoiWidthInc()), 16u);
}

uint32_t CSensorBase::GetAoiHeightMin(uint32_t, uint32_t)
{
    uint32_t height = 0;
    if (camera->GetAoiHeightMin(&height) != kSuccess)
        return GetAoiHeightMax();
    // Held to the room below y0, so that the least height of a CCD never exceeds its greatest.
    return IsCcdSensor() ? std::min(height, GetAoiHeightMax()) : height;
}

uint32_t CSensorBase::GetAoiPosXInc()
{
    return Value(&CCamera::GetAoiPosXInc, 4);
}

uint32_t CSensorBase::GetAoiPosYInc()
{
    return Value(&CCamera::GetAoiPosYInc, 2);
}

uint32_t CSensorBase::GetAoiWidthInc()
{
    const uint32_t step = Value(&CCamera::GetAoiWidthInc, 4);
    // The step is halved once whatever the factor, so 8 becomes 4 for a factor of 2 as for 4.
    return Traits().boardReduction.shrinksWidths && BoardFactorX() > 1 ? step / 2 : step;
}

uint32_t CSensorBase::GetAoiHeightInc()
{
    return Value(&CCamera::GetAoiHeightInc, 2);
}

int CSensorBase::GetAutoAoiMt9v022(uint32_t* x, uint32_t* y, uint32_t* width, uint32_t* height)
{
    return camera->GetAutoAoi(x, y, width, height);
}

// ---- Several areas

int CSensorBase::GetMultiAoiSupport(VY_AOI_LIST* list)
{
    // The caller sets count and provides as many areas. They are cleared first, so entries that
    // the camera doesn't fill read as zero.
    std::fill_n(list->areas, list->count, VY_AOI_AREA{});
    return camera->GetMultiAoiSupport(list);
}

int CSensorBase::GetDefaultMultiAoi(VY_AOI_LIST* list)
{
    std::fill_n(list->areas, list->count, VY_AOI_AREA{});
    return camera->GetDefaultMultiAoi(list);
}

int CSensorBase::ApplyMultiAoi(VY_AOI_LIST* list)
{
    const int code = camera->ApplyMultiAoi(list);
    // Only a success sets the flag; a refused list leaves the former state.
    if (code == kSuccess)
        m_multiAoiApplied = true;
    MoveHotPixels(m_device);
    return code;
}

// Needs both: a list applied through this object, and a camera that still has several areas on.
int CSensorBase::IsMultiAoiApplied(uint32_t* applied)
{
    *applied = m_multiAoiApplied && GetAoiModeFlag();
    return kSuccess;
}

uint32_t CSensorBase::GetAoiModeFlag()
{
    return Value(&CCamera::IsMultiAoiOn, 0);
}

int CSensorBase::SetLineAoiList(const void* list, uint32_t size)
{
    const int code = camera->SetLineAoiList(list, size);
    // A list of lines replaces the areas, so they no longer count as applied.
    if (code == kSuccess)
        m_multiAoiApplied = false;
    MoveHotPixels(m_device);
    return code;
}

int CSensorBase::AoiSequenceCommandE2v(uint32_t command, void* buffer, uint32_t size)
{
    return camera->AoiSequenceCommand(command, buffer, size);
}

int CSensorBase::GetAoiSequenceSupportE2v(uint32_t* support)
{
    *support = 0;
    const int code = camera->AoiSequenceCommand(VY_AOI_SEQUENCE_CAPS, support, sizeof *support);
    // A camera without sequences is a valid answer: success, with 0 as the support.
    return code == kNotSupported ? kSuccess : code;
}

// ---- Scaler

int CSensorBase::GetSensorScalerInfo(void* info, uint32_t size)
{
    VY_SENSOR_SCALER scaler{};
    // The size must match exactly. The camera fills a local record that is copied only on success,
    // so the caller's buffer stays unchanged on failure.
    if (!info || size != sizeof scaler)
        return kInvalidParameter;
    const int code = camera->GetScalerInfo(&scaler);
    if (code == kSuccess)
        std::memcpy(info, &scaler, sizeof scaler);
    return code;
}

int CSensorBase::SetSensorScaler(uint32_t mode, double factor)
{
    // Bit 0 switches the scaler on. Without it only mode 0 is accepted, which switches it off at a
    // factor of 1.
    const bool on = mode & 1;
    VY_SENSOR_SCALER scaler{};
    if (on) {
        if (camera->GetScalerInfo(&scaler) != kSuccess)
            return kInvalidParameter;
        // The factor must be a multiple of the increment: with 0.25, 1.5 passes and 1.6 throws.
        if (factor < scaler.min || factor > scaler.max || std::fmod(factor, scaler.inc) != 0)
            throw VYIErrorException(kInvalidParameter);
    } else if (mode != 0)
        return kInvalidParameter;

    const int code = ApplyScaler(mode, on ? factor : 1.0);
    // Goes by geometry and not by the argument, because ApplyScaler puts the former factor back
    // when it fails.
    if (m_device)
        m_device->conversion.HotPixels().SetSensorScalingActive(geometry.scaler > 1.0);
    return code;
}

int CSensorBase::ApplyScaler(uint32_t mode, double factor)
{
    // Read before any change, since it is needed to put the scaler back.
    VY_SENSOR_SCALER former{};
    if (int code = camera->GetScalerInfo(&former); code != kSuccess)
        return code;
    // A copy, so that the new size can be worked out and refused without touching the real
    // geometry.
    SensorGeometry scaled = geometry;
    scaled.scaler = factor;
    // From the kept full width, not from the present image, so repeated scaling loses nothing.
    // With 1280 and a factor of 1.5 it is 853, rounded to 852.
    uint32_t width = RoundDown(static_cast<uint32_t>(scaled.width / scaled.FactorX()), 4);
    uint32_t height = RoundDown(static_cast<uint32_t>(scaled.height / scaled.FactorY()), 2);
    uint32_t minWidth = 0, minHeight = 0;
    // A question that fails leaves its minimum at 0, which then limits nothing.
    camera->GetScaledWidthMin(factor, &minWidth);
    camera->GetAoiHeightMin(&minHeight);
    // Too small a result is refused only when a scaler mode is set. Switching off must work
    // regardless, so there the size is raised to the minimum below.
    if (mode != 0 && (width < minWidth || height < minHeight))
        return kInvalidParameter;
    // A subsampled image has at least this size, also when the area that it was made from has become smaller.
    width = std::max(width, minWidth);
    height = std::max(height, minHeight);

    // Taken now because the changes below may alter it; sensors that read more to scale get it
    // back at the end.
    const double exposure = GetCurrentExposure();
    const SensorGeometry before = geometry;
    // The area comes last because its limits and timing depend on the scaler and the pixel clock.
    const int code = Guarded([&] {
        Check(camera->SetScaler(mode, factor));
        Check(LimitPixelClock());
        Check(FollowScaler(factor, width, height));
    });
    if (code != kSuccess) { // sensor and buffers would have different sizes
        // Geometry first, then the scaler, then the area: ApplyAoi checks and converts with the
        // geometry that it finds.
        geometry = before;
        std::ignore = camera->SetScaler(former.mode, former.factor); // the first failure counts
        std::ignore = ApplyAoi(before.image, 0);
    } else if (m_focus && geometry.image != before.image)
        RestartFocus();
    // Also after a failure, since the steps back have changed the timing as well.
    if (Traits().readsMoreToScale) {
        ApplyTiming(settings.frameRate);
        ApplyExposureAndTrigger(exposure, 0);
    }
    return code;
}

// The same part of the sensor, in an image of another size.
int CSensorBase::FollowScaler(double factor, uint32_t width, uint32_t height)
{
    // Must come first: the factors, the maximum size and the place below are all worked out with
    // the new scaler.
    geometry.scaler = factor;
    UpdateMaxImageSize();
    const uint32_t widthStep = GetAoiWidthInc(), heightStep = GetAoiHeightInc();
    // Moves the image back until it fits: column 700 with 852 columns out of 1280 becomes 428.
    const auto place = [](double set, uint32_t most) { return std::min(static_cast<uint32_t>(set), most); };
    const uint32_t left =
        RoundDown(place(geometry.x / geometry.FactorX(), Difference(geometry.maxWidth, width)), 4);
    const uint32_t top =
        RoundDown(place(geometry.y / geometry.FactorY(), Difference(geometry.maxHeight, height)), 2);
    // Set before ApplyAoi, which therefore sees no change of area and leaves the focus alone;
    // ApplyScaler restarts it by comparing with the image from before.
    geometry.image =
        Area(RoundDown(left, GetAoiPosXInc()), RoundDown(top, GetAoiPosYInc()),
             RoundDown(width, widthStep ? widthStep : 4), RoundDown(height, heightStep ? heightStep : 2));
    // The size already equals the one in geometry, so only the 0 for moveOnly makes exposure,
    // buffers and timing follow.
    return ApplyAoi(geometry.image, 0);
}
