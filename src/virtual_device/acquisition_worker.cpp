#include "virtual_device/acquisition_worker.h"

#include "virtual_device/features.h"
#include "virtual_device/insist.h"
#include "zent/exceptions.h"

#include <algorithm>

namespace virtual_device::zent {

using std::chrono::milliseconds;
using ::zent::core::Buffer;
using ::zent::core::DataStream;

namespace {

void LockTransport(const NodeMap& features, bool lock)
{
    SetIntegerClamped(features, "TLParamsLocked", lock);
}

}

AcquisitionWorker::AcquisitionWorker(DataStream stream, NodeMap features, AcquisitionListener& listener)
    : m_stream(std::move(stream)), m_features(std::move(features)), m_listener(listener)
{
}

void AcquisitionWorker::Start(uint32_t images)
{
    Stop();
    m_images = images;
    m_arrived = 0;
    try {
        StartCamera();
        m_running = true;
        m_thread = std::thread([this] { Run(); });
    } catch (const std::exception&) {
        m_running = false;
        EndCamera();
        throw;
    }
}

void AcquisitionWorker::StartCamera()
{
    const bool single = m_images == 1;
    m_stream.StartAcquisition(single ? 1 : DataStream::kEndless);
    TrySetEnumerationEntry(m_features, "AcquisitionMode", single ? "SingleFrame" : "Continuous");
    LockTransport(m_features, true);
    m_features.FindNodeAs<CommandNode>("AcquisitionStart").ExecuteAndWait();
}

// A camera that has taken as many images as it should has ended by itself. Another one might go on, or wait
// for a trigger.
void AcquisitionWorker::EndCamera()
{
    if (m_images == 0 || m_arrived < m_images) {
        Insist([&] {
            if (const auto stop = FindIfPresent<CommandNode>(m_features, "AcquisitionStop"))
                stop->ExecuteAndWait();
        });
    }
    Insist([&] {
        if (m_stream.IsGrabbing())
            m_stream.StopAcquisition();
    });
    Insist([&] { LockTransport(m_features, false); });
}

void AcquisitionWorker::Stop()
{
    if (m_running.exchange(false)) {
        Insist([&] { m_stream.KillWait(); });
        m_thread.join();
        try {
            m_stream.WaitForFinishedBuffer(1); // else it might be the next image whose wait is killed
        } catch (const std::exception&) {
        }
    }
    if (m_thread.joinable())
        m_thread.join();
}

// A single image needs longer than the rate of live ones tells.
milliseconds AcquisitionWorker::Timeout() const
{
    constexpr milliseconds kAmple{1000};
    const milliseconds timeout{m_timeoutMs};
    return m_images == 1 && timeout < kAmple ? 2 * timeout : timeout;
}

Arrival AcquisitionWorker::Await(Buffer& buffer)
{
    constexpr milliseconds kSlice{500}; // in case that a wait can't be killed
    for (milliseconds left = Timeout(); m_running && left.count() > 0; left -= kSlice) {
        try {
            buffer = m_stream.WaitForFinishedBuffer(std::min(left, kSlice).count());
            return Arrival::InTime;
        } catch (const ::zent::core::TimeoutException&) {
        } catch (const ::zent::core::AbortedException&) {
        } catch (const std::exception&) {
            return Arrival::Failed;
        }
    }
    return Arrival::TimedOut;
}

void AcquisitionWorker::Run()
{
    constexpr int kMostFailures = 3; // in a row
    int failures = 0;
    uint32_t left = m_images; // stays 0 where they are endless
    while (m_running) {
        Buffer buffer;
        const Arrival arrival = Await(buffer);
        if (!m_running)
            break;
        m_arrived += arrival == Arrival::InTime;
        failures = arrival == Arrival::Failed ? failures + 1 : 0;

        // The camera is left before the last image is passed on, because whoever gets that may go on at once.
        const bool isLast = (left != 0 && --left == 0) || failures == kMostFailures;
        if (isLast) {
            EndCamera();
            if (!m_running.exchange(false))
                return;
        }
        if (arrival == Arrival::InTime)
            m_listener.OnBufferFinished(buffer, isLast);
        else
            m_listener.OnMissing(arrival, isLast);
        if (isLast)
            return;
    }
    EndCamera();
}

}
