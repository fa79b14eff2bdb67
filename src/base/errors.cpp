#include "base/errors.h"

#include <new>

int32_t ErrorCodeFromCurrentException()
{
    try {
        throw;
    } catch (const VYIErrorException& error) {
        return error.code;
    } catch (const std::bad_alloc&) {
        return kOutOfMemory;
    } catch (...) {
        return kException;
    }
}
