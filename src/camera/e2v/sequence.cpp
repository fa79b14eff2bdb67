// Up to three further areas, which the e2v sensors read in turn with the main one. They have its size, but a
// place, an exposure and a gain of their own.
#include "camera/e2v/e2v_sensor.h"

#include "oslib/one_of.h"

#include <algorithm>
#include <bit>

namespace e2v {

namespace {

constexpr uint32_t kAllAreas = 7;
constexpr uint32_t kMostCycles = 256; // images of an area before the next one's turn

size_t IndexOf(const VY_SEQUENCE_AOI& area)
{
    Require(IsOneOf(area.area, {1, 2, 4}));
    return std::countr_zero(area.area);
}

}

int E2vSensor::AoiSequenceCommand(uint32_t command, void* data, uint32_t size)
{
    const CommandBuffer buffer{data, size};
    return Guarded([&] {
        switch (command) {
        case VY_AOI_SEQUENCE_CAPS:
            return buffer.Put(kAllAreas);
        case VY_AOI_SET_SEQUENCE_AREA: {
            auto area = buffer.In<VY_SEQUENCE_AOI>();
            SetSequenceArea(area);
            return buffer.PutRecord(area);
        }
        case VY_AOI_GET_SEQUENCE_AREA:
            return buffer.PutRecord(m_furtherAreas[IndexOf(buffer.In<VY_SEQUENCE_AOI>())]);
        case VY_AOI_SET_SEQUENCE:
            return SetSequence(buffer.In());
        case VY_AOI_GET_SEQUENCE:
            return buffer.Put(m_sequence);
        default:
            throw VYIErrorException(kInvalidParameter);
        }
    });
}

void E2vSensor::SetSequence(uint32_t areas)
{
    Require(!IsBinning() && !IsScaling(), kNotSupported);
    Require(IsOneOf(areas, {0, 1, 3, kAllAreas}));
    if (areas != 0 && !m_scansLine) { // clock and gain boost may be others than when they were set
        for (VY_SEQUENCE_AOI& area : m_furtherAreas)
            WriteSequenceArea(area);
    }
    m_registers.Change(Readout, FurtherAreas | NamesAreas,
                       areas ? std::popcount(areas) << 12 | NamesAreas : 0);
    for (VY_SEQUENCE_AOI& area : m_furtherAreas) {
        if (!(areas & area.area))
            area.in_use = 0;
    }
    m_sequence = areas;
    SendChangeTiming();
}

void E2vSensor::SetSequenceArea(VY_SEQUENCE_AOI& area)
{
    Require(!IsBinning() && !IsScaling(), kNotSupported);
    VY_SEQUENCE_AOI& stored = m_furtherAreas[IndexOf(area)];
    Require(m_testImage == 0, kNotSupported);
    Require(area.gain <= 100 || area.gain == camera::kKeep);
    area.cycles = std::clamp(area.cycles, 1u, kMostCycles);
    WriteSequenceArea(area);
    stored = area;
    stored.in_use = 1;
}

// The area's exposure becomes the one that was reached.
void E2vSensor::WriteSequenceArea(VY_SEQUENCE_AOI& area)
{
    const AreaRegisters& registers = kFurtherAreas[IndexOf(area)];
    WriteAreaPosition(area);
    if (m_scansLine) {
        area.exposure = -1;
    } else {
        const ExposureCount count = CountExposure(area.exposure);
        WriteExposureOf(registers, count);
        area.exposure = ToMs(count);
    }
    if (area.gain != camera::kKeep && m_testImage == 0)
        m_registers.WriteField(registers.gain, GainWord(area.gain));
    m_registers.Change(registers.exposureFine, 0xFF00, (area.cycles - 1) << 8);
}

void E2vSensor::WriteSequenceAreas()
{
    if (m_sequence == 0)
        return;
    for (VY_SEQUENCE_AOI& area : m_furtherAreas)
        WriteSequenceArea(area);
}

// Positions count on the sensor, however it mirrors.
void E2vSensor::WriteAreaPosition(const VY_SEQUENCE_AOI& area)
{
    const Pair zero{
        m_mirror & VY_MIRROR_LEFT_RIGHT ? m_origin.x + MirrorShift().x
                                        : m_corner.x - static_cast<int32_t>(m_area.x0),
        m_mirror & VY_MIRROR_UP_DOWN ? m_origin.y + MirrorShift().y
                                     : m_corner.y - static_cast<int32_t>(m_area.y0),
    };
    const WindowRegisters& window = kFurtherAreas[IndexOf(area)].window;
    m_registers.WriteField(window.firstColumn, zero.x + area.x);
    m_registers.WriteField(window.firstRow, zero.y + area.y);
}

// ---- Following the main area

void E2vSensor::ForEachFollowingArea(
    const std::function<void(VY_SEQUENCE_AOI&, const AreaRegisters&)>& follow)
{
    if (!ReadsFurtherAreas())
        return;
    for (VY_SEQUENCE_AOI& area : m_furtherAreas) {
        if (!area.own)
            follow(area, kFurtherAreas[IndexOf(area)]);
    }
}

// The furthest position at which an area of the main one's size is on the sensor.
E2vSensor::Pair E2vSensor::LastCorner() const
{
    const Rect own = AreaOfOneSensor(m_area);
    const uint32_t height = own.height() - m_link.embeddedLines;
    return {std::max(facts.width - static_cast<int32_t>(own.width()), 0),
            std::max(facts.height - static_cast<int32_t>(height), 0)};
}

// Areas that nobody has placed lie where the main one does.
void E2vSensor::PlaceFurtherAreas()
{
    if (!ReadsFurtherAreas())
        return;
    for (VY_SEQUENCE_AOI& area : m_furtherAreas) {
        if (area.in_use) {
            area.x = std::min<uint32_t>(area.x, LastCorner().x);
            area.y = std::min<uint32_t>(area.y, LastCorner().y);
            WriteAreaPosition(area);
        } else {
            const WindowRegisters& window = kFurtherAreas[IndexOf(area)].window;
            m_registers.WriteField(window.firstColumn, m_corner.x);
            m_registers.WriteField(window.firstRow, m_corner.y);
            area.x = std::max(MirroredCorner().x, 0);
            area.y = std::max(MirroredCorner().y, 0);
        }
    }
}

// Each has two rows more than the one before: by that an image tells which it shows.
void E2vSensor::SizeFurtherAreas(int32_t columns, int32_t rows)
{
    if (!ReadsFurtherAreas())
        return;
    for (const AreaRegisters& area : kFurtherAreas)
        m_registers.WriteField(area.window.columns, columns);
    for (const AreaRegisters& area : kFurtherAreas)
        m_registers.WriteField(area.window.rows, rows += 2);
}

void E2vSensor::MirrorFurtherAreas(uint32_t turned)
{
    const Rect own = AreaOfOneSensor(m_area);
    const auto opposite = [](uint32_t place, uint32_t size, uint32_t sensor) {
        return sensor - std::min(place + size, sensor);
    };
    for (VY_SEQUENCE_AOI& area : m_furtherAreas) {
        if (area.in_use && (turned & VY_MIRROR_LEFT_RIGHT))
            area.x = opposite(area.x, own.width(), facts.width);
        if (area.in_use && (turned & VY_MIRROR_UP_DOWN))
            area.y = opposite(area.y, own.height(), facts.height);
    }
}

}
