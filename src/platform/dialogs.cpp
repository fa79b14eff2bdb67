#include "platform/dialogs.h"

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <fcntl.h>
#include <spawn.h>
#include <strings.h>
#include <sys/wait.h>
#include <unistd.h>
#include <vector>

extern char** environ;

namespace platform {
namespace {

struct Result
{
    int exitCode = -1; // -1: the program didn't run
    std::string output;
};

bool HasDisplay()
{
    return std::getenv("DISPLAY") || std::getenv("WAYLAND_DISPLAY");
}

std::string ReadAll(int pipe)
{
    std::string text;
    char buffer[4096];
    for (;;) {
        const ssize_t size = read(pipe, buffer, sizeof buffer);
        if (size > 0)
            text.append(buffer, size);
        else if (size == 0 || errno != EINTR)
            return text;
    }
}

int WaitFor(pid_t process)
{
    int status = 0;
    while (waitpid(process, &status, 0) < 0) {
        if (errno != EINTR)
            return -1;
    }
    return WIFEXITED(status) ? WEXITSTATUS(status) : -1;
}

// Runs zenity, which shows dialogs on every Linux desktop. Arguments go as they are, never through a shell.
Result RunZenity(std::vector<std::string> arguments, uint32_t owner)
{
    int ends[2];
    if (!HasDisplay() || pipe2(ends, O_CLOEXEC) != 0)
        return {};
    arguments.insert(arguments.begin(), "zenity");
    std::vector<char*> argv;
    for (std::string& argument : arguments)
        argv.push_back(argument.data());
    argv.push_back(nullptr);

    std::string parent = "WINDOWID=" + std::to_string(owner); // the dialog stays in front of this window
    std::vector<char*> environment;
    for (char** variable = environ; *variable; ++variable) {
        if (owner == 0 || std::string_view(*variable).substr(0, 9) != "WINDOWID=")
            environment.push_back(*variable);
    }
    if (owner != 0)
        environment.push_back(parent.data());
    environment.push_back(nullptr);

    posix_spawn_file_actions_t files;
    posix_spawn_file_actions_init(&files);
    posix_spawn_file_actions_adddup2(&files, ends[1], STDOUT_FILENO);
    posix_spawn_file_actions_addopen(&files, STDERR_FILENO, "/dev/null", O_WRONLY, 0);
    pid_t process = 0;
    const int failed = posix_spawnp(&process, "zenity", &files, nullptr, argv.data(), environment.data());
    posix_spawn_file_actions_destroy(&files);
    close(ends[1]);

    Result result;
    if (!failed) {
        result.output = ReadAll(ends[0]);
        result.exitCode = WaitFor(process);
    }
    close(ends[0]);
    return result;
}

std::string EndingOf(const std::string& pattern)
{
    return pattern.substr(std::min(pattern.find_last_of('.'), pattern.size()));
}

bool Fits(const Filter& filter, const std::filesystem::path& path)
{
    std::string rest = filter.pattern;
    while (!rest.empty()) {
        const size_t end = std::min(rest.find(';'), rest.size());
        if (strcasecmp(EndingOf(rest.substr(0, end)).c_str(), path.extension().c_str()) == 0)
            return true;
        rest.erase(0, end + 1);
    }
    return false;
}

bool Exists(const std::filesystem::path& file)
{
    std::error_code none;
    return std::filesystem::exists(file, none);
}

// The dialog has asked only for the name as the user typed it.
bool MayReplace(const std::filesystem::path& file, uint32_t owner)
{
    if (!Exists(file))
        return true;
    const std::string question = file.filename().string() + " already exists. Do you want to replace it?";
    return RunZenity({"--question", "--text=" + question, "--no-markup"}, owner).exitCode == 0;
}

std::string FilterArgument(const Filter& filter)
{
    std::string patterns = filter.pattern;
    std::replace(patterns.begin(), patterns.end(), ';', ' ');
    return "--file-filter=" + filter.caption + " | " + patterns;
}

}

Answer ShowMessage(const std::string& caption, const std::string& text, Buttons buttons)
{
    std::vector<std::string> arguments{"--title=" + caption, "--text=" + text, "--no-markup"};
    if (buttons == Buttons::Ok)
        arguments.insert(arguments.end(), {"--error"});
    else
        arguments.insert(arguments.end(), {"--question", "--icon-name=dialog-error", "--ok-label=OK",
                                           "--cancel-label=Cancel"});
    switch (RunZenity(std::move(arguments), 0).exitCode) {
    case 0:
        return Answer::Ok;
    case 1:
        return Answer::Cancel;
    default:
        return Answer::Failed;
    }
}

std::optional<Choice> AskFile(Purpose purpose, std::span<const Filter> filters, int filter,
                              const std::string& extension, uint32_t owner)
{
    std::vector<std::string> arguments{"--file-selection"};
    if (purpose == Purpose::Save)
        arguments.insert(arguments.end(), {"--save", "--confirm-overwrite"});
    for (const Filter& offered : filters)
        arguments.push_back(FilterArgument(offered));

    Result result = RunZenity(std::move(arguments), owner);
    if (result.exitCode != 0 || result.output.empty())
        return std::nullopt;
    if (result.output.back() == '\n')
        result.output.pop_back();
    Choice choice{result.output, filter};
    const bool isThere = purpose == Purpose::Open && Exists(choice.path);
    if (choice.path.extension().empty() && !extension.empty() && !isThere) {
        choice.path += "." + extension;
        if (purpose == Purpose::Save && !MayReplace(choice.path, owner))
            return AskFile(purpose, filters, filter, extension, owner);
    }
    const auto fitting = std::find_if(filters.begin(), filters.end(),
                                      [&](const Filter& offered) { return Fits(offered, choice.path); });
    if (fitting != filters.end())
        choice.filter = static_cast<int>(fitting - filters.begin());
    return choice;
}

}
