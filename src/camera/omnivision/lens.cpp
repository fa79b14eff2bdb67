#include "camera/omnivision/lens.h"

#include "base/errors.h"
#include "camera/omnivision/registers.h"
#include "platform/system.h"

#include <algorithm>

namespace camera::omnivision {

namespace {

constexpr uint32_t kParkedCode = 270;
constexpr uint8_t kParkingSpeed = 3;

// Microseconds for each step of the code, by the lowest bits of the speed.
constexpr uint32_t kStepTimes[]{0, 50, 100, 200, 400, 800, 1600, 3200};

constexpr uint32_t Distance(uint32_t a, uint32_t b)
{
    return a > b ? a - b : b - a;
}

// Rounded to the nearest.
constexpr uint32_t Scale(uint32_t value, uint32_t from, uint32_t to)
{
    return (2 * value * to + from) / (2 * from);
}

}

void Lens::SetPosition(uint32_t position)
{
    const uint32_t code = Scale(kFarthest - position, kPositions, kHighestCode);
    const std::lock_guard lock(m_mutex);
    if (m_parked)
        m_codeToReturn = code;
    else
        WriteCode(code);
    m_position = position;
}

uint32_t Lens::ReadPosition()
{
    const std::lock_guard lock(m_mutex);
    const uint32_t code = m_parked ? m_codeToReturn : ReadCode();
    const uint32_t steps = std::min(Scale(code, kHighestCode, kPositions), kPositions);
    return m_position = kFarthest - steps;
}

uint32_t Lens::ReadCode()
{
    const auto [low, high] = m_registers.ReadRegisterBlock<2>(reg::LensLow);
    return (high & 0x3F) << 4 | low >> 4;
}

void Lens::WriteCode(uint32_t code)
{
    m_registers.WriteRegisterList({
        {reg::LensLow, static_cast<uint8_t>(code << 4), bits::LensCodeLow},
        {reg::LensHigh, static_cast<uint8_t>(code >> 4), 0x3F},
    });
}

void Lens::WaitForMove(uint32_t codes)
{
    const uint8_t speed = m_registers.ReadRegister(reg::LensLow) & 7;
    platform::SleepMs(kStepTimes[speed] * std::min(codes, kHighestCode) / 1000);
}

void Lens::Park()
{
    Guarded([&] {
        std::unique_lock lock(m_mutex);
        const uint32_t code = ReadCode();
        m_speedToReturn = m_registers.ReadRegister(reg::LensLow) & bits::LensSpeed;
        m_codeToReturn = code;
        m_parked = true;
        m_registers.WriteRegisterBits(reg::LensLow, kParkingSpeed, bits::LensSpeed);
        WriteCode(kParkedCode);
        lock.unlock();
        WaitForMove(Distance(code, kParkedCode));
    });
}

void Lens::Return()
{
    std::unique_lock lock(m_mutex);
    if (!m_parked)
        return;
    m_parked = false;
    Guarded([&] {
        const uint32_t code = m_codeToReturn;
        WriteCode(code);
        lock.unlock();
        WaitForMove(Distance(code, kParkedCode));
        m_registers.WriteRegisterBits(reg::LensLow, m_speedToReturn, bits::LensSpeed);
    });
}

}
