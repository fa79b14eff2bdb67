#include "platform/registry.h"

#include "tests/full_disk.h"
#include "tests/settings_folder.h"

#include <gtest/gtest.h>

#include <thread>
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
    EXPECT_EQ(key.WriteString("Parameters", "Name", "a\nLogAPI = 1"), 12);
    EXPECT_EQ(LibrarySetting(Root::User, "LogAPI"), std::nullopt);
}

TEST(Registry, KeepsItsValuesWhenTheDiskIsFull)
{
    const SettingsFolder folder;
    RegistryKey key(Root::User, kLibraryKey);
    ASSERT_EQ(key.WriteString("Parameters", "Name", std::string(100, 'x')), 0);
    EXPECT_EQ((FullDisk(), key.WriteDword("Parameters", "Mine", 3)), 11);
    std::string text;
    EXPECT_EQ(key.ReadString("Parameters", "Name", &text), 0);
    EXPECT_EQ(text.size(), 100u);
    EXPECT_EQ(key.WriteDword("Parameters", "Mine", 3), 0);
}

TEST(Registry, LiesBelowAFolderWithAFullName)
{
    const SettingsFolder home;
    setenv("VYRA_CONFIG_DIR", "", 1);
    const std::string before = std::getenv("HOME") ? std::getenv("HOME") : "";
    setenv("HOME", home.Path().c_str(), 1);
    for (const char* folder : {"", "not/a/full/name"}) {
        setenv("XDG_CONFIG_HOME", folder, 1);
        EXPECT_EQ(RegistryKey(Root::User, kLibraryKey).WriteString("Parameters", "Name", folder), 0);
        EXPECT_NE(home.Read(".config/vyra/registry.ini").find("Name = " + std::string(folder)),
                  std::string::npos);
    }
    unsetenv("XDG_CONFIG_HOME");
    setenv("HOME", before.c_str(), 1);
}

TEST(Registry, DeletesValues)
{
    const SettingsFolder folder;
    RegistryKey key(Root::User, kLibraryKey);
    EXPECT_EQ(key.DeleteValue("Parameters", "Name"), 11);
    EXPECT_EQ(key.WriteString("Parameters", "Name", "x"), 0);
    EXPECT_EQ(key.DeleteValue("Parameters", "Other"), 12);
    EXPECT_EQ(key.DeleteValue("Parameters", "Name"), 0);
    std::string text;
    EXPECT_NE(key.ReadString("Parameters", "Name", &text), 0);
}

}
