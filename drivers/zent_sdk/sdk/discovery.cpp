#include "drivers/zent_sdk/sdk/discovery.h"

#include <algorithm>

namespace zent_sim {
namespace {

const ProducerFile& Load(const std::string& path)
{
    const auto& files = Global<WorldState>().producers;
    const auto file = std::ranges::find(files, path, &ProducerFile::path);
    if (file == files.end() || !file->loads)
        throw Failure(ZENT_RETURN_CODE_CTI_LOADING_ERROR, "Can't load " + path);
    return *file;
}

template <class Callback>
void NotifyWith(Object& owner, Event event, Object& descriptor, auto... more)
{
    owner.Notify<Callback>(event, [=, handle = descriptor.ToHandle()](Callback callback, void* context) {
        callback(handle, more..., context);
    });
}

template <class Callback, class Kind>
std::shared_ptr<Kind> Find(Module& parent, auto behind)
{
    const auto descriptor = std::make_shared<Kind>(parent.key, behind);
    Global<Registry>().descriptors.push_back(descriptor);
    NotifyWith<Callback>(parent, Event::Found, *descriptor);
    return descriptor;
}

void Lose(Module& parent, const Descriptor& descriptor)
{
    parent.Notify<ZENT_LOST>(Event::Lost, [id = descriptor.id](auto callback, void* context) {
        callback(id.c_str(), id.size() + 1, context);
    });
}

}

SystemDescriptor::SystemDescriptor(const ProducerFile& file)
    : Descriptor(file.path, TransportLayerType(file.transport)), file(file)
{
}

Producer::Producer(const std::string& path) : system(Load(path)) {}

InterfaceDescriptor::InterfaceDescriptor(const std::string& systemKey, std::shared_ptr<Adapter> adapter)
    : Descriptor(systemKey, adapter->name), adapter(adapter), life(adapter->life)
{
}

System::System(const SystemDescriptor& descriptor)
    : Module(descriptor.key), m_transport(descriptor.file.transport)
{
}

void System::UpdateInterfaces()
{
    if (m_told && !m_told->IsThere()) {
        Lose(*this, *m_told);
        m_told.reset();
    }
    const std::shared_ptr<Adapter> adapter = Global<WorldState>().adapters[m_transport];
    if (!m_told && adapter->present)
        m_told = Find<ZENT_INTERFACE_FOUND, InterfaceDescriptor>(*this, adapter);
}

Interface::Interface(const InterfaceDescriptor& descriptor)
    : Module(descriptor.key), m_adapter(descriptor.adapter)
{
    map.emplace(std::shared_ptr<Features>(m_adapter, &m_adapter->features), [this](bool) {
        if (!m_adapter->present)
            throw Failure(ZENT_RETURN_CODE_IO, "The interface has gone");
    });
}

void Interface::UpdateDevices()
{
    const bool lost = TellLost();
    const bool found = TellFound();
    if (lost || found)
        Notify<ZENT_LIST_CHANGED>(Event::ListChanged,
                                  [](auto callback, void* context) { callback(context); });
    for (const auto& descriptor : m_told)
        descriptor->TellChanges();
}

bool Interface::TellLost()
{
    return std::erase_if(m_told, [&](const auto& descriptor) {
        const bool gone = !m_adapter->present || !descriptor->IsThere();
        if (gone)
            Lose(*this, *descriptor);
        return gone;
    });
}

bool Interface::TellFound()
{
    const size_t before = m_told.size();
    for (const auto& camera : m_adapter->Cameras()) {
        if (!std::ranges::count(m_told, camera, &DeviceDescriptor::camera))
            m_told.push_back(Find<ZENT_DEVICE_FOUND, DeviceDescriptor>(*this, camera));
    }
    return m_told.size() != before;
}

void Interface::TellOfLink(const CameraState& camera)
{
    constexpr ZENT_DEVICE_RECONNECT_INFORMATION kRestored{{1, 0}, {}, 2, {}};
    for (const auto& [kind, object] : Global<Registry>().handedOut) {
        auto* interface = dynamic_cast<Interface*>(object.get());
        if (!interface)
            continue;
        for (const auto& told : interface->m_told) {
            if (told->camera.get() != &camera)
                continue;
            if (camera.linked)
                NotifyWith<ZENT_DEVICE_RECONNECTED>(*interface, Event::Reconnected, *told, kRestored);
            else
                NotifyWith<ZENT_DEVICE_FOUND>(*interface, Event::Disconnected, *told);
        }
    }
}

}
