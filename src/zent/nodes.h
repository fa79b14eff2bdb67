// The GenICam features of a camera, or of another module:
//
//     map.FindNodeAs<IntegerNode>("Width").SetValue(640);
//
// Maps and nodes are values that keep their module open. They remember nothing: each call asks the SDK.
#pragma once

#include "zent/callbacks.h"
#include "zent/handles.h"

#include <cstdint>
#include <functional>
#include <memory>
#include <span>
#include <string>
#include <vector>

namespace zent::core {

class Buffer;

namespace nodes {
class Node;
}

class NodeMap
{
public:
    NodeMap() = default; // of no module: each use throws
    explicit NodeMap(std::shared_ptr<ZENT_NODE_MAP> handle) : m_handle(std::move(handle)) {}
    explicit operator bool() const { return m_handle != nullptr; }

    bool HasNode(const std::string& name) const;
    bool HasNodes(const auto&... names) const { return (HasNode(names) && ...); }

    nodes::Node FindNode(const std::string& name) const; // NotFoundException without one
    template <class Kind>
    Kind FindNodeAs(const std::string& name) const; // InvalidCastException for another kind

    void UpdateChunkNodes(const Buffer& buffer) const; // they tell of this buffer from now on
    void StoreToFile(const std::string& path) const;
    void LoadFromFile(const std::string& path) const;

private:
    friend class NodeMapLock;

    ZENT_NODE_MAP* Handle() const;

    std::shared_ptr<ZENT_NODE_MAP> m_handle;
};

// Holds the SDK's lock of a map.
class NodeMapLock
{
public:
    explicit NodeMapLock(NodeMap map);
    ~NodeMapLock();
    NodeMapLock(const NodeMapLock&) = delete;

private:
    NodeMap m_map;
};

namespace nodes {

enum class NodeAccessStatus : int32_t
{
    NotImplemented,
    NotAvailable,
    WriteOnly,
    ReadOnly,
    ReadWrite,
};

enum class NodeIncrementType : int32_t
{
    None,
    Fixed,
    List, // see ValidValues
};

class Node
{
public:
    Node(NodeMap map, ZENT_NODE* node) : m_map(std::move(map)), m_node(node) {}

    std::string Name() const;
    const NodeMap& ParentNodeMap() const { return m_map; }

    NodeAccessStatus AccessStatus() const; // at this moment
    bool IsReadable() const;
    bool IsWritable() const;

    template <class Kind>
    bool Is() const
    {
        return Kind::IsKindOf(*this);
    }

    std::vector<Node> InvalidatingNodes() const; // whose changes affect this one
    CallbackRegistration RegisterChangedCallback(std::function<void(const Node&)> callback) const;

private:
    template <class Handle>
    friend class TypedNode;

    NodeMap m_map;
    ZENT_NODE* m_node;
};

template <class Handle>
class TypedNode : public Node
{
public:
    explicit TypedNode(const Node& node); // InvalidCastException for another kind
    TypedNode(const NodeMap& map, Handle* handle);

    static bool IsKindOf(const Node& node);

protected:
    Handle* m_handle;
};

template <class Handle, class Number>
class NumberNode : public TypedNode<Handle>
{
public:
    using TypedNode<Handle>::TypedNode;

    Number Value() const;
    Number Minimum() const;
    Number Maximum() const;
    Number Increment() const;
    void SetValue(Number value) const; // as it is: the SDK refuses what doesn't fit
};

class IntegerNode : public NumberNode<ZENT_INTEGER_NODE, int64_t>
{
public:
    using NumberNode::NumberNode;

    NodeIncrementType IncrementType() const;
    std::vector<int64_t> ValidValues() const; // may be empty when the increment is fixed
};

class FloatNode : public NumberNode<ZENT_FLOAT_NODE, double>
{
public:
    using NumberNode::NumberNode;

    bool HasConstantIncrement() const;
};

class BooleanNode : public TypedNode<ZENT_BOOLEAN_NODE>
{
public:
    using TypedNode::TypedNode;

    bool Value() const;
    void SetValue(bool value) const;
};

class CommandNode : public TypedNode<ZENT_COMMAND_NODE>
{
public:
    using TypedNode::TypedNode;

    void Execute() const; // only starts it
    void WaitUntilDone(uint64_t timeoutMs) const;
    void ExecuteAndWait() const; // for half a second at most
};

class StringNode : public TypedNode<ZENT_STRING_NODE>
{
public:
    using TypedNode::TypedNode;

    std::string Value() const;
    void SetValue(const std::string& value) const;
};

class RegisterNode : public TypedNode<ZENT_REGISTER_NODE>
{
public:
    using TypedNode::TypedNode;

    std::vector<uint8_t> Read(size_t size) const;
    void Write(std::span<const uint8_t> bytes) const;
};

class CategoryNode : public TypedNode<ZENT_CATEGORY_NODE>
{
public:
    using TypedNode::TypedNode;
};

class EnumerationEntryNode : public TypedNode<ZENT_ENUMERATION_ENTRY_NODE>
{
public:
    using TypedNode::TypedNode;

    std::string SymbolicValue() const;

private:
    friend class EnumerationNode;
};

class EnumerationNode : public TypedNode<ZENT_ENUMERATION_NODE>
{
public:
    using TypedNode::TypedNode;

    EnumerationEntryNode CurrentEntry() const;
    std::string Value() const { return CurrentEntry().SymbolicValue(); }

    // These three take in the entries that are not available at the moment.
    std::vector<EnumerationEntryNode> Entries() const;
    bool HasEntry(const std::string& symbolicValue) const;
    EnumerationEntryNode FindEntry(const std::string& symbolicValue) const; // throws without one

    void SetCurrentEntry(const std::string& symbolicValue) const;
    void SetCurrentEntry(const EnumerationEntryNode& entry) const;
    void SetCurrentEntryByValue(int64_t value) const;
};

}

template <class Kind>
Kind NodeMap::FindNodeAs(const std::string& name) const
{
    return Kind(FindNode(name));
}

}
