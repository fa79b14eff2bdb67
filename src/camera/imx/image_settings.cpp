// Gain, color, black level, trigger and test images.
#include "camera/imx/imx_camera.h"
#include "camera/truncate.h"
#include "platform/system.h"

#include <cmath>

namespace camera::imx {

namespace {

// The sensor keeps its lowest and highest values for itself.
constexpr uint32_t WhiteOf(uint32_t bitMode)
{
    // These are 1022 and 4094, one below the highest value of each depth; the matching black in
    // MakeTestPattern is 1.
    return bitMode == kTenBits ? 0x3FE : 0xFFE;
}

}

double CCameraSonyImx::TenthsOfDecibel(double factor)
{
    // A factor of 1 gives 0 and a factor of 2 about 60. The factor must be above zero.
    return std::log10(factor) * 20 * 10;
}

int CCameraSonyImx::GetDefaultGains(uint32_t* master, uint32_t* red, uint32_t* green, uint32_t* blue)
{
    *master = *green = 0;
    *red = m_color ? m_model.color.red : 0;
    *blue = m_color ? m_model.color.blue : 0;
    return kSuccess;
}

int CCameraSonyImx::GetColorCorrectionMatrix(uint32_t* kind, std::array<ColorCorrectionSet, 3>& sets)
{
    ColorCorrectionSet set{.matrix = m_model.color.matrix};
    uint32_t master = 0;
    GetDefaultGains(&master, &set.red, &set.green, &set.blue);
    // The middle set stays as the caller passed it. A mono camera gets the sets filled too, but
    // its kind is 0.
    sets[0] = sets[2] = set;
    return Give(kind, m_color ? m_model.color.kind : 0);
}

void CCameraSonyImx::DeviceFeatureSourceGain(uint32_t command, const CommandBuffer& buffer)
{
    const SourceGains gains = GetSourceGains();
    switch (command) {
    case VY_DEVICE_FEATURE_SOURCE_GAIN_RANGE:
        return buffer.PutRecord(VY_RANGE{0, gains.highest, 1});
    case VY_DEVICE_FEATURE_SOURCE_GAIN_DEFAULT:
        return buffer.Put(gains.standard);
    case VY_DEVICE_FEATURE_GET_SOURCE_GAIN:
        // Adding 0.5 rounds to the nearest setting, as 1.24 - 1 may come out slightly below 0.24
        // and would otherwise be told as 23.
        return buffer.Put(ToU32((m_set.sourceGain - 1) * 100 + 0.5));
    case VY_DEVICE_FEATURE_SET_SOURCE_GAIN:
        // The range is checked before the factor is stored. A setting of 36 then becomes 1.36 plus
        // the margin, and the update works out both sensor gains again.
        CheckRange(buffer.In(), 0, gains.highest, 1);
        m_set.sourceGain = buffer.In() / 100.0 + 1 + gains.margin;
        return RunUpdateList(Change::GainScale);
    }
}

int CCameraSonyImx::SetGainBoost(uint32_t on)
{
    return Apply([&] {
        CheckRange(on, 0, 1, 1);
        // Setting the same state again sends nothing.
        if (m_set.gainBoost == (on == 1))
            return;
        m_set.gainBoost = on == 1;
        RunUpdateList(Change::GainScale);
    });
}

int CCameraSonyImx::GetBlackLevelMode(uint32_t* automatic, uint32_t* offset)
{
    *automatic = 0;
    return Give(offset, m_wiring.defaultBlackLevel);
}

int CCameraSonyImx::SetBlackLevel(uint32_t, uint32_t offset, uint32_t)
{
    return Apply([&] {
        m_set.blackLevel = offset;
        // The register value has to be worked out first, because the update for Change::BlackLevel
        // merely sends what is pending.
        UpdateBlackLevel();
        RunUpdateList(Change::BlackLevel);
    });
}

void CCameraSonyImx::SetBlackLevelRegister(uint32_t offset)
{
    // The scale depends on the bit depth, so a change of depth has to run this again. An offset of
    // 128 out of 255 becomes 64 with ten bits and 257 otherwise; 255 gives the highest value
    // itself.
    const uint32_t highest = m_debug & Debug::FullBlackLevel ? 0xFFF
                             : m_set.bitMode == kTenBits     ? 0x7F
                                                             : 0x1FF;
    m_pending.blackLevel = ToU32(highest * offset / 255.0 + 0.5);
}

int CCameraSonyImx::SetTriggerMode(uint32_t triggered)
{
    return Apply([&] { SetTriggerFlag(triggered == 1); });
}

void CCameraSonyImx::SetTriggerFlag(bool on)
{
    // Line scan has a say in whether the sensor is triggered, so the comparison below uses its
    // answer and not the caller's wish.
    on = m_set.merge.IsTriggered(on);
    if (on != m_set.triggered)
        return WhileInStandby([&] {
            // This updates m_set.triggered, which the timing reads, so it has to come before the
            // update.
            SetTriggerModeRegister(on);
            RunUpdateList(Change::TriggerMode);
        });

    // The mode stays the same here, so no standby is needed. If there is no trigger, or asking for
    // it fails, images stays 0 and the frame length isn't forced out again.
    uint32_t hasTrigger = 0, images = 0;
    if (m_link.HasTrigger(&hasTrigger) == kSuccess && hasTrigger)
        Check(m_link.GetImagesPerTrigger(&images));
    if (images > 1)
        m_written.frameLines = 0; // so that they are sent again
    FlushShadowRegisters();
}

bool CCameraSonyImx::IsTriggeredByInput() const
{
    // The flag is taken off first; otherwise a software trigger that carries it would count as an
    // input.
    const uint32_t trigger = m_device.host.ExternalTrigger() & ~VY_TRIGGER_ALLOW_LIVE;
    return m_set.triggered && trigger != VY_TRIGGER_SOFTWARE;
}

// The sensor needs 20 lines to follow.
void CCameraSonyImx::AwaitTriggerSwitch() const
{
    // At 10 microseconds a line the wait is below a millisecond and is skipped. At 60 it is 1.2,
    // which makes a sleep of 11 ms.
    if (const uint32_t ms = ToU32(20 * GetLineTimeUs() / 1000); ms != 0)
        platform::SleepMs(ms + 10);
}

int CCameraSonyImx::GetSupportedTestImages(uint32_t* images)
{
    return Give(images, TestImage::White | TestImage::Black | TestImage::Wedge | TestImage::ColorBars |
                            TestImage::Grey | TestImage::GreyPair | TestImage::Row | TestImage::Column |
                            TestImage::GreyPattern);
}

int CCameraSonyImx::GetTestImageValueRange(uint32_t image, uint32_t* minimum, uint32_t* maximum)
{
    const uint32_t brightest = m_set.bitMode == kTenBits ? 0x3FF : 0xFFF;
    *minimum = *maximum = 0;
    switch (image) {
    case TestImage::ColorBars:
        return Give(maximum, 1);
    case TestImage::Grey:
        return Give(maximum, brightest);
    case TestImage::GreyPair:
    case TestImage::GreyPattern:
        // Half the range is enough, because MakeTestPattern derives the second value as the
        // counterpart of the first.
        return Give(maximum, brightest / 2);
    case TestImage::Row:
        return Give(maximum, m_set.aoi.height - 1);
    case TestImage::Column:
        return Give(maximum, m_set.aoi.width - 1);
    default:
        // The maximum stays 0, so SetTestImage accepts no value but 0 for the remaining images.
        return kSuccess;
    }
}

int CCameraSonyImx::SetTestImage(uint32_t image, uint32_t value)
{
    return Apply([&] {
        uint32_t minimum = 0;
        uint32_t maximum = 0;
        Check(GetTestImageValueRange(image, &minimum, &maximum));
        CheckRange(value, minimum, maximum, 1);
        // An unknown image throws here, before the sensor goes into standby or a setting changes.
        const TestPattern pattern = MakeTestPattern(image, value);
        WhileInStandby([&] {
            ShowTestPattern(pattern);
            RunUpdateList(Change::TestImage);
            m_set.testImage = image;
        });
    });
}

CCameraSonyImx::TestPattern CCameraSonyImx::MakeTestPattern(uint32_t image, uint32_t value) const
{
    const uint32_t white = WhiteOf(m_set.bitMode);
    // Squeezes the full range into the values that the sensor leaves free. With ten bits 0 becomes
    // 1, 512 stays 512 and 1023 becomes 1022.
    const uint32_t grey = ToU32(value / (white + 2.0) * white + 1.5);
    constexpr uint32_t kRowsBeforeImage = 10;
    switch (image) {
    case TestImage::Off:
        return {.on = false};
    case TestImage::White:
        return {.pattern = Pattern::TwoValues, .value1 = white, .value2 = white};
    case TestImage::Black:
        return {.pattern = Pattern::TwoValues, .value1 = 1, .value2 = 1};
    case TestImage::Wedge:
        return {.pattern = Pattern::Wedge};
    case TestImage::ColorBars:
        return {.pattern = value == 0 ? Pattern::Bars1 : Pattern::Bars2};
    case TestImage::Grey:
        return {.pattern = Pattern::TwoValues, .value1 = grey, .value2 = grey};
    case TestImage::GreyPair:
        // The two values add up to white + 1: with ten bits, grey 1 is paired with 1022.
        return {.pattern = Pattern::TwoValues, .value1 = grey, .value2 = white - grey + 1};
    case TestImage::GreyPattern:
        return {.pattern = Pattern::Sequence, .value1 = grey, .value2 = white - grey + 1};
    case TestImage::Row:
        return {.pattern = Pattern::Row,
                .value1 = white,
                .value2 = 1,
                .row = m_wiring.offsetY + kRowsBeforeImage + value};
    // The column is counted from the left edge of the image, so the columns cut off before it are
    // added.
    case TestImage::Column:
        return {.pattern = Pattern::Column, .value1 = white, .value2 = 1, .column = m_wiring.offsetX + value};
    default:
        throw VYIErrorException(kInvalidParameter);
    }
}

void CCameraSonyImx::ShowTestPattern(const TestPattern& pattern)
{
    SetSensorTestPattern(pattern);
    m_set.testPattern = pattern;
    // The values are tied to a bit depth; UpdateTestPattern compares this copy to see whether they
    // must be converted.
    m_set.testPattern.bitMode = m_set.bitMode;
}

// With another bit depth the image stays as bright as it was.
void CCameraSonyImx::UpdateTestPattern()
{
    TestPattern pattern = m_set.testPattern;
    const bool grey = m_set.testImage & (TestImage::Grey | TestImage::GreyPair | TestImage::GreyPattern);
    if (pattern.bitMode != m_set.bitMode)
        for (uint32_t* value : {&pattern.value1, &pattern.value2}) {
            // Greys are scaled by 4: 1022 becomes 4090, and shifting that back gives 1022 again.
            // In the other images only white is exchanged, 1022 for 4094, while black stays 1.
            if (grey)
                *value = m_set.bitMode == kTenBits ? *value >> 2 : *value * 4 + (*value & 3);
            else if (*value == WhiteOf(pattern.bitMode))
                *value = WhiteOf(m_set.bitMode);
        }
    // The pattern is sent even if the depth is the same, so a full update restores the registers.
    ShowTestPattern(pattern);
}

uint32_t CCameraSonyImx::GetPatternCode(Pattern pattern)
{
    // The order has to match that of Pattern, whose value is the index. The codes leave the three
    // lowest bits free, which WriteTestPattern keeps out of its mask.
    static constexpr uint8_t kCodes[]{0, 0x40, 0x18, 0x38, 0x28, 0x20, 0x08, 0x10};
    return kCodes[static_cast<size_t>(pattern)];
}

}
