// Binning, subsampling and mirroring. What the sensor can't do is left to the board.
#include "base/board_types.h"
#include "device/sensor/sensor_base.h"

#include "base/errors.h"
#include "camera/window_grid.h"
#include "device/device.h"
#include "device/sensor/kept_settings.h"
#include "virtual_device/sensor.h"

#include <algorithm>
#include <tuple>
#include <utility>

using camera::CCamera;
using camera::RoundDown;

namespace {

constexpr uint32_t kMirrorBits = VY_MIRROR_UP_DOWN | VY_MIRROR_LEFT_RIGHT;

uint32_t Rescale(uint32_t value, uint32_t from, uint32_t to)
{
    return static_cast<uint32_t>(static_cast<uint64_t>(value) * from / to);
}

// On the way to a refusal and back, other sizes may have changed clock, rate and exposure.
void RestoreTiming(CSensorBase& sensor, const SensorSettings& before)
{
    if (sensor.settings.pixelClock != before.pixelClock)
        std::ignore = sensor.SetPixelClock(before.pixelClock); // the refusal counts
    if (sensor.settings.frameRate != before.frameRate)
        sensor.ApplyTiming(before.frameRate);
    if (sensor.settings.exposure != before.exposure)
        sensor.ApplyExposureAndTrigger(before.exposure, 0);
}

}

uint32_t CSensorBase::FactorToHorizontalBit(uint32_t factor)
{
    return camera::FindFactor(&camera::FactorBits::factor, factor).horizontal;
}

uint32_t CSensorBase::FactorToVerticalBit(uint32_t factor)
{
    return camera::FindFactor(&camera::FactorBits::factor, factor).vertical;
}

// ---- What there is

// The geometry stays as it was applied, or the next mode to be applied would seem to be there already.
uint32_t CSensorBase::GetBinningMode()
{
    uint32_t mode = 0;
    return Traits().changesByItself && camera->GetBinning(&mode) == kSuccess ? mode : geometry.binning.mode;
}

uint32_t CSensorBase::GetSubsamplingMode()
{
    uint32_t mode = 0;
    return Traits().changesByItself && camera->GetSubsampling(&mode) == kSuccess ? mode
                                                                                 : geometry.subsampling.mode;
}

uint32_t CSensorBase::GetSupportedBinningLegacy()
{
    return Value(&CCamera::GetSupportedBinning, 0);
}

uint32_t CSensorBase::GetSupportedBinning()
{
    return GetSupportedBinningLegacy() | (m_base.link.board.binningModes & camera->BoardBinning());
}

uint32_t CSensorBase::GetSupportedSubsampling()
{
    return Value(&CCamera::GetSupportedSubsampling, 0);
}

uint32_t CSensorBase::GetSupportedSubsamplingAll()
{
    return GetSupportedSubsampling() | (m_base.link.board.subsamplingModes & camera->BoardSubsampling());
}

uint32_t CSensorBase::GetBinningFactor()
{
    return Value(&CCamera::GetBinningFactor, 0);
}

uint32_t CSensorBase::GetSubsamplingFactor()
{
    return Value(&CCamera::GetSubsamplingFactor, 0);
}

// After a change that may have lowered the greatest clock.
int CSensorBase::LimitPixelClock()
{
    uint32_t minimum = 0, maximum = 0, clock = 0;
    if (int code = camera->GetPixelClockRange(&minimum, &maximum); code != kSuccess)
        return code;
    GetDeviceClockFrequency(&clock);
    return clock > maximum ? SetPixelClock(maximum) : kSuccess;
}

// ---- Binning

bool CSensorBase::BinsColorOnBoard() const
{
    const CDrvQueueMgr& link = m_base.link;
    return Traits().boardReduction.binsAcrossColors &&
           (link.board.Is(board::kUsb3KA) || link.board.Is(board::kUsb3KG));
}

// There is either binning or subsampling: the one ends the other, which comes back when nothing came of it.
int CSensorBase::ApplyBinning(uint32_t mode, uint32_t force)
{
    if (mode & ~GetSupportedBinning())
        return kNotSupportedByCamera;
    const SensorSettings before = settings;
    const uint32_t subsampling = mode != 0 ? GetSubsamplingMode() : 0;
    const Rect area = geometry.image;
    if (subsampling != 0)
        if (int code = ApplySubsampling(0, 0); code != kSuccess)
            return code;
    const int code = ChangeBinning(mode, force, before.frameRate);
    if (code == kSuccess)
        return code;
    if (subsampling != 0 && ApplySubsampling(subsampling, 0) == kSuccess)
        std::ignore = ApplyAoi(area, 0); // the first failure counts, here and in all other ways back
    RestoreTiming(*this, before);
    return code;
}

int CSensorBase::ChangeBinning(uint32_t mode, uint32_t force, double rate)
{
    uint32_t mirror = 0;
    if (m_device)
        m_device->GetRopEffect(&mirror);
    const bool subsampled = geometry.subsampling.mode != 0; // some sensors have one register for both
    if (mode == geometry.binning.mode && !force && (!m_isBinningUnsure || subsampled))
        return kSuccess;

    SensorGeometry::Reduction wanted;
    if (int code = SplitBinning(mode, &wanted); code != kSuccess)
        return code;
    if (int code = CheckBinnedSize(wanted); code != kSuccess)
        return code;
    const SensorGeometry before = geometry;
    const bool sensorMirrored = IsSensorMirror();
    if (int code = ProgramBinning(&wanted); code != kSuccess) {
        SensorGeometry::Reduction former = before.binning;
        if (!IsRefusal(code)) // the sensor may bin one way already
            std::ignore = ProgramBinning(&former);
        return code;
    }

    const Rect area = BinnedArea(wanted);
    m_base.link.ReapplyBinning(wanted.onBoard);
    m_base.link.sensorBinning = wanted.inSensor;
    wanted.x = BinningFactorX(wanted.inSensor | wanted.onBoard);
    wanted.y = BinningFactorY(wanted.inSensor | wanted.onBoard);
    geometry.binning = wanted;
    geometry.image = area;
    UpdateMaxImageSize();
    // A lost request must not leave sensor and buffers with different sizes.
    int code = ApplyAoi(area, 0);
    if (code != kSuccess)
        code = ApplyAoi(area, 0);
    if (code != kSuccess) { // the sensor has no such size, or is gone
        geometry = before;
        SensorGeometry::Reduction former = before.binning;
        std::ignore = ProgramBinning(&former);
        m_base.link.ReapplyBinning(former.onBoard);
        m_base.link.sensorBinning = former.inSensor;
        std::ignore = ApplyAoi(before.image, 0);
        return code;
    }
    if (m_focus && geometry.image != before.image)
        RestartFocus();
    if (BinsColorOnBoard())
        SuspendHotPixelCorrection(wanted.onBoard != 0 && ConvertsColorInCamera());
    if (int code = KeepRateReachable(rate, 0.0005); code != kSuccess)
        return code;
    const bool changesPlace = BinsColorOnBoard() || IsSensorMirror() != sensorMirrored;
    return m_color && changesPlace ? MoveMirror(mirror) : kSuccess;
}

int CSensorBase::SplitBinning(uint32_t mode, SensorGeometry::Reduction* parts)
{
    const uint32_t sensor = GetSupportedBinningLegacy() & mode;
    const uint32_t board = m_base.link.board.binningModes & mode & ~sensor;
    *parts = {.mode = mode, .inSensor = sensor, .onBoard = board};
    if (BinsColorOnBoard() && ConvertsColorInCamera() && (board & 0x1)) // the board then bins both ways
        *parts = {.mode = (sensor & ~3u) | 3, .inSensor = sensor & ~3u, .onBoard = 3};
    return (parts->inSensor | parts->onBoard) == parts->mode ? kSuccess : kInvalidParameter;
}

bool CSensorBase::ConvertsColorInCamera() const
{
    return m_color && m_base.link.IsDirectColorMode(m_base.link.colorMode);
}

// Binned color images have no single pixels left to correct.
void CSensorBase::SuspendHotPixelCorrection(bool suspend)
{
    if (!m_device)
        return;
    uint32_t& saved = settings.savedHotPixelMode;
    const auto set = [this](uint32_t mode) { // no reason to refuse a size
        std::ignore = m_device->SetHotPixelCorrection(int32_t(mode), 0, nullptr, 0);
    };
    const auto mode =
        static_cast<uint32_t>(m_device->SetHotPixelCorrection(VY_GET_HOT_PIXEL_MODE, 0, nullptr, 0));
    if (suspend && mode != 0) {
        saved = mode;
        set(0);
    } else if (!suspend && saved != SensorSettings::kNothingSaved)
        set(std::exchange(saved, SensorSettings::kNothingSaved));
}

// The part of the sensor that the image shows now, with another binning.
Rect CSensorBase::BinnedArea(const SensorGeometry::Reduction& wanted)
{
    const uint32_t binning = wanted.inSensor | wanted.onBoard;
    const uint32_t oldX = BinningFactorX(geometry.binning.mode), newX = BinningFactorX(binning);
    const uint32_t oldY = BinningFactorY(geometry.binning.mode), newY = BinningFactorY(binning);
    const Rect& old = geometry.image;
    // The more columns the board joins, the narrower an image may be. The question goes by the present
    // binning, so for a moment that is the wanted one.
    const uint32_t former = std::exchange(geometry.binning.onBoard, wanted.onBoard);
    const uint32_t least = GetAoiWidthMin(geometry.subsampling.mode, binning);
    geometry.binning.onBoard = former;
    const uint32_t width = std::max(RoundDown(Rescale(old.width(), oldX, newX), GetAoiWidthInc()), least);
    uint32_t height =
        std::max(RoundDown(Rescale(old.height(), oldY, newY), GetAoiHeightInc()), GetAoiHeightMin(0, 0));
    const uint32_t even = Rescale(old.x0, oldX, newX) & ~1u;
    // A camera's is rounded when applied, but here where the last columns don't make up a step.
    const bool fits = even + width <= RoundDown(Rescale(geometry.maxWidth, oldX, newX), 4);
    const uint32_t left = camera->RoundsPlace() && fits ? even : RoundDown(even, GetAoiPosXInc());
    const uint32_t top = Rescale(old.y0, oldY, newY) & ~1u;
    if (IsCcdSensor()) { // a mono one takes odd heights, but the greatest is even
        Rect whole;
        camera->GetAoi(&whole);
        height = std::min(height, RoundDown(whole.height() / newY, 2) - top);
    }
    return {left, top, left + width - 1, top + height - 1};
}

int CSensorBase::CheckBinnedSize(const SensorGeometry::Reduction& wanted)
{
    if (IsCcdSensor()) {
        const uint32_t factor =
            std::max(BinningFactorY(wanted.inSensor) / BinningFactorY(geometry.binning.mode), 1u);
        const uint32_t least = GetAoiHeightMin(0, 0);
        const bool tooLow =
            (factor > 1 && geometry.sensor.height() / factor < least) || BinnedArea(wanted).height() < least;
        const uint32_t minWidth = GetAoiWidthMin(0, geometry.binning.inSensor | wanted.inSensor);
        return tooLow || minWidth > geometry.sensor.width() ? kInvalidImageSize : kSuccess;
    }
    SensorInfoRecord info;
    if (int code = GetSensorInfo(&info); code != kSuccess)
        return code;
    const uint32_t binning = wanted.inSensor | wanted.onBoard;
    const Rect area = BinnedArea(wanted);
    const uint32_t maxWidth = RoundDown(info.width / BinningFactorX(binning), 4);
    const uint32_t maxHeight = RoundDown(info.height / BinningFactorY(binning), 2);
    return area.x1 > maxWidth || area.y1 > maxHeight ? kInvalidImageSize : kSuccess;
}

int CSensorBase::ProgramBinning(SensorGeometry::Reduction* wanted)
{
    const int code = TellBinning(wanted);
    m_isBinningUnsure = code != kSuccess && !IsRefusal(code);
    return code;
}

int CSensorBase::TellBinning(SensorGeometry::Reduction* wanted)
{
    if (wanted->mode != 0 && Traits().binsBothWays)
        wanted->mode = wanted->inSensor = 3;
    using virtual_device::zent::Sensor;
    const int code = camera->SetBinning(camera->HearsOfBoardBinning() ? wanted->mode : wanted->inSensor);
    if (code == kSuccess && Traits().clockFollowsBinning)
        return LimitPixelClock();
    if (code != Sensor::kHorizontalForBoth && code != Sensor::kVerticalForBoth)
        return code;
    const uint32_t mode = wanted->inSensor | wanted->onBoard;
    const uint32_t factor = code == Sensor::kHorizontalForBoth ? BinningFactorX(mode) : BinningFactorY(mode);
    const uint32_t both = FactorToHorizontalBit(factor) | FactorToVerticalBit(factor);
    *wanted = {.mode = both, .inSensor = both};
    return kSuccess;
}

// A CCD that reads fewer rows is faster; the slowest rate may now lie above the one that was set.
int CSensorBase::KeepRateReachable(double rate, double margin)
{
    if (!IsCcdSensor())
        return kSuccess;
    double shortest = 0, longest = 0, step = 0;
    const int code = GetFrameTimeRange(&shortest, &longest, &step);
    if (code == kSuccess && longest != 0 && 1 / longest > rate)
        ApplyTiming(1 / longest + margin);
    return code;
}

// Binning on the board turns the image before or after the sensor's own mirror.
int CSensorBase::MoveMirror(uint32_t flags)
{
    if (!m_device)
        return kSuccess;
    if (geometry.binning.onBoard & 0x2) {
        if (IsSensorMirror())
            camera->GetMirror(&flags);
        if (const int code = SetMirror(flags & ~kMirrorBits); code != kSuccess && !IsRefusal(code))
            return code;
    }
    return m_device->SetRopEffect(flags & kMirrorBits);
}

// ---- Subsampling

int CSensorBase::ApplySubsampling(uint32_t mode, uint32_t force)
{
    if (mode & ~GetSupportedSubsamplingAll())
        return kNotSupportedByCamera;
    const SensorSettings before = settings;
    const uint32_t binning = mode != 0 ? geometry.binning.mode : 0;
    const Rect area = geometry.image;
    if (binning != 0)
        if (int code = ApplyBinning(0, 0); code != kSuccess)
            return code;
    const int code = ChangeSubsampling(mode, force, before.frameRate);
    if (code == kSuccess)
        return code;
    if (binning != 0 && ApplyBinning(binning, 0) == kSuccess)
        std::ignore = ApplyAoi(area, 0);
    RestoreTiming(*this, before);
    return code;
}

int CSensorBase::ChangeSubsampling(uint32_t mode, uint32_t force, double rate)
{
    const SensorGeometry before = geometry;
    SensorGeometry::Reduction wanted;
    if (int code = SplitSubsampling(mode, &wanted); code != kSuccess)
        return code;
    const bool binned = geometry.binning.mode != 0;
    if (mode == geometry.subsampling.mode && !force && (!m_isSubsamplingUnsure || binned))
        return kSuccess;
    if (IsCcdSensor() && !IsHighEnough(wanted.inSensor))
        return kInvalidImageSize;

    const std::optional<VY_AOI_ROWS> rowsBefore = RowsRead();
    geometry.subsampling.inSensor = wanted.inSensor;
    int code = ProgramSubsampling(wanted.inSensor);
    if (code != kSuccess) {
        geometry = before;
        if (!IsRefusal(code)) // it may leave out columns already, but no rows
            std::ignore = ProgramSubsampling(before.subsampling.inSensor);
        return code;
    }
    code = FollowSubsampling(wanted);
    if (code != kSuccess) {
        geometry = before;
        std::ignore = ProgramSubsampling(before.subsampling.inSensor);
        m_base.link.ReapplySubsampling(before.subsampling.onBoard);
        m_base.link.sensorSubsampling = before.subsampling.inSensor;
        std::ignore = ApplyAoi(before.image, 0); // the sensor may have got the new one
        if (rowsBefore)                          // also when they were set as areas
            std::ignore = camera->SetLineAoiList(&*rowsBefore, sizeof *rowsBefore);
        return code;
    }
    if (m_focus && geometry.image != before.image)
        RestartFocus();
    return KeepRateReachable(rate, 0);
}

// Board and area, after the sensor. Where that reads several bands of rows, the image stays as high as they.
int CSensorBase::FollowSubsampling(const SensorGeometry::Reduction& wanted)
{
    m_base.link.ReapplySubsampling(wanted.onBoard);
    m_base.link.sensorSubsampling = wanted.inSensor;
    Rect area = SubsampledArea(wanted);
    const std::optional<VY_AOI_ROWS> rows = RowsRead();
    if (rows)
        area.y1 = area.y0 + camera::HeightOf(*rows) - 1;
    geometry.image = area;
    const int code = ApplyAoi(area, 0);
    return code == kSuccess && rows ? camera->SetLineAoiList(&*rows, sizeof *rows) : code;
}

// Of a sensor that reads several bands of them.
std::optional<VY_AOI_ROWS> CSensorBase::RowsRead()
{
    VY_AOI_ROWS rows{};
    const bool hasRows = Traits().windows == JoinedWindows::Rows && GetAoiModeFlag() &&
                         camera->GetLineAoiList(&rows, sizeof rows) == kSuccess;
    return hasRows ? std::optional(rows) : std::nullopt;
}

bool CSensorBase::IsHighEnough(uint32_t sensorPart)
{
    const uint32_t factor =
        std::max(BinningFactorY(sensorPart) / BinningFactorY(geometry.subsampling.mode), 1u);
    Rect area;
    return factor == 1 || m_base.link.GetSensorGeometry(&area) != kSuccess ||
           area.height() / factor >= GetAoiHeightMin(0, sensorPart);
}

int CSensorBase::ProgramSubsampling(uint32_t sensorPart)
{
    int code = camera->SetSubsampling(sensorPart);
    if (code == kSuccess && Traits().clockFollowsSubsampling)
        code = LimitPixelClock();
    m_isSubsamplingUnsure = code != kSuccess && !IsRefusal(code);
    return code;
}

int CSensorBase::SplitSubsampling(uint32_t mode, SensorGeometry::Reduction* parts)
{
    const uint32_t own = GetSupportedSubsampling();
    *parts = {.mode = mode, .x = double(BinningFactorX(mode)), .y = double(BinningFactorY(mode))};
    if (!Traits().boardReduction.subsamplesOnTop) {
        parts->inSensor = own & mode;
        parts->onBoard = m_base.link.board.subsamplingModes & mode & ~own;
        return (parts->inSensor | parts->onBoard) == mode ? kSuccess : kInvalidParameter;
    }
    // The greatest factor that the sensor has and that leaves a whole factor to the board.
    const auto split = [&](uint32_t factor, uint32_t (*bitOf)(uint32_t)) {
        uint32_t sensor = factor;
        while (sensor > 1 && (factor % sensor != 0 || !(own & bitOf(sensor))))
            --sensor;
        parts->inSensor |= bitOf(sensor);
        parts->onBoard |= bitOf(factor / sensor);
    };
    split(BinningFactorX(mode), FactorToHorizontalBit);
    split(BinningFactorY(mode), FactorToVerticalBit);
    return kSuccess;
}

// Takes the new factors over and gives the area that shows the same part of the sensor.
Rect CSensorBase::SubsampledArea(const SensorGeometry::Reduction& wanted)
{
    const SensorGeometry::Reduction old = geometry.subsampling;
    const uint32_t oldX = BinningFactorX(old.mode), newX = BinningFactorX(wanted.mode);
    const uint32_t oldY = BinningFactorY(old.mode), newY = BinningFactorY(wanted.mode);
    const Rect image = geometry.image;
    geometry.subsampling = wanted;
    UpdateMaxImageSize();

    uint32_t left = Rescale(image.x0, oldX, newX) & ~1u;
    if (!camera->RoundsPlace())
        left = RoundDown(left, GetAoiPosXInc());
    const uint32_t top = Rescale(RoundDown(image.y0, GetAoiPosYInc()), oldY, newY) & ~1u;
    const uint32_t width = std::max(RoundDown(Rescale(image.width(), oldX, newX), GetAoiWidthInc()),
                                    GetAoiWidthMin(old.mode, geometry.binning.mode));
    const uint32_t height =
        std::max(RoundDown(Rescale(image.height(), oldY, newY), GetAoiHeightInc()), GetAoiHeightMin(0, 0));
    if (left + width > geometry.maxWidth)
        left = geometry.maxWidth > width ? geometry.maxWidth - width : 0;
    return {left, top, left + width - 1, top + height - 1};
}

// ---- Mirror

int CSensorBase::SetMirror(uint32_t mode)
{
    SuspendLiveCapture();
    const int code = camera->SetMirror(mode);
    if (code == kSuccess)
        settings.mirror = mode;
    return ResumeLiveCapture(code);
}

bool CSensorBase::IsSensorMirror()
{
    return camera->IsMirrorX();
}
