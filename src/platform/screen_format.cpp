#include "platform/screen_format.h"

#include <bit>
#include <cstring>

namespace platform {
namespace {

constexpr uint32_t kRed = 0xFF0000, kGreen = 0xFF00, kBlue = 0xFF;

// Moves a channel from one mask to another. Its bits are repeated downwards, so that white stays white.
class Channel
{
public:
    Channel(uint32_t from, uint32_t to)
        : m_from(from),
          m_to(to),
          m_up(std::countl_zero(from | 1)), // a mask may be empty
          m_down(std::countl_zero(to | 1)),
          m_width(std::popcount(from))
    {
    }

    uint32_t operator()(uint32_t pixel) const
    {
        const uint32_t topmost = (pixel & m_from) << m_up;
        return (topmost | topmost >> m_width) >> m_down & m_to;
    }

private:
    uint32_t m_from, m_to;
    int m_up, m_down, m_width;
};

bool IsLikeOurs(const ScreenFormat& format)
{
    return format.bitsPerPixel == 32 && format.red == kRed && format.green == kGreen && format.blue == kBlue;
}

}

size_t ScreenFormat::Pitch(uint32_t width) const
{
    return (size_t{width} * bitsPerPixel + linePadding - 1) / linePadding * linePadding / 8;
}

uint32_t ScreenFormat::KeptBits() const
{
    const auto kept = [](uint32_t screen, uint32_t ours) { return ours & ~(ours >> std::popcount(screen)); };
    return kept(red, kRed) | kept(green, kGreen) | kept(blue, kBlue);
}

void ScreenFormat::PackLine(const uint32_t* from, size_t width, uint8_t* to) const
{
    const uint32_t opaque = ~(red | green | blue); // some windows have an alpha channel
    if (IsLikeOurs(*this)) {
        auto* words = reinterpret_cast<uint32_t*>(to);
#pragma omp simd
        for (size_t x = 0; x < width; ++x)
            words[x] = from[x] | opaque;
        return;
    }
    const Channel r(kRed, red), g(kGreen, green), b(kBlue, blue);
    const size_t bytes = bitsPerPixel / 8;
    for (size_t x = 0; x < width; ++x) {
        const uint32_t word = r(from[x]) | g(from[x]) | b(from[x]) | opaque;
        std::memcpy(to + x * bytes, &word, bytes);
    }
}

void ScreenFormat::UnpackLine(const uint8_t* from, size_t width, uint32_t* to) const
{
    if (IsLikeOurs(*this)) {
        const auto* words = reinterpret_cast<const uint32_t*>(from);
#pragma omp simd
        for (size_t x = 0; x < width; ++x)
            to[x] = words[x] & (kRed | kGreen | kBlue);
        return;
    }
    const Channel r(red, kRed), g(green, kGreen), b(blue, kBlue);
    const size_t bytes = bitsPerPixel / 8;
    for (size_t x = 0; x < width; ++x) {
        uint32_t word = 0;
        std::memcpy(&word, from + x * bytes, bytes);
        to[x] = r(word) | g(word) | b(word);
    }
}

}
