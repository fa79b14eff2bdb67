// Conversion of images that the application holds, and what cameras can do of the conversion themselves:
// colour correction and hot pixels.
#include "base/errors.h"
#include "correction/hot_pixels.h"
#include "device/capture/engine_parts.h"
#include "device/conversion/lut.h"
#include "device/device.h"
#include "device/sensor/sensor_base.h"
#include "img/color_mode_groups.h"
#include "img/pixel_types.h"
#include "oslib/one_of.h"
#include "pictures/image_memory.h"
#include "process/process.h"
#include "renderer/color_correction.h"
#include "renderer/source_preparation.h"

#include <vyra/vyra.h>

#include <algorithm>
#include <array>
#include <span>

namespace {

// 0 marks a mode that can't be a target; SetConvertParam and ConvertImage both refuse on it.
int32_t BitsPerPixelOfConversion(int32_t colorMode)
{
    switch (colorMode) {
    case VY_CM_BGRA8_PACKED:
        return 32;
    case VY_CM_BGR8_PACKED:
        return 24;
    case VY_CM_BGR565_PACKED:
    case VY_CM_BGR5_PACKED:
    case VY_CM_UYVY_PACKED:
    case VY_SET_CM_UYVY_MONO:
    case VY_SET_CM_UYVY_BAYER:
    case VY_CM_CBYCRY_PACKED:
        return 16;
    case VY_CM_MONO8:
    case VY_SET_CM_RGB8:
    case VY_CM_SENSOR_RAW8:
        return 8;
    default:
        return 0;
    }
}

struct RawFormat
{
    renderer::SourceClass sourceClass;
    uint32_t pixelType;
};

// What the camera has sent. A memory that it has filled tells how deep the samples are; in others they are as
// an image of the wanted mode needs them.
RawFormat FormatOfRaw(CDevice& device, uint32_t storedMode, uint32_t wantedMode)
{
    const uint32_t mode =
        IsOneOf(storedMode, {VY_CM_SENSOR_RAW10, VY_CM_SENSOR_RAW12}) ? storedMode : wantedMode;
    // The pixel types below end at 12 bits, so deeper modes are cut to that; a depth other than 10
    // or 12 is read as 8 bits.
    const uint32_t depth = std::min(img::SourceBits(mode), 12u);
    SensorInfoRecord sensor{};
    // If the sensor can't be asked, the samples count as a Bayer mosaic.
    if (device.sensor.GetSensorInfo(&sensor) == kSuccess && sensor.colour == VY_SENSOR_MONO)
        return {renderer::SourceClass::Mono, depth == 12 ? img::Raw12 : depth == 10 ? img::Raw10 : img::Raw8};
    return {renderer::SourceClass::Bayer, depth == 12   ? img::BayerRG12
                                          : depth == 10 ? img::BayerRG10
                                                        : img::BayerRG8};
}

struct ColorCorrectionFeature
{
    uint32_t one = 1;
    uint32_t coefficients[9] = {}; // 12 bits, 256 is 1.0
};

// One piece of the hot pixel list as UploadHotPixels sends it. Positions and counts are in values,
// not pixels: pixel 100 begins at value 200.
struct HotPixelChunk
{
    static constexpr size_t kPixels = 100;
    static constexpr uint32_t kLoad = 1, kEnd = 7;

    uint32_t command = kLoad;
    uint32_t total = 0; // values, of the end alone
    uint32_t zero = 0;
    uint32_t first = 0, count = 0; // values; two a pixel
    uint16_t values[2 * kPixels] = {};
};
// Five words of 32 bits make 20 bytes and 200 values of 16 bits make 400. A new member or padding
// stops the build here.
static_assert(sizeof(HotPixelChunk) == 420);

// With a matrix selected: saturation needs it, too, when no correction is.
uint32_t ActiveMode(const CColorCorrection& correction)
{
    const uint32_t mode = correction.GetApiMode();
    // Without a choice bit SendColorCorrectionToDevice would switch the camera's correction off,
    // although the matrix is in use.
    return correction.IsOn() && !(mode & kColorCorrectionChoices) ? mode | VY_COLOR_CORRECTION_SET_1 : mode;
}

}

// ---- images of the application

renderer::CEngine& CCaptureEngine::Converter()
{
    // Made at the first use, when it gets the sensor and the setting for who converts; later calls
    // return the same engine.
    if (!m_parts->converter) {
        m_parts->converter = std::make_unique<renderer::CEngine>();
        m_parts->converter->SetSensor(&m_device.sensor);
        m_parts->converter->SetConvertedByIpl(m_device.conversion.IsConvertedByIpl());
    }
    return *m_parts->converter;
}

void CCaptureEngine::InvalidateTables()
{
    m_device.conversion.InvalidateTables();
    // An engine that doesn't exist yet has no tables to drop, so it isn't made just for this.
    if (m_parts->converter)
        m_parts->converter->InvalidateTables();
}

int32_t CCaptureEngine::GetConvertBitsPerPixel() const
{
    return BitsPerPixelOfConversion(m_parts->convertColorMode);
}

// A null matrix turns colour correction off and null whiteBalance turns the preset off; otherwise
// 9 coefficients and 3 multipliers are expected.
int CCaptureEngine::SetConvertParam(const double* matrix, int32_t bayerMode, int32_t colorMode, int32_t gamma,
                                    const double* whiteBalance)
{
    if (!m_initialised)
        return kFailure;
    // Tested before anything is stored, so a refused mode leaves the former parameters in force.
    if (BitsPerPixelOfConversion(colorMode) == 0)
        return kInvalidColorFormat;
    renderer::CEngine& converter = Converter();
    m_parts->convertColorMode = colorMode;

    // Each step up to the gamma runs only if the one before it succeeded, and the first error is
    // what the caller gets.
    int result = converter.SetBayerConversionMode(bayerMode);
    if (result == kSuccess)
        result = converter.SetColorCorrection(matrix ? 1 : 0, matrix);
    if (result == kSuccess && (gamma < 1 || gamma > 1000))
        result = kInvalidParameter;
    if (result == kSuccess) {
        // Gamma comes in hundredths: 220 becomes 2.2, and the accepted range 1 to 1000 is 0.01 to
        // 10. The device gets the same value as the converter.
        converter.SetOwnGamma(gamma / 100.0);
        result = m_device.SetGamma(gamma / 100.0);
    }
    converter.SetWhiteBalancePreset(whiteBalance ? 1 : 0);
    if (whiteBalance)
        converter.SetWhiteBalanceMultipliers(whiteBalance[0], whiteBalance[1], whiteBalance[2]);
    return result;
}

int CCaptureEngine::ConvertImage(const CMemoryElement& source, const ImageMemoryDescriptor& target)
{
    if (!m_initialised)
        return kFailure;
    if (GetConvertBitsPerPixel() == 0)
        return kInvalidColorFormat;
    // The depth must be equal, not just sufficient: with a 24 bit mode set, a target of 32 bits is
    // refused as well.
    if (target.bitsPerPixel != GetConvertBitsPerPixel())
        return kBufferTooSmall;
    return ConvertRaw(source, target, m_parts->convertColorMode);
}

// Mirrors and its place in the memory turn the mosaic round.
std::optional<FirstRed> CCaptureEngine::FirstRedIn(const renderer::ConversionRequest& image) const
{
    // Only a raw target still has a mosaic; for other modes there is no red pixel to locate.
    if (!camera::IsSensorRawMode(image.targetColorMode))
        return std::nullopt;
    const auto [x, y] = renderer::FirstRedOf(image.sourcePixelType);
    const int left = m_device.conversion.aoiXAbsolute ? image.aoiLeft : 0;
    const int top = m_device.conversion.aoiYAbsolute ? image.aoiTop : 0;
    // Mirroring puts the last column first, so the shift is width - 1. With red at x = 0, no
    // offset and a width of 640, (0 + 0 + 639) % 2 = 1: red now begins in the second column. Rows
    // follow the same rule.
    const int fromRight = image.orientationFlags & renderer::Mirrored ? image.width() - 1 : 0;
    const int fromBelow = image.orientationFlags & renderer::BottomUp ? image.height() - 1 : 0;
    return FirstRed{uint8_t((x + left + fromRight) % 2), uint8_t((y + top + fromBelow) % 2)};
}

// This engine knows no hot pixels, so it only reads the source.
int CCaptureEngine::ConvertRaw(const CMemoryElement& memory, const ImageMemoryDescriptor& target,
                               uint32_t colorMode)
{
    const ImageMemoryDescriptor source = memory.GetDescriptor();
    const RawFormat format = FormatOfRaw(m_device, memory.GetColorMode(), colorMode);
    uint8_t bytesPerPixel = 0;
    PixelTypeBytesPerPixel(format.pixelType, &bytesPerPixel);
    // The target may be larger than the source but not smaller, and the source must have room for
    // the samples that the chosen pixel type reads.
    if (target.width < source.width || target.height < source.height ||
        bytesPerPixel > source.BytesPerPixel())
        return kBufferTooSmall;

    renderer::ConversionRequest request;
    request.sourceBuffer = source.address;
    // Widened before the multiplication, so that the product is formed in size_t.
    request.sourceDataSize = size_t(source.pitch) * source.height;
    request.sourcePitch = source.pitch;
    request.sourceClass = format.sourceClass;
    request.sourcePixelType = format.pixelType;
    request.target = target;
    request.targetColorMode = colorMode;
    // The bounds are inclusive: a width of 640 ends at column 639.
    request.aoiRight = source.width - 1;
    request.aoiBottom = source.height - 1;
    request.useOpenMp = GetProcess().IsOpenMPEnabled();
    request.linesAreOrdered = true;

    // What the application has put there lies like the images that it gets now.
    renderer::ConversionRequest stored = request;
    // A raw mode is set here so that FirstRedIn yields a position. It is dereferenced below even
    // when the memory knows its own, because the argument of value_or is evaluated in either case.
    stored.targetColorMode = VY_CM_SENSOR_RAW8;
    stored.orientationFlags = m_device.link.mirror;
    const FirstRed red = memory.GetFirstRed().value_or(*FirstRedIn(stored));
    const bool isMosaic = format.sourceClass == renderer::SourceClass::Bayer;
    // Red at 0, 0 needs no shift, and a mono image has no mosaic. Otherwise BeginWithRed adapts
    // the request, with the copy buffer at its disposal.
    if (isMosaic && (red.x || red.y)) {
        BeginWithRed(request, red, m_parts->copy);
    } else if (source.address == target.address) {
        // Converting in place would overwrite samples that are still to be read. The copy belongs
        // to m_parts, so the pointer in the request stays valid during the conversion.
        m_parts->copy.assign(source.address, source.address + request.sourceDataSize);
        request.sourceBuffer = m_parts->copy.data();
    }
    return Converter().ConvertWithEngine(request);
}

// ---- colour correction

int CCaptureEngine::ApplyColorCorrection(uint32_t mode, const double* factor)
{
    // The lock covers the correction, m_colorMatrix and the sending, which
    // UpdateDeviceColorCorrection uses under the same mutex.
    std::lock_guard lock(m_memoryMutex);
    CColorCorrection& correction = m_device.conversion.ColorCorrection();
    if (int code = correction.Set(mode, factor))
        return code;
    // Fetched after Set, so that host and camera both work with the new matrix.
    correction.GetCurrentMatrix(m_colorMatrix);
    const uint32_t active = ActiveMode(correction);
    const bool inCamera = CorrectsColorInCamera();
    // If the camera corrects, the choice bits are taken out of the host's mode, or the matrix
    // would be applied twice. The other bits of the mode stay with the host.
    if (int code = m_device.conversion.SetColorCorrection(
            inCamera ? active & ~kColorCorrectionChoices : active, m_colorMatrix))
        return code;
    return inCamera ? SendColorCorrectionToDevice(active, m_colorMatrix) : kSuccess;
}

bool CCaptureEngine::CorrectsColorInCamera()
{
    return m_device.link.ConvertsInCamera() && m_device.link.board.Has(capability::ColourCorrection);
}

// Runs the current mode and factor through ApplyColorCorrection again, which decides anew whether
// camera or host corrects.
int CCaptureEngine::ReapplyColorCorrection()
{
    const CColorCorrection& correction = m_device.conversion.ColorCorrection();
    const double factor = correction.GetFactor();
    return m_initialised ? ApplyColorCorrection(correction.GetApiMode(), &factor) : kFailure;
}

// Takes no lock itself; ApplyColorCorrection and UpdateDeviceColorCorrection hold m_memoryMutex
// when they call it.
int CCaptureEngine::SendColorCorrectionToDevice(uint32_t mode, const double* matrix)
{
    if (!m_initialised || !m_device.link.IsOpen())
        return kFailure;
    if (!m_device.link.board.Has(capability::ColourCorrection))
        return kNotSupported;
    ColorCorrectionFeature feature;
    // Fixed point, cut towards zero: 1.0 becomes 256 and -0.5 becomes -128, which is 0xF80 in 12
    // bits. The step over int32_t matters, as converting a negative double straight to unsigned is
    // undefined. Two's complement in 12 bits holds -8 up to just under 8.
    std::ranges::transform(std::span(matrix, 9), feature.coefficients,
                           [](double value) { return uint32_t(int32_t(value * 256)) & 0xFFF; });
    // Needs both the camera's turn to correct and a selected matrix. The coefficients go along
    // even when the feature is switched off.
    const bool on = m_cameraCorrectsColor && (mode & kColorCorrectionChoices);
    return m_device.driver.SetFeature(capability::ColourCorrection,
                                      on ? FeatureHeader::kOn : FeatureHeader::kOff, feature);
}

int CCaptureEngine::UpdateDeviceColorCorrection()
{
    std::lock_guard lock(m_memoryMutex);
    const bool corrects = m_device.link.ConvertsInCamera() && img::HasColors(m_device.link.colorMode & 0x7F);
    // Stored before the sending, because SendColorCorrectionToDevice reads this flag to choose
    // between on and off. It is also kept when nothing has to be sent, so a later
    // ApplyColorCorrection finds the present state.
    const bool changed = std::exchange(m_cameraCorrectsColor, corrects) != corrects;
    const CColorCorrection& correction = m_device.conversion.ColorCorrection();
    if (!changed || !m_device.link.board.Has(capability::ColourCorrection) || !correction.IsOn())
        return kSuccess;
    // Mode 0 has no choice bit, so it switches the correction in the camera off.
    const int code = SendColorCorrectionToDevice(corrects ? ActiveMode(correction) : 0, m_colorMatrix);
    if (code != kSuccess)
        m_cameraCorrectsColor = !corrects; // the next start sends it again
    return code;
}

// ---- hot pixels

int CCaptureEngine::UploadHotPixels(const std::vector<HotPixel>* list)
{
    // Correction goes off before the list changes. With a null or empty list it stays off, and the
    // result is that of switching off.
    const int code = SetDeviceHotPixelCorrection(false);
    if (code != kSuccess || !list || list->empty())
        return code;
    // Pixels beyond the limit are dropped without an error: of 2000 pixels, a board with
    // blockStatus gets the first 1023.
    const size_t limit = m_device.link.board.blockStatus ? 1023 : 383;
    const std::span<const HotPixel> pixels(list->data(), std::min(limit, list->size()));

    HotPixelChunk chunk;
    // 250 pixels go out as 100, 100 and 50: first is 0, 200, 400 and count is 200, 200, 100.
    for (size_t sent = 0; sent < pixels.size(); sent += HotPixelChunk::kPixels) {
        const auto part = pixels.subspan(sent, std::min(HotPixelChunk::kPixels, pixels.size() - sent));
        // Cleared each time, so a short last piece carries no values of the piece before it.
        chunk = {};
        chunk.first = uint32_t(2 * sent);
        chunk.count = uint32_t(2 * part.size());
        for (size_t i = 0; i < part.size(); ++i) {
            // The row comes before the column in each pair.
            chunk.values[2 * i] = part[i].y;
            chunk.values[2 * i + 1] = part[i].x;
        }
        // The pieces are sent with the feature off; an error ends the upload before the end
        // command could switch it on.
        if (int code = m_device.driver.SetFeature(capability::HotPixelCorrection, FeatureHeader::kOff, chunk))
            return code;
    }
    chunk.command = HotPixelChunk::kEnd;
    // Counts values over the whole list, 500 for 250 pixels, and only this last command turns the
    // correction on.
    chunk.total = uint32_t(2 * pixels.size());
    return m_device.driver.SetFeature(capability::HotPixelCorrection, FeatureHeader::kOn, chunk);
}

// Switches through the capability group instead of the feature's own record, so no pixel list is
// sent along.
int CCaptureEngine::SetDeviceHotPixelCorrection(bool enable)
{
    constexpr uint32_t change = 1;
    const std::array words{uint32_t{enable}, uint32_t{capability::HotPixelCorrection}, 0u}; // state, mask
    return m_device.driver.SetFeature(kCapabilityGroup, change, words);
}
