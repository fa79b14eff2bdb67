/*
 * Carries requests to the attached driver object and turns its status codes into the library's
 * return codes. Ordinary requests take DeviceIoRequest, which checks that the camera is open,
 * shows the request to the sequencer's observer and then sends it. SendDirectly leaves the
 * observer out and holds its own reference to the driver, so that a close on another thread cannot
 * destroy the object during the call. The typed calls build a request record, send it by one of
 * these two ways and copy the answer out. Register blocks of kind 7 become register lists, while
 * other kinds travel as device configuration blocks.
 */
#include "link/driver.h"

#include "base/errors.h"
#include "base/sensor_traits.h"
#include "link/bus_address.h"
#include "link/device_configuration.h"
#include "link/outage.h"

#include <algorithm>
#include <cstring>
#include <tuple>
#include <vector>

namespace {

constexpr uint32_t kFpgaRegisters = 7; // kind of a register block

// Flags of a bus request come with the address; some cameras need one more for a device on their bus.
uint8_t BusFlags(uint8_t device, uint32_t address, uint16_t sensorId)
{
    uint8_t flags = 0;
    if (address & bus_address::kOf16Bits)
        flags |= 4;
    if (address & bus_address::kNone)
        flags |= 2;
    // Device 0 is left out, so a sensor whose traits hold 0 here gets no extra flag for any
    // device.
    if (device != 0 && device == TraitsOf(sensorId).flaggedBusDevice)
        flags |= 2;
    return flags;
}

// The payload counts 16 bytes more than the registers: 8 bytes of data give payload 24 and length
// 8. Callers compare bytes with the block's limits first, because nothing is checked here.
RegisterConfigurationBlock BlockOf(uint32_t kind, uint32_t address, uint16_t bytes)
{
    RegisterConfigurationBlock block{};
    block.payload = bytes + 16;
    block.kind = kind;
    block.address = address;
    block.length = bytes;
    return block;
}

}

// A driver handed in is used as it comes: it is not opened here, m_network stays false and
// m_deviceId stays 0.
CDriver::CDriver(std::unique_ptr<devicedriver::CDriver> attached) : m_driver(std::move(attached)) {}

CDriver::~CDriver()
{
    CloseDevice();
}

int CDriver::OpenDevice(uint32_t& deviceId)
{
    // Bit 15 is dropped before the id is judged: 0x8003 opens camera 3, and 0x8000 counts as 0,
    // which tries 1 to 255 in turn. Ids from 256 to 1000 are refused before the present camera is
    // closed.
    const uint32_t wanted = deviceId & ~0x8000u;
    if (wanted > 255 && wanted <= 1000)
        return kInvalidDeviceId;
    const bool any = wanted == 0;
    for (uint32_t id = any ? 1 : wanted; id <= (any ? 255 : wanted); ++id) {
        // Each try closes the camera at hand first, so a failed OpenDevice leaves that one closed
        // too. deviceId and m_deviceId change only on success.
        if (OpenById(id) == kSuccess) {
            deviceId = m_deviceId = id;
            return kSuccess;
        }
    }
    return any ? kAllDevicesInUse : kCannotOpen;
}

int CDriver::OpenById(uint32_t deviceId)
{
    CloseDevice();
    // The object is attached before it is opened. If Open fails it stays attached until the next
    // CloseDevice, so a set m_driver does not prove an open camera.
    Attach(devicedriver::CreateDeviceDriverById(deviceId));
    if (!m_driver)
        return kCannotOpen;
    m_network = deviceId >= 1000 && deviceId <= 1999;
    return m_driver->Open() == 0 ? kSuccess : kCannotOpen;
}

void CDriver::CloseDevice()
{
    // The release must go out before Close, since DeviceIoRequest refuses a driver that is not
    // open. Its result is dropped because the camera gets closed either way.
    if (IsOpen()) {
        uint32_t released = 0; // else the driver counts it to the load of the bus
        std::ignore = DeviceIoRequest(request::PixelClock, &released, sizeof released);
        m_driver->Close();
    }
    Attach(nullptr);
}

// After the swap the parameter holds the former driver and lets go of it when the lock is already
// released. A request still running in SendDirectly has its own reference and keeps that object
// alive until it returns.
void CDriver::Attach(std::shared_ptr<devicedriver::CDriver> driver)
{
    const std::lock_guard lock(m_changing);
    m_driver.swap(driver);
}

bool CDriver::IsOpen() const
{
    return m_driver && m_driver->IsOpen();
}

bool CDriver::IsGone()
{
    // Only the status matters here, and the record is thrown away. The expected status passes
    // through the same conversion as the answer, so that two return codes are compared.
    BoardInformationRecord unused{};
    return SendDirectly(request::BoardInformation, &unused, sizeof unused) ==
           NtStatusToErrorCode(kStatusNoSuchDevice);
}

int CDriver::DeviceIoRequest(uint32_t code, void* buffer, uint32_t size, uint32_t* returned,
                             uint32_t* systemError)
{
    if (!IsOpen())
        return kNoDriver;
    // This must come before the call, because the driver writes its answer into the same buffer
    // and the observer is meant to see the request.
    Observe(code, buffer, size);
    const int result = NtStatusToErrorCode(m_driver->IoControl(code, buffer, size, returned, systemError));
    NoteAnswer(result);
    return result;
}

int CDriver::SendDirectly(uint32_t code, void* buffer, uint32_t size)
{
    // The lock covers only the copy of the pointer. Holding it during IoControl would make Attach,
    // and with it opening and closing, wait for the end of a slow request.
    std::unique_lock lock(m_changing);
    const std::shared_ptr<devicedriver::CDriver> driver = m_driver;
    lock.unlock();
    if (!driver || !driver->IsOpen())
        return kNoDriver;
    const int result = NtStatusToErrorCode(driver->IoControl(code, buffer, size, nullptr, nullptr));
    NoteAnswer(result);
    return result;
}

// Reads are reported like writes: the store keeps only the registers that it was told of.
void CDriver::Observe(uint32_t code, const void* buffer, uint32_t size)
{
    using sequencer::RegisterKind;
    using sequencer::SequencerObserver;
    const auto* bytes = static_cast<const uint8_t*>(buffer);

    if (code == request::SetFeature && m_observer.Wants(SequencerObserver::Features)) {
        // The group is the first field of the feature header. What gets recorded is the whole
        // request with its header, not just the parameters.
        uint32_t group;
        std::memcpy(&group, bytes, sizeof group);
        m_observer.Record(RegisterKind::Feature, group, {bytes, size});
    }
    if (code == request::BusRegister && m_observer.Wants(SequencerObserver::BusRegisters)) {
        const auto& access = *static_cast<const BusRegisterRequest*>(buffer);
        m_observer.Record(RegisterKind::Bus, access.address, {access.data, access.length});
    }
    if (code == request::RegisterList && m_observer.Wants(SequencerObserver::RegisterLists)) {
        const auto& list = *static_cast<const RegisterListRequest*>(buffer);
        // Each entry becomes a record of its own under its register address, holding just the four
        // bytes of the value: a list of three registers gives three records. The addresses are
        // copied out bytewise, so the walk does not depend on alignment.
        const auto* entry = bytes + offsetof(RegisterListRequest, entries);
        for (uint32_t i = 0; i < list.count; ++i, entry += sizeof(RegisterListEntry)) {
            uint16_t address;
            std::memcpy(&address, entry, sizeof address);
            m_observer.Record(RegisterKind::List, address,
                              {entry + offsetof(RegisterListEntry, value), sizeof(uint32_t)});
        }
    }
}

int CDriver::ExchangeMessage(CameraMessage* message, uint32_t p1, uint32_t p2, uint32_t p3)
{
    if (!message)
        return kInvalidParameter;
    CameraMessageRequest exchange{{p1, p2, p3}, *message};
    // The result starts as kException so that the caller gets this code if the guarded call ends
    // before it assigns one. The message is copied back whatever the result, so after a failure it
    // need not hold the caller's bytes any more.
    int result = kException;
    Guarded([&] { result = SendDirectly(request::ExchangeMessage, &exchange, sizeof exchange); });
    *message = exchange.message;
    return result;
}

int CDriver::SendMessage(CameraMessage* message, uint32_t length)
{
    if (!message)
        return kInvalidParameter;
    // The length travels as the first parameter, while the request itself has its full size.
    // Unlike in ExchangeMessage, the caller's message is not updated.
    CameraMessageRequest send{{length, 0, 0}, *message};
    int result = kException;
    Guarded([&] { result = SendDirectly(request::SendMessage, &send, sizeof send); });
    return result;
}

int CDriver::ExchangeShortMessage(CameraMessage* message, uint8_t length)
{
    if (!message || length > sizeof *message)
        return kInvalidParameter;
    // Byte 6 carries the length and overwrites what the caller had there. The request works in the
    // caller's message, so an answer lands there as well.
    reinterpret_cast<uint8_t*>(message)[6] = length;
    return SendDirectly(request::ShortMessage, message, length);
}

int CDriver::SendModuleMessage(uint8_t* message)
{
    if (!message)
        return kNullPointer;
    // The length comes from the message itself and is also the size of the request; 64 still
    // passes, 65 is refused.
    uint16_t length;
    std::memcpy(&length, message, sizeof length);
    return length > 64 ? kInvalidParameter : SendDirectly(request::ModuleMessage, message, length);
}

int CDriver::SendCommandBuffer(uint8_t* buffer)
{
    if (!buffer)
        return kNullPointer;
    // The size is taken from the header, so the caller must have filled in used, and that many
    // bytes must follow the header.
    const auto& header = *reinterpret_cast<const CommandBufferHeader*>(buffer);
    return SendDirectly(request::CommandBuffer, buffer, sizeof header + header.used);
}

int CDriver::ReadI2C(uint8_t device, uint32_t address, uint32_t length, uint8_t* out, uint16_t sensorId)
{
    if (length > BusRegisterRequest::kMaxRead)
        return kInvalidParameter;
    // The leading 2 marks a read, where WriteI2C has 1. The cast cuts off bits 28 and 29 of the
    // address, which BusFlags has turned into flags by then. The question is kept apart because an
    // attempt may overwrite access.
    const BusRegisterRequest question{
        2,      BusFlags(device, address, sensorId), static_cast<uint16_t>(address),
        device, static_cast<uint8_t>(length),        {}};
    BusRegisterRequest access = question;
    Observe(request::BusRegister, &access, sizeof access);
    int result = SendDirectly(request::BusRegister, &access, sizeof access);
    // A failed read is tried once more from the untouched question, and the second result is the
    // one that counts. The retry goes through DeviceIoRequest, so the observer is told of this
    // access twice.
    if (result != kSuccess) {
        ForgetAnswer(result);
        access = question;
        result = DeviceIoRequest(request::BusRegister, &access, sizeof access);
    }
    if (result == kSuccess)
        std::copy_n(access.data, length, out);
    return result;
}

int CDriver::WriteI2C(uint8_t device, uint32_t address, uint32_t length, const uint8_t* data, uint32_t flag,
                      uint16_t sensorId)
{
    if (length > BusRegisterRequest::kMaxWrite)
        return kInvalidParameter;
    // Any nonzero flag sets bit 0, next to the bits 1 and 2 that BusFlags may set.
    const uint8_t flags = BusFlags(device, address, sensorId) | (flag != 0);
    BusRegisterRequest access{1, flags, static_cast<uint16_t>(address), device, static_cast<uint8_t>(length),
                              {}};
    std::copy_n(data, length, access.data);
    return DeviceIoRequest(request::BusRegister, &access, sizeof access);
}

int CDriver::ReadRegister(uint16_t address, uint32_t* value)
{
    if (!IsOpen())
        return kNoDriver;
    RegisterListRequest list{1, 0, {{address, 0}}};
    // SendDirectly does not inform the observer, so it is done here, after the check that the
    // camera is open.
    Observe(request::RegisterList, &list, sizeof list);
    const int result = SendDirectly(request::RegisterList, &list, sizeof list);
    if (result == kSuccess)
        *value = list.entries[0].value;
    return result;
}

int CDriver::SendRegisterList(RegisterListRequest* list)
{
    if (!list)
        return kNullPointer;
    if (list->count < 1 || list->count > RegisterListRequest::kMaxCount)
        return kInvalidParameter;
    // Only the entries in use are sent. The count is checked above, so that the size cannot exceed
    // a full list.
    const uint32_t size = offsetof(RegisterListRequest, entries) + list->count * sizeof(RegisterListEntry);
    return DeviceIoRequest(request::RegisterList, list, size);
}

int CDriver::ReadRegisterBlock(uint16_t deviceId, uint32_t kind, uint32_t address, uint32_t* out,
                               uint16_t bytes)
{
    // Kind 7 does not use deviceId, and its limit is the one of SendRegisterList instead of
    // kMaxRead.
    if (kind == kFpgaRegisters)
        return TransferRegisterList(static_cast<uint16_t>(address), out, bytes, false);
    if (bytes > RegisterConfigurationBlock::kMaxRead)
        return kInvalidParameter;

    RegisterConfigurationBlock block = BlockOf(kind, address, bytes);
    if (ReadDeviceConfiguration(deviceId, block) != kSuccess)
        return kFailure;
    std::memcpy(out, block.data, bytes);
    return kSuccess;
}

int CDriver::WriteRegisterBlock(uint16_t deviceId, uint32_t kind, uint32_t address, uint32_t* data,
                                const uint8_t* mask, uint16_t bytes)
{
    if (kind == kFpgaRegisters)
        return TransferRegisterList(static_cast<uint16_t>(address), data, bytes, true);
    if (bytes > RegisterConfigurationBlock::kMaxWrite)
        return kInvalidParameter;

    RegisterConfigurationBlock block = BlockOf(kind, address, bytes);
    std::memcpy(block.data, data, bytes);
    // The mask follows the data directly and has the same length: with 8 bytes, data fills 0 to 7
    // and the mask 8 to 15. Without a mask all its bits are set. Kind 7 has returned before this
    // and ignores the mask.
    if (mask)
        std::memcpy(block.data + bytes, mask, bytes);
    else
        std::memset(block.data + bytes, 0xFF, bytes);
    if (WriteDeviceConfiguration(deviceId, block) != kSuccess)
        return kFailure;
    std::memcpy(data, block.data, bytes);
    return kSuccess;
}

int CDriver::TransferRegisterList(uint16_t address, uint32_t* values, uint16_t bytes, bool write)
{
    // Lengths are in bytes but registers have 32 bits: 12 bytes from address 0x20 reach 0x20, 0x21
    // and 0x22. A remainder is dropped, so 10 bytes mean two registers, and fewer than 4 are
    // refused.
    const uint32_t count = bytes / sizeof(uint32_t);
    if (count == 0)
        return kInvalidParameter;
    std::vector<uint8_t> buffer(offsetof(RegisterListRequest, entries) + count * sizeof(RegisterListEntry));
    auto& list = *reinterpret_cast<RegisterListRequest*>(buffer.data());
    auto* entries =
        reinterpret_cast<RegisterListEntry*>(buffer.data() + offsetof(RegisterListRequest, entries));
    list.count = count;
    list.direction = write;
    for (uint32_t i = 0; i < count; ++i)
        entries[i] = {static_cast<uint16_t>(address + i), write ? values[i] : 0};
    // SendRegisterList enforces the upper limit of the count. The values are copied back for a
    // successful read only, so a failure leaves the caller's array alone.
    const int result = SendRegisterList(&list);
    if (result == kSuccess && !write)
        for (uint32_t i = 0; i < count; ++i)
            values[i] = entries[i].value;
    return result;
}

int CDriver::DeviceRead(uint32_t kind, uint32_t address, void* buffer, uint32_t size, uint32_t deviceIndex)
{
    // Memory transfers ask only for an attached driver, answer kFailure without one, and are not
    // shown to the observer.
    if (!m_driver)
        return kFailure;
    const int result = NtStatusToErrorCode(
        m_driver->Read(kind, address, static_cast<uint8_t*>(buffer), size, deviceIndex, 0));
    NoteAnswer(result);
    return result;
}

int CDriver::DeviceWrite(uint32_t kind, uint32_t address, const void* buffer, uint32_t size,
                         uint32_t deviceIndex, uint32_t verify)
{
    if (!m_driver)
        return kFailure;
    const int result = NtStatusToErrorCode(
        m_driver->Write(kind, address, static_cast<const uint8_t*>(buffer), size, deviceIndex, verify != 0));
    NoteAnswer(result);
    return result;
}

NtStatus CDriver::RegisterRemoteEvent(devicedriver::RemoteEventPtr& slot, uint32_t creation, uint32_t eventId,
                                      uint32_t resetKind, uint32_t initialState)
{
    // Both remote event calls return the driver's raw status, so callers must not compare it with
    // the library's return codes.
    if (!m_driver)
        return kStatusNoSuchDevice;
    return m_driver->RegisterRemoteEvent(slot, creation, eventId, resetKind, initialState);
}

NtStatus CDriver::UnregisterRemoteEvent(devicedriver::RemoteEventPtr& slot, uint32_t mode)
{
    return m_driver ? m_driver->UnregisterRemoteEvent(slot, mode) : kStatusNoSuchDevice;
}

int CDriver::QueryDriverValue(uint32_t id, uint32_t* value)
{
    return NtStatusToErrorCode(m_driver ? m_driver->QueryDriverValue(id, value) : kStatusNoSuchDevice);
}
