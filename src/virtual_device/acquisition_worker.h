// Runs the acquisition of a camera on a thread of its own.
#pragma once

#include "zent/data_stream.h"
#include "zent/nodes.h"

#include <atomic>
#include <chrono>
#include <cstdint>
#include <thread>

namespace virtual_device::zent {

enum class Arrival
{
    InTime,
    TimedOut,
    Failed, // the SDK can't tell of images; after some of these it is given up
};

// What has become of each image, told on the worker's thread. With the last one the camera has ended already.
struct AcquisitionListener
{
    virtual ~AcquisitionListener() = default;
    virtual void OnBufferFinished(const ::zent::core::Buffer& buffer, bool isLast) = 0;
    virtual void OnMissing(Arrival arrival, bool isLast) = 0;
};

// Start and Stop take turns.
class AcquisitionWorker
{
public:
    AcquisitionWorker(::zent::core::DataStream stream, ::zent::core::NodeMap features,
                      AcquisitionListener& listener);
    ~AcquisitionWorker() { Stop(); }

    void Start(uint32_t images); // 0: endless. Throws when the camera doesn't start
    void Stop();                 // does nothing unless it runs, but waits for its end

    bool IsRunning() const { return m_running; }
    void SetTimeout(uint32_t ms) // for an image; 0 keeps what there was
    {
        if (ms)
            m_timeoutMs = ms;
    }

private:
    void StartCamera();
    void EndCamera();
    void Run();
    Arrival Await(::zent::core::Buffer& buffer);
    std::chrono::milliseconds Timeout() const;

    ::zent::core::DataStream m_stream;
    ::zent::core::NodeMap m_features;
    AcquisitionListener& m_listener;
    std::atomic<uint32_t> m_timeoutMs = 5000;
    std::atomic<bool> m_running = false;
    uint32_t m_images = 0;  // to take; 0: endless
    uint32_t m_arrived = 0; // of them
    std::thread m_thread;
};

}
