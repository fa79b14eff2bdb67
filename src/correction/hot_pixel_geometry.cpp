/*
 * Turns a list of sensor pixels into the places that an image, or a camera that corrects by
 * itself, has for them. MapPixels is the way in: it picks one of two paths, joins the parts of the
 * sensor, mirrors, divides by the binning and last by the subsampling. The tables choose offsets
 * by sensor family, board type and mirroring; JoinParts, the mirror functions and ScaleAll apply
 * them. The order is fixed, since each step takes the coordinates that the one before it leaves.
 * The result is neither sorted nor freed of doubles; that is left to the caller.
 */
#include "correction/hot_pixel_geometry.h"

#include "base/board_types.h"
#include "base/sensor_family.h"
#include "camera/ccd/sensor_ids.h"
#include "camera/factors.h"
#include "img/color_mode_groups.h"
#include "oslib/one_of.h"

#include <vyra/vyra.h>

namespace {

using enum SensorFamily;

// Tests bits of the type, so most tests hold for several boards: 0x82 also for 0x86, 0x87 and 0x8A.
struct BoardKind
{
    explicit BoardKind(uint8_t boardType) : type(boardType) {}

    // True only when all the bits asked for are set: 0x86 has 0x82 and 0x84, but 0x82 doesn't have
    // 0x86.
    bool Has(uint8_t bits) const { return (type & bits) == bits; }
    // Looks at two bits only, so a type such as 0xC1 passes this test and IsGige as well. The
    // tables that tell the two apart ask for this family first.
    bool IsFamily40() const { return (type & 0x60) == 0x40; }
    // One of the low four bits is enough, so 0x88 counts here, while KeepsSensorCoordinates masks
    // with 0x07 and leaves it out.
    bool IsGige() const { return (type & 0x80) && (type & 0x0F); }

    uint8_t type;
};

// A flag that is set lets the mapping turn that axis, and then only when the image is mirrored in
// it. The offset is added to size minus place: column 10 of 640 with offset -2 goes to 628.
struct Mirroring
{
    int offsetX = 0, offsetY = 0;
    bool x = false, y = false; // the board doesn't turn the lists itself
};

// The shift before the division decides which neighbours fall together, and Scale takes it back
// afterwards. At factor 2 both 1 and -1 join 1 with 2 and 3 with 4, but 1 numbers these pairs 0
// and 1, while -1 numbers them 1 and 2. The shift after the division moves the result alone.
struct Offset
{
    int before = 0, after = 0;
};

// What ScaleAll needs for one division of a whole list. Without mapX the columns stay as they are
// and only the rows are divided.
struct Scaling
{
    Offset x = {}, y = {};
    bool parityX = false, parityY = false; // keep the colors of a Bayer image
    bool mapX = true;
};

// Coordinates wrap: one that would be negative lies far outside of every image and is never corrected.
uint16_t Scale(uint16_t value, uint32_t factor, Offset offset, bool parity)
{
    const auto moved = static_cast<int16_t>(value + offset.before);
    auto scaled = static_cast<uint16_t>(static_cast<uint32_t>(static_cast<int32_t>(moved)) / factor);
    // An even place must stay even and an odd one odd, or the pixel would land on another color.
    // At factor 2 without offsets 4, 5, 6 and 7 become 2, 3, 2 and 3, where the plain division
    // gives 2, 2, 3 and 3.
    if (parity && (moved & 1) != (scaled & 1))
        scaled = static_cast<uint16_t>(moved & 1 ? scaled + 1 : scaled - 1);
    // With 101, factor 2 and an offset of 1 before, 102 / 2 is 51 and the result 50.
    return static_cast<uint16_t>(scaled - offset.before + offset.after);
}

// The ids that stand in this file have offsets of their own, unlike the rest of their family.
bool IsP001WithOwnOffsets(uint16_t id)
{
    return IsOneOf(id, {90, 91, 96, 97, 536, 537});
}

// The color version of a sensor has the id that follows the mono one. It is constexpr because
// BinningSony uses it in case labels.
constexpr uint16_t Color(uint16_t monoId)
{
    return monoId + 1;
}

bool IsIcx445Or655(uint16_t id)
{
    return ccd::MonoId(id) == ccd::kIcx445 || ccd::MonoId(id) == ccd::kIcx655;
}

// ---- Images that are not one part of the sensor

// Each place where they show a column or row of it, as if they were one part that begins at start.
std::vector<uint32_t> PlacesOf(uint32_t place, const std::vector<camera::Band>& bands, uint32_t start,
                               uint32_t readings)
{
    // Without bands the place passes through unchanged, and neither start nor readings plays a
    // part.
    if (bands.empty())
        return {place};
    std::optional<uint32_t> first;
    uint32_t size = 0; // of a reading
    // There is no early exit, since size must add up all bands to give the distance between two
    // readings. With bands of 50 from 100 and of 20 from 300 and a start of 100, place 305 goes to
    // 100 + 50 + 5 = 155, and a second reading shows it again at 225.
    for (const camera::Band& band : bands) {
        if (place >= band.start && place - band.start < band.size)
            first = start + size + place - band.start;
        size += band.size;
    }
    std::vector<uint32_t> places;
    // A place that no band holds leaves first empty, so the list stays empty and the pixel drops
    // out.
    for (uint32_t reading = 0; first && reading < readings; ++reading)
        places.push_back(*first + reading * size);
    return places;
}

// How far below the rows that were set to be merged a sensor begins to read.
uint32_t MergedRowsLater(const HotPixelGeometry& g)
{
    if (g.parts.Height() <= 1) // nothing is merged
        return 0;
    if (sensor::IsAnyOf(g.sensorId, {sensor::kImx178}))
        return 2;
    const bool isTurned = g.mirrorY && FamilyOf(g.sensorId) == EV76C560;
    return !isTurned ? 0 : IsColorSensorId(g.sensorId) ? 3 : 4;
}

// One pixel can become several, one for each reading of its row, or none when a band list leaves
// out its column or row. It must run before the mirroring, because the bands are given in sensor
// coordinates.
HotpixelList JoinParts(const HotpixelList& sensor, const HotPixelGeometry& g, uint32_t readings)
{
    const uint32_t later = MergedRowsLater(g);
    HotpixelList joined;
    for (const HotPixel& pixel : sensor) {
        const std::vector<uint32_t> columns = PlacesOf(pixel.x, g.parts.columns, g.x, 1);
        // The subtraction is unsigned: a row above the shift wraps to a huge number, which lies in
        // no band of ordinary size.
        for (const uint32_t y : PlacesOf(pixel.y - later, g.parts.rows, g.y, readings)) {
            for (const uint32_t x : columns)
                joined.push_back({static_cast<uint16_t>(x), static_cast<uint16_t>(y)});
        }
    }
    return joined;
}

// ---- For images that the library corrects: coordinates of the image

Mirroring MirroringP001(BoardKind board)
{
    // The order of the tests counts. 0x86 also has the bits of 0x82 and 0x84, so asked later it
    // would end in the next branch and not be mirrored.
    if (board.Has(0x81) || board.Has(0x88) || board.Has(0x86))
        return {0, 0, true, false};
    if (board.IsFamily40() || (board.type & 0x60) == 0x60 || board.Has(0x82) || board.Has(0x84))
        return {};
    return {-2, 0, true, false};
}

// The compact board shows the window as it is. The others cut it out of a larger one, which the sensor turns.
Mirroring MirroringSony(uint16_t id, BoardKind board)
{
    using namespace sensor;
    if (IsAnyOf(id, {kImx174, kImx249}))
        return {}; // the conversion mirrors
    if (IsAnyOf(id, {kImx290}))
        return {-4, 0, true, true};
    if (IsAnyOf(id, {kImx178}))
        return {2, 0, true, true};
    const bool color = IsColorSensorId(id);
    if (board.type == board::kUsb3KB)
        return color ? Mirroring{} : Mirroring{-1, -1, true, true};
    return {-2, color ? 0 : 1, true, true};
}

// Gives the offsets for coordinates that begin at the corner of the window, as MirrorInImage makes
// them. Families that aren't listed are not mirrored here at all, even when the sensor mirrors.
Mirroring MirroringOf(const HotPixelGeometry& g)
{
    const BoardKind board(g.boardType);
    const bool color = IsColorSensorId(g.sensorId);
    const int small40 = board.IsFamily40() ? -2 : 0;
    switch (FamilyOf(g.sensorId)) {
    case MT9D001:
        return color ? Mirroring{-2, 0, true, false} : Mirroring{};
    case MT9V022:
        return {-2, 0, true, false};
    case MT9T001:
        return color && !IsOneOf(g.sensorId, {45, 553}) ? Mirroring{small40, 0, true, false} : Mirroring{};
    case MT9P001:
        return MirroringP001(board);
    case MT9M131:
    case MT9D131:
        return {0, 0, true, false};
    case MT9M001:
        return {small40, 0, !(g.sensorId == 40 && board.type == board::kUsb2Type42), false};
    case MT9J001:
        return {board.IsFamily40() ? 4 : board.IsGige() ? 6 : 0, 0, true, false};
    case EV76C560:
    case EV76C570:
        if (!g.parts.rows.empty()) // line scan turns them where they are
            return {color ? -8 : -7, -1, true, true};
        return color ? Mirroring{-8, -6, true, true} : Mirroring{-7, -5, true, true};
    case Cmosis:
        return {0, -1, false, true};
    case Aptina:
        if (g.boardVariant)
            return {-2, 0, true, false};
        // The offset follows the width: 1280 leaves a rest of 8 and gives 2, and 1288 leaves 4 and
        // gives 6.
        return {g.mirrorX ? 10 - static_cast<int>(g.width % 12) : 0, 0, true, false};
    case SonyImx:
        return MirroringSony(g.sensorId, board);
    case Zent:
        return {-1, -1, true, true};
    default:
        return {};
    }
}

// Moves the origin to the corner of the window and then mirrors. Pixels outside of the window are
// not removed; CorrectPixels passes over those whose coordinates lie beyond the image.
HotpixelList MirrorInImage(const HotpixelList& sensor, const HotPixelGeometry& g, ListOwner owner)
{
    const Mirroring mirroring = MirroringOf(g);
    const BoardKind board(g.boardType);
    // The rows of this family are turned whether or not mirroring is set: with its offset of -1,
    // row 0 of 1088 becomes 1087.
    const bool mirrorY = g.mirrorY || FamilyOf(g.sensorId) == Cmosis;
    const bool raw = camera::IsSensorRawMode(g.colorMode);
    const bool colorCcd =
        (IsCcd(FamilyOf(g.sensorId)) || IsIcx445Or655(g.sensorId)) && IsColorSensorId(g.sensorId);
    // Only the camera's own list is one column off here, so the owner decides. An application's
    // list with the same geometry keeps its columns.
    const bool oneLess = owner == ListOwner::Camera && g.isShownMirrored && raw && colorCcd &&
                         (board.IsFamily40() || board.IsGige());
    HotpixelList image = sensor;
    for (HotPixel& pixel : image) {
        // This comes before the mirroring, because the width counts from the corner of the window.
        pixel.x = static_cast<uint16_t>(pixel.x - g.x);
        pixel.y = static_cast<uint16_t>(pixel.y - g.y);
        if (g.mirrorX && mirroring.x)
            pixel.x = static_cast<uint16_t>(g.width - pixel.x + mirroring.offsetX);
        if (mirrorY && mirroring.y)
            pixel.y = static_cast<uint16_t>(g.height - pixel.y + mirroring.offsetY);
        // Column 0 stays, as one less would wrap to 65535.
        if (oneLess && pixel.x != 0)
            --pixel.x;
    }
    return image;
}

// Takes the scaling that BinningOf has begun and fills in what the sensor needs. Ids without a
// case keep it as it came, with the parity flags from the geometry.
Scaling BinningSony(const HotPixelGeometry& g, uint32_t factorX, uint32_t factorY, Scaling s)
{
    using namespace sensor;
    const bool small = g.boardType == board::kUsb3KB, color64 = g.boardType == board::kUsb3KG;
    const int mirrored = g.mirrorY ? -2 : 0;
    // Parity is only ever switched on here, and only for an axis with factor 2, so a flag that the
    // geometry has set remains.
    const auto keepColors = [&](bool applies) {
        if (applies && factorX == 2)
            s.parityX = true;
        if (applies && factorY == 2)
            s.parityY = true;
    };
    switch (g.sensorId) {
    case Color(kImx174):
    case Color(kImx249):
    case Color(kImx250):
    case Color(kImx264):
    case Color(kImx290):
    case Color(kImx178):
    case Color(kImx252):
    case Color(kImx267):
    case Color(kImx255):
    case Color(kImx287):
        keepColors(color64);
        break;
    case Color(kImx253):
        s.y.before = color64 ? -1 : 0;
        keepColors(color64);
        break;
    case kImx250:
    case kImx264:
        s.y.before = -1;
        break;
    case kImx265:
    case kImx252:
        s.y = {-1, small ? mirrored : 0};
        break;
    case Color(kImx265):
        s.y = {color64 && factorY == 2 ? 0 : -1, small ? mirrored : 0};
        keepColors(color64);
        break;
    case kImx267:
        s.x.after = -2;
        s.y = {-1, -2};
        break;
    case kImx255:
    case kImx253:
    case kImx304:
    case Color(kImx304):
        s.x.after = -2;
        s.y.before = -1;
        break;
    case kImx273:
        s.x.after = -2;
        s.y = {1, g.mirrorY ? 0 : 1};
        break;
    case Color(kImx273): {
        // Is 1 only when neither axis has factor 2 and the rows aren't mirrored. At a vertical
        // factor of 4 and without parity, row 7 then goes to (7 + 1) / 4 - 1 + 1 = 2 and not to 1.
        const int k = factorX != 2 && factorY != 2 && !g.mirrorY;
        s.y = {k, k};
        keepColors(true);
        break;
    }
    }
    return s;
}

// Chooses the offsets for coordinates of the image that MirrorInImage has already turned, which is
// why many depend on the mirroring. The board matters as well, since boards cut the window
// differently for one and the same sensor.
Scaling BinningOf(const HotPixelGeometry& g, uint32_t factorX, uint32_t factorY)
{
    const BoardKind board(g.boardType);
    const bool mirrored = g.mirrorX, color = IsColorSensorId(g.sensorId);
    const bool plain40 =
        board.IsFamily40() && board.type != board::kUsb2Type42 && board.type != board::kUsb2Type45;
    // Family 40 is taken out because its types can pass IsGige too.
    const bool gige = !board.IsFamily40() && board.IsGige();
    Scaling s{.parityX = g.binningKeepsColors, .parityY = g.binningKeepsColors};
    switch (FamilyOf(g.sensorId)) {
    case EV76C560:
    case EV76C570:
        s.x = color ? Offset{-1, 2} : Offset{1, 3};
        break;
    case MT9V022:
        s.x = {1, mirrored};
        s.y = {0, 1};
        break;
    case MT9D131:
        s.x.before = mirrored ? 0 : -1;
        break;
    case MT9P001:
        if (IsP001WithOwnOffsets(g.sensorId)) {
            // Holds for 0x81 and 0x88 but not for 0x82, unlike the test of the same name in
            // SubsamplingOf.
            const bool isShifted =
                !board.IsFamily40() && board.Has(0x80) && !(board.type & 6) && (board.type & 9);
            s.x = isShifted && mirrored ? Offset{2, 2} : Offset{1, 0};
        } else if (g.boardVariant)
            s.x = mirrored ? Offset{2, 2} : Offset{1, 0};
        else
            s.x.before = mirrored ? 0 : 1;
        break;
    case MT9T001:
        if (!color || g.sensorId == 553)
            break;
        if (factorX == 3)
            s.x = mirrored ? Offset{-2, 0} : Offset{3, 2};
        else if (mirrored && plain40)
            s.x = {0, 2};
        else
            s.x = mirrored && gige ? Offset{2, 4} : Offset{1, 0};
        break;
    case MT9J001:
        if (mirrored && board.IsFamily40())
            s.x = {-2, 2};
        else
            s.x = mirrored && gige ? Offset{0, 4} : Offset{1, 0};
        break;
    case Aptina:
        s.x.before = mirrored ? 0 : 1;
        break;
    case ICX204:
    case ICX424:
    case ICX414:
    case ICX274:
        // At factor 2 row 10 goes to 5 and then to 4. The cases below share the treatment of the
        // columns, hence the fallthrough.
        s.y.after = factorY == 2 ? -1 : 0;
        [[fallthrough]];
    case ICX415:
    case ICX205:
        // This replaces the flag from the geometry: at factor 2 a mono sensor of these families
        // never keeps parity.
        if (factorX == 2)
            s.parityX = color;
        break;
    case Tb3:
        if (IsIcx445Or655(g.sensorId))
            s.x.after = -1;
        break;
    case SonyImx:
        return BinningSony(g, factorX, factorY, s);
    default:
        break;
    }
    return s;
}

// The offsets are meant for factor 2, the only one that MapPixels passes on with them. No entry
// sets parity.
Scaling SubsamplingOf(const HotPixelGeometry& g)
{
    const BoardKind board(g.boardType);
    const bool mirrored = g.mirrorX;
    const bool plain40 =
        board.IsFamily40() && board.type != board::kUsb2Type42 && board.type != board::kUsb2Type45;
    const bool gige = !board.IsFamily40() && board.IsGige();
    switch (FamilyOf(g.sensorId)) {
    case MT9V022:
    case Cmosis:
    case Python:
        return {{1, 1}, {1, 1}};
    case MT9D131:
        return {{mirrored, mirrored}, {1, 1}};
    case MT9M131:
        return {mirrored ? Offset{1, 2} : Offset{2, 0}, {-1, 0}};
    case MT9P001:
        if (IsP001WithOwnOffsets(g.sensorId)) {
            // Here 0x82 is shifted as well, because only bit 4 rules a board out.
            const bool isShifted =
                !board.IsFamily40() && board.Has(0x80) && !(board.type & 4) && (board.type & 11);
            return {isShifted && mirrored ? Offset{1, 1} : Offset{}, {-1, 0}};
        }
        return {mirrored ? Offset{1, g.boardVariant} : Offset{}, {-1, 0}};
    case MT9M001:
        return {{mirrored ? (board.IsFamily40() ? 1 : gige ? -1 : 0) : 0, 0}, {-1, 0}};
    case MT9T001:
        if (!IsColorSensorId(g.sensorId))
            return {};
        return {!mirrored ? Offset{} : plain40 ? Offset{1, 1} : gige ? Offset{1, 2} : Offset{}, {-1, 0}};
    case MT9J001:
        return {!mirrored            ? Offset{}
                : board.IsFamily40() ? Offset{1, 3}
                : gige               ? Offset{1, 4}
                                     : Offset{},
                {1, 1}};
    case Aptina:
        return {{mirrored, 0}, {-1, 0}};
    case SonyImx:
        return {{-1, 0}, {-1, 0}};
    default:
        return {};
    }
}

// ---- For cameras that correct by themselves: coordinates of the sensor

Mirroring DeviceMirroringOf(const HotPixelGeometry& g)
{
    const uint16_t id = g.sensorId;
    switch (FamilyOf(id)) {
    case MT9P001:
        // Ids up to 57 are turned whenever the image is mirrored, later ones only when the sensor
        // itself mirrors.
        return id <= 57 ? Mirroring{0, 0, true, false} : Mirroring{0, 0, g.sensorMirrorsX, false};
    case MT9V022:
        return {-2, 0, true, false};
    case MT9J001:
        return {6, 0, true, false};
    case EV76C560:
    case EV76C570:
    case Cmosis:
        return MirroringOf(g);
    case SonyImx:
        if (!sensor::IsAnyOf(id, {sensor::kImx174, sensor::kImx249}))
            return MirroringSony(id, BoardKind(g.boardType));
        // These two sensors depend on sensorMirrorsX alone, while for images MirroringSony leaves
        // them unturned.
        [[fallthrough]];
    default:
        return {0, 0, g.sensorMirrorsX, false};
    }
}

// Turns a coordinate within its window but leaves it in sensor coordinates. From start 100 with
// size 640 and offset -2, 110 lies 10 inside, the rest is 630, and the result is 728.
void MirrorInside(uint16_t& value, uint32_t start, uint32_t size, int offset)
{
    const auto inside = static_cast<int16_t>(value - start);
    const auto rest = static_cast<int16_t>(size - inside);
    // The signed casts make places before the window negative, so they keep their value, as do
    // those behind it. The very first column or row stays as well.
    if (inside > 0 && rest > 0)
        value = static_cast<uint16_t>(start + rest + offset);
}

// Unlike MirrorInImage it keeps the origin of the sensor. The step of one column depends on the
// Bayer image and not on who owns the list.
HotpixelList MirrorOnSensor(const HotpixelList& sensor, const HotPixelGeometry& g)
{
    const Mirroring mirroring = DeviceMirroringOf(g);
    const bool mirrorY = g.mirrorY || FamilyOf(g.sensorId) == Cmosis;
    const bool oneLess = g.isBayer && g.isShownMirrored && camera::IsSensorRawMode(g.colorMode);
    HotpixelList image = sensor;
    for (HotPixel& pixel : image) {
        if (g.mirrorX && mirroring.x)
            MirrorInside(pixel.x, g.x, g.width, mirroring.offsetX);
        if (mirrorY && mirroring.y)
            MirrorInside(pixel.y, g.y, g.height, mirroring.offsetY);
        if (oneLess && pixel.x != 0)
            --pixel.x;
    }
    return image;
}

// The counterpart of BinningOf for places that still count from the corner of the sensor. The
// offsets differ for several families, so a change in one table doesn't carry over to the other.
Scaling DeviceBinningOf(const HotPixelGeometry& g, uint32_t factorY)
{
    const bool mirrored = g.mirrorX, color = IsColorSensorId(g.sensorId);
    using namespace sensor;
    Scaling s{.parityX = g.binningKeepsColors, .parityY = g.binningKeepsColors};
    switch (FamilyOf(g.sensorId)) {
    case MT9T001:
        if (color)
            s.x = mirrored ? Offset{-2, 2} : Offset{1, 0};
        break;
    case MT9P001:
        s.x.before = mirrored && !IsP001WithOwnOffsets(g.sensorId) ? -2 : 1;
        break;
    case MT9V022:
        s.x = {1, mirrored};
        s.y = {0, 1};
        break;
    case MT9D131:
        s.x.before = mirrored ? 0 : -1;
        break;
    case MT9J001:
        s.x = mirrored ? Offset{-4, 2} : Offset{1, 0};
        break;
    case EV76C560:
    case EV76C570:
        s.x = color ? Offset{-1, 2} : Offset{1, 3};
        break;
    case ICX204:
    case ICX424:
    case ICX414:
    case ICX274:
        s.y.after = factorY == 2 ? -1 : 0;
        [[fallthrough]];
    case ICX415:
    case ICX205:
        // The columns keep their unbinned numbers for these families, and only the rows are
        // divided.
        s.mapX = false;
        break;
    case Tb3:
        if (IsIcx445Or655(g.sensorId))
            s.x.after = -1;
        break;
    case SonyImx:
        if (!IsAnyOf(g.sensorId, {kImx174, kImx249, kImx290, kImx178}))
            s.y.before = -1;
        break;
    default:
        break;
    }
    return s;
}

// Changes the list in place. Factor 1 must be skipped, because Scale would still add the offset
// that follows the division.
void ScaleAll(HotpixelList& list, const Scaling& scaling, uint32_t factorX, uint32_t factorY)
{
    for (HotPixel& pixel : list) {
        if (factorX != 1 && scaling.mapX)
            pixel.x = Scale(pixel.x, factorX, scaling.x, scaling.parityX);
        if (factorY != 1)
            pixel.y = Scale(pixel.y, factorY, scaling.y, scaling.parityY);
    }
}

}

// Decides which path MapPixels takes. Even when the camera corrects, family 40 and boards such as
// 0x81 or 0x82 get image coordinates, while 0x88 keeps those of the sensor.
bool HotPixelGeometry::KeepsSensorCoordinates() const
{
    const bool isOlderGige = (boardType & 0x80) && (boardType & 0x07);
    return correctedInCamera && !BoardKind(boardType).IsFamily40() && !isOlderGige;
}

// Width and height must count unbinned pixels, since mirroring comes before the division. Mirrored
// MT9V022 with binning 2, a window from column 100 and a width of 640: column 110 becomes 10, then
// 640 - 10 - 2 = 628, then (628 + 1) / 2 - 1 + 1 = 314.
HotpixelList MapPixels(const HotpixelList& sensor, const HotPixelGeometry& g, ListOwner owner)
{
    const uint32_t binX = camera::FactorX(g.binning), binY = camera::FactorY(g.binning);
    const uint32_t skipX = camera::FactorX(g.subsampling);
    const uint32_t skipY = camera::FactorY(g.subsampling);
    if (g.KeepsSensorCoordinates()) {
        const bool keep = g.subsamplingKeepsColors;
        constexpr uint32_t kOne = 1; // it corrects each reading
        HotpixelList image = MirrorOnSensor(JoinParts(sensor, g, kOne), g);
        ScaleAll(image, DeviceBinningOf(g, binY), binX, binY);
        // Subsampling needs no table on this path: each factor is divided out without offsets, and
        // only the colors may be kept.
        ScaleAll(image, {.parityX = keep, .parityY = keep}, skipX, skipY);
        return image;
    }
    HotpixelList image = MirrorInImage(JoinParts(sensor, g, g.readings), g, owner);
    ScaleAll(image, BinningOf(g, binX, binY), binX, binY);
    // Other factors leave the pixels where they are.
    ScaleAll(image, SubsamplingOf(g), skipX == 2 ? 2 : 1, skipY == 2 ? 2 : 1);
    return image;
}
