// Whether a Tb3 camera sends 8 or 12 bits a pixel. The board takes a byte with each tick of its clock, so the
// deeper format needs twice the clock there. Failures are thrown.
#pragma once

#include "camera/ccd/t3/entity.h"

#include <cstdint>
#include <functional>
#include <span>

class CPixelFormatTb3
{
public:
    // Gets the board's clock and the pixel clock, in MHz. After a failure the clocks are as before.
    using ClockProgrammer = std::function<void(uint32_t, uint32_t)>;

    struct PixelFormatEntry
    {
        uint64_t mask; // the pixel type's bit
        uint32_t code; // and its row
        uint32_t depth;
        uint32_t multiplier;
    };

    CPixelFormatTb3(ccd::CT3Entity& core, bool color, ClockProgrammer programClock);

    uint64_t GetMasks() const;
    void SelectFormat(uint64_t mask);
    void SelectFormatByCode(uint64_t code);

    void SetPixelClock(uint32_t clock);
    uint32_t GetPixelClock() const { return m_pixelClock; }

private:
    void SelectWhere(auto condition);
    void WriteFormatCode(uint32_t depth);

    ccd::CT3Entity& m_core;
    std::span<const PixelFormatEntry> m_formats;
    ClockProgrammer m_programClock;
    PixelFormatEntry m_current{0, 0, 0, 1};
    uint32_t m_pixelClock = 10;
};
