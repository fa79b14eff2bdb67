// The 8-megapixel module MCB1172: a processor that takes short programs and makes the picture itself.
#include "drivers/sim/chip.h"

#include <algorithm>
#include <cmath>

namespace sim {
namespace {

constexpr uint8_t kBus = 0x1F;

// Registers that programs write stand at their address, commands at 0x100 + their code.
constexpr uint32_t kCommands = 0x100;

enum Register : uint32_t
{
    SizeA = 0x20, // then its rates, as those of the next
    SizeB = 0x23,
    State = 0x33,
    ExposureCode = 0x60,
    ExposureRead = 0xB2,
    FocusRange = 0xB5,
    FaceCount = 0xE6,
};

enum Command : uint32_t
{
    ExposureMode = 0x02,
    Still = 0x31,
    EndStill = 0x33,
    Monitor = 0x34,
    LastMonitor = 0x38,
    ManualFocus = 0x43,
    AutoFocus = 0x44,
    Orientation = 0x52,
    BlackLevel = 0x54,
    Gain = 0x55,
    Resting = 0x5C,
    Zoom = 0x61,
};

constexpr struct
{
    uint8_t code;
    int width, height;
} kSizes[]{
    {1, 3264, 2448}, {2, 3264, 2176},  {3, 3264, 1836}, {5, 2592, 1944}, {6, 2048, 1536}, {8, 1920, 1080},
    {9, 1632, 1224}, {33, 1600, 1200}, {10, 1280, 960}, {11, 1280, 720}, {12, 960, 480},  {14, 800, 480},
    {15, 640, 480},  {16, 640, 360},   {18, 400, 240},  {19, 352, 288},  {20, 288, 352},  {21, 320, 240},
};

class Mcb1172 : public Chip
{
public:
    using Chip::Chip;

    void PowerUp() override
    {
        Set(kBus, State, 0x10);
        Set(kBus, FocusRange, 2);
        Tell(ExposureMode, 0);
    }

    // An echo comes before what is read.
    bool Transfer(const Access& access) override
    {
        if (access.device != kBus || access.write)
            return Chip::Transfer(access);
        for (size_t i = 0; i < access.data.size(); ++i)
            access.data[i] = uint8_t(i == 0 ? access.address : Get(kBus, access.address + uint32_t(i) - 1));
        return true;
    }

    void ModuleMessage(std::span<const uint8_t> program) override
    {
        enum Operation : uint8_t
        {
            End,
            WriteRegister,
            Command,
            Execute,
            ReachLater = 0x23,
            Reach = 0x63,
        };
        for (; program.size() >= 4 && program[0] != End; program = program.subspan(4)) {
            const uint8_t a = program[2], b = program[3];
            if (program[0] == WriteRegister)
                Set(kBus, a, b);
            else if (program[0] == Command)
                Tell(b, a);
            else if ((program[0] == ReachLater || program[0] == Reach) && b != 0)
                Set(kBus, State, b);
        }
    }

    std::optional<Output> Describe(const Situation& situation) const override
    {
        constexpr uint32_t resting = 0x80;
        const bool setB = Told(Monitor) & 2;
        const uint32_t first = setB ? SizeB : SizeA,
                       code = situation.IsTriggered() ? Value(0x26) : Value(first);
        const auto* size = std::ranges::find_if(kSizes, [&](const auto& each) { return each.code == code; });
        if (Value(State) == resting || size == std::end(kSizes))
            return std::nullopt;
        m_sceneLevel = situation.sceneLevel;

        constexpr uint32_t upsideDown = 0x0A, leftRight = 0x05;
        const uint32_t orientation = Told(Orientation);
        const double zoom = std::exp2((64 - double(Told(Zoom) ? Told(Zoom) : 64)) / 15);
        Output output;
        output.columns = Shown(sensor.model->width, size->width, zoom).Mirrored(!(orientation & leftRight));
        output.rows = Shown(sensor.model->height, size->height, zoom)
                          .Mirrored((orientation & upsideDown) != upsideDown);
        output.periodMs = 1000.0 / std::max<uint32_t>(Value(first + 1), 1) * (IsSlow() ? 4 : 2);
        output.exposureMs = ExposureMs();
        output.gains = AllColours(1 + 0.125 * int8_t(Told(Gain)));
        output.black = Told(BlackLevel) / 255.0;
        output.lumaFirst = true;
        return output;
    }

private:
    static Axis Shown(int whole, int size, double zoom)
    {
        const int part = int(whole / zoom);
        return Axis((whole - part) / 2, part).Scaled(size, kSingly);
    }

    uint32_t Value(uint32_t address) const { return Get(kBus, address); }
    uint32_t Told(uint32_t command) const { return Get(kBus, kCommands + command); }
    bool IsSlow() const { return BoardClockMHz() != 24; }

    void Tell(uint32_t command, uint32_t value)
    {
        constexpr double focuses = 128;
        Set(kBus, kCommands + command, command >= Monitor && command <= LastMonitor ? 0 : value);
        if (command >= Monitor && command <= LastMonitor)
            Set(kBus, kCommands + Monitor, command > 0x35 ? 2 : 0);
        if (command == ManualFocus)
            lens.position = value / focuses;
        if (command == AutoFocus && value == 0)
            lens.position = lens.sharpest.value_or(lens.position);
        const auto read = uint32_t(ExposureMs() * (IsSlow() ? 5 : 10));
        Set(kBus, ExposureRead, read & 0xFF);
        Set(kBus, ExposureRead + 1, read >> 8);
    }

    double ExposureMs() const
    {
        constexpr uint32_t automatic = 0, automaticShutter = 4;
        if (const uint32_t mode = Told(ExposureMode); mode == automatic || mode == automaticShutter)
            return std::clamp(sensor.model->exposureMs * 0.5 / std::max(m_sceneLevel, 0.01), 0.4, 66.0);
        constexpr double perSecond[]{5000, 4000, 3000, 2500, 2000, 1500, 1250, 1000, 800, 600, 500, 400,
                                     300,  250,  200,  150,  120,  100,  80,   60,   50,  40,  30,  25,
                                     20,   15,   12,   10,   8,    6,    5,    4,    3,   2.5, 2};
        const uint32_t code = std::clamp<uint32_t>(Value(ExposureCode), 1, std::size(perSecond));
        return (IsSlow() ? 2000 : 1000) / perSecond[code - 1];
    }

    mutable double m_sceneLevel = 0.5; // as the last image has it
};

std::vector<Model> Rows()
{
    return {{
        .name = "mcb1172",
        .monoIds = {},
        .colourIds = {76, 77},
        .width = 3264,
        .height = 2448,
        .boards = {{0x40}, {0x60}, {0x80}},
        .make = Make<Mcb1172>,
        .busAddress = kBus,
        .exposureMs = 20,
        .capabilities = 0,
        .pixelTypes = pixels::YCbCr422,
        // Its sizes all show the whole sensor. It begins with automatic exposure and gain.
        .skips = step::Area | step::Exposure | step::Gain | step::Timing,
    }};
}

const ChipGroup group(Rows);

}
}
