// The size of the images, which way round they are, their zoom, and the form in which they come.
#include "camera/mt9p111_module/mt9p111.h"

#include "base/command_buffer.h"
#include "camera/formats.h"
#include "camera/truncate.h"

#include <algorithm>

using namespace mt9p111;
using Step = Chip::Step;

namespace {

// Of a size that is there with all pixels and with half of them, by the stored binning.
enum class Pixels : uint8_t
{
    All,
    Unbinned,
    Binned,
};

constexpr uint32_t kHalved = 3; // the binning that chooses the size with half of the pixels

constexpr uint32_t kLeftRight = 0x40, kUpDown = 0x08; // mirrors

}

struct MT9P111::Size
{
    uint8_t formatId;
    uint16_t width, height;
    Pixels pixels;
    uint16_t readColumns, readRows;
    uint16_t top, left, bottom, right; // of the window on the sensor

    bool IsBinned() const { return pixels == Pixels::Binned; }
};

const MT9P111::Size MT9P111::kSizes[]{
    {4, 2592, 1944, Pixels::All, 2600, 1952, 16, 28, 1967, 2627},
    {5, 2048, 1536, Pixels::All, 2600, 1952, 16, 28, 1967, 2627},
    {20, 1600, 1200, Pixels::All, 2600, 1952, 16, 28, 1967, 2627},
    {8, 1280, 960, Pixels::All, 2600, 1952, 16, 28, 1967, 2627},
    {6, 1920, 1080, Pixels::All, 2600, 1464, 260, 28, 1723, 2627},
    {9, 1280, 720, Pixels::All, 2600, 1464, 260, 28, 1723, 2627},
    {12, 800, 480, Pixels::Unbinned, 2600, 1560, 210, 28, 1767, 2627},
    {32, 800, 480, Pixels::Binned, 1304, 780, 206, 24, 1769, 2629},
    {13, 640, 480, Pixels::Unbinned, 2600, 1952, 16, 28, 1967, 2627},
    {31, 640, 480, Pixels::Binned, 1304, 980, 12, 24, 1969, 2629},
};

// ---- Size

// A change that fails leaves the module half programmed: it gets its former image again.
int MT9P111::ChangeImage(auto change)
{
    const Settings before = m_set;
    const int result = Guarded(change);
    if (result == kSuccess)
        return result;
    m_set = before;
    const int undone = Guarded([&] {
        ProgramMirror();
        if (m_set.size)
            ProgramSize();
        ProgramFormat(m_set.output);
    });
    if (undone != kSuccess)
        m_set.size = nullptr; // the next area starts afresh
    return result;
}

int MT9P111::SetAoi(const Rect& area, bool)
{
    const auto unwanted = m_set.binning == kHalved ? Pixels::Unbinned : Pixels::Binned;
    const auto size = std::ranges::find_if(kSizes, [&](const Size& each) {
        return each.width == area.width() && each.height == area.height() && each.pixels != unwanted;
    });
    if (!m_formats->HasFormatWithRect(area) || size == std::end(kSizes))
        return kInvalidImageSize;
    if (size == m_set.size)
        return kSuccess;
    return ChangeImage([&] {
        m_set.size = size;
        ProgramSize();
    });
}

int MT9P111::SetBinning(uint32_t mode)
{
    m_set.binning = mode; // the next area takes it
    return kSuccess;
}

uint32_t MT9P111::FormatId() const
{
    constexpr uint32_t kAtStart = 8;
    return m_set.size ? m_set.size->formatId : kAtStart;
}

uint32_t MT9P111::ShortestFrame() const
{
    return m_set.size && m_set.size->IsBinned() ? 1059 : 2031;
}

void MT9P111::ProgramSize()
{
    const Size& size = *m_set.size;
    const bool binned = size.IsBinned();
    const uint32_t increments = binned ? 0x0103 : 0x0101, shortest = ShortestFrame();
    const SensorTiming before = Timing();
    m_registers.Write(reg::SensorHold, 0x0100);
    const uint32_t lines = m_set.autoExposure ? m_registers.Read(reg::AutomaticLines) : 0;
    m_registers.Run({
        {reg::ReadColumns, size.readColumns},
        {reg::ReadRows, size.readRows},
        {reg::WindowTop, size.top},
        {reg::WindowLeft, size.left},
        {reg::WindowBottom, size.bottom},
        {reg::WindowRight, size.right},
        {reg::Width, size.width},
        {reg::Height, size.height},
        {0xC842, 1},
        {0xC844, increments},
        {0xC846, increments},
        {0xC848, increments},
        {0xC84A, increments},
        {0xC84C, binned ? 246u : 242u},
        {0xC84E, binned},
        Step::Modify(reg::SensorMode, 0x1000, binned ? 0x1000 : 0),
        Byte(0xC851, 0),
        {0xC852, binned ? 0x019Cu : 0x009Cu},
        {0xC854, binned ? 0x0732u : 0x034Au},
        {0xC856, 0x02A6},
        {0xC858, binned ? 0u : 2u},
        {0xC85A, 1},
        {reg::ShortestFrame, shortest},
        {reg::LongestFrame, 0xFFFF},
        {reg::PreviewFrameLength, shortest},
        {reg::PreviewFrameLength2, shortest},
        {reg::OutputInterval, 20},
        {0xA010, 0x009D},
        {0xA012, 0x00B1},
        {0xA014, 0x0081},
        {0xA016, 0x0095},
        {0xA018, 0x0038},
        {0xA01C, 0x002E},
        Byte(0xDC0A, 0x06),
        {0xDC1C, 0x2710},
    });
    ProgramCenter();
    ApplyClock(m_set.pixelClock, m_set.output == Output::Jpeg);
    if (m_set.autoExposure) {
        const uint32_t same = SameExposure(lines, before);
        m_registers.Run({{reg::AutomaticLines, same}, {reg::ExposureLines, same}});
        ProgramLongestExposure();
    }
    m_registers.Write(reg::SensorHold, 0);
    SendCommand(Command::Refresh);
    if (m_set.output == Output::Jpeg)
        SwitchOutput(Output::Jpeg);
    m_set.highestZoom = std::max<uint32_t>(m_registers.Read(reg::HighestZoom), kUnzoomed);
    m_set.zoom = std::min(m_set.zoom, m_set.highestZoom);
    m_registers.Write(reg::Zoom, m_set.zoom); // or it comes back with the next size that has room for it
}

// A mirrored window begins a pixel earlier, which keeps its colours in their order.
void MT9P111::ProgramCenter()
{
    if (!m_set.size)
        return;
    const auto& [top, left, bottom, right] =
        std::array{m_set.size->top, m_set.size->left, m_set.size->bottom, m_set.size->right};
    m_registers.Run({
        {reg::CenterRow, top + (bottom - top) / 2u - !!(m_set.mirror & kUpDown)},
        {reg::CenterColumn, left + (right - left) / 2u - !!(m_set.mirror & kLeftRight)},
    });
}

// ---- Mirror

int MT9P111::SetMirror(uint32_t mode)
{
    return ChangeImage([&] {
        m_set.mirror = mode;
        ProgramMirror();
        SendCommand(Command::Refresh);
    });
}

void MT9P111::ProgramMirror()
{
    const uint32_t bits = (m_set.mirror & kUpDown ? 2 : 0) | (m_set.mirror & kLeftRight ? 1 : 0);
    m_registers.ModifyByte(reg::Mirror, 0x03, bits);
    m_registers.ModifyByte(reg::MirrorCapture, 0x03, bits);
    ProgramCenter();
}

// ---- Zoom

int MT9P111::Zoom(uint32_t command, void* buffer, uint32_t size)
{
    const CommandBuffer wanted{buffer, size, kNullPointer};
    constexpr double kHundredths = 100;
    return Guarded([&] {
        switch (command) {
        case VY_ZOOM_CAPS:
            return wanted.Put(1);
        case VY_ZOOM_SET:
            return SetZoom(wanted.In<double>());
        case VY_ZOOM_GET:
            return wanted.PutRecord(m_set.zoom / kHundredths);
        case VY_ZOOM_RANGE:
            return wanted.PutRecord(
                VY_RANGE_D{kUnzoomed / kHundredths, m_set.highestZoom / kHundredths, 1 / kHundredths});
        case VY_ZOOM_DEFAULT:
            return wanted.PutRecord(kUnzoomed / kHundredths);
        default:
            throw VYIErrorException(kNotSupported);
        }
    });
}

void MT9P111::SetZoom(double factor)
{
    Require(m_set.output == Output::Jpeg, kAccessDenied);
    const uint32_t hundredths = camera::ToU32(factor * 100 + 0.5);
    CheckRange(hundredths, kUnzoomed, m_set.highestZoom, 1);
    m_registers.Write(reg::Zoom, hundredths);
    m_set.zoom = hundredths;
}

// ---- Form

int MT9P111::SetColorMode(uint32_t mode)
{
    static constexpr struct
    {
        uint32_t mode;
        Output output;
        ColorFormat colors;
    } kModes[]{
        {VY_SET_CM_RGB16, Output::Converted, {4, 2, 34}}, {VY_SET_CM_RGB15, Output::Converted, {8, 2, 162}},
        {VY_SET_CM_Y8, Output::Raw, {32, 0, 68}},         {VY_SET_CM_BAYER, Output::Raw, {32, 0, 576}},
        {VY_CM_SENSOR_RAW10, Output::Raw, {64, 2, 64}},
    };
    const auto row = std::ranges::find(kModes, mode, [](const auto& each) { return each.mode; });
    const bool isKnown = row != std::end(kModes);
    if (!isKnown && m_set.output == Output::Jpeg)
        return kSuccess;
    return ChangeImage([&] {
        m_set.colors = isKnown ? row->colors : ColorFormat{};
        ProgramFormat(isKnown ? row->output : Output::Converted);
    });
}

int MT9P111::SetOutputFormat(uint32_t colorMode, uint32_t converter)
{
    if (colorMode != m_device.link.colorMode)
        return kSuccess;
    const bool isRaw =
        colorMode == VY_SET_CM_Y8 || colorMode == VY_SET_CM_BAYER || colorMode == VY_CM_SENSOR_RAW10;
    const Output output = converter == VY_CONVERTER_JPEG ? Output::Jpeg
                          : isRaw                        ? Output::Raw
                                                         : Output::Converted;
    return output == m_set.output ? kSuccess : ChangeImage([&] { SwitchOutput(output); });
}

void MT9P111::ProgramFormat(Output output)
{
    const ColorFormat& colors = m_set.colors;
    m_registers.Run({{reg::Format, colors.format}, {reg::SampleOrder, colors.sampleOrder}});
    SwitchOutput(output);
    m_registers.Write(reg::PixelOrder, colors.pixelOrder);
}

void MT9P111::SwitchOutput(Output output)
{
    const bool jpeg = output == Output::Jpeg;
    const SensorTiming before = Timing();
    const double exposure = ReadExposure();
    const uint32_t lines = m_set.autoExposure ? m_registers.Read(reg::AutomaticLines) : 0;
    if (!jpeg && m_set.output == Output::Jpeg) {
        m_registers.Write(reg::Zoom, kUnzoomed);
        m_set.zoom = kUnzoomed;
    }
    const uint32_t compression = jpeg ? 21 : 4;
    m_registers.Run({{reg::Compression, compression}, {reg::CompressionCapture, compression}});
    ApplyClock(m_set.pixelClock, jpeg);
    m_registers.Write(reg::OutputInterval, jpeg ? 31 : 20);
    m_set.output = output;

    ProgramFrameRate(m_set.frameRate);
    if (m_set.autoExposure) {
        m_registers.Write(reg::AutomaticLines, SameExposure(lines, before));
        ProgramLongestExposure();
    }
    SendCommand(Command::Refresh);
    ProgramExposure(exposure);
}
