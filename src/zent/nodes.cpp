/*
 * Finds the features of a module by name, casts them to their kind and reads or sets their values,
 * each time by a call into the SDK. FindNode wraps a raw node pointer together with a copy of its
 * map, whose shared handle keeps the module open for as long as the node is held. The typed nodes
 * add a second handle of their kind, which Kind pairs with the SDK's type number and its two cast
 * functions. String values are read and set under NodeMapLock. The templates are defined here and
 * instantiated for a fixed set of handles.
 */
#include "zent/nodes.h"

#include "zent/data_stream.h"
#include "zent/exceptions.h"
#include "zent/sdk_event.h"

namespace zent::core {

// The map's own calls get their pointer here, so a default-constructed map throws before the SDK
// is reached.
ZENT_NODE_MAP* NodeMap::Handle() const
{
    if (!m_handle)
        throw InternalErrorException("Pointer has expired!");
    return m_handle.get();
}

bool NodeMap::HasNode(const std::string& name) const
{
    // The length counts the final zero: "Width" is passed with 6.
    return GetByText<&Sdk::NodeMap_GetHasNode>(Handle(), name);
}

nodes::Node NodeMap::FindNode(const std::string& name) const
{
    return {*this, GetByText<&Sdk::NodeMap_FindNode>(Handle(), name)};
}

void NodeMap::UpdateChunkNodes(const Buffer& buffer) const
{
    Call<&Sdk::NodeMap_UpdateChunkNodes>(Handle(), buffer.Handle());
}

void NodeMap::StoreToFile(const std::string& path) const
{
    CallWithText<&Sdk::NodeMap_StoreToFile>(Handle(), path);
}

void NodeMap::LoadFromFile(const std::string& path) const
{
    CallWithText<&Sdk::NodeMap_LoadFromFile>(Handle(), path);
}

// Takes the map by value, so that the copy keeps the handle alive until the destructor has
// unlocked it. If Lock throws, the object never comes to be and its destructor does not run, so
// Unlock only follows a Lock that succeeded.
NodeMapLock::NodeMapLock(NodeMap map) : m_map(std::move(map))
{
    Call<&Sdk::NodeMap_Lock>(m_map.Handle());
}

NodeMapLock::~NodeMapLock()
{
    // A destructor must not throw, so the result of unlocking is dropped. The pointer is not null
    // here, because the constructor went through Handle().
    TryCall<&Sdk::NodeMap_Unlock>(m_map.m_handle.get());
}

namespace nodes {
namespace {

constexpr uint64_t kCommandTimeoutMs = 500;

// The SDK's functions for a kind of node, by its handle.
template <class Handle>
struct Kind;

// Pastes both spellings of a kind into the SDK's names: (FLOAT, Float) gives Kind<ZENT_FLOAT_NODE>
// with ZENT_NODE_TYPE_FLOAT, Node_ToFloatNode and FloatNode_ToNode. A kind without its line below
// fails to compile as soon as TypedNode is instantiated for it.
#define ZENT_NODE_KIND(CAPITALS, Name)                                                                       \
    template <>                                                                                              \
    struct Kind<ZENT_##CAPITALS##_NODE>                                                                      \
    {                                                                                                        \
        static constexpr int32_t kType = ZENT_NODE_TYPE_##CAPITALS;                                          \
        static constexpr auto kFromNode = &Sdk::Node_To##Name##Node;                                         \
        static constexpr auto kToNode = &Sdk::Name##Node_ToNode;                                             \
    }

ZENT_NODE_KIND(INTEGER, Integer);
ZENT_NODE_KIND(BOOLEAN, Boolean);
ZENT_NODE_KIND(COMMAND, Command);
ZENT_NODE_KIND(FLOAT, Float);
ZENT_NODE_KIND(STRING, String);
ZENT_NODE_KIND(REGISTER, Register);
ZENT_NODE_KIND(CATEGORY, Category);
ZENT_NODE_KIND(ENUMERATION, Enumeration);
ZENT_NODE_KIND(ENUMERATION_ENTRY, EnumerationEntry);

// Of two functions that do the same, the one for this type of number.
template <class Number, auto ForInteger, auto ForFloat>
constexpr auto kFor = std::get<std::is_floating_point_v<Number>>(std::pair(ForInteger, ForFloat));

}

std::string Node::Name() const
{
    return QueryText<&Sdk::Node_GetName>(m_node);
}

NodeAccessStatus Node::AccessStatus() const
{
    // The SDK's number is cast unchecked, so the order of the enumerators matters: 3 becomes
    // ReadOnly.
    return NodeAccessStatus{Get<&Sdk::Node_GetAccessStatus>(m_node)};
}

bool Node::IsReadable() const
{
    // Asked once, so that both comparisons judge the same answer even if the access changes
    // meanwhile.
    const NodeAccessStatus status = AccessStatus();
    return status == NodeAccessStatus::ReadOnly || status == NodeAccessStatus::ReadWrite;
}

bool Node::IsWritable() const
{
    const NodeAccessStatus status = AccessStatus();
    return status == NodeAccessStatus::WriteOnly || status == NodeAccessStatus::ReadWrite;
}

std::vector<Node> Node::InvalidatingNodes() const
{
    return GetAll<&Sdk::Node_GetNumInvalidatingNodes, &Sdk::Node_GetInvalidatingNode>(
        m_node, [&](ZENT_NODE* node) { return Node(m_map, node); });
}

CallbackRegistration Node::RegisterChangedCallback(std::function<void(const Node&)> callback) const
{
    // A copy on the heap, shared by the callback and the registration. The pointer given to
    // Subscribe points to the raw node but owns this copy, and with it the map's handle, so the
    // module stays open while the registration lives. The callback gets this copy, not the pointer
    // that the SDK passes.
    const auto self = std::make_shared<Node>(*this);
    return Subscribe<&Sdk::Node_RegisterChangedCallback, &Sdk::Node_UnregisterChangedCallback>(
        std::shared_ptr<ZENT_NODE>(self, m_node), std::function([=](ZENT_NODE*) { callback(*self); }));
}

template <class Handle>
TypedNode<Handle>::TypedNode(const Node& node) : Node(node)
{
    // The kind is checked before the SDK is asked to cast, which is why m_handle is set in the
    // body and not in the initialiser list.
    if (!IsKindOf(node))
        throw InvalidCastException("Invalid node cast!");
    m_handle = Get<Kind<Handle>::kFromNode>(m_node);
}

// The way back, for handles the SDK has already handed out with their kind, such as enumeration
// entries: the general node is derived from the typed one, and no check of the kind is needed.
template <class Handle>
TypedNode<Handle>::TypedNode(const NodeMap& map, Handle* handle)
    : Node(map, Get<Kind<Handle>::kToNode>(handle)), m_handle(handle)
{
}

template <class Handle>
bool TypedNode<Handle>::IsKindOf(const Node& node)
{
    return Get<&Sdk::Node_GetType>(node.m_node) == Kind<Handle>::kType;
}

// The member definitions are not in the header, so other sources can link only against the handles
// listed here. A new kind needs a line here as well as its ZENT_NODE_KIND.
template class TypedNode<ZENT_INTEGER_NODE>;
template class TypedNode<ZENT_BOOLEAN_NODE>;
template class TypedNode<ZENT_COMMAND_NODE>;
template class TypedNode<ZENT_FLOAT_NODE>;
template class TypedNode<ZENT_STRING_NODE>;
template class TypedNode<ZENT_REGISTER_NODE>;
template class TypedNode<ZENT_CATEGORY_NODE>;
template class TypedNode<ZENT_ENUMERATION_NODE>;
template class TypedNode<ZENT_ENUMERATION_ENTRY_NODE>;

template <class Handle, class Number>
Number NumberNode<Handle, Number>::Value() const
{
    // kFor picks by index: int64_t is no floating-point type, so index 0 gives the integer
    // function, and double gives index 1, the float one. They sit in a pair because their types
    // differ, which a conditional expression would not accept.
    constexpr auto function = kFor<Number, &Sdk::IntegerNode_GetValue, &Sdk::FloatNode_GetValue>;
    return Get<function>(this->m_handle, ZENT_READ_POLICY_DEFAULT);
}

template <class Handle, class Number>
Number NumberNode<Handle, Number>::Minimum() const
{
    return Get<kFor<Number, &Sdk::IntegerNode_GetMinimum, &Sdk::FloatNode_GetMinimum>>(this->m_handle);
}

template <class Handle, class Number>
Number NumberNode<Handle, Number>::Maximum() const
{
    return Get<kFor<Number, &Sdk::IntegerNode_GetMaximum, &Sdk::FloatNode_GetMaximum>>(this->m_handle);
}

template <class Handle, class Number>
Number NumberNode<Handle, Number>::Increment() const
{
    return Get<kFor<Number, &Sdk::IntegerNode_GetIncrement, &Sdk::FloatNode_GetIncrement>>(this->m_handle);
}

template <class Handle, class Number>
void NumberNode<Handle, Number>::SetValue(Number value) const
{
    Call<kFor<Number, &Sdk::IntegerNode_SetValue, &Sdk::FloatNode_SetValue>>(this->m_handle, value);
}

template class NumberNode<ZENT_INTEGER_NODE, int64_t>;
template class NumberNode<ZENT_FLOAT_NODE, double>;

NodeIncrementType IntegerNode::IncrementType() const
{
    return NodeIncrementType{Get<&Sdk::IntegerNode_GetIncrementType>(m_handle)};
}

std::vector<int64_t> IntegerNode::ValidValues() const
{
    // The null buffer asks for the size, which comes in bytes: 24 bytes make room for 3 values.
    std::vector<int64_t> values(Get<&Sdk::IntegerNode_GetValidValues>(m_handle, nullptr) / sizeof(int64_t));
    // Bytes again, not elements, and a variable because the SDK takes its address.
    size_t bytes = values.size() * sizeof(int64_t);
    Call<&Sdk::IntegerNode_GetValidValues>(m_handle, values.data(), &bytes);
    return values;
}

bool FloatNode::HasConstantIncrement() const
{
    return Get<&Sdk::FloatNode_GetHasConstantIncrement>(m_handle);
}

bool BooleanNode::Value() const
{
    return Get<&Sdk::BooleanNode_GetValue>(m_handle, ZENT_READ_POLICY_DEFAULT);
}

void BooleanNode::SetValue(bool value) const
{
    Call<&Sdk::BooleanNode_SetValue>(m_handle, value);
}

void CommandNode::Execute() const
{
    Call<&Sdk::CommandNode_Execute>(m_handle);
}

void CommandNode::WaitUntilDone(uint64_t timeoutMs) const
{
    Call<&Sdk::CommandNode_WaitUntilDone>(m_handle, timeoutMs);
}

void CommandNode::ExecuteAndWait() const
{
    // Execute returns once the command is started, so waiting is a step of its own. For a command
    // that may take longer than kCommandTimeoutMs, call the two separately with a longer time.
    Execute();
    WaitUntilDone(kCommandTimeoutMs);
}

// A long text takes several calls, between which nobody may change it.
std::string StringNode::Value() const
{
    // A named object, so the lock is held until the returned string has been built.
    const NodeMapLock lock(ParentNodeMap());
    return QueryText<&Sdk::StringNode_GetValue>(m_handle, ZENT_READ_POLICY_DEFAULT);
}

void StringNode::SetValue(const std::string& value) const
{
    // Takes the same lock as Value(), so that a text is not replaced between the calls that read
    // it.
    const NodeMapLock lock(ParentNodeMap());
    CallWithText<&Sdk::StringNode_SetValue>(m_handle, value);
}

std::vector<uint8_t> RegisterNode::Read(size_t size) const
{
    // Sized before the call, because the SDK writes straight into this memory and is told the same
    // number of bytes.
    std::vector<uint8_t> bytes(size);
    Call<&Sdk::RegisterNode_Read>(m_handle, ZENT_READ_POLICY_DEFAULT, bytes.data(), size);
    return bytes;
}

void RegisterNode::Write(std::span<const uint8_t> bytes) const
{
    Call<&Sdk::RegisterNode_Write>(m_handle, bytes.data(), bytes.size());
}

std::string EnumerationEntryNode::SymbolicValue() const
{
    return QueryText<&Sdk::EnumerationEntryNode_GetSymbolicValue>(m_handle);
}

EnumerationEntryNode EnumerationNode::CurrentEntry() const
{
    return {ParentNodeMap(), Get<&Sdk::EnumerationNode_GetCurrentEntry>(m_handle, ZENT_READ_POLICY_DEFAULT)};
}

std::vector<EnumerationEntryNode> EnumerationNode::Entries() const
{
    return GetAll<&Sdk::EnumerationNode_GetNumEntries, &Sdk::EnumerationNode_GetEntry>(
        m_handle, [&](auto* entry) { return EnumerationEntryNode(ParentNodeMap(), entry); });
}

bool EnumerationNode::HasEntry(const std::string& symbolicValue) const
{
    // Compares names instead of calling FindEntry, which throws when there is no match. All
    // entries are fetched first, but names are only asked for up to the first match: if the second
    // of three fits, two names are read.
    return std::ranges::any_of(Entries(),
                               [&](auto& entry) { return entry.SymbolicValue() == symbolicValue; });
}

EnumerationEntryNode EnumerationNode::FindEntry(const std::string& symbolicValue) const
{
    return {ParentNodeMap(),
            GetByText<&Sdk::EnumerationNode_FindEntryBySymbolicValue>(m_handle, symbolicValue)};
}

void EnumerationNode::SetCurrentEntry(const std::string& symbolicValue) const
{
    CallWithText<&Sdk::EnumerationNode_SetCurrentEntryBySymbolicValue>(m_handle, symbolicValue);
}

void EnumerationNode::SetCurrentEntry(const EnumerationEntryNode& entry) const
{
    // Stops an entry without a handle before it reaches the SDK.
    if (!entry.m_handle)
        throw InvalidArgumentException("The given entry is a nullptr!");
    Call<&Sdk::EnumerationNode_SetCurrentEntry>(m_handle, entry.m_handle);
}

void EnumerationNode::SetCurrentEntryByValue(int64_t value) const
{
    Call<&Sdk::EnumerationNode_SetCurrentEntryByValue>(m_handle, value);
}

}
}
