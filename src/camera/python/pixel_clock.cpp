// Changing the pixel clock, and what clocks and color modes ask of each other.
#include "camera/python/python_camera.h"

#include "img/color_mode_groups.h"

#include <algorithm>

namespace camera::python {

// The common part of a record. RecordOf of the large cameras adds the flags for extended range,
// top of range and 8-bit data afterwards.
PixelClockRecord CCameraOnSemiPython::RegularRecord(uint32_t clock, uint32_t lanes, uint32_t lvdsClock) const
{
    // The band follows the link clock and not the pixel clock: 200 on 4 lanes gives 250 and band
    // 2, while 240 on 8 lanes gives 150 and band 0. On the boards that are not KA or KG, 200 is
    // still unrestricted and 240 is restricted.
    return {
        .lanes = lanes,
        .lvdsClock = lvdsClock,
        .band = lvdsClock >= 380   ? 3u
                : lvdsClock >= 250 ? 2u
                : lvdsClock >= 200 ? 1u
                                   : 0u,
        .restricted = m_link.board.IsNewGigEKAOrKG() ? clock > 131 : clock > 200 && clock <= 400,
    };
}

const ShortLineRow* CCameraOnSemiPython::FindShortLineRow() const
{
    const auto rows = ShortLineRows();
    // Only an exact match counts; null means lines of the usual length.
    const auto row = std::ranges::find(rows, m_set.pixelClock, &ShortLineRow::clock);
    return row != rows.end() ? &*row : nullptr;
}

// The highest that is not above it; else the lowest.
uint32_t CCameraOnSemiPython::OfferedNear(uint32_t clock) const
{
    const std::vector<uint32_t> clocks = OfferedClocks();
    if (clocks.empty())
        return clock;
    // Relies on an ascending list. With 120, 160 and 200 on offer, 170 gives 160, 200 gives itself
    // and 100 gives 120.
    const auto above = std::ranges::upper_bound(clocks, clock);
    return above == clocks.begin() ? *above : *(above - 1);
}

int CCameraOnSemiPython::GetPixelClockRange(uint32_t* minimum, uint32_t* maximum)
{
    const std::vector<uint32_t> clocks = OfferedClocks();
    *minimum = clocks.empty() ? 0 : clocks.front();
    return Give(maximum, clocks.empty() ? 0 : clocks.back());
}

int CCameraOnSemiPython::GetPixelClockList(uint32_t* clocks)
{
    // The caller's array must have room for the whole list, as its size isn't known here.
    std::ranges::copy(OfferedClocks(), clocks);
    return kSuccess;
}

int CCameraOnSemiPython::ApplyPixelClock(uint32_t clock, uint32_t)
{
    return Apply([&] { SetPixelClock(clock); });
}

void CCameraOnSemiPython::SetPixelClock(uint32_t clock)
{
    // A clock asked for by the application must be on offer exactly; only KeepClockOffered looks
    // for one nearby.
    Require(std::ranges::binary_search(OfferedClocks(), clock));
    if (clock != m_set.pixelClock)
        SwitchClock(clock);
}

// The sensor takes a clock only as it powers up. Frame rate and exposure keep their share of what is
// possible.
void CCameraOnSemiPython::SwitchClock(uint32_t clock)
{
    // Refused before anything has changed, which TakeBack counts on for this failure.
    Require(!RecordOf(clock).topOfRange || (m_set.binning == 0 && !m_set.hdr), kNotSupported);
    // Taken before the clock changes, since the longest exposure changes with it. An exposure of
    // 10 out of 40 is a quarter, so where 20 is the new maximum it becomes 5.
    const double exposureShare = m_set.exposure / Exposures().max;
    WhileStopped([&] {
        // The new clock is stored first because Reprogram powers the sensor up with it. The
        // maximum is asked again at the end, when clock and frame rate are both new.
        m_set.pixelClock = clock;
        m_set.frameRate = RateOfShare();
        Reprogram();
        ProgramFrameLength(m_set.frameRate);
        ProgramExposure(Exposures().max * exposureShare);
    });
    BuildImageFormatList();
}

void CCameraOnSemiPython::WriteLineDelay()
{
    const ShortLineRow* row = FindShortLineRow();
    WriteDirect(reg::LineDelay, row ? row->lineDelay : 0);
}

// After a change of something that decides which clocks there are.
void CCameraOnSemiPython::KeepClockOffered()
{
    const uint32_t clock = OfferedNear(m_set.pixelClock);
    // A clock of 0 means that InitSensor hasn't run yet, so there is nothing to switch.
    if (m_set.pixelClock == 0 || clock == m_set.pixelClock)
        return;
    SwitchClock(clock);
    m_link.SetPixelClock(clock);
}

int CCameraOnSemiPython::FollowColorMode(uint32_t, uint32_t)
{
    return Apply([&] { KeepClockOffered(); });
}

int CCameraOnSemiPython::ColorConverter(uint32_t colorMode, uint32_t* converters)
{
    // The mask comes in with what the caller would allow, and bits are only taken away.
    constexpr uint32_t kCameraItself = 8;
    const PixelClockRecord record = Record();
    if (!IsSensorRawMode(colorMode)) {
        if (record.restricted || record.extendedRange)
            *converters &= ~kCameraItself;
        if (m_color && (m_set.aoi.height == 2 || m_set.hdr))
            *converters = 0;
    }
    const bool tooFastForGige = m_link.board.IsGigE() && m_set.pixelClock > HighestDeepGigeClock();
    // Modes of more than 8 bits get no converter at extended clocks, nor on GigE above its limit
    // for them.
    if (!IsEightBitMode(colorMode) && (record.extendedRange || tooFastForGige))
        *converters = 0;
    return kSuccess;
}

}
