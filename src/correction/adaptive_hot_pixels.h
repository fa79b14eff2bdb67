// Finds pixels that stand out from all their neighbours in the images themselves, and repairs them.
#pragma once

#include "img/conversion_request.h"

#include <cstdint>
#include <memory>
#include <mutex>
#include <vector>

namespace ipl_utils {
class Hotpixel;
}

struct HotPixel
{
    uint16_t x, y;
    bool operator==(const HotPixel&) const = default;
};

struct AdaptiveHotPixelSettings
{
    bool enabled = false;
    uint32_t level = 3; // 1 to 5: finds more and more
    bool detectInEveryImage = false;
    bool correctClusters = false, detectClustersInEveryImage = false;
};

// Images come from one thread, settings and questions from others.
class AdaptiveHotPixels
{
public:
    AdaptiveHotPixels();
    ~AdaptiveHotPixels();

    void Set(const AdaptiveHotPixelSettings& settings);
    bool IsEnabled() const;
    void RequestDetection(bool clustersToo, uint32_t images = 1); // in the next ones
    void ExpectSameImage();                                       // in the next conversion: it is repaired
    std::vector<HotPixel> Pixels() const;                         // by line and column; empty while it is off
    std::vector<HotPixel> Clusters() const;                       // pixels beside others

    // Repairs the raw image in place. gainFactor: of the sensor, 1 for none. byIpl: by the image-processing
    // library, if it is there. An error for other images than mono and Bayer.
    int Apply(const renderer::ConversionRequest& image, double gainFactor, bool byIpl = false);

private:
    mutable std::mutex m_mutex;
    AdaptiveHotPixelSettings m_settings;
    uint32_t m_imagesToSearch = 1;
    bool m_detectClusters = true, m_isSameImage = false;
    std::vector<HotPixel> m_pixels, m_clusters;
    const std::unique_ptr<ipl_utils::Hotpixel> m_library; // also for formats that only it reads
};
