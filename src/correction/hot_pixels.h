// Repairs single wrong pixels: by the camera's list, by a list of the application's, or found in each image.
#pragma once

#include "camera/window_grid.h"
#include "correction/adaptive_hot_pixels.h"
#include "devicedriver/requests.h"
#include "img/conversion_request.h"

#include <cstdint>
#include <filesystem>
#include <memory>
#include <optional>
#include <vector>

// Sorted by line and column. On its way to cameras and applications a list is 16-bit words: count, then x, y
// of each.
using HotpixelList = std::vector<HotPixel>;
using SharedHotpixelList = std::shared_ptr<const HotpixelList>; // null: absent

void SortHotpixelList(HotpixelList& list);
HotpixelList FromWords(const uint16_t* words);
void ToWords(const HotpixelList& list, uint16_t* words); // room for 2 * count + 1

// The lists that a camera keeps, read from its memory.
struct IHotPixelStore
{
    virtual ~IHotPixelStore() = default;
    // Empty: the camera holds none. They throw when it holds one that can't be read.
    virtual std::optional<HotpixelList> ReadFactoryList() = 0;
    virtual std::optional<HotpixelList> ReadCameraUserList() = 0;
};

// Where the image lies on the sensor; sensor coordinates become image coordinates by it.
struct HotPixelGeometry
{
    uint16_t sensorId = 0;
    uint32_t x = 0, y = 0, width = 0, height = 0;
    camera::WindowGrid parts;              // that the image joins; none: it shows one
    uint32_t readings = 1;                 // of its rows, one below the other
    uint32_t binning = 0, subsampling = 0; // API modes
    bool binningKeepsColors = false, subsamplingKeepsColors = false; // a Bayer image stays one
    bool sensorMirrorsX = false;
    bool mirrorX = false, mirrorY = false; // by the sensor
    bool isShownMirrored = false;          // left and right, by whom ever
    uint8_t boardType = 0;
    bool boardVariant = false; // the camera's information block has status 1 or 3
    uint32_t colorMode = 0;
    bool isBayer = false;
    bool correctedInCamera = false;

    bool KeepsSensorCoordinates() const; // as most cameras that correct by themselves want their lists
};

// Without a name it asks the user. Empty when there is no list for this sensor in the file.
std::optional<HotpixelList> LoadHotpixelList(const SensorInfoRecord& sensor,
                                             const std::filesystem::path& file, uint32_t owner);

// The capture thread uses the lists: they are changed under the mutex of the conversion engine.
class CSoftwareBadPixel
{
public:
    enum Mode : uint32_t
    {
        InSensor = 1,
        CameraList = 2,
        SoftwareList = 4,
    };

    explicit CSoftwareBadPixel(IHotPixelStore* store = nullptr); // borrowed; null: no lists in the camera
    ~CSoftwareBadPixel();
    void SetStore(IHotPixelStore* store) { m_store = store; }

    int SetCorrectionMode(uint32_t mode);
    uint32_t GetCorrectionMode() const { return m_mode; }
    int LoadCameraList();
    void SetCameraList(const HotpixelList& list);
    int SetSoftwareList(const HotpixelList& list);
    SharedHotpixelList GetCameraList() const;
    int32_t GetCameraListCount() const; // -1: never loaded
    SharedHotpixelList GetSoftwareList() const;
    SharedHotpixelList GetSoftwareImageList() const;
    SharedHotpixelList GetListForDevice(Mode mode) const; // for cameras that correct by themselves
    void MapLists(const HotPixelGeometry& geometry);      // also those that come later
    int SaveHotpixelList(const SensorInfoRecord& sensor, const std::filesystem::path& file, uint32_t owner);
    void SetSensorScalingActive(bool active) { m_sensorScalingActive = active; }

    // On the raw image, in place.
    int CorrectHotPixels(const renderer::ConversionRequest& image);

    AdaptiveHotPixels adaptive; // those that no list knows

private:
    struct Lists;

    IHotPixelStore* m_store;
    uint32_t m_mode = 0;
    bool m_sensorScalingActive = false;
    std::unique_ptr<Lists> m_lists;
};
