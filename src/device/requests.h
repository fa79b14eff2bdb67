// What travels between the library and a device driver: the request codes and their records.
// All records are little-endian; their layout is shared with drivers and must not change.
#pragma once

#include <cstddef>
#include <cstdint>

namespace renderer {
// Declared only, since DriverBufferRecord carries no more than a pointer to it.
struct ConversionRequest;
}

namespace request {
// Every value is written out, so adding or sorting entries can't shift the code of another
// request.
enum Code : uint32_t
{
    BoardInformation = 0x222008,
    SendMessage = 0x22200C,
    ShortMessage = 0x222010,
    Renumerate = 0x22201C,
    CaptureTiming = 0x222024,
    CaptureEvents = 0x222190,
    CaptureConfiguration = 0x222194,
    TransferParameters = 0x222198,
    RegisterBuffers = 0x2221A0,
    UnregisterBuffers = 0x2221A4,
    Geometry = 0x2221B4,
    IoBlock = 0x2221B8,
    Completions = 0x2221C0,
    DeviceList = 0x2221C8,
    BusRegister = 0x2221CC,
    CaptureState = 0x2221D4,
    PixelClock = 0x2221E0,
    DriverTimeout = 0x2221FC,
    RegisterList = 0x222200,
    ExchangeMessage = 0x222204,
    CommandBuffer = 0x222208,
    Capabilities = 0x22220C,
    SetFeature = 0x222210,
    GetFeature = 0x222214,
    ModuleMessage = 0x222220,
    RegisterEvent = 0x2224DC,
    UnregisterEvent = 0x2224E0,
    DriverValue = 0x2224E8,
    ReadMemory = 0x2224EC,
    WriteMemory = 0x2224F0,
    InUse = 0x2224F8,
    DeviceInformation = 0x222788,
    DeviceConfiguration = 0x2227A8,
};
}

#pragma pack(push, 1)

// Packing leaves no padding between fields, so each gap has to be spelled out. The number in a
// reserved field's name is its byte offset: reserved20 follows the serial, which fills bytes 8 to
// 19.
struct BoardInformationRecord
{
    uint8_t reserved0;
    uint8_t flags; // bit 0 board flag, bit 4 colour
    uint8_t reserved2;
    uint8_t boardType;
    uint8_t reserved4[2];
    uint16_t sensorId;
    char serial[12];
    uint8_t reserved20[17];
    uint8_t sensorBusAddress;
    uint8_t reserved38;
    uint8_t linkFlags; // bit 2 fast link, bit 3 has a camera-information block
};
static_assert(sizeof(BoardInformationRecord) == 40);

// The names of reserved fields give their offsets here too. Changing the length of a text field
// moves all that follows, which the size check below catches.
struct CameraInfoRecord
{
    uint32_t cameraId;
    uint32_t deviceId;
    uint32_t listedSensorId;
    uint32_t inUse;
    char serial[16];
    char model[16];
    uint32_t status;
    uint8_t boardType;
    uint8_t reserved53;
    uint16_t sensorId;
    uint32_t reserved56;
    char fullModelName[32];
    uint32_t reserved92;
    uint8_t uniqueKey[16];
};
static_assert(sizeof(CameraInfoRecord) == 112);

// One entry stands for as many as cameraCount says. The bytes for n cameras are 4 + 112 * n, so
// three cameras take 340, more than sizeof tells.
struct CameraListRecord
{
    uint32_t cameraCount;
    CameraInfoRecord cameras[1];
};
static_assert(sizeof(CameraListRecord) == 116);

struct CameraMessage
{
    uint16_t number;
    uint8_t data[62];
};
static_assert(sizeof(CameraMessage) == 64);

// Three parameters of 12 bytes in all precede the message of 64.
struct CameraMessageRequest
{
    uint32_t parameters[3];
    CameraMessage message;
};
static_assert(sizeof(CameraMessageRequest) == 76);

struct BusRegisterRequest
{
    uint8_t operation; // 1 write, 2 read
    uint8_t flags;
    uint16_t address;
    uint8_t device;
    uint8_t length;
    // Room for 64 bytes, the most that one request can carry.
    uint8_t data[64];
};
static_assert(sizeof(BusRegisterRequest) == 70);

// Six bytes only because of the packing; with natural alignment value would start at 4 and the
// entry take 8.
struct RegisterListEntry
{
    uint16_t address;
    uint32_t value;
};
// Grows like the camera list: 8 bytes of head and 6 for each entry, so ten registers need 68
// bytes.
struct RegisterListRequest
{
    uint32_t count;
    uint32_t direction; // 0 read, 1 write
    RegisterListEntry entries[1];
};
static_assert(sizeof(RegisterListRequest) == 8 + 6);

// Only the first two fields have defaults. Initialize with braces, or the times hold whatever was
// in memory.
struct CaptureIoBlock
{
    uint32_t word0 = 24;
    uint32_t ioMode = 15;
    uint32_t flashDelay; // microseconds, as the next two
    uint32_t flashDuration;
    uint32_t ioModeExtension;
    uint32_t flashPeriod;
};
static_assert(sizeof(CaptureIoBlock) == 24);

struct CaptureGeometryRecord
{
    uint32_t words[32];
};
static_assert(sizeof(CaptureGeometryRecord) == 128);

// The wordNN names are byte offsets, as in word204 behind the geometry. The io block takes bytes
// 52 to 75 and the geometry 76 to 203, so neither may grow. Fields without a default need braces
// at initialization.
struct CaptureConfigRecord
{
    uint32_t size = 208;
    uint32_t aoiMode;
    uint32_t lookupEntries;
    uint32_t word12, word16, word20;
    uint32_t timeoutA, timeoutB; // milliseconds
    uint32_t triggerMode;
    uint32_t word36 = 1;
    uint32_t triggerDelay; // microseconds
    uint32_t word44;
    uint32_t triggerCount = 1;
    CaptureIoBlock io;
    CaptureGeometryRecord geometry;
    uint32_t word204;
};
static_assert(sizeof(CaptureConfigRecord) == 208 && offsetof(CaptureConfigRecord, triggerMode) == 32);
static_assert(offsetof(CaptureConfigRecord, io) == 52 && offsetof(CaptureConfigRecord, geometry) == 76);

struct CaptureStateRequest
{
    uint32_t request; // 1 start, 2 stop, 16 release, 32 hold
    uint32_t argument;
    uint32_t flags;
    uint32_t sequence;
    uint32_t reply;
};
static_assert(sizeof(CaptureStateRequest) == 20);

// Five buffer addresses and the layout pointer take 8 bytes each, so the size check holds only in
// a 64-bit build. The pointers are plain addresses: the record owns none of the memory.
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
    uint64_t trailerOffset;
    uint64_t driverValue; // not 0 after a successful registration
    uint32_t index;
    uint32_t reserved76;
    const renderer::ConversionRequest* layout;
};
static_assert(sizeof(DriverBufferRecord) == 88 && offsetof(DriverBufferRecord, layout) == 80);

// What a completion tells about one image; ImageMemoryPool queues these oldest first.
struct CompletionRecord
{
    uint32_t tag;
    uint32_t sequence;
    uint32_t rest[5];
};
static_assert(sizeof(CompletionRecord) == 28);

// Follows an image in its slot. The reserved blocks keep later fields at fixed offsets, so a new
// field has to take its bytes from one of them.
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
    uint64_t deviceWordC;
    uint32_t reserved80;
    int32_t transferStatus;
    uint32_t sequence;
    uint32_t reserved92[6];
    uint32_t lines, lineBytes;
    uint32_t sourcePixelType;
    uint32_t reserved128;
    // Starts at byte 132, which is no multiple of 8. Without the packing it would move to 136 and
    // push lostFrames away from 140.
    uint64_t cameraTimeStamp;
    uint32_t lostFrames;
    uint32_t reserved144[12];
};
static_assert(sizeof(ImageTrailer) == 192 && offsetof(ImageTrailer, sequence) == 88);
static_assert(offsetof(ImageTrailer, lines) == 116 && offsetof(ImageTrailer, lostFrames) == 140);

struct RemoteEventDescriptor
{
    uint32_t identifier;
    uint32_t reserved4;
    // Wider than a file descriptor, which is an int.
    uint64_t handle;       // an eventfd
    uint32_t resetKind;    // 1 manual
    uint32_t initialState; // 1 set
};
static_assert(sizeof(RemoteEventDescriptor) == 24);

// The 2-byte identifier and the 32 characters of the model end at byte 34; colour and one reserved
// byte bring width to 36.
struct SensorInfoRecord
{
    uint16_t sensorId;
    char model[32];
    uint8_t colour; // 1 mono, 2 Bayer
    uint8_t reserved35;
    uint32_t width, height;
    uint32_t masterGain, redGain, greenGain, blueGain;
    uint32_t globalShutter;
    // A value of 345 means 3.45 microns.
    uint16_t pixelSize; // hundredths of a micron
    int8_t firstPixel;
    uint8_t reserved67[13];
};
static_assert(sizeof(SensorInfoRecord) == 80);

#pragma pack(pop)
