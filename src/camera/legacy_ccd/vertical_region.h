// A run of lines of a frame that are all clocked alike.
#pragma once

#include <algorithm>

namespace legacy_ccd {

inline constexpr int kLongestLine = 4094; // pixel clocks
inline constexpr int kMostLines = 4095;   // of a frame

struct VerticalRegion
{
    int lineLength = 0;
    int transferClocks = 1; // that moving one row takes
    int lines = 0;
    int step = 1;  // how often its transfer pattern is repeated
    int count = 0; // its lines as the chip counts them, from one change position to the next

    int Clocks() const { return lines * lineLength; }
    int CountedClocks() const { return count * lineLength; }

    void SetLineTiming(int length, int transfer)
    {
        lineLength = std::clamp(length, 1, kLongestLine);
        transferClocks = transfer;
    }

    // A line for so many rows each.
    void SetRepeated(int rows, int rowsPerLine, int moreLines)
    {
        lines = rows / rowsPerLine + moreLines;
        step = rowsPerLine;
    }

    // As many lines as it takes to sweep the rows out, from this position in the first.
    void SetCeil(int position, int rows, int leastLines, int factor)
    {
        const int clocks = (rows * factor + 1) * transferClocks + position + 1;
        lines = std::max(clocks / (lineLength * factor) + (clocks % lineLength != 0), leastLines);
        step = rows;
    }
};

}
