// The command channel: the camera's firmware reads and writes a sensor's registers for us, singly or in
// batches.
#pragma once

#include "devicedriver/requests.h"

#include <array>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>

class CDriver;
namespace sequencer {
class SequencerObserver;
}

enum class ByteOrder
{
    HighFirst,
    LowFirst,
};

// The chip behind a channel: its bus, and how addresses and data travel there.
struct CommandBus
{
    uint8_t busType = 0; // 0 serial peripheral interface, 1 I2C, 3 device features, 4 flash parameters
    uint8_t addressBytes = 0;
    uint8_t addressBits = 0;
    uint8_t dataBytes = 0;
    uint8_t dataBits = 0;
    uint8_t command = 0; // on I2C the chip's 7-bit address
    ByteOrder addressOrder = ByteOrder::HighFirst;
    ByteOrder dataOrder = ByteOrder::HighFirst;
    uint32_t clock = 0; // Hz
    uint16_t option = 0;
};

// What a single access may do differently from the channel's own settings.
struct CommandOptions
{
    std::optional<uint8_t> command;
    uint8_t flag = 0;
    uint8_t transferMode = 2; // 0 to 2
};

// Not locked: one thread at a time, as for all calls on one camera.
class CRequestManager
{
public:
    CRequestManager(CDriver& driver, const CommandBus& bus);
    CRequestManager(const CRequestManager& other); // another, empty channel to the same chip
    CRequestManager& operator=(const CRequestManager&) = delete;
    ~CRequestManager();

    // Between these two, writes are only collected, and reads are refused.
    void BeginBatch() { m_batch = true; }
    int FlushBatch(uint8_t flags);

    int Read(std::span<const uint8_t> address, std::span<uint8_t> answer, CommandOptions options = {});
    int Write(std::span<const uint8_t> address, std::span<const uint8_t> data, CommandOptions options = {});
    int ReadRegister(uint32_t address, uint32_t* value, CommandOptions options = {});
    int WriteRegister(uint32_t address, uint32_t value, CommandOptions options = {});
    int Write24(uint8_t address, uint32_t value); // a word of the camera's own timer

    // Queues a command record as it was recorded earlier; only in a batch.
    int AppendRawRecord(std::span<const uint8_t> record);

    const CommandBus& GetBus() const { return m_bus; }
    uint8_t GetCommandCount() const { return m_request.header.count; }
    std::span<const uint8_t> GetCommand(unsigned index) const; // empty past the last one
    sequencer::SequencerObserver& GetSequencerObserver() { return *m_observer; }

private:
    struct Request
    {
        CommandBufferHeader header;
        std::array<uint8_t, CommandBufferHeader::kSize - sizeof(CommandBufferHeader)> records;
    };

    uint8_t* Reserve(size_t length); // room behind the queued records, null when there is none
    int Append(std::span<const uint8_t> address, std::span<const uint8_t> data,
               const CommandOptions& options);
    int SendCommand(uint8_t transferMode, std::span<uint8_t> answer);
    void Clear();

    CDriver& m_driver;
    CommandBus m_bus;
    bool m_batch = false;
    Request m_request{};
    std::unique_ptr<sequencer::SequencerObserver> m_observer;
};
