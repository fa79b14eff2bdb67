/*
 * Checks that sensor ids become keys of at least three digits, that a new id joins the sensor
 * table beside the known ones, and that a register word leaves high byte first, as read from a
 * logged request.
 */
#include "camera/sensor_table.h"
#include "devicedriver/requests.h"
#include "tests/inside/recording_driver.h"

#include <gtest/gtest.h>

namespace {

TEST(Sensors, HaveKeysOfThreeDigits)
{
    EXPECT_EQ(camera::SensorKey(7), "sid_007");
    // Three digits are the least and not the limit, so 2048 keeps its four.
    EXPECT_EQ(camera::SensorKey(2048), "sid_2048");
}

TEST(Sensors, MayHaveAnyId)
{
    constexpr uint16_t kFirst = 7, kNew = 5000, kBoard = 0x800;
    camera::SensorTable table;
    table.Add({kNew}, {.family = SensorFamily::SonyImx});
    EXPECT_EQ(table[kNew].family, SensorFamily::SonyImx);
    EXPECT_EQ(table[kFirst].family, SensorFamily::MT9D001);
    EXPECT_EQ(table[kBoard].family, SensorFamily::MultiIoBoard);
}

TEST(Buses, WordsGoOutHighByteFirst)
{
    RecordedDevice device;
    EXPECT_EQ(device.base.bus.WriteRegister16(0x5C, 3, 0x01, 0xEA, 0), 0);
    ASSERT_EQ(device.log.size(), 1u);
    EXPECT_EQ(device.log[0].code, uint32_t{request::BusRegister});
    const auto& sent = *reinterpret_cast<const BusRegisterRequest*>(device.log[0].bytes.data());
    EXPECT_EQ(sent.data[0], 0x01);
    EXPECT_EQ(sent.data[1], 0xEA);
}

}
