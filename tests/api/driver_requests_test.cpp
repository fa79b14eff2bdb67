// What a camera's driver is asked while an application captures: all that it needs, and nothing twice.
#include "devicedriver/requests.h"
#include "oslib/nt_status.h"
#include "tests/api/camera_fixture.h"
#include "tests/eventually.h"

#include <algorithm>
#include <atomic>
#include <chrono>
#include <thread>
#include <utility>
#include <vector>

namespace {

// Runs public vy_ calls against a simulated camera and judges them by the requests that reach its
// driver, and by what the application gets when the driver refuses some. Tests usually open with
// OpenMono, hand over memory with UseNewMemory, and then read the camera's request log through
// Sent or the helpers built on it. The log grows until ForgetRequests empties it, so tests empty
// it just before the calls they count. Answer replaces the reply to one request code, and a null
// answer brings the usual reply back.
struct DriverRequests : CameraTest
{
    void OpenMono(uint16_t sensorId = 550)
    {
        Open(world.Plug({.sensorId = sensorId}));
        camera->Pattern(sim::Ramp);
        // A failed ASSERT leaves just this helper, not the test that called it, so the test goes
        // on after the failure is recorded.
        ASSERT_EQ(vy_SetColorMode(handle, VY_CM_MONO8), 0);
    }

    Memory UseNewMemory()
    {
        const Memory memory = Allocate(8);
        // EXPECT, because ASSERT can only be used in functions that return void.
        EXPECT_EQ(vy_SetImageMem(handle, memory.address, memory.id), 0);
        return memory;
    }

    // Works on its own copy of the log and drops the other codes. The order of sending is kept, so
    // back() is the latest request of that code.
    std::vector<sim::Request> Sent(uint32_t code) const
    {
        std::vector<sim::Request> requests = camera->Requests();
        std::erase_if(requests, [&](const sim::Request& request) { return request.code != code; });
        return requests;
    }

    using Codes = std::vector<CaptureCode>;
    // Empties the whole log, not just the state requests, so each call tells what was sent since
    // the last one, and requests of other codes are gone afterwards, too.
    Codes TakeStateRequests()
    {
        Codes codes;
        for (const sim::Request& request : Sent(request::CaptureState))
            codes.push_back(CaptureCode{request.bytes[0]});
        camera->ForgetRequests();
        return codes;
    }

    // Only the latest table counts, since each registration sends a whole one. It is a header
    // followed by header.count records. Without any registration the result is empty.
    std::vector<DriverBufferRecord> RegisteredBuffers() const
    {
        const std::vector<sim::Request> tables = Sent(request::RegisterBuffers);
        if (tables.empty())
            return {};
        const std::vector<uint8_t>& table = tables.back().bytes;
        BufferTableHeader header;
        // Copied rather than cast, since a vector of bytes promises no alignment for these
        // structures.
        std::memcpy(&header, table.data(), sizeof header);
        std::vector<DriverBufferRecord> records(header.count);
        std::memcpy(records.data(), table.data() + sizeof header, records.size() * sizeof records[0]);
        return records;
    }
};

// Changing the area exchanges the buffers in two steps, and either can fail. The first round
// refuses to give the old ones up, the second refuses the new ones. After both, a full image must
// still arrive.
TEST_F(DriverRequests, AreaIsRefusedWhenItsBuffersAre)
{
    OpenMono(7);
    const Memory memory = UseNewMemory();
    for (const uint32_t refused : {request::UnregisterBuffers, request::RegisterBuffers}) {
        SCOPED_TRACE(refused);
        camera->Answer(refused, [](std::span<uint8_t>) { return kStatusIoError; });
        camera->ForgetRequests();
        EXPECT_NE(vy_SetImageAOI(handle, 0, 0, 640, 480), 0);
        if (refused == request::UnregisterBuffers)
            EXPECT_TRUE(Sent(request::RegisterBuffers).empty())
                << "the driver still writes into the old ones";
        camera->Answer(refused, nullptr);

        if (refused == request::RegisterBuffers) { // the driver has none until an area is accepted
            ASSERT_EQ(vy_SetImageAOI(handle, 0, 0, 640, 480), 0);
            // Back to the full size, so that the next image fills the whole memory and can be
            // compared with the ramp.
            ASSERT_EQ(vy_SetImageAOI(handle, 0, 0, width, height), 0);
        }
        // Wipes the image of the round before, which would otherwise pass for a new one.
        memory.Fill(0);
        ASSERT_EQ(vy_FreezeVideo(handle, 3000), 0);
        EXPECT_EQ(memory.FirstDifferenceFromRamp(0), "");
    }
}

// It may write into them until the camera is closed.
TEST_F(DriverRequests, BuffersStayAsLongAsTheDriverKeepsThem)
{
    const auto refuse = [](std::span<uint8_t>) { return kStatusIoError; };
    OpenMono();
    UseNewMemory();
    camera->FramePeriod(std::chrono::milliseconds(1));
    ASSERT_EQ(vy_CaptureVideo(handle, VY_WAIT), 0);
    camera->Answer(request::CaptureState, refuse); // images go on
    camera->Answer(request::UnregisterBuffers, refuse);
    // At one image per millisecond, this delay gives the driver time for about 100 more images
    // while the camera is being closed. Buffers freed too early would be written to in that time.
    camera->Answer(request::PixelClock, [](std::span<uint8_t>) { // the last one of all
        std::this_thread::sleep_for(std::chrono::milliseconds(100));
        return kStatusSuccess;
    });
    // Closing has to succeed although the driver refused both to stop and to return the buffers.
    // The handle is set to 0 first, so that nothing uses the closed camera later.
    EXPECT_EQ(vy_ExitCamera(std::exchange(handle, 0)), 0);
    // The same camera is opened again below and needs its usual replies for that.
    for (const uint32_t code : {request::CaptureState, request::UnregisterBuffers, request::PixelClock})
        camera->Answer(code, nullptr);
    Open(*camera);
    PrepareSmallImages();
    EXPECT_EQ(vy_FreezeVideo(handle, VY_WAIT), 0);
}

TEST_F(DriverRequests, ConfigurationIsSentWhenItHasChanged)
{
    OpenMono();
    UseNewMemory();
    ASSERT_EQ(vy_FreezeVideo(handle, VY_WAIT), 0);
    // Drops the configuration that the first image needed, so that the count below covers the
    // second image alone.
    camera->ForgetRequests();
    ASSERT_EQ(vy_FreezeVideo(handle, VY_WAIT), 0);
    EXPECT_EQ(Sent(request::CaptureConfiguration).size(), 0u);

    ASSERT_EQ(vy_SetImageSize(handle, 640, 480), 0);
    ASSERT_EQ(vy_FreezeVideo(handle, VY_WAIT), 0);
    // The log was not emptied since the count of 0, so this one request belongs to the new size.
    EXPECT_EQ(Sent(request::CaptureConfiguration).size(), 1u);
}

// Its camera has the setting all the same. It has got its buffers back, too, and never says that it is done.
TEST_F(DriverRequests, SettingThatWasNeverConfirmedCanBeTakenBack)
{
    Open(world.PlugGigE());
    PrepareSmallImages();
    ASSERT_EQ(vy_FreezeVideo(handle, VY_WAIT), 0);
    ASSERT_EQ(vy_SetExternalTrigger(handle, VY_TRIGGER_RISING), 0);
    // Without its events the library never hears that the trigger setting was applied, so the
    // start fails even though the call does not wait for an image.
    camera->Answer(request::CaptureEvents, [](std::span<uint8_t>) { return kStatusIoError; });
    EXPECT_NE(vy_FreezeVideo(handle, VY_DONT_WAIT), 0);
    camera->Answer(request::CaptureEvents, nullptr);
    ASSERT_EQ(vy_SetExternalTrigger(handle, VY_TRIGGER_OFF), 0);
    // Nobody triggers this camera, so an image arrives only if the trigger was really switched off
    // again in the camera.
    EXPECT_EQ(vy_FreezeVideo(handle, 3000), 0);
}

// The capture thread has an image by then, and waits for the start to end.
TEST_F(DriverRequests, BuffersMayBeWantedDuringAStart)
{
    OpenMono();
    UseNewMemory();
    ASSERT_EQ(vy_CaptureVideo(handle, VY_WAIT), 0);
    ASSERT_EQ(vy_StopLiveVideo(handle, VY_WAIT), 0);
    const uint32_t before = camera->Delivered();
    camera->ForgetRequests();
    // Codes of the events that the answer below makes up.
    enum EventCode
    {
        GiveBuffersBack = 1,
        StateChanged,
        ConfigApplied,
    };
    std::atomic<bool> isTold = false;
    camera->Answer(request::CaptureEvents, [&](std::span<uint8_t> buffer) {
        // Just one request for events gets the made-up ones, even if two threads ask at once.
        // Later requests stay pending, as if nothing more had happened.
        if (isTold.exchange(true))
            return kStatusPending;
        // Holds the confirmation back until an image of this start has been delivered, and a
        // little longer, so that the capture thread can pick it up first.
        EXPECT_TRUE(Eventually([&] { return camera->Delivered() > before; }));
        std::this_thread::sleep_for(std::chrono::milliseconds(100));
        const uint32_t running = uint32_t(CaptureCode::Run);
        // The confirmation has to carry the sequence number of the Run request just sent, which
        // ties it to this start.
        const uint32_t request = LastSent<CaptureStateRequest>(request::CaptureState).sequence;
        // The wish for the buffers comes first, so it has to be dealt with while the start is
        // still unconfirmed.
        const CaptureEventEntry events[]{
            {.type = 4, .code = GiveBuffersBack},
            {.type = 4, .code = ConfigApplied},
            {.type = 4, .code = StateChanged, .a = running, .c = request},
        };
        const CaptureEventHeader header{.size = uint32_t(buffer.size()), .count = std::size(events)};
        std::memcpy(buffer.data(), &header, sizeof header);
        std::memcpy(buffer.data() + sizeof header, events, sizeof events);
        return kStatusSuccess;
    });
    EXPECT_EQ(vy_CaptureVideo(handle, VY_DONT_WAIT), 0);
    // The answer refers to locals of this test and has to be gone before they are.
    camera->Answer(request::CaptureEvents, nullptr);
}

TEST_F(DriverRequests, CaptureIsHeldAndStoppedOnce)
{
    OpenMono(7); // the area of this sensor moves without a stop
    UseNewMemory();
    // An area smaller than the sensor leaves room for the move to 32, 16.
    ASSERT_EQ(vy_SetImageSize(handle, 640, 480), 0);
    camera->ForgetRequests();
    EXPECT_EQ(vy_StopLiveVideo(handle, VY_WAIT), 0);
    EXPECT_EQ(TakeStateRequests(), Codes{}) << "nothing runs";

    ASSERT_EQ(vy_CaptureVideo(handle, VY_WAIT), 0);
    EXPECT_EQ(TakeStateRequests(), Codes{CaptureCode::Run});
    VY_PAIR position{32, 16};
    ASSERT_EQ(vy_AOI(handle, VY_AOI_MOVE, &position, sizeof position), 0);
    // A move during a capture takes a Hold and a Release, with neither Stop nor Run.
    EXPECT_EQ(TakeStateRequests(), (Codes{CaptureCode::Hold, CaptureCode::Release}));

    EXPECT_EQ(vy_StopLiveVideo(handle, VY_WAIT), 0);
    EXPECT_EQ(vy_StopLiveVideo(handle, VY_WAIT), 0);
    // Two calls, one Stop: the second finds nothing running and sends nothing.
    EXPECT_EQ(TakeStateRequests(), Codes{CaptureCode::Stop});
}

// The second call gets the image that the first has asked for.
TEST_F(DriverRequests, AnImageCanBeAwaitedAfterItsCaptureWasHeld)
{
    OpenMono(7);
    UseNewMemory();
    ASSERT_EQ(vy_SetImageSize(handle, 640, 480), 0);
    camera->FramePeriod(std::chrono::milliseconds(100));
    // Keeps images away until the move is over, so that the first call is still unanswered when
    // its capture is held.
    camera->Silent(true);
    ASSERT_EQ(vy_FreezeVideo(handle, VY_DONT_WAIT), 0);
    VY_PAIR position{32, 16};
    ASSERT_EQ(vy_AOI(handle, VY_AOI_MOVE, &position, sizeof position), 0);
    camera->Silent(false);
    EXPECT_EQ(vy_FreezeVideo(handle, 500), 0);
}

TEST_F(DriverRequests, SmallerImagesGetMoreBuffersInTheSameBlocks)
{
    // An image of 640 x 480 takes 307200 bytes. Eight take 2457600 and leave 216960 bytes of the
    // block for trailers and gaps, while nine would need 2764800, more than a block has.
    constexpr size_t kBlockBytes = 2674560, kImagesInABlock = 8;
    OpenMono();
    UseNewMemory();
    ASSERT_EQ(vy_FreezeVideo(handle, VY_WAIT), 0);
    // At full size each record stands for one block. Their addresses are kept to check that the
    // smaller buffers lie in the same memory.
    const std::vector<DriverBufferRecord> blocks = RegisteredBuffers();
    ASSERT_EQ(blocks.size(), 6u);

    width = 640;
    height = 480;
    ASSERT_EQ(vy_SetImageSize(handle, width, height), 0);
    const Memory memory = UseNewMemory();
    camera->FramePeriod(std::chrono::milliseconds(1));
    ASSERT_EQ(vy_FreezeVideo(handle, VY_WAIT), 0);
    const std::vector<DriverBufferRecord> buffers = RegisteredBuffers();
    // 6 blocks with 8 images each make 48 buffers.
    ASSERT_EQ(buffers.size(), blocks.size() * kImagesInABlock);
    // The first buffer in a block may start at the block's beginning, each other one only behind
    // the trailer before it. Buffer 8 is checked against block 1, buffer 9 against the end of
    // buffer 8. The last check keeps the trailer inside the block.
    for (size_t i = 0; i < buffers.size(); ++i) {
        const uint8_t* const block = blocks[i / kImagesInABlock].dataArea;
        EXPECT_GE(buffers[i].image,
                  i % kImagesInABlock ? buffers[i - 1].trailer + sizeof(ImageTrailer) : block)
            << i;
        EXPECT_GE(buffers[i].trailer - buffers[i].image, width * height) << i;
        EXPECT_LE(buffers[i].trailer + sizeof(ImageTrailer), block + kBlockBytes) << i;
    }
    for (size_t i = 0; i < buffers.size(); ++i) {
        // Overwrites the previous image, which has the same ramp and would hide a buffer that was
        // never copied.
        memory.Fill(0xEE);
        ASSERT_EQ(vy_FreezeVideo(handle, VY_WAIT), 0) << i;
        ASSERT_EQ(memory.FirstDifferenceFromRamp(0), "") << i;
    }
}

TEST_F(DriverRequests, PausesOnTheBusAreForNetworkCameras)
{
    OpenMono(7);
    // Starts as 1 so that the 0 below proves that the call wrote it.
    uint32_t capabilities = 1;
    VY_STEPS range{};
    EXPECT_EQ(vy_Transfer(handle, VY_TRANSFER_CAPS, &capabilities, sizeof capabilities), 0);
    EXPECT_EQ(capabilities, 0u);
    EXPECT_EQ(vy_Transfer(handle, VY_TRANSFER_DELAY_RANGE, &range, sizeof range), VY_ERROR_NOT_SUPPORTED);
}

TEST_F(DriverRequests, SamplesOfTenBitsTravelPacked)
{
    constexpr uint64_t kPackedTypes = 1ull << 49 | 1ull << 50, kUsualTypes = 1 << 8 | 1 << 12 | 1 << 16;
    sim::Camera& plugged = world.Plug({.sensorId = 551});
    plugged.Answer(request::Capabilities, [=](std::span<uint8_t> bytes) {
        const uint64_t types = kPackedTypes | kUsualTypes;
        std::memcpy(bytes.data(), &types, sizeof types);
        return 0;
    });
    Open(plugged);
    camera->Pattern(sim::Flat(160, 80, 40));
    // 488 samples of 10 bits are 4880 bits, or 610 bytes, which is 152 and a half words of 32
    // bits. Width and height of the fixture change along with the call, as Allocate uses them.
    ASSERT_EQ(vy_SetImageSize(handle, width = 488, height = 16), 0); // no whole number of words in a line
    const Memory memory = Allocate(16);
    ASSERT_EQ(vy_SetImageMem(handle, memory.address, memory.id), 0);

    uint32_t other = 0; // which knows nothing of it
    world.Plug({.sensorId = 551}).Pattern(sim::Ramp);
    ASSERT_EQ(vy_InitCamera(&other, 0), 0);
    ASSERT_EQ(vy_SetColorMode(other, VY_CM_SENSOR_RAW10), 0);
    ASSERT_EQ(vy_SetImageSize(other, width, height), 0);
    // Unpacked samples of 10 bits take two bytes each, hence the pitch.
    Memory raw{.width = width, .height = height, .bits = 10, .pitch = 2 * width};
    ASSERT_EQ(vy_AllocImageMem(other, width, height, 16, &raw.address, &raw.id), 0);
    ASSERT_EQ(vy_SetImageMem(other, raw.address, raw.id), 0);
    for (const int32_t packed : {0, int32_t{VY_CM_PACKED_TRANSFER}}) {
        ASSERT_EQ(vy_SetColorMode(handle, VY_CM_MONO10 | packed), 0);
        ASSERT_EQ(vy_FreezeVideo(handle, VY_WAIT), 0);
        // The grey value is 47.84 + 46.96 + 4.56 = 99.36 in 8 bits, and four times that, 397.44,
        // in 10 bits. Both ways of transfer have to give it.
        EXPECT_NEAR(memory.At(100, 8), 4 * (160 * 0.299 + 80 * 0.587 + 40 * 0.114), 3) << packed;
        ASSERT_EQ(vy_CaptureVideo(handle, VY_DONT_WAIT), 0);
        // The difference is the other choice: the flag when packed is 0, and 0 when it is the
        // flag. Packing cannot be switched while images are captured.
        EXPECT_EQ(vy_SetColorMode(handle, VY_CM_MONO10 | (VY_CM_PACKED_TRANSFER - packed)), VY_ERROR_LIVE);
        ASSERT_EQ(vy_StopLiveVideo(handle, VY_WAIT), 0);
        // The refused switch must leave the mode as it was, and the other camera must keep its
        // own.
        EXPECT_EQ(vy_SetColorMode(handle, VY_GET_COLOR_MODE), VY_CM_MONO10 | packed);
        EXPECT_EQ(vy_SetColorMode(other, VY_GET_COLOR_MODE), VY_CM_SENSOR_RAW10);
        raw.Fill(0xEE);
        EXPECT_EQ(vy_FreezeVideo(other, VY_WAIT), 0);
        EXPECT_EQ(raw.FirstDifferenceFromRamp(0), "") << packed;
    }
    EXPECT_EQ(vy_ExitCamera(other), 0);
}

using ConvertingCamera = CameraTest;

TEST_F(ConvertingCamera, GetsTheColorMatrixWhileItConverts)
{
    constexpr uint64_t kBayerAndBgr8 = 1 << 8 | 1 << 12 | 1 << 16 | 1 << 20;
    constexpr uint32_t kColorMatrix = 8; // both a capability and a group of features
    constexpr int32_t kByCamera = 8;
    sim::Camera& plugged = world.Plug({.sensorId = 551});
    plugged.Answer(request::Capabilities, [=](std::span<uint8_t> bytes) {
        std::memcpy(bytes.data(), &kBayerAndBgr8, sizeof kBayerAndBgr8);
        return 0;
    });
    plugged.Answer(request::GetFeature, [=](std::span<uint8_t> bytes) {
        auto& header = reinterpret_cast<FeatureHeader&>(bytes[0]);
        // Group 0 asks for the capabilities, which follow the header. Requests for other groups
        // succeed with their bytes left as they came.
        if (header.group == 0) {
            header.id |= 1;
            const uint32_t capabilities = 0x81802 | kColorMatrix; // more than simulated cameras have
            std::memcpy(&bytes[sizeof header], &capabilities, sizeof capabilities);
        }
        return 0;
    });
    Open(plugged);
    const Memory memory = Allocate(24);
    ASSERT_EQ(vy_SetImageMem(handle, memory.address, memory.id), 0);
    camera->Silent(true);
    // Starts and stops a capture so that pending settings get sent, then reads the log from the
    // beginning. The last request for the matrix decides, and without any it counts as off. The
    // log is never emptied here, so an earlier request still counts if no newer one follows.
    const auto correctsColor = [&] {
        EXPECT_EQ(vy_CaptureVideo(handle, VY_DONT_WAIT), 0);
        EXPECT_EQ(vy_StopLiveVideo(handle, VY_DONT_WAIT), 0);
        bool isOn = false;
        for (const sim::Request& request : camera->Requests()) {
            const auto* header = reinterpret_cast<const FeatureHeader*>(request.bytes.data());
            if (request.code == request::SetFeature && header->group == kColorMatrix)
                isOn = header->id != 0;
        }
        return isOn;
    };

    ASSERT_EQ(vy_SetColorMode(handle, VY_SET_CM_RGB24), 0);
    ASSERT_EQ(vy_SetColorCorrection(handle, VY_COLOR_CORRECTION_SET_1, nullptr), 0);
    EXPECT_FALSE(correctsColor());
    // From here the camera itself makes the RGB image, so the matrix has to be applied there. Raw
    // images below need no conversion and switch it off again.
    ASSERT_EQ(vy_SetColorConverter(handle, VY_SET_CM_RGB24, kByCamera), 0);
    EXPECT_TRUE(correctsColor());
    ASSERT_EQ(vy_SetColorMode(handle, VY_CM_SENSOR_RAW8), 0);
    EXPECT_FALSE(correctsColor());
}

// Such a camera would open, and the first wait for an image would never end.
TEST(RefusedEvent, FailsTheOpenWhenImagesNeedIt)
{
    sim::World world;
    sim::Camera& camera = world.Plug({.sensorId = 7});
    uint32_t refused = 0;
    // Reads refused anew at each registration, so the loop below picks the event that fails
    // without setting a new answer.
    camera.Answer(request::RegisterEvent, [&](std::span<uint8_t> bytes) {
        uint32_t identifier;
        std::memcpy(&identifier, bytes.data(), sizeof identifier);
        return identifier == refused ? 0xC00000E9 : 0;
    });
    for (uint32_t event : {TransferWanted, BuffersGivenBack, CaptureEventsWaiting}) {
        refused = event;
        uint32_t handle = 0;
        EXPECT_NE(vy_InitCamera(&handle, 0), 0) << std::hex << event;
        // A failed open has to let go of the camera, or the next round would fail for that reason
        // instead of the refused event.
        EXPECT_FALSE(camera.InUse());
    }
}

}
