// The way of a camera's images into memory of the caller.
#pragma once

#include "zent/module.h"

namespace zent::core {

// Memory that a stream fills. It can be used from its announcement until it is revoked.
class Buffer : public Module<ZENT_BUFFER>
{
public:
    Buffer() = default; // none
    explicit Buffer(std::shared_ptr<ZENT_BUFFER> handle) : Module(std::move(handle)) {}

    bool operator==(const Buffer& other) const { return m_handle == other.m_handle; }
    ZENT_BUFFER* Handle() const; // InvalidArgumentException for none

    void* BasePtr() const;

    // Of the image that it was filled with last.
    bool IsIncomplete() const;
    bool HasChunks() const;
    uint64_t FrameID() const;
    uint64_t TimestampTicks() const;
    uint32_t Width() const;
    uint32_t Height() const;
    uint64_t PixelFormat() const;
    int32_t PixelFormatNamespace() const;
};

// Any thread may call. When the last copy ends, with its buffers and node maps, the stream is stopped and
// what is still announced is revoked.
class DataStream : public Module<ZENT_DATA_STREAM>
{
public:
    using RevocationCallback = std::function<void(void* memory, void* user)>;

    static constexpr uint64_t kEndless = ~uint64_t{0};

    const std::string& Key() const;

    size_t NumBuffersAnnouncedMinRequired() const;
    Buffer AnnounceBuffer(void* memory, size_t size, void* user = nullptr,
                          RevocationCallback revoked = {}) const;
    void QueueBuffer(const Buffer& buffer) const;  // to be filled
    void Flush() const;                            // no buffer is queued or waits to be fetched any more
    void RevokeBuffer(const Buffer& buffer) const; // one that is in no queue
    void RevokeAllBuffers() const;                 // tries each of them, also after a failure

    void StartAcquisition(uint64_t count) const;
    void StopAcquisition() const;
    bool IsGrabbing() const;
    uint64_t NumUnderruns() const; // images for which no buffer was queued

    // TimeoutException without a buffer, AbortedException after KillWait.
    Buffer WaitForFinishedBuffer(uint64_t timeoutMs) const;
    void KillWait() const;

private:
    friend class DataStreamDescriptor;
    class State;

    explicit DataStream(std::shared_ptr<State> state);

    State* m_state; // lives as long as the handle
};

class DataStreamDescriptor : public ModuleDescriptor<ZENT_DATA_STREAM_DESCRIPTOR>
{
public:
    explicit DataStreamDescriptor(std::shared_ptr<ZENT_DATA_STREAM_DESCRIPTOR> handle)
        : ModuleDescriptor(std::move(handle))
    {
    }

    DataStream OpenDataStream() const;
};

}
