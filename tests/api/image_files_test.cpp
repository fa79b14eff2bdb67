// Image memories to files and back.
#include "tests/api/camera_fixture.h"
#include "tests/environment.h"
#include "tests/settings_folder.h"
#include "tests/slow_file.h"

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <functional>
#include <future>
#include <vector>

namespace {

// Gives each test an open camera and a folder of its own that is deleted afterwards. The fixture's
// width and height count for everything here: they are the size that tests expect and the number
// of lines that Bytes and Painted go through, so change them before a memory is allocated and not
// while it is still compared.
class ImageFiles : public CameraTest
{
protected:
    // SetUp asks for these when the object is complete, so a derived fixture gets another camera
    // just by overriding this.
    virtual sim::CameraOptions Options() const { return {.sensorId = 7}; }

    void SetUp() override
    {
        // mkdtemp writes the final name over the six X, so it needs a buffer that may be changed,
        // and creates the folder with it.
        std::string name = (std::filesystem::temp_directory_path() / "vyra-XXXXXX").string();
        folder = mkdtemp(name.data());
        Open(world.Plug(Options()));
        // At 8 bits a line of 33 bytes is padded to 36 in a bitmap, at 24 bits one of 99 bytes to
        // 100.
        width = 33; // lines that files have to fill up
        height = 20;
    }
    void TearDown() override
    {
        CameraTest::TearDown();
        std::filesystem::remove_all(folder);
    }

    std::string File(const char* name) const { return (folder / name).string(); }

    // Copies whole lines with the bytes that pad them to the pitch, so comparisons cover the
    // padding too. The memory must have at least as many lines as height says now.
    std::vector<uint8_t> Bytes(const Memory& memory) const
    {
        return {memory.address, memory.address + size_t(memory.pitch) * height};
    }

    Memory Painted(int32_t bits)
    {
        Memory memory = Allocate(bits);
        for (int32_t y = 0; y < height; ++y)
            for (int32_t x = 0; x < memory.pitch; ++x)
                memory.address[y * memory.pitch + x] = char(bits == 32 && x % 4 == 3 ? 0 : 5 * x + 3 * y);
        return memory;
    }

    std::filesystem::path folder;
};

TEST_F(ImageFiles, ComeBackAsTheyWere)
{
    const struct
    {
        int32_t type;
        const char* name;
        int32_t bits;
    } rows[] = {
        {VY_FILE_BMP, "a.bmp", 8},  {VY_FILE_BMP, "b.bmp", 24}, {VY_FILE_BMP, "c.bmp", 32},
        {VY_FILE_BMP, "d.bmp", 16}, {VY_FILE_PNG, "e.png", 8},  {VY_FILE_PNG, "f.png", 24},
    };
    for (const auto& row : rows) {
        const Memory memory = Painted(row.bits);
        ASSERT_EQ(vy_SaveImageMemEx(handle, File(row.name).c_str(), memory.address, memory.id, row.type, -1),
                  0)
            << row.name;
        // The load allocates the memory itself and hands its address and id back through the
        // pointers in the record.
        char* loaded = nullptr;
        int32_t id = 0;
        // The record keeps only a pointer to the name, so the wide string needs a variable that
        // lives until the call is over.
        const std::wstring name = std::filesystem::path(File(row.name)).wstring();
        VY_IMAGE_FILE record{.name = name.c_str(), .type = uint32_t(row.type), .memory = &loaded, .id = &id};
        ASSERT_EQ(vy_ImageFile(handle, VY_IMAGE_FILE_LOAD, &record, sizeof record), 0) << row.name;
        int32_t w = 0, h = 0, bits = 0, pitch = 0;
        ASSERT_EQ(vy_InquireImageMem(handle, loaded, id, &w, &h, &bits, &pitch), 0);
        EXPECT_EQ(std::vector({w, h, bits}), std::vector({width, height, row.bits})) << row.name;
        EXPECT_TRUE(std::equal(loaded, loaded + pitch * height, memory.address)) << row.name;
    }
}

TEST_F(ImageFiles, BitmapsAreConvertedToTheMemorysDepth)
{
    const uint8_t color[]{50, 100, 200}; // blue first
    // The weights of Rec. 709 give 0.2126 * 200 + 0.7152 * 100 + 0.0722 * 50 = 117.65, rounded to
    // 118.
    constexpr uint8_t brightness = 118, index = 7;
    const Memory painted = Allocate(24);
    for (int32_t y = 0; y < height; ++y)
        for (int32_t x = 0; x < width; ++x)
            std::memcpy(painted.address + y * painted.pitch + 3 * x, color, sizeof color);
    ASSERT_EQ(vy_SaveImageMem(handle, File("24.bmp").c_str(), painted.address, painted.id), 0);

    const Memory indexed = Allocate(8);
    indexed.Fill(index);
    ASSERT_EQ(vy_SaveImageMem(handle, File("8.bmp").c_str(), indexed.address, indexed.id), 0);
    // Opened for reading and writing, which keeps the contents, so that single bytes of the saved
    // file can be replaced.
    std::fstream palette(File("8.bmp"), std::ios::in | std::ios::out | std::ios::binary);
    uint32_t sizeInHeader = 0;
    // The size of the whole file stands at byte 2 of a bitmap, behind the letters BM.
    palette.seekg(2).read(reinterpret_cast<char*>(&sizeInHeader), sizeof sizeInHeader);
    EXPECT_EQ(sizeInHeader, std::filesystem::file_size(File("8.bmp")));
    // The palette follows 14 + 40 bytes of headers with four bytes for each entry, so entry 7
    // begins at 82. With the color there, the file of 8 bits shows the same picture as that of 24,
    // and both have to meet the same expectations below.
    palette.seekp(54 + 4 * index).write(reinterpret_cast<const char*>(color), sizeof color);
    // Closing writes out what the stream still buffers; otherwise the library could load the old
    // palette.
    palette.close();

    for (const char* name : {"24.bmp", "8.bmp"}) {
        for (const int32_t bits : {8, 16, 24, 32}) {
            SCOPED_TRACE(testing::Message() << name << " into " << bits);
            const Memory memory = Allocate(bits);
            ASSERT_EQ(vy_SetImageMem(handle, memory.address, memory.id), 0);
            ASSERT_EQ(vy_LoadImage(handle, File(name).c_str()), 0);
            // The last pixel of the last line goes wrong first if padding or the order of lines is
            // misread, as bitmaps usually store the bottom line first.
            const uint32_t pixel = memory.At(width - 1, height - 1);
            const auto* bytes = reinterpret_cast<uint8_t*>(memory.address) + (height - 1) * memory.pitch +
                                (width - 1) * bits / 8;
            if (bits == 8)
                EXPECT_EQ(pixel, brightness);
            else if (bits == 16)
                EXPECT_EQ(pixel, 200u >> 3 << 11 | 100u >> 2 << 5 | 50u >> 3);
            else
                EXPECT_TRUE(std::equal(color, color + 3, bytes));
        }
    }
}

TEST_F(ImageFiles, JpegIsNearTheImage)
{
    const Memory memory = Allocate(24);
    memory.Fill(100);
    ASSERT_EQ(vy_SetImageMem(handle, memory.address, memory.id), 0);
    ASSERT_EQ(vy_SaveImageEx(handle, File("a.jpg").c_str(), VY_FILE_JPEG, 90), 0);
    // Without this the old 100s would let the test pass even if nothing was loaded.
    memory.Fill(0);
    ASSERT_EQ(vy_LoadImage(handle, File("a.jpg").c_str()), 0);
    for (uint8_t byte : Bytes(memory))
        ASSERT_NEAR(byte, 100, 2);
}

TEST_F(ImageFiles, MissingAndLargeFilesChangeNothing)
{
    const Memory memory = Painted(24);
    const auto before = Bytes(memory);
    ASSERT_EQ(vy_SetImageMem(handle, memory.address, memory.id), 0);
    EXPECT_EQ(vy_LoadImage(handle, File("missing.bmp").c_str()), VY_ERROR_FILE_OPEN);

    // One pixel wider than the active memory, 34 instead of 33, with the same height and depth, so
    // only the width can be the reason for the refusal.
    const Memory wide{.width = width + 1, .height = height, .bits = 24};
    Memory larger = wide;
    ASSERT_EQ(vy_AllocImageMem(handle, wide.width, height, 24, &larger.address, &larger.id), 0);
    ASSERT_EQ(vy_SaveImageMem(handle, File("wide.bmp").c_str(), larger.address, larger.id), 0);
    EXPECT_EQ(vy_LoadImage(handle, File("wide.bmp").c_str()), VY_ERROR_BITMAP_SIZE);
    // Compared after both failures, so neither the missing file nor the wide one may have touched
    // a byte.
    EXPECT_EQ(Bytes(memory), before);
}

TEST_F(ImageFiles, RefusesWrongArguments)
{
    const Memory memory = Painted(8);
    ASSERT_EQ(vy_SetImageMem(handle, memory.address, memory.id), 0);
    EXPECT_EQ(vy_SaveImageEx(handle, File("a").c_str(), 3, 0), VY_ERROR_PARAMETER);
    // The address is right and the id is not: both have to belong together.
    EXPECT_EQ(vy_SaveImageMem(handle, File("a").c_str(), memory.address, memory.id + 1), -1);
    // The depth is refused here, though PNG files do take 48 bits, as
    // DeepPngsComeBackIntoANewMemory shows.
    const Memory deep = Painted(48);
    EXPECT_EQ(vy_SaveImageMem(handle, File("a").c_str(), deep.address, deep.id), VY_ERROR_PARAMETER);
    EXPECT_EQ(vy_SaveImageEx(handle, File("no/such/folder.png").c_str(), VY_FILE_PNG, 0), VY_ERROR_FILE_OPEN);
    // Names no memory, so the record stands for the active one.
    VY_IMAGE_FILE record{.name = L"/no/such/folder/a.png", .type = VY_FILE_PNG};
    EXPECT_EQ(vy_ImageFile(handle, 3, &record, sizeof record), VY_ERROR_NOT_SUPPORTED);
    // The last argument tells the size of the record, and 8 bytes are too few for it.
    EXPECT_EQ(vy_ImageFile(handle, VY_IMAGE_FILE_SAVE, &record, 8), VY_ERROR_PARAMETER);
    EXPECT_EQ(vy_ImageFile(handle, VY_IMAGE_FILE_SAVE, &record, sizeof record), 209);
    record.quality = UINT32_MAX;
    vy_ImageFile(handle, VY_IMAGE_FILE_SAVE, &record, sizeof record);
    EXPECT_EQ(record.quality, UINT32_MAX) << "stays the application's";
    // A part of a path may have 255 bytes on the usual Linux file systems, so no part is too long
    // by itself; together they make 257.
    const std::string longOnlyAsAWhole = std::string(255, 'a').append("/b");
    EXPECT_EQ(vy_SaveImage(handle, longOnlyAsAWhole.c_str()), VY_ERROR_PARAMETER);
    ASSERT_EQ(vy_SaveImage(handle, File("a.bmp").c_str()), 0);
    ASSERT_EQ(vy_FreeImageMem(handle, memory.address, memory.id), 0);
    // The file exists, but the active memory has just been freed, and there is none to load into.
    EXPECT_EQ(vy_LoadImage(handle, File("a.bmp").c_str()), VY_ERROR_MEMORY_ID);
}

// As those of settings and of wrong pixels.
TEST_F(ImageFiles, HaveNamesOf260CharactersWhicheverTheyAre)
{
    const Memory memory = Painted(8);
    ASSERT_EQ(vy_SetImageMem(handle, memory.address, memory.id), 0);
    uint16_t pixels[]{1, 5, 5};
    // Gives the third way below a table to save.
    ASSERT_EQ(vy_HotPixel(handle, VY_HOT_PIXEL_SET_SOFTWARE, pixels, sizeof pixels), 0);
    std::string letters;
    for (int count = 0; count < 100; ++count)
        letters += "\u0434"; // two bytes
    const std::filesystem::path inner = folder / letters;
    std::filesystem::create_directory(inner);
    // Both paths have the same number of bytes, since 100 letters of two bytes weigh as much as
    // 200 of one. Only the second has 100 characters more, so a limit that counted bytes would
    // treat them alike. In a folder with 16 characters the paths have 218 and 318.
    const std::string file = inner / letters, tooLong = inner / std::string(200, 'x');
    const std::pair<const char*, std::function<int32_t(const char*)>> ways[]{
        {"image", [&](const char* name) { return vy_SaveImageEx(handle, name, VY_FILE_BMP, 0); }},
        {"settings", [&](const char* name) { return vy_SaveParameters(handle, name); }},
        {"pixels", [&](const char* name) { return vy_SaveBadPixelCorrectionTable(handle, name); }},
    };
    for (const auto& [what, save] : ways) {
        SCOPED_TRACE(what);
        EXPECT_EQ(save(file.c_str()), 0);
        // Removing the file proves that it was written under exactly this name, and clears it away
        // before the next way.
        EXPECT_TRUE(std::filesystem::remove(file));
        EXPECT_EQ(save(tooLong.c_str()), VY_ERROR_PARAMETER);
    }
}

// The user types a name without its ending. Who doesn't want to lose the file with it is asked for another
// name, and gives up.
TEST_F(ImageFiles, AreReplacedOnlyWhenTheUserAgrees)
{
    const SettingsFolder dialogs;
    // Stands in for the program that shows the dialogs. A question leaves the file "asked" behind
    // and is answered by the exit code in REFUSES. A request for a name gets "typed", without an
    // ending, but fails once a question has been asked, as if the user gave up.
    dialogs.Write("zenity", R"(#!/bin/sh
        cd "${0%/*}"
        case $1 in
            --question) touch asked; exit $REFUSES;;
        esac
        test -e asked && exit 1
        echo "$PWD/typed")");
    std::filesystem::permissions(dialogs.Path() / "zenity", std::filesystem::perms::owner_all);
    // The script's folder comes first, so it is found before an installed zenity; the rest of PATH
    // stays for touch.
    const Environment path{"PATH", dialogs.Path().string() + ":" + std::getenv("PATH")};
    const Environment display{"DISPLAY", ":99"};
    const Memory memory = Painted(24);
    ASSERT_EQ(vy_SetImageMem(handle, memory.address, memory.id), 0);
    const std::pair<const char*, std::function<int32_t()>> ways[]{
        {"typed.bmp", [&] { return vy_SaveImageEx(handle, nullptr, VY_FILE_BMP, 0); }},
        {"typed.ini", [&] { return vy_SaveParameters(handle, nullptr); }},
    };
    for (const auto& [file, save] : ways) {
        // Refused, the script exits with 1, the second request for a name fails too, and "old"
        // stays. Agreed to, it exits with 0 and the file is replaced.
        for (const bool refuses : {true, false}) {
            SCOPED_TRACE(testing::Message() << file << (refuses ? ", refused" : ", replaced"));
            const Environment answer{"REFUSES", refuses ? "1" : "0"};
            dialogs.Write(file, "old");
            save();
            // Proves that the user was asked, and removes the mark, which would make the script
            // give no name in the next pass.
            EXPECT_TRUE(std::filesystem::remove(dialogs.Path() / "asked"));
            EXPECT_EQ(dialogs.Read(file) == "old", refuses);
        }
    }
}

TEST_F(ImageFiles, AreFoundByTheirDialogAlsoWithoutAnEnding)
{
    const SettingsFolder dialogs;
    dialogs.Write("zenity", "#!/bin/sh\necho \"${0%/*}/chosen\"");
    std::filesystem::permissions(dialogs.Path() / "zenity", std::filesystem::perms::owner_all);
    const Environment path{"PATH", dialogs.Path().string() + ":" + std::getenv("PATH")};
    const Environment display{"DISPLAY", ":99"};
    const std::string chosen = dialogs.Path() / "chosen";
    const Memory memory = Painted(24);
    ASSERT_EQ(vy_SetImageMem(handle, memory.address, memory.id), 0);
    // Image and settings go to the same name one after the other, so the image has to be loaded
    // before the settings replace it.
    ASSERT_EQ(vy_SaveImageEx(handle, chosen.c_str(), VY_FILE_BMP, 0), 0);
    EXPECT_EQ(vy_LoadImage(handle, nullptr), 0);
    ASSERT_EQ(vy_SaveParameters(handle, chosen.c_str()), 0);
    EXPECT_EQ(vy_LoadParameters(handle, nullptr), 0);
}

TEST_F(ImageFiles, LeaveTheCameraToOthersWhileTheyAreWritten)
{
    // Makes 1,920,000 bytes of pixels, so that there is much to write.
    width = 1600;
    height = 1200;
    const Memory memory = Painted(8);
    ASSERT_EQ(vy_SetImageMem(handle, memory.address, memory.id), 0);
    ASSERT_EQ(vy_SetColorMode(handle, VY_CM_MONO8), 0);
    const SlowFile file(folder / "slow");
    auto saving = std::async(std::launch::async, [&] {
        return vy_SaveImageMemEx(handle, file.Name(), memory.address, memory.id, VY_FILE_BMP, 0);
    });
    // Only EXPECT from here on: an ASSERT would leave the test, and the destructor of a future
    // from std::async waits for its task, here a saving whose file nobody would read any more.
    EXPECT_TRUE(file.HasBegun());
    auto capturing = std::async(std::launch::async, [&] { return vy_FreezeVideo(handle, VY_WAIT); });
    // Nobody reads the file before this wait is over. If saving kept the camera to itself while it
    // writes, capturing couldn't finish in time.
    EXPECT_EQ(capturing.wait_for(std::chrono::seconds(10)), std::future_status::ready);
    // The file has the headers of a bitmap on top of the pixels.
    EXPECT_GT(file.ReadAll(), Bytes(memory).size());
    EXPECT_EQ(saving.get(), 0);
    EXPECT_EQ(capturing.get(), 0);
}

class GreyFiles : public ImageFiles
{
protected:
    sim::CameraOptions Options() const override { return {.sensorId = 550}; }
};

TEST_F(GreyFiles, HoldOneImageEachAlsoWhileLiveImagesArrive)
{
    constexpr size_t headerBytes = 120;
    camera->Pattern(sim::Ramp);
    // A new image each millisecond makes it likely that one arrives in the middle of a saving.
    camera->FramePeriod(std::chrono::milliseconds(1));
    VY_SENSOR_INFO sensor{};
    vy_GetSensorInfo(handle, &sensor);
    width = int32_t(sensor.width);
    height = int32_t(sensor.height);
    ASSERT_EQ(vy_SetColorMode(handle, VY_CM_MONO8), 0);
    const Memory memory = Allocate(8);
    ASSERT_EQ(vy_SetImageMem(handle, memory.address, memory.id), 0);
    ASSERT_EQ(vy_CaptureVideo(handle, VY_WAIT), 0);
    for (int file = 0; file < 25; ++file) {
        ASSERT_EQ(vy_SaveImageEx(handle, File("live").c_str(), VY_FILE_RAW, 0), 0);
        std::vector<char> saved(headerBytes + Bytes(memory).size());
        std::ifstream(File("live"), std::ios::binary).read(saved.data(), saved.size());
        // A view of the pixels behind the header, in the test's own buffer. It has no id of the
        // library and is good only as long as saved lives.
        const Memory image{saved.data() + headerBytes, 0, width, height, 8, width};
        uint32_t frame = 0;
        // Looks for the first frame that begins with this value, which need not be the number of
        // the one captured, as 8 bits repeat. All other pixels then have to fit the same frame,
        // which a file mixed from two images wouldn't do.
        while (sim::RampValue(0, 0, frame, 8) != image.At(0, 0))
            ++frame;
        ASSERT_EQ(image.FirstDifferenceFromRamp(frame), "") << "file " << file;
    }
}

// Memories know their format from the image that they have held.
class CapturedFiles : public ImageFiles
{
protected:
    sim::CameraOptions Options() const override { return {.sensorId = 551}; }

    // Captures one image of 96 x 16 pixels into a new memory, which stays active, and sets width
    // and height to match, so that Allocate and Bytes follow. Checks use EXPECT because ASSERT
    // can't leave a function that returns a value.
    Memory Captured(int32_t mode, int32_t bits)
    {
        width = 96;
        height = 16;
        EXPECT_EQ(vy_SetImageAOI(handle, 0, 0, width, height), 0);
        EXPECT_EQ(vy_SetColorMode(handle, mode), 0);
        const Memory memory = Active(bits);
        EXPECT_EQ(vy_FreezeVideo(handle, VY_WAIT), 0);
        return memory;
    }

    Memory Active(int32_t bits)
    {
        const Memory memory = Allocate(bits);
        EXPECT_EQ(vy_SetImageMem(handle, memory.address, memory.id), 0);
        return memory;
    }

    // Saves the active memory, and loads the file into a new one.
    Memory ThroughFile(int32_t type, int32_t bits)
    {
        EXPECT_EQ(vy_SaveImageEx(handle, File("image").c_str(), type, 0), 0);
        // The new memory stays active afterwards. Whoever wants to save or load with the earlier
        // one has to activate it again.
        const Memory loaded = Active(bits);
        EXPECT_EQ(vy_LoadImage(handle, File("image").c_str()), 0);
        return loaded;
    }

    // Points to the three bytes of a pixel in a memory of 24 bits; the first is blue only if the
    // memory holds blue first.
    static const uint8_t* Bgr(const Memory& memory, int32_t x, int32_t y)
    {
        return reinterpret_cast<uint8_t*>(memory.address) + y * memory.pitch + 3 * x;
    }
};

TEST_F(CapturedFiles, JpegsOfEveryDepthShowThePicture)
{
    camera->Pattern(sim::Flat(200, 100, 50));
    // The reference is captured and not computed from 200, 100, 50, so whatever the camera does to
    // colors is the same on both sides.
    const Memory plain = Captured(VY_CM_BGR8_PACKED, 24);
    const std::pair<int32_t, int32_t> colors[]{{VY_CM_BGRA12_UNPACKED, 64}, {VY_CM_RGBA12_UNPACKED, 64},
                                               {VY_CM_RGB12_UNPACKED, 48},  {VY_CM_BGR10_UNPACKED, 48},
                                               {VY_CM_BGR10_PACKED, 30},    {VY_CM_BGR10_PACKED, 32},
                                               {VY_CM_RGBA8_PACKED, 32},    {VY_CM_RGB8_PACKED, 24}};
    for (const auto& [mode, bits] : colors) {
        // The result isn't needed: the memory is active now, and ThroughFile saves that one.
        Captured(mode, bits);
        const Memory loaded = ThroughFile(VY_FILE_JPEG, 24);
        for (int color = 0; color < 3; ++color)
            EXPECT_NEAR(Bgr(loaded, 8, 8)[color], Bgr(plain, 8, 8)[color], 4) << mode << " in " << bits;
    }
    camera->Pattern(sim::Flat(100, 100, 100));
    const std::pair<int32_t, int32_t> greys[]{
        {VY_CM_SENSOR_RAW10, 10}, {VY_CM_SENSOR_RAW12, 12}, {VY_CM_SENSOR_RAW12, 16}, {VY_CM_MONO16, 16}};
    for (const auto& [mode, bits] : greys) {
        Captured(mode, bits);
        EXPECT_NEAR(Bgr(ThroughFile(VY_FILE_JPEG, 24), 8, 8)[1], 100, 3) << mode << " in " << bits;
    }
}

TEST_F(CapturedFiles, BitmapsKeepRedAndBlueApart)
{
    camera->Pattern(sim::Flat(200, 100, 50));
    const Memory redFirst = Captured(VY_CM_RGB8_PACKED, 24);
    const std::vector<uint8_t> before = Bytes(redFirst);
    // If red and blue were equal, swapped colors would go unnoticed below.
    ASSERT_NE(before[0], before[2]);
    const Memory blueFirst = ThroughFile(VY_FILE_BMP, 24);
    EXPECT_EQ(Bgr(blueFirst, 0, 0)[0], before[2]);
    redFirst.Fill(0);
    // ThroughFile has left blueFirst active. Loaded into the memory that holds red first, the same
    // file must come back in that order.
    ASSERT_EQ(vy_SetImageMem(handle, redFirst.address, redFirst.id), 0);
    ASSERT_EQ(vy_LoadImage(handle, File("image").c_str()), 0);
    EXPECT_EQ(Bytes(redFirst), before);
}

TEST_F(CapturedFiles, ShowTheColorsOfPackedWords)
{
    camera->Pattern(sim::Flat(200, 100, 50));
    const Memory plain = Captured(VY_CM_BGR8_PACKED, 24);
    for (const int32_t mode : {VY_CM_BGR5_PACKED, VY_CM_BGR565_PACKED}) {
        const Memory words = Captured(mode, 16);
        const std::vector<uint8_t> before = Bytes(words);
        // Each type overwrites the same file. The bitmap has to be the last, because the load
        // after this loop expects every byte back, which a JPEG can't promise.
        for (const int32_t type : {VY_FILE_PNG, VY_FILE_JPEG, VY_FILE_BMP}) {
            ASSERT_EQ(vy_SetImageMem(handle, words.address, words.id), 0);
            const Memory loaded = ThroughFile(type, 24);
            for (int color = 0; color < 3; ++color)
                EXPECT_NEAR(Bgr(loaded, 8, 8)[color], Bgr(plain, 8, 8)[color], 10) << mode << " in " << type;
        }
        words.Fill(0);
        ASSERT_EQ(vy_SetImageMem(handle, words.address, words.id), 0);
        ASSERT_EQ(vy_LoadImage(handle, File("image").c_str()), 0);
        EXPECT_EQ(Bytes(words), before) << mode;
    }
}

TEST_F(CapturedFiles, DeepPngsComeBackIntoANewMemory)
{
    camera->Pattern(sim::Ramp);
    const std::pair<int32_t, int32_t> cases[]{{VY_CM_MONO12, 16},
                                              {VY_CM_SENSOR_RAW12, 16},
                                              {VY_CM_BGR12_UNPACKED, 48},
                                              {VY_CM_BGRA12_UNPACKED, 64}};
    for (const auto& [mode, bits] : cases) {
        const Memory memory = Captured(mode, bits);
        // The new memory hasn't held an image yet, and still the samples must come back bit for
        // bit, not stretched to another depth.
        EXPECT_EQ(Bytes(ThroughFile(VY_FILE_PNG, bits)), Bytes(memory)) << mode;
    }
}

TEST_F(CapturedFiles, DeepPngsGetAMemoryThatFits)
{
    camera->Pattern(sim::Ramp);
    const std::pair<int32_t, int32_t> cases[]{{VY_CM_MONO10, 16},
                                              {VY_CM_SENSOR_RAW12, 16},
                                              {VY_CM_MONO16, 16},
                                              {VY_CM_BGR10_UNPACKED, 48},
                                              {VY_CM_BGR12_UNPACKED, 48}};
    for (const auto& [mode, bits] : cases) {
        Memory memory = Captured(mode, bits);
        const std::vector<uint8_t> captured = Bytes(memory);
        // The load puts its new memory into the variable, so the second pass saves the loaded
        // image. That works only if a loaded memory knows its format as well as a captured one.
        for (const char* file : {"image", "the loaded image"}) {
            const std::wstring name = std::filesystem::path(File(file)).wstring();
            VY_IMAGE_FILE record{
                .name = name.c_str(), .type = VY_FILE_PNG, .memory = &memory.address, .id = &memory.id};
            ASSERT_EQ(vy_ImageFile(handle, VY_IMAGE_FILE_SAVE, &record, sizeof record), 0) << mode;
            ASSERT_EQ(vy_ImageFile(handle, VY_IMAGE_FILE_LOAD, &record, sizeof record), 0) << mode;
            EXPECT_EQ(Bytes(memory), captured) << mode << ", " << file;
        }
    }
}

TEST_F(CapturedFiles, GreyPngsDontBecomeColorsOfAsManyBits)
{
    camera->Pattern(sim::Ramp);
    Captured(VY_CM_MONO16, 16);
    ASSERT_EQ(vy_SaveImageEx(handle, File("image").c_str(), VY_FILE_PNG, 0), 0);
    // Has 16 bits for a pixel like the grey file, so the number of bits alone can't tell that they
    // don't fit. The refused load must leave the pixels as they are.
    const Memory colors = Captured(VY_CM_BGR565_PACKED, 16);
    const std::vector<uint8_t> before = Bytes(colors);
    EXPECT_NE(vy_LoadImage(handle, File("image").c_str()), 0);
    EXPECT_EQ(Bytes(colors), before);
}

// Files bring opaque pixels along, and not every conversion writes their fourth byte.
TEST_F(CapturedFiles, PngsAreOpaqueWhateverTheirMemoryHeldBefore)
{
    for (const int32_t mode : {VY_CM_BGRA8_PACKED, VY_CM_RGBA8_PACKED}) {
        // Loading writes the fourth bytes of the memory. In the second pass an image is captured
        // over them, and the file saved then has to be opaque all the same.
        for (const bool captures : {false, true}) {
            Captured(mode, 32);
            ASSERT_EQ(vy_SaveImageEx(handle, File("image").c_str(), VY_FILE_PNG, 0), 0);
            ASSERT_EQ(vy_LoadImage(handle, File("image").c_str()), 0);
            if (captures)
                ASSERT_EQ(vy_FreezeVideo(handle, VY_WAIT), 0);
            const std::vector<uint8_t> bytes = Bytes(ThroughFile(VY_FILE_PNG, 32));
            int invisible = 0;
            // Starts at the fourth byte of the first pixel and goes from pixel to pixel.
            for (size_t i = 3; i < bytes.size(); i += 4)
                invisible += bytes[i] != 255;
            EXPECT_EQ(invisible, 0) << "mode " << mode << (captures ? ", captured over it" : "");
        }
    }
}

TEST_F(CapturedFiles, PngsKeepTheMaskOfAnApplication)
{
    const Memory memory = Captured(VY_CM_BGRA8_PACKED, 32);
    std::vector<int> shown;
    for (int32_t i = 0; i < width * height; ++i) {
        const bool isShown = i % width < 3 * (i / width); // a triangle
        // The application marks shown pixels with 0 and hidden ones with 255; loaded from the file
        // into a new memory they read the other way round.
        memory.address[4 * i + 3] = char(isShown ? 0 : 255);
        shown.push_back(isShown ? 255 : 0);
    }
    const std::vector<uint8_t> bytes = Bytes(ThroughFile(VY_FILE_PNG, 32));
    std::vector<int> loaded;
    for (size_t i = 3; i < bytes.size(); i += 4)
        loaded.push_back(bytes[i]);
    EXPECT_EQ(loaded, shown);
}

TEST_F(CapturedFiles, YuvImagesKeepTheirLastColumn)
{
    const Memory memory = Captured(VY_CM_UYVY_PACKED, 16);
    for (int32_t i = 0; i < width * height; ++i) {
        // Each pixel has a color byte, where 128 means no color, and then its brightness, from 16
        // for black to 235 for white. Only the last column is white, which has to arrive as 255
        // next to 0.
        memory.address[2 * i] = char(128);
        memory.address[2 * i + 1] = char(i % width == width - 1 ? 235 : 16);
    }
    const Memory loaded = ThroughFile(VY_FILE_PNG, 24);
    for (const int32_t y : {0, height - 1}) {
        EXPECT_EQ(Bgr(loaded, width - 1, y)[1], 255);
        EXPECT_EQ(Bgr(loaded, width - 2, y)[1], 0);
    }
}

// Half as wide as a memory with one byte for a pixel, an image with two also fits into it.
TEST_F(CapturedFiles, YuvImagesNeedAtLeastTwoBytesForAPixel)
{
    camera->Pattern(sim::Ramp);
    Captured(VY_CM_UYVY_PACKED, 16);
    const std::vector<uint8_t> picture = Bytes(ThroughFile(VY_FILE_PNG, 24));
    Captured(VY_CM_UYVY_PACKED, 32);
    EXPECT_EQ(Bytes(ThroughFile(VY_FILE_PNG, 24)), picture);

    // The camera still sends 96 x 16 pixels of two bytes. A line of 192 bytes holds one of its
    // lines, so capturing succeeds, though the memory has one byte for a pixel.
    width *= 2;
    height *= 2;
    Active(8);
    ASSERT_EQ(vy_FreezeVideo(handle, VY_WAIT), 0);
    for (const int32_t type : {VY_FILE_BMP, VY_FILE_JPEG, VY_FILE_PNG, VY_FILE_RAW}) {
        std::ofstream(File("image")) << "old";
        EXPECT_EQ(vy_SaveImageEx(handle, File("image").c_str(), type, 0), VY_ERROR_NOT_SUPPORTED) << type;
        // Still the three bytes of "old": the refusal has to come before the file is opened for
        // writing.
        EXPECT_EQ(std::filesystem::file_size(File("image")), 3u) << type;
    }
}

TEST_F(CapturedFiles, RawFilesHaveTheHeaderThatTheManualTells)
{
    const Memory memory = Captured(VY_CM_MONO8, 8);
    ASSERT_EQ(vy_SaveImageEx(handle, File("raw").c_str(), VY_FILE_RAW, 0), 0);
    // Thirty numbers of four bytes make the 120 bytes that GreyFiles skips; width, height and bits
    // are numbers 3 to 5, counted from 0.
    int32_t header[30];
    std::ifstream(File("raw")).read(reinterpret_cast<char*>(header), sizeof header);
    EXPECT_EQ(std::vector(header + 3, header + 6), std::vector({width, height, 8}));
    // The pixels follow the header directly, in whole lines of the pitch, with nothing after them.
    EXPECT_EQ(std::filesystem::file_size(File("raw")), sizeof header + Bytes(memory).size());
}

}
