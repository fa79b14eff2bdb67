// Features that a camera may lack, or may not allow at the moment. That is no failure here; what the SDK
// refuses, and a node of another kind, still throw.
#pragma once

#include "zent/nodes.h"

#include <optional>

namespace virtual_device::zent {

using ::zent::core::NodeMap;
using ::zent::core::nodes::BooleanNode;
using ::zent::core::nodes::CommandNode;
using ::zent::core::nodes::EnumerationEntryNode;
using ::zent::core::nodes::EnumerationNode;
using ::zent::core::nodes::FloatNode;
using ::zent::core::nodes::IntegerNode;
using ::zent::core::nodes::Node;
using ::zent::core::nodes::NodeAccessStatus;
using ::zent::core::nodes::RegisterNode;
using ::zent::core::nodes::StringNode;

template <class Kind>
std::optional<Kind> FindIfPresent(const NodeMap& map, const std::string& name)
{
    if (!map.HasNode(name))
        return std::nullopt;
    return map.FindNodeAs<Kind>(name);
}

template <class Kind>
using ValueOf = decltype(std::declval<Kind>().Value());

template <class Kind>
std::optional<ValueOf<Kind>> ReadIfPresent(const NodeMap& map, const std::string& name)
{
    const auto node = FindIfPresent<Kind>(map, name);
    return node ? std::optional(node->Value()) : std::nullopt;
}

template <class Kind>
std::optional<ValueOf<Kind>> ReadIfReadable(const NodeMap& map, const std::string& name)
{
    const auto node = FindIfPresent<Kind>(map, name);
    return node && node->IsReadable() ? std::optional(node->Value()) : std::nullopt;
}

// For what the camera must have.
void SetEnumerationEntry(const NodeMap& map, const std::string& name, const std::string& entry);

// These answer whether they wrote.
bool TrySetBoolean(const NodeMap& map, const std::string& name, bool value);
bool TrySetEnumerationEntry(const NodeMap& map, const std::string& name, const std::string& entry);
bool SetFloatClamped(const NodeMap& map, const std::string& name, double value);
bool SetIntegerClamped(const NodeMap& map, const std::string& name, int64_t value);

// The symbolic values, in the camera's order, less those that are not available.
std::vector<std::string> AvailableEntries(const EnumerationNode& node);

// As the formats tell: "None", "BayerRG" and so on, like in "PixelColorFilter".
std::string ColorFilterOf(const NodeMap& map);
bool HasColorSensor(const NodeMap& map);

// Whether the node can't be written now; stopping the acquisition may help.
bool IsNodeLocked(const Node& node);

}
