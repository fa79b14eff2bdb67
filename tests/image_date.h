// The dates of images, for tests that change the computer's clock by its time zone.
#pragma once

#include <vyra/vyra.h>

#include <algorithm>
#include <cstdlib>
#include <ctime>

class TimeZone
{
public:
    explicit TimeZone(const char* name)
    {
        setenv("TZ", name, 1);
        tzset();
    }
    ~TimeZone()
    {
        unsetenv("TZ");
        tzset();
    }
    TimeZone(const TimeZone&) = delete;
};

// Between the image and now, by the time of day.
inline int SecondsApart(const VY_IMAGE_INFO& info)
{
    const int day = 24 * 60 * 60;
    const auto secondsOfDay = [](int hour, int minute, int second) {
        return (hour * 60 + minute) * 60 + second;
    };
    const std::time_t now = std::time(nullptr);
    std::tm local{};
    localtime_r(&now, &local);
    const int late = secondsOfDay(local.tm_hour, local.tm_min, local.tm_sec) -
                     secondsOfDay(info.hour, info.minute, info.second);
    return std::min((late + day) % day, (day - late) % day);
}
