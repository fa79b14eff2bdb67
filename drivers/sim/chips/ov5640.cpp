// The module with the OV5640: registers of 8 bits on the camera's bus, a scaler, JPEG and a lens.
#include "drivers/sim/chip.h"
#include "img/pixel_types.h"

#include <algorithm>
#include <vector>

namespace sim {
namespace {

// Works out the images of a camera module from its registers, and imitates the parts of it that
// act on their own. Writes change a register at once or are recorded in a group, which is applied
// later, while the driver polls the group's state. Describe turns the registers into an image and
// notes how bright the scene is. ImageSent uses that note to set the exposure of the next image,
// so it relies on a Describe that came before it.
constexpr uint8_t kBus = 0x3C;

enum Register : uint32_t
{
    ClocksOfJpeg = 0x3002, // bits that hold it in reset; the next gives it clocks
    ClocksOn = 0x3006,
    SystemControl = 0x3008,
    PllBits = 0x3034,
    PllSystem = 0x3035,
    PllMultiplier = 0x3036,
    PllDivider = 0x3037,
    PllPixels = 0x3038,
    GroupAccess = 0x3212,
    GroupStatus = 0x3213,
    WhiteRed = 0x3400,
    WhiteGreen = 0x3402,
    WhiteBlue = 0x3404,
    WhiteBalance = 0x3406,
    ExposureTime = 0x3500,
    Automatic = 0x3503,
    GainFactor = 0x350A,
    LensLow = 0x3602,
    LensHigh = 0x3603,
    Left = 0x3800,
    Top = 0x3802,
    Right = 0x3804,
    Bottom = 0x3806,
    Width = 0x3808,
    Height = 0x380A,
    LineLength = 0x380C,
    FrameLength = 0x380E,
    OffsetX = 0x3810,
    OffsetY = 0x3812,
    ColumnStep = 0x3814,
    RowStep = 0x3815,
    ReadRows = 0x3820,
    ReadColumns = 0x3821,
    BrightestTarget = 0x3A0F,
    DarkestTarget = 0x3A10,
    BlackLevel = 0x4009,
    JpegScale = 0x4405,
    JpegMode = 0x4713,
    Scaling = 0x5001,
    TestPattern = 0x503D,
    Effects = 0x5580,
};

constexpr uint32_t kReset = 0x80, kAsleep = 0x40; // of SystemControl
constexpr uint32_t kBusy = 0x18;                  // of GroupStatus
constexpr uint32_t kNeutralWhite = 1024;
constexpr uint32_t kMirror = 0x06;   // of ReadRows and ReadColumns
constexpr uint32_t kJpeg = 0x20;     // of ReadColumns
constexpr uint32_t kNegative = 0x40; // of Effects

constexpr int kBorderX = 16, kBorderY = 6; // around the image's pixels

class Ov5640 : public Chip
{
public:
    using Chip::Chip;

    void PowerUp() override
    {
        // The lowest four bits are parts of a row, so 256 rows are stored as 4096 and
        // ExposureLines gets 256 back.
        constexpr uint32_t kFirstExposure = 256 * 16; // rows, in 16 parts: about 20 ms
        SetHighFirst(kBus, ExposureTime, 3, kFirstExposure);
        for (const Register color : {WhiteRed, WhiteGreen, WhiteBlue}) // what the automatic has reached
            SetHighFirst(kBus, color, 2, kNeutralWhite);
    }

    void Write(uint32_t device, uint32_t address, uint32_t value) override
    {
        // PowerUp has to follow Forget, or its starting values would be lost. Recording ends here
        // so that this very write is stored below and not put into a group.
        if (address == SystemControl && value & kReset) {
            Forget(device);
            PowerUp();
            m_recording = false;
        }
        // Tested before m_recording, since the command that ends a group arrives while it records.
        // Recorded like other writes, it would never end the group.
        if (address == GroupAccess)
            Group(value);
        else if (m_recording)
            m_group.emplace_back(address, value);
        else
            Change(address, value);
    }

    // A group takes effect with the next image, and a sensor that sleeps makes none.
    uint32_t Read(uint32_t device, uint32_t address) override
    {
        if (address != GroupStatus)
            return Get(device, address);
        // Nothing is waiting, either because no group was recorded or because an earlier look has
        // applied it.
        if (m_group.empty())
            return 0;
        // The count comes last so that only looks at a launched group of a sensor that is awake
        // add to it. The first such look finds it busy, the second applies the group.
        if (Value(SystemControl) & kAsleep || !m_launched || ++m_looks < 2)
            return kBusy;
        // Through Change and in the order of recording: the lens follows its registers, and the
        // later of two values for one address wins.
        for (const auto& [changed, value] : m_group)
            Change(changed, value);
        m_group.clear();
        return 0;
    }

    std::optional<Output> Describe(const Situation& situation) const override
    {
        // No image while asleep, with a frame shorter than the rows it has to read, or with a
        // window or line time of nothing. A pixel type of 0 leaves the format open; any other must
        // agree with the registers on whether JPEG is sent.
        if (Value(SystemControl) & kAsleep || Word(FrameLength) < RowsRead() || ReadsNothing() ||
            (situation.pixelType != 0 && SendsJpeg() != (situation.pixelType == img::Jpeg)))
            return std::nullopt;
        m_sceneLevel = situation.sceneLevel;

        const bool scaled = Value(Scaling) & 0x20;
        // The steps are taken in the chip's order: reduce what is read, cut the offset from both
        // sides, then scale to the size or cut down to it. For example 2624 columns halved are
        // 1312, and an offset of 16 leaves 1280. The offset therefore counts reduced pixels.
        const auto shown = [&](int first, int count, Register step, int offset, int size) {
            const Axis read = Axis(first, count).Reduced(Factor(step), kSingly);
            const Axis inside = read.Cut(offset, read.Count() - 2 * offset);
            return scaled ? inside.Scaled(size, kSingly) : inside.Cut(0, size);
        };
        Output output;
        output.columns =
            shown(Word(Left) - kBorderX, Word(Right) + 1 - Word(Left), ColumnStep, Word(OffsetX),
                  Word(Width))
                .Mirrored(!(Value(ReadColumns) & kMirror)); // the chip stands the other way round
        output.rows =
            shown(Word(Top) - kBorderY, Word(Bottom) + 1 - Word(Top), RowStep, Word(OffsetY), Word(Height))
                .Mirrored(Value(ReadRows) & kMirror);

        output.periodMs = Word(FrameLength) * LineMs();
        output.exposureMs = ExposureLines() * LineMs();
        // The gain is in sixteenths and is at least 1: 40 gives 2.5, and 0 still gives 1.
        output.gains = AllColours(std::max(Word(GainFactor), 16) / 16.0);
        if (Value(WhiteBalance) & 1)
            output.gains = output.gains * Gains{White(WhiteRed), White(WhiteGreen), White(WhiteBlue)};
        output.black = Value(BlackLevel) / 1023.0;
        // Higher scales mean lower quality: 10 gives 80. The limit of 49 keeps the quality at 2 or
        // more.
        output.jpegQuality = 100 - 2 * std::min(Value(JpegScale) & 0x7F, 49);
        output.lumaFirst = true;
        if (Value(Effects) & kNegative)
            output.response = [](double level) { return 1 - level; };
        output.testImage = TestImage(situation.number);
        return output;
    }

    // The automatic exposure has arrived with the next image.
    void ImageSent() override
    {
        // The bit switches the automatic off, and the exposure that the driver wrote then stays.
        if (Value(Automatic) & 1)
            return;
        // Aims at the middle of the two targets: 56 and 48 give 52/255, about 0.2. With a scene
        // level of 0.5 and 20 ms as the model's exposure that asks for about 8.2 ms. The lower
        // limit of 0.01 keeps a black scene from dividing by zero.
        const double wanted = (Value(BrightestTarget) + Value(DarkestTarget)) / 2.0 / 255;
        const double ms = sensor.model->exposureMs * wanted / std::max(m_sceneLevel, 0.01);
        const auto lines = static_cast<int>(std::clamp(ms / LineMs(), 2.0, Word(FrameLength) - 4.0));
        SetHighFirst(kBus, ExposureTime, 3, static_cast<uint32_t>(lines) * 16);
    }

private:
    int Value(Register address) const { return static_cast<int>(Get(kBus, address)); }
    int Word(Register address) const { return static_cast<int>(GetHighFirst(kBus, address, 2)); }
    double White(Register address) const { return Word(address) / double{kNeutralWhite}; }
    int Factor(Register step) const { return Value(step) == 0x31 ? 2 : 1; }
    int RowsRead() const { return (Word(Bottom) + 1 - Word(Top)) / Factor(RowStep); }
    int ExposureLines() const { return static_cast<int>(GetHighFirst(kBus, ExposureTime, 3) / 16); }
    // The line time is 0 if the multiplier or the line length is 0, so a PLL that is not set up
    // counts as well.
    bool ReadsNothing() const
    {
        return Word(Right) <= Word(Left) || Word(Bottom) <= Word(Top) || LineMs() <= 0;
    }

    // The output bit alone is not enough: the mode must be 2, the reset bits clear and both clock
    // bits on.
    bool SendsJpeg() const
    {
        return Value(ReadColumns) & kJpeg && (Value(JpegMode) & 7) == 2 && !(Value(ClocksOfJpeg) & 0x1C) &&
               (Value(ClocksOn) & 0x28) == 0x28;
    }

    void Change(uint32_t address, uint32_t value)
    {
        Set(kBus, address, value);
        // Six bits of the high register stand above the upper four of the low one: 0x2D and 0x70
        // make 727, which is position 1. A write to either moves the lens, so both are read again.
        if (address == LensLow || address == LensHigh)
            lens.position = ((Value(LensHigh) & 0x3F) << 4 | Value(LensLow) >> 4) / 727.0;
    }

    // 0x00 begins a new group and drops the one before. Any other command ends the recording, and
    // only 0xA0 launches what was recorded.
    void Group(uint32_t command)
    {
        if (command == 0x00) {
            m_group.clear();
            m_launched = false;
        }
        m_recording = command == 0x00;
        if (command == 0xA0) {
            m_launched = true;
            m_looks = 0;
        }
    }

    // In a line, and in a clock, from the registers of the PLL.
    double LineMs() const
    {
        constexpr double crystalKHz = 24000;
        const double before = Value(PllDivider) & 0x0F, divider = before == 5   ? 1.5
                                                                  : before == 7 ? 2.5
                                                                                : before;
        const int bits = Value(PllBits) & 0x0F;
        // For example divider 3, multiplier 105, system 1, the halving bit, 8 bits and a pixel
        // code of 1 give 24000 / 3 * 105 / 2 / 2 / 4 = 52500 kHz. A line of 2625 clocks then takes
        // 0.05 ms.
        const double kHz = crystalKHz / std::max(divider, 1.0) * Value(PllMultiplier) /
                           std::max(Value(PllSystem) >> 4, 1) / (Value(PllDivider) & 0x10 ? 2 : 1) /
                           (bits == 8    ? 2
                            : bits == 10 ? 2.5
                                         : 1) /
                           (2 << (Value(PllPixels) & 3));
        return kHz > 0 ? Word(LineLength) / kHz : 0;
    }

    std::function<double(int, int)> TestImage(uint32_t number) const
    {
        const int pattern = Value(TestPattern);
        if (!(pattern & 0x80))
            return {};
        if (pattern & 3)
            return [](int, int) { return 0.0; };
        // A moving pattern shifts by 8 pixels with each image number.
        const int moved = pattern & 0x40 ? static_cast<int>(number) * 8 : 0;
        // Eight bars from black to white: at a width of 640 each takes 80 pixels, and x = 80 has
        // level 1/7. A bar is at least 1 pixel wide, so that nothing is divided by 0.
        return [width = std::max(Word(Width) / 8, 1), moved](int x, int) {
            return (x + moved) / width % 8 / 7.0;
        };
    }

    std::vector<std::pair<uint32_t, uint32_t>> m_group; // addresses and values
    bool m_recording = false, m_launched = false;
    int m_looks = 0;                   // at the group's state since its launch
    mutable double m_sceneLevel = 0.5; // as the last image has it
};

std::vector<Model> Rows()
{
    return {{
        .name = "ov5640",
        .colourIds = {119},
        .width = 2592,
        .height = 1944,
        .boards = {{0x40}, {.type = 0x60, .pixelTypes = pixels::Jpeg}},
        .make = Make<Ov5640>,
        .busAddress = kBus,
        .busRegisters = BusRegisters::Bytes,
        .exposureMs = 20,
        .capabilities = 0,
        .pixelTypes = pixels::YCbCr422,
        // It has ten sizes that show all of the sensor, and only one of them can be halved.
        .skips = step::Area | step::Binning,
    }};
}

const ChipGroup group(Rows);

}
}
