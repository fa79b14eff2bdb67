/*
 * Follows the column correction from the camera's memory to the requests that load it.
 * EepromFpnCorrectionAccess writes, reads, flags and erases the stored blocks, and a block must be
 * there before it can be read or flagged. FPNDataLoaderOnSemiPython makes the entries for the
 * columns in use from such a block, and FPNControlDevFeature sends entries to the camera, where a
 * RecordedDevice notes each request.
 */
#include "base/errors.h"
#include "camera/fpn_data.h"
#include "link/fpn_eeprom.h"
#include "tests/inside/camera_with_memory.h"

#include <gtest/gtest.h>

#include <cstring>
#include <numeric>

namespace {

// The bytes count up and start again at 0 after 255, so exchanged or missing bytes show up in a
// comparison.
std::vector<uint8_t> Counting(size_t size)
{
    std::vector<uint8_t> bytes(size);
    std::iota(bytes.begin(), bytes.end(), 0);
    return bytes;
}

TEST(FixedPatternBlocks, BothKindsLieSideBySide)
{
    CameraWithMemory camera;
    EepromFpnCorrectionAccess access(camera.base.driver);
    const auto large = Counting(10240), small = Counting(8192);
    ASSERT_EQ(access.WriteFpnData(large.data(), 10240), 0);
    // Written after the large block, which must still be whole when it is read below.
    ASSERT_EQ(access.WriteFpnData(small.data(), 8192), 0);

    std::vector<uint8_t> read(10240);
    uint16_t length = 0;
    EXPECT_EQ(access.ReadFpnData(read.data(), 10240, &length), 0);
    EXPECT_EQ(length, 10240);
    EXPECT_EQ(read, large);
    // The size asked for chooses the block: 8192 finds the small one, and 10239 fits neither.
    EXPECT_EQ(access.ReadFpnData(read.data(), 8192, &length), 0);
    EXPECT_EQ(length, 8192);
    EXPECT_EQ(access.ReadFpnData(read.data(), 10239, &length), kWrongRecordSize);

    EXPECT_EQ(access.EraseAllFpnBlocks(), 0);
    EXPECT_EQ(access.ReadFpnData(read.data(), 10240, &length), kNotCalibrated);
    EXPECT_EQ(access.ReadFpnData(read.data(), 8192, &length), kNotCalibrated);
}

TEST(FixedPatternBlocks, FlagsSwitchABlockOffWithoutLosingIt)
{
    CameraWithMemory camera;
    EepromFpnCorrectionAccess access(camera.base.driver);
    bool disabled = false, locked = false;
    // Without a block there is nothing that could carry the flag.
    EXPECT_EQ(access.SetFpnDisabled(true), kNotCalibrated);

    const auto data = Counting(100);
    // The flag 1 is the lock. It must survive switching the block off and on, just as the data
    // must.
    ASSERT_EQ(access.WriteFpnDataWithFlags(data.data(), 100, 1), 0);
    ASSERT_EQ(access.SetFpnDisabled(true), 0);
    ASSERT_EQ(access.GetFpnDisabled(&disabled), 0);
    EXPECT_TRUE(disabled);
    ASSERT_EQ(access.SetFpnDisabled(false), 0);

    std::vector<uint8_t> read(100);
    uint16_t length = 0;
    EXPECT_EQ(access.ReadFpnDataChecked(read.data(), 100, &length, &locked, &disabled), 0);
    EXPECT_TRUE(locked);
    EXPECT_FALSE(disabled);
    EXPECT_EQ(read, data);

    // The other kind of block stands in the same place.
    access.WriteFpnData(data.data(), 100);
    // A block written without flags has replaced the one with them, so the flag can't be read and
    // HasFpnBlock finds nothing.
    EXPECT_EQ(access.GetFpnDisabled(&disabled), kNotSupportedByCamera);
    EXPECT_FALSE(access.HasFpnBlock());
}

// Offset in sixteenths from bit 18 upwards, gain in 1/65536 below it. The gain must stay under 4
// and the offset under 1024 to fit: Word(1.5, 14) is 224 << 18 | 98304.
constexpr uint32_t Word(double gain, double offset)
{
    return uint32_t(offset * 16) << 18 | uint32_t(gain * 65536);
}

uint32_t WordOf(const DevFeatFW::FpnDataEntry& entry)
{
    uint32_t word;
    std::memcpy(&word, entry.data(), sizeof word);
    return word;
}

TEST(FixedPatternData, PythonColumnsRepeatOrBlend)
{
    constexpr uint32_t kFirstLineTable = 4224, kLineTable = 2592 * 4;
    // The 4224 bytes in front and three line tables of 10368 bytes each. The first two line tables
    // are filled below.
    std::vector<uint8_t> data(35328);
    const auto put = [&](size_t offset, uint32_t word) { std::memcpy(&data[offset], &word, sizeof word); };
    // Byte 128 is where table 1 begins, as a table of 32 columns takes 128 bytes.
    for (uint32_t column = 0; column < 32; ++column)
        put(128 + column * 4, 1000 + column);
    for (uint32_t column = 0; column < 2592; ++column) {
        put(kFirstLineTable + column * 4, Word(1.0, 8));
        put(kFirstLineTable + kLineTable + column * 4, Word(1.5, 16));
    }
    CameraWithMemory camera;
    EepromFpnCorrectionAccess(camera.base.driver).WriteFpnDataWithFlags(data.data(), 35328, 0);

    DevFeatFW::FPNDataLoaderOnSemiPython loader(camera.base.driver);
    DevFeatFW::FpnEntryList list;
    loader.SetTableIndex(1);
    // Four columns from 30 on are 30, 31, 32 and 33. The table has 32, so the last two start over
    // at 0 and 1, and the entries are 1030, 1031, 1000, 1001.
    loader.SetColumnOffset(30);
    loader.SetLineWidth(4);
    ASSERT_EQ(loader.GetEntries(list), 0);
    ASSERT_EQ(list.entries.size(), 4u);
    EXPECT_EQ(WordOf(list.entries[1]), 1031u);
    EXPECT_EQ(WordOf(list.entries[2]), 1000u);

    const double correction[]{2.5, 1.2, 2.5, 1.2};
    loader.SetPeriodicMode(false);
    loader.SetTableIndex(0);
    // Half of each table: gains 1.0 and 1.5 give 1.25, offsets 8 and 16 give 12.
    loader.SetSecondTable(1, 0.5);
    // Takes every second column, so a width of 4 gives 2 entries.
    loader.SetColumnStep2(true);
    loader.SetColumnCorrection(correction);
    loader.SetColumnCorrectionEnabled(true);
    ASSERT_EQ(loader.GetEntries(list), 0);
    ASSERT_EQ(list.entries.size(), 2u);
    EXPECT_EQ(WordOf(list.entries[0]), Word(1.5, 14)); // gain 1.25 * 1.2, offset 12 + 2.5 / 1.25
    EXPECT_FALSE(loader.IsCalibrationLocked());
}

TEST(FixedPatternData, CameraGetsItsTableBetweenBeginAndEnd)
{
    RecordedDevice device;
    DevFeatFW::FPNControlDevFeature control(device.base.driver);
    // Forgets whatever creating the control has sent, so that only the requests of Load are
    // counted.
    device.log.clear();
    EXPECT_EQ(control.Load({{{1, 2, 3, 4, 5}, {6, 7, 8, 9, 10}}, 1}), 0);
    ASSERT_EQ(device.log.size(), 4u);
    std::vector<uint8_t> commands;
    for (const RecordedRequest& request : device.log)
        commands.push_back(request.bytes[12]);
    // 2 begins, 3 carries one entry and 4 ends. Two entries therefore make four requests.
    EXPECT_EQ(commands, (std::vector<uint8_t>{2, 3, 3, 4}));
    // The third request carries the second entry, whose first byte is 6.
    EXPECT_EQ(device.log[2].bytes[16], 6);
}

}
