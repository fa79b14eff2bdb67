// What the calls cost that applications make for every image, with logs off.
#include "bench/color_camera.h"

#include <algorithm>
#include <cstring>
#include <functional>

namespace {

using namespace bench;
using Work = std::function<int32_t(int turn)>;

// Each round averages count calls, and the lowest of the ten averages counts, so that a round
// which other programs disturb drops out. Turns begin at 0 again in each round. Must ends the
// program at the first answer that isn't 0.
double BestSeconds(int count, const Work& work)
{
    constexpr int kRounds = 10;
    // This is also a ceiling: a work that takes longer than a second a call is still answered as
    // 1.
    double best = 1;
    for (int round = 0; round < kRounds; ++round)
        best = std::min(best, SecondsEach(count, [&](int turn) { Must(work(turn)); }));
    return best;
}

void Report(const char* name, int count, const Work& work)
{
    std::printf("  %-36s %7.0f ns\n", name, 1e9 * BestSeconds(count, work));
}

void MeasureQuestions(uint32_t camera, Memory image)
{
    constexpr int kCount = 100'000;
    // The calls write their answers into these. The lambdas below hold references to them, so they
    // must live as long as the table.
    int32_t number = 0;
    double real = 0;
    char *active = nullptr, *last = nullptr;
    void* address = nullptr;
    VY_IMAGE_INFO info{};
    VY_CAPTURE_STATUS status{};
    const std::pair<const char*, Work> calls[] = {
        {"vy_IsVideoFinish", [&](int) { return vy_IsVideoFinish(camera, &number); }},
        {"vy_HasVideoStarted", [&](int) { return vy_HasVideoStarted(camera, &number); }},
        {"vy_GetImageMem", [&](int) { return vy_GetImageMem(camera, &address); }},
        {"vy_GetImageMemPitch", [&](int) { return vy_GetImageMemPitch(camera, &number); }},
        {"vy_GetActSeqBuf", [&](int) { return vy_GetActSeqBuf(camera, &number, &active, &last); }},
        {"vy_GetImageInfo", [&](int) { return vy_GetImageInfo(camera, image.id, &info, sizeof info); }},
        {"vy_GetFramesPerSecond", [&](int) { return vy_GetFramesPerSecond(camera, &real); }},
        {"vy_CaptureStatus",
         [&](int) { return vy_CaptureStatus(camera, VY_CAPTURE_STATUS_GET, &status, sizeof status); }},
        {"vy_Exposure, asking",
         [&](int) { return vy_Exposure(camera, VY_EXPOSURE_GET, &real, sizeof real); }},
        {"vy_LockSeqBuf or vy_UnlockSeqBuf",
         [&](int turn) {
             // Even turns lock and odd ones unlock. As kCount is even, a round leaves nothing
             // locked: turns 0 and 1 are a pair, and so on to 99,998 and 99,999.
             return (turn % 2 ? vy_UnlockSeqBuf : vy_LockSeqBuf)(camera, VY_KEEP, image.address);
         }},
    };
    std::puts("Calls that stay in the library (aim for the cheap ones: below 200 ns)");
    for (const auto& [name, work] : calls)
        Report(name, kCount, work);
}

void MeasureSettings(uint32_t camera)
{
    constexpr int kCount = 200;
    std::puts("Calls that reach the camera, with the time of its simulation");
    Report("vy_Exposure, setting", kCount, [&](int turn) {
        // Turns 0, 1, 2 ask for 5, 6, 5 ms, so each call brings a new value. The even count keeps
        // this up between rounds: turn 199 asks for 6, and the next round begins with 5.
        double ms = 5 + turn % 2;
        return vy_Exposure(camera, VY_EXPOSURE_SET, &ms, sizeof ms);
    });
    Report("vy_SetHardwareGain", kCount,
           [&](int turn) { return vy_SetHardwareGain(camera, 10 + turn % 2, VY_KEEP, VY_KEEP, VY_KEEP); });
}

void MeasureCopying(const ColorCamera& camera, Memory image)
{
    constexpr int kCount = 20;
    // Three bytes a pixel, as in the 24-bit memories of MakeSequence.
    std::vector<char> copy(size_t(camera.sensor.width) * camera.sensor.height * 3);
    // BestSeconds checks an answer after each turn, so the lambda gives 0 for the memcpy.
    const double plain = BestSeconds(kCount, [&](int) {
        std::memcpy(copy.data(), image.address, copy.size());
        return 0;
    });
    const double called = BestSeconds(
        kCount, [&](int) { return vy_CopyImageMem(camera.handle, image.address, image.id, copy.data()); });
    std::printf("vy_CopyImageMem: %.2f ms, %.2f times memcpy\n", 1e3 * called, called / plain);
}

}

int main()
{
    const ColorCamera camera;
    // The sequence comes before the capture, so that the image has a memory to go to.
    const Memory image = camera.MakeSequence(4).front();
    Must(vy_FreezeVideo(camera.handle, VY_WAIT));
    MeasureQuestions(camera.handle, image);
    MeasureSettings(camera.handle);
    MeasureCopying(camera, image);
}
