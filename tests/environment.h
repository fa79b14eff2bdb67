// A variable of the environment that a test needs, until it ends.
#pragma once

#include <cstdlib>
#include <string>

class Environment
{
public:
    Environment(const char* name, const std::string& value) : m_name(name)
    {
        if (const char* before = std::getenv(name))
            m_before = before;
        setenv(name, value.c_str(), 1);
    }
    ~Environment() { setenv(m_name, m_before.c_str(), 1); }
    Environment(const Environment&) = delete;

private:
    const char* m_name;
    std::string m_before;
};
