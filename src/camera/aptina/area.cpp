// The area of interest, binning and subsampling, and the mirror.
#include "camera/aptina/aptina1590.h"

#include "camera/factors.h"
#include "link/control.h"

#include <algorithm>

namespace camera::aptina {

namespace {

constexpr uint32_t kSkipsFirstPixel = 0x8; // in the capture configuration's extra word

// The whole image begins with these pixels of the array, or six of the columns when it is mirrored.
constexpr uint32_t kDarkColumns = 8, kDarkColumnsMirrored = 6, kDarkRows = 8;

// By these a line is longer than the image, for the board to crop.
constexpr uint32_t kLvdsMargin = 16, kLvdsPadding = 2;

// One less than twice the factor: 1 gives 1, 2 gives 3 and 4 gives 7.
constexpr uint32_t SkipCode(uint32_t factor) // of the read mode
{
    return 2 * factor - 1;
}

}

// ---- Limits

uint32_t CCameraAptina1590::FactorX() const
{
    // A mode that is off counts as factor 1, so the product is the factor of the one in use.
    return camera::FactorX(m_set.binning) * camera::FactorX(m_set.subsampling);
}

uint32_t CCameraAptina1590::FactorY() const
{
    return camera::FactorY(m_set.binning) * camera::FactorY(m_set.subsampling);
}

int CCameraAptina1590::GetAoiPosXMax(uint32_t* value)
{
    // The subtraction is unsigned and relies on a window no wider than the image, which SetAoi and
    // ChangeReduction ensure. A window of 4000 columns can begin at 912 at most.
    return Give(value, RoundDown(MaxWidth() - m_set.window.width(), kColumnStep));
}

int CCameraAptina1590::GetAoiPosYMax(uint32_t* value)
{
    return Give(value, RoundDown(MaxHeight() - m_set.window.height(), kRowStep));
}

int CCameraAptina1590::GetAoiWidthMax(uint32_t* value)
{
    uint32_t step = 0;
    GetAoiWidthInc(&step);
    // The greatest width from the present left edge on, not of the image as a whole. Moving the
    // window to the left therefore raises it.
    return Give(value, RoundDown(MaxWidth() - m_set.window.x0, step));
}

int CCameraAptina1590::GetAoiHeightMax(uint32_t* value)
{
    // Reduced by 4 there are 921 rows, so a window from row 0 gets at most 920.
    return Give(value, RoundDown(MaxHeight() - m_set.window.y0, kRowStep));
}

int CCameraAptina1590::GetSupportedBinning(uint32_t* modes)
{
    return Give(modes, m_onMipi ? kHalf : kUpToQuarter);
}

// ---- The area

int CCameraAptina1590::SetAoi(const Rect& window, bool)
{
    return Apply([&] {
        Require(window.x0 < window.x1 && window.y0 < window.y1);
        Require(window.x1 < MaxWidth() && window.y1 < MaxHeight());
        // Even beginnings and odd ends, both included, give even sizes and keep the colors of the
        // Bayer pattern in place.
        Require(window.x0 % 2 == 0 && window.y0 % 2 == 0 && window.x1 % 2 == 1 && window.y1 % 2 == 1);
        // The new window must be in m_set before anything is programmed, as GetReadout takes it
        // from there. If a later step fails, Apply puts the old one back.
        const Rect before = std::exchange(m_set.window, window);
        // A mere move needs only the window registers: crop, padding and timing depend on the
        // size. The sizes are compared for this, and the caller's hint isn't used.
        if (window.width() == before.width() && window.height() == before.height())
            return ProgramWindow();
        ProgramWindow();
        ProgramBoard(IsMirrored());
        // The sensor must have its new window before its limits are read, and ProgramTiming counts
        // with these limits.
        ReadLimits();
        ProgramTiming();
    });
}

CCameraAptina1590::Readout CCameraAptina1590::GetReadout() const
{
    const Rect& window = m_set.window;
    const uint32_t x = FactorX(), y = FactorY();
    // The last pixel is scaled by way of the one after it, so that its whole group is included: by
    // 2, columns 0 to 2455 become 0 to 4911.
    Rect pixels{window.x0 * x, window.y0 * y, (window.x1 + 1) * x - 1, (window.y1 + 1) * y - 1};
    // Lengthens the line until the width sent, counted below, is a multiple of 4. By 2, columns 0
    // to 4911 end at 4917, which makes 4920 / 2 = 2460 for an image of 2456. At least one column
    // is added.
    if (m_onMipi && x > 1)
        pixels.x1 += 4 * x - (pixels.x1 - pixels.x0 + 2 * x - 1) % (4 * x);

    const uint32_t margin = m_onMipi ? 0 : kLvdsMargin;
    if (IsMirrored()) {
        // A mirrored line is read from its right end, so the margin that follows the image lies on
        // the left. It is cut short at column 0, where the unsigned value would wrap.
        pixels.x0 += kDarkColumnsMirrored;
        pixels.x0 -= std::min(margin, pixels.x0);
        pixels.x1 += kDarkColumnsMirrored;
    } else {
        pixels.x0 += kDarkColumns;
        pixels.x1 += kDarkColumns + margin;
    }
    pixels.y0 += kDarkRows;
    pixels.y1 += kDarkRows + 1;

    // The width isn't divided by the factor here. The whole image is read from column 8 to 4935,
    // which is 4928, and 4930 are sent.
    if (!m_onMipi)
        return {pixels, pixels.width() + kLvdsPadding};
    if (x > 1)
        return {pixels, (pixels.x1 - pixels.x0 + 2 * x - 1) / x};
    constexpr uint32_t kUnit = 12;
    // Up to the next multiple of 12, and by a full 12 if it is one already: 4912 columns become
    // 4920.
    pixels.x1 += kUnit - pixels.width() % kUnit;
    return {pixels, pixels.width()};
}

// Columns that follow each line of the image in memory.
uint32_t CCameraAptina1590::LinePadding() const
{
    if (!m_onMipi)
        return kLvdsPadding;
    const uint32_t unit = MipiConfiguration().GetLineUnit(), sent = GetReadout().width;
    // The width sent is rounded up to whole units, and the image is taken off. If a unit were 16,
    // 4920 would become 4928 and leave 16 columns behind an image of 4912.
    return (sent + unit - 1) / unit * unit - m_set.window.width();
}

void CCameraAptina1590::ProgramArea()
{
    ProgramReadMode();
    ProgramWindow();
    ProgramBoard(IsMirrored());
}

void CCameraAptina1590::ProgramWindow()
{
    const auto [pixels, width] = GetReadout();
    // Written together, so that no frame is read with some edges of the old window and some of the
    // new.
    WriteAtOnce({{reg::FirstRow, pixels.y0},
                 {reg::FirstColumn, pixels.x0},
                 {reg::LastRow, pixels.y1},
                 {reg::LastColumn, pixels.x1},
                 {reg::OutputWidth, width},
                 {reg::OutputHeight, m_set.window.height()}});
}

// Its first pixel tells of the Bayer pattern: without a mirror that is the second of each line.
void CCameraAptina1590::ProgramBoard(bool mirrored)
{
    if (m_onMipi) {
        m_link.rawStart = !mirrored;
        const uint32_t before = m_linePadding, padding = LinePadding();
        // Without buffers there is no layout to correct yet, and with the same padding the present
        // one still fits.
        if (before == 0 || before == padding)
            return;
        m_linePadding = padding;
        return Check(m_link.RebuildMemoryLayout(padding));
    }
    // A code other than the two refusals, so Apply recovers: the window has been written by now.
    Require(m_link.board.Has(capability::CropX), kFailure);
    Check(m_link.SetHorizontalCrop(0, static_cast<uint16_t>(m_set.window.width())));
    ChangeCaptureWord(kSkipsFirstPixel, !mirrored);
}

// ---- Binning and subsampling

int CCameraAptina1590::SetBinning(uint32_t mode)
{
    return Apply([&] {
        uint32_t offered = 0;
        GetSupportedBinning(&offered);
        Require((mode & ~offered) == 0);
        ChangeReduction(mode, m_set.subsampling);
    });
}

int CCameraAptina1590::SetSubsampling(uint32_t mode)
{
    return Apply([&] {
        Require((mode & ~kUpToQuarter) == 0);
        ChangeReduction(m_set.binning, mode);
    });
}

// The image goes on to show about the same part of the sensor, until it gets its area.
void CCameraAptina1590::ChangeReduction(uint32_t binning, uint32_t subsampling)
{
    // The old factors must be taken before the modes change, since both methods compute them from
    // m_set.
    const uint32_t oldX = FactorX(), oldY = FactorY();
    m_set.binning = binning;
    m_set.subsampling = subsampling;

    uint32_t leastWidth = 0, leastHeight = 0;
    GetAoiWidthMin(&leastWidth);
    GetAoiHeightMin(&leastHeight);
    const auto rescale = [](uint32_t& first, uint32_t& last, uint32_t from, uint32_t to, uint32_t step,
                            uint32_t least, uint32_t most) {
        // Size first, then position, so that the window still fits. From 1 to 4, 640 columns at
        // 1000 would be 160 and become the least 320; they begin at 250, rounded down to 248, and
        // end at 567.
        const uint32_t size = std::max(RoundDown((last - first + 1) * from / to, step), least);
        first = RoundDown(std::min(first * from / to, most - size), step);
        last = first + size - 1;
    };
    Rect& window = m_set.window;
    rescale(window.x0, window.x1, oldX, FactorX(), kColumnStep, leastWidth, MaxWidth());
    rescale(window.y0, window.y1, oldY, FactorY(), kRowStep, leastHeight, MaxHeight());

    // Held until the function returns, so it spans area, limits and timing. Its result is checked
    // before the first register is written.
    const CaptureHold hold(m_link);
    Check(hold.Result());
    ProgramArea();
    ReadLimits();
    ProgramTiming();
}

void CCameraAptina1590::ProgramReadMode()
{
    const uint32_t mode = m_set.binning | m_set.subsampling; // there is either one or the other
    const uint32_t columns = SkipCode(camera::FactorX(mode)), rows = SkipCode(camera::FactorY(mode));
    const bool bins = m_set.binning != 0;
    SetBits(reg::Subsampling, bits::SkipRows, m_set.subsampling && FactorY() > 1);
    // The whole register is written, so the mirror must be given again with each reduction.
    // Binning by 2 both ways gives the codes 3 << 6 | 3 = 0xC3, besides the two binning bits.
    Write(reg::ReadMode, (IsMirrored() ? bits::ReverseColumns : 0) | (bins && rows > 1 ? bits::BinRows : 0) |
                             (bins && columns > 1 ? bits::BinColumns : 0) | columns << 6 | rows);
}

// ---- Mirror. Upside down is left to the conversion.

int CCameraAptina1590::SetMirror(uint32_t mode)
{
    return Apply([&] {
        // Kept as given, though only the left-right bit reaches the sensor. The size stays the
        // same, so limits and timing aren't programmed again.
        m_set.mirror = mode;
        const CaptureHold hold(m_link);
        Check(hold.Result());
        ProgramArea();
    });
}

}
