// What the image-processing modules throw. Nothing above them tells it apart from other exceptions.
#pragma once

#include <cstdint>
#include <stdexcept>
#include <string>

namespace utilx {

// The error codes of GenTL.
enum ModuleError : int32_t
{
    InvalidParameter = -1009,
};

std::string ModuleErrorName(int32_t code); // "InvalidParameter[-1009]"

class Exception : public std::runtime_error
{
public:
    Exception(int32_t type, const std::string& message);
    int32_t GetType() const { return m_type; }

private:
    int32_t m_type;
};

class ModuleException : public Exception
{
public:
    ModuleException(int32_t type, uint16_t moduleId);
    ModuleException(int32_t type, uint16_t moduleId, std::string location, std::string text);

    uint16_t GetModuleId() const { return m_moduleId; }
    const std::string& GetLocation() const { return m_location; } // not a part of what()
    const std::string& GetText() const { return m_text; }

private:
    uint16_t m_moduleId;
    std::string m_location, m_text;
};

}
