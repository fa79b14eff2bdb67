// Colour modes, who converts them and how, and conversions on demand.
#include "api/command.h"
#include "api/frame.h"
#include "base/errors.h"
#include "device/capture/engine.h"
#include "device/conversion/engine.h"
#include "device/conversion/lut.h"
#include "device/device.h"
#include "device/sensor/sensor_base.h"
#include "img/pixel_types.h"
#include "pictures/image_memory.h"
#include "renderer/color_correction.h"
#include "renderer/edge_enhancement.h"
#include "renderer/edge_levels.h"

#include <vyra/vyra.h>

#include <array>

namespace {

// Serves the colour calls of the interface: each exported function hands Call a lambda, which gets
// the CDevice and returns a code or a value. Colour modes go to the sensor first and then to the
// device, and the capture engine is told the mode last. Images are converted in two ways:
// vy_Convert brings a full record of settings and applies them to the capture engine's converter,
// while vy_ConvertImage brings only the two images. The converter and correction calls share
// device.conversion and the device's converter table with live images, so their effect outlasts
// the call.
constexpr int32_t kAllModes = VY_CM_ALL_POSSIBLE;

// Clears the flag for packed transfer, so that a mode is looked up and remembered the same with or
// without it. The value for all modes passes untouched, because it is compared as a whole and must
// not lose a bit.
int32_t WithoutPacking(int32_t mode)
{
    return mode == kAllModes ? mode : mode & ~VY_CM_PACKED_TRANSFER;
}

// The sensor's own correction and saturation, joined in one matrix.
void SetCorrection(CDevice& device, const VY_CONVERT& wanted)
{
    // This is the same converter that Convert sets up further and then uses, so the matrix has to
    // be in place before ConvertRaw.
    renderer::CEngine& converter = device.capture.Converter();
    // The factors are hundredths, so 100 is neutral. The matrix is switched off only if all four
    // are neutral: with correction 0 and both factors 100, a gamma of 160 still leads to a matrix.
    if (wanted.correction == 0 && wanted.u_factor == 100 && wanted.v_factor == 100 && wanted.gamma == 100) {
        Check(converter.SetColorCorrection(0, nullptr));
        return;
    }
    CColorCorrection correction;
    std::array<ColorCorrectionSet, 3> sets;
    uint32_t kind = 0;
    Check(device.sensor.GetColorCorrectionMatrix(&kind, sets));
    correction.Init(0, 7, 0, sets);
    // A u_factor of 150 becomes 1.5. Saturation and correction set must both be given before
    // GetCurrentMatrix, which reads the joined result.
    correction.SetSaturation(wanted.u_factor / 100.0, wanted.v_factor / 100.0);
    Check(correction.Set(wanted.correction, nullptr));
    double matrix[9];
    correction.GetCurrentMatrix(matrix);
    Check(converter.SetColorCorrection(1, matrix));
}

// Throws at the first setting that is out of bounds and changes nothing itself, so Convert can
// call it before it touches the converter.
void CheckConversion(const VY_CONVERT& wanted)
{
    // Keeps the low seven bits, so modes that differ only in bit 7 or above match the same entry:
    // 0x81 is compared as 0x01.
    constexpr int32_t kWithoutOrder = 0x7F;
    constexpr uint32_t kHighestSaturation = 200, kHighestGamma = 1000; // hundredths
    Require(IsOneOf(wanted.mode & kWithoutOrder,
                    {VY_SET_CM_RGB32, VY_SET_CM_RGB24, VY_SET_CM_RGB16, VY_CM_MONO8, VY_CM_MONO10,
                     VY_CM_MONO12, VY_SET_CM_UYVY, VY_SET_CM_UYVY_MONO, VY_SET_CM_UYVY_BAYER,
                     VY_CM_BGR10_PACKED, VY_CM_BGR10_UNPACKED, VY_CM_BGR12_UNPACKED, VY_CM_BGRA12_UNPACKED}));
    Require(IsOneOf(wanted.correction, {VY_COLOR_CORRECTION_OFF, VY_COLOR_CORRECTION_SET_1,
                                        VY_COLOR_CORRECTION_SET_2, VY_COLOR_CORRECTION_SET_3}));
    CheckRange(wanted.u_factor, 0, kHighestSaturation, 1);
    CheckRange(wanted.v_factor, 0, kHighestSaturation, 1);
    // Gamma starts at 1, not 0, which makes the range 0.01 to 10.0 after the division in Convert.
    CheckRange(wanted.gamma, 1, kHighestGamma, 1);
}

// Runs in three stages: check the record and both images, set up the converter, then convert. The
// target's colour mode and the device's gamma follow only after the pixels have been converted.
int Convert(CDevice& device, const VY_CONVERT& wanted)
{
    CheckConversion(wanted); // no setting changes before all are right
    // Both addresses must belong to image memories that the device knows; a plain buffer of the
    // application's ends in kFailure.
    const auto source = device.memory.FindByAddress(wanted.from);
    const auto target = device.memory.FindByAddress(wanted.to);
    if (!source || !target)
        return kFailure;
    const double gamma = wanted.gamma / 100.0;
    // Support for gamma is asked for only if the value differs from the device's, so a sensor
    // without it can still convert at the present gamma.
    const bool changesGamma = gamma != device.GetGamma();
    Require(!changesGamma || device.sensor.GetGammaSupport(), kNotSupported);
    // The target may be larger than the source, but neither side may be smaller: 640 x 480 into
    // 800 x 400 is refused.
    Require(target->GetWidth() >= source->GetWidth() && target->GetHeight() >= source->GetHeight(),
            kBufferTooSmall);
    SetCorrection(device, wanted);

    renderer::CEngine& converter = device.capture.Converter();
    constexpr int32_t kBestQuality = 4;
    // Only quality 4 selects the best Bayer conversion; every other number gives the simple one.
    Check(converter.SetBayerConversionMode(wanted.quality == kBestQuality ? VY_BAYER_BEST : VY_BAYER_SIMPLE));
    converter.SetOwnGamma(gamma);
    converter.EdgeEnhancement().SetFactor(EdgeFactorOfLevel(wanted.edges));
    // A failure throws here, so the target keeps its old colour mode and the device its old gamma.
    Check(device.capture.ConvertRaw(*source, target->GetDescriptor(), wanted.mode));
    target->SetColorMode(wanted.mode);
    return changesGamma ? device.SetGamma(gamma) : kSuccess; // it stays for live images
}

// Answers the commands that only read. The caller has made sure that factors isn't null and that
// second order correction is not in use.
int AskCorrection(const CColorCorrection& correction, int32_t command, double* factors)
{
    const auto [minimum, maximum] = correction.GetFactorRange();
    switch (command) {
    case VY_COLOR_CORRECTION_GET_FACTOR:
        *factors = correction.GetFactor();
        return kSuccess;
    case VY_COLOR_CORRECTION_FACTOR_MIN:
        *factors = minimum;
        return kSuccess;
    // The default factor is the maximum, so both commands share one answer.
    case VY_COLOR_CORRECTION_FACTOR_MAX:
    case VY_COLOR_CORRECTION_FACTOR_DEFAULT:
        *factors = maximum;
        return kSuccess;
    case VY_COLOR_CORRECTION_LOADED_MATRIX:
        return correction.GetLoadedMatrix(factors);
    default:
        // Here factors is input and output: its first number names the set and is then overwritten
        // by the matrix. The range is tested before the cast, since a negative double has no
        // defined uint32_t value; 2.7 reads set 2, and 4 is refused.
        return *factors >= 0 && *factors < 4 ? correction.GetMatrixOfSet(uint32_t(*factors), factors)
                                             : kInvalidParameter;
    }
}

}

// Sets the mode, or answers one of two questions that are passed in place of a mode.
int32_t vy_SetColorMode(uint32_t camera, int32_t mode)
{
    return Call("vy_SetColorMode", camera, [&](CDevice& device) -> Answer {
        if (mode == VY_GET_COLOR_MODE || mode == VY_GET_BITS_PER_PIXEL)
            return Value(device.SetColorMode(mode, 0));
        // If the application has fixed the sensor's depth, the flag is false and the sensor is
        // left alone.
        const bool choosesDepth = device.sensor.settings.outputModeAutomatic;
        const int deep = choosesDepth ? device.SetSensorColorMode(mode) : kSuccess;
        const int code = device.SetColorMode(mode, 0); // refuses what the sensor has refused
        // Remembered only after success, so that the capture engine never holds a mode that the
        // device has refused.
        if (code == kSuccess)
            device.capture.SetColorModeValue(WithoutPacking(mode));
        // The device's own error comes first. If the device accepts the mode, only kIoFailed from
        // the sensor is still reported; other refusals of the depth are dropped.
        return code == kSuccess && deep == kIoFailed ? deep : code;
    });
}

int32_t vy_Convert(uint32_t camera, uint32_t command, void* parameter, uint32_t size)
{
    return Call("vy_Convert", camera, [&](CDevice& device) -> Answer {
        if (command != VY_CONVERT_IMAGE)
            return kNotSupported;
        return Convert(device, CommandBuffer{parameter, size}.In<VY_CONVERT>());
    });
}

// Converts into the memory given by to and to_id, or, if *to is null, into a new one of the
// source's size whose address and id are handed back.
int32_t vy_ConvertImage(uint32_t camera, char* from, int32_t from_id, char** to, int32_t* to_id, void*)
{
    return Call("vy_ConvertImage", camera, [&](CDevice& device) -> Answer {
        const auto source = device.memory.FindByAddress(from);
        if (!to || !to_id)
            return kInvalidParameter;
        // The depth matters here only for a new memory; 0 bits per pixel would leave nothing to
        // allocate.
        if (!*to && device.capture.GetConvertBitsPerPixel() == 0)
            return kInvalidColorFormat;
        if (!source)
            return kFailure;
        // Address and id must name the same memory, so an old id with a reused address is refused.
        if (source->GetMemoryId() != uint32_t(from_id))
            return kUnfitUserMemory;
        if (!*to) {
            ImageMemoryDescriptor wanted;
            wanted.memoryType = kLibraryMemory;
            wanted.width = source->GetWidth();
            wanted.height = source->GetHeight();
            wanted.bitsPerPixel = device.capture.GetConvertBitsPerPixel();
            Check(device.memory.AllocateMemory(wanted));
            *to = reinterpret_cast<char*>(wanted.address);
            *to_id = int32_t(wanted.memoryId);
        }
        // New and given memories take the same way from here. The caller already has the address
        // and id of a new one, even if the conversion then fails.
        const auto target = device.memory.FindByAddress(*to);
        if (!target || target->GetMemoryId() != uint32_t(*to_id))
            return kFailure;
        return device.capture.ConvertImage(*source, target->GetDescriptor());
    });
}

int32_t vy_SetColorConverter(uint32_t camera, int32_t mode, int32_t converter)
{
    return Call("vy_SetColorConverter", camera, [&](CDevice& device) -> Answer {
        const int32_t colorMode = WithoutPacking(mode);
        uint32_t supported = 0, selected = 0, standard = 0;
        // If the mode's converters can't be told, the test is left out and SetColorConverter alone
        // decides.
        if (device.link.GetConverterInfo(colorMode, &supported, &selected, &standard) == kSuccess) {
            device.sensor.ColorConverter(colorMode, &supported);
            // The converters are bits: with 0b0101 supported, 0b0010 leaves a bit over and is
            // refused.
            if (converter & ~supported)
                return kNotSupported;
        }
        return device.SetColorConverter(colorMode, converter);
    });
}

int32_t vy_GetColorConverter(uint32_t camera, int32_t mode, int32_t* current, int32_t* standard,
                             int32_t* supported)
{
    return Call("vy_GetColorConverter", camera, [&](CDevice& device) -> Answer {
        const int32_t colorMode = WithoutPacking(mode);
        uint32_t all = 0, selected = 0, usual = 0;
        if (device.link.GetConverterInfo(colorMode, &all, &selected, &usual) != kSuccess)
            return kInvalidColorFormat;
        // The sensor has its say on the mask, as in vy_SetColorConverter, so that both functions
        // agree on what is supported.
        device.sensor.ColorConverter(colorMode, &all);
        // Each of the three pointers may be null, because Store skips those.
        Store(current, int32_t(selected));
        Store(standard, int32_t(usual));
        Store(supported, int32_t(all));
        return kSuccess;
    });
}

int32_t vy_SetBayerConversion(uint32_t camera, int32_t mode)
{
    return Call("vy_SetBayerConversion", camera, [&](CDevice& device) -> Answer {
        constexpr int32_t kLastMode = 4;
        LogNumbers({mode});
        if (mode == VY_GET_BAYER)
            return Value(int32_t(device.conversion.GetBayerConversionMode()));
        Awake(device);
        // The limits also guard the index into the table below, and they hold for monochrome
        // cameras too.
        Require(mode >= 0 && mode <= kLastMode); // the converter brings its mode to the engine
        // Without colour there is nothing to choose: each mode within the limits selects the
        // monochrome converter.
        if (!device.IsColorCamera())
            return device.SetColorConverter(kAllModes, VY_CONVERTER_MONO);
        // The mode is the index: 0 and 1 share the simple converter, 2 is the best and 4 the
        // nearest. The 0 only fills the place of mode 3.
        constexpr uint32_t converters[] = {VY_CONVERTER_BAYER_SIMPLE, VY_CONVERTER_BAYER_SIMPLE,
                                           VY_CONVERTER_BAYER_BEST, 0, VY_CONVERTER_BAYER_NEAREST}; // by mode
        return mode == VY_BAYER_MODE_3 ? kFailure : device.SetColorConverter(kAllModes, converters[mode]);
    });
}

int32_t vy_SetColorCorrection(uint32_t camera, int32_t command, double* factors)
{
    return Call("vy_SetColorCorrection", camera, [&](CDevice& device) -> Answer {
        const CColorCorrection& correction = device.conversion.ColorCorrection();
        const bool isSecondOrder = device.UsesSecondOrderCorrection();
        switch (command) {
        // Second order correction hides the mode held by the correction object.
        case VY_COLOR_CORRECTION_GET:
            return Value(isSecondOrder ? VY_COLOR_CORRECTION_SECOND_ORDER : int32_t(correction.GetApiMode()));
        case VY_COLOR_CORRECTION_CAPS:
            return Value(int32_t(correction.GetSupportedModes()));
        case VY_COLOR_CORRECTION_DEFAULT:
            return Value(int32_t(correction.GetDefaultMode()));
        }
        // Relies on the reading commands having consecutive numbers; one added outside this range
        // would be taken for a mode to set. They all write through factors, so it must not be
        // null.
        if (command >= VY_COLOR_CORRECTION_GET_FACTOR && command <= VY_COLOR_CORRECTION_MATRIX) {
            Require(factors);
            return isSecondOrder ? kNotSupported : AskCorrection(correction, command, factors);
        }
        Awake(device);
        Check(correction.IsModeSupported(command));
        return device.SetColorCorrection(command, factors);
    });
}

int32_t vy_SetConvertParam(uint32_t camera, int32_t correction, int32_t bayer, int32_t mode, int32_t gamma,
                           const double* white_balance)
{
    return Call("vy_SetConvertParam", camera, [&](CDevice& device) -> Answer {
        double matrix[9];
        // Takes the matrix that is in force now; any correction other than 0 passes it on, and 0
        // passes null instead.
        device.conversion.ColorCorrection().GetCurrentMatrix(matrix);
        return device.capture.SetConvertParam(correction ? matrix : nullptr, bayer, mode, gamma,
                                              white_balance);
    });
}

// Depends on the mode alone, of which the low 16 bits count. On failure the application's number
// stays as it was.
int32_t vy_RetrievePixelsizeFromColormode_B(uint32_t camera, int32_t mode, int32_t* bytes)
{
    return Call("vy_RetrievePixelsizeFromColormode_B", camera, [&](CDevice&) -> Answer {
        uint8_t size = 0;
        if (!bytes)
            return kInvalidParameter;
        if (!BytesPerPixelOfColorMode(uint16_t(mode), &size))
            return kFailure;
        *bytes = size;
        return kSuccess;
    });
}

// The twin in bits; the two names differ only in the case of their last letter.
int32_t vy_RetrievePixelsizeFromColormode_b(uint32_t camera, int32_t mode, int32_t* bits)
{
    return Call("vy_RetrievePixelsizeFromColormode_b", camera, [&](CDevice&) -> Answer {
        uint8_t size = 0;
        if (!bits)
            return kInvalidParameter;
        if (!BitsPerPixelOfColorMode(uint16_t(mode), &size))
            return kFailure;
        *bits = size;
        return kSuccess;
    });
}
