/*
 * Builds the messages and register accesses that the sensor classes use, and hands them to the one
 * CDriver that the parts of CDriverBase share. Messages are filled by byte offsets that count from
 * the start of the message, so the code word takes bytes 0 and 1 and the data begins at 2. Bus
 * accesses add the sensor id that the host reports, because the driver link derives request flags
 * from it. CDriverBase also remembers in m_mode which supplies are off and how the switch stands,
 * and updates it only after the camera took the message.
 */
#include "link/driver_base.h"

#include "base/errors.h"
#include "link/event_record.h"
#include "link/settings_together.h"

#include <cstring>

namespace {

// Copies bytewise because fields such as the 32-bit value at offset 10 need not be aligned.
// Offsets are not checked: offset plus size must stay within the message.
template <class Value>
void Put(CameraMessage& message, size_t offset, Value value)
{
    std::memcpy(reinterpret_cast<uint8_t*>(&message) + offset, &value, sizeof value);
}

template <class Value>
Value Get(const CameraMessage& message, size_t offset)
{
    Value value;
    std::memcpy(&value, reinterpret_cast<const uint8_t*>(&message) + offset, sizeof value);
    return value;
}

// The value is the last field and fills bytes 10 to 13, which is where the length of 14 in both
// callers comes from. Operation 2 reads and 1 writes.
CameraMessage FpgaMessage(uint16_t operation, uint16_t address, uint32_t value)
{
    CameraMessage message{0x1440, {}};
    Put(message, 6, operation);
    Put(message, 8, address);
    Put(message, 10, value);
    return message;
}

}

int CDrvMessageIO::ReadFpgaRegister(uint16_t address, uint32_t* value)
{
    CameraMessage message = FpgaMessage(2, address, 0);
    const int result = m_driver.ExchangeMessage(&message, 14, 14, 3);
    // The answer comes back in the place where the value of a write would stand. On failure the
    // caller's value stays untouched.
    if (result == kSuccess)
        *value = Get<uint32_t>(message, 10);
    return result;
}

int CDrvMessageIO::WriteFpgaRegister(uint16_t address, uint32_t value)
{
    CameraMessage message = FpgaMessage(1, address, value);
    return m_driver.SendMessage(&message, 14);
}

int CDrvMessageIO::SetControlBits(Supplies state, uint8_t mask, uint16_t clock)
{
    // State and mask take bytes 2 and 3 and the clock 4 and 5, which makes 6 bytes.
    CameraMessage message{0x0740, {static_cast<uint8_t>(state), mask}};
    Put(message, 4, clock);
    return m_driver.SendMessage(&message, 6);
}

int CDrvMessageIO::SetSwitch(uint32_t on)
{
    // Exactly 1 switches on; any other number, 2 for instance, sends 0. Callers with a masked bit
    // have to turn it into a bool first, as SetSwitchState does by its parameter.
    CameraMessage message{0x0640, {on == 1}};
    return m_driver.SendMessage(&message, 3);
}

int CDrvMessageIO::SendTimedCommand(uint32_t kind, uint16_t first, uint16_t second, uint32_t delayMs)
{
    constexpr uint32_t kAlwaysSent = 8;
    // For these cameras nothing is sent and the call reports success after the wait: a delay of 50
    // waits for 60, and a delay of 0 returns at once.
    if (!m_driver.IsNetworkCamera() && kind != kAlwaysSent) {
        if (delayMs != 0)
            LetImagesPass(delayMs + 10);
        return kSuccess;
    }
    CameraMessage message{0xA340, {}};
    // The type is given because a plain 16 is an int and would write four bytes instead of two.
    Put<uint16_t>(message, 6, 16);
    Put(message, 10, kind);
    Put(message, 14, first);
    Put(message, 16, second);
    Put(message, 18, delayMs);
    return m_driver.SendMessage(&message, sizeof message);
}

int CDrvMessageIO::ExchangeSpiByte(uint8_t byte, uint8_t* answer)
{
    CameraMessage message{0x0340, {byte}};
    const int result = m_driver.ExchangeMessage(&message, 3, 3, 3);
    if (result == kSuccess && answer)
        *answer = message.data[0];
    return result;
}

int CDrvMessageIO::Send(CameraMessage* message, uint32_t length)
{
    return m_driver.SendMessage(message, length);
}

int CDrvMessageIO::ExchangeShort(CameraMessage* message, uint8_t length)
{
    return m_driver.ExchangeShortMessage(message, length);
}

int CDrvMessageIO::Renumerate(uint32_t argument)
{
    return m_driver.DeviceIoRequest(request::Renumerate, &argument, sizeof argument);
}

int CDrvRegisterIO::ReadRegister16(uint8_t device, uint32_t address, uint8_t* first, uint8_t* second)
{
    uint8_t data[2];
    const int result = m_driver.ReadI2C(device, address, sizeof data, data, m_host.ReportedSensorId());
    // Both bytes are handed over together or not at all. They keep the order of the bus, and
    // joining them to a word is left to the caller.
    if (result == kSuccess) {
        *first = data[0];
        *second = data[1];
    }
    return result;
}

int CDrvRegisterIO::ReadRegister8(uint8_t device, uint32_t address, uint8_t* value)
{
    return m_driver.ReadI2C(device, address, 1, value, m_host.ReportedSensorId());
}

int CDrvRegisterIO::WriteRegister16(uint8_t device, uint32_t address, uint8_t first, uint8_t second,
                                    uint32_t flag)
{
    const uint8_t data[]{first, second};
    return m_driver.WriteI2C(device, address, sizeof data, data, flag, m_host.ReportedSensorId());
}

int CDrvRegisterIO::WriteRegister8(uint8_t device, uint32_t address, uint8_t value, uint32_t flag)
{
    return m_driver.WriteI2C(device, address, 1, &value, flag, m_host.ReportedSensorId());
}

int CDrvRegisterIO::SendMessageA240(uint16_t value, const uint8_t* selector)
{
    // A null selector is sent as 0. Value ends at byte 5, so 6 bytes are enough, but network
    // cameras get the whole message.
    CameraMessage message{0xA240, {selector ? *selector : uint8_t{0}}};
    Put(message, 4, value);
    return m_driver.SendMessage(&message, m_driver.IsNetworkCamera() ? sizeof message : 6);
}

int CSPI::ReadRegister(uint16_t address, uint32_t* value)
{
    // A list of one entry, where the second field is the direction: 0 reads, 1 writes. The driver
    // puts the answer into the same entry.
    RegisterListRequest list{1, 0, {{address, 0}}};
    const int result = m_driver.SendRegisterList(&list);
    if (result == kSuccess && value)
        *value = list.entries[0].value;
    return result;
}

int CSPI::WriteRegister(uint16_t address, uint32_t value)
{
    RegisterListRequest list{1, 1, {{address, value}}};
    return m_driver.SendRegisterList(&list);
}

// Members are built in the order of their declaration, not of this list. The driver must stay
// declared before the parts that keep a reference to it, so that it also outlives them.
CDriverBase::CDriverBase(DeviceHost& deviceHost, CEventHandler& events,
                         std::unique_ptr<devicedriver::CDriver> attached)
    : host(deviceHost),
      driver(std::move(attached)),
      link(driver, events, deviceHost),
      messages(driver),
      bus(driver, deviceHost),
      spi(driver)
{
}

int CDriverBase::SetDeviceCfgMode(uint32_t mode, uint16_t clock)
{
    constexpr uint32_t kFirst = 1, kSwitch = 2, kSecond = 4;
    const uint32_t changed = m_mode ^ mode;
    // Without a change of the supplies, only a changed switch causes a message. The masked bit has
    // the value 2 and becomes true on its way into SetSwitchState.
    if (!(changed & (kFirst | kSecond)))
        return changed & kSwitch ? SetSwitchState(mode & kSwitch) : kSuccess;

    // The second supply takes two bits of the mask: mode 1 gives 1, mode 4 gives 6 and mode 5
    // gives 7. With neither bit set the mask is 0, and all three are switched on instead.
    const auto mask = static_cast<uint8_t>((mode & kFirst) | (mode & kSecond ? 6 : 0));
    const int code = mask ? messages.SetControlBits(Supplies::Off, mask, clock)
                          : messages.SetControlBits(Supplies::On, 7, clock);
    // The switch's bit keeps its old value, as no switch message was sent here. After a failure
    // nothing is noted, so the same call sends again.
    if (code == kSuccess)
        m_mode = (m_mode & ~(kFirst | kSecond)) | (mode & (kFirst | kSecond));
    return code;
}

int CDriverBase::SetSwitchState(bool on)
{
    const int code = messages.SetSwitch(on);
    if (code == kSuccess)
        m_mode = (m_mode & ~2u) | (on ? 2 : 0);
    return code;
}

int CDriverBase::SendControlBits(Supplies state, uint8_t mask, uint16_t clock)
{
    const int code = messages.SetControlBits(state, mask, clock);
    if (code != kSuccess)
        return code;
    // Both bits are cleared first, so On leaves none set whatever the mask was. For Off, mask bit
    // 1 moves up one place: mask 3 gives mode bits 1 and 4, together 5.
    m_mode &= ~5u;
    if (state == Supplies::Off)
        m_mode |= (mask & 1) | (mask & 2) << 1;
    return code;
}
