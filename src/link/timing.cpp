/*
 * Setters store exposure, frame period and trigger figures in atomics, and UpdateTimeout combines
 * them with the wanted trigger mode into a pair of waits. Adopt writes the pair into the capture
 * configuration at once or leaves it to OnFrame, which counts frames; m_lock covers the pairs and
 * the count. Attach must come first, as UpdateTimeout fails without a control and a link. The
 * geometry half is separate: its setters edit one record under its own lock, and GetRecord hands
 * out a copy.
 */
#include "link/timing.h"

#include "base/errors.h"
#include "base/sensor_traits.h"
#include "img/pixel_types.h"
#include "link/control.h"
#include "link/driver_base.h"

#include <algorithm>
#include <bit>
#include <cmath>

namespace CapEng {

namespace {

constexpr uint32_t kShortestTimeout = 40; // ms
constexpr uint32_t kNoLimit = 0xFFFFFFFF;

// NaN and anything not above zero become 0, and large values stop at 0xFFFFFFFF, as converting
// them unchecked would be undefined.
uint32_t ToWord(double value)
{
    return value > 0 ? static_cast<uint32_t>(std::min(value, 4294967295.0)) : 0;
}

}

void CTimeoutControl::Attach(CaptureControl* control, CDrvQueueMgr* link)
{
    m_control = control;
    m_link = link;
}

int CTimeoutControl::SetUserTimeout(uint32_t ms)
{
    if (!IsAttached())
        return kFailure;
    m_user = ms;
    return UpdateTimeout(0);
}

int CTimeoutControl::GetUserTimeout(uint32_t* ms) const
{
    if (!IsAttached())
        return kFailure;
    *ms = m_user;
    return kSuccess;
}

void CTimeoutControl::SetFramePeriod(uint32_t tenMicroseconds)
{
    if (IsAttached())
        m_framePeriod = tenMicroseconds;
}

uint32_t CTimeoutControl::GetFramePeriod() const
{
    return IsAttached() ? m_framePeriod.load() : 0;
}

void CTimeoutControl::SetExposureAndFrameRate(double exposureMs, double framesPerSecond)
{
    if (!IsAttached())
        return;
    SetExposure(exposureMs);
    // A rate of zero or less leaves the former period. 25 frames per second give 100000 / 25 =
    // 4000 units, or 40 ms.
    if (framesPerSecond > 0)
        m_framePeriod = ToWord(100000 / framesPerSecond);
}

void CTimeoutControl::SetExposure(double ms)
{
    if (IsAttached())
        m_exposure = ToWord(std::round(ms * 1000));
}

void CTimeoutControl::SetLongExposure(bool on, double ms)
{
    if (!IsAttached())
        return;
    // The value goes in before the flag: FreeRunningMs reads the flag first, so once it sees it
    // on, it finds the new exposure.
    m_longExposure = ToWord(std::round(ms * 1000));
    m_isLongExposure = on;
}

// The time in which an image must arrive when nothing has to trigger it.
double CTimeoutControl::FreeRunningMs() const
{
    const CaptureConfigRecord config = m_control.load()->GetWantedConfig();
    const double exposure = m_isLongExposure ? m_longExposure : m_exposure;
    // A long exposure lengthens its frames, of which the period hears only with the next other setting.
    const double longFrame = m_link.load()->Host().GetLongExposure() ? exposure : 0;
    const double period = std::max(m_framePeriod * 10.0, longFrame);
    const bool triggered = config.trigger.mode != 0;
    const double frames = (config.trigger.mode & 0xFFFF) == 0 ? 2.0 : m_triggerFactor + 3.0;
    // In microseconds: the longer of one period and the exposure with a tenth on top, then two
    // more periods, or three plus the factor under a trigger. In free run, a 40 ms period and a 10
    // ms exposure give 40000 + 2 * 40000 = 120000, hence 120 ms.
    const double total =
        std::max(period, exposure * 1.1) + period * frames + (triggered ? config.trigger.delay : 0);
    const double ms = std::floor(std::max(total, kShortestTimeout * 1000.0) / 1000 + 0.5);
    // The application triggers each of the readouts that make up an image.
    return m_link.load()->mergeMode == 2 ? ms * 20 : ms;
}

double CTimeoutControl::AdjustForSensor(double ms) const
{
    CDrvQueueMgr& link = *m_link;
    DeviceHost& host = link.Host();
    const SensorTraits& sensor = TraitsOf(link.board.sensorId);
    ms *= sensor.timeoutFactor;
    if (sensor.longExposureWait == LongExposureWait::AsUsual || !host.GetLongExposure())
        return ms;
    if (sensor.longExposureWait == LongExposureWait::TwiceUnderTrigger)
        return m_control.load()->GetWantedConfig().trigger.mode ? ms * 2 : ms;
    // A longest exposure of 10000 ms makes the wait at least 11000 ms; if none is known, the usual
    // time is multiplied by twenty.
    const double longest = host.GetLongestExposure();
    return longest > 0 ? std::max(ms, std::floor(longest * 1.1)) : ms * 20;
}

int CTimeoutControl::UpdateTimeout(uint32_t mode)
{
    CaptureControl* control = m_control;
    CDrvQueueMgr* link = m_link;
    if (!control || !link)
        return kFailure;

    const bool automatic = mode <= 1;
    // The product is formed in 64 bits so that a large mode ends at kNoLimit and doesn't wrap
    // round to a short wait. Mode 5 is 50 ms; mode 2 is 20 ms, which is raised to 40 below.
    const auto wait = static_cast<uint32_t>(std::min<uint64_t>(mode * uint64_t{10}, kNoLimit));
    const uint32_t triggerMode = control->GetWantedConfig().trigger.mode;
    // When a watched camera sends is as unknown here as when a trigger comes.
    const bool external =
        triggerMode & 0x8 || (link->mergeMode >= 3 && link->mergeMode <= 6) || link->board.IsMulticast();
    const bool inWindow = triggerMode & 0x4 && m_triggerWindow != 0;

    if (inWindow && external)
        return Adopt({kNoLimit, automatic ? kNoLimit : std::max(wait, kShortestTimeout)}, 0);
    if (external) {
        // Frame timing can't predict this image, so the user's time-out counts, and with none set
        // the driver is asked for its own. If that fails, the pair in use stays.
        uint32_t timeout = m_user;
        if (!timeout) {
            int code = link->Driver().DeviceIoRequest(request::DriverTimeout, &timeout, sizeof timeout);
            if (code)
                return code;
        }
        timeout = std::max(timeout, kShortestTimeout);
        return Adopt({timeout, automatic ? timeout : std::max(wait, kShortestTimeout)}, 0);
    }

    // The window is cut to whole milliseconds and half is added: 20000 microseconds give 20 * 3 /
    // 2 = 30 ms.
    const uint32_t timeout = inWindow ? m_triggerWindow / 1000 * 3 / 2
                                      : std::max(ToWord(AdjustForSensor(FreeRunningMs())), m_minimum.load());
    const Pair pair{timeout, automatic ? timeout : std::max({wait, kShortestTimeout, m_minimum.load()})};
    // Without a running capture no images with the old settings are on their way, so a shorter
    // pair needs no delay.
    return Adopt(pair, control->IsRunning() ? m_delayFrames.load() : 0);
}

// Longer time-outs hold at once, shorter ones after delayFrames.
int CTimeoutControl::Adopt(Pair pair, uint32_t delayFrames)
{
    std::lock_guard lock(m_lock);
    m_pending = pair;
    // If either member grows, the whole pair is written at once, as an image could otherwise run
    // into the old limit. A call during a countdown replaces the pending pair and sets the count
    // anew.
    m_countdown = pair.a <= m_current.a && pair.b <= m_current.b ? delayFrames : 0;
    if (m_countdown == 0)
        return Write(m_pending);
    // One is taken off because the frame after the last count writes the pair: a delay of 3 leaves
    // 2, two calls of OnFrame use these up and the third writes.
    --m_countdown;
    return Write(m_current);
}

int CTimeoutControl::Write(Pair pair)
{
    m_current = pair;
    CaptureControl* control = m_control;
    return control && control->SetConfigTimeouts(pair.a, pair.b) ? kSuccess : kFailure;
}

void CTimeoutControl::OnFrame(bool force)
{
    std::lock_guard lock(m_lock);
    if (m_countdown > 0) {
        --m_countdown;
        if (force)
            Write(m_current);
    } else if (force || m_pending != m_current) {
        Write(m_pending);
    }
}

// ---- geometry

namespace {

constexpr uint32_t kVertical = 0x1555, kHorizontal = 0x2AAA;

// The capture configuration tells a factor n by bit n - 1, and none by 0. More than one bit of a direction is
// none, too.
uint32_t FactorOf(uint32_t mode, uint32_t direction, bool subsampling)
{
    constexpr uint32_t kFactors[]{2, 4, 3, 5, 6, 8, 16}; // by their bits in the mode, two for each
    constexpr uint32_t kMostBinned = 6;
    const uint32_t bit = mode & direction;
    if (!std::has_single_bit(bit))
        return 0;
    // Vertical factors sit on the even bits and horizontal ones on the odd bits, so half the bit's
    // position is the index. Mode 0x10 is bit 4, index 2, factor 3, and the result is 1 << 2 = 4.
    const uint32_t factor = kFactors[std::countr_zero(bit) / 2];
    return subsampling || factor <= kMostBinned ? 1u << (factor - 1) : 0;
}

SensorFactor FactorWithCode(uint32_t mode, uint32_t direction, bool subsampling)
{
    const uint32_t value = FactorOf(mode, direction, subsampling);
    return {value, value ? static_cast<uint32_t>(std::countr_zero(value)) : 0};
}

}

// The function passed in runs with the lock held, and this lock isn't recursive, so it must not
// call methods of this object that lock. The record is marked as changed even if its values stayed
// the same.
void ImgGeometryClass::Change(auto change)
{
    std::lock_guard lock(m_lock);
    change(m_record);
    m_record.change = 0xFFFFFFFF;
}

void ImgGeometryClass::Reset()
{
    std::lock_guard lock(m_lock);
    m_record = {};
    m_toldEnd = 0;
}

void ImgGeometryClass::SetAoi(const Rect& area, uint32_t sensorWidth, uint32_t sensorHeight)
{
    Change([&](CaptureGeometryRecord& record) {
        record.startX = area.x0;
        record.startY = area.y0;
        record.endX = area.x1 + record.extraWidth;
        record.endY = area.y1;
        // The ends are inclusive, hence the + 1, and the extra width doesn't count: 0 to 1919 by 0
        // to 1079 is the whole of a 1920 by 1080 sensor.
        const bool whole =
            area.x0 == 0 && area.y0 == 0 && area.x1 + 1 == sensorWidth && area.y1 + 1 == sensorHeight;
        record.partial = !whole;
    });
}

void ImgGeometryClass::SetSize(uint32_t width, uint32_t height)
{
    Change([&](CaptureGeometryRecord& record) {
        record.width = width + record.extraWidth;
        record.height = height;
        record.pixels = record.width * record.height;
    });
}

void ImgGeometryClass::AddExtraWidth(uint32_t pixels)
{
    Change([&](CaptureGeometryRecord& record) {
        // Only the difference to the former extra width is added, so repeating a call adds
        // nothing. From 16 to 8 the unsigned difference wraps, and the sum wraps back to 8 less.
        record.endX += pixels - record.extraWidth;
        record.width += pixels - record.extraWidth;
        record.extraWidth = pixels;
    });
}

bool ImgGeometryClass::SetMemoryRect(const Rect& area)
{
    // Only the area's last row decides this, and a new one stays news on each call until
    // NoteMemoryRectTold has recorded it.
    bool isNews = false;
    Change([&](CaptureGeometryRecord& record) {
        record.memoryArea[0] = area.x0;
        record.memoryArea[1] = area.y0;
        record.memoryArea[2] = area.y1;
        record.memoryArea[3] = area.x1;
        isNews = area.y1 != m_toldEnd;
    });
    return isNews;
}

void ImgGeometryClass::NoteMemoryRectTold()
{
    std::lock_guard lock(m_lock);
    m_toldEnd = m_record.memoryArea[2];
}

bool ImgGeometryClass::SetPixelType(uint32_t index)
{
    const uint64_t bits = PixelTypeOfIndex(index);
    if (!bits)
        return false;
    Change([&](CaptureGeometryRecord& record) {
        record.pixelType = index;
        record.pixelTypeBits = bits;
    });
    return true;
}

void ImgGeometryClass::SetBoardBinning(uint32_t mode)
{
    Change([&](CaptureGeometryRecord& record) {
        record.binningVertical = FactorWithCode(mode, kVertical, false);
        record.binningHorizontal = FactorWithCode(mode, kHorizontal, false);
    });
}

void ImgGeometryClass::SetBoardSubsampling(uint32_t mode)
{
    Change([&](CaptureGeometryRecord& record) {
        record.subsamplingVertical = FactorWithCode(mode, kVertical, true);
        record.subsamplingHorizontal = FactorWithCode(mode, kHorizontal, true);
    });
}

void ImgGeometryClass::SetSensorFactors(uint32_t binning, uint32_t subsampling)
{
    Change([&](CaptureGeometryRecord& record) {
        record.verticalFactor = FactorOf(binning, kVertical, false);
        record.horizontalFactor = FactorOf(binning, kHorizontal, false);
        record.verticalFactor2 = FactorOf(subsampling, kVertical, true);
        record.horizontalFactor2 = FactorOf(subsampling, kHorizontal, true);
    });
}

void ImgGeometryClass::SetExtraColumns(uint32_t columns)
{
    Change([&](CaptureGeometryRecord& record) { record.extraColumns = columns; });
}

void ImgGeometryClass::SetColorTypeFlag(bool bayer)
{
    Change([&](CaptureGeometryRecord& record) { record.bayer = bayer; });
}

CaptureGeometryRecord ImgGeometryClass::GetRecord() const
{
    std::lock_guard lock(m_lock);
    return m_record;
}

uint32_t ImgGeometryClass::GetPixelTypeIndex() const
{
    std::lock_guard lock(m_lock);
    return m_record.pixelType;
}

}
