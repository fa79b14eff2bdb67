// How fast images are converted: beside OpenCV, and each output beside copying its result. 5 megapixels.
#include "renderer/engine_tables.h"
#include "renderer/kernels/kernel_table.h"

#include <algorithm>
#include <chrono>
#include <cmath>
#include <cstdio>
#include <cstring>
#include <functional>
#include <memory>
#include <omp.h>
#include <random>
#include <vector>

#ifdef HAS_OPENCV
#include <opencv2/core.hpp>
#include <opencv2/imgproc.hpp>
#endif

using namespace renderer;

namespace {

constexpr int kWidth = 2448, kHeight = 2048, kRounds = 20;

double Milliseconds(const std::function<void()>& work)
{
    const auto start = std::chrono::steady_clock::now();
    work();
    return std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - start).count();
}

// The best time of each, taken by turns: what else the machine does then hits all alike.
std::vector<double> BestTimes(const std::vector<std::function<void()>>& works)
{
    std::vector<double> best(works.size(), 1e9);
    for (int round = 0; round < kRounds; ++round)
        for (size_t i = 0; i < works.size(); ++i)
            best[i] = std::min(best[i], Milliseconds(works[i]));
    return best;
}

struct Format
{
    Output output;
    const char* name;
    int bits, bytesPerPixel;
};

constexpr Format kFormats[] = {
    {Output::Bgr24, "BGR, 24 bits", 8, 3},
    {Output::Bgr32, "BGR, 32 bits", 8, 4},
    {Output::BgrPlanar, "BGR, planes", 8, 3},
    {Output::Bgr565, "BGR, 5-6-5 bits", 8, 2},
    {Output::Bgr555, "BGR, 5-5-5 bits", 8, 2},
    {Output::Bgr10Packed, "BGR, 10 bits in 32", 12, 4},
    {Output::Bgr10, "BGR, 10 bits in words", 10, 6},
    {Output::Bgr12, "BGR, 12 bits in words", 12, 6},
    {Output::Bgr12x4, "BGR, 12 bits, four words", 12, 8},
    {Output::Y8, "grey, 8 bits", 8, 1},
    {Output::Y10, "grey, 10 bits", 10, 2},
    {Output::Y12, "grey, 12 bits", 12, 2},
    {Output::Y16, "grey, 16 bits", 12, 2},
    {Output::GreyBgr24, "grey in 24 bits", 8, 3},
    {Output::GreyBgr32, "grey in 32 bits", 8, 4},
    {Output::GreyBgr565, "grey in 5-6-5 bits", 8, 2},
    {Output::Uyvy, "UYVY", 8, 2},
    {Output::UyvyGrey, "UYVY, grey", 8, 2},
};

const Format& FormatOf(Output output)
{
    return *std::ranges::find(kFormats, output, &Format::output);
}

// A raw image, room for every result, and the tables of a usual correction.
class Bench
{
public:
    Bench() : source(size_t(kWidth) * kHeight), target(size_t(kWidth) * kHeight * 8), copy(target.size(), 1)
    {
        const TableSettings settings{.gamma = 2.2,
                                     .gammaInTables = true,
                                     .colorCorrection = true,
                                     .matrix = {1.4, -0.3, -0.1, -0.2, 1.3, -0.1, 0.0, -0.4, 1.4}};
        BuildEngineTables(settings, *m_tables);
    }

    void Fill(int bits)
    {
        std::mt19937 random(1);
        for (uint16_t& word : source)
            word = uint16_t(bits == 8 ? random() : random() % (1u << bits));
    }

    std::function<void()> Convert(const KernelLevel& level, Output output, Demosaic demosaic, bool colorStep)
    {
        Kernel kernel = level.Find(output, demosaic, colorStep);
        for (const KernelLevel* lower = &level; !kernel && lower != std::end(kKernelLevels); ++lower)
            kernel = lower->Find(output, demosaic, colorStep);
        if (!kernel)
            return {};
        ConversionRequest request;
        request.sourceBuffer = reinterpret_cast<uint8_t*>(source.data());
        request.sourcePitch = kWidth * (FormatOf(output).bits == 8 ? 1 : 2);
        request.target.address = target.data();
        request.target.pitch = kWidth * FormatOf(output).bytesPerPixel;
        request.aoiRight = kWidth - 1;
        request.aoiBottom = kHeight - 1;
        request.useOpenMp = omp_get_max_threads() > 1;
        const RenderParameters parameters{.tables = m_tables.get(),
                                          .tablesAreIdentity = !colorStep,
                                          .toneActive = colorStep,
                                          .colorCorrectionActive = colorStep};
        return [=] { kernel(request, parameters); };
    }

    std::function<void()> Copy(Output output)
    {
        const size_t bytes = size_t(kWidth) * kHeight * FormatOf(output).bytesPerPixel;
        return [this, bytes] { std::memcpy(target.data(), copy.data(), bytes); };
    }

    std::vector<uint16_t> source;
    std::vector<uint8_t> target, copy;

private:
    std::unique_ptr<EngineTables> m_tables = std::make_unique<EngineTables>();
};

void CompareWithCopying(Bench& bench)
{
    const KernelLevel& level = *std::ranges::find_if(kKernelLevels, &KernelLevel::CanRun);
    std::printf("\nEvery output, one thread, %s: times copying the result\n%-27s%9s%10s%12s%10s%12s%9s\n",
                level.name, "", "copy, ms", "gradient", "quad centre", "with color", "with color",
                "from grey");
    for (const Format& format : kFormats) {
        bench.Fill(format.bits);
        std::vector<std::function<void()>> works{bench.Copy(format.output)};
        for (const auto& [demosaic, colorStep] :
             {std::pair(Demosaic::Gradient, false), std::pair(Demosaic::QuadCentre, false),
              std::pair(Demosaic::Gradient, true), std::pair(Demosaic::QuadCentre, true),
              std::pair(Demosaic::Grey, false)})
            works.push_back(bench.Convert(level, format.output, demosaic, colorStep));
        std::vector<bool> exists;
        for (std::function<void()>& work : works) {
            exists.push_back(bool(work));
            if (!work)
                work = [] {};
        }
        const std::vector<double> times = BestTimes(works);
        std::printf("%-27s%9.2f", format.name, times[0]);
        constexpr int widths[] = {0, 10, 12, 10, 12, 9};
        for (size_t i = 1; i < times.size(); ++i)
            exists[i] ? std::printf("%*.1f", widths[i], times[i] / times[0])
                      : std::printf("%*s", widths[i], "-");
        std::printf("\n");
    }
}

#ifdef HAS_OPENCV

struct Comparison
{
    const char* name;
    Output output;
    Demosaic demosaic;
    bool colorStep;
    int opencvCode;
};

constexpr Comparison kComparisons[] = {
    {"8 bits, quad centre : bilinear", Output::Bgr24, Demosaic::QuadCentre, false, cv::COLOR_BayerRG2BGR},
    {"8 bits, gradient : edge-aware", Output::Bgr24, Demosaic::Gradient, false, cv::COLOR_BayerRG2BGR_EA},
    {"12 bits, quad centre : bilinear", Output::Bgr12, Demosaic::QuadCentre, false, cv::COLOR_BayerRG2BGR},
    {"12 bits, gradient : edge-aware", Output::Bgr12, Demosaic::Gradient, false, cv::COLOR_BayerRG2BGR_EA},
    {"8 bits, gradient, tone, matrix", Output::Bgr24, Demosaic::Gradient, true, cv::COLOR_BayerRG2BGR_EA},
};

std::function<void()> OpenCv(Bench& bench, const Comparison& comparison)
{
    const bool bytes = FormatOf(comparison.output).bits == 8;
    const cv::Mat source(kHeight, kWidth, bytes ? CV_8U : CV_16U, bench.source.data());
    const cv::Mat target(kHeight, kWidth, bytes ? CV_8UC3 : CV_16UC3, bench.target.data());
    if (!comparison.colorStep)
        return [=] { cv::cvtColor(source, target, comparison.opencvCode); };

    cv::Mat tone(1, 256, CV_8UC3), corrected(kHeight, kWidth, CV_8UC3);
    for (int i = 0; i < 256; ++i)
        tone.at<cv::Vec3b>(i) = cv::Vec3b::all(uint8_t(std::pow(i / 255.0, 1 / 2.2) * 255));
    const cv::Mat matrix = (cv::Mat_<float>(3, 3) << 1.4, -0.4, 0, -0.1, 1.3, -0.2, -0.1, -0.3, 1.4);
    return [=] {
        cv::cvtColor(source, target, comparison.opencvCode);
        cv::LUT(target, tone, target);
        cv::transform(target, corrected, matrix);
    };
}

void CompareWithOpenCv(Bench& bench, int threads)
{
    omp_set_num_threads(threads);
    cv::setNumThreads(threads);
    std::printf("\nOpenCV's time : ours, %d thread%s (above 1: we are faster)\n%-34s", threads,
                threads > 1 ? "s" : "", "");
    for (const KernelLevel& level : kKernelLevels)
        std::printf("%11s", level.name);
    std::printf("\n");
    for (const Comparison& comparison : kComparisons) {
        bench.Fill(FormatOf(comparison.output).bits);
        std::vector<std::function<void()>> works{OpenCv(bench, comparison)};
        for (const KernelLevel& level : kKernelLevels)
            works.push_back(level.CanRun() ? bench.Convert(level, comparison.output, comparison.demosaic,
                                                           comparison.colorStep)
                                           : [] {});
        const std::vector<double> times = BestTimes(works);
        std::printf("%-34s", comparison.name);
        for (size_t i = 1; i < times.size(); ++i)
            kKernelLevels[i - 1].CanRun() ? std::printf("%11.2f", times[0] / times[i])
                                          : std::printf("%11s", "-");
        std::printf("\n");
    }
}

#endif

}

int main()
{
    Bench bench;
#ifdef HAS_OPENCV
    CompareWithOpenCv(bench, 1);
    CompareWithOpenCv(bench, 8);
#else
    std::printf("Built without OpenCV (libopencv-dev): no comparison with it.\n");
#endif
    omp_set_num_threads(1);
    CompareWithCopying(bench);
}
