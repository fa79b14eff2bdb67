/*
 * Reads and writes camera features by name, with the checks that keep a missing or locked feature
 * from becoming an exception. The Try and Clamped setters go through FindIfWritable and answer
 * false if there is nothing to write to, while SetEnumerationEntry leaves failures to the SDK. The
 * other functions draw conclusions from nodes: the colour filter from the names of the pixel
 * formats, and a lock from the access status or the transport layer's lock.
 */
#include "virtual_device/features.h"

#include <algorithm>

namespace virtual_device::zent {
namespace {

template <class Kind>
std::optional<Kind> FindIfWritable(const NodeMap& map, const std::string& name)
{
    auto node = FindIfPresent<Kind>(map, name);
    return node && node->IsWritable() ? node : std::nullopt;
}

// Limits the value to what the node allows now: with 16 to 100, 120 is written as 100 and 5 as 16.
// The result is true even if the value was changed.
template <class Kind>
bool SetClamped(const NodeMap& map, const std::string& name, ValueOf<Kind> value)
{
    const auto node = FindIfWritable<Kind>(map, name);
    if (!node)
        return false;
    const auto minimum = node->Minimum();
    const auto maximum = node->Maximum();
    node->SetValue(value > maximum ? maximum : std::max(value, minimum));
    return true;
}

bool IsTransportLock(const Node& node)
{
    // The kind is tested before the conversion to an IntegerNode, and readability before the value
    // is read.
    return node.Name() == "TLParamsLocked" && node.Is<IntegerNode>() && node.IsReadable() &&
           IntegerNode(node).Value() != 0;
}

}

void SetEnumerationEntry(const NodeMap& map, const std::string& name, const std::string& entry)
{
    map.FindNodeAs<EnumerationNode>(name).SetCurrentEntry(entry);
}

bool TrySetBoolean(const NodeMap& map, const std::string& name, bool value)
{
    const auto node = FindIfWritable<BooleanNode>(map, name);
    if (node)
        node->SetValue(value);
    return node.has_value();
}

bool TrySetEnumerationEntry(const NodeMap& map, const std::string& name, const std::string& entry)
{
    const auto node = FindIfWritable<EnumerationNode>(map, name);
    if (!node || !node->HasEntry(entry))
        return false;
    // An entry can exist in the list and yet not be usable now, so its own access is tested as
    // well as the node's.
    const EnumerationEntryNode wanted = node->FindEntry(entry);
    if (!wanted.IsReadable() && !wanted.IsWritable())
        return false;
    node->SetCurrentEntry(entry);
    return true;
}

bool SetFloatClamped(const NodeMap& map, const std::string& name, double value)
{
    return SetClamped<FloatNode>(map, name, value);
}

bool SetIntegerClamped(const NodeMap& map, const std::string& name, int64_t value)
{
    return SetClamped<IntegerNode>(map, name, value);
}

std::vector<std::string> AvailableEntries(const EnumerationNode& node)
{
    std::vector<std::string> names;
    for (const EnumerationEntryNode& entry : node.Entries()) {
        if (entry.AccessStatus() != NodeAccessStatus::NotAvailable)
            names.push_back(entry.SymbolicValue());
    }
    return names;
}

std::string ColorFilterOf(const NodeMap& map)
{
    if (const auto formats = FindIfPresent<EnumerationNode>(map, "PixelFormat")) {
        for (const EnumerationEntryNode& entry : formats->Entries()) {
            const std::string name = entry.SymbolicValue();
            // The first Bayer format decides, and its first 7 letters name the filter: "BayerRG12"
            // gives "BayerRG". Entries count here even when they aren't available, unlike in
            // AvailableEntries.
            if (name.starts_with("Bayer"))
                return name.substr(0, std::string_view("BayerRG").size());
        }
    }
    return "None";
}

bool HasColorSensor(const NodeMap& map)
{
    return ColorFilterOf(map) != "None";
}

bool IsNodeLocked(const Node& node)
{
    // The transport lock is looked for among the nodes that invalidate this one, and settles the
    // matter before the node's own status is asked.
    if (std::ranges::any_of(node.InvalidatingNodes(), IsTransportLock))
        return true;
    const NodeAccessStatus status = node.AccessStatus();
    return status == NodeAccessStatus::NotAvailable || status == NodeAccessStatus::ReadOnly;
}

}
