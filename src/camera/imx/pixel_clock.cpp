#include "camera/imx/imx_camera.h"
#include "img/color_mode_groups.h"
#include "img/color_modes.h"
#include "link/features/request_manager.h"

#include <algorithm>
#include <array>
#include <cstdlib>

namespace camera::imx {

namespace {

constexpr uint32_t kLinkClock = 592; // MHz
constexpr uint32_t kLongestLine = 0x10000;
constexpr uint8_t kLineLengthWord = 1; // of the camera's timer
constexpr size_t kParameterRecordSize = 945;

}

std::span<const TimingEntry> CCameraSonyImx::GetTimingMap() const
{
    return m_set.wantedBitMode == 4 ? m_model.clocks12 : m_model.clocks10;
}

const TimingEntry& CCameraSonyImx::GetTiming(uint32_t clock) const
{
    const auto map = GetTimingMap();
    const auto entry = std::ranges::find(map, clock, &TimingEntry::clock);
    Check(entry != map.end() ? kSuccess : kInvalidParameter);
    return *entry;
}

bool CCameraSonyImx::IsOffered(const TimingEntry& entry) const
{
    if (entry.channels > 1 && m_queue.IsDirectColorMode(m_queue.colorMode))
        return false;
    if (entry.channels > 2 && !IsEightBitMode(m_queue.colorMode))
        return false;
    if (entry.clock > GetMaxPixelClock())
        return false;
    const bool highClocks = m_queue.typeFlag || m_queue.IsBoardFamily80();
    const bool forLongExposure = m_set.longExposure && entry.clock == m_model.longExposureClock;
    if (entry.longExposureOnly && highClocks && !forLongExposure)
        return false;
    return !entry.wideOnly || m_set.wideClocks;
}

void CCameraSonyImx::UpdatePixelClockList()
{
    m_clocks.clear();
    for (const TimingEntry& entry : GetTimingMap())
        if (IsOffered(entry))
            m_clocks.push_back(entry.clock);
}

// Among equals the lower one.
uint32_t CCameraSonyImx::GetNearestClock() const
{
    Check(!m_clocks.empty() ? kSuccess : kFailure);
    const auto distance = [&](uint32_t clock) {
        const bool fits = GetTiming(clock).channels <= m_channels;
        return fits ? std::abs(static_cast<int>(clock - m_set.pixelClock)) : 999999;
    };
    return *std::ranges::min_element(m_clocks, {}, distance);
}

void CCameraSonyImx::UpdatePixelClockChoice()
{
    const uint32_t nearest = GetNearestClock();
    if (m_lastBitMode != m_set.bitMode || nearest != m_set.pixelClock)
        SetPixelClock(nearest);
}

void CCameraSonyImx::UpdatePixelClockRegisters()
{
    const TimingEntry& entry = GetTiming(m_set.pixelClock);
    ApplyTimingEntry(entry);
    ApplyPixelClockRegisters(entry);
}

void CCameraSonyImx::SetPixelClock(uint32_t clock)
{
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
    Check(m_link.Configure(data_interface::CLvdsInterfaceConfig(
        kLinkClock / (2 * entry.divider), entry.lanes, entry.channels == 2, entry.channels == 4,
        static_cast<data_interface::DataFormat>(entry.bitMode), m_queue.GetBoardType())));
}

void CCameraSonyImx::WritePixelClockRegisterWord(uint32_t lineLength)
{
    CheckRange(lineLength, 0, kLongestLine, 1);
    if (lineLength == m_lineLength)
        return;
    CheckInStandby();
    Check(m_requestManager->Write24(kLineLengthWord, lineLength - 12));
    if (m_debug & Debug::LineLengthToSensor)
        WriteWord(GetPixelClockRegisterAddress(), lineLength);
    m_lineLength = lineLength;
}

void CCameraSonyImx::SetBitModeChecked(uint32_t bitMode)
{
    WriteBitModeRegisters(bitMode);
    m_set.bitMode = bitMode;
}

int CCameraSonyImx::ApplyPixelClock(uint32_t clock, uint32_t)
{
    return Apply([&] {
        if (clock == m_set.pixelClock)
            return;
        UpdatePixelClockList();
        Check(std::ranges::binary_search(m_clocks, clock) ? kSuccess : kInvalidParameter);
        WhileInStandby([&] {
            SetBitModeChecked(GetTiming(clock).bitMode);
            UpdateBlackLevel();
            SetPixelClock(clock);
            RunUpdateList(Change::PixelClock);
            // Not every converter that was selected serves the new clock.
            std::array<uint8_t, kParameterRecordSize> selected{};
            m_queue.ColorModes().StoreSelectedConverters(selected);
            m_queue.ColorModes().LoadSelectedConverters(selected);
        });
    });
}

int CCameraSonyImx::GetPixelClockRange(uint32_t* minimum, uint32_t* maximum)
{
    *minimum = m_clocks.empty() ? 0 : m_clocks.front();
    *maximum = m_clocks.empty() ? 0 : m_clocks.back();
    return kSuccess;
}

int CCameraSonyImx::GetDefaultPixelClock(uint32_t* clock)
{
    if (m_queue.blockStatus && m_queue.extended)
        return Give(clock, m_model.fastClock);
    return Give(clock, m_queue.IsBoardFamily80() ? m_model.gigabitClock : m_model.clock);
}

int CCameraSonyImx::GetPixelClockCount(uint32_t* count)
{
    UpdatePixelClockList();
    return Give(count, m_clocks.size());
}

int CCameraSonyImx::GetPixelClockList(uint32_t* clocks)
{
    UpdatePixelClockList();
    std::ranges::copy(m_clocks, clocks);
    return kSuccess;
}

int CCameraSonyImx::SetDeviceParam155(uint32_t colorMode, uint32_t converter)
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
    Check(bitMode == 2 || bitMode == 4 ? kSuccess : kInvalidParameter);
    uint32_t clock = m_set.pixelClock;
    if (bitMode != m_set.wantedBitMode) {
        m_set.wantedBitMode = bitMode;
        UpdatePixelClockList();
        clock = GetNearestClock();
    }
    const uint32_t needed = GetTiming(clock).bitMode;
    if (needed == m_set.bitMode)
        return;
    WhileInStandby([&] {
        UpdatePixelClockChoice();
        SetBitModeChecked(needed);
        RunUpdateList(Change::BitMode);
    });
}

}
