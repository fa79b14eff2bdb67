// The factory calibration of a classic CCD camera: phases and drive strengths of its front end for each
// pixel clock.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

class CDriver;

struct CcdRecord
{
    static constexpr uint32_t kAddress = 128; // of its tag "CCD" among the camera's factory blocks
    static constexpr uint32_t kClocks = 42;

    enum Group
    {
        OldShpPosition,
        OldShdPosition,
        OutputDelay,
        OutputPhase,
        H1Drive,
        H2Drive,
        H3Drive,
        H4Drive,
        RgDrive,
        RgRise,
        RgFall,
        H1Rise,
        H1Fall,
        H3Rise,
        H3Fall,
        ShpPosition,
        ShdPosition,
        GroupCount
    };

    uint16_t size = 736;
    std::array<std::array<uint8_t, kClocks>, GroupCount> groups{}; // by the pixel clock in MHz
    uint8_t lowestClock = 0;                                       // that has values of its own; 0: 8 MHz
    uint8_t reserved717 = 0;
    uint8_t revision = 0;
    uint8_t reserved719[13]{};
    uint32_t crc = 0; // of all before it; 0: none

    bool IsComplete() const { return size == sizeof(CcdRecord); }
    bool IsRetimed() const { return revision >= 4; } // calibrated with H1 retimed: other sample positions
    uint32_t ComputeCrc() const;
    void FillLowClocks(); // those below the lowest, which must be one of the kClocks
};
static_assert(sizeof(CcdRecord) == 736 && offsetof(CcdRecord, revision) == 718);

// size: the most that the caller takes.
int ReadRegisterSet(CDriver& driver, CcdRecord* record, uint32_t size);
