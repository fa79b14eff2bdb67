// Clock, thread, text and versions of the system.
#pragma once

#include <cstdint>
#include <filesystem>
#include <string>
#include <string_view>

namespace platform {

uint32_t ThreadId();
void DebugOutput(std::string_view text); // standard error

// All waiting and all time stamps go through these, so that tests can let time pass at once.
void SleepMs(uint32_t ms);
uint64_t TickMs();
uint64_t TickUs();

// While one exists, SleepMs returns at once and the ticks have moved on by that time.
class TimeLapse
{
public:
    TimeLapse();
    ~TimeLapse();
    TimeLapse(const TimeLapse&) = delete;
};

struct CalendarTime
{
    uint16_t year, month, day, hour, minute, second, milliseconds;
};

// File times count steps of 100 ns since 1601.
uint64_t SystemFileTime(); // coordinated universal time
uint64_t LocalFileTime();
CalendarTime ToCalendar(uint64_t fileTime);

std::filesystem::path ToPath(const wchar_t* name); // works in every locale
std::filesystem::path HomeFolder();                // empty when unknown
std::filesystem::path ProgramFolder();             // where the running program's file lies

struct SystemSummary // all in bytes
{
    uint32_t pageSize, allocationGranularity;
    uint64_t totalPhysical, availablePhysical;
    uint64_t totalPageFile, availablePageFile; // swap space
    uint64_t totalVirtual, availableVirtual;   // the address space of this process
};

SystemSummary GetSystemSummary();
uint32_t GetPageSize();
uint32_t ProcessorCount();
std::string DriverVersion(const std::string& name); // of a loaded kernel driver; empty without one
bool HasPciClass(uint32_t code);                    // 0x0C0320: a USB 2 controller

}
