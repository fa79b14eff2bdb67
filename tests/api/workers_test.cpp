// What programs do to the threads that share the work on their images.
#include "tests/api/camera_fixture.h"
#include "tests/api/registered_event.h"
#include "tests/eventually.h"

#include <csignal>
#include <pthread.h>
#include <sched.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstring>
#include <filesystem>
#include <iostream>
#include <set>
#include <thread>
#include <vector>

namespace {

using namespace std::chrono_literals;

constexpr uint16_t kLargeSensor = 579; // 12 megapixels are worth every worker

// Keeps one raw image and two colour buffers: expected is filled once with sharing off, picture by
// the conversions under test, so a test can compare the two byte for byte.
struct Workers : CameraTest
{
    void SetUp() override
    {
        // In this style a death test starts the program again and runs SetUp there too, so its
        // process has a camera and threads of its own instead of the single thread that a fork
        // keeps.
        GTEST_FLAG_SET(death_test_style, "threadsafe");
        Open(world.Plug({.sensorId = kLargeSensor}));
        ASSERT_EQ(vy_SetColorMode(handle, VY_CM_SENSOR_RAW8), 0);
        Share(false);
        raw = Allocate(8);
        ASSERT_EQ(vy_SetImageMem(handle, raw.address, raw.id), 0);
        ASSERT_EQ(vy_FreezeVideo(handle, VY_WAIT), 0);
        // The raw image is taken by now; later captures deliver 24-bit pixels, which is what
        // picture has room for.
        ASSERT_EQ(vy_SetColorMode(handle, VY_CM_BGR8_PACKED), 0);
        expected = Allocate(24);
        ASSERT_EQ(ConvertTo(expected), 0);
        Share(true);
        picture = Allocate(24);
        ASSERT_EQ(vy_SetImageMem(handle, picture.address, picture.id), 0);
    }

    static void Share(uint32_t on)
    {
        ASSERT_EQ(vy_Configuration(VY_CONFIGURATION_SET_OPENMP, &on, sizeof on), 0);
    }

    int32_t ConvertTo(const Memory& target) const
    {
        VY_CONVERT job{
            .from = raw.address, .to = target.address, .mode = VY_CM_BGR8_PACKED, .quality = 1, .gamma = 100};
        job.u_factor = job.v_factor = 100;
        return vy_Convert(handle, VY_CONVERT_IMAGE, &job, sizeof job);
    }

    bool Converts() const
    {
        // Wipes what an earlier conversion left, or a call that wrote nothing could still pass.
        picture.Fill(0xEE);
        return ConvertTo(picture) == 0 &&
               std::memcmp(picture.address, expected.address, size_t(picture.pitch) * picture.height) == 0;
    }

    Memory raw, expected, picture;
};

// For all threads of the user together; root has no such limit.
void LimitTasks(rlim_t count)
{
    // Process 12345, for example, becomes user 61345.
    const uid_t nobodyElses = 61000 + getpid() % 4000; // nor that of the same test beside this one
    const rlimit limit{count, count};
    ASSERT_EQ(setrlimit(RLIMIT_NPROC, &limit), 0);
    // The limit stays with the process when its user changes, and then counts the tasks of the new
    // user.
    if (geteuid() == 0)
        ASSERT_EQ(setuid(nobodyElses), 0);
}

// Tells its failures on the stream that the other process shows.
[[noreturn]] void End()
{
    const testing::TestResult& result = *testing::UnitTest::GetInstance()->current_test_info()->result();
    for (int i = 0; i < result.total_part_count(); ++i)
        std::cerr << result.GetTestPartResult(i);
    // Skips exit handlers and static destructors, so the end of the library has no part in the
    // result.
    std::_Exit(result.Failed() ? 1 : 0);
}

TEST_F(Workers, AreNotNeeded)
{
    const auto convertWithoutThreads = [&] {
        // The process itself is the one task allowed, so no new thread can start from here on; the
        // second conversion shows that the first left the library usable.
        LimitTasks(1);
        EXPECT_TRUE(Converts());
        EXPECT_TRUE(Converts());
        End();
    };
    EXPECT_EXIT(convertWithoutThreads(), testing::ExitedWithCode(0), "");
}

TEST_F(Workers, LeaveSixteenCamerasTheirThreads)
{
    if (geteuid() != 0)
        GTEST_SKIP() << "needs root for a user without other tasks";
    const auto captureWithFewThreads = [&] {
        // With the fixture's camera there are sixteen, which leaves about six tasks for each.
        LimitTasks(100);
        std::vector<uint32_t> cameras;
        while (cameras.size() < 15) {
            world.Plug({.sensorId = 551}).Pattern(sim::Flat(90, 120, 100));
            // The fixture's handle is reused for each new camera; the vector keeps the values for
            // the loops below.
            handle = 0;
            OpenFirst();
            EXPECT_EQ(vy_SetColorMode(handle, VY_CM_BGR8_PACKED), 0);
            const Memory memory = Allocate(24);
            EXPECT_EQ(vy_SetImageMem(handle, memory.address, memory.id), 0);
            cameras.push_back(handle);
        }
        // Starts once all cameras are open, and all go on capturing while each is asked for its
        // five images.
        for (const uint32_t camera : cameras)
            EXPECT_EQ(vy_CaptureVideo(camera, VY_WAIT), 0);
        for (const uint32_t camera : cameras)
            EXPECT_GE(RegisteredEvent(camera, VY_EV_IMAGE).TakeAll(5), 5u);
        End();
    };
    EXPECT_EXIT(captureWithFewThreads(), testing::ExitedWithCode(0), "");
}

TEST_F(Workers, AreThereInAChildProcess)
{
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
    GTEST_SKIP() << "sanitizers want neither new threads nor an orderly end after a fork";
#endif
    ASSERT_EQ(vy_CaptureVideo(handle, VY_WAIT), 0);
    for (int i = 0; i < 20; ++i) {
        // Only the calling thread lives on in the child, while the library's memory still
        // describes the parent's workers; a conversion that waited for those would hang.
        const pid_t child = fork();
        if (child == 0) {
            // Ends a hanging child by a signal, which the parent sees as a status other than 0.
            alarm(60);
            const Memory own = Allocate(24);
            // Unlike _Exit, this runs the exit handlers and static destructors, so the orderly end
            // is tested in the child as well.
            std::exit(ConvertTo(own) == 0 ? 0 : 1);
        }
        int status = 0;
        ASSERT_EQ(waitpid(child, &status, 0), child);
        // The raw status is 0 only after exit code 0; exit code 1 would give 256.
        ASSERT_EQ(status, 0) << "child " << i;
    }
}

TEST_F(Workers, EndWithTheProgramWhileImagesCome)
{
    const auto exitWhileConverting = [&] {
        alarm(100);
        camera->FramePeriod(1ms);
        std::thread([&] {
            // Writes to expected because the running capture fills picture.
            while (ConvertTo(expected) == 0) {
            }
        }).detach();
        EXPECT_EQ(vy_CaptureVideo(handle, VY_WAIT), 0);
        // Exit handlers and static destructors run while the detached thread converts and images
        // arrive; if they block, the alarm ends the process and the expected exit code is missing.
        std::exit(testing::Test::HasFailure() ? 1 : 0);
    };
    EXPECT_EXIT(exitWhileConverting(), testing::ExitedWithCode(0), "");
}

std::set<pid_t> Threads()
{
    std::set<pid_t> ids;
    for (const auto& task : std::filesystem::directory_iterator("/proc/self/task"))
        ids.insert(std::stoi(task.path().filename()));
    return ids;
}

// A handler that calls exit() would wait there for its own thread.
TEST_F(Workers, LeaveSignalsThatEndTheProgramToOthersAsReportersDo)
{
    cpu_set_t allowed;
    if (sched_getaffinity(0, sizeof allowed, &allowed) == 0 && CPU_COUNT(&allowed) == 1)
        GTEST_SKIP() << "a single processor has no workers";
    const auto sendSignals = [&] {
        alarm(100);
        camera->FramePeriod(1ms);
        Share(false);
        EXPECT_EQ(vy_CaptureVideo(handle, VY_WAIT), 0);
        // Taken while sharing is off, so that threads which appear after it is switched on stand
        // out as workers.
        std::set<pid_t> others = Threads();
        Share(true);
        EXPECT_TRUE(Eventually([&] { return Threads() != others; }));
        const auto main = others.begin(); // then the simulated camera and two reporters, as they have begun
        // Takes the third and fourth id, the reporters, out of the set: of 100, 101, 102 and 103
        // it keeps 100 and 101. The reporters thus get the signal like the workers.
        others.erase(std::next(main, 2), std::next(main, 4));
        std::signal(SIGTERM, [](int) { std::_Exit(2); });
        for (const pid_t thread : Threads()) {
            // Aims at one thread; if that thread took the signal, the handler would end the
            // process with code 2 instead of 0.
            if (!others.contains(thread))
                tgkill(getpid(), thread, SIGTERM);
        }
        RegisteredEvent images(handle, VY_EV_IMAGE);
        uint64_t arrived = 0;
        // Images must still arrive after the signals, so the threads have neither ended nor
        // stalled.
        EXPECT_TRUE(Eventually([&] { return (arrived += images.Take()) >= 20; })) << arrived;
        End();
    };
    EXPECT_EXIT(sendSignals(), testing::ExitedWithCode(0), "");
}

TEST_F(Workers, OutliveACancelledThread)
{
#ifdef __SANITIZE_ADDRESS__
    GTEST_SKIP() << "it takes what a cancelled thread leaves on its stack for a fault";
#endif
    for (int i = 0; i < 30; ++i) {
        pthread_t thread;
        const auto convert = [](void* self) -> void* {
            // Gives each round a point where a cancellation takes effect, even if the conversion
            // has none.
            for (;; pthread_testcancel())
                static_cast<const Workers*>(self)->ConvertTo(static_cast<const Workers*>(self)->picture);
        };
        ASSERT_EQ(pthread_create(&thread, nullptr, convert, this), 0);
        // Moves the cancellation from 0 to 14.5 ms after the start, so that it hits different
        // stages of a conversion.
        std::this_thread::sleep_for(std::chrono::microseconds(500 * i));
        pthread_cancel(thread);
        void* result = nullptr;
        pthread_join(thread, &result);
        EXPECT_EQ(result, PTHREAD_CANCELED);
    }
    // All cancelled threads are joined, so nobody else writes to picture; a lock or a piece of
    // work left behind would show here.
    EXPECT_TRUE(Converts());
}

}
