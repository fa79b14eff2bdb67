// Camera heads with a logic of their own, behind register lists: the 768 x 576 head, and the NSC1003. The
// pixels adapt to the light by themselves.
#include "drivers/sim/chip.h"

#include <algorithm>

namespace sim {
namespace {

// Those of the levels lie two further back in the larger head.
enum Register : uint32_t
{
    Mode = 0,
    Timing = 1,
    BlackLevel = 2,
    AutoGainControl = 5,
    Commit = 9,
    GainInUse = 10,
    Gain = 11,
    BoardKind = 13,
    ClockSetting = 0x800,
    Control = 0xC00,
};

// Bit 26 means something else in each register, so a mask only fits the register named beside it.
constexpr uint32_t kTriggered = 1u << 26, kClocked = 1u << 27; // of Mode
constexpr uint32_t kApplying = 1u << 27;                       // of Timing
constexpr uint32_t kAutoBlackLevel = 1u << 27;                 // of BlackLevel
constexpr uint32_t kAutoGainRuns = 1u << 26;                   // of AutoGainControl
constexpr uint32_t kChanging = 1u << 26, kRunning = 1u << 27;  // of Control
// Fixed point with 15 fractional bits. Gain and GainInUse hold it one bit further left, so a gain
// of 1 stands there as 0x10000.
constexpr uint32_t kUnity = 0x8000;                            // of a gain
constexpr uint32_t kLowestClockMHz = 5;

// Registers are plain storage, apart from the status bits that Read adds. Describe works out the
// image from them afresh at each call, so nothing has to be updated when a register changes.
class SerialHead : public Chip
{
public:
    using Chip::Chip;

    // A change is under way while it is looked at for the first time.
    uint32_t Read(uint32_t device, uint32_t address) override
    {
        const uint32_t value = Get(device, address);
        if (device != Camera::Spi)
            return value;
        // The first read after a write reports kApplying and uses up the flag. Later reads clear
        // the bit, even if the written value contained it.
        if (address == Timing)
            return std::exchange(m_appliesTiming, false) ? value | kApplying : value & ~kApplying;
        if (address == Control)
            return value | (std::exchange(m_changes, false) ? kChanging : 0);
        return address == Shifted(GainInUse) ? AutoGain() << 1 : value;
    }

    void Write(uint32_t device, uint32_t address, uint32_t value) override
    {
        if (device == Camera::Spi && address == Timing)
            m_appliesTiming = true;
        if (device == Camera::Spi && address == Control) {
            // The exclusive or needs the old value, so this comes before Set. Only a flip of
            // kRunning counts as a change; writing the same state again withdraws a change not yet
            // read.
            m_changes = (value ^ Value(Control)) & kRunning;
            // If this bit were stored, Read would return it each time instead of once.
            value &= ~kChanging;
        }
        Set(device, address, value);
    }

    std::optional<Output> Describe(const Situation& situation) const override
    {
        // A setting of 35 in the bits from 21 up stands for 40 MHz. Describe gives no image unless
        // this equals the board's clock exactly.
        const uint32_t clock = (Value(ClockSetting) >> 21) + kLowestClockMHz;
        const bool waitsInVain = (Value(Mode) & kTriggered) && !situation.IsTriggered();
        const bool isReady =
            (Value(Control) & kRunning) && (Value(Mode) & kClocked) && Value(Shifted(Commit)) != 0;
        if (!isReady || waitsInVain || clock != BoardClockMHz() ||
            Value(Shifted(BoardKind)) != WantedBoardKind())
            return std::nullopt;
        // AutoGain divides by this level, so a dark scene keeps the last positive one. It has to
        // be set before the gain is worked out below.
        if (situation.sceneLevel > 0)
            m_sceneLevel = situation.sceneLevel;

        Output output;
        output.columns = Axis(0, sensor.model->width);
        output.rows = Axis(0, sensor.model->height);
        const uint32_t timing = Value(Timing);
        // The longer of the two step counts decides. With all three fields 0 and a clock of 40
        // MHz, a line takes 1 + 1 + 19.325 = 21.325 us, and the shortest frame of 578 lines about
        // 12.3 ms.
        const uint32_t steps = std::max(timing >> 15 & 0xF, timing >> 19 & 0xF) + 1,
                       gap = (timing >> 23 & 0xF) + 1;
        const double lineUs = steps + gap + 773.0 / clock;
        output.periodMs = ((timing >> 1 & 0x3FFF) + 1 + 577) * lineUs / 1000;
        const uint32_t gain = Value(Shifted(AutoGainControl)) & kAutoGainRuns
                                  ? AutoGain()
                                  : Value(Shifted(Gain)) >> 1 & 0x7FFFFFF;
        output.gains = AllColours(gain / double(kUnity));
        // The field runs backwards: 255 gives a black of 0, and 0 gives 255 / 1023, about 0.25.
        // With the automatic black level, the output keeps its default.
        if (!(Value(Shifted(BlackLevel)) & kAutoBlackLevel))
            output.black = (255 - (Value(Shifted(BlackLevel)) >> 18 & 0xFF)) / 1023.0;
        output.testImage = TestImage();
        return output;
    }

private:
    uint32_t Value(uint32_t address) const { return Get(Camera::Spi, address); }
    // In the 1280 wide head Commit moves from 9 to 11 and Gain from 11 to 13. Mode, Timing,
    // ClockSetting and Control stay in place and must not go through here.
    uint32_t Shifted(uint32_t address) const { return address + (sensor.model->width > 768 ? 2 : 0); }
    uint32_t WantedBoardKind() const { return board.type & 0x40 ? 0x04000000 : 0; }

    uint32_t AutoGain() const
    {
        constexpr double kWantedLevel = 0.5;
        // A level of 0.1 gives a gain of 5. Scenes brighter than 0.5 stay at 1, as the gain never
        // darkens, and those below 1/64 stay at 32.
        return static_cast<uint32_t>(std::clamp(kWantedLevel / m_sceneLevel, 1.0, 32.0) * kUnity);
    }

    std::function<double(int, int)> TestImage() const
    {
        // The two bits below kTriggered choose the pattern. For 0 the function returned is empty,
        // which leaves the output without a test image.
        switch (Value(Mode) >> 24 & 3) {
        case 1:
            return [](int x, int y) { return (x + y) % 256 / 255.0; };
        case 2:
            return [](int, int) { return 0; };
        case 3:
            return [](int, int) { return 1; };
        default:
            return {};
        }
    }

    // Mutable because Describe is const yet has to remember the light for later reads of
    // GainInUse. The initial value gives a gain of exactly 1.
    mutable double m_sceneLevel = 0.5; // as it was last seen
    bool m_appliesTiming = false, m_changes = false;
};

std::vector<Model> Rows()
{
    const auto row = [](const char* name, uint16_t mono, uint16_t colour, int width, int height) {
        return Model{.name = name,
                     .monoIds = {mono},
                     .colourIds = {colour},
                     .width = width,
                     .height = height,
                     .boards = {{0x40},
                                {0x80},
                                {0x41},
                                {0x42},
                                FastBoard(0x60),
                                SlowBoard(0x60),
                                {0x62},
                                FastBoard(0x64),
                                {0x65},
                                {0x81},
                                {0x82},
                                {0x84},
                                {0x86},
                                {0x87},
                                {0x8A},
                                {0x8B},
                                {0x8C}},
                     .make = Make<SerialHead>,
                     .hasSpi = true,
                     // They have neither areas nor exposures, and start with their automatic gain.
                     .skips = step::Area | step::Exposure | step::Gain};
    };
    return {row("kl4", 74, 75, 768, 576), row("nsc1003", 518, 519, 1280, 1024)};
}

const ChipGroup group(Rows);

}
}
