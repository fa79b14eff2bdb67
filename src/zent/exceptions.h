// The failures of the Zent SDK. Its return code is only part of the message.
#pragma once

#include <stdexcept>

namespace zent::core {

class Exception : public std::runtime_error
{
public:
    using runtime_error::runtime_error;
};

#define ZENT_EXCEPTION(name)                                                                                 \
    class name : public Exception                                                                            \
    {                                                                                                        \
    public:                                                                                                  \
        using Exception::Exception;                                                                          \
    }

ZENT_EXCEPTION(AbortedException);
ZENT_EXCEPTION(BadAccessException);
ZENT_EXCEPTION(BadAllocException);
ZENT_EXCEPTION(CTILoadingException); // of a producer file
ZENT_EXCEPTION(IOException);
ZENT_EXCEPTION(InternalErrorException); // also every failure without a class of its own
ZENT_EXCEPTION(InvalidAddressException);
ZENT_EXCEPTION(InvalidArgumentException);
ZENT_EXCEPTION(InvalidCastException);
ZENT_EXCEPTION(InvalidInstanceException); // a stale handle
ZENT_EXCEPTION(NotAvailableException);
ZENT_EXCEPTION(NotFoundException);
ZENT_EXCEPTION(NotImplementedException);
ZENT_EXCEPTION(NotInitializedException);
ZENT_EXCEPTION(OutOfRangeException);
ZENT_EXCEPTION(TimeoutException);

#undef ZENT_EXCEPTION

}
