#include "virtual_device/frame_header.h"

#include "base/errors.h"
#include "img/genicam_formats.h"
#include "img/pixel_types.h"
#include "virtual_device/features.h"

namespace virtual_device::zent {

using devicedriver::FrameClock;
using ::zent::core::Buffer;

namespace {

constexpr uint64_t kTicksPerSecond = 1'000'000'000;
constexpr uint64_t kNanosecondsPerTick = 100; // of file times

template <class Value>
void Fill(Value& value, const NodeMap& features, const std::string& name)
{
    if (const auto number = ReadIfPresent<IntegerNode>(features, name))
        value = static_cast<Value>(*number);
}

void FillOffsets(ImageTrailer& trailer, const NodeMap& features, const std::string& prefix)
{
    Fill(trailer.embeddedLineKind, features, prefix + "UsableOffsetX");
    Fill(trailer.embeddedLineValue, features, prefix + "UsableOffsetY");
}

void FillTimes(ImageTrailer& trailer, const Buffer& frame, const NodeMap& features, FrameClock& clock)
{
    Attempt([&] { // the image is good all the same
        if (frame.HasChunks()) {
            features.UpdateChunkNodes(frame);
            Fill(trailer.timeStamp, features, "ChunkTimestamp");
            FillOffsets(trailer, features, "Chunk");
        } else {
            trailer.timeStamp = frame.TimestampTicks();
            FillOffsets(trailer, features, "");
        }
    });
    if (trailer.timeStamp == 0)
        trailer.timeStamp = clock.Now() * kNanosecondsPerTick;
    trailer.timeStampFrequency = trailer.correctionFrequency = kTicksPerSecond;
    trailer.systemTime = clock.Beginning(trailer.timeStamp / kNanosecondsPerTick);
}

// The SDK's own formats, and those of other makers, are in no table.
uint32_t PixelTypeOf(const Buffer& frame, uint64_t format)
{
    constexpr int32_t unknown[] = {2, 1000};
    const int32_t space = frame.PixelFormatNamespace();
    return space == unknown[0] || space == unknown[1] ? 0
                                                      : PixelTypeIndexFromPfnc(static_cast<uint32_t>(format));
}

uint32_t LineBytes(uint32_t pixelType, uint32_t width)
{
    PixelTypeSize line;
    return PixelTypeImageSize(width, 1, pixelType, 0, 0, 0, &line) ? static_cast<uint32_t>(line.size) : width;
}

}

ImageTrailer DescribeFrame(const Buffer& frame, const NodeMap& features, FrameClock& clock)
{
    ImageTrailer trailer{};
    FillTimes(trailer, frame, features, clock);
    Attempt([&] {
        Fill(trailer.headerWords[2], features, "TransferQueueCurrentBlockCount");
        Fill(trailer.headerWords[1], features, "TransferQueueMaxBlockCount");
    });

    const uint64_t format = frame.PixelFormat();
    trailer.deviceWordA = static_cast<uint32_t>(format);
    trailer.frameNumber = frame.FrameID();
    trailer.sourcePixelType = PixelTypeOf(frame, format);
    trailer.lines = frame.Height();
    trailer.width = frame.Width();
    trailer.lineBytes = LineBytes(trailer.sourcePixelType, trailer.width);
    return trailer;
}

}
