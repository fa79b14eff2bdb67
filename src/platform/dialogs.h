// Message boxes and file dialogs.
#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <span>
#include <string>

namespace platform {

enum class Buttons
{
    Ok,
    OkCancel
};

enum class Answer
{
    Ok,
    Cancel,
    Failed // no display, or no program that shows dialogs
};

// Waits until the user has answered.
Answer ShowMessage(const std::string& caption, const std::string& text, Buttons buttons);

enum class Purpose
{
    Open,
    Save
};

struct Filter
{
    std::string caption; // "Bitmap"
    std::string pattern; // "*.bmp", several separated by ';'
};

struct Choice
{
    std::filesystem::path path;
    int filter; // the one whose ending the name has, else the one that was preset
};

// Empty when the user cancelled or no dialog can be shown. A name without an ending gets the given one
// ("bmp").
std::optional<Choice> AskFile(Purpose purpose, std::span<const Filter> filters, int filter,
                              const std::string& extension, uint32_t owner);

}
