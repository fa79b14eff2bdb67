// Sensors that count their time in rows: a frame is the rows that are read and the blank ones after them, an
// exposure is a number of rows.
#pragma once

#include "camera/classic/classic_sensor.h"

#include <cstdint>

struct FlashWindow
{
    uint32_t delay, duration; // microseconds
};

// When all rows of a rolling shutter are exposed at once. shutterRows: the exposure. kFailure with an empty
// window when there is no such moment.
int RollingFlashWindow(double rowUs, uint32_t height, uint32_t shutterRows, double frameUs, bool triggered,
                       FlashWindow* window);

// A sensor's timing with an area, as it is set now.
struct RowTiming
{
    double rowClocks = 0;  // pixel clocks in a row
    uint32_t readRows = 0; // of a frame, without the blank ones
    uint32_t minBlank = 0, maxBlank = 0;
    uint32_t longestFrame = 0; // rows, as applications are told; 0: readRows + maxBlank
    uint32_t minShutter = 1;
    uint32_t maxShutter = 0;       // 0: the area's height and the blank rows
    bool zeroFollowsFrame = false; // a shutter of 0 rows exposes for as long as the frame takes
    double shutterLostClocks = 0;  // an exposure is that much shorter than its rows
    bool roundsBlank = false;      // to the nearest row, not down
    bool roundsShutter = false;
    uint32_t flashOffsetRows = 0;        // from a trigger to the flash
    bool flashOffsetHasBoardLag = false; // 100 us more on a GigE board, 26 less on others
};

// Frame rate, exposure and flash times of such a sensor. A class tells its timing and writes two registers.
class RowTimedSensor : public ClassicSensor
{
public:
    using ClassicSensor::ClassicSensor;

    int GetFrameRate(const Now& now, double* fps) override;
    int SetFrameRate(double fps, const Now& now, double* reached) override;
    int GetFrameRateRange(double* minimum, double* maximum, double* increment, const Now& now) override;
    int GetExposure(const Now& now, double* ms) override;
    // 0: the longest, or as long as the frame whatever its rate becomes.
    int SetExposure(double ms, const Now& now, double* reached) override;
    int GetExposureRangeForTiming(double* minimum, double* maximum, double* increment,
                                  const Now& now) override;
    int GetFlashOffset(uint32_t* offset, const Now& now) override;
    int GetGlobalFlash(uint32_t* delay, uint32_t* duration, const Now& now) override;

protected:
    virtual RowTiming Timing(const Rect& area) const = 0;
    virtual int WriteBlankRows(uint32_t rows) = 0;
    virtual int WriteShutterRows(uint32_t rows) = 0;

    // By the setting "TimingLevel", of which 1 and 2 leave the board more time between images.
    uint32_t ByTimingLevel(uint32_t relaxed, uint32_t usual) const;
    double FrameUs(const Now& now); // the link hears of a new one only afterwards
    uint32_t ExposedRows(const RowTiming& timing, const Rect& area) const; // as they are now

    uint32_t m_blankRows = 0, m_shutterRows = 0; // as last written with success

private:
    uint32_t LongestShutter(const RowTiming& timing, const Rect& area) const;
};
