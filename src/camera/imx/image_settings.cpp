// Gain boost, black level, trigger and test images.
#include "camera/imx/imx_camera.h"
#include "camera/truncate.h"

namespace camera::imx {

int CCameraSonyImx::SetGainBoost(uint32_t on)
{
    return Apply([&] {
        CheckRange(on, 0, 1, 1);
        if (m_set.gainBoost == (on == 1))
            return;
        m_set.gainBoost = on == 1;
        RunUpdateList(Change::GainBoost);
    });
}

int CCameraSonyImx::SetBlackLevel(uint32_t, uint32_t offset, uint32_t)
{
    return Apply([&] {
        m_set.blackLevel = offset;
        UpdateBlackLevel();
        RunUpdateList(Change::BlackLevel);
    });
}

void CCameraSonyImx::SetBlackLevelRegister(uint32_t offset)
{
    const uint32_t highest = m_debug & Debug::FullBlackLevel ? 0xFFF : m_set.bitMode == 2 ? 0x7F : 0x1FF;
    m_pending.blackLevel = ToU32(highest * offset / 255.0 + 0.5);
}

int CCameraSonyImx::SetTriggerMode(uint32_t triggered)
{
    return Apply([&] { SetTriggerFlag(triggered == 1); });
}

void CCameraSonyImx::SetTriggerFlag(bool on)
{
    on = m_set.merge.IsTriggered(on);
    if (on != m_set.triggered)
        return WhileInStandby([&] {
            SetTriggerModeRegister(on);
            RunUpdateList(Change::TriggerMode);
        });

    uint32_t hasTrigger = 0;
    if (m_queue.HasTrigger(&hasTrigger) != kSuccess || !hasTrigger)
        return;
    uint32_t images = 0;
    Check(m_queue.GetTriggerCount(&images));
    if (images > 1)
        WriteShadowRegisters();
}

int CCameraSonyImx::GetSupportedTestImages(uint32_t* images)
{
    return Give(images, TestImage::White | TestImage::Black | TestImage::Wedge | TestImage::ColorBars |
                            TestImage::Grey | TestImage::GreyPair | TestImage::Row | TestImage::Column |
                            TestImage::GreyPattern);
}

int CCameraSonyImx::GetTestImageValueRange(uint32_t image, uint32_t* minimum, uint32_t* maximum)
{
    const uint32_t brightest = m_set.bitMode == 2 ? 0x3FF : 0xFFF;
    *minimum = *maximum = 0;
    switch (image) {
    case TestImage::ColorBars:
        return Give(maximum, 1);
    case TestImage::Grey:
        return Give(maximum, brightest);
    case TestImage::GreyPair:
    case TestImage::GreyPattern:
        return Give(maximum, brightest / 2);
    case TestImage::Row:
        return Give(maximum, m_set.aoi.height - 1);
    case TestImage::Column:
        return Give(maximum, m_set.aoi.width - 1);
    default:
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
        const TestPattern pattern = MakeTestPattern(image, value);
        WhileInStandby([&] {
            SetSensorTestPattern(pattern);
            RunUpdateList(Change::TestImage);
            m_set.testImage = image;
        });
    });
}

CCameraSonyImx::TestPattern CCameraSonyImx::MakeTestPattern(uint32_t image, uint32_t value) const
{
    // The sensor keeps its lowest and highest values for itself.
    const double levels = m_set.bitMode == 2 ? 1024 : 4096;
    const auto white = static_cast<uint32_t>(levels - 2);
    const uint32_t grey = ToU32(value / levels * white + 1.5);
    switch (image) {
    case TestImage::Off:
        return {.on = false};
    case TestImage::White:
        return {.pattern = 3, .value1 = white, .value2 = white};
    case TestImage::Black:
        return {.pattern = 3, .value1 = 1, .value2 = 1};
    case TestImage::Wedge:
        return {.pattern = 2};
    case TestImage::ColorBars:
        return {.pattern = value == 0 ? 6u : 7u};
    case TestImage::Grey:
        return {.pattern = 3, .value1 = grey, .value2 = grey};
    case TestImage::GreyPair:
        return {.pattern = 3, .value1 = grey, .value2 = white - grey + 1};
    case TestImage::GreyPattern:
        return {.pattern = 1, .value1 = grey, .value2 = white - grey + 1};
    case TestImage::Row:
        return {.pattern = 5, .value1 = white, .value2 = 1, .value4 = value + 10};
    case TestImage::Column:
        return {.pattern = 4, .value1 = white, .value2 = 1, .value3 = value};
    default:
        throw VYIErrorException(kInvalidParameter);
    }
}

}
