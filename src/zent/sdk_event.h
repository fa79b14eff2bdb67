// Hangs a C++ callable on one of the SDK's C callbacks.
#pragma once

#include "base/errors.h"
#include "zent/callbacks.h"
#include "zent/exceptions.h"
#include "zent/sdk_table.h"

namespace zent::core {

// What the SDK's context pointer points to.
class CallbackContext
{
public:
    virtual ~CallbackContext() = default;

    // For a context that the SDK would not give back: it does nothing from now on, and stays for ever.
    static void Abandon(std::unique_ptr<CallbackContext> context);

protected:
    virtual void Clear() = 0;

    std::recursive_mutex m_mutex; // a callback may cause the next event, by writing to its own node
};

// Arguments are those of the C callback before its context.
template <class... Arguments>
class CallbackContextOf final : public CallbackContext
{
public:
    explicit CallbackContextOf(std::function<void(Arguments...)> callback) : m_callback(std::move(callback))
    {
    }

    static void Trampoline(Arguments... arguments, void* context) noexcept
    {
        // Nothing may be thrown into the SDK.
        for (int attempt = 0; attempt < 2; ++attempt) {
            try {
                return static_cast<CallbackContextOf*>(context)->Run(arguments...);
            } catch (const Exception&) {
                // It tells of an event once, so a request that got lost meanwhile gets another try.
            } catch (const std::exception&) {
                TellSlip();
                return;
            }
        }
    }

private:
    void Run(Arguments... arguments)
    {
        const std::lock_guard lock(m_mutex);
        if (m_callback)
            m_callback(arguments...);
    }

    void Clear() override { m_callback = nullptr; }

    std::function<void(Arguments...)> m_callback;
};

template <auto Register, auto Unregister, class Handle, class... Arguments>
class EventLink final : public CallbackRegistration::Link
{
public:
    EventLink(std::shared_ptr<Handle> owner, std::function<void(Arguments...)> callback)
        : m_owner(std::move(owner)),
          m_context(std::make_unique<Context>(std::move(callback))),
          m_registration(Get<Register>(m_owner.get(), &Context::Trampoline, m_context.get()))
    {
    }

    ~EventLink() override
    {
        if (!TryCall<Unregister>(m_owner.get(), m_registration))
            CallbackContext::Abandon(std::move(m_context));
    }

private:
    using Context = CallbackContextOf<Arguments...>;

    std::shared_ptr<Handle> m_owner;
    std::unique_ptr<Context> m_context;
    ZENT_CALLBACK* m_registration;
};

template <auto Register, auto Unregister, class Handle, class... Arguments>
CallbackRegistration Subscribe(std::shared_ptr<Handle> owner, std::function<void(Arguments...)> callback)
{
    using Link = EventLink<Register, Unregister, Handle, Arguments...>;
    return CallbackRegistration(std::make_unique<Link>(std::move(owner), std::move(callback)));
}

}
