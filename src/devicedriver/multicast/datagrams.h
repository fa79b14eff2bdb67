// Received datagrams: buffers that are made once and go back to their pool by themselves, and queues of them.
#pragma once

#include "oslib/udp_socket.h"

#include <condition_variable>
#include <cstddef>
#include <cstdint>
#include <deque>
#include <memory>
#include <mutex>
#include <optional>
#include <span>
#include <vector>

namespace multicast {

constexpr size_t kQueueLength = 4000;

// Whoever pushes into a full queue is refused, whoever takes from an empty one waits.
template <class Item>
class BoundedQueue
{
public:
    explicit BoundedQueue(size_t capacity) : m_capacity(capacity) {}

    bool Push(Item&& item) // false: full or closed; the item stays with the caller
    {
        std::unique_lock lock(m_mutex);
        if (m_closed || m_items.size() >= m_capacity)
            return false;
        m_items.push_back(std::move(item));
        lock.unlock();
        m_changed.notify_one();
        return true;
    }

    void PutBack(Item item) // to be taken next
    {
        std::unique_lock lock(m_mutex);
        m_items.push_front(std::move(item));
        lock.unlock();
        m_changed.notify_one();
    }

    std::optional<Item> Take() // nothing: closed
    {
        std::unique_lock lock(m_mutex);
        m_changed.wait(lock, [&] { return m_closed || !m_items.empty(); });
        if (m_closed)
            return std::nullopt;
        std::optional<Item> item(std::move(m_items.front()));
        m_items.pop_front();
        return item;
    }

    void Close() // ends everybody who waits, now and later
    {
        const std::lock_guard lock(m_mutex);
        m_closed = true;
        m_changed.notify_all();
    }

private:
    const size_t m_capacity;
    std::mutex m_mutex;
    std::condition_variable m_changed;
    std::deque<Item> m_items;
    bool m_closed = false;
};

class DatagramPool;

struct ReceivedDatagram
{
    std::span<uint8_t> buffer;
    oslib::Datagram info;

    std::span<const uint8_t> Bytes() const { return buffer.first(info.size); }
};

struct ReturnToPool
{
    std::shared_ptr<DatagramPool> pool; // lives as long as one of its buffers is somewhere
    void operator()(ReceivedDatagram* datagram) const;
};

using DatagramPtr = std::unique_ptr<ReceivedDatagram, ReturnToPool>;

class DatagramPool : public std::enable_shared_from_this<DatagramPool>
{
public:
    DatagramPool(size_t count, size_t size);

    DatagramPtr Take(); // waits for a free one; null: closed
    void Close() { m_free.Close(); }

private:
    friend ReturnToPool;

    const std::unique_ptr<uint8_t[]> m_memory; // untouched, and so not there, until a datagram needs it
    std::vector<ReceivedDatagram> m_datagrams;
    BoundedQueue<ReceivedDatagram*> m_free;
};

}
