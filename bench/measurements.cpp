// How long it takes to look at an image of 5 megapixels, in milliseconds and beside copying it.
#include "correction/adaptive_hot_pixels.h"
#include "device/automatic/measure.h"
#include "device/automatic/pixel_statistics.h"
#include "img/image_descriptor.h"
#include "platform/system.h"
#include "platform/vectorized.h"
#include "renderer/edge_enhancement.h"

#include <algorithm>
#include <chrono>
#include <cmath>
#include <cstdio>
#include <cstring>
#include <functional>
#include <random>
#include <vector>

namespace {

// 2592 x 1944 are 5,038,848 pixels.
constexpr int kWidth = 2592, kHeight = 1944, kRounds = 10, kHotPixels = 3000;
constexpr uint32_t kBayer8 = 5; // pixel type

// Waves of brightness with a little noise and some hot pixels.
std::vector<uint8_t> Photograph(int bytesPerPixel)
{
    // With its default seed the generator gives the same picture in every run of the program.
    std::minstd_rand random;
    std::vector<uint8_t> image;
    for (int y = 0; y < kHeight; ++y) {
        for (int x = 0; x < kWidth; ++x) {
            // Lies between 30 and 190. With noise of 0 to 6 it stays below 197, so it fits a byte,
            // and only the hot pixels reach 255.
            const double light = 110 + 80 * std::sin(x / 50.0) * std::cos(y / 70.0);
            for (int i = 0; i < bytesPerPixel; ++i)
                image.push_back(uint8_t(light + random() % 7));
        }
    }
    // Places may repeat, so there are at most 3000. In a colour image each hits one byte, thus a
    // single channel.
    for (int i = 0; i < kHotPixels; ++i)
        image[random() % image.size()] = 255;
    return image;
}

void Measure(const char* name, uint32_t colorMode, int bytesPerPixel)
{
    const uint32_t pitch = kWidth * bytesPerPixel;
    const std::vector<uint8_t> original = Photograph(bytesPerPixel);
    std::vector<uint8_t> image = original;
    // Writes into the existing memory, so that the pointers to the image which are handed out
    // below stay valid.
    const auto copy = [&] { std::memcpy(image.data(), original.data(), image.size()); };
    const auto bestTime = [&](const std::function<void()>& work) {
        double best = 1e9;
        for (int round = 0; round < kRounds; ++round) {
            // Lies before the clock starts, so it isn't counted. It also leaves the caches alike
            // for each work.
            copy(); // some work changes the image
            const auto start = std::chrono::steady_clock::now();
            work();
            const std::chrono::duration<double, std::milli> time = std::chrono::steady_clock::now() - start;
            best = std::min(best, time.count());
        }
        return best;
    };
    // The works refer to this variable, and report changes it between its two columns. They have
    // to read it when they run, not when they are made.
    bool shared = false;
    const double copying = bestTime(copy);
    std::printf("\n%s: memcpy takes %.2f ms\n%36s%22s%22s\n", name, copying, "", "one thread", "shared");
    // Times a work with one thread and then shared, in ms and in copies: 3 ms beside a copy of 1.5
    // ms print as 2.0 x.
    const auto report = [&](const char* what, const std::function<void()>& work) {
        std::printf("  %-34s", what);
        for (bool with : {false, true}) {
            shared = with;
            const double time = bestTime(work);
            std::printf("  %7.2f ms = %5.1f x", time, time / copying);
        }
        std::printf("\n");
    };

    const CapturedImage captured{.address = image.data(),
                                 .pitch = pitch,
                                 .colorMode = colorMode,
                                 .right = kWidth - 1,
                                 .bottom = kHeight - 1};
    const ControlArea all{0, 0, kWidth, kHeight};
    // This and the mean colours don't look at shared, so both of their columns measure the same
    // thing.
    report("mean brightness (one thread)", [&] { MeasureBrightness(captured, all); });
    if (bytesPerPixel > 1)
        report("mean colours (one thread)", [&] { MeasureColors(captured, all); });
    report("white level", [&] { CountValues(captured, all, shared); });

    // Serves the histogram, the edges and the hot pixels. The latter two set useOpenMp in each
    // run, as shared changes after the request is made.
    renderer::ConversionRequest request;
    request.target.width = kWidth;
    request.target.height = kHeight;
    request.target.bitsPerPixel = 8 * bytesPerPixel;
    request.target.pitch = pitch;
    request.target.address = image.data();
    request.targetColorMode = colorMode;
    request.aoiRight = kWidth - 1;
    request.aoiBottom = kHeight - 1;
    // Three times 256: one counter for each value of a byte in up to three channels.
    std::vector<uint32_t> counters(768);
    report("histogram", [&] { ComputeImageHistogram(request.target, colorMode, counters.data(), shared); });

    CMeasure sharpness;
    sharpness.SelectImage({0, 0, kWidth, kHeight}, false, false);
    sharpness.SetImageBuffer(image.data(), pitch);
    // Region 0 is the whole image, and MeasureSharpness below names it by that number.
    sharpness.SetRegion(0, {0, 0, kWidth, kHeight});
    for (const auto& [algorithm, what] : {std::pair{1, "sharpness, squared gradients"},
                                          {2, "sharpness, diagonals"},
                                          {4, "sharpness, variance"},
                                          {16, "sharpness, gradients"}}) {
        // Set outside the work, so that the time holds only the measuring.
        sharpness.SetAlgorithm(algorithm);
        report(what, [&] { sharpness.MeasureSharpness(0, colorMode, true, shared); });
    }

    CEdgeEnhancement edges;
    edges.SetFactor(9);
    // Works on the image itself; without the copy before each run, it would sharpen its own result
    // again and again.
    report("edge enhancement", [&] {
        request.useOpenMp = shared;
        edges.Apply(request);
    });

    // A raw image has one sample a pixel, so only the grey one can pass for it.
    if (bytesPerPixel == 1) {
        AdaptiveHotPixels hotPixels; // on the same image, taken for a raw one
        // Detection in every image makes each run search as well as repair.
        hotPixels.Set({.enabled = true, .detectInEveryImage = true});
        request.sourceBuffer = image.data();
        request.sourcePitch = pitch;
        request.sourcePixelType = kBayer8;
        report("hot pixels, found and repaired", [&] {
            request.useOpenMp = shared;
            hotPixels.Apply(request, 1.0);
        });
    }
}

}

int main()
{
    std::printf("%d x %d pixels, %s AVX2, %d processors\n", kWidth, kHeight, UsesAvx2() ? "with" : "without",
                platform::ProcessorCount());
    Measure("Grey, 8 bits", VY_CM_MONO8, 1);
    Measure("BGR, 24 bits", VY_SET_CM_RGB24, 3);
}
