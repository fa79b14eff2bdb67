#include "base/module_exception.h"

#include <iterator>

namespace utilx {
namespace {

constexpr int32_t kCustomId = -10000;
constexpr const char* kNames[]{
    // of 0, -1001, -1002 and so on
    "Success",
    "Error",
    "NotInitialized",
    "NotImplemented",
    "ResourceInUse",
    "AccessDenied",
    "InvalidHandle",
    "InvalidId",
    "NoData",
    "InvalidParameter",
    "Io",
    "Timeout",
    "Abort",
    "InvalidBuffer",
    "NotAvailable",
    "InvalidAddress",
    "BufferToSmall",
    "InvalidIndex",
    "ParsingChunkData",
    "InvalidValue",
    "ResourceExhausted",
    "OutOfMemory",
    "Busy",
};

const char* NameOf(int32_t code)
{
    constexpr int32_t first = -1001, last = -1000 - (int32_t(std::size(kNames)) - 1);
    if (code == 0)
        return kNames[0];
    if (code == kCustomId)
        return "CustomId";
    return code <= first && code >= last ? kNames[-1000 - code] : "Unknown";
}

std::string Numbered(uint16_t moduleId)
{
    return ", module_id=" + std::to_string(moduleId);
}

}

std::string ModuleErrorName(int32_t code)
{
    return NameOf(code) + ("[" + std::to_string(code) + "]");
}

Exception::Exception(int32_t type, const std::string& message)
    : std::runtime_error("error: type=" + ModuleErrorName(type) + message), m_type(type)
{
}

ModuleException::ModuleException(int32_t type, uint16_t moduleId)
    : Exception(type, Numbered(moduleId)), m_moduleId(moduleId)
{
}

ModuleException::ModuleException(int32_t type, uint16_t moduleId, std::string location, std::string text)
    : Exception(type, Numbered(moduleId) + ", txt=" + text),
      m_moduleId(moduleId),
      m_location(std::move(location)),
      m_text(std::move(text))
{
}

}
