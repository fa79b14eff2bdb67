#include "core/library.h"

#include "device/device.h"

#include <vector>

namespace {

// Free numbers of the application, then those of the library's own events.
std::vector<uint32_t> ManagedNumbers()
{
    std::vector<uint32_t> numbers{0x82, 0x86, 0x8A, 0x81, 0x85, 0x89, 0x83, 0x87, 0x8B};
    for (uint32_t number = 10000; number <= 10200; ++number)
        numbers.push_back(number);
    return numbers;
}

}

CLibrary::CLibrary() : m_eventManager(ManagedNumbers()) {}

CLibrary::~CLibrary() = default;

CLibrary& GetLibrary()
{
    static CLibrary library;
    return library;
}
