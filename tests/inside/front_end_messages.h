// A classic CCD camera without a simulator behind it: its calibration memory, and the messages that its front
// end gets.
#pragma once

#include "camera/legacy_ccd/register_set.h"
#include "tests/inside/camera_with_memory.h"

using Messages = std::vector<std::vector<uint8_t>>; // each from its kind on, as long as it says

// Each value is its group's number plus its clock.
inline CcdRecord Calibration(uint8_t revision = 4, uint8_t lowestClock = 0)
{
    CcdRecord record{.lowestClock = lowestClock, .revision = revision};
    for (size_t group = 0; group < record.groups.size(); ++group)
        for (size_t clock = 0; clock < CcdRecord::kClocks; ++clock)
            record.groups[group][clock] = static_cast<uint8_t>(group + clock);
    return record;
}

class FrontEndCamera : public CameraWithMemory
{
public:
    FrontEndCamera()
    {
        otherRequests = [this](uint32_t code, std::span<uint8_t> buffer) {
            return code == request::SendMessage ? Receive(buffer) : 0;
        };
    }

    void Calibrate(CcdRecord record) { functions.WriteCcdRecord(&record, sizeof record); }

    // So many messages fail with an I/O error, from the n-th on.
    void Lose(int n, int count)
    {
        m_good = n - 1;
        m_lost = count;
    }

    Messages Take() { return std::exchange(m_messages, {}); } // the lost ones too

private:
    NtStatus Receive(std::span<uint8_t> buffer)
    {
        CameraMessageRequest sent;
        std::memcpy(&sent, buffer.data(), sizeof sent);
        if (sent.message.number != 0x1C40)
            return 0;
        m_messages.emplace_back(sent.message.data, sent.message.data + sent.parameters[0] - 2);
        return m_good-- <= 0 && m_lost-- > 0 ? 0xC00000E9 : 0;
    }

    Messages m_messages;
    int m_good = 0, m_lost = 0;
};
