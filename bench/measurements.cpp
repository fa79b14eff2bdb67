// How long it takes to look at an image of 5 megapixels, in milliseconds and beside copying it.
#include "auto/edge_enhancement.h"
#include "auto/measure.h"
#include "auto/pixel_statistics.h"
#include "correction/adaptive_hot_pixels.h"
#include "device/memory/image_descriptor.h"

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstring>
#include <functional>
#include <omp.h>
#include <random>
#include <string>
#include <vector>

namespace {

constexpr int kWidth = 2592, kHeight = 1944, kRounds = 10;
constexpr uint32_t kBayer8 = 5; // pixel type

double BestTime(const std::function<void()>& work)
{
    double best = 1e9;
    for (int round = 0; round < kRounds; ++round) {
        const auto start = std::chrono::steady_clock::now();
        work();
        const std::chrono::duration<double, std::milli> time = std::chrono::steady_clock::now() - start;
        best = std::min(best, time.count());
    }
    return best;
}

void Measure(const char* name, uint32_t colorMode, int bytesPerPixel)
{
    const uint32_t pitch = kWidth * bytesPerPixel;
    std::vector<uint8_t> image(size_t(pitch) * kHeight), copy(image.size());
    std::ranges::generate(image, std::minstd_rand());
    const double copying = BestTime([&] { std::memcpy(copy.data(), image.data(), image.size()); });
    std::printf("%s: copying takes %.2f ms\n", name, copying);
    const auto report = [&](const char* what, const std::function<void()>& work) {
        const double time = BestTime(work);
        std::printf("  %-32s %7.2f ms, %5.1f copies\n", what, time, time / copying);
    };

    const CapturedImage captured{.address = image.data(),
                                 .pitch = pitch,
                                 .colorMode = colorMode,
                                 .right = kWidth - 1,
                                 .bottom = kHeight - 1};
    const ControlArea all{0, 0, kWidth, kHeight};
    report("brightness", [&] { MeasureBrightness(captured, all); });
    report("colours", [&] { MeasureColors(captured, all); });
    report("white level", [&] { CountValues(captured, all); });

    renderer::ConversionRequest request;
    request.target.width = kWidth;
    request.target.height = kHeight;
    request.target.bitsPerPixel = 8 * bytesPerPixel;
    request.target.pitch = pitch;
    request.target.address = image.data();
    request.targetColorMode = colorMode;
    request.aoiRight = kWidth - 1;
    request.aoiBottom = kHeight - 1;
    request.useOpenMp = true;
    std::vector<uint32_t> counters(768);
    report("histogram", [&] { ComputeImageHistogram(request.target, colorMode, counters.data()); });

    CMeasure sharpness;
    sharpness.SelectImage({0, 0, kWidth, kHeight}, false, false);
    sharpness.SetImageBuffer(image.data(), pitch);
    sharpness.SetRegion(0, {0, 0, kWidth, kHeight});
    AdaptiveHotPixels hotPixels; // on the same image, taken for a raw one
    hotPixels.Set({.enabled = true, .detectInEveryImage = true});
    request.sourceBuffer = image.data();
    request.sourcePitch = pitch;
    request.sourcePixelType = kBayer8;
    CEdgeEnhancement edges;
    edges.SetFactor(9);
    const int most = omp_get_max_threads();
    for (int threads : {1, most}) {
        omp_set_num_threads(threads);
        std::printf("  with %d threads\n", threads);
        for (uint32_t algorithm : {1, 2, 4, 16}) {
            sharpness.SetAlgorithm(algorithm);
            const std::string what = "sharpness, algorithm " + std::to_string(algorithm);
            report(what.c_str(), [&] { sharpness.MeasureSharpness(0, colorMode, true); });
        }
        report("edge enhancement", [&] { edges.Apply(request); });
        if (bytesPerPixel == 1)
            report("hot pixels, found and repaired", [&] { hotPixels.Apply(request, 1.0); });
    }
    omp_set_num_threads(most);
}

}

int main()
{
    Measure("Grey, 8 bits", 6, 1);
    Measure("BGR, 24 bits", 1, 3);
}
