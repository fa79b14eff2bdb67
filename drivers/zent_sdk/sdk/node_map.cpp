#include "drivers/zent_sdk/sdk/node_map.h"

#include <algorithm>
#include <utility>

namespace zent_sim {
namespace {

constexpr std::string_view kEntryPrefix = "EnumEntry_";

enum IncrementKind : int32_t
{
    FixedIncrement = 1,
    ListOfValues = 2,
};

}

Node::Node(NodeMap& map, Feature& feature, std::string symbol)
    : map(map), feature(feature), symbol(std::move(symbol))
{
}

std::string Node::Name() const
{
    return symbol.empty() ? feature.name : std::string(kEntryPrefix) + feature.name + '_' + symbol;
}

ZENT_NODE_TYPE Node::Type() const
{
    return symbol.empty() ? feature.type : ZENT_NODE_TYPE_ENUMERATION_ENTRY;
}

Node& Node::As(ZENT_NODE_TYPE type)
{
    if (Type() != type)
        throw Failure(ZENT_RETURN_CODE_INVALID_CAST, Name() + " is of another kind");
    return *this;
}

Access Node::AccessStatus() const
{
    const Features& features = map.Reach(false);
    if (symbol.empty())
        return features.AccessOf(feature);
    const Feature::Entry* entry = feature.FindEntry(symbol);
    return entry ? entry->access : Access::NotImplemented;
}

std::vector<Node*> Node::InvalidatingNodes() const
{
    std::vector<std::string> names = feature.selectors;
    if (feature.locked)
        names.push_back("TLParamsLocked");
    std::vector<Node*> nodes;
    for (const std::string& name : names) {
        if (Node* node = map.Find(name))
            nodes.push_back(node);
    }
    return nodes;
}

Value Node::Read() const
{
    return map.Reach(false).Read(feature);
}

void Node::Write(const Value& value)
{
    map.Reach(true).Write(feature, value);
    Notify<ZENT_NODE_CHANGED>(Event::Changed,
                              [node = ToHandle()](auto callback, void* context) { callback(node, context); });
}

void Node::Execute()
{
    if (!feature.takesTime)
        return Write(1);
    map.Reach(true).CheckWritable(feature);
    feature.isUnderWay = true;
}

void Node::WaitUntilDone()
{
    map.Reach(false);
    if (std::exchange(feature.isUnderWay, false))
        Write(1);
}

Limits Node::Range() const
{
    return map.Reach(false).LimitsOf(feature);
}

int32_t Node::IncrementType() const
{
    return feature.validValues.empty() ? FixedIncrement : ListOfValues;
}

Node& Node::Entry(const std::string& wanted) const
{
    if (!feature.FindEntry(wanted))
        throw Failure(ZENT_RETURN_CODE_NOT_FOUND, feature.name + " has no entry " + wanted);
    return map.NodeOf(feature, wanted);
}

Node& Node::EntryByValue(int64_t value) const
{
    const auto entry = std::ranges::find(feature.entries, value, &Feature::Entry::value);
    return Entry(entry == feature.entries.end() ? std::to_string(value) : entry->symbol);
}

NodeMap::NodeMap(std::shared_ptr<Features> features, std::function<void(bool)> check)
    : m_features(std::move(features)), m_check(std::move(check))
{
}

Features& NodeMap::Reach(bool write) const
{
    m_check(write);
    return *m_features;
}

Node& NodeMap::NodeOf(Feature& feature, const std::string& symbol)
{
    return m_nodes.try_emplace({&feature, symbol}, *this, feature, symbol).first->second;
}

std::vector<Node*> NodeMap::Nodes()
{
    std::vector<Node*> nodes;
    for (Feature& feature : m_features->All()) {
        if (feature.hidden)
            continue;
        nodes.push_back(&NodeOf(feature));
        for (const Feature::Entry& entry : feature.entries)
            nodes.push_back(&NodeOf(feature, entry.symbol));
    }
    return nodes;
}

Node* NodeMap::Find(const std::string& name)
{
    if (name.starts_with(kEntryPrefix)) {
        const std::vector<Node*> nodes = Nodes();
        const auto found = std::ranges::find(nodes, name, &Node::Name);
        return found == nodes.end() ? nullptr : *found;
    }
    Feature* feature = m_features->Find(name);
    return feature && !feature->hidden ? &NodeOf(*feature) : nullptr;
}

void NodeMap::Lock()
{
    Turn::WaitFor([&] { return m_locks == 0 || m_holder == std::this_thread::get_id(); });
    m_holder = std::this_thread::get_id();
    ++m_locks;
}

void NodeMap::Unlock()
{
    if (m_locks == 0 || m_holder != std::this_thread::get_id())
        throw Failure(ZENT_RETURN_CODE_BAD_ACCESS, "This thread has not locked the node map");
    --m_locks;
    Turn::WakeAll();
}

void NodeMap::AddLeftovers(std::vector<std::string>& names) const
{
    names.insert(names.end(), m_locks, "NodeMap_Lock");
}

}
