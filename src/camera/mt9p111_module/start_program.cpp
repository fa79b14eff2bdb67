/*
 * Holds the register tables for starting the module and writes them in three stages.
 * StartProcessor sets up clock and sensor, loads the processor's patch and fills the variables for
 * preview and capture; LoadProcessing then gives colours, tone curves and noise values;
 * LoadAutofocus follows once the caller has sent ChangeMode. The order inside a stage counts,
 * because some registers are written by more than one table and the later value holds. Words pass
 * through ModuleRegisters::Write, which takes the timing from the clock and preview values on the
 * way.
 */
#include "camera/mt9p111_module/start_program.h"

#include <array>

namespace mt9p111 {

namespace {

using Step = Chip::Step;

// ---- Clock and processor

constexpr Step kClock[]{
    {reg::Pll, 0x0321},
    {reg::ClockDividers, 0x00A0},
    {reg::ClockBypass, 0x20F5},
    {0x0022, 0x0048},
    {reg::PixelDivider, 0x7CFF},
    {0x002C, 0x0000},
    {0x002E, 0x0000},
    {0x001E, 0x0444},
    {reg::Standby, 0x400C},
    Step::Poll(reg::Standby, 0xE07F, 0x200C, 8, 30),
};

// Runs after kClock, which ends by polling Standby until 0x2000 is set and 0x4000 clear.
constexpr Step kSensor[]{
    {reg::VariableAddress, 0x03E8},
    {0x301A, 0x0030},
    {0x316C, 0xB430},
    {0x31E0, 0x0003},
    {0x3E2E, 0xF319},
    {0x316E, 0xC6FB},
    {0x3EE6, 0xA7C1},
    {0x301E, 0x001A},
    {0xDC33, 0x002A},
    {0x3812, 0x212C},
};

// The maker's patch for the module's processor. Of its words only these are known; the rest are 0.
constexpr uint32_t kPatchAddress = 0x886C;
// The length decides how much StartProcessor writes: 992 words from 0x886C to 0x902A, the zeros
// included.
constexpr std::array<uint16_t, 992> kPatch{0xC0F1, 0xC5E1, 0x246A, 0x1280, 0xC4E1, 0xD20F, 0x2069, 0x0000};

// The patch's address is given as counted from 0x8000, so 0x886C becomes 0x086C. The wait keeps
// the next writes back for 110 ms.
constexpr Step kStartPatch[]{
    {reg::VariableAddress, 0x0016},
    {0x8016, kPatchAddress - 0x8000},
    {0x8002, 0x0001},
    Step::Wait(110),
};

// The module has settings for a preview and for a capture. Only those of the preview are ever in use.
struct ModeRow
{
    // Rows marked byte need a byte access: 0xC850 and 0xC851 are neighbours, and a word written to
    // the first would cover both.
    uint16_t address, preview, capture;
    bool byte = false;
};
// For example, reg::PreviewPixelDivider 0xC866 + 0x38 is 0xC89E, reg::CapturePixelDivider.
constexpr uint32_t kToCapture = 0x38; // from an address to that of the other mode
// The preview column also feeds SensorTiming: divider 0x7C46 gives 113.1 MHz, 2560 clocks make a
// line of 22.6 us, and 2031 lines last 46 ms. The capture's addresses are not followed. Window and
// read size have to fit: columns 28 to 2627 inclusive are 2600, rows 16 to 1967 are 1952.
constexpr ModeRow kModes[]{
    {0xC86C, 0x0A28, 0x0A28}, {0xC86E, 0x07A0, 0x07A0},   {0xC83A, 0x0010, 0x0010},
    {0xC83C, 0x001C, 0x001C}, {0xC83E, 0x07AF, 0x07AF},   {0xC840, 0x0A43, 0x0A43},
    {0xC842, 0x0001, 0x0001}, {0xC844, 0x0101, 0x0101},   {0xC846, 0x0101, 0x0101},
    {0xC848, 0x0101, 0x0101}, {0xC84A, 0x0101, 0x0101},   {0xC84C, 0x00F6, 0x00F2},
    {0xC84E, 0x0000, 0x0000}, {0xC850, 0x00, 0x00, true}, {0xC851, 0x00, 0x00, true},
    {0xC852, 0x009C, 0x009C}, {0xC854, 0x034A, 0x034A},   {0xC856, 0x02A6, 0x02A6},
    {0xC858, 0x0002, 0x0002}, {0xC85A, 0x0001, 0x0001},   {0xC85C, 0x07EF, 0x07EF},
    {0xC85E, 0xFFFF, 0xFFFF}, {0xC860, 0x07EF, 0x07EF},   {0xC862, 0x0A00, 0x4FA0},
    {0xC864, 0x0A00, 0xFFFE}, {0xC866, 0x7C46, 0x7C46},   {0xC868, 0x07EF, 0x07EF},
    {0xC86A, 0x0A00, 0x4FA0}, {0xC870, 0x0014, 0x0014},
};
constexpr Step kPreviewOutput[]{
    {reg::Width, 1280}, {reg::Height, 720}, {reg::Format, 1}, {reg::SampleOrder, 0}, {reg::Compression, 4},
};
// The output variables lie 0x16 above those of the preview, not 0x38: Width 0xC8AA becomes 0xC8C0.
// Refresh comes last, when the variables of both modes have been written.
constexpr Step kCaptureOutput[]{
    {0xC8C0, 2592},
    {0xC8C2, 1944},
    {0xC8C4, 1},
    {0xC8C6, 0},
    {reg::CompressionCapture, 4},
    {0xA010, 0x009D},
    {0xA012, 0x00B1},
    {0xA014, 0x0081},
    {0xA016, 0x0095},
    {0xA018, 0x0038},
    {0xA01A, 0x0038},
    {0xA01C, 0x002E},
    {0xA01E, 0x002E},
    Byte(0xDC0A, 0x06),
    {0xDC1C, 0x2710},
    Byte(reg::Command, static_cast<uint8_t>(Command::Refresh)),
};

// ---- Colours and tones

// Matrices of nine in 256ths, for red light and for blue, each with a value of its own.
constexpr int16_t kRedLight[]{545, -338, 50, -59, 340, -25, -79, -315, 650, 280};
// The rows of the matrix add up to 256, which is 1.0, as in 461 - 157 - 48, so that grey stays
// grey. In the red matrix the first row gives 257.
constexpr int16_t kBlueLight[]{461, -157, -48, -51, 315, -8, -5, -136, 397, 112};

// The curves are stored end to end, 19 bytes apart from 0xBC18 on, so their length is fixed: one
// more point would reach into the next curve.
constexpr uint8_t kToneCurve[]{0,   17,  35,  63,  103, 133, 155, 173, 187, 199,
                               209, 218, 225, 232, 238, 243, 247, 251, 255};
constexpr uint8_t kToneCurveInTheDark[]{0,   24,  37,  58,  89,  112, 129, 144, 158, 171,
                                        182, 193, 203, 213, 222, 231, 239, 247, 255};

// The white values with which MT9P111::Settings begins, 79 and 63, lie within both ranges written
// here, 22 to 121 and 34 to 94. The two changes of 0x3240 touch separate groups of bits.
constexpr Step kWhiteBalance[]{
    {0xB842, 55},
    {0xB844, 68},
    Step::Modify(0x3240, 0x000B, 0x0004),
    Step::Modify(0x3240, 0x00D0, 0x0020),
    {0x3242, 0x0000},
    {0x3244, 0x0000},
    {0x3246, 0x01AC},
    {0x3248, 0x7F00},
    {0x324A, 0xA500},
    {0x324C, 0x1540},
    {0x324E, 0x01AC},
    {0x3250, 0x003E},
    // The ranges of the values for red and blue
    Byte(0xAC3C, 22),
    Byte(0xAC3D, 121),
    Byte(0xAC3E, 34),
    Byte(0xAC3F, 94),
    Byte(0xACB0, 22),
    Byte(0xACB1, 121),
    Byte(0xACB4, 34),
    Byte(0xACB5, 94),
    Step::Modify(reg::ColorControl, 0, 0x10).AsByte(),
    Byte(0xACB2, 70),
    Byte(0xACB3, 76),
    Byte(0xACB6, 68),
    Byte(0xACB7, 74),
    {0xACB8, 75},
    {0xACBA, 25},
};

constexpr Step kBeforeTones[]{
    Byte(0xD80F, 0x04), Byte(0xD810, 0x08), Byte(0xC8D2, 0x04), Byte(0xC8D3, 0x08),
    Byte(0xC8BC, 0x04), Byte(0xC8BD, 0x08), Byte(0xDC35, 0x04), {0x326E, 0x0006},
    Byte(0xDC37, 0x62), {0x35A4, 0x0596},   {0x35A2, 0x0094},   Byte(0xDC36, 0x23),
};

// Some registers come twice: the later value holds.
constexpr Step kAfterTones[]{
    // The brightness of 55 and the noise value 9 in this table are also what fresh
    // MT9P111::Settings assume, so they have to be changed together.
    Byte(0xB801, 0xE0),
    Byte(0xB862, 0x04),
    Byte(0xB829, 0x02),
    Byte(0xB863, 0x02),
    Byte(0xB827, 0x0F),
    Byte(reg::BrightnessTarget, 55),
    {0xBC52, 200},
    {0xBC54, 2600},
    {0xBC58, 200},
    {0xBC5A, 4800},
    {0xBC5E, 250},
    {0xBC60, 600},
    {0xBC66, 250},
    {0xBC68, 600},
    {0xBC86, 200},
    {0xBC88, 1600},
    {0xBCBC, 64},
    {0xBCBE, 508},
    {0xBCCC, 200},
    {0xBCCE, 1600},
    {0xBC90, 200},
    {0xBC92, 1600},
    {0xBC0E, 1},
    {0xBC10, 2},
    {0xBC12, 700},
    {0xBCAA, 1100},
    {0xBCAC, 175},
    {0xBCAE, 9},
    {0xBCD8, 200},
    {0xBCDA, 2600},
    {0x3380, 0x0504},
    Byte(0xBC94, 0x0C),
    Byte(0xBC95, 0x08),
    Byte(0xBC9C, 0x3C),
    Byte(0xBC9D, 0x28),

    {0x33B0, 0x2A16},
    Byte(0xBC8A, 2),
    Byte(0xBC8B, 15),
    Byte(0xBC8C, 255),
    Byte(0xBC8D, 255),
    Byte(0xBC8E, 255),
    Byte(0xBC8F, 0),

    Byte(0xBCB2, 32),
    Byte(0xBCB3, 58),
    Byte(0xBCB4, 57),
    Byte(0xBCB7, 57),
    Byte(0xBCB5, 32),
    Byte(0xBCB8, 58),
    Byte(0xBCB6, 128),
    Byte(0xBCB9, 36),
    {0xBCAA, 1000},
    {0xBCAC, 300},
    {0xBCAE, 9},

    {0x33BA, 0x0084},
    {0x33BE, 0x0000},
    {0x33C2, 0x8800},
    {0xBC5E, 340},
    {0xBC60, 1600},
    Byte(0xBC62, 14),
    Byte(0xBC63, 20),
    Byte(0xBC64, 14),
    Byte(0xBC65, 20),
    Byte(0xBCE2, 10),
    Byte(0xBCE3, 43),
    Byte(0xBCE4, 10),
    Byte(0xBCE5, 43),
    Step::Modify(reg::Processing, 0, 0x0010),

    Byte(0xBCC0, 31),
    Byte(0xBCC1, 3),
    Byte(0xBCC2, 44),
    Byte(0xBCC3, 16),
    Byte(0xBCC4, 7),
    Byte(0xBCC5, 11),
    {reg::NoiseReduction, 9},
};

// Has to follow kAfterTones: 0xBC66 and 0xBC68 go from 250 and 600 to 340 and 2000 here.
constexpr Step kLowLight[]{
    {0xBC14, 0xFFFF},
    {0xBC16, 0xFFFF},
    {0xBC66, 340},
    {0xBC68, 2000},
    Byte(reg::Sharpness, 4),
    Byte(0xBC6B, 0),
    Byte(reg::SharpnessThreshold, 0),
    Byte(0xBC6D, 0),
    {0xA81C, 76},
    {reg::HighestGain, 508},
    {0xA822, 128},
    {0xA824, 256},
    Byte(reg::SaturationLimit, 100),
    Byte(0xBC57, 30),
    Byte(0xBCDE, 3),
    Byte(0xBCDF, 80),
    Byte(0xBCE0, 8),
    Byte(0xBCE1, 3),
    {0xBCD0, 10},
    {0xBCD2, 254},
    {0xBCD4, 30},
    {0xBCD6, 255},
    Byte(0xBCC6, 0),
    Byte(0xBCC7, 0),
    Byte(0xBCC8, 32),
    Byte(0xBCC9, 64),
    Byte(0xBCCA, 4),
    Byte(0xBCCB, 0),
    Step::Modify(0xBCE6, 0, 0x01).AsByte(),
    Step::Modify(0xBCE6, 0, 0x02).AsByte(),
    Byte(0xA410, 4),
    Byte(0xA411, 6),
    Step::Modify(reg::Processing, 0, 0x0040),
};

// Has to follow kBeforeTones, whose 0x08 in 0xC8BD and 0xC8D3 is replaced by 0x0A. The value for
// Standby has bit 0 clear, the one that BeginStandby sets to stop the module.
constexpr Step kOutput[]{
    Byte(0xC8BC, 0x04),          Byte(0xC8BD, 0x0A),
    Byte(0xC8D2, 0x04),          Byte(0xC8D3, 0x0A),
    Byte(0xDC3A, 0x23),          Byte(0xDC3B, 0xB2),
    {reg::EffectTint, 0xE617},   {0x30B6, 5},
    {reg::Standby, 0x2008},      Step::Modify(reg::OutputFormat, 0, 0x0100),
    {reg::OutputBuffer, 0x0500},
};

// ---- Autofocus

constexpr Step kFocusEngine[]{
    {0xC40A, 0x0010}, {0xC40C, 0x0090}, Byte(0xB012, 10), // steps of a search, which follow
};
// Ten steps from 0 to 255, as counted in 0xB012 above, and a closing 0 as the eleventh byte. A
// change of the list needs the count changed with it.
constexpr uint8_t kFocusSteps[]{0, 48, 72, 96, 120, 144, 168, 192, 224, 255, 0};

constexpr Step kClearLensDriver[]{{0xD41E, 0}, {0xD420, 0}, Byte(0xD406, 0), Byte(0xD407, 0)};
// Fourteen bytes for 0xD400 to 0xD40D, ending just below the area that LoadAutofocus clears.
constexpr uint8_t kLensDriver[]{1, 0, 40, 128, 0, 0, 0, 0, 48, 64, 80, 112, 128, 144};

// Sets 0x8437 to 0 after kStates in mt9p111.cpp has made it 2; the 0 is in place when Start is
// sent.
constexpr Step kFocusStates[]{
    Byte(0x840F, 0),
    Byte(0x8417, 0),
    Byte(0x841F, 0),
    Byte(0x8427, 0),
    Byte(0x842F, 0),
    Byte(0x8437, 0),
    Step::Modify(reg::StateControl, 0x02, 0).AsByte(),
};

// Addresses count bytes, so a word moves on by 2. The cast keeps the low 16 bits of a negative
// value: -338 goes out as 0xFEAE and not sign-extended to 32 bits.
void WriteWords(ModuleRegisters& registers, uint32_t address, std::span<const int16_t> values)
{
    for (const int16_t value : values) {
        registers.Write(address, static_cast<uint16_t>(value));
        address += 2;
    }
}

// Writes one column of kModes, the capture's to addresses 0x38 higher.
void WriteModes(ModuleRegisters& registers, bool capture)
{
    for (const ModeRow& row : kModes) {
        const uint32_t address = row.address + (capture ? kToCapture : 0);
        const uint32_t value = capture ? row.capture : row.preview;
        row.byte ? registers.WriteByte(address, value) : registers.Write(address, value);
    }
}

}

// Configure calls it right after working the module's switch. A failed step throws and leaves the
// module partly programmed.
void StartProcessor(ModuleRegisters& registers)
{
    registers.Run(kClock);
    registers.Run(kSensor);
    registers.Run({{0x0982, 0}, {0x098A, 0}});
    // The words have to be in place before kStartPatch hands over their address.
    for (uint32_t n = 0; n < kPatch.size(); ++n)
        registers.Write(kPatchAddress + 2 * n, kPatch[n]);
    registers.Run(kStartPatch);
    WriteModes(registers, false);
    registers.Run(kPreviewOutput);
    WriteModes(registers, true);
    registers.Run(kCaptureOutput);
}

// Runs after StartProcessor and a possible colour preset. ColorControl and Processing are changed
// by single bits, so that what was set there before remains.
void LoadProcessing(ModuleRegisters& registers)
{
    registers.ModifyByte(reg::ColorControl, 0, 0x08);
    // Ten words fill 0xAC46 to 0xAC59, which ends below the blue matrix at 0xAC5C.
    WriteWords(registers, 0xAC46, kRedLight);
    WriteWords(registers, 0xAC5C, kBlueLight);
    registers.Run(kWhiteBalance);
    registers.Run(kBeforeTones);
    registers.WriteBytes(0xBC18, kToneCurve);
    registers.WriteBytes(0xBC2B, kToneCurve);
    registers.WriteBytes(0xBC3E, kToneCurveInTheDark);
    registers.Run(kAfterTones);
    registers.Run(kLowLight);
    registers.Run(kOutput);
}

// Writes the steps of the search first and then the lens driver's area, and resets the focus
// states last.
void LoadAutofocus(ModuleRegisters& registers)
{
    registers.Run(kFocusEngine);
    registers.WriteBytes(0xB018, kFocusSteps);
    registers.Write(0xB002, 0x0043);

    // Sixteen zeros clear 0xD40E to 0xD41D, kClearLensDriver the words at 0xD41E and 0xD420, and
    // ten more zeros 0xD422 to 0xD42B, so no gap is left between them.
    constexpr uint8_t kZeros[16]{};
    registers.Write(reg::VariableAddress, 0xD40E);
    registers.WriteBytes(0xD40E, kZeros);
    registers.Run(kClearLensDriver);
    registers.WriteBytes(0xD422, std::span(kZeros).first(10));
    registers.WriteBytes(0xD400, kLensDriver);
    registers.Run({{0xB045, 0x000C}, Byte(0xB011, 0)});
    registers.Run(kFocusStates);
}

}
