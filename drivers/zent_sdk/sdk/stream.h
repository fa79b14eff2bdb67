// A data stream: a thread takes the camera's frames when they are due, and fills the queued buffers.
#pragma once

#include "drivers/zent_sdk/sdk/device.h"

namespace zent_sim {

struct Buffer : Module
{
    Buffer(void* memory, size_t size, std::function<void()> revoked);

    void AddLeftovers(std::vector<std::string>& names) const override { names.push_back("Buffer"); }
    uint32_t PixelFormat() const { return frame.recipe.format ? frame.recipe.format->id : 0; }

    void* const memory;
    const size_t size;
    const std::function<void()> revoked;
    bool isBusy = false; // from queueing to fetching
    Frame frame;
};

class Stream : public Module
{
public:
    explicit Stream(const StreamDescriptor& descriptor);

    void Close(); // before it is destroyed

    Buffer& Announce(void* memory, size_t size, std::function<void()> revoked);
    void Queue(Buffer& buffer);
    void Flush();
    void Revoke(Buffer& buffer);

    void Start(uint64_t count);
    void Stop();
    size_t FewestBuffers() const { return m_connection->camera->options.fewestBuffers; }
    bool IsGrabbing() const { return m_grabbing; }
    uint64_t Underruns() const { return m_underruns; }

    Buffer& WaitForFinished(uint64_t timeoutMs);
    void KillWait(); // the present one, else the next

private:
    void Run();
    std::optional<Clock::time_point> NextFrameTime() const;
    bool IsOnItsWay(Clock::time_point end) const;
    void Receive(Frame frame);
    void CheckIdle(const Buffer& buffer) const;

    std::shared_ptr<Connection> m_connection;
    std::shared_ptr<Features> m_features = std::make_shared<Features>();
    std::unordered_map<const Buffer*, std::unique_ptr<Buffer>> m_buffers; // there may be thousands
    std::deque<Buffer*> m_queued, m_finished;
    Buffer* m_filling = nullptr;

    bool m_grabbing = false;
    bool m_killed = false;
    bool m_closing = false;
    int m_waiters = 0;
    uint64_t m_framesLeft = 0;
    uint64_t m_underruns = 0;
    int64_t m_dropped = 0; // since the last start

    FramePainter m_painter;
    std::thread m_thread;
};

}
