// Everything that the library reads from outside, cut at every length and damaged at random. A load either
// fails with a clear error and changes nothing, or gives something that works. The sanitizers watch the rest.
#include "tests/api/camera_fixture.h"
#include "tests/api/registered_event.h"
#include "tests/full_disk.h"
#include "tests/settings_folder.h"

#include <algorithm>
#include <array>
#include <fcntl.h>
#include <functional>
#include <optional>
#include <random>
#include <set>
#include <sys/resource.h>
#include <vector>

namespace {

namespace fs = std::filesystem;

// Shares step through these with a stride, so a format split in four still has 20000 different
// copies in total, 5000 in each share.
constexpr int kCopies = 20000; // of each format

// Works bit by bit on the reflected polynomial, starts from all ones and inverts at the end, as
// PNG chunks need it. The camera's parameter block ends in the same sum, so both Disguise
// overrides use this.
uint32_t Crc32(std::string_view bytes)
{
    uint32_t crc = ~0u;
    for (const char byte : bytes) {
        crc ^= uint8_t(byte);
        for (int bit = 0; bit < 8; ++bit)
            crc = crc >> 1 ^ (crc & 1 ? 0xEDB88320 : 0);
    }
    return ~crc;
}

// One to four faults: a byte, a bit, an extreme number, a piece lost or doubled. Headers get more of them.
std::string Damage(std::string bytes, std::mt19937& random)
{
    // The zeros need an explicit length, because a string_view made from the bare literal would
    // end at its first zero byte and be empty.
    constexpr std::string_view kExtremes[] = {
        {"\0\0\0\0", 4}, "\xFF\xFF\xFF\xFF", "\xFF\xFF\xFF\x7F", "\xFF\xDC\xFF\xDC", "-1", "99999", "1e99"};
    // Half of the copies take their faults anywhere, the others in the first 200 bytes at most.
    const size_t reach = random() % 2 ? bytes.size() : 200;
    // An erased piece may leave nothing behind. The loop has to stop then, since the next line
    // would divide by a size of 0.
    for (uint32_t faults = random() % 4 + 1; faults > 0 && !bytes.empty(); --faults) {
        // The size is asked anew for each fault, as the earlier ones may have shortened the bytes.
        // So the place is inside them, and pieces that reach past the end are clamped by
        // std::string.
        const size_t at = random() % std::min(reach, bytes.size());
        const size_t piece = random() % 16 + 1;
        const std::string_view extreme = kExtremes[random() % std::size(kExtremes)];
        switch (random() % 8) {
        case 0:
            bytes.erase(at, piece);
            break;
        case 1:
            bytes.insert(at, bytes.substr(at, piece));
            break;
        case 2:
        case 3:
            // Near the end this makes the bytes longer: four bytes put at the last one add three.
            bytes.replace(at, extreme.size(), extreme);
            break;
        case 4:
        case 5:
            // The remainder is taken first, then the shift, then the exclusive or, so exactly one
            // bit turns over.
            bytes[at] = char(bytes[at] ^ 1 << random() % 8);
            break;
        default:
            bytes[at] = char(random());
        }
    }
    return bytes;
}

// A camera, and one format that it loads and saves.
class Source
{
public:
    virtual ~Source()
    {
        // The registration was made with the handle, so it has to go before the camera is closed.
        // The member's own destructor would run only after that.
        m_images.reset();
        EXPECT_EQ(vy_ExitCamera(m_handle), 0);
        close(m_input);
    }

    // Returns the code and doesn't expect success itself, because the saving test also calls this
    // while the disk is full and wants a failure.
    virtual int32_t Save(const fs::path& file) = 0;
    virtual std::string Good() { return Saved(); }
    virtual std::string State() { return Saved(); } // all that a load could change
    virtual void Disguise(std::string&) {}          // makes checksums fit, so that damage gets past them
    // Called by Try after a load that was taken and before its state is recorded, for rules that
    // hold whatever the bytes said.
    virtual void CheckLoaded() {}

    // Some files take a camera long to follow. Most of their copies are made from one that is refused only
    // after it has been read to its end.
    virtual std::string Unfit(std::string good) { return good; }
    virtual bool HasEnd() const { return true; } // so that a part of it can't be taken for the whole

    virtual int32_t Load(const std::string& bytes)
    {
        // The file stays open: creating it anew each time would make the disk the slowest part.
        EXPECT_EQ(pwrite(m_input, bytes.data(), bytes.size(), 0), ssize_t(bytes.size()));
        // pwrite only lays the new bytes over the old ones. Without the cut, 700 bytes after 900
        // would be loaded with 200 bytes of the previous input behind them.
        EXPECT_EQ(ftruncate(m_input, off_t(bytes.size())), 0);
        return LoadFile(folder.Path() / "input");
    }

    void StartLive()
    {
        constexpr int32_t kWidth = 64, kHeight = 32;
        EXPECT_EQ(vy_SetImageAOI(m_handle, 0, 0, kWidth, kHeight), 0);
        Memory memory;
        EXPECT_EQ(vy_AllocImageMem(m_handle, kWidth, kHeight, 32, &memory.address, &memory.id), 0);
        EXPECT_EQ(vy_SetImageMem(m_handle, memory.address, memory.id), 0);
        // Registered before the capture starts, so that the first image counts too. Once this is
        // set, Image loads only into new memories.
        m_images.emplace(m_handle, VY_EV_IMAGE);
        EXPECT_EQ(vy_CaptureVideo(m_handle, VY_DONT_WAIT), 0);
    }

    bool ImagesGoOn()
    {
        // The first Take uses up an event that may still be there from before the question. The
        // two after it show that images keep arriving, with up to 20 seconds for each.
        constexpr int kPatience = 20000; // ms
        m_images->Take();
        return m_images->Take(kPatience) && m_images->Take(kPatience);
    }

    const SettingsFolder folder;
    std::set<int32_t> errors; // that a refused load may answer
    // One copy in this many is made from the good bytes, the rest from those of Unfit. With 1 they
    // are all made from good ones.
    uint32_t fitOneIn = 1;
    uint32_t comparedOneIn = 1; // refusals, where the state is dear; a change would stay until then
    bool isExact = true;        // a good file brings back the state that it was saved from

protected:
    explicit Source(
        uint16_t sensorId, std::function<void(sim::Camera&)> prepare = [](sim::Camera&) {})
        : m_camera(m_world.Plug({.sensorId = sensorId}))
    {
        // Has to come before the camera is opened, so that the library already meets the prepared
        // answers while it opens it.
        prepare(m_camera);
        EXPECT_EQ(vy_InitCamera(&m_handle, 0), 0);
    }

    virtual int32_t LoadFile(const fs::path& file) = 0;

    std::string Saved()
    {
        fs::remove(folder.Path() / "saved"); // replacing it would wait for the disk
        EXPECT_EQ(Save(folder.Path() / "saved"), 0);
        return folder.Read("saved");
    }

    using Function = int32_t (*)(uint32_t, uint32_t, void*, uint32_t);

    // The type of the argument decides how many bytes the library is told of, so callers spell it
    // out, as in uint32_t{1}, where a plain number would have another size.
    template <class Value>
    void Tell(Function function, uint32_t command, Value value)
    {
        EXPECT_EQ(function(m_handle, command, &value, sizeof value), 0) << "command " << command;
    }

    // These commands take a wide file name and a size of 0. The temporary string lives just until
    // the call returns.
    int32_t WithFile(Function function, uint32_t command, const fs::path& file)
    {
        return function(m_handle, command, file.wstring().data(), 0);
    }

    sim::World m_world;
    sim::Camera& m_camera;
    uint32_t m_handle = 0;
    std::optional<RegisteredEvent> m_images; // while live

private:
    // Has to stay declared after folder, whose path it uses: members are initialized in the order
    // of their declaration.
    const int m_input = open((folder.Path() / "input").c_str(), O_WRONLY | O_CREAT, 0600);
};

// The second is also the wrong sensor that the hot pixel test writes into a list made with the
// first.
constexpr uint16_t kColorMt9d001 = 8, kMonoImx249 = 550;

// Loaded into memories of each depth in turn, and into a new one; beside live images only into that.
template <uint32_t Type>
class Image : public Source
{
public:
    Image() : Source(kColorMt9d001)
    {
        errors = {VY_ERROR_BITMAP, VY_ERROR_BITMAP_SIZE, VY_ERROR_NOT_SUPPORTED};
        // A load fills only the memory whose turn it is, so one good load can't bring back all
        // three, and TearDown leaves that check out.
        isExact = false;
        if (Type == VY_FILE_PNG)
            errors.insert({-1, VY_ERROR_PARAMETER}); // larger than the memory; deeper than can be loaded
        for (const int32_t bits : {24, 32, 8}) {
            Memory& memory = m_memories.emplace_back(Memory{.width = 19, .height = 7, .bits = bits});
            // Lines of 57, 76 and 19 bytes, so that State compares 399 + 532 + 133 = 1064 bytes.
            memory.pitch = memory.width * bits / 8;
            EXPECT_EQ(vy_AllocImageMem(m_handle, 19, 7, bits, &memory.address, &memory.id), 0);
            for (int32_t i = 0; i < memory.pitch * memory.height; ++i)
                memory.address[i] = char(i * i / 7);
        }
    }

    int32_t Save(const fs::path& file) override
    {
        return vy_SaveImageMemEx(m_handle, file.c_str(), m_memories[0].address, m_memories[0].id, Type, 0);
    }

    std::string State() override
    {
        std::string pixels;
        for (const Memory& memory : m_memories)
            pixels.append(memory.address, memory.pitch * memory.height);
        return pixels;
    }

    void Disguise(std::string& file) override
    {
        constexpr size_t kSignature = 8, kFrame = 12; // of a chunk: its length, name and checksum
        // For the other types the condition fails at once and the bytes stay as they are.
        for (size_t at = kSignature; Type == VY_FILE_PNG && at + kFrame <= file.size();) {
            // Only the lower two of the four length bytes are read. If the chunk would then reach
            // past the end, the walk stops and the rest keeps its checksums.
            const size_t length = uint8_t(file[at + 2]) << 8 | uint8_t(file[at + 3]);
            if (at + kFrame + length > file.size())
                return;
            // The sum covers name and data and is stored big-endian behind them. A first chunk
            // with 13 bytes of data starts at 8: 17 bytes from 12 on are summed, the sum goes to
            // 29, and the next chunk starts at 33.
            const uint32_t crc = __builtin_bswap32(Crc32(std::string_view(file).substr(at + 4, 4 + length)));
            std::memcpy(&file[at + 8 + length], &crc, sizeof crc);
            at += kFrame + length;
        }
    }

private:
    int32_t LoadFile(const fs::path& file) override
    {
        const std::wstring name = file.wstring();
        VY_IMAGE_FILE record{.name = name.c_str(), .type = Type};
        Memory made;
        // Four loads make a round: one into each of the three memories, then one with a record
        // that asks for a new memory. The count goes on during live images too, when the new
        // memory is always taken.
        if (const size_t turn = m_loads++ % (m_memories.size() + 1); turn < m_memories.size() && !m_images) {
            EXPECT_EQ(vy_SetImageMem(m_handle, m_memories[turn].address, m_memories[turn].id), 0);
        } else {
            record.memory = &made.address;
            record.id = &made.id;
        }
        const int32_t code = vy_ImageFile(m_handle, VY_IMAGE_FILE_LOAD, &record, sizeof record);
        // A memory made by a successful load belongs to the caller and is freed here, or thousands
        // of copies would pile up. A refused load must not have handed one out.
        if (record.memory && code == 0)
            EXPECT_EQ(vy_FreeImageMem(m_handle, made.address, made.id), 0);
        else
            EXPECT_EQ(made.address, nullptr);
        return code;
    }

    std::vector<Memory> m_memories;
    size_t m_loads = 0;
};

class HotPixelList : public Source
{
public:
    HotPixelList() : Source(kColorMt9d001)
    {
        errors = {-1};
        // A count of four, then four pairs of coordinates.
        Tell(vy_HotPixel, VY_HOT_PIXEL_SET_SOFTWARE, std::array<uint16_t, 9>{4, 0, 0, 2, 0, 30, 40, 900, 7});
    }

    int32_t Save(const fs::path& file) override
    {
        return vy_SaveBadPixelCorrectionTable(m_handle, file.c_str());
    }

    std::string State() override
    {
        uint32_t count = 0;
        if (vy_HotPixel(m_handle, VY_HOT_PIXEL_SOFTWARE_COUNT, &count, sizeof count) != 0)
            return {};
        // Two bytes for the count and four for each pixel: the four pixels of the constructor need
        // 18.
        std::string list(4 * count + 2, 0);
        EXPECT_EQ(vy_HotPixel(m_handle, VY_HOT_PIXEL_GET_SOFTWARE, list.data(), uint32_t(list.size())), 0);
        return list;
    }

private:
    int32_t LoadFile(const fs::path& file) override
    {
        return vy_LoadBadPixelCorrectionTable(m_handle, file.c_str());
    }
};

class ToneCurve : public Source
{
public:
    ToneCurve() : Source(kColorMt9d001)
    {
        errors = {-1};
        // The preset is first made in this record and then set as the camera's curve, which is
        // what Good saves.
        VY_LUT_PRESET negative{.preset = 1};
        EXPECT_EQ(vy_LUT(m_handle, VY_LUT_MAKE_PRESET, &negative, sizeof negative), 0);
        Tell(vy_LUT, VY_LUT_SET, negative.lut);
    }

    int32_t Save(const fs::path& file) override { return WithFile(vy_LUT, VY_LUT_SAVE, file); }

    std::string State() override
    {
        const VY_LUT curve = Curve();
        return {reinterpret_cast<const char*>(curve.points), sizeof curve.points};
    }

    void CheckLoaded() override
    {
        const VY_LUT curve = Curve();
        // Written as comparisons that must hold, so that a coordinate that is not a number fails
        // as well.
        for (const auto& channel : curve.points)
            for (const VY_POINT& point : channel)
                EXPECT_TRUE(point.x >= 0 && point.x <= 1 && point.y >= 0 && point.y <= 1);
    }

private:
    int32_t LoadFile(const fs::path& file) override { return WithFile(vy_LUT, VY_LUT_LOAD, file); }

    VY_LUT Curve()
    {
        VY_LUT curve{};
        EXPECT_EQ(vy_LUT(m_handle, VY_LUT_GET, &curve, sizeof curve), 0);
        return curve;
    }
};

class Sequence : public Source
{
public:
    Sequence() : Source(kMonoImx249, AddSequencer)
    {
        errors = {-1, VY_ERROR_PARAMETER, VY_ERROR_NOT_SUPPORTED};
        fitOneIn = 200;
        comparedOneIn = 8;
        EXPECT_EQ(vy_SetExternalTrigger(m_handle, VY_TRIGGER_SOFTWARE), 0);
        Tell(vy_Sequencer, VY_SEQUENCER_SET_EDIT, uint32_t{1});
        // Eight bytes wide, since Tell passes the size of its argument on to the command.
        for (const uint64_t exposureOrGain : {1, 2}) {
            Tell(vy_Sequencer, VY_SEQUENCER_SELECT_FEATURE, exposureOrGain);
            Tell(vy_Sequencer, VY_SEQUENCER_SET_FEATURE, uint32_t{1});
        }
        // Each set is selected first and stored last, with its gain and path in between. The paths
        // lead to each other: 1 - set is 1 for set 0 and 0 for set 1.
        for (const uint32_t set : {0, 1}) {
            Tell(vy_Sequencer, VY_SEQUENCER_SELECT, set);
            EXPECT_EQ(vy_SetHardwareGain(m_handle, 10 + set, VY_KEEP, VY_KEEP, VY_KEEP), 0);
            Tell(vy_Sequencer, VY_SEQUENCER_SET_PATH, VY_PATH{0, 1 - set, 2, 3});
            EXPECT_EQ(vy_Sequencer(m_handle, VY_SEQUENCER_STORE, nullptr, 0), 0);
        }
    }

    int32_t Save(const fs::path& file) override { return WithFile(vy_Sequencer, VY_SEQUENCER_SAVE, file); }
    // The surplus set stands behind all the proper ones, so the reader gets to it only after
    // following those. The closing tag must be in the file, or insert throws.
    std::string Unfit(std::string good) override { return good.insert(good.find("</Sets>"), "<Set/>"); }

private:
    // Gives every request with this code the same four words, whatever it asks for, and reports
    // success. The buffer has to hold 16 bytes.
    static void AddSequencer(sim::Camera& camera)
    {
        constexpr uint32_t kGetFeature = 0x222214;
        camera.Answer(kGetFeature, [](std::span<uint8_t> buffer) {
            const uint32_t capabilities[]{0, 1, 12, 0x281802};
            std::memcpy(buffer.data(), capabilities, sizeof capabilities);
            return 0;
        });
    }

    int32_t LoadFile(const fs::path& file) override
    {
        return WithFile(vy_Sequencer, VY_SEQUENCER_LOAD, file);
    }
};

class ParameterFile : public Source
{
public:
    ParameterFile() : Source(kColorMt9d001)
    {
        errors = {VY_ERROR_CAMERA_TYPE, VY_ERROR_FILE_OPEN};
        fitOneIn = 20;
        comparedOneIn = 8;
        EXPECT_EQ(vy_SetHardwareGain(m_handle, 30, 20, 10, 40), 0);
    }

    int32_t Save(const fs::path& file) override { return vy_SaveParameters(m_handle, file.c_str()); }
    // Text that stops early can still be a valid shorter file, so a cut one may be taken.
    bool HasEnd() const override { return false; }
    // Spoils the first name that begins with these letters. They must occur in the file, or
    // replace throws.
    std::string Unfit(std::string good) override { return good.replace(good.find("VY"), 2, "XY"); }

private:
    int32_t LoadFile(const fs::path& file) override { return vy_LoadParameters(m_handle, file.c_str()); }
};

// A cut one was written only in part.
class CameraSet : public ParameterFile
{
public:
    CameraSet()
    {
        // The base constructor has run by now, so this replaces its errors, while its
        // comparedOneIn stays in force.
        errors = {VY_ERROR_NO_PARAMETER_SET, VY_ERROR_CRC, VY_ERROR_CAMERA_TYPE};
        fitOneIn = 100;
    }

    bool HasEnd() const override { return true; }

    // Saves into the camera's own memory and reads the raw block back from the simulation: set 2
    // takes the bytes from 512 to 1023.
    std::string Good() override
    {
        EXPECT_EQ(vy_SaveParameters(m_handle, "/cam/set2"), 0);
        const std::vector<uint8_t> block = m_camera.ReadMemory(kParameterSets, kSize, kSize);
        return {block.begin(), block.end()};
    }

    // Brings the block to its full size and puts the sum of the first 508 bytes into the last
    // four.
    void Disguise(std::string& block) override
    {
        block.resize(kSize);
        const uint32_t crc = Crc32(std::string_view(block).substr(0, kSize - sizeof crc));
        std::memcpy(&block[kSize - sizeof crc], &crc, sizeof crc);
    }

    int32_t Load(const std::string& bytes) override
    {
        std::vector<uint8_t> block(bytes.begin(), bytes.end());
        // What a cut block lacks is filled with 0xFF instead of keeping bytes of the previous one;
        // what damage has added beyond 512 bytes is dropped.
        block.resize(kSize, 0xFF);
        m_camera.WriteMemory(kParameterSets, kSize, block);
        return vy_LoadParameters(m_handle, "/cam/set2");
    }

private:
    static constexpr uint32_t kParameterSets = 4, kSize = 512;
};

// A share of the work on one format, so that the shares run side by side.
struct Share
{
    const char* format;
    std::unique_ptr<Source> (*make)();
    // A share takes the lengths and copies number, number + of, number + 2 * of and so on.
    // Together the shares of a format cover each of them once.
    int of = 1, number = 0;
};

// GoogleTest finds this by its name and makes the test names from it, such as Sequence3, so it may
// print only letters and digits.
void PrintTo(const Share& share, std::ostream* text)
{
    *text << share.format << share.number;
}

template <class Format>
std::unique_ptr<Source> Make()
{
    return std::make_unique<Format>();
}

// Each entry stands for share 0. The saving test walks this table directly and so does its work
// once for each format, not once for each share.
const Share kFormats[] = {
    {"Bmp", Make<Image<VY_FILE_BMP>>},    {"Png", Make<Image<VY_FILE_PNG>>},
    {"Jpeg", Make<Image<VY_FILE_JPEG>>},  {"Raw", Make<Image<VY_FILE_RAW>>},
    {"HotPixelList", Make<HotPixelList>}, {"ToneCurve", Make<ToneCurve>, 2},
    {"Sequence", Make<Sequence>, 4},      {"ParameterFile", Make<ParameterFile>, 6},
    {"CameraSet", Make<CameraSet>, 3},
};

std::vector<Share> Shares()
{
    std::vector<Share> shares;
    // The copy is on purpose, as its number is counted up while the table stays as it is. The
    // result is 20 shares.
    for (Share share : kFormats)
        for (; share.number < share.of; ++share.number)
            shares.push_back(share);
    return shares;
}

struct DamagedInput : testing::TestWithParam<Share>
{
    // Whether the bytes were taken.
    bool Try(const std::string& bytes)
    {
        const int32_t code = source->Load(bytes);
        // A load that was taken may have changed the state, so what it left is what later refusals
        // are compared with.
        if (code == 0) {
            source->CheckLoaded();
            state = source->State();
            return true;
        }
        EXPECT_TRUE(source->errors.contains(code)) << "error " << code;
        if (++refusals % source->comparedOneIn == 0)
            EXPECT_EQ(source->State(), state) << "after error " << code;
        return false;
    }

    void TearDown() override
    {
        // Catches what a refusal changed after the last comparison, where only one in several is
        // compared.
        EXPECT_EQ(source->State(), state);
        if (!source->isExact)
            return;
        // After all the damage the good bytes must still load and bring back the very first state.
        EXPECT_EQ(source->Load(good), 0);
        EXPECT_EQ(source->State(), first);
    }

    // The order of these members matters: good is made by source, first is read once good has been
    // saved, and state starts as a copy of first.
    const std::unique_ptr<Source> source = GetParam().make();
    const std::string good = source->Good(), first = source->State();
    std::string state = first;
    uint32_t refusals = 0;
};

TEST_P(DamagedInput, CutOrChanged)
{
    const Share& share = GetParam();
    for (size_t length = share.number; length < good.size(); length += share.of) {
        const bool isTaken = Try(good.substr(0, length));
        // Of a format with an end, only the copy that lacks the last byte may be taken: out of 900
        // bytes 899 may pass, 898 may not.
        EXPECT_FALSE(isTaken && source->HasEnd() && length + 1 < good.size()); // a last line feed may lack
        ASSERT_FALSE(HasFailure()) << "cut at " << length;
    }
    const std::string unfit = source->Unfit(good);
    for (int copy = share.number; copy < kCopies; copy += share.of) {
        // Seeded with its own number, a copy comes out the same however the work is shared, and a
        // reported one can be repeated alone.
        std::mt19937 random(copy);
        std::string bytes = Damage(random() % source->fitOneIn == 0 ? good : unfit, random);
        if (random() % 2)
            source->Disguise(bytes);
        Try(bytes);
        ASSERT_FALSE(HasFailure()) << "copy " << copy;
    }
}

INSTANTIATE_TEST_SUITE_P(, DamagedInput, testing::ValuesIn(Shares()), testing::PrintToStringParamName());

// ---- Known kinds of damage, while live images arrive

using Edit = std::function<void(std::string&)>;

// Writes the values one behind the other, each as wide as its type: Put(28, uint16_t{4}) changes
// two bytes, Put(18, 0) four. The bytes are not made longer, so the place has to exist.
Edit Put(size_t at, auto... values)
{
    return [=](std::string& bytes) {
        size_t place = at;
        ((std::memcpy(&bytes[place], &values, sizeof values), place += sizeof values), ...);
    };
}

// Changes the first occurrence only. If the old text is missing, replace throws, so an edit can't
// silently do nothing.
Edit Replace(std::string old, std::string text)
{
    return [=](std::string& bytes) { bytes.replace(bytes.find(old), old.size(), text); };
}

// Also lengthens, with zeros: the parameter file that is too large is made this way.
Edit Cut(size_t length)
{
    return [=](std::string& bytes) { bytes.resize(length); };
}

struct Refusal
{
    const char* what;
    Edit edit;
    int32_t error;
};

template <class Format>
void ExpectRefusals(const std::vector<Refusal>& refusals)
{
    const std::unique_ptr<Source> source = Make<Format>();
    // This changes the image area, which is part of what some formats save. The good bytes and the
    // state are therefore taken afterwards.
    source->StartLive();
    const std::string good = source->Good(), state = source->State();
    for (const Refusal& refusal : refusals) {
        std::string bytes = good;
        refusal.edit(bytes);
        EXPECT_EQ(source->Load(bytes), refusal.error) << refusal.what;
        EXPECT_EQ(source->State(), state) << refusal.what;
    }
    EXPECT_TRUE(source->ImagesGoOn());
}

TEST(DamagedBesideLiveImages, Images)
{
    // The height follows the width, so two numbers set both. 65537 * 65536 is 2^32 + 65536, of
    // which 32 bits keep only 65536.
    constexpr size_t kWidth = 18, kBits = 28, kCompression = 30;
    ExpectRefusals<Image<VY_FILE_BMP>>({
        {"half a header", Cut(40), VY_ERROR_BITMAP},
        {"no width", Put(kWidth, 0), VY_ERROR_BITMAP},
        {"four bits", Put(kBits, uint16_t{4}), VY_ERROR_BITMAP},
        {"run lengths", Put(kCompression, 1), VY_ERROR_BITMAP},
        {"a size that is small in 32 bits", Put(kWidth, 65537, 65536), VY_ERROR_BITMAP},
    });
    // The checksums are not made to fit here, so they alone can give the changed pixel away.
    ExpectRefusals<Image<VY_FILE_PNG>>({
        {"half a signature", Cut(4), VY_ERROR_BITMAP},
        {"a wrong pixel", Put(100, 0), VY_ERROR_BITMAP},
    });
    // The explicit length keeps the zero bytes. The replacement asks for 65500 by 65500 pixels,
    // about 4.29 billion.
    const std::string size("\x08\0\x07\0\x13", 5); // bits, height and width
    ExpectRefusals<Image<VY_FILE_JPEG>>({
        {"no end, of which the decoder only warns", Cut(700), VY_ERROR_BITMAP},
        {"four gigapixels", Replace(size, "\x08\xFF\xDC\xFF\xDC"), VY_ERROR_BITMAP},
    });
}

TEST(DamagedBesideLiveImages, HotPixelLists)
{
    // The good list holds four pixels, so a count of 5 is the smallest that promises too much.
    ExpectRefusals<HotPixelList>({
        {"marker", Put(11, 'x'), -1},
        {"header size", Put(12, 97), -1},
        {"version", Put(16, 2), -1},
        {"sensor", Put(20, kMonoImx249), -1},
        {"count", Put(100, 65536), -1},
        {"entry size", Put(104, 3), -1},
        {"one entry more than there is", Put(100, 5), -1},
    });
}

TEST(DamagedBesideLiveImages, ToneCurves)
{
    std::string deep;
    // Each round wraps the text in one more element of seven characters. The result has 56,000
    // bytes, fewer than the 65,536 spaces of the case before it, but 8000 levels.
    for (int i = 0; i < 8000; ++i)
        deep = "<a>" + deep + "</a>";
    ExpectRefusals<ToneCurve>({
        {"too large", Replace("<All>", "<All>" + std::string(65536, ' ')), -1},
        {"too deep", Replace("<All>", "<All>" + deep), -1},
        {"below 0", Replace("<Value_5>", "<Value_5>-"), -1},
        {"above 1", Replace("<Value_5>", "<Value_5>1"), -1},
        {"other count", Replace(">64<", ">128<"), -1},
        {"no word on channels", Replace("<ChannelsEqual>1</ChannelsEqual>", ""), -1},
    });
}

TEST(DamagedBesideLiveImages, Parameters)
{
    ExpectRefusals<ParameterFile>({
        {"too large", Cut((1 << 20) + 1), VY_ERROR_FILE_OPEN},
        {"no sensor", Replace("Sensor=", "Senior="), VY_ERROR_CAMERA_TYPE},
        {"another sensor", Replace("Sensor=", "Sensor=X"), VY_ERROR_CAMERA_TYPE},
    });
    // The wrong tag spoils the checksum too, yet has an error of its own, so the tag must be
    // looked at first.
    ExpectRefusals<CameraSet>({
        {"tag", Put(0, 'X'), VY_ERROR_NO_PARAMETER_SET},
        {"checksum", Put(100, 99), VY_ERROR_CRC},
    });
}

// ---- Saving

TEST(DamagedSaving, LeavesOldFilesAsTheyWere)
{
    for (const Share& format : kFormats) {
        SCOPED_TRACE(format.format);
        const std::unique_ptr<Source> source = format.make();
        // A folder of its own, because the input and the saved file of the source lie in the one
        // above and would be counted at the end.
        const fs::path folder = source->folder.Path() / "own", file = folder / "old";
        fs::create_directory(folder);
        source->folder.Write("own/old", "precious");
        fs::permissions(file, fs::perms::owner_read | fs::perms::owner_write);
        // The temporary lives until the end of the whole expression, so the disk is full during
        // this Save and has room again for the next one.
        EXPECT_NE((FullDisk(), source->Save(file)), 0);
        EXPECT_EQ(source->folder.Read("own/old"), "precious");

        EXPECT_EQ(source->Save(file), 0);
        EXPECT_NE(source->folder.Read("own/old"), "precious");
        EXPECT_EQ(fs::status(file).permissions(), fs::perms::owner_read | fs::perms::owner_write);
        EXPECT_EQ(std::distance(fs::directory_iterator(folder), {}), 1) << "nothing is left behind";
    }
}

}
