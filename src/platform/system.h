// Clock, thread, text and versions of the system.
#pragma once

#include <cstdint>
#include <filesystem>
#include <string>
#include <string_view>

namespace platform {

struct CalendarTime
{
    uint16_t year, month, day, hour, minute, second, milliseconds;
};

uint32_t ThreadId();
void DebugOutput(std::string_view text);

// All waiting and all time stamps go through these, so that tests can let time pass at once.
void SleepMs(uint32_t ms);
uint64_t TickMs();

std::filesystem::path ToPath(const wchar_t* name);
uint64_t LocalFileTime(); // 100 ns since 1601, local time
CalendarTime ToCalendar(uint64_t fileTime);
std::string DriverVersion(const std::string& name);
bool HasPciClass(uint32_t code);

}
