/*
 * Switches the camera between 8 and 12 bits per pixel and keeps the clock in step with the depth.
 * Color and mono cameras get different lists of formats, and both ways of selecting end in
 * SelectWhere, which writes the depth first and then reprograms the clock if needed. The current
 * format and pixel clock are remembered only after success, so they can serve to go back.
 */
#include "camera/tb3/pixel_format.h"

#include <algorithm>

namespace {

using Entry = CPixelFormatTb3::PixelFormatEntry;

constexpr uint32_t k8Bits = 0, k12Bits = 2; // PP_PIXEL_DEPTH
// Each entry has the mask, the code, the depth and the multiplier of the clock. At 12 bits the
// clock doubles: a pixel clock of 30 is programmed as 60.
constexpr Entry kBayerFormats[]{{1ull << 8, 5, k8Bits, 1}, {1ull << 16, 7, k12Bits, 2}};
constexpr Entry kRawFormats[]{{1ull << 55, 28, k8Bits, 1}, {1ull << 57, 30, k12Bits, 2}};

}

CPixelFormatTb3::CPixelFormatTb3(ccd::CT3Entity& core, bool color, ClockProgrammer programClock)
    : m_core(core), m_formats(color ? kBayerFormats : kRawFormats), m_programClock(std::move(programClock))
{
}

uint64_t CPixelFormatTb3::GetMasks() const
{
    uint64_t masks = 0;
    for (const Entry& format : m_formats)
        masks |= format.mask;
    return masks;
}

void CPixelFormatTb3::SelectWhere(auto condition)
{
    const auto format = std::ranges::find_if(m_formats, condition);
    Require(format != m_formats.end());
    const int result = Guarded([&] {
        WriteFormatCode(format->depth);
        if (format->multiplier != m_current.multiplier)
            m_programClock(format->multiplier * m_pixelClock, m_pixelClock);
    });
    // m_current still holds the former format here. The outcome of going back is dropped, so that
    // the caller gets the first error.
    if (result != kSuccess) // depth and clock have to agree
        Guarded([&] { WriteFormatCode(m_current.depth); });
    Check(result);
    m_current = *format;
}

void CPixelFormatTb3::SelectFormat(uint64_t mask)
{
    SelectWhere([&](const Entry& format) { return format.mask == mask; });
}

void CPixelFormatTb3::SelectFormatByCode(uint64_t code)
{
    SelectWhere([&](const Entry& format) { return format.code == code; });
}

void CPixelFormatTb3::WriteFormatCode(uint32_t depth)
{
    using enum ccd::CT3Entity::Mode;
    const CRegisterMapT3Access& registers = m_core.GetRegisters();
    // An unchanged depth returns early and spares the core the way through standby.
    if (registers.ReadNow(ccd::t3::PP_PIXEL_DEPTH) == depth)
        return;
    const auto change = [&] {
        m_core.SetMode(Standby);
        registers.WriteNow(ccd::t3::PP_PIXEL_DEPTH, depth);
    };
    WithLastStep(change, [&] { m_core.SetMode(Running); });
}

void CPixelFormatTb3::SetPixelClock(uint32_t clock)
{
    // Comes before the assignment, so a clock that was refused isn't used by a later change of
    // format.
    m_programClock(m_current.multiplier * clock, clock);
    m_pixelClock = clock;
}
