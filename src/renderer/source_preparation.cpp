#include "renderer/source_preparation.h"

#include "camera/sensor_base.h"
#include "renderer/converters.h"

#include <algorithm>
#include <cstring>
#include <optional>

namespace renderer {
namespace {

// Queries of the device-feature command.
enum Feature : uint32_t
{
    FeatureBits = 1,
    BlockReadout = 23,
    LinesPerBlock = 58,
    SplitBlocks = 62
};
constexpr uint32_t kHasDualReadout = 0x100;

std::optional<uint32_t> Ask(CSensorBase& sensor, Feature feature)
{
    uint32_t answer = 0;
    return sensor.DeviceFeatureCommand(feature, &answer, sizeof answer) == 0 ? std::optional(answer)
                                                                             : std::nullopt;
}

bool IsCmosis(uint16_t id)
{
    return (id >= 104 && id <= 107) || id == 530 || id == 532;
}

bool MayReadInTwoHalves(uint16_t id)
{
    return id == 538 || id == 539 || (id >= 542 && id <= 545) || (id >= 554 && id <= 561) ||
           (id >= 570 && id <= 573) || (id >= 584 && id <= 587);
}

int HighestSample(uint32_t pixelType)
{
    return pixelType == BayerRG10 ? 1023 : 4095;
}

template <class Sample, class Balance>
void BalanceMosaic(const ConversionRequest& image, uint8_t* target, size_t pitch, Balance balance)
{
    constexpr int kColor[2][2] = {{0, 1}, {1, 2}};
#pragma omp parallel for schedule(runtime) if (image.useOpenMp)
    for (int y = 0; y < image.height(); ++y) {
        const auto* from = reinterpret_cast<const Sample*>(image.sourceBuffer + y * image.sourcePitch);
        auto* to = reinterpret_cast<Sample*>(target + y * pitch);
        const int even = kColor[y & 1][0], odd = kColor[y & 1][1];
        int x = 0;
        for (; x + 1 < image.width(); x += 2) {
            to[x] = balance(even, from[x]);
            to[x + 1] = balance(odd, from[x + 1]);
        }
        if (x < image.width())
            to[x] = balance(even, from[x]);
    }
}

}

uint8_t* SourcePreparation::BufferFor(const ConversionRequest& image, size_t pitch)
{
    std::vector<uint8_t>& buffer = m_buffers[image.sourceBuffer == m_buffers[0].data()];
    buffer.resize(pitch * image.height());
    return buffer.data();
}

void SourcePreparation::Unpack(ConversionRequest& image)
{
    if (image.sourcePixelType != Raw10p32 && image.sourcePixelType != BayerRG10p32)
        return;
    const size_t pitch = image.width() * sizeof(uint16_t), pixels = size_t(image.width()) * image.height();
    uint8_t* buffer = BufferFor(image, pitch);
    auto* to = reinterpret_cast<uint16_t*>(buffer);
    for (size_t i = 0; i < pixels; i += 3) {
        uint32_t word;
        std::memcpy(&word, image.sourceBuffer + i / 3 * sizeof word, sizeof word);
        for (size_t k = 0; k < 3 && i + k < pixels; ++k)
            to[i + k] = word >> (10 * k) & 1023;
    }
    image.sourceBuffer = buffer;
    image.sourcePitch = pitch;
    image.sourcePixelType = image.sourcePixelType == Raw10p32 ? Raw10 : BayerRG10;
}

int SourceLine(LineOrder order, int linesPerBlock, int height, int y)
{
    const int blocks = linesPerBlock ? height / linesPerBlock : 0;
    const int half = linesPerBlock / 2; // of a block
    const int upper = height / 2;       // lines of the upper part
    switch (order) {
    case LineOrder::Straight:
        break;
    case LineOrder::BlocksFromBelow:
        if (const int block = y / linesPerBlock; block < blocks)
            return (blocks - 1 - block) * linesPerBlock + y % linesPerBlock;
        break;
    case LineOrder::SplitBlocksFromBelow:
    case LineOrder::SplitBlocks: {
        if (half == 0 || y / half >= 2 * blocks)
            break;
        const bool isLower = y / half >= blocks;
        const int block = y / half % blocks;
        const int readAs = order == LineOrder::SplitBlocks ? block : blocks - 1 - block;
        return readAs * linesPerBlock + isLower * half + y % half;
    }
    case LineOrder::Alternating:
        if (y < 2 * upper)
            return y < upper ? 2 * y : 2 * (y - upper) + 1;
        break;
    case LineOrder::AlternatingPairs:
        if (y >= 2 * upper)
            break;
        if (const int line = y % upper; line < height / 4 * 2)
            return line / 2 * 4 + line % 2 + (y < upper ? 2 : 0);
        break;
    }
    return y;
}

static LineOrder AskLineOrder(CSensorBase& sensor, SourceClass sourceClass, int* linesPerBlock)
{
    const uint16_t id = sensor.GetSensorId();
    const std::optional<uint32_t> inBlocks = Ask(sensor, BlockReadout);
    if (inBlocks.value_or(0)) {
        *linesPerBlock = int(Ask(sensor, LinesPerBlock).value_or(0));
        const std::optional<uint32_t> split = Ask(sensor, SplitBlocks);
        if (*linesPerBlock <= 0 || !split)
            return LineOrder::Straight;
        if (IsCmosis(id))
            return *split ? LineOrder::SplitBlocksFromBelow : LineOrder::BlocksFromBelow;
        const bool hasDualReadout = Ask(sensor, FeatureBits).value_or(0) & kHasDualReadout;
        return *split && hasDualReadout ? LineOrder::SplitBlocks : LineOrder::Straight;
    }
    uint32_t percent = 100;
    if (!IsCmosis(id) || !inBlocks || sensor.CmosisExposureCommand205(&percent) != 0 || percent == 100)
        return LineOrder::Straight;
    return sourceClass == SourceClass::Mono ? LineOrder::Alternating : LineOrder::AlternatingPairs;
}

void SourcePreparation::OrderLines(ConversionRequest& image, CSensorBase& sensor)
{
    const uint16_t id = sensor.GetSensorId();
    if (!IsRaw(image.sourcePixelType) || !(IsCmosis(id) || MayReadInTwoHalves(id)))
        return;
    int linesPerBlock = 0;
    const LineOrder order = AskLineOrder(sensor, image.sourceClass, &linesPerBlock);
    if (order == LineOrder::Straight)
        return;

    const size_t pitch = size_t(image.width()) * SampleBytes(image.sourcePixelType);
    uint8_t* buffer = BufferFor(image, pitch);
    for (int y = 0; y < image.height(); ++y)
        std::memcpy(buffer + y * pitch,
                    image.sourceBuffer +
                        SourceLine(order, linesPerBlock, image.height(), y) * image.sourcePitch,
                    pitch);
    image.sourceBuffer = buffer;
    image.sourcePitch = pitch;
}

void SourcePreparation::WhiteBalance(ConversionRequest& image, const WhiteBalanceTables& tables)
{
    const size_t pitch = size_t(image.width()) * SampleBytes(image.sourcePixelType);
    uint8_t* buffer = BufferFor(image, pitch);
    if (image.sourcePixelType == BayerRG8)
        BalanceMosaic<uint8_t>(image, buffer, pitch,
                               [&](int color, uint8_t sample) { return tables.samples8[color][sample]; });
    else if (image.sourcePixelType == BayerRG16)
        BalanceMosaic<uint16_t>(image, buffer, pitch, [&](int color, uint16_t sample) {
            const uint16_t balanced = tables.samples12[color][sample >> 4];
            return uint16_t(balanced << 4 | balanced >> 8);
        });
    else {
        const int highest = HighestSample(image.sourcePixelType);
        BalanceMosaic<uint16_t>(image, buffer, pitch, [&](int color, uint16_t sample) {
            return uint16_t(std::min<int>(tables.samples12[color][std::min<int>(sample, highest)], highest));
        });
    }
    image.sourceBuffer = buffer;
    image.sourcePitch = pitch;
}

}
