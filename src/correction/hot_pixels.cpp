/*
 * Keeps the lists of wrong pixels from the camera and from the application and repairs those
 * pixels in raw images. Each list is held as it was given, in sensor coordinates, and in two
 * mapped forms: one for the image and one for a camera that corrects by itself. Each new list and
 * each new geometry makes Lists::Map derive the mapped forms again, so the order in which they
 * arrive doesn't matter. CorrectHotPixels then only reads the form for the image. Its search for
 * listed neighbours relies on the order that Share gives each list.
 */
#include "correction/hot_pixels.h"

#include "base/errors.h"
#include "correction/hot_pixel_geometry.h"
#include "img/pixel_types.h"

#include <algorithm>

// In sensor coordinates, and as they lie in the present image. All are sorted.
struct CSoftwareBadPixel::Lists
{
    // The lists are never changed once shared. An update puts a new one in its place, so whoever
    // got a pointer from a getter keeps the old content.
    SharedHotpixelList camera, software;
    SharedHotpixelList cameraInImage, softwareInImage;
    SharedHotpixelList cameraForDevice, softwareForDevice; // as a camera that corrects by itself wants them
    std::optional<HotPixelGeometry> geometry;

    void Map();
};

namespace {

// All lists that are kept pass through here, which is what guarantees their order.
SharedHotpixelList Share(HotpixelList list)
{
    SortHotpixelList(list);
    return std::make_shared<const HotpixelList>(std::move(list));
}

// What the camera's own list has already stays out.
void Merge(HotpixelList& list, const HotpixelList& users)
{
    constexpr uint16_t kLineBits = 0x0FFF;
    // The copy lets list grow during the loop. It also means that users are compared with the
    // factory's pixels only, not with each other.
    const HotpixelList factory = list;
    for (const HotPixel& added : users) {
        const bool isKnown = std::ranges::any_of(factory, [&](const HotPixel& pixel) {
            // Only the low 12 bits of the row count: a user's row 0x1003 equals the factory's
            // 0x0003 in the same column, and a new pixel is stored without the upper bits.
            return pixel.x == added.x && ((pixel.y ^ added.y) & kLineBits) == 0;
        });
        if (!isKnown)
            list.push_back({added.x, uint16_t(added.y & kLineBits)});
    }
}

// Each pixel becomes the mean of its neighbours of the same colour in its line; a neighbour that is listed
// itself gives way to the next.
template <class Sample>
void CorrectPixels(const HotpixelList& list, const renderer::ConversionRequest& image, int distance)
{
    const int width = image.width(), height = image.height();
    const int margin = 2 * distance;
    for (size_t i = 0; i < list.size(); ++i) {
        const HotPixel pixel = list[i];
        if (pixel.x >= width || pixel.y >= height)
            continue;
        auto* line = reinterpret_cast<Sample*>(image.sourceBuffer + pixel.y * image.sourcePitch);
        auto sample = [&](int x) -> uint32_t { return line[std::clamp(x, 0, width - 1)]; };
        auto isListed = [&](size_t entry, int x) {
            // For the first pixel i - 1 wraps to the largest size_t, which the test against the
            // size turns away.
            return entry < list.size() && list[entry].y == pixel.y && list[entry].x == x;
        };
        const int x = pixel.x;
        // The sort puts pixels of one line side by side, so the entries before and after are
        // enough. In a mono image with 7 and 8 listed, both become the mean of 6 and 9.
        const bool skipsRight = isListed(i + 1, x + distance) && x + 2 * distance < width;
        const bool skipsLeft = isListed(i - 1, x - distance);
        const uint32_t right = sample(x + (skipsRight ? 2 : 1) * distance);
        const uint32_t left = sample(x - (skipsLeft ? 2 : 1) * distance);
        // Near an edge only the side that faces the middle is used. The sum is 32 bits wide, so
        // two 16-bit samples can't overflow it.
        line[x] = Sample(x < margin ? right : x > width - margin ? left : (left + right) / 2);
    }
}

}

// The caller must provide 2 * count + 1 words, as the count in the first one is taken as it
// stands.
HotpixelList FromWords(const uint16_t* words)
{
    HotpixelList list(words[0]);
    for (HotPixel& pixel : list) {
        pixel = {words[1], words[2]};
        words += 2;
    }
    return list;
}

// The count takes one word, so a list may have at most 65535 pixels.
void ToWords(const HotpixelList& list, uint16_t* words)
{
    *words++ = uint16_t(list.size());
    for (const HotPixel& pixel : list) {
        *words++ = pixel.x;
        *words++ = pixel.y;
    }
}

// Row and column form one key with the row on top: column 3 in row 2 gives 0x00020003.
// CorrectPixels needs this order to find neighbours, and Map needs it to find doubles.
void SortHotpixelList(HotpixelList& list)
{
    std::ranges::sort(list, {}, [](const HotPixel& pixel) { return uint32_t(pixel.y) << 16 | pixel.x; });
}

CSoftwareBadPixel::CSoftwareBadPixel(IHotPixelStore* store)
    : m_store(store), m_lists(std::make_unique<Lists>())
{
}

CSoftwareBadPixel::~CSoftwareBadPixel() = default;

// The camera's list is read at its first use, while the application's must have been set before. A
// list that can't be had loses its bit in the mode, and the other bits stay in force although the
// result tells of the failure.
int CSoftwareBadPixel::SetCorrectionMode(uint32_t mode)
{
    m_mode = mode;
    int result = kSuccess;
    if ((mode & CameraList) && !m_lists->camera) {
        result = LoadCameraList();
        if (result != kSuccess)
            m_mode &= ~CameraList;
    }
    if ((mode & SoftwareList) && !m_lists->software) {
        m_mode &= ~SoftwareList;
        result = kFailure;
    }
    return result;
}

int CSoftwareBadPixel::LoadCameraList()
{
    // Dropped first, so that a failed read leaves the count at -1.
    m_lists->camera = nullptr;
    if (!m_store)
        return kFailure;
    return Guarded([&] {
        std::optional<HotpixelList> list = m_store->ReadFactoryList();
        Require(list.has_value(), kFailure);
        SetCameraList(*list); // serves also when the next can't be read
        if (const std::optional<HotpixelList> users = m_store->ReadCameraUserList()) {
            Merge(*list, *users);
            SetCameraList(*list);
        }
    });
}

// An empty list is kept and counts as loaded, with a count of 0.
void CSoftwareBadPixel::SetCameraList(const HotpixelList& list)
{
    // The unmapped list stands in for the image's until a geometry is known.
    m_lists->camera = m_lists->cameraInImage = Share(list);
    m_lists->Map();
}

// An empty list means none here: both pointers become null, and a later SetCorrectionMode with
// SoftwareList fails.
int CSoftwareBadPixel::SetSoftwareList(const HotpixelList& list)
{
    m_lists->software = m_lists->softwareInImage = list.empty() ? nullptr : Share(list);
    m_lists->Map();
    return kSuccess;
}

SharedHotpixelList CSoftwareBadPixel::GetCameraList() const
{
    return m_lists->camera;
}

int32_t CSoftwareBadPixel::GetCameraListCount() const
{
    return m_lists->camera ? int32_t(m_lists->camera->size()) : -1;
}

SharedHotpixelList CSoftwareBadPixel::GetSoftwareList() const
{
    return m_lists->software;
}

SharedHotpixelList CSoftwareBadPixel::GetSoftwareImageList() const
{
    return m_lists->softwareInImage;
}

SharedHotpixelList CSoftwareBadPixel::GetListForDevice(Mode mode) const
{
    return mode == SoftwareList ? m_lists->softwareForDevice : m_lists->cameraForDevice;
}

int CSoftwareBadPixel::CorrectHotPixels(const renderer::ConversionRequest& image)
{
    // The mapping takes in binning and subsampling but no scaling, so the places wouldn't fit.
    if (m_sensorScalingActive)
        return kSuccess;
    const bool isBayer = image.sourceClass == renderer::SourceClass::Bayer;
    if (!isBayer && image.sourceClass != renderer::SourceClass::Mono)
        return kSuccess;
    // The camera's list goes first when both bits are set. Without its bit the application's list
    // is taken, whatever else the mode holds.
    const SharedHotpixelList list = m_mode & CameraList ? m_lists->cameraInImage : m_lists->softwareInImage;
    uint8_t bytesPerPixel = 0;
    PixelTypeBytesPerPixel(image.sourcePixelType, &bytesPerPixel);
    if (!list)
        return kSuccess; // nothing is known to be wrong
    // In a Bayer line the next pixel of the same color is two columns away.
    const int distance = isBayer ? 2 : 1;
    if (bytesPerPixel == 1)
        CorrectPixels<uint8_t>(*list, image, distance);
    else if (bytesPerPixel == 2)
        CorrectPixels<uint16_t>(*list, image, distance);
    return kSuccess;
}

// The geometry is kept, so lists that are set later are mapped by it too.
void CSoftwareBadPixel::MapLists(const HotPixelGeometry& geometry)
{
    m_lists->geometry = geometry;
    m_lists->Map();
}

// Starts from the lists in sensor coordinates each time, so repeated calls don't add up their
// shifts. Without a geometry the device gets the lists as they are.
void CSoftwareBadPixel::Lists::Map()
{
    cameraForDevice = camera;
    softwareForDevice = software;
    if (!geometry)
        return;
    // The conversion corrects, too, whatever the camera does.
    HotPixelGeometry ofImage = *geometry;
    // Makes KeepsSensorCoordinates false, so MapPixels gives image coordinates for this copy.
    ofImage.correctedInCamera = false;
    const auto map = [&](const SharedHotpixelList& list, ListOwner owner, SharedHotpixelList& inImage,
                         SharedHotpixelList& forDevice) {
        if (!list)
            return;
        inImage = Share(MapPixels(*list, ofImage, owner));
        HotpixelList sent = MapPixels(*list, *geometry, owner);
        // std::unique drops only equal neighbours, so the sort has to come first.
        SortHotpixelList(sent);
        sent.erase(std::unique(sent.begin(), sent.end()), sent.end()); // binning makes pixels one
        forDevice = Share(std::move(sent));
    };
    map(camera, ListOwner::Camera, cameraInImage, cameraForDevice);
    map(software, ListOwner::Application, softwareInImage, softwareForDevice);
}
