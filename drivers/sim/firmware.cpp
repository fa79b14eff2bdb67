/*
 * Keeps the device features that were set and applies them to the sensor's output. SetFeature
 * stores the raw parameters by group and also turns some into tables, switches and lists;
 * GetFeature reads them back or answers from the board's capabilities. Process then only reads
 * this state: it places the corrected pixels, shapes the axes, and adds gains, test image, table
 * and matrix. Groups such as crop and line scan are not decoded until an image needs them.
 */
#include "drivers/sim/firmware.h"

#include <algorithm>
#include <numeric>

namespace sim {
namespace {

constexpr uint32_t kValid = 1; // in the id of an answer

// Bit n stands for the factor n + 1.
constexpr uint16_t kBinningFactors = 0x000B;     // up to 4, without 3
constexpr uint16_t kSubsamplingFactors = 0x80BF; // up to 6, 8 and 16

// As the C interface names them; older boards go by the place in this list.
constexpr uint32_t kTestImages[]{0x20, 0x40, 0x80, 0x100, 0x8000, 0x400000, 0x800000};
// An index into kTestImages, so it has to change if the list is reordered.
constexpr size_t kMovingRamp = 2;

// But for the ramp they are grey stripes, each of another width.
std::function<double(int, int)> TestImage(size_t place, uint32_t number)
{
    // Moves by one step with each image number: in image 3 the pixel at 10, 20 has 33 / 255.
    if (place == kMovingRamp)
        return [number](int x, int y) { return (x + y + number) % 256 / 255.0; };
    // Eight levels from 0 to 1, then again from the start. The first place has stripes of 4
    // columns, so column 9 is in stripe 2 and gets 2 / 7.
    return [width = 4 * (static_cast<int>(place) + 1)](int x, int) { return x / width % 8 / 7.0; };
}

}

// ---- Device features

void Firmware::SetFeature(const FeatureHeader& header, std::span<const uint8_t> parameters)
{
    const auto word = [&](size_t n) { return Load<uint32_t>(parameters, 4 * n); };
    // Replaces the group's earlier parameters entirely, also for the groups decoded below. Setting
    // hands these bytes to GetFeature and to the image methods.
    m_features[header.group].assign(parameters.begin(), parameters.end());
    switch (header.group) {
    case kCapabilityGroup: // switches features: their new state, and which are meant
        if (word(1) & capability::HotPixelCorrection)
            m_correctsHotPixels = word(0) & capability::HotPixelCorrection;
        break;
    case capability::HotPixelCorrection:
        LoadHotPixels(parameters);
        m_correctsHotPixels = header.id & FeatureHeader::kOn;
        break;
    case capability::LookupTable:
        LoadTable(header.id & FeatureHeader::kOn, parameters);
        break;
    case capability::ColourCorrection:
        LoadMatrix(header.id & FeatureHeader::kOn, parameters);
        break;
    case capability::TestImages:
        ChooseTestImage(header.id & FeatureHeader::kOn, parameters);
        break;
    case capability::Prescalers:
        // A new prescaler starts a new count; triggers held back under the old one do not add to
        // it.
        m_triggers = 0;
        break;
    case capability::Sequencer:
        sequencer.Command(word(0), word(1));
        break;
    }
}

void Firmware::LoadHotPixels(std::span<const uint8_t> parameters)
{
    struct Chunk
    {
        uint32_t command, total, reserved, first, count; // of the words
        uint16_t words[200];
    };
    constexpr uint32_t end = 7, mostWords = 2 * 1023;
    const auto chunk = Load<Chunk>(parameters, 0);
    // The list comes in chunks, each with its own place, and the end command cuts it to its true
    // length. Until then it has the full 2046 words, with zeros where nothing has been written.
    if (chunk.command == end) {
        m_hotPixelWords.resize(std::min(chunk.total, mostWords));
    } else if (chunk.count <= std::size(chunk.words) && chunk.first <= mostWords - chunk.count) {
        // Full length first, so that chunks can come in any order; resize keeps the words already
        // there. The count is tested before it is subtracted above, so the unsigned difference
        // cannot wrap.
        m_hotPixelWords.resize(mostWords);
        std::copy_n(chunk.words, chunk.count, m_hotPixelWords.begin() + chunk.first);
    }
}

// One call brings 64 of the 128 entries of each colour, so a whole table takes two. Command 0x12
// fills entries 64 to 127 from each colour's own values; without 0x2 all three get the first row.
// The entries are stored even when the table is switched off.
void Firmware::LoadTable(bool on, std::span<const uint8_t> parameters)
{
    constexpr uint32_t eachColour = 0x2, upperHalf = 0x10; // of the command
    constexpr size_t entries = 64;
    struct Half
    {
        uint32_t command;
        uint16_t values[3][entries];
    };
    const auto half = Load<Half>(parameters, 0);
    for (size_t colour = 0; colour < m_table.size(); ++colour)
        std::ranges::copy(half.values[half.command & eachColour ? colour : 0],
                          m_table[colour].begin() + (half.command & upperHalf ? entries : 0));
    m_usesTable = on && Has(capability::LookupTable);
}

void Firmware::LoadMatrix(bool on, std::span<const uint8_t> parameters)
{
    constexpr int32_t one = 256, signBit = 0x800; // of 12 bits
    ColourMatrix matrix;
    for (size_t n = 0; n < 9; ++n) {
        const auto value = Load<int32_t>(parameters, 4 * (n + 1));
        // Flipping the sign bit and subtracting it extends 12 bits to a signed number: 0xF00
        // becomes 0x700 - 0x800 = -256, thus -1.0, and 0x100 becomes 1.0. This needs the bits
        // above the twelfth to be zero. Word 0 is skipped; the nine values follow row by row.
        matrix[n / 3][n % 3] = double((value ^ signBit) - signBit) / one;
    }
    m_mixture = on && Has(capability::ColourCorrection) ? std::optional(matrix) : std::nullopt;
}

void Firmware::ChooseTestImage(bool on, std::span<const uint8_t> parameters)
{
    const bool byPlace = parameters.size() == 2 * sizeof(uint32_t);
    // Two words carry the place in the second; any other size carries a number to be looked up, so
    // 0x100 gives place 3. A number not in the list gives the list's length, which switches the
    // test image off just as a place out of range does.
    const size_t place = byPlace
                             ? Load<uint32_t>(parameters, 4)
                             : std::ranges::find(kTestImages, Load<uint32_t>(parameters, 0)) - kTestImages;
    m_testImage = on && place < std::size(kTestImages) ? std::optional(place) : std::nullopt;
}

// Most groups read back what was set.
void Firmware::GetFeature(FeatureHeader& header, Buffer parameters) const
{
    const bool has = Has(header.group);
    switch (header.group) {
    case kCapabilityGroup:
        header.id |= kValid;
        return Store(parameters, 0, m_board.capabilities);
    case capability::BinningX:
    case capability::BinningY:
        return Store<uint16_t>(parameters, 0, has ? kBinningFactors : 0);
    case capability::SubsamplingX:
    case capability::SubsamplingY:
        return Store<uint16_t>(parameters, 0, has ? kSubsamplingFactors : 0);
    case capability::TestImages:
        // Each number is a single bit of its own, so their sum is the mask of all of them.
        return Store(parameters, 8, has ? std::reduce(kTestImages, std::end(kTestImages)) : 0);
    case capability::Prescalers: // lines, frames
        for (const size_t offset : {0, 4})
            Store(parameters, offset, std::max(Load<uint32_t>(Setting(header.group), offset), 1u));
        return;
    case capability::Sequencer: {
        constexpr uint32_t status = 8;
        return Store(parameters, 4, Load<uint32_t>(parameters, 0) == status ? sequencer.CurrentSet() : 0);
    }
    default:
        const auto set = Setting(header.group);
        // Copies no more than both sides hold. The rest of the caller's buffer stays as it was,
        // and all of it if the group was never set.
        std::copy_n(set.begin(), std::min(set.size(), parameters.size()), parameters.begin());
    }
}

std::span<const uint8_t> Firmware::Setting(uint32_t group) const
{
    // Looks up without inserting. The result is a view into the stored bytes and must not be kept
    // beyond the next SetFeature of that group.
    const auto set = m_features.find(group);
    return set == m_features.end() ? std::span<const uint8_t>() : set->second;
}

// ---- Images

bool Firmware::PassesTrigger()
{
    // With a prescaler of 3 the counts 1 and 2 are held back and the third passes and starts anew.
    // 0 and 1 let every trigger through.
    if (++m_triggers < Load<uint32_t>(Setting(capability::Prescalers), 4))
        return false;
    m_triggers = 0;
    return true;
}

Delivery Firmware::Process(Output output, const Situation& situation) const
{
    // Has to come before Shape, which replaces the axes that lead from the board's count back to
    // the sensor's pixels.
    std::vector<Pixel> corrected = CorrectedPixels(output, situation);
    Shape(output, situation);
    if (const auto set = Setting(capability::ColourGains); !set.empty()) {
        // 256 stands for 1, so 384 gives 1.5. The result multiplies the sensor's gains and does
        // not replace them.
        const auto gain = [&](size_t offset) { return Load<uint32_t>(set, offset) / 256.0; };
        output.gains = output.gains * Gains{gain(4), gain(8), gain(12)};
    }
    if (m_testImage)
        output.testImage = TestImage(*m_testImage, situation.number);
    return {.output = std::move(output),
            .correctedPixels = std::move(corrected),
            .table = m_usesTable ? std::optional(m_table) : std::nullopt,
            .mixture = m_mixture};
}

// The board counts the pixels that its crop leaves, beginning with the configured start.
std::vector<Pixel> Firmware::CorrectedPixels(const Output& output, const Situation& situation) const
{
    std::vector<Pixel> pixels;
    if (!m_correctsHotPixels || !Has(capability::HotPixelCorrection))
        return pixels;
    const Axis columns = Cropped(output.columns, capability::CropX);
    const Axis rows = Cropped(output.rows, capability::CropY);
    // Words go in pairs, and an odd last one is ignored. With startX 100 a word of 130 is place 30
    // of the cropped columns, and columns[30] gives the sensor's own column. Signed numbers let
    // positions before the start come out negative and be dropped.
    for (size_t n = 0; n + 1 < m_hotPixelWords.size(); n += 2) {
        const int y = m_hotPixelWords[n] - static_cast<int>(situation.config.geometry.startY);
        const int x = m_hotPixelWords[n + 1] - static_cast<int>(situation.config.geometry.startX);
        if (x >= 0 && x < columns.Count() && y >= 0 && y < rows.Count())
            pixels.push_back({columns[x], rows[y]});
    }
    return pixels;
}

Axis Firmware::Cropped(const Axis& axis, uint32_t group) const
{
    const auto count = Load<uint16_t>(Setting(group), 2);
    // The start comes first, then the count; a count of 0 means no crop.
    return count == 0 ? axis : axis.Cut(Load<uint16_t>(Setting(group), 0), count);
}

void Firmware::Shape(Output& output, const Situation& situation) const
{
    Axis columns = Cropped(output.columns, capability::CropX);
    Axis rows = Cropped(output.rows, capability::CropY);

    // Line scan: so many frames of the sensor make one image.
    const auto scan = Setting(capability::LineScan);
    if (const auto frames = Load<uint16_t>(scan, 0); frames > 1) {
        // Held to 65535 rows: 100 frames of 1000 rows do not give 100000. The period still grows
        // by all the frames.
        rows = rows.RepeatedTo(std::min(rows.Count() * frames, int{UINT16_MAX}));
        output.periodMs *= frames;
    }

    const auto reduced = [&](const Axis& axis, SensorFactor binning, SensorFactor subsampling) {
        const int factor = ConfiguredFactor(binning.value, subsampling.value);
        return axis.Reduced(factor, m_sensor.colour ? kInPairs : kSingly);
    };
    const CaptureGeometryRecord& geometry = situation.config.geometry;
    // Taken off after the crop and before the reduction, so extraColumns counts columns that are
    // not yet binned.
    columns = columns.Cut(static_cast<int>(geometry.extraColumns), columns.Count());
    output.columns = reduced(columns, geometry.binningHorizontal, geometry.subsamplingHorizontal);
    output.rows = reduced(rows, geometry.binningVertical, geometry.subsamplingVertical);
}

}
