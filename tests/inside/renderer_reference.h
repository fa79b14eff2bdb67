// Plain conversion of Bayer images, one pixel at a time: what every kernel is compared with. And memory that
// ends at a page nobody may touch.
#pragma once

#include "renderer/conversion.h"

#include <sys/mman.h>
#include <unistd.h>

#include <algorithm>
#include <cmath>
#include <cstring>
#include <new>

namespace reference {

using renderer::Demosaic;

// An image whose last byte is the last one before an unreadable page.
template <class T>
class GuardedImage
{
public:
    // The size is rounded up to whole pages and one more is added as the guard. The elements are
    // then placed against the guard: with pages of 4096 bytes, three 32-bit words start at byte
    // 4084. The start is therefore aligned for T, but not necessarily for a vector. With a count
    // of 0, begin and end are both the start of the guard page.
    explicit GuardedImage(size_t count, T fill = {})
    {
        const size_t page = size_t(sysconf(_SC_PAGESIZE)),
                     bytes = (count * sizeof(T) + page - 1) / page * page;
        m_mapped = bytes + page;
        m_memory = mmap(nullptr, m_mapped, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
        if (m_memory == MAP_FAILED || mprotect(static_cast<char*>(m_memory) + bytes, page, PROT_NONE) != 0)
            throw std::bad_alloc();
        m_end = reinterpret_cast<T*>(static_cast<char*>(m_memory) + bytes);
        m_begin = m_end - count;
        std::fill(m_begin, m_end, fill);
    }
    ~GuardedImage() { munmap(m_memory, m_mapped); }
    // Two copies would unmap the same memory. Declaring this also leaves the class without a move
    // constructor.
    GuardedImage(const GuardedImage&) = delete;

    // The elements stay writable through a const image, so tests can declare their images const
    // and still fill them.
    T* begin() const { return m_begin; }
    T* end() const { return m_end; }
    T& operator[](size_t i) const { return m_begin[i]; }
    uint8_t* bytes() const { return reinterpret_cast<uint8_t*>(m_begin); }

private:
    void* m_memory;
    size_t m_mapped;
    T *m_begin, *m_end;
};

struct Rgb
{
    int red, green, blue;
};

// Red is at even lines and columns, blue at odd ones. Lines outside the image repeat with the same colours.
template <class Sample>
struct Mosaic
{
    const Sample* samples;
    int width, height, highest;
    bool limited = true;   // to the range of the samples
    bool mirrored = false; // the bilinear interpolation's missing columns

    int Limit(int value) const { return limited ? std::clamp(value, 0, highest) : value; }

    int at(int y, int x) const
    {
        y = y < 0 ? y + 2 : y >= height ? y - 2 : y;
        return samples[y * width + x];
    }

    Rgb Color(Demosaic demosaic, int y, int x) const
    {
        switch (demosaic) {
        case Demosaic::Gradient:
            return GradientAt(y, x);
        case Demosaic::QuadCentre:
            return {QuadCentreAt(y, x, 0), GreenOfBlock(y, x), QuadCentreAt(y, x, 1)};
        default:
            return NearestAt(y, x);
        }
    }

    // Each filter has weights that add up to 16, so an even area keeps its value: 100 gives 1600
    // >> 4. Here s takes the column offset first, in contrast to NearestAt, and reflects columns
    // outside the image about x, which keeps their colour.
    Rgb GradientAt(int y, int x) const
    {
        auto s = [&](int dx, int dy) { return at(y + dy, x + dx < 0 || x + dx >= width ? x - dx : x + dx); };
        const int own = s(0, 0), north = s(0, -1), south = s(0, 1), west = s(-1, 0), east = s(1, 0);
        const int north2 = s(0, -2), south2 = s(0, 2), west2 = s(-2, 0), east2 = s(2, 0);
        const int diagonals = s(-1, -1) + s(1, -1) + s(-1, 1) + s(1, 1);
        // Two places near the left edge count southern samples twice instead of the northern ones.
        // This holds for green alone; the other filters below go on using north and north2.
        int greenNorth = north, greenNorth2 = north2;
        if (x == 0 && y % 2 == 0) {
            greenNorth = south;
            greenNorth2 = south2;
        }
        if (x == 1 && y % 2 == 1)
            greenNorth2 = south2;
        const int green = Limit(
            (8 * own + 4 * (greenNorth + south + west + east) - 2 * (greenNorth2 + south2 + west2 + east2)) >>
            4);
        const int cross = Limit((12 * own + 4 * diagonals - 3 * (north2 + south2 + west2 + east2)) >> 4);
        // At a green pixel, one of the other colours lies to its left and right and the other
        // above and below. Even lines hold red, so there ofLine is red and ofColumn is blue; on
        // odd lines they change places.
        const int ofLine = Limit(
            (10 * own + 8 * (west + east) - 2 * diagonals - 2 * (west2 + east2) + north2 + south2) >> 4);
        const int ofColumn = Limit(
            (10 * own + 8 * (north + south) - 2 * diagonals - 2 * (north2 + south2) + west2 + east2) >> 4);
        const int sample = Limit(own);
        if (y % 2 == 0)
            return x % 2 == 0 ? Rgb{sample, green, cross} : Rgb{ofLine, sample, ofColumn};
        return x % 2 == 0 ? Rgb{ofColumn, sample, ofLine} : Rgb{cross, green, sample};
    }

    // Takes the pixel as the upper left of a block of 2 x 2, whose two greens lie on a diagonal,
    // and rounds their mean down: 10 and 13 give 11. The last column has no right neighbour, so
    // the one green of its own column serves alone.
    int GreenOfBlock(int y, int x) const
    {
        const bool isGreen = (x + y) % 2 != 0;
        if (x + 1 >= width)
            return Limit(at(isGreen ? y : y + 1, x));
        return Limit(isGreen ? (at(y, x) + at(y + 1, x + 1)) >> 1 : (at(y, x + 1) + at(y + 1, x)) >> 1);
    }

    // Interpolates at the centre of the block that starts at (y, x). Parity 0 selects red and 1
    // selects blue. From x = 5, the centre is 5.5 and the red columns are 6 (near) and 4 (far),
    // weighted 3 to 1; both directions together give 9, 3, 3 and 1 sixteenths.
    int QuadCentreAt(int y, int x, int parity) const
    {
        int nearX = x % 2 == parity ? x : x + 1, nearY = y % 2 == parity ? y : y + 1;
        int farX = nearX == x ? nearX + 2 : nearX - 2, farY = nearY == y ? nearY + 2 : nearY - 2;
        if (nearX >= width)
            nearX = farX;
        // In an image 8 wide, x = 6 wants red from column 8: mirrored reads column 4, otherwise
        // column 6 counts twice. Lines need no such step, since at() brings them back.
        if (farX < 0 || farX >= width)
            farX = mirrored ? 2 * x - farX : nearX;
        return Limit((9 * at(nearY, nearX) + 3 * at(nearY, farX) + 3 * at(farY, nearX) + at(farY, farX)) >>
                     4);
    }

    Rgb NearestAt(int y, int x) const
    {
        auto s = [&](int dy, int dx) { return at(y + dy, x + dx < 0 || x + dx >= width ? x - dx : x + dx); };
        const int sides = (s(0, -1) + s(0, 1)) >> 1, above = (s(-1, 0) + s(1, 0)) >> 1;
        // Green is the mean of the block even where the pixel itself is green, so a green sample
        // does not come through unchanged.
        const int corners = (s(-1, -1) + s(-1, 1) + s(1, -1) + s(1, 1)) >> 2, green = GreenOfBlock(y, x);
        if (y % 2 == 0)
            return x % 2 == 0 ? Rgb{at(y, x), green, corners} : Rgb{sides, green, above};
        return x % 2 == 0 ? Rgb{above, green, sides} : Rgb{corners, green, at(y, x)};
    }
};

// ---- The colour step, as tables and as tone curve and matrix ----

using Tables = renderer::EngineTables;

// Each output colour adds one entry from each of three tables, chosen by red, green and blue. With
// wraps, a sum of 8-bit entries is first cut to 16 bits: 40000 turns into -25536 and ends as 0
// instead of 255.
inline Rgb FromTables(const Tables& tables, int bits, const Rgb& c, bool wraps)
{
    int result[3];
    for (int output = 0; output < 3; ++output) {
        auto sum = [&](const auto& shares, int offset) {
            return shares[3 * output][c.red + offset] + shares[3 * output + 1][c.green + offset] +
                   shares[3 * output + 2][c.blue + offset];
        };
        const int value = bits == 8    ? sum(tables.ccTable8, renderer::kTable8Offset)
                          : bits == 10 ? sum(tables.ccTable10, 0)
                                       : sum(tables.ccTable12, 0);
        result[output] = std::clamp(wraps && bits == 8 ? int16_t(value) : value, 0, (1 << bits) - 1);
    }
    return {result[0], result[1], result[2]};
}

// The colours serve as indices, so they must already be within the range of their depth.
inline Rgb Tone(const Tables& tables, int bits, const Rgb& c)
{
    auto look = [&](const auto& tone) { return Rgb{tone[0][c.red], tone[1][c.green], tone[2][c.blue]}; };
    return bits == 8    ? look(tables.lutGamma8)
           : bits == 10 ? look(tables.lutGamma10)
                        : look(tables.lutGamma12);
}

inline Rgb TimesMatrix(const Tables& tables, int bits, const Rgb& c, int64_t level)
{
    int result[3];
    for (int output = 0; output < 3; ++output) {
        if (bits == 8) {
            const int32_t* m = &tables.ccMatrixInt[3 * output];
            // Each product is rounded by itself before the addition: three products of 100 give 0
            // + 0 + 0, while their sum of 300 would round to 1.
            auto share = [](int value, int factor) { return (value * int16_t(factor) + 128) >> 8; };
            result[output] = int16_t(share(c.red, m[0]) + share(c.green, m[1]) + share(c.blue, m[2]));
        } else {
            const float *m = &tables.ccMatrixFloat[3 * output], red = float(c.red), green = float(c.green),
                        blue = float(c.blue);
            // volatile makes the compiler store each product and sum as a float, so it cannot fuse
            // them on its own. Which product is rounded separately depends on the level: green
            // from AVX-512 on, red from AVX2 on, and all three below that.
            volatile float sum = red * m[0], greenShare = green * m[1], blueShare = blue * m[2];
            if (level >= kAvx512Level)
                sum = std::fma(blue, m[2], std::fma(red, m[0], greenShare));
            else if (level >= kAvx2Level)
                sum = std::fma(blue, m[2], std::fma(green, m[1], sum));
            else {
                sum = sum + greenShare;
                sum = sum + blueShare;
            }
            // Limiting first keeps the conversion to int in range. In the default rounding mode,
            // halves go to the even neighbour, so 2.5 becomes 2.
            result[output] = int(std::nearbyint(std::clamp(float(sum), 0.0f, float((1 << bits) - 1))));
        }
        result[output] = std::clamp(result[output], 0, (1 << bits) - 1);
    }
    return {result[0], result[1], result[2]};
}

}
