// The block camera FCB-MA130: a module with a processor of its own behind the command channel. It carries out
// commands, tells one after the other what has become of them, and sends live images or single stills.
#include "drivers/sim/chip.h"

#include <algorithm>
#include <cmath>
#include <deque>
#include <utility>

namespace sim {
namespace {

// Plays the camera module as the host sees it: registers, two-byte commands and a queue of
// reports. Transfer takes what goes to the module's bus address and hands it to Read or Write; a
// command word goes on to Obey, which notes the parameter, changes the state and queues reports
// with Tell. The host sees the oldest report in two registers until it acknowledges it. Describe
// derives the image from the state and the noted parameters, and ImageSent then adjusts exposure
// and focus for the next one.
constexpr uint8_t kBus = 0x1F;

// Where tests find what was sent, besides the registers, which are those of the bus.
enum Space : uint32_t
{
    // The command code serves as the address here, so Parameter(SetZoom) is the last zoom that was
    // asked for.
    Commands = Camera::OwnDevices, // the last parameter of each
    Words,
    Extended,
};

enum Register : uint32_t
{
    ReportState = 0x0004,
    ReportCode = 0x0005,
    Acknowledge = 0x0006,
    Shutter = 0x030E,
    State = 0x040A,
    ExposureNow = 0x040D,
    LongestShutter = 0x090A,
    FrameRate = 0x0C14,
};

enum WordRegister : uint32_t
{
    Command = 0x0001,
    StillWidth = 0x0A0A,
    StillHeight = 0x0A0C,
    LiveWidth = 0x0C0E,
    LiveHeight = 0x0C10,
};

enum CommandCode : uint32_t
{
    SetAutomatic = 0x02,
    SetCorrection = 0x06,
    SetWideRange = 0x0A,
    TakeStill = 0x31,
    EndStill = 0x33,
    PrepareStills = 0x34,
    PrepareStableStills = 0x35,
    SendStill = 0x36,
    GoLive = 0x37,
    GoLiveStable = 0x38,
    MoveFocus = 0x43,
    SetFocusMode = 0x44,
    SetMirror = 0x52,
    SetBlackLevel = 0x54,
    SetGain = 0x55,
    SetZoom = 0x61,
    Settle = 0x71,
    MeasureExposure = 0x72,
};

// The lowest bit is clear in each of these and marks the stabilised variant, so 19 is live and
// stabilised. Mask it before comparing a state.
enum ModuleState : uint8_t // one more: stabilised
{
    Ready = 16,
    Live = 18,
    StillTaken = 32,
    StillSent = 48,
};

constexpr uint32_t kStartByte = 0xC320;
constexpr int kFarthest = 120;   // position of the lens, from 1
constexpr int kContinuously = 0; // way to focus

// In ms, by the number of the shutter speed from 1.
double ShutterMs(uint32_t number)
{
    constexpr double perSecond[]{5000, 4000, 3000, 2500, 2000, 1500,         1250, 1000, 800, 600,
                                 500,  400,  300,  250,  200,  150,          120,  100,  80,  60,
                                 50,   40,   30,   25,   20,   15,           12,   10,   8,   6,
                                 5,    4,    3,    2.5,  2,    1000.0 / 650, 1.25, 1};
    // Number 1 gives 1000 / 5000 = 0.2 ms, the last one 1000 ms. The clamp sends 0 to the first
    // entry and larger numbers to the last, so whatever a register holds can index the table.
    return 1000 / perSecond[std::clamp<size_t>(number, 1, std::size(perSecond)) - 1];
}

class BlockCamera : public Chip
{
public:
    using Chip::Chip;

    // The number and the date of its making
    void PowerUp() override
    {
        // The host reaches these through the extension. They outlast SwitchOff, which doesn't
        // forget that space.
        const std::pair<uint32_t, uint8_t> stamp[]{{0xB002, 0x2A}, {0xB302, 0x5C}, {0xB402, 0x14},
                                                   {0xB602, 0x09}, {0xB702, 0x30}, {0xB802, 0x59}};
        for (const auto& [address, value] : stamp)
            Set(Extended, address, value);
    }

    bool Message(uint16_t number, Buffer message) override
    {
        if (number == kSwitchMessage)
            Load<uint8_t>(message, 2) ? SwitchOff() : Start();
        return false;
    }

    // The target stands first, then the operation, the address, and for a read the number of bytes: of those
    // five, only the last four are seen here.
    bool Transfer(const Access& access) override
    {
        if (access.device != kBus)
            return Chip::Transfer(access);
        // After a start this swallows the next two transfers and carries out the third. A
        // swallowed write has no effect. While the module is off, the count stands still.
        if (!m_on || (m_silent > 0 && m_silent--))
            return false;
        access.write ? Write(access) : Read(access);
        return true;
    }

    std::optional<Output> Describe(const Situation& situation) const override
    {
        const bool isLive = (m_state & ~1) == Live;
        // A still that has been taken gives no image yet; it takes SendStill to get from
        // StillTaken to StillSent.
        if (!m_on || (!isLive && (m_state & ~1) != StillSent))
            return std::nullopt;
        const int width = Word(isLive ? LiveWidth : StillWidth),
                  height = Word(isLive ? LiveHeight : StillHeight);
        if (width == 0 || height == 0)
            return std::nullopt;
        // ImageSent gets no situation, so the level is kept for it here. The member is mutable
        // because this method is const.
        m_sceneLevel = situation.sceneLevel;

        // Smaller numbers are closer: 64 shows everything, 49 magnifies by 2 and 34 by 4.
        const double zoom = std::exp2((64 - Parameter(SetZoom)) / 15.0);
        const auto shown = [&](int all, int count, double factor) {
            const int seen = static_cast<int>(std::lround(count * factor));
            return Axis((all - seen) / 2, seen).Scaled(count, kSingly);
        };
        const int all = sensor.model->width, allRows = sensor.model->height;
        // The tighter direction decides, so that pixels stay square. For 1280 x 720 that is
        // min(3.275, 4.311) = 3.275: all 4192 columns are seen, but 2358 rows, beginning at (3104
        // - 2358) / 2 = 373.
        const double factor = std::min(double(all) / width, double(allRows) / height) / zoom;
        Output output;
        // Two bits of the parameter mirror the columns, 1 and 4, and two the rows, 2 and 8.
        output.columns = shown(all, width, factor).Mirrored(Parameter(SetMirror) & 5);
        output.rows = shown(allRows, height, factor).Mirrored(Parameter(SetMirror) & 10);
        // The register counts two per image: 60 gives 33.3 ms. The lower bound of 1 prevents a
        // division by zero.
        output.periodMs = 2000.0 / std::max(Value(FrameRate), 1);
        output.exposureMs = ExposureMs();
        output.gains = AllColours(1 + (ControlsGain() ? 0 : Parameter(SetGain) / 8.0));
        output.black = Parameter(SetBlackLevel) / 255.0;
        return output;
    }

    // The automatic exposure and the focus have arrived with the next image.
    void ImageSent() override
    {
        if (Parameter(SetFocusMode) == kContinuously)
            FindSharpest();
        constexpr double wanted = 0.5;
        // The parameter is a signed byte in thirds of a stop: 3 doubles the exposure and 0xFD,
        // which is -3, halves it.
        const double correction = std::exp2(static_cast<int8_t>(Parameter(SetCorrection)) / 3.0);
        // The exposure must fit into the image period and below the longest shutter speed, if one
        // is set; 0 there means no such limit.
        const double longest = std::min(2000.0 / std::max(Value(FrameRate), 1),
                                        Value(LongestShutter) ? ShutterMs(Value(LongestShutter)) : 1000);
        // With a scene level of 0.25 and no correction this asks for 20 * 0.5 / 0.25 = 40 ms,
        // which 60 in FrameRate cuts to 33.3. The lower bound is the shortest entry of ShutterMs,
        // so a limit from that table can't fall below it, as std::clamp requires.
        m_automaticMs = std::clamp(
            sensor.model->exposureMs * wanted * correction / std::max(m_sceneLevel, 0.01), 0.2, longest);
    }

private:
    struct Report
    {
        uint8_t code, state;
    };

    int Value(Register address) const { return static_cast<int>(Get(kBus, address)); }
    int Word(WordRegister address) const { return static_cast<int>(Get(Words, address)); }
    int Parameter(CommandCode code) const { return static_cast<int>(Get(Commands, code)); }

    // 0 leaves both exposure and gain to the automatic, 4 the exposure alone and 3 the gain alone.
    // With other values the Shutter register and the SetGain parameter apply.
    bool ControlsExposure() const { return Parameter(SetAutomatic) == 0 || Parameter(SetAutomatic) == 4; }
    bool ControlsGain() const { return Parameter(SetAutomatic) == 0 || Parameter(SetAutomatic) == 3; }
    double ExposureMs() const { return ControlsExposure() ? m_automaticMs : ShutterMs(Value(Shutter)); }

    // ---- Power

    void SwitchOff()
    {
        m_on = false;
        // Extended is missing from this list on purpose of the start byte: Start looks for it
        // there after the next switching on.
        for (const uint32_t space : {uint32_t{kBus}, uint32_t{Commands}, uint32_t{Words}})
            Forget(space);
        m_reports.clear();
    }

    // At first it answers nothing. It starts for good only with the right byte in its memory.
    void Start()
    {
        // A repeated message must not reset the sizes or silence a running module again.
        if (m_on)
            return;
        m_on = true;
        m_silent = 2;
        Set(Words, LiveWidth, 1280);
        Set(Words, LiveHeight, 720);
        Set(kBus, FrameRate, 60);
        Set(Commands, SetZoom, 64);
        Tell(0xE1);
        // Without the byte the host gets the report 0xE1 and nothing more, and no state is
        // entered. With it, the queue holds 0xE1, 0xEA with the live state, 0xEC and 0xE8, in this
        // order.
        if (Get(Extended, kStartByte) != 64)
            return;
        Enter(Live);
        Tell(0xEC);
        Tell(0xE8);
    }

    // ---- Reports

    void Tell(uint8_t code, uint8_t state = 0)
    {
        m_reports.push_back({code, state});
        ShowReport();
    }

    // Shows the oldest report, not the newest, so a later one can't displace one that the host
    // hasn't acknowledged. Zeros mean that none is waiting.
    void ShowReport()
    {
        const Report report = m_reports.empty() ? Report{} : m_reports.front();
        Set(kBus, ReportState, report.state);
        Set(kBus, ReportCode, report.code);
    }

    // The State register is set before the report is queued, so whoever reacts to 0xEA finds the
    // new state there.
    void Enter(uint8_t state)
    {
        m_state = state;
        Set(kBus, State, state);
        Tell(0xEA, state);
    }

    // ---- Transfers

    void Read(const Access& access)
    {
        constexpr uint32_t kExtended = 5;
        const Buffer answer = access.data;
        if (access.address == 0) { // the lens, in steps from its far end
            // The first byte of an answer is left as it is. The lens can be read once per
            // question, and without one the answer is 0. Counting runs backwards: step 120 is told
            // as 1, step 1 as 120.
            answer[1] =
                static_cast<uint8_t>(std::exchange(m_lensAsked, false) ? kFarthest + 1 - LensStep() : 0);
            return;
        }
        const bool isExtended = access.address >> 24 == kExtended;
        const uint32_t space = isExtended ? uint32_t{Extended} : kBus;
        if (isExtended && !m_isExtensionOpen)
            return;
        // Extended reads keep the extension open for the next one; an ordinary read closes it.
        m_isExtensionOpen = isExtended;
        for (size_t n = 1; n < answer.size(); ++n)
            answer[n] = static_cast<uint8_t>(Get(space, (access.address >> 8 & 0xFFFF) + uint32_t(n) - 1));
    }

    void Write(const Access& access)
    {
        constexpr uint32_t kRegister = 0x0502, kExtended = 0x0506, kWord = 0x0602;
        constexpr uint32_t kOpenExtension = 0x0355;
        constexpr uint8_t kAskLens[]{0x07, 0x03, 0xF2, 0x35, 0x10, 0x00, 0x01};
        const uint32_t address = access.address & 0xFFFF;
        const Buffer data = access.data;
        // Each write closes the extension unless it is the one that opens it. An extended write
        // therefore needs a fresh opening before it, and the state from before must be kept for
        // the checks below.
        const bool wasOpen =
            std::exchange(m_isExtensionOpen, access.address == kOpenExtension && data[0] == 0xAA);
        if (access.address == 0)
            m_lensAsked = wasOpen && std::ranges::equal(data, kAskLens);
        switch (access.address >> 16) {
        case kRegister:
            Set(kBus, address, data[0]);
            // The value 3 drops the report on show and brings up the next. On an empty queue it
            // does nothing.
            if (address == Acknowledge && data[0] == 3 && !m_reports.empty()) {
                m_reports.pop_front();
                ShowReport();
            }
            break;
        case kExtended:
            if (wasOpen)
                Set(Extended, address, data[0]);
            break;
        case kWord:
            // Words come low byte first, so a command has its parameter in front: the bytes 0x40,
            // 0x61 set the zoom to 64.
            if (address == Command)
                Obey(data[1], data[0]);
            else
                Set(Words, address, data[0] | data[1] << 8);
            break;
        }
    }

    // ---- Commands

    void Obey(uint8_t code, uint8_t parameter)
    {
        // Noted before anything else, since Describe and ImageSent read it from here. Codes
        // without a case below, such as SetGain, take effect this way alone and give no report.
        Set(Commands, code, parameter);
        const uint8_t stabilised = m_state & 1;
        switch (code) {
        case PrepareStills:
        case PrepareStableStills:
            // The stabilised command follows directly on the plain one, so the difference of the
            // codes is the stabilised bit.
            return Enter(Ready + (code - PrepareStills));
        case GoLive:
        case GoLiveStable:
            return Enter(Live + (code - GoLive));
        case TakeStill:
            // Out of turn the command is dropped without a report; SendStill likewise needs a
            // still that was taken.
            if ((m_state & ~1) != Ready)
                return;
            Enter(StillTaken + stabilised);
            return Tell(0xE9);
        case SendStill:
            return (m_state & ~1) == StillTaken ? Enter(StillSent + stabilised) : void();
        case EndStill:
            return Enter(Ready + stabilised);
        case Settle:
            m_settling = !m_settling;
            return Tell(0xE5, m_settling ? 0x80 : 0);
        case MeasureExposure: {
            // Tenths of a millisecond, low byte first: 33.3 ms becomes 333, so 0x4D and then 0x01.
            // They stand in the registers before the report announces them.
            const auto tenths = static_cast<uint32_t>(std::lround(ExposureMs() * 10));
            Set(kBus, ExposureNow, tenths & 0xFF);
            Set(kBus, ExposureNow + 1, tenths >> 8);
            return Tell(0xEF);
        }
        case SetFocusMode:
            return Focus(parameter);
        case MoveFocus: {
            // Six bits of distance, and the top bit for backwards: 0x85 goes five steps back.
            // MoveLens stops at the ends, and the report comes even then.
            const int way = parameter & 0x3F;
            MoveLens(LensStep() + (parameter & 0x80 ? -way : way));
            return Tell(0xE7);
        }
        case SetMirror:
            return Tell(0xE6);
        case SetZoom:
            return Tell(0xE2);
        case SetWideRange:
            return Tell(0xF0);
        }
    }

    // ---- Lens

    int LensStep() const { return static_cast<int>(std::lround(lens.position * (kFarthest - 1))) + 1; }
    // The inverse of LensStep: steps 1 to 120 stand for positions 0 to 1, in 119 equal parts.
    void MoveLens(int step) { lens.position = (std::clamp(step, 1, kFarthest) - 1) / double(kFarthest - 1); }

    void FindSharpest()
    {
        // Without a sharpest position the lens stays where it is. Otherwise it goes to the nearest
        // whole step.
        if (lens.sharpest)
            MoveLens(static_cast<int>(std::lround(*lens.sharpest * (kFarthest - 1))) + 1);
    }

    void Focus(uint8_t mode)
    {
        constexpr uint8_t once = 1, runs = 1, isSharp = 2;
        if (mode != once)
            return;
        FindSharpest();
        for (const uint8_t state : {runs, runs, isSharp})
            Tell(0xF6, state);
    }

    // The front is the report that the registers show.
    std::deque<Report> m_reports;
    bool m_on = false, m_settling = false;
    bool m_isExtensionOpen = false; // until the next ordinary message
    bool m_lensAsked = false;
    int m_silent = 0; // reads and writes that get no answer
    // 0 is none of the states, so there is no image before the first Enter.
    uint8_t m_state = 0;
    double m_automaticMs = 20;
    mutable double m_sceneLevel = 0.5; // as the last image has it
};

std::vector<Model> Rows()
{
    return {{
        .name = "fcbma130",
        .colourIds = {540, 541},
        .width = 4192,
        .height = 3104,
        .boards = {{0x40}, {0x60}},
        .make = Make<BlockCamera>,
        .busAddress = kBus,
        .exposureMs = 20,
        .capabilities = 0,
        .pixelTypes = pixels::YCbCr422,
        // It has eleven sizes, each of which shows as much of the sensor as fits.
        .skips = step::Area,
    }};
}

const ChipGroup group(Rows);

}
}
