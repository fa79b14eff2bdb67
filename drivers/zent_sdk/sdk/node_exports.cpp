// The C functions of node maps and nodes.
#include "drivers/zent_sdk/sdk/exports.h"

#include <algorithm>
#include <utility>

using namespace zent_sim;

// The handles of a kind of node, and the conversions to them and back.
#define NODE_KIND(CAPITALS, Name)                                                                            \
    static Node& Of(ZENT_##CAPITALS##_NODE* handle)                                                          \
    {                                                                                                        \
        return Global<Registry>().Find<Node>(handle).As(ZENT_NODE_TYPE_##CAPITALS);                          \
    }                                                                                                        \
    GET(Node_To##Name##Node, it.As(ZENT_NODE_TYPE_##CAPITALS).ToHandle())                                    \
    VIEW(Name##Node_ToNode)

namespace {

Node& FindNode(NodeMap& map, const std::string& name)
{
    if (Node* node = map.Find(name))
        return *node;
    throw Failure(ZENT_RETURN_CODE_NOT_FOUND, "There is no node " + name);
}

void UpdateChunkNodes(NodeMap& map, const Buffer& buffer)
{
    if (!buffer.frame.hasChunks)
        throw Failure(ZENT_RETURN_CODE_INVALID_ARGUMENT, "The buffer has no chunks");
    map.Reach(false).Set("ChunkTimestamp", static_cast<int64_t>(buffer.frame.timestamp));
}

void PutValidValues(const Node& node, int64_t* values, size_t* bytes)
{
    const std::vector<int64_t>& valid = node.feature.validValues;
    const size_t room = std::exchange(*bytes, valid.size() * sizeof(int64_t));
    if (values && room < *bytes)
        throw Failure(ZENT_RETURN_CODE_BUFFER_TOO_SMALL, "There are more values");
    if (values)
        std::ranges::copy(valid, values);
}

double FloatIncrement(const Node& node)
{
    if (node.Range().step == 0)
        throw Failure(ZENT_RETURN_CODE_NOT_AVAILABLE, node.Name() + " has no constant increment");
    return node.Range().step;
}

// The maximum of a register is its size.
void CheckSize(const Node& node, size_t size)
{
    if (size > node.Range().maximum)
        throw Failure(ZENT_RETURN_CODE_OUT_OF_RANGE, node.Name() + " is smaller");
}

void ReadRegister(const Node& node, void* data, size_t size)
{
    CheckSize(node, size);
    std::string bytes = ToText(node.Read());
    bytes.resize(size);
    std::ranges::copy(bytes, static_cast<char*>(data));
}

void WriteRegister(Node& node, const void* data, size_t size)
{
    CheckSize(node, size);
    const auto* bytes = static_cast<const char*>(data);
    node.Write(std::string(bytes, bytes + size));
}

void Choose(Node& enumeration, const Node& entry)
{
    if (&entry.feature != &enumeration.feature)
        throw Failure(ZENT_RETURN_CODE_INVALID_ARGUMENT, "The entry belongs to another enumeration");
    enumeration.Write(entry.symbol);
}

}

// clang-format off
GET_WITH_TEXT(NodeMap_GetHasNode, it.Find(given) != nullptr)
GET_WITH_TEXT(NodeMap_FindNode, FindNode(it, given).ToHandle())
GET(NodeMap_GetNumNodes, it.Nodes().size())
GET_WITH(NodeMap_GetNode, ItemAt(it.Nodes(), given)->ToHandle())
DO_WITH(NodeMap_UpdateChunkNodes, UpdateChunkNodes(it, Of(given)))
DO_WITH_TEXT(NodeMap_StoreToFile, StoreToFile(it.Reach(false), given))
DO_WITH_TEXT(NodeMap_LoadFromFile, LoadFromFile(it.Reach(true), given))
FUNCTION(NodeMap_Lock, it.Lock())
FUNCTION(NodeMap_Unlock, it.Unlock())

GET_TEXT(Node_GetName, it.Name())
GET(Node_GetType, it.Type())
GET(Node_GetAccessStatus, static_cast<int32_t>(it.AccessStatus()))
GET(Node_GetNumInvalidatingNodes, it.InvalidatingNodes().size())
GET_WITH(Node_GetInvalidatingNode, ItemAt(it.InvalidatingNodes(), given)->ToHandle())
EVENT(Node, Changed, Changed)

NODE_KIND(CATEGORY, Category)

NODE_KIND(INTEGER, Integer)
GET(IntegerNode_GetMinimum, it.Range().minimum)
GET(IntegerNode_GetMaximum, it.Range().maximum)
GET(IntegerNode_GetIncrement, std::max<Number>(it.Range().step, 1))
GET(IntegerNode_GetIncrementType, it.IncrementType())
FUNCTION(IntegerNode_GetValidValues, PutValidValues(it, values, bytes), int64_t* values, size_t* bytes)
GET_WITH(IntegerNode_GetValue, ToNumber(it.Read()))
DO_WITH(IntegerNode_SetValue, it.Write(given))

NODE_KIND(FLOAT, Float)
GET(FloatNode_GetMinimum, it.Range().minimum)
GET(FloatNode_GetMaximum, it.Range().maximum)
GET(FloatNode_GetIncrement, FloatIncrement(it))
GET(FloatNode_GetHasConstantIncrement, it.Range().step != 0)
GET_WITH(FloatNode_GetValue, ToNumber(it.Read()))
DO_WITH(FloatNode_SetValue, it.Write(given))

NODE_KIND(BOOLEAN, Boolean)
GET_WITH(BooleanNode_GetValue, ToNumber(it.Read()) != 0)
DO_WITH(BooleanNode_SetValue, it.Write(int64_t{given}))

NODE_KIND(COMMAND, Command)
FUNCTION(CommandNode_Execute, it.Execute())
DO_WITH(CommandNode_WaitUntilDone, it.WaitUntilDone())

NODE_KIND(STRING, String)
FUNCTION(StringNode_GetValue, PutText(ToText(it.Read()), text, size), uint32_t, char* text, size_t* size)
DO_WITH_TEXT(StringNode_SetValue, it.Write(given))

NODE_KIND(REGISTER, Register)
FUNCTION(RegisterNode_Read, ReadRegister(it, data, size), uint32_t, void* data, size_t size)
FUNCTION(RegisterNode_Write, WriteRegister(it, data, size), const void* data, size_t size)

NODE_KIND(ENUMERATION_ENTRY, EnumerationEntry)
GET_TEXT(EnumerationEntryNode_GetSymbolicValue, it.symbol)

NODE_KIND(ENUMERATION, Enumeration)
GET(EnumerationNode_GetNumEntries, it.feature.entries.size())
GET_WITH(EnumerationNode_GetEntry, it.Entry(ItemAt(it.feature.entries, given).symbol).ToHandle())
GET_WITH_TEXT(EnumerationNode_FindEntryBySymbolicValue, it.Entry(given).ToHandle())
GET_WITH(EnumerationNode_GetCurrentEntry, it.Entry(ToText(it.Read())).ToHandle())
DO_WITH(EnumerationNode_SetCurrentEntry, Choose(it, Of(given)))
DO_WITH(EnumerationNode_SetCurrentEntryByValue, Choose(it, it.EntryByValue(given)))
DO_WITH_TEXT(EnumerationNode_SetCurrentEntryBySymbolicValue, Choose(it, it.Entry(given)))
// clang-format on
