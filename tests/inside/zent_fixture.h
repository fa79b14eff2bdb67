// Cameras of the simulated Zent SDK, reached through src/zent/ alone.
#pragma once

#include "drivers/zent_sdk/simulation.h"
#include "virtual_device/features.h"
#include "zent/device_manager.h"
#include "zent/library.h"

#include <gtest/gtest.h>

// The SDK, initialised, with all its producers in the manager.
class ZentSession
{
public:
    // The members are initialised before this body runs, so the library is in use and the manager
    // exists when the producers are added.
    ZentSession()
    {
        for (const std::string& path : zent::EnvironmentInspector::CTIPaths())
            manager->AddProducer(path);
    }

    // Looks for cameras afresh on each call. A position past the end throws std::out_of_range.
    zent::core::DeviceDescriptor Find(size_t position = 0) const
    {
        manager->Update();
        return manager->Devices().at(position);
    }

    zent::core::Device Open(size_t position = 0) const
    {
        return Find(position).OpenDevice(zent::core::DeviceAccessType::Control);
    }

private:
    // Declared before the manager, so it is initialised first and closed last: the manager lets go
    // of its share before the library is closed.
    struct Use
    {
        Use() { zent::Library::Initialize(); }
        ~Use()
        {
            // An exception that left a destructor would end the whole test program.
            try {
                zent::Library::Close();
            } catch (const std::exception&) {
                // A test has made it fail.
            }
        }
    } m_use;

public:
    std::shared_ptr<zent::ZentDeviceManager> manager = zent::AcquireZentDeviceManager();
};

// The first camera of the world, open.
class OpenZentCamera
{
public:
    using Bytes = std::vector<uint8_t>;

    void Set(const std::string& name, const zent_sim::Value& value) const
    {
        using namespace zent::core::nodes;
        // The node's own kind decides how the value is read. Floats take whole numbers too, and
        // booleans are given as integers, such as {"ReverseX", 1}. A value of the wrong type
        // throws std::bad_variant_access.
        const Node node = map.FindNode(name);
        if (node.Is<EnumerationNode>())
            EnumerationNode(node).SetCurrentEntry(std::get<std::string>(value));
        else if (node.Is<FloatNode>())
            FloatNode(node).SetValue(value.index() ? std::get<double>(value) : std::get<int64_t>(value));
        else if (node.Is<BooleanNode>())
            BooleanNode(node).SetValue(std::get<int64_t>(value));
        else
            IntegerNode(node).SetValue(std::get<int64_t>(value));
    }

    void Set(const std::vector<std::pair<std::string, zent_sim::Value>>& settings) const
    {
        for (const auto& [name, value] : settings)
            Set(name, value);
    }

    zent::core::nodes::IntegerNode Integer(const std::string& name) const
    {
        return map.FindNodeAs<zent::core::nodes::IntegerNode>(name);
    }

    void Execute(const std::string& name) const
    {
        map.FindNodeAs<zent::core::nodes::CommandNode>(name).ExecuteAndWait();
    }

    // Replaces the memory of an earlier run, so Stop must have revoked those buffers first. The
    // buffers are queued and the stream is running before the camera starts, so that its first
    // frame finds a place.
    void Start(size_t buffers = 4)
    {
        m_memory.assign(buffers, Bytes(Integer("PayloadSize").Value()));
        for (Bytes& memory : m_memory)
            stream.QueueBuffer(stream.AnnounceBuffer(memory.data(), memory.size()));
        stream.StartAcquisition(stream.kEndless);
        Set("TLParamsLocked", 1);
        Execute("AcquisitionStart");
    }

    // Goes backwards through Start: the camera stops sending before the stream ends, and the
    // buffers are flushed before they are revoked.
    void Stop() const
    {
        Execute("AcquisitionStop");
        stream.StopAcquisition();
        Set("TLParamsLocked", 0);
        stream.Flush();
        stream.RevokeAllBuffers();
    }

    zent::core::Buffer Next() const { return stream.WaitForFinishedBuffer(30'000); }

    // The bytes can be read after Stop because the memory belongs to this object and not to the
    // stream.
    Bytes Take()
    {
        Start(1);
        Next();
        Stop();
        return m_memory[0];
    }

private:
    std::vector<Bytes> m_memory; // it outlasts the stream

public:
    // The order matters: each member is made from one above it, and they are destroyed in reverse,
    // the stream first and the session last.
    ZentSession session;
    zent::core::Device device = session.Open();
    zent::core::NodeMap map = device.RemoteDevice().FirstNodeMap();
    zent::core::DataStream stream = device.DataStreams().at(0).OpenDataStream();
};

// Each test must give back all that it took from the SDK.
class ZentWorldTest : public testing::Test
{
protected:
    using Texts = std::vector<std::string>;

    // Runs after the test's local objects are gone and while the world still exists. On failure
    // the comparison prints the names of what was left.
    void TearDown() override { EXPECT_EQ(world.Leftovers(), Texts()); }

    zent_sim::World world;
};
