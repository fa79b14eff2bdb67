/*
 * Brings up, shuts down and configures the receivers that take in a sensor's pixels. For LVDS, a
 * configuration object edits the two control words that CLvdsInterface has read from the FPGA, and
 * CLvdsInterface writes them back. That has to happen between PowerDown and PowerUp, since
 * Configure refuses any power state but Down. For MIPI there is no power sequence: a row of a
 * fixed table goes to the camera in one message. Inside the LVDS operations, Check ends a sequence
 * at the first failing code and Guarded hands that code to the caller.
 */
#include "camera/data_interface.h"

#include "base/board_types.h"
#include "base/errors.h"
#include "link/control.h"
#include "link/driver_base.h"
#include "platform/system.h"

#include <algorithm>
#include <array>
#include <cstring>

namespace camera::data_interface {

namespace {

// Registers of the camera's FPGA.
constexpr uint16_t kStatus = 0x121;
constexpr uint16_t kControl = 0x123;
constexpr uint16_t kExtendedControl = 0x126;

// WaitForStatus takes these as masks. Resetting is waited on until it clears, the two InStep bits
// until they are set.
enum Status : uint32_t
{
    Error = 0x4,
    Resetting = 0x8,
    LinkErrors = 0x30,
    FirstStageInStep = 0x100,
    SecondStageInStep = 0x200,
};

enum Control : uint32_t
{
    Enable = 0x1,
    RequestSync = 0x2,
};

constexpr int kSyncAttempts = 11;
constexpr uint32_t kPollInterval = 10; // milliseconds

// Message 0xA240 tells the camera's processor about the receiver.
constexpr uint8_t kReceiverDown = 5;
constexpr uint8_t kReceiverUp = 6;

// Bits10 and Other share the default code.
constexpr uint32_t DepthBits(DataFormat format)
{
    switch (format) {
    case DataFormat::Bits8:
        return 0;
    case DataFormat::Bits12:
        return 0x200;
    default:
        return 0x100;
    }
}

// The limits depend on the board: 350 MHz gives 0x30 on the boards in the range below and 0x20 on
// others, 150 MHz gives 0 there and 0x10 elsewhere. The range test relies on the numeric order of
// the board types.
constexpr uint32_t ClockRange(uint32_t clock, uint8_t boardType)
{
    if (clock > 400)
        return 0;
    if (boardType >= board::kNewGigEKH && boardType <= board::kNewGigEKG)
        return clock > 325 ? 0x30 : clock > 250 ? 0x20 : clock > 162 ? 0x10 : 0;
    return clock > 250 ? 0x20 : clock > 125 ? 0x10 : 0;
}

constexpr uint16_t kMipiLaneSettings = 0xA940;

struct LaneSettings
{
    uint32_t clock; // MHz
    uint8_t bitsPerPixel;
    std::array<uint16_t, 8> values;
};

// Clock and depth together are the key, so 180 MHz has one row for 8 bits and another for 10. The
// last value of a row also decides the line unit in GetLineUnit.
constexpr LaneSettings kLaneSettings[]{
    {260, 8, {10, 4, 2, 107, 1, 1, 1, 24}}, {240, 8, {10, 4, 2, 98, 1, 1, 1, 24}},
    {220, 8, {10, 4, 2, 90, 1, 1, 1, 24}},  {200, 8, {4, 4, 2, 124, 1, 1, 1, 16}},
    {180, 8, {4, 4, 2, 111, 1, 1, 1, 16}},  {160, 8, {4, 4, 2, 97, 1, 1, 1, 16}},
    {140, 8, {4, 4, 2, 81, 1, 1, 1, 16}},   {120, 8, {4, 4, 1, 97, 2, 1, 1, 16}},
    {100, 8, {4, 4, 2, 119, 2, 1, 1, 16}},  {180, 10, {10, 4, 2, 123, 1, 1, 1, 16}},
    {160, 10, {5, 4, 2, 109, 1, 1, 1, 16}}, {140, 10, {2, 4, 2, 95, 1, 1, 1, 16}},
};

// Copied byte for byte into the camera message, so order and sizes of the fields are part of the
// protocol: 4 + 4 + 8 * 2 = 24 bytes without padding.
struct LaneSettingsRecord
{
    uint32_t linkWord;
    uint32_t clock;
    std::array<uint16_t, 8> values;
};
static_assert(sizeof(LaneSettingsRecord) == 24);

// Both values have to match exactly; no nearest clock is chosen. 200 MHz with 10 bits, for
// instance, has no row and gives null.
const LaneSettings* FindLaneSettings(const CMipiInterfaceConfigAptina& configuration)
{
    const auto row = std::ranges::find_if(kLaneSettings, [&](const LaneSettings& settings) {
        return settings.clock == configuration.clock && settings.bitsPerPixel == configuration.bitsPerPixel;
    });
    return row == std::end(kLaneSettings) ? nullptr : row;
}

}

CLvdsInterfaceConfig::CLvdsInterfaceConfig(uint32_t clockMHz, uint8_t lanes, bool twoChannels,
                                           bool fourChannels, DataFormat format, uint8_t boardType)
    : clock(clockMHz),
      lanes(lanes),
      twoChannels(twoChannels),
      fourChannels(fourChannels),
      format(format),
      boardType(boardType)
{
}

// Replaces the low 18 bits and keeps those above. 200 MHz, 8 lanes, Bits10 and two channels give
// 0x10 + 0x100 + 0x2000 + 0x10000 = 0x12110. Other lane counts than 4 and 8 leave the lane bits at
// zero, and four channels win over two.
int CLvdsInterfaceConfig::BuildControlWord(uint32_t& word) const
{
    word &= ~0x3FFFFu;
    word |= ClockRange(clock, boardType) | DepthBits(format);
    word |= lanes == 4 ? 0x1000 : lanes == 8 ? 0x2000 : 0;
    word |= fourChannels ? 0x20000 : twoChannels ? 0x10000 : 0;
    return kSuccess;
}

int CLvdsInterfaceConfig::BuildExtendedWord(uint32_t& word) const
{
    word = 0;
    return kSuccess;
}

CLvdsInterfaceConfig_OnSemi_Python::CLvdsInterfaceConfig_OnSemi_Python(const CLvdsInterfaceConfig& link,
                                                                       uint16_t extension, bool firstOption,
                                                                       bool secondOption, uint32_t wordWidth)
    : CLvdsInterfaceConfig(link),
      extension(extension),
      firstOption(firstOption),
      secondOption(secondOption),
      wordWidth(wordWidth)
{
}

int CLvdsInterfaceConfig_OnSemi_Python::BuildControlWord(uint32_t& word) const
{
    // Has to come first, as it clears the lane bits along with the rest. They are then coded anew,
    // because here 4 lanes are 0x2000 and not 0x1000.
    CLvdsInterfaceConfig::BuildControlWord(word);
    word &= ~0x3000u;
    word |= lanes == 2 ? 0x1000 : lanes == 4 ? 0x2000 : lanes == 8 ? 0x3000 : 0;
    return kSuccess;
}

int CLvdsInterfaceConfig_OnSemi_Python::BuildExtendedWord(uint32_t& word) const
{
    // Keeps bits 4 to 15 alone; the upper half makes room for the extension. With just the first
    // option, a width of 16 and extension 0x12, the new bits are 0x00120009.
    word &= 0xFFF0;
    word |= firstOption ? 1 : 0;
    // The second option counts only together with the first.
    word |= firstOption && secondOption ? 2 : 0;
    word |= wordWidth == 8 ? 4 : wordWidth == 16 ? 8 : 0;
    word |= static_cast<uint32_t>(extension) << 16;
    return kSuccess;
}

CLvdsInterfaceConfigAptina::CLvdsInterfaceConfigAptina(double clockMHz, uint8_t lanes, uint8_t channels,
                                                       uint8_t bitsPerPixel)
    : clock(clockMHz), lanes(lanes), channels(channels), bitsPerPixel(bitsPerPixel)
{
}

// On a refusal the word has already lost its low 21 bits, so the caller must not use it; Configure
// stops before it writes. 12 bits, 8 lanes, 2 channels and 200 MHz give 0x2200 + 0x10 + 0x100000 +
// 0x10000 = 0x112210.
int CLvdsInterfaceConfigAptina::BuildControlWord(uint32_t& word) const
{
    word &= ~0x1FFFFFu;
    const bool depthKnown = bitsPerPixel == 8 || bitsPerPixel == 10 || bitsPerPixel == 12;
    const bool lanesKnown = lanes == 4 || lanes == 8;
    const bool channelsKnown = channels == 1 || channels == 2 || channels == 4;
    if (!depthKnown || !lanesKnown || !channelsKnown)
        return kInvalidParameter;
    word |= 0x2000 | (bitsPerPixel - 8) / 2 * 0x100;
    word |= clock < 125.5 ? 0 : clock < 250.5 ? 0x10 : 0x20;
    word |= lanes == 8 ? 0x100000 : 0;
    word |= channels / 2 * 0x10000;
    return kSuccess;
}

int CLvdsInterfaceConfigAptina::BuildExtendedWord(uint32_t& word) const
{
    word = 0;
    return kSuccess;
}

uint32_t CLvdsInterface::ReadFpga(uint16_t address)
{
    uint32_t value = 0;
    Check(m_device.messages.ReadFpgaRegister(address, &value));
    return value;
}

// Bits in neither mask keep their value; a bit in both ends up set.
void CLvdsInterface::ChangeControl(uint32_t clear, uint32_t set)
{
    const uint32_t control = ReadFpga(kControl);
    Check(m_device.messages.WriteFpgaRegister(kControl, (control & ~clear) | set));
}

// Polls for as long as the masked bits equal busy. A timeout of 300 allows 30 reads, and a change
// seen only on the last one counts as too late. The error bit turns even a timely change into a
// failure.
void CLvdsInterface::WaitForStatus(uint32_t mask, uint32_t busy, uint32_t timeoutMs)
{
    for (uint32_t elapsed = kPollInterval; elapsed <= timeoutMs; elapsed += kPollInterval) {
        const uint32_t status = ReadFpga(kStatus);
        if ((status & mask) != busy)
            return Check(elapsed < timeoutMs && !(status & Status::Error) ? kSuccess : kFailure);
        platform::SleepMs(kPollInterval);
    }
    Check(kFailure);
}

// Resets the receiver and brings it into step with the sensor; answers its status.
uint32_t CLvdsInterface::Synchronise()
{
    // Taking Enable away starts the reset, which has to be over before the receiver is enabled
    // again.
    ChangeControl(Control::Enable, 0);
    WaitForStatus(Status::Resetting, Status::Resetting, 1000);
    ChangeControl(0, Control::Enable | Control::RequestSync);
    WaitForStatus(Status::FirstStageInStep, 0, 2000);
    // The link errors are judged by a status read after this delay, not by the one that ended the
    // wait.
    platform::SleepMs(m_retryDelay);
    return ReadFpga(kStatus);
}

int CLvdsInterface::PowerUp()
{
    if (m_power == Power::Up)
        return kSuccess;
    return Guarded([this] {
        // Starts out as faulty so that the loop runs at least once.
        uint32_t status = Status::LinkErrors;
        for (int attempt = 0; attempt < kSyncAttempts && (status & Status::LinkErrors); ++attempt)
            status = Synchronise();
        // The request is withdrawn after failed attempts too, before the result is checked.
        ChangeControl(Control::RequestSync, 0);
        Check(status & Status::LinkErrors ? kFailure : kSuccess);
        WaitForStatus(Status::SecondStageInStep, 0, 300);
        Check(m_device.bus.SendMessageA240(0, &kReceiverUp));
        // Set last, so that after a failure the next call goes through the whole sequence again.
        m_power = Power::Up;
    });
}

int CLvdsInterface::PowerDown()
{
    // Unknown is not Down, so the first call does the work even if the receiver is already off.
    if (m_power == Power::Down)
        return kSuccess;
    return Guarded([this] {
        // The processor hears of it before the receiver stops, the reverse of PowerUp.
        Check(m_device.bus.SendMessageA240(0, &kReceiverDown));
        ChangeControl(Control::Enable, 0);
        WaitForStatus(Status::Resetting, Status::Resetting, 1000);
        m_power = Power::Down;
    });
}

int CLvdsInterface::Configure(const iLvdsInterfaceConfig& configuration)
{
    return Guarded([&] {
        uint32_t control = ReadFpga(kControl);
        uint32_t extended = ReadFpga(kExtendedControl);
        Check(configuration.BuildControlWord(control));
        Check(configuration.BuildExtendedWord(extended));
        // Checked before the first write, so a refused configuration leaves both registers as they
        // were.
        Check(m_power == Power::Down ? kSuccess : kFailure);
        Check(m_device.messages.WriteFpgaRegister(kControl, control));
        Check(m_device.messages.WriteFpgaRegister(kExtendedControl, extended));
        // The driver has to set up its side of the link anew.
        CapEng::CaptureControl* const capture = m_device.link.Control();
        Check(capture && capture->IsOpen() ? kSuccess : kFailure);
        capture->ForceConfigPush();
    });
}

// 260 MHz with 8 bits ends in 24 and gives 12 pixels; 200 MHz with 8 bits ends in 16 and gives 1,
// as does a pair that the table lacks.
uint32_t CMipiInterfaceConfigAptina::GetLineUnit() const
{
    constexpr uint16_t kFillsLines = 24;
    const LaneSettings* const settings = FindLaneSettings(*this);
    return settings && settings->values.back() == kFillsLines ? 12 : 1;
}

int CMipiInterface::Configure(const CMipiInterfaceConfigAptina& configuration)
{
    const LaneSettings* const settings = FindLaneSettings(configuration);
    if (!settings)
        return kFailure;

    const LaneSettingsRecord record{configuration.linkWord, settings->clock, settings->values};
    CameraMessage message{.number = kMipiLaneSettings, .data = {}};
    // The record follows four bytes that stay zero.
    std::memcpy(message.data + 4, &record, sizeof record);
    return m_device.driver.SendMessage(&message, 30);
}
}
