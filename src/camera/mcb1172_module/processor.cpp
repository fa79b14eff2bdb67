/*
 * Packs steps into one message for the driver and reads the processor's registers over I2C. Write,
 * Tell and TellAndExecute all end in Send, and ReadState builds on ReadByte and Read.
 */
#include "camera/mcb1172_module/processor.h"

#include <algorithm>
#include <cstring>
#include <vector>

namespace camera::mcb1172 {

void Processor::Send(std::initializer_list<Record> program)
{
    constexpr Record end{};
    // Counts its own two bytes and the closing record: one step makes 2 + 2 * 4 = 10.
    const auto length = static_cast<uint16_t>(sizeof(uint16_t) + (program.size() + 1) * sizeof(Record));
    std::vector<uint8_t> message(length);
    std::memcpy(message.data(), &length, sizeof length);
    uint8_t* next = message.data() + sizeof length;
    for (const Record& record : program) {
        std::memcpy(next, &record, sizeof record);
        next += sizeof record;
    }
    // An all-zero record closes the program.
    std::memcpy(next, &end, sizeof end);
    Check(m_device.driver.SendModuleMessage(message.data()));
}

void Processor::TellAndExecute(Command command, uint8_t value, uint8_t code)
{
    // These are two messages, and the lock keeps another thread that takes it from getting between
    // them. It is recursive, so a caller may hold it already.
    const std::lock_guard lock(exchange);
    Tell(command, value);
    Send({Record::Execute(code)});
}

void Processor::Read(uint8_t address, std::span<uint8_t> bytes)
{
    constexpr uint8_t busAddress = 0x1F;
    std::vector<uint8_t> answer(bytes.size() + 1); // an echo comes first
    Check(m_device.driver.ReadI2C(busAddress, address, uint32_t(answer.size()), answer.data(),
                                  m_device.link.board.sensorId));
    std::ranges::copy(std::span(answer).subspan(1), bytes.begin());
}

uint8_t Processor::ReadByte(uint8_t address)
{
    uint8_t value = 0;
    Read(address, {&value, 1});
    return value;
}

uint8_t Processor::ReadState()
{
    const uint8_t state = ReadByte(State);
    const uint8_t upper = state >> 4, lower = state & 0x0F;
    const bool hasVariants = upper >= 1 && upper <= 3;
    // 0x14 passes; 0x15 and 0x81 throw, as only 1 to 3 have variants, up to 4.
    Require(upper <= 9 && lower <= (hasVariants ? 4 : 0), kFailure);
    return state;
}

}
