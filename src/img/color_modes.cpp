#include "img/color_modes.h"

#include "base/return_codes.h"
#include "img/pixel_types.h"

#include <algorithm>
#include <bit>
#include <cstdio>
#include <string>

namespace {

struct Camera
{
    bool isZentBoard, jpeg, raw12, raw10, raw8; // what it delivers
};

struct Converters
{
    uint32_t supported, standard;
};
using Rule = Converters (*)(const Camera&);

constexpr Converters kNone{0, 0}, kByCamera{0, 8}, kMono{1, 1}, kBayer{6, 2}, kBayerFirst{2, 2};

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
    return camera.jpeg ? Converters{257, 256} : kMono;
}
Converters BayerOrFast(const Camera& camera)
{
    return camera.jpeg ? Converters{278, 2} : Converters{22, 2};
}
Converters JpegFrames(const Camera& camera)
{
    return camera.jpeg ? Converters{256, 256} : kNone;
}
Converters CbYCrY(const Camera& camera)
{
    return camera.isZentBoard ? kNone : camera.jpeg ? Converters{256, 256} : kByCamera;
}

struct Row
{
    int32_t colorMode;
    const char* name;
    uint16_t storedAt; // byte of its converter in the camera's parameter record; 0: none
    Rule mono, bayer, ycbcr;
};

constexpr Rule kNever = Always<kNone>, kAsIs = Always<kByCamera>;

constexpr Row kRows[] = {
    {0, "VY_SET_CM_RGB32", 240, MonoOrJpeg, Always<kBayer>, MonoOrJpeg},
    {1, "VY_SET_CM_RGB24", 241, MonoOrJpeg, BayerOrFast, MonoOrJpeg},
    {2, "VY_SET_CM_RGB16", 242, NotOnZent<kMono>, NotOnZent<kBayerFirst>, NotOnZent<kByCamera>},
    {3, "VY_SET_CM_RGB15", 243, NotOnZent<kMono>, NotOnZent<kBayerFirst>, NotOnZent<kByCamera>},
    {6, "VY_SET_CM_Y8", 244, Always<kMono>, Always<kBayer>, kAsIs},
    {7, "VY_SET_CM_RGB8", 0, Always<kMono>, Always<kBayerFirst>, kNever},
    {11, "VY_SET_CM_BAYER", 245, kAsIs, kAsIs, kAsIs},
    {12, "VY_SET_CM_UYVY", 246, NotOnZent<kMono>, NotOnZent<kBayer>, NotOnZent<kByCamera>},
    {13, "VY_SET_CM_UYVY_MONO", 247, From8BitsOnZent<kMono>, From8BitsOnZent<kBayer>, kNever},
    {14, "VY_SET_CM_UYVY_BAYER", 248, From8BitsOnZent<kMono>, From8BitsOnZent<kBayerFirst>, kNever},
    {23, "VY_CM_CBYCRY_PACKED", 249, kNever, kNever, CbYCrY},
    {24, "VY_SET_CM_RGBY", 250, kAsIs, kAsIs, kNever},
    {25, "VY_SET_CM_RGB30", 251, From12BitsNotOnZent<kMono>, From12BitsNotOnZent<kBayer>, kNever},
    {26, "VY_SET_CM_Y12", 252, From12Bits<kMono>, From12Bits<kBayer>, kNever},
    {27, "VY_SET_CM_BAYER12", 253, kAsIs, kAsIs, kNever},
    {28, "VY_SET_CM_Y16", 254, From12Bits<kMono>, From12Bits<kBayer>, kNever},
    {29, "VY_SET_CM_BAYER16", 255, kAsIs, kAsIs, kNever},
    {30, "VY_CM_BGR12_UNPACKED", 261, From12Bits<kMono>, From12Bits<kBayer>, kNever},
    {31, "VY_CM_BGRA12_UNPACKED", 263, From12Bits<kMono>, From12Bits<kBayer>, kNever},
    {32, "VY_CM_JPEG", 265, kNever, kNever, JpegFrames},
    {33, "VY_CM_SENSOR_RAW10", 492, kAsIs, kAsIs, kAsIs},
    {34, "VY_CM_MONO10", 491, From10Bits<kMono>, From10Bits<kBayer>, kNever},
    {35, "VY_CM_BGR10_UNPACKED", 493, From10Bits<kMono>, From10Bits<kBayer>, kNever},
    {128, "VY_CM_RGBA8_PACKED", 256, Always<kMono>, Always<kBayer>, kNever},
    {129, "VY_CM_RGB8_PACKED", 257, Always<kMono>, Always<kBayer>, kNever},
    {152, "VY_CM_RGBY8_PACKED", 259, kAsIs, kAsIs, kNever},
    {153, "VY_CM_RGB10V2_PACKED", 258, kAsIs, kAsIs, kNever},
    {158, "VY_CM_RGB12_UNPACKED", 260, From12Bits<kMono>, From12Bits<kBayer>, kNever},
    {159, "VY_CM_RGBA12_UNPACKED", 262, From12Bits<kMono>, From12Bits<kBayer>, kNever},
    {163, "VY_CM_RGB10_UNPACKED", 494, From10Bits<kMono>, From10Bits<kBayer>, kNever},
    {8321, "VY_CM_RGB8_PLANAR", 264, NotOnZent<kMono>, NotOnZent<kBayer>, kNever},
};

constexpr const char* kSection = "Selected Converter";

}

std::string_view ColorModeName(int32_t colorMode)
{
    const Row* row = std::ranges::find(kRows, colorMode, &Row::colorMode);
    return row == std::end(kRows) ? "" : row->name;
}

int CColmodeInfEl::SetConverter(uint32_t converter)
{
    constexpr uint32_t known = 1 | 2 | 4 | 8 | 16 | 32 | 64 | 256;
    if (!std::has_single_bit(converter) || !(converter & known))
        return kConverterNotSupported;
    if (!(converter & supportedConverters))
        return kPixelFormatNotSupported;
    selectedConverter = converter;
    return kSuccess;
}

void CColormodeInf::Clear()
{
    m_modes.clear();
}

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
    const Camera camera{.isZentBoard = (boardType & 0xF0) == 0xE0,
                        .jpeg = has(img::Jpeg),
                        .raw12 = has(color ? img::BayerRG12 : img::Raw12),
                        .raw10 = has(color ? img::BayerRG10 : img::Raw10),
                        .raw8 = has(color ? img::BayerRG8 : img::Raw8)};

    Clear();
    for (const Row& row : kRows) {
        const Rule rule = colorKind == Mono    ? row.mono
                          : colorKind == Bayer ? row.bayer
                          : colorKind == YCbCr ? row.ycbcr
                                               : kNever;
        const Converters converters = rule(camera);
        CColmodeInfEl& mode = m_modes[row.colorMode];
        mode = {converters.standard, converters.standard, converters.supported};
        const bool isConverted = row.colorMode == 7 || row.colorMode == 13 || row.colorMode == 14; // always
        if (!isConverted && delivers(row.colorMode))
            mode.supportedConverters |= 8;
    }
}

const CColmodeInfEl* CColormodeInf::Find(int32_t colorMode) const
{
    const auto found = m_modes.find(colorMode);
    return found == m_modes.end() ? nullptr : &found->second;
}

bool CColormodeInf::GetConverterInfo(int32_t colorMode, uint32_t* supported, uint32_t* selected,
                                     uint32_t* standard) const
{
    const CColmodeInfEl* mode = Find(colorMode);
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
    if (colorMode == int32_t(kAllModes)) {
        for (auto& [code, mode] : m_modes)
            mode.SetConverter(converter); // modes that can't keep theirs
        return kSuccess;
    }
    const auto found = m_modes.find(colorMode);
    if (found == m_modes.end())
        return kInvalidColorFormat;
    if (!(converter & found->second.supportedConverters))
        return kPixelFormatNotSupported;
    return found->second.SetConverter(converter);
}

void CColormodeInf::StoreSelectedConverters(std::span<uint8_t> record) const
{
    for (const Row& row : kRows)
        if (const CColmodeInfEl* mode = Find(row.colorMode);
            mode && row.storedAt && row.storedAt < record.size())
            record[row.storedAt] = uint8_t(mode->selectedConverter); // 256 doesn't fit and becomes 0
}

void CColormodeInf::LoadSelectedConverters(std::span<const uint8_t> record)
{
    for (const Row& row : kRows)
        if (const auto mode = m_modes.find(row.colorMode);
            mode != m_modes.end() && row.storedAt && row.storedAt < record.size() && record[row.storedAt])
            mode->second.SetConverter(record[row.storedAt]);
}

void CColormodeInf::LoadFromIni(const CSimpleIniA& file)
{
    for (auto& [code, mode] : m_modes) {
        const char* text = file.GetValue(kSection, ColorModeName(code).data());
        int converter = 0;
        if (text && std::sscanf(text, "%d", &converter) == 1)
            mode.SetConverter(uint32_t(converter));
    }
}

void CColormodeInf::SaveToIni(CSimpleIniA& file) const
{
    for (const auto& [code, mode] : m_modes)
        file.SetValue(kSection, ColorModeName(code).data(), std::to_string(mode.selectedConverter).c_str());
}
