// The faces that the module has found, read twice a second while it looks for them.
#pragma once

#include "oslib/timer_thread.h"

#include <vyra/vyra.h>

#include <cstdint>
#include <mutex>
#include <optional>

namespace camera::mcb1172 {

class Processor;

class FaceReader
{
public:
    static constexpr uint32_t kMostFaces = 4;

    explicit FaceReader(Processor& processor);
    ~FaceReader() { Stop(); }

    void Start();
    void Stop();
    void Hold(bool on); // what has been found stays

    std::optional<VY_FACES> Faces(); // read now when they are old; nothing when they can't be read

private:
    void Read(); // throws

    Processor& m_processor;
    std::mutex m_mutex; // of the next three
    bool m_isHeld = false;
    std::optional<VY_FACES> m_faces;
    uint64_t m_readAt = 0; // platform::TickMs
    oslib::TimerThread m_reader;
};

}
