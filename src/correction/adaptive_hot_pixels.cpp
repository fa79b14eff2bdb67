/*
 * Finds pixels of a raw mono or Bayer image that stand out, and overwrites them in place with
 * values from neighbours of the same colour. Apply copies settings, open requests and the last
 * lists under the mutex, works without it, and stores the new lists at the end. The work goes
 * either to the image-processing library or to Run, which detects, repairs, and only then looks
 * for clusters, because these show in the repaired image. An image without a detection is repaired
 * from the lists of earlier ones.
 */
#include "correction/adaptive_hot_pixels.h"

#include "base/errors.h"
#include "correction/ipl_hot_pixels.h"
#include "img/pixel_types.h"
#include "img/typed_image.h"
#include "platform/parallel.h"
#include "platform/vectorized.h"
#include "renderer/ipl_converter.h"

#include <algorithm>
#include <array>
#include <cstdlib>
#include <cstring>
#include <span>
#include <utility>

namespace {

constexpr int kBand = 32; // lines that a thread looks through at once

struct Neighbour
{
    int x, y;
};

// Both neighbours in a direction have the pixel's own colour: the second stands opposite the first.
enum Direction
{
    Diagonal,
    Vertical,
    AntiDiagonal,
    Horizontal,
    Directions,
};
using Neighbours = std::array<Neighbour, Directions>;

// The order has to follow Direction, because ClosestPair picks entries by that enum. Only one
// pixel of each pair is given; the other has both signs reversed.
constexpr Neighbours At(int axial, int diagonal)
{
    return {{{-diagonal, -diagonal}, {0, -axial}, {diagonal, -diagonal}, {-axial, 0}}};
}

// In a mosaic the same colour comes again two pixels away, but green also lies one step off
// diagonally: the green pixel at (1, 0) has another at (0, 1).
constexpr Neighbours kMono = At(1, 1), kRedOrBlue = At(2, 2), kGreen = At(2, 1);

// What a pixel must stand out by grows with its brightness and with the gain.
struct Threshold
{
    uint32_t gainTerm, offsetTerm;

    // Prepares a limit for the square of the doubled difference. At level 3, gain 1 and 8 bits the
    // terms are 3 and 16, so that a pixel of value 100 has the limit 316: a difference of 18
    // exceeds it, 17 doesn't. That is 9 above or below the mean of a pair.
    Threshold(uint32_t level, double gainFactor, uint32_t maxValue)
    {
        struct Sensitivity
        {
            uint32_t gainPercent, noise;
        };
        constexpr Sensitivity kLevels[]{{20, 6}, {6, 5}, {3, 4}, {2, 3}, {1, 2}};
        const auto [gainPercent, noise] = kLevels[std::clamp<uint32_t>(level, 1, std::size(kLevels)) - 1];
        const auto gain = static_cast<uint32_t>(gainFactor * 100 + 0.5);
        // 1 for 8 bits, 16 for 12. Squared differences grow with the square of it; the pixel value
        // brings one factor along, so gainTerm takes one and offsetTerm two.
        const uint32_t scale = (maxValue + 1) / 256;
        gainTerm = gainPercent * gain / 100 * scale;
        offsetTerm = noise * noise * gain * gain / 10000 * scale * scale;
    }

    bool IsExceeded(uint32_t value, int difference) const
    {
        // The sign is lost here, so callers that need it must look at the difference themselves.
        // Unsigned arithmetic wraps, which gives -18 the same square as 18.
        return uint32_t(difference) * uint32_t(difference) > value * gainTerm + offsetTerm;
    }
};

template <class Image>
class RawImage
{
public:
    using Sample = typename Image::Sample;

    RawImage(const Image& image, bool parallel)
        : m_first(reinterpret_cast<Sample*>(image.Pixel(0, 0))),
          m_pitch(static_cast<ptrdiff_t>(image.LineDistance() / sizeof(Sample))),
          m_width(static_cast<int>(image.GetRect().width)),
          m_height(static_cast<int>(image.GetRect().height)),
          m_parallel(parallel)
    {
    }

    // Each band fills a vector of its own, so the threads need no lock. Joining them in band order
    // leaves the list sorted by line and column however the threads ran, and the binary search in
    // FindClusters depends on that.
    std::vector<HotPixel> Detect(const Threshold& threshold) const
    {
        const int bands = (m_height + kBand - 1) / kBand;
        std::vector<std::vector<HotPixel>> found(bands);
        platform::ForEachTurn(0, bands, 1, m_parallel, [&](int band) {
            DetectLines(threshold, band * kBand, (band + 1) * kBand, found[band]);
        });

        std::vector<HotPixel> all;
        for (const auto& each : found)
            all.insert(all.end(), each.begin(), each.end());
        return all;
    }

    // All replacements come from the image as it is.
    void Repair(std::span<const HotPixel> pixels) const
    {
        // Computed before the first write, so that no replacement is based on another one. The 0
        // for a pixel outside is never written; it keeps both lists in step.
        std::vector<Sample> replacements;
        replacements.reserve(pixels.size());
        for (const HotPixel& pixel : pixels)
            replacements.push_back(IsInside(pixel) ? FlattestMean(pixel) : Sample{0});
        for (size_t i = 0; i < pixels.size(); ++i) {
            if (IsInside(pixels[i]))
                *At(pixels[i]) = replacements[i];
        }
    }

    // One after the other, each on what the ones before have mended. Takes several rounds.
    void RepairClusters(std::span<const HotPixel> pixels) const
    {
        // Every round starts from the values that the last one left, so good values move from the
        // edge of a cluster towards its middle.
        constexpr int kRounds = Image::kIsBayer ? 3 : 2;
        for (int round = 0; round < kRounds; ++round) {
            for (const HotPixel& pixel : pixels) {
                if (IsInside(pixel))
                    *At(pixel) = ClosestPair(pixel);
            }
        }
    }

    // Pixels that stand out even after a repair have hot neighbours.
    std::vector<HotPixel> FindClusters(std::span<const HotPixel> repaired, const Threshold& threshold) const
    {
        // Needs the image after Repair: before it, every single hot pixel would be found again.
        const std::vector<HotPixel> remaining = Detect(threshold);
        std::vector<HotPixel> clusters;
        // After 1000 repaired pixels, 149 remaining ones are still examined, while 150 are taken
        // for structure.
        if (10 * remaining.size() >= repaired.size() + 500) // no clusters, but an image full of structure
            return clusters;
        for (const HotPixel& pixel : remaining) {
            const size_t before = clusters.size();
            const int firstLine = pixel.y - kMargin;
            auto near =
                std::ranges::lower_bound(repaired, firstLine, {}, [](const HotPixel& p) { return int{p.y}; });
            for (; near != repaired.end() && near->y <= pixel.y + kMargin; ++near) {
                // A repaired pixel beside several remaining ones gets into the list several times.
                // RepairClusters then just computes it again.
                if (AreNeighbours(pixel, *near))
                    clusters.push_back(*near);
            }
            if (clusters.size() > before)
                clusters.push_back(pixel);
        }
        return clusters;
    }

private:
    // The distance of the farthest neighbour. Pixels nearer to the edge are neither searched nor
    // repaired, which keeps every access to a neighbour inside the image.
    static constexpr int kMargin = Image::kIsBayer ? 2 : 1;

    static const Neighbours& NeighboursOf(int x, int y)
    {
        // The mosaic begins with red and has green beside and below it, so green is where x + y is
        // odd.
        if constexpr (!Image::kIsBayer)
            return kMono;
        else
            return (x + y) % 2 ? kGreen : kRedOrBlue;
    }

    static bool AreNeighbours(const HotPixel& a, const HotPixel& b)
    {
        for (const Neighbour& n : NeighboursOf(a.x, a.y)) {
            if ((b.x == a.x + n.x && b.y == a.y + n.y) || (b.x == a.x - n.x && b.y == a.y - n.y))
                return true;
        }
        return false;
    }

    Sample* At(const HotPixel& pixel) const { return m_first + pixel.y * m_pitch + pixel.x; }

    // A list may be older than the area.
    bool IsInside(const HotPixel& pixel) const
    {
        return pixel.x >= kMargin && pixel.y >= kMargin && pixel.x < m_width - kMargin &&
               pixel.y < m_height - kMargin;
    }

    void DetectLines(const Threshold& threshold, int first, int end, std::vector<HotPixel>& found) const
    {
        std::vector<uint8_t> marks(m_width + 1);
        marks.back() = true; // ends every search
        const auto nextMark = [&](int x) {
            return int(static_cast<uint8_t*>(std::memchr(&marks[x], true, marks.size() - x)) - marks.data());
        };
        for (int y = std::max(first, kMargin); y < std::min(end, m_height - kMargin); ++y) {
            const Sample* const line = m_first + y * m_pitch;
            // One buffer serves all lines of the band: the whole inner range is written anew each
            // time, and the margins keep their 0.
            MarkSuspects(line, threshold, marks.data());
            for (int x = nextMark(0); x < m_width; x = nextMark(x + 1)) {
                if (StandsOut(line + x, NeighboursOf(x, y), threshold))
                    found.push_back({static_cast<uint16_t>(x), static_cast<uint16_t>(y)});
            }
        }
    }

    // Few pixels stand out in their line and column, where the neighbours of all colours lie alike.
    void MarkSuspects(const Sample* line, Threshold threshold, uint8_t* marks) const
    {
        // A cheap first pass over two of the four directions that StandsOut tests. kMargin equals
        // the axial distance in all the neighbour tables, so no pixel that would pass there is
        // lost here.
        Vectorized([=, *this] {
#pragma omp simd
            for (int x = kMargin; x < m_width - kMargin; ++x) {
                // A single & evaluates both sides without a branch, which suits the vectorized
                // loop, and yields the 0 or 1 that memchr looks for.
                marks[x] = threshold.IsExceeded(line[x], Difference(line + x, {kMargin, 0})) &
                           threshold.IsExceeded(line[x], Difference(line + x, {0, kMargin}));
            }
        });
    }

    // How much the pixel is above the mean of both neighbours, times two.
    int Difference(const Sample* pixel, Neighbour neighbour) const
    {
        const ptrdiff_t offset = neighbour.y * m_pitch + neighbour.x;
        return 2 * int{*pixel} - pixel[offset] - pixel[-offset];
    }

    // Above all its neighbours, or below all.
    bool StandsOut(const Sample* pixel, const Neighbours& neighbours, const Threshold& threshold) const
    {
        bool above = false, below = false;
        for (const Neighbour& neighbour : neighbours) {
            const int difference = Difference(pixel, neighbour);
            if (!threshold.IsExceeded(*pixel, difference))
                return false;
            (difference > 0 ? above : below) = true;
        }
        // A pixel above one pair and below another lies on a structure of the image and is left
        // alone.
        return above != below;
    }

    // The mean of the two neighbours in the direction in which the image changes least.
    Sample FlattestMean(const HotPixel& pixel) const
    {
        const Sample* const own = At(pixel);
        int flattest = 0;
        bool isFirst = true;
        for (const Neighbour& neighbour : NeighboursOf(pixel.x, pixel.y)) {
            const int difference = Difference(own, neighbour);
            if (isFirst || std::abs(difference) < std::abs(flattest))
                flattest = difference;
            isFirst = false;
        }
        // The difference is twice the distance from the mean: 200 between 100 and 104 gives 196,
        // and 200 - 98 is their mean, 102.
        return static_cast<Sample>(*own - flattest / 2);
    }

    // The mean of the two neighbours that differ least; the pixel itself says nothing.
    Sample ClosestPair(const HotPixel& pixel) const
    {
        const Sample* const own = At(pixel);
        const Neighbours& neighbours = NeighboursOf(pixel.x, pixel.y);
        int first = 0, half = 0;
        bool isFirst = true;
        for (Direction direction : {Vertical, Diagonal, Horizontal, AntiDiagonal}) {
            // Anti-diagonal pairs begin at the left, below.
            const Neighbour& n = neighbours[direction];
            // Which end comes first decides the rounding, since the halved gap is cut towards it:
            // from 100 to 103 gives 101, from 103 to 100 gives 102.
            const ptrdiff_t offset = (n.y * m_pitch + n.x) * (direction == AntiDiagonal ? -1 : 1);
            const int each = (own[-offset] - own[offset]) / 2;
            // Equal gaps go to the direction tried first. They are compared after halving, so gaps
            // of 2 and 3 count as equal.
            if (isFirst || std::abs(each) < std::abs(half)) {
                first = own[offset];
                half = each;
            }
            isFirst = false;
        }
        return static_cast<Sample>(first + half);
    }

    Sample* m_first;
    ptrdiff_t m_pitch; // samples
    int m_width, m_height;
    bool m_parallel;
};

struct Work
{
    AdaptiveHotPixelSettings settings;
    bool detect, detectClusters;
    std::vector<HotPixel> pixels, clusters;
};

template <uint32_t Format>
void Run(const renderer::ConversionRequest& request, double gainFactor, Work& work)
{
    using Image = img::TImage<Format>;
    const img::Size size{uint32_t(request.width()), uint32_t(request.height())};
    const Image whole(
        std::make_shared<img::ImageBuffer>(Format, size, request.sourceBuffer, request.sourcePitch));
    const RawImage image(whole, request.useOpenMp);
    const Threshold threshold(work.settings.level, gainFactor, Image::kFormat.MaxValue());
    if (work.detect)
        work.pixels = image.Detect(threshold);
    image.Repair(work.pixels);
    // The clusters in work stay as they came, so Apply stores the old list again while their
    // correction is off.
    if (!work.settings.correctClusters)
        return;
    if (work.detectClusters)
        work.clusters = image.FindClusters(work.pixels, threshold);
    image.RepairClusters(work.clusters);
}

using Runner = void (*)(const renderer::ConversionRequest&, double gainFactor, Work&);

constexpr struct
{
    uint32_t mosaic, raw; // types; raw samples are a mosaic, too, when the sensor has one
    Runner runOnMosaic, runOnGrey;
} kFormats[]{
    {img::BayerRG8, img::Raw8, Run<img::pfnc::BayerRG8>, Run<img::pfnc::Mono8>},
    {img::BayerRG10, img::Raw10, Run<img::pfnc::BayerRG10>, Run<img::pfnc::Mono10>},
    {img::BayerRG12, img::Raw12, Run<img::pfnc::BayerRG12>, Run<img::pfnc::Mono12>},
};

Runner RunnerFor(const renderer::ConversionRequest& image) // null: none for this type
{
    for (const auto& format : kFormats) {
        if (image.sourcePixelType == format.mosaic)
            return format.runOnMosaic;
        // The raw types don't say whether there is a mosaic, so the class of the source has to
        // decide.
        if (image.sourcePixelType == format.raw)
            return image.sourceClass == renderer::SourceClass::Bayer ? format.runOnMosaic : format.runOnGrey;
    }
    return nullptr;
}

}

AdaptiveHotPixels::AdaptiveHotPixels() : m_library(std::make_unique<ipl_utils::Hotpixel>()) {}

// Defined here because the header only declares ipl_utils::Hotpixel, and unique_ptr needs the
// complete type to delete it.
AdaptiveHotPixels::~AdaptiveHotPixels() = default;

void AdaptiveHotPixels::Set(const AdaptiveHotPixelSettings& settings)
{
    const std::lock_guard lock(m_mutex);
    m_settings = settings;
}

bool AdaptiveHotPixels::IsEnabled() const
{
    const std::lock_guard lock(m_mutex);
    return m_settings.enabled;
}

void AdaptiveHotPixels::RequestDetection(bool clustersToo, uint32_t images)
{
    const std::lock_guard lock(m_mutex);
    // Requests don't add up: with 3 images still to search, a request for 1 leaves 3.
    m_imagesToSearch = std::max(m_imagesToSearch, images);
    m_detectClusters |= clustersToo;
}

void AdaptiveHotPixels::ExpectSameImage()
{
    const std::lock_guard lock(m_mutex);
    // Apply uses this up with the next image. Without it a detection would search an image that is
    // already repaired, and its result would replace the list of the real hot pixels.
    m_isSameImage = m_settings.enabled;
}

std::vector<HotPixel> AdaptiveHotPixels::Pixels() const
{
    const std::lock_guard lock(m_mutex);
    return m_settings.enabled ? m_pixels : std::vector<HotPixel>{};
}

std::vector<HotPixel> AdaptiveHotPixels::Clusters() const
{
    const std::lock_guard lock(m_mutex);
    return m_settings.enabled ? m_clusters : std::vector<HotPixel>{};
}

int AdaptiveHotPixels::Apply(const renderer::ConversionRequest& image, double gainFactor, bool byIpl)
{
    // When the library isn't available, a request for it falls back to the code here, provided
    // that there is a runner for the type.
    const bool byLibrary =
        (byIpl || renderer::NeedsIplForPixelType(image.sourcePixelType)) && zent::ipl::IsIplAvailable();
    const Runner run = RunnerFor(image);
    // Returns before anything is taken from the state, so that open requests wait for an image
    // that can be searched.
    if (!run && !byLibrary)
        return kFailure;
    Work work{};
    uint32_t searched = 0;
    {
        // A request that comes while this image is being worked on is for the next one.
        const std::lock_guard lock(m_mutex);
        work.settings = m_settings;
        work.pixels = m_pixels;
        work.clusters = m_clusters;
        // For a repeated image neither flag is set and nothing is counted: the stored lists are
        // applied again.
        if (!std::exchange(m_isSameImage, false)) {
            work.detect = m_imagesToSearch > 0 || m_settings.detectInEveryImage;
            work.detectClusters = m_detectClusters || m_settings.detectClustersInEveryImage;
            // The library goes on by itself in the next images.
            searched = byLibrary ? m_imagesToSearch : std::min(m_imagesToSearch, 1u);
            m_imagesToSearch -= searched;
            // A request for clusters stays open while their correction is off, and until the last
            // requested image has been taken.
            m_detectClusters = m_detectClusters && !(m_settings.correctClusters && m_imagesToSearch == 0);
        }
    }
    // The mutex is free during the work, so other threads can change settings or ask for lists
    // without waiting for an image. In return m_library has no protection, and Apply must not run
    // in two threads at once.
    if (byLibrary) {
        if (work.detect && !work.settings.detectInEveryImage)
            m_library->ResetHotpixels();
        if (const int result = m_library->Correct(image, work.settings, uint32_t(gainFactor * 100 + 0.5))) {
            const std::lock_guard lock(m_mutex);
            // Puts the images back that were counted as searched. A larger request that came in
            // the meantime wins.
            m_imagesToSearch = std::max(m_imagesToSearch, searched); // which may come in another format
            return result;
        }
        work.pixels = m_library->GetHotpixels();
        work.clusters.clear();
    } else {
        run(image, gainFactor, work);
    }
    const std::lock_guard lock(m_mutex);
    m_pixels = std::move(work.pixels);
    m_clusters = std::move(work.clusters);
    return kSuccess;
}
