// The tone curve on its way: what is applied, where (by the camera or by the conversion), and the camera's
// table.
#include "base/board_types.h"
#include "device/conversion/lut.h"

#include "base/errors.h"
#include "device/capture/engine.h"
#include "device/conversion/engine.h"
#include "device/device.h"
#include "device/sensor/sensor_base.h"
#include "img/color_mode_groups.h"
#include "oslib/one_of.h"

#include <algorithm>
#include <mutex>
#include <tuple>

namespace {

using enum HardwareLutKind;
using enum lut_place::Bit;

// Decide tests for a known mode with "at most OnlyConversion", so these values have to stay
// consecutive from 0.
enum Mode : uint32_t // beside CLut::kCameraLutMode
{
    CameraOrElseConversion = 0,
    OnlyCamera = 1,
    OnlyConversion = 2,
};

enum ConverterKind : uint32_t
{
    UnknownConverter = 0,
    CameraConverts = 1,
    LibraryConverts = 2,
    JpegConverter = 3,
};

constexpr uint32_t kOff = 0, kWrite = 3, kWritePerColor = 7;

// Scales 0..1 to 12 bits and cuts off the fraction. Even entries end at 4095, odd ones may go up
// to 4223: a value of 1.0 gives 4095 at entry 126 but 4096 at entry 127.
int32_t ToEntry(double value, size_t entry)
{
    return static_cast<int32_t>(std::clamp(value * 4096, 0.0, entry % 2 ? 4223.0 : 4095.0));
}

// Compares exactly, so a curve counts as identity only if it holds the very numbers that LutInput
// gives. Decide then treats it like no curve at all.
bool IsIdentity(const LutTable& table)
{
    for (const auto& channel : table.channels)
        for (size_t i = 0; i < channel.size(); ++i)
            if (channel[i] != LutInput(i))
                return false;
    return true;
}

// Bits that the conversion's tables have for a color mode; 0: none.
uint32_t SoftwareBits(uint32_t colorMode)
{
    // Only the low seven bits name the format; flags above them don't change the depth of the
    // tables.
    const uint32_t mode = colorMode & 0x7F;
    if (IsOneOf(mode, {VY_CM_BGR10_PACKED, VY_CM_MONO10, VY_CM_BGR10_UNPACKED}))
        return 10;
    // The 16-bit grey mode has tables of 12 bits as well.
    if (IsOneOf(mode, {VY_CM_MONO12, VY_CM_MONO16, VY_CM_BGR12_UNPACKED, VY_CM_BGRA12_UNPACKED}))
        return 12;
    // This is a range test, so it relies on the numeric order of the color mode constants.
    const bool isUyvyOrForDisplays = mode >= VY_CM_UYVY_PACKED && mode <= VY_CM_CBYCRY_PACKED;
    return mode <= VY_CM_BGR5_PACKED || mode == VY_CM_MONO8 || isUyvyOrForDisplays ? 8 : 0;
}

bool IsMono(uint32_t colorMode)
{
    return IsOneOf(colorMode, {VY_CM_MONO8, VY_CM_MONO10, VY_CM_MONO12, VY_CM_MONO16, VY_CM_UYVY_PACKED,
                               VY_SET_CM_UYVY_MONO});
}

// If it says that it has one.
HardwareLutKind TableOfBoard(CDevice& device)
{
    const uint8_t board = device.link.board.type;
    if (board == board::kGigEKD)
        return PerColorOfGigEBoard;
    if (IsOneOf(board, {board::kUsb3KA, board::kUsb3KB, board::kUsb3KG, board::kUsb3KE}))
        return PerColorOfUsbBoard;
    const bool isMonoOf8A = device.link.board.IsNewGigE() && !device.link.board.IsColor();
    return isMonoOf8A || IsOneOf(board, {board::kGigEKA, board::kGigEKB, board::kGigEKG, board::kGigEPoE,
                                         board::kGigEKQ, board::kRobotic})
               ? OneForAll
               : None;
}

ConverterKind ConverterOf(CDrvQueueMgr& link, uint32_t colorMode)
{
    uint32_t supported = 0, selected = 0, standard = 0;
    // An unknown converter leaves the conversion without support in FindSupport, so the curve can
    // then act only in the camera.
    if (link.GetConverterInfo(colorMode, &supported, &selected, &standard) != kSuccess)
        return UnknownConverter;
    if (selected == VY_CONVERTER_CAMERA)
        return CameraConverts;
    if (selected == VY_CONVERTER_JPEG)
        return JpegConverter;
    return selected != 0 ? LibraryConverts : UnknownConverter;
}

struct LutFeatureRecord
{
    uint32_t command = 0;
    uint16_t values[3][64]{};
};
// The record goes to the camera as it lies in memory: 4 bytes of command and 3 * 64 * 2 = 384
// bytes of values, with no padding.
static_assert(sizeof(LutFeatureRecord) == 388);

}

// The sensor's table comes first unless the board has one for each color. A board's table counts
// only if the board reports the capability, whatever its type suggests. Without a device the kind
// is None and the call fails.
int ProbeHardwareLutKind(CDevice* device, HardwareLutKind* kind)
{
    *kind = None;
    if (!device)
        return kFailure;
    const HardwareLutKind ofBoard = TableOfBoard(*device);
    if (device->sensor->HasHardwareLut() && !HasTableForEachColor(ofBoard))
        *kind = OfSensor;
    else if (device->link.board.Has(capability::LookupTable))
        *kind = ofBoard;
    return kSuccess;
}

// Only stores the device and finds the kind of table; nothing is sent. Until this has been called,
// Apply and SetGamma return kFailure.
int CLut::Attach(CDevice* device)
{
    m_device = device;
    return ProbeHardwareLutKind(device, &m_hardwareKind);
}

// ---- Applying

int CLut::Apply()
{
    if (!m_device)
        return kFailure;
    // Asked anew each time, so the kind follows the board and sensor that the link knows now.
    if (int code = ProbeHardwareLutKind(m_device, &m_hardwareKind); code != kSuccess)
        return code;
    // Has to be read before Decide overwrites the state, or a change of path could not be seen.
    const uint32_t oldPath = m_state.place & (InCamera | InConversion);
    // Decide reads the support found here, and WriteHardwareLut reads the place that Decide
    // stores, so the three keep this order.
    FindSupport();
    const int result = Decide();
    const uint32_t path = m_state.place & (InCamera | InConversion);

    // Images on their way would get the curve twice or not at all.
    PausedLive live(m_device);
    // Only a move between camera and conversion stops the images. Switching the curve on or off
    // altogether has just one path involved and lets them run.
    if (oldPath && path && oldPath != path)
        std::ignore = live.Stop(); // a few wrong images are no reason to fail
    const int written = WriteHardwareLut(!(path & InCamera)         ? kOff
                                         : m_perColorCameraLut == 1 ? kWritePerColor
                                                                    : kWrite);
    m_device->capture.InvalidateTables();
    // Switching off a table that held no curve may fail without harm, so that result is then
    // ignored.
    const bool matters = path & InCamera || m_cameraHasCurve; // others may have no table to switch off
    // If switching off fails, the camera still counts as having the curve, so the next Apply
    // reports a failure again instead of hiding it.
    m_cameraHasCurve = path & InCamera || (m_cameraHasCurve && written != kSuccess);
    return result == kSuccess && matters ? written : result;
}

void CLut::FindSupport()
{
    m_support = {};
    const uint32_t colorMode = m_device->link.colorMode;
    const SensorInfoRecord& sensor = m_device->link.GetSensorInfo();
    const bool raw = camera::IsSensorRawMode(colorMode),
               mono = IsMono(colorMode) && sensor.colour == VY_SENSOR_MONO;
    const ConverterKind converter = ConverterOf(m_device->link, colorMode);

    // Level 3 means a curve for each color, level 1 one curve for all. Even a table with separate
    // colors counts as 1 while the images are grey or raw or the library converts them.
    if (m_hardwareKind != None && !LeavesImageRaw())
        m_support.camera_level =
            !HasTableForEachColor(m_hardwareKind) || mono || raw || converter == LibraryConverts ? 1 : 3;
    const uint16_t id = m_device->sensor.GetSensorId();
    const bool jpegCurve =
        converter == JpegConverter && TraitsOf(id).takesToneWithJpeg && IsColorSensorId(id);
    // The conversion can apply a curve only to images that pass through it; for JPEG that depends
    // on the sensor, which must be a color one.
    if (!m_device->link.board.IsZent() && (converter == LibraryConverts || jpegCurve))
        m_support.software_level = mono ? 1 : 3;

    // A single table can't hold different channels. At level 1 a color image with, say, a raised
    // red curve gets no camera support, and the default mode then falls back to the conversion.
    m_support.camera =
        m_support.camera_level >= 3 || (m_support.camera_level >= 1 && (m_combined.channelsEqual || mono));
    m_support.camera_bits = m_support.camera ? 12 : 0;
    if (m_support.software_level)
        m_support.software_bits = sensor.colour <= VY_SENSOR_BAYER ? SoftwareBits(colorMode) : 8;
    // A color mode without tables gives 0 bits, which withdraws the support even if the level
    // above was set.
    m_support.software = m_support.software_bits != 0;
}

int CLut::Decide()
{
    // Stays 0 when gamma is exactly 1 and the curve is off or an identity. The place is then 0 and
    // Apply switches the camera's table off.
    uint32_t active = 0;
    if (m_gamma != 1.0)
        active |= WithGamma;
    if (m_enabled == 1 && !IsIdentity(m_user))
        active |= WithCurve;
    // Joins the path with what is active: gamma alone in the camera gives 0x10 | 0x100 = 0x110.
    const auto reached = [&](uint32_t supported, lut_place::Bit path) -> uint32_t {
        return supported ? path | active : Unavailable;
    };
    const uint32_t camera = reached(m_support.camera, InCamera);
    const uint32_t software = reached(m_support.software, InConversion);
    const bool known = m_mode <= OnlyConversion || m_mode == kCameraLutMode;

    // An unknown mode is an error only if there is something to apply; otherwise it is stored and
    // the call succeeds.
    uint32_t place = active && !known ? uint32_t{Unavailable} : 0;
    if (active && known)
        switch (m_mode) {
        case CameraOrElseConversion:
            place = m_support.camera ? camera : software;
            break;
        case OnlyCamera:
            place = camera;
            break;
        case OnlyConversion:
            place = software;
            break;
        default:
            place = CompatiblePlace(active);
            break;
        }
    const uint32_t bits = place & InCamera       ? m_support.camera_bits
                          : place & InConversion ? m_support.software_bits
                                                 : 0;
    const auto lock = LockConversion(); // which may build its tables from it now
    m_state = {m_enabled, place, m_mode, bits};
    return known || !active ? kSuccess : kFailure;
}

// Place for kCameraLutMode. Without a table in the camera the conversion gets the gamma and the
// curve is dropped. One table for all, or a camera that converts, takes both. In the remaining
// cases only gamma is applied, by the conversion for a color camera with a USB board and otherwise
// by the camera.
uint32_t CLut::CompatiblePlace(uint32_t active) const
{
    const uint32_t gamma = active & WithGamma;
    const bool cameraConverts = ConverterOf(m_device->link, m_device->link.colorMode) == CameraConverts;
    if (m_hardwareKind == None)
        return gamma ? InConversion | gamma : 0;
    if (LeavesImageRaw())
        return Unavailable;
    if (!HasTableForEachColor(m_hardwareKind) || cameraConverts)
        return InCamera | active;
    if (!gamma)
        return 0;
    return (m_hardwareKind == PerColorOfUsbBoard && m_device->link.board.IsColor() ? InConversion
                                                                                   : InCamera) |
           gamma;
}

// Raw images that are converted later get the curve whatever the camera does now, unless it has put it into
// them already; a mono camera's grey images count as raw. The SDK's cameras always apply it themselves.
bool CLut::IsForStoredImages() const
{
    const bool isAllowed = m_mode == CameraOrElseConversion || m_mode == OnlyConversion;
    const bool isMono = m_device->link.GetSensorInfo().colour == VY_SENSOR_MONO;
    // A color camera's raw images contain the curve only if the setting for raw images is on, even
    // when the state names the camera as the place.
    const bool isInImages = m_state.place & InCamera && (isMono || m_device->sensor.settings.lutOnRawImages);
    return m_enabled == 1 && !IsIdentity(m_user) && isAllowed && !isInImages &&
           !m_device->link.board.IsZent();
}

// No camera applies its table then.
bool CLut::LeavesImageRaw() const
{
    // With that setting on, raw images do pass through the table, and the camera counts as a
    // possible place again.
    return camera::IsSensorRawMode(m_device->link.colorMode) && !m_device->sensor.settings.lutOnRawImages;
}

int CLut::WriteHardwareLut(uint32_t flags)
{
    if (!m_device)
        return kFailure;
    // The table goes off even if the caller wanted it written; the caller then learns through
    // kNotSupported that nothing was applied.
    if (LeavesImageRaw()) {
        if (m_hardwareKind == OfSensor) // its board may have a table as well
            SendSwitchOffRecord();
        const int code = SwitchHardwareLutOff();
        return flags == kOff ? code : kNotSupported;
    }
    if (flags == kOff)
        return SwitchHardwareLutOff();

    // CompatiblePlace may have dropped the curve while it is still switched on. The combined table
    // would bring it back, so the gamma table is sent instead.
    const bool gammaOnly = m_mode == kCameraLutMode && !(m_state.place & WithCurve);
    const LutTable& table = gammaOnly ? m_gammaTable : m_combined;
    LutFeatureRecord halves[2];
    int16_t red[128];
    bool straight = true, userDiffers = false;
    for (size_t channel = 0; channel < 3; ++channel)
        for (size_t i = 0; i < 128; ++i) {
            const int32_t value = ToEntry(table.channels[channel][i], i);
            const int32_t neutral = ToEntry(LutInput(i), i);
            // Compares the rounded entries, so a curve that differs by less than one step of the
            // camera's table still counts as straight.
            straight &= value == neutral;
            userDiffers |= ToEntry(m_user.channels[channel][i], i) != neutral;
            // Each record takes 64 entries: entry 70 goes to the second half at position 6.
            halves[i / 64].values[channel][i % 64] = static_cast<uint16_t>(value);
            if (channel == 0)
                red[i] = static_cast<int16_t>(value);
        }

    // A straight table need not be switched on, except when it is written for each color.
    const bool perColor = flags == kWritePerColor, on = perColor || !straight;
    // The sensor has one table for all colors and gets the red channel.
    if (m_hardwareKind == OfSensor)
        return m_device->sensor.SetHardwareLut(on, 1, red, sizeof red);
    // The flags don't overlap either number, so adding equals setting bits: 13 with both gives 47,
    // 17 with both gives 51.
    constexpr uint32_t kWriteHalf[] = {13, 17}, kPerColor = 2, kWithUserCurve = 0x20; // of the command word
    int result = kSuccess;
    for (uint32_t half = 0; half < 2; ++half) {
        halves[half].command =
            kWriteHalf[half] + (perColor ? kPerColor : 0) + (userDiffers ? kWithUserCurve : 0);
        // The second half is sent even if the first failed, and one failure is enough to fail the
        // call.
        if (m_device->driver.SetFeature(capability::LookupTable,
                                        on ? FeatureHeader::kOn : FeatureHeader::kOff,
                                        halves[half]) != kSuccess)
            result = kFailure;
    }
    return result;
}

int CLut::SwitchHardwareLutOff()
{
    return m_hardwareKind == OfSensor ? m_device->sensor.SetHardwareLut(0, 0, nullptr, 0)
                                      : SendSwitchOffRecord();
}

int CLut::SendSwitchOffRecord()
{
    // Without the capability nothing is sent. Apply forgives this failure as long as the camera
    // holds no curve.
    if (!m_device->link.board.Has(capability::LookupTable))
        return kFailure;
    return m_device->driver.SetFeature(capability::LookupTable, FeatureHeader::kOff, LutFeatureRecord());
}
