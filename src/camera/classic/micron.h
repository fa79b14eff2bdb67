// What Micron's smaller sensors share: a chip on the camera's bus that has its window, blanking and shutter
// in the same registers, and a table of what never changes. Columns and rows that are left out or binned are
// counted by the factors here.
#pragma once

#include "camera/classic/chip.h"
#include "camera/classic/rolling_shutter.h"
#include "camera/formats.h"

#include <array>
#include <cstdint>
#include <initializer_list>
#include <span>

struct MicronModel
{
    static constexpr uint32_t kValueImage = 0x10000; // a test image as bright as the application wants it
    static constexpr uint32_t kHighestTestValue = 4095;

    std::array<ColorCorrectionSet, 3> colors;
    std::span<const ClockBand> clocks;
    std::span<const ImageFormatRecord> formats = {};
    std::span<const ExtendedRegister> extendedRegisters = {};
    uint32_t testImages = 0;
};

class MicronSensor : public RowTimedSensor
{
public:
    MicronSensor(uint16_t sensorId, CDriverBase& device, const MicronModel& model, uint8_t busAddress = 0x5D);

    int ReadSensorRegisterWord(uint16_t* version) override;
    int GetPixelClockRange(uint32_t* minimum, uint32_t* maximum) override;
    int ApplyPixelClock(uint32_t clock, uint32_t reapply) override;
    int SetAoi(const Rect& area, bool moveOnly) override;
    int GetColorCorrectionMatrix(uint32_t* kind, std::array<ColorCorrectionSet, 3>& sets) override;
    int GetSupportedTestImages(uint32_t* images) override;
    int GetTestImageValueRange(uint32_t image, uint32_t* minimum, uint32_t* maximum) override;
    int GetExtendedRegister(uint32_t index, uint16_t* value) override;
    int SetExtendedRegister(uint32_t index, uint16_t value) override;

protected:
    enum Address : uint8_t
    {
        ChipVersion = 0x00,
        RowStart = 0x01,
        ColumnStart = 0x02,
        RowSize = 0x03,
        ColumnSize = 0x04,
        HorizontalBlanking = 0x05,
        VerticalBlanking = 0x06,
        OutputControl = 0x07, // of sensors without an image processor, as ReadMode2 and the bits below
        ShutterWidth = 0x09,
        ReadMode2 = 0x20,
    };
    enum OutputBit : uint16_t
    {
        Synchronize = 0x0001, // holds changes back until it is cleared
        ChipEnable = 0x0002,
        TestPattern = 0x0004,
        TestValue = 0x0040,
    };

    struct Window // as the registers have it
    {
        uint32_t row, column, rows, columns;
    };

    struct GainWrite
    {
        uint8_t address;
        uint32_t gain; // kKeep: stays as it is
    };

    struct Gains // as they go in and out of SetHardwareGain
    {
        uint32_t *master, *red, *green, *blue;
    };

    virtual std::optional<ClockRange> GetClockRange() const;
    virtual int ProgramWindow(const Rect& area) = 0;
    int MirrorColumns(bool mirrored) override;
    virtual int WriteMirror(bool mirrored);
    int WriteBlankRows(uint32_t rows) override;
    int WriteShutterRows(uint32_t rows) override;

    // The sensor takes over at once what this writes.
    template <class Writes>
    int WriteTogether(const Writes& writes) const
    {
        return m_chip.RunWithBits(OutputControl, Synchronize, writes);
    }

    // With the factors; the sensor's first pixel is at these places.
    Window WindowOf(const Rect& area, uint32_t firstColumn, uint32_t firstRow) const;
    int WriteWindow(const Window& window);
    int WriteGains(std::initializer_list<GainWrite> gains, auto toRegister)
    {
        for (const auto& [address, gain] : gains) {
            if (gain == camera::kKeep)
                continue;
            if (const int code = m_chip.Write(address, toRegister(gain)); code != kSuccess)
                return code;
        }
        return kSuccess;
    }
    int FinishGains(int code, const Gains& gains) const; // those that the sensor lacks become 0
    int AnswerGainFactor(uint32_t percent, const Gains& gains) const;
    int StartImageClock(); // that some boards have for passing images on
    int WriteGainBoost(bool on, uint16_t offA, uint16_t offB);

    const MicronModel& m_model;
    const Chip m_chip;
    uint32_t m_factorX = 1, m_factorY = 1;
};
