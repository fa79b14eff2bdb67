// A liquid lens on a board of its own, beside any sensor of a camera with that capability.
#include "drivers/sim/chip.h"

#include <algorithm>

namespace sim {
namespace {

constexpr uint32_t kLens = Camera::OwnDevices + 0x10; // behind those of sensors; register 0 has the focus
constexpr uint32_t kLeast = 100, kMost = 1123, kStep = 1;

class FocusBoard : public Component
{
public:
    using Component::Component;

    void PowerUp() override { MoveTo((kLeast + kMost) / 2); }

    bool Feature(FeatureHeader& header, Buffer parameters, bool write) override
    {
        constexpr uint32_t setFocus = 1;
        if (header.group != capability::LiquidLens)
            return false;
        if (write && Load<uint32_t>(parameters, 0) == setFocus)
            MoveTo(std::clamp(Load<uint32_t>(parameters, 4), kLeast, kMost));
        if (!write) {
            const uint32_t status[]{kLeast, kMost, kStep, Get(kLens, 0)};
            Store(parameters, 0, status);
        }
        return true;
    }

private:
    void MoveTo(uint32_t focus)
    {
        Set(kLens, 0, focus);
        lens.position = double(focus - kLeast) / (kMost - kLeast);
    }
};

const AddOn addOn(capability::LiquidLens, Make<FocusBoard, Component>);

}
}
