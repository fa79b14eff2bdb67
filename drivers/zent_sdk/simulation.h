// A simulated Zent SDK with GenICam cameras: what tests hold. A test links liborx_zent.so, the library loads
// the same file by name, and both see the same World. Any thread may call.
//
// camera/ has the cameras, as rows of features; sdk/ has the SDK's objects and its C functions.
#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <variant>
#include <vector>

#define ZENT_SIM_API [[gnu::visibility("default")]]

namespace zent_sim {

enum class Transport
{
    Usb,
    GigE,
};

enum class Model
{
    Color,       // BayerRG8, 10, 12, 10p, 12p; Mono8, 10, 12; RGB8, BGR8, RGB10p32, BGR10p32
    Mono,        // Mono8, 10, 12, 10p, 12p
    PackedColor, // BayerRG8, BayerRG10g40ORX, BayerRG12g24ORX
    PackedMono,  // Mono8, Mono10g40ORX, Mono12g24ORX
};

struct CameraOptions
{
    Model model = Model::Color;
    Transport transport = Transport::Usb;
    int width = 640, height = 480;         // of the sensor
    std::vector<std::string> formats = {}; // in place of the model's; any of camera/formats.cpp
    std::string serial = {};               // empty: 4100000001 for the first camera, and so on
    std::string modelName = {};
    std::string vendor = "ORX GmbH";
    std::string userName = {};
    bool coupledBinning = false; // writing one direction sets the other, too
    size_t fewestBuffers = 1;    // that its stream asks for
};

// What a pixel of the sensor sees, of 4095, with 10 ms of exposure and no gain. Grey is made of it as
// (77 red + 150 green + 29 blue) / 256. Formats with fewer bits have the upper ones.
struct Light
{
    uint16_t red, green, blue;
};

using Scene = std::function<Light(int x, int y)>; // empty: a test chart in greenish light, as at first

inline Scene Wall(uint8_t red, uint8_t green, uint8_t blue) // as 8-bit formats show it
{
    return [=](int, int) { return Light{uint16_t(red << 4), uint16_t(green << 4), uint16_t(blue << 4)}; };
}

inline Light Ramp(int x, int y) // grey; neighbours differ in the upper and in the lower bits
{
    const auto level = static_cast<uint16_t>((17 * x + 51 * y) % 4096);
    return {level, level, level};
}

// Booleans are integers; enumerations and registers are texts.
using Value = std::variant<int64_t, double, std::string>;

enum class Access : int32_t
{
    NotImplemented,
    NotAvailable,
    WriteOnly,
    ReadOnly,
    ReadWrite,
};

inline constexpr int32_t kIoError = 17;

struct Fault
{
    uint32_t after = 0; // calls that still succeed
    uint32_t times = 1;
    int32_t code = kIoError;
    std::optional<int32_t> lastError = {}; // where it is not to be the code
};

class CameraState;
class Features;

// The features of a camera or an interface, past all checks of the SDK. `selected` is the value of the
// selector that a feature depends on ("DigitalRed"; "Custom0/Gain01" for two); empty: the present one.
class ZENT_SIM_API Nodes
{
public:
    int64_t Integer(const std::string& name, const std::string& selected = {}) const;
    double Float(const std::string& name, const std::string& selected = {}) const;
    std::string Text(const std::string& name, const std::string& selected = {}) const;
    void Set(const std::string& name, const Value& value, const std::string& selected = {});

    // Other cameras than ours. An entry is named like "PixelFormat/Mono8".
    void Add(const std::string& name, const Value& value); // or changes its kind: integer, float or string
    void Remove(const std::string& name);                  // the SDK no longer shows it
    void SetAccess(const std::string& name, Access access);
    void SetLimits(const std::string& name, double minimum, double maximum, double step = 0);
    void SetEntries(const std::string& name, const std::vector<std::string>& entries);
    void Refuse(const std::string& name, bool refuse = true); // reading and writing it fail

    // What came through the SDK, like "Width=64", "PixelFormat=Mono8", "ReverseX=1", "AcquisitionStart".
    std::vector<std::string> Writes() const;
    void ForgetWrites();

protected:
    friend class World;
    explicit Nodes(std::shared_ptr<Features> features);

private:
    std::shared_ptr<Features> m_features;
};

// Its features are in camera/*_features.cpp and camera/signals.cpp.
class ZENT_SIM_API Camera : public Nodes
{
public:
    explicit Camera(std::shared_ptr<CameraState> state);

    // Images
    void Show(Scene scene);
    void AddHotPixel(int x, int y);                     // of the sensor; always at full scale
    void FramePeriod(std::chrono::microseconds period); // whatever rate and exposure are; 0: as they are
    void ClockRate(double rate);                        // of its time stamps, 1: as the computer's clock
    void WaitForBuffers(bool wait);                     // in place of underruns, for a busy machine
    void IncompleteNext(uint32_t frames);
    void DropNext(uint32_t frames);                  // they count in "StreamDroppedFrameCount"
    void UnderrunNext(uint32_t frames);              // as if no buffer were queued
    void DelayNext(std::chrono::milliseconds delay); // the next frame is so late
    void Silent(bool silent);                        // no frames at all
    uint64_t Exposed() const;                        // frames since it has power, also the lost ones
    bool IsAcquiring() const;

    // Lines. A trigger that comes early waits for its turn, so that no test depends on the machine's speed.
    void Trigger(const std::string& line = "Line0",
                 std::chrono::microseconds width = std::chrono::seconds(1));
    void MissTrigger(); // one that comes while the sensor is busy
    void SetLine(const std::string& line, bool high);
    uint64_t Flashes(const std::string& line) const; // exposures that an output has signalled

    // A chip on the I2C bus is there once it has a register; each holds a byte.
    void SetI2cRegister(uint8_t chip, uint16_t address, uint8_t value);
    uint8_t I2cRegister(uint8_t chip, uint16_t address) const;

    std::vector<uint8_t> File(const std::string& name) const; // "UserData1" or "UserData2"

    // The SDK notices these at its next update, though open handles fail at once.
    void Unplug();
    void Replug();                       // with its files, user sets, name and stored address
    void UseElsewhere(bool used);        // by another program
    void SetIpAddress(uint32_t address); // until it starts anew; it can be opened within 192.168.0.x

    // A short loss of the link, which handles and settings survive. The SDK tells at once.
    void Disconnect();
    void Reconnect();

    bool IsOpen() const;
    std::string Serial() const;

private:
    std::shared_ptr<CameraState> m_state;
};

struct ProducerFile
{
    std::string path;
    Transport transport;
    std::string vendor = "ORX GmbH";
    bool loads = true;
};

// All that the SDK sees. While no World lives, it sees the cameras that the environment variable
// ORX_ZENT_SIMULATE names (see PlugAll), by default "mono:gige,color", with 1936 by 1216 pixels.
class ZENT_SIM_API World
{
public:
    World();
    ~World(); // unplugs all
    World(const World&) = delete;

    Camera& Plug(const CameraOptions& options = {});
    void PlugAll(const std::string& list); // color, mono, packed-color, packed-mono; each USB or with :gige
    Camera& operator[](size_t position) { return *m_cameras.at(position); } // in the order of plugging

    // Each transport has one interface.
    Nodes Interface(Transport transport) const;
    void SetInterfacePresent(Transport transport, bool present);

    void SetProducers(const std::vector<ProducerFile>& files); // at first orx_gevgentl.cti, orx_u3vgentl.cti
    void SetVersion(uint32_t major, uint32_t minor, uint32_t subminor);

    // Functions are named without ZENT_. Those that give something back for good (Destruct, Unlock, Close)
    // do that even when they are made to fail, and a command that was waited for is done.
    void Fail(const std::string& function, const Fault& fault = {}); // empty: any but Library_GetLastError
    void StopFailing();
    uint32_t Failures() const; // that were brought about so
    std::map<std::string, uint64_t> Calls() const;
    uint64_t Calls(const std::string& function) const;
    void ForgetCalls();

    // What has not been given back, like "Library", "Device", "Buffer", "Callback", "NodeMap_Lock".
    std::vector<std::string> Leftovers() const;

private:
    std::vector<std::unique_ptr<Camera>> m_cameras;
};

}
