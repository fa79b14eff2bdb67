// Gains, black level, color correction, test images and the correction of the columns' fixed pattern.
#include "camera/cmosis/cmv_camera.h"

#include "camera/truncate.h"
#include "link/features/feature_bits.h"

#include <algorithm>

namespace camera::cmosis {

namespace {

// A gain of 100 adds so much to the factor 1.
constexpr double kMasterSpan = 3, kColorSpan = 2.75;

constexpr ColorCorrectionSet kDaylight{{1.35, -0.35, 0.0, -0.28, 1.48, -0.2, 0.1, -0.98, 1.88}, 11, 0, 20};
constexpr ColorCorrectionSet kLampLight{
    {1.0565, -0.3002, 0.2436, 0.0422, 0.7857, 0.172, 0.1483, -0.7208, 1.5724}, 21, 0, 14};

constexpr uint32_t kMovingRamp = 0x80000000;
constexpr uint16_t kTestImageRegister = 131; // in the FPGA of simple GigE boards

struct TestImage
{
    uint32_t image, code;
};
// Pairs the image a caller asks for with the code that goes into the FPGA register.
// VY_TEST_IMAGE_OFF must stay in the table, as the settings start with it and ShowTestImage looks
// it up.
constexpr TestImage kTestImages[]{
    {VY_TEST_IMAGE_OFF, 0},
    {VY_TEST_IMAGE_WHITE, 1},
    {VY_TEST_IMAGE_BLACK, 49},
    {4, 65},
    {VY_TEST_IMAGE_VERTICAL_GREYS, 17},
    {kMovingRamp, 289},
};

}

// ---- Gains, which the board applies

int CCameraCmosisCmv::GetDefaultGains(uint32_t* master, uint32_t* red, uint32_t* green, uint32_t* blue)
{
    *master = *green = 0;
    *red = 9;
    return Give(blue, 13);
}

int CCameraCmosisCmv::SetHardwareGain(uint32_t* master, uint32_t* red, uint32_t* green, uint32_t* blue,
                                      uint32_t)
{
    return Guarded([&] {
        Require(m_link.board.Has(capability::ColourGains), kNotSupported);
        // Without color the three gains are cleared in the caller's variables too, which also
        // overrides kKeep, so their factors become 1.
        if (!m_color)
            *red = *green = *blue = 0;
        // Works on a copy, so m_gains keeps the factors in force if the board refuses the new
        // ones.
        std::array<double, 4> gains = m_gains;
        const auto take = [](double& factor, uint32_t gain, double span) {
            // A master gain of 100 gives the factor 4, a red gain of 9 gives 1.2475. With kKeep
            // the former factor stays.
            if (gain != kKeep)
                factor = gain * span / 100 + 1;
        };
        take(gains[0], *master, kMasterSpan);
        take(gains[1], *red, kColorSpan);
        take(gains[2], *green, kColorSpan);
        take(gains[3], *blue, kColorSpan);
        // The master gain is multiplied into each color, so all three go out even if only one gain
        // has changed.
        Check(m_link.SetFirmwareRgbGains(gains[0] * gains[1], gains[0] * gains[2], gains[0] * gains[3]));
        m_gains = gains;
    });
}

int CCameraCmosisCmv::GetHardwareGain(uint32_t gain, uint32_t* master, uint32_t* red, uint32_t* green,
                                      uint32_t* blue)
{
    *master = ToU32(kMasterSpan * gain + 100.5);
    *red = *green = *blue = m_color ? ToU32(kColorSpan * gain + 100.5) : 100;
    // The answers are factors in percent, rounded by the added half: on a color sensor a gain of 9
    // gives 127 for the master and 125 for the colors.
    return kSuccess;
}

int CCameraCmosisCmv::SetGainBoost(uint32_t on)
{
    return Apply([&] {
        // Any value but 1 switches the boost off. The timing is written as a whole because the
        // boost changes the gain register and also picks the calibrated black level.
        m_set.gainBoost = on == 1;
        ProgramTiming();
    });
}

// ---- Black level

int CCameraCmosisCmv::GetBlackLevelMode(uint32_t* automatic, uint32_t* offset)
{
    *automatic = 0;
    return Give(offset, kDefaultBlackOffset);
}

int CCameraCmosisCmv::GetBlackLevelCaps(uint32_t* bits)
{
    // The mode can be changed only when calibrated levels are present, since SetBlackLevel ignores
    // the wish without them.
    return Give(bits, kBlackLevelCanChange | (m_blackCalibration ? kBlackLevelModeCanChange : 0));
}

int CCameraCmosisCmv::SetBlackLevel(uint32_t automatic, uint32_t offset, uint32_t)
{
    return Apply([&] {
        Require(offset <= 255, kNotSupported);
        // A mode above 1 leaves the current one as it is, so a caller can change the offset alone.
        if (m_blackCalibration && automatic <= 1)
            m_set.calibratedBlack = automatic == 1;
        m_set.blackOffset = offset;
        ProgramTiming();
    });
}

int CCameraCmosisCmv::GetColorCorrectionMatrix(uint32_t* kind, std::array<ColorCorrectionSet, 3>& sets)
{
    constexpr uint32_t kAllSets = 0x105;
    sets = {kDaylight, kLampLight, kDaylight};
    // The sets are filled in for a monochrome sensor as well; the 0 tells the caller that none
    // applies.
    return Give(kind, m_color ? kAllSets : 0);
}

// ---- Test images

int CCameraCmosisCmv::GetSupportedTestImages(uint32_t* images)
{
    constexpr uint32_t kAllImages = 0xF | kMovingRamp, kOnlyImage = VY_TEST_IMAGE_VERTICAL_GREYS;
    return Give(images, IsSimpleGigeBoard() ? kAllImages : kOnlyImage);
}

int CCameraCmosisCmv::GetTestImageValueRange(uint32_t, uint32_t* minimum, uint32_t* maximum)
{
    *minimum = 0;
    return Give(maximum, 0, kNotSupported);
}

int CCameraCmosisCmv::SetTestImage(uint32_t image, uint32_t)
{
    // On these boards an image outside the table is turned away before Apply, with a code of its
    // own. Other boards know just two values, which are checked inside.
    if (IsSimpleGigeBoard() && !std::ranges::count(kTestImages, image, &TestImage::image))
        return kNotSupportedByCamera;
    return Apply([&] {
        Require(IsSimpleGigeBoard() || image == VY_TEST_IMAGE_OFF || image == VY_TEST_IMAGE_VERTICAL_GREYS);
        m_set.testImage = image;
        ShowTestImage();
    });
}

void CCameraCmosisCmv::ShowTestImage()
{
    if (IsSimpleGigeBoard()) {
        // The result may be dereferenced without a test, because SetTestImage admits only images
        // from the table on such boards.
        const auto wanted = std::ranges::find(kTestImages, m_set.testImage, &TestImage::image);
        Check(m_device.messages.WriteFpgaRegister(kTestImageRegister, wanted->code));
    } else if (m_set.testImage != VY_TEST_IMAGE_OFF) { // who asked for it has switched the board's images off
        Check(SetDeviceFeatureBits(m_device, m_set.testImage, 0, 0, static_cast<uint32_t>(TestImageRow())));
    }
}

// Where the image begins in the board's, which repeats itself.
int32_t CCameraCmosisCmv::TestImageRow() const
{
    constexpr int32_t kPeriod = 1024;
    // A fast link or split merging counts from the sensor's row, the others from the area's row.
    const uint32_t row = m_link.board.fastLink || m_set.merge.IsSplit() ? FirstSensorRow() : m_set.area.y0;
    // Only the place within the period matters: row 1500 with a testImageRow of 300 gives 1200 and
    // so 176. Passing a negative row on as unsigned keeps its place, as 2^32 is a multiple of
    // 1024.
    return (static_cast<int32_t>(row) - m_model.testImageRow) % kPeriod;
}

// ---- Fixed pattern

int CCameraCmosisCmv::SetFpnCorrection(uint32_t on)
{
    return Guarded([&] {
        CheckRange(on, 0, 1, 1);
        SwitchFpnCorrection(on);
    });
}

// What the camera's memory holds is read each time, as it may have changed.
void CCameraCmosisCmv::SwitchFpnCorrection(bool on)
{
    // Failures are caught so that the cleaning up below takes place; the code is thrown again at
    // the end.
    const int code = Guarded([&] {
        DevFeatFW::FpnEntryList entries;
        if (on) {
            const int found = DevFeatFW::FPNDataLoaderCmosis(m_device).GetEntries(entries);
            // Must precede the check, which throws for missing data. What is noted here decides
            // whether CanCorrectFpn and the device's capabilities offer the correction.
            m_hasFpnData = found != kNotCalibrated;
            Check(found);
            Check(m_fpnControl.Load(entries));
        }
        Check(m_fpnControl.SetEnabled(on));
    });
    // The answer of this call is dropped on purpose, so the caller learns of the first failure.
    if (code != kSuccess) // part of a table would do harm
        m_fpnControl.SetEnabled(false);
    // Missing data ends the wish, but after any other failure it stays as it was. A later camera
    // object takes it over from this one.
    if (code == kSuccess || code == kNotCalibrated)
        m_fpnWanted = on && code == kSuccess;
    Check(code);
}

}
