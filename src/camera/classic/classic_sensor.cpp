/*
 * Answers questions about a sensor out of the facts picked by its id, and refuses by return code
 * what it has no answer for. Derived classes override the operations and call the helpers at the
 * end: a clock change goes from IsClockAllowed through ChangeBoardClock to the board, a window
 * from IsWindowValid over the class's own register writes to FinishWindow. The mirror flag is
 * state kept here, set once MirrorColumns has succeeded.
 */
#include "camera/classic/classic_sensor.h"

#include "base/errors.h"
#include "camera/formats.h"
#include "camera/truncate.h"
#include "link/control.h"
#include "platform/system.h"

#include <algorithm>
#include <cstring>
#include <tuple>

namespace {

// These answer a bad buffer by code, unlike the functions of camera objects.
int Answer(bool asked, void* buffer, uint32_t size, uint32_t value, int otherwise)
{
    // A command that isn't answered gets its refusal before the buffer is looked at, so the buffer
    // may be null there.
    if (!asked)
        return otherwise;
    if (!buffer || size != sizeof value)
        return kInvalidParameter;
    std::memcpy(buffer, &value, sizeof value);
    return kSuccess;
}

// Sharpness and saturation: all questions get a 0, only the first counts as answered.
int AnswerLevel(uint32_t command, void* buffer, uint32_t size)
{
    if (!buffer || size != sizeof(uint32_t))
        return kInvalidParameter;
    // Commands 1 to 5 zero the buffer and are refused all the same; from 6 on it stays untouched.
    if (command > 5)
        return kNotSupportedByCamera;
    std::memset(buffer, 0, size);
    return command == 0 ? kSuccess : kNotSupportedByCamera;
}

}

// The facts are held by reference, so what FactsOf returns has to outlive this object.
ClassicSensor::ClassicSensor(uint16_t sensorId, CDriverBase& device)
    : CCamera(sensorId, device), facts(FactsOf(sensorId))
{
}

int ClassicSensor::PrepareReset(uint32_t clock)
{
    platform::SleepMs(20);
    // The qualified call sends the clock straight to the board, even where a class overrides
    // ApplyPixelClock; a sensor clocked by its start gets none here.
    return TraitsOf(m_sensorId).clockedByStart ? kSuccess : ClassicSensor::ApplyPixelClock(clock, 0);
}

bool ClassicSensor::RestoresRate() const
{
    const SensorTraits& traits = facts.traits;
    return !traits.exposureLengthensFrame && !traits.takesRateLast && !traits.hasProcessor &&
           !IsCcd(facts.family);
}

int ClassicSensor::GetGlobalShutterState(uint32_t* on)
{
    return TraitsOf(m_sensorId).startsRowsTogether ? kSuccess : Give(on, 0, kNotSupported);
}

int ClassicSensor::GetAoi(Rect* area)
{
    // Corners are inclusive: a width of 1280 ends at 1279. A class whose facts leave the size at 0
    // needs its own answer, as 0 - 1u wraps round.
    return Give(area, {0, 0, facts.width - 1u, facts.height - 1u},
                facts.family == SensorFamily::None ? kInvalidParameter : kSuccess);
}

// None: the greatest.
int ClassicSensor::GetAoiHeightMin(uint32_t* value)
{
    return Give(value, facts.minHeight, facts.minHeight ? kSuccess : kNotSupported);
}

int ClassicSensor::GetSensorInfo(SensorInfoRecord* info)
{
    if (facts.family == SensorFamily::None)
        return kInvalidParameter;
    const bool color = IsColor();
    FillSensorInfo(info, {.model = Name(),
                          .color = uint8_t(color ? VY_SENSOR_BAYER : VY_SENSOR_MONO),
                          .width = facts.width,
                          .height = facts.height,
                          .pixelSize = facts.pixelSize,
                          .globalShutter = facts.hasGlobalShutter});
    info->masterGain = !color || facts.colorHasMasterGain;
    return kSuccess;
}

std::string ClassicSensor::Name() const
{
    // The id has to lie in one of the ranges, ends included, as the entry found is used directly.
    const auto found = std::ranges::find_if(
        facts.ids, [this](const NamedIds& ids) { return m_sensorId >= ids.first && m_sensorId <= ids.last; });
    return ModelName(m_device.link.board, found->code, NamedSpectrum(), found->suffix);
}

int ClassicSensor::GetSupportedCaptureModes(uint32_t* modes)
{
    constexpr uint32_t kClockToo = 4;
    // The extra mode takes both this family and a board with blockStatus, so it can't stand in the
    // facts.
    const bool stopsClock = facts.family == SensorFamily::MT9M131 && m_device.link.board.blockStatus;
    return Give(modes, facts.captureModes | (stopsClock ? kClockToo : 0));
}

int ClassicSensor::GetAoiPosXInc(uint32_t* value)
{
    // A CCD ignores the step in the facts: 1 in mono, 2 in color, where a move by one pixel would
    // change the color that the window starts with.
    return Give(value, IsCcd(facts.family) ? 1 + IsColorSensorId(m_sensorId) : facts.positionStepX);
}

int ClassicSensor::GetAoiPosYInc(uint32_t* value)
{
    return Give(value, IsCcd(facts.family) ? 1 + IsColorSensorId(m_sensorId) : facts.positionStepY);
}

int ClassicSensor::GetAoiHeightInc(uint32_t* value)
{
    return Give(value, IsCcd(facts.family) ? 1 + IsColorSensorId(m_sensorId) : facts.heightStep);
}

int ClassicSensor::SetColumnMirror(uint32_t mode)
{
    if (std::ranges::count(facts.mirroring, m_sensorId) == 0)
        return kNotSupported;
    const bool mirrored = mode & VY_MIRROR_LEFT_RIGHT;
    const int code = MirrorColumns(mirrored);
    // Only a change that worked is remembered, so GetColumnMirror goes on telling the last one
    // that did.
    if (code == kSuccess)
        m_isMirrored = mirrored;
    return code;
}

int ClassicSensor::GetDefaultGains(uint32_t* master, uint32_t* red, uint32_t* green, uint32_t* blue)
{
    *master = facts.gains[0];
    *red = facts.gains[1];
    *green = facts.gains[2];
    *blue = facts.gains[3];
    return kSuccess;
}

int ClassicSensor::GetBlackLevelMode(uint32_t* automatic, uint32_t* offset)
{
    *automatic = facts.blackLevelMode;
    *offset = facts.blackLevelOffset;
    return kSuccess;
}

int ClassicSensor::ApplyPixelClock(uint32_t clock, uint32_t)
{
    return m_device.bus.SendMessageA240(static_cast<uint16_t>(clock), nullptr);
}

int ClassicSensor::SetBadPixelCorrection(uint32_t mode, uint32_t)
{
    if (facts.family == SensorFamily::None)
        return kInvalidParameter;
    if (IsModule(facts.family))
        return kNotSupportedByCamera;
    // Bit 0 asks for the correction in the sensor, which just the e2v sensors accept: elsewhere
    // mode 1 is refused and mode 2 passes. Nothing is written here.
    const bool sensorCorrection = mode & 1;
    return sensorCorrection && !IsE2v(facts.family) ? kInvalidParameter : kSuccess;
}

int ClassicSensor::GetColorCorrectionMatrix(uint32_t* kind, std::array<ColorCorrectionSet, 3>&)
{
    return Give(kind, 0);
}

int ClassicSensor::GetMultiAoiSupport(VY_AOI_LIST* list)
{
    return GetDefaultMultiAoi(list);
}

uint32_t ClassicSensor::SettlingMs(double frames, double fps)
{
    // The time of the frames, 20 ms at least, and 10 ms on top: 2 frames at 50 fps give 50, at 200
    // fps 30. Without a rate it is 1010.
    return (fps > 0 ? std::max(camera::ToU32(frames * 1000 / fps), 20u) : 1000) + 10;
}

int ClassicSensor::SwitchAutomatic(uint32_t, uint32_t, const Now&, uint32_t*, double*)
{
    return kNotSupported;
}

int ClassicSensor::Sharpness(uint32_t command, void* buffer, uint32_t size)
{
    return AnswerLevel(command, buffer, size);
}

int ClassicSensor::Saturation(uint32_t command, void* buffer, uint32_t size)
{
    return AnswerLevel(command, buffer, size);
}

int ClassicSensor::Zoom(uint32_t command, void* buffer, uint32_t size)
{
    return Answer(command == 0, buffer, size, 0, kNotSupportedByCamera);
}

int ClassicSensor::FaceDetection(uint32_t command, void* buffer, uint32_t size)
{
    return Answer(command == 0, buffer, size, 0, kNotSupported);
}

int ClassicSensor::DeviceFeature(uint32_t command, void* buffer, uint32_t size)
{
    return Answer(command == 1, buffer, size, 0, kNotSupported);
}

int ClassicSensor::Focus(uint32_t command, void* buffer, uint32_t size)
{
    return Answer(command == 0, buffer, size, 0, kNotSupported);
}

int ClassicSensor::ImageStabilization(uint32_t command, void* buffer, uint32_t size)
{
    return Answer(command == 0, buffer, size, 0, kNotSupported);
}

int ClassicSensor::ScenePreset(uint32_t command, void* buffer, uint32_t size)
{
    const int code = Answer(command == 1, buffer, size, 0, kNotSupportedByCamera);
    // Even a proper question, whose buffer now holds 0, ends as not supported; a bad buffer keeps
    // its own code.
    return code == kSuccess ? kNotSupportedByCamera : code;
}

int ClassicSensor::SensorAutoCommand(uint32_t command, void* buffer, uint32_t size)
{
    return Answer(command == 3 || command == 4, buffer, size, 0, kNotSupportedByCamera);
}

int ClassicSensor::ImageFormat(uint32_t command, void* buffer, uint32_t size)
{
    const uint32_t count = m_formats->GetCount();
    switch (command) {
    case VY_IMAGE_FORMAT_COUNT:
        if (int code = Answer(true, buffer, size, count, 0); code != kSuccess)
            return code;
        return count == 0 ? kNotSupported : kSuccess;
    case VY_IMAGE_FORMAT_LIST:
        // Comes before the buffer check, so a camera without formats says so whatever the buffer.
        if (count == 0)
            return kNotSupported;
        return buffer && size >= kShortestFormatList ? m_formats->FillFormatList(buffer, size)
                                                     : kInvalidParameter;
    case VY_IMAGE_FORMAT_ANY_SIZE:
        return Answer(true, buffer, size, !IsModule(facts.family), 0);
    case VY_IMAGE_FORMAT_GET:
        return kNotSupported;
    default:
        return kFailure;
    }
}

// ---- What the classes share

void ClassicSensor::SkipFirstColumn(bool skip, bool newBoardsCan)
{
    CDrvQueueMgr& link = m_device.link;
    const bool isOnNewBoard = link.board.blockStatus || link.board.isCompact;
    if (m_device.driver.IsNetworkCamera() || (newBoardsCan && isOnNewBoard))
        link.SetExtraColumns(skip);
    else
        link.rawStart = skip;
}

void ClassicSensor::RestBeforeStart(uint32_t images)
{
    const uint32_t time = m_device.link.GetWantedTimeout() / 100;
    // A wanted timeout of 1000 with 3 images makes time 10, and the arguments 15, 30 and 20.
    m_device.messages.SendTimedCommand(1, static_cast<uint16_t>(time * images / 2),
                                       static_cast<uint16_t>(time * images), 2 * time);
}

int ClassicSensor::GiveClockRange(std::optional<ClockRange> range, uint32_t* minimum, uint32_t* maximum)
{
    if (!range)
        return kInvalidCameraType;
    *minimum = range->minimum;
    *maximum = range->maximum;
    return kSuccess;
}

bool ClassicSensor::IsClockAllowed(uint32_t clock, std::optional<ClockRange> range) const
{
    constexpr ClockRange kOnUnknownBoard{5, 5};
    const auto [minimum, maximum] = range.value_or(kOnUnknownBoard);
    // The unlock lifts the upper end alone. Without a range just 5 passes, or 5 and more once
    // unlocked.
    return clock >= minimum && (clock <= maximum || m_device.link.board.unlockMaxPixelClock);
}

int ClassicSensor::ChangeBoardClock(uint32_t clock, std::optional<ClockRange> range)
{
    if (!IsClockAllowed(clock, range))
        return kInvalidParameter;
    // The hold lasts until the function returns, so the wait for the board falls within it, also
    // after a failed change.
    CaptureHold hold(m_device.link);
    // Qualified, so that an override of ApplyPixelClock can call this function without ending up
    // in itself.
    const int code = ClassicSensor::ApplyPixelClock(clock, 0);
    WaitForBoard();
    return code;
}

bool ClassicSensor::IsWindowValid(const Rect& area) const
{
    // With a size of 1280, 0 to 1279 fits; 1 to 1279 and 0 to 1280 don't. An even start keeps the
    // color pattern in step; the end may be odd or even.
    const auto fits = [](uint32_t first, uint32_t last, uint32_t size) {
        return first % 2 == 0 && first <= last && last < size;
    };
    return fits(area.x0, area.x1, facts.width) && fits(area.y0, area.y1, facts.height);
}

// Half a window fits no capture size.
int ClassicSensor::FinishWindow(int code)
{
    if (code != kSuccess)
        std::ignore = m_device.link.SetCaptureAoiSize({}); // the first failure counts
    return code;
}
