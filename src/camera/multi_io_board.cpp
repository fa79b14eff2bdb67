/*
 * Serves a four-channel I/O board through the camera interface, with fixed answers where a camera
 * would have an image size, clock, frame rate or exposure. Commands enter at
 * MultiIoBoardIoCommand, have their buffer size checked in Command, and go on either to the two
 * chips' register maps or as messages to the firmware. PrepareDevice loads the maps and ties them
 * to the driver, which InitSensor and the channel methods rely on. Values that a chip has accepted
 * are kept in m_settings, from which InitSensor can restore them.
 */
#include "camera/multi_io_board.h"

#include "base/errors.h"

#include <algorithm>
#include <cstdio>

namespace miob {

namespace {

// Section names count in hexadecimal and Nr in decimal: Register_0x020 is Nr 32. Registers 0 to 3
// match the channel numbers, which is why SetLevel and GetLevel pass the channel as the register
// id.
constexpr std::string_view kLevelChip = R"(
[Map]
Name=AD5254
DeviceAddress=94
AddressWidth=8
RegisterWidth=8
NumberOfRegisters=192

[Register_0x000]
Name=RDAC_0
Nr=0
[Register_0x001]
Name=RDAC_1
Nr=1
[Register_0x002]
Name=RDAC_2
Nr=2
[Register_0x003]
Name=RDAC_3
Nr=3
[Register_0x020]
Name=EEPROM_0
Nr=32
[Register_0x021]
Name=EEPROM_2
Nr=33
[Register_0x03e]
Name=TOL_INT_0
Nr=62
[Register_0x03f]
Name=TOL_INT_1
Nr=63
[Register_0x040]
Name=WR_WP
Nr=64
)";

constexpr std::string_view kOutputChip = R"(
[Map]
Name=PCA9555
DeviceAddress=78
AddressWidth=8
RegisterWidth=16
NumberOfRegisters=8

[Register_0x000]
Name=INPUT_0
Nr=0
[Register_0x001]
Name=INPUT_1
Nr=1
[Register_0x002]
Name=OUTPUT_0
Nr=2
[Register_0x003]
Name=OUTPUT_1
Nr=3
[Register_0x004]
Name=POLARITY_0
Nr=4
[Register_0x005]
Name=POLARITY_1
Nr=5
[Register_0x006]
Name=CONFIGURATION_0
Nr=6
[Register_0x007]
Name=CONFIGURATION_1
Nr=7
)";

constexpr uint32_t kOutput0 = 2, kOutput1 = 3;
constexpr uint32_t kConfiguration1 = 7;

// By channel: one bit each of OUTPUT_0.
constexpr uint32_t kOutputBits[]{0x0B0B8002, 0x0A0A8002, 0x08088002, 0x09098002};

constexpr uint16_t kBoardMessage = 0x1740;
constexpr uint32_t kMessageHeader = 6;

// The map reports a failed read by an exception; here it becomes a result code, and the value
// stays as it was.
int ReadInto(CRegisterMap& map, uint32_t id, uint32_t* value)
{
    if (!value)
        return kInvalidParameter;
    try {
        *value = map.ReadRegister(id);
        return kSuccess;
    } catch (const Register::Error& error) {
        return CRegisterMap::ErrorToResult(error);
    }
}

bool MakeMessage(CameraMessage& message, uint8_t subCode, std::span<const uint8_t> data)
{
    // The payload starts at data + 4, after the sub-code, two zeros and its length. Together with
    // the message number that makes the six bytes of kMessageHeader, so a payload of one byte
    // gives a message of 7.
    if (data.size() > sizeof message - kMessageHeader)
        return false;
    message = {.number = kBoardMessage, .data = {subCode, 0, 0, static_cast<uint8_t>(data.size())}};
    std::ranges::copy(data, message.data + 4);
    return true;
}

}

CMultiIoBoard::CMultiIoBoard(uint16_t sensorId, CDriverBase& device, const CCamera* previous)
    : CCamera(sensorId, device)
{
    // Takes over the settings if the camera before was such a board too. With none, or one of
    // another type, the cast gives null and the settings start empty.
    if (const auto* const board = dynamic_cast<const CMultiIoBoard*>(previous))
        m_settings = board->m_settings;
}

int CMultiIoBoard::PrepareDevice()
{
    return Guarded([&] {
        Check(m_levels.LoadFromText(kLevelChip));
        Check(m_outputs.LoadFromText(kOutputChip));
        Check(m_levels.SetDevice(&m_device.driver));
        Check(m_outputs.SetDevice(&m_device.driver));
    });
}

int CMultiIoBoard::InitSensor(uint32_t keep)
{
    // Without keep the remembered values are dropped first, so the loop and the last write below
    // find nothing to restore.
    if (!keep)
        m_settings = {};
    return Guarded([&] {
        // Zero bits in this chip's configuration register make the pins outputs.
        Check(m_outputs.TryWriteRegister(kConfiguration1, 0));
        Check(m_outputs.TryWriteRegister(kOutput1, 0xFFFF));
        for (uint32_t channel = 0; channel < kChannels; ++channel) {
            // A channel that was not set since has no value here, and its register is left alone.
            if (const auto level = m_settings.levels[channel])
                Check(m_levels.TryWriteRegister(channel, *level));
        }
        // One write brings back the outputs of all channels, after their levels are in place.
        if (m_settings.outputs)
            Check(m_outputs.TryWriteRegister(kOutput0, *m_settings.outputs));
    });
}

int CMultiIoBoard::GetSensorInfo(SensorInfoRecord* info)
{
    info->sensorId = m_sensorId;
    std::snprintf(info->model, sizeof info->model, "MIOB");
    info->colour = VY_SENSOR_MONO;
    info->width = info->height = kSize;
    return kSuccess;
}

int CMultiIoBoard::SetAoi(const Rect& area, bool)
{
    // Rect holds the last pixel, not the size: the one area accepted runs from 0 to 15 both ways.
    return area == Rect{0, 0, kSize - 1, kSize - 1} ? kSuccess : kInvalidParameter;
}

int CMultiIoBoard::GetPixelClockRange(uint32_t* minimum, uint32_t* maximum)
{
    *minimum = *maximum = 0;
    return kSuccess;
}

int CMultiIoBoard::GetFrameRateRange(double* minimum, double* maximum, double* increment, const Now&)
{
    *minimum = *maximum = *increment = 1;
    return kSuccess;
}

int CMultiIoBoard::GetExposureRangeForTiming(double* minimum, double* maximum, double* increment, const Now&)
{
    *minimum = *maximum = *increment = kExposure;
    return kSuccess;
}

// The other channels keep what the chip has for them.
int CMultiIoBoard::SetOutput(uint32_t channel, uint32_t on)
{
    if (channel >= kChannels)
        return kInvalidParameter;
    uint32_t outputs = 0;
    int result = ReadInto(m_outputs, kOutput0, &outputs);
    if (result == kSuccess)
        result = m_outputs.TryWriteRegister(kOutputBits[channel], on);
    // Read again after the change, because m_settings keeps the whole register and not just this
    // channel's bit. If any step fails, the settings stay as they were.
    if (result == kSuccess)
        result = ReadInto(m_outputs, kOutput0, &outputs);
    if (result == kSuccess)
        m_settings.outputs = outputs;
    return result;
}

int CMultiIoBoard::GetOutput(uint32_t channel, uint32_t* on)
{
    return channel < kChannels ? ReadInto(m_outputs, kOutputBits[channel], on) : kInvalidParameter;
}

int CMultiIoBoard::SetLevel(uint32_t channel, uint32_t level)
{
    if (channel >= kChannels || level > kHighestLevel)
        return kInvalidParameter;
    const int result = m_levels.TryWriteRegister(channel, level);
    // Remembered only once the chip has taken it, so InitSensor doesn't restore a level that was
    // refused.
    if (result == kSuccess)
        m_settings.levels[channel] = level;
    return result;
}

int CMultiIoBoard::GetLevel(uint32_t channel, uint32_t* level)
{
    return channel < kChannels ? ReadInto(m_levels, channel, level) : kInvalidParameter;
}

int CMultiIoBoard::Send(uint8_t subCode, std::span<const uint8_t> data)
{
    CameraMessage message;
    if (!MakeMessage(message, subCode, data))
        return kInvalidParameter;
    return m_device.messages.Send(&message, kMessageHeader + data.size());
}

int CMultiIoBoard::Query(uint8_t subCode, std::span<uint8_t> data)
{
    CameraMessage message;
    if (!MakeMessage(message, subCode, data))
        return kInvalidParameter;
    // Request and answer share one buffer and one length, so the size of data also says how many
    // bytes are expected back. On failure data still holds the request.
    const uint32_t length = kMessageHeader + data.size();
    const int result = m_device.driver.ExchangeMessage(&message, length, length, 3);
    if (result == kSuccess)
        std::copy_n(message.data + 4, data.size(), data.begin());
    return result;
}

namespace {

constexpr uint32_t kFirstCommand = 0x400;

// Levels and outputs: 0x420 to 0x42F for channel 0, and so on.
int ChannelCommand(CMultiIoBoard& board, uint32_t command, uint32_t* value)
{
    // For 0x431 the distance to 0x420 is 0x11, which gives channel 1; the low digit 1 put on the
    // base gives 0x421, so one switch serves each channel. Command has checked the range, without
    // which the subtraction could wrap around.
    const uint32_t channel = (command - VY_IO_SET_OUTPUT) >> 4;
    switch (VY_IO_SET_OUTPUT | (command & 0xF)) {
    case VY_IO_SET_OUTPUT:
        return board.SetOutput(channel, *value);
    case VY_IO_GET_OUTPUT:
        return board.GetOutput(channel, value);
    case VY_IO_LEVEL_MIN:
        *value = 0;
        return kSuccess;
    case VY_IO_LEVEL_MAX:
        *value = CMultiIoBoard::kHighestLevel;
        return kSuccess;
    case VY_IO_SET_LEVEL:
        return board.SetLevel(channel, *value);
    case VY_IO_GET_LEVEL:
        return board.GetLevel(channel, value);
    default:
        return kInvalidParameter;
    }
}

// The firmware sends 32-bit values with the highest byte first.
void CopyReversed(const uint8_t* from, uint8_t* to, int words)
{
    // The bytes 00 00 13 88 become 88 13 00 00, which is 5000 on a little-endian host. Source and
    // target must not overlap.
    for (int i = 0; i < words; ++i)
        std::reverse_copy(from + 4 * i, from + 4 * i + 4, to + 4 * i);
}

int MessageCommand(CMultiIoBoard& board, uint32_t command, uint8_t* buffer)
{
    // Fifteen bytes hold the longest payload: three single bytes and three 32-bit values. The
    // first starts as the caller's first byte, which several commands send on.
    uint8_t data[15]{buffer[0]};
    int result = kSuccess;
    switch (command) {
    case 0x601:
    case 0x603:
        result = board.Query(command == 0x601 ? 1 : 3, {data, 1});
        // The answer goes behind the caller's first byte, which stays in place.
        if (result == kSuccess)
            buffer[1] = data[0];
        return result;
    case 0x602:
        return board.Send(0, {buffer, 2});
    case 0x604:
        data[1] = buffer[1];
        // The second byte is a mask: with mask 0x03 a value of 0x06 is sent as 0x02.
        data[2] = buffer[2] & buffer[1];
        return board.Send(2, {data, 3});
    case 0x605:
        data[0] = 0;
        result = board.Query(5, data);
        if (result == kSuccess) {
            // The payload is packed, but the caller's values start at offset 4, so buffer[3] is
            // skipped and 16 bytes are needed for 15. Command 0x606 packs them the same way back.
            std::copy_n(data, 3, buffer);
            CopyReversed(data + 3, buffer + 4, 3);
        }
        return result;
    case 0x606:
        std::copy_n(buffer, 3, data);
        CopyReversed(buffer + 4, data + 3, 3);
        return board.Send(4, data);
    case 0x607:
        result = board.Query(7, {data, 1});
        if (result == kSuccess)
            buffer[0] = data[0];
        return result;
    case 0x608:
        return board.Send(6, {data, 1});
    case 0x609:
        data[0] = 0;
        result = board.Query(9, {data, 4});
        // A failed query hands the caller zeros along with the error code.
        if (result != kSuccess)
            std::fill_n(data, 4, 0);
        CopyReversed(data, buffer, 1);
        return result;
    case 0x60A:
        if (buffer[2] != 0 || buffer[3] != 0) // at most 0xFFFF
            return kInvalidParameter;
        CopyReversed(buffer, data, 1);
        return board.Send(8, {data, 4});
    default:
        return kInvalidParameter;
    }
}

// The least buffer size by command from 0x601 on.
constexpr uint32_t kMessageSizes[]{2, 2, 2, 3, 16, 16, 4, 4, 4, 4};

int Command(CMultiIoBoard& board, uint32_t command, void* buffer, uint32_t size)
{
    // The table's length ends the range, so a further command needs an entry there as well as a
    // case in MessageCommand. These buffers may be larger than needed, while the commands below
    // want exactly four bytes.
    if (command > 0x600 && command <= 0x600 + std::size(kMessageSizes)) {
        if (size < kMessageSizes[command - 0x601])
            return kInvalidParameter;
        return MessageCommand(board, command, static_cast<uint8_t*>(buffer));
    }
    if (size != sizeof(uint32_t))
        return kInvalidParameter;
    auto* const value = static_cast<uint32_t*>(buffer);
    switch (command) {
    case VY_IO_BOARD_CAPS:
        *value = 1;
        return kSuccess;
    case VY_IO_BOARD_CHANNELS:
        *value = CMultiIoBoard::kChannels;
        return kSuccess;
    case 0x600:
        *value = 5;
        return kSuccess;
    default:
        // Four channels of 16 commands each span 0x420 to 0x45F. The queries for the lowest and
        // highest level don't check the channel themselves and depend on this.
        if (command < VY_IO_SET_OUTPUT || command >= VY_IO_SET_OUTPUT + 0x10 * CMultiIoBoard::kChannels)
            return kInvalidParameter;
        return ChannelCommand(board, command, value);
    }
}

}

}

int MultiIoBoardIoCommand(camera::CCamera* camera, uint32_t command, void* buffer, uint32_t size)
{
    auto* const board = dynamic_cast<miob::CMultiIoBoard*>(camera);
    if (board && buffer && command >= miob::kFirstCommand)
        return miob::Command(*board, command, buffer, size);
    // Another camera, or none, learns from the 0 that there is no board, though the result is
    // still kFailure.
    if (!board && buffer && command == VY_IO_BOARD_CAPS && size >= sizeof(uint32_t))
        *static_cast<uint32_t*>(buffer) = 0;
    return kFailure;
}
