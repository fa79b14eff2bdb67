/*
 * Carries out requests to one camera and describes its next image. Components are asked first, in
 * a fixed order with the chip last; what none of them takes is handled here or by the firmware.
 * Register requests in their several layouts all end in the chip's Transfer. For an image the kept
 * command buffers run first, then the chip describes its output, lens blur and column pattern are
 * added, and the firmware processes the result. The public methods take one mutex that is not
 * recursive, and the private ones count on it being held, so neither kind may call a public one
 * under the lock.
 */
#include "drivers/sim/electronics.h"

#include <algorithm>
#include <cstddef>

namespace sim {
namespace {

constexpr uint16_t kFpgaMessage = 0x1440;
constexpr uint32_t kLinkState = 0x121, kLinkInStep = 0x300; // FPGA

constexpr uint8_t kWrite = 1, kRead = 2; // operation of a bus request, and of a message to the FPGA
constexpr uint8_t kQuery = 1;            // type of a command buffer; 2 writes

size_t RegisterWidth(BusRegisters registers)
{
    return registers == BusRegisters::Bytes ? 1 : registers == BusRegisters::Words ? 2 : 4;
}

}

Electronics::Electronics(const Sensor& sensor, const Board& board, bool plainChip)
    : m_sensor(sensor), m_board(board), m_plainChip(plainChip || !sensor.model->make)
{
    // Fixed here once and not again in PowerUp, which therefore counts on fixed values outlasting
    // ForgetAll.
    m_registers.Fix(Camera::Fpga, kLinkState, kLinkInStep);
    PowerUp();
}

void Electronics::PowerUp()
{
    const std::lock_guard lock(m_mutex);
    m_registers.ForgetAll();
    // Replacing the firmware drops its features, hot pixel words, trigger count and sequencer
    // together. m_hotPixels, m_columnPattern and the lens's sharpest position are not touched
    // here, so what tests have set stays.
    m_firmware.emplace(m_sensor, m_board);
    m_lens.position = 0;
    m_situation = {};

    const Socket socket{m_sensor, m_board, m_registers, m_lens};
    // From here until the new chip is stored, m_chip points to a destroyed object; only the lock
    // keeps other threads from using it.
    m_components.clear();
    for (const AddOn* addOn = AddOn::first; addOn; addOn = addOn->next) {
        if (m_board.capabilities & addOn->capability)
            m_components.push_back(addOn->make(socket));
    }
    auto chip = m_plainChip ? Make<PlainChip>(socket) : m_sensor.model->make(socket);
    // The plain pointer is taken before the move. It stays good when the vector grows, as only the
    // owning pointers move, and it ends with the next clear. Added last, the chip is asked after
    // the add-ons, so these can take a request before it.
    m_chip = chip.get();
    m_components.push_back(std::move(chip));
    // Started only when the whole list is made, not one by one as they are added.
    for (const auto& component : m_components)
        component->PowerUp();
}

void Electronics::Calibrate(MemoryKind kind, Buffer memory) const
{
    const std::lock_guard lock(m_mutex);
    for (const auto& component : m_components)
        component->Calibrate(kind, memory);
}

// ---- Requests

std::optional<NtStatus> Electronics::Answer(uint32_t code, Buffer buffer)
{
    const std::lock_guard lock(m_mutex);
    // The first component that gives a status ends the search, so a component can take over even
    // the codes handled below.
    for (const auto& component : m_components) {
        if (const auto status = component->Request(code, buffer))
            return status;
    }
    // Clips the offset to the buffer's size: one byte with an offset of 2 gives an empty span,
    // where subspan alone would be undefined.
    const auto from = [&](size_t offset) { return buffer.subspan(std::min(offset, buffer.size())); };
    switch (code) {
    case request::BusRegister:
        return Bus(buffer);
    case request::RegisterList:
        return List(buffer);
    case request::CommandBuffer:
        return Commands(buffer);
    case request::SetFeature:
    case request::GetFeature:
        return Feature(buffer, code == request::SetFeature);
    case request::ModuleMessage:
        m_chip->ModuleMessage(from(sizeof(uint16_t)));
        return kStatusSuccess;
    case request::ShortMessage:
        // Unlike the two longer forms below, a short message succeeds even if nobody knows its
        // number.
        Message(buffer);
        return kStatusSuccess;
    case request::SendMessage:
    case request::ExchangeMessage:
        if (Message(from(offsetof(CameraMessageRequest, message))))
            return kStatusSuccess;
        return std::nullopt;
    default:
        return std::nullopt;
    }
}

// The value goes in and comes out through the same four bytes, high byte first. It is written back
// even if the chip did not answer, so callers must look at the result before they use it.
bool Electronics::TransferWord(uint32_t device, uint32_t address, bool write, uint32_t& value)
{
    uint8_t bytes[sizeof value];
    PutBigEndian(bytes, value);
    const bool answered = m_chip->Transfer({device, address, write, bytes, sizeof bytes});
    value = BigEndian(bytes);
    return answered;
}

NtStatus Electronics::Bus(Buffer request)
{
    auto bus = Load<BusRegisterRequest>(request, 0);
    if (request.size() < sizeof bus || bus.length > sizeof bus.data)
        return kStatusInvalidParameter;
    constexpr uint8_t kTwoAddressBytes = 4; // else the chip hears only the lower one
    // Without the flag an address of 0x3012 reaches the chip as 0x12.
    const uint16_t address = bus.flags & kTwoAddressBytes ? bus.address : bus.address & 0xFF;
    const Access access{bus.device, address, bus.operation == kWrite, Buffer(bus.data, bus.length),
                        RegisterWidth(m_sensor.model->busRegisters)};
    if (!m_chip->Transfer(access))
        return kStatusFailed;
    // The chip worked on the local copy, so what it read reaches the caller only here. After a
    // failure the request stays as it came.
    Store(request, 0, bus);
    return kStatusSuccess;
}

NtStatus Electronics::List(Buffer request)
{
    constexpr size_t start = offsetof(RegisterListRequest, entries);
    const auto list = Load<RegisterListRequest>(request, 0);
    // Dividing the room instead of multiplying the count keeps a huge count from overflowing. The
    // size test has to stand first, or the subtraction could wrap around.
    if (request.size() < sizeof list || list.count > (request.size() - start) / sizeof(RegisterListEntry))
        return kStatusInvalidParameter;
    const uint32_t device = m_sensor.model->hasSpi ? Camera::Spi : Camera::Fpga;
    for (size_t n = 0; n < list.count; ++n) {
        const size_t at = start + n * sizeof(RegisterListEntry);
        const auto entry = Load<RegisterListEntry>(request, at);
        uint32_t value = entry.value;
        // Stops at the first entry that fails. Those before it have taken effect and hold their
        // results; those after it are untouched.
        if (!TransferWord(device, entry.address, list.direction != 0, value))
            return kStatusFailed;
        Store(request, at, RegisterListEntry{entry.address, value});
    }
    return kStatusSuccess;
}

NtStatus Electronics::Commands(Buffer request)
{
    const auto header = Load<CommandBufferHeader>(request, 0);
    if (request.size() < sizeof header + header.used)
        return kStatusInvalidParameter;
    // Buffers for a set are only kept here. NextImage runs them later through Execute, not through
    // this method, which would keep them again.
    if (!Sequencer::IsForASet(header))
        return Execute(request);
    m_firmware->sequencer.Keep(request);
    return kStatusSuccess;
}

NtStatus Electronics::Execute(Buffer commandBuffer)
{
    const auto header = Load<CommandBufferHeader>(commandBuffer, 0);
    Buffer records = commandBuffer.subspan(sizeof header, header.used);
    while (records.size() >= sizeof(CommandRecord)) {
        const size_t length = Load<CommandRecord>(records, 0).length;
        // The length includes the record's own header. One of 0 would keep the loop in place for
        // ever, and one past the end would take bytes that are not the record's. Records before a
        // bad one have already been carried out.
        if (length < sizeof(CommandRecord) || length > records.size())
            return kStatusInvalidParameter;
        if (const NtStatus status = Command(header, records.first(length)))
            return status;
        records = records.subspan(length);
    }
    return kStatusSuccess;
}

// The body holds the address bytes, then the data. Only a body too short for both, or a failed
// feature, ends the buffer; a transfer that the chip refuses is noted in the record's status, and
// the next record still runs.
NtStatus Electronics::Command(const CommandBufferHeader& header, Buffer record)
{
    constexpr uint8_t i2c = 1, features = 3, flash = 4; // buses
    auto command = Load<CommandRecord>(record, 0);
    const Buffer body = record.subspan(sizeof command);
    if (body.size() < size_t{command.addressLength} + command.dataLength)
        return kStatusInvalidParameter;
    if (header.bus == features)
        return Feature(body.subspan(command.addressLength, command.dataLength), true);
    if (header.bus == flash)
        return kStatusSuccess;

    const uint32_t onSpi = m_sensor.model->hasSpi ? Camera::Spi : Camera::SensorChip;
    // The data is a view into the record, so a read lands in the caller's buffer directly. The
    // width is rounded up to whole bytes: 12 bits give (12 + 7) / 8 = 2, and 0 bits still give 1.
    Access access{
        .device = header.bus == i2c ? command.command : onSpi,
        .address = BigEndian(body.first(command.addressLength)),
        .write = header.type != kQuery,
        .data = body.subspan(command.addressLength, command.dataLength),
        .width = std::max<size_t>(1, (command.dataBits + 7) / 8),
    };
    if (command.flag) { // low byte first
        access.device = Camera::TimerWords;
        access.width = sizeof(uint32_t);
        // Turns 78 56 34 12 into 12 34 56 78 for the chip. The same step after the transfer
        // returns a read low byte first and puts written data back as it came.
        std::ranges::reverse(access.data);
    }
    command.status = !m_chip->Transfer(access);
    if (command.flag)
        std::ranges::reverse(access.data);
    Store(record, 0, command);
    return kStatusSuccess;
}

NtStatus Electronics::Feature(Buffer request, bool write)
{
    auto header = Load<FeatureHeader>(request, 0);
    if (request.size() < sizeof header)
        return kStatusInvalidParameter;
    const Buffer parameters = request.subspan(sizeof header);
    const auto answers = [&](const auto& component) { return component->Feature(header, parameters, write); };
    // none_of stops at the first component that takes the feature, and the firmware gets only what
    // is left. Header and parameters are changed in place; the header is a copy and has to be
    // stored afterwards.
    if (std::ranges::none_of(m_components, answers)) {
        if (write)
            m_firmware->SetFeature(header, parameters);
        else
            m_firmware->GetFeature(header, parameters);
    }
    Store(request, 0, header);
    return kStatusSuccess;
}

bool Electronics::Message(Buffer message)
{
    const auto number = Load<uint16_t>(message, 0);
    if (std::ranges::any_of(m_components, [&](const auto& each) { return each->Message(number, message); }))
        return true;
    switch (number) {
    case kClockMessage:
        m_registers.Set(Camera::Fpga, Registers::kBoardClock, Load<uint16_t>(message, 4));
        if (Load<uint8_t>(message, 2) == 0)
            m_registers.Set(Camera::Fpga, Registers::kSensorClock, Load<uint16_t>(message, 4));
        return true;
    case kSupplyMessage: {
        // A set bit means a supply that is off. With 0110 in the register and 0010 meant,
        // switching on leaves 0100 and switching off leaves 0110.
        const uint32_t off = m_registers.Get(Camera::Fpga, Registers::kSuppliesOff);
        const uint32_t meant = Load<uint8_t>(message, 3);
        const bool on = Load<uint8_t>(message, 2) == 1;
        m_registers.Set(Camera::Fpga, Registers::kSuppliesOff, on ? off & ~meant : off | meant);
        return true;
    }
    case kFpgaMessage: {
        const auto operation = Load<uint16_t>(message, 6);
        auto value = Load<uint32_t>(message, 10);
        // Any other operation leaves the value as it was, and the message still counts as handled.
        if (operation == kWrite || operation == kRead)
            TransferWord(Camera::Fpga, Load<uint16_t>(message, 8), operation == kWrite, value);
        Store(message, 10, value);
        return true;
    }
    default:
        return false;
    }
}

// ---- Images

bool Electronics::PassesTrigger()
{
    const std::lock_guard lock(m_mutex);
    return m_firmware->PassesTrigger();
}

std::optional<Delivery> Electronics::NextImage(const Situation& situation)
{
    const std::lock_guard lock(m_mutex);
    m_situation = situation;
    // Has to come before Describe, so that the registers written by the kept commands already hold
    // for this image. A failed buffer does not stop the image.
    for (auto& commandBuffer : m_firmware->sequencer.ForNextImage())
        Execute(commandBuffer);
    auto output = m_chip->Describe(situation);
    if (!output)
        return std::nullopt;

    output->blur += m_lens.Blur();
    if (m_columnPattern != 0) {
        // Strength and the chip's own function are copied into the new one, since it can be called
        // after the lock is released and replaces the function that it calls.
        output->columnOffset = [strength = m_columnPattern, ofChip = output->columnOffset](int column) {
            return strength * ColumnPatternValue(column) + (ofChip ? ofChip(column) : 0);
        };
    }
    Delivery delivery = m_firmware->Process(std::move(*output), situation);
    // Counts the rows after crop, line scan and reduction, which is why Process has to run first.
    if (delivery.output.awaitsAllRows && delivery.output.rows.Count() < situation.height)
        return std::nullopt;
    if (!delivery.output.hidesHotPixels)
        delivery.hotPixels = m_hotPixels;
    return delivery;
}

void Electronics::ImageSent()
{
    const std::lock_guard lock(m_mutex);
    // NextImage reports nothing as sent, so the caller has to do it here.
    m_chip->ImageSent();
    m_firmware->sequencer.ImageSent();
}

// ---- For tests

std::optional<Output> Electronics::Programmed() const
{
    const std::lock_guard lock(m_mutex);
    Situation next = m_situation;
    next.lineBytes = 0; // not known before there is a buffer
    // What the chip alone would send: no lens blur, column pattern or firmware is applied. After a
    // power-up and before an image it starts from an empty situation.
    return m_chip->Describe(next);
}

uint32_t Electronics::Register(uint32_t device, uint32_t address) const
{
    const std::lock_guard lock(m_mutex);
    return m_registers.Get(device, address);
}

Registers::Values Electronics::AllRegisters() const
{
    const std::lock_guard lock(m_mutex);
    return m_registers.All();
}

void Electronics::FixRegister(uint32_t device, uint32_t address, uint32_t value)
{
    const std::lock_guard lock(m_mutex);
    m_registers.Fix(device, address, value);
}

double Electronics::LensPosition() const
{
    const std::lock_guard lock(m_mutex);
    return m_lens.position;
}

void Electronics::SharpestAt(double position)
{
    const std::lock_guard lock(m_mutex);
    m_lens.sharpest = position;
}

void Electronics::SetHotPixels(std::vector<Pixel> pixels)
{
    const std::lock_guard lock(m_mutex);
    m_hotPixels = std::move(pixels);
}

void Electronics::SetColumnPattern(double strength)
{
    const std::lock_guard lock(m_mutex);
    m_columnPattern = strength;
}

}
