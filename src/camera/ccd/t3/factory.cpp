/*
 * Resets the T3 core, loads it with the timing of one sensor and starts it. Build fixes the order:
 * sequences, patterns, clock edges and the frame are written after the reset and before
 * StartTimingCore releases the timing generator, and free run comes last. The factory lives only
 * during Build, so a reference to the timing is enough for it, while the entity keeps its own copy
 * of the register access.
 */
#include "camera/ccd/t3/factory.h"

#include "camera/ccd/t3/register_map_text.h"
#include "platform/system.h"

namespace ccd {

namespace {

constexpr uint32_t kUsbBoards = 0x40, kGigEBoards = 0x80;
constexpr uint32_t kStartUpTries = 5000; // a millisecond apart
constexpr uint32_t kPreparedFields = 9;

void ProgramPatterns(const std::vector<CT3Region>& regions)
{
    for (const CT3Region& region : regions)
        region.GetPatterns().ProgramHBlk();
    for (const CT3Region& region : regions)
        region.GetPatterns().ProgramClpOb();
    for (const CT3Region& region : regions)
        region.GetPatterns().ProgramPBlk();
}

}

std::unique_ptr<CT3Entity> CT3Factory::Build(const CCcdTimingStructure& timing, uint32_t boardFamily,
                                             CSPI& spi)
{
    const CT3Factory factory(timing, spi);
    // Made before InitTimingCore, because the patterns written below belong to the regions of its
    // field. If a later step throws, the entity is destroyed and the caller gets nothing.
    auto entity = std::make_unique<CT3Entity>(factory.m_registers, timing);
    factory.InitTimingCore(boardFamily);
    factory.ProgramSequences();
    ProgramPatterns(entity->GetField().GetRegions());
    entity->GetPrecisionTiming().Initialize(timing.m_Afe.u32CdsGain);
    entity->GetField().Program();
    factory.StartTimingCore();
    entity->SetMode(CT3Entity::Mode::FreeRun);
    return entity;
}

CT3Factory::CT3Factory(const CCcdTimingStructure& timing, CSPI& spi)
    : m_timing(timing), m_registers(CreateRegisterMap(spi))
{
}

void CT3Factory::InitTimingCore(uint32_t boardFamily) const
{
    m_registers.ReadNow(t3::CORE_VERSION);
    // The comparison is exact, so 0xC0 with both bits set is refused too. It comes before this
    // method's first write, so an unsupported board isn't reset.
    Require(boardFamily == kUsbBoards || boardFamily == kGigEBoards, kNotSupportedByCamera);
    Check(m_registers.GetRegisterMap().WaitForValue(t3::STARTUP_ACTIVE, 0, kStartUpTries));
    ResetCore();
    // Fields 0 to 8 start with closed masks; CT3Field::SetClampMask later sets new clamp masks for
    // field 0 alone.
    for (uint32_t field = 0; field < kPreparedFields; ++field)
        CloseMasks({field});
    SelectOutputs(t3::OUTSEL_VBUS, m_timing.m_OutputSelection.VBus.bus);
    SelectOutputs(t3::OUTSEL_XVBUS, m_timing.m_OutputSelection.XVBus.bus);
    // The ordinary and the last substrate pulse begin with the same edges; CT3Field::WriteExposure
    // later moves only the last one.
    const auto& pulse = m_timing.m_sub;
    m_registers.Write({
        {t3::SUB_POLARITY, pulse.s32SubPol},
        {t3::SUB_TOG0, pulse.s32SubTog1},
        {t3::SUB_TOG1, pulse.s32SubTog2},
        {t3::SUB_LAST_TOG0, pulse.s32SubTog1},
        {t3::SUB_LAST_TOG1, pulse.s32SubTog2},
    });
}

// Leaves front end and output without power.
void CT3Factory::ResetCore() const
{
    const auto clear = [&](std::initializer_list<uint32_t> numbers) {
        for (uint32_t number : numbers)
            m_registers.WriteNow(number, 0);
    };
    m_registers.WriteNow({
        {t3::MISC_010, 1},   // SW_RST
        {t3::AFE_001, 8},    // STARTUP_01 1
        {t3::AFE_000, 0x1F}, // STANDBY 3, REFBUF_PWDRDOWN, CLAMP_ENABLE
        {t3::AFE_002, 0},
        {t3::AFE_003, 0xFFFFFF},
    });
    clear({0x007, 0x008, 0x009, 0x00A, 0x00B, 0x00C, 0x00D});        // AFE
    clear({0x012, 0x013, 0x016, 0x018, 0x019, 0x020, 0x021, 0x022}); // MISC
    m_registers.WriteNow(t3::IOCTL_023, 0x24);                       // IO_NVR, HCLKMODE 1
    clear({0x024, 0x025, 0x026, 0x027});                             // IOCTL
    // Several fields share a register: for SHDLOC 57, SHPLOC 28 and SHPWIDTH 16, 57 + (28 << 6) +
    // (16 << 12) gives 0x10739.
    m_registers.WriteNow({
        {t3::LVDS_03E, 0x4B020},
        {t3::LVDS_040, 0xF}, // TCL_PDN, DOUT0_PDN, DOUT1_PDN
        {t3::LVDS_041, 0x200},
        {t3::LVDS_042, 0},
        {t3::LVDS_04B, 0},
        {t3::TICO_030, 0x2000},   // H1NEGLOC 32
        {t3::TICO_033, 0x10B01},  // RGPOSLOC 1, RGNEGLOC 11, RGPOL
        {t3::TICO_035, 0x555055}, // all drivers but H3 at 5
        {t3::TICO_036, 0x10739},  // SHDLOC 57, SHPLOC 28, SHPWIDTH 16
        {t3::TICO_037, 0x800},    // DOUTPHASEEN 32
        {t3::TICO_034, 9},        // H1BLKRETIME, HL_HBLK_EN
        {t3::TICO_032, 0x12000},  // HLNEGLOC 32, HLPOL
        {t3::MODE_028, 0},
    });
}

// A mask that starts never and ends at once holds no line.
void CT3Factory::CloseMasks(CT3RegBankFieldHor field) const
{
    using Bank = CT3RegBankFieldHor;
    const auto setAll = [&](uint32_t (Bank::*edge)(uint32_t) const, int32_t line) {
        for (uint32_t mask = 0; mask < Bank::kMasks; ++mask)
            m_registers.WriteNow((field.*edge)(mask), line);
    };
    setAll(&Bank::CLPOBMASKSTART, t3::kNever);
    setAll(&Bank::CLPOBMASKEND, 0);
    setAll(&Bank::PBLKMASKSTART, t3::kNever);
    setAll(&Bank::PBLKMASKEND, 0);
    // Only the sign of s32PblkPol counts: a positive value gives kAllRegions, zero or a negative
    // one gives 0.
    m_registers.WriteNow({
        {field.CLPOB_POL(), t3::kAllRegions},
        {field.CLPOB_PAT(), 0},
        {field.PBLK_POL(), m_timing.m_timing_hor.s32PblkPol > 0 ? t3::kAllRegions : 0},
        {field.PBLK_PAT(), 0},
    });
}

void CT3Factory::SelectOutputs(uint32_t bus, std::span<const VBusMember> outputs) const
{
    // An output's place in the list is its number on the bus, so reordering the list would reroute
    // the signals.
    for (uint32_t i = 0; i < outputs.size(); ++i) {
        m_registers.Write(t3::SIG_TYPE(bus, i), outputs[i].u32SigType);
        m_registers.Write(t3::SIG_NO(bus, i), outputs[i].u32SigNo);
    }
}

void CT3Factory::ProgramSequences() const
{
    for (uint32_t number = 0; number < kSequences; ++number)
        CTCV2Sequence(m_registers, number).Program(m_timing.m_Sequence.def_v2[number]);
}

void CT3Factory::StartTimingCore() const
{
    constexpr uint32_t kTransmitter = 0x221; // TX_CTRL 1, TCLK_DELAY 4
    m_registers.WriteNow(t3::AFE_000, 8);    // CLAMP_ENABLE, out of standby
    // The pause is needed on both sides of the release: first for the front end just woken, then
    // for the timing generator before the transmitter gets power.
    platform::SleepMs(kSettlingMs);
    m_registers.WriteNow(t3::MISC_014, 1); // TGCORE_RSTB
    platform::SleepMs(kSettlingMs);
    // The transmitter's control word goes in before power and once more after it. OUT_CONTROL
    // follows only when the transmitter is set up.
    m_registers.WriteNow({
        {t3::LVDS_043, 3},
        {t3::LVDS_044, 0xAAAA},
        {t3::LVDS_045, 0xFFFF},
        {t3::LVDS_046, 0x5555},
        {t3::LVDS_04D, 0x4000},
        {t3::LVDS_041, kTransmitter},
        {t3::LVDS_040, 2}, // power
        {t3::LVDS_041, kTransmitter},
        {t3::MISC_011, 1}, // OUT_CONTROL
    });
}

}
