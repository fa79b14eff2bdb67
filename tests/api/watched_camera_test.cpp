// A camera that another host controls, watched as applications do it.
#include "drivers/sim/sim.h"
#include "tests/api/registered_event.h"
#include "tests/damaged_packets.h"
#include "tests/eventually.h"
#include "tests/image_date.h"
#include "tests/other_camera.h"

#include <gtest/gtest.h>

#include <atomic>
#include <future>
#include <sstream>

namespace {

using Images = std::vector<std::string>; // see CameraStream::Describe

// Passed unchanged as the last member of VY_MULTICAST_DEVICE and stored as that number in the
// settings. The values must stay consecutive from Drop on, since the table of expected images is
// indexed by mode - Drop.
enum Mode : uint32_t
{
    // An image with a gap is reported as lost and none of its pixels are handed out.
    Drop = 1,
    // An image with a gap is handed out as it is: without payload 3 of 7, image 2 is described as
    // "2:22.2222".
    Deliver,
    // A gap stays open until a packet of a later image closes it. If image 2 lacks payload 3, the
    // first three payloads of image 3 complete the buffer, which is then handed out as
    // "3:3332222".
    FillUp,
    // A gap shows what the memory held before, so image 2 without payload 3 becomes "2:2212222".
    // An image is handed out when the next one begins, so tests in this mode send one image more
    // than they wait for.
    Continuous
};

// Most tests go round in the same way: Watch starts a capture, Send plays a script of packets, and
// ReceiveUpTo returns what came as short texts and moves base on. Scripts and expected texts both
// count from base, so they stay the same however many images were sent before.
class WatchedCamera : public testing::Test
{
protected:
    void SetUp() override
    {
        // A skip in SetUp also keeps the body of the test from running, so the tests can rely on
        // the other host.
        if (!camera.host.IsThere())
            GTEST_SKIP() << OtherHost::kNeeds;
    }

    // A failed ASSERT leaves only this function, so callers wrap it in ASSERT_NO_FATAL_FAILURE to
    // stop as well.
    void Watch(Mode mode)
    {
        // Tests call Watch several times with different modes, so whatever the last round opened
        // has to be given up before the camera is added again.
        camera.Leave();
        ASSERT_TRUE(camera.Add(mode));
        ASSERT_TRUE(camera.Open());
        ASSERT_TRUE(camera.StartLive(12));
        // Opening and starting may have sent images already. Scripts count from the last of them,
        // so image 1 is a new one.
        base = camera.lastImage;
    }

    // Goes past camera.Add, so the list can hold entries for which no camera exists, in an order
    // the test chooses. An id must be given for each entry.
    static void AddFurther(const std::string& address, const std::string& group, uint32_t id)
    {
        VY_MULTICAST_DEVICE device{inet_addr(address.c_str()), inet_addr(group.c_str()), id, Drop};
        ASSERT_EQ(vy_Multicast(0, VY_MULTICAST_ADD, &device, sizeof device), 0);
    }

    // The address alone says which entry goes; group, id and mode are left zero.
    static void Remove(const std::string& address)
    {
        VY_MULTICAST_DEVICE device{inet_addr(address.c_str()), 0, 0, 0};
        ASSERT_EQ(vy_Multicast(0, VY_MULTICAST_REMOVE, &device, sizeof device), 0);
    }

    // "1 2.0-3 3.0 2.4": all of image 1, packets 0 to 3 of image 2, the leader of image 3, a late one of
    // image 2. Numbers count from the base.
    void Send(const std::string& script)
    {
        std::istringstream words(script);
        for (std::string word; words >> word;) {
            // The defaults stand for a whole image: "2" sets only the image and runs from the
            // leader, 0, to the trailer. "2.1-8" sets all three.
            uint32_t image = 0, first = 0, last = camera.stream.TrailerId();
            // "2.7" yields two numbers and means one packet, so the default end must be pulled
            // back from the trailer to 7.
            if (std::sscanf(word.c_str(), "%u.%u-%u", &image, &first, &last) == 2)
                last = first;
            // An id beyond the trailer would index past these packets, so scripts must stay within
            // TrailerId.
            const std::vector<Packet> packets = camera.stream.Packets(base + image);
            for (uint32_t id = first; id <= last; ++id)
                camera.Send(packets[id]);
            // A script may go back to an earlier image for a late packet, as "2.0-2 1.5" does; the
            // maximum keeps that from lowering the count.
            camera.lastImage = std::max(camera.lastImage, base + image);
        }
    }

    // What arrives until that image is there; the next script begins behind all that was sent.
    Images ReceiveUpTo(const std::string& last)
    {
        Images images;
        // Ends at the first text equal to the last one wanted, or after 10 seconds without news.
        // In the second case the images so far are returned, and the caller's comparison shows
        // what is missing.
        while (images.empty() || images.back() != last) {
            char* memory = nullptr;
            int32_t id = 0;
            const int32_t code = vy_WaitForNextImage(camera.handle, 10'000, &memory, &id);
            if (code == VY_ERROR_TIMEOUT)
                break;
            VY_IMAGE_INFO info{};
            vy_GetImageInfo(camera.handle, id, &info, sizeof info);
            const auto* pixels = reinterpret_cast<const uint8_t*>(memory);
            // Any failure but the time-out counts as one lost image. The description is relative
            // to base, so a whole image base + 2 reads "2".
            images.push_back(code ? "lost" : camera.stream.Describe(pixels, info.device_time, base));
            if (code == 0)
                vy_UnlockSeqBuf(camera.handle, id, memory);
        }
        // Anything sent but not yet fetched keeps its number and so appears as "0" or older in the
        // next round.
        base = camera.lastImage;
        return images;
    }

    // Declared before the camera, so it is there when the camera is constructed and goes only
    // after the camera has been destroyed.
    sim::World world; // without cameras
    OtherCamera camera;
    uint32_t base = 0;
};

TEST_F(WatchedCamera, IsListedOnceItIsHeardAndTakesSingleImages)
{
    camera.stream = {.width = 320, .height = 240, .payload = 1400};
    ASSERT_TRUE(camera.Add(Drop));
    EXPECT_EQ(camera.Listed().device_id, 1501u);
    EXPECT_STREQ(camera.Listed().serial, OtherCamera::kGroup);
    // Until its stream is heard the entry counts as in use and shows its group where the serial
    // number belongs. Opening the camera replaces that with the real one.
    EXPECT_EQ(camera.Listed().in_use, 1u) << "nobody has heard it yet";
    ASSERT_TRUE(camera.Open());
    EXPECT_STREQ(camera.Listed().serial, "4002000001");
    EXPECT_NE(vy_Multicast(0, VY_MULTICAST_STOP, nullptr, 0), 0) << "it is open";
    EXPECT_NE(vy_Multicast(0, VY_MULTICAST_CLEAR, nullptr, 0), 0);

    VY_SENSOR_INFO sensor{};
    ASSERT_EQ(vy_GetSensorInfo(camera.handle, &sensor), 0);
    EXPECT_EQ(sensor.width, 320u);
    EXPECT_EQ(sensor.height, 240u);
    char* memory = nullptr;
    int32_t id = 0;
    ASSERT_EQ(vy_AllocImageMem(camera.handle, 320, 240, 8, &memory, &id), 0);
    ASSERT_EQ(vy_SetImageMem(camera.handle, memory, id), 0);
    for (const char* zone : {"UTC", "EARLIER+5", "LATER-3"}) { // as when daylight saving time ends
        const TimeZone here(zone);
        // The call blocks until an image is in memory, so it runs in its own thread while this one
        // sends. One image would not do: it could pass before the capture has begun.
        auto frozen = std::async(std::launch::async, vy_FreezeVideo, camera.handle, 1000);
        while (frozen.wait_for(std::chrono::milliseconds(5)) != std::future_status::ready)
            camera.SendImage();
        ASSERT_EQ(frozen.get(), 0);
        VY_IMAGE_INFO info{};
        ASSERT_EQ(vy_GetImageInfo(camera.handle, id, &info, sizeof info), 0);
        EXPECT_LE(SecondsApart(info), 5) << zone;
        // Which of the images sent was caught is unknown, so its number is worked out from the
        // device time. Described relative to itself, a whole image reads "0"; one mixed from two
        // images would not.
        const auto image = uint32_t(info.device_time / CameraStream::kTicksAnImage);
        EXPECT_EQ(camera.stream.Describe(reinterpret_cast<uint8_t*>(memory), info.device_time, image), "0");
    }
}

TEST_F(WatchedCamera, OfColourIsConvertedHere)
{
    CameraStream& stream = camera.stream;
    stream.pixelType = CameraStream::kBayer8;
    // With one row in each packet, row y is packet 1 + y, behind the leader, and column x is byte
    // 8 + x, behind the header.
    stream.payload = stream.width;
    ASSERT_TRUE(camera.Add(Drop));
    ASSERT_TRUE(camera.Open());
    VY_SENSOR_INFO sensor{};
    ASSERT_EQ(vy_GetSensorInfo(camera.handle, &sensor), 0);
    EXPECT_TRUE(std::string(sensor.model).ends_with("-RO")) << sensor.model;
    EXPECT_NE(vy_SetImageSize(camera.handle, 32, 16), 0) << "the camera is another host's";
    ASSERT_EQ(vy_SetColorMode(camera.handle, VY_CM_BGRA8_PACKED), 0);
    ASSERT_TRUE(camera.StartLive(2, 32));

    // The packets are altered by hand and so bypass SendImage; the count has to be moved on here.
    std::vector<Packet> packets = stream.Packets(++camera.lastImage);
    for (uint32_t y = 0; y < stream.height; ++y) {
        for (uint32_t x = 0; x < stream.width; ++x)
            packets[1 + y][8 + x] = x % 2 == 0 && y % 2 == 0 ? 200 : 0; // only the red sites
    }
    for (const Packet& packet : packets)
        camera.Send(packet);
    char* memory = nullptr;
    int32_t id = 0;
    ASSERT_EQ(vy_WaitForNextImage(camera.handle, 10'000, &memory, &id), 0);
    // Row 10, column 11 lies between two red sites, at columns 10 and 12, and was itself sent as
    // 0. Its red can only come from the conversion. The bytes lie as blue, green, red, alpha, so
    // red is at bit 16.
    const uint32_t pixel = reinterpret_cast<uint32_t*>(memory)[10 * stream.width + 11];
    EXPECT_GE(pixel >> 16 & 0xFF, 200u);
    EXPECT_LT(std::max(pixel >> 8 & 0xFF, pixel & 0xFF), 50u); // colour correction mixes a little
}

// Its images come from below.
TEST_F(WatchedCamera, WithASensorThatIsBuiltInUpsideDownStandsUpright)
{
    constexpr uint32_t x = 20, y = 5;
    const CameraStream& stream = camera.stream;
    camera.sensorId = 104; // CMV2000
    ASSERT_TRUE(camera.Add(Drop));
    ASSERT_TRUE(camera.Open());
    // The number of pixels, then column and row of each, counted in the upright image as the
    // application sees it.
    uint16_t list[]{1, x, y};
    ASSERT_EQ(vy_HotPixel(camera.handle, VY_HOT_PIXEL_SET_SOFTWARE, list, sizeof list), 0);
    ASSERT_EQ(vy_HotPixel(camera.handle, VY_HOT_PIXEL_SOFTWARE_LIST, nullptr, 0), 0);
    ASSERT_TRUE(camera.StartLive(2));

    // The sender counts rows from below: with 64 x 32 pixels, row 5 of the upright image is sent
    // as row 26, and hot becomes 26 * 64 + 20 = 1684.
    const uint32_t image = ++camera.lastImage, hot = (stream.height - 1 - y) * stream.width + x;
    std::vector<Packet> packets = stream.Packets(image);
    // Finds the packet and the byte in it: with payloads of 300 bytes, offset 1684 is byte 8 + 184
    // of packet 1 + 5.
    packets[1 + hot / stream.payload][8 + hot % stream.payload] = 255;
    for (const Packet& packet : packets)
        camera.Send(packet);
    char* memory = nullptr;
    int32_t id = 0;
    ASSERT_EQ(vy_WaitForNextImage(camera.handle, 10'000, &memory, &id), 0);
    const auto at = [&](uint32_t column, uint32_t row) {
        return uint8_t(memory[row * stream.width + column]);
    };
    // The first column is enough to show the order of the rows, and it keeps clear of the hot
    // pixel in column 20.
    for (uint32_t row = 0; row < stream.height; ++row)
        ASSERT_EQ(at(0, row), CameraStream::Pixel(image, (stream.height - 1 - row) * stream.width)) << row;
    // The 255 that was sent must be gone, replaced by the mean of its left and right neighbours.
    // This also shows that the list is applied in upright coordinates.
    EXPECT_EQ(at(x, y), (at(x - 1, y) + at(x + 1, y)) / 2) << "a listed hot pixel";
}

// Of some sensors the colour one has the even number.
TEST_F(WatchedCamera, HasTheColoursOfItsSensor)
{
    camera.sensorId = 66; // MT9M131
    camera.stream.pixelType = CameraStream::kBayer8;
    ASSERT_TRUE(camera.Add(Drop));
    ASSERT_TRUE(camera.Open());
    VY_SENSOR_INFO sensor{};
    ASSERT_EQ(vy_GetSensorInfo(camera.handle, &sensor), 0);
    EXPECT_EQ(sensor.color, VY_SENSOR_BAYER);
    ASSERT_EQ(vy_SetColorMode(camera.handle, VY_CM_BGRA8_PACKED), 0);
    // Converted pixels take 32 bits although the stream has 8, so the memories must be made for
    // the colour mode and not for the stream.
    ASSERT_TRUE(camera.StartLive(2, 32));
    camera.SendImage();
    char* memory = nullptr;
    int32_t id = 0;
    EXPECT_EQ(vy_WaitForNextImage(camera.handle, 10'000, &memory, &id), 0);
}

TEST_F(WatchedCamera, IsKeptInTheSettings)
{
    ASSERT_TRUE(camera.Add(FillUp));
    ASSERT_EQ(vy_Multicast(0, VY_MULTICAST_STORE, nullptr, 0), 0);
    // The entry is written as id, address, group and mode; the final 3 is FillUp.
    EXPECT_NE(camera.settings.Read("user.ini").find("9,192.168.50.20,239.1.2.3,3"), std::string::npos);
    ASSERT_EQ(vy_Multicast(0, VY_MULTICAST_CLEAR, nullptr, 0), 0);
    EXPECT_EQ(camera.Listed().device_id, 0u);
    ASSERT_EQ(vy_Multicast(0, VY_MULTICAST_LOAD, nullptr, 0), 0);
    // Open without another Add: the entry can only come from the settings that were loaded.
    EXPECT_TRUE(camera.Open());
}

TEST_F(WatchedCamera, IsHeardAlsoAsOneOfMoreThanASocketCanJoin)
{
    ASSERT_TRUE(camera.Add(Drop));
    ASSERT_EQ(vy_Multicast(0, VY_MULTICAST_CLEAR, nullptr, 0), 0);
    // 45 groups are more than twice the 20 that Linux lets one socket join by default. The list is
    // cleared first so that these come before the camera's own entry, which is then the 46th and
    // beyond what one or two sockets could take.
    for (uint32_t i = 100; i < 145; ++i)
        AddFurther("192.168.50." + std::to_string(i), "239.9.9." + std::to_string(i), i);
    AddFurther(OtherHost::kAddress, OtherCamera::kGroup, 9);
    for (uint32_t i = 100; i < 145; ++i) // only the last is left to be listed
        Remove("192.168.50." + std::to_string(i));
    EXPECT_TRUE(camera.Open());
}

TEST_F(WatchedCamera, IsHeardThoughOneOfAnotherNetworkUsesItsGroup)
{
    ASSERT_EQ(std::system("ip link add second type veth peer name unused && "
                          "ip addr add 192.168.60.1/24 dev second && ip link set second up"),
              0);
    ASSERT_TRUE(camera.Add(Drop));
    ASSERT_EQ(vy_Multicast(0, VY_MULTICAST_CLEAR, nullptr, 0), 0);
    // The foreign entry comes first and takes the same group. Neither its joining nor its removal
    // may cost the camera its membership on the other interface.
    AddFurther("192.168.60.20", OtherCamera::kGroup, 8);
    AddFurther(OtherHost::kAddress, OtherCamera::kGroup, 9);
    Remove("192.168.60.20");
    EXPECT_TRUE(camera.Open());
}

// Cameras with a CCD may send an odd number of lines.
TEST_F(WatchedCamera, SendsImagesOfAnySizeAndMayChangeIt)
{
    camera.stream.height = 33;
    ASSERT_NO_FATAL_FAILURE(Watch(Drop));
    Send("1");
    EXPECT_EQ(ReceiveUpTo("1"), Images{"1"});

    camera.stream.width = 128;
    camera.stream.height = 75;
    Send("1");
    // The memories were made for the former size, so an image of 128 x 75 does not fit and is lost
    // in spite of having all its packets.
    EXPECT_EQ(ReceiveUpTo("lost"), Images{"lost"});
    // The order matters: capture ends, the queue is left and the memories are freed before the
    // area changes, because memories of the old size are of no use for the new one.
    EXPECT_EQ(vy_StopLiveVideo(camera.handle, VY_WAIT), 0);
    EXPECT_EQ(vy_ExitImageQueue(camera.handle), 0);
    EXPECT_EQ(vy_ClearSequence(camera.handle), 0);
    VY_SENSOR_INFO sensor{};
    EXPECT_EQ(vy_GetSensorInfo(camera.handle, &sensor), 0);
    // The sensor's reported size follows the stream, so the whole area is asked for again and not
    // assumed.
    VY_RECT whole{0, 0, int32_t(sensor.width), int32_t(sensor.height)};
    EXPECT_EQ(vy_AOI(camera.handle, VY_AOI_SET, &whole, sizeof whole), 0);
    ASSERT_TRUE(camera.StartLive(4));
    Send("1");
    EXPECT_EQ(ReceiveUpTo("1"), Images{"1"});
}

TEST_F(WatchedCamera, MakesTheBestOfLostDoubledAndLatePackets)
{
    const struct
    {
        // The cases of a mode run within one capture, so each also shows that the damage of the
        // one before has left no trace.
        const char *name, *script; // images 3 to 5 follow, whole
        Images expected[4];        // by mode, before image 4
    } cases[]{
        {"nothing wrong", "1 2", {{"1", "2", "3"}, {"1", "2", "3"}, {"1", "2", "3"}, {"1", "2", "3"}}},
        {"a payload lost",
         "1 2.0-2 2.4-8",
         {{"1", "lost", "3"}, {"1", "2:22.2222", "3"}, {"1", "3:3332222"}, {"1", "2:2212222", "3"}}},
        {"a leader lost", "1 2.1-8", {{"1", "lost", "3"}, {"1", "2", "3"}, {"1", "2", "3"}, {"1", "2", "3"}}},
        {"a trailer lost", "1 2.0-7", {{"1", "lost", "3"}, {"1", "2", "3"}, {"1", "3"}, {"1", "2", "3"}}},
        {"all but two payloads lost", "1 2.3-4", {{"1", "lost", "3"}, {"1", "lost", "3"}, {"1", "3"}, {"3"}}},
        {"each kind doubled",
         "1.0 1.0-3 1.3-8 1.8 2 2.7",
         {{"1", "2", "3"}, {"1", "2", "3"}, {"1", "2", "3"}, {"1", "2", "3"}}},
        {"out of order",
         "1 2.0-2 2.5 2.8 2.3-4 2.6-7",
         {{"1", "2", "3"}, {"1", "2", "3"}, {"1", "2", "3"}, {"1", "2", "3"}}},
        {"a payload comes after the next image has begun",
         "1.0-4 1.6-8 2.0-2 1.5 2.3-8",
         {{"lost", "2", "3"}, {"1:1111.11", "2", "3"}, {"2:2211111", "3"}, {"1:1111011", "2", "3"}}},
    };
    for (const Mode mode : {Drop, Deliver, FillUp, Continuous}) {
        ASSERT_NO_FATAL_FAILURE(Watch(mode));
        for (const auto& each : cases) {
            Send(std::string(each.script) + " 3 4 5");
            // In Continuous, image 5 stays back because nothing follows it. It comes at the start
            // of the next case, where it counts as "0".
            Images came = ReceiveUpTo(mode == Continuous ? "4" : "5");
            // Removes the rest of the case before and the images that only push the others out;
            // what is left is what the table lists.
            std::erase_if(
                came, [](const std::string& image) { return image == "0" || image == "4" || image == "5"; });
            EXPECT_EQ(came, each.expected[mode - Drop]) << each.name << " in mode " << mode;
        }
    }
}

// What has come of an image belongs to no later capture.
TEST_F(WatchedCamera, BeginsEachCaptureWithANewImage)
{
    const struct
    {
        Mode mode;
        const char* unfinished; // the leader of image 2 has come when image 1 arrives
    } cases[]{{Deliver, "1.0-7 2.0-7"}, {Continuous, "1 2.0-7"}};
    // Each round leaves image 2 without its trailer, stops and captures again into the same
    // memories. Nothing of image 2 may appear afterwards.
    for (const auto& [mode, unfinished] : cases) {
        for (const char* next : {"1 2 3", "0.1-8 1 2 3"}) {
            SCOPED_TRACE(testing::Message() << next << " in mode " << mode);
            ASSERT_NO_FATAL_FAILURE(Watch(mode));
            Send(unfinished);
            EXPECT_EQ(ReceiveUpTo("1"), Images{"1"});
            ASSERT_EQ(vy_StopLiveVideo(camera.handle, VY_WAIT), 0);
            ASSERT_EQ(vy_CaptureVideo(camera.handle, VY_DONT_WAIT), 0);
            // Leaves out one number, which the script can use as image 0: "0.1-8" is an image
            // whose leader had passed when the capture began. It must not be handed out either.
            base = ++camera.lastImage;
            Send(next);
            EXPECT_EQ(ReceiveUpTo("2"), (Images{"1", "2"}));
        }
    }
}

TEST_F(WatchedCamera, SendsImagesOfFewPackets)
{
    // 64 x 30 pixels are 1920 bytes, which divide evenly by 1, 2 and 3. With 32 rows, 2048 bytes
    // in thirds of 682 would leave 2 bytes for a fourth payload.
    camera.stream.height = 30;
    for (const uint32_t payloads : {1, 2, 3}) {
        camera.stream.payload = camera.stream.Size() / payloads;
        for (const Mode mode : {Drop, Deliver, FillUp, Continuous}) {
            ASSERT_NO_FATAL_FAILURE(Watch(mode));
            Send("1 2 3 4");
            EXPECT_EQ(ReceiveUpTo("3"), (Images{"1", "2", "3"})) << payloads << " in mode " << mode;
        }
    }
}

TEST_F(WatchedCamera, OpensWhileItsHostChangesTheSize)
{
    ASSERT_TRUE(camera.Add(Drop));
    ASSERT_TRUE(camera.Open());
    // The other thread reads this while the loop below runs, hence atomic. The stream belongs to
    // that thread alone until it is joined.
    std::atomic<bool> ends = false;
    std::thread host([&] {
        while (!ends) {
            // Switches between the two widths: 64 ^ 192 is 128, and 128 ^ 192 is 64 again.
            camera.stream.width ^= 64 ^ 128;
            camera.SendImage();
            std::this_thread::sleep_for(std::chrono::microseconds(300));
        }
    });
    // Only EXPECT in this loop: an ASSERT would return with the thread still joinable, and its
    // destructor would end the whole program.
    for (int i = 0; i < 10; ++i) {
        EXPECT_EQ(vy_ExitCamera(camera.handle), 0);
        // The handle is used up by vy_ExitCamera; vy_InitCamera wants the device id in its place
        // and puts the new handle there.
        camera.handle = VY_BY_DEVICE | OtherCamera::Listed().device_id;
        EXPECT_EQ(vy_InitCamera(&camera.handle, 0), 0);
    }
    ends = true;
    host.join();
}

TEST_F(WatchedCamera, FollowsWhenTheCameraCutsItsImagesAnotherWay)
{
    ASSERT_NO_FATAL_FAILURE(Watch(Drop));
    // For 2048 bytes these make 7, 2, 2 and 21 payloads. With 2040 the last one holds just 8
    // bytes. The capture runs on throughout, so the receiver has to learn the new division from
    // the stream.
    for (const uint32_t payload : {300, 1024, 2040, 100}) {
        camera.stream.payload = payload;
        Send("1");
        EXPECT_EQ(ReceiveUpTo("1"), Images{"1"}) << payload;
    }
}

TEST_F(WatchedCamera, IsNotAwaitedForEver)
{
    ASSERT_TRUE(camera.Add(Drop));
    ASSERT_TRUE(camera.Open());
    uint32_t patience = 0;
    EXPECT_GT(vy_BoardStatus(camera.handle, VY_STATUS_TIMEOUT, VY_GET_STATUS), 1000)
        << "slow senders have time";
    ASSERT_EQ(vy_SetTimeout(camera.handle, 0, 10), 0); // 100 ms
    ASSERT_EQ(vy_GetTimeout(camera.handle, 0, &patience), 0);
    EXPECT_EQ(patience, 10u);
    char* memory = nullptr;
    int32_t id = 0;
    ASSERT_EQ(vy_AllocImageMem(camera.handle, 64, 32, 8, &memory, &id), 0);
    ASSERT_EQ(vy_SetImageMem(camera.handle, memory, id), 0);
    const auto start = std::chrono::steady_clock::now();
    // Nothing is sent from here on, so the call can only end by its patience. The time-out must
    // also be counted once among the causes of loss.
    EXPECT_EQ(vy_FreezeVideo(camera.handle, VY_WAIT), VY_ERROR_TIMEOUT);
    EXPECT_GE(std::chrono::steady_clock::now() - start, std::chrono::milliseconds(100));
    VY_CAPTURE_STATUS status{};
    ASSERT_EQ(vy_GetCaptureErrorInfo(camera.handle, &status, sizeof status), 0);
    EXPECT_EQ(status.by_cause[VY_LOST_TIMEOUT], 1u);
    EXPECT_EQ(vy_CaptureVideo(camera.handle, VY_WAIT), 0) << "live images go on when the sender does";
}

TEST_F(WatchedCamera, LeavesItsSettingsToItsHost)
{
    ASSERT_TRUE(camera.Add(Drop));
    ASSERT_TRUE(camera.Open());
    double ms = 5;
    // One call for each kind of setting. All must be refused in the same way, so that an
    // application can tell a watched camera from a failed call.
    const int32_t answers[]{vy_Exposure(camera.handle, VY_EXPOSURE_SET, &ms, sizeof ms),
                            vy_SetFrameRate(camera.handle, 10, nullptr),
                            vy_SetPixelClock(camera.handle, 20),
                            vy_SetHardwareGain(camera.handle, 50, VY_KEEP, VY_KEEP, VY_KEEP),
                            vy_SetExternalTrigger(camera.handle, VY_TRIGGER_SOFTWARE),
                            vy_SetFlashStrobe(camera.handle, VY_FLASH_LIVE_HIGH)};
    for (const int32_t answer : answers)
        EXPECT_EQ(answer, VY_ERROR_NOT_SUPPORTED) << "call " << &answer - answers;
    EXPECT_EQ(vy_SetExternalTrigger(camera.handle, VY_TRIGGER_OFF), 0) << "it is";
}

// As an application does it that learns of everything by events.
TEST_F(WatchedCamera, IsFollowedWhenItStopsComesBackAndChanges)
{
    ASSERT_NO_FATAL_FAILURE(Watch(Drop));
    ASSERT_EQ(vy_SetTimeout(camera.handle, 0, 10), 0); // 100 ms
    const auto imagesUpTo = [this](const char* last) { // without the time-outs of a busy machine
        Images images = ReceiveUpTo(last);
        std::erase(images, "lost");
        return images;
    };
    // Registered before anything is sent, so that no event can pass unnoticed.
    RegisteredEvent failed(camera.handle, VY_EV_FAILED), newFormat(camera.handle, VY_EV_FORMAT);
    Send("1");
    EXPECT_EQ(imagesUpTo("1"), Images{"1"});
    EXPECT_NE(failed.Take(10'000), 0u) << "the sender has stopped";

    camera.lastImage = base = 0; // its clock has begun again
    Send("1 2 3");
    EXPECT_EQ(imagesUpTo("3"), (Images{"2", "3"})) << "the first one tells of the new clock";

    const struct
    {
        uint32_t width, height;
        uint64_t pixelType;
        int32_t colorMode;
    } changes[]{
        {400, 300, CameraStream::kRaw8, VY_CM_SENSOR_RAW8},
        {400, 300, CameraStream::kRaw12, VY_CM_SENSOR_RAW12},
        {96, 50, CameraStream::kMono8, VY_CM_SENSOR_RAW8},
        {64, 32, CameraStream::kRaw10, VY_CM_SENSOR_RAW10},
        {64, 32, CameraStream::kRaw8, VY_CM_SENSOR_RAW8},
    };
    for (const auto& [width, height, pixelType, colorMode] : changes) {
        SCOPED_TRACE(testing::Message() << width << " x " << height << ", colour mode " << colorMode);
        camera.stream.width = width;
        camera.stream.height = height;
        camera.stream.pixelType = pixelType;
        // This image only announces the new format and is not awaited, because the memories still
        // have the old one. Image 2 is the first that must arrive.
        Send("1");
        ASSERT_NE(newFormat.Take(10'000), 0u);

        ASSERT_EQ(vy_StopLiveVideo(camera.handle, VY_WAIT), 0);
        ASSERT_EQ(vy_ExitImageQueue(camera.handle), 0);
        ASSERT_EQ(vy_ClearSequence(camera.handle), 0);
        VY_PAIR size{};
        ASSERT_EQ(vy_AOI(camera.handle, VY_AOI_GET_SIZE, &size, sizeof size), 0);
        EXPECT_EQ(size.x, int32_t(width));
        EXPECT_EQ(size.y, int32_t(height));
        EXPECT_EQ(vy_SetColorMode(camera.handle, VY_GET_COLOR_MODE), colorMode);
        // The bits come from the colour mode just set by the driver, so the memories fit 8, 10 and
        // 12 bit streams alike.
        ASSERT_TRUE(camera.StartLive(4, vy_SetColorMode(camera.handle, VY_GET_BITS_PER_PIXEL)));
        Send("2");
        EXPECT_EQ(imagesUpTo("2"), Images{"2"});
    }
}

// Memories that were made for it would else be filled in part.
TEST_F(WatchedCamera, HasTheChosenColorModeAgainWhenItsBitsAre)
{
    ASSERT_TRUE(camera.Add(Drop));
    ASSERT_TRUE(camera.Open());
    // The driver learns of a new pixel type only from images, and some time after they were sent,
    // so one more is sent at each try.
    const auto becomes = [&](uint64_t pixelType, int32_t colorMode) {
        camera.stream.pixelType = pixelType;
        return Eventually([&] {
            camera.SendImage();
            return vy_SetColorMode(camera.handle, VY_GET_COLOR_MODE) == colorMode;
        });
    };
    for (const int32_t mode : {VY_CM_BGRA8_PACKED, VY_CM_UYVY_PACKED}) {
        ASSERT_EQ(vy_SetColorMode(camera.handle, mode), 0);
        EXPECT_TRUE(becomes(CameraStream::kRaw12, VY_CM_BGR12_UNPACKED));
        EXPECT_TRUE(becomes(CameraStream::kRaw10, VY_CM_BGR10_UNPACKED));
        EXPECT_TRUE(becomes(CameraStream::kRaw8, mode));
    }
    EXPECT_TRUE(becomes(CameraStream::kRaw12, VY_CM_BGR12_UNPACKED));
    // Chosen while the stream has 12 bits, this replaces the UYVY mode remembered from the loop.
    // Back at 8 bits its counterpart MONO8 must appear and not the old choice.
    ASSERT_EQ(vy_SetColorMode(camera.handle, VY_CM_MONO12), 0);
    EXPECT_TRUE(becomes(CameraStream::kRaw8, VY_CM_MONO8)) << "the newer choice";
}

// While the application's function for images keeps all buffers.
TEST_F(WatchedCamera, TellsOfEachImageThatFindsNoFreeBuffer)
{
    camera.stream.payload = 1400; // few packets, for any socket buffer
    ASSERT_TRUE(camera.Add(Drop));
    ASSERT_TRUE(camera.Open());
    uint32_t mib = 0;
    ASSERT_EQ(vy_CaptureConfiguration(camera.handle, VY_CAPTURE_CONFIGURATION_SET_MIB, &mib, sizeof mib), 0);
    std::atomic<uint32_t> turns = 0; // odd: the function is busy until the next one
    const auto beBusy = [](void* context, const void*, void*) {
        const auto& turns = *static_cast<std::atomic<uint32_t>*>(context);
        // The value is read once and then waited on. If the test moves on between the two, wait
        // sees another value and returns at once, so no wake-up is lost.
        if (const uint32_t present = turns; present % 2 == 1)
            turns.wait(present);
        return 0u;
    };
    VY_CALLBACK callback{1, beBusy, &turns, 0};
    ASSERT_EQ(vy_Callback(camera.handle, VY_CALLBACK_ADD, &callback, sizeof callback), 0);
    char* memory = nullptr;
    int32_t id = 0;
    ASSERT_EQ(vy_AllocImageMem(camera.handle, 64, 32, 8, &memory, &id), 0);
    ASSERT_EQ(vy_SetImageMem(camera.handle, memory, id), 0);
    ASSERT_EQ(vy_CaptureVideo(camera.handle, VY_DONT_WAIT), 0);

    int32_t arrived = 0;
    VY_CAPTURE_STATUS lost{};
    const uint32_t before = camera.lastImage;
    const auto send = [&](int images) {
        for (int i = 0; i < images; ++i)
            camera.SendImage();
        std::this_thread::sleep_for(std::chrono::milliseconds(20));
    };
    const auto count = [&] {
        vy_GetVsyncCount(camera.handle, &arrived, nullptr);
        vy_GetCaptureErrorInfo(camera.handle, &lost, sizeof lost);
    };
    // One try makes the function busy, sends 2 * 40 = 80 images for 50 buffers, and lets it go on.
    // The pause after each lot gives the receiver time to empty its socket, so that images are
    // lost for want of a buffer and not in the network.
    EXPECT_TRUE(Eventually([&] {
        ++turns;
        for (int lot = 0; lot < 2; ++lot) // there are 50 buffers
            send(40);
        ++turns;
        turns.notify_all();
        send(1);
        count();
        return lost.by_cause[VY_LOST_NO_BUFFER] > 0;
    }));
    // Each image sent must be counted exactly once, as arrived or as lost. After one try above
    // that makes 81, and 82 with the first one sent here. The counts may lag behind, hence the
    // repeated tries.
    EXPECT_TRUE(Eventually([&] {
        send(1);
        count();
        return arrived + lost.total == camera.lastImage - before;
    })) << arrived
        << " arrived and " << lost.total << " lost of " << camera.lastImage - before;
}

TEST_F(WatchedCamera, StartsWithAColourModeOfItsStream)
{
    const struct
    {
        uint64_t pixelType;
        int32_t colorMode;
    } cases[]{{CameraStream::kMono8, VY_CM_BGR8_PACKED},
              {CameraStream::kRaw10, VY_CM_BGR10_UNPACKED},
              {CameraStream::kBayer12, VY_CM_BGR12_UNPACKED}};
    for (const auto& [pixelType, colorMode] : cases) {
        SCOPED_TRACE(colorMode);
        // The camera has to be given up before its pixel type changes, so that each case opens it
        // afresh and the mode found is the one it starts with.
        camera.Leave();
        camera.stream.pixelType = pixelType;
        ASSERT_TRUE(camera.Add(Drop));
        ASSERT_TRUE(camera.Open(false));
        EXPECT_EQ(vy_SetColorMode(camera.handle, VY_GET_COLOR_MODE), colorMode);
        ASSERT_TRUE(camera.StartLive(2, vy_SetColorMode(camera.handle, VY_GET_BITS_PER_PIXEL)));
        camera.SendImage();
        char* memory = nullptr;
        int32_t id = 0;
        EXPECT_EQ(vy_WaitForNextImage(camera.handle, 10'000, &memory, &id), 0);
    }
}

using DamagedNetwork = WatchedCamera;

TEST_F(DamagedNetwork, ChangesNothingForApplications)
{
    // A damaged packet that was accepted would show here as a mixed or incomplete image, where
    // Drop would only report a loss.
    ASSERT_NO_FATAL_FAILURE(Watch(Deliver)); // the mode that would show most
    const DamagedPackets messages = DamagedPackets::OfMessages();
    const DamagedPackets packets = DamagedPackets::OfStream(camera.stream, 0);
    constexpr size_t kInOneImage = 40; // few enough for any socket buffer
    // Each lot falls into the middle of an image, between its payloads 1 and 2, when the receiver
    // has a buffer open for it. The image must still come out whole.
    for (size_t first = 0; first < packets.size(); first += kInOneImage) {
        Send("1.0-1");
        for (size_t i = first; i < std::min(first + kInOneImage, packets.size()); ++i) {
            Packet packet = packets[i].bytes;
            // Byte 7 is the last of the header and gets the low byte of the current image's
            // number, so the packet passes for part of that image. It is set here because base
            // moves on with each lot. Shorter packets have no such byte and go out as they are.
            if (packet.size() >= 8)
                packet[7] = uint8_t(base + 1);
            camera.Send(packet);
            camera.SendMessage(messages[i % messages.size()].bytes);
        }
        Packet jumbo = camera.stream.Packets(base + 1)[1];
        jumbo.resize(9000); // longer than the receiver's buffers: its beginning is no first payload
        camera.Send(jumbo);
        Send("1.2-8");
        ASSERT_EQ(ReceiveUpTo("1"), Images{"1"}) << "from " << packets[first].name;
    }
    // None of the damaged messages may have changed what is known of the camera.
    EXPECT_STREQ(camera.Listed().serial, "4002000001");
}

// Such packets may be well-formed, and then reach the conversion with whatever they tell.
TEST_F(DamagedNetwork, AtRandomIsForgottenSoon)
{
    ASSERT_NO_FATAL_FAILURE(Watch(Deliver));
    // A fixed seed gives the same packets in every run, so a failing round can be repeated.
    std::mt19937 random(1);
    for (int round = 0; round < 300; ++round) {
        for (const Packet& packet : camera.stream.Packets(base + 1))
            camera.Send(random() % 4 ? packet : DamagedPackets::AtRandom(packet, random));
        Send("2 3");
        const Images came = ReceiveUpTo("3");
        // Image 1 may come in any state, and image 2 may still suffer from it. Image 3 has to
        // arrive whole. The test for an empty list comes first because back() needs an element.
        ASSERT_TRUE(!came.empty() && came.back() == "3") << "round " << round;
    }
}

}
