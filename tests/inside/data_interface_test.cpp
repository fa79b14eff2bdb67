/*
 * Drives the LVDS and MIPI links of a camera against a simulated FPGA and checks what they write.
 * The fixture answers register messages from a map, so a link reads back what it wrote earlier,
 * and it keeps the writes to 0x123 in order. Register 0x121 is preset by a test to decide whether
 * powering up succeeds. The word builders are tested without a device, as they just fill bits into
 * a given word.
 */
#include "base/errors.h"
#include "camera/data_interface.h"
#include "recording_driver.h"

#include <gtest/gtest.h>

#include <map>

namespace {

using namespace camera::data_interface;

// The camera's FPGA: registers behind message 0x1440.
struct Fpga : testing::Test
{
    NtStatus Answer(uint32_t code, std::span<uint8_t> buffer)
    {
        if (code != request::SendMessage && code != request::ExchangeMessage)
            return 0;
        auto& message = reinterpret_cast<CameraMessageRequest*>(buffer.data())->message;
        if (message.number != 0x1440)
            return 0;
        // The address stands at byte 6 of the message data and the value at byte 8; memcpy avoids
        // reading them unaligned.
        uint16_t address = 0;
        std::memcpy(&address, message.data + 6, sizeof address);
        // A register that was not preset is created here with the value 0.
        uint32_t& value = registers[address];
        if (code == request::SendMessage)
            std::memcpy(&value, message.data + 8, sizeof value);
        else
            std::memcpy(message.data + 8, &value, sizeof value);
        if (code == request::SendMessage && address == 0x123)
            control.push_back(value);
        return 0;
    }

    // The map and the write list stand before the device because its callback uses them, and the
    // link comes last because it needs the device.
    std::map<uint16_t, uint32_t> registers{{0x121, 0x300}};
    std::vector<uint32_t> control; // what was written to 0x123
    RecordedDevice device{[this](uint32_t code, std::span<uint8_t> buffer) { return Answer(code, buffer); }};
    CLvdsInterface link{device.base};
};

TEST_F(Fpga, LinkPowersUpOnce)
{
    registers[0x123] = 0x101;
    EXPECT_EQ(link.PowerUp(), 0);
    // Bit 0 is cleared, bits 0 and 1 are set together, then bit 1 is cleared; bit 0x100 is kept
    // throughout.
    EXPECT_EQ(control, (std::vector<uint32_t>{0x100, 0x103, 0x101}));
    const size_t requests = device.log.size();
    EXPECT_EQ(link.PowerUp(), 0);
    // The link remembers that it is up, so the second call does not even read a register.
    EXPECT_EQ(device.log.size(), requests);
    EXPECT_EQ(link.PowerDown(), 0);
    EXPECT_EQ(control.back(), 0x100u);
}

TEST_F(Fpga, LinkGivesUpAfterElevenAttempts)
{
    registers[0x121] = 0x330;
    link.SetRetryDelay(0);
    EXPECT_EQ(link.PowerUp(), kFailure);
    // One opening write and two for each attempt: 23 here, and 3 in the test above, where the
    // first attempt succeeds.
    EXPECT_EQ(control.size(), 11 * 2 + 1u);
    EXPECT_EQ(control.back(), 1u);
}

TEST_F(Fpga, LinkReportsAnErrorOfTheReceiver)
{
    registers[0x121] = 0x304;
    EXPECT_EQ(link.PowerUp(), kFailure);
}

TEST_F(Fpga, LinkIsConfiguredOnlyWhileDown)
{
    const CLvdsInterfaceConfig configuration(296, 2, false, false, DataFormat::Bits10, 0x60);
    EXPECT_EQ(link.Configure(configuration), kFailure); // its state is not known yet
    EXPECT_TRUE(control.empty());
}

TEST(LinkWords, FollowBoardAndSensor)
{
    constexpr uint32_t kOld = 0xFFFFFFFF;
    const struct
    {
        uint32_t clock;
        uint8_t board, lanes;
        bool two, four;
        DataFormat format;
        uint32_t expected;
    } cases[]{
        {296, 0x60, 2, false, false, DataFormat::Bits10, 0x00120},
        {326, 0x8B, 4, true, false, DataFormat::Bits12, 0x11230},
        {326, 0x80, 8, true, true, DataFormat::Bits8, 0x22020},
        {401, 0x8B, 8, false, false, DataFormat::Bits8, 0x02000},
        {163, 0x8A, 2, false, false, DataFormat::Bits8, 0x00010},
        {162, 0x8A, 2, false, false, DataFormat::Bits8, 0x00000},
    };
    for (const auto& row : cases) {
        uint32_t word = kOld;
        CLvdsInterfaceConfig(row.clock, row.lanes, row.two, row.four, row.format, row.board)
            .BuildControlWord(word);
        // Starting from all ones shows that the upper 14 bits are left alone and the lower 18 are
        // rewritten. The board is converted to int because a uint8_t would print as a character.
        EXPECT_EQ(word, row.expected | 0xFFFC0000) << row.clock << " MHz, board " << int{row.board};
    }

    uint32_t word = kOld;
    const CLvdsInterfaceConfig link(296, 2, false, false, DataFormat::Bits10, 0x60);
    // The assignment hands over the word itself, preset to 0xF0. Those bits survive, 0x12 lands at
    // bit 16 and 9 is added at the bottom.
    CLvdsInterfaceConfig_OnSemi_Python(link, 0x12, true, false, 16).BuildExtendedWord(word = 0xF0);
    EXPECT_EQ(word, 0x1200F9u);
    EXPECT_EQ(CLvdsInterfaceConfigAptina(125.6, 8, 4, 10).BuildControlWord(word = 0), 0);
    EXPECT_EQ(word, 0x122110u);
    EXPECT_EQ(CLvdsInterfaceConfigAptina(125.6, 2, 4, 10).BuildControlWord(word), kInvalidParameter);
}

TEST(MipiLink, KnowsTheTimingOfItsClocks)
{
    RecordedDevice device;
    CMipiInterface link(device.base);
    // An unknown clock is refused before anything is sent.
    EXPECT_EQ(link.Configure({.linkWord = 7, .clock = 200, .bitsPerPixel = 10}), kFailure);
    EXPECT_TRUE(device.log.empty());
    EXPECT_EQ(link.Configure({.linkWord = 7, .clock = 180, .bitsPerPixel = 10}), 0);

    const auto* message = reinterpret_cast<const CameraMessageRequest*>(device.log.at(0).bytes.data());
    // The length counts the two bytes of the message number and the 28 bytes of data.
    EXPECT_EQ(message->parameters[0], 30u);
    EXPECT_EQ(message->message.number, 0xA940);
    const uint8_t expected[]{0, 0, 0, 0, 7,   0, 0, 0, 180, 0, 0, 0, 10, 0,
                             4, 0, 2, 0, 123, 0, 1, 0, 1,   0, 1, 0, 16, 0};
    EXPECT_EQ(std::memcmp(message->message.data, expected, sizeof expected), 0);
}

}
