/*
 * Turns register accesses and commands into messages on the request channel, and polls a report
 * register to learn when a command has been carried out. Do and ChangeState take the turn, send,
 * and leave the polling to WaitFor, which acknowledges the report it was waiting for. One lock,
 * the turn, keeps a command and its report together; the other, the exchange, keeps together the
 * messages of one access, and is taken second. A wait that fails leaves a mark, by which the next
 * turn first clears old reports away. Failures are thrown.
 */
#include "camera/block_camera/module.h"

#include "base/errors.h"
#include "oslib/stopwatch.h"
#include "platform/system.h"

#include <algorithm>
#include <array>
#include <chrono>
#include <cstdio>
#include <vector>

namespace camera::block_camera {

namespace {

// The first bytes of a message: whom it is for, and what to do.
constexpr uint8_t kExtension = 3, kRegisters = 5, kCommands = 6;
constexpr uint8_t kRead = 1, kWrite = 2, kReadExtended = 5, kWriteExtended = 6;

constexpr uint16_t kCommandRegister = 1, kStartByte = 0xC320;

constexpr uint8_t High(uint16_t value)
{
    return static_cast<uint8_t>(value >> 8);
}

constexpr uint8_t Low(uint16_t value)
{
    return static_cast<uint8_t>(value);
}

// Two decimal digits. The reading ends at a digit above 9.
constexpr int FromPackedDecimal(uint8_t value)
{
    // 0x37 gives 37, 0x3A gives 3 and 0xA5 gives 0.
    const int tens = value >> 4, ones = value & 0xF;
    if (tens > 9)
        return 0;
    return ones > 9 ? tens : tens * 10 + ones;
}

}

// ---- Exchanges

void Module::Write(uint8_t space, uint16_t address, std::span<const uint8_t> data)
{
    const std::lock_guard lock(m_exchange);
    // Addresses go out high byte first, unlike the words in the data. Setting LiveWidth to 1280
    // sends 06 02 0C 0E, then 00 05.
    const std::array<uint8_t, 4> target{space, kWrite, High(address), Low(address)};
    Check(m_channel.Write(target, data));
}

void Module::Write(Register address, uint8_t value)
{
    Write(kRegisters, static_cast<uint16_t>(address), {&value, 1});
}

void Module::Write(WordRegister address, uint16_t value)
{
    Write(kCommands, static_cast<uint16_t>(address), std::array{Low(value), High(value)});
}

void Module::Send(Command command, uint8_t parameter)
{
    // Parameter and command travel in one write, so no other thread's command can come between
    // them.
    Write(kCommands, kCommandRegister, std::array{parameter, static_cast<uint8_t>(command)});
}

// The answer begins with a byte that says nothing.
void Module::Read(uint8_t operation, uint16_t address, std::span<uint8_t> values)
{
    const std::lock_guard lock(m_exchange);
    // The length is sent as one byte and counts the values without the leading byte, so at most
    // 255 can be read at once.
    const std::array<uint8_t, 5> target{kRegisters, operation, High(address), Low(address),
                                        static_cast<uint8_t>(values.size())};
    std::vector<uint8_t> answer(values.size() + 1);
    Check(m_channel.Read(target, answer));
    std::copy(answer.begin() + 1, answer.end(), values.begin());
}

void Module::Read(Register address, std::span<uint8_t> values, uint16_t offset)
{
    Read(kRead, static_cast<uint16_t>(static_cast<uint16_t>(address) + offset), values);
}

uint8_t Module::Read(Register address)
{
    uint8_t value = 0;
    Read(address, {&value, 1});
    return value;
}

// ---- Reports

Module::Turn Module::TakeTurn()
{
    Turn turn(m_turn);
    // The wait gives up one level of the recursive lock. A thread that already holds the turn must
    // therefore not come here during a focus run: EndFocusRun could never get the lock.
    m_runEnded.wait(turn, [this] { return !m_focusRuns; });
    if (m_reportLeft)
        DropOldReports();
    return turn;
}

void Module::BeginFocusRun()
{
    const std::lock_guard lock(m_turn);
    m_focusRuns = true;
}

void Module::EndFocusRun()
{
    const std::lock_guard lock(m_turn);
    m_focusRuns = false;
    m_runEnded.notify_all();
}

// They would hide all that follow.
void Module::DropOldReports()
{
    constexpr int kMost = 16;
    std::array<uint8_t, 3> report{};
    // A third byte of 0 means that no report is left. The limit ends the loop if the module keeps
    // bringing new ones. If an exchange throws, the mark stays and the next turn tries again.
    for (int dropped = 0; dropped < kMost; ++dropped) {
        Read(Register::Report, report);
        if (report[2] == 0)
            break;
        Write(Register::Acknowledge, 3);
    }
    m_reportLeft = false;
}

uint8_t Module::WaitFor(Report report, uint32_t timeoutMs, const std::atomic<bool>* cancelled)
{
    constexpr uint32_t kPauseMs = 1, kWhileItStartsMs = 35;
    const oslib::Stopwatch watch;
    // Set in advance and cleared only after the acknowledgement, so every way out by an exception
    // leaves it set. The caller must hold the turn or, like the worker, be the one who follows the
    // focus run.
    m_reportLeft = true;
    do {
        std::array<uint8_t, 3> now{};
        const int code = Guarded([&] { Read(Register::Report, now); });
        // While the module starts, a failed reading leaves zeros in now, which match no report,
        // and the loop goes on.
        if (code != kSuccess && report != Report::Started) // which may not answer yet
            throw VYIErrorException(code);
        if (now[2] == static_cast<uint8_t>(report)) {
            Write(Register::Acknowledge, 3);
            m_reportLeft = false;
            return now[1];
        }
        platform::SleepMs(code == kSuccess ? kPauseMs : kWhileItStartsMs);
    } while (watch.ElapsedMs() <= timeoutMs && !(cancelled && *cancelled));
    // A cancelled wait ends with the same error as one that took too long, so callers that cancel
    // have to look at their flag.
    throw VYIErrorException(kTimeout);
}

uint8_t Module::Do(Command command, uint8_t parameter, Report report, uint32_t timeoutMs)
{
    const Turn turn = TakeTurn();
    m_reportLeft = true; // also of a command whose answer gets lost
    Send(command, parameter);
    return WaitFor(report, timeoutMs);
}

void Module::ChangeState(Command command, uint8_t parameter, uint8_t state, uint32_t timeoutMs)
{
    const Turn turn = TakeTurn();
    Send(command, parameter);
    const oslib::Stopwatch watch;
    // Reports of other states may come first; they are acknowledged and passed over. Each wait has
    // the full time, so the whole can last almost twice timeoutMs.
    while (WaitFor(Report::State, timeoutMs) != state)
        Require(watch.ElapsedMs() < timeoutMs, kTimeout);
}

// ---- Lens and extended space: exchanges that belong together

int32_t Module::ReadLensPosition()
{
    constexpr int32_t kBeyondFarthest = 0x79;
    constexpr std::array<uint8_t, 7> kQuery{0x07, 0x03, 0xF2, 0x35, 0x10, 0x00, 0x01};
    // Opening, query and answer have to follow one another directly. The lock is recursive, so
    // helpers that lock it again can be called while it is held.
    const std::lock_guard lock(m_exchange);
    OpenExtendedSpace();
    Check(m_channel.Write({}, kQuery));
    std::array<uint8_t, 2> answer{};
    Check(m_channel.Read({}, answer));
    // The byte counts the other way round: 0x78 gives position 1, and 0x7A gives -1, which the
    // caller has to clamp.
    return kBeyondFarthest - answer[1];
}

void Module::OpenExtendedSpace()
{
    // Takes no lock itself: the caller holds the exchange until its own access to the extended
    // space is done.
    Check(m_channel.Write(std::array<uint8_t, 2>{kExtension, 0x55}, std::array<uint8_t, 1>{0xAA}));
}

uint8_t Module::ReadExtended(uint16_t address)
{
    uint8_t value = 0;
    Read(kReadExtended, address, {&value, 1});
    return value;
}

uint8_t Module::ReadStartByte()
{
    const std::lock_guard lock(m_exchange);
    OpenExtendedSpace();
    return ReadExtended(kStartByte);
}

void Module::WriteStartByte(uint8_t value)
{
    const std::lock_guard lock(m_exchange);
    OpenExtendedSpace();
    const std::array<uint8_t, 4> target{kRegisters, kWriteExtended, High(kStartByte), Low(kStartByte)};
    Check(m_channel.Write(target, {&value, 1}));
}

std::string Module::ReadStamp()
{
    constexpr uint16_t kNumber = 0xB002, kYearAndMonth = 0xB302, kDay = 0xB402, kHour = 0xB602,
                       kMinute = 0xB702, kSecond = 0xB802;
    using namespace std::chrono;
    const std::lock_guard lock(m_exchange);
    OpenExtendedSpace();
    const uint8_t number = ReadExtended(kNumber), yearAndMonth = ReadExtended(kYearAndMonth);
    const auto decimal = [&](uint16_t address) { return FromPackedDecimal(ReadExtended(address)); };
    // Year and month share a byte: 0x58 is August 2015. The other parts are packed decimals.
    const int yearsSince2010 = yearAndMonth >> 4, dayOfMonth = decimal(kDay);
    const int hour = decimal(kHour), minute = decimal(kMinute), second = decimal(kSecond);

    const year_month_day date{year(2010 + yearsSince2010), month(yearAndMonth & 0xF),
                              day(static_cast<unsigned>(dayOfMonth))};
    // Has to come before the conversion to days, which needs a valid month. It also refuses days
    // such as 30 February.
    Require(yearsSince2010 <= 9 && date.ok(), kFailure);
    // Hour, minute and second aren't limited to their usual ranges but carry over: 23:75 becomes
    // 00:15 on the next day.
    const auto time = sys_days(date) + hours(hour) + minutes(minute) + seconds(second);
    const auto midnight = floor<days>(time);
    const year_month_day today(midnight);
    const hh_mm_ss clock(time - midnight);
    char text[32];
    std::snprintf(text, sizeof text, "%02X-%04d%02u%02u-%02d%02d%02d", number, int(today.year()),
                  unsigned(today.month()), unsigned(today.day()), int(clock.hours().count()),
                  int(clock.minutes().count()), int(clock.seconds().count()));
    return text;
}

}
