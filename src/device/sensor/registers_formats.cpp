// Registers, test images and image formats: what reaches past the ordinary settings.
#include "base/board_types.h"
#include "device/sensor/sensor_base.h"

#include "base/errors.h"
#include "camera/formats.h"
#include "device/device.h"
#include "link/features/feature_bits.h"

#include <bit>
#include <utility>

namespace {

constexpr uint32_t kBoardRampImage = 0x80000000;

}

// ---- Registers

int CSensorBase::ReadFpgaRegister(uint32_t address, uint32_t* value, uint32_t size)
{
    return camera->ReadMappedRegister(address, value, size);
}

int CSensorBase::WriteFpgaRegister(uint32_t address, const uint32_t* value, uint32_t size)
{
    return camera->WriteMappedRegister(address, value, size);
}

int CSensorBase::ReadFpgaRegisterCamera(uint32_t address, uint32_t* value)
{
    return camera->ReadFpgaRegister(address, value);
}

int CSensorBase::WriteFpgaRegisterCamera(uint32_t address, uint32_t value)
{
    return camera->WriteFpgaRegister(address, value);
}

int CSensorBase::GetExtendedRegister(uint32_t index, uint16_t* value)
{
    return value ? camera->GetExtendedRegister(index, value) : kFailure;
}

// A reserved address is turned down here by its number alone, without any traffic on the bus.
int CSensorBase::CheckI2cAddress(uint32_t device) const
{
    return m_reservedI2cAddresses.contains(static_cast<int>(device)) ? kInvalidBusAddress : kSuccess;
}

// ---- Test images, of the sensor or of the board

int CSensorBase::GetSupportedTestImageMask(uint32_t* images)
{
    *images = 0;
    if (int code = camera->GetSupportedTestImages(images); code != kSuccess)
        return code;
    if (m_base.link.board.Is(board::kGigEKD))
        *images |= kGigETestImages;
    return kSuccess;
}

int CSensorBase::GetSupportedTestImages(uint32_t* images)
{
    uint32_t board[2]{};
    Check(GetSupportedTestImageMask(images));
    // The first of the two capability words holds the board's test images. Joined with the
    // sensor's by OR, the answer doesn't tell which of the two makes an image.
    Check(GetDeviceFeatureCapabilities(m_base, board));
    *images |= board[0];
    return kSuccess;
}

int CSensorBase::SetSensorTestImage(uint32_t image, uint32_t value)
{
    // The image is offered in turn to the GigE board, to the board's feature bits and to the
    // sensor. SetGigeTestImage() may set image to 0, and the rest then runs as a request to switch
    // the sensor's own image off. A camera that yields to board images skips the first of these
    // steps.
    const bool yields = camera->YieldsToBoardImages();
    if (m_base.link.board.IsGigE() && !yields)
        if (int code = SetGigeTestImage(&image); code != kSuccess)
            return code;
    if (yields || m_base.link.board.HasFeatureBits()) {
        uint32_t own = 0;
        // A camera that yields is asked directly, and its failure ends the call. For the others a
        // failure only means that the board's feature bits are passed over and the sensor gets the
        // request.
        const int code = yields ? camera->GetSupportedTestImages(&own) : GetSupportedTestImageMask(&own);
        if (yields && code != kSuccess)
            return code;
        if (code == kSuccess && image != 0 && !(own & image)) {
            if (!IsDeviceFeatureSupported(m_base, image, 0))
                return kInvalidParameter; // the present one stays
            const int off = yields ? camera->SetTestImage(0, 0) : kSuccess;
            return off != kSuccess ? off : SetDeviceFeatureBits(m_base, image, 0, value, 0);
        }
        // The board's image goes off before the sensor's comes on, or off. Whether that failed
        // counts just for a camera that yields.
        if (m_base.link.board.Has(capability::TestImages))
            if (int off = SetDeviceFeatureBits(m_base, 0, 0, 0, 0); yields && off != kSuccess)
                return off;
    }
    return SetOwnTestImage(image, value);
}

int CSensorBase::SetOwnTestImage(uint32_t image, uint32_t value)
{
    // Some cameras make their test images by means of the black level. After such an image is
    // switched off, the black level that was set before is written again. If mode and offset are
    // both kKeep, none was set and there is nothing to write.
    const int code = camera->SetTestImage(image, value);
    const bool hasBlackLevel =
        settings.blackLevelMode != camera::kKeep || settings.blackLevelOffset != camera::kKeep;
    if (code != kSuccess || image != 0 || !hasBlackLevel || !camera->BlackLevelMakesTestImages() ||
        !Value(&camera::CCamera::GetSupportedTestImages, 0))
        return code;
    return SetBlackLevel(settings.blackLevelMode, settings.blackLevelOffset);
}

// Takes the image over when it is one of the board's: the sensor's own is then switched off.
int CSensorBase::SetGigeTestImage(uint32_t* image)
{
    // Exactly one bit has to be set, so 0 and combinations are not the board's; for them the
    // board's image is switched off.
    const bool isOfBoard = std::has_single_bit(*image) && (*image & kGigETestImages);
    if (isOfBoard && !IsDeviceFeatureSupported(m_base, *image, 0))
        return kNotSupported;
    // The exchange hands the image to the board and leaves 0 for the caller. An unsupported image
    // has returned above, with *image unchanged.
    return SelectGigETestImage(m_base.driver, isOfBoard ? std::exchange(*image, 0) : 0);
}

int CSensorBase::GetTestImageValueRange(uint32_t image, uint32_t* minimum, uint32_t* maximum)
{
    if (!minimum || !maximum)
        return kInvalidParameter;
    // The answers go into locals first, so that the caller's values stay as they are when the call
    // fails.
    uint32_t own = 0, lowest = 0, highest = 0;
    bool board = false;
    if (camera->YieldsToBoardImages()) {
        camera->GetSupportedTestImages(&own);
        board = !(own & image);
    } else if (m_base.link.board.HasFeatureBits())
        board = GetSupportedTestImageMask(&own) == kSuccess && image != 0 && !(own & image);

    const int code = board ? GetBoardTestImageRange(image, &lowest, &highest)
                           : camera->GetTestImageValueRange(image, &lowest, &highest);
    if (code == kSuccess) {
        *minimum = lowest;
        *maximum = highest;
    }
    return code;
}

int CSensorBase::GetBoardTestImageRange(uint32_t image, uint32_t* minimum, uint32_t* maximum)
{
    if (!IsDeviceFeatureSupported(m_base, image, 0))
        return kInvalidParameter;
    *minimum = *maximum = 0;
    // The ramp is the one board image with a range, 0 to 7. Others that the board supports end in
    // an error code below.
    if (m_base.link.board.HasFeatureBits() && image == kBoardRampImage) {
        *maximum = 7;
        return kSuccess;
    }
    return m_base.link.board.HasFeatureBits() || m_base.link.board.IsGigE() ? kNotSupported : kFailure;
}

// ---- Image formats

int CSensorBase::ImageFormat(uint32_t command, void* buffer, uint32_t size)
{
    return camera->ImageFormat(command, buffer, size);
}

int CSensorBase::GetImageFormatElement(uint32_t formatId, CImageFormatEl* element)
{
    uint32_t count = 0;
    // The count itself is not used; a failure of this command is returned before the list is
    // searched.
    if (const int code = ImageFormat(VY_IMAGE_FORMAT_COUNT, &count, sizeof count); code != kSuccess)
        return code;
    const CImageFormatEl* found = camera->GetImageFormatList().GetFormat(formatId);
    if (!found)
        return kFailure;
    *element = *found;
    return kSuccess;
}
