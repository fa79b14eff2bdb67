// An application at its worst: one thread fetches images, one changes settings at random, one pulls the
// cable. It knows only the C interface, so it serves every kind of camera; what calls answer doesn't count.
#pragma once

#include "tests/api/registered_event.h"
#include "tests/eventually.h"
#include "tests/settings_folder.h"

#include <vyra/vyra.h>

#include <algorithm>
#include <atomic>
#include <charconv>
#include <chrono>
#include <cstdlib>
#include <functional>
#include <random>
#include <ranges>
#include <string>
#include <string_view>
#include <thread>
#include <utility>
#include <vector>

// The seeds to run: the first few, or as many as VYRA_BUSY_SEEDS says: "200", or "17-17" for one of them.
inline auto BusySeeds()
{
    uint32_t first = 1, last = 2;
    if (const char* wanted = std::getenv("VYRA_BUSY_SEEDS")) {
        const std::string_view text = wanted;
        const char* const rest = std::from_chars(text.begin(), text.end(), last).ptr;
        if (rest != text.end()) {
            first = last;
            std::from_chars(rest + 1, text.end(), last);
        }
    }
    return std::views::iota(first, std::max(first, last + 1));
}

class BusyUser
{
public:
    struct Cable
    {
        std::function<void()> pull, plugIn;
    };

    // A seed fixes the calls; when the cable goes is up to the threads.
    BusyUser(uint32_t camera, uint32_t seed, Cable cable)
        : m_camera(camera), m_seed(seed), m_random(seed), m_cable(std::move(cable))
    {
    }

    // Ends with the cable in and without memories. False: the camera didn't come back to be reset.
    bool RunAndReset()
    {
        vy_InitImageQueue(m_camera, 0);
        ChangeArea();
        ChangeMemories();
        Start();
        {
            const std::jthread fetcher([this](std::stop_token stop) { FetchImages(stop); });
            const std::jthread puller([this](std::stop_token stop) { PullCable(stop); });
            for (; m_calls < kCalls; ++m_calls)
                MakeCall();
        }
        const bool isReset = Eventually([this] { return vy_ResetToDefault(m_camera) == 0; });
        vy_StopLiveVideo(m_camera, VY_WAIT);
        vy_ExitImageQueue(m_camera);
        FreeMemories();
        return isReset;
    }

    const std::string& History() const { return m_history; } // for the message of a failure

private:
    static constexpr int kCalls = 100;

    void FetchImages(std::stop_token stop)
    {
        while (!stop.stop_requested()) {
            char* memory = nullptr;
            int32_t id = 0;
            if (vy_WaitForNextImage(m_camera, 10, &memory, &id) != 0)
                continue;
            VY_IMAGE_INFO info{};
            vy_GetImageInfo(m_camera, id, &info, sizeof info);
            vy_UnlockSeqBuf(m_camera, VY_KEEP, memory);
        }
    }

    // Every twenty calls or so; now and then again while the camera is being connected.
    void PullCable(std::stop_token stop)
    {
        std::mt19937 random(~m_seed);
        const auto pause = [&](uint32_t us) {
            std::this_thread::sleep_for(std::chrono::microseconds(random() % us));
        };
        RegisteredEvent again(m_camera, VY_EV_CONNECTED_AGAIN);
        for (int next = 5 + random() % 20; !stop.stop_requested(); pause(1000)) {
            if (m_calls < next)
                continue;
            m_isAway = true;
            do {
                again.Take();
                m_cable.pull();
                pause(3000);
                m_cable.plugIn();
                pause(5000);
            } while (random() % 4 == 0);
            while (again.Take(10) == 0 && !stop.stop_requested()) {
            }
            m_isAway = false;
            next = m_calls + 5 + random() % 30;
        }
    }

    void MakeCall()
    {
        static constexpr std::pair<const char*, void (BusyUser::*)()> kKinds[] = {
            {"area", &BusyUser::ChangeArea},
            {"binning", &BusyUser::ChangeBinning},
            {"mirror", &BusyUser::ChangeMirror},
            {"clock", &BusyUser::ChangeClock},
            {"rate", &BusyUser::ChangeRate},
            {"exposure", &BusyUser::ChangeExposure},
            {"gain", &BusyUser::ChangeGain},
            {"colors", &BusyUser::ChangeColorMode},
            {"memories", &BusyUser::ChangeMemories},
            {"trigger", &BusyUser::ChangeTrigger},
            {"standby", &BusyUser::ChangeStandby},
            {"stop", &BusyUser::Stop},
            {"start", &BusyUser::Start},
            {"freeze", &BusyUser::Freeze},
            {"save", &BusyUser::Save},
            {"load", &BusyUser::Load},
            {"reset", &BusyUser::Reset},
        };
        const auto& [name, call] = kKinds[Below(std::size(kKinds))];
        m_history.append(m_isAway ? " (away) " : " ").append(name);
        (this->*call)();
        std::this_thread::sleep_for(std::chrono::milliseconds(m_isAway ? 20 : 1));
    }

    void ChangeArea()
    {
        const auto least = Ask<VY_PAIR>(vy_AOI, VY_AOI_SIZE_MIN),
                   most = Ask<VY_PAIR>(vy_AOI, VY_AOI_SIZE_MAX);
        const auto size = Ask<VY_PAIR>(vy_AOI, VY_AOI_SIZE_INC), place = Ask<VY_PAIR>(vy_AOI, VY_AOI_POS_INC);
        VY_RECT area{};
        area.width = OnGrid(least.x, std::min(most.x, least.x + 300), size.x);
        area.height = OnGrid(least.y, std::min(most.y, least.y + 200), size.y);
        area.x = OnGrid(0, most.x - area.width, place.x);
        area.y = OnGrid(0, most.y - area.height, place.y);
        vy_AOI(m_camera, VY_AOI_SET, &area, sizeof area);
    }

    void ChangeBinning()
    {
        constexpr int32_t kVertical = 0x1555, kHorizontal = 0x2AAA;
        const auto set = OneOf({vy_SetBinning, vy_SetSubSampling});
        const int32_t offered = set(m_camera, VY_GET_BINNING_CAPS), bits = 3 << 2 * OneOf({0, 0, 0, 1, 2});
        set(m_camera, Noted(offered & bits & OneOf({0, kVertical, kHorizontal, kVertical | kHorizontal})));
    }

    void ChangeMirror()
    {
        const int32_t effect = OneOf({VY_MIRROR_LEFT_RIGHT, VY_MIRROR_UP_DOWN});
        vy_SetRopEffect(m_camera, Noted(effect), OneOf({0, 1}), 0);
    }

    void ChangeClock()
    {
        std::vector<uint32_t> clocks(Ask<uint32_t>(vy_PixelClock, VY_PIXEL_CLOCK_COUNT));
        vy_PixelClock(m_camera, VY_PIXEL_CLOCK_LIST, clocks.data(),
                      uint32_t(clocks.size() * sizeof(uint32_t)));
        const size_t chosen = Below(clocks.size());
        if (!clocks.empty())
            vy_SetPixelClock(m_camera, Noted(clocks[chosen]));
    }

    void ChangeRate() { vy_SetFrameRate(m_camera, Noted(OneOf({1, 5, 20, 60, 5000})), nullptr); }

    void ChangeExposure()
    {
        vy_SetExposureTime(m_camera, OneOf({0.0, 0.01, 1.0, 20.0, 900.0, double{VY_AUTO_EXPOSURE}}), nullptr);
    }

    void ChangeGain()
    {
        const int32_t master = OneOf({0, 30, 100, int{VY_AUTO_GAIN}});
        vy_SetHardwareGain(m_camera, master, int32_t(Below(101)), VY_KEEP, VY_KEEP);
    }

    void ChangeColorMode()
    {
        if (Below(4) != 0)
            Stop();
        vy_SetColorMode(m_camera, Noted(OneOf<int32_t>({VY_CM_MONO8, VY_CM_BGR8_PACKED, VY_CM_BGRA8_PACKED,
                                                        VY_CM_UYVY_PACKED, VY_CM_SENSOR_RAW8, VY_CM_MONO12,
                                                        VY_CM_SENSOR_RAW10, VY_CM_SENSOR_RAW12})));
    }

    void ChangeMemories()
    {
        FreeMemories();
        const auto area = Ask<VY_RECT>(vy_AOI, VY_AOI_GET);
        const int32_t bits = vy_SetColorMode(m_camera, VY_GET_BITS_PER_PIXEL);
        for (size_t count = 1 + Below(3); count > 0; --count) {
            auto& [memory, id] = m_memories.emplace_back();
            if (vy_AllocImageMem(m_camera, area.width, area.height, bits, &memory, &id) == 0)
                vy_AddToSequence(m_camera, memory, id);
            else
                m_memories.pop_back();
        }
    }

    // Those that the other thread holds stay for the next time.
    void FreeMemories()
    {
        vy_ClearSequence(m_camera);
        std::erase_if(m_memories, [this](const auto& memory) {
            return vy_FreeImageMem(m_camera, memory.first, memory.second) == 0;
        });
    }

    void ChangeTrigger()
    {
        const int32_t mode = OneOf({VY_TRIGGER_OFF, VY_TRIGGER_OFF, VY_TRIGGER_SOFTWARE, VY_TRIGGER_RISING});
        vy_SetExternalTrigger(m_camera, Noted(mode | OneOf({0, int{VY_TRIGGER_ALLOW_LIVE}})));
        vy_ForceTrigger(m_camera);
    }

    void ChangeStandby() { vy_CameraStatus(m_camera, VY_STATUS_STANDBY, Noted(OneOf({0, 1}))); }
    void Stop() { vy_StopLiveVideo(m_camera, OneOf({int{VY_DONT_WAIT}, int{VY_WAIT}, int{VY_STOP_NOW}})); }
    void Start() { vy_CaptureVideo(m_camera, VY_DONT_WAIT); }
    void Freeze() { vy_FreezeVideo(m_camera, OneOf({int{VY_DONT_WAIT}, 5})); }
    void Save() { vy_SaveParameters(m_camera, Place().c_str()); }
    void Load() { vy_LoadParameters(m_camera, Place().c_str()); }
    void Reset() { vy_ResetToDefault(m_camera); }

    std::string Place() { return Below(3) == 0 ? "/cam/set1" : (m_folder.Path() / "camera.ini").string(); }

    template <class Value>
    Value Ask(auto function, uint32_t command) const
    {
        Value value{};
        function(m_camera, command, &value, sizeof value);
        return value;
    }

    size_t Below(size_t count) { return m_random() % std::max<size_t>(count, 1); }

    template <class Value>
    Value OneOf(std::initializer_list<Value> values)
    {
        return values.begin()[Below(values.size())];
    }

    int32_t OnGrid(int32_t least, int32_t most, int32_t step)
    {
        step = std::max(step, 1);
        return least + int32_t(Below(std::max(most - least, 0) / step + 1)) * step;
    }

    int32_t Noted(int32_t value)
    {
        m_history.append("=").append(std::to_string(value));
        return value;
    }

    const uint32_t m_camera, m_seed;
    std::mt19937 m_random; // of the calls
    const Cable m_cable;
    const SettingsFolder m_folder;
    std::atomic<int> m_calls = 0;
    std::atomic<bool> m_isAway = false;
    std::vector<std::pair<char*, int32_t>> m_memories;
    std::string m_history;
};
