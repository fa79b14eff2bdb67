// Simulated cameras: what tests hold. A test links the driver module, the library loads the same file by
// name, and both see the same World.
#pragma once

#include "drivers/sim/models.h"
#include "drivers/sim/output.h"
#include "drivers/vyra_driver.h"

#include <chrono>
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <utility>
#include <vector>

namespace sim {

struct CameraOptions
{
    uint16_t sensorId = 551; // IMX249 colour; 550 mono, 7 MT9D001
    uint8_t boardType = 0;   // 0: as the sensor needs it
    std::string serial = {}; // at most 12 characters; empty: made from the camera id
    uint32_t cameraId = 0;   // 0: the lowest free number
    std::string model = {};  // empty: by the sensor
    uint32_t status = 0;     // 0x10: wants firmware, can't be opened
    bool fastLink = false;   // a camera with a camera-information block and a header after each image
    uint16_t usbProductId = 0;

    // In place of what the sensor's row has
    std::optional<Board> board = {};
    std::optional<uint32_t> capabilities = {}; // all that the camera has
    std::optional<uint32_t> blockStatus = {}, blockFlags = {};
    bool plainChip = false; // registers are mere memory: for tests whose stand-in programs no sensor
};

struct Pattern
{
    enum class Kind
    {
        Scene,
        Ramp,
        Flat,
        Wall,
        Tiles,
    };
    Kind kind;
    uint8_t red = 0, green = 0, blue = 0;
};

inline constexpr Pattern Scene{Pattern::Kind::Scene};            // a test chart that moves a little
inline constexpr Pattern Ramp{Pattern::Kind::Ramp};              // see RampValue
inline constexpr Pattern Tiles{Pattern::Kind::Tiles};            // see TileValue
constexpr Pattern Flat(uint8_t red, uint8_t green, uint8_t blue) // exactly these samples
{
    return {Pattern::Kind::Flat, red, green, blue};
}
constexpr Pattern Wall(uint8_t red, uint8_t green, uint8_t blue) // as bright as exposure and gains make it
{
    return {Pattern::Kind::Wall, red, green, blue};
}

// The sample of Ramp at column x, line y of the image; frames count from 0 with each start of a capture.
constexpr uint32_t RampValue(uint32_t x, uint32_t y, uint32_t frame, uint32_t bits)
{
    return (x + 3 * y + 7 * frame) & ((1u << bits) - 1);
}

// Tiles are grey squares, dark or bright without any order, whatever exposure and gains are: an image of them
// tells which part of the sensor it shows, and which way round.
constexpr int kTileSize = 16;
constexpr uint8_t kDarkTile = 40, kBrightTile = 200;
constexpr uint8_t TileValue(int column, int row) // of the sensor
{
    uint32_t mixed = uint32_t(column / kTileSize) * 0x9E3779B1 + uint32_t(row / kTileSize) * 0x85EBCA77;
    mixed = (mixed ^ mixed >> 15) * 0x2C1B3C6D;
    return mixed >> 31 ? kBrightTile : kDarkTile;
}

// How much of a fixed pattern a column of the sensor has, 0 to 1.
constexpr double ColumnPatternValue(int column)
{
    return (uint32_t(column) * 0x9E3779B1 >> 24) / 255.0;
}

struct Pixel // of the sensor
{
    int column, row;
};

struct Request
{
    uint32_t code;
    std::vector<uint8_t> bytes; // as they came
};

// Where a USB 3 camera is plugged in.
enum class UsbPort
{
    Slow, // USB 2
    Fast,
};

class CameraState;
class WorldState;

// A camera of a World; any thread may call.
class VYRA_DRIVER_API Camera
{
public:
    Camera(std::shared_ptr<WorldState> world, std::shared_ptr<CameraState> state);
    ~Camera();

    // Images
    void FramePeriod(std::chrono::microseconds period); // 0: as the sensor is programmed, else 25 a second
    void Pattern(sim::Pattern pattern);
    void LoseNext(uint32_t frames);           // lost on the way; the next image tells their number
    void FailNext(uint8_t code);              // the next transfer fails with this code
    void SendChecksums(bool on);              // with each image, when it has a header; they take time
    void DamageNext();                        // the next image changes on the way
    void Silent(bool silent);                 // no images and no failures
    void Trigger();                           // at the trigger input
    uint32_t Delivered() const;               // images since the World began
    std::optional<Output> Programmed() const; // what the sensor puts out; nothing: no images

    // Flaws of the sensor; it has none at first.
    void HotPixels(std::vector<Pixel> pixels); // white in all patterns but Ramp
    void Noise(double deviation);              // of Scene and Wall at white, as a share of it
    void
    ColumnPattern(double strength); // that share of white, times ColumnPatternValue, adds to Scene and Wall

    // The lens, from 0 to 1. Images are sharp everywhere until a test says where they are.
    void SharpestAt(double position);
    double LensPosition() const;

    // Requests. The n-th is counted from now, the first is 1; 0: none.
    void FailRequest(uint32_t n, uint32_t status = 0xC00000E9); // and, if it got lost, its repetition
    void LoseRequest(uint32_t n);                               // alone
    void LoseAnswer(uint32_t n);                                // to what the camera has carried out
    void FailInARow(uint32_t requests); // that many fail each time, for what the library tries again
    std::vector<Request> Requests() const;
    void ForgetRequests();
    // Answers a code in place of the camera; returns the status. kStatusPending leaves it to the camera.
    void Answer(uint32_t code, std::function<uint32_t(std::span<uint8_t>)> answer);

    // What the library wrote last, or the answer that a test wants. The device is the bus address of a chip,
    // or one of these.
    enum : uint32_t
    {
        Fpga = 0,           // by messages, and register lists of models without SPI
        SensorChip = 0x100, // by the command channel
        TimerWords = 0x200, // the camera timer, by the same
        Spi = 0x300,        // by register lists
        OwnDevices = 0x400, // from here on, as a chip has it
    };
    uint32_t Register(uint32_t device, uint32_t address) const;
    std::map<std::pair<uint32_t, uint32_t>, uint32_t> Registers() const; // by device and address
    void SetRegister(uint32_t device, uint32_t address, uint32_t value); // writes no longer change it
    void WriteMemory(uint32_t kind, uint32_t address, std::span<const uint8_t> data);
    std::vector<uint8_t> ReadMemory(uint32_t kind, uint32_t address, uint32_t size) const;

    void Unplug();
    void Replug(); // the same camera under a new key
    void Replug(UsbPort port);

    bool InUse() const;
    uint32_t DeviceId() const; // as the library numbers cameras

private:
    std::shared_ptr<WorldState> m_world;
    std::shared_ptr<CameraState> m_state;
};

// The cameras that the library sees. While no World lives, it sees those that the environment variable
// VYRA_SIMULATE names (see PlugAll), by default one colour camera.
class VYRA_DRIVER_API World
{
public:
    World();
    ~World(); // unplugs all
    World(const World&) = delete;

    Camera& Plug(const CameraOptions& options = {});
    Camera& PlugGigE(const CameraOptions& options = {});

    // "imx249-color,mt9d001:gige": sensor names or numbers, each USB unless it says gige or, as in
    // "imx249:0x62", the type of its board.
    void PlugAll(const std::string& list);
    Camera& operator[](size_t position) { return *m_cameras.at(position); } // in the order of plugging

    // As of a camera, but for requests that go to the system drivers.
    void Answer(uint32_t code, std::function<uint32_t(std::span<uint8_t>)> answer);
    std::vector<Request> Requests() const;

private:
    std::shared_ptr<WorldState> m_state;
    std::vector<std::unique_ptr<Camera>> m_cameras;
};

}
