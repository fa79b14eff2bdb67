/*
 * Finds the pixel clocks that the present board, color mode and bit depth allow, chooses among
 * them, and sets the chosen one in the sensor, the LVDS link and the timer. The timing map of the
 * wanted bit depth is filtered into m_clocks, and choices are made from that list, so it has to be
 * rebuilt when a condition of the filter changes. An entry of the map brings its own bit mode,
 * which may differ from the wanted one. Where the mode changes, it is switched before the clock is
 * set, and the sensor has to be in standby for that.
 */
#include "camera/imx/imx_camera.h"
#include "img/color_mode_groups.h"
#include "img/color_modes.h"

#include <algorithm>
#include <array>
#include <cstdlib>

namespace camera::imx {

namespace {

constexpr uint32_t kLinkClock = 592; // MHz
constexpr uint32_t kLongestLine = 0x10000;
constexpr size_t kParameterRecordSize = 945;

}

const TimingMap& CCameraSonyImx::GetTimingMap() const
{
    // The wanted depth picks the map, not m_set.bitMode, which is what the sensor runs with and
    // comes from the entry.
    return m_set.wantedBitMode == kTwelveBits ? m_timingMaps.twelveBits : m_timingMaps.tenBits;
}

const TimingEntry& CCameraSonyImx::GetTiming(uint32_t clock) const
{
    const TimingMap& map = GetTimingMap();
    const auto entry = std::ranges::find(map, clock, &TimingEntry::clock);
    // A clock that the map of the wanted depth lacks fails here. After a change of depth the old
    // clock may be such a one.
    Require(entry != map.end());
    return *entry;
}

bool CCameraSonyImx::IsOnSlowBoard() const
{
    return m_link.board.IsUsb2() || (m_link.board.IsUsb3() && !m_link.board.extended);
}

// Gives 0 for a board that is neither USB nor GigE, which GetDefaultPixelClock turns into
// kFailure.
uint32_t CCameraSonyImx::ForThisBoard(const BoardClocks& clocks) const
{
    if (IsOnSlowBoard())
        return m_link.board.highPixelClocks ? clocks.slowHigh : clocks.slow;
    if (m_link.board.IsUsb3())
        return m_link.board.highPixelClocks ? clocks.fastHigh : clocks.fast;
    return m_link.board.IsGigE() ? clocks.gige : 0;
}

uint32_t CCameraSonyImx::GetMaxPixelClock() const
{
    const HighestClocks& highest = m_model.highestClock;
    const uint32_t mode = m_link.colorMode;
    if (!m_link.board.IsGigE() || IsEightBitMode(mode))
        return ForThisBoard(highest.board);
    // The ten-bit question comes first, so a mode that is deep as well still gets gigeTenBits.
    // What neither test accepts takes the YUV limit.
    return IsTenBitMode(mode) ? highest.gigeTenBits : IsDeepMode(mode) ? highest.gigeDeeper : highest.gigeYuv;
}

// The board can take it in the present color mode.
bool CCameraSonyImx::IsPossible(const TimingEntry& entry) const
{
    if (entry.channels > 1 && m_link.IsDirectColorMode(m_link.colorMode))
        return false;
    // Two channels thus need a color mode that is not direct, and four channels also need one of 8
    // bits. One channel passes both tests.
    if (entry.channels > 2 && !IsEightBitMode(m_link.colorMode))
        return false;
    return entry.clock <= GetMaxPixelClock() && (!entry.wideOnly || m_set.wideClocks);
}

bool CCameraSonyImx::IsOffered(const TimingEntry& entry) const
{
    const bool highClocks = m_link.board.highPixelClocks || m_link.board.IsGigE();
    const bool forLongExposure =
        m_set.longExposure && std::ranges::count(m_model.longExposureClocks, entry.clock);
    // Boards without high clocks get the entries for long exposure at any time. GigE boards and
    // those with high clocks get them while the long exposure is on and the model lists the clock.
    return !entry.longExposureOnly || !highClocks || forLongExposure;
}

void CCameraSonyImx::UpdatePixelClockList()
{
    m_clocks.clear();
    uint32_t highestPossible = 0;
    for (const TimingEntry& entry : GetTimingMap()) {
        if (!IsPossible(entry))
            continue;
        // Keeps the last possible entry, which is the highest because the maps have to be in
        // rising order. The binary search in ApplyPixelClock and the range from front to back rest
        // on the same order.
        highestPossible = entry.clock;
        if (IsOffered(entry))
            m_clocks.push_back(entry.clock);
    }
    // With more than 8 bits a channel, GigE boards take none of the usual clocks of some models.
    if (m_clocks.empty() && highestPossible != 0)
        m_clocks.push_back(highestPossible);
}

// Among equals the lower one.
uint32_t CCameraSonyImx::GetNearestClock() const
{
    // The search below needs at least one entry, as its result is dereferenced.
    Check(!m_clocks.empty() ? kSuccess : kFailure);
    const auto distance = [&](uint32_t clock) {
        // Clocks that need more channels than the entry applied last rank behind those that fit.
        // If none fits, they are all equally far and the lowest is taken.
        const bool fits = GetTiming(clock).channels <= m_channels;
        // The cast brings back the sign of a wrapped difference: 100 - 120 becomes -20, a distance
        // of 20.
        return fits ? std::abs(static_cast<int>(clock - m_set.pixelClock)) : 999999;
    };
    return *std::ranges::min_element(m_clocks, {}, distance);
}

void CCameraSonyImx::UpdatePixelClockChoice()
{
    const uint32_t nearest = GetNearestClock();
    if (const uint32_t bitMode = GetTiming(nearest).bitMode; bitMode != m_set.bitMode)
        SwitchBitMode(bitMode);
    // After a switch of the bit mode the clock is set even if it stays the same, since the switch
    // has overwritten the lane bits.
    if (m_lastBitMode != m_set.bitMode || nearest != m_set.pixelClock)
        SetPixelClock(nearest);
}

// Writes the registers of the present clock again, but neither the line length nor m_lastBitMode.
void CCameraSonyImx::UpdatePixelClockRegisters()
{
    const TimingEntry& entry = GetTiming(m_set.pixelClock);
    ApplyTimingEntry(entry);
    ApplyPixelClockRegisters(entry);
}

void CCameraSonyImx::SetPixelClock(uint32_t clock)
{
    // Looked up before anything is stored, so an unknown clock leaves m_set as it was.
    const TimingEntry& entry = GetTiming(clock);
    m_set.pixelClock = clock;
    ApplyTimingEntry(entry);
    ApplyPixelClockRegisters(entry);
    WritePixelClockRegisterWord(entry.lineLength);
    m_lastBitMode = m_set.bitMode;
}

void CCameraSonyImx::ApplyTimingEntry(const TimingEntry& entry)
{
    CheckInStandby();
    m_channels = entry.channels;
    // The division is one of integers: a divider of 1 gives 296 MHz, one of 2 gives 148. It must
    // not be 0.
    Check(m_lvds.Configure(data_interface::CLvdsInterfaceConfig(
        kLinkClock / (2 * entry.divider), entry.lanes, entry.channels == 2, entry.channels == 4,
        static_cast<data_interface::DataFormat>(entry.bitMode), m_link.board.type)));
}

void CCameraSonyImx::WritePixelClockRegisterWord(uint32_t lineLength)
{
    CheckRange(lineLength, 0, kLongestLine, 1);
    // An unchanged length returns before the check for standby, so it may be given at any time.
    if (lineLength == m_lineLength)
        return;
    CheckInStandby();
    WriteTimer(kLineWord, lineLength - 12);
    if (m_debug & Debug::LineLengthToSensor)
        WriteWord(m_wiring.lineLength, lineLength);
    m_lineLength = lineLength;
}

void CCameraSonyImx::SetBitModeChecked(uint32_t bitMode)
{
    WriteBitModeRegisters(bitMode);
    m_set.bitMode = bitMode;
}

// Overwrites the bits of the lanes: the clock has to be set after it.
void CCameraSonyImx::SwitchBitMode(uint32_t bitMode)
{
    SetBitModeChecked(bitMode);
    UpdateTestPattern();
    UpdateBlackLevel();
}

int CCameraSonyImx::ApplyPixelClock(uint32_t clock, uint32_t)
{
    return Apply([&] {
        if (clock == m_set.pixelClock)
            return;
        UpdatePixelClockList();
        // No nearest clock is sought here: one that is not in the fresh list is refused before the
        // sensor enters standby.
        Check(std::ranges::binary_search(m_clocks, clock) ? kSuccess : kInvalidParameter);
        WhileInStandby([&] {
            SwitchBitMode(GetTiming(clock).bitMode);
            SetPixelClock(clock);
            RunUpdateList(Change::PixelClock);
            // Not every converter that was selected serves the new clock.
            std::array<uint8_t, kParameterRecordSize> selected{};
            m_link.ColorModes().StoreSelectedConverters(selected);
            m_link.ColorModes().LoadSelectedConverters(selected);
        });
    });
}

// Tells the list as it was last built, unlike the two getters of the list, which rebuild it. An
// empty list gives 0 and 0 with success.
int CCameraSonyImx::GetPixelClockRange(uint32_t* minimum, uint32_t* maximum)
{
    *minimum = m_clocks.empty() ? 0 : m_clocks.front();
    *maximum = m_clocks.empty() ? 0 : m_clocks.back();
    return kSuccess;
}

int CCameraSonyImx::GetDefaultPixelClock(uint32_t* clock)
{
    *clock = ForThisBoard(m_model.defaultClock);
    return *clock != 0 ? kSuccess : kFailure;
}

int CCameraSonyImx::GetPixelClockCount(uint32_t* count)
{
    UpdatePixelClockList();
    return Give(count, m_clocks.size());
}

// The caller's array needs room for as many clocks as GetPixelClockCount gives.
int CCameraSonyImx::GetPixelClockList(uint32_t* clocks)
{
    UpdatePixelClockList();
    std::ranges::copy(m_clocks, clocks);
    return kSuccess;
}

int CCameraSonyImx::FollowColorMode(uint32_t colorMode, uint32_t converter)
{
    return Apply([&] {
        if (colorMode != m_colorMode || converter != m_converter)
            WhileInStandby([&] { RunUpdateList(Change::ColorMode); });
        m_colorMode = colorMode;
        m_converter = converter;
    });
}

// Offers the clocks of the wanted bit depth. The sensor changes when its clock turns out to need the other
// one.
void CCameraSonyImx::SelectTimingMap(uint32_t bitMode)
{
    Require(bitMode == kTenBits || bitMode == kTwelveBits);
    uint32_t clock = m_set.pixelClock;
    if (bitMode != m_set.wantedBitMode) {
        m_set.wantedBitMode = bitMode;
        UpdatePixelClockList();
        // The old clock may be missing from the new map, so a listed one has to be found before
        // GetTiming is asked below.
        clock = GetNearestClock();
    }
    // Standby is spared if both clock and bit mode stay. The update list is not given the clock
    // found here; its own update of the choice finds it again.
    if (GetTiming(clock).bitMode != m_set.bitMode || clock != m_set.pixelClock)
        WhileInStandby([&] { RunUpdateList(Change::BitMode); });
}

}
