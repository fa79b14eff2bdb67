// Which part of the sensor an image shows, which way round, and whether it comes as JPEG.
#include "camera/omnivision/ov5640.h"

#include "base/command_buffer.h"
#include "camera/formats.h"
#include "camera/omnivision/registers.h"

using namespace camera::omnivision;

namespace camera {

namespace {

constexpr uint64_t kJpegPixels = 1ull << 38;

constexpr double kUnzoomed = 1;

uint8_t High(uint32_t value)
{
    return static_cast<uint8_t>(value >> 8);
}

uint8_t Low(uint32_t value)
{
    return static_cast<uint8_t>(value);
}

}

// ---- Area

int CCameraOmniOV5640::SetBinning(uint32_t mode)
{
    m_set.binning = mode; // the next area takes it
    return kSuccess;
}

int CCameraOmniOV5640::SetSubsampling(uint32_t mode)
{
    m_set.subsampling = mode;
    return kSuccess;
}

// Two sizes are there twice: from all pixels, and from half of them at twice the rate.
uint32_t CCameraOmniOV5640::ChooseFormat(const Rect& area) const
{
    const bool halved = m_set.binning || m_set.subsampling;
    const CImageFormatEl* chosen = nullptr;
    for (const SensorFormat& format : SensorFormats()) {
        const CImageFormatEl* size = m_formats->GetFormat(format.id);
        const bool fits = area == Rect{0, 0, size->width - 1, size->height - 1};
        if (fits && (!chosen || format.halved == halved))
            chosen = size;
    }
    Require(chosen != nullptr, kInvalidImageSize);
    return chosen->id;
}

int CCameraOmniOV5640::SetAoi(const Rect& area, bool)
{
    const Settings before = m_set;
    const int result = Guarded([&] {
        m_set.formatId = ChooseFormat(area);
        m_set.width = area.width();
        m_set.height = area.height();
        const double fps = ReadFrameRate();
        ShowArea();
        ApplySensorMode();
        SetZoom(kUnzoomed);
        ProgramFrameRate(fps);
    });
    if (result != kSuccess)
        m_set = before;
    else // the region has moved
        Guarded([&] {
            if (m_set.autofocus)
                StartFocusRun(Autofocus::Run::Continuous);
            else
                m_autofocus.BeginAnew(FocusRegion());
        });
    return result;
}

void CCameraOmniOV5640::ShowArea()
{
    const SensorFormat& format = Format();
    const SensorWindow& window = format.Window(m_set.jpeg);
    const uint8_t halved = format.halved ? 0xFF : 0;
    m_registers.WriteRegisterList(format.readout);
    m_registers.WriteRegisterList({
        {reg::ReadRows, halved, bits::BinRows},
        {reg::ReadColumns, halved, bits::BinColumns},
    });

    const uint32_t width = m_set.width, height = m_set.height;
    WriteTogether({
        {reg::Window, 0, 0x0F},
        {reg::Window + 1, 0},
        {reg::Window + 2, High(window.top), 0x0F},
        {reg::Window + 3, Low(window.top)},
        {reg::Window + 4, High(window.right), 0x0F},
        {reg::Window + 5, Low(window.right)},
        {reg::Window + 6, High(window.bottom), 0x07},
        {reg::Window + 7, Low(window.bottom)},
        {reg::ImageSize, High(width), 0x0F},
        {reg::ImageSize + 1, Low(width)},
        {reg::ImageSize + 2, High(height), 0x07},
        {reg::ImageSize + 3, Low(height)},
        {reg::ImageOffset, High(window.offsetX), 0x0F},
        {reg::ImageOffset + 1, Low(window.offsetX)},
        {reg::ImageOffset + 2, High(window.offsetY), 0x07},
        {reg::ImageOffset + 3, Low(window.offsetY)},
        {reg::ProcessedWindow, 0, 0x0F},
        {reg::ProcessedWindow + 1, 0},
        {reg::ProcessedWindow + 2, High(window.top), 0x07},
        {reg::ProcessedWindow + 3, Low(window.top)},
        {reg::ProcessedWindow + 4, High(window.right), 0x0F},
        {reg::ProcessedWindow + 5, Low(window.right)},
        {reg::ProcessedWindow + 6, High(window.bottom), 0x07},
        {reg::ProcessedWindow + 7, Low(window.bottom)},
        {reg::Scaling, width == kWidth ? uint8_t{0} : uint8_t{bits::Scaled}, bits::Scaled},
    });
}

// The sensor is built in so that its mirror has to be on for an upright image.
void CCameraOmniOV5640::ProgramMirror(uint32_t mode)
{
    const uint8_t upDown = mode & VY_MIRROR_UP_DOWN ? 0xFF : 0;
    const uint8_t upright = mode & VY_MIRROR_LEFT_RIGHT ? 0 : 0xFF;
    m_registers.WriteRegisterList({
        {reg::ReadRows, upDown, bits::Turned},
        {reg::ReadColumns, upright, bits::Turned},
    });
}

int CCameraOmniOV5640::SetMirror(uint32_t mode)
{
    return Guarded([&] {
        ProgramMirror(mode);
        m_set.mirror = mode;
    });
}

// ---- JPEG

int CCameraOmniOV5640::GetPixelTypes(uint64_t* pixelTypes)
{
    return Give(pixelTypes, kJpegPixels);
}

int CCameraOmniOV5640::SetOutputFormat(uint32_t colorMode, uint32_t converter)
{
    const bool jpeg = converter == VY_CONVERTER_JPEG || colorMode == VY_CM_JPEG;
    if (jpeg == m_set.jpeg)
        return kSuccess;
    const int result = Guarded([&] { SetJpegOutput(jpeg); });
    if (result != kSuccess) // so that images go on as they were
        Guarded([&] { SetJpegOutput(!jpeg); });
    return result;
}

void CCameraOmniOV5640::SetJpegOutput(bool on)
{
    static constexpr RegValue kOn[]{
        {reg::ReadColumns, 0x20, bits::Jpeg},
        {0x3002, 0x00, 0x1C},
        {0x3006, 0xFF, 0x28},
        {reg::JpegMode, 0x02, 0x07},
        {0x460B, 0x35},
        {0x460C, 0x24, 0xF4},
        {0x4837, 0x16},
    };
    static constexpr RegValue kOff[]{
        {reg::ReadColumns, 0x00, bits::Jpeg}, {0x3002, 0xFF, 0x1C}, {0x3006, 0x00, 0x28},
        {reg::JpegMode, 0x00, 0x07},          {0x460B, 0x37},       {0x4837, 0x2C},
    };
    if (!on)
        SetZoom(kUnzoomed);
    WhileAsleep([&] {
        m_set.jpeg = on;
        m_registers.WriteRegisterList(on ? std::span<const RegValue>(kOn) : kOff);
        ApplySensorMode();
    });
}

int CCameraOmniOV5640::ImageFormat(uint32_t command, void* buffer, uint32_t size)
{
    if (command != VY_IMAGE_FORMAT_ANY_SIZE)
        return CCamera::ImageFormat(command, buffer, size);
    CommandBuffer{buffer, size, kNullPointer}.Put(0); // its formats only
    return kSuccess;
}

// ---- Zoom

int CCameraOmniOV5640::Zoom(uint32_t command, void* buffer, uint32_t size)
{
    const CommandBuffer word{buffer, size, kNullPointer};
    switch (command) {
    case VY_ZOOM_CAPS:
        word.Put(1);
        return kSuccess;
    case VY_ZOOM_SET: {
        const auto factor = word.In<double>();
        return Guarded([&] { SetZoom(factor); });
    }
    case VY_ZOOM_GET:
        word.PutRecord(m_set.zoom);
        return kSuccess;
    case VY_ZOOM_RANGE:
        word.PutRecord(VY_RANGE_D{kUnzoomed, HighestZoom(), 0.1});
        return kSuccess;
    case VY_ZOOM_DEFAULT:
        word.PutRecord(kUnzoomed);
        return kSuccess;
    default:
        return kNotSupported;
    }
}

// Until a pixel of the image is one of the sensor.
double CCameraOmniOV5640::HighestZoom() const
{
    return m_set.jpeg ? double(kWidth) / Format().Factor() / m_set.width : kUnzoomed;
}

void CCameraOmniOV5640::SetZoom(double factor)
{
    constexpr double kRowsOfWindow = 1956, kColumnsOfWindow = 2624;
    constexpr uint32_t kWideHalved = 32, kHalved = 31;
    const double highest = HighestZoom();
    Require(factor >= kUnzoomed && factor <= highest);
    if (highest > kUnzoomed) {
        const uint32_t part = Format().Factor();
        const double rowsShown = double(m_set.height) / m_set.width * kWidth / part;
        const double hidden = 1 - 1 / factor;
        const double x = (kColumnsOfWindow / part - kWidth / part / factor) / 2;
        const double y = m_set.formatId == kHalved ? (kRowsOfWindow / part - kHeight / part / factor) / 2
                         : m_set.formatId == kWideHalved ? rowsShown * hidden / 2
                                                         : (rowsShown * hidden + 8) / 2;
        const auto offsetX = static_cast<uint32_t>(x), offsetY = static_cast<uint32_t>(y);
        WriteTogether({
            {reg::ImageOffset, High(offsetX)},
            {reg::ImageOffset + 1, Low(offsetX)},
            {reg::ImageOffset + 2, High(offsetY)},
            {reg::ImageOffset + 3, Low(offsetY)},
        });
    }
    m_set.zoom = factor;
}

// ---- Test images

int CCameraOmniOV5640::GetSupportedTestImages(uint32_t* images)
{
    return Give(images, 0x80000C02);
}

int CCameraOmniOV5640::SetTestImage(uint32_t image, uint32_t)
{
    constexpr uint32_t kColorBars = 0x400, kMovingBars = 0x800;
    const uint8_t pattern = image == VY_TEST_IMAGE_BLACK ? 0x83
                            : image == kColorBars        ? 0x80
                            : image == kMovingBars       ? 0xCC
                                                         : 0x00;
    return Guarded([&] { m_registers.WriteRegister(reg::TestPattern, pattern); });
}

}
