// The tone curve on its way: what is applied, where (by the camera or by the conversion), and the camera's
// table.
#include "auto/lut.h"

#include "camera/sensor_base.h"
#include "device/capture/engine.h"
#include "device/device.h"
#include "device/errors.h"
#include "renderer/engine.h"

#include <algorithm>
#include <cmath>
#include <mutex>

namespace {

constexpr uint32_t kCompatibilityMode = 1000; // the camera takes the curve, the conversion only the gamma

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

constexpr uint32_t kOff = 0, kWrite = 3, kWritePerColor = 7;
constexpr uint32_t kCameraTable = 0x4; // device capability
constexpr double kInputs = 4096;

// Input of each entry: start and end of 64 segments.
double Grid(size_t entry)
{
    return 64.0 * static_cast<double>((entry + 1) / 2);
}

int32_t ToEntry(double value, size_t entry)
{
    const int32_t largest = entry % 2 ? 4223 : 4095;
    return std::clamp(static_cast<int32_t>(value * kInputs), 0, largest);
}

bool IsEqual(const LutTable& table)
{
    return table.channels[0] == table.channels[1] && table.channels[0] == table.channels[2];
}

bool IsIdentity(const LutTable& table)
{
    for (const auto& channel : table.channels)
        for (size_t i = 0; i < channel.size(); ++i)
            if (channel[i] * kInputs != Grid(i))
                return false;
    return true;
}

LutTable Expand(const LutDefinition& definition)
{
    LutTable table;
    for (size_t channel = 0; channel < 3; ++channel) {
        const auto& points = definition.points[definition.equal ? 0 : channel];
        for (size_t k = 0; k < 32; ++k) {
            double* out = &table.channels[channel][4 * k];
            out[0] = points[k].x;
            out[1] = out[2] = (points[k].x + points[k].y) * 0.5;
            out[3] = points[k].y;
        }
    }
    table.channelsEqual = IsEqual(table);
    return table;
}

LutDefinition Reduce(const LutTable& table)
{
    LutDefinition definition{};
    for (size_t channel = 0; channel < 3; ++channel)
        for (size_t k = 0; k < 32; ++k)
            definition.points[channel][k] = {table.channels[channel][4 * k],
                                             table.channels[channel][4 * k + 3]};
    definition.equal = table.channelsEqual;
    return definition;
}

// Bits that the conversion's tables have for a color mode; 0: none.
uint32_t SoftwareBits(uint32_t colorMode)
{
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
    uint32_t size = 388;
    uint32_t command = 0;
    uint16_t values[3][64]{};
};
static_assert(sizeof(LutFeatureRecord) == 400);

}

int ProbeHardwareLutKind(CDevice* device, uint32_t* kind)
{
    *kind = NoTable;
    if (!device)
        return kFailure;
    const uint8_t board = device->queue.GetBoardType();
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
        case 0x8A:
        case 0x8B:
        case 0x8C:
            *kind = device->GetBoardInformation().flags & 0x10 ? NoTable : OneForAll;
            break;
        }
    return kSuccess;
}

int LutDefinitionFromArrays(const double* red, const double* green, const double* blue,
                            LutDefinition* definition)
{
    if (!red || !green || !blue || !definition)
        return kInvalidParameter;
    const double* const channels[]{red, green, blue};
    for (size_t channel = 0; channel < 3; ++channel)
        for (size_t k = 0; k < 32; ++k)
            definition->points[channel][k] = {channels[channel][2 * k], channels[channel][2 * k + 1]};
    definition->equal = 0;
    return kSuccess;
}

int LutDefinitionToArrays(const LutDefinition* definition, double* red, double* green, double* blue)
{
    if (!red || !green || !blue || !definition)
        return kInvalidParameter;
    double* const channels[]{red, green, blue};
    for (size_t channel = 0; channel < 3; ++channel)
        for (size_t k = 0; k < 32; ++k) {
            channels[channel][2 * k] = definition->points[channel][k].x;
            channels[channel][2 * k + 1] = definition->points[channel][k].y;
        }
    return kSuccess;
}

int CLut::Attach(CDevice* device)
{
    m_device = device;
    return ProbeHardwareLutKind(device, &m_hardwareKind);
}

// ---- Settings

int CLut::SetEnabled(uint32_t on)
{
    if (!m_support.camera && !m_support.software)
        return kNotSupported;
    m_enabled = on;
    Rebuild();
    return Apply();
}

int CLut::SetMode(uint32_t mode)
{
    m_mode = mode;
    return Apply();
}

void CLut::EnterCameraLutMode()
{
    if (m_mode == kCompatibilityMode)
        return;
    m_savedMode = m_mode;
    SetMode(kCompatibilityMode);
}

int CLut::SetGamma(double gamma)
{
    if (!m_device)
        return kFailure;
    if (!m_device->sensor.GetGammaSupport())
        return kNotSupported;
    m_gamma = gamma;
    Rebuild();
    return Apply();
}

int CLut::SetUserLut(const LutDefinition* definition)
{
    if (!definition)
        return kInvalidParameter;
    {
        const auto lock = LockConversion();
        m_user = Expand(*definition);
    }
    Rebuild();
    return Apply();
}

int CLut::GetUserLut(LutDefinition* definition) const
{
    *definition = Reduce(m_user);
    return kSuccess;
}

int CLut::GetCombinedLut(LutDefinition* definition) const
{
    *definition = Reduce(m_combined);
    return kSuccess;
}

int CLut::GetLutTables(uint32_t selector, uint32_t entries, double* red, double* green, double* blue) const
{
    if (!red || !green || !blue)
        return kInvalidParameter;
    if (entries != 64 && entries != 128)
        return kNotSupported;
    const LutTable& table = selector == 16 ? m_combined : m_user;
    const LutDefinition definition = Reduce(table);
    double* const outputs[]{red, green, blue};
    for (size_t channel = 0; channel < 3; ++channel)
        if (entries == 128)
            std::ranges::copy(table.channels[channel], outputs[channel]);
        else
            for (size_t k = 0; k < 32; ++k) {
                outputs[channel][2 * k] = definition.points[channel][k].x;
                outputs[channel][2 * k + 1] = definition.points[channel][k].y;
            }
    return kSuccess;
}

// The capture thread copies the tables while it converts.
std::unique_lock<std::recursive_mutex> CLut::LockConversion() const
{
    return m_device ? std::unique_lock(m_device->engine.Mutex()) : std::unique_lock<std::recursive_mutex>();
}

void CLut::Rebuild()
{
    const auto lock = LockConversion();
    const double exponent = m_gamma > 0 ? 1 / m_gamma : 1.0;
    for (size_t channel = 0; channel < 3; ++channel)
        for (size_t i = 0; i < 128; ++i) {
            double& user = m_user.channels[channel][i];
            double& gamma = m_gammaTable.channels[channel][i];
            gamma = std::clamp(std::pow(Grid(i) / kInputs, exponent), 0.0, 1.0);
            if (m_enabled == 1)
                user = std::clamp(user, 0.0, 1.0);
            m_combined.channels[channel][i] =
                m_enabled == 1 ? std::clamp(std::pow(user, exponent), 0.0, 1.0) : gamma;
        }
    m_combined.channelsEqual = m_enabled == 1 ? IsEqual(m_combined) : 1;
}

// ---- Applying

int CLut::Apply()
{
    if (!m_device)
        return kFailure;
    if (int code = ProbeHardwareLutKind(m_device, &m_hardwareKind); code != kSuccess)
        return code;
    const uint32_t oldPath = m_state.place & (InCamera | InConversion);
    FindSupport();
    const int result = Decide();
    const uint32_t path = m_state.place & (InCamera | InConversion);

    // Images on their way would get the curve twice or not at all.
    PausedLive live(m_device);
    if (oldPath && path && oldPath != path)
        live.Stop();
    WriteHardwareLut(!(path & InCamera) ? kOff : m_perColorCameraLut == 1 ? kWritePerColor : kWrite);
    m_device->engine.InvalidateTables();
    return result;
}

void CLut::FindSupport()
{
    m_support = {};
    const uint32_t colorMode = m_device->queue.colorMode;
    const SensorInfoRecord& sensor = m_device->queue.GetSensorInfo();
    const bool raw = IsRaw(colorMode), mono = IsMono(colorMode) && sensor.colour == 1;
    const ConverterKind converter = ConverterOf(m_device->queue, colorMode);

    if (m_hardwareKind != NoTable && (!raw || m_device->sensor.settings.lutOnRawImages))
        m_support.camera_level =
            m_hardwareKind <= OneForAll || mono || raw || converter == LibraryConverts ? 1 : 3;
    const uint16_t id = m_device->sensor.GetSensorId();
    const bool jpegCurve = converter == JpegConverter && (id == 523 || id == 119);
    if (id != 0xE00 && (converter == LibraryConverts || jpegCurve))
        m_support.software_level = mono ? 1 : 3;

    m_support.camera =
        m_support.camera_level >= 3 || (m_support.camera_level >= 1 && (m_combined.channelsEqual || mono));
    m_support.camera_bits = m_support.camera ? 12 : 0;
    if (m_support.software_level)
        m_support.software_bits = sensor.colour <= 2 ? SoftwareBits(colorMode) : 8;
    m_support.software = m_support.software_bits != 0;
}

int CLut::Decide()
{
    uint32_t active = 0;
    if (m_gamma != 1.0)
        active |= WithGamma;
    if (m_enabled == 1 && !IsIdentity(m_user))
        active |= WithCurve;
    const auto reached = [&](uint32_t supported, State path) -> uint32_t {
        return supported ? path | active : Unavailable;
    };
    const uint32_t camera = reached(m_support.camera, InCamera);
    const uint32_t software = reached(m_support.software, InConversion);
    const bool known = m_mode <= 2 || m_mode == kCompatibilityMode;

    uint32_t place = active && !known ? uint32_t{Unavailable} : 0;
    if (active && known)
        switch (m_mode) {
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
    m_state = {m_enabled, place, m_mode, bits};
    return known || !active ? kSuccess : kFailure;
}

uint32_t CLut::CompatiblePlace(uint32_t active) const
{
    const uint32_t gamma = active & WithGamma;
    const bool cameraConverts = ConverterOf(m_device->queue, m_device->queue.colorMode) == CameraConverts;
    if (m_hardwareKind == NoTable)
        return gamma ? InConversion | gamma : 0;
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
    const bool rawWithout = IsRaw(m_device->queue.colorMode) && !m_device->sensor.settings.lutOnRawImages;
    if (flags == kOff || rawWithout) {
        const int code = SwitchHardwareLutOff();
        return rawWithout ? kNotSupported : code;
    }

    const bool gammaOnly = m_mode == kCompatibilityMode && !(m_state.place & WithCurve);
    const LutTable& table = gammaOnly ? m_gammaTable : m_combined;
    LutFeatureRecord halves[2];
    int16_t red[128];
    bool straight = true, userDiffers = false;
    for (size_t channel = 0; channel < 3; ++channel)
        for (size_t i = 0; i < 128; ++i) {
            const int32_t value = ToEntry(table.channels[channel][i], i);
            const int32_t neutral = ToEntry(Grid(i) / kInputs, i);
            straight &= value == neutral;
            userDiffers |= ToEntry(m_user.channels[channel][i], i) != neutral;
            halves[i / 64].values[channel][i % 64] = static_cast<uint16_t>(value);
            if (channel == 0)
                red[i] = static_cast<int16_t>(value);
        }

    const bool perColor = flags == kWritePerColor, on = perColor || !straight;
    if (m_hardwareKind == OfSensor)
        return m_device->sensor.SetHardwareLut(on, 1, red, sizeof red);
    int result = kSuccess;
    for (uint32_t half = 0; half < 2; ++half) {
        halves[half].enable = on ? 0x10 : 0;
        halves[half].command = (half ? 17 : 13) + (perColor ? 2 : 0) + (userDiffers ? 0x20 : 0);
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
    LutFeatureRecord off;
    return m_device->driver.DeviceIoRequest(request::SetFeature, &off, sizeof off);
}
