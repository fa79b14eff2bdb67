// Which pixels of the sensor make the image: area, binning, subsampling and mirror.
#include "virtual_device/sensor.h"

#include "camera/factors.h"

#include <algorithm>
#include <bit>
#include <numeric>

using camera::FactorBits;
using zent::core::nodes::NodeIncrementType;

namespace virtual_device::zent {
namespace {

// ---- Area

int64_t RoundDown(int64_t value, int64_t step)
{
    // For values from 0 on; the step must not be 0, which StepOf sees to.
    return value - value % step;
}

int64_t StepOf(const IntegerNode& node) // some tell none, or absurd ones
{
    // A step of 0 would end in a division by zero, and the upper limit keeps the common multiples
    // with kStepX and kStepY within int64_t.
    return std::clamp<int64_t>(node.Increment(), 1, INT32_MAX);
}

// Offset and size leave room for each other, so another size is set at the first place. A move keeps the
// size, which a camera doesn't let change while it sends images. Where sizes have greater steps than places,
// an area may end behind the greatest size.
void Place(const IntegerNode& offset, const IntegerNode& size, int64_t first, int64_t length)
{
    if (length != size.Value()) {
        // The maximum of the size depends on the offset. On a sensor 1920 wide with the offset at
        // 640, a width of 1600 would exceed the limit of 1280; with the offset at 0 it fits.
        offset.SetValue(offset.Minimum());
        Require(length <= size.Maximum());
        size.SetValue(length);
    }
    // A place between two steps moves down, so 13 with a step of 8 becomes 8. The limit is read
    // only now, because the new size has changed it.
    const int64_t place = RoundDown(first, StepOf(offset));
    Require(place <= offset.Maximum());
    offset.SetValue(place);
}

void ShowAll(const IntegerNode& offset, const IntegerNode& size)
{
    // The offset goes first, as the maximum read next covers only the room that the offset leaves.
    offset.SetValue(offset.Minimum());
    size.SetValue(size.Maximum());
}

// ---- Binning and subsampling

struct FactorFeature
{
    const char* name;
    // Which of a table row's two bits stands for the factor in this direction.
    uint32_t FactorBits::*direction;
};
using FactorFeatures = FactorFeature[2];

// SetBinning and SetSubsampling take the horizontal feature by index 0 and the vertical one by
// index 1, so the order matters.
constexpr FactorFeatures kBinning = {{"BinningHorizontal", &FactorBits::horizontal},
                                     {"BinningVertical", &FactorBits::vertical}};
constexpr FactorFeatures kSubsampling = {{"DecimationHorizontal", &FactorBits::horizontal},
                                         {"DecimationVertical", &FactorBits::vertical}};

void RequireEither(const NodeMap& map, const FactorFeatures& features)
{
    Require(map.HasNode(features[0].name) || map.HasNode(features[1].name), kNotSupported);
}

uint32_t ModeOf(const NodeMap& map, const FactorFeatures& features)
{
    RequireEither(map, features);
    uint32_t mode = 0;
    for (const auto& [name, direction] : features) {
        // A direction that the camera lacks or doesn't let read counts as factor 1, so the other
        // one can still be told.
        const int64_t factor = ReadIfReadable<IntegerNode>(map, name).value_or(1);
        mode |= camera::FindFactor(&FactorBits::factor, static_cast<uint32_t>(factor)).*direction;
    }
    return mode;
}

// A feature with a fixed step may take less than its limits promise, but it takes the powers of two.
bool Takes(const IntegerNode& node, const std::vector<int64_t>& listed, uint32_t factor)
{
    // With limits of 1 to 4 and a fixed step, 2 and 4 are taken on trust, but 3 only if the camera
    // lists it.
    return std::ranges::count(listed, factor) != 0 ||
           (std::has_single_bit(factor) && node.IncrementType() == NodeIncrementType::Fixed &&
            factor >= node.Minimum() && factor <= node.Maximum());
}

uint32_t SupportedModes(const NodeMap& map, const FactorFeatures& features)
{
    RequireEither(map, features);
    uint32_t modes = 0;
    for (const auto& [name, direction] : features) {
        const auto node = FindIfPresent<IntegerNode>(map, name);
        if (!node || !node->IsReadable())
            continue;
        const std::vector<int64_t> listed = node->ValidValues();
        for (const FactorBits& row : camera::kFactorBits) {
            if (Takes(*node, listed, row.factor))
                modes |= row.*direction;
        }
    }
    return modes;
}

}

// ---- Area

int Sensor::SetAoi(const Rect& area, bool)
{
    return Answer([&] {
        const IntegerNode x = Needed<IntegerNode>("OffsetX"), y = Needed<IntegerNode>("OffsetY");
        const IntegerNode width = Needed<IntegerNode>("Width"), height = Needed<IntegerNode>("Height");
        // Read before any change, so that a failure in either direction can bring back the whole
        // former area.
        const int64_t formerX = x.Value(), formerWidth = width.Value();
        const int64_t formerY = y.Value(), formerHeight = height.Value();
        const int code = Guarded([&] {
            // An area below the camera's minimum is enlarged instead of refused. Place itself
            // finds out whether this is only a move, so the method's second parameter isn't
            // needed.
            Place(x, width, area.x0, std::max<int64_t>(area.width(), width.Minimum()));
            Place(y, height, area.y0, std::max<int64_t>(area.height(), height.Minimum()));
        });
        if (code != kSuccess) { // the first failure counts
            // Each direction is guarded on its own: a failure to restore the width doesn't keep
            // the height from being restored.
            Guarded([&] { Place(x, width, formerX, formerWidth); });
            Guarded([&] { Place(y, height, formerY, formerHeight); });
        }
        // Hands the code on to Answer, which for kException runs all this once more, now from the
        // restored area.
        Check(code);
    });
}

int Sensor::ShowWholeSensor()
{
    return Answer([&] {
        ShowAll(Needed<IntegerNode>("OffsetX"), Needed<IntegerNode>("Width"));
        ShowAll(Needed<IntegerNode>("OffsetY"), Needed<IntegerNode>("Height"));
    });
}

int Sensor::GetAoi(Rect* area)
{
    return Answer([&] {
        const auto word = [&](const char* name, int64_t (IntegerNode::*limit)() const) {
            return static_cast<uint32_t>((Needed<IntegerNode>(name).*limit)());
        };
        // Rect includes its last pixel, so a width of 1280 from 0 ends at 1279. The maximum width
        // is what the present offset leaves, although the area is told from the smallest offset.
        const uint32_t x = word("OffsetX", &IntegerNode::Minimum), y = word("OffsetY", &IntegerNode::Minimum);
        const uint32_t width = word("Width", &IntegerNode::Maximum);
        const uint32_t height = word("Height", &IntegerNode::Maximum);
        *area = {x, y, x + width - 1, y + height - 1};
    });
}

int Sensor::GetSensorAoiAbsolute(Rect* area)
{
    return Answer([&] {
        const auto offset = [&](const char* name) {
            return static_cast<uint32_t>(Needed<IntegerNode>(name).Value());
        };
        const auto size = [&](const char* name, int64_t step) {
            const IntegerNode node = Needed<IntegerNode>(name);
            // The size has to fit the camera's step and the library's. With a camera step of 1 and
            // kStepX of 4, a width of 1923 is told as 1920.
            return static_cast<uint32_t>(RoundDown(node.Value(), std::lcm(StepOf(node), step)));
        };
        const uint32_t x = offset("OffsetX"), y = offset("OffsetY");
        const uint32_t width = size("Width", kStepX), height = size("Height", kStepY);
        *area = {x, y, x + width - 1, y + height - 1};
    });
}

int Sensor::Limit(uint32_t* value, const char* feature, int64_t (IntegerNode::*limit)() const) const
{
    // A feature that is missing throws before the assignment, so the caller's value then stays as
    // it was.
    return Answer([&] { *value = static_cast<uint32_t>((Needed<IntegerNode>(feature).*limit)()); });
}

int Sensor::Step(uint32_t* value, const char* feature, int64_t step) const
{
    // The smallest step that suits both sides: 6 of the camera and 4 of the library give 12, while
    // 1 and 4 give 4.
    return Answer(
        [&] { *value = static_cast<uint32_t>(std::lcm(StepOf(Needed<IntegerNode>(feature)), step)); });
}

// ---- Binning and subsampling

int Sensor::GetBinning(uint32_t* mode)
{
    *mode = 0;
    // The 0 written before stays when this fails. SetSubsampling and GetSupportedSubsampling rely
    // on that: they ignore the code and take 0 as no binning.
    return Answer([&] { *mode = ModeOf(Features(), kBinning); });
}

int Sensor::GetSubsampling(uint32_t* mode)
{
    *mode = 0;
    return Answer([&] { *mode = ModeOf(Features(), kSubsampling); });
}

int Sensor::GetSupportedBinning(uint32_t* modes)
{
    uint32_t subsampling = 0;
    *modes = 0;
    GetSubsampling(&subsampling);
    // As long as subsampling is on, no binning is offered. A camera without subsampling has left
    // the 0 and gets asked.
    return subsampling ? kNotSupported : Answer([&] { *modes = SupportedModes(Features(), kBinning); });
}

int Sensor::GetSupportedSubsampling(uint32_t* modes)
{
    uint32_t binning = 0;
    *modes = 0;
    GetBinning(&binning);
    return binning ? kNotSupported : Answer([&] { *modes = SupportedModes(Features(), kSubsampling); });
}

// A camera that has refused a factor would also refuse the one that it has kept.
void Sensor::SetFactor(const IntegerNode& node, int64_t factor)
{
    // An equal factor also spares the camera the stop that WriteStopped may need.
    if (node.Value() != factor)
        WriteStopped(node, [&] { node.SetValue(factor); });
}

// Some cameras change both factors together. So a direction that ends comes first: it would take the other
// one along.
int Sensor::SetBinning(uint32_t mode)
{
    uint32_t subsampling = 0;
    if (GetSubsampling(&subsampling); subsampling != 0)
        return kNotSupported;
    return Answer([&] {
        Require(!IsAt("SensorOperationMode", "Linescan") && !IsOn("SequencerMode"), kFailure);
        RequireEither(Features(), kBinning);
        const auto horizontal = FindIfPresent<IntegerNode>(Features(), kBinning[0].name);
        const auto vertical = FindIfPresent<IntegerNode>(Features(), kBinning[1].name);
        const int64_t x = camera::FactorX(mode), y = camera::FactorY(mode);

        // On a camera that couples both, going from 2 by 2 to 2 by 1 first brings both to 1. Then
        // the horizontal 2 takes the vertical one along, which the check below reports. In the
        // other order the horizontal factor would be lost at the end.
        if (vertical && y == 1)
            SetFactor(*vertical, 1);
        // Read after the step above, so that a difference later can only come from the horizontal
        // write.
        const int64_t formerVertical = vertical ? vertical->Value() : 1;
        if (horizontal)
            SetFactor(*horizontal, x);
        // With x at 1 nothing is reported yet, since the vertical factor is set next and may take
        // the horizontal one along. From 1 by 1 to 1 by 2, such a camera ends at 2 by 2 and the
        // last check gives kVerticalForBoth.
        Require(x == 1 || !vertical || vertical->Value() == formerVertical, kHorizontalForBoth);
        if (vertical)
            SetFactor(*vertical, y);
        Require(!horizontal || horizontal->Value() == x, kVerticalForBoth);
    });
}

int Sensor::SetSubsampling(uint32_t mode)
{
    uint32_t binning = 0;
    if (GetBinning(&binning); binning != 0)
        return kNotSupported;
    return Answer([&] {
        Require(!IsOn("SequencerMode"), kFailure);
        // A line scan still allows horizontal subsampling, whereas SetBinning refuses every mode
        // there.
        Require(camera::FactorY(mode) == 1 || !IsAt("SensorOperationMode", "Linescan"), kFailure);
        RequireEither(Features(), kSubsampling);
        // A direction that is missing is passed over, as RequireEither has made sure of one at
        // least.
        if (const auto horizontal = FindIfPresent<IntegerNode>(Features(), kSubsampling[0].name))
            SetFactor(*horizontal, camera::FactorX(mode));
        if (const auto vertical = FindIfPresent<IntegerNode>(Features(), kSubsampling[1].name))
            SetFactor(*vertical, camera::FactorY(mode));
    });
}

// ---- Mirror

// Whether it could once: a camera that is gone or sends images may not take it now, and a mirror of the
// library would add to the camera's.
bool Sensor::IsMirrorX()
{
    const auto takes = [&](const char* name) {
        const auto node = FindIfPresent<BooleanNode>(Features(), name);
        return node && node->IsWritable();
    };
    // Only a yes is kept. After a no or a failure the camera is asked again at the next call, and
    // both directions must be writable for a yes.
    if (!m_state.mirrors)
        Answer([&] { m_state.mirrors = takes("ReverseX") && takes("ReverseY"); });
    return m_state.mirrors;
}

int Sensor::SetMirror(uint32_t mode)
{
    return Answer([&] {
        const BooleanNode x = Needed<BooleanNode>("ReverseX"), y = Needed<BooleanNode>("ReverseY");
        const auto set = [](const BooleanNode& node, bool mirrored) {
            // A direction that is right already isn't written, so a locked node matters only when
            // it has to change.
            if (node.Value() != mirrored)
                node.SetValue(mirrored);
        };
        set(x, mode & VY_MIRROR_LEFT_RIGHT);
        set(y, mode & VY_MIRROR_UP_DOWN);
        // Kept only after both directions have been set, because GetMirror gives it out while the
        // camera is starting.
        m_state.mirror = mode;
    });
}

// A camera that has come back has forgotten its own.
int Sensor::GetMirror(uint32_t* mode)
{
    *mode = m_starting ? m_state.mirror : 0;
    // While starting, the remembered mode is given without asking the camera. Otherwise the camera
    // decides, and a failure leaves the mode at 0.
    return m_starting ? kSuccess : Answer([&] {
        const BooleanNode x = Needed<BooleanNode>("ReverseX"), y = Needed<BooleanNode>("ReverseY");
        *mode = (x.Value() ? VY_MIRROR_LEFT_RIGHT : 0) | (y.Value() ? VY_MIRROR_UP_DOWN : 0);
    });
}

}
