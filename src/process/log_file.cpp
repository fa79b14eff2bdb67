/*
 * Writes a text log that can be opened and closed while other threads use it. The writing methods
 * first test m_open without the lock, which keeps a closed log cheap, then test m_file under
 * m_mutex, because Close may have come in between.
 */
#include "process/log_file.h"

#include "platform/system.h"

#include <cstdarg>

namespace {

constexpr size_t kMaxName = 259;
constexpr size_t kMaxLine = 1023; // with the terminator

}

// Longer names are cut to their first 259 characters.
CLogFile::CLogFile(std::string name) : m_name(std::move(name), 0, kMaxName) {}

CLogFile::~CLogFile()
{
    Close();
}

bool CLogFile::Open(bool enable)
{
    // OpenFile keeps a file that is already open, so without this the old entries would remain.
    Close();
    return !enable || OpenFile();
}

bool CLogFile::OpenFile()
{
    std::lock_guard lock(m_mutex);
    // "w" empties the file; "e" closes it in programs that the process starts.
    if (!m_file)
        m_file = std::fopen(m_name.c_str(), "we");
    // If the file can't be created, the log just stays closed and entries are dropped.
    m_open = m_file != nullptr;
    return true;
}

void CLogFile::Close()
{
    std::lock_guard lock(m_mutex);
    m_open = false;
    if (m_file)
        std::fclose(m_file);
    m_file = nullptr;
}

CLogFile& CLogFile::Write(std::string_view text)
{
    if (!IsOpen())
        return *this;
    std::lock_guard lock(m_mutex);
    if (m_file)
        std::fwrite(text.data(), 1, text.size(), m_file);
    return *this;
}

void CLogFile::Printf(const char* format, ...)
{
    if (!IsOpen())
        return;
    char line[kMaxLine];
    va_list arguments;
    va_start(arguments, format);
    // Cuts longer text and always terminates it. Formatting comes before the lock, so other
    // threads wait only for the output.
    std::vsnprintf(line, sizeof line, format, arguments);
    va_end(arguments);

    std::lock_guard lock(m_mutex);
    if (!m_file)
        return;
    std::fputs(line, m_file);
    std::fputc('\n', m_file);
    std::fflush(m_file);
}

void CLogFile::WriteTimeStamp()
{
    if (!IsOpen())
        return;
    const platform::CalendarTime now = platform::ToCalendar(platform::SystemFileTime());
    char text[32];
    const int length = std::snprintf(text, sizeof text, "%02d/%02d/%04d, %02d:%02d:%02d\n", now.day,
                                     now.month, now.year, now.hour, now.minute, now.second);
    // Write takes the mutex itself, and it isn't recursive: don't hold it here.
    Write({text, static_cast<size_t>(length)});
}
