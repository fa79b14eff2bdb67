#include "renderer/converters.h"

#include <algorithm>
#include <array>
#include <cmath>

namespace renderer {
namespace {

// Shares of each term in the three fields a, b and c of the word, from the highest one. Fields count from 0
// to 1.
constexpr double kShares[9][3] = {
    {1.51014266, -0.517593027, -0.0735555761},   // a
    {-0.368585842, 2.09799705, -0.71713808},     // b
    {-0.141556824, -0.580404064, 1.79069368},    // c
    {0.0964674811, 0.0700785276, -0.0444888691}, // a a
    {-0.530841149, 0.324283774, -0.511547132},   // b b
    {-0.440591525, -0.154432398, 0.323982209},   // c c
    {0.311489601, -0.371807159, 0.788365087},    // a b
    {-0.205414054, 0.683294341, 0.0184536459},   // a c
    {0.782114937, -0.554445751, -0.517591326},   // b c
};

uint32_t Field(int field, float a, float b, float c)
{
    auto share = [&](int term) { return float(kShares[term][field] / (term < 3 ? 1 : 1023)); };
    const float sum = share(2) * c + share(1) * b + share(0) * a + share(3) * a * a + share(4) * b * b +
                      share(5) * c * c + share(6) * a * b + share(7) * a * c + share(8) * b * c;
    return uint32_t(std::clamp(std::nearbyint(sum), 0.0f, 1023.0f));
}

}

void CorrectBySecondOrder(const ConversionRequest& request, double gamma)
{
    std::array<uint32_t, 1024> tone;
    for (int i = 0; i < 1024; ++i)
        tone[i] = uint32_t(std::pow(i / 1023.0, 1 / gamma) * 1023);

#pragma omp parallel for schedule(runtime) if (request.useOpenMp)
    for (int y = 0; y < request.height(); ++y) {
        auto* line = reinterpret_cast<uint32_t*>(request.target.address + size_t(y) * request.target.pitch);
        for (int x = 0; x < request.width(); ++x) {
            const float a(line[x] >> 20 & 1023), b(line[x] >> 10 & 1023), c(line[x] & 1023);
            line[x] = tone[Field(0, a, b, c)] << 20 | tone[Field(1, a, b, c)] << 10 | tone[Field(2, a, b, c)];
        }
    }
}

}
