/*
 * Writes to and reads back what a simulated camera stores, and asks it who it is and how it is
 * doing, through the library's C interface. A camera is plugged into the simulated world and
 * opened before each test, so the tests share nothing but the fixture's handle. Those on memory
 * write a counting pattern, read it back, in two tests through another call than the one that
 * wrote it, and then go one byte past the limit to see the refusal. The others compare answers
 * with what was plugged in or expect an error code.
 */
#include "tests/api/camera_fixture.h"

#include <array>
#include <numeric>
#include <vector>

namespace {

class Access : public CameraTest
{
protected:
    // CameraTellsWhoItIs expects this serial and this board type back, so they change together
    // with it.
    void SetUp() override { Open(world.Plug({.sensorId = 550, .boardType = 0x60, .serial = "4100000001"})); }
};

// Neighbouring bytes differ, so data shifted by a byte would not compare equal. Counting(70) gives
// 70 to 85.
std::array<uint8_t, 16> Counting(uint8_t first)
{
    std::array<uint8_t, 16> bytes;
    std::iota(bytes.begin(), bytes.end(), first);
    return bytes;
}

TEST_F(Access, UserBytesComeBackAndEndAt64)
{
    auto written = Counting(5);
    ASSERT_EQ(vy_WriteEEPROM(handle, 48, written.data(), 16), 0);
    std::array<uint8_t, 16> read{};
    ASSERT_EQ(vy_ReadEEPROM(handle, 48, read.data(), 16), 0);
    EXPECT_EQ(read, written);
    // 48 + 16 ends exactly at 64 and was accepted; 49 + 16 = 65 is one byte too far.
    EXPECT_EQ(vy_ReadEEPROM(handle, 49, read.data(), 16), VY_ERROR_PARAMETER);
}

TEST_F(Access, WholeEepromNeedsTheKey)
{
    auto written = Counting(70);
    VY_PERSISTENT_MEMORY record{.offset = 496, .size = 16, .key = VY_EEPROM_KEY, .data = written.data()};
    ASSERT_EQ(vy_PersistentMemory(handle, VY_PERSISTENT_MEMORY_WRITE_EEPROM, &record, sizeof record), 0);
    std::array<uint8_t, 16> read{};
    // Reads with the other call what the record has written, so both must mean the same place.
    ASSERT_EQ(vy_ReadEEPROMEx(handle, 2, 496, read.data(), 16, VY_EEPROM_KEY), 0);
    EXPECT_EQ(read, written);

    EXPECT_EQ(vy_ReadEEPROMEx(handle, 2, 496, read.data(), 16, VY_EEPROM_KEY + 1), VY_ERROR_PARAMETER);
    // 496 + 16 = 512 was accepted; 497 + 16 = 513 is refused although the key is right.
    record.offset = 497;
    EXPECT_EQ(vy_PersistentMemory(handle, VY_PERSISTENT_MEMORY_WRITE_EEPROM, &record, sizeof record),
              VY_ERROR_PARAMETER);
}

TEST_F(Access, PersistentMemoryIsReadAndWrittenWhole)
{
    uint32_t size = 0;
    ASSERT_EQ(vy_PersistentMemory(handle, VY_PERSISTENT_MEMORY_SIZE, &size, sizeof size), 0);
    // Both buffers get the size that the camera has told, since the memory is transferred in one
    // piece.
    std::vector<uint8_t> written(size), read(size);
    std::iota(written.begin(), written.end(), 7);
    VY_PERSISTENT_MEMORY record{.offset = 0, .size = size, .key = 0, .data = written.data()};
    ASSERT_EQ(vy_PersistentMemory(handle, VY_PERSISTENT_MEMORY_WRITE, &record, sizeof record), 0);
    VY_MEMORY same{.kind = 2, .offset = 0, .data = read.data(), .size = size};
    ASSERT_EQ(vy_Memory(handle, VY_MEMORY_READ, &same, sizeof same), 0);
    EXPECT_TRUE(read == written);
    // The size still is that of the whole memory, so from offset 1 it would end one byte behind
    // it.
    record.offset = 1;
    EXPECT_EQ(vy_PersistentMemory(handle, VY_PERSISTENT_MEMORY_WRITE, &record, sizeof record),
              VY_ERROR_PARAMETER);
}

TEST_F(Access, LogicRegistersAreReadFreelyAndWrittenByPermission)
{
    uint32_t value = 0;
    EXPECT_EQ(vy_ReadFPGARegister(handle, 9, 0x121, &value, sizeof value), 0);
    EXPECT_EQ(value, 0x300u);
    EXPECT_EQ(vy_ReadFPGARegister(handle, 9, 0x800, &value, sizeof value), VY_ERROR_PARAMETER);
    // The same register could be read just before, so it is the writing that is refused here.
    // Which code comes is left open.
    EXPECT_NE(vy_WriteFPGARegister(handle, 9, 0x121, &value, nullptr, sizeof value), 0);
}

TEST_F(Access, ChipsOnTheBusKeepWhatIsWritten)
{
    // The bus address has seven bits and stands above the direction bit: 0x31 becomes 0x62.
    constexpr int32_t kChip = 0x31 << 1;
    uint8_t written[]{1, 2, 3}, read[3]{};
    ASSERT_EQ(vy_WriteI2C(handle, kChip, 0x10, written, 3), 0);
    ASSERT_EQ(vy_ReadI2C(handle, kChip, 0x10, read, 3), 0);
    EXPECT_EQ(std::memcmp(read, written, 3), 0);
    EXPECT_EQ(vy_ReadI2C(handle, kChip, 0x10, read, 0), VY_ERROR_PARAMETER);
}

TEST_F(Access, CameraTellsWhoItIs)
{
    VY_BOARD_INFO board{};
    ASSERT_EQ(vy_GetBoardInfo(handle, &board), 0);
    EXPECT_STREQ(board.serial, "4100000001");
    EXPECT_EQ(vy_GetBoardType(handle), 0x60);
    int32_t id = 0;
    ASSERT_EQ(vy_GetDeviceID(handle, &id), 0);
    EXPECT_EQ(id, 1);
    // Starts as 1, so that a call which leaves it alone can't pass for the answer 0.
    uint8_t ccd = 1;
    ASSERT_EQ(vy_IsCCDSensor(handle, &ccd), 0);
    EXPECT_EQ(ccd, 0);
}

TEST_F(Access, StatusAnswersQuestionsAndRefusesUnknownNumbers)
{
    EXPECT_EQ(vy_BoardStatus(handle, VY_STATUS_IMAGES, VY_GET_STATUS), 0);
    EXPECT_EQ(vy_BoardStatus(handle, VY_STATUS_SEQUENCE, VY_GET_STATUS), 0);
    EXPECT_EQ(vy_BoardStatus(handle, 9, VY_GET_STATUS), VY_ERROR_PARAMETER);
    EXPECT_EQ(vy_BoardStatus(handle, 9, 1), VY_ERROR_PARAMETER);
    EXPECT_EQ(vy_BoardStatus(handle, VY_STATUS_TIMEOUT, 39), VY_ERROR_PARAMETER);
    EXPECT_EQ(vy_BoardStatus(handle, VY_STATUS_TIMEOUT, 40), 0);
    // The value itself comes back as the result, 40 here, where the calls above return 0 or an
    // error code.
    EXPECT_EQ(vy_BoardStatus(handle, VY_STATUS_TIMEOUT, VY_GET_STATUS), 40);
}

}
