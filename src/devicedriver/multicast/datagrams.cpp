#include "devicedriver/multicast/datagrams.h"

#include <algorithm>

namespace multicast {
namespace {

void MoveFirst(size_t most, std::list<oslib::Datagram>& from, std::list<oslib::Datagram>& to)
{
    to.splice(to.end(), from, from.begin(), std::next(from.begin(), std::min(most, from.size())));
}

}

DatagramBatch::~DatagramBatch()
{
    if (!empty())
        m_pool->PutBack(m_datagrams);
}

DatagramBatch DatagramBatch::TakeFirst(size_t count)
{
    DatagramBatch taken(m_pool);
    MoveFirst(count, m_datagrams, taken.m_datagrams);
    return taken;
}

DatagramPool::DatagramPool(size_t count, size_t size)
    : m_memory(std::make_unique_for_overwrite<uint8_t[]>(count * size))
{
    for (size_t i = 0; i < count; ++i)
        m_free.emplace_back().buffer = {m_memory.get() + i * size, size};
}

DatagramBatch DatagramPool::Take(size_t most)
{
    DatagramBatch batch(shared_from_this());
    std::unique_lock lock(m_mutex);
    m_changed.wait(lock, [&] { return m_closed || !m_free.empty(); });
    if (!m_closed)
        MoveFirst(most, m_free, batch.m_datagrams);
    return batch;
}

void DatagramPool::PutBack(std::list<oslib::Datagram>& datagrams)
{
    const std::lock_guard lock(m_mutex);
    m_free.splice(m_free.begin(), datagrams); // to be taken next: they are still in the processor's caches
    m_changed.notify_one();
}

void DatagramPool::Close()
{
    const std::lock_guard lock(m_mutex);
    m_closed = true;
    m_changed.notify_all();
}

bool DatagramQueue::Push(DatagramBatch batch)
{
    std::unique_lock lock(m_mutex);
    if (m_closed || m_datagrams + batch.size() > kQueueLength)
        return false;
    m_datagrams += batch.size();
    m_batches.push_back(std::move(batch));
    lock.unlock();
    m_changed.notify_one();
    return true;
}

std::optional<DatagramBatch> DatagramQueue::Take()
{
    std::unique_lock lock(m_mutex);
    m_changed.wait(lock, [&] { return m_closed || !m_batches.empty(); });
    if (m_closed)
        return std::nullopt;
    std::optional<DatagramBatch> batch(std::move(m_batches.front()));
    m_batches.pop_front();
    m_datagrams -= batch->size();
    return batch;
}

void DatagramQueue::Close()
{
    const std::lock_guard lock(m_mutex);
    m_closed = true;
    m_changed.notify_all();
}

}
