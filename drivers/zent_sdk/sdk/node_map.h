// A module's features as the SDK hands them out.
#pragma once

#include "drivers/zent_sdk/camera/features.h"
#include "drivers/zent_sdk/sdk/objects.h"

#include <thread>

namespace zent_sim {

class NodeMap;

// A feature, or one of its entries.
class Node : public Object
{
public:
    Node(NodeMap& map, Feature& feature, std::string symbol);

    std::string Name() const;
    ZENT_NODE_TYPE Type() const;
    Node& As(ZENT_NODE_TYPE type); // throws for another
    Access AccessStatus() const;
    std::vector<Node*> InvalidatingNodes() const;

    Value Read() const;
    void Write(const Value& value);
    void Execute();
    void WaitUntilDone();
    Limits Range() const;
    int32_t IncrementType() const;

    Node& Entry(const std::string& symbol) const;
    Node& EntryByValue(int64_t value) const;

    NodeMap& map;
    Feature& feature;
    const std::string symbol; // of an entry
};

class NodeMap : public Object
{
public:
    // `check` throws when the module can't be reached, or not be written to.
    NodeMap(std::shared_ptr<Features> features, std::function<void(bool write)> check);

    Features& Reach(bool write) const;
    std::vector<Node*> Nodes();
    Node* Find(const std::string& name);
    Node& NodeOf(Feature& feature, const std::string& symbol = {});

    void Lock(); // keeps out other threads that lock
    void Unlock();

    void AddLeftovers(std::vector<std::string>& names) const override;

private:
    std::shared_ptr<Features> m_features;
    std::function<void(bool write)> m_check;
    std::map<std::pair<const Feature*, std::string>, Node> m_nodes; // made when first asked for
    std::thread::id m_holder;
    int m_locks = 0;
};

// An open level of the SDK.
struct Module : Object
{
    struct Port : Object
    {
        Object url;
    };

    explicit Module(std::string key) : key(std::move(key)) {}

    const std::string key;
    std::optional<NodeMap> map;
    Port port;
};

struct Descriptor : Object
{
    Descriptor(const std::string& parentKey, const std::string& id) : key(parentKey + '|' + id), id(id) {}

    const std::string key, id;
};

}
