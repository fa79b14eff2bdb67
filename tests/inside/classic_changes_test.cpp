// Changes of a classic sensor that fail half way: sensor, board and answers have to agree afterwards.
#include "tests/inside/simulated_camera.h"

namespace {

using Reduce = int32_t (*)(uint32_t camera, int32_t mode);

struct ClassicChanges : SimulatedCameraTest, testing::WithParamInterface<uint16_t>
{
    // The part of the sensor that the camera says it shows.
    void ExpectImageAsTold()
    {
        const auto factor = [this](int32_t question) {
            return std::max({vy_SetBinning(handle, question), vy_SetSubSampling(handle, question), 1});
        };
        const int x = factor(VY_GET_BINNING_X), y = factor(VY_GET_BINNING_Y);
        const VY_RECT area = Area();
        EXPECT_TRUE(ShowsTiles(Take(sim::Tiles), {.left = area.x * x,
                                                  .top = area.y * y,
                                                  .factorX = double(x),
                                                  .factorY = double(y),
                                                  .tolerance = 7}));
    }

    void ExpectToAgree(const std::function<int32_t()>& change, const std::function<int32_t()>& back)
    {
        ForEachFailingRequest(change, [&](int32_t) {
            ExpectImageAsTold();
            EXPECT_EQ(back(), 0);
            ExpectImageAsTold();
        });
    }
};

TEST_P(ClassicChanges, AreaIsTheOneThatIsTold)
{
    ASSERT_NO_FATAL_FAILURE(OpenSensor({.sensorId = GetParam()}));
    const VY_RECT area = UseSmallArea(), other{area.x + 64, area.y + 32, area.width, area.height - 8};
    ExpectToAgree([&] { return Tell(vy_AOI, VY_AOI_SET, other); },
                  [&] { return Tell(vy_AOI, VY_AOI_SET, area); });
}

TEST_P(ClassicChanges, FactorIsTheOneThatIsTold)
{
    ASSERT_NO_FATAL_FAILURE(OpenSensor({.sensorId = GetParam()}));
    for (const Reduce reduce : {vy_SetBinning, vy_SetSubSampling}) {
        constexpr int32_t kHalves = VY_BINNING_X2 | VY_BINNING_Y2, kMixed = VY_BINNING_X4 | VY_BINNING_Y2;
        const int32_t caps = reduce(handle, VY_GET_BINNING_CAPS);
        if (caps == 0)
            continue;
        const int32_t mode = (caps & kMixed) == kMixed ? kMixed : kHalves;
        SCOPED_TRACE(reduce == vy_SetBinning ? "binning" : "subsampling");
        ASSERT_EQ(Tell(vy_AOI, VY_AOI_SET, VY_RECT{128, 64, 256, 128}), 0);
        ExpectToAgree([&] { return reduce(handle, mode); }, [&] { return reduce(handle, VY_BINNING_OFF); });
    }
}

// One of each class.
INSTANTIATE_TEST_SUITE_P(, ClassicChanges, testing::Values(16, 48, 9, 7, 1, 3));

}
