#include "zent/data_stream.h"

#include "zent/exceptions.h"
#include "zent/sdk_event.h"

namespace zent::core {

ZENT_BUFFER* Buffer::Handle() const
{
    if (!m_handle)
        throw InvalidArgumentException("The given buffer is a nullptr!");
    return m_handle.get();
}

void* Buffer::BasePtr() const
{
    return Get<&Sdk::Buffer_GetBasePtr>(Handle());
}

bool Buffer::IsIncomplete() const
{
    return Get<&Sdk::Buffer_GetIsIncomplete>(Handle());
}

bool Buffer::HasChunks() const
{
    return Get<&Sdk::Buffer_GetHasChunks>(Handle());
}

uint64_t Buffer::FrameID() const
{
    return Get<&Sdk::Buffer_GetFrameID>(Handle());
}

uint64_t Buffer::TimestampTicks() const
{
    return Get<&Sdk::Buffer_GetTimestamp_ticks>(Handle());
}

uint32_t Buffer::Width() const
{
    return Get<&Sdk::Buffer_GetWidth>(Handle());
}

uint32_t Buffer::Height() const
{
    return Get<&Sdk::Buffer_GetHeight>(Handle());
}

uint64_t Buffer::PixelFormat() const
{
    return Get<&Sdk::Buffer_GetPixelFormat>(Handle());
}

int32_t Buffer::PixelFormatNamespace() const
{
    return Get<&Sdk::Buffer_GetPixelFormatNamespace>(Handle());
}

class DataStream::State
{
public:
    using Revocation = CallbackContextOf<void*, void*>;

    State(std::shared_ptr<const void> device, Owned<&Sdk::DataStream_Destruct> handle)
        : m_device(std::move(device)),
          m_handle(std::move(handle)),
          m_key(QueryText<&Sdk::DataStream_GetKey>(Handle()))
    {
    }

    // Each step is taken whatever became of the one before.
    ~State()
    {
        int8_t grabbing = 0;
        if (!TryCall<&Sdk::DataStream_GetIsGrabbing>(Handle(), &grabbing) || grabbing > 0)
            TryCall<&Sdk::DataStream_StopAcquisition>(Handle(), ZENT_STOP_MODE_DEFAULT);
        TryCall<&Sdk::DataStream_Flush>(Handle(), ZENT_FLUSH_MODE_DISCARD_ALL);
        for (const auto& [buffer, revocation] : m_announced)
            TryCall<&Sdk::DataStream_RevokeBuffer>(Handle(), buffer);
    }

    ZENT_DATA_STREAM* Handle() const { return m_handle.get(); }
    const std::string& Key() const { return m_key; }

    void Remember(ZENT_BUFFER* buffer, std::unique_ptr<Revocation> revocation)
    {
        const std::lock_guard lock(m_mutex);
        m_announced.emplace(buffer, std::move(revocation));
    }

    void Forget(ZENT_BUFFER* buffer)
    {
        const std::lock_guard lock(m_mutex);
        m_announced.erase(buffer);
    }

    bool IsAnnounced(ZENT_BUFFER* buffer) const
    {
        const std::lock_guard lock(m_mutex);
        return m_announced.contains(buffer);
    }

    std::vector<ZENT_BUFFER*> Announced() const
    {
        const std::lock_guard lock(m_mutex);
        std::vector<ZENT_BUFFER*> buffers;
        for (const auto& [buffer, revocation] : m_announced)
            buffers.push_back(buffer);
        return buffers;
    }

private:
    std::shared_ptr<const void> m_device;
    mutable std::mutex m_mutex;
    std::map<ZENT_BUFFER*, std::unique_ptr<Revocation>> m_announced; // the handle's end may still call these
    Owned<&Sdk::DataStream_Destruct> m_handle;
    std::string m_key;
};

DataStream DataStreamDescriptor::OpenDataStream() const
{
    Owned<&Sdk::DataStream_Destruct> handle(Get<&Sdk::DataStreamDescriptor_OpenDataStream>(m_handle.get()));
    return DataStream(std::make_shared<DataStream::State>(m_handle, std::move(handle)));
}

DataStream::DataStream(std::shared_ptr<State> state) : Module({state, state->Handle()}), m_state(state.get())
{
}

const std::string& DataStream::Key() const
{
    return m_state->Key();
}

size_t DataStream::NumBuffersAnnouncedMinRequired() const
{
    return Get<&Sdk::DataStream_GetNumBuffersAnnouncedMinRequired>(m_handle.get());
}

Buffer DataStream::AnnounceBuffer(void* memory, size_t size, void* user, RevocationCallback revoked) const
{
    auto revocation = std::make_unique<State::Revocation>(std::move(revoked));
    ZENT_BUFFER* buffer = Get<&Sdk::DataStream_AnnounceBuffer>(
        m_handle.get(), memory, size, user, &State::Revocation::Trampoline, revocation.get());
    m_state->Remember(buffer, std::move(revocation));
    return Buffer({m_handle, buffer});
}

void DataStream::QueueBuffer(const Buffer& buffer) const
{
    Call<&Sdk::DataStream_QueueBuffer>(m_handle.get(), buffer.Handle());
}

void DataStream::Flush() const
{
    Call<&Sdk::DataStream_Flush>(m_handle.get(), ZENT_FLUSH_MODE_DISCARD_ALL);
}

void DataStream::RevokeBuffer(const Buffer& buffer) const
{
    Call<&Sdk::DataStream_RevokeBuffer>(m_handle.get(), buffer.Handle());
    m_state->Forget(buffer.Handle());
}

void DataStream::RevokeAllBuffers() const
{
    std::exception_ptr failure;
    for (ZENT_BUFFER* buffer : m_state->Announced()) {
        try {
            RevokeBuffer(Buffer({m_handle, buffer}));
        } catch (const Exception&) {
            failure = std::current_exception();
        }
    }
    if (failure)
        std::rethrow_exception(failure);
}

void DataStream::StartAcquisition(uint64_t count) const
{
    Call<&Sdk::DataStream_StartAcquisition>(m_handle.get(), ZENT_START_MODE_DEFAULT, count);
}

void DataStream::StopAcquisition() const
{
    Call<&Sdk::DataStream_StopAcquisition>(m_handle.get(), ZENT_STOP_MODE_DEFAULT);
}

bool DataStream::IsGrabbing() const
{
    return Get<&Sdk::DataStream_GetIsGrabbing>(m_handle.get());
}

uint64_t DataStream::NumUnderruns() const
{
    return Get<&Sdk::DataStream_GetNumUnderruns>(m_handle.get());
}

Buffer DataStream::WaitForFinishedBuffer(uint64_t timeoutMs) const
{
    ZENT_BUFFER* buffer = Get<&Sdk::DataStream_WaitForFinishedBuffer>(m_handle.get(), timeoutMs);
    if (!m_state->IsAnnounced(buffer))
        throw std::out_of_range("invalid unordered_map<K, T> key");
    return Buffer({m_handle, buffer});
}

void DataStream::KillWait() const
{
    Call<&Sdk::DataStream_KillWait>(m_handle.get());
}

}
