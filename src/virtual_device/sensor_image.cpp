// What becomes of the pixels in the camera: their format, colour matrices, lookup table and test images.
#include "virtual_device/sensor.h"

#include "camera/parameter_record.h"
#include "img/genicam_formats.h"
#include "img/pixel_types.h"
#include "zent/ipl/library.h"

#include <algorithm>
#include <cmath>

namespace virtual_device::zent {
namespace {

// Reads and writes the GenICam features that shape the pixels. The formats are asked for once and
// kept in m_formats; setting a pixel type goes from its index to a format name, and from there to
// an entry that the camera offers. The matrices and the lookup table lie behind selectors, so an
// entry or index has to be selected before the value node is read or written. Failures inside the
// helpers travel up to the enclosing Answer, which turns them into a return code.
struct TestPattern
{
    const char* entry;
    uint32_t image; // VY_TEST_IMAGE_...
};
// Both directions use this table: GetSupportedTestImages collects the bits of the entries that the
// camera has, and SetTestImage looks for the row with exactly the wanted value.
constexpr TestPattern kTestPatterns[] = {
    {"Off", VY_TEST_IMAGE_OFF},
    {"GreyHorizontalRamp", VY_TEST_IMAGE_HORIZONTAL_RAMP},
    {"GreyDiagonalRampMoving", VY_TEST_IMAGE_MOVING_RAMP},
    {"SequencePattern1", 0x400},
    {"SequencePattern2", 0x800},
    {"FPGAWhite", VY_TEST_IMAGE_WHITE},
    {"FPGAVerticalGrayscale", VY_TEST_IMAGE_VERTICAL_GREYS},
    {"FPGAChessboard", 0x80000000},
    {"FPGABlack", VY_TEST_IMAGE_BLACK},
    {"FPGAGrayscale", VY_TEST_IMAGE_GREYS},
    {"FPGAColorStripe", VY_TEST_IMAGE_COLOR_STRIPES},
};

// The wanted one of the camera's formats, or what the image-processing library turns into it; empty: none.
std::string ChooseFormat(std::span<const std::string> offered, std::string_view wanted)
{
    const auto isOffered = [&](std::string_view name) { return std::ranges::count(offered, name) != 0; };
    if (isOffered(wanted))
        return std::string(wanted);
    // Another format is of use only if the library can convert it, so without the library just an
    // exact match counts.
    if (!::zent::ipl::IsIplAvailable())
        return {};
    const std::span<const std::string_view> others = PixelFormatAliases(wanted);
    // The search follows the order of the aliases, not that of the camera, so the first alias on
    // offer wins.
    const auto other = std::ranges::find_if(others, isOffered);
    return other == others.end() ? std::string() : std::string(*other);
}

// Of the matrix that is selected.
ColorMatrix ReadMatrix(const EnumerationNode& selector, const FloatNode& value)
{
    ColorMatrix matrix{};
    for (const EnumerationEntryNode& entry : selector.Entries()) {
        const std::string name = entry.SymbolicValue(); // "Gain12": second row, third column
        // A character below '0' wraps round to a huge size_t and fails the check for row < 3, like
        // one above '2'. "Gain12" gives row 1 and column 2, which is element 3 * 1 + 2 = 5. The
        // selector stays at the last entry read.
        const size_t row = name.size() == 6 ? name[4] - '0' : 3, column = row < 3 ? name[5] - '0' : 3;
        Require(name.starts_with("Gain") && row < 3 && column < 3, kFailure);
        selector.SetCurrentEntry(name);
        matrix[3 * row + column] = value.Value();
    }
    return matrix;
}

// Of the lookup table; 0 where the camera tells an absurd one.
int64_t EntryCount(const IntegerNode& index)
{
    // The index counts from 0, so a maximum of 1023 means 1024 entries. Callers take 0 as "no
    // usable table".
    const int64_t last = index.Maximum();
    return last >= 0 && last < INT32_MAX ? last + 1 : 0;
}

}

// ---- Pixel formats

const Sensor::Formats& Sensor::AskForFormats()
{
    // A second call doesn't ask the camera again. A camera without PixelFormat is remembered too,
    // with an empty list of names.
    if (m_formats)
        return *m_formats;
    Formats formats;
    if (const auto node = FindIfPresent<EnumerationNode>(Features(), "PixelFormat"))
        formats.names = AvailableEntries(*node);
    formats.pixelTypes = PixelTypeMaskFromFormatNames(formats.names);
    formats.packed =
        std::ranges::any_of(formats.names, [](auto& name) { return name.ends_with("10g40ORX"); });
    return m_formats.emplace(std::move(formats));
}

int Sensor::GetPixelTypes(uint64_t* pixelTypes)
{
    return Answer([&] { *pixelTypes = AskForFormats().pixelTypes; });
}

int Sensor::SetPixelFormat(uint64_t pixelType)
{
    const auto set = [&] {
        const Formats& formats = AskForFormats();
        uint32_t index = 0;
        // Bits outside the camera's mask are refused before the index is looked up, so a type that
        // the camera can't deliver never reaches ChooseFormat.
        Require(!(pixelType & ~formats.pixelTypes) && FindPixelTypeIndex(pixelType, &index), kFailure);
        const std::string name =
            ChooseFormat(formats.names, FormatNameOfPixelTypeIndex(index, m_state.color));
        Require(!name.empty(), kFailure);
        const EnumerationNode node = Needed<EnumerationNode>("PixelFormat");
        // The entry is written through WriteStopped, as are the other settings here that go
        // through that helper.
        WriteStopped(node, [&] { node.SetCurrentEntry(name); });
    };
    return Answer(set, kIoFailed);
}

// ---- Colour matrices

int Sensor::GetColorCorrectionMatrix(uint32_t* kinds, std::array<ColorCorrectionSet, 3>& sets)
{
    // The base class fills in its answer first. A camera without the three nodes keeps that, and
    // otherwise the camera's own matrices are added or put over it.
    CCamera::GetColorCorrectionMatrix(kinds, sets);
    return Answer([&] {
        if (!Features().HasNodes("ColorCorrectionMatrix", "ColorCorrectionMatrixValueSelector",
                                 "ColorCorrectionMatrixValue"))
            return;
        const EnumerationNode selected = Needed<EnumerationNode>("ColorCorrectionMatrix");
        const EnumerationNode selector = Needed<EnumerationNode>("ColorCorrectionMatrixValueSelector");
        const FloatNode value = Needed<FloatNode>("ColorCorrectionMatrixValue");

        // Reading a matrix means selecting it, which changes what the camera is set to. The
        // selection is therefore noted here and put back afterwards.
        const std::string before = selected.Value();
        // This inner Answer holds back a failure as a code, so that the old selection is restored
        // in any case. Check then passes the failure on to the outer Answer.
        const int code = Answer([&] {
            uint32_t kind = 1;
            for (const char* name : {"Normal", "BG40", "HQ"}) {
                if (selected.HasEntry(name)) {
                    selected.SetCurrentEntry(name);
                    *kinds |= kind;
                    // The kinds 1, 2 and 4 are bits, and halving them gives the places 0, 1 and 2
                    // in sets. The gains are those stored in m_state, not read anew.
                    sets[kind / 2] = {ReadMatrix(selector, value), m_state.gains[Red], m_state.gains[Green],
                                      m_state.gains[Blue]};
                }
                // Doubled for a missing entry too, so that each name keeps its own bit.
                kind *= 2;
            }
        });
        selected.SetCurrentEntry(before);
        Check(code);
    });
}

// ---- Lookup table

int Sensor::HasHardwareLut()
{
    bool has = false;
    // The code from Answer is dropped on purpose of the flag: if the selector is missing, has
    // stays false and the method returns 0.
    Answer([&] { has = Needed<EnumerationNode>("LUTSelector").HasEntry("Raw"); });
    return has;
}

// The camera takes every so many-th entry of a longer table. One that doesn't divide evenly is not written.
int Sensor::SetHardwareLut(uint32_t on, uint32_t load, const int16_t* table, uint32_t entries)
{
    return Answer([&] {
        if (!Features().HasNodes("LUTIndex", "LUTValue", "LUTEnable"))
            return;
        const BooleanNode enable = Needed<BooleanNode>("LUTEnable");
        // Switching off a table that can't be reached at the moment is no failure, as there is
        // nothing to do.
        if (!on && enable.AccessStatus() == NodeAccessStatus::NotAvailable)
            return;
        // LUTIndex and LUTValue refer to the selected table, so this has to come before the length
        // is asked for.
        Needed<EnumerationNode>("LUTSelector").SetCurrentEntry("Raw");
        const IntegerNode index = Needed<IntegerNode>("LUTIndex"), value = Needed<IntegerNode>("LUTValue");
        const int64_t length = EntryCount(index);
        if (load && length > 0 && length <= entries && entries % length == 0) {
            // With 4096 entries given and 1024 in the camera the step is 4: the camera gets
            // table[0], table[4] and so on up to table[4092].
            const int64_t step = entries / length;
            const int64_t lowest = value.Minimum(), highest = value.Maximum();
            for (int64_t i = 0; i < length; ++i) {
                index.SetValue(i);
                // The value is held within the node's limits, which were read once before the loop
                // to save requests.
                value.SetValue(std::clamp<int64_t>(table[i * step], lowest, highest));
            }
        }
        // Comes after the loading, so a table that was off isn't switched on before its entries
        // are written. It also runs when nothing was loaded.
        enable.SetValue(on != 0);
    });
}

// The gamma of the camera's table, unless that has another curve.
void Sensor::AskForGamma(CameraParameterRecord& record) const
{
    constexpr double white = 4096; // in the library's tables
    if (!Features().HasNodes("LUTIndex", "LUTValue", "LUTEnable") ||
        !TrySetEnumerationEntry(Features(), "LUTSelector", "Raw"))
        return;
    // With the table off, pixels pass unchanged, which is a gamma of 1. If the nodes are missing,
    // the record gets no gamma at all.
    if (!ReadIfReadable<BooleanNode>(Features(), "LUTEnable").value_or(false))
        return Provide(record, &CameraParameterRecord::Gamma, 1);
    const IntegerNode index = Needed<IntegerNode>("LUTIndex"), value = Needed<IntegerNode>("LUTValue");
    const int64_t length = EntryCount(index);
    const auto gammaAt = [&](double input) {
        index.SetValue(static_cast<int64_t>(length * input));
        // Solves value / white = input ^ (1 / gamma) for gamma. At input 0.25 a value of 2048
        // gives log(0.25) / log(0.5) = 2. A value of 0 or of white itself gives no positive
        // result, which the caller sorts out.
        const double gamma = std::log(input) / std::log(static_cast<double>(value.Value()) / white);
        // Rounded to hundredths, so that the two samples can be compared for equality in spite of
        // the table's whole numbers.
        return std::round(gamma * 100) / 100;
    };
    // Below four entries the index for 0.25 would fall to 0, so no gamma is worked out.
    const double gamma = length < 4 ? 0 : gammaAt(0.5);
    // Two points must agree before the curve counts as a gamma. Otherwise the record stays without
    // one.
    if (gamma > 0 && gamma == gammaAt(0.25))
        Provide(record, &CameraParameterRecord::Gamma, gamma);
}

// ---- Test images

int Sensor::GetSupportedTestImages(uint32_t* images)
{
    *images = 0;
    return Answer([&] {
        const auto node = FindIfPresent<EnumerationNode>(Features(), "TestPattern");
        if (!node)
            return;
        for (const auto& [entry, image] : kTestPatterns) {
            // Entries that the camera has but the table doesn't know are not reported.
            if (node->HasEntry(entry))
                *images |= image;
        }
    });
}

int Sensor::SetTestImage(uint32_t image, uint32_t)
{
    return Answer([&] {
        const auto node = FindIfPresent<EnumerationNode>(Features(), "TestPattern");
        // The whole value is compared, so several bits together are not taken apart. Without a
        // matching row nothing is written.
        const auto pattern = std::ranges::find(kTestPatterns, image, &TestPattern::image);
        if (node && pattern != std::end(kTestPatterns))
            WriteStopped(*node, [&] { node->SetCurrentEntry(pattern->entry); });
    });
}

}
