// The pixel clock, what sensor and link need for it, and the pixel types and color modes that decide which
// clocks there are.
#include "camera/aptina/aptina1590.h"

#include "base/board_types.h"
#include "base/sensor_family.h"
#include "img/color_mode_groups.h"
#include "img/pixel_types.h"
#include "link/control.h"
#include "platform/system.h"

#include <algorithm>
#include <cstdlib>

namespace camera::aptina {

namespace {

constexpr uint32_t kRestMs = 100;
constexpr uint32_t kSlowClock = 124; // below it the sensor only takes a clock as it starts

constexpr uint32_t kCameraItself = 8; // a converter

}

// ---- What there is

// Of two equally near the lower one.
PixelClock CCameraAptina1590::ClockNear(uint32_t mhz) const
{
    return std::ranges::min(
        Clocks(), {}, [mhz](const PixelClock& clock) { return std::abs(int64_t{clock.mhz} - int64_t{mhz}); });
}

int CCameraAptina1590::GetPixelClockRange(uint32_t* minimum, uint32_t* maximum)
{
    const std::vector<PixelClock> clocks = Clocks();
    *minimum = clocks.front().mhz;
    return Give(maximum, clocks.back().mhz);
}

int CCameraAptina1590::GetPixelClockCount(uint32_t* count)
{
    return Give(count, Clocks().size());
}

int CCameraAptina1590::GetPixelClockList(uint32_t* clocks)
{
    std::ranges::transform(Clocks(), clocks, &PixelClock::mhz);
    return kSuccess;
}

// ---- Changes

bool CCameraAptina1590::ForgetsAreaWithClock() const
{
    return m_sensorId == sensor::kAptinaColor && m_device.link.board.Is(board::kUsb3KB);
}

int CCameraAptina1590::ApplyPixelClock(uint32_t clock, uint32_t reapply)
{
    return Apply([&] {
        const PixelClock nearest = ClockNear(clock);
        Require(nearest.mhz == clock);
        SetClock(nearest, reapply != 0);
    });
}

void CCameraAptina1590::SetClock(const PixelClock& clock, bool always)
{
    if (clock == m_set.clock && !always)
        return;
    const PixelClock before = std::exchange(m_set.clock, clock);
    const bool onlyAtStart =
        m_set.triggered || clock.lanes != before.lanes || clock.bits != before.bits || clock.mhz < kSlowClock;
    const CaptureHold hold(m_link);
    Check(hold.Result());
    WhileStopped([&] {
        if (onlyAtStart)
            RestartSensor(kRestMs);
        ProgramClock(always ? PixelClock{} : before);
        ProgramWindow();
        ProgramBoard(IsMirrored());
        ReadLimits();
        ProgramTiming();
        ProgramFlash();
        if (m_canStartTogether)
            RestartFrames();
    });
}

void CCameraAptina1590::ChangeBits(uint32_t bits)
{
    if (bits == std::exchange(m_set.choice.bits, bits))
        return;
    SetClock(ClockNear(m_set.clock.mhz), true);
}

void CCameraAptina1590::ProgramClock(const PixelClock& before)
{
    constexpr uint32_t kSettlingMs = 200, kLockingMs = 5;
    const PixelClock& clock = m_set.clock;
    if (before.mhz == 0 || before.BoardClock() != clock.BoardClock()) {
        Check(m_device.bus.SendMessageA240(clock.BoardClock(), nullptr));
        platform::SleepMs(kSettlingMs);
    }
    if (before.bits != clock.bits) {
        Write(reg::DataFormat, clock.bits << 8 | clock.bits);
        if (m_canStartTogether)
            Write(0x31C2, 0xABD6 >> (12 - clock.bits));
        platform::SleepMs(kSettlingMs);
    }

    Write(reg::PreDivider, 2);
    Write(reg::Multiplier, clock.Multiplier());
    Write(reg::SystemDivider, clock.SystemDivider());
    Write(reg::OutputSystemDivider, clock.SystemDivider());
    Write(reg::PixelDivider, clock.bits / 2);
    Write(reg::OutputPixelDivider, clock.bits);
    WriteField(reg::ClockHalving, bits::HalfOfFourLanes | bits::HalfOfEightLanes,
               clock.lanes == 4 ? bits::HalfOfFourLanes : bits::HalfOfEightLanes);
    WriteField(reg::ClockDelays, 0x0303, 0x0101);
    platform::SleepMs(kLockingMs);

    WriteField(reg::Link, bits::LanesField, clock.lanes);
    ProgramForBitDepth();
    ConfigureLink();
}

// As the sensor's maker wants it.
void CCameraAptina1590::ProgramForBitDepth()
{
    constexpr uint32_t kFastClock = 250;
    const uint32_t isSlow = m_set.clock.mhz < kFastClock;
    if (m_set.clock.bits == 12)
        WriteAtOnce({{0x3172, 0x4286 | isSlow},
                     {0x3F3A, 0x002D},
                     {0x3EDA, 0x2152},
                     {0x3EF2, 0x6457},
                     {0x3154, 0x0A60},
                     {0x3120, 0x0000}});
    else
        WriteAtOnce({{0x3172, 0x0286 | isSlow},
                     {0x3F3A, 0x0027},
                     {0x3EDA, 0x1152},
                     {0x3EF2, 0x6457},
                     {0x3154, 0x0500},
                     {0x3120, 0x0021}});
    if (m_canStartTogether)
        WriteAtOnce({{0x3160, 0x0084}, {0x3162, 0x008C}, {0x3164, 0x0000}});
}

data_interface::CMipiInterfaceConfigAptina CCameraAptina1590::MipiConfiguration() const
{
    const PixelClock& clock = m_set.clock;
    return {clock.mhz, static_cast<uint32_t>(clock.LinkClock()), static_cast<uint8_t>(clock.bits)};
}

void CCameraAptina1590::ConfigureLink()
{
    const PixelClock& clock = m_set.clock;
    if (m_onMipi)
        return Check(m_mipi.Configure(MipiConfiguration()));
    const auto lanes = static_cast<uint8_t>(clock.lanes), atOnce = static_cast<uint8_t>(clock.atOnce);
    Check(m_lvds.Configure(data_interface::CLvdsInterfaceConfigAptina(clock.LinkClock(), lanes, atOnce,
                                                                      static_cast<uint8_t>(clock.bits))));
}

// ---- Pixel types and color modes

int CCameraAptina1590::GetPixelTypes(uint64_t* pixelTypes)
{
    *pixelTypes |= PixelTypeOfIndex(img::BayerRG8) | PixelTypeOfIndex(img::BayerRG10);
    if (m_canStartTogether)
        *pixelTypes |= PixelTypeOfIndex(img::BayerRG12);
    return kSuccess;
}

int CCameraAptina1590::SetPixelFormat(uint64_t pixelType)
{
    return Apply([&] {
        uint64_t offered = 0;
        uint32_t row = 0;
        GetPixelTypes(&offered);
        Require((pixelType & ~offered) == 0 && FindPixelTypeIndex(pixelType, &row), kNotSupported);
        if (row == img::BayerRG8)
            return ChangeBits(m_onMipi ? 8 : 10);
        ChangeBits(row == img::BayerRG12 && !m_set.onlyTenBits ? 12 : 10);
    });
}

int CCameraAptina1590::ColorConverter(uint32_t colorMode, uint32_t* converters)
{
    if (m_set.clock.atOnce > 1 && !IsSensorRawMode(colorMode))
        *converters &= ~kCameraItself;
    if (m_set.clock.atOnce == 4 && !IsEightBitMode(colorMode))
        *converters = 0;
    return kSuccess;
}

// A clock that the new mode doesn't allow gives way to the next lower one.
int CCameraAptina1590::FollowColorMode(uint32_t colorMode, uint32_t converter)
{
    return Apply([&] {
        m_set.choice.twoAtOnce = IsSensorRawMode(colorMode) || converter != kCameraItself;
        m_set.choice.fourAtOnce = IsEightBitMode(m_link.colorMode);
        const PixelClock clock = ClockNear(m_set.clock.mhz);
        if (clock.mhz == m_set.clock.mhz)
            return;
        SetClock(clock, false);
        m_link.SetPixelClock(clock.mhz);
    });
}

}
