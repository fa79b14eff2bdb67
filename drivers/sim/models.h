// The cameras that can be simulated: sensors, and the boards that they sit on. chip.h tells how to add one.
#pragma once

#include "drivers/vyra_driver.h"
#include "src/devicedriver/requests.h" // by its whole name, as programs outside the build include this file, too

#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <vector>

namespace sim {

// With the sets that many boards have.
namespace capability {
using namespace ::capability;
constexpr uint32_t Binning = BinningX | BinningY;
constexpr uint32_t Subsampling = SubsamplingX | SubsamplingY;
constexpr uint32_t Usual = ColourGains | CropX | LineScan | CropY;
}

// What a camera can send, as bits of its mask of pixel types.
namespace pixels {
enum : uint64_t
{
    Mono8 = 1ull << 0,
    Bayer8 = 1ull << 8,
    Bayer10 = 1ull << 12,
    Bayer12 = 1ull << 16,
    Rgb8 = 1ull << 19,
    Bgr8 = 1ull << 20,
    Rgba8 = 1ull << 21,
    Bgra8 = 1ull << 22,
    Yuv422 = 1ull << 30,
    Jpeg = 1ull << 38,
    Raw10Packed = 1ull << 49,
    Raw8 = 1ull << 55,
    Raw10 = 1ull << 56,
    Raw12 = 1ull << 57,
    YCbCr422 = 1ull << 60,
};
}

struct Board
{
    static constexpr uint32_t kCalibrates = 0x8, kSlowLink = 0x100, kFastLink = 0x200; // of blockFlags

    uint8_t type = 0x60;       // 0x4. USB 2, 0x6. USB 3, 0x8. network
    uint32_t blockStatus = 0;  // of its camera-information block, 1 to 3; 0: it has none
    uint32_t blockFlags = 0;   // of the same
    bool fastLink = false;     // the USB link runs at its higher speed
    uint32_t capabilities = 0; // besides those of the model, as the next
    uint64_t pixelTypes = 0;

    constexpr bool IsGigE() const { return (type & 0xF0) == 0x80; }
    constexpr Board With(uint32_t more) const
    {
        Board board = *this;
        board.capabilities |= more;
        return board;
    }
};

// A USB 3 board on a USB 3 link: `extended` to the library.
constexpr Board FastBoard(uint8_t type)
{
    return {.type = type, .blockStatus = 1, .blockFlags = Board::kFastLink, .fastLink = true};
}

// The same on a USB 2 link.
constexpr Board SlowBoard(uint8_t type)
{
    return {.type = type, .blockStatus = 1, .blockFlags = Board::kSlowLink};
}

// Steps of the test over all cameras (tests/inside/every_camera_test.cpp). Binning, subsampling, mirrors,
// master gain, software trigger and standby are left out by themselves where a camera says that it lacks
// them.
namespace step {
enum : uint32_t
{
    Clock = 1 << 0,    // lowest and highest
    Timing = 1 << 1,   // the chip's period and exposure are those that the library tells
    Area = 1 << 2,     // without it the whole image shows the whole sensor, whatever its size
    Exposure = 1 << 3, // more of it gives a brighter image, as with the next
    Gain = 1 << 4,
    Mirror = 1 << 5,
    Binning = 1 << 6, // and subsampling
    Trigger = 1 << 7,
    Parameters = 1 << 8,
    Replug = 1 << 9,
    Standby = 1 << 10,
    Colours = 1 << 11, // red shows red
    All = ~0u,         // the camera only opens and closes
};
}

class Chip;
struct Socket;

// How a transfer on the sensor's bus is split into registers. The high byte comes first.
enum class BusRegisters
{
    AsTheyCome, // one register, of up to four bytes
    Bytes,      // each byte has its address, so that accesses of 8, 16 and 32 bits overlap
    Words,      // 16 bits each, at one address after the other
};

// A row: sensors that differ in nothing but id and colour.
struct Model
{
    const char* name = "sensor"; // for VYRA_SIMULATE, which adds "-mono" or "-color"
    std::vector<uint16_t> monoIds = {}, colourIds = {};
    int width = 1280, height = 1024; // of the whole image; the scene fills it
    std::vector<Board> boards = {};  // of each kind; the first for USB and for GigE are the usual ones
    std::unique_ptr<Chip> (*make)(const Socket&) = nullptr; // Make<TheChip>

    uint8_t busAddress = 0; // that the board tells as the sensor's
    BusRegisters busRegisters = BusRegisters::AsTheyCome;
    bool hasSpi = false; // register lists and the command channel reach Camera::Spi
    bool isCcd = false;  // as the board tells

    double exposureMs = 40; // that shows the scene as it is
    uint32_t capabilities = capability::Usual;
    uint64_t pixelTypes = 0; // 0: raw or Bayer, of 8, 10 and 12 bits
    uint32_t skips = 0;      // steps that the camera can't do; say why in its row
};

struct Sensor
{
    uint16_t id;
    bool colour;
    const Model* model; // lives for ever

    std::string FullName() const { return std::string(model->name) + (colour ? "-color" : "-mono"); }
};

VYRA_DRIVER_API std::span<const Sensor> Sensors(); // of all rows, by name

VYRA_DRIVER_API Sensor FindSensor(uint16_t id); // one of moderate size when no row has the id

// "imx249-color", "mt9d001" or a number. Of several with that name, one with a board of the kind: that with
// the lowest odd id, else the lowest.
Sensor FindSensor(const std::string& name, bool gigE); // throws std::invalid_argument, with all names

struct CameraOptions;
Board ChooseBoard(const Model& model, const CameraOptions& options, bool gigE);

}
