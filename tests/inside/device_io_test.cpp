// What reaches a camera's driver when its messages, buses, pins and memories are used.
#include "tests/inside/camera_with_memory.h"
#include "tests/inside/recording_driver.h"

#include "base/errors.h"
#include "camera/parameter_record.h"
#include "device/digital_io.h"
#include "device/functions/eeprom.h"
#include "device/functions/functions.h"
#include "oslib/crc32.h"

#include <gtest/gtest.h>

#include <map>

namespace {

using Bytes = std::vector<uint8_t>;

// The bytes of a message after its length and two words, as far as they were meant.
Bytes MessageOf(const RecordedRequest& request)
{
    // The length takes four bytes and the two words eight, so the message starts at byte 12. The
    // recorded buffer may be longer than the message, which is why the end comes from the length.
    uint32_t length = 0;
    std::memcpy(&length, request.bytes.data(), sizeof length);
    return {request.bytes.begin() + 12, request.bytes.begin() + 12 + length};
}

// One call and the exact message it must produce; the name identifies the row when a check fails.
struct MessageCase
{
    const char* name;
    std::function<int(RecordedDevice&)> call;
    Bytes message;
};

// A message starts with its number, low byte first, so 0x40, 0xA2 is message 0xA240. Larger values
// follow the same order: in the last row 1000 is 0xE8, 3, 0, 0 and the default of 20000000 ticks
// is 0, 0x2D, 0x31, 1.
const MessageCase kMessages[]{
    {"ControlBits",
     [](auto& d) { return d.base.messages.SetControlBits(Supplies::On, 7, 0x1234); },
     {0x40, 7, 1, 7, 0x34, 0x12}},
    {"Switch", [](auto& d) { return d.base.messages.SetSwitch(1); }, {0x40, 6, 1}},
    {"FpgaRegister",
     [](auto& d) { return d.base.messages.WriteFpgaRegister(0x123, 0x121); },
     {0x40, 0x14, 0, 0, 0, 0, 1, 0, 0x23, 1, 0x21, 1, 0, 0}},
    {"BoardClock",
     [](auto& d) { return d.base.bus.SendMessageA240(60, nullptr); },
     {0x40, 0xA2, 0, 0, 60, 0}},
    {"GpioState", [](auto& d) { return CDigitalIO(d.base).SetGpioState(8, 3, 1); }, {0x40, 0x0F, 8, 3, 1, 0}},
    {"LedToggle", [](auto& d) { return CDigitalIO(d.base).SetLedState(2); }, {0x40, 0x0F, 16, 0x80, 0, 1}},
    {"LedPattern", [](auto& d) { return CDigitalIO(d.base).SetLedStateExt(4); }, {0x40, 0x0F, 5, 2, 2, 0}},
    {"GpioMode", [](auto& d) { return CDigitalIO(d.base).SetGpioMode(1, 32); }, {0x40, 0x36, 0, 0, 0, 0, 2}},
    {"GpioWord",
     [](auto& d) { return CDigitalIO(d.base).SetGpioConfigWord(2, 5); },
     {0x40, 0x3B, 0, 0, 0, 0, 5, 0, 0, 2}},
    {"PwmTicks",
     [](auto& d) { return CDigitalIO(d.base).SetPwmTicks(1000, CDigitalIO::kDefaultTicks); },
     {0x40, 0x34, 0, 0, 0, 0, 0xE8, 3, 0, 0, 0, 0x2D, 0x31, 1, 0, 0, 0, 0, 0, 0, 0, 0}},
};

TEST(Messages, GoOutAsTheCameraExpectsThem)
{
    for (const MessageCase& item : kMessages) {
        SCOPED_TRACE(item.name);
        // A new device for each row, so that its log holds this one message.
        RecordedDevice device;
        EXPECT_EQ(item.call(device), kSuccess);
        ASSERT_EQ(device.log.size(), 1u);
        EXPECT_EQ(device.log[0].code, request::SendMessage);
        EXPECT_EQ(MessageOf(device.log[0]), item.message);
    }
}

TEST(CameraPower, SendsOnlyWhatChanges)
{
    struct Step
    {
        uint32_t mode;
        Bytes message; // empty: none
        uint32_t kept;
    };
    // The steps build on each other, as the device keeps its mode. A call sends at most one
    // message, so a change that needs two stays incomplete: going from 3 to 0 clears bit 0 but
    // keeps 2. Asking for 4 then gives 6, and asking for 4 once more clears bit 1 through the
    // switch message. Mode 12 sends nothing and leaves 4.
    const Step steps[]{
        {0, {}, 0},
        {2, {0x40, 6, 1}, 2},
        {3, {0x40, 7, 0, 1, 9, 0}, 3},
        {0, {0x40, 7, 1, 7, 9, 0}, 2},
        {4, {0x40, 7, 0, 6, 9, 0}, 6},
        {6, {}, 6},
        {4, {0x40, 6, 0}, 4},
        {12, {}, 4},
    };
    RecordedDevice device;
    for (const Step& step : steps) {
        SCOPED_TRACE(step.mode);
        // The device stays the same but the log starts afresh, so its size counts the messages of
        // this step.
        device.log.clear();
        EXPECT_EQ(device.base.SetDeviceCfgMode(step.mode, 9), kSuccess);
        EXPECT_EQ(device.log.size(), step.message.empty() ? 0u : 1u);
        if (!device.log.empty())
            EXPECT_EQ(MessageOf(device.log[0]), step.message);
        EXPECT_EQ(device.base.GetDeviceCfgMode(), step.kept);
    }
}

TEST(Buses, FlagsComeWithTheAddress)
{
    RecordedDevice device;
    const Bytes data{0x12, 0x34};
    EXPECT_EQ(device.base.driver.WriteI2C(15, 0x30000102, 2, data.data(), 1, 157), kSuccess);
    // The low 16 bits of 0x30000102 go out as the address 2, 1; the bits above them do not appear
    // there. The device number 15, the length 2 and the data follow.
    EXPECT_EQ(Bytes(device.log[0].bytes.begin(), device.log[0].bytes.begin() + 8),
              (Bytes{1, 7, 2, 1, 15, 2, 0x12, 0x34}));
}

TEST(Buses, RefuseWhatDoesNotFit)
{
    RecordedDevice device;
    CDriver& driver = device.base.driver;
    // Larger than the lengths asked for below, so it is the driver's own limits that refuse 65
    // bytes to read and 63 to write.
    uint8_t bytes[128]{};
    uint32_t words[64]{};
    RegisterListRequest list{0, 0, {}};
    EXPECT_EQ(driver.ReadI2C(1, 0, 65, bytes, 0), kInvalidParameter);
    EXPECT_EQ(driver.WriteI2C(1, 0, 63, bytes, 0, 0), kInvalidParameter);
    EXPECT_EQ(driver.SendRegisterList(&list), kInvalidParameter);
    EXPECT_EQ(driver.WriteRegisterBlock(1001, 1, 0, words, nullptr, 115), kInvalidParameter);
    EXPECT_EQ(driver.ReadRegisterBlock(1001, 7, 0, words, 3), kInvalidParameter);
    // The refusals happen before a request is made.
    EXPECT_TRUE(device.log.empty());
}

TEST(Driver, WithoutOneEveryRequestIsRefused)
{
    CDriver driver;
    CameraMessage message{};
    uint32_t word = 5;
    EXPECT_EQ(driver.DeviceIoRequest(request::InUse, &word, sizeof word), kNoDriver);
    EXPECT_EQ(driver.ExchangeMessage(&message, 1, 1, 1), kNoDriver);
    EXPECT_EQ(driver.DeviceRead(1, 0, &word, sizeof word), kFailure);
    EXPECT_EQ(driver.QueryDriverValue(1, &word), kNoCamera);
    // A failed query leaves the caller's value as it was.
    EXPECT_EQ(word, 5u);
    uint32_t deviceId = 300;
    EXPECT_EQ(driver.OpenDevice(deviceId), 130);
}

TEST(DigitalIo, AnInvertedTriggerInputIsTurned)
{
    // The callback holds this by reference, so each pass of the loop can change what the camera
    // answers.
    uint32_t answer = 0;
    RecordedDevice device([&](uint32_t code, std::span<uint8_t> buffer) {
        if (code == request::ExchangeMessage)
            std::memcpy(&buffer[12 + 4], &answer, sizeof answer);
        return 0;
    });
    CDigitalIO io(device.base);
    // Bit 1 is the level and bit 5 inverts it: 0x02 gives 1, 0x22 gives 0, and 0x20 gives 1
    // although the level bit is clear.
    for (auto [word, expected] : {std::pair{0x02u, 1u}, {0x22u, 0u}, {0x20u, 1u}, {0x00u, 0u}}) {
        // Neither 0 nor 1, so a level that was not written would be noticed.
        uint32_t level = 9;
        answer = word;
        EXPECT_EQ(io.GetTriggerInputState(&level), kSuccess);
        EXPECT_EQ(level, expected) << word;
    }
}

TEST(DigitalIo, PwmLimitsHoldBeforeSupport)
{
    RecordedDevice device;
    CDigitalIO io(device.base);
    // A frequency beyond the limit throws even though this device has no PWM; one within the
    // limits gets as far as the support check.
    EXPECT_THROW(std::ignore = io.SetPwmParams(20000, 0.5), VYIErrorException);
    EXPECT_EQ(io.SetPwmParams(100, 0.5), kNotSupported);
    double frequency, dutyCycle;
    // Reading succeeds without support and gives 1.0 for both values.
    EXPECT_EQ(io.GetPwmParams(&frequency, &dutyCycle), kSuccess);
    EXPECT_EQ(frequency, 1.0);
    EXPECT_EQ(dutyCycle, 1.0);
}

// ---- memories

TEST(CameraMemory, UserBytesHaveTheirLimits)
{
    CameraWithMemory camera;
    uint8_t buffer[64]{1, 2, 3, 4, 5};
    // The user area ends at 64: 60 + 4 just fits, 60 + 5 does not, and 61 + 3 fits again. That
    // last read starts one byte after the write did, so its first byte is 2.
    EXPECT_EQ(camera.eeprom.WriteEeprom(60, buffer, 4), kSuccess);
    EXPECT_EQ(camera.eeprom.ReadEeprom(60, buffer, 5), kInvalidParameter);
    EXPECT_EQ(camera.eeprom.ReadEeprom(-1, buffer, 1), kInvalidParameter);
    EXPECT_EQ(camera.eeprom.ReadEeprom(61, buffer, 3), kSuccess);
    EXPECT_EQ(buffer[0], 2);
}

TEST(CameraMemory, TheCamerasNumberStandsApartFromItsRecord)
{
    CameraWithMemory camera;
    uint8_t record[64]{};
    record[54] = 7;
    // The length -2 stands for the whole record. Its byte 54 is kept in a memory of its own, and
    // reading takes it from there, as the changed 9 shows.
    EXPECT_EQ(camera.eeprom.WriteEeprom(0, record, -2), kSuccess);
    EXPECT_EQ(camera.memories[CameraIdByte], Bytes{7});
    camera.memories[CameraIdByte] = {9};
    EXPECT_EQ(camera.eeprom.ReadEeprom(0, record, -2), kSuccess);
    EXPECT_EQ(record[54], 9);
}

TEST(HotPixelMemory, TheSecondListStandsBehindTheFactorys)
{
    CameraWithMemory camera;
    CFunctions& functions = camera.functions;
    functions.SetXOffset(16);
    EXPECT_EQ(functions.GetSecondHotPixelCapacity(), 574);
    // A factory list takes room from the second list, whose capacity falls by 27 entries.
    camera.Put(HotPixelMemory, 0, {'N', 'F', '1', 0, 100});
    EXPECT_EQ(functions.GetSecondHotPixelCapacity(), 547);
    // With no second list stored, the read gives no list, which differs from an empty one.
    EXPECT_FALSE(functions.ReadCameraUserList());

    const HotpixelList list{{20, 3}, {100, 4}};
    EXPECT_EQ(functions.WriteSecondHotPixelList(list), kSuccess);
    const Bytes& memory = camera.memories[HotPixelMemory];
    // The list has a five-byte head with its count and then four bytes per pixel. Columns are
    // stored less the offset of 16, so 20 becomes 4 and 100 becomes 84, and reading adds it back.
    EXPECT_EQ(Bytes(memory.begin() + 109, memory.begin() + 122),
              (Bytes{'U', 'B', 'P', 2, 0, 4, 0, 3, 0, 84, 0, 4, 0}));
    EXPECT_EQ(functions.ReadCameraUserList(), list);
    // One entry more than the 547 that fit.
    EXPECT_EQ(functions.WriteSecondHotPixelList(HotpixelList(548)), kFailure);
    EXPECT_EQ(functions.ClearSecondHotPixelList(), kSuccess);
    EXPECT_EQ(functions.GetUbpCount(), -1);
}

TEST(ParameterMemory, AnEqualSetIsNotWrittenAgain)
{
    CameraWithMemory camera;
    CFunctions& functions = camera.functions;
    CameraParameterRecord record{}, read{};
    // One value in the first part and one in a later part, so that both have to survive the way
    // through memory.
    record.TriggerInput = 3; // the last of the first part
    record.FocusAfAoi[0].Weight = 7;

    EXPECT_EQ(functions.WriteEepromSet(ParameterSet1, record, false), kSuccess);
    const int writes = camera.writes;
    EXPECT_EQ(functions.WriteEepromSet(ParameterSet1, record, false), kSuccess);
    // The second write finds the same content and leaves the memory untouched.
    EXPECT_EQ(camera.writes, writes);

    EXPECT_EQ(functions.ReadEepromSet(ParameterSet1, read), kSuccess);
    EXPECT_EQ(Given(read, &CameraParameterRecord::TriggerInput), 3);
    // The count is 0 here, so this asks whether the value was stored, not what it is.
    EXPECT_TRUE(Given(read, &CameraParameterRecord::FocusAfAoiCount));
    EXPECT_EQ(std::memcmp(&read, &record, offsetof(CameraParameterRecord, Part3Size)), 0);

    // One flipped bit breaks the checksum and gives 510, whereas a set that was never written
    // gives 551.
    camera.memories[ParameterSets][100] ^= 1;
    EXPECT_EQ(functions.ReadEepromSet(ParameterSet1, read), 510);
    EXPECT_EQ(functions.ReadEepromSet(ParameterSet2, read), 551);
    EXPECT_EQ(functions.DeleteEepromBlock(ParameterSet1), kSuccess);
    EXPECT_FALSE(functions.HasEepromBlock(ParameterSet1));
}

TEST(ParameterMemory, AnEarlierVersionHasStoredFewerValues)
{
    constexpr uint32_t kExtension = 512, kData = 8;
    // The size of the second part up to but not including LogMode, as if the part had ended there.
    constexpr uint16_t kStored =
        offsetof(CameraParameterRecord, LogMode) - offsetof(CameraParameterRecord, Part2Size);
    CameraWithMemory camera;
    CameraParameterRecord record{}, read{};
    record.Part2Size = kStored;
    record.SequenceAoiCount = 3;
    ASSERT_EQ(camera.functions.WriteEepromSet(ParameterSet1, record, false), kSuccess);
    uint8_t* const block = &camera.memories[ParameterSets][kExtension];
    // The block now claims fewer bytes, so the checksum has to cover its 8-byte head and just
    // those bytes, and stand directly behind them. Otherwise the read would find the wrong one.
    const uint32_t checksum = oslib::BufferCrc32({block, kData + kStored});
    std::memcpy(block + kData + kStored, &checksum, sizeof checksum); // right behind the data

    EXPECT_EQ(camera.functions.ReadEepromSet(ParameterSet1, read), kSuccess);
    EXPECT_EQ(Given(read, &CameraParameterRecord::SequenceAoiCount), 3);
    // A value beyond the stored size counts as not given, which is different from being 0.
    EXPECT_FALSE(Given(read, &CameraParameterRecord::LogMode));
}

TEST(ParameterMemory, TheFirstSetTakesThePlaceOfTheSecondOnlyWhenItMay)
{
    CameraWithMemory camera;
    CFunctions& functions = camera.functions;
    const CameraParameterRecord record{};
    EXPECT_EQ(functions.WriteEepromSet(ParameterSet2, record, false), kSuccess);
    // With false the second set stays; with true, below, writing the first set removes it.
    EXPECT_EQ(functions.WriteEepromSet(ParameterSet1, record, false), kSuccess);
    EXPECT_TRUE(functions.HasEepromBlock(ParameterSet2));
    EXPECT_EQ(functions.WriteEepromSet(ParameterSet1, record, true), kSuccess);
    EXPECT_FALSE(functions.HasEepromBlock(ParameterSet2));
    EXPECT_TRUE(functions.HasEepromBlock(ParameterExtension));
}

TEST(CalibrationMemory, TheChecksumCountsWhenThereIsOne)
{
    CameraWithMemory camera;
    CcdRecord record{}, read{};
    record.groups[7][16] = 5;
    // Nothing has been written yet, which has its own code, apart from the 510 of a wrong
    // checksum.
    EXPECT_EQ(camera.functions.ReadCcdRecord(&read, sizeof read), 512);
    EXPECT_EQ(camera.functions.WriteCcdRecord(&record, sizeof record), kSuccess);
    EXPECT_EQ(camera.functions.ReadCcdRecord(&read, sizeof read), kSuccess);
    EXPECT_EQ(read.groups[7][16], 5);
    camera.memories[FactoryBlocks][131 + 400] ^= 1;
    EXPECT_EQ(camera.functions.ReadCcdRecord(&read, sizeof read), 510);
    // The data is still damaged by the flipped bit above, but a checksum of 0 means there is none,
    // so the record is read without a check.
    camera.Put(FactoryBlocks, 131 + 732, {0, 0, 0, 0});
    EXPECT_EQ(camera.functions.ReadCcdRecord(&read, sizeof read), kSuccess);
}

}
