// The calibration of a Tb3 camera as a block of bytes and as a file, and the models' configurations.
#include "camera/ccd/timing_structure.h"
#include "camera/tb3/calibration.h"
#include "camera/tb3/level_table.h"
#include "camera/tb3/model_config.h"
#include "oslib/crc32.h"
#include "recording_driver.h"
#include "tests/settings_folder.h"

#include <gtest/gtest.h>

namespace {

using namespace calibration;
using Bytes = std::vector<uint8_t>;

// Of 25 September 2018, 14:15:30. Clocks 9 to 12 and 61 are marked, but it begins with 10.
Bytes Block(uint8_t count, const Bytes& entries)
{
    // Each pair of date digits has the lower one first: 8, 1 is year 18, 9, 0 is month 09 and 5, 2
    // is day 25. Seconds, minutes and hours follow as plain numbers.
    Bytes block{'T', 'C', '3', 2, '8', '1', '9', '0', '5', '2', 30, 15, 14};
    block.resize(41);
    // The length counts the whole block: 41 bytes of header, the entries and 4 of checksum, so 53
    // with one entry of 8 bytes. One byte holds it here, which leaves room for 210 bytes of
    // entries.
    block[16] = static_cast<uint8_t>(45 + entries.size());
    block[19] = block[21] = 10;
    block[24] = count;
    // The mark of a clock is bit clock % 8 of byte 25 + clock / 8. 0x1E in byte 26 has bits 1 to
    // 4, clocks 9 to 12; 0x20 in byte 32 has bit 5, clock 7 * 8 + 5 = 61.
    block[26] = 0x1E;
    block[32] = 0x20;
    std::ranges::copy(entries, std::back_inserter(block));
    // The checksum covers all bytes before it, so it is taken last. It is stored with its lowest
    // byte first.
    const uint32_t crc = oslib::BufferCrc32(block);
    for (int shift = 0; shift < 32; shift += 8)
        block.push_back(static_cast<uint8_t>(crc >> shift));
    return block;
}

CCalibration Example()
{
    CCalibration example(10, 12);
    example.Version = 3;
    example.LocalTime = 1547000000; // in January, when no clock is set ahead north of the equator
    // Clock 11 has values below but no mark, so a reader that mixes up the two is noticed.
    example.Calibrated[10] = example.Calibrated[12] = true;
    example.AddCalibData({0x05008036, {{10, 50}, {11, 51}, {12, 255}}});
    example.AddCalibData({0x02008035, {{10, 3}, {11, 3}, {12, 3}}});
    return example;
}

TEST(CalibrationBlock, IsRead)
{
    CCalibration read(5, 60);
    // An entry is its kind, the first and last clock, the field's id with the lowest byte first,
    // and the values. So 0x36, 0x80, 0, 5 is 0x05008036.
    ASSERT_EQ(read.ParseBlock(Block(3, {0, 10, 60, 0x36, 0x80, 0, 5, 7,       // one value for all
                                        1, 10, 12, 0x35, 0,    0, 0, 1, 2, 3, // one for each clock
                                        1, 12, 13, 0x36, 0x80, 0, 5, 8, 9})), // the first field again
              0);
    EXPECT_EQ(read.Version, 2);
    EXPECT_EQ(std::pair(read.ClockMin, read.ClockMax), std::pair(10u, 12u));
    EXPECT_EQ(read.Calibrated.count(), 3u);
    std::tm time{};
    time.tm_year = 118;
    time.tm_mon = 8;
    time.tm_mday = 25;
    // tm_year counts from 1900 and tm_mon from 0. tm_isdst stays 0, so mktime takes midnight as
    // standard time; 14:15:30 adds 51330 seconds.
    EXPECT_EQ(read.LocalTime, std::mktime(&time) + (14 * 60 + 15) * 60 + 30);

    CCalibData first;
    ASSERT_EQ(read.CopyCalibData(0x05008036, &first), 0);
    // Clocks 10 to 60 make 51 values. The third entry went into this same field: it changed clock
    // 12 from 7 to 8 and left 11 alone. That is why there is no register with index 2 below.
    EXPECT_EQ(first.Values.size(), 51u);
    EXPECT_EQ(std::pair(+first.Values[11], +first.Values[12]), std::pair(7, 8));
    uint32_t id = 0, value = 0;
    EXPECT_EQ(read.GetRegisterId(1, &id) | read.GetValue(1, 12, &value), 0);
    EXPECT_EQ(std::pair(id, value), std::pair(0x35u, 3u));
    EXPECT_EQ(read.GetValue(1, 13, &value), kFailure);
    EXPECT_EQ(read.GetRegisterId(2, &id), kFailure);
}

TEST(CalibrationBlock, ThatIsDamagedIsRefused)
{
    const auto parse = [](const Bytes& block) { return CCalibration(10, 60).ParseBlock(block); };
    const Bytes good = Block(1, {0, 10, 60, 0x36, 0, 0, 0, 7});
    ASSERT_EQ(parse(good), 0);
    // With fewer than three bytes the tag is incomplete, which counts as no calibration; from
    // three on it is a broken one.
    for (size_t size = 1; size < good.size(); ++size)
        EXPECT_EQ(parse(Bytes(good.begin(), good.begin() + size)), size < 3 ? kNotCalibrated : kFailure);
    for (size_t at = 3; at < good.size(); ++at) {
        Bytes flipped = good;
        flipped[at] ^= 0x40;
        // Bytes 16 and 17 are the length. A flip turns 53 into 117 or 16437, which is refused
        // before the checksum is compared. The other flips, even those within the checksum, end as
        // a wrong checksum.
        EXPECT_EQ(parse(flipped), at == 16 || at == 17 ? kFailure : kWrongChecksum) << at;
    }
    // Block gives these a matching checksum, so it is their contents that get them refused.
    EXPECT_EQ(parse(Block(2, {0, 10, 60, 0x36, 0, 0, 0, 7})), kFailure) << "an entry is missing";
    EXPECT_EQ(parse(Block(1, {1, 10, 11, 0x36, 0, 0, 0, 7})), kFailure) << "a value is";
    EXPECT_EQ(parse(Block(1, {2, 10, 10, 0x36, 0, 0, 0, 7})), kFailure) << "no such kind";
    EXPECT_EQ(parse(Block(1, {0, 11, 10, 0x36, 0, 0, 0, 7})), kFailure) << "backwards";
    EXPECT_EQ(CCalibration(5, 8).ParseBlock(good), kFailure) << "no clock of this camera";
}

TEST(CalibrationBlock, IsBuiltAsItIsRead)
{
    CCalibration example = Example(), read(10, 60);
    // An entry has 7 bytes before its values. The first field needs three values, 10 bytes in all,
    // and the second needs one, 8 bytes. They just fit, so one byte less is refused below.
    Bytes block(45 + 10 + 8);
    ASSERT_EQ(example.BuildBlock(block), 0);
    ASSERT_EQ(read.ParseBlock(block), 0);
    // The time may be off by an hour where clocks are set ahead. exchange then puts the expected
    // time in place, so that the next line can compare everything at once.
    EXPECT_NEAR(std::exchange(read.LocalTime, example.LocalTime), example.LocalTime, 3600);
    EXPECT_EQ(read, example);

    EXPECT_EQ(example.BuildBlock(std::span(block).subspan(1)), kFailure);
    // An entry tells its first and last clock, so a field with a gap between 10 and 12 can't be
    // written.
    example.Data[0].Values.erase(11);
    EXPECT_EQ(example.BuildBlock(block), kFailure);
}

TEST(CalibrationFile, IsSavedAndLoaded)
{
    const SettingsFolder folder;
    const CCalibration example = Example();
    ASSERT_EQ(example.SaveIni(folder.Path() / "camera.ini"), 0);
    const std::string text = folder.Read("camera.ini");
    // The ids are decimal here: 83918902 is 0x05008036. Clock 11 keeps its values in the file
    // although it isn't calibrated.
    EXPECT_NE(text.find("[clk_11]\ncalibrated = 0\nreg = 83918902, 51\nreg = 33587253, 3\n"), text.npos)
        << text;
    CCalibration loaded(20, 30);
    ASSERT_EQ(loaded.LoadIni(folder.Path() / "camera.ini"), 0);
    EXPECT_EQ(loaded, example);

    EXPECT_EQ(example.SaveIni("a.in"), kInvalidParameter);
    EXPECT_EQ(example.SaveIni(folder.Path() / "nowhere/camera.ini"), kCannotOpenFile);
    EXPECT_NE(CCalibration(10, 500).SaveIni(folder.Path() / "camera.ini"), 0);
    EXPECT_EQ(folder.Read("camera.ini"), text);
}

TEST(CalibrationFile, ThatIsDamagedChangesNothing)
{
    const SettingsFolder folder;
    CCalibration calibration = Example();
    const auto file = folder.Path() / "camera.ini";
    EXPECT_EQ(calibration.LoadIni(file), kCannotOpenFile);
    EXPECT_EQ(calibration.LoadIni(folder.Path()), kCannotOpenFile);

    const std::string start = "[header]\npclk_min=20\npclk_max=21\n[clk_20]\ncalibrated=1\n";
    const std::string whole = start + "[clk_21]\ncalibrated=1\n";
    // The bare start promises clock 21 but has no section for it. The three after it have a value
    // that doesn't fit a byte or an id that isn't a number.
    for (const std::string& damaged : {
             std::string(),
             std::string(3000, '\xFE'),
             std::string("[header]\npclk_min=9\npclk_max=9\n[clk_9]\ncalibrated=1\n"),
             std::string("[header]\npclk_min=21\npclk_max=20\n"),
             std::string("[header]\npclk_min=10\npclk_max=4000000000\n"),
             start,
             whole + "reg=54, 256\n",
             whole + "reg=54, -1\n",
             whole + "reg=5x4, 1\n",
         }) {
        folder.Write("camera.ini", damaged);
        EXPECT_EQ(calibration.LoadIni(file), kInvalidParameter) << damaged;
        EXPECT_EQ(calibration, Example());
    }
    // The doubled comma does no harm, and a reg line without a value is passed over.
    folder.Write("camera.ini", whole + "reg=54,, 255\nreg=55\n");
    ASSERT_EQ(calibration.LoadIni(file), 0);
    EXPECT_EQ(calibration.Data, (std::vector<CCalibData>{{54, {{21, 255}}}}));
}

TEST(Calibration, SpansItsCalibratedClocks)
{
    CCalibration calibration(10, 60);
    std::pair<uint32_t, uint32_t> range;
    const auto ask = [&] { return calibration.GetCalibratedRange(&range.first, &range.second); };
    EXPECT_EQ(ask(), kFailure);
    EXPECT_EQ(calibration.SetClockCalibrated(61, true), kInvalidParameter);
    calibration.SetClockCalibrated(60, true);
    EXPECT_EQ(ask(), 0);
    // With 60 alone marked, the range still begins at 10, the camera's lowest clock. With 20 and
    // 40 marked below, both ends come from the marks, whatever lies between them.
    EXPECT_EQ(range, std::pair(10u, 60u));
    calibration.Clear();
    calibration.SetClockCalibrated(20, true);
    calibration.SetClockCalibrated(40, true);
    EXPECT_EQ(ask(), 0);
    EXPECT_EQ(range, std::pair(20u, 40u));
}

TEST(LevelTable, TakesTheNearestVoltage)
{
    RecordedDevice device;
    const CVscLevelTable table(device.base.bus);
    EXPECT_EQ(Guarded([&] { table.SetByLevel(7.8f); }), kInvalidParameter);
    EXPECT_EQ(Guarded([&] { table.SetByCode(53); }), kInvalidParameter);
    table.SetByLevel(9.65f);
    // One request in the log also shows that the two refused calls sent nothing.
    ASSERT_EQ(device.log.size(), 1u);
    const auto& sent = *reinterpret_cast<const BusRegisterRequest*>(device.log[0].bytes.data());
    EXPECT_EQ((Bytes{sent.device, sent.data[0], sent.data[1]}), (Bytes{15, 0x0A, 0xF0}));
}

TEST(Tb3Models, HaveEachSensorOnFiveBoards)
{
    using camera::cfg::CreateModelConfig;
    std::set<std::string> names;
    std::set<uint16_t> sensors;
    for (uint16_t id = 0; id < 600; ++id)
        for (uint32_t board : {0x40, 0x41, 0x42, 0x60, 0x80, 0x81, 0x84, 0x86})
            if (const auto config = CreateModelConfig(id, board, id)) {
                EXPECT_TRUE(names.insert(config->ClassName()).second);
                EXPECT_EQ(ccd::CreateTimingStructure(id).m_u16SensorId, id) << "timing_models.cpp lacks it";
                sensors.insert(id);
            }
    // Eight board types are tried, and a sensor is expected on five of them. A new sensor must
    // keep to this or the count has to change.
    EXPECT_EQ(names.size(), 5 * sensors.size() - 2) << "the ICX692 is never powered by Ethernet";
    EXPECT_TRUE(names.contains("CCfg_ICX415_MONO_USB_KA"));
    EXPECT_FALSE(names.contains("CCfg_ICX692_COLOR_GIGE_KAP"));

    EXPECT_STREQ(CreateModelConfig(385, 0x41, 385)->sensorInfo.model, "VY231KC-C R3");
    EXPECT_STREQ(CreateModelConfig(384, 0x86, 0x501)->sensorInfo.model, "VY631KP PoE-M R3");
    // Sensor, board and highest clock. The limit belongs to the pair: sensor 387 reaches 50 on
    // board 0x80 but 40 on 0x40.
    const std::array<uint32_t, 3> highestClocks[]{
        {386, 0x80, 60}, {387, 0x80, 50}, {387, 0x40, 40}, {154, 0x86, 46}, {154, 0x80, 65},
    };
    for (const auto& [id, board, clock] : highestClocks)
        EXPECT_EQ(CreateModelConfig(id, board, id)->pixelClock.max, clock) << id;
    EXPECT_EQ(ToText(CreateModelConfig(156, 0x40, 156)->binningModes[2]),
              "DecInfoStruct(16, 3, 2, dec_binning, 0x00000063)");
}

}
