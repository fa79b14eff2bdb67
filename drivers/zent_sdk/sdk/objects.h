// What handles point to. A handle of the wrong kind, or one that is gone, fails the call.
#pragma once

#include "drivers/zent_sdk/turn.h"

#include <list>
#include <memory>
#include <unordered_set>

namespace zent_sim {

enum class Event
{
    Found,
    Lost,
    Disconnected,
    Reconnected,
    ListChanged,
    Changed,
};

class Object
{
public:
    Object();
    virtual ~Object();
    Object(const Object&) = delete;

    virtual void AddLeftovers(std::vector<std::string>& names) const;

    // Converts to every kind of handle.
    struct Handle
    {
        template <class Kind>
        operator Kind*() const
        {
            return reinterpret_cast<Kind*>(object);
        }

        Object* object;
    };

    Handle ToHandle() { return {this}; }

    ZENT_CALLBACK* Register(Event event, auto callback, void* context)
    {
        return Listen(event, reinterpret_cast<AnyCallback>(callback), context);
    }

    void Unregister(Event event, ZENT_CALLBACK* registration); // waits for calls under way

    // The callbacks are called when the turn has ended. `call` gets each with its context.
    template <class Callback>
    void Notify(Event event, auto call)
    {
        Tell(event, [=](AnyCallback callback, void* context) {
            call(reinterpret_cast<Callback>(callback), context);
        });
    }

private:
    using AnyCallback = void (*)();
    struct Listener;

    ZENT_CALLBACK* Listen(Event event, AnyCallback callback, void* context);
    void Tell(Event event, const std::function<void(AnyCallback, void*)>& call);

    std::list<std::shared_ptr<Listener>> m_listeners;
};

struct Registry
{
    template <class Kind>
    Kind& Find(void* handle) const
    {
        auto* object = static_cast<Object*>(handle);
        if (auto* found = living.contains(object) ? dynamic_cast<Kind*>(object) : nullptr)
            return *found;
        throw Failure(ZENT_RETURN_CODE_INVALID_HANDLE, "No such handle");
    }

    // For objects that the caller must give back through their Destruct function.
    Object::Handle HandOut(const char* kind, std::shared_ptr<Object> object);
    void TakeBack(const Object& object);

    std::vector<std::string> Leftovers() const;

    uint32_t users = 0; // of the library
    std::unordered_set<Object*> living;
    std::vector<std::pair<const char*, std::shared_ptr<Object>>> handedOut;
    std::vector<std::shared_ptr<Object>> descriptors; // they stay until the library is closed
};

}
