// What travels between the library and a device driver: the request codes and their records.
// All records are little-endian; their layout is shared with drivers and must not change.
// A request has one buffer: the driver reads it and writes its answer over it.
#pragma once

#include "drivers/vyra_driver.h"

#include <cstddef>
#include <cstdint>

namespace request {

// Every code is 0x220000 | function << 2.
enum Code : uint32_t
{
    // To the driver of one camera
    BoardInformation = 0x222008,     // BoardInformationRecord
    SendMessage = 0x22200C,          // CameraMessageRequest, one way
    ShortMessage = 0x222010,         // CameraMessage whose byte 6 holds the length of both ways
    Renumerate = 0x22201C,           // uint32_t
    CaptureTiming = 0x222024,        // CaptureTimingRecord
    LinkState = 0x222028,            // one byte, 0xFF before the request
    CaptureEvents = 0x222190,        // CaptureEventHeader and entries
    CaptureConfiguration = 0x222194, // CaptureConfigRecord
    TransferParameters = 0x222198,   // TransferParamRecord
    RegisterBuffers = 0x2221A0,      // BufferTableHeader and DriverBufferRecord of each slot, 3 bytes more
    UnregisterBuffers = 0x2221A4,    // the same table
    ResetBuffers = 0x2221B0,         // nothing in the library sends it; drivers answer it
    Geometry = 0x2221B4,             // CaptureGeometryRecord with change word 64
    IoBlock = 0x2221B8,              // CaptureIoBlock
    DriverRevision = 0x2221BC,       // uint32_t
    Completions = 0x2221C0,          // CompletionHeader and CompletionRecord of each, 3 bytes more
    BusRegister = 0x2221CC,          // BusRegisterRequest
    CaptureState = 0x2221D4,         // CaptureStateRequest
    PixelClock = 0x2221E0,           // uint32_t: kQueryPixelClock asks; 0 at close
    DriverTimeout = 0x2221FC,        // uint32_t, ms
    RegisterList = 0x222200,         // RegisterListRequest
    ExchangeMessage = 0x222204,      // CameraMessageRequest, the answer comes back in it
    CommandBuffer = 0x222208,        // CommandBufferHeader and command records
    Capabilities = 0x22220C,         // CapabilityRecord
    SetFeature = 0x222210,           // FeatureHeader and parameters
    GetFeature = 0x222214,           // FeatureHeader and room for the answer
    ModuleMessage = 0x222220,        // uint16_t length with itself, at most 64, and the module's bytes
    RegisterEvent = 0x2224DC,        // RemoteEventDescriptor
    UnregisterEvent = 0x2224E0,      // the same
    MemoryInformation = 0x2224E4,
    DriverValue = 0x2224E8,        // DriverValueRequest
    ReadMemory = 0x2224EC,         // DeviceMemoryHeader, data, 3 zero bytes
    WriteMemory = 0x2224F0,        // the same
    InUse = 0x2224F8,              // uint32_t: 1 after every open, 0 at every close
    EventConfiguration = 0x222B9C, // EventConfigurationRecord
    SensorFeatureSet = 0x222BA0,
    SensorFeatureGet = 0x222BBC,

    // To the system driver of a technology
    DeviceList = 0x2221C8, // CameraListRecord with room for as many as its count says
    BootBoost = 0x2221D0,
    SetDebugOutput = 0x222218, // 8-byte mask, as the next
    GetDebugOutput = 0x22221C,
    ConfigureMemory = 0x222500,
    SerialPortWrite = 0x222708,
    SerialPortConfiguration = 0x222710,
    DeviceInformation = 0x222788, // DeviceInformationRecord
    PersistentIp = 0x22278C,      // ConfigurationHeader, data, 3 zero bytes; as all that follow
    AutomaticIp = 0x222790,
    DhcpState = 0x222794,
    PacketFilter = 0x222798,
    WriteAdapter = 0x22279C,
    ReadAdapter = 0x2227A0,
    WriteDeviceConfiguration = 0x2227A4,
    DeviceConfiguration = 0x2227A8, // the answer stands at the start of the buffer
    StarterFirmware = 0x2227AC,
    NetworkCameraId = 0x2227B0,
    FetchRegistry = 0x2227B4,
    FetchIpSetup = 0x2227B8,
    AdapterStatistics = 0x2227BC,
    AdapterLimits = 0x222B80,
    AdapterByMac = 0x222B84,
    AdapterSpeed = 0x222B88,
    IpConfiguration = 0x222B8C, // IpConfigurationHeader, data, 3 zero bytes
    AdapterOption = 0x222B90,
    DriverOption = 0x222BB0,
    AdapterSwitch = 0x222BB4,
    DriverOptionPair = 0x222BB8,
};

constexpr uint32_t kQueryPixelClock = 0x80000000;

}

// ---- cameras and boards

struct BoardInformationRecord
{
    uint8_t reserved0;
    uint8_t flags;    // bit 0 board flag, bit 4 colour
    uint8_t cameraId; // only watched cameras tell it here
    uint8_t boardType;
    uint16_t usbProductId; // 0: not told
    uint16_t sensorId;
    char serial[12];
    uint8_t reserved20[12];
    uint8_t triggerInputs; // bits: 0 falling, 1 rising edge, 2 by software, 3 edges before the image
    uint8_t gpioInputs, gpioOutputs; // pins that can be the one or the other
    uint8_t reserved35[2];
    uint8_t sensorBusAddress;
    uint8_t reserved38;
    uint8_t linkFlags; // bit 2 fast link, bit 3 has a camera-information block
};
static_assert(sizeof(BoardInformationRecord) == 40 && offsetof(BoardInformationRecord, linkFlags) == 39);
static_assert(offsetof(BoardInformationRecord, triggerInputs) == 32);
static_assert(offsetof(BoardInformationRecord, sensorBusAddress) == 37);

// Device memory kind 20 of cameras that have one.
struct CameraInformationBlock
{
    uint32_t reserved0;
    uint32_t status; // 1 to 3
    uint32_t reserved8[17];
    uint32_t flags; // bits 3, 8 and 9 are read
    uint32_t reserved80[15];
};
static_assert(sizeof(CameraInformationBlock) == 140 && offsetof(CameraInformationBlock, flags) == 76);

// The 64 bytes of a camera's EEPROM that vy_GetBoardInfo hands out.
struct BoardEepromRecord
{
    char serial[12], maker[20], version[10], date[12];
    uint8_t cameraId, boardType;
    uint8_t reserved[8];
};
static_assert(sizeof(BoardEepromRecord) == 64 && offsetof(BoardEepromRecord, cameraId) == 54);

struct CameraInfoRecord
{
    uint32_t cameraId;
    uint32_t deviceId; // the driver's own number in its answer, the library's in its lists
    uint32_t listedSensorId;
    uint32_t inUse;
    char serial[16];
    char model[16];
    uint32_t status;
    uint8_t boardType; // 0 and 0xFF: not given
    uint8_t reserved53;
    uint16_t sensorId;
    uint32_t linkKind; // 8: the faster one
    char fullModelName[32];
    uint32_t reserved92;
    uint8_t uniqueKey[16];
};
static_assert(sizeof(CameraInfoRecord) == 112 && offsetof(CameraInfoRecord, uniqueKey) == 96);

struct CameraListRecord
{
    uint32_t cameraCount;
    CameraInfoRecord cameras[1];
};
static_assert(sizeof(CameraListRecord) == 116);

struct SensorInfoRecord
{
    uint16_t sensorId;
    char model[32];
    uint8_t colour; // 1 mono, 2 Bayer, 4 YCbCr
    uint8_t reserved35;
    uint32_t width, height;
    uint32_t masterGain, redGain, greenGain, blueGain;
    uint32_t globalShutter;
    uint16_t pixelSize; // hundredths of a micron
    int8_t firstPixel;
    uint8_t reserved67[13];
};
static_assert(sizeof(SensorInfoRecord) == 80 && offsetof(SensorInfoRecord, colour) == 34);

struct DeviceInformationRecord
{
    uint32_t device; // the driver's own number
    uint8_t reserved4[32];
    uint16_t temperature;
    uint16_t link;
    uint8_t reserved40[600];
};
static_assert(sizeof(DeviceInformationRecord) == 640 && offsetof(DeviceInformationRecord, link) == 38);

// ---- messages, buses and register lists

struct CameraMessage
{
    uint16_t number;
    uint8_t data[62];
};
static_assert(sizeof(CameraMessage) == 64);

struct CameraMessageRequest
{
    uint32_t parameters[3]; // sending one way: length, 0, 0
    CameraMessage message;
};
static_assert(sizeof(CameraMessageRequest) == 76);

struct BusRegisterRequest
{
    static constexpr uint32_t kMaxRead = 64, kMaxWrite = 62;

    uint8_t operation; // 1 write, 2 read
    uint8_t flags;     // 1 the caller's write flag, 2 address bit 29, 4 address bit 28
    uint16_t address;
    uint8_t device;
    uint8_t length;
    uint8_t data[64];
};
static_assert(sizeof(BusRegisterRequest) == 70);

#pragma pack(push, 1)

struct RegisterListEntry
{
    uint16_t address;
    uint32_t value;
};

struct RegisterListRequest
{
    static constexpr uint32_t kMaxCount = 65535;

    uint32_t count;
    uint32_t direction; // 0 read, 1 write
    RegisterListEntry entries[1];
};
static_assert(sizeof(RegisterListRequest) == 8 + 6);

struct CommandRecord // of the camera command channel; address and data follow
{
    uint8_t command;
    uint16_t length; // 9 + address + data
    uint8_t flag;
    uint8_t addressLength, addressBits;
    uint8_t dataLength, dataBits;
    uint8_t status; // of the answer, 0 success
};
static_assert(sizeof(CommandRecord) == 9);

struct DriverValueRequest
{
    uint32_t status; // NTSTATUS
    uint32_t reserved4;
    uint32_t selector;
    uint32_t value;
    uint8_t reserved16[15];
};
static_assert(sizeof(DriverValueRequest) == 31);

#pragma pack(pop)

struct CommandBufferHeader
{
    static constexpr uint32_t kSize = 4096; // header and records

    uint8_t type;  // 1 read, 2 write
    uint8_t bus;   // 0 SPI, 1 I2C, 3 feature records, 4 flash block
    uint16_t used; // bytes of the records that follow
    uint8_t flags;
    uint8_t count;
    uint16_t option;
    uint32_t clock; // Hz
};
static_assert(sizeof(CommandBufferHeader) == 12);

struct FeatureHeader // parameters follow
{
    static constexpr uint32_t kOff = 0, kOn = 16; // identifiers of most groups, when they are set

    uint32_t group;
    uint32_t id;
    uint32_t size; // of the parameters
};
static_assert(sizeof(FeatureHeader) == 12);

// What a camera tells that it can do. Each bit is also the group of the device features that work it.
namespace capability {
enum : uint32_t
{
    HotPixelCorrection = 0x1,
    ColourGains = 0x2, // the board multiplies each colour
    LookupTable = 0x4,
    ColourCorrection = 0x8,
    BinningX = 0x10,
    BinningY = 0x20,
    SubsamplingX = 0x40,
    SubsamplingY = 0x80,
    WhiteBalanceArea = 0x100, // of an image, which the camera then measures by itself
    BrightnessArea = 0x200,
    TestImages = 0x400,
    CropX = 0x800,
    LineScan = 0x1000, // readings are stacked to an image
    MultiExposure = 0x2000,
    Prescalers = 0x4000, // of the trigger
    CameraMemory = 0x20000,
    SpecialCapture = 0x40000,
    CropY = 0x80000,
    BusDevice = 0x100000, // a chip of the application's
    Sequencer = 0x200000,
    FixedPatternCorrection = 0x400000,
    MemoryModes = 0x800000,
    PowerDelivery = 0x1000000,
    SequencerFeatures = 0x2000000, // the sequencer tells which it has
    LiquidLens = 0x8000000,
};
}
constexpr uint32_t kCapabilityGroup = 0; // tells and switches them

struct CapabilityRecord
{
    uint64_t pixelTypes; // one bit for each format the camera can send
    uint64_t reserved8;
};
static_assert(sizeof(CapabilityRecord) == 16);

// ---- memory and configuration of a camera

struct DeviceMemoryHeader // data follows, then 3 zero bytes
{
    static constexpr uint32_t kTail = 3;

    uint32_t status; // NTSTATUS
    uint32_t device; // the driver's own number
    uint32_t kind;   // MemoryKind
    uint32_t address;
    uint32_t reserved16[2];
    uint32_t size;
};
static_assert(sizeof(DeviceMemoryHeader) == 28);

enum MemoryKind : uint32_t
{
    BoardMemory = 1, // the EEPROM record stands at kEepromAddress
    FactoryBlocks = 2,
    CameraIdByte = 3,
    ParameterSets = 4,
    HotPixelMemory = 5,
    UserEeprom = 6,
    UserMemory = 7,   // 512 bytes
    PortSettings = 8, // 8 bytes, by the USB system driver
    PersistentMemory = 19,
    CameraInformation = 20,
};
constexpr uint32_t kEepromAddress = 0x1F00;

struct ConfigurationHeader // data follows, then 3 zero bytes
{
    static constexpr uint32_t kTail = 3;

    uint32_t target; // adapter or device, 0xFFFFFFFF when the address names the adapter
    uint8_t mac[6];
    uint16_t reserved10;
    uint32_t size;
};
static_assert(sizeof(ConfigurationHeader) == 16);

struct IpConfigurationHeader // data follows, then 3 zero bytes
{
    uint32_t status; // NTSTATUS
    uint32_t target;
    uint8_t mac[6];
    uint16_t reserved14;
    uint32_t command;
    uint32_t size;
};
static_assert(sizeof(IpConfigurationHeader) == 24);

// Blocks that network cameras keep, read and written as device configuration.
enum ConfigurationTag : uint32_t
{
    EepromBlock = 0x3FBF0001,
    RevisionBlock = 0x3FBF0002,
    RegisterBlock = 0x3FBF0005,
    UserBlock = 0x3FBF0006,
};

struct EepromConfigurationBlock
{
    uint32_t tag = EepromBlock;
    uint32_t reserved4;
    uint32_t length; // of the data behind the next word, 140 when written
    uint32_t reserved12;
    uint8_t reserved16[44];
    uint32_t cameraId;
    uint8_t user[64];
    uint8_t reserved128[128];
};
static_assert(sizeof(EepromConfigurationBlock) == 256 && offsetof(EepromConfigurationBlock, cameraId) == 60);

struct RevisionConfigurationBlock
{
    uint32_t tag = RevisionBlock;
    uint8_t reserved4[30];
    char serial[12], maker[20], version[10], date[12]; // as in BoardEepromRecord
    uint8_t boardType;
    uint8_t reserved89[8];
    uint8_t reserved97[5];
    uint16_t value102, value104, value106, value108, value110, value112;
    uint8_t reserved114[56];
    uint16_t written170; // 0 after the library wrote the block
    uint8_t reserved172[84];
};
static_assert(sizeof(RevisionConfigurationBlock) == 256);
static_assert(offsetof(RevisionConfigurationBlock, boardType) == 88);
static_assert(offsetof(RevisionConfigurationBlock, written170) == 170);

struct RegisterConfigurationBlock
{
    static constexpr uint32_t kMaxRead = 228, kMaxWrite = 114; // a write carries its mask behind the data

    uint32_t tag = RegisterBlock;
    uint16_t reserved4;
    uint16_t payload; // length + 16
    uint32_t kind;
    uint32_t address;
    uint16_t length;
    uint8_t reserved18[6];
    uint8_t data[232];
};
static_assert(sizeof(RegisterConfigurationBlock) == 256 && offsetof(RegisterConfigurationBlock, data) == 24);

struct UserConfigurationBlock
{
    static constexpr uint32_t kSize = 530; // as sent, without the padding of this struct

    uint32_t tag = UserBlock;
    uint32_t reserved4;
    uint32_t selector;
    uint32_t size = 512;
    uint8_t data[512];
    uint16_t reserved528;
};
static_assert(offsetof(UserConfigurationBlock, reserved528) == UserConfigurationBlock::kSize - 2);

// ---- capture

struct CaptureIoBlock
{
    uint32_t word0 = 24;
    uint32_t ioMode = 15; // low nibble the mode, upper half the GPIO selection
    uint32_t flashDelay;  // microseconds, as the next
    uint32_t flashDuration;
    uint32_t ioModeExtension;
    uint32_t flashPeriod; // microseconds
};
static_assert(sizeof(CaptureIoBlock) == 24);

#pragma pack(push, 4)

struct SensorFactor
{
    uint32_t value, code;
};

struct CaptureGeometryRecord
{
    uint32_t change;                     // 0xFFFFFFFF after a change, 64 when sent during a transfer
    uint32_t startX, startY, endX, endY; // inclusive; endX with the extra width
    uint32_t partial;                    // 0 when the area is the whole image
    uint32_t verticalFactor, horizontalFactor;
    uint32_t verticalFactor2, horizontalFactor2;
    uint32_t width, height, pixels;
    SensorFactor subsamplingVertical, subsamplingHorizontal;
    SensorFactor binningVertical, binningHorizontal;
    uint64_t pixelTypeBits;
    uint32_t pixelType;     // row of the table of pixel types
    uint32_t memoryArea[4]; // x0, y0, y1, x1
    uint32_t extraColumns;
    uint32_t extraWidth;
    uint32_t word120;
    uint32_t bayer; // 1 when the sensor has a Bayer pattern
};
static_assert(sizeof(CaptureGeometryRecord) == 128 && offsetof(CaptureGeometryRecord, width) == 40);
static_assert(offsetof(CaptureGeometryRecord, pixelTypeBits) == 84);
static_assert(offsetof(CaptureGeometryRecord, memoryArea) == 96);
static_assert(offsetof(CaptureGeometryRecord, bayer) == 124);

// The lower half of a trigger's mode; the upper one tells of the shutter.
namespace trigger_mode {
enum : uint32_t
{
    Off = 0,
    Software = 7,
    FreeRunRising = 0x109, // the sensor runs free, the edge is for the transfer
    Rising = 0x10B,
    SyncRising = 0x111, // the sensor runs in step with the edges
    FreeRunFalling = 0x209,
    Falling = 0x20B,
    SyncFalling = 0x211,
    LevelHigh = 0x40B, // cameras of the Zent SDK
    LevelLow = 0x80B,
};
}

struct CaptureTriggerBlock
{
    uint32_t mode;
    uint32_t input = 1;
    uint32_t delay; // microseconds
    uint32_t globalResetTime;
    uint32_t count = 1;
};
static_assert(sizeof(CaptureTriggerBlock) == 20);

struct CaptureConfigRecord
{
    uint32_t size = 208;
    uint32_t aoiMode;
    uint32_t lookupEntries;
    uint32_t captureFormat, reserved16, readoutDelay;
    uint32_t timeoutA, timeoutB; // milliseconds
    CaptureTriggerBlock trigger;
    CaptureIoBlock io;
    CaptureGeometryRecord geometry;
    uint32_t extraDataWords;
};
static_assert(sizeof(CaptureConfigRecord) == 208 && offsetof(CaptureConfigRecord, trigger) == 32);
static_assert(offsetof(CaptureConfigRecord, io) == 52 && offsetof(CaptureConfigRecord, geometry) == 76);
static_assert(offsetof(CaptureConfigRecord, extraDataWords) == 204);

struct ImageTrailer
{
    uint32_t size = 192;
    uint32_t reserved4;
    uint64_t driverTimeA, driverTimeB; // microseconds
    uint64_t systemTime;               // 100 ns
    uint64_t timeStamp, timeStampFrequency;
    int64_t correction;
    uint64_t correctionFrequency;
    uint32_t deviceWordA, deviceWordB;
    uint64_t frameNumber;   // not 0: the time stamps are valid
    uint32_t imagesBefore;  // by boards of family 0xE0, as width: since the counters began
    int32_t transferStatus; // negative: failed
    uint32_t sequence;      // of the capture request that the image belongs to
    uint32_t reserved92[5];
    uint32_t width; // pixels
    uint32_t lines, lineBytes;
    uint32_t sourcePixelType; // boards of family 0xE0
    uint32_t reserved128;
    // The rest is copied from the header that newer cameras send with each image.
    uint64_t cameraTimeStamp;
    uint32_t lostFrames; // since the previous image
    uint32_t counterDifference;
    uint32_t headerWords[3];
    uint32_t conversionParameters[6];
    uint32_t conversionFlags;
    uint16_t embeddedLineKind, embeddedLineValue;
};
static_assert(sizeof(ImageTrailer) == 192 && offsetof(ImageTrailer, sequence) == 88);
static_assert(offsetof(ImageTrailer, lines) == 116 && offsetof(ImageTrailer, lostFrames) == 140);
static_assert(offsetof(ImageTrailer, conversionParameters) == 160);
static_assert(offsetof(ImageTrailer, embeddedLineKind) == 188);

#pragma pack(pop)

struct CaptureTimingRecord
{
    uint32_t size = 24;
    uint32_t readoutDelay;
    uint32_t timeoutA, timeoutB; // milliseconds
    uint32_t triggerDelay;
    uint32_t triggerCount;
};
static_assert(sizeof(CaptureTimingRecord) == 24);

enum class CaptureCode : uint32_t // requests, and the states they lead to
{
    Run = 1,
    Stop = 2,
    Release = 16,
    Hold = 32,
};

struct CaptureStateRequest
{
    // Bits of the reply: the driver answers later with an event, or at once.
    static constexpr uint32_t kWillReach = 0x20000000, kWillStop = 0x10000000, kDone = 0x40000000;

    uint32_t request; // CaptureCode
    uint32_t argument;
    uint32_t flags; // of a start the number of images, 0 endless
    uint32_t sequence;
    uint32_t reply;
};
static_assert(sizeof(CaptureStateRequest) == 20);

struct CaptureEventHeader
{
    uint32_t size; // of header and entries, bytes
    uint32_t capacity;
    uint32_t count;
    uint32_t roomLeft; // entries
    uint32_t reserved16;
};
static_assert(sizeof(CaptureEventHeader) == 20);

#pragma pack(push, 4)

struct CaptureEventEntry
{
    uint32_t reserved0[2];
    uint32_t type, code;
    uint32_t a, b, c; // of a state change: state, argument, sequence number
    uint32_t reserved28;
    uint64_t reserved32;
};
static_assert(sizeof(CaptureEventEntry) == 40);

#pragma pack(pop)

struct TransferParamRecord
{
    uint32_t size = 28;
    uint32_t parameters[6] = {0, 0, 65535, 0, 32, 0};
};
static_assert(sizeof(TransferParamRecord) == 28);

struct EventConfigurationRecord
{
    uint32_t reserved0[2];
    uint32_t one = 1;
    uint32_t on;
    uint32_t reserved16[4];
};
static_assert(sizeof(EventConfigurationRecord) == 32);

// ---- image buffers

struct BufferTableHeader
{
    uint32_t count, count2; // the same twice
};
static_assert(sizeof(BufferTableHeader) == 8);

struct DriverBufferRecord
{
    uint32_t size = 88;
    uint32_t reserved4;
    uint8_t* dataArea;
    uint8_t* afterPadding;
    uint8_t* image;
    uint8_t* image2;
    uint8_t* trailer;
    uint32_t bytes;
    uint32_t reserved52;
    uint64_t trailerOffset; // from the image
    uint64_t driverValue;   // not 0 after a successful registration
    uint32_t index;
    uint32_t reserved76;
    const VyraImageLayout* layout;
};
static_assert(sizeof(DriverBufferRecord) == 88 && offsetof(DriverBufferRecord, trailerOffset) == 56);
static_assert(offsetof(DriverBufferRecord, index) == 72 && offsetof(DriverBufferRecord, layout) == 80);

struct CompletionHeader
{
    uint32_t capacity;
    uint32_t count;
};
static_assert(sizeof(CompletionHeader) == 8);

struct CompletionRecord
{
    enum Tag : uint32_t
    {
        Index = 0x00FFFFFF,
        Event = 0x20000000,      // no slot; bits 8 to 23 are the detail
        NewTimeout = 0x40000000, // the time-out control is told the sequence number
        Failed = 0x80000000,     // no slot; bits 0 to 7 are the failure's code
        NothingWaits = 0x800000AF,
        Invalid = 0xFFFFFFFF,
    };

    uint32_t tag;
    uint32_t sequence;
    uint32_t rest[5]; // the driver's own, handed back as they came
};
static_assert(sizeof(CompletionRecord) == 28);

// ---- events that a driver signals

enum RemoteEventId : uint32_t
{
    DevicesChanged = 0x01030000,   // of a system driver
    TransferWanted = 0x02030001,   // of a camera's driver, as the next
    BuffersGivenBack = 0x02010003, // set by the library
    CaptureEventsWaiting = 0x02030002,
    BoardEvent = 0x02030004,
};

enum ResetKind : uint32_t
{
    ManualReset = 1, // stays set until it is reset
    AutomaticReset = 2,
};

struct RemoteEventDescriptor
{
    uint32_t identifier; // RemoteEventId
    uint32_t reserved4;
    uint64_t handle; // an eventfd
    uint32_t resetKind;
    uint32_t initialState; // 1 set
};
static_assert(sizeof(RemoteEventDescriptor) == 24);
