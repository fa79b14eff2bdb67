// What the simulated SDK cameras make of their features. Tests of the library rely on it.
#include "zent_fixture.h"

#include "../eventually.h"
#include "zent/exceptions.h"

#include <filesystem>
#include <fstream>
#include <unistd.h>

using namespace std::chrono_literals;
using namespace zent::core;
using namespace zent::core::nodes;
using zent_sim::Light;
using zent_sim::Model;

namespace {

using Bytes = std::vector<uint8_t>;
using Settings = std::vector<std::pair<std::string, zent_sim::Value>>;

// Drives the simulated cameras through the SDK alone, without the C interface. Tests act on two
// ends: the reference from Open changes the scene, lines and faults, while `camera` sets features
// and receives frames as a client would.
class SimulatedZent : public ZentWorldTest
{
protected:
    // The base class tears down the world, but `camera` as a member would live on until the
    // fixture is destroyed. So the SDK objects are released first.
    void TearDown() override
    {
        camera.reset();
        ZentWorldTest::TearDown();
    }

    // The size is forced to 64 by 16, whatever the options say, and the expected values below
    // count on it. The camera must be plugged in before `camera` is made, which opens it. The
    // returned reference stays usable when `camera` is later reset or replaced.
    zent_sim::Camera& Open(zent_sim::CameraOptions options = {})
    {
        options.width = 64;
        options.height = 16;
        zent_sim::Camera& simulated = world.Plug(options);
        simulated.FramePeriod(50us);
        simulated.WaitForBuffers(true);
        camera.emplace();
        return simulated;
    }

    // The first bytes of a frame, with these settings on top of the defaults.
    Bytes Begin(const Settings& settings, size_t count)
    {
        // Loading the defaults first keeps the cases of a table independent of each other. The
        // settings are then written in the order given, so a selector must stand before the value
        // that it selects.
        camera->Execute("UserSetLoad");
        camera->Set(settings);
        Bytes frame = camera->Take();
        frame.resize(count);
        return frame;
    }

    // The frames that triggers have brought about; more would come at once.
    int FramesAfter(int expected)
    {
        // Waits long for frames that should come and just 10 ms for one too many. The timeout is
        // the normal way out: a result below `expected` means that 30 seconds passed in vain. Each
        // buffer is queued again at once, so the stream does not run dry.
        int frames = 0;
        try {
            for (;; ++frames)
                camera->stream.QueueBuffer(
                    camera->stream.WaitForFinishedBuffer(frames < expected ? 30'000 : 10));
        } catch (const TimeoutException&) {
            return frames;
        }
    }

    std::string Text(const std::string& name) const
    {
        return camera->map.FindNodeAs<EnumerationNode>(name).Value();
    }

    // Empty until Open is called. A test may reset it to let go of the camera, or emplace it again
    // to open the camera anew.
    std::optional<OpenZentCamera> camera;
};

}

TEST_F(SimulatedZent, TakesThePixelsThatItIsToldTo)
{
    zent_sim::Camera& simulated = Open({.model = Model::Mono});
    simulated.Show([](int x, int y) {
        // Light has 12 bits, so the shift makes the 8-bit value exactly 2x + 8y, and each expected
        // byte tells where its pixel came from. The largest, 246, still fits.
        const auto level = static_cast<uint16_t>((2 * x + 8 * y) << 4);
        return Light{level, level, level};
    });
    simulated.AddHotPixel(11, 6);
    // With offsets 10 and 6 the row starts at 20 + 48 = 68, and its second pixel is the hot one.
    // ReverseY counts the offset from the other edge: row 15 - 2 = 13 gives 104. Binning 3 by 2
    // averages columns 0 to 2 and rows 0 and 1, 2 + 4 = 6.
    const std::pair<Settings, Bytes> cases[] = {
        {{}, {0, 2, 4}},
        {{{"Width", 16}, {"Height", 4}, {"OffsetX", 10}, {"OffsetY", 6}}, {68, 255, 72}},
        {{{"ReverseX", 1}}, {126, 124, 122}},
        {{{"ReverseY", 1}, {"Height", 2}, {"OffsetY", 2}}, {104, 106, 108}},
        {{{"BinningHorizontal", 3}, {"BinningVertical", 2}}, {6, 12, 18}},
        {{{"DecimationHorizontal", 4}}, {0, 8, 16}},
    };
    for (const auto& [settings, expected] : cases)
        EXPECT_EQ(Begin(settings, 3), expected);
}

TEST_F(SimulatedZent, HasLimitsThatFollowEachOther)
{
    Open();
    // Size and offset share the 64 columns: an offset of 8 leaves a width of 56, and a width of 32
    // leaves an offset of 32.
    camera->Set({{"Width", 32}, {"OffsetX", 8}});
    EXPECT_EQ(camera->Integer("Width").Maximum(), 56);
    EXPECT_EQ(camera->Integer("OffsetX").Maximum(), 32);
    // 20 is below the maximum of 56, so the refusal comes from the step of the width. The value is
    // not rounded silently.
    EXPECT_THROW(camera->Set("Width", 20), OutOfRangeException);
    // A third of 32 and of 8 would be 10.7 and 2.7. The camera moves both to values that it
    // allows, 16 and 4.
    camera->Set("BinningHorizontal", 3);
    EXPECT_EQ(camera->Integer("Width").Value(), 16);
    EXPECT_EQ(camera->Integer("OffsetX").Value(), 4);

    const auto rate = camera->map.FindNodeAs<FloatNode>("AcquisitionFrameRate");
    // Fewer lines allow a higher rate. When the height grows back, the rate set at that maximum
    // must be lowered with it.
    camera->Set("Height", 2);
    rate.SetValue(rate.Maximum());
    camera->Set("Height", 16);
    EXPECT_EQ(rate.Value(), 4000);
}

TEST_F(SimulatedZent, GivesThePixelsTheirValues)
{
    Open().Show(zent_sim::Wall(40, 80, 20));
    // Half the default exposure with gain 8 is a factor of 4, and green stops at 255. A black
    // level of 160 in 12 bits adds 160 / 16 = 10. Gain21 feeds green into blue: 20 + 0.5 * 80 =
    // 60. LUT entry 20 is hit by red alone and gives 4000 / 16 = 250, but only when the table is
    // enabled.
    const std::pair<Settings, Bytes> cases[] = {
        {{}, {40, 80, 20}},
        {{{"ExposureTime", 5000}, {"Gain", 8}}, {160, 255, 80}},
        {{{"GainSelector", "DigitalBlue"}, {"Gain", 1.5}}, {40, 80, 30}},
        {{{"BlackLevel", 160}}, {50, 90, 30}},
        {{{"BlackLevel", 160}, {"BlackLevelAuto", "Continuous"}}, {40, 80, 20}},
        {{{"ColorCorrectionMode", "Auto"}}, {35, 105, 0}},
        {{{"ColorCorrectionMode", "Auto"},
          {"ColorCorrectionMatrix", "Custom0"},
          {"ColorCorrectionMatrixValueSelector", "Gain21"},
          {"ColorCorrectionMatrixValue", 0.5}},
         {40, 80, 60}},
        {{{"LUTIndex", 20}, {"LUTValue", 4000}}, {40, 80, 20}},
        {{{"LUTIndex", 20}, {"LUTValue", 4000}, {"LUTEnable", 1}}, {250, 80, 20}},
        {{{"TestPattern", "FPGAWhite"}}, {255, 255, 255}},
        {{{"TestPattern", "GreyHorizontalRamp"}}, {0, 0, 0, 1, 1, 1}},
    };
    // Copied on purpose, as the format is appended to settings that are const in the table.
    for (auto [settings, expected] : cases) {
        settings.emplace_back("PixelFormat", "RGB8");
        EXPECT_EQ(Begin(settings, expected.size()), expected);
    }
}

TEST_F(SimulatedZent, PacksItsFormats)
{
    struct Case
    {
        std::string format;
        uint32_t id;
        int bitsPerPixel;
        Bytes begin;
    };
    // Red 0xABC, green 0x123 and blue 0x456 have different digits, so each misplaced nibble shows.
    // BayerRG12p joins two pixels to 0x123ABC, low byte first: BC 3A 12. The g24 form puts the
    // high bytes first and the low digits together: AB 12 3C. The g40 form does so with four
    // pixels, whose lowest two bits share the fifth byte.
    const Case cases[] = {
        {"BayerRG8", 0x01080009, 8, {0xAB, 0x12}},
        {"BayerGB8", 0x0108000A, 8, {0x12, 0x45}},
        {"BayerBG10", 0x0110000F, 16, {0x15, 0x01, 0x48, 0x00}},
        {"BayerGR12", 0x01100010, 16, {0x23, 0x01, 0xBC, 0x0A}},
        {"BayerRG10p", 0x010A0058, 10, {0xAF, 0x22, 0xF1, 0x2A, 0x12}},
        {"BayerRG12p", 0x010C0059, 12, {0xBC, 0x3A, 0x12}},
        {"BayerRG10g40ORX", 0x40000001, 10, {0xAB, 0x12, 0xAB, 0x12, 0x33}},
        {"BayerRG12g24ORX", 0x40000011, 12, {0xAB, 0x12, 0x3C}},
        {"Mono12g24ORX", 0x4000001F, 12, {0x46, 0x46, 0x22}},
        {"BGR8", 0x02180015, 24, {0x45, 0x12, 0xAB}},
        {"RGB10p32", 0x0220001D, 32, {0xAF, 0x22, 0x51, 0x11, 0xAF}},
        {"BGRa12", 0x0240004E, 64, {0x56, 0x04, 0x23, 0x01, 0xBC, 0x0A, 0xFF, 0x0F}},
    };
    zent_sim::CameraOptions options;
    // The camera offers exactly the formats of the table, so each of them can be set below.
    for (const Case& c : cases)
        options.formats.push_back(c.format);
    Open(options).Show([](int, int) { return Light{0xABC, 0x123, 0x456}; });
    for (const Case& c : cases) {
        EXPECT_EQ(Begin({{"PixelFormat", c.format}}, c.begin.size()), c.begin) << c.format;
        // Packed formats have no padding here: 10 bits per pixel make 64 * 16 * 10 / 8 = 1280
        // bytes.
        EXPECT_EQ(camera->Integer("PayloadSize").Value(), 64 * 16 * c.bitsPerPixel / 8) << c.format;
        camera->Start();
        EXPECT_EQ(camera->Next().PixelFormat(), c.id) << c.format;
        camera->Stop();
    }
    // A line has 64 bytes, so the last of 66 is the second pixel of the second line.
    EXPECT_EQ(Begin({{"PixelFormat", "BayerRG8"}}, 66).back(), 0x45) << "blue, in the second line";
}

TEST_F(SimulatedZent, LosesFramesWhenAskedTo)
{
    zent_sim::Camera& simulated = Open();
    // The faults use up frame numbers in this order: 1 is incomplete, 2 and 3 are dropped, 4 to 6
    // find no buffer. The next good frame is therefore 7, and the two kinds of loss are counted
    // separately.
    simulated.IncompleteNext(1);
    simulated.DropNext(2);
    simulated.UnderrunNext(3);
    camera->Set("ChunkModeActive", 1);
    camera->Start();
    EXPECT_TRUE(camera->Next().IsIncomplete());
    const Buffer good = camera->Next();
    EXPECT_FALSE(good.IsIncomplete());
    EXPECT_EQ(good.FrameID(), 7u);
    EXPECT_EQ(camera->stream.FirstNodeMap().FindNodeAs<IntegerNode>("StreamDroppedFrameCount").Value(), 2);
    EXPECT_EQ(camera->stream.NumUnderruns(), 3u);

    ASSERT_TRUE(good.HasChunks());
    // Chunk nodes show the frame that was handed in last, so this must come before ChunkTimestamp
    // is read.
    camera->map.UpdateChunkNodes(good);
    EXPECT_EQ(camera->Integer("ChunkTimestamp").Value(), static_cast<int64_t>(good.TimestampTicks()));

    // The camera no longer waits for free buffers. As the test takes no more frames, the buffers
    // run out and the underruns go on rising.
    simulated.WaitForBuffers(false);
    EXPECT_TRUE(Eventually([&] { return camera->stream.NumUnderruns() > 3; }));
}

TEST_F(SimulatedZent, KeepsItsFrameRate)
{
    zent_sim::Camera& simulated = Open();
    // Takes away the fixed 50 µs period that Open sets, so that the frame rate feature determines
    // the pace.
    simulated.FramePeriod(0us);
    camera->Set({{"AcquisitionFrameRate", 100}, {"ExposureTime", 100}});
    camera->Start();
    const uint64_t first = camera->Next().TimestampTicks();
    // At 100 frames per second the distance is 10 ms, and ticks are nanoseconds. Only the lower
    // bound is checked, since a frame may come late but not early.
    EXPECT_GE(camera->Next().TimestampTicks() - first, 10'000'000u);
    camera->Stop();

    camera->Set("AcquisitionMode", "SingleFrame");
    camera->Start();
    // Also waits 10 ms for a second frame. The acquisition must end by itself, without a call to
    // Stop.
    EXPECT_EQ(FramesAfter(1), 1);
    EXPECT_FALSE(simulated.IsAcquiring());
}

TEST_F(SimulatedZent, IsInTimeHoweverSlowlyItPaints)
{
    zent_sim::Camera& simulated = Open();
    camera->Start(1);
    const Buffer frame = camera->Next();
    // The pause falls on the first pixel only, so painting a frame takes 50 ms once. The function
    // is installed while the test holds the buffer, so the next frame is sure to use it.
    simulated.Show([](int x, int y) {
        if (x == 0 && y == 0)
            std::this_thread::sleep_for(50ms);
        return Light{};
    });
    camera->stream.QueueBuffer(frame);
    // The wait of 5 ms is far shorter than the painting. It succeeds only if the time for painting
    // is not held against the timeout.
    EXPECT_NO_THROW(camera->stream.WaitForFinishedBuffer(5));
}

TEST_F(SimulatedZent, FollowsItsTrigger)
{
    zent_sim::Camera& simulated = Open();
    // The default width of a second is far above the noise filter, so only a pulse with an
    // explicit width can be swallowed by it.
    const auto pulse = [&](int count, const char* line = "Line0", std::chrono::microseconds width = 1s) {
        while (count--)
            simulated.Trigger(line, width);
    };
    camera->Set({{"TriggerMode", "On"}, {"TriggerSource", "Line0"}, {"LineNoiseFilterDuration", 50}});
    camera->Set({{"LineSelector", "Line1"}, {"LineSource", "FlashActive"}});
    camera->Start();
    // Five pulses, three frames: Line2 is not the trigger source, and 49 µs is shorter than the
    // filter's 50. The flash output must count the same three exposures.
    pulse(3);
    pulse(1, "Line2");
    pulse(1, "Line0", 49us);
    EXPECT_EQ(FramesAfter(3), 3);
    EXPECT_EQ(simulated.Flashes("Line1"), 3u);

    camera->Set("TriggerActivation", "FallingEdge");
    // The rising edge must do nothing now. Only letting go of the line triggers a frame.
    simulated.SetLine("Line0", true);
    EXPECT_EQ(FramesAfter(0), 0);
    simulated.SetLine("Line0", false);
    EXPECT_EQ(FramesAfter(1), 1);

    // Every third pulse counts, so seven give two frames and the last pulse is left over.
    camera->Set("TriggerDivider", 3);
    pulse(7);
    EXPECT_EQ(FramesAfter(2), 2);
}

TEST_F(SimulatedZent, CountsBurstsAndMissedTriggers)
{
    zent_sim::Camera& simulated = Open();
    camera->Set(
        {{"TriggerSource", "Counter0Active"}, {"TriggerMode", "On"}, {"TriggerActivation", "LevelHigh"}});
    // No selector is set, so these go to the default counter, whose active level is the trigger. A
    // pulse on Line2 starts it, five exposures end it, and the reset source lets the next pulse
    // start another five.
    camera->Set({{"CounterResetSource", "CounterTrigger"},
                 {"CounterEventSource", "ExposureStart"},
                 {"CounterDuration", 5},
                 {"CounterTriggerSource", "Line2"}});
    // From here on Counter1 stays selected, which is why CounterValue and CounterReset below refer
    // to the missed triggers. Its duration of 1000 is far out of reach.
    camera->Set({{"CounterSelector", "Counter1"},
                 {"CounterEventSource", "ExposureTriggerMissed"},
                 {"CounterDuration", 1000},
                 {"CounterTriggerSource", "AcquisitionStart"}});
    camera->Start();
    for (int burst = 0; burst < 2; ++burst) {
        simulated.Trigger("Line2");
        simulated.MissTrigger();
        EXPECT_EQ(FramesAfter(5), 5);
    }
    EXPECT_EQ(camera->Integer("CounterValue").Value(), 2);
    // Resetting must not stop the counter: the next missed trigger counts from 0 again.
    camera->Execute("CounterReset");
    simulated.MissTrigger();
    EXPECT_EQ(camera->Integer("CounterValue").Value(), 1);
}

TEST_F(SimulatedZent, DrivesItsLines)
{
    zent_sim::Camera& simulated = Open();
    // Each step builds on those before it, as nothing is reset in between. Bit n is the level of
    // line n. Line3 follows its source only once its mode is Output, then drops when the source
    // becomes a PWM whose trigger is low, and rises when UserOutput0 goes high.
    const std::pair<Settings, int64_t> steps[] = {
        {{}, 0b0001},
        {{{"LineSelector", "Line1"}, {"LineInverter", 1}}, 0b0011},
        {{{"LineSelector", "Line3"}, {"LineSource", "UserOutput3"}}, 0b0011},
        {{{"UserOutputSelector", "UserOutput3"}, {"UserOutputValue", 1}}, 0b0011},
        {{{"LineMode", "Output"}}, 0b1011},
        {{{"LineSource", "PWM0"}, {"PWMDutyCycle", 100}, {"PWMTriggerSource", "UserOutput0"}}, 0b0011},
        {{{"UserOutputSelector", "UserOutput0"}, {"UserOutputValue", 1}}, 0b1011},
    };
    simulated.SetLine("Line0", true);
    for (const auto& [settings, levels] : steps) {
        camera->Set(settings);
        EXPECT_EQ(camera->Integer("LineStatusAll").Value(), levels);
    }
}

TEST_F(SimulatedZent, ReachesChipsOnItsBus)
{
    zent_sim::Camera& simulated = Open();
    simulated.SetI2cRegister(0x50, 0x1236, 0x33);
    const auto transfer = [&](const Settings& settings) {
        camera->Set(settings);
        camera->Execute("I2COperationExecute");
        return Text("I2COperationStatus");
    };
    // Data goes out low byte first, so 0x11 lands at 0x1234 and 0x22 at 0x1235. The length of 2
    // holds back the 0x77.
    camera->Set({{"I2CAddress", 0x50}, {"I2CRegisterAddress", 0x1234}, {"I2CRegisterAddressLength", 2}});
    EXPECT_EQ(transfer({{"I2COperationSelector", "Write"}, {"I2CData", 0x772211}, {"I2CDataLength", 2}}),
              "Ready");
    EXPECT_EQ(simulated.I2cRegister(0x50, 0x1235), 0x22);
    EXPECT_EQ(transfer({{"I2COperationSelector", "Read"}, {"I2CDataLength", 3}}), "Ready");
    // The third byte is still the 0x33 set at the start, which proves that the write stopped after
    // two bytes.
    EXPECT_EQ(camera->Integer("I2CData").Value(), 0x332211);
    // No chip was set up at this address. Without polling that is an error at once; with polling
    // the camera keeps asking until its time is up.
    EXPECT_EQ(transfer({{"I2CAddress", 0x51}}), "Error");
    EXPECT_EQ(transfer({{"I2CAckPollingEnable", 1}}), "Timeout");
}

TEST_F(SimulatedZent, ReadsAndWritesItsFilesInPieces)
{
    zent_sim::Camera& simulated = Open();
    const auto buffer = camera->map.FindNodeAs<RegisterNode>("FileAccessBuffer");
    const auto operate = [&](const char* operation) {
        camera->Set("FileOperationSelector", operation);
        camera->Execute("FileOperationExecute");
        return Text("FileOperationStatus") == "Success";
    };
    camera->Set({{"FileSelector", "UserData2"}, {"FileOpenMode", "Write"}, {"FileAccessLength", 2}});
    // Nothing is open yet, so the operation must fail.
    EXPECT_FALSE(operate("Write"));
    operate("Open");
    // Each write continues where the last one ended, so the pieces end up one after the other in
    // the file.
    for (const Bytes& piece : {Bytes{1, 2}, Bytes{3, 4}}) {
        buffer.Write(piece);
        EXPECT_TRUE(operate("Write"));
    }
    operate("Close");
    EXPECT_EQ(simulated.File("UserData2"), (Bytes{1, 2, 3, 4}));
    EXPECT_EQ(camera->Integer("FileSize").Value(), 4);

    // Four bytes are read three at a time: the first read gets 1 to 3, the second only the 4 and
    // still succeeds, and the third finds nothing left and fails.
    camera->Set({{"FileOpenMode", "Read"}, {"FileAccessLength", 3}});
    operate("Open");
    EXPECT_TRUE(operate("Read") && operate("Read"));
    EXPECT_EQ(buffer.Read(1), Bytes{4});
    EXPECT_FALSE(operate("Read"));
}

TEST_F(SimulatedZent, KeepsUserSetsWithoutPower)
{
    zent_sim::Camera& simulated = Open();
    camera->Set({{"GainSelector", "DigitalRed"}, {"Gain", 1.25}, {"UserSetSelector", "UserSet0"}});
    camera->Execute("UserSetSave");
    // The reset cuts the connection, so the old node map is of no use afterwards and writing
    // through it throws.
    camera->map.FindNodeAs<CommandNode>("DeviceReset").Execute();
    EXPECT_THROW(camera->Set("Gain", 2), IOException);

    // Replaces the dead connection with a new one to the same simulated camera. The saved set is
    // not loaded by itself: the gain is back at 1 until UserSetLoad.
    camera.emplace();
    EXPECT_EQ(simulated.Float("Gain", "DigitalRed"), 1);
    camera->Set("UserSetSelector", "UserSet0");
    camera->Execute("UserSetLoad");
    EXPECT_EQ(simulated.Float("Gain", "DigitalRed"), 1.25);
}

TEST_F(SimulatedZent, StoresItsSettingsInAFile)
{
    // The process number keeps tests that run at the same time from sharing the file.
    const std::string path = testing::TempDir() + "nodes" + std::to_string(getpid());
    Open().Show(zent_sim::Ramp);
    // Offset and width fill the sensor exactly, 40 + 24 = 64. Loading starts from the full width,
    // where an offset of 40 is not allowed, so the values can't be restored in just any order.
    camera->Set({{"Width", 24}, {"OffsetX", 40}, {"PixelFormat", "BayerRG12"}, {"ExposureTime", 1e4 / 3}});
    const Bytes frame = camera->Take();
    camera->map.StoreToFile(path);
    camera->Execute("UserSetLoad");
    // Loading has to undo this too, though mirroring was at its default when the file was stored.
    camera->Set("ReverseY", 1);
    camera->map.LoadFromFile(path);
    EXPECT_EQ(camera->Take(), frame);

    for (const char* line :
         {"Width[] 72", "Width[] 16x", "PixelFormat[] Mono7", "Depth[] 1", "SensorWidth[] 8", "]"}) {
        // The stream is a temporary that closes at the end of the statement, so the file is
        // complete before it is loaded. A valid ReverseX precedes each bad line; the last check of
        // the test shows that it was not applied either.
        std::ofstream(path) << "# Zent node map\nReverseX[] 1\n" << line;
        EXPECT_THROW(camera->map.LoadFromFile(path), InvalidArgumentException) << line;
    }
    std::filesystem::remove(path);
    EXPECT_THROW(camera->map.LoadFromFile(path), IOException);
    EXPECT_EQ(camera->Take(), frame);
}

TEST_F(SimulatedZent, CanBeFetchedFromAnotherSubnet)
{
    const zent_sim::CameraOptions gigE{.transport = zent_sim::Transport::GigE};
    Open(gigE);
    // The persistent address takes effect with the reset, which leaves the camera in another
    // subnet. It stays plugged in, and a second one with the usual address joins it.
    camera->Set({{"GevCurrentIPConfigurationPersistentIP", 1}, {"GevPersistentIPAddress", 0x0A000002}});
    camera->map.FindNodeAs<CommandNode>("DeviceReset").Execute();
    camera.reset();
    world.Plug(gigE);

    const ZentSession session;
    const DeviceDescriptor descriptor = session.Find();
    // The session finds the camera that was plugged in first. It can be seen but not opened.
    EXPECT_EQ(descriptor.AccessStatus(), DeviceAccessStatus::NoAccess);
    EXPECT_THROW(session.Open(), BadAccessException);

    const NodeMap interface = descriptor.ParentInterface().FirstNodeMap();
    const auto integer = [&](const char* name) { return interface.FindNodeAs<IntegerNode>(name); };
    integer("DeviceSelector").SetValue(1);
    EXPECT_EQ(integer("GevDeviceIPAddress").Value(), 0xC0A80066);
    // Selects the unreachable camera again, since the forced address goes to the selected device.
    // Left at 1, it would move the other camera.
    integer("DeviceSelector").SetValue(0);
    EXPECT_EQ(integer("GevDeviceIPAddress").Value(), 0x0A000002);
    // Lies in the second camera's subnet but differs from its address in the last byte. The
    // command then puts it into effect, and the session can open the camera without searching
    // again.
    integer("GevDeviceForceIPAddress").SetValue(0xC0A8000A);
    interface.FindNodeAs<CommandNode>("GevDeviceForceIP").Execute();
    EXPECT_NO_THROW(session.Open());
}
