/*
 * Tests settings kept in text files, through RegistryKey and LibrarySetting: files written by
 * hand, several threads, a full disk, a killed process and two users. SettingsFolder provides a
 * folder for the files; some tests steer the place by environment variables instead. Two functions
 * of the C library are replaced at the end. They pass calls on until a test sets homeInDatabase or
 * refusesLinks, which must be reset afterwards, because later tests may run in the same process.
 */
#include "platform/registry.h"

#include "tests/full_disk.h"
#include "tests/process_counts.h"
#include "tests/settings_folder.h"

#include <gtest/gtest.h>

#include <cerrno>
#include <dlfcn.h>
#include <fcntl.h>
#include <pwd.h>
#include <sys/prctl.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>
#include <vector>

using namespace platform;

namespace {

TEST(Registry, ReadsWhatSomebodyWroteByHand)
{
    const SettingsFolder folder;
    folder.Write("machine.ini", "; my camera\n"
                                "[Software\\Orx\\vyra\\Parameters]\n"
                                "LogAPI = 1\nTimingLevel = 0x10\nBad = seven\nLong = " +
                                    std::string(256, 'x') + "\nJustRight = " + std::string(255, 'x') + "\n");
    EXPECT_EQ(LibrarySetting(Root::Machine, "LogAPI"), 1u);
    EXPECT_EQ(LibrarySetting(Root::Machine, "TimingLevel"), 16u);
    EXPECT_EQ(LibrarySetting(Root::Machine, "Bad"), std::nullopt);
    EXPECT_EQ(LibrarySetting(Root::User, "LogAPI"), std::nullopt);

    const RegistryKey key(Root::Machine, kLibraryKey);
    uint32_t number = 7;
    // 12 stands for a missing or unusable value and 11 for a missing section; the number is
    // cleared, not left at 7.
    EXPECT_EQ(key.ReadDword("Parameters", "Missing", &number), 12);
    EXPECT_EQ(number, 0u);
    EXPECT_EQ(key.ReadDword("Nowhere", "LogAPI", &number), 11);
    std::string text;
    EXPECT_EQ(key.ReadString("Parameters", "JustRight", &text), 0);
    EXPECT_EQ(text.size(), 255u);
    EXPECT_EQ(key.ReadString("Parameters", "Long", &text), 12);
}

TEST(Registry, WritersDontLoseEachOthersValuesOrComments)
{
    const SettingsFolder folder;
    folder.Write("user.ini", "; written by hand\n[Software\\Orx\\vyra\\Parameters]\nMine = 3\n");
    std::vector<std::thread> writers;
    for (uint32_t writer = 0; writer < 4; ++writer) {
        // Each thread opens a key of its own, so a save must start from what the file holds at
        // that moment. Writing back an older copy would drop the values of the others.
        writers.emplace_back([writer] {
            RegistryKey key(Root::User, kLibraryKey);
            for (uint32_t i = 0; i < 20; ++i)
                key.WriteDword("Parameters", "Value" + std::to_string(writer * 20 + i), i);
        });
    }
    for (std::thread& writer : writers)
        writer.join();
    for (uint32_t i = 0; i < 80; ++i)
        EXPECT_EQ(LibrarySetting(Root::User, "Value" + std::to_string(i)), i % 20);
    EXPECT_EQ(LibrarySetting(Root::User, "Mine"), 3u);
    EXPECT_NE(folder.Read("user.ini").find("; written by hand"), std::string::npos);
}

TEST(Registry, ValueCannotBringItsOwnLines)
{
    const SettingsFolder folder;
    RegistryKey key(Root::User, kLibraryKey);
    // Written as it is, the line break would make LogAPI a setting of its own.
    EXPECT_EQ(key.WriteString("Parameters", "Name", "a\nLogAPI = 1"), 12);
    EXPECT_EQ(LibrarySetting(Root::User, "LogAPI"), std::nullopt);
}

TEST(Registry, KeepsItsValuesWhenTheDiskIsFull)
{
    const SettingsFolder folder;
    RegistryKey key(Root::User, kLibraryKey);
    ASSERT_EQ(key.WriteString("Parameters", "Name", std::string(100, 'x')), 0);
    // The unnamed FullDisk lives to the end of this expression, so it surrounds just the write.
    // The same write succeeds below, once the disk has room again.
    EXPECT_EQ((FullDisk(), key.WriteDword("Parameters", "Mine", 3)), 11);
    std::string text;
    EXPECT_EQ(key.ReadString("Parameters", "Name", &text), 0);
    EXPECT_EQ(text.size(), 100u);
    EXPECT_EQ(key.WriteDword("Parameters", "Mine", 3), 0);
}

TEST(Registry, KeepsNothingOfAProcessThatIsKilledWhileItSaves)
{
    const SettingsFolder folder;
    // Files without a name vanish with the process that holds them open. Where the file system
    // lacks them, this test has nothing to rely on.
    const int nameless = open(folder.Path().c_str(), O_TMPFILE | O_WRONLY, 0600);
    if (nameless < 0)
        GTEST_SKIP() << "this file system has only files with names";
    close(nameless);
    const pid_t killed = fork();
    if (killed == 0) {
        // The signal below would by default also write a core dump; a process that is not dumpable
        // leaves none.
        prctl(PR_SET_DUMPABLE, 0);
        const FullDisk disk;
        // Comes after FullDisk: passing the limit for file sizes now kills the child in the middle
        // of its save instead of giving it an error.
        std::signal(SIGXFSZ, SIG_DFL);
        RegistryKey(Root::User, kLibraryKey).WriteString("Parameters", "Name", std::string(100, 'x'));
        _exit(0);
    }
    int status = 0;
    ASSERT_EQ(waitpid(killed, &status, 0), killed);
    ASSERT_TRUE(WIFSIGNALED(status));
    EXPECT_TRUE(std::filesystem::is_empty(folder.Path()));
}

// As some systems do it: then new files need a name from the start.
bool refusesLinks = false;

// A process that was killed may have left such names. In a container, the next one has its id.
TEST(Registry, IsWrittenAlsoWhereNamesOfNewFilesAreTaken)
{
    constexpr int kTaken = 1000;
    for (const bool refuses : {false, true}) {
        const SettingsFolder folder;
        // Takes the first thousand names with this process's id, so a save that needs such a name
        // has to look further.
        for (int i = 0; i < kTaken; ++i)
            folder.Write((".vyra-" + std::to_string(getpid()) + "-" + std::to_string(i)).c_str(), "");
        RegistryKey key(Root::User, kLibraryKey);
        refusesLinks = refuses;
        EXPECT_EQ(key.WriteDword("Parameters", "Mine", 3), 0);
        EXPECT_EQ(key.WriteDword("Parameters", "Other", 4), 0);
        EXPECT_EQ((FullDisk(), key.WriteString("Parameters", "Name", std::string(100, 'x'))), 11);
        refusesLinks = false;
        EXPECT_EQ(LibrarySetting(Root::User, "Mine"), 3u);
        EXPECT_EQ(LibrarySetting(Root::User, "Other"), 4u);
        // The one more is the settings file: neither the two saves nor the failed one left a
        // temporary file.
        EXPECT_EQ(CountEntries(folder.Path().c_str()), kTaken + 1u) << refuses;
    }
}

TEST(Registry, LiesBelowAFolderWithAFullName)
{
    const SettingsFolder home;
    setenv("VYRA_CONFIG_DIR", "", 1);
    // Copied, because setenv may invalidate what getenv returned.
    const std::string before = std::getenv("HOME") ? std::getenv("HOME") : "";
    setenv("HOME", home.Path().c_str(), 1);
    // An empty and a relative XDG_CONFIG_HOME are both passed over in favour of .config in the
    // home folder. The folder is also the value written, so the second round finds its own text.
    for (const char* folder : {"", "not/a/full/name"}) {
        setenv("XDG_CONFIG_HOME", folder, 1);
        EXPECT_EQ(RegistryKey(Root::User, kLibraryKey).WriteString("Parameters", "Name", folder), 0);
        EXPECT_NE(home.Read(".config/vyra/registry.ini").find("Name = " + std::string(folder)),
                  std::string::npos);
    }
    unsetenv("XDG_CONFIG_HOME");
    setenv("HOME", before.c_str(), 1);
}

// Where programs find the user's home that may not trust their environment, such as those with capabilities.
const char* homeInDatabase = nullptr;

TEST(Registry, LiesInTheHomeOfTheUserWithoutAnEnvironment)
{
    const SettingsFolder home;
    const std::string before = std::getenv("HOME") ? std::getenv("HOME") : "";
    setenv("VYRA_CONFIG_DIR", "", 1);
    unsetenv("HOME");
    homeInDatabase = home.Path().c_str();
    EXPECT_EQ(RegistryKey(Root::User, kLibraryKey).WriteDword("Parameters", "Mine", 3), 0);
    homeInDatabase = nullptr;
    setenv("HOME", before.c_str(), 1);
    EXPECT_NE(home.Read(".config/vyra/registry.ini").find("Mine = 3"), std::string::npos);
}

TEST(Registry, TakesSettingsOfAUserAfterAProgramOfRoot)
{
    if (geteuid() != 0)
        GTEST_SKIP() << "needs root to be two users";
    constexpr uid_t kUser = 12345;
    const SettingsFolder home;
    ASSERT_EQ(chown(home.Path().c_str(), kUser, kUser), 0);
    setenv("VYRA_CONFIG_DIR", (home.Path() / "vyra").c_str(), 1);
    const auto write = [](const char* name) {
        return RegistryKey(Root::User, kLibraryKey).WriteDword("Parameters", name, 3);
    };
    // EXPECT_EXIT runs this in a child process, since root cannot be regained after setuid. The
    // exit code is the result of the write, or 99 if the user could not be changed.
    const auto writeAsUser = [&](const char* name) { std::_Exit(setuid(kUser) != 0 ? 99 : write(name)); };
    const mode_t usual = umask(077); // as some systems have it for root
    // The first round lets root create the folder and the file, the second one replaces what the
    // user wrote. Under this umask, new files are closed to the user unless the save sets their
    // owner or rights.
    for (const char* round : {"First", "Second"}) {
        EXPECT_EQ(write(round), 0);
        EXPECT_EXIT(writeAsUser((round + std::string("OfUser")).c_str()), testing::ExitedWithCode(0), "");
    }
    umask(usual);
    for (const char* name : {"First", "FirstOfUser", "Second", "SecondOfUser"})
        EXPECT_EQ(LibrarySetting(Root::User, name), 3u) << name;
}

TEST(Registry, DeletesValues)
{
    const SettingsFolder folder;
    RegistryKey key(Root::User, kLibraryKey);
    // Nothing is stored yet, so the section is missing (11); once it exists, it is the value (12).
    EXPECT_EQ(key.DeleteValue("Parameters", "Name"), 11);
    EXPECT_EQ(key.WriteString("Parameters", "Name", "x"), 0);
    EXPECT_EQ(key.DeleteValue("Parameters", "Other"), 12);
    EXPECT_EQ(key.DeleteValue("Parameters", "Name"), 0);
    std::string text;
    EXPECT_NE(key.ReadString("Parameters", "Name", &text), 0);
}

}

// Stands in front of the C library's function for the whole program; RTLD_NEXT finds the real one,
// which is asked in either case. With homeInDatabase set, the folder is exchanged and the entry
// reported as found, even if the database does not know the user.
extern "C" int getpwuid_r(uid_t user, passwd* entry, char* texts, size_t size, passwd** found)
{
    static const auto ask = reinterpret_cast<decltype(&getpwuid_r)>(dlsym(RTLD_NEXT, "getpwuid_r"));
    const int result = ask(user, entry, texts, size, found);
    if (homeInDatabase) {
        entry->pw_dir = const_cast<char*>(homeInDatabase);
        *found = entry;
    }
    return result;
}

// Answers EPERM while refusesLinks is set, so a nameless file cannot be given its name and the
// save has to take another way. Otherwise it passes the call on.
extern "C" int linkat(int fromFolder, const char* from, int toFolder, const char* to, int flags)
{
    static const auto link = reinterpret_cast<decltype(&linkat)>(dlsym(RTLD_NEXT, "linkat"));
    if (!refusesLinks)
        return link(fromFolder, from, toFolder, to, flags);
    errno = EPERM;
    return -1;
}
