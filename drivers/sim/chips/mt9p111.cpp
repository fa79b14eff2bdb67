// The module with the MT9P111: a sensor behind a processor, which scales, compresses, exposes and focuses.
#include "drivers/sim/chip.h"
#include "img/pixel_types.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <functional>

namespace sim {
namespace {

constexpr uint8_t kBus = 60, kThermometer = 54;

enum Register : uint32_t // of 16 bits, unless said otherwise
{
    Pll = 0x0010,
    ClockControl = 0x0014,
    Standby = 0x0018,
    OutputHold = 0x001A,
    PixelDivider = 0x002A,
    LensDriver = 0x0620,
    FrameLines = 0x300A,
    LineClocks = 0x300C,
    ShutterLines = 0x3012,
    SensorHold = 0x3022,
    Processing = 0x3210,
    PixelOrder = 0x332E,
    BlackLevel = 0x337E,
    JpegScale = 0x3C46,
    AutomaticRuns = 0x8402,
    Command = 0x8404,   // 8 bits
    WhiteMode = 0x8410, // 8 bits
    FocusMode = 0x8419, // 8 bits
    Target = 0xA409,    // 8 bits
    LongestLines = 0xA81A,
    AutomaticLines = 0xA83A,
    WhiteRed = 0xAC04, // 8 bits, as the next
    WhiteBlue = 0xAC05,
    FocusStatus = 0xB000,
    FocusTrigger = 0xB006, // 8 bits
    ToneCurve = 0xBC18,    // 8 bits each, of its points
    Top = 0xC83A,
    Left = 0xC83C,
    Bottom = 0xC83E,
    Right = 0xC840,
    ColumnIncrement = 0xC844,
    Orientation = 0xC850, // 8 bits
    ContextFrameLines = 0xC860,
    ContextDivider = 0xC866,
    ContextLineClocks = 0xC86A,
    Width = 0xC8AA,
    Height = 0xC8AC,
    Format = 0xC8AE,
    HighestZoom = 0xC8B4,
    Compression = 0xC8B8,
    Lines = 0xC8D6,
    Gain = 0xC8DA,
    DigitalGain = 0xC8E4,
    Zoom = 0xDC18,
};

// With these two values Describe arrives at a gain of exactly one: (1 + 0) * 128 / 128.
constexpr uint32_t kStartGain = 76, kStartDigitalGain = 128;
constexpr int kWholeWidth = 2592, kWholeHeight = 1944;
constexpr int kFirstColumn = 32, kFirstRow = 20; // before them are dark pixels
constexpr uint32_t kRgb565Type = 17;             // of pixels
constexpr int kBorder = 8;                       // read around the image, in both directions together

// The curve's points lie closer together where it is dark.
constexpr size_t kTonePoints = 19;
constexpr double ToneAt(size_t point) // the light that it stands for
{
    // Points 0, 1 and 2 stand for 0, 1/64 and 2/64; from there the steps are four times as wide:
    // point 3 is 4/64 and the last, 18, is 64/64.
    return (point < 3 ? point : 4 * (point - 2)) / 64.0;
}

// Registers written over the bus are of two kinds. Some act at once, through AfterWrite or when
// Describe reads them; the geometry and format wait until a write to Command, when Obey copies
// them into m_image. Describe works from that copy together with the live timing and gain
// registers. Exposure and focus have no clock of their own: they advance on bus accesses and after
// an image.
class Mt9p111 : public Chip
{
public:
    using Chip::Chip;

    void PowerUp() override
    {
        // 64 and 65 are the white values that give gains of one in Describe: (143 - 64) / 79 and
        // (128 - 65) / 63.
        Put(Processing, kGamma);
        Set(kBus, WhiteRed, 64);
        Set(kBus, WhiteBlue, 65);
    }

    // The camera holds it in reset by its switch.
    bool Message(uint16_t number, Buffer message) override
    {
        if (number != kSwitchMessage)
            return false;
        m_inReset = Load<uint8_t>(message, 2) == 1;
        // Both positions of the switch lose the registers. Forgetting must come before PowerUp,
        // which would otherwise have its values wiped.
        Forget(kBus);
        PowerUp();
        // A width of 0 marks that no command has been obeyed yet, and Describe gives no image
        // until one is.
        m_image = {};
        return true;
    }

    bool Transfer(const Access& access) override
    {
        if (access.device != kBus && access.device != kThermometer)
            return Chip::Transfer(access);
        // In reset neither the sensor nor the thermometer answers.
        if (m_inReset)
            return false;
        // The order matters: exposure and BeforeRead prepare the registers that Chip::Transfer
        // then hands out, while AfterWrite needs the new value in place and is left out if the
        // transfer failed. The reactions go by the address of the access alone, so it has to begin
        // at the register in question.
        if (AutoExposes())
            Expose(); // as it does all the time
        const auto address = static_cast<Register>(access.address & 0xFFFF);
        // 3 * 256 + 0x13 makes the 787: register 1 has the low eight bits, the lowest two of
        // register 0 have the rest.
        if (access.device == kThermometer)
            Set(kThermometer, 1, 0x13), Set(kThermometer, 0, 0xC3); // 787 steps: 25 degrees
        else if (!access.write)
            BeforeRead(address);
        if (!Chip::Transfer(access))
            return false;
        if (access.write && access.device == kBus)
            AfterWrite(address);
        return true;
    }

    std::optional<Output> Describe(const Situation& situation) const override
    {
        const Image& is = m_image;
        // Kept before the checks below, so that Expose learns the light even when no image comes
        // of this call.
        if (situation.sceneLevel > 0)
            m_sceneLevel = situation.sceneLevel;
        // The host must have started the sensor and its clock, released both holds and given a
        // command with a width. The bits kRuns and kLocked get there through AfterWrite. A pixel
        // type of 0 leaves the format unchecked.
        if (m_inReset || SuppliesOff() || !(Value(Standby) & kRuns) || !(Value(ClockControl) & kLocked) ||
            Value(SensorHold) || Value(OutputHold) & 0x0400 || is.width == 0 || LineMs() <= 0 ||
            (situation.pixelType != 0 && !Sends(situation.pixelType)))
            return std::nullopt;

        Output output;
        const int factor = is.halved ? 2 : 1;
        const Axis columns = Axis(is.left - kFirstColumn, is.right + 1 - is.left).Reduced(factor, kSingly);
        const Axis rows = Axis(is.top - kFirstRow, is.bottom + 1 - is.top).Reduced(factor, kSingly);
        // The border is counted in pixels of the sensor, so halving halves it too: 2600 columns
        // read leave 2592, and 1300 leave 1296.
        const int most = columns.Count() - kBorder / factor, mostRows = rows.Count() - kBorder / factor;
        const double zoom = is.compressed ? std::max(Value(Zoom), 100) / 100.0 : 1;
        // Pixels read for one pixel sent. The smaller ratio keeps the cut within the sensor in
        // both directions and the proportions true: 2592 by 1944 for 1280 by 720 gives min(2.025,
        // 2.7) = 2.025. A zoom of 200 halves that.
        const double scale = std::min(double(most) / is.width, double(mostRows) / is.height) / zoom;
        const auto shown = [&](const Axis& read, int size) {
            const int count = static_cast<int>(std::lround(size * scale));
            // The cut lies in the middle. At a scale of 2.025, 720 rows need 1458; of 1952 read,
            // 247 are left out before them.
            return read.Cut((read.Count() - count) / 2, count).Scaled(size, kSingly);
        };
        output.columns = shown(columns, is.width).Mirrored(is.orientation & 1);
        output.rows = shown(rows, is.height).Mirrored(is.orientation & 2);

        output.periodMs = Value(FrameLines) * LineMs();
        output.exposureMs = Value(ShutterLines) * LineMs();
        // Steps above the start value, 4.32 of the register each. A register of 508 gives 432 /
        // 4.32 = 100 and a factor of 1 + 4.125 - 1.98 = 3.145.
        const double gain = std::max(Value(Gain) - int(kStartGain), 0) / 4.32;
        output.gains = AllColours((1 + gain * 0.04125 - gain * gain * 0.000198) * Value(DigitalGain) /
                                  kStartDigitalGain);
        // The white values count in this mode only, and a greater one weakens its colour.
        if (Get(kBus, WhiteMode) == 1)
            output.gains = output.gains * Gains{(143 - int(Get(kBus, WhiteRed))) / 79.0, 1,
                                                (128 - int(Get(kBus, WhiteBlue))) / 63.0};
        output.black = (Value(BlackLevel) & 0xFF) / 255.0;
        if (Value(Processing) & kGamma)
            output.response = Tones();
        // From 97 at a scale of 0 down to 27 at 0xFFFF.
        output.jpegQuality = 97 - Value(JpegScale) * 70 / 0xFFFF;
        output.lumaFirst = true;
        return output;
    }

    void ImageSent() override
    {
        if (AutoExposes())
            Expose();
        if (m_focuses) {
            // The lens goes all the way between two images. This ends because a step is taken only
            // to a strictly sharper place, and the places are few.
            while (!MoveLens()) {
            }
        }
    }

private:
    static constexpr int kStopped = 0x4000, kRuns = 0x2000; // of Standby
    static constexpr int kLocked = 0x8000;                  // of ClockControl
    static constexpr int kGamma = 0x0080;                   // of Processing

    // What the processor made of its variables at its last command.
    struct Image
    {
        int left = 0, top = 0, right = 0, bottom = 0, width = 0, height = 0, orientation = 0;
        bool halved = false, compressed = false;
        uint32_t format = 0;
    };

    // Takes two bytes, the high one first. For registers of 8 bits use Get, since this would draw
    // in the neighbour.
    int Value(Register address) const { return static_cast<int>(GetHighFirst(kBus, address, 2)); }
    void Put(Register address, int value) { SetHighFirst(kBus, address, 2, static_cast<uint32_t>(value)); }
    bool AutoExposes() const { return Value(AutomaticRuns) & 1; }

    bool Sends(uint32_t pixelType) const
    {
        // Compressed images and the JPEG type go only with each other. The two raw formats are
        // compared as whole values and have to come before the test of the RGB bits.
        const uint32_t format = m_image.format;
        if (m_image.compressed || pixelType == img::Jpeg)
            return m_image.compressed && pixelType == img::Jpeg;
        constexpr uint32_t kRaw = 32, kRaw10 = 64, kRgb = 0xC;
        if (format == kRaw)
            return pixelType == (Value(PixelOrder) == 68 ? img::Mono8 : img::BayerRG8);
        if (format == kRaw10)
            return pixelType == img::BayerRG10 && Value(PixelOrder) == 64;
        return format & kRgb ? pixelType != img::YCbCr422
                             : pixelType == img::YCbCr422 || pixelType == kRgb565Type;
    }

    // States change while the library looks at them.
    void BeforeRead(Register address)
    {
        if (address == FocusTrigger || address == Command) {
            // Counts the looks down and stops at 0: after a command two reads see 1 and the third
            // sees 0. Both registers share the counter, so a read of either uses it up.
            Set(kBus, address, m_busy && m_busy-- ? 1 : 0);
        } else if (address == FocusStatus && m_searches && MoveLens()) {
            m_searches = false;
            Put(FocusStatus, 0x0010);
        }
    }

    void AfterWrite(Register address)
    {
        switch (address) {
        case Standby:
            // The upper three bits are the chip's answer and not the host's to write, so they are
            // cleared first. Writing 0x0028 leaves 0x2028, running; 0x0029 leaves 0x4029, stopped.
            Put(Standby, (Value(Standby) & 0x1FFF) | (Value(Standby) & 1 ? kStopped : kRuns));
            break;
        case ClockControl:
            Put(ClockControl, (Value(ClockControl) & 0x7FFF) | (Value(ClockControl) & 1 ? 0 : kLocked));
            break;
        case LensDriver:
            // Keeps the simulated lens in step with the code that the host has just written.
            lens.position = PositionOf(LensCode());
            break;
        case FocusTrigger:
            m_searches = Get(kBus, FocusTrigger);
            m_busy = 1;
            break;
        case Command:
            Obey();
            break;
        default:
            break;
        }
    }

    // The processor takes its variables over. Without its automatic exposure it begins with its own.
    void Obey()
    {
        // Set for any value written to Command; BeforeRead then lets the host see it busy twice.
        m_busy = 2;
        m_focuses = Get(kBus, FocusMode) == 3;
        m_image = {Value(Left),
                   Value(Top),
                   Value(Right),
                   Value(Bottom),
                   Value(Width),
                   Value(Height),
                   static_cast<int>(Get(kBus, Orientation)),
                   Value(ColumnIncrement) == 0x0103,
                   Value(Compression) == 21,
                   static_cast<uint32_t>(Value(Format))};
        // These must be in place before the loop below, which takes the shutter from FrameLines.
        Put(FrameLines, Value(ContextFrameLines));
        Put(LineClocks, Value(ContextLineClocks));
        Put(PixelDivider, Value(ContextDivider));
        // In percent: a width of 640 allows 259200 / 640 = 405. A width of 0 would divide by zero
        // and gets 100.
        Put(HighestZoom, m_image.width ? kWholeWidth * 100 / m_image.width : 100);
        // The shutter is opened for the whole frame and the gains go back to one, so a host that
        // sets its own exposure has to write it after the command, not before.
        if (!AutoExposes()) {
            Put(Gain, kStartGain);
            Put(DigitalGain, kStartDigitalGain);
            for (const Register each : {ShutterLines, AutomaticLines, Lines})
                Put(each, Value(FrameLines));
        }
    }

    double LineMs() const
    {
        const int pll = Value(Pll), divider = Value(PixelDivider);
        // An example: a Pll of 0x0110 gives 16 * 48000 / 2 = 384000 kHz. Doubled and divided by
        // 16, for a divider of 0x100F, that is 48000 kHz, and 2400 clocks take 0.05 ms. Without
        // bit 0x1000 the divider counts as one.
        const double pllKHz = (pll & 0xFF) * 48000.0 / ((pll >> 8 & 0x3F) + 1);
        const double kHz = 2 * pllKHz / (divider & 0x1000 ? (divider & 0xF) + 1 : 1);
        // 0 stands for a clock that does not run; Describe and Expose check for it before they use
        // the result.
        return kHz > 0 ? Value(LineClocks) / kHz : 0;
    }

    std::function<double(double)> Tones() const
    {
        std::array<double, kTonePoints> tones;
        for (size_t n = 0; n < kTonePoints; ++n)
            tones[n] = Get(kBus, ToneCurve + n) / 255.0;
        return [tones](double light) {
            // Begins at 1, so that there is a point before it, and stops at the last one, where
            // light above 1 is held to the end of the curve. A light of 0.1 lies between points 3
            // (4/64) and 4 (8/64), at a part of 0.6.
            size_t next = 1;
            while (next + 1 < kTonePoints && ToneAt(next) < light)
                ++next;
            const double before = ToneAt(next - 1), part = (light - before) / (ToneAt(next) - before);
            return std::lerp(tones[next - 1], tones[next], std::min(part, 1.0));
        };
    }

    // The light, before the tone curve, shall have the target as its mean.
    void Expose()
    {
        if (LineMs() <= 0)
            return;
        // With a target of 51, a scene of 0.5 and the model's 30 ms: 30 * 0.2 / 0.5 = 12 ms, or
        // 240 lines of 0.05 ms. The lower limit on the scene avoids a division by zero.
        const double ms = sensor.model->exposureMs * Get(kBus, Target) / 255.0 / std::max(m_sceneLevel, 0.01);
        // Not below 4, because std::clamp needs an upper bound that is no smaller than the lower.
        const int most = std::max(std::min(Value(FrameLines), Value(LongestLines)), 4);
        const int lines = std::clamp(static_cast<int>(ms / LineMs()), 4, most);
        for (const Register each : {ShutterLines, AutomaticLines, Lines})
            Put(each, lines);
        // Only the shutter follows the light; where the longest one falls short, the image stays
        // darker than the target.
        Put(Gain, kStartGain);
        Put(DigitalGain, kStartDigitalGain);
    }

    // ---- The lens

    int LensCode() const { return Value(LensDriver) >> 6 & 0xFF; }
    // Codes 16 to 144, the ends that MoveLens keeps to, are positions 0 to 1.
    static double PositionOf(int code) { return (code - 16) / 128.0; }

    double BlurAt(int code) const
    {
        // Tried on a copy, so that looking at a place does not move the lens.
        Lens moved = lens;
        moved.position = PositionOf(code);
        return moved.Blur();
    }

    bool MoveLens() // a step. True: no place beside this one is sharper
    {
        const int code = LensCode();
        for (const int next : {std::max(code - 1, 16), std::min(code + 1, 144)}) {
            // Strictly less, so that the lens cannot swing between two equal places. At either end
            // the limited code equals the present one and is no sharper either.
            if (BlurAt(next) < BlurAt(code)) {
                // Put does not pass through AfterWrite, so the position is set here too. The other
                // bits of the register stay.
                Put(LensDriver, (Value(LensDriver) & ~0x3FC0) | next << 6);
                lens.position = PositionOf(next);
                return false;
            }
        }
        return true;
    }

    Image m_image;
    bool m_inReset = false, m_searches = false, m_focuses = false;
    int m_busy = 0;                    // looks until a command is taken
    mutable double m_sceneLevel = 0.5; // as the last image has it
};

std::vector<Model> Rows()
{
    return {{
        .name = "mt9p111",
        .colourIds = {522, 523},
        .width = kWholeWidth,
        .height = kWholeHeight,
        .boards = {{0x40}, {0x60}},
        .make = Make<Mt9p111>,
        .busAddress = kBus,
        .busRegisters = BusRegisters::Bytes,
        .exposureMs = 30,
        .capabilities = 0,
        .pixelTypes = pixels::Jpeg | pixels::YCbCr422,
        // It has ten sizes that show all of the sensor, and no binning but for two of them.
        .skips = step::Area | step::Binning,
    }};
}

const ChipGroup group(Rows);

}
}
