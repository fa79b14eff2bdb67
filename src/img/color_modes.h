// The colour modes that a camera offers, and which converter produces each of them.
#pragma once

#include <SimpleIni.h>

#include <cstdint>
#include <map>
#include <mutex>
#include <optional>
#include <span>
#include <string_view>

// Converters are single bits. Mono images are converted by 1, Bayer images by 2, 4 or 16, JPEG by 256; with 8
// the camera delivers the colour mode itself. VY_CONVERTER_... names them all but these two, with which
// images stay unconverted. No colour mode has them today, but they can be chosen for all modes at once.
inline constexpr uint32_t kUnconvertedSimple = 32, kUnconvertedBest = 64;

class CColmodeInfEl
{
public:
    uint32_t selectedConverter = 0;
    uint32_t defaultConverter = 0;
    uint32_t supportedConverters = 0; // mask

    int SetConverter(uint32_t converter); // kPixelFormatNotSupported, kConverterNotSupported
};

// The capture thread asks while the application changes it.
class CColormodeInf
{
public:
    static constexpr uint32_t kAllModes = 65535;

    // colorKind: 1 mono, 2 Bayer, 4 YCbCr. cameraTypes: pixel-type bits that the camera delivers.
    void InitColorModeTable(uint64_t cameraTypes, uint8_t colorKind, uint8_t boardType);
    void Clear();

    std::optional<CColmodeInfEl> Find(int32_t colorMode) const; // empty: not offered
    bool GetConverterInfo(int32_t colorMode, uint32_t* supported, uint32_t* selected,
                          uint32_t* standard) const;
    int SetConverterForMode(int32_t colorMode, uint32_t converter); // kInvalidColorFormat: unknown mode
    void SelectStandardConverters();

    // The selections in the camera's stored parameter record (945 bytes).
    void StoreSelectedConverters(std::span<uint8_t> record) const;
    void LoadSelectedConverters(std::span<const uint8_t> record);

    // The same in section "Selected Converter" of a parameter file.
    void LoadFromIni(const CSimpleIniA& file);
    void SaveToIni(CSimpleIniA& file) const;

private:
    mutable std::mutex m_mutex;
    std::map<int32_t, CColmodeInfEl> m_modes;
};

std::string_view ColorModeName(int32_t colorMode); // empty for modes that no camera offers
