// What the levels of the way to a camera have in common: producer, system, interface, device, data stream,
// buffer. Each of them is a value that shares its handle with its copies and keeps the level above it open;
// the last copy gives the handle back.
#pragma once

#include "zent/handles.h"
#include "zent/nodes.h"

#include <memory>
#include <string>
#include <vector>

namespace zent::core {

// Where the SDK finds the description of a module's features.
class Port
{
public:
    explicit Port(std::shared_ptr<ZENT_PORT> handle) : m_handle(std::move(handle)) {}

    std::vector<ZENT_PORT_URL*> URLs() const;

private:
    std::shared_ptr<ZENT_PORT> m_handle;
};

// A level that has been opened.
template <class Handle>
class Module
{
public:
    std::vector<NodeMap> NodeMaps() const;
    NodeMap FirstNodeMap() const; // std::out_of_range without one
    core::Port Port() const;
    ZENT_EVENT_SUPPORTING_MODULE* ToEventSupportingModule() const
        requires(!std::is_same_v<Handle, ZENT_REMOTE_DEVICE>);

protected:
    Module() = default;
    explicit Module(std::shared_ptr<Handle> handle) : m_handle(std::move(handle)) {}

    std::shared_ptr<Handle> m_handle;
};

// A level that can be opened.
template <class Handle>
class ModuleDescriptor
{
public:
    const std::string& Key() const { return m_key; } // unique among all of its kind
    std::string ID() const;                          // by which the level above reports its loss

protected:
    explicit ModuleDescriptor(std::shared_ptr<Handle> handle);

    std::shared_ptr<Handle> m_handle;

private:
    std::string m_key;
};

}
