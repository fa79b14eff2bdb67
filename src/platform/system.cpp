/*
 * Tells the time, paths, memory and devices of a Linux system, from libc calls and small files
 * under /proc and /sys. Sleeping and ticks share state: while a TimeLapse lives, SleepMs adds to
 * skippedMs instead of sleeping, and TickUs adds that sum to the steady clock, so loops that wait
 * for a deadline still reach it. File times come from the real-time clock and don't move with
 * skipped time. A file that can't be read gives empty text, which the number parsers turn into
 * zero.
 */
#include "platform/system.h"

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <ctime>
#include <fstream>
#include <sys/resource.h>
#include <sys/sysinfo.h>
#include <thread>
#include <unistd.h>

namespace platform {
namespace {

// A count and not a flag, so that several TimeLapse objects can overlap; sleeping is real again
// when the last has gone.
std::atomic<int> lapses{0};
// Stays when a TimeLapse ends: taking it back would make the ticks jump backwards.
std::atomic<uint64_t> skippedMs{0};

constexpr uint64_t kUnixEpoch = 116444736000000000; // 1970 as file time
constexpr uint64_t kTicksPerMs = 10000;
constexpr uint64_t kTicksPerSecond = 1000 * kTicksPerMs;

// UTF-8, whatever the locale; what is no character becomes U+FFFD.
void Append(std::string& text, uint32_t character)
{
    // Halves of surrogate pairs have no UTF-8 form. A negative wchar_t arrives here as a huge
    // number and is replaced as well.
    if (character > 0x10FFFF || (character >= 0xD800 && character < 0xE000))
        character = 0xFFFD;
    if (character < 0x80) {
        text += static_cast<char>(character);
        return;
    }
    const int more = character < 0x800 ? 1 : character < 0x10000 ? 2 : 3;
    const uint32_t lead[] = {0, 0xC0, 0xE0, 0xF0};
    // The first byte tells the length, the others carry six bits each. U+20AC has more = 2: 0xE0 |
    // 0x2 gives 0xE2, then follow 0x82 and 0xAC.
    text += static_cast<char>(lead[more] | character >> 6 * more);
    for (int i = more - 1; i >= 0; --i)
        text += static_cast<char>(0x80 | (character >> 6 * i & 0x3F));
}

// What programs can have, also in place of cached files. The system tells it in KiB.
uint64_t AvailableMemory(uint64_t unused)
{
    std::ifstream list("/proc/meminfo");
    for (std::string line; std::getline(list, line);) {
        constexpr std::string_view name = "MemAvailable:";
        // strtoull skips the blanks before the number and stops at the unit; the shift turns KiB
        // into bytes.
        if (line.starts_with(name))
            return std::strtoull(line.c_str() + name.size(), nullptr, 10) << 10;
    }
    // Reached when the list can't be read or lacks the entry; the caller's count of free memory
    // then has to do.
    return unused;
}

std::string FirstLine(const std::filesystem::path& file)
{
    std::string line;
    std::ifstream stream(file);
    std::getline(stream, line);
    return line;
}

}

uint32_t ThreadId()
{
    return static_cast<uint32_t>(gettid());
}

void DebugOutput(std::string_view text)
{
    std::fwrite(text.data(), 1, text.size(), stderr);
}

TimeLapse::TimeLapse()
{
    ++lapses;
}

TimeLapse::~TimeLapse()
{
    --lapses;
}

void SleepMs(uint32_t ms)
{
    if (lapses > 0) {
        skippedMs += ms;
        // Loops that poll with SleepMs would otherwise spin without giving the threads they wait
        // for a turn.
        std::this_thread::yield();
        return;
    }
    std::this_thread::sleep_for(std::chrono::milliseconds(ms));
}

uint64_t TickMs()
{
    return TickUs() / 1000;
}

uint64_t TickUs()
{
    const auto sinceStart = std::chrono::steady_clock::now().time_since_epoch();
    // The steady clock doesn't follow changes of the system time, so differences between ticks
    // stay valid.
    return std::chrono::duration_cast<std::chrono::microseconds>(sinceStart).count() + skippedMs * 1000;
}

uint64_t SystemFileTime()
{
    timespec now{};
    clock_gettime(CLOCK_REALTIME, &now);
    return kUnixEpoch + now.tv_sec * kTicksPerSecond + now.tv_nsec / 100;
}

uint64_t LocalFileTime()
{
    const uint64_t now = SystemFileTime();
    const time_t seconds = (now - kUnixEpoch) / kTicksPerSecond;
    tm local{};
    localtime_r(&seconds, &local);
    // tm_gmtoff is in seconds east of UTC, with daylight saving. One hour east adds 36000000000
    // steps; west of it the negative product wraps in unsigned arithmetic and subtracts correctly.
    return now + local.tm_gmtoff * static_cast<int64_t>(kTicksPerSecond);
}

CalendarTime ToCalendar(uint64_t fileTime)
{
    const int64_t ticks = fileTime - kUnixEpoch;
    const time_t seconds = ticks / static_cast<int64_t>(kTicksPerSecond);
    tm parts{};
    // No time zone is applied here: a value from LocalFileTime comes out in local hours, one from
    // SystemFileTime in UTC.
    gmtime_r(&seconds, &parts);
    return {static_cast<uint16_t>(parts.tm_year + 1900),
            static_cast<uint16_t>(parts.tm_mon + 1),
            static_cast<uint16_t>(parts.tm_mday),
            static_cast<uint16_t>(parts.tm_hour),
            static_cast<uint16_t>(parts.tm_min),
            static_cast<uint16_t>(parts.tm_sec),
            static_cast<uint16_t>(ticks / kTicksPerMs % 1000)};
}

std::filesystem::path ToPath(const wchar_t* name)
{
    std::string text;
    for (; *name; ++name)
        Append(text, *name);
    return text;
}

std::filesystem::path HomeFolder()
{
    const char* home = std::getenv("HOME");
    return home ? home : "";
}

std::filesystem::path ProgramFolder()
{
    std::error_code failed;
    // If the link can't be read, the path and thus its parent are empty.
    return std::filesystem::read_symlink("/proc/self/exe", failed).parent_path();
}

SystemSummary GetSystemSummary()
{
    constexpr uint64_t kUserAddressSpace = uint64_t{1} << 47;
    struct sysinfo memory = {};
    sysinfo(&memory);
    rlimit addresses{RLIM_INFINITY, RLIM_INFINITY};
    getrlimit(RLIMIT_AS, &addresses);
    // RLIM_INFINITY is the largest value, so without a limit the address space itself counts.
    const uint64_t totalVirtual = std::min<uint64_t>(addresses.rlim_cur, kUserAddressSpace);
    // The first number in statm is the mapped size in pages. It is capped below at the total, so
    // that the unsigned difference can't wrap.
    const uint64_t mapped = std::strtoull(FirstLine("/proc/self/statm").c_str(), nullptr, 10) * GetPageSize();
    return {.pageSize = GetPageSize(),
            .allocationGranularity = GetPageSize(),
            .totalPhysical = memory.totalram * memory.mem_unit,
            .availablePhysical = AvailableMemory(memory.freeram * memory.mem_unit),
            .totalPageFile = memory.totalswap * memory.mem_unit,
            .availablePageFile = memory.freeswap * memory.mem_unit,
            .totalVirtual = totalVirtual,
            .availableVirtual = totalVirtual - std::min(mapped, totalVirtual)};
}

uint32_t GetPageSize()
{
    return static_cast<uint32_t>(sysconf(_SC_PAGESIZE));
}

uint32_t ProcessorCount()
{
    // hardware_concurrency may return 0 when the number is unknown; callers get at least 1.
    return std::max(1u, std::thread::hardware_concurrency());
}

std::string DriverVersion(const std::string& name)
{
    return FirstLine(std::filesystem::path("/sys/module") / name / "version");
}

bool HasPciClass(uint32_t code)
{
    std::error_code failed;
    // With the error code, a system without this folder gives an empty loop and false instead of
    // an exception.
    for (const auto& device : std::filesystem::directory_iterator("/sys/bus/pci/devices", failed)) {
        // Base 16 also accepts the 0x in front. The whole code must be equal: 0x0C0330 doesn't
        // pass for 0x0C0320.
        if (std::strtoul(FirstLine(device.path() / "class").c_str(), nullptr, 16) == code)
            return true;
    }
    return false;
}

}
