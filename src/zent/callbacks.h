// Being told of events: by the SDK, and by lists of our own.
#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <mutex>

namespace zent::core {

// A callback that the SDK calls, on any thread, for as long as this lives. Its end waits for a call that is
// under way, so it must come neither from the callback nor under a lock that the callback takes. What the
// callback throws is dropped.
class [[nodiscard]] CallbackRegistration
{
public:
    struct Link
    {
        virtual ~Link() = default;
    };

    CallbackRegistration() = default;
    explicit CallbackRegistration(std::unique_ptr<Link> link) : m_link(std::move(link)) {}

private:
    std::unique_ptr<Link> m_link;
};

// Callbacks run in the order of adding and under the list's lock: they must not change their own list.
template <class... Arguments>
class CallbackList
{
public:
    using Callback = std::function<void(const Arguments&...)>;

    uint32_t Add(Callback callback) // the number for Remove, never 0
    {
        const std::lock_guard lock(m_mutex);
        m_callbacks.emplace(++m_lastHandle, std::move(callback));
        return m_lastHandle;
    }

    void Remove(uint32_t handle)
    {
        const std::lock_guard lock(m_mutex);
        m_callbacks.erase(handle);
    }

    void Invoke(const Arguments&... arguments) const
    {
        const std::lock_guard lock(m_mutex);
        for (const auto& [handle, callback] : m_callbacks)
            callback(arguments...);
    }

private:
    mutable std::mutex m_mutex;
    std::map<uint32_t, Callback> m_callbacks;
    uint32_t m_lastHandle = 0;
};

}
