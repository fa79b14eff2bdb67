// The start programs of the Sony ICX sensors. Positions in the line get the program's HD offsets.
#include "camera/legacy_ccd/start_program.h"

#include "camera/table_checksum.h"

namespace legacy_ccd {
namespace {

// Supplies each ICX sensor with the ordered register steps that start its AD9895. The steps of one
// sensor are split into pieces, shared where sensors agree, and a StartProgram ties the list of
// pieces to a few numbers about the line. Each main table counts on kReset having run first: that
// sets PREVENTUPDATE and SYNCSUSPEND to 1, and the table clears both after its registers are
// filled. Order therefore matters, also because a later step may overwrite an earlier value. The
// three constants shortened here fill the value of a step whose number the table leaves open, such
// as the frame length in VDLEN.
constexpr uint16_t kVdLines = Step::kVdLines, kSubLines = Step::kSubLines, kGateLine = Step::kGateLine;

// Changes a register's value without a message of its own. A later Send whose run of cells reaches
// the register has to carry it, so a Set placed after its Send would miss that message.
constexpr Step Set(TgRegister reg, uint16_t value)
{
    // The plain {name, value} steps in the tables leave the action out and so take the default of
    // Step; this one names SetOnly to differ from them.
    return {reg, value, Step::SetOnly};
}

// Here the second number is a count of cells and not a register value. Cells are not registers:
// kBlanking sets two registers, HBLKTOG1_0 and HBLKTOG2_0, and then sends four cells. Adding or
// removing a Set may therefore call for a count that differs by more than one.
constexpr Step Send(TgRegister first, uint16_t cells)
{
    // The count travels in the value field, so a wrong one compiles like any other number and
    // shows up as too short or too long a run.
    return {first, cells, Step::SendCells};
}

// Puts a change of the sync level into the same sequence as the register steps, so that its place
// among them is fixed by the table.
constexpr Step Sync(SyncMode mode)
{
    // A sync step addresses no register, so kUnbound fills that field and the value carries the
    // mode.
    return {kUnbound, mode, Step::SendSync};
}

// A piece of its own because kReset is shared: ICX274, ICX414, ICX415 and ICX424 put it ahead of
// the reset, while ICX098, ICX204 and ICX205 begin with the reset itself.
constexpr Step kSyncHigh[]{Sync(SyncHigh)};

// clang-format off
constexpr Step kReset[]{
    {"SW_RESET", 1}, {"SW_RESET", 0}, {"INTIAL1", 53}, {"INTIAL2", 4}, {"MASTER", 1}, {"TGCORE_RSTB", 1},
    {"PREVENTUPDATE", 1}, {"SYNCENABLE", 1}, {"SYNCSUSPEND", 1}, {"MASTER", 1},
};

// Some registers are written twice on purpose of order: CLPOBPOL0 is 0 while the line is described
// and 1 after sync is high again, and REFBLACK goes from 15 to 0. Keep the later step when
// tidying, since it decides the final value. Positions have to fit the line: CLPOBTOG1_0 and
// CLPOBTOG2_0, 759 and 778, lie within the 782 of HDLEN0.
constexpr Step kIcx098[]{
    {"HBLKMASK_H1_0", 0}, {"HBLKTOG1_0", 0}, {"HBLKTOG2_0", 73}, {"VDHDPOL", 0}, {"VDRISE", 9},
    {"VDLEN", kVdLines}, {"HDRISE", 78}, {"HDLASTLEN", 782}, {"VTPPOL0", 0}, {"VTPTOG1_0", 36},
    {"VTPTOG2_0", 0}, {"VTPTOG3_0", 0}, {"VTPLEN0", 36}, {"VTPREP0", 1}, {"VTPPOL2", 1}, {"VTPTOG1_2", 0},
    {"VTPTOG2_2", 405}, {"VTPTOG3_2", 0}, {"VTPLEN2", 406}, {"VTPREP2", 1}, {"VTPPOL3", 0},
    {"VTPTOG1_3", 405}, {"VTPTOG2_3", 405}, {"VTPTOG3_3", 405}, {"VTPLEN3", 405}, {"VTPREP3", 1},
    {"SUBCKPOL", 1}, {"SUBCK1TOG1", 38}, {"SUBCK1TOG2", 61}, {"SUBCK2TOG1", 38}, {"SUBCK2TOG2", 61},
    {"SUBCKNUM", kSubLines}, {"EXPOSURE", 0}, {"VDHDOFF", 0}, {"READOUT", 0}, {"VTP_SGLINEMODE", 1},
    {"V1START_SGLINE", 72}, {"V2START_SGLINE", 14}, {"V3START_SGLINE", 14}, {"V4START_SGLINE", 26},
    {"V1INV_SGLINE", 0}, {"V2INV_SGLINE", 1}, {"V3INV_SGLINE", 1}, {"V4INV_SGLINE", 0}, {"V1SPTR_SGLINE", 3},
    {"V2SPTR_SGLINE", 0}, {"V3SPTR_SGLINE", 0}, {"V4SPTR_SGLINE", 0}, {"SGPOL0", 1}, {"SGTOG1_0", 476},
    {"SGTOG2_0", 507}, {"SGPOL0", 1}, {"SGTOG1_1", 0}, {"SGTOG2_1", 0}, {"SGSEL1", 1}, {"SGSEL2", 1},
    {"SGSEL3", 0}, {"SGSEL4", 0}, {"SGMASK", 4095}, {"SGACTLINE", 1}, {"HDLASTLEN", 782}, {"HDLEN0", 782},
    {"V1_5START0", 2}, {"V2_6START0", 14}, {"V3_7START0", 14}, {"V4_8START0", 26}, {"V1SPTRFIRST0", 0},
    {"V1SPTRSECOND0", 0}, {"V1INVFIRST0", 0}, {"V1INVSECOND0", 0}, {"V2SPTRFIRST0", 0}, {"V2SPTRSECOND0", 0},
    {"V2INVFIRST0", 1}, {"V2INVSECOND0", 0}, {"V3SPTRFIRST0", 0}, {"V3SPTRSECOND0", 0}, {"V3INVFIRST0", 1},
    {"V3INVSECOND0", 0}, {"V4SPTRFIRST0", 0}, {"V4SPTRSECOND0", 0}, {"V4INVFIRST0", 0}, {"V4INVSECOND0", 0},
    {"VTPREGPTR0", 0}, {"PBLKSPOL0", 1}, {"PBLKTOG1_0", 0}, {"REFBLACK", 15}, {"SINGLE_CLAMP", 1},
    {"CLPOBPOL0", 0}, {"CLPOBTOG1_0", 759}, {"CLPOBTOG2_0", 778}, {"CLPOBPOL1", 0}, {"CLPOBTOG1_1", 0},
    {"CLPOBTOG2_1", 0}, {"CLPOBPOL2", 0}, {"CLPOBTOG1_2", 0}, {"CLPOBTOG2_2", 0}, {"CLPOBPOL3", 0},
    {"CLPOBTOG1_3", 0}, {"CLPOBTOG2_3", 0}, {"CLPOBSPTR0", 0}, {"CLPOBSPTR1", 0}, {"CLPOBSPTR2", 0},
    {"CLPOBSPTR3", 0},
    Sync(SyncLow), {"OUT_CONT", 1}, {"PREVENTUPDATE", 0}, {"H12POL", 1}, {"H1POSLOC", 0}, {"H1NEGLOC", 32},
    {"H1DRV", 4}, {"H2DRV", 4}, {"H3DRV", 0}, {"H4DRV", 0}, {"H1HBLKRETIME", 0}, {"RGPOL", 1},
    {"RGPOSLOC", 0}, {"RGNEGLOC", 10}, {"RGDRV", 1},
    Sync(SyncHigh), {"CTLMODE", 9}, {"PXGA_GAIN0", 0}, {"PXGA_GAIN1", 0}, {"PXGA_GAIN2", 0},
    {"PXGA_GAIN3", 0}, {"SHPPOSLOC", 22}, {"SHDPOSLOC", 55}, {"DOUTPHASE", 0}, {"DOUT_DELAY", 2},
    {"REFBLACK", 0}, {"SYNCENABLE", 1}, {"SYNCSUSPEND", 0}, {"CLPOBPOL0", 1}, {"SYNCSUSPEND", 0},
};

// V1 to V4 all hold 1 in their SPTRFIRST0 registers, so lines use the VTP set numbered 1, with a
// VTPLEN1 of 80; set 3 is named by V1SPTR_SGLINE alone. A change to set 0 would not reach those
// pointers. Unlike in kIcx098, REFBLACK is 15 both before and after the sync change, and both
// H1HBLKRETIME and H3HBLKRETIME are 1.
constexpr Step kIcx204[]{
    {"H1HBLKRETIME", 1}, {"H3HBLKRETIME", 1}, {"HBLKMASK_H1_0", 0}, {"HBLKTOG1_0", 0}, {"HBLKTOG2_0", 114},
    {"VDHDPOL", 0}, {"VDRISE", 9}, {"VDLEN", kVdLines}, {"HDRISE", 150}, {"VTPPOL0", 1}, {"VTPTOG1_0", 0},
    {"VTPTOG2_0", 100}, {"VTPTOG3_0", 0}, {"VTPLEN0", 100}, {"VTPREP0", 1}, {"VTPPOL1", 1}, {"VTPTOG1_1", 0},
    {"VTPTOG2_1", 80}, {"VTPTOG3_1", 0}, {"VTPLEN1", 80}, {"VTPREP1", 1}, {"VTPPOL3", 1}, {"VTPTOG1_3", 0},
    {"VTPTOG2_3", 805}, {"VTPTOG3_3", 0}, {"VTPLEN3", 805}, {"VTPREP3", 1}, {"SUBCKPOL", 1},
    {"SUBCK1TOG1", 62}, {"SUBCK1TOG2", 110}, {"SUBCK2TOG1", 62}, {"SUBCK2TOG2", 110}, {"SUBCKNUM", kSubLines},
    {"EXPOSURE", 0}, {"VDHDOFF", 0}, {"READOUT", 0}, {"VTP_SGLINEMODE", 1}, {"V1START_SGLINE", 202},
    {"V2START_SGLINE", 42}, {"V3START_SGLINE", 42}, {"V4START_SGLINE", 62}, {"V1INV_SGLINE", 1},
    {"V2INV_SGLINE", 0}, {"V3INV_SGLINE", 0}, {"V4INV_SGLINE", 1}, {"V1SPTR_SGLINE", 3}, {"V2SPTR_SGLINE", 1},
    {"V3SPTR_SGLINE", 1}, {"V4SPTR_SGLINE", 1}, {"SGPOL0", 1}, {"SGTOG1_0", 1005}, {"SGTOG2_0", 1056},
    {"SGPOL1", 1}, {"SGTOG1_1", 0}, {"SGTOG2_1", 0}, {"SGSEL1", 1}, {"SGSEL2", 1}, {"SGSEL3", 0},
    {"SGSEL4", 0}, {"SGMASK", 4095}, {"SGACTLINE", 0}, {"HDLASTLEN", 1270}, {"HDLEN0", 1270},
    {"V1_5START0", 2}, {"V2_6START0", 42}, {"V3_7START0", 42}, {"V4_8START0", 62}, {"V1SPTRFIRST0", 1},
    {"V1SPTRSECOND0", 0}, {"V1INVFIRST0", 1}, {"V1INVSECOND0", 0}, {"V2SPTRFIRST0", 1}, {"V2SPTRSECOND0", 0},
    {"V2INVFIRST0", 0}, {"V2INVSECOND0", 0}, {"V3SPTRFIRST0", 1}, {"V3SPTRSECOND0", 0}, {"V3INVFIRST0", 0},
    {"V3INVSECOND0", 0}, {"V4SPTRFIRST0", 1}, {"V4SPTRSECOND0", 0}, {"V4INVFIRST0", 1}, {"V4INVSECOND0", 0},
    {"VTPREGPTR0", 0}, {"PBLKSPOL0", 1}, {"PBLKTOG1_0", 0}, {"REFBLACK", 15}, {"SINGLE_CLAMP", 1},
    {"CLPOBPOL0", 0}, {"CLPOBTOG1_0", 1234}, {"CLPOBTOG2_0", 1264}, {"CLPOBPOL0", 0}, {"CLPOBPOL1", 0},
    {"CLPOBTOG1_1", 0}, {"CLPOBTOG2_1", 0}, {"CLPOBPOL2", 0}, {"CLPOBTOG1_2", 0}, {"CLPOBTOG2_2", 0},
    {"CLPOBPOL3", 0}, {"CLPOBTOG1_3", 0}, {"CLPOBTOG2_3", 0}, {"CLPOBSPTR0", 0}, {"CLPOBSPTR1", 0},
    {"CLPOBSPTR2", 0}, {"CLPOBSPTR3", 0},
    Sync(SyncLow), {"OUT_CONT", 1}, {"PREVENTUPDATE", 0}, {"H12POL", 1}, {"H1POSLOC", 0}, {"H1NEGLOC", 32},
    {"H3NEGLOC", 32}, {"H1DRV", 5}, {"H2DRV", 5}, {"H3DRV", 0}, {"H4DRV", 0}, {"RGPOL", 1}, {"RGPOSLOC", 0},
    {"RGNEGLOC", 8}, {"RGDRV", 2},
    Sync(SyncHigh), {"CTLMODE", 9}, {"PXGA_GAIN0", 0}, {"PXGA_GAIN1", 0}, {"PXGA_GAIN2", 0},
    {"PXGA_GAIN3", 0}, {"SHPPOSLOC", 26}, {"SHDPOSLOC", 58}, {"REFBLACK", 15}, {"DOUT_DELAY", 2},
    {"DOUTPHASE", 50}, {"SYNCENABLE", 1}, {"SYNCSUSPEND", 0}, {"CLPOBPOL0", 1}, {"SYNCSUSPEND", 0},
};

// The RG and H clocks are set up at the very start here, so the stretch with sync low holds no
// more than OUT_CONT and PREVENTUPDATE. SGACTLINE is 0 while the registers are filled and becomes
// 1 after sync has gone high; merging the two steps would move that change ahead of the sync
// pulse. With CTLMODE 8, PXGA_GAIN0 is the one gain written, where the tables with CTLMODE 9 write
// four.
constexpr Step kIcx205[]{
    {"RGPOL", 1}, {"RGPOSLOC", 0}, {"RGNEGLOC", 10}, {"RGDRV", 1}, {"H12POL", 1}, {"H1POSLOC", 0},
    {"H1NEGLOC", 32}, {"H1DRV", 3}, {"H2DRV", 3}, {"H3DRV", 0}, {"H4DRV", 0}, {"H1HBLKRETIME", 0},
    {"HBLKMASK_H1_0", 0}, {"HBLKTOG1_0", 1}, {"HBLKTOG2_0", 336}, {"VDHDPOL", 0}, {"VDRISE", 9},
    {"VDLEN", kVdLines}, {"HDRISE", 350}, {"VTP_SGLINEMODE", 1}, {"V1START_SGLINE", 194},
    {"V2START_SGLINE", 34}, {"V3START_SGLINE", 34}, {"V4START_SGLINE", 66}, {"V1INV_SGLINE", 0},
    {"V2INV_SGLINE", 0}, {"V3INV_SGLINE", 0}, {"V4INV_SGLINE", 1}, {"V1SPTR_SGLINE", 3}, {"V2SPTR_SGLINE", 0},
    {"V3SPTR_SGLINE", 0}, {"V4SPTR_SGLINE", 0}, {"SGPOL0", 1}, {"SGTOG1_0", 742}, {"SGTOG2_0", 802},
    {"SGPOL1", 1}, {"SGTOG1_1", 0}, {"SGTOG2_1", 0}, {"SGACTLINE", 0}, {"SGSEL1", 1}, {"SGSEL2", 1},
    {"SGSEL3", 0}, {"SGSEL4", 0}, {"SGMASK", 4095}, {"HDLASTLEN", 1790}, {"HDLEN0", 1790}, {"V1_5START0", 2},
    {"V2_6START0", 34}, {"V3_7START0", 34}, {"V4_8START0", 66}, {"V1SPTRFIRST0", 0}, {"V1SPTRSECOND0", 0},
    {"V1INVFIRST0", 1}, {"V1INVSECOND0", 0}, {"V2SPTRFIRST0", 0}, {"V2SPTRSECOND0", 0}, {"V2INVFIRST0", 0},
    {"V2INVSECOND0", 0}, {"V3SPTRFIRST0", 0}, {"V3SPTRSECOND0", 0}, {"V3INVFIRST0", 0}, {"V3INVSECOND0", 0},
    {"V4SPTRFIRST0", 0}, {"V4SPTRSECOND0", 0}, {"V4INVFIRST0", 1}, {"V4INVSECOND0", 0}, {"VTPREGPTR0", 0},
    {"PBLKSPOL0", 1}, {"PBLKTOG1_0", 0}, {"SINGLE_CLAMP", 1}, {"CLPOBPOL0", 1}, {"CLPOBTOG1_0", 1761},
    {"CLPOBTOG2_0", 1786}, {"CLPOBPOL1", 0}, {"CLPOBTOG1_1", 0}, {"CLPOBTOG2_1", 0}, {"CLPOBPOL2", 0},
    {"CLPOBTOG1_2", 0}, {"CLPOBTOG2_2", 0}, {"CLPOBPOL3", 0}, {"CLPOBTOG1_3", 0}, {"CLPOBTOG2_3", 0},
    {"CLPOBSPTR0", 0}, {"CLPOBSPTR1", 0}, {"CLPOBSPTR2", 0}, {"CLPOBSPTR3", 0}, {"VTPPOL0", 1},
    {"VTPTOG1_0", 0}, {"VTPTOG2_0", 95}, {"VTPTOG3_0", 0}, {"VTPLEN0", 96}, {"VTPREP0", 1}, {"VTPPOL3", 0},
    {"VTPTOG1_3", 0}, {"VTPTOG2_3", 550}, {"VTPTOG3_3", 0}, {"VTPLEN3", 550}, {"VTPREP3", 1}, {"SUBCKPOL", 1},
    {"SUBCK1TOG1", 120}, {"SUBCK1TOG2", 180}, {"SUBCK2TOG1", 120}, {"SUBCK2TOG2", 180},
    {"SUBCKNUM", kSubLines}, {"EXPOSURE", 0}, {"VDHDOFF", 0}, {"READOUT", 0}, {"VTPREGPTR0", 0},
    {"PBLKSPOL0", 1}, {"PBLKTOG1_0", 0},
    Sync(SyncLow), {"OUT_CONT", 1}, {"PREVENTUPDATE", 0},
    Sync(SyncHigh), {"SGACTLINE", 1}, {"CTLMODE", 8}, {"PXGA_GAIN0", 0}, {"SHPPOSLOC", 26}, {"SHDPOSLOC", 58},
    {"REFBLACK", 0}, {"DOUTPHASE", 50}, {"DOUT_DELAY", 2}, {"SYNCENABLE", 1}, {"SYNCSUSPEND", 0},
    {"EXPOSURE", 0}, {"VDHDOFF", 0}, {"SYNCSUSPEND", 0},
};

// The one table that drives the second pair of H outputs: H3DRV and H4DRV are 3, against 0 in the
// others, which is why H34POL, H3POSLOC, H3NEGLOC and HBLKMASK_H3_0 are set as well. Changes to
// the horizontal clock have to keep both pairs in step. Near the end UPDATE takes the open gate
// line through Set, and no Send in this table names it, so the step by itself changes the held
// value and sends nothing.
constexpr Step kIcx274[]{
    {"H1HBLKRETIME", 1}, {"H3HBLKRETIME", 1}, {"HBLKMASK_H1_0", 1}, {"HBLKMASK_H3_0", 1}, {"HBLKTOG1_0", 0},
    {"HBLKTOG2_0", 204}, {"VDHDPOL", 0}, {"VDRISE", 9}, {"VDLEN", kVdLines}, {"HDRISE", 240}, {"VTPPOL0", 0},
    {"VTPTOG1_0", 0}, {"VTPTOG2_0", 54}, {"VTPTOG3_0", 0}, {"VTPLEN0", 54}, {"VTPREP0", 1}, {"VTPPOL1", 0},
    {"VTPTOG1_1", 0}, {"VTPTOG2_1", 90}, {"VTPTOG3_1", 0}, {"VTPLEN1", 90}, {"VTPREP1", 1}, {"VTPPOL2", 1},
    {"VTPTOG1_2", 36}, {"VTPTOG2_2", 0}, {"VTPTOG3_2", 0}, {"VTPLEN2", 36}, {"VTPREP2", 1}, {"VTPPOL3", 0},
    {"VTPTOG1_3", 72}, {"VTPTOG2_3", 206}, {"VTPTOG3_3", 0}, {"VTPLEN3", 206}, {"VTPREP3", 1},
    {"SUBCKPOL", 1}, {"SUBCK1TOG1", 136}, {"SUBCK1TOG2", 196}, {"SUBCK2TOG1", 136}, {"SUBCK2TOG2", 196},
    {"SUBCKNUM", kSubLines}, {"EXPOSURE", 0}, {"VDHDOFF", 0}, {"READOUT", 0}, {"VTP_SGLINEMODE", 0},
    {"V1START_SGLINE", 0}, {"V2START_SGLINE", 2}, {"V3START_SGLINE", 165}, {"V4START_SGLINE", 0},
    {"V1INV_SGLINE", 0}, {"V2INV_SGLINE", 1}, {"V3INV_SGLINE", 1}, {"V4INV_SGLINE", 0}, {"V1SPTR_SGLINE", 3},
    {"V2SPTR_SGLINE", 0}, {"V3SPTR_SGLINE", 0}, {"V4SPTR_SGLINE", 0}, {"SGPOL0", 1}, {"SGTOG1_0", 1100},
    {"SGTOG2_0", 1250}, {"SGPOL0", 1}, {"SGTOG1_1", 0}, {"SGTOG2_1", 0}, {"SGSEL1", 1}, {"SGSEL2", 0},
    {"SGSEL3", 0}, {"SGSEL4", 0}, {"SGSEL5", 0}, {"SGSEL6", 0}, {"SGSEL7", 0}, {"SGSEL8", 0},
    {"SGMASK", 4095}, {"SGACTLINE", 1}, {"HDLASTLEN", 1920}, {"HDLEN0", 1920}, {"V1_5START0", 18},
    {"V2_6START0", 54}, {"V3_7START0", 0}, {"V4_8START0", 36}, {"V1SPTRFIRST0", 0}, {"V1SPTRSECOND0", 0},
    {"V1INVFIRST0", 1}, {"V1INVSECOND0", 0}, {"V2SPTRFIRST0", 0}, {"V2SPTRSECOND0", 0}, {"V2INVFIRST0", 1},
    {"V2INVSECOND0", 0}, {"V3SPTRFIRST0", 1}, {"V3SPTRSECOND0", 1}, {"V3INVFIRST0", 0}, {"V3INVSECOND0", 0},
    {"V4SPTRFIRST0", 1}, {"V4SPTRSECOND0", 1}, {"V4INVFIRST0", 0}, {"V4INVSECOND0", 0}, {"VTPREGPTR0", 0},
    {"PBLKSPOL0", 1}, {"PBLKTOG1_0", 0}, {"REFBLACK", 15}, {"SINGLE_CLAMP", 1}, {"CLPOBPOL0", 1},
    {"CLPOBTOG1_0", 1888}, {"CLPOBTOG2_0", 1912}, {"CLPOBPOL1", 0}, {"CLPOBTOG1_1", 0}, {"CLPOBTOG2_1", 0},
    {"CLPOBPOL2", 0}, {"CLPOBTOG1_2", 0}, {"CLPOBTOG2_2", 0}, {"CLPOBPOL3", 0}, {"CLPOBTOG1_3", 0},
    {"CLPOBTOG2_3", 0}, {"CLPOBSPTR0", 0}, {"CLPOBSPTR1", 0}, {"CLPOBSPTR2", 0}, {"CLPOBSPTR3", 0},
    Sync(SyncLow), {"OUT_CONT", 1}, {"PREVENTUPDATE", 0}, {"H12POL", 1}, {"H1POSLOC", 0}, {"H1NEGLOC", 32},
    {"H34POL", 1}, {"H3POSLOC", 0}, {"H3NEGLOC", 32}, {"H1DRV", 1}, {"H2DRV", 1}, {"H3DRV", 3}, {"H4DRV", 3},
    {"RGPOL", 1}, {"RGPOSLOC", 0}, {"RGNEGLOC", 10}, {"RGDRV", 1},
    Sync(SyncHigh), {"CTLMODE", 9}, {"PXGA_GAIN0", 0}, {"PXGA_GAIN1", 0}, {"PXGA_GAIN2", 0},
    {"PXGA_GAIN3", 0}, {"SHPPOSLOC", 25}, {"SHDPOSLOC", 59}, {"REFBLACK", 15}, {"DOUTPHASE", 36},
    {"DOUT_DELAY", 2}, {"SYNCENABLE", 1}, {"SYNCSUSPEND", 0}, Set("UPDATE", kGateLine), {"SYNCSUSPEND", 0},
};

// Gate line, line and clamp registers are gone through twice, with the clocks, blanking and VTP
// sets in between, so an edit to the first pass alone is overwritten by the second. HDLASTLEN
// shows it: 944, then 102, then 944 again. CLPOBPOL0 goes from 1 to 0 and back to 1 after sync is
// high. V4 has no SGLINE steps in this table, and SGACTLINE changes from 0 to 1 at the end as for
// ICX205.
constexpr Step kIcx415[]{
    {"VTP_SGLINEMODE", 1}, {"V1START_SGLINE", 0}, {"V2START_SGLINE", 16}, {"V2INV_SGLINE", 0},
    {"V3INV_SGLINE", 1}, {"V1SPTR_SGLINE", 0}, {"V2SPTR_SGLINE", 0}, {"V3SPTR_SGLINE", 3}, {"SGPOL0", 1},
    {"SGTOG1_0", 627}, {"SGTOG2_0", 701}, {"SGPOL0", 1}, {"SGTOG1_1", 0}, {"SGTOG2_1", 0}, {"SGACTLINE", 0},
    {"SGSEL1", 1}, {"SGSEL2", 1}, {"SGSEL3", 0}, {"SGSEL4", 0}, {"SGMASK", 4095}, {"HDLASTLEN", 944},
    {"HDLEN0", 944}, {"V1_5START0", 2}, {"V2_6START0", 16}, {"V3_7START0", 32}, {"V4_8START0", 0},
    {"V1SPTRFIRST0", 0}, {"V1SPTRSECOND0", 0}, {"V1INVFIRST0", 1}, {"V1INVSECOND0", 0}, {"V2SPTRFIRST0", 0},
    {"V2SPTRSECOND0", 0}, {"V2INVFIRST0", 0}, {"V2INVSECOND0", 0}, {"V3SPTRFIRST0", 0}, {"V3SPTRSECOND0", 0},
    {"V3INVFIRST0", 1}, {"V3INVSECOND0", 0}, {"VTPREGPTR0", 0}, {"PBLKSPOL0", 1}, {"PBLKTOG1_0", 0},
    {"SINGLE_CLAMP", 1}, {"CLPOBPOL0", 1}, {"CLPOBTOG1_0", 906}, {"CLPOBTOG2_0", 944}, {"CLPOBPOL1", 0},
    {"CLPOBTOG1_1", 0}, {"CLPOBTOG2_1", 0}, {"CLPOBPOL2", 0}, {"CLPOBTOG1_2", 0}, {"CLPOBTOG2_2", 0},
    {"CLPOBPOL3", 0}, {"CLPOBTOG1_3", 0}, {"CLPOBTOG2_3", 0}, {"MASTER", 1}, {"RGPOL", 1}, {"RGPOSLOC", 0},
    {"RGNEGLOC", 11}, {"RGDRV", 1}, {"H12POL", 1}, {"H1POSLOC", 0}, {"H1NEGLOC", 32}, {"H1DRV", 3},
    {"H2DRV", 3}, {"H3DRV", 0}, {"H4DRV", 0}, {"HBLKMASK_H1_0", 0}, {"HBLKTOG1_0", 1}, {"HBLKTOG2_0", 102},
    {"H1HBLKRETIME", 0}, {"VDHDPOL", 0}, {"VDRISE", 9}, {"VDLEN", kVdLines}, {"HDRISE", 112},
    {"HDLASTLEN", 102}, {"VTPPOL0", 1}, {"VTPTOG1_0", 48}, {"VTPTOG2_0", 0}, {"VTPTOG3_0", 0},
    {"VTPLEN0", 112}, {"VTPREP0", 1}, {"VTPPOL3", 0}, {"VTPTOG1_3", 16}, {"VTPTOG2_3", 759}, {"VTPTOG3_3", 0},
    {"VTPLEN3", 776}, {"VTPREP3", 1}, {"SUBCKPOL", 1}, {"SUBCK1TOG1", 57}, {"SUBCK1TOG2", 80},
    {"SUBCK2TOG1", 57}, {"SUBCK2TOG2", 80}, {"SUBCKNUM", kSubLines}, {"EXPOSURE", 0}, {"VDHDOFF", 0},
    {"READOUT", 0}, {"VTP_SGLINEMODE", 1}, {"V1START_SGLINE", 0}, {"V2START_SGLINE", 16},
    {"V3START_SGLINE", 16}, {"V1INV_SGLINE", 1}, {"V2INV_SGLINE", 0}, {"V3INV_SGLINE", 1},
    {"V1SPTR_SGLINE", 0}, {"V2SPTR_SGLINE", 0}, {"V3SPTR_SGLINE", 3}, {"SGPOL0", 1}, {"SGTOG1_0", 627},
    {"SGTOG2_0", 701}, {"SGACTLINE", 0}, {"HDLASTLEN", 944}, {"HDLEN0", 944}, {"V1_5START0", 2},
    {"V2_6START0", 16}, {"V3_7START0", 32}, {"V4_8START0", 0}, {"V1SPTRFIRST0", 0}, {"V1SPTRSECOND0", 0},
    {"V1INVFIRST0", 1}, {"V1INVSECOND0", 0}, {"V2SPTRFIRST0", 0}, {"V2SPTRSECOND0", 0}, {"V2INVFIRST0", 0},
    {"V2INVSECOND0", 0}, {"V3SPTRFIRST0", 0}, {"V3SPTRSECOND0", 0}, {"V3INVFIRST0", 1}, {"V3INVSECOND0", 0},
    {"VTPREGPTR0", 0}, {"PBLKSPOL0", 1}, {"PBLKTOG1_0", 0}, {"REFBLACK", 15}, {"SINGLE_CLAMP", 1},
    {"CLPOBPOL0", 0}, {"CLPOBTOG1_0", 906}, {"CLPOBTOG2_0", 944}, {"CLPOBPOL1", 0}, {"CLPOBTOG1_1", 0},
    {"CLPOBTOG2_1", 0}, {"CLPOBPOL2", 0}, {"CLPOBTOG1_2", 0}, {"CLPOBTOG2_2", 0}, {"CLPOBPOL3", 0},
    {"CLPOBTOG1_3", 0}, {"CLPOBTOG2_3", 0}, {"CLPOBSPTR0", 0}, {"CLPOBSPTR1", 0}, {"CLPOBSPTR2", 0},
    {"CLPOBSPTR3", 0},
    Sync(SyncLow), {"OUT_CONT", 1}, {"PREVENTUPDATE", 0},
    Sync(SyncHigh), {"SGACTLINE", 1}, {"V3SPTR_SGLINE", 3}, {"CTLMODE", 8}, {"PXGA_GAIN0", 0},
    {"SHPPOSLOC", 26}, {"SHDPOSLOC", 55}, {"REFBLACK", 15}, {"DOUT_DELAY", 2}, {"DOUTPHASE", 51},
    {"SYNCENABLE", 1}, {"SYNCSUSPEND", 0}, {"EXPOSURE", 0}, {"VDHDOFF", 0}, {"CLPOBPOL0", 1},
    {"SYNCSUSPEND", 0},
};

// ICX414 and ICX424 send neighbouring cells together, whether the program has set them or not.
constexpr Step kNoRetime[]{
    {"H1HBLKRETIME", 0},
};
// HBLKMASK_H1_0 goes out at once, the two toggle positions wait for the Send. Both have to be set
// before it, or the four cells would carry an older position.
constexpr Step kBlanking[]{
    {"HBLKMASK_H1_0", 0}, Set("HBLKTOG1_0", 1), Set("HBLKTOG2_0", 72), Send("HBLKTOG1_0", 4),
};
// Used by ICX414 and ICX424 alike, so an edit changes the start of both. HDLASTLEN is 72 at first
// and reaches the line length, 776, together with HDLEN0 further down; the early value is not the
// final one. Clock drive, RG and sampling positions are absent here, because kIcx414Uncalibrated
// holds them.
constexpr Step kIcx414[]{
    // The same first cell is sent twice with different lengths. This run of four follows VDHDPOL,
    // VDRISE and VDLEN; the later run of six also follows a Set of HDRISE, and so is two cells
    // longer. A run has to be recounted when the registers in front of it change.
    Set("VDHDPOL", 0), Set("VDRISE", 9), Set("VDLEN", kVdLines), Send("VDHDPOL", 4),
    Set("HDRISE", 72), Set("HDLASTLEN", 72), Send("HDRISE", 4),
    Set("EXPOSURE", 0), Set("VDHDOFF", 0), Set("READOUT", 0), Send("EXPOSURE", 4),
    Set("VTP_SGLINEMODE", 0), Set("V1SPTR_SGLINE", 0), Set("V1INV_SGLINE", 1), Set("V1START_SGLINE", 0),
    Set("V2SPTR_SGLINE", 0), Set("V2INV_SGLINE", 0), Send("VTP_SGLINEMODE", 7),
    Set("V2START_SGLINE", 12), Set("V3SPTR_SGLINE", 3), Set("V3INV_SGLINE", 1), Set("V3START_SGLINE", 0),
    Send("V2START_SGLINE", 6),
    Set("SGPOL0", 1), Set("SGTOG1_0", 520), Set("SGTOG2_0", 582), Set("SGPOL1", 1), Send("SGPOL0", 7),
    Set("SGTOG1_1", 0), Set("SGTOG2_1", 0), Send("SGTOG1_1", 4),
    Set("SGACTLINE", 1), Set("SGSEL1", 1), Set("SGSEL2", 1), Set("SGSEL3", 0), Set("SGSEL4", 0),
    Send("SGACTLINE", 6),
    {"VTPREGPTR0", 0}, {"HBLKTOG2_0", 72}, Set("VDHDPOL", 0), Set("VDRISE", 9), Set("VDLEN", kVdLines),
    Set("HDRISE", 72), Send("VDHDPOL", 6),
    Set("VTPPOL0", 1), Set("VTPTOG1_0", 36), Set("VTPTOG2_0", 0), Set("VTPTOG3_0", 0), Send("VTPPOL0", 7),
    Set("VTPLEN0", 84), Set("VTPREP0", 1), Send("VTPLEN0", 4),
    Set("VTPPOL3", 0), Set("VTPTOG1_3", 12), Set("VTPTOG2_3", 620), Set("VTPTOG3_3", 0), Send("VTPPOL3", 7),
    Set("VTPLEN3", 632), Set("VTPREP3", 1), Send("VTPLEN3", 4),
    Set("SUBCKPOL", 1), Set("SUBCK1TOG1", 37), Set("SUBCK1TOG2", 61), Set("SUBCK2TOG1", 37),
    Send("SUBCKPOL", 7),
    Set("SUBCK2TOG2", 61), Set("SUBCKNUM", kSubLines), Send("SUBCK2TOG2", 4),
    Set("EXPOSURE", 0), Set("VDHDOFF", 0), Send("EXPOSURE", 3),
    {"READOUT", 0}, {"HDLASTLEN", 776}, {"HDLEN0", 776}, Set("V1SPTRFIRST0", 0), Set("V1SPTRSECOND0", 0),
    Set("V1INVFIRST0", 1), Set("V1INVSECOND0", 0), Set("V1_5START0", 2), Set("V2SPTRFIRST0", 0),
    Send("V1SPTRFIRST0", 7),
    Set("V2SPTRSECOND0", 0), Set("V2INVFIRST0", 0), Set("V2INVSECOND0", 0), Set("V2_6START0", 12),
    Set("V3SPTRFIRST0", 0), Set("V3SPTRSECOND0", 0), Send("V2SPTRSECOND0", 7),
    Set("V3INVFIRST0", 1), Set("V3INVSECOND0", 0), Send("V3INVFIRST0", 2),
    {"V3_7START0", 24}, {"V4_8START0", 0}, {"VTPREGPTR0", 0}, Set("PBLKSPOL0", 1), Set("PBLKTOG1_0", 0),
    Send("PBLKSPOL0", 3),
    {"SINGLE_CLAMP", 1}, Set("CLPOBPOL0", 1), Set("CLPOBTOG1_0", 750), Set("CLPOBTOG2_0", 775),
    Set("CLPOBPOL1", 0), Send("CLPOBPOL0", 6),
    Set("CLPOBTOG1_1", 0), Set("CLPOBTOG2_1", 0), Set("CLPOBPOL2", 0), Set("CLPOBTOG1_2", 0),
    Send("CLPOBTOG1_1", 7),
    Set("CLPOBTOG2_2", 0), Set("CLPOBPOL3", 0), Set("CLPOBTOG1_3", 0), Set("CLPOBTOG2_3", 0),
    Send("CLPOBTOG2_2", 7),
    Set("CLPOBSPTR0", 0), Set("CLPOBSPTR1", 0), Set("CLPOBSPTR2", 0), Set("CLPOBSPTR3", 0),
    Send("CLPOBSPTR0", 4),
    Sync(SyncLow), {"OUT_CONT", 1}, {"PREVENTUPDATE", 0}, Set("H12POL", 1), Set("H1POSLOC", 0),
    Set("H1NEGLOC", 32), Send("H12POL", 3),
    Sync(SyncHigh), {"CTLMODE", 8}, {"V3SPTR_SGLINE", 3}, {"SYNCENABLE", 1}, {"SYNCSUSPEND", 0},
};

// Holds what the other sensors' main tables contain themselves: H drive, RG, SHPPOSLOC, SHDPOSLOC
// and the DOUT settings. It is kept out of the pieces and given to StartProgram separately, so
// that it can be left out or replaced without touching the common steps.
constexpr Step kIcx414Uncalibrated[]{
    // Four registers and four cells here, six and six in the next run: in these two runs the count
    // equals the number of Sets. That does not hold for the runs in kIcx414.
    Set("H1DRV", 4), Set("H2DRV", 3), Set("H3DRV", 0), Set("H4DRV", 0), Send("H1DRV", 4),
    Set("RGPOL", 1), Set("RGPOSLOC", 0), Set("RGNEGLOC", 10), Set("RGDRV", 1), Set("SHPPOSLOC", 24),
    Set("SHDPOSLOC", 54), Send("RGPOL", 6),
    {"DOUT_DELAY", 2}, {"DOUTPHASE", 49},
};
// clang-format on

constexpr std::span<const Step> kIcx098Pieces[]{kReset, kIcx098};
// The order of the list is the order of the steps, and the reset has to stay ahead of the table,
// since it would undo what came before it. The spans refer to the arrays and copy nothing, which
// works because those have static storage.
constexpr std::span<const Step> kIcx204Pieces[]{kReset, kIcx204};
constexpr std::span<const Step> kIcx205Pieces[]{kReset, kIcx205};
// Sync is raised before SW_RESET is written, as the first step of the whole start.
constexpr std::span<const Step> kIcx274Pieces[]{kSyncHigh, kReset, kIcx274};
// kNoRetime comes before kBlanking here, the reverse of ICX424. The steps are otherwise the same,
// so the order of these two is what keeps the lists from being one.
constexpr std::span<const Step> kIcx414Pieces[]{kSyncHigh, kReset, kNoRetime, kBlanking, kIcx414};
constexpr std::span<const Step> kIcx415Pieces[]{kSyncHigh, kReset, kIcx415};
// Blanking first, then H1HBLKRETIME. Merging this list with that of ICX414 would change the order
// of messages for one of the sensors.
constexpr std::span<const Step> kIcx424Pieces[]{kSyncHigh, kReset, kBlanking, kNoRetime, kIcx414};

// Takes spans so that tables of different lengths fit into one call, and is constexpr so that the
// sum can be checked while compiling, with nothing left to do at run time.
constexpr uint32_t ChecksumOf(std::initializer_list<std::span<const Step>> tables)
{
    // One sum runs on through the tables without a restart, so a single constant stands for them
    // together and cannot tell which table has changed.
    camera::RunningChecksum sum;
    // Address, value and action go in, but not the register's name: a name that resolves to
    // another address alters the sum, a mere renaming does not. Open values count as their
    // placeholder constants, not as the lines later used.
    for (const std::span<const Step> table : tables)
        for (const Step& step : table)
            sum.Add(step.reg.address, step.value, step.action);
    return sum.Value();
}
// An edit to one of these tables that alters the sum stops the build until the constant is
// renewed, so a slip of the finger in a long table does not pass unnoticed. Not covered are
// kSyncHigh, the order of the pieces and the numbers of the StartPrograms; changes there have to
// be checked by hand.
static_assert(ChecksumOf({kReset, kIcx098, kIcx204, kIcx205, kIcx274, kIcx415, kNoRetime, kBlanking, kIcx414,
                          kIcx414Uncalibrated}) == 0x0128A18D);

}

// VD offset, HD offsets left and right, HD length, SUB end, SG start
constexpr StartProgram kIcx098Program{8, 33, 31, 782, 61, 476, kIcx098Pieces};
// The numbers are given by position and are plain integers, so two that are swapped still compile.
// The fourth, 1270, repeats HDLEN0 of kIcx204 and has to change with it; the same holds for the
// line length of the other programs.
constexpr StartProgram kIcx204Program{0, 15, 81, 1270, 110, 805, kIcx204Pieces};
// The HD offsets are far from even here, 129 on the left and 31 on the right, so their order
// matters more than for ICX414, where both are 32.
constexpr StartProgram kIcx205Program{4, 129, 31, 1790, 166, 746, kIcx205Pieces};
// The last three numbers have their counterparts in kIcx274: 1920 is HDLEN0, 196 is SUBCK1TOG2 and
// 1100 is SGTOG1_0. Nothing ties them together in the code, so a new position in the table needs a
// look here too.
constexpr StartProgram kIcx274Program{4, 41, 39, 1920, 196, 1100, kIcx274Pieces};
// The extra last argument hands over the settings that kIcx414 lacks. Programs without it have
// them in their main table.
constexpr StartProgram kIcx414Program{6, 32, 32, 776, 62, 520, kIcx414Pieces, kIcx414Uncalibrated};
// As for ICX274, the numbers repeat the table: 944 is HDLEN0, 80 is SUBCK1TOG2 and 627 is
// SGTOG1_0, which kIcx415 sets twice.
constexpr StartProgram kIcx415Program{6, 24, 40, 944, 80, 627, kIcx415Pieces};
// Equal to the ICX414 program in every number and differing in the list of pieces alone, so a
// change to the line in kIcx414 has to be carried into both programs.
constexpr StartProgram kIcx424Program{6, 32, 32, 776, 62, 520, kIcx424Pieces, kIcx414Uncalibrated};

}
