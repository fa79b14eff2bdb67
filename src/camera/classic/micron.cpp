#include "camera/classic/micron.h"

#include "base/errors.h"
#include "camera/color_sets.h"
#include "link/control.h"
#include "link/queue.h"
#include "platform/system.h"

MicronSensor::MicronSensor(uint16_t sensorId, CDriverBase& device, const MicronModel& model,
                           uint8_t busAddress)
    : RowTimedSensor(sensorId, device), m_model(model), m_chip(device.bus, busAddress)
{
    m_formats->AddInOrder(model.formats);
}

int MicronSensor::ReadSensorRegisterWord(uint16_t* version)
{
    *version = 0;
    return m_chip.Read(ChipVersion, version);
}

// ---- Clock, blanking and shutter

std::optional<ClockRange> MicronSensor::GetClockRange() const
{
    return FindClockRange(m_model.clocks, m_device.link.board.type, m_factorX);
}

int MicronSensor::GetPixelClockRange(uint32_t* minimum, uint32_t* maximum)
{
    return GiveClockRange(GetClockRange(), minimum, maximum);
}

int MicronSensor::ApplyPixelClock(uint32_t clock, uint32_t)
{
    return ChangeBoardClock(clock, GetClockRange());
}

int MicronSensor::StartImageClock()
{
    constexpr uint8_t kImageClock = 3;
    if (!m_device.link.board.blockStatus)
        return kSuccess;
    platform::SleepMs(20);
    return m_device.bus.SendMessageA240(static_cast<uint16_t>(m_device.link.GetPixelClock()), &kImageClock);
}

int MicronSensor::WriteBlankRows(uint32_t rows)
{
    return m_chip.Write(VerticalBlanking, rows);
}

int MicronSensor::WriteShutterRows(uint32_t rows)
{
    return m_chip.Write(ShutterWidth, rows);
}

// ---- Area

int MicronSensor::SetAoi(const Rect& area, bool)
{
    if (!IsWindowValid(area))
        return kInvalidParameter;
    return FinishWindow(ProgramWindow(area));
}

MicronSensor::Window MicronSensor::WindowOf(const Rect& area, uint32_t firstColumn, uint32_t firstRow) const
{
    return {
        .row = m_factorY * area.y0 + firstRow,
        .column = m_factorX * area.x0 + firstColumn,
        .rows = m_factorY > 1 ? m_factorY * area.height() - 2 : area.height() - 1,
        .columns = m_factorX > 1 ? m_factorX * area.width() + 2 : area.width() + 1,
    };
}

int MicronSensor::WriteWindow(const Window& window)
{
    return m_chip.Run({
        {RowStart, window.row},
        {ColumnStart, window.column},
        {RowSize, window.rows},
        {ColumnSize, window.columns},
    });
}

// ---- Mirror

int MicronSensor::MirrorColumns(bool mirrored)
{
    CDrvQueueMgr& link = m_device.link;
    std::optional<CaptureHold> hold;
    if (!link.board.blockStatus || !link.board.IsUsb2())
        hold.emplace(link);
    const int code = WriteMirror(mirrored);
    if (code == kSuccess)
        SkipFirstColumn(mirrored);
    return code;
}

int MicronSensor::WriteMirror(bool mirrored)
{
    constexpr uint16_t kMirrorsColumns = 0x4000;
    return m_chip.Modify(ReadMode2, kMirrorsColumns, mirrored ? kMirrorsColumns : 0);
}

// ---- Levels and colors

int MicronSensor::FinishGains(int code, const Gains& gains) const
{
    if (code != kSuccess)
        return code;
    if (!IsColor())
        *gains.red = *gains.green = *gains.blue = 0;
    else if (!facts.colorHasMasterGain)
        *gains.master = 0;
    return kSuccess;
}

// Of a sensor that has either a master gain or one for each color.
int MicronSensor::AnswerGainFactor(uint32_t percent, const Gains& gains) const
{
    *gains.master = IsColor() ? 100 : percent;
    *gains.red = *gains.green = *gains.blue = IsColor() ? percent : 100;
    return kSuccess;
}

int MicronSensor::WriteGainBoost(bool on, uint16_t offA, uint16_t offB)
{
    constexpr uint8_t kBoostA = 0x42, kBoostB = 0x43;
    return m_chip.Run({{kBoostA, on ? 0x0007u : offA}, {kBoostB, on ? 0x0000u : offB}});
}

int MicronSensor::GetColorCorrectionMatrix(uint32_t* kind, std::array<ColorCorrectionSet, 3>& sets)
{
    sets = m_model.colors;
    return Give(kind, IsColor() ? camera::kAllColorSets : 0);
}

// ---- Test images and single registers

int MicronSensor::GetSupportedTestImages(uint32_t* images)
{
    return m_model.testImages ? Give(images, m_model.testImages)
                              : ClassicSensor::GetSupportedTestImages(images);
}

int MicronSensor::GetTestImageValueRange(uint32_t image, uint32_t* minimum, uint32_t* maximum)
{
    const bool hasValue = m_model.testImages & image & MicronModel::kValueImage;
    *minimum = 0;
    *maximum = hasValue ? MicronModel::kHighestTestValue : 0;
    return hasValue ? kSuccess : kNotSupportedByCamera;
}

int MicronSensor::GetExtendedRegister(uint32_t index, uint16_t* value)
{
    CCamera::GetExtendedRegister(index, value); // the answer unless the register can be read
    return ReadExtended(m_chip, m_model.extendedRegisters, index, value);
}

int MicronSensor::SetExtendedRegister(uint32_t index, uint16_t value)
{
    return WriteExtended(m_chip, m_model.extendedRegisters, index, value);
}
