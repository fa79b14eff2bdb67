#include "drivers/sim/camera.h"

#include "devicedriver/lost_requests.h"
#include "devicedriver/user_space/capture_requests.h"

#include <vyra/vyra.h>

#include <algorithm>
#include <cstddef>
#include <cstring>

namespace sim {
namespace {

// Camera messages; the number's low byte is 0x40 in all of them.
constexpr uint16_t kTriggerMessage = 0x0A40, kMulticastMessage = 0xA740;

template <size_t N>
void SetText(char (&target)[N], const std::string& text)
{
    std::memset(target, 0, N);
    std::memcpy(target, text.data(), std::min(text.size(), N));
}

size_t MemorySize(uint32_t kind)
{
    constexpr uint32_t lensMemory = 22; // tells the type of the liquid lens
    switch (kind) {
    case CameraIdByte:
        return 1;
    case PortSettings:
        return 8;
    case lensMemory:
        return 15;
    case UserEeprom:
        return 64;
    case UserMemory:
        return 512;
    case ParameterSets:
        return 1024;
    case HotPixelMemory:
        return 4096;
    case CameraInformation:
        return sizeof(CameraInformationBlock);
    case BoardMemory:
        return 0x2000;
    case PersistentMemory:
    case FactoryBlocks: // with room for the fixed pattern
        return 0x10000;
    default:
        return 0;
    }
}

}

CameraState::CameraState(const CameraOptions& wanted, bool network, uint32_t number, bool recording)
    : options(wanted),
      sensor(FindSensor(wanted.sensorId)),
      board(ChooseBoard(*sensor.model, wanted, network)),
      gigE(network),
      index(number),
      m_network{.address = 127 | (number + 20) << 24},
      m_recording(recording)
{
    FillMemory();
}

uint64_t CameraState::PixelTypes() const
{
    using namespace pixels;
    const uint64_t usual = sensor.colour ? Bayer8 | Bayer10 | Bayer12 : Raw8 | Raw10 | Raw12;
    return (sensor.model->pixelTypes ? sensor.model->pixelTypes : usual) | board.pixelTypes;
}

void CameraState::FillMemory()
{
    BoardEepromRecord eeprom{};
    SetText(eeprom.serial, options.serial);
    SetText(eeprom.maker, "Simulation");
    SetText(eeprom.version, "V2.0");
    SetText(eeprom.date, "01.01.2024");
    eeprom.cameraId = static_cast<uint8_t>(options.cameraId);
    eeprom.boardType = board.type;
    Memory(BoardMemory, kEepromAddress, {reinterpret_cast<uint8_t*>(&eeprom), sizeof eeprom}, true);
    Memory(CameraIdByte, 0, {&eeprom.cameraId, 1}, true);

    CameraInformationBlock information{};
    information.status = board.blockStatus;
    information.flags = board.blockFlags;
    Memory(CameraInformation, 0, {reinterpret_cast<uint8_t*>(&information), sizeof information}, true);
}

std::optional<CameraInfoRecord> CameraState::ListEntry() const
{
    const uint32_t key = m_key;
    if (key == 0)
        return std::nullopt;
    CameraInfoRecord record{};
    record.cameraId = CameraId();
    record.deviceId = index;
    record.listedSensorId = sensor.id;
    record.inUse = keyInUse == key;
    SetText(record.serial, options.serial);
    const std::string model = options.model.empty() ? sensor.FullName() : options.model;
    SetText(record.model, model);
    SetText(record.fullModelName, model);
    record.status = options.status;
    record.boardType = board.type;
    record.sensorId = sensor.id;
    constexpr uint32_t fastLink = 8;
    record.linkKind = m_port == UsbPort::Fast ? fastLink : 0;
    std::memcpy(record.uniqueKey, &key, sizeof key);
    return record;
}

uint8_t CameraState::CameraId() const
{
    uint8_t cameraId = 0;
    const_cast<CameraState*>(this)->Memory(CameraIdByte, 0, {&cameraId, 1}, false);
    return cameraId;
}

void CameraState::SetCameraId(uint8_t cameraId)
{
    Memory(CameraIdByte, 0, {&cameraId, 1}, true);
}

void CameraState::PlugIn()
{
    static std::atomic<uint32_t> last{0};
    electronics.PowerUp();
    pins.PowerUp();
    m_key = ++last;
}

void CameraState::PullOut()
{
    m_key = 0;
}

void CameraState::MoveTo(UsbPort port)
{
    m_port = port;
    const std::lock_guard lock(m_mutex);
    auto& memory = m_memory[CameraInformation];
    auto information = Load<CameraInformationBlock>(memory, 0);
    constexpr uint32_t links = Board::kSlowLink | Board::kFastLink;
    if (information.flags & links)
        information.flags =
            (information.flags & ~links) | (port == UsbPort::Fast ? Board::kFastLink : Board::kSlowLink);
    Store(memory, 0, information);
}

NtStatus CameraState::Memory(uint32_t kind, uint32_t address, std::span<uint8_t> data, bool write)
{
    const std::lock_guard lock(m_mutex);
    const size_t size = MemorySize(kind);
    if (address > size || data.size() > size - address)
        return kStatusInvalidParameter;
    std::vector<uint8_t>& memory = m_memory[kind];
    if (memory.size() < size) {
        memory.resize(size);
        electronics.Calibrate(static_cast<MemoryKind>(kind), memory);
    }
    if (write)
        std::ranges::copy(data, memory.begin() + address);
    else
        std::copy_n(memory.begin() + address, data.size(), data.begin());
    return kStatusSuccess;
}

NtStatus CameraState::MemoryRequest(Buffer buffer, bool write)
{
    if (buffer.size() < sizeof(DeviceMemoryHeader))
        return kStatusInvalidParameter;
    auto header = Load<DeviceMemoryHeader>(buffer, 0);
    if (header.size > buffer.size() - sizeof header)
        return kStatusInvalidParameter;
    header.status = Memory(header.kind, header.address, buffer.subspan(sizeof header, header.size), write);
    Store(buffer, 0, header);
    return kStatusSuccess;
}

NtStatus CameraState::BoardInformation(Buffer buffer) const
{
    BoardInformationRecord record{};
    record.flags = 0x08 | (sensor.colour ? 0x10 : 0) | (sensor.model->isCcd ? 0x20 : 0);
    record.boardType = board.type;
    record.usbProductId = options.usbProductId;
    record.sensorId = sensor.id;
    SetText(record.serial, options.serial);
    record.triggerInputs = 0x7;
    record.gpioInputs = record.gpioOutputs = pins.All();
    record.sensorBusAddress = sensor.model->busAddress;
    record.linkFlags = (m_port == UsbPort::Fast ? 0x04 : 0) | (board.blockStatus ? 0x08 : 0);
    Store(buffer, 0, record);
    return kStatusSuccess;
}

// Messages to the camera's processor that don't concern the sensor. Those for trigger, pins and multicast
// have an effect; the others change nothing that can be seen from here.
NtStatus CameraState::Message(Buffer buffer, Capture& capture)
{
    constexpr size_t start = offsetof(CameraMessageRequest, message);
    const auto number = Load<uint16_t>(buffer, start);
    if (number == kTriggerMessage) {
        pins.CountTrigger();
        capture.Trigger();
        Store<uint8_t>(buffer, start + 4, 1);
    } else if (number == kMulticastMessage) {
        const std::lock_guard lock(m_mutex);
        m_network.streamsToGroup = Load<uint8_t>(buffer, start + 3) != 0;
    } else if (buffer.size() >= sizeof(CameraMessageRequest)) {
        pins.Answer(number, buffer.subspan(start));
    }
    return kStatusSuccess;
}

NtStatus CameraState::PixelClock(Buffer buffer)
{
    const std::lock_guard lock(m_mutex);
    const auto clock = Load<uint32_t>(buffer, 0);
    if (clock == request::kQueryPixelClock)
        Store(buffer, 0, m_pixelClock);
    else
        m_pixelClock = clock;
    return kStatusSuccess;
}

NtStatus CameraState::Answer(uint32_t code, Buffer buffer, Capture& capture, RemoteEvents& events)
{
    constexpr uint32_t revision = 0x40001;
    if (code == request::SetFeature && gigE &&
        Load<FeatureHeader>(buffer, 0).group == ImageMemory::kFeatures) {
        capture.MemoryCommand(buffer.subspan(sizeof(FeatureHeader)));
        return kStatusSuccess;
    }
    if (const auto status = electronics.Answer(code, buffer))
        return *status;
    switch (code) {
    case request::BoardInformation:
        return BoardInformation(buffer);
    case request::ReadMemory:
    case request::WriteMemory:
        return MemoryRequest(buffer, code == request::WriteMemory);
    case request::SendMessage:
    case request::ExchangeMessage:
        return Message(buffer, capture);
    case request::Capabilities:
        Store(buffer, 0, PixelTypes());
        return kStatusSuccess;
    case request::PixelClock:
        return PixelClock(buffer);
    case request::DriverTimeout:
        if (const auto wanted = Load<uint32_t>(buffer, 0); wanted != 0) // 0 only asks
            m_timeoutMs = wanted;
        Store(buffer, 0, m_timeoutMs);
        return kStatusSuccess;
    case request::DriverRevision:
        Store(buffer, 0, revision);
        return kStatusSuccess;
    case request::RegisterEvent:
        return events.Register(Load<RemoteEventDescriptor>(buffer, 0));
    case request::UnregisterEvent:
        return events.Unregister(Load<RemoteEventDescriptor>(buffer, 0));
    case request::CaptureTiming:
        capture.ApplyTiming(Load<CaptureTimingRecord>(buffer, 0));
        return kStatusSuccess;
    case request::IoBlock:
        pins.SetFlash(Load<CaptureIoBlock>(buffer, 0));
        return kStatusSuccess;
    case request::LinkState:
    case request::EventConfiguration:
        return kStatusSuccess;
    default:
        return devicedriver::AnswerCaptureRequest(&capture, code, buffer, kStatusFailed)
            .value_or(kStatusNotImplemented);
    }
}

// Blocks of network cameras: the request tells the tag behind its header, the block comes back at the start.
NtStatus CameraState::Configuration(Buffer buffer, bool write)
{
    constexpr size_t start = sizeof(ConfigurationHeader);
    const auto tag = Load<uint32_t>(buffer, start);
    const size_t size = tag == UserBlock ? UserConfigurationBlock::kSize : sizeof(RevisionConfigurationBlock);
    if (tag < EepromBlock || tag > UserBlock || buffer.size() < start + size)
        return kStatusInvalidParameter;
    if (write && tag == EepromBlock)
        SetCameraId(static_cast<uint8_t>(Load<EepromConfigurationBlock>(buffer, start).cameraId));
    const uint8_t cameraId = CameraId();
    const std::lock_guard lock(m_mutex);
    const Buffer request = buffer.subspan(start, size);
    // Several blocks of a tag are told apart by the words behind it.
    const uint32_t selector = tag == UserBlock || tag == RegisterBlock ? Load<uint32_t>(request, 8) : 0;
    std::vector<uint8_t>& block = m_blocks[{tag, selector}];
    if (write) {
        block.assign(request.begin(), request.end());
        return kStatusSuccess;
    }
    if (block.empty())
        block = FirstBlock(tag, request);
    std::ranges::copy(block, buffer.begin());
    if (tag == EepromBlock)
        Store(buffer, offsetof(EepromConfigurationBlock, cameraId), cameraId);
    return kStatusSuccess;
}

// Addresses, and the group to which the camera streams.
NtStatus CameraState::ConfigureIp(Buffer buffer)
{
    constexpr size_t start = sizeof(IpConfigurationHeader);
    const auto command = Load<IpConfigurationHeader>(buffer, 0).command;
    const std::lock_guard lock(m_mutex);
    if (command == VY_IP_CONFIG_SET_MULTICAST) {
        m_network.group = Load<uint32_t>(buffer, start);
        m_network.streamsToGroup = Load<uint8_t>(buffer, start + 5) != 0;
    } else if (command == VY_IP_CONFIG_SET) {
        m_network.address = Load<uint32_t>(buffer, start);
        m_network.netmask = Load<uint32_t>(buffer, start + 4);
        m_network.gateway = Load<uint32_t>(buffer, start + 8);
    } else {
        return kStatusNotImplemented;
    }
    return kStatusSuccess;
}

NtStatus CameraState::DeviceInformation(Buffer buffer) const
{
    constexpr uint32_t inUseFlag = 0x400, multicastFlag = 0x80;
    constexpr uint16_t mbitPerSecond = 1000, sixteenthsOfDegree = 415;
    VY_DEVICE_INFO info{};
    info.id = CameraId();
    const std::lock_guard lock(m_mutex);
    SetText(info.serial, options.serial);
    info.type = board.type;
    info.sensor_id = sensor.id;
    info.flags = (InUse() ? inUseFlag : 0) | (m_network.streamsToGroup ? multicastFlag : 0);
    info.temperature = sixteenthsOfDegree;
    info.link = mbitPerSecond;
    info.ip = info.own_ip = m_network.address;
    info.mask = info.own_mask = m_network.netmask;
    info.group = m_network.group;
    info.adapter_link = mbitPerSecond;
    info.adapter_ip = 127 | 1 << 24; // this machine, so that groups can really be joined
    info.adapter_mask = m_network.netmask;
    Store(buffer, 0, info);
    return kStatusSuccess;
}

std::vector<uint8_t> CameraState::FirstBlock(uint32_t tag, std::span<const uint8_t> request) const
{
    std::vector<uint8_t> block(request.begin(), request.end());
    if (tag == EepromBlock) {
        Store(block, 0, EepromConfigurationBlock{});
    } else if (tag == RevisionBlock) {
        RevisionConfigurationBlock revision{};
        SetText(revision.serial, options.serial);
        SetText(revision.maker, "Simulation");
        SetText(revision.version, "V1.0");
        SetText(revision.date, "01.01.2024");
        revision.boardType = board.type;
        Store(block, 0, revision);
    }
    return block;
}

void CameraState::Log(uint32_t code, std::span<const uint8_t> buffer)
{
    if (!m_recording)
        return;
    // Completions come with each image, in a buffer with room for hundreds.
    if (code == request::Completions) {
        const size_t used = sizeof(CompletionHeader) +
                            sizeof(CompletionRecord) * size_t{Load<CompletionHeader>(buffer, 0).count};
        buffer = buffer.first(std::min(buffer.size(), used));
    }
    const std::lock_guard lock(m_mutex);
    m_requests.push_back({code, {buffer.begin(), buffer.end()}});
}

std::vector<Request> CameraState::Requests() const
{
    const std::lock_guard lock(m_mutex);
    return m_requests;
}

void CameraState::ForgetRequests()
{
    const std::lock_guard lock(m_mutex);
    m_requests.clear();
}

void CameraState::FailRequest(uint32_t n, uint32_t status, bool withRepetition)
{
    const std::lock_guard lock(m_mutex);
    m_failAt = n;
    m_failStatus = status;
    m_stillFailing = 0;
    m_failsRepetition = withRepetition;
    m_awaitedRepetition.reset();
}

void CameraState::LoseAnswer(uint32_t n)
{
    const std::lock_guard lock(m_mutex);
    m_loseAnswerAt = n;
}

// The driver itself keeps buffers and events, without the cable. The next answer gets lost in place of
// theirs.
bool CameraState::LosesAnswer(uint32_t code)
{
    constexpr uint32_t kLocal[]{request::RegisterBuffers, request::UnregisterBuffers, request::Completions,
                                request::RegisterEvent,   request::UnregisterEvent,   request::CaptureEvents};
    const bool isLocal = std::ranges::count(kLocal, code) != 0;
    const std::lock_guard lock(m_mutex);
    if (m_loseAnswerAt == 0 || (m_loseAnswerAt == 1 && isLocal))
        return false;
    return --m_loseAnswerAt == 0;
}

void CameraState::FailInARow(uint32_t requests)
{
    const std::lock_guard lock(m_mutex);
    m_failInARow = requests;
}

void CameraState::Override(uint32_t code, OwnAnswer answer)
{
    const std::lock_guard lock(m_mutex);
    m_overrides[code] = std::move(answer);
}

bool CameraState::Fails(uint32_t code, std::span<const uint8_t> buffer)
{
    if (m_awaitedRepetition && m_awaitedRepetition->code == code &&
        std::ranges::equal(m_awaitedRepetition->bytes, buffer)) {
        m_awaitedRepetition.reset();
        return true;
    }
    if (m_failAt > 0 && --m_failAt == 0) {
        m_stillFailing = m_failInARow;
        if (m_failsRepetition && devicedriver::MayComeTwice(code, buffer))
            m_awaitedRepetition = {code, {buffer.begin(), buffer.end()}};
    }
    if (m_stillFailing == 0)
        return false;
    --m_stillFailing;
    return true;
}

std::optional<NtStatus> CameraState::TestAnswer(uint32_t code, Buffer buffer)
{
    std::unique_lock lock(m_mutex);
    if (Fails(code, buffer))
        return m_failStatus;
    const auto own = m_overrides.find(code);
    if (own == m_overrides.end() || !own->second)
        return std::nullopt;
    const OwnAnswer answer = own->second;
    lock.unlock();
    const NtStatus status = answer(buffer);
    return status == kStatusPending ? std::nullopt : std::optional(status);
}

ImageWishes CameraState::Wishes() const
{
    const std::lock_guard lock(m_mutex);
    return m_wishes;
}

ImageWishes CameraState::TakeWishes()
{
    const std::lock_guard lock(m_mutex);
    const ImageWishes wishes = m_wishes;
    if (!wishes.silent) {
        m_wishes.lost = m_wishes.failure = 0;
        m_wishes.damaged = false;
    }
    return wishes;
}

void CameraState::ChangeWishes(const std::function<void(ImageWishes&)>& change)
{
    const std::lock_guard lock(m_mutex);
    change(m_wishes);
}

NtStatus Session::Control(uint32_t code, Buffer buffer)
{
    if (m_gone)
        return kStatusNoSuchDevice;
    m_camera->Log(code, buffer);
    if (const auto status = m_camera->TestAnswer(code, buffer))
        return *status;
    const bool isAnswerLost = m_camera->LosesAnswer(code);
    const NtStatus status = CarryOut(code, buffer);
    if (!isAnswerLost)
        return status;
    std::ranges::fill(buffer, 0xEE);
    return kStatusIoError;
}

NtStatus Session::CarryOut(uint32_t code, Buffer buffer)
{
    if (code != request::InUse)
        return m_camera->Answer(code, buffer, m_capture, m_events);
    SetInUse(Load<uint32_t>(buffer, 0) != 0);
    return kStatusSuccess;
}

// Of its own plugging: the camera may have been pulled out, and be in use again.
void Session::SetInUse(bool inUse)
{
    uint32_t own = m_key;
    if (inUse)
        m_camera->keyInUse = own;
    else
        m_camera->keyInUse.compare_exchange_strong(own, 0);
}

void Session::Trigger()
{
    m_camera->pins.CountTrigger();
    if (m_camera->electronics.PassesTrigger())
        m_capture.Trigger();
}

void Session::PullOut()
{
    m_capture.End(); // first: whoever hears that the camera is gone frees its buffers
    m_gone = true;
}

}
