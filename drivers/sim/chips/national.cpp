// National 9628 and 9648: rolling shutters with registers of 8 bits on the camera's bus.
#include "drivers/sim/chip.h"

#include <cmath>

namespace sim {
namespace {

// Works out the images of two related sensors from their registers. Their common base turns rows
// and clocks into period and exposure, while each sensor decodes its own window, gains and black
// level. The first one keeps a second copy of its window and timing registers, which follows the
// written ones only on command, and describes its images from that copy. The second has no such
// copy, so each write counts at once.
constexpr uint8_t kBus = 0x55;

class National : public Chip
{
public:
    using Chip::Chip;

protected:
    int Value(uint32_t address) const { return static_cast<int>(Get(kBus, address)); }
    double Boost(uint32_t address, int bit) const { return Value(address) & bit ? 1.5 : 1; }

    // Rows and clocks of the window decide. A shutter of 0 rows is open for the whole frame.
    void Time(Output& output, int blankRows, int shutterRows, int clocksInRow, double clockMHz) const
    {
        // At 12 MHz a row of 780 clocks takes 0.065 ms, so 480 rows and 40 blank ones make a
        // period of 33.8 ms.
        const double rowMs = clocksInRow / (1000 * clockMHz);
        const int frame = output.rows.Count() + blankRows;
        output.periodMs = frame * rowMs;
        output.exposureMs = (shutterRows ? shutterRows : frame) * rowMs;
    }
};

class National9628 : public National
{
public:
    using National::National;

    void Write(uint32_t device, uint32_t address, uint32_t value) override
    {
        // Window and timing wait in the written registers until a 1 goes to address 0, which
        // copies 0x0B to 0x18. A driver that leaves this out keeps the old window, though its
        // writes read back as new.
        constexpr uint32_t takeOver = 0;
        Set(device, address, value);
        for (uint32_t at = 0x0B; address == takeOver && value == 1 && at <= 0x18; ++at)
            Set(kTakenOver, at, Get(device, at));
    }

    std::optional<Output> Describe(const Situation& situation) const override
    {
        // The divisor counts only with bit 7 set: 0x82 divides by 2. Without that bit it becomes
        // 0, which ends in no image before anything is divided by it.
        const int divisor = Value(0x05) & 0x80 ? Value(0x05) & 7 : 0;
        const bool waitsInVain = Value(0x09) != 0 && !situation.IsTriggered();
        if (divisor == 0 || SensorClockMHz() == 0 || waitsInVain)
            return std::nullopt;

        constexpr int firstPixel = 8;
        // Register 0x12 holds the lowest bits of all four edges: bit 0 for the top, 1 for the
        // bottom, 2 and 3 for the left, 4 and 5 for the right.
        const int skips = Value(0x03), low = Now(0x12);
        // For example 0x10 = 2, 0x11 = 161 and 0x12 = 0x30 give left 8 and right 647, hence 640
        // columns from 0.
        const int left = Now(0x10) << 2 | (low >> 2 & 3), right = Now(0x11) << 2 | (low >> 4 & 3);
        const int top = Now(0x0E) << 1 | (low & 1), bottom = Now(0x0F) << 1 | (low >> 1 & 1);
        Output output;
        output.columns = Axis(left - firstPixel, right - left + 1).Reduced(skips & 0x20 ? 2 : 1, kInPairs);
        output.rows = Axis(top - firstPixel, bottom - top + 1).Reduced(skips & 0x10 ? 2 : 1, kSingly);
        Time(output, Now(0x17) << 8 | Now(0x18), Now(0x13) << 8 | Now(0x14), 780,
             double(SensorClockMHz()) / divisor);

        // Scaled so that a register value of 1 gives a gain of exactly 1, and 0 slightly less.
        const double master = (Value(0x19) * 0.07032 + 1) / 1.07032;
        const auto fine = [&](uint32_t address) { return Value(address) * 0.03125 + 1; };
        output.gains = kTint * Gains{fine(0x1C), fine(0x1B), fine(0x1A)} * (master * Boost(0x06, 0x10));
        const int offset = Value(0x2B);
        // Bit 7 is the sign, the rest the amount: 0x85 gives -5/511.
        output.black = (offset & 0x80 ? 0x80 - offset : offset) / 511.0;
        return output;
    }

private:
    static constexpr uint32_t kTakenOver = Camera::OwnDevices; // window and timing, as they count
    static constexpr Gains kTint{1 / 1.09, 1, 1 / 1.06};       // the library's default gains make up for it
    int Now(uint32_t address) const { return static_cast<int>(Get(kTakenOver, address)); }
};

class National9648 : public National
{
public:
    using National::National;

    // Without this bit Describe mirrors the columns, so a sensor fresh from power has to start
    // with it.
    void PowerUp() override { Set(kBus, kColumnMode, kUpright); }

    std::optional<Output> Describe(const Situation& situation) const override
    {
        const bool asleep = Value(0x06) & 1, waitsInVain = Value(0x30) != 0 && !situation.IsTriggered();
        if (asleep || waitsInVain || Value(0x05) != 0 || SensorClockMHz() == 0)
            return std::nullopt;

        const int left = Value(0x1C) << 3 | (Value(0x1E) >> 3 & 4),
                  right = Value(0x1D) << 3 | (Value(0x1E) & 7);
        // Registers 0x19 and 0x1A count in eights, and 0x1B adds the rest: 1, 2 and 0x0F give top
        // 9 and bottom 23, so 15 rows.
        const int top = Value(0x19) << 3 | (Value(0x1B) >> 3 & 7),
                  bottom = Value(0x1A) << 3 | (Value(0x1B) & 7);
        const auto factor = [](int mode) { return mode & 3 ? 2 : 1; }; // binned or skipped
        Output output;
        output.columns = Axis(left, right - left + 1)
                             .Reduced(factor(Value(kColumnMode)), kSingly)
                             .Mirrored(!(Value(kColumnMode) & kUpright));
        output.rows = Axis(top, bottom - top + 1).Reduced(factor(Value(0x11)), kSingly);
        // Each high register stands above seven bits, not eight. The length of a row follows the
        // columns left after reduction: 640 take 822 clocks, 1280 take 1462, so halving the
        // columns also shortens the period.
        Time(output, Value(0x20) << 7 | Value(0x21), Value(0x24) << 7 | Value(0x25),
             output.columns.Count() - 1 + 183, SensorClockMHz());

        // Steps of 0.125 dB: 0 gives a factor of 1, 160 gives 20 dB, a factor of 10.
        const auto gain = [&](uint32_t address) { return std::pow(10, Value(address) * 0.125 / 20); };
        output.gains = kTint * Gains{gain(0x43), gain(0x44), gain(0x45)} * (gain(0x42) * Boost(0x09, 0x08));
        const bool byHand = Value(0x40) & 0x08;
        // By hand the byte is signed, so 0xFB is -5. Otherwise 128 stands for zero and 133 gives
        // 5.
        output.black = (byHand ? static_cast<int8_t>(Value(0x46)) : Value(0x41) - 128) / 511.0;
        return output;
    }

private:
    static constexpr uint32_t kColumnMode = 0x13;
    static constexpr Gains kTint{1 / 1.22, 1, 1 / 1.22}; // the library's default gains make up for it
    static constexpr int kUpright = 0x04;
};

std::vector<Model> Rows()
{
    const std::vector<Board> boards{{0x40}, {0x80}, {0x41},          {0x42}, {0x81},
                                    {0x84}, {0x86}, FastBoard(0x60), {0x8A}};
    return {{
                .name = "national9628",
                .monoIds = {1},
                .colourIds = {2},
                .width = 640,
                .height = 480,
                .boards = boards,
                .make = Make<National9628>,
                .busAddress = kBus,
                .exposureMs = 30,
            },
            {
                .name = "national9648",
                .monoIds = {3},
                .colourIds = {4},
                .width = 1280,
                .height = 1024,
                .boards = boards,
                .make = Make<National9648>,
                .busAddress = kBus,
                .exposureMs = 50,
                .skips = step::Trigger, // not while an exposure is set
            }};
}

const ChipGroup group(Rows);

}
}
