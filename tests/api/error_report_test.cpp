// The message box for failed calls, with a program of the test's own that answers it.
#include "tests/environment.h"
#include "tests/settings_folder.h"

#include <vyra/vyra.h>

#include <gtest/gtest.h>

namespace {

// Checks the box shown for failed calls by putting a script named zenity into a folder that comes
// first in PATH. The script appends its arguments to the file "asked", each followed by a bar, and
// its exit code plays the user's answer. FailOnce turns reporting on, makes a call fail and
// returns whether reporting is still on. The folder has to be declared before path, which is built
// from it.
class ErrorReport : public testing::Test
{
protected:
    void AnswerWith(int exitCode)
    {
        folder.Write("zenity", "#!/bin/sh\nprintf '%s|' \"$@\" >> " + (folder.Path() / "asked").string() +
                                   "\nexit " + std::to_string(exitCode) + "\n");
        std::filesystem::permissions(folder.Path() / "zenity", std::filesystem::perms::owner_all);
    }

    // A call that fails; whether errors are still reported afterwards.
    static int32_t FailOnce()
    {
        int32_t finished = 0;
        vy_SetErrorReport(0, 1);
        EXPECT_EQ(vy_IsVideoFinish(0, &finished), VY_ERROR_HANDLE);
        return vy_SetErrorReport(0, VY_GET_ERROR_REPORT);
    }

    // The switch belongs to no camera and would stay on for later tests.
    void TearDown() override { vy_SetErrorReport(0, 0); }

    const SettingsFolder folder;
    const Environment path{"PATH", folder.Path().string() + ":" + std::getenv("PATH")};
    const Environment display{"DISPLAY", ":99"};
};

TEST_F(ErrorReport, IsSwitchedByItsModes)
{
    EXPECT_EQ(vy_SetErrorReport(0, VY_GET_ERROR_REPORT), 0);
    EXPECT_EQ(vy_SetErrorReport(0, 1), 0);
    EXPECT_EQ(vy_SetErrorReport(0, VY_GET_ERROR_REPORT), 1);
    EXPECT_EQ(vy_SetErrorReport(0, 2), 0);
    EXPECT_EQ(vy_SetErrorReport(0, VY_GET_ERROR_REPORT), 0);
}

TEST_F(ErrorReport, TellsFunctionCodeAndText)
{
    AnswerWith(0);
    EXPECT_EQ(FailOnce(), 1);
    const std::string asked = folder.Read("asked");
    EXPECT_NE(asked.find("--title=Vyra API function call failed|"), std::string::npos) << asked;
    EXPECT_NE(asked.find("--text=Function vy_IsVideoFinish returned with error 1 = The camera handle is not "
                         "valid\n|"),
              std::string::npos)
        << asked;
}

TEST_F(ErrorReport, EndsWithAnyAnswerButOk)
{
    AnswerWith(1);
    EXPECT_EQ(FailOnce(), 0);
    AnswerWith(255);
    EXPECT_EQ(FailOnce(), 0);
    unsetenv("DISPLAY");
    // Without DISPLAY a box can still appear under Wayland, so the expected result depends on
    // where the test runs.
    const bool hadWayland = std::getenv("WAYLAND_DISPLAY");
    AnswerWith(0);
    EXPECT_EQ(FailOnce(), hadWayland);
}

}
