/*
 * Keeps the facts about each colour mode in one table, kRows, from which the free functions answer
 * questions about content, sample layout, source bits, memory format and name. CColormodeInf
 * combines the same rows with what one camera delivers: InitColorModeTable lets a rule of each row
 * decide on the converters and fills a map that a mutex guards. Selections are then changed,
 * loaded or saved in that map, so it has to be filled first; before that, and after Clear, a
 * lookup in it finds no mode.
 */
#include "img/color_modes.h"

#include "base/return_codes.h"
#include "img/color_mode_groups.h"
#include "img/conversion_request.h"
#include "img/memory_format.h"
#include "img/pixel_type_table.h"
#include "img/pixel_types.h"

#include <algorithm>
#include <bit>
#include <cstdio>
#include <string>

using namespace img;

namespace {

struct Camera
{
    bool isZentBoard, jpeg, raw12, raw10, raw8; // what it delivers
};

struct Converters
{
    // Masks of converter bits. InitColorModeTable selects standard without testing it against
    // supported: kByCamera names the camera as standard, but the camera's bit joins supported only
    // if the camera delivers the mode.
    uint32_t supported, standard;
};
using Rule = Converters (*)(const Camera&);

constexpr uint32_t kMonoOnly = VY_CONVERTER_MONO, kSimple = VY_CONVERTER_BAYER_SIMPLE,
                   kBest = VY_CONVERTER_BAYER_BEST, kNearest = VY_CONVERTER_BAYER_NEAREST,
                   kFromJpeg = VY_CONVERTER_JPEG;

constexpr Converters kNone{0, 0}, kByCamera{0, VY_CONVERTER_CAMERA}, kMono{kMonoOnly, kMonoOnly},
    kBayer{kSimple | kBest, kSimple}, kBayerFirst{kSimple, kSimple}, kJpeg{kFromJpeg, kFromJpeg};

// The converters are a template argument, so each instance is a plain function that fits Rule and
// can stand in the constexpr table.
template <const Converters& converters>
Converters Always(const Camera&)
{
    return converters;
}
template <const Converters& converters>
Converters NotOnZent(const Camera& camera)
{
    return camera.isZentBoard ? kNone : converters;
}
template <const Converters& converters>
Converters From12Bits(const Camera& camera)
{
    return camera.raw12 ? converters : kByCamera;
}
// On a Zent board this ends with kByCamera, where NotOnZent gives kNone, so the camera remains the
// standard converter.
template <const Converters& converters>
Converters From12BitsNotOnZent(const Camera& camera)
{
    return camera.raw12 && !camera.isZentBoard ? converters : kByCamera;
}
// Other formats of the SDK's cameras are converted by its library, which doesn't know these modes.
template <const Converters& converters>
Converters From8BitsOnZent(const Camera& camera)
{
    return camera.isZentBoard && !camera.raw8 ? kNone : converters;
}
template <const Converters& converters>
Converters From10Bits(const Camera& camera)
{
    return camera.raw10 ? converters : kByCamera;
}

// JPEG cameras.
Converters MonoOrJpeg(const Camera& camera)
{
    // With JPEG a mono camera gets 1 | 256 = 257 as supported and 256 as standard; without it both
    // are 1.
    return camera.jpeg ? Converters{kMonoOnly | kFromJpeg, kFromJpeg} : kMono;
}
Converters BayerOrFast(const Camera& camera)
{
    const uint32_t always = kSimple | kBest | kNearest;
    // JPEG widens the choice from 2 | 4 | 16 = 22 to 278, but unlike in MonoOrJpeg the standard
    // stays the simple converter.
    return {camera.jpeg ? always | kFromJpeg : always, kSimple};
}
Converters JpegFrames(const Camera& camera)
{
    return camera.jpeg ? kJpeg : kNone;
}
Converters CbYCrY(const Camera& camera)
{
    return camera.isZentBoard ? kNone : camera.jpeg ? kJpeg : kByCamera;
}

enum class Content : uint8_t
{
    Raw, // the sensor's samples as they are
    Grey,
    Color
};

struct Row
{
    uint16_t colorMode;
    Content content;
    Samples samples;
    MemoryFormat format;
    uint8_t sourceBits; // of a raw sample that it is made of
    // These offsets are the layout of stored records and don't follow the order of modes: 33 is at
    // 492, 34 at 491. Changing one would make the mode miss its selection in records that are
    // already stored.
    uint16_t storedAt;  // byte of its converter in the camera's parameter record; 0: none
    const char* name;
    struct
    {
        Rule mono, bayer, ycbcr;
    } converters;
};

// Both rules only set the start: InitColorModeTable still adds the camera's bit for a mode that
// the camera delivers, so even kNever can end with 8 as supported.
constexpr Rule kNever = Always<kNone>, kAsIs = Always<kByCamera>;
using enum Content;
using enum Samples;

// For a new mode the compiler asks for its rows in pixel_type_table.h and in the tables of converters.
// Displays (device/capture/display_modes.cpp), vy_SetConvertParam (conversion.cpp beside it) and older CMOSIS
// boards (camera/cmosis/pixel_clock.cpp) take only the modes that they name.
// clang-format off
constexpr Row kRows[] = {
    {0, Color, FourBytes, kBgrFormat, 8, 240, "VY_SET_CM_RGB32", {MonoOrJpeg, Always<kBayer>, MonoOrJpeg}},
    {1, Color, ThreeBytes, kBgrFormat, 8, 241, "VY_SET_CM_RGB24", {MonoOrJpeg, BayerOrFast, MonoOrJpeg}},
    {2, Color, Bits565, kBgrFormat, 8, 242, "VY_SET_CM_RGB16", {NotOnZent<kMono>, NotOnZent<kBayerFirst>, NotOnZent<kByCamera>}},
    {3, Color, Bits555, kBgrFormat, 8, 243, "VY_SET_CM_RGB15", {NotOnZent<kMono>, NotOnZent<kBayerFirst>, NotOnZent<kByCamera>}},
    {6, Grey, Byte, kGrey8Format, 8, 244, "VY_SET_CM_Y8", {Always<kMono>, Always<kBayer>, kAsIs}},
    {7, Color, Bits232, kBgrFormat, 8, 0, "VY_SET_CM_RGB8", {Always<kMono>, Always<kBayerFirst>, kNever}},
    {11, Raw, Byte, kGrey8Format, 8, 245, "VY_SET_CM_BAYER", {kAsIs, kAsIs, kAsIs}},
    {12, Color, Uyvy, kUyvyFormat, 8, 246, "VY_SET_CM_UYVY", {NotOnZent<kMono>, NotOnZent<kBayer>, NotOnZent<kByCamera>}},
    {13, Grey, Uyvy, kUyvyFormat, 8, 247, "VY_SET_CM_UYVY_MONO", {From8BitsOnZent<kMono>, From8BitsOnZent<kBayer>, kNever}},
    {14, Grey, Uyvy, kUyvyFormat, 8, 248, "VY_SET_CM_UYVY_BAYER", {From8BitsOnZent<kMono>, From8BitsOnZent<kBayerFirst>, kNever}},
    {23, Color, Uyvy, kCbYCrYFormat, 8, 249, "VY_CM_CBYCRY_PACKED", {kNever, kNever, CbYCrY}},
    {24, Color, FourBytes, kBgryFormat, 8, 250, "VY_SET_CM_RGBY", {kAsIs, kAsIs, kNever}},
    {25, Color, Bits101010, kBgr10PackedFormat, 12, 251, "VY_SET_CM_RGB30", {From12BitsNotOnZent<kMono>, From12BitsNotOnZent<kBayer>, kNever}},
    {26, Grey, Word12, kMono12Format, 12, 252, "VY_SET_CM_Y12", {From12Bits<kMono>, From12Bits<kBayer>, kNever}},
    {27, Raw, Word12, kRaw12Format, 12, 253, "VY_SET_CM_BAYER12", {kAsIs, kAsIs, kNever}},
    {28, Grey, Word16, kMono16Format, 16, 254, "VY_SET_CM_Y16", {From12Bits<kMono>, From12Bits<kBayer>, kNever}},
    {29, Raw, Word16, kRaw16Format, 16, 255, "VY_SET_CM_BAYER16", {kAsIs, kAsIs, kNever}},
    {30, Color, ThreeWords12, kBgr12Format, 12, 261, "VY_CM_BGR12_UNPACKED", {From12Bits<kMono>, From12Bits<kBayer>, kNever}},
    {31, Color, FourWords12, kBgra12Format, 12, 263, "VY_CM_BGRA12_UNPACKED", {From12Bits<kMono>, From12Bits<kBayer>, kNever}},
    {32, Color, None, kJpegFormat, 8, 265, "VY_CM_JPEG", {kNever, kNever, JpegFrames}},
    {33, Raw, Word10, kRaw10Format, 10, 492, "VY_CM_SENSOR_RAW10", {kAsIs, kAsIs, kAsIs}},
    {34, Grey, Word10, kMono10Format, 10, 491, "VY_CM_MONO10", {From10Bits<kMono>, From10Bits<kBayer>, kNever}},
    {35, Color, ThreeWords10, kBgr10Format, 10, 493, "VY_CM_BGR10_UNPACKED", {From10Bits<kMono>, From10Bits<kBayer>, kNever}},
    {128, Color, FourBytes, kRgbFormat, 8, 256, "VY_CM_RGBA8_PACKED", {Always<kMono>, Always<kBayer>, kNever}},
    {129, Color, ThreeBytes, kRgbFormat, 8, 257, "VY_CM_RGB8_PACKED", {Always<kMono>, Always<kBayer>, kNever}},
    {152, Color, FourBytes, kRgbyFormat, 8, 259, "VY_CM_RGBY8_PACKED", {kAsIs, kAsIs, kNever}},
    {153, Color, Bits101010, kRgb10PackedFormat, 12, 258, "VY_CM_RGB10V2_PACKED", {kAsIs, kAsIs, kNever}},
    {158, Color, ThreeWords12, kRgb12Format, 12, 260, "VY_CM_RGB12_UNPACKED", {From12Bits<kMono>, From12Bits<kBayer>, kNever}},
    {159, Color, FourWords12, kRgba12Format, 12, 262, "VY_CM_RGBA12_UNPACKED", {From12Bits<kMono>, From12Bits<kBayer>, kNever}},
    {163, Color, ThreeWords10, kRgb10Format, 10, 494, "VY_CM_RGB10_UNPACKED", {From10Bits<kMono>, From10Bits<kBayer>, kNever}},
    {8321, Color, Planes, kPlanarFormat, 8, 264, "VY_CM_RGB8_PLANAR", {NotOnZent<kMono>, NotOnZent<kBayer>, kNever}},
};
// clang-format on

// Bits and bytes of a pixel are in the other table. No image has the first of these modes, and the others are
// stored like VY_CM_UYVY_PACKED.
constexpr bool HasPixelType(const Row& row)
{
    constexpr uint32_t others[] = {VY_SET_CM_RGB8, VY_SET_CM_UYVY_MONO, VY_SET_CM_UYVY_BAYER};
    return std::ranges::count(others, row.colorMode) ||
           std::ranges::count(kPixelTypes, row.colorMode, &PixelTypeRow::colorMode);
}
static_assert(std::ranges::all_of(kRows, HasPixelType), "a mode has no row in pixel_type_table.h");

// Matches the whole number, flags included, and gives null for unknown modes, for which the
// callers choose their own answers. Inside CColormodeInf the member Find hides this one.
const Row* Find(uint32_t colorMode)
{
    const Row* row = std::ranges::find(kRows, colorMode, &Row::colorMode);
    return row == std::end(kRows) ? nullptr : row;
}

// Without the order of colours and planes.
const Row* FindBase(uint32_t colorMode)
{
    // Drops everything above the low seven bits: 153 (0x99) becomes 25, and the planar 8321
    // (0x2081) becomes 1.
    return Find(colorMode & 0x7F);
}

constexpr const char* kSection = "Selected Converter";

}

// ---- What the modes are

bool img::IsColorMode(uint32_t colorMode)
{
    const Row* row = FindBase(colorMode);
    return row && row->colorMode != VY_SET_CM_RGB8;
}

Samples img::SamplesOf(uint32_t colorMode)
{
    // The planar mode has to be looked up whole, since 8321 without 0x80 is 8193, which has no
    // row. Other modes share the samples of the mode without RgbOrder: 159 is found as 31.
    const Row* row = Find(colorMode == VY_CM_RGB8_PLANAR ? colorMode : colorMode & ~renderer::RgbOrder);
    return row ? row->samples : None;
}

uint32_t img::SourceBits(uint32_t colorMode)
{
    const Row* row = FindBase(colorMode);
    // Unknown modes count as 8 bits, so IsTenBitMode and IsDeepMode are false for them.
    return row ? row->sourceBits : 8;
}

bool img::HasColors(uint32_t colorMode)
{
    const Row* row = Find(colorMode);
    // Unknown modes count as coloured, whereas HasColorSamples denies them.
    return !row || row->content == Color;
}

bool img::HasColorSamples(uint32_t colorMode)
{
    const Row* row = Find(colorMode);
    return row && row->content == Color && row->samples != Uyvy && IsColorMode(colorMode) &&
           colorMode != VY_CM_JPEG;
}

bool img::HasChroma(uint32_t colorMode)
{
    const Row* row = Find(colorMode);
    // Goes by storage, not content: 13 and 14 are grey but are stored as Uyvy and count too.
    return row && row->samples == Uyvy;
}

bool camera::IsSensorRawMode(uint32_t mode)
{
    const Row* row = Find(mode);
    return row && row->content == Raw;
}

bool camera::IsEightBitMode(uint32_t mode)
{
    const Row* row = FindBase(mode);
    return row && row->sourceBits == 8 && row->samples != Uyvy && row->samples != None;
}

bool camera::IsTenBitMode(uint32_t mode)
{
    return SourceBits(mode) == 10;
}

bool camera::IsDeepMode(uint32_t mode)
{
    return SourceBits(mode) >= 12;
}

uint32_t PixelFormatOfColorMode(uint32_t colorMode)
{
    const Row* row = Find(StoredLike(colorMode));
    return row ? row->format : kNoFormat;
}

uint32_t ColorModeOfPixelFormat(uint32_t format)
{
    // Several rows share a format and the first one wins, so kBgrFormat gives 0 and the order of
    // kRows matters. The answer for no match, 0xFFFF, equals kAllModes and must not reach
    // SetConverterForMode as a mode.
    const Row* row = std::ranges::find(kRows, format, &Row::format);
    return row == std::end(kRows) ? 0xFFFF : row->colorMode;
}

std::string_view ColorModeName(int32_t colorMode)
{
    const Row* row = Find(static_cast<uint32_t>(colorMode));
    // The view covers a whole string literal, so its data() ends with a zero, which the INI
    // functions below rely on.
    return row ? row->name : "";
}

// ---- How a camera's images get to them

int CColmodeInfEl::SetConverter(uint32_t converter)
{
    constexpr uint32_t known = kMonoOnly | kSimple | kBest | VY_CONVERTER_CAMERA | kNearest |
                               kUnconvertedSimple | kUnconvertedBest | kFromJpeg;
    // Exactly one bit is allowed: 0 and sums such as 2 | 4 = 6 are refused. 32 and 64 pass here
    // but fail the next test, since InitColorModeTable puts them in no mask. A refusal leaves the
    // old selection.
    if (!std::has_single_bit(converter) || !(converter & known))
        return kConverterNotSupported;
    if (!(converter & supportedConverters))
        return kPixelFormatNotSupported;
    selectedConverter = converter;
    return kSuccess;
}

void CColormodeInf::Clear()
{
    const std::lock_guard lock(m_mutex);
    m_modes.clear();
}

// Starts from nothing, so earlier selections give way to the standard ones. Every row gets an
// entry, even one without converters.
void CColormodeInf::InitColorModeTable(uint64_t cameraTypes, uint8_t colorKind, uint8_t boardType)
{
    enum Kind : uint8_t
    {
        Mono = 1,
        Bayer = 2,
        YCbCr = 4
    };
    const bool color = colorKind == Bayer || colorKind == YCbCr;
    auto delivers = [&](int32_t mode) {
        return ColorModeMatchesPixelTypeMask(uint16_t(mode), color, cameraTypes);
    };
    auto has = [&](uint32_t pixelType) { return (PixelTypeOfIndex(pixelType) & cameraTypes) != 0; };
    // Board types from 0xE0 to 0xEF are Zent boards. Raw depths are looked up as BayerRG types for
    // colour cameras and as Raw types for mono ones.
    const Camera camera{.isZentBoard = (boardType & 0xF0) == 0xE0,
                        .jpeg = has(img::Jpeg),
                        .raw12 = has(color ? img::BayerRG12 : img::Raw12),
                        .raw10 = has(color ? img::BayerRG10 : img::Raw10),
                        .raw8 = has(color ? img::BayerRG8 : img::Raw8)};

    // Filled without the lock and swapped in at the end, so the capture thread sees the old table
    // or the new one, never a half-filled one.
    std::map<int32_t, CColmodeInfEl> modes;
    for (const Row& row : kRows) {
        const Rule rule = colorKind == Mono    ? row.converters.mono
                          : colorKind == Bayer ? row.converters.bayer
                          : colorKind == YCbCr ? row.converters.ycbcr
                                               : kNever;
        const Converters converters = rule(camera);
        CColmodeInfEl& mode = modes[row.colorMode];
        // The order is selected, default, supported. For mode 30 on a Bayer camera without 12-bit
        // data the rule gives {0, 8}, so 8 is selected, while supported stays 0 unless the next
        // step adds 8.
        mode = {converters.standard, converters.standard, converters.supported};
        if (delivers(row.colorMode))
            mode.supportedConverters |= VY_CONVERTER_CAMERA;
    }
    const std::lock_guard lock(m_mutex);
    m_modes.swap(modes);
}

std::optional<CColmodeInfEl> CColormodeInf::Find(int32_t colorMode) const
{
    // Hands out a copy, which stays valid after the lock is gone; changing it doesn't touch the
    // table.
    const std::lock_guard lock(m_mutex);
    const auto found = m_modes.find(colorMode);
    return found == m_modes.end() ? std::nullopt : std::optional(found->second);
}

bool CColormodeInf::GetConverterInfo(int32_t colorMode, uint32_t* supported, uint32_t* selected,
                                     uint32_t* standard) const
{
    // One copy supplies all three values, so they belong together. For an unknown mode nothing is
    // written.
    const auto mode = Find(colorMode);
    if (!mode)
        return false;
    if (supported)
        *supported = mode->supportedConverters;
    if (selected)
        *selected = mode->selectedConverter;
    if (standard)
        *standard = mode->defaultConverter;
    return true;
}

int CColormodeInf::SetConverterForMode(int32_t colorMode, uint32_t converter)
{
    const std::lock_guard lock(m_mutex);
    if (colorMode == int32_t(kAllModes)) {
        for (auto& [code, mode] : m_modes)
            mode.SetConverter(converter); // modes that can't keep theirs
        // Success is reported even if no mode took the converter, as happens with 32.
        return kSuccess;
    }
    const auto found = m_modes.find(colorMode);
    if (found == m_modes.end())
        return kInvalidColorFormat;
    // 0 and bits that the mode lacks end here. Two supported bits together pass, and SetConverter
    // then refuses them with kConverterNotSupported.
    if (!(converter & found->second.supportedConverters))
        return kPixelFormatNotSupported;
    return found->second.SetConverter(converter);
}

void CColormodeInf::SelectStandardConverters()
{
    const std::lock_guard lock(m_mutex);
    for (auto& [code, mode] : m_modes)
        mode.selectedConverter = mode.defaultConverter;
}

void CColormodeInf::StoreSelectedConverters(std::span<uint8_t> record) const
{
    // The member Find locks for each mode by itself; holding the mutex around the loop would lock
    // it twice, which std::mutex doesn't allow. Bytes beyond a short record are skipped.
    for (const Row& row : kRows)
        if (const auto mode = Find(row.colorMode); mode && row.storedAt && row.storedAt < record.size())
            record[row.storedAt] = uint8_t(mode->selectedConverter); // 256 doesn't fit and becomes 0
}

void CColormodeInf::LoadSelectedConverters(std::span<const uint8_t> record)
{
    const std::lock_guard lock(m_mutex);
    // A zero byte leaves the mode's current selection, so right after InitColorModeTable a
    // converter that didn't fit its byte turns into the standard one. Values that the mode doesn't
    // support are dropped by SetConverter.
    for (const Row& row : kRows)
        if (const auto mode = m_modes.find(row.colorMode);
            mode != m_modes.end() && row.storedAt && row.storedAt < record.size() && record[row.storedAt])
            mode->second.SetConverter(record[row.storedAt]);
}

void CColormodeInf::LoadFromIni(const CSimpleIniA& file)
{
    const std::lock_guard lock(m_mutex);
    for (auto& [code, mode] : m_modes) {
        const char* text = file.GetValue(kSection, ColorModeName(code).data());
        int converter = 0;
        // Missing keys and text without a leading number change nothing. A negative number turns
        // into one above 0x7FFFFFFF, which SetConverter refuses.
        if (text && std::sscanf(text, "%d", &converter) == 1)
            mode.SetConverter(uint32_t(converter));
    }
}

void CColormodeInf::SaveToIni(CSimpleIniA& file) const
{
    const std::lock_guard lock(m_mutex);
    // Written as decimal text, so 256 survives here, unlike in the one-byte field of the record.
    for (const auto& [code, mode] : m_modes)
        file.SetValue(kSection, ColorModeName(code).data(), std::to_string(mode.selectedConverter).c_str());
}
