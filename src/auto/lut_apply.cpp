// The tone curve on its way: what is applied, where (by the camera or by the conversion), and the camera's
// table.
#include "auto/lut.h"

#include "base/errors.h"
#include "device/capture/engine.h"
#include "device/device.h"
#include "device/sensor/sensor_base.h"
#include "renderer/engine.h"

#include <algorithm>
#include <cmath>
#include <mutex>

namespace {

// Bits of m_state.place: a path and what is applied on it. Unavailable stands without a path, and
// 0 means that there is nothing to apply.
enum State : uint32_t
{
    Unavailable = 0x1,
    InCamera = 0x10,
    InConversion = 0x20,
    WithGamma = 0x100,
    WithCurve = 0x200,
};

// What the camera's table is like.
enum HardwareKind : uint32_t
{
    // The order matters, as the code compares with <= OneForAll. ProbeHardwareLutKind also yields
    // 3 and 4, which have no name here.
    NoTable = 0,
    OfSensor = 1,
    OneForAll = 2, // the kinds below also convert colors with it
};

enum ConverterKind : uint32_t
{
    UnknownConverter = 0,
    CameraConverts = 1,
    LibraryConverts = 2,
    JpegConverter = 3,
};

// Compared as whole values by WriteHardwareLut, not bit by bit.
constexpr uint32_t kOff = 0, kWrite = 3, kWritePerColor = 7;
constexpr uint32_t kCameraTable = 0x4; // device capability

int32_t ToEntry(double value, size_t entry)
{
    // Odd entries are the upper ends of segments and may pass 4095: the 1.0 that ends a straight
    // table becomes 4096. Fractions are cut off.
    return static_cast<int32_t>(std::clamp(value * 4096, 0.0, entry % 2 ? 4223.0 : 4095.0));
}

bool IsIdentity(const LutTable& table)
{
    // Compares exactly, so a deviation too small to change a 12-bit entry still counts as a curve.
    for (const auto& channel : table.channels)
        for (size_t i = 0; i < channel.size(); ++i)
            if (channel[i] != LutInput(i))
                return false;
    return true;
}

// Bits that the conversion's tables have for a color mode; 0: none.
uint32_t SoftwareBits(uint32_t colorMode)
{
    // The mask drops the higher bits, so that 129 is treated as 1 and 153 as 25.
    switch (colorMode & 0x7F) {
    case 0:
    case 1:
    case 2:
    case 3:
    case 6:
        return 8;
    case 25:
    case 34:
    case 35:
        return 10;
    case 26:
    case 28:
    case 30:
    case 31:
        return 12;
    default:
        // Of the remaining modes, 12 to 23 have 8 bits; for the others the conversion has no
        // table.
        return (colorMode & 0x7F) >= 12 && (colorMode & 0x7F) <= 23 ? 8 : 0;
    }
}

bool IsRaw(uint32_t colorMode)
{
    return colorMode == VY_CM_SENSOR_RAW8 || colorMode == VY_CM_SENSOR_RAW10 ||
           colorMode == VY_CM_SENSOR_RAW12 || colorMode == VY_CM_SENSOR_RAW16;
}

bool IsMono(uint32_t colorMode)
{
    return colorMode == VY_CM_MONO8 || colorMode == VY_CM_MONO10 || colorMode == VY_CM_MONO12 ||
           colorMode == VY_CM_MONO16 || colorMode == VY_CM_UYVY_PACKED || colorMode == 13;
}

ConverterKind ConverterOf(CDrvQueueMgr& queue, uint32_t colorMode)
{
    uint32_t supported = 0, selected = 0, standard = 0;
    if (queue.GetConverterInfo(colorMode, &supported, &selected, &standard) != kSuccess)
        return UnknownConverter;
    // Matched as a whole, so a combination of these bits counts as unknown, as does a failed
    // query.
    switch (selected) {
    case 1:
    case 2:
    case 4:
    case 16:
    case 32:
    case 64:
        return LibraryConverts;
    case 8:
        return CameraConverts;
    case 256:
        return JpegConverter;
    default:
        return UnknownConverter;
    }
}

struct LutFeatureRecord
{
    uint32_t feature = 4;
    uint32_t enable = 0;
    // Counts the bytes after this field: 4 for the command and 384 for the values.
    uint32_t size = 388;
    uint32_t command = 0;
    // Half a table for each colour; a whole one of 128 entries takes two records.
    uint16_t values[3][64]{};
};
// The driver gets the record as raw bytes, so padding would shift its fields.
static_assert(sizeof(LutFeatureRecord) == 400);

}

// Sets the kind to NoTable first, so the caller has a valid value even on failure. A board without
// a case below keeps NoTable and still succeeds.
int ProbeHardwareLutKind(CDevice* device, uint32_t* kind)
{
    *kind = NoTable;
    if (!device)
        return kFailure;
    const uint8_t board = device->queue.GetBoardType();
    // These boards' own table takes precedence over one in the sensor.
    const bool ownTable = board == 0x80 || board == 0x60 || board == 0x62 || board == 0x64 || board == 0x65;
    uint32_t capabilities = 0;
    if (device->sensor.HasHardwareLut() && !ownTable)
        *kind = OfSensor;
    else if (device->queue.GetCapabilities(&capabilities) && (capabilities & kCameraTable))
        switch (board) {
        case 0x80:
            *kind = 4;
            break;
        case 0x60:
        case 0x62:
        case 0x64:
        case 0x65:
            *kind = 3;
            break;
        case 0x81:
        case 0x82:
        case 0x84:
        case 0x86:
        case 0x87:
        case 0x88:
            *kind = OneForAll;
            break;
        // For these boards the flag 0x10 rules a table out.
        case 0x8A:
        case 0x8B:
        case 0x8C:
            *kind = device->GetBoardInformation().flags & 0x10 ? NoTable : OneForAll;
            break;
        }
    return kSuccess;
}

int CLut::Attach(CDevice* device)
{
    // Borrowed. Null detaches: the kind becomes NoTable, the call returns kFailure, and so does
    // any later Apply.
    m_device = device;
    return ProbeHardwareLutKind(device, &m_hardwareKind);
}

// ---- Applying

int CLut::Apply()
{
    if (!m_device)
        return kFailure;
    if (int code = ProbeHardwareLutKind(m_device, &m_hardwareKind); code != kSuccess)
        return code;
    // Must be read before Decide overwrites m_state.
    const uint32_t oldPath = m_state.place & (InCamera | InConversion);
    // Comes first, as Decide chooses by the support found here, and the write below by the place
    // that Decide sets.
    FindSupport();
    const int result = Decide();
    const uint32_t path = m_state.place & (InCamera | InConversion);

    // Images on their way would get the curve twice or not at all.
    PausedLive live(m_device);
    // Only a change from one path to the other needs the stop; turning a curve on or off doesn't.
    if (oldPath && path && oldPath != path)
        live.Stop();
    // When the conversion applies the curve, the camera's table must be off, or it would be
    // applied twice.
    WriteHardwareLut(!(path & InCamera) ? kOff : m_perColorCameraLut == 1 ? kWritePerColor : kWrite);
    // Done even if Decide failed, so the conversion doesn't go on with tables of the old state.
    m_device->capture.InvalidateTables();
    return result;
}

void CLut::FindSupport()
{
    // Cleared first, as the conditions below only ever set a level.
    m_support = {};
    const uint32_t colorMode = m_device->queue.colorMode;
    const SensorInfoRecord& sensor = m_device->queue.GetSensorInfo();
    // A mono mode counts as mono only if sensor.colour is 1 too; otherwise the channels are still
    // treated as different colours.
    const bool raw = IsRaw(colorMode), mono = IsMono(colorMode) && sensor.colour == 1;
    const ConverterKind converter = ConverterOf(m_device->queue, colorMode);

    // Level 1 means one curve for all colours, 3 a curve for each. Three take a kind above
    // OneForAll and a colour image that the library doesn't convert.
    if (m_hardwareKind != NoTable && (!raw || m_device->sensor.settings.lutOnRawImages))
        m_support.camera_level =
            m_hardwareKind <= OneForAll || mono || raw || converter == LibraryConverts ? 1 : 3;
    // The JPEG converter takes a curve for just two sensor ids, and 0xE00 gets none from either
    // converter.
    const uint16_t id = m_device->sensor.GetSensorId();
    const bool jpegCurve = converter == JpegConverter && (id == 523 || id == 119);
    if (id != 0xE00 && (converter == LibraryConverts || jpegCurve))
        m_support.software_level = mono ? 1 : 3;

    // At level 1 the camera will do only if one curve serves all channels. This reads m_combined,
    // which must be up to date before Apply.
    m_support.camera =
        m_support.camera_level >= 3 || (m_support.camera_level >= 1 && (m_combined.channelsEqual || mono));
    m_support.camera_bits = m_support.camera ? 12 : 0;
    // A mode without tables gives 0 bits and so cancels the software support in spite of its
    // level.
    if (m_support.software_level)
        m_support.software_bits = sensor.colour <= 2 ? SoftwareBits(colorMode) : 8;
    m_support.software = m_support.software_bits != 0;
}

int CLut::Decide()
{
    uint32_t active = 0;
    if (m_gamma != 1.0)
        active |= WithGamma;
    // A straight user curve changes nothing, so it's treated like a disabled one.
    if (m_enabled == 1 && !IsIdentity(m_user))
        active |= WithCurve;
    const auto reached = [&](uint32_t supported, State path) -> uint32_t {
        return supported ? path | active : Unavailable;
    };
    const uint32_t camera = reached(m_support.camera, InCamera);
    const uint32_t software = reached(m_support.software, InConversion);
    const bool known = m_mode <= 2 || m_mode == kCameraLutMode;

    // An unknown mode does no harm while nothing is active; otherwise the place is Unavailable and
    // the call fails.
    uint32_t place = active && !known ? uint32_t{Unavailable} : 0;
    if (active && known)
        switch (m_mode) {
        // Prefers the camera. If neither path is supported, software holds Unavailable already.
        case 0:
            place = m_support.camera ? camera : software;
            break;
        case 1:
            place = camera;
            break;
        case 2:
            place = software;
            break;
        default:
            place = CompatiblePlace(active);
            break;
        }
    const uint32_t bits = place & InCamera       ? m_support.camera_bits
                          : place & InConversion ? m_support.software_bits
                                                 : 0;
    // Gamma 2.2 alone in mode 0, with a camera that supports it, gives place 0x110 and 12 bits.
    m_state = {m_enabled, place, m_mode, bits};
    return known || !active ? kSuccess : kFailure;
}

// Place for kCameraLutMode. It follows the kind of table alone and doesn't consult m_support.
uint32_t CLut::CompatiblePlace(uint32_t active) const
{
    const uint32_t gamma = active & WithGamma;
    const bool cameraConverts = ConverterOf(m_device->queue, m_device->queue.colorMode) == CameraConverts;
    // Without a table in the camera only gamma is applied, by the conversion; the user's curve is
    // left out.
    if (m_hardwareKind == NoTable)
        return gamma ? InConversion | gamma : 0;
    // Here gamma and curve both go to the camera; below, only gamma is applied.
    if (m_hardwareKind <= OneForAll || cameraConverts)
        return InCamera | active;
    const bool color = m_device->GetBoardInformation().flags & 0x10;
    if (!gamma)
        return 0;
    return (m_hardwareKind == 3 && color ? InConversion : InCamera) | gamma;
}

int CLut::WriteHardwareLut(uint32_t flags)
{
    if (!m_device)
        return kFailure;
    // Raw images without permission for a table get it switched off, and the caller learns
    // kNotSupported even if that worked.
    const bool rawWithout = IsRaw(m_device->queue.colorMode) && !m_device->sensor.settings.lutOnRawImages;
    if (flags == kOff || rawWithout) {
        const int code = SwitchHardwareLutOff();
        return rawWithout ? kNotSupported : code;
    }

    // In this mode m_combined is written only if the curve is part of the place; otherwise gamma
    // goes alone.
    const bool gammaOnly = m_mode == kCameraLutMode && !(m_state.place & WithCurve);
    const LutTable& table = gammaOnly ? m_gammaTable : m_combined;
    LutFeatureRecord halves[2];
    int16_t red[128];
    bool straight = true, userDiffers = false;
    for (size_t channel = 0; channel < 3; ++channel)
        for (size_t i = 0; i < 128; ++i) {
            const int32_t value = ToEntry(table.channels[channel][i], i);
            const int32_t neutral = ToEntry(LutInput(i), i);
            // Compares converted entries, so a curve that deviates by less than one entry step can
            // count as straight.
            straight &= value == neutral;
            // Looks at the user's table even when another one is written, as the command reports
            // it separately.
            userDiffers |= ToEntry(m_user.channels[channel][i], i) != neutral;
            // Entry 70 goes to the second record at index 6.
            halves[i / 64].values[channel][i % 64] = static_cast<uint16_t>(value);
            if (channel == 0)
                red[i] = static_cast<int16_t>(value);
        }

    // A straight table needn't be on, unless it's written per colour.
    const bool perColor = flags == kWritePerColor, on = perColor || !straight;
    // The sensor takes a single curve, so red stands for all channels.
    if (m_hardwareKind == OfSensor)
        return m_device->sensor.SetHardwareLut(on, 1, red, sizeof red);
    int result = kSuccess;
    for (uint32_t half = 0; half < 2; ++half) {
        halves[half].enable = on ? 0x10 : 0;
        // The second half, per colour and with a user curve, is 17 + 2 + 32 = 51.
        halves[half].command = (half ? 17 : 13) + (perColor ? 2 : 0) + (userDiffers ? 0x20 : 0);
        // A failure is remembered but doesn't keep the other half from being sent.
        if (m_device->driver.DeviceIoRequest(request::SetFeature, &halves[half], sizeof halves[half]) != 0)
            result = kFailure;
    }
    return result;
}

int CLut::SwitchHardwareLutOff()
{
    if (m_hardwareKind == OfSensor)
        return m_device->sensor.SetHardwareLut(0, 0, nullptr, 0);
    if (!m_device->queue.HasCapabilities(kCameraTable))
        return kFailure;
    // The defaults do it: enable, command and all values are 0.
    LutFeatureRecord off;
    return m_device->driver.DeviceIoRequest(request::SetFeature, &off, sizeof off);
}
