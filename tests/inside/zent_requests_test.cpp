// Device features that a camera of the Zent SDK answers from its own: the colour matrix, and what it can.
#include "tests/api/zent_fixture.h"
#include "virtual_device/device.h"
#include "virtual_device/device_requests.h"

namespace {

using namespace virtual_device::zent;

// A record behind its header: group, identifier, size.
template <class Record>
std::span<uint8_t> BytesOf(Record& words)
{
    // The size covers the whole array, header included, whatever size the header itself gives.
    return {reinterpret_cast<uint8_t*>(words.data()), sizeof words};
}

struct ZentRequest : OpenZentCamera
{
    // The camera must already be open, as the pointer is used without a check.
    Device& Camera() const { return *FindOpenDevice(2001); }
};

TEST_F(ZentRequest, TheCameraTakesAColorMatrix)
{
    // The 40 bytes behind the header are a switch and nine gains, row by row. Gains are signed
    // 12-bit numbers in steps of 1/256: 0x100 is 1.0 and 0xF80 is -128 / 256 = -0.5. 0x7FF would
    // be almost 8 and is cut to 4.0. Of 0xFFFFF180 the low 12 bits count: 0x180 / 256 = 1.5.
    std::array<uint32_t, 13> order{8, 0x10, 40, 1, 0x100, 0xF80, 0x7FF, 0, 0xFFFFF180};
    ASSERT_EQ(SetDeviceFeature(Camera(), BytesOf(order)), kStatusSuccess);
    const auto gain = [&](const std::string& name) {
        return zent->Float("ColorCorrectionMatrixValue", "Custom0/" + name);
    };
    EXPECT_EQ(gain("Gain00"), 1.0);
    EXPECT_EQ(gain("Gain01"), -0.5);
    EXPECT_EQ(gain("Gain02"), 4.0) << "the most that the camera takes";
    EXPECT_EQ(gain("Gain11"), 1.5) << "of 12 bits";
    EXPECT_EQ(zent->Text("ColorCorrectionMode"), "Auto");

    // Another matrix is selected while the custom one is read. The answer must still hold the
    // custom gains, and the selection must be back afterwards.
    zent->Set("ColorCorrectionMatrix", "HQ");
    // An answer has no switch: 36 bytes are the nine gains, so Gain11 stands in word 3 + 4 = 7.
    std::array<uint32_t, 12> answer{8, 0, 36};
    ASSERT_EQ(GetDeviceFeature(Camera(), BytesOf(answer)), kStatusSuccess);
    EXPECT_EQ(answer[3], 0x100u);
    EXPECT_EQ(answer[4], 0xF80u);
    EXPECT_EQ(answer[7], 0x180u);
    EXPECT_EQ(zent->Text("ColorCorrectionMatrix"), "HQ");

    order[1] = order[3] = 0;
    ASSERT_EQ(SetDeviceFeature(Camera(), BytesOf(order)), kStatusSuccess);
    EXPECT_EQ(zent->Text("ColorCorrectionMode"), "Off");
    EXPECT_EQ(SetDeviceFeature(Camera(), BytesOf(answer)), kStatusIoError) << "not that size";
}

TEST_F(ZentRequest, AMatrixThatFailsIsNoSuccess)
{
    zent->Set("ColorCorrectionMatrix", "HQ");
    std::array<uint32_t, 12> answer{8, 0, 36};
    // Fails while the gains are being read, when the selection may already have been moved. It has
    // to be restored on this path as well.
    sdk.Fail("FloatNode_GetValue");
    EXPECT_EQ(GetDeviceFeature(Camera(), BytesOf(answer)), kStatusInvalidParameter);
    EXPECT_EQ(zent->Text("ColorCorrectionMatrix"), "HQ") << "images have its colours";

    std::array<uint32_t, 13> order{8, 0x10, 40, 1, 0x100};
    zent->SetAccess("ColorCorrectionMatrixValue", zent_sim::Access::ReadOnly);
    EXPECT_EQ(SetDeviceFeature(Camera(), BytesOf(order)), kStatusInvalidParameter);
}

TEST_F(ZentRequest, TheCameraTellsWhatItCan)
{
    // The sevens show that the answer overwrites all its words, including those that come out as
    // 0.
    std::array<uint32_t, 6> answer{0, 0, 12, 7, 7, 7};
    ASSERT_EQ(GetDeviceFeature(Camera(), BytesOf(answer)), kStatusSuccess);
    EXPECT_EQ(answer, (std::array<uint32_t, 6>{0, 1, 0, 0x403A, 0, 0}));
    zent->Remove("TriggerDivider");
    zent->Remove("BinningVertical");
    ASSERT_EQ(GetDeviceFeature(Camera(), BytesOf(answer)), kStatusSuccess);
    // 0x403A without 0x4020: the two removed features take one bit each with them, and the other
    // bits stay.
    EXPECT_EQ(answer[3], 0x1Au);

    // The words that are not named become 0, so the earlier answer does not linger.
    answer = {0x100};
    EXPECT_EQ(GetDeviceFeature(Camera(), BytesOf(answer)), kStatusNotSupported);
    EXPECT_EQ(GetBoardInfo(Camera()).triggerInputs, 3);
    // What the board reports follows the entries that the camera offers at the time of the call.
    zent->SetEntries("TriggerActivation", {"RisingEdge"});
    EXPECT_EQ(GetBoardInfo(Camera()).triggerInputs, 2);
}

}
