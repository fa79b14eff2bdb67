// The register writes that take an AD9895 from its reset to clocking a sensor at all.
#pragma once

#include "camera/legacy_ccd/ad9895.h"

#include <span>

namespace legacy_ccd {

struct Step
{
    enum Action : uint8_t
    {
        Write,     // sets the register and sends it
        SetOnly,   // in the image
        SendCells, // so many from the register on, in one message
        SendSync,
    };

    // In place of a value.
    static constexpr uint16_t kVdLines = 0xFFFF, kSubLines = 0xFFFE, kGateLine = 0xFFFD;

    TgRegister reg;
    uint16_t value;
    Action action = Write;
};

struct StartOptions
{
    uint16_t vdLines = 0;
    uint16_t subLines = 1;
    bool stopsAtLoss = false; // once a write is lost, only the image follows
};

// False: a write was lost. Sync messages don't count.
bool RunSteps(CAD9895& frontEnd, std::span<const Step> steps, const StartOptions& options);

struct StartProgram
{
    uint16_t vdOffset, hdOffsetLeft, hdOffsetRight, hdLength, subEnd, sgStart; // as in TimingValues
    std::span<const std::span<const Step>> pieces;
    std::span<const Step> uncalibrated{}; // in place of a register set

    bool Run(CAD9895& frontEnd, const StartOptions& options) const;
};

extern const StartProgram kIcx098Program, kIcx204Program, kIcx205Program, kIcx274Program, kIcx414Program,
    kIcx415Program, kIcx424Program;

}
