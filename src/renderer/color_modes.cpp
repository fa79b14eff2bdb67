/*
 * Keeps, for each colour mode, the converters that may produce it, the standard one and the
 * selected one. InitColorModeTable fills the table from the camera's pixel types, sensor kind and
 * board type. Selections then change by call, from a parameter record or from an ini file, and
 * each goes through SetConverter, which refuses what the mode doesn't support. So loading must
 * follow the initialization: in an empty table it changes nothing.
 */
#include "renderer/color_modes.h"

#include "api/pixel_types.h"

#include <algorithm>
#include <cstdio>
#include <string>

namespace {

constexpr const char* kSection = "Selected Converter";

// This one list drives the table, the records and the ini file. The positions in a record don't
// follow the order of the modes, so each is written out.
struct KnownMode
{
    int32_t mode;
    uint32_t recordByte; // where parameter records keep its converter; 0: nowhere
    const char* name;    // the key in parameter files
};

// clang-format off
constexpr KnownMode kModes[]{
    {0, 240, "VY_SET_CM_RGB32"},
    {1, 241, "VY_SET_CM_RGB24"},
    {2, 242, "VY_SET_CM_RGB16"},
    {3, 243, "VY_SET_CM_RGB15"},
    {6, 244, "VY_SET_CM_Y8"},
    {7, 0, "VY_SET_CM_RGB8"},
    {11, 245, "VY_SET_CM_BAYER"},
    {12, 246, "VY_SET_CM_UYVY"},
    {13, 247, "VY_SET_CM_UYVY_MONO"},
    {14, 248, "VY_SET_CM_UYVY_BAYER"},
    {23, 249, "VY_CM_CBYCRY_PACKED"},
    {24, 250, "VY_SET_CM_RGBY"},
    {25, 251, "VY_SET_CM_RGB30"},
    {26, 252, "VY_SET_CM_Y12"},
    {27, 253, "VY_SET_CM_BAYER12"},
    {28, 254, "VY_SET_CM_Y16"},
    {29, 255, "VY_SET_CM_BAYER16"},
    {30, 261, "VY_CM_BGR12_UNPACKED"},
    {31, 263, "VY_CM_BGRA12_UNPACKED"},
    {32, 265, "VY_CM_JPEG"},
    {33, 492, "VY_CM_SENSOR_RAW10"},
    {34, 491, "VY_CM_MONO10"},
    {35, 493, "VY_CM_BGR10_UNPACKED"},
    {128, 256, "VY_CM_RGBA8_PACKED"},
    {129, 257, "VY_CM_RGB8_PACKED"},
    {152, 259, "VY_CM_RGBY8_PACKED"},
    {153, 258, "VY_CM_RGB10V2_PACKED"},
    {158, 260, "VY_CM_RGB12_UNPACKED"},
    {159, 262, "VY_CM_RGBA12_UNPACKED"},
    {163, 494, "VY_CM_RGB10_UNPACKED"},
    {8321, 264, "VY_CM_RGB8_PLANAR"},
};
// clang-format on

enum Converter : uint32_t
{
    Mono = 1,
    Bayer = 2,
    BayerFine = 4,
    Camera = 8, // delivers the colour mode itself
    BayerOther = 16,
    Jpeg = 256,
};

// A single bit up to 64, or 256. So 3 and 128 are none, while 64 is one, though no offer below
// contains it.
constexpr bool IsConverter(uint32_t value)
{
    return value == 256 || (value != 0 && value <= 64 && (value & (value - 1)) == 0);
}

// Converters that may produce a mode, and the one that does so unless the application selects another.
struct Offer
{
    uint32_t supported, standard;
};
// The camera's bit is missing from supported on purpose: InitColorModeTable adds it only if the
// camera's pixel types include the mode. Until then Camera is just the standard.
constexpr Offer kNone{0, 0}, kCamera{0, Camera};

struct CameraFormats
{
    bool jpeg, raw10, raw12;
    bool isFamilyE0; // whose images lack some formats
};

// Mono and Bayer cameras differ in the offer for most modes only.
Offer OfferOfRawCamera(int32_t mode, bool bayer, const CameraFormats& camera)
{
    const Offer usual = bayer ? Offer{Bayer | BayerFine, Bayer} : Offer{Mono, Mono};
    const Offer simple = bayer ? Offer{Bayer, Bayer} : Offer{Mono, Mono};
    switch (mode) {
    case 0:
        return camera.jpeg && !bayer ? Offer{Jpeg | Mono, Jpeg} : usual;
    case 1:
        // Bayer stays the standard here even if the camera has JPEG, unlike with Mono cameras.
        // This is the only mode that offers BayerOther.
        if (bayer)
            return {Bayer | BayerFine | BayerOther | (camera.jpeg ? Jpeg : 0u), Bayer};
        return camera.jpeg ? Offer{Jpeg | Mono, Jpeg} : usual;
    case 6:
    case 13:
    case 128:
    case 129:
        return usual;
    case 7:
    case 14:
        return simple;
    case 2:
    case 3:
        return camera.isFamilyE0 ? kNone : simple;
    case 12:
    case 8321:
        return camera.isFamilyE0 ? kNone : usual;
    case 25:
        // Needs 12-bit raw images and a board outside the family; if either is missing, only the
        // camera can deliver it.
        return camera.raw12 && !camera.isFamilyE0 ? usual : kCamera;
    case 26:
    case 28:
    case 30:
    case 31:
    case 158:
    case 159:
        return camera.raw12 ? usual : kCamera;
    case 34:
    case 35:
    case 163:
        return camera.raw10 ? usual : kCamera;
    case 23:
    case 32:
        return kNone;
    }
    // Modes without a case, such as 11, 24 and 33, come from the camera or not at all.
    return kCamera;
}

// No Bayer converter appears here, as there is no raw mosaic to convert. Modes without a case get
// no standard at all, so their selection starts at 0.
Offer OfferOfYCbCrCamera(int32_t mode, const CameraFormats& camera)
{
    switch (mode) {
    case 0:
    case 1:
        return camera.jpeg ? Offer{Jpeg | Mono, Jpeg} : Offer{Mono, Mono};
    case 2:
    case 3:
        return camera.isFamilyE0 ? kNone : kCamera;
    case 6:
    case 11:
    case 33:
        return kCamera;
    case 12:
        return camera.isFamilyE0 ? kNone : camera.jpeg ? Offer{0, Jpeg} : kCamera;
    case 23:
        return camera.isFamilyE0 ? kNone : camera.jpeg ? Offer{Jpeg, Jpeg} : kCamera;
    case 32:
        return camera.jpeg ? Offer{0, Jpeg} : kNone;
    }
    return kNone;
}

bool Contains(uint64_t pixelTypes, uint32_t row)
{
    uint32_t contained = 0;
    return PixelTypeIndexInMask(row, pixelTypes, &contained) && contained;
}

}

int CColmodeInfEl::SetConverter(uint32_t converter)
{
    // 591 is for a number that is no converter, 590 for one that this mode doesn't support. Either
    // way the old selection stays.
    if (!IsConverter(converter))
        return 591;
    if (!(supportedConverters & converter))
        return 590;
    selectedConverter = converter;
    return 0;
}

void CColormodeInf::InitColorModeTable(uint64_t cameraTypes, uint8_t colorKind, uint8_t boardType)
{
    enum ColorKind
    {
        MonoSensor = 1,
        BayerSensor = 2,
        YCbCrSensor = 4
    };
    enum Row : uint32_t
    {
        BayerRG10 = 6,
        BayerRG12 = 7,
        JpegRow = 21,
        Raw10 = 29,
        Raw12 = 30
    };
    // With a kind other than these three, each mode starts from kNone and can gain only the
    // camera's bit.
    const bool mono = colorKind == MonoSensor;
    const bool colour = colorKind == BayerSensor || colorKind == YCbCrSensor;
    // Mono and colour cameras list their 10 and 12 bits in different rows. The family is the high
    // half of the board type, so 0xE0 to 0xEF belong to it.
    const CameraFormats camera{.jpeg = Contains(cameraTypes, JpegRow),
                               .raw10 = Contains(cameraTypes, mono ? Raw10 : BayerRG10),
                               .raw12 = Contains(cameraTypes, mono ? Raw12 : BayerRG12),
                               .isFamilyE0 = (boardType & 0xF0) == 0xE0};
    // Earlier selections are lost here; whoever wants to keep them must store them before.
    m_modes.clear();
    for (const KnownMode& known : kModes) {
        const int32_t mode = known.mode;
        Offer offer = kNone;
        if (mono || colorKind == BayerSensor)
            offer = OfferOfRawCamera(mode, !mono, camera);
        else if (colorKind == YCbCrSensor)
            offer = OfferOfYCbCrCamera(mode, camera);
        // These three don't get the camera's bit, whatever the pixel types say.
        const bool neverDelivered = mode == 7 || mode == 13 || mode == 14;
        if (!neverDelivered &&
            ColorModeMatchesPixelTypeMask(static_cast<uint16_t>(mode), colour, cameraTypes))
            offer.supported |= Camera;
        // The selection starts as the standard, without the check in SetConverter, so it may be a
        // converter that supported doesn't contain.
        m_modes[mode] = {offer.standard, offer.standard, offer.supported};
    }
}

void CColormodeInf::Clear()
{
    m_modes.clear();
}

const CColmodeInfEl* CColormodeInf::Find(int32_t colorMode) const
{
    const auto found = m_modes.find(colorMode);
    return found == m_modes.end() ? nullptr : &found->second;
}

// Null pointers are skipped. For an unknown mode it returns false and writes nothing.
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
    // Returns 0 even if no mode took the converter; those that refuse keep their selection.
    if (colorMode == kAllModes) {
        for (auto& [code, mode] : m_modes)
            mode.SetConverter(converter); // where it can
        return 0;
    }
    const auto found = m_modes.find(colorMode);
    if (found == m_modes.end())
        return 545;
    // Comes before the check for a real converter. For a mode that supports only Mono, 128 ends
    // here with 590, while 3 shares a bit, passes and gets 591 from SetConverter.
    if (!(found->second.supportedConverters & converter))
        return 590;
    return found->second.SetConverter(converter);
}

void CColormodeInf::StoreSelectedConverters(std::span<uint8_t> record) const
{
    for (const KnownMode& known : kModes) {
        const CColmodeInfEl* mode = Find(known.mode);
        // A short record gets only the positions it has room for; bytes of modes outside the table
        // stay as they were.
        if (mode && known.recordByte && known.recordByte < record.size())
            record[known.recordByte] = static_cast<uint8_t>(mode->selectedConverter); // 256 becomes 0, none
    }
}

void CColormodeInf::LoadSelectedConverters(std::span<const uint8_t> record)
{
    for (const KnownMode& known : kModes) {
        const auto mode = m_modes.find(known.mode);
        if (mode == m_modes.end() || !known.recordByte || known.recordByte >= record.size())
            continue;
        // 0 leaves the selection as it is. A converter that this camera doesn't support is refused
        // silently, so a record from another camera does no harm to the other modes.
        if (const uint8_t converter = record[known.recordByte])
            mode->second.SetConverter(converter);
    }
}

void CColormodeInf::LoadFromIni(const CSimpleIniA& file)
{
    for (const KnownMode& known : kModes) {
        const auto mode = m_modes.find(known.mode);
        const char* text = file.GetValue(kSection, known.name);
        uint32_t converter;
        // A missing key or a text that doesn't start with a number leaves the selection alone.
        if (mode != m_modes.end() && text && std::sscanf(text, "%u", &converter) == 1)
            mode->second.SetConverter(converter);
    }
}

void CColormodeInf::SaveToIni(CSimpleIniA& file) const
{
    for (const auto& [code, mode] : m_modes) {
        const std::string name(ColorModeName(code));
        // Written as decimal text, so Jpeg keeps its 256 here, which a byte of the record can't
        // hold.
        file.SetValue(kSection, name.c_str(), std::to_string(mode.selectedConverter).c_str());
    }
}

std::string_view ColorModeName(int32_t colorMode)
{
    // An unknown mode gives an empty name, not an error.
    const auto known = std::ranges::find(kModes, colorMode, &KnownMode::mode);
    return known == std::end(kModes) ? "" : known->name;
}
