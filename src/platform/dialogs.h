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
    Failed
};
enum class Purpose
{
    Open,
    Save
};
struct Filter
{
    std::string caption, pattern;
};
struct Choice
{
    std::filesystem::path path;
    int filter;
};
Answer ShowMessage(const std::string& caption, const std::string& text, Buttons buttons);
std::optional<Choice> AskFile(Purpose purpose, std::span<const Filter> filters, int filter,
                              const std::string& extension, uint32_t owner);
}
