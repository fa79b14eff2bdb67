// The layer over the Zent SDK: loading, calls, nodes, streams and the search for cameras.
#include "zent_fixture.h"

#include "../eventually.h"
#include "img/genicam_formats.h"
#include "zent/exceptions.h"
#include "zent/sdk_table.h"

#include <filesystem>
#include <future>
#include <set>
#include <unistd.h>

using namespace std::chrono_literals;
using namespace zent::core;
using namespace zent::core::nodes;
using namespace virtual_device::zent;
using zent::Sdk;
using zent_sim::Access;
using zent_sim::Transport;

namespace {

// Returns the message if the action throws exactly the expected type. A derived type does not
// count: its type name is returned instead, so that a failed comparison shows what was thrown.
template <class Expected>
std::string MessageOf(auto action)
{
    try {
        action();
    } catch (const std::exception& error) {
        return typeid(error) == typeid(Expected) ? error.what() : typeid(error).name();
    }
    return "nothing thrown";
}

using ZentCalls = ZentWorldTest;
using ZentNodes = ZentWorldTest;
using ZentStream = ZentWorldTest;

class ZentManager : public ZentWorldTest
{
protected:
    // Writes down arrivals as "+name" and losses as "-name" in one list, so that the order between
    // interfaces and devices can be checked too. The callbacks hold this fixture's address, so it
    // must outlast the manager.
    void Listen(zent::ZentDeviceManager& manager)
    {
        // Keeps what follows the last "|" or "-" of a key. A key with neither stays whole, because
        // npos + 1 is 0.
        const auto last = [](const std::string& key) { return key.substr(key.find_last_of("|-") + 1); };
        manager.interfaceFound.Add([=, this](auto& found) { m_told.push_back('+' + last(found.Key())); });
        manager.interfaceLost.Add([=, this](auto& key) { m_told.push_back('-' + last(key)); });
        manager.deviceFound.Add([=, this](auto& found) { m_told.push_back('+' + last(found.Key())); });
        manager.deviceLost.Add([=, this](auto& key) { m_told.push_back('-' + last(key)); });
    }

    // Hands over what was told since the last call and empties the list, so each expectation
    // covers its own step alone.
    Texts Update(const ZentSession& session)
    {
        session.manager->Update();
        return std::exchange(m_told, {});
    }

    Texts m_told;
};

}

TEST(ZentLoader, RefusesALibraryThatLacksAFunction)
{
    // Does not compile once the number of functions in the table changes, so that this is noticed.
    static_assert(std::size(Sdk::kNames) == 411);
    std::vector<const char*> names(std::begin(Sdk::kNames), std::end(Sdk::kNames));
    names.push_back("ZENT_Library_Vanish");
    // One place for each name, the invented one included.
    std::vector<void*> addresses(names.size());
    EXPECT_EQ(MessageOf<std::runtime_error>([&] { zent::LoadFunctions(Sdk::kFile, names, addresses); }),
              "Failed to load ZENT_Library_Vanish");
}

TEST(ZentLoader, TriesAgainAndLooksWhereTheEnvironmentSays)
{
    // The process number keeps test programs that run at the same time out of each other's folder.
    const std::filesystem::path root = testing::TempDir() + "zent" + std::to_string(getpid());
    const zent::LibraryFile file{"libelsewhere.so", "VYRA_TEST_SDK_PATH", "api/lib"};
    std::filesystem::create_directories(root / file.folder);
    // The real library gets a name that the ordinary search does not find, so that the first Load
    // has to fail.
    std::filesystem::create_symlink(VYRA_ZENT_SDK_FILE, root / file.folder / file.name);

    zent::ZentLibraryLoader loader;
    EXPECT_EQ(MessageOf<std::runtime_error>([&] { loader.Load(file); }), "Lib load failed: libelsewhere.so");
    // After a failed Load the table can still be asked for, but its entries are null.
    EXPECT_EQ(loader.Functions().Library_Initialize, nullptr);

    // The variable names the root; the loader adds the folder "api/lib" and the file name itself.
    setenv(file.variable, root.c_str(), 1);
    EXPECT_EQ(loader.Load(file).Node_GetName, &ZENT_Node_GetName);
    loader.Unload();
    // Unload is final for this loader: a later Load gives an empty table, although the variable
    // still leads to the file.
    EXPECT_EQ(loader.Load(file).Node_GetName, nullptr);
    unsetenv(file.variable);
    std::filesystem::remove_all(root);
}

TEST_F(ZentCalls, ThrowWhatTheLastErrorSays)
{
    // The call itself reports code 1 each time. Which exception follows depends on the last error,
    // which the library asks for afterwards.
    const auto failWith = [&](int32_t lastError) {
        return [=, this] {
            world.Fail("Library_GetVersionMinor", {.code = 1, .lastError = lastError});
            zent::Library::GetVersion();
        };
    };
    EXPECT_EQ(MessageOf<TimeoutException>(failWith(13)),
              "Error-Code: 13 (ZENT_RETURN_CODE_TIMEOUT) | Error-Description: A simulated failure");
    // A code without a known name leaves the brackets empty and becomes the general exception.
    EXPECT_EQ(MessageOf<InternalErrorException>(failWith(-1)),
              "Error-Code: -1 () | Error-Description: A simulated failure");
    EXPECT_THROW(failWith(18)(), InternalErrorException);
    EXPECT_THROW(failWith(6)(), InternalErrorException);
    EXPECT_THROW(failWith(10)(), InvalidInstanceException);
    EXPECT_THROW(failWith(17)(), IOException);
    // A last error of 0 means success, even though the call returned 1.
    EXPECT_NO_THROW(failWith(0)());

    // The last error is fetched in more than one call. Whether the first or the second of them
    // fails, the message must be the same.
    for (const uint32_t query : {0, 1}) {
        world.Fail("Library_GetLastError", {.after = query});
        EXPECT_EQ(MessageOf<InternalErrorException>(failWith(13)), "Could not query the last error!");
    }
}

TEST_F(ZentCalls, FetchTextsOfAnyLength)
{
    // 127 characters and the closing zero make 128 bytes and still come with one call. One
    // character more, and it takes three.
    const std::pair<size_t, uint64_t> cases[] = {{0, 1}, {127, 1}, {128, 3}, {1000, 3}};
    zent_sim::Camera& camera = world.Plug();
    const ZentSession session;
    const DeviceDescriptor descriptor = session.Find();
    for (const auto& [length, calls] : cases) {
        camera.Set("DeviceUserID", std::string(length, 'x'));
        world.ForgetCalls();
        EXPECT_EQ(descriptor.UserDefinedName(), std::string(length, 'x'));
        EXPECT_EQ(world.Calls("DeviceDescriptor_GetUserDefinedName"), calls) << length;
    }
}

// Every call on the way from the start to an image and back fails once.
TEST_F(ZentCalls, LeaveNothingBehindWhicheverFails)
{
    zent_sim::Camera& simulated = world.Plug({.width = 16, .height = 2});
    simulated.FramePeriod(10us);
    uint32_t call = 0;
    // The empty name stands for whichever function comes next. As long as a round meets its
    // failure, the number of failures keeps step with the counter. The first round that has fewer
    // calls than the counter says adds none, and the loop ends.
    for (; world.Failures() == call; ++call) {
        world.Fail("", {.after = call});
        try {
            OpenZentCamera camera;
            camera.map.FindNodeAs<StringNode>("DeviceUserID").SetValue("7");
            EXPECT_EQ(camera.Take().size(), 32u);
        } catch (const std::exception&) {
            // An exception is accepted only if this round's failure was really met; others are
            // errors of the code under test.
            EXPECT_GT(world.Failures(), call);
        }
        // The camera is gone by now, destroyed at the end of the try block or while the exception
        // passed through.
        ASSERT_EQ(world.Leftovers(), Texts()) << call;
        ASSERT_FALSE(simulated.IsOpen()) << call;
    }
    // Shows that the loop went through a whole session and did not end after a few calls.
    EXPECT_GT(call, 100u);
}

TEST_F(ZentNodes, AreFoundAsTheirKind)
{
    world.Plug();
    const OpenZentCamera camera;
    const NodeMap& map = camera.map;
    EXPECT_TRUE(map.HasNodes("Width", "Height"));
    EXPECT_FALSE(map.HasNodes("Width", "Depth"));
    EXPECT_THROW(map.FindNode("Depth"), NotFoundException);
    EXPECT_EQ(MessageOf<InvalidCastException>([&] { map.FindNodeAs<IntegerNode>("Gain"); }),
              "Invalid node cast!");
    // A node map that was made empty belongs to no camera and says so when it is used.
    EXPECT_EQ(MessageOf<InternalErrorException>([] { NodeMap().HasNode("Width"); }), "Pointer has expired!");
    // The nodes of the camera belong to its remote device; the device object itself has no map
    // here.
    EXPECT_THROW(camera.device.FirstNodeMap(), std::out_of_range);

    const auto format = map.FindNodeAs<EnumerationNode>("PixelFormat");
    // The name of an entry finds the same entry again through the map, and its symbolic value is
    // the short name.
    EXPECT_EQ(map.FindNodeAs<EnumerationEntryNode>(format.FindEntry("Mono8").Name()).SymbolicValue(),
              "Mono8");
    EXPECT_THROW(format.FindEntry("Mono7"), NotFoundException);
}

TEST_F(ZentNodes, CarryValuesBothWays)
{
    zent_sim::Camera& simulated = world.Plug();
    const OpenZentCamera camera;
    const NodeMap& map = camera.map;
    int changes = 0;
    const auto registration = map.FindNode("I2CData").RegisterChangedCallback([&](auto& node) {
        // Writing from inside the callback calls it again. The counter lets just the first change
        // write, otherwise this would go on without end. Setting INT64_MIN therefore leaves
        // INT64_MIN + 1 and two changes.
        if (++changes == 1)
            IntegerNode(node).SetValue(IntegerNode(node).Value() + 1); // which is a change, too
    });

    const auto lines = map.FindNodeAs<EnumerationNode>("LineSelector");
    lines.SetCurrentEntryByValue(3);
    lines.SetCurrentEntry(lines.Entries().at(1));
    camera.Set({{"I2CData", INT64_MIN}, {"Gain", 2.5}, {"ReverseX", 1}});
    map.FindNodeAs<StringNode>("DeviceUserID").SetValue("left");
    // The value is above the limit of 16 and is refused before it reaches the camera: it is
    // missing from the writes below.
    EXPECT_THROW(camera.Set("Gain", 17.0), OutOfRangeException);
    EXPECT_EQ(simulated.Writes(),
              (Texts{"LineSelector=Line3", "LineSelector=Line1", "I2CData=-9223372036854775808",
                     "I2CData=-9223372036854775807", "Gain=2.5", "ReverseX=1", "DeviceUserID=left"}));
    EXPECT_EQ(changes, 2);

    EXPECT_EQ(camera.Integer("I2CData").Value(), INT64_MIN + 1);
    EXPECT_EQ(ReadIfPresent<FloatNode>(map, "Gain"), 2.5);
    EXPECT_EQ(ReadIfPresent<BooleanNode>(map, "ReverseX"), true);
    EXPECT_EQ(ReadIfPresent<StringNode>(map, "DeviceUserID"), "left");
    EXPECT_EQ(ReadIfPresent<EnumerationNode>(map, "LineMode"), "Output");
    EXPECT_EQ(camera.Integer("BinningVertical").ValidValues(), (std::vector<int64_t>{1, 2, 3, 4}));
    // A feature without a list of valid values gives an empty one and no error, even where its
    // increment is fixed.
    EXPECT_EQ(camera.Integer("DecimationVertical").ValidValues().size(), 0u);
    EXPECT_EQ(camera.Integer("DecimationVertical").IncrementType(), NodeIncrementType::Fixed);
}

TEST_F(ZentNodes, KeepTheirCameraOpen)
{
    zent_sim::Camera& simulated = world.Plug();
    const ZentSession session;
    // Device, remote device and map are temporaries that are gone after this line. The node alone
    // has to keep the camera open.
    std::optional width = session.Open().RemoteDevice().FirstNodeMap().FindNodeAs<IntegerNode>("Width");
    // With true the reset goes ahead although the camera is still in use; with false it would be
    // refused.
    session.manager->Reset(true);
    EXPECT_EQ(width->Value(), 640);
    width.reset();
    EXPECT_FALSE(simulated.IsOpen());
    // The session still uses the library, so this is what remains until the test ends.
    EXPECT_EQ(world.Leftovers(), Texts{"Library"});
}

TEST_F(ZentNodes, ThatAreOptionalAreLeftAlone)
{
    zent_sim::Camera& simulated = world.Plug();
    simulated.Remove("TriggerDelay");
    simulated.SetAccess("ReverseX", Access::ReadOnly);
    simulated.SetAccess("OffsetX", Access::WriteOnly);
    // Two ways of being unusable: both entries refuse to be set, but they differ in the list of
    // entries at the end.
    simulated.SetAccess("PixelFormat/Mono8", Access::NotAvailable);
    simulated.SetAccess("PixelFormat/Mono10", Access::NotImplemented);
    const OpenZentCamera camera;
    const NodeMap& map = camera.map;

    EXPECT_FALSE(SetFloatClamped(map, "TriggerDelay", 1));
    EXPECT_FALSE(TrySetBoolean(map, "ReverseX", true));
    for (const char* entry : {"Mono7", "Mono8", "Mono10"})
        EXPECT_FALSE(TrySetEnumerationEntry(map, "PixelFormat", entry));
    EXPECT_FALSE(ReadIfReadable<IntegerNode>(map, "OffsetX"));
    // A missing or locked feature is passed over quietly, but asking for the wrong kind is a
    // mistake and throws.
    EXPECT_THROW(TrySetBoolean(map, "Width", true), InvalidCastException);

    EXPECT_TRUE(TrySetEnumerationEntry(map, "PixelFormat", "Mono12"));
    // Values out of range are moved to the nearest limit: 250 becomes 16, and 0 becomes 1.
    EXPECT_TRUE(SetFloatClamped(map, "Gain", 250));
    EXPECT_TRUE(SetIntegerClamped(map, "CounterDuration", 0));
    EXPECT_EQ(simulated.Writes(), (Texts{"PixelFormat=Mono12", "Gain=16", "CounterDuration=1"}));

    const Texts offered = AvailableEntries(map.FindNodeAs<EnumerationNode>("PixelFormat"));
    EXPECT_EQ(std::ranges::count(offered, "Mono8"), 0);
    // An entry that is not implemented is still listed, so being in the list does not mean that it
    // can be set.
    EXPECT_EQ(std::ranges::count(offered, "Mono10"), 1);
}

TEST_F(ZentNodes, AreLockedByTheAcquisitionOrTheirAccess)
{
    world.Plug().SetAccess("Height", Access::ReadWrite);
    const OpenZentCamera camera;
    const auto locked = [&](const char* name) { return IsNodeLocked(camera.map.FindNode(name)); };
    EXPECT_FALSE(locked("Height"));
    EXPECT_TRUE(locked("SensorHeight"));
    // Stands for a running acquisition: the image size is fixed from here on, while the gain can
    // still be changed.
    camera.Set("TLParamsLocked", 1);
    EXPECT_TRUE(locked("Height"));
    EXPECT_FALSE(locked("Gain"));
    EXPECT_THROW(camera.Set("Width", 64), BadAccessException);
}

TEST(ZentPixelFormats, MeetThePixelTypes)
{
    const auto mask = [](std::vector<std::string> names) { return PixelTypeMaskFromFormatNames(names); };
    // A name may set more than one bit: these two set three.
    EXPECT_EQ(mask({"Mono8", "BayerRG8"}), 1ull << 0 | 1ull << 8 | 1ull << 55);
    // Bayer order and packing make no difference to the mask, and the mono8 in small letters adds
    // no bit of its own.
    EXPECT_EQ(mask({"BayerGB10p", "mono8"}), mask({"BayerRG10"}));
    EXPECT_EQ(PixelTypeIndexFromPfnc(0x01100010), 51u);
    EXPECT_EQ(PfncFromPixelTypeIndex(28), 0x01080009u);
    // An index without a format gives 0, and an empty name below.
    EXPECT_EQ(PfncFromPixelTypeIndex(5), 0u);
    EXPECT_EQ(FormatNameOfPixelTypeIndex(29, true), "BayerRG10");
    EXPECT_EQ(FormatNameOfPixelTypeIndex(5, false), "");
    EXPECT_EQ(PixelFormatAliases("BayerRG10").size(), 11u);
    EXPECT_EQ(PixelFormatAliases("Mono12").size(), 2u);
    EXPECT_EQ(ColorModeOfFormatName("BayerGB8"), 1);
    EXPECT_EQ(ColorModeOfFormatName("Mono10g40ORX"), 34);
}

TEST_F(ZentStream, DeliversFramesInOrder)
{
    zent_sim::Camera& simulated = world.Plug({.width = 64, .height = 8});
    simulated.FramePeriod(100us);
    // The camera holds back frames until there is a buffer for them. Otherwise a slow test would
    // lose some, and the numbers would have gaps.
    simulated.WaitForBuffers(true);
    OpenZentCamera camera;
    camera.Start();
    uint64_t time = 0;
    for (uint64_t id = 1; id <= 50; ++id) {
        const Buffer buffer = camera.Next();
        EXPECT_EQ(std::tuple(buffer.FrameID(), buffer.Width(), buffer.Height(), buffer.PixelFormat()),
                  std::tuple(id, 64u, 8u, 0x01080009u));
        EXPECT_GT(buffer.TimestampTicks(), time);
        time = buffer.TimestampTicks();
        // Start queues four buffers. Without giving each one back, the fifth frame would have
        // nowhere to go.
        camera.stream.QueueBuffer(buffer);
    }
    EXPECT_EQ(camera.stream.NumUnderruns(), 0u);
}

TEST_F(ZentStream, WaitsEndByTimeOrByKilling)
{
    // The camera sends no frames, so a wait can end only by its time limit or by being killed.
    world.Plug().Silent(true);
    OpenZentCamera camera;
    camera.Start();
    EXPECT_THROW(camera.stream.WaitForFinishedBuffer(1), TimeoutException);
    auto waiting = std::async(std::launch::async, [&] { camera.Next(); });
    // The wait that timed out was the first call; the second is the one in the other thread.
    // KillWait has to come after it has begun.
    ASSERT_TRUE(Eventually([&] { return world.Calls("DataStream_WaitForFinishedBuffer") == 2; }));
    camera.stream.KillWait();
    // The exception of the other thread is thrown again here.
    EXPECT_THROW(waiting.get(), AbortedException);
}

TEST_F(ZentStream, RevokesItsBuffersAtItsEnd)
{
    world.Plug();
    const ZentSession session;
    char memory[3];
    // A multiset, so that a buffer that is reported twice would be noticed.
    std::multiset<void*> revoked;
    {
        const DataStream stream = session.Open().DataStreams().at(0).OpenDataStream();
        const auto announce = [&](char& byte) {
            return stream.AnnounceBuffer(&byte, 1, nullptr, [&](void* gone, void*) { revoked.insert(gone); });
        };
        // The three buffers end in different states: one revoked by hand, one queued and one
        // merely announced. The last two are left to the stream's destructor, while the
        // acquisition is still running.
        stream.RevokeBuffer(announce(memory[0]));
        EXPECT_EQ(revoked.size(), 1u);
        stream.QueueBuffer(announce(memory[1]));
        announce(memory[2]);
        stream.StartAcquisition(1);
        EXPECT_EQ(MessageOf<InvalidArgumentException>([&] { stream.QueueBuffer({}); }),
                  "The given buffer is a nullptr!");
    }
    EXPECT_EQ(revoked, (std::multiset<void*>{memory, memory + 1, memory + 2}));
    // The destructor stops the acquisition once and revokes what is left. Three calls for three
    // buffers mean that none was revoked twice.
    EXPECT_EQ(world.Calls("DataStream_StopAcquisition"), 1u);
    EXPECT_EQ(world.Calls("DataStream_RevokeBuffer"), 3u);
}

TEST_F(ZentManager, LivesAsLongAsItIsUsed)
{
    auto first = zent::AcquireZentDeviceManager();
    auto second = zent::AcquireZentDeviceManager();
    first.reset();
    // The manager is shared: it goes with its last user and not with the first one that lets go.
    EXPECT_EQ(zent::ZentDeviceManager::Instance(), second);
    second.reset();
    EXPECT_EQ(MessageOf<NotInitializedException>(zent::ZentDeviceManager::Instance),
              "Library is not initialized. Call zent::Library::Initalize() first!");
}

TEST_F(ZentManager, TellsWhoComesAndGoes)
{
    zent_sim::Camera& a = world.Plug({.serial = "a"});
    world.Plug({.transport = Transport::GigE, .serial = "b"});
    const ZentSession session;
    Listen(*session.manager);
    // Interfaces are told before the cameras on them, because a listener may need the interface
    // first. The order in which the cameras were plugged in does not matter.
    EXPECT_EQ(Update(session), (Texts{"+eth0", "+usb0", "+b", "+a"}));
    EXPECT_EQ(Update(session), Texts());

    // Gone and back between two updates still counts as a loss and an arrival, in that order,
    // since the old descriptor is of no more use.
    a.Unplug();
    a.Replug();
    EXPECT_EQ(Update(session), (Texts{"-a", "+a"}));
    a.Unplug();
    world.Plug({.serial = "c"});
    EXPECT_EQ(Update(session), (Texts{"+c", "-a"}));

    world.SetInterfacePresent(Transport::GigE, false);
    // An interface that disappears takes its cameras along, and each of them is reported as lost.
    EXPECT_EQ(Update(session), (Texts{"-eth0", "-b"}));
    EXPECT_EQ(session.manager->Devices().size(), 1u);
    world.SetInterfacePresent(Transport::GigE, true);
    EXPECT_EQ(Update(session), (Texts{"+eth0", "+b"}));

    session.manager->Reset(false);
    // The reset drops the producers as well, so the update after it finds nothing again and adds
    // no arrivals.
    EXPECT_EQ(Update(session), (Texts{"-b", "-c", "-eth0", "-usb0"}));
    EXPECT_EQ(world.Leftovers(), Texts{"Library"});
}

TEST_F(ZentManager, PassesOverWhatFails)
{
    // One producer does not load and one is listed twice. The duplicate is not loaded again, which
    // makes three attempts for four entries.
    world.SetProducers({{.path = "broken.cti", .transport = Transport::Usb, .loads = false},
                        {"usb.cti", Transport::Usb},
                        {"usb.cti", Transport::Usb},
                        {"gige.cti", Transport::GigE}});
    world.PlugAll("color,mono:gige");
    const ZentSession session;
    world.Fail("Interface_UpdateDevices");
    session.manager->Update();
    // The failure hides the cameras of one interface and leaves the other interface alone. The
    // next update finds the missing one.
    EXPECT_EQ(session.manager->Devices().size(), 1u);
    session.manager->Update();
    EXPECT_EQ(session.manager->Devices().size(), 2u);
    EXPECT_EQ(world.Calls("ProducerLibrary_Construct"), 3u);
}

TEST_F(ZentManager, IsNotResetUnderOpenCameras)
{
    world.Plug({.serial = "1", .modelName = "A"});
    world.Plug({.serial = "2", .modelName = "B"});
    const ZentSession session;
    {
        const Device devices[] = {session.Open(0), session.Open(1)};
        // A camera that is open for control cannot be opened a second time.
        EXPECT_THROW(session.Open(0), BadAccessException);
        EXPECT_EQ(MessageOf<InternalErrorException>([&] { session.manager->Reset(false); }),
                  "Can't reset the device manager while there are devices open. "
                  "The following devices (2) are open: A-1 B-2 ");
        // A refused reset changes nothing: both cameras are still listed.
        EXPECT_EQ(session.manager->Devices().size(), 2u);
    }
    // The devices were closed at the end of the block, so the same call now succeeds.
    EXPECT_NO_THROW(session.manager->Reset(false));
}

TEST_F(ZentManager, PassesOnTheLossOfALink)
{
    zent_sim::Camera& camera = world.Plug({.serial = "a"});
    const ZentSession session;
    session.manager->deviceListChanged.Add([&] { m_told.push_back("list"); });
    session.manager->deviceDisconnected.Add([&](auto& device) {
        m_told.push_back("gone " + device.SerialNumber());
        // Listeners are called from within the SDK's callback, which an exception must not cross.
        // It ends there, and the reader below gets the IOException of its own call.
        throw std::runtime_error("not into the SDK");
    });
    session.manager->deviceReconnected.Add(
        [&](auto&, auto& how) { m_told.push_back(std::to_string(how.value)); });
    const auto width = session.Open().RemoteDevice().FirstNodeMap().FindNodeAs<IntegerNode>("Width");
    camera.Disconnect();
    EXPECT_THROW(width.Value(), IOException);
    camera.Reconnect();
    // The same node works again after the link is back; nothing has to be opened anew.
    EXPECT_EQ(width.Value(), 640);
    // The "list" comes from the update inside Open. Loss and return of the link do not change the
    // list of cameras.
    EXPECT_EQ(m_told, (Texts{"list", "gone a", "2"}));
}

TEST_F(ZentManager, CallsNobodyWhoHasLeft)
{
    zent_sim::Camera& camera = world.Plug();
    const ZentSession session;
    const DeviceDescriptor descriptor = session.Find();
    // The second round lets the SDK refuse to end the registration. The callback must stay silent
    // all the same, because it refers to a counter that ends with the round.
    for (const bool sdkRefuses : {false, true}) {
        int calls = 0;
        auto registration =
            descriptor.RegisterInformationChangedCallback([&](auto& roles) { calls += roles.size(); });
        camera.UseElsewhere(true);
        session.manager->Update();
        EXPECT_EQ(descriptor.AccessStatus(), DeviceAccessStatus::Busy);

        // The flag serves as the number of failures: 0 in the first round, 1 in the second.
        world.Fail("DeviceDescriptor_UnregisterInformationChangedCallback", {.times = sdkRefuses});
        registration = {};
        camera.UseElsewhere(false);
        session.manager->Update();
        // One role changed while the callback was registered. The change back came after it had
        // left and must not be counted.
        EXPECT_EQ(calls, 1);
    }
}
