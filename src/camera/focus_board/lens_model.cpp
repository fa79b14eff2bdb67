/*
 * Works out, for each type of lens, where it is sent first and how long it stays there before its
 * target follows. FindLensModel picks a constant model, whose function then plans each movement.
 */
#include "camera/focus_board/lens_model.h"

#include <algorithm>
#include <cmath>

namespace focus {
namespace {

// Measured on lenses with a range of 45.3 dioptres; T is the temperature.
uint32_t HoldAfterOverdrive(const LensRange& range, double distance, double T)
{
    constexpr uint32_t brief = 15, insteadOfBrief = 25, forNothing = 100;
    const double dioptres = std::abs(distance) * (45.3 / (range.maximum - range.minimum)) * 0.85;
    const double ms =
        std::floor(dioptres * (0.0384 * T - 0.00096 * T * T - 1.84) + 0.0235 * T * T - 1.13 * T + 45.0);
    // Over a span of 1000 at 40 degrees, a distance of 100 gives 30 ms; 400 gives 9, so 25 is
    // used; 600 comes out negative, so 100 is used. The negated test also catches NaN, which
    // distance 0 over a span of 0 gives.
    if (!(ms > 0))
        return forNothing;
    return ms > brief ? static_cast<uint32_t>(std::min(ms, 1000.0)) : insteadOfBrief;
}

Drive Overdrive(Action action, const LensRange& range, uint32_t current, uint32_t target, double T)
{
    constexpr double smallStep = 16;
    constexpr uint32_t watching = 5;
    const double distance = double(target) - double(current);
    // At 40 degrees the factor is 1.318, so on the way from 100 to 200 the lens is first sent to
    // 231.
    const double value = std::floor(current + (2.01 - 0.0173 * T) * distance);
    const auto reachable =
        static_cast<uint32_t>(std::clamp(value, double(range.minimum), double(range.maximum)));
    if (action == Action::Continuous && std::abs(distance) > smallStep)
        return {reachable, watching};
    return {reachable, HoldAfterOverdrive(range, distance, T)};
}

template <uint32_t holdMs>
Drive Direct(Action, const LensRange&, uint32_t, uint32_t target, double)
{
    return {target, holdMs};
}

constexpr Lens_model kOverdriven{Overdrive, {0, 40, 0}};
constexpr Lens_model kSlow{Direct<0>, {0, 130, 70}};
constexpr Lens_model kFast{Direct<25>, {0, 40, 10}};

}

const Lens_model* FindLensModel(uint8_t lensType)
{
    constexpr uint8_t notTold = 255;
    switch (lensType) {
    case 0:
    case 1:
    case notTold:
        return &kOverdriven;
    case 2:
        return &kSlow;
    case 3:
        return &kFast;
    default:
        return nullptr;
    }
}

}
