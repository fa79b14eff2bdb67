// Received datagrams: buffers that are made once, travel in batches and go back to their pool by themselves.
#pragma once

#include "oslib/udp_socket.h"

#include <condition_variable>
#include <cstddef>
#include <cstdint>
#include <deque>
#include <iterator>
#include <list>
#include <memory>
#include <mutex>
#include <optional>
#include <utility>

namespace multicast {

constexpr size_t kQueueLength = 4000; // datagrams

class DatagramPool;

// A gigabit stream has 85,000 datagrams a second: locks and wake-ups are paid once for a batch of them.
class DatagramBatch
{
public:
    DatagramBatch(DatagramBatch&&) = default;
    ~DatagramBatch();

    auto begin() { return m_datagrams.begin(); }
    auto end() { return m_datagrams.end(); }
    size_t size() const { return m_datagrams.size(); }
    bool empty() const { return m_datagrams.empty(); }

    // Both keep the order of arrival.
    DatagramBatch TakeFirst(size_t count);
    template <class Predicate>
    DatagramBatch TakeIf(Predicate isWanted)
    {
        DatagramBatch taken(m_pool);
        for (auto next = begin(); next != end();) {
            const auto datagram = next++;
            if (isWanted(*datagram))
                taken.m_datagrams.splice(taken.end(), m_datagrams, datagram);
        }
        return taken;
    }

private:
    friend DatagramPool;
    explicit DatagramBatch(std::shared_ptr<DatagramPool> pool) : m_pool(std::move(pool)) {}

    std::shared_ptr<DatagramPool> m_pool;   // lives as long as one of its buffers is somewhere
    std::list<oslib::Datagram> m_datagrams; // change hands by splicing, which allocates nothing
};

class DatagramPool : public std::enable_shared_from_this<DatagramPool>
{
public:
    DatagramPool(size_t count, size_t size);

    DatagramBatch Take(size_t most); // waits until one is free; empty: closed
    void Close();                    // ends everybody who waits, now and later

private:
    friend DatagramBatch;
    void PutBack(std::list<oslib::Datagram>& datagrams);

    const std::unique_ptr<uint8_t[]> m_memory; // untouched, and so not there, until a datagram needs it
    std::mutex m_mutex;
    std::condition_variable m_changed;
    std::list<oslib::Datagram> m_free;
    bool m_closed = false;
};

// Whoever pushes into a full queue is refused, whoever takes from an empty one waits.
class DatagramQueue
{
public:
    bool Push(DatagramBatch batch);      // false: full or closed
    std::optional<DatagramBatch> Take(); // nothing: closed
    void Close();                        // ends everybody who waits, now and later

private:
    std::mutex m_mutex;
    std::condition_variable m_changed;
    std::deque<DatagramBatch> m_batches;
    size_t m_datagrams = 0; // in all of them
    bool m_closed = false;
};

}
