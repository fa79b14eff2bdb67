/*
 * Turns the exception being handled into a return code and reports unexpected ones through the
 * onUnexpectedException hook. Refusals and lack of memory pass silently; Tell formats the rest
 * into one line, which IsRepeated holds back if it equals the previous one.
 */
#include "base/errors.h"

#include <boost/core/demangle.hpp>

#include <cstdio>
#include <cxxabi.h>
#include <functional>
#include <new>
#include <stdexcept>
#include <string_view>
#include <typeinfo>

namespace {

// Without the folders of whoever has built the library.
const char* FileOf(std::source_location where)
{
    const std::string_view path = where.file_name();
    const size_t sources = path.rfind("src/");
    // The result points into the compiler's own string, so it stays valid and ends with a zero.
    return path.data() + (sources == path.npos ? 0 : sources);
}

// A slip that comes back with each image has one line.
bool IsRepeated(std::string_view line)
{
    static std::atomic<size_t> last = 0;
    const size_t now = std::hash<std::string_view>()(line);
    // Only the latest line is remembered, so two slips that alternate are both told each time.
    return last.exchange(now) == now;
}

void Tell(const char* text, std::source_location where)
{
    const auto tell = onUnexpectedException.load();
    if (!tell)
        return;
    const std::type_info* thrown = abi::__cxa_current_exception_type(); // none for those of other languages
    const boost::core::scoped_demangled_name type(thrown ? thrown->name() : "");
    char line[500];
    std::snprintf(line, sizeof line, "%s (%s) caught at %s:%u", type.get() ? type.get() : "exception", text,
                  FileOf(where), unsigned(where.line()));
    if (!IsRepeated(line))
        tell(line);
}

}

int32_t ErrorCodeFromCurrentException(std::source_location where)
{
    try {
        // Rethrows the current exception to sort it by type, so this may run only while one is
        // being handled; otherwise the program terminates.
        throw;
    } catch (const VYIErrorException& error) {
        return error.code;
    } catch (const std::bad_alloc&) {
        return kOutOfMemory;
    } catch (const std::runtime_error&) { // others refuse
    } catch (const std::exception& error) {
        Tell(error.what(), where);
    } catch (...) {
        Tell("", where);
    }
    return kException;
}

void TellSlip(std::source_location where)
{
    ErrorCodeFromCurrentException(where);
}
