// Runs text files of commands on a camera's AD9895, to try out the timing of a sensor: for calling from a
// debugger. The library itself runs none. A command and each of its arguments stand alone on a line:
//
//   REG6 name value, REG12 name value       a cell or a pair, by the name of its (first) cell
//   SYNC mode, LED value, SLEEP ms, STOP    STOP shows what has run and waits for the user
//   VD_LEN, HD_LEN, SUB_END, SG_START, VD_OFFSET value
//   HD_OFFSET ENABLE | DISABLE | LEFT value | RIGHT value
//   LOG ENABLE | DISABLE | OPEN file | CLOSE    the log tells each step as the call that it stands for
//
// A line with "/*" opens a comment, which the next line with "*/" closes.
#pragma once

#include <cstdint>
#include <filesystem>
#include <fstream>
#include <functional>
#include <string>

namespace legacy_ccd {

class CAD9895;

// The log and its switch stay from one script to the next. The caller holds the camera's lock.
class TimingScript
{
public:
    using Show = std::function<void(const std::string& caption, const std::string& text)>;

    explicit TimingScript(CAD9895& frontEnd, Show show = ShowMessageBox);

    // False: the file can't be read. Errors of commands don't end the run; they are shown at its end. But a
    // value that is no number does, with std::invalid_argument or std::out_of_range.
    bool RunTimingScript(const std::filesystem::path& file);

    bool OpenLog(const std::filesystem::path& file);
    void WriteLog(const std::string& text);
    void CloseLog();

private:
    class Run;

    static void ShowMessageBox(const std::string& caption, const std::string& text);

    CAD9895& m_frontEnd;
    Show m_show;
    bool m_logging = false;
    std::ofstream m_log;
};

}
