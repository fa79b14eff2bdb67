#include "devicedriver/multicast/datagrams.h"

namespace multicast {

void ReturnToPool::operator()(ReceivedDatagram* datagram) const
{
    pool->m_free.PutBack(datagram); // its memory is still in the processor's caches
}

DatagramPool::DatagramPool(size_t count, size_t size)
    : m_memory(new uint8_t[count * size]), m_datagrams(count), m_free(count)
{
    for (size_t i = 0; i < count; ++i) {
        m_datagrams[i].buffer = {m_memory.get() + i * size, size};
        m_free.Push(&m_datagrams[i]);
    }
}

DatagramPtr DatagramPool::Take()
{
    const auto datagram = m_free.Take();
    return datagram ? DatagramPtr(*datagram, ReturnToPool{shared_from_this()}) : nullptr;
}

}
