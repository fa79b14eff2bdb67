// A simulated sensor: what it does with the library's requests, and what it then puts out.
//
// A family of sensors is one file in chips/, which nothing else has to name; chips/mt9v403.cpp is a short
// one.
//
//     class Example : public Chip
//     {
//     public:
//         using Chip::Chip;
//         void PowerUp() override { Set(kBus, ChipVersion, 0x1234); }
//         std::optional<Output> Describe(const Situation&) const override { ... Get(kBus, RowStart) ... }
//     };
//
//     std::vector<Model> Rows()
//     {
//         return {{.name = "example", .monoIds = {2}, .colourIds = {3}, .width = 640, .height = 480,
//                  .boards = {{0x40}, FastBoard(0x60), {0x80}}, .make = Make<Example>}};
//     }
//     const ChipGroup group(Rows);
//
// With that, world.Plug({.sensorId = 2}) and VYRA_SIMULATE=example-color work, and the ids are in the test
// over all cameras: ctest -R EveryCamera.*example. models.h explains the row, output.h the description.
// tests/inside/simulated_camera.h has what a family's own tests need.
//
// The board is not the chip's business. By its capabilities it crops, bins and subsamples, joins frames for
// line scan, applies colour gains and a lookup table, corrects hot pixels, draws test images of its own,
// divides triggers and plays the sequencer's sets into the chip. It also makes whatever pixel type the
// library wants of those in the row, grey, Bayer, RGB, YCbCr or JPEG, and adds the blur of the lens and the
// flaws that a test asks for. A chip that moves the lens sets `lens.position`.
//
// A chip knows nothing of the library: it goes by what it was sent, so that wrong programming shows as a
// wrong image or as none. Every register is plain memory, 0 at first, until the chip overrides something.
// Calls come one at a time and must not wait; what takes time in a real chip takes a number of reads or
// images here.
#pragma once

#include "devicedriver/requests.h"
#include "drivers/sim/bytes.h"
#include "drivers/sim/lens.h"
#include "drivers/sim/models.h"
#include "drivers/sim/output.h"
#include "drivers/sim/registers.h"
#include "drivers/sim/sim.h"
#include "oslib/nt_status.h"

#include <bit>
#include <memory>
#include <optional>
#include <vector>

namespace sim {

// What a chip is connected to.
struct Socket
{
    const Sensor& sensor;
    const Board& board; // with all capabilities of the camera
    Registers& registers;
    Lens& lens;
};

// A transfer to or from registers. By its way it reaches this device:
//
//     bus request 0x2221CC                     the address on the bus
//     register list 0x222200                   Camera::Spi if the model has SPI, else Camera::Fpga
//     command channel 0x222208, on SPI         Camera::Spi if the model has SPI, else Camera::SensorChip
//                               on I2C         the command byte, which is the address on the bus
//                               with its flag  Camera::TimerWords
//     message 0x1440                           Camera::Fpga
struct Access
{
    uint32_t device, address;
    bool write;
    Buffer data;  // high byte first; a read fills it
    size_t width; // bytes of a register; the next one has the next address
};

// 0: none. The bits above tell of the shutter, also in free run.
constexpr uint32_t TriggerKind(const CaptureConfigRecord& config)
{
    return config.trigger.mode & 0xFFFF;
}

// What a chip may know of the image that is wanted.
struct Situation
{
    CaptureConfigRecord config{};                 // as the board got it last
    int left = 0, top = 0, width = 0, height = 0; // of the image, in its own pixels
    uint32_t pixelType = 0;
    int lineBytes = 0;     // from line to line in memory
    uint32_t number = 0;   // of the image since the capture started
    double sceneLevel = 0; // its mean, 0 to 1: for a sensor that chooses its exposure itself

    bool IsTriggered() const { return TriggerKind(config) != 0; }
};

// The capture configuration tells a factor n of binning or subsampling by bit n - 1, and none by 0.
constexpr int ConfiguredFactor(uint32_t binning, uint32_t subsampling)
{
    return static_cast<int>(std::bit_width(binning | subsampling | 1));
}

// Messages that several chips listen to: a switch, the supplies, and the clock of their board.
constexpr uint16_t kSwitchMessage = 0x0640, kSupplyMessage = 0x0740, kClockMessage = 0xA240;
constexpr uint32_t kMainSupply = 1; // bit of the supplies

constexpr uint32_t kReceiverControl = 0x123; // in the board's FPGA: what takes the sensor's lines

// Whatever in a camera answers requests. A new one is made each time the camera is plugged in.
class Component
{
public:
    explicit Component(const Socket& socket)
        : sensor(socket.sensor), board(socket.board), lens(socket.lens), m_registers(socket.registers)
    {
    }
    virtual ~Component() = default;

    virtual void PowerUp() {} // sets the registers that don't begin as 0

    // Fills memory as the factory does, once in a camera's life; it is all zeros before. Calibration blocks
    // are in the kind FactoryBlocks, of 64 KB.
    virtual void Calibrate(MemoryKind, Buffer) const {}

    // Each sees its requests before the board does, and answers in place. True: that was all, and a success.
    virtual bool Message(uint16_t /*number*/, Buffer /*from the number on*/) { return false; }
    virtual bool Feature(FeatureHeader&, Buffer /*parameters*/, bool /*write*/) { return false; }
    virtual std::optional<NtStatus> Request(uint32_t /*code*/, Buffer) { return std::nullopt; } // any at all

protected:
    // The registers' memory, which tests see through Camera::Register and hold fast by Camera::SetRegister. A
    // chip may keep there whatever tests shall see or set, under devices from Camera::OwnDevices on.
    uint32_t Get(uint32_t device, uint32_t address) const { return m_registers.Get(device, address); }
    void Set(uint32_t device, uint32_t address, uint32_t value) { m_registers.Set(device, address, value); }
    void Forget(uint32_t device) { m_registers.Forget(device); } // all its registers are 0 again

    // A value in several registers of 8 bits.
    uint32_t GetHighFirst(uint32_t device, uint32_t address, int bytes) const;
    uint32_t GetLowFirst(uint32_t device, uint32_t address, int bytes) const;
    void SetHighFirst(uint32_t device, uint32_t address, int bytes, uint32_t value);

    uint32_t BoardClockMHz() const { return Get(Camera::Fpga, Registers::kBoardClock); } // by kClockMessage
    // The same, without what is only for the part of the board that passes images on.
    uint32_t SensorClockMHz() const { return Get(Camera::Fpga, Registers::kSensorClock); }
    uint32_t SuppliesOff() const { return Get(Camera::Fpga, Registers::kSuppliesOff); } // kMainSupply...

    const Sensor& sensor;
    const Board& board;
    Lens& lens;

    Registers& m_registers;
};

class Chip : public Component
{
public:
    using Component::Component;

    // Single registers, by whichever way. For pages, pass another address on; for registers that react, do
    // more. A register that a test holds fast is read without asking the chip.
    virtual uint32_t Read(uint32_t device, uint32_t address) { return Get(device, address); }
    virtual void Write(uint32_t device, uint32_t address, uint32_t value) { Set(device, address, value); }

    // A whole transfer, which this splits into the calls above. Override it for a stream of bytes, or to act
    // when all bytes of a value are there. False: nobody answers on the bus.
    virtual bool Transfer(const Access& access);

    virtual void ModuleMessage(std::span<const uint8_t> /*behind the length*/) {}

    // Asked for each image, and by Camera::Programmed. Nothing: no images, as in standby.
    virtual std::optional<Output> Describe(const Situation& situation) const = 0;
    virtual void ImageSent() {}

protected:
    // Columns and rows as the capture configuration has them, with the sensor's binning and subsampling: for
    // sensors whose registers don't tell their window.
    Output AsConfigured(const Situation& situation) const;
};

// For sensors without a row: plain memory, and whatever image is wanted, 25 times a second.
class PlainChip : public Chip
{
public:
    using Chip::Chip;
    std::optional<Output> Describe(const Situation& situation) const override
    {
        return AsConfigured(situation);
    }
};

template <class Made, class Base = Chip>
std::unique_ptr<Base> Make(const Socket& socket)
{
    return std::make_unique<Made>(socket);
}

// One of these, as a global constant, makes a file's rows known.
struct ChipGroup
{
    explicit ChipGroup(std::vector<Model> (*makeRows)()) : rows(makeRows) { first = this; }

    static inline const ChipGroup* first = nullptr;
    const ChipGroup* const next = first;
    std::vector<Model> (*const rows)();
};

// The same for what sits beside any sensor in cameras with a capability, and is asked before the chip:
//     const AddOn addOn(capability::LiquidLens, Make<FocusBoard, Component>);
struct AddOn
{
    using Maker = std::unique_ptr<Component> (*)(const Socket&);
    AddOn(uint32_t needed, Maker maker) : capability(needed), make(maker) { first = this; }

    static inline const AddOn* first = nullptr;
    const AddOn* const next = first;
    const uint32_t capability;
    const Maker make;
};

}
