// The 8-megapixel module MCB1172: a processor that takes short programs and makes the picture itself.
#include "drivers/sim/chip.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace sim {
namespace {

constexpr uint8_t kBus = 0x1F;

// Registers stand at their address, and commands, once they are in force, at 0x100 + their code.
constexpr uint32_t kCommands = 0x100;

// A set is three registers: the size, then two rates. The exposure read back takes two as well,
// low byte first.
enum Register : uint32_t
{
    SizeA = 0x20, // then its rates, as those of the next
    SizeB = 0x23,
    StillSize = 0x26,
    State = 0x33,
    ExposureCode = 0x60,
    ExposureRead = 0xB2,
    FocusRange = 0xB5,
    FaceCount = 0xE6,
    LastFace = 0xF6,
};

enum Command : uint32_t
{
    ExposureMode = 0x02,
    Still = 0x31,
    EndStill = 0x33,
    Monitor = 0x34, // 0x34, 0x35, 0x37, 0x38: one more for stabilization, three more for set B
    LastMonitor = 0x38,
    ManualFocus = 0x43,
    AutoFocus = 0x44,
    Scene = 0x51,
    Orientation = 0x52,
    BlackLevel = 0x54,
    Gain = 0x55,
    Rest = 0x5C,
    Zoom = 0x61,
    PrepareStill = 0x71,
    Refresh = 0x72,
    Faces = 0x81,
};

enum OperatingState : uint8_t
{
    Monitoring = 0x10,
    TakingStill = 0x20,
    Resting = 0x80,
};

// Commands that are in force only when this was executed after them
constexpr struct
{
    // Telling ManualFocus a value of 64 changes nothing until 0xE7 is executed.
    uint8_t command, execution;
} kExecuted[]{
    {ManualFocus, 0xE7}, {Scene, 0xEB}, {Orientation, 0xE6}, {PrepareStill, 0xE5}, {Refresh, 0xEF},
};

// Commands that lead to a state, once this was executed
constexpr struct
{
    // Rest stands here twice, since it leads both into the resting state and out of it; its value
    // decides which.
    uint8_t command, state, execution;
} kWays[]{{Still, TakingStill, 0xE9}, {Rest, Resting, 0xED}, {Rest, Monitoring, 0xEC}};

constexpr struct
{
    uint8_t code;
    int width, height;
} kSizes[]{
    {1, 3264, 2448}, {2, 3264, 2176},  {3, 3264, 1836}, {5, 2592, 1944}, {6, 2048, 1536}, {8, 1920, 1080},
    {9, 1632, 1224}, {33, 1600, 1200}, {10, 1280, 960}, {11, 1280, 720}, {12, 960, 480},  {14, 800, 480},
    {15, 640, 480},  {16, 640, 360},   {18, 400, 240},  {19, 352, 288},  {20, 288, 352},  {21, 320, 240},
};

// Programs arrive in ModuleMessage. Take remembers each command told, and Enter and CarryOut refer
// back to that last one, so the order within a program matters. What is in force ends up in the
// registers, from which Describe makes the picture.
class Mcb1172 : public Chip
{
public:
    using Chip::Chip;

    void PowerUp() override
    {
        // It monitors at once, but m_rate is still 0, so there is no image before StartMonitoring
        // has taken over a set.
        Set(kBus, State, Monitoring);
        Set(kBus, kCommands + Orientation, 15);
        Set(kBus, kCommands + Zoom, kUnmagnified);
    }

    // An echo comes before what is read.
    bool Transfer(const Access& access) override
    {
        if (access.device != kBus || access.write)
            return Chip::Transfer(access);
        // The first byte repeats the address and the registers follow. Two bytes from 0x33 on give
        // 0x33 and then the state.
        for (size_t i = 0; i < access.data.size(); ++i)
            access.data[i] = uint8_t(i == 0 ? access.address : Result(access.address + uint32_t(i) - 1));
        return true;
    }

    void ModuleMessage(std::span<const uint8_t> program) override
    {
        enum Operation : uint8_t
        {
            End,
            WriteRegister,
            Tell,
            Execute,
            ReachVariant = 0x23,
            Reach = 0x63,
        };
        // An instruction has four bytes, of which the second isn't read. End or a remainder of
        // fewer than four bytes stops the program.
        for (; program.size() >= 4 && program[0] != End; program = program.subspan(4)) {
            const uint8_t a = program[2], b = program[3];
            switch (program[0]) {
            case WriteRegister:
                Set(kBus, a, b);
                // This stays set until the next ExposureMode command, which takes over the code
                // even if it equals the old one.
                m_hasNewCode |= a == ExposureCode;
                break;
            case Tell:
                // The value comes before the command in the instruction, hence the swapped
                // arguments.
                Take(b, a);
                break;
            case Execute:
                CarryOut(a);
                break;
            case ReachVariant:
            case Reach:
                // Reach is for states whose low four bits are 0, such as 0x20, and ReachVariant
                // for the rest, such as 0x11. The wrong pairing is ignored.
                if (b != 0 && (program[0] == Reach) == ((b & 0x0F) == 0))
                    Enter(b);
            }
        }
    }

    std::optional<Output> Describe(const Situation& situation) const override
    {
        // A still takes its size from the register as it is now, but monitoring uses the one
        // copied when it started.
        const uint32_t state = Value(State), code = state == TakingStill ? Value(StillSize) : m_size;
        const auto* size = std::ranges::find_if(kSizes, [&](const auto& each) { return each.code == code; });
        if (state == Resting || m_rate == 0 || size == std::end(kSizes))
            return std::nullopt;
        // ExposureMs depends on this, so it has to be set before the exposure is worked out below.
        m_sceneLevel = situation.sceneLevel;
        if (InForce(AutoFocus) == 0)
            lens.position = lens.sharpest.value_or(lens.position);

        // Each direction has two bits, and the picture is turned only when both are clear. The 15
        // of PowerUp turns nothing.
        constexpr uint32_t notUpsideDown = 0x0A, notMirrored = 0x05;
        const uint32_t orientation = InForce(Orientation);
        const Model& model = *sensor.model;
        // Lower values magnify, and every 15 steps double: 64 is 1 time, 49 is 2 times, 34 is 4
        // times.
        const double zoom = std::exp2((kUnmagnified - double(InForce(Zoom))) / 15);
        // These are sensor pixels per pixel of the picture. The smaller ratio keeps the shape:
        // 1280 x 720 has 2.55 and 3.4, so it uses 2.55 and shows 3264 x 1836.
        const double factor =
            std::min(double(model.width) / size->width, double(model.height) / size->height) / zoom;
        Output output;
        output.columns = Shown(model.width, size->width, factor).Mirrored(!(orientation & notMirrored));
        output.rows = Shown(model.height, size->height, factor).Mirrored(!(orientation & notUpsideDown));
        output.periodMs = 1000.0 / m_rate * (IsSlow() ? 4 : 2);
        output.exposureMs = ExposureMs();
        // A step is an eighth, and the byte is signed: 4 gives 1.5 and 0xFC gives 0.5. It counts
        // only while the module doesn't control the gain.
        output.gains = AllColours(1 + (ControlsGain() ? 0 : 0.125 * int8_t(InForce(Gain))));
        output.black = InForce(BlackLevel) / 255.0;
        output.lumaFirst = true;
        return output;
    }

private:
    static constexpr uint32_t kUnmagnified = 64;

    // The middle of the sensor.
    static Axis Shown(int whole, int size, double factor)
    {
        // Rounding could exceed the sensor by a pixel, hence the limit. For 1280 columns at twice
        // the zoom, 1632 are read, from column 816 on.
        const int part = std::min(int(size * factor + 0.5), whole);
        return Axis((whole - part) / 2, part).Scaled(size, kSingly);
    }

    uint32_t Value(uint32_t address) const { return Get(kBus, address); }
    uint32_t InForce(uint32_t command) const { return Get(kBus, kCommands + command); }
    bool IsSlow() const { return BoardClockMHz() != 24; }
    // Mode 0 controls both exposure and gain, 4 only exposure and 3 only gain; in the others both
    // are set by hand.
    bool ControlsExposure() const { return InForce(ExposureMode) == 0 || InForce(ExposureMode) == 4; }
    bool ControlsGain() const { return InForce(ExposureMode) == 0 || InForce(ExposureMode) == 3; }

    uint32_t Result(uint32_t address) const
    {
        constexpr uint32_t findFaces = 0x80;
        const bool isOfFaces = address >= FaceCount && address <= LastFace;
        return isOfFaces && !(InForce(Faces) & findFaces) ? 0 : Value(address);
    }

    void Take(uint8_t command, uint8_t value)
    {
        // Commands that take effect at once are remembered too, because Enter needs the last one.
        m_told = {command, value};
        if (std::ranges::none_of(kExecuted, [&](const auto& each) { return each.command == command; }))
            Use(command, value);
    }

    void CarryOut(uint8_t code)
    {
        for (const auto& [command, execution] : kExecuted)
            if (command == m_told.command && execution == code)
                Use(command, m_told.value);
        if (code == m_execution)
            Set(kBus, State, m_next);
        // Any execution ends the waiting, so a wrong code drops the change of state and it has to
        // be requested again.
        m_execution = 0;
    }

    // The state must be one to which the last command leads.
    void Enter(uint8_t state)
    {
        const auto [command, value] = m_told;
        for (const auto& way : kWays) {
            if (way.command == command && way.state == state &&
                (command != Rest || value == (state == Resting))) {
                // The state changes only in CarryOut. For a still: tell 0x31, reach 0x20, execute
                // 0xE9.
                m_next = state;
                m_execution = way.execution;
            }
        }
        if (command == EndStill && state == Monitoring)
            Set(kBus, State, state);
        if (command >= Monitor && command <= LastMonitor && Value(State) != Resting)
            StartMonitoring(command, state);
    }

    void StartMonitoring(uint8_t command, uint8_t state)
    {
        const bool setB = command >= Monitor + 3;
        // Commands 0x34, 0x35, 0x37 and 0x38 give 0 to 3, so the last accepts the states 0x10 and
        // 0x13.
        const int variant = command - Monitor - setB;
        if (state != Monitoring && state != Monitoring + variant)
            return;
        const uint32_t first = setB ? SizeB : SizeA;
        m_size = Value(first);
        // The two rates have to be equal; otherwise the rate is 0 and Describe yields no image.
        m_rate = Value(first + 1) == Value(first + 2) ? Value(first + 1) : 0;
        Set(kBus, State, state);
    }

    void Use(uint8_t command, uint8_t value)
    {
        constexpr double focuses = 128;
        if (command == ExposureMode) {
            // This and ControlsExposure below need the old mode, so they run before Set puts the
            // new one in force.
            m_heldMs = ExposureMs();
            if (std::exchange(m_hasNewCode, false))
                m_shutter = Value(ExposureCode);
            else if (ControlsExposure())
                m_shutter = 0;
        }
        Set(kBus, kCommands + command, value);
        if (command == ManualFocus && InForce(AutoFocus) != 0)
            lens.position = value / focuses;
        if (command == Refresh && value == 0) {
            // The unit is a tenth of a millisecond, or a fifth with a slow clock: 20 ms reads as
            // 200 or 100.
            const auto read = uint32_t(std::lround(ExposureMs() * (IsSlow() ? 5 : 10)));
            Set(kBus, ExposureRead, read & 0xFF);
            Set(kBus, ExposureRead + 1, read >> 8);
        }
        // Thirds of the way give 1, 2 and 3. The limit is for position 1.0, which would otherwise
        // give 4.
        if (command == Refresh && value == FocusRange) // near, further, far
            Set(kBus, FocusRange, 1 + std::min<uint32_t>(uint32_t(lens.position * 3), 2));
    }

    double ExposureMs() const
    {
        // At a scene level of 0.5 this is the model's own exposure, 20 ms, and at 0.25 it is 40
        // ms. The least level of 0.01 prevents a division by zero.
        if (ControlsExposure())
            return std::clamp(sensor.model->exposureMs * 0.5 / std::max(m_sceneLevel, 0.01), 0.4, 66.0);
        if (m_shutter == 0) // as it was when it stopped to control it
            return m_heldMs;
        constexpr double perSecond[]{5000, 4000, 3000, 2500, 2000, 1500, 1250, 1000, 800, 600, 500, 400,
                                     300,  250,  200,  150,  120,  100,  80,   60,   50,  40,  30,  25,
                                     20,   15,   12,   10,   8,    6,    5,    4,    3,   2.5, 2};
        // Codes count from 1, and 0 has been dealt with above. Code 8 is 1/1000 s, so 1 ms, or 2
        // ms with a slow clock; codes past the end use the longest time.
        const uint32_t code = std::min<uint32_t>(m_shutter, std::size(perSecond));
        return (IsSlow() ? 2000 : 1000) / perSecond[code - 1];
    }

    struct
    {
        uint8_t command, value;
    } m_told{};
    uint8_t m_next = 0, m_execution = 0; // a state, and what has to be executed for it
    uint32_t m_size = 0, m_rate = 0;     // while it monitors
    uint32_t m_shutter = 0;              // exposure code
    double m_heldMs = 0;
    bool m_hasNewCode = false;
    // Describe is const but has to leave the level for commands that work out an exposure between
    // images.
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
        .skips = step::Area, // it has a few sizes, which all show the whole sensor
    }};
}

const ChipGroup group(Rows);

}
}
