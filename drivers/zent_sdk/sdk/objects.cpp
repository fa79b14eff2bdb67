/*
 * Keeps track of the objects behind handles and of the callbacks registered with them. An object
 * enters its address in the registry's living set when it is made and takes it out when destroyed,
 * so a handle can be checked before it is used. Tell puts calls off until the turn has ended, and
 * Unregister waits for those under way. HandOut keeps a share of an object until TakeBack drops
 * it.
 */
#include "drivers/zent_sdk/sdk/objects.h"

#include <algorithm>

namespace zent_sim {

// Shared by the list and by each call put off, so that it outlives its removal from the list.
struct Object::Listener
{
    Event event;
    AnyCallback callback;
    void* context;
    bool registered = true;
    int running = 0;
};

Object::Object()
{
    Global<Registry>().living.insert(this);
}

Object::~Object()
{
    for (const auto& listener : m_listeners)
        listener->registered = false;
    Global<Registry>().living.erase(this);
}

void Object::AddLeftovers(std::vector<std::string>& names) const
{
    names.insert(names.end(), m_listeners.size(), "Callback");
}

ZENT_CALLBACK* Object::Listen(Event event, AnyCallback callback, void* context)
{
    const auto& listener =
        m_listeners.emplace_back(std::make_shared<Listener>(Listener{event, callback, context}));
    return reinterpret_cast<ZENT_CALLBACK*>(listener.get());
}

void Object::Unregister(Event event, ZENT_CALLBACK* registration)
{
    const auto found = std::ranges::find_if(m_listeners, [&](const auto& listener) {
        return listener.get() == reinterpret_cast<Listener*>(registration) && listener->event == event;
    });
    if (found == m_listeners.end())
        throw Failure(ZENT_RETURN_CODE_INVALID_HANDLE, "No such registration");
    // The copy keeps the listener for the wait below, since erasing drops the list's share.
    const std::shared_ptr<Listener> listener = *found;
    m_listeners.erase(found);
    listener->registered = false;
    Turn::WaitFor([&] { return listener->running == 0; });
}

void Object::Tell(Event event, const std::function<void(AnyCallback, void*)>& call)
{
    for (const auto& listener : m_listeners) {
        if (listener->event != event)
            continue;
        Turn::Afterwards([=] {
            // This turn ends with the if statement, so the callback runs outside it. The raised
            // count is what Unregister waits on.
            if (const Turn turn; listener->registered)
                ++listener->running;
            else
                return;
            call(listener->callback, listener->context);
            const Turn turn;
            --listener->running;
            Turn::WakeAll();
        });
    }
}

Object::Handle Registry::HandOut(const char* kind, std::shared_ptr<Object> object)
{
    return handedOut.emplace_back(kind, std::move(object)).second->ToHandle();
}

void Registry::TakeBack(const Object& object)
{
    // Only one entry goes: an object handed out twice must be taken back twice.
    const auto found = std::ranges::find(handedOut, &object, [](auto& item) { return item.second.get(); });
    if (found == handedOut.end())
        throw Failure(ZENT_RETURN_CODE_INVALID_HANDLE, "It has been given back before");
    handedOut.erase(found);
}

std::vector<std::string> Registry::Leftovers() const
{
    std::vector<std::string> names(users, "Library");
    for (const auto& [kind, object] : handedOut)
        names.push_back(kind);
    for (const Object* object : living)
        object->AddLeftovers(names);
    std::ranges::sort(names);
    return names;
}

}
