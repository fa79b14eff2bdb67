/*
 * Drives the register map, single registers and the multi-I/O board down to the requests they
 * send. In the Chips fixture, Answer plays the hardware: it decodes bus and list requests, keeps
 * values in memory, counts transfers and fails them when told. Tests set memory or fail first,
 * call the classes, and then look at memory, return codes and the transfer count. The last test
 * uses a device of its own, since it is about the bytes of messages.
 */
#include "base/errors.h"
#include "camera/multi_io_board.h"
#include "camera/register_map.h"
#include "platform/system.h"
#include "recording_driver.h"

#include <gtest/gtest.h>

#include <map>

namespace {

// Chips on the camera's buses: memory behind bus registers and register lists.
struct Chips : testing::Test
{
    NtStatus Answer(uint32_t code, std::span<uint8_t> buffer)
    {
        if (code == request::BusRegister) {
            auto& request = *reinterpret_cast<BusRegisterRequest*>(buffer.data());
            auto& stored = memory[{request.device, request.address}];
            ++transfers;
            // Not counted down here, unlike below: while fail is set, bus transfers fail however
            // often they are tried.
            if (fail)
                return 0xC00000E9;
            if (request.operation == 1)
                std::memcpy(&stored, request.data, request.length);
            else
                std::memcpy(request.data, &stored, request.length);
        }
        if (code == request::RegisterList) {
            auto& list = *reinterpret_cast<RegisterListRequest*>(buffer.data());
            ++transfers;
            // Uses up one failure a transfer: with 2, two requests fail and the third arrives.
            if (fail > 0 && fail--)
                return 0xC00000E9;
            uint32_t& stored = memory[{0, list.entries[0].address}];
            if (list.direction == 1)
                stored = list.entries[0].value;
            else
                list.entries[0].value = stored;
        }
        return 0;
    }

    std::map<std::pair<int, int>, uint32_t> memory; // by device and address
    int transfers = 0;
    int fail = 0;
    // Comes after memory and the counters, so it is destroyed first and requests from its
    // destructor still find them.
    RecordedDevice device{[this](uint32_t code, std::span<uint8_t> buffer) { return Answer(code, buffer); }};
    platform::TimeLapse lapse;
};

// Section numbers are the identifiers and Nr is the address on the chip: section 0x00A is register
// 10 at address 0x15. Section 0x011 is 17, just past the 17 registers counted from 0.
constexpr const char* kMap = R"([Map]
Name=Test
NumberOfRegisters=17
RegisterWidth=28
[Register_0x00A]
Name=TEN
Nr=0x15
Default=0x0FFFFFFF
[Register_0x00b]
Name=ELEVEN
Nr=22
[register_0x011]
Nr=1
)";

// Turns a thrown register error into its code, so that it can be compared; ~0 means that nothing
// was thrown.
uint32_t CodeOf(auto access)
{
    try {
        access();
        return ~0u;
    } catch (const Register::Error& error) {
        return error.code;
    }
}

TEST_F(Chips, RegistersAreReachedByIdentifier)
{
    CRegisterMapTCV2 map;
    EXPECT_EQ(map.LoadFromText("[Map]\nNumberOfRegisters=3\nRegisterWidth=8\n"), kFailure) << "no name";
    EXPECT_EQ(CodeOf([&] { map.ReadRegister(0); }), Register::NotThere);
    ASSERT_EQ(map.LoadFromText(kMap), 0);
    ASSERT_EQ(map.AttachDevice(&device.base.spi), 0);

    memory[{0, 0x15}] = 0x1234;
    EXPECT_EQ(map.ReadRegister(10), 0x1234u);
    EXPECT_EQ(map.ReadRegister(10 | CRegisterMap::Offset), 0x1228u);
    // The top byte is the last bit and the next one the first: 0x0F and 0x08 cut 0x12 out of
    // 0x1234.
    EXPECT_EQ(map.ReadRegister(0x0F08800A), 0x12u) << "bits 8 to 15";
    EXPECT_EQ(transfers, 1);

    // The Gray code of 2 is 2 ^ (2 >> 1) = 3, which is what the chip gets; reading turns it back.
    map.WriteRegister(11 | CRegisterMap::GrayCode, 2);
    EXPECT_EQ((memory[{0, 22}]), 3u);
    EXPECT_EQ(map.ReadRegister(11 | CRegisterMap::GrayCode), 2u);
    map.WriteRegister(11 | CRegisterMap::ReadOnly, 9);
    // Bit 1 of a field that begins at bit 8 is bit 9: 3 | 0x200 = 0x203. The 9 written before it
    // as ReadOnly did not arrive.
    map.WriteBit(0x0F08800B, 1, 1);
    EXPECT_EQ((memory[{0, 22}]), 0x203u);

    EXPECT_EQ(CodeOf([&] { map.ReadRegister(9); }), Register::NotThere) << "has no section";
    EXPECT_EQ(CodeOf([&] { map.ReadRegister(17); }), Register::NotThere) << "past the end";
    EXPECT_EQ(CodeOf([&] { map.ReadRegister(0xF0000001); }), Register::Ignored);
    EXPECT_EQ(map.TryWriteRegister(0xF0000001, 1), 0);
    EXPECT_EQ(map.TryWriteRegister(0x0F08800B, 256), kInvalidParameter);
    EXPECT_EQ(CodeOf([&] { map.ReadBits(10, 3, 2); }), Register::BadValue);
}

TEST_F(Chips, SpiTransfersAreTriedThreeTimes)
{
    CRegisterMapTCV2 map;
    map.LoadFromText(kMap);
    map.AttachDevice(&device.base.spi);
    fail = 2;
    EXPECT_EQ(map.TryWriteRegister(10, 5), 0);
    fail = 3;
    EXPECT_EQ(map.TryWriteRegister(10, 6), kIoFailed);
    EXPECT_EQ(map.TryWriteRegister(10, 6), 0) << "it had not arrived";
    EXPECT_EQ(transfers, 3 + 3 + 1);

    transfers = 0;
    EXPECT_EQ(map.WaitForBitsClear(10, 2, 0), kFailure);
    EXPECT_EQ(map.WaitForValue(10, 7, 4), kFailure);
    EXPECT_EQ(map.WaitForBitsSet(10, 6, 4), 0);
    // Waiting reads the chip anew. Register 10 holds 6: a limit of 0 still reads once, the value 7
    // is awaited in four reads, and the bits of 6 are there at the first.
    EXPECT_EQ(transfers, 1 + 4 + 1);
}

TEST_F(Chips, DeferredWritesWaitForTheNext)
{
    Register::SpiBus bus(device.base.spi);
    Register::CRegister chip({.flags = 0, .number = 3, .width = 8, .standard = 0, .maximum = 255}, "R");
    chip.Write(bus, 1, Register::Defer);
    EXPECT_EQ((memory[{0, 3}]), 1u) << "the first write always goes out";
    chip.Write(bus, 2, Register::Defer);
    EXPECT_EQ((memory[{0, 3}]), 1u);
    EXPECT_EQ(CodeOf([&] { chip.Read(bus); }), Register::WritePending);
    // Puts the value 1 into bits 2 to 2, on top of the deferred 2, so 2 | 4 = 6 arrives.
    chip.WriteBits(bus, 1, 2, 2);
    EXPECT_EQ((memory[{0, 3}]), 6u);
}

TEST_F(Chips, MultiIoBoardSetsLevelsAndOutputs)
{
    constexpr int kLevels = 0x2F, kOutputs = 0x27;
    miob::CMultiIoBoard board(2048, device.base);
    const auto command = [&](uint32_t code, uint32_t& value, uint32_t size = 4) {
        return MultiIoBoardIoCommand(&board, code, &value, size);
    };
    uint32_t value = 1;
    EXPECT_EQ(command(VY_IO_SET_OUTPUT, value), kFailure) << "not prepared yet";
    ASSERT_EQ(board.PrepareDevice(), 0);
    ASSERT_EQ(board.InitSensor(0), 0);
    EXPECT_EQ((memory[{kOutputs, 3}]), 0xFFFFu);

    EXPECT_EQ(command(VY_IO_BOARD_CHANNELS, value, 8), kInvalidParameter);
    EXPECT_EQ(command(VY_IO_BOARD_CHANNELS, value), 0);
    EXPECT_EQ(value, 4u);

    memory[{kOutputs, 2}] = 0x8400;
    EXPECT_EQ(command(VY_IO_GET_OUTPUT + 0x10, value), 0);
    EXPECT_EQ(value, 1u) << "channel 1 is bit 10";
    EXPECT_EQ(command(VY_IO_SET_OUTPUT, value), 0);
    // Channel 0 is bit 11: 0x8400 | 0x800 = 0x8C00, and the other bits of the register are kept.
    EXPECT_EQ((memory[{kOutputs, 2}]), 0x8C00u);
    value = 2;
    EXPECT_EQ(command(VY_IO_SET_OUTPUT, value), kInvalidParameter);
    value = 200;
    EXPECT_EQ(command(VY_IO_SET_LEVEL + 0x30, value), 0);
    EXPECT_EQ((memory[{kLevels, 3}]), 200u);
    EXPECT_EQ(command(0x426, value), kInvalidParameter);
    EXPECT_EQ(command(0x460, value), kInvalidParameter);
    fail = 1;
    EXPECT_EQ(command(VY_IO_SET_LEVEL, value), kIoFailed);

    value = 7;
    EXPECT_EQ(MultiIoBoardIoCommand(nullptr, VY_IO_BOARD_CAPS, &value, 4), kFailure);
    EXPECT_EQ(value, 0u);
}

TEST(MultiIoBoard, SendsItsNumbersHighestByteFirst)
{
    RecordedDevice device([](uint32_t code, std::span<uint8_t> buffer) {
        if (code == request::ExchangeMessage) {
            const uint8_t answer[]{0, 0, 1, 2};
            // The number follows 12 bytes of header and 6 of message: 1 * 256 + 2 = 0x102.
            std::copy_n(answer, 4, buffer.begin() + 12 + 6);
        }
        return 0;
    });
    miob::CMultiIoBoard board(2048, device.base);
    uint32_t value = 0;
    EXPECT_EQ(MultiIoBoardIoCommand(&board, 0x609, &value, 4), 0);
    EXPECT_EQ(value, 0x102u);
    value = 0x10000;
    device.log.clear();
    EXPECT_EQ(MultiIoBoardIoCommand(&board, 0x60A, &value, 4), kInvalidParameter);
    // Refused before anything is sent, as it does not fit into 16 bits.
    EXPECT_TRUE(device.log.empty());
    value = 0x1234;
    EXPECT_EQ(MultiIoBoardIoCommand(&board, 0x60A, &value, 4), 0);
    const std::vector<uint8_t>& sent = device.log.at(0).bytes;
    EXPECT_EQ(std::vector<uint8_t>(sent.begin(), sent.begin() + 22),
              (std::vector<uint8_t>{10, 0,    0,    0, 0, 0, 0, 0, 0, 0,    0,
                                    0,  0x40, 0x17, 8, 0, 0, 4, 0, 0, 0x12, 0x34}));
}

}
