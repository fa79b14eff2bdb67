/*
 * Checks log files, the turning of exceptions into error codes, and the logger that filters by
 * level and component. Files are written to a SettingsFolder and read back, while the logger's
 * output is captured from stderr. Logger tests write log.json first and load it, since a logger
 * without configuration passes nothing. The error test exchanges a process-wide handler and has to
 * put the former one back at its end.
 */
#include "base/errors.h"
#include "process/log_file.h"
#include "process/logger.h"

#include "tests/settings_folder.h"

#include <gtest/gtest.h>

#include <regex>

namespace {

TEST(LogFile, WritesWholeEntriesAndCutsLongOnes)
{
    const SettingsFolder folder;
    CLogFile log((folder.Path() / "api.log").string());
    log.Printf("%s", "closed");
    // Printing to a log that isn't open must not even create the file.
    EXPECT_FALSE(std::filesystem::exists(folder.Path() / "api.log"));
    log.Open(true);
    log.Printf("abc\n");
    log.Printf("%s", std::string(2000, 'x').c_str());
    // Printf adds a newline of its own, so "abc\n" leaves an empty line. The 2000 characters are
    // cut to 1022 plus the newline. The log is still open while the file is read.
    EXPECT_EQ(folder.Read("api.log"), "abc\n\n" + std::string(1022, 'x') + "\n") << "on disk at once";
    // Opening with true starts the file afresh: only the time stamp is found afterwards.
    log.Open(true);
    log.WriteTimeStamp();
    log.Close();
    EXPECT_TRUE(
        std::regex_match(folder.Read("api.log"), std::regex(R"(\d\d/\d\d/20\d\d, \d\d:\d\d:\d\d\n)")));
}

TEST(LogFile, WritesCanBeChained)
{
    const SettingsFolder folder;
    CLogFile log((folder.Path() / "api.log").string());
    log.Write("closed").Write("still");
    log.OpenFile();
    // Write takes its text literally, so the percent sign needs no escape.
    log.Write("100%").Write(" of it");
    // Unlike Open(true), opening again here keeps what was written.
    log.OpenFile();
    log.Close();
    EXPECT_EQ(folder.Read("api.log"), "100% of it");
}

// Global because the handler is a lambda without captures and has no other way to pass the line
// on.
std::string told;

TEST(Errors, TellWhereTheyComeFromAndWhatNobodyExpected)
{
    const auto before = onUnexpectedException.exchange([](const char* line) { told = line; });
    const struct
    {
        void (*work)();
        int32_t code;
        // Empty where nothing is to be reported. Only std::out_of_range counts as unexpected,
        // although std::runtime_error gives the same code.
        std::string line;
    } rows[] = {
        {[] { Check(kTimeout); }, kTimeout, ""},
        {[] { throw std::bad_alloc(); }, kOutOfMemory, ""},
        {[] { throw std::runtime_error("refused"); }, kException, ""}, // as the SDK does
        {[] { throw std::out_of_range("slip"); }, kException, "std::out_of_range (slip)"},
    };
    const auto toldBy = [](auto caller) {
        told.clear();
        caller();
        EXPECT_TRUE(told.empty() || told.find("logs_test.cpp:") != told.npos) << told;
        // Cuts off the place, which varies. Without " caught at " the whole text is returned, so
        // an empty one stays empty.
        return told.substr(0, told.find(" caught at "));
    };
    for (const auto& row : rows) {
        EXPECT_EQ(toldBy([&] { EXPECT_EQ(Guarded(row.work), row.code); }), row.line);
        EXPECT_EQ(toldBy([&] { EXPECT_FALSE(Attempt(row.work)); }), row.line);
    }
    // Repeats the last row from a single place in the code: the first call there is reported, the
    // second stays silent.
    const auto slipAgain = [&] { Guarded(std::rbegin(rows)->work); };
    EXPECT_NE(toldBy(slipAgain), "");
    EXPECT_EQ(toldBy(slipAgain), "") << "with each image there would be one";
    onUnexpectedException = before;

    // Counts to the line with Require, so nothing may be inserted between the two.
    const uint_least32_t line = __LINE__ + 2;
    try {
        Require(false);
        ADD_FAILURE();
    } catch (const VYIErrorException& error) {
        EXPECT_EQ(error.where.line(), line);
        EXPECT_TRUE(std::string(error.where.file_name()).ends_with("logs_test.cpp"));
    }
}

TEST(Logger, FiltersByLevelAndComponent)
{
    const SettingsFolder folder;
    const std::string identity = std::to_string(LOGGER::kConfigIdentity);
    // The comment and the trailing comma inside the JSON are deliberate: both have to be accepted.
    folder.Write("log.json", "{ // comments are fine\n \"MagicCookie\": " + identity + R"(,
        "LogLevelsEnabled": {"Error": true, "Info": true, "Flow": false},
        "LogSettings": ["Dev", ["Quiet", {"Info": false}], ["Sensor:Timing", {"Info": true}],]})");
    LOGGER logger;
    EXPECT_FALSE(logger.IsEnabled("MyDevice", LogLevel::Error)) << "no configuration";
    logger.LoadConfig(folder.Path() / "log.json");

    // "Dev" also matches inside "MyDevice". An entry with levels of its own passes just those, so
    // "Sensor:Timing" lets Info through but not Error.
    const struct
    {
        const char* component;
        LogLevel level;
        bool passes;
    } rows[] = {
        {"MyDevice", LogLevel::Error, true},
        {"MyDevice", LogLevel::Warning, false},
        {"MyDevice", LogLevel::Flow, false},
        {"Other", LogLevel::Error, false},
        {"Quiet", LogLevel::Info, false},
        {"Sensor:Timing", LogLevel::Info, true},
        {"Sensor:Timing", LogLevel::Error, false},
        {"Sensor:Gain", LogLevel::Info, false},
        {"", LogLevel::Error, false},
    };
    for (const auto& row : rows)
        EXPECT_EQ(logger.IsEnabled(row.component, row.level), row.passes) << row.component;

    testing::internal::CaptureStderr();
    logger.Emit("x", "DevCam", LogLevel::Error);
    logger.Emit("x", "DevCam", LogLevel::Debug);
    EXPECT_EQ(testing::internal::GetCapturedStderr(), "DevCam: ERROR! x\n");
}

TEST(Logger, PutsMessagesTogether)
{
    const SettingsFolder folder;
    folder.Write("log.json", "{\"MagicCookie\": " + std::to_string(LOGGER::kConfigIdentity) +
                                 R"(, "LogLevelsEnabled": {"Error": true, "Warning": true, "Info": true},
                                      "LogSettings": ["Vyra", "Dev"]})");
    LOGGER logger;
    logger.LoadConfig(folder.Path() / "log.json");
    testing::internal::CaptureStderr();
    // The parts are joined into one line when the statement ends. Without a component the name is
    // Vyra, and a message with no text still prints its component.
    logger.Error("Dev") << "line " << 7;
    logger.Warning() << 0.5;
    logger.Info("Dev");
    logger.Debug("Dev") << "switched off";
    logger.Flow("Dev") << "switched off";
    EXPECT_EQ(testing::internal::GetCapturedStderr(), "Dev: ERROR! line 7\nVyra: WARNING! 0.5\nDev\n");
}

TEST(Logger, KeepsWhatStoodBeforeAMistake)
{
    const SettingsFolder folder;
    // The 5 in LogSettings is the mistake; the levels stand before it in the file.
    const auto load = [&](LOGGER& logger, int64_t identity) {
        folder.Write("log.json", "{\"MagicCookie\": " + std::to_string(identity) +
                                     ", \"LogLevelsEnabled\": {\"Error\": true}, \"LogSettings\": [5]}");
        testing::internal::CaptureStderr();
        logger.LoadConfig(folder.Path() / "log.json");
        return testing::internal::GetCapturedStderr();
    };
    LOGGER stranger;
    // A file with another identity is ignored without a message, and none of its levels apply.
    EXPECT_EQ(load(stranger, LOGGER::kConfigIdentity + 1), "");
    EXPECT_FALSE(stranger.IsLevelEnabled(LogLevel::Error));
    LOGGER logger;
    // rfind from position 0 tests that the output begins with this text. The levels read before
    // the mistake stay in force.
    EXPECT_EQ(load(logger, LOGGER::kConfigIdentity).rfind("LOGGER::LoadConfig: ERROR! ", 0), 0u);
    EXPECT_TRUE(logger.IsLevelEnabled(LogLevel::Error));
}

}
