/*
 * Carries out a script of commands line by line on an AD9895. RunTimingScript reads the whole file
 * and hands it to a Run, whose ToTheEnd takes a line as a command and lets its handler take the
 * arguments from the lines after it. Handlers read their arguments before they act, so a command
 * that the end of the file cuts short changes nothing on the chip. What ran and what failed are
 * collected as two texts for the user and the log. The log and its switch belong to TimingScript
 * and outlive the Run.
 */
#include "camera/legacy_ccd/timing_script.h"

#include "base/file_bytes.h"
#include "camera/legacy_ccd/ad9895.h"
#include "platform/dialogs.h"
#include "platform/system.h"

#include <algorithm>
#include <cstdlib>
#include <stdexcept>
#include <thread>
#include <utility>

namespace legacy_ccd {
namespace {

constexpr size_t kLargestScript = 16 << 20; // bytes

// Thrown by NextLine out of whatever handler is reading and caught in ToTheEnd. It has no base
// class, so it can't be mistaken for the exceptions of Number, which leave the run.
struct FileIsCut
{
};

struct ValueCommand
{
    std::string_view keyword;
    const char* call; // in the log
    uint16_t TimingValues::*value;
};

constexpr ValueCommand kValueCommands[]{
    {"VD_LEN", "SetVdLen", &TimingValues::vdLength},       {"HD_LEN", "SetHdLen", &TimingValues::hdLength},
    {"SUB_END", "SetSubEnd", &TimingValues::subEnd},       {"SG_START", "SetSgStart", &TimingValues::sgStart},
    {"VD_OFFSET", "SetVdOffset", &TimingValues::vdOffset},
};

// Passes over blanks before the number and text after it, as std::stoi does: "12 lines" gives 12,
// and "0x10" gives 0. What is too big for strtoll comes back as the largest or smallest long long,
// which the range check refuses too.
int32_t Number(const std::string& text)
{
    char* end = nullptr;
    const long long number = std::strtoll(text.c_str(), &end, 10);
    if (end == text.c_str())
        throw std::invalid_argument("invalid stoi argument");
    if (!std::in_range<int32_t>(number))
        throw std::out_of_range("stoi argument out of range");
    return static_cast<int32_t>(number);
}

}

class TimingScript::Run
{
public:
    Run(TimingScript& script, std::string name, std::string_view text)
        : m_script(script), m_frontEnd(script.m_frontEnd), m_name(std::move(name)), m_rest(text)
    {
    }

    void ToTheEnd()
    {
        std::string line;
        try {
            while (!m_rest.empty()) {
                // Kept for the message, since handlers take the arguments: a file that ends before
                // the value of REG6 is reported with the line "REG6".
                line = m_rest.substr(0, m_rest.find('\n'));
                if (const std::string command = NextLine(); !IsComment(command))
                    Execute(command);
            }
        } catch (const FileIsCut&) {
            if (!m_inComment)
                m_errors += "The file ends within: " + line + "\n";
        }
        LogErrors();
        if (!m_errors.empty())
            m_script.m_show(m_name, ErrorText());
    }

private:
    // A line counts only with its end: a number that is cut short would be another.
    std::string NextLine()
    {
        const size_t end = m_rest.find('\n');
        if (end == std::string_view::npos)
            throw FileIsCut();
        std::string line(m_rest.substr(0, end));
        m_rest.remove_prefix(end + 1);
        if (line.ends_with('\r'))
            line.pop_back();
        return line;
    }

    // Sees command lines only; arguments come straight from NextLine. The lines that open and
    // close a comment belong to it whole, even with a command beside the mark.
    bool IsComment(const std::string& line)
    {
        if (m_inComment) {
            m_inComment = line.find("*/") == std::string::npos;
            return true;
        }
        const bool opens = line.find("/*") != std::string::npos;
        m_inComment = opens && line != "/**/";
        return opens;
    }

    // An unknown command is noted without taking arguments, so the lines after it are tried as
    // commands themselves.
    void Execute(const std::string& command)
    {
        const auto* value = std::ranges::find(kValueCommands, command, &ValueCommand::keyword);
        if (command == "REG6" || command == "REG12")
            WriteRegister(command);
        else if (command == "SYNC")
            SendByte(command, "SetSync", &CAD9895::SetSync);
        else if (command == "LED")
            SendByte(command, "SetLED", &CAD9895::SetLED);
        else if (command == "SLEEP")
            Sleep();
        else if (command == "STOP")
            m_script.m_show("STOP", m_echo + "\n" + ErrorText() + "Press OK to continue ..");
        else if (command == "HD_OFFSET")
            SetHdOffset();
        else if (command == "LOG")
            ControlLog();
        else if (value != std::end(kValueCommands)) {
            m_echo += command + " ";
            SetValue(value->call, value->value);
        } else
            m_errors += command + "\n";
    }

    void WriteRegister(const std::string& command)
    {
        const bool pair = command == "REG12";
        // Both arguments are taken before the name is looked up, so that after an unknown name the
        // run goes on at the next command.
        const std::string name = NextLine();
        const std::string value = NextLine();
        const std::string whole = command + " " + name + " " + value + "\n";
        const std::optional<uint16_t> address = FindRegister(name);
        if (!address) {
            m_errors += (pair ? "Unknown: " : "Unknown:  ") + whole;
            return;
        }
        // Keeps the low byte for a cell and the low 16 bits for a pair: 300 becomes 44 for REG6
        // and stays 300 for REG12. The log shows this number, the echo the script's text.
        const auto number = static_cast<uint16_t>(Number(value) & (pair ? 0xFFFF : 0xFF));
        if (pair)
            m_frontEnd.Set12(*address, number);
        else
            m_frontEnd.Set6(*address, number);
        if (!m_frontEnd.Write(*address)) {
            m_errors += "Couldn't write " + whole;
            return;
        }
        m_echo += whole;
        m_script.WriteLog((pair ? "Set12 (" : "Set6  (") + name + ", " + std::to_string(number) + ");");
        m_script.WriteLog("Write (" + name + ");");
    }

    void SendByte(const std::string& command, const std::string& call, bool (CAD9895::*send)(uint8_t))
    {
        const std::string value = NextLine();
        if (!(m_frontEnd.*send)(static_cast<uint8_t>(Number(value)))) {
            m_errors += "Couldn't " + call + " (" + value + ")\n";
            return;
        }
        m_echo += command + " " + value + "\n";
        m_script.WriteLog(call + " (" + value + ");");
    }

    void Sleep()
    {
        const std::string value = NextLine();
        const int32_t ms = Number(value);
        if (ms < 0) {
            m_errors += "Couldn't sleep (" + value + ")\n";
            return;
        }
        m_echo += "SLEEP " + value + "\n";
        // Sleeps ten more than asked for, while the log keeps the script's number. Zero only lets
        // other threads run.
        if (ms > 0)
            platform::SleepMs(static_cast<uint32_t>(ms) + 10);
        else
            std::this_thread::yield();
        m_script.WriteLog("VYI_SLEEP (" + value + ");");
    }

    void SetValue(const std::string& call, uint16_t TimingValues::*member)
    {
        const std::string value = NextLine();
        const auto number = static_cast<uint16_t>(Number(value));
        // vdLength is set through its own method, the other members directly. All are cut to 16
        // bits, so 65536 gives 0.
        if (member == &TimingValues::vdLength)
            m_frontEnd.timing.SetVdLen(number);
        else
            m_frontEnd.timing.*member = number;
        m_script.WriteLog(call + " (" + value + ");\n");
    }

    void SetHdOffset()
    {
        const std::string parameter = NextLine();
        if (parameter == "ENABLE" || parameter == "DISABLE") {
            const bool on = parameter == "ENABLE";
            m_script.WriteLog(on ? "EnableHdOffset (TRUE);\n" : "EnableHdOffset (FALSE);\n");
            m_frontEnd.timing.hdOffsetting = on;
        } else if (parameter == "LEFT")
            SetValue("SetHdOffsetLeft", &TimingValues::hdOffsetLeft);
        else if (parameter == "RIGHT")
            SetValue("SetHdOffsetRight", &TimingValues::hdOffsetRight);
        else {
            m_errors += "Unknown HD_OFFSET parameter: " + parameter + "\n";
            return;
        }
        m_echo += "HD_OFFSET " + parameter;
    }

    void ControlLog()
    {
        const std::string parameter = NextLine();
        if (parameter == "OPEN")
            return OpenLog();
        if (parameter == "CLOSE") {
            // Has to come before the log is closed. The errors stay collected, so they are shown
            // again at the end of the run.
            LogErrors();
            m_script.CloseLog();
        } else if (parameter == "ENABLE" || parameter == "DISABLE")
            m_script.m_logging = parameter == "ENABLE";
        else {
            m_errors += "Unknown LOG parameter: " + parameter + "\n";
            return;
        }
        m_echo += "LOG " + parameter + "\n";
    }

    void OpenLog()
    {
        const std::string file = NextLine();
        if (!m_script.OpenLog(file)) {
            m_errors += "Couldn't open log file (" + file + ")\n";
            return;
        }
        m_echo += "LOG OPEN " + file + "\n";
        // Reaches the file only if LOG ENABLE came before: opening doesn't switch the log on.
        m_script.WriteLog("/*" + m_name + "*/\n");
    }

    std::string ErrorText() const { return m_errors.empty() ? "" : "Errors:\n\n" + m_errors; }

    void LogErrors()
    {
        m_script.WriteLog(m_errors.empty() ? "/* NO ERRORS */" : "/* ERRORS:\n" + ErrorText() + "\n*/");
    }

    TimingScript& m_script;
    CAD9895& m_frontEnd;
    const std::string m_name;
    // Views the bytes that RunTimingScript holds, which have to outlive the run.
    std::string_view m_rest;
    bool m_inComment = false;
    std::string m_echo;   // the commands that have run
    std::string m_errors; // a line for each
};

TimingScript::TimingScript(CAD9895& frontEnd, Show show) : m_frontEnd(frontEnd), m_show(std::move(show)) {}

bool TimingScript::RunTimingScript(const std::filesystem::path& file)
{
    const auto bytes = ReadFileBytes(file, kLargestScript);
    if (bytes)
        Run(*this, file.string(), {reinterpret_cast<const char*>(bytes->data()), bytes->size()}).ToTheEnd();
    m_frontEnd.UpdateClampPolarities();
    return bytes.has_value();
}

bool TimingScript::OpenLog(const std::filesystem::path& file)
{
    // The assignment closes a log that is still open, and the new file starts empty. If it can't
    // be opened, the former log is closed all the same.
    m_log = std::ofstream(file);
    return m_log.is_open();
}

void TimingScript::WriteLog(const std::string& text)
{
    // Without the switch or an open file the text is dropped silently. Each text is flushed, so a
    // run that is broken off leaves its steps in the file.
    if (m_logging && m_log.is_open())
        m_log << text << std::endl;
}

void TimingScript::CloseLog()
{
    m_log.close();
}

void TimingScript::ShowMessageBox(const std::string& caption, const std::string& text)
{
    // Where no box can be shown, the text goes to the debug output and the run doesn't wait.
    if (platform::ShowMessage(caption, text, platform::Buttons::Ok) == platform::Answer::Failed)
        platform::DebugOutput(caption + ": " + text + "\n");
}

}
