// Correction of hot pixels: by lists, in the camera or in the conversion, and by what the images show.
#include "correction/hot_pixels.h"

#include "base/errors.h"
#include "device/board.h"
#include "device/capture/engine.h"
#include "device/conversion/engine.h"
#include "device/device.h"
#include "device/sensor/kept_settings.h"
#include "device/sensor/sensor_base.h"
#include "device/watched_stream.h"

#include <algorithm>
#include <mutex>
#include <tuple>

namespace {

using enum CSoftwareBadPixel::Mode;

uint32_t Ask(CSensorBase& sensor, uint32_t feature) // 0: it has none
{
    uint32_t value = 0;
    // A failed query gives 0 as well, so callers can't tell a missing feature from one that is
    // off.
    const int code = Guarded([&] { Check(sensor->DeviceFeature(feature, &value, sizeof value)); });
    return code == kSuccess ? value : 0;
}

// Sensors that read several bands of whole rows may leave out some of them.
camera::WindowGrid RowsRead(CSensorBase& sensor)
{
    VY_AOI_ROWS list{};
    camera::WindowGrid grid;
    // An empty grid stands for an image that is one part, so a list that can't be read is treated
    // as that.
    if (sensor->GetLineAoiList(&list, sizeof list) != kSuccess)
        return grid;
    const double factor = sensor.geometry.FactorY();
    // The list holds the first row and the one after the last, a band holds start and length. With
    // a factor of 2, rows 100 to 150 become start 200 and length 100.
    for (const auto& [first, end] : list.rows)
        grid.rows.push_back(
            {static_cast<uint32_t>(first * factor), static_cast<uint32_t>((end - first) * factor)});
    return grid;
}

camera::WindowGrid SeveralAreas(CSensorBase& sensor)
{
    uint32_t count = 0;
    if (!sensor.GetAoiModeFlag() || sensor->GetMultiAoiCount(&count) != kSuccess || count == 0)
        return {};
    if (sensor.Traits().windows == JoinedWindows::Rows)
        return RowsRead(sensor);
    std::vector<VY_AOI_AREA> areas(count);
    // The list only points to the vector, which has to have its full size before the sensor fills
    // it and must live as long as the list is used.
    VY_AOI_LIST list{count, areas.data()};
    if (sensor.GetMultiAoiSupport(&list) != kSuccess)
        return {};
    // The widest limits there can be, with no smallest size and a step of 1: the areas are those
    // the sensor reports, not a wish to be checked.
    constexpr camera::BandLimits kAny{
        .sensorSize = UINT32_MAX, .minSize = 0, .minImageSize = 0, .sizeStep = 1};
    return camera::GridOf(areas, {.bands = count, .columns = kAny, .rows = kAny});
}

// The rows that line scan reads again and again.
std::vector<camera::Band> RowsOfLineScan(CSensorBase& sensor)
{
    // Plain line scan reads a single row, so the band has a height of 1.
    if (Ask(sensor, VY_DEVICE_FEATURE_GET_LINE_SCAN))
        return {{Ask(sensor, VY_DEVICE_FEATURE_GET_LINE_SCAN_ROW), 1}};
    if (!Ask(sensor, VY_DEVICE_FEATURE_GET_MERGE))
        return {};
    const uint32_t first = Ask(sensor, VY_DEVICE_FEATURE_GET_MERGE_POS);
    const uint32_t second = Ask(sensor, VY_DEVICE_FEATURE_GET_SECOND_POS);
    const uint32_t rows = Ask(sensor, VY_DEVICE_FEATURE_GET_MERGE_HEIGHT);
    // Without a second position all rows lie together. Otherwise each position gets half of them:
    // 8 rows make 4 at the first and 4 at the second.
    if (second == 0)
        return {{first, rows}};
    return {{first, rows / 2}, {second, rows / 2}};
}

// Of an image that isn't one part of the sensor.
void DescribeParts(CSensorBase& sensor, HotPixelGeometry& geometry)
{
    geometry.parts = SeveralAreas(sensor);
    // Line scan replaces the rows of the areas but leaves their columns.
    if (auto rows = RowsOfLineScan(sensor); !rows.empty()) {
        geometry.parts.rows = std::move(rows);
        // How often the same rows come again in one image: a height of 1000 with parts 4 rows high
        // makes 250 readings. The lower bound of 1 prevents a division by zero.
        geometry.readings = geometry.height / std::max(geometry.parts.Height(), 1u);
    }
}

int CopyPairs(const std::vector<HotPixel>& list, std::span<uint32_t> room)
{
    if (list.empty())
        return kFailure;
    // One word for the number and two for each pixel: 3 pixels need 7 words. Nothing is written if
    // they don't fit.
    if (room.size() < 2 * list.size() + 1)
        return kInvalidParameter; // a live camera found more since the caller asked for their number
    uint32_t* buffer = room.data();
    *buffer++ = static_cast<uint32_t>(list.size());
    for (const HotPixel& pixel : list) {
        *buffer++ = pixel.x;
        *buffer++ = pixel.y;
    }
    return kSuccess;
}

}

// ---- found in the images

int CDevice::SetAdaptiveHotPixelEnable(uint32_t enable)
{
    // Each of the three setters changes one value and passes on the other two as they are kept, so
    // the combination is checked as a whole.
    return SetAdaptiveHotPixels(enable, m_adaptiveMode, m_adaptiveLevel);
}

int CDevice::SetAdaptiveHotPixelMode(uint32_t mode)
{
    return SetAdaptiveHotPixels(m_adaptiveEnable, mode, m_adaptiveLevel);
}

int CDevice::SetAdaptiveHotPixelLevel(uint32_t level)
{
    return SetAdaptiveHotPixels(m_adaptiveEnable, m_adaptiveMode, level);
}

int CDevice::SetAdaptiveHotPixels(uint32_t enable, uint32_t mode, uint32_t level)
{
    // Bits of the mode. The check below lets 0, 1, 2, 3 and 5 pass and refuses 4, 6, 7 and
    // anything higher.
    constexpr uint32_t kEveryImage = 1, kClustersOnce = 2, kClustersEveryImage = 4;
    // Clusters are looked for once or in every image, not both; in every image only if single pixels are.
    const bool fits = (mode & 6) != 6 && (mode & 5) != 4 && mode <= 7;
    if (enable > 1 || !fits || level < kAdaptiveMinLevel || level > kAdaptiveMaxLevel)
        return kNotSupported;
    // Kept only after the check, so a refused call changes nothing. They are kept while the
    // correction is off too, and turning it on later uses the mode and level set last.
    m_adaptiveEnable = enable;
    m_adaptiveMode = mode;
    m_adaptiveLevel = level;

    AdaptiveHotPixelSettings settings;
    settings.level = level;
    if (enable) {
        settings.enabled = true;
        settings.detectInEveryImage = mode & kEveryImage;
        settings.correctClusters = mode & (kClustersOnce | kClustersEveryImage);
        settings.detectClustersInEveryImage = mode & kClustersEveryImage;
    }
    // Keeps the conversion from working with settings that are just being replaced.
    std::lock_guard lock(conversion.Mutex());
    conversion.HotPixels().adaptive.Set(settings);
    return kSuccess;
}

uint64_t CDevice::GetAdaptiveHotPixelCount()
{
    return conversion.HotPixels().adaptive.Pixels().size();
}

uint64_t CDevice::GetAdaptiveHotPixelCount2()
{
    return conversion.HotPixels().adaptive.Clusters().size();
}

int CDevice::GetAdaptiveHotPixelList(std::span<uint32_t> room)
{
    return CopyPairs(conversion.HotPixels().adaptive.Pixels(), room);
}

int CDevice::GetAdaptiveHotPixelList2(std::span<uint32_t> room)
{
    return CopyPairs(conversion.HotPixels().adaptive.Clusters(), room);
}

void CDevice::RequestAdaptiveHotPixelDetection()
{
    conversion.HotPixels().adaptive.RequestDetection(false);
}

void CDevice::ResetAdaptiveHotPixelDetection()
{
    constexpr uint32_t kMostOnTheirWay = 2; // which still show the part before
    uint32_t live = 0;
    link.IsCapturing(&live);
    // A live camera passes 3, to get beyond the images taken before the change; a stopped one
    // passes 1.
    conversion.HotPixels().adaptive.RequestDetection(true, live ? 1 + kMostOnTheirWay : 1);
}

// ---- by lists

int CDevice::SetHotPixelCorrection(int32_t mode, uint32_t threshold, uint32_t* out, uint32_t force)
{
    constexpr int32_t kGetNothing = 0x8002;
    const SensorSettings& settings = sensor.settings;
    // The mode kept for the sensor goes first. The conversion is asked only if that is 0.
    const uint32_t current =
        settings.badPixelMode ? settings.badPixelMode : conversion.HotPixels().GetCorrectionMode();
    // Queries answer through the return value, which is then no error code. The output word, if
    // there is one, is only set to 0.
    if (mode == VY_GET_HOT_PIXEL_MODE || mode == VY_GET_HOT_PIXEL_THRESHOLD || mode == kGetNothing) {
        if (out)
            *out = 0;
        return static_cast<int>(mode == VY_GET_HOT_PIXEL_MODE        ? current
                                : mode == VY_GET_HOT_PIXEL_THRESHOLD ? settings.badPixelThreshold
                                                                     : 0);
    }

    const auto wanted = static_cast<uint32_t>(mode);
    // A pixel is corrected by the software list or in the sensor, not by both.
    if ((wanted & SoftwareList) && (wanted & InSensor))
        return kInvalidParameter;
    // After a transfer that the camera missed, the same mode doesn't count as set, so asking for
    // it again sends the list again. Mode 0 and a forced call are carried out each time.
    const bool isSet = wanted == current && threshold == settings.badPixelThreshold && !m_missedHotPixels;
    if (isSet && wanted != 0 && !force)
        return kSuccess;
    const int applied = MakeSurely([&] { return ApplyHotPixelMode(wanted); });
    const uint32_t possible = conversion.HotPixels().GetCorrectionMode(); // without lists that aren't there
    const int taken = MakeSurely([&] { return sensor.SetBadPixelCorrection(possible, threshold); });
    // Puts conversion and camera back to the old mode, so that they agree with the sensor. The
    // result is dropped because the first failure is the one reported below.
    if (taken != kSuccess)
        std::ignore = ApplyHotPixelMode(current); // which the sensor has kept
    return applied != kSuccess ? applied : taken;
}

// The library corrects what it converts, also when the camera refuses the list or doesn't hear of it.
int CDevice::ApplyHotPixelMode(uint32_t mode)
{
    CSoftwareBadPixel& pixels = conversion.HotPixels();
    std::unique_lock lock(conversion.Mutex());
    const int result = pixels.SetCorrectionMode(mode);
    // Released before the camera is told, so that the conversion needn't wait for the transfer.
    lock.unlock();
    const int told = UseHotPixelsInCamera(pixels.GetCorrectionMode()); // which lacks lists that aren't there
    return result != kSuccess ? result : told;
}

int CDevice::UseHotPixelsInCamera(uint32_t mode)
{
    if (!link.IsOpen())
        return kFailure;
    // Boards that don't correct by themselves have nothing to be told, and that is a success.
    if (!link.board.Has(capability::HotPixelCorrection))
        return kSuccess;
    const int result = SendHotPixels(mode);
    // Only failures other than a refusal are remembered: repeating a call can help against a
    // broken transfer, but not against a camera that says no.
    m_missedHotPixels = result != kSuccess && !IsRefusal(result);
    return result;
}

// Cameras that correct by themselves need the list, or the word to stop.
int CDevice::SendHotPixels(uint32_t mode)
{
    if (mode == 0 || (mode & InSensor))
        return capture.SetDeviceHotPixelCorrection(false);
    // One list at most is sent. If the mode has both, the software list goes first and the
    // camera's is left out.
    for (const CSoftwareBadPixel::Mode list : {SoftwareList, CameraList})
        if (mode & list)
            return capture.UploadHotPixels(conversion.HotPixels().GetListForDevice(list).get());
    return kSuccess;
}

int CDevice::GetHotPixelTable(uint16_t* out)
{
    if (!out)
        return kNullPointer;
    const SharedHotpixelList list = conversion.HotPixels().GetCameraList();
    // Without a list from the camera an empty one is written. Only the bare pointer is passed on,
    // so the caller must provide enough room.
    ToWords(list ? *list : HotpixelList{}, out);
    return kSuccess;
}

// After every change of area, colour mode, mirroring or a list.
int CDevice::UpdateHotPixelGeometry()
{
    uint32_t mirror = 0;
    if (int result = MakeSurely([&] { return GetRopEffect(&mirror); }))
        return result;
    uint32_t inSensor = mirror; // the conversion turns images after their correction
    // If the sensor doesn't mirror by itself, only what its column mirror does counts for the
    // place of a pixel. The mirroring that is shown goes into isShownMirrored separately.
    if (!sensor.IsSensorMirror())
        inSensor = sensor->GetColumnMirror();

    const Rect area = sensor.geometry.image;
    const double factorX = sensor.geometry.FactorX(), factorY = sensor.geometry.FactorY();
    HotPixelGeometry geometry;
    geometry.sensorId = ShownSensorId(*this);
    // The image's area is scaled by the sensor's factors, as the lists need places on the whole
    // sensor: with a factor of 2, column 100 becomes 200.
    geometry.x = static_cast<uint32_t>(area.x0 * factorX);
    geometry.y = static_cast<uint32_t>(area.y0 * factorY);
    geometry.width = static_cast<uint32_t>(area.width() * factorX);
    geometry.height = static_cast<uint32_t>(area.height() * factorY);
    DescribeParts(sensor, geometry);
    geometry.binning = sensor.GetBinningMode();
    geometry.subsampling = sensor.GetSubsamplingMode();
    geometry.binningKeepsColors = sensor.GetBinningFactor() == 1;
    geometry.subsamplingKeepsColors = sensor.GetSubsamplingFactor() == 1;
    geometry.sensorMirrorsX = sensor.IsSensorMirror() && (mirror & VY_MIRROR_LEFT_RIGHT);
    geometry.mirrorX = inSensor & VY_MIRROR_LEFT_RIGHT;
    geometry.mirrorY = inSensor & VY_MIRROR_UP_DOWN;
    geometry.isShownMirrored = mirror & VY_MIRROR_LEFT_RIGHT;
    if (link.board.IsZent()) { // they count the place of a mirrored area from the other side
        const SensorInfoRecord whole = link.GetSensorInfo();
        // On a sensor 1000 columns wide, an area at 100 with a width of 300 is at 600 when counted
        // from the other side.
        if (geometry.mirrorX)
            geometry.x = whole.width - geometry.x - geometry.width;
        if (geometry.mirrorY)
            geometry.y = whole.height - geometry.y - geometry.height;
    }
    geometry.boardType = link.board.type;
    geometry.boardVariant = link.board.blockStatus;
    geometry.colorMode = link.colorMode;
    geometry.isBayer = link.GetSensorInfo().colour == VY_SENSOR_BAYER;
    geometry.correctedInCamera = link.board.Has(capability::HotPixelCorrection);
    {
        std::lock_guard lock(conversion.Mutex());
        conversion.HotPixels().MapLists(geometry);
    }
    // Has to come after MapLists, so that the camera gets the lists as they are for the new
    // geometry, and outside the lock.
    return MakeSurely([&] { return UseHotPixelsInCamera(conversion.HotPixels().GetCorrectionMode()); });
}

// By the list that the camera brings. It is a setting like any other, so that binning and the cable leave it.
int CDevice::InitHotPixelCorrection()
{
    const int result = ApplyHotPixelMode(CameraList);
    // Read back instead of storing CameraList, since the mode lacks lists that aren't there.
    sensor.settings.badPixelMode = conversion.HotPixels().GetCorrectionMode();
    return result;
}
