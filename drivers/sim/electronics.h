// Chip, board and lens of one camera, and the ways by which requests reach them. Any thread may call.
#pragma once

#include "drivers/sim/chip.h"
#include "drivers/sim/firmware.h"

#include <memory>
#include <mutex>
#include <optional>
#include <vector>

namespace sim {

class Electronics
{
public:
    Electronics(const Sensor& sensor, const Board& board, bool plainChip);

    void PowerUp(); // all is forgotten but what tests have set
    void Calibrate(MemoryKind kind, Buffer memory) const;

    std::optional<NtStatus> Answer(uint32_t code, Buffer buffer); // nothing: the request is not for these

    bool PassesTrigger(); // of the input
    std::optional<Delivery> NextImage(const Situation& situation);
    void ImageSent();

    // For tests
    std::optional<Output> Programmed() const;
    uint32_t Register(uint32_t device, uint32_t address) const;
    Registers::Values AllRegisters() const;
    void FixRegister(uint32_t device, uint32_t address, uint32_t value);
    double LensPosition() const;
    void SharpestAt(double position);
    void SetHotPixels(std::vector<Pixel> pixels);
    void SetColumnPattern(double strength);

private:
    NtStatus Bus(Buffer request);
    NtStatus List(Buffer request);
    NtStatus Commands(Buffer request);
    NtStatus Execute(Buffer commandBuffer);
    NtStatus Command(const CommandBufferHeader& header, Buffer record);
    NtStatus Feature(Buffer request, bool write);
    bool Message(Buffer message);
    bool TransferWord(uint32_t device, uint32_t address, bool write, uint32_t& value);

    const Sensor& m_sensor;
    const Board& m_board;
    const bool m_plainChip;

    mutable std::mutex m_mutex;
    Registers m_registers;
    Lens m_lens;
    std::vector<Pixel> m_hotPixels;
    double m_columnPattern = 0;
    std::optional<Firmware> m_firmware;                   // new at each power-up
    std::vector<std::unique_ptr<Component>> m_components; // in the order in which they are asked
    Chip* m_chip = nullptr;                               // the last of them
    Situation m_situation;                                // of the last image
};

}
