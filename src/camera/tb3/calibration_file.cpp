// The calibration as an INI file: the section "header", and one for each clock.
//
//     [clk_21]
//     calibrated = 1
//     reg = 83918902, 56      the identifier of a field and its value; once for each field
#include "camera/tb3/calibration.h"

#include "base/file_bytes.h"
#include "oslib/ini.h"

#include <charconv>
#include <sstream>

namespace calibration {

namespace {

// Counts the characters of the whole path, not of its last part alone, and holds for loading and
// saving alike.
constexpr size_t kShortestName = 5;
constexpr size_t kLargestFile = 1 << 20;
constexpr uint32_t kLowestClock = 10;
constexpr const char* kHeader = "header";

// With repeating keys the base keeps every "reg" line of a section; without them one line would
// replace the other and a clock would end up with a single field.
struct TextFile : CSimpleIniA
{
    TextFile() : CSimpleIniA(false, /*keys repeat*/ true) {}

    uint32_t Number(const std::string& section, const char* key, uint32_t standard) const
    {
        return oslib::IniGetTypedValue(*this, section.c_str(), key, standard);
    }
    void SetNumber(const std::string& section, const char* key, uint32_t value)
    {
        Check(oslib::IniErrorToCode(oslib::IniSetTypedValue(*this, section.c_str(), key, value)));
    }
};

std::string SectionOf(uint32_t clock)
{
    return "clk_" + std::to_string(clock);
}

// At commas, without blanks and without empty pieces.
std::vector<std::string> SplitString(const char* text)
{
    // Pieces keep their order, so the caller can tell identifier from value by position:
    // "83918902, 56" gives "83918902" and "56".
    std::vector<std::string> pieces;
    std::istringstream stream(text);
    for (std::string piece; std::getline(stream, piece, ',');) {
        // A piece of blanks alone finds nothing and is erased whole; the search from the end then
        // gives npos, and npos + 1 wraps to 0, which is valid on the empty string.
        piece.erase(0, piece.find_first_not_of(" \t"));
        piece.erase(piece.find_last_not_of(" \t") + 1);
        if (!piece.empty())
            pieces.push_back(piece);
    }
    return pieces;
}

uint32_t Decimal(const std::string& text)
{
    uint32_t number = 0;
    const char* end = text.data() + text.size();
    const auto [stop, error] = std::from_chars(text.data(), end, number);
    // The digits must reach the end of the text: "12x", "-1", an empty text and anything above
    // 4294967295 fail instead of giving part of a number.
    Require(error == std::errc() && stop == end);
    return number;
}

void ReadClock(const TextFile& text, uint32_t clock, CCalibration& calibration)
{
    const std::string section = SectionOf(clock);
    Require(text.GetSectionSize(section.c_str()) > 0); // the file was cut
    // Only the lowest bit counts, so 3 reads as calibrated and 2 as not. A missing key reads as
    // not calibrated.
    Check(calibration.SetClockCalibrated(clock, text.Number(section, "calibrated", 0) & 1));

    TextFile::TNamesDepend lines;
    text.GetAllValues(section.c_str(), "reg", lines);
    // GetAllValues promises no order, so the lines are put back into that of the file before they
    // are added.
    lines.sort(TextFile::Entry::LoadOrder());
    for (const auto& line : lines) {
        const std::vector<std::string> pieces = SplitString(line.pItem);
        // A line with fewer than two pieces is skipped and pieces after the second are ignored,
        // but a piece among the first two that is no number ends the whole load.
        if (pieces.size() < 2)
            continue;
        CCalibData data{Decimal(pieces[0])};
        Check(data.SetValue(clock, Decimal(pieces[1])));
        calibration.AddCalibData(data);
    }
}

void WriteClock(TextFile& text, uint32_t clock, const CCalibration& calibration)
{
    const std::string section = SectionOf(clock);
    // Written even for a clock without any field, so that its section is never empty; ReadClock
    // takes an empty section for a cut file.
    text.SetNumber(section, "calibrated", calibration.Calibrated[clock]);
    for (const CCalibData& data : calibration.Data) {
        uint32_t value = 0;
        // A field that has no value at this clock gets no line here.
        if (data.GetValue(clock, &value) != kSuccess)
            continue;
        const std::string line = std::to_string(data.RegisterId) + ", " + std::to_string(value);
        Check(oslib::IniErrorToCode(text.SetValue(section.c_str(), "reg", line.c_str())));
    }
}

}

int CCalibration::LoadIni(const std::filesystem::path& file)
{
    return Guarded([&] {
        Require(file.native().size() >= kShortestName);
        const auto bytes = ReadFileBytes(file, kLargestFile);
        Require(bytes.has_value(), kCannotOpenFile);
        // Everything is read into a separate object that replaces this one in the last step, so a
        // failure halfway leaves the present calibration as it was.
        TextFile text;
        Check(oslib::IniErrorToCode(text.LoadData(std::string(bytes->begin(), bytes->end()))));

        CCalibration loaded(text.Number(kHeader, "pclk_min", 0), text.Number(kHeader, "pclk_max", 0));
        // A missing key gives 0 and fails here. The lower bound is checked first because the check
        // of the upper one builds on it.
        CheckRange(loaded.ClockMin, kLowestClock, kHighestClock, 1);
        CheckRange(loaded.ClockMax, loaded.ClockMin, kHighestClock, 1);
        // The cast keeps the low eight bits: 257 becomes 1.
        loaded.Version = static_cast<uint8_t>(text.Number(kHeader, "version", 0));
        loaded.LocalTime = text.Number(kHeader, "local_time", 0);
        // The file doesn't hold this member, so it is carried over; the move below would lose it.
        loaded.AllCalibrated = AllCalibrated;
        for (uint32_t clock = loaded.ClockMin; clock <= loaded.ClockMax; ++clock)
            ReadClock(text, clock, loaded);
        *this = std::move(loaded);
    });
}

int CCalibration::SaveIni(const std::filesystem::path& file) const
{
    return Guarded([&] {
        // WriteClock indexes Calibrated by clock, so the upper bound is checked before the loop
        // starts.
        Require(file.native().size() >= kShortestName && ClockMax <= kHighestClock);
        TextFile text;
        text.SetNumber(kHeader, "version", Version);
        text.SetNumber(kHeader, "pclk_min", ClockMin);
        text.SetNumber(kHeader, "pclk_max", ClockMax);
        text.SetNumber(kHeader, "local_time", static_cast<uint32_t>(LocalTime));
        for (uint32_t clock = ClockMin; clock <= ClockMax; ++clock)
            WriteClock(text, clock, *this);

        // The text is completed in memory first, so an error while it is composed leaves an
        // existing file untouched.
        std::string whole;
        Check(oslib::IniErrorToCode(text.Save(whole)));
        Require(WriteFileBytes(file, std::vector<uint8_t>(whole.begin(), whole.end())) == 0, kCannotOpenFile);
    });
}

}
