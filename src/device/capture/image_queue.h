// Captured images in the order of their arrival, each kept from being overwritten until the application took
// it and unlocked its memory.
#pragma once

#include <condition_variable>
#include <cstdint>
#include <deque>
#include <mutex>

class CMemory;

class CImageQueue
{
public:
    explicit CImageQueue(CMemory& memory) : m_memory(memory) {}
    ~CImageQueue();

    int Init(); // a queue that is open gives all its images back first
    int Exit();

    // 0, 1 timed out, 2 cancelled, -1 no queue. Image: the memory's number; negative: its checksum was wrong;
    // 0: a failure without image.
    int WaitForNextImage(uint32_t timeoutMs, int32_t* image);
    int CancelWait();
    int GetCount(uint32_t* count); // of images without failures, as the next
    int Flush();
    int KeepNewest(uint32_t count);

    bool IsOpen();
    // Its memory is locked; a queue that was closed meanwhile unlocks it, as one does that throws.
    void Push(int32_t image);

private:
    static bool IsImage(int32_t image) { return image > 0; } // that the application can have
    uint32_t CountImages() const;
    void Close();
    void Unlock(int32_t image);

    CMemory& m_memory;
    std::mutex m_mutex;
    std::condition_variable m_changed;
    std::deque<int32_t> m_images; // oldest first
    uint32_t m_waiting = 0;
    uint64_t m_cancels = 0;
    bool m_open = false;
};
