// What the link to the driver makes of settings before it sends them.
#include "tests/inside/board_of.h"
#include "tests/inside/capture_fixture.h"

#include "base/errors.h"

namespace {

// Opens the device for each test and reads back from the camera's requests what a setting became
// on its way.
class CaptureSettings : public CaptureTest
{
protected:
    void SetUp() override
    {
        Open();
        Link().SetSensorId(7); // one whose time-outs have no rule of their own
    }

    CDrvQueueMgr& Link() { return device->link; }

    // The last request with this code.
    template <class Record>
    Record Sent(uint32_t code)
    {
        // Stays all zeros if no such request was sent, so an expected 0 alone does not prove
        // sending. Requests shorter than the record are passed over, and of longer ones only the
        // beginning is copied.
        Record record{};
        for (const sim::Request& request : camera.Requests()) {
            if (request.code == code && request.bytes.size() >= sizeof record)
                std::memcpy(&record, request.bytes.data(), sizeof record);
        }
        return record;
    }

    uint32_t TimeoutSent() { return Sent<CaptureTimingRecord>(request::CaptureTiming).timeoutA; }
};

TEST_F(CaptureSettings, TimeoutsFollowTheSlowestOfFrameAndExposure)
{
    const auto timeouts = Link().GetTimeoutControl();
    EXPECT_EQ(Link().UpdateCaptureTimeout(0), 0);
    EXPECT_EQ(TimeoutSent(), 40u) << "the shortest";
    // Ten frames a second make 100 ms each, and three of them give the 300 ms below.
    timeouts->SetExposureAndFrameRate(10, 10); // a frame of 100 ms, and two more
    EXPECT_EQ(Link().UpdateCaptureTimeout(0), 0);
    EXPECT_EQ(TimeoutSent(), 300u);
    // The exposure now outweighs the frame time. The same exposure with no frame rate set gives
    // 1100 in the next test.
    timeouts->SetExposure(1000);
    EXPECT_EQ(Link().UpdateCaptureTimeout(0), 0);
    EXPECT_EQ(TimeoutSent(), 1300u);

    // From outside: as long as the driver says, or the application.
    EXPECT_EQ(Link().ApplyTriggerMode(0x10B, true), 0);
    EXPECT_EQ(Link().UpdateCaptureTimeout(0), 0);
    EXPECT_EQ(TimeoutSent(), 10000u);
    // Sends the new time-out by itself, without UpdateCaptureTimeout, and the lower limit of 40 ms
    // holds for the application's value too.
    EXPECT_EQ(Link().SetUserTimeout(10), 0);
    EXPECT_EQ(TimeoutSent(), 40u);
}

TEST_F(CaptureSettings, ShorterTimeoutsWaitForTheImagesOnTheirWay)
{
    // Keeps real images away, so that only the OnFrame call below can release the shorter
    // time-out.
    camera.Silent(true);
    const auto timeouts = Link().GetTimeoutControl();
    uint32_t sequence;
    ASSERT_EQ(Link().StartCapture(&sequence, 0), 0);
    timeouts->SetExposure(1000);
    EXPECT_EQ(Link().UpdateCaptureTimeout(0), 0);
    EXPECT_EQ(TimeoutSent(), 1100u) << "longer ones hold at once";
    // The exposure of 100 ms asks for 110, a tenth more, but 1100 stays in force until a frame is
    // reported. OnFrame then sends the new value itself.
    timeouts->SetExposure(100);
    EXPECT_EQ(Link().UpdateCaptureTimeout(0), 0);
    EXPECT_EQ(TimeoutSent(), 1100u);
    timeouts->OnFrame(false);
    EXPECT_EQ(TimeoutSent(), 110u);
}

TEST_F(CaptureSettings, TriggerCountsAndDebounceHaveLimits)
{
    EXPECT_EQ(Guarded([&] { Check(Link().SetImagesPerTrigger(0)); }), kInvalidParameter);
    EXPECT_EQ(Guarded([&] { Check(Link().SetImagesPerTrigger(1024)); }), kInvalidParameter);
    EXPECT_EQ(Link().ApplyTriggerMode(0x109, true), 0);
    // Starts at 7 so that the 0 below shows that the call wrote it.
    uint32_t count = 7;
    EXPECT_EQ(Link().GetImagesPerTrigger(&count), 0);
    EXPECT_EQ(count, 0u) << "in this mode the application decides";
    // The same 0 that was refused above is accepted in mode 0x109.
    EXPECT_EQ(Guarded([&] { Check(Link().SetImagesPerTrigger(0)); }), 0);

    // The delay is scaled by board type: 62 for each unit on 0x80 and 20 on 0x60. The limit is
    // 16000 * 20 = 320000, so 16001 still sends 320000 but returns 32.
    struct
    {
        uint8_t boardType;
        uint32_t delay;
        int32_t code;
        uint32_t raw;
    } const cases[]{{0x80, 1, 0, 62}, {0x60, 1, 0, 20}, {0x60, 16000, 0, 320000}, {0x60, 16001, 32, 320000}};
    for (const auto& [boardType, delay, code, raw] : cases) {
        Link().SetBoardType(boardType);
        uint32_t value = delay, sent = 0;
        EXPECT_EQ(Link().TriggerDebounce(1, &value, sizeof value), code) << delay;
        const auto message = Sent<CameraMessageRequest>(request::SendMessage).message;
        // The value begins at byte 5 of the message, which is not aligned for 32 bits, so it is
        // copied.
        std::memcpy(&sent, message.data + 5, sizeof sent);
        EXPECT_EQ(sent, raw) << delay;
    }
}

TEST_F(CaptureSettings, TransferParametersAreSentWhenTheyChange)
{
    // Starts at 7 to show that command 0 writes its answer here. Command 1000 takes its input from
    // the same variable.
    uint32_t value = 7;
    EXPECT_EQ(Link().Transfer(0, &value, sizeof value), 0);
    EXPECT_EQ(value, 0u) << "a USB board has none";
    EXPECT_EQ(Link().Transfer(1000, &value, sizeof value), kNotSupported);

    Link().SetBoardType(0x80);
    EXPECT_EQ(Link().Transfer(0, &value, sizeof value), kFailure) << "not started";
    // A board of this type keeps transfer parameters only once the transfer is started; before
    // that, even reading them fails.
    EXPECT_EQ(Link().StartTransfer(false), 0u);
    const size_t before = CountOf(request::TransferParameters);
    // 0 is what is in force after the start, so setting it succeeds but adds no request. The
    // change to 250 is sent.
    value = 0;
    EXPECT_EQ(Link().Transfer(1000, &value, sizeof value), 0);
    EXPECT_EQ(CountOf(request::TransferParameters), before);
    value = 250;
    EXPECT_EQ(Link().Transfer(1000, &value, sizeof value), 0);
    EXPECT_EQ(Sent<TransferParamRecord>(request::TransferParameters).parameters[0], 250u);
    value = 0xFFFFFFFF;
    EXPECT_EQ(Link().Transfer(1000, &value, sizeof value), kInvalidParameter);
    EXPECT_EQ(Link().Transfer(3000, &value, sizeof value), kInvalidParameter) << "a range needs 20 bytes";
}

TEST_F(CaptureSettings, WordsThatNoFunctionSetsReachTheDriver)
{
    EXPECT_EQ(Link().SetExtraDataWords(3), kNotSupported) << "the camera sends nothing behind its images";
    // Stands for a camera that sends data behind its images. Without this flag extra words are
    // refused, as the line above shows.
    BoardOf(Link()).blockStatus = true;
    EXPECT_EQ(Link().SetExtraDataWords(3), 0);
    EXPECT_EQ(Link().SetCaptureFormat(9), 0);
    uint32_t sequence = 0, word = 0;
    // The configuration goes to the driver with the start, so both words can be checked only after
    // it.
    ASSERT_EQ(Link().StartCapture(&sequence, 1), 0);
    const auto config = Sent<CaptureConfigRecord>(request::CaptureConfiguration);
    EXPECT_EQ(config.extraDataWords, 3u);
    EXPECT_EQ(config.captureFormat, 9u);
    EXPECT_EQ(Link().GetCaptureFormat(&word), 0);
    EXPECT_EQ(word, 9u);

    EXPECT_EQ(Link().SetCapabilities(5), 0);
    const auto sent = Sent<std::array<uint32_t, 6>>(request::SetFeature);
    // The 5 passed to SetCapabilities is expected as the fourth of six words.
    EXPECT_EQ(sent, (std::array<uint32_t, 6>{0, 16, 12, 5, 0xFFFFFFFF, 0}));

    // Mode 0x20B must be reported as a one-shot trigger.
    EXPECT_EQ(Link().ApplyTriggerMode(0x20B, true), 0);
    EXPECT_EQ(Link().IsOneShotTrigger(&word), 0);
    EXPECT_EQ(word, 1u);
}

TEST_F(CaptureSettings, FailuresAreCountedByKind)
{
    CaptureStatusRecord status{};
    // A count of 0 still counts as one failure. With the 5 of the next line the total is 6, and
    // the 9 of code 161 add nothing.
    Link().CountCaptureError(162, 0);
    Link().CountCaptureError(229, 5);
    Link().CountCaptureError(161, 9); // none that is counted
    ASSERT_TRUE(Link().GetCaptureStatus(&status, sizeof status));
    EXPECT_EQ(status.total, 6u);
    EXPECT_EQ(status.counts[162], 1u);
    EXPECT_EQ(status.counts[229], 5u);
    // A buffer even one byte too small for the record is refused.
    EXPECT_FALSE(Link().GetCaptureStatus(&status, sizeof status - 1));
}

}
