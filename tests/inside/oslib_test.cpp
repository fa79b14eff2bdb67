/*
 * Checks the helpers for checksums, settings files, paths, times, system facts and UDP sockets
 * against a second source, such as published sums, a plain bitwise calculation, the compiler's own
 * processor check or a datagram sent by a shell. The tests share no state and can run in any
 * order. They use the real machine rather than a simulation, so they need Linux on an x86
 * processor, pages of 4096 bytes, bash and a free UDP port 50917.
 */
#include "oslib/crc32.h"
#include "oslib/ini.h"
#include "oslib/udp_socket.h"
#include "platform/network.h"
#include "platform/processor_info.h"
#include "platform/system.h"

#include <gtest/gtest.h>

#include <array>
#include <cstring>
#include <string_view>
#include <sys/mman.h>
#include <sys/socket.h>
#include <thread>
#include <x86intrin.h>

namespace {

// The span borrows the memory of the text and leaves out the terminating zero, so that only the
// characters enter a sum.
std::span<const uint8_t> Bytes(std::string_view text)
{
    return {reinterpret_cast<const uint8_t*>(text.data()), text.size()};
}

TEST(Crc32, KnownSums)
{
    EXPECT_EQ(oslib::BufferCrc32(Bytes("123456789")), 0xCBF43926);
    EXPECT_EQ(oslib::BufferCrc32(Bytes("abc")), 0x352441C2u);
    // Without data the start value and the final inversion cancel out, which leaves 0.
    EXPECT_EQ(oslib::BufferCrc32({}), 0u);
    EXPECT_EQ(oslib::StringCrc32("abc"), 0x352441C2u);
    EXPECT_EQ(oslib::StringCrc32(""), 0u);
    // "1234" from its last byte on: the published sum of "4321" with this polynomial, start 0, no reflection.
    uint32_t bitwise = 0;
    // Divides bit by bit with the highest bit first: each character enters at the top, and
    // whenever a one is shifted out, the polynomial is applied.
    for (char c : std::string_view("4321")) {
        bitwise ^= static_cast<uint32_t>(c) << 24;
        for (int bit = 0; bit < 8; ++bit)
            bitwise = bitwise << 1 ^ (bitwise >> 31 ? 0x04C11DB7 : 0);
    }
    // Only whole words of four bytes count. The last three of the seven bytes are ignored, and
    // three bytes alone return the start value, here 5.
    EXPECT_EQ(oslib::WordCrc32Msb(0, Bytes("1234567")), bitwise);
    EXPECT_EQ(oslib::WordCrc32Msb(5, Bytes("123")), 5u);
}

TEST(Ini, ReadsBothKindsOfNumbers)
{
    CSimpleIniA file;
    file.LoadData("[a]\nhex = 0x1F\ndecimal = 17\nbig = 0xFFFFFFFF\nbad = x\n");
    // The type of the default decides how the number is read: 0xFFFFFFFF fits only because 0u is
    // unsigned. A text that is no number and a missing section both give the default.
    EXPECT_EQ(oslib::IniGetTypedValue(file, "a", "hex", 0), 31);
    EXPECT_EQ(oslib::IniGetTypedValue(file, "a", "decimal", 0u), 17u);
    EXPECT_EQ(oslib::IniGetTypedValue(file, "a", "big", 0u), 0xFFFFFFFF);
    EXPECT_EQ(oslib::IniGetTypedValue(file, "a", "bad", 5), 5);
    EXPECT_EQ(oslib::IniGetTypedValue(file, "b", "hex", -3), -3);
}

TEST(System, PathsWorkInEveryLocale)
{
    // The characters take two, three and four bytes in UTF-8, so each length above one is covered.
    EXPECT_EQ(platform::ToPath(L"/tmp/\u00e4\u20ac\U0001F4F7"), "/tmp/\xC3\xA4\xE2\x82\xAC\xF0\x9F\x93\xB7");
}

TEST(System, FileTimesAsCalendar)
{
    // Counted in units of 100 ns since 1601. The last seven digits, 1230000, are the fraction of a
    // second and give 123 ms.
    const platform::CalendarTime time = platform::ToCalendar(132858469871230000); // 2022-01-05 09:03:07.123
    EXPECT_EQ(time.year, 2022);
    EXPECT_EQ(time.month, 1);
    EXPECT_EQ(time.day, 5);
    EXPECT_EQ(time.hour, 9);
    EXPECT_EQ(time.minute, 3);
    EXPECT_EQ(time.second, 7);
    EXPECT_EQ(time.milliseconds, 123);
}

TEST(System, TestsLetTimePassAtOnce)
{
    // Has to live as long as the sleep, which without it would really take an hour.
    const platform::TimeLapse lapse;
    const uint64_t before = platform::TickMs();
    platform::SleepMs(3600000);
    EXPECT_GE(platform::TickMs() - before, 3600000u);
}

TEST(System, TheSummaryFollowsWhatTheProcessMaps)
{
    constexpr size_t kGiB = 1 << 30;
    const platform::SystemSummary before = platform::GetSystemSummary();
    EXPECT_EQ(before.pageSize, 4096u);
    EXPECT_GT(before.totalPhysical, before.availablePhysical);
    EXPECT_GE(before.totalPageFile, before.availablePageFile);
    // Without access rights and reservation this takes address space but no memory, so only
    // availableVirtual should drop. A tenth is left for whatever else the process maps meanwhile.
    void* mapped = mmap(nullptr, kGiB, PROT_NONE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
    ASSERT_NE(mapped, MAP_FAILED);
    EXPECT_NEAR(before.availableVirtual - platform::GetSystemSummary().availableVirtual, kGiB, kGiB / 10);
    munmap(mapped, kGiB);
}

TEST(Processor, TellsWhatTheCompilerFindsToo)
{
    using platform::CCPUid;
    const CCPUid processor;
    EXPECT_TRUE(processor.HasFeature(CCPUid::kSse2));
    EXPECT_EQ(processor.HasFeature(CCPUid::kSse42), __builtin_cpu_supports("sse4.2") != 0);
    // A number beyond the known features must not wrap round: taken modulo 64, this one would find
    // SSE2, which is there.
    EXPECT_FALSE(processor.HasFeature(64 + CCPUid::kSse2));
    EXPECT_FALSE(processor.HasFeature(100));
    // The processor gives this size in units of 8 bytes, so 8 stands for a line of 64.
    EXPECT_EQ(processor.GetIdentity().cacheLineFlushSize * 8, 64);
    // Leaf 0 returns the highest leaf in eax, so the one after it must give nothing.
    EXPECT_FALSE(processor.Query(processor.Query(0)->eax + 1));
}

TEST(Processor, ItsClockIsThatOfALongMeasurement)
{
    const uint64_t startUs = platform::TickUs();
    const uint64_t startCycles = __rdtsc();
    // A real sleep, unlike platform::SleepMs under a TimeLapse. Cycles per microsecond are MHz.
    std::this_thread::sleep_for(std::chrono::milliseconds(200));
    const double mhz = double(__rdtsc() - startCycles) / (platform::TickUs() - startUs);

    const auto info = platform::GetProcessorInfo(0);
    ASSERT_TRUE(info);
    EXPECT_NEAR(info->mhz, mhz, mhz / 5);
    EXPECT_EQ(info->mhz % 10, 0u);
    EXPECT_TRUE(info->hasMmx && info->hasSse);
    // Processors count from 0, so their number is the first index without one.
    EXPECT_FALSE(platform::GetProcessorInfo(platform::ProcessorCount()));
}

TEST(UdpSocket, AnyOptionCanBeRead)
{
    oslib::UdpSocket socket;
    int values[2] = {};
    // Goes in as the room available, 8 bytes, and comes back as the size used, 4.
    uint32_t size = sizeof values;
    EXPECT_EQ(socket.GetOption(SOL_SOCKET, SO_TYPE, values, &size), kStatusInvalidParameter) << "closed";
    ASSERT_EQ(socket.Open(), kStatusSuccess);
    EXPECT_EQ(socket.GetOption(SOL_SOCKET, SO_TYPE, values, &size), kStatusSuccess);
    EXPECT_EQ(values[0], SOCK_DGRAM);
    EXPECT_EQ(size, sizeof(int));
    // A refusal by the system gives another status than a closed socket.
    EXPECT_EQ(socket.GetOption(SOL_SOCKET, -1, values, &size), kStatusFailed);
}

TEST(UdpSocket, TellsWhereADatagramCameFromAndWentTo)
{
    const uint32_t loopback = platform::ParseAddress("127.0.0.1");
    constexpr uint16_t kPort = 50917;
    std::array<uint8_t, 16> buffer{};
    oslib::Datagram datagram;
    datagram.buffer = buffer;
    // Receive() takes a list of datagrams to fill and tells how many it used; here there is room
    // for one.
    oslib::Datagram* const room[]{&datagram};
    size_t received = 0;
    oslib::UdpSocket receiver;
    EXPECT_EQ(receiver.SetBroadcast(true), kStatusInvalidParameter) << "closed";
    ASSERT_EQ(receiver.Open(), kStatusSuccess);
    EXPECT_EQ(receiver.Open(), kStatusBusy);
    // Without packet information a datagram would bring neither its destination nor its interface.
    ASSERT_EQ(receiver.SetPacketInfo(true), kStatusSuccess);
    ASSERT_EQ(receiver.SetReceiveTimeout(5), kStatusSuccess);
    // Address 0 listens on all interfaces, so the loopback address expected below cannot come from
    // the binding.
    ASSERT_EQ(receiver.Bind({0, kPort}), kStatusSuccess);
    EXPECT_EQ(receiver.Receive(room, &received), kStatusTimeout);

    const std::string send = "exec 3>/dev/udp/127.0.0.1/" + std::to_string(kPort) + "; printf hello >&3";
    // The shell has ended before Receive() is called, and the datagram waits in the socket's
    // queue.
    ASSERT_EQ(std::system(("bash -c '" + send + "'").c_str()), 0);
    ASSERT_EQ(receiver.SetReceiveTimeout(5000), kStatusSuccess);
    ASSERT_EQ(receiver.Receive(room, &received), kStatusSuccess);
    EXPECT_EQ(received, 1u);
    EXPECT_EQ(datagram.size, 5u);
    EXPECT_EQ(datagram.source.address, loopback);
    EXPECT_EQ(datagram.destination, loopback);
    EXPECT_NE(datagram.interfaceIndex, 0u);
}

}
