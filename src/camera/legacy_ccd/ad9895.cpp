/*
 * Drives the timing chip and front end of a CCD camera through an image of its register cells in
 * memory. The Set functions change the image alone, and the Send functions pack cells or other
 * values into a Message for the camera's driver. What is sent as cells comes from the image, so a
 * value has to be set before its range is sent. InitFrontEnd loads the calibration and puts the
 * values for the current pixel clock into the image and the chip.
 */
#include "camera/legacy_ccd/ad9895.h"

#include "base/errors.h"
#include "link/driver_base.h"
#include "platform/system.h"

#include <algorithm>
#include <cstdlib>

namespace legacy_ccd {
namespace {

// A wide register is a pair of cells of six bits each, hence 4095 as the highest value.
constexpr uint32_t kCellBits = 6, kHighestCell = 63, kHighestPair = 4095;

constexpr RegisterFamily kPixelGain = "PXGA_GAIN#";

enum class MessageKind : uint8_t
{
    Sync = 1,
    Led = 2,
    Value = 3,
    Shutter = 4,
    ShutterCount = 5,
    Cells = 6,
    Gains = 7,
    Exposure = 8,
    Words = 12,
};

// Any address may be asked for; one beyond the map counts as Empty, which the callers reject like
// a gap.
CellKind KindOf(uint32_t address)
{
    return address < kCells ? kRegisterMap[address].kind : CellKind::Empty;
}

}

// Kind, a byte, a word, and from byte 6 on whatever is appended.
class CAD9895::Message
{
public:
    explicit Message(MessageKind kind, uint8_t byte = 0, uint16_t word = 0)
    {
        Byte(static_cast<uint8_t>(kind));
        Byte(byte);
        LowFirst({word});
    }

    // Does not test for room, so a sender with a variable number of bytes limits it first, as
    // SendCells and SendWords do.
    void Byte(uint8_t value) { bytes.data[m_used++] = value; }

    void LowFirst(std::initializer_list<uint16_t> words)
    {
        for (const uint16_t word : words) {
            Byte(word & 0xFF);
            Byte(word >> 8);
        }
    }

    // LowFirst undoes the swap in its order of bytes: 0x1234 goes out as 0x12, 0x34.
    void HighFirst(std::initializer_list<uint16_t> words)
    {
        for (const uint16_t word : words)
            LowFirst({__builtin_bswap16(word)});
    }

    // Counts the message number in front as well as the bytes appended so far.
    uint32_t Length() const { return sizeof bytes.number + m_used; }

    CameraMessage bytes{0x1C40, {}};

private:
    uint32_t m_used = 0;
};

int CAD9895::Send(Message& message, uint32_t length)
{
    return m_device.driver.SendMessage(&message.bytes, length);
}

// Starts again without an extension and limits a later one to 29 times the length, or to what
// keeps the sum at 4094. 100 lines allow 2900; 200 lines allow 3894 instead of 5800.
void TimingValues::SetVdLen(uint16_t lines)
{
    vdLength = lines;
    vdExtension = 0;
    vdExtensionLimit = std::min<uint16_t>(29 * lines, 4094 - lines);
}

// ---- The register image

bool CAD9895::Set6(TgRegister cell, uint32_t value)
{
    constexpr TgRegister kVdRise = "VDRISE";
    const uint16_t address = cell.address;
    if (address >= kCells)
        return false;
    // Only a register of one cell is limited to 63. Half of a pair takes its bits as they are,
    // since Set12 has already limited the whole.
    if (KindOf(address) == CellKind::Single) {
        const bool shifted = timing.vdOffsetting && address == kVdRise.address;
        value = std::min<uint16_t>((value & 0xFF) + (shifted ? timing.vdOffset : 0), kHighestCell);
    }
    // Cuts the value to the width of the cell: with a width of 4, 63 is stored as 15.
    m_image[address] = static_cast<uint8_t>(value & ((1u << kRegisterMap[address].width) - 1));
    return true;
}

bool CAD9895::Set12(TgRegister pair, uint16_t value)
{
    if (KindOf(pair.address) != CellKind::Low)
        return false;
    // The offset comes before the limit, so a shifted position cannot run past 4095 into the bits
    // of another register.
    value = std::min<uint16_t>(WithHdOffset(pair.address, value), kHighestPair);
    // The lower six bits go into the first cell: 1000 is stored as 40 and 15, as 15 * 64 + 40 is
    // 1000.
    return Set6(pair, value & kHighestCell) && Set6(pair.address + 1, value >> kCellBits);
}

bool CAD9895::Set(TgRegister reg, uint32_t value)
{
    // The width picks the way of storing; 0 means that there is no such register, and the result
    // is false.
    const uint32_t width = GetRegisterWidth(reg.address);
    return width > kCellBits ? Set12(reg, static_cast<uint16_t>(value)) : width > 0 && Set6(reg, value);
}

uint16_t CAD9895::WithHdOffset(uint16_t address, uint16_t position) const
{
    const uint16_t right = position + timing.hdOffsetRight;
    // Indexes the map without a test of its own; Set12 has already made sure that the address
    // starts a pair.
    switch (timing.hdOffsetting ? kRegisterMap[address].offset : HdOffset::None) {
    case HdOffset::Right:
        return right;
    case HdOffset::RightInLine:
        // Wraps a position into the line: with a length of 1000, 990 shifted by 20 becomes 10. A
        // position of exactly 1000 stays.
        return right > timing.hdLength ? right - timing.hdLength : right;
    case HdOffset::Both:
        return right + timing.hdOffsetLeft;
    default:
        return position;
    }
}

uint8_t CAD9895::Get6(TgRegister cell) const
{
    return cell.address < kCells ? m_image[cell.address] : 0;
}

uint16_t CAD9895::Get12(TgRegister pair) const
{
    return pair.address < kCells ? Get6(pair.address + 1) << kCellBits | Get6(pair) : 0;
}

// ---- Sending cells

bool CAD9895::Write(TgRegister first, uint16_t cells)
{
    // Goes register by register, so that a pair travels in one message, even if its second cell
    // lies beyond the count. With a count of 0 the first address is only checked and nothing is
    // sent. A gap or an upper half ends the loop with false, after the registers before it have
    // gone out.
    const uint32_t end = first.address + cells;
    uint16_t address = first.address;
    do {
        const CellKind kind = KindOf(address);
        if (kind != CellKind::Single && kind != CellKind::Low)
            return false;
        const uint16_t size = kind == CellKind::Low ? 2 : 1;
        if (cells > 0 && !SendCellRange(address, size))
            return false;
        address += size;
    } while (address < end);
    return true;
}

int CAD9895::SendCells(TgRegister first, uint32_t cells)
{
    // One message carries at most seven cells, and none from beyond the image.
    if (cells > 7 || first.address + cells > kCells)
        return kFailure;
    Message message(MessageKind::Cells, static_cast<uint8_t>(cells), first.address);
    for (uint32_t i = 0; i < cells; ++i)
        message.Byte(m_image[first.address + i]);
    const int code = Send(message, message.Length());
    // Only a failed transfer is tried again, and only once; other errors go straight back to the
    // caller.
    return code == kIoFailed ? Send(message, message.Length()) : code;
}

bool CAD9895::SendCellRange(TgRegister first, uint32_t cells)
{
    return SendCells(first, cells) == kSuccess;
}

int CAD9895::SendWords(TgRegister first, uint32_t pairs)
{
    if (pairs > 14 || first.address + 2 * pairs > kCells)
        return kFailure;
    Message message(MessageKind::Words, static_cast<uint8_t>(pairs), first.address);
    // Each cell travels as a word with its own address above the six bits: cell 5 with the value 9
    // gives 5 * 64 + 9 = 329.
    for (uint32_t address = first.address; address < first.address + 2 * pairs; ++address)
        message.LowFirst({static_cast<uint16_t>(address << kCellBits | m_image[address])});
    return Send(message, message.Length());
}

int CAD9895::WriteRegister(uint32_t value, uint32_t address, bool send)
{
    if (address >= kCells)
        return kFailure;
    const auto cell = static_cast<uint16_t>(address);
    Set6(cell, value);
    // For the upper half of a pair the lower one is sent too, starting from its address, because
    // Write refuses to start at an upper half. Without send only the image changes.
    return !send || Write(KindOf(cell) == CellKind::High ? cell - 1 : cell) ? kSuccess : kFailure;
}

// ---- Messages to the firmware

bool CAD9895::SetSync(uint8_t mode)
{
    if (!timing.valid)
        return true;
    // Holds nest, and only the first one sends a message. After two holds the first release is
    // silent and the second one sends.
    if (mode == SyncHold && ++m_syncHolds != 1)
        return true;
    // A release without a hold is sent as well and leaves the count at 0.
    if (mode == SyncRelease && m_syncHolds > 0 && --m_syncHolds > 0)
        return true;
    return SendSyncMessage(mode) == kSuccess;
}

int CAD9895::SendSyncMessage(uint8_t mode)
{
    Message message(MessageKind::Sync, mode);
    // Four bytes end after the mode; the word that the constructor adds is left out.
    return Send(message, 4);
}

bool CAD9895::SetLED(uint8_t value)
{
    Message message(MessageKind::Led, value);
    return Send(message, 4) == kSuccess;
}

bool CAD9895::SendValueMessage(uint32_t value)
{
    Message message(MessageKind::Value, 0, static_cast<uint16_t>(value));
    return Send(message, message.Length()) == kSuccess;
}

bool CAD9895::SendShutterMessage(uint16_t first, uint16_t second, uint16_t third, uint16_t fourth)
{
    Message message(MessageKind::Shutter);
    // The second and third values change places on the wire, and VDRISE comes from the image, so
    // it must be set there before.
    message.HighFirst({first, third, second, fourth, 0, Get6("VDRISE"), 3});
    return Send(message, message.Length()) == kSuccess;
}

bool CAD9895::SendShutterCountMessage(uint16_t first, uint16_t second, uint16_t third)
{
    Message message(MessageKind::ShutterCount);
    message.LowFirst({first, second, third});
    return Send(message, message.Length()) == kSuccess;
}

bool CAD9895::SendGainMessage(uint16_t ccdGain, uint16_t black, std::array<uint8_t, 4> pixelGains)
{
    Message message(MessageKind::Gains);
    message.HighFirst({ccdGain, black});
    for (const uint8_t gain : pixelGains)
        message.Byte(gain);
    return Send(message, message.Length()) == kSuccess;
}

bool CAD9895::SendGains()
{
    return SendGainMessage(
        Get12("CCDGAIN"), Get12("REFBLACK"),
        {Get6(kPixelGain[0]), Get6(kPixelGain[1]), Get6(kPixelGain[2]), Get6(kPixelGain[3])});
}

bool CAD9895::SetPixelGains(uint8_t code)
{
    // The image follows only after the message has succeeded, so after a failure it still holds
    // the former gains.
    if (!SendGainMessage(Get12("CCDGAIN"), Get12("REFBLACK"), {code, code, code, code}))
        return false;
    for (int pixel = 0; pixel < 4; ++pixel)
        Set6(kPixelGain[pixel], code);
    return true;
}

int CAD9895::SendExposureRecord(const ExposureRecord& record)
{
    Message message(MessageKind::Exposure);
    // The firmware gets the frames in this order, and within each the part of a line before the
    // lines.
    for (const ExposureRecord::Frame& frame : {record.triggered, record.readout, record.freeRunning})
        message.HighFirst({frame.subLines, frame.lines});
    message.Byte(record.runsFree);
    message.HighFirst({record.vdRise, record.longExposureFrames, record.gateMask});
    // Sends the message at its full size; the bytes behind the record are zero.
    return Send(message, sizeof message.bytes);
}

// ---- The chip's state

int CAD9895::StartTiming()
{
    // Puts the chip into standby, while StopTiming powers it on. Both send OPRMODE with the cell
    // after it, which goes out as the image has it.
    Set6("OPRMODE", PowerStandby);
    return SendCells("OPRMODE", 2);
}

int CAD9895::StopTiming()
{
    Set6("OPRMODE", PowerOn);
    const int code = SendCells("OPRMODE", 2);
    // The wait comes even after a failed message, whose code is still returned.
    platform::SleepMs(kWakeUpMs);
    return code;
}

bool CAD9895::SetColorMode(bool color)
{
    const bool sent = Put("CTLMODE", kPixelGainsByColor);
    // Colour starts with code 32, which PxgaGainCode gives for 0 percent, and monochrome with code
    // 0. The function's result tells of CTLMODE alone.
    SetPixelGains(color ? PxgaGainCode(0) : 0);
    m_color = color;
    return sent;
}

void CAD9895::UpdateClampPolarities()
{
    constexpr RegisterFamily kPolarity = "CLPOBPOL#", kFirst = "CLPOBTOG1_#", kSecond = "CLPOBTOG2_#";
    // The polarity is 1 where the first toggle comes before the second, and 0 where they are
    // equal. It has to be worked out again once a toggle position has changed.
    for (int pattern = 0; pattern < 4; ++pattern)
        Put(kPolarity[pattern], Get12(kFirst[pattern]) < Get12(kSecond[pattern]));
}

int CAD9895::SetVdHdOff(int mode)
{
    // Only mode 1 sets the bit; every other value clears it.
    return Put("VDHDOFF", mode == 1) ? kSuccess : kFailure;
}

int CAD9895::SetCliDivide(uint8_t value)
{
    Set6("CLIDIVIDE", value);
    return SendCells("CLIDIVIDE", 1);
}

void CAD9895::PulseCliDivide()
{
    // Ends at 0, with 20 ms after each level.
    for (const uint8_t level : {1, 0}) {
        SetCliDivide(level);
        platform::SleepMs(20);
    }
}

// ---- Calibration

int CAD9895::InitFrontEnd()
{
    m_syncHolds = 0;
    const int code = LoadRegisterSet();
    if (code == kSuccess) {
        if (ApplyRegisterSet())
            return kSuccess;
        return m_registerSet.IsComplete() ? kFailure : kWrongRecordSize;
    }
    // Nothing of a set that failed to load is kept. A missing calibration or a wrong checksum then
    // passes if the board may open uncalibrated; any other error is returned.
    m_registerSet = {.size = 0};
    const bool uncalibrated = code == kNotCalibrated || code == kWrongChecksum;
    return uncalibrated && m_device.link.board.openUncalibrated ? kSuccess : code;
}

int CAD9895::LoadRegisterSet()
{
    m_registerSet = {};
    if (int code = ReadRegisterSet(m_device.driver, &m_registerSet, sizeof m_registerSet); code != kSuccess)
        return code;
    // The answer is the same as for a camera without calibration, so InitFrontEnd lets it pass
    // under the same condition.
    if (m_registerSet.lowestClock >= CcdRecord::kClocks) // damaged, and no checksum has told
        return kNotCalibrated;
    m_registerSet.FillLowClocks();
    return kSuccess;
}

bool CAD9895::ApplyRegisterSet()
{
    using enum CcdRecord::Group;
    struct Setting
    {
        TgRegister reg;
        CcdRecord::Group group;
    };
    static constexpr Setting kSettings[]{
        {"DOUTPHASE", OutputPhase}, {"DOUT_DELAY", OutputDelay}, {"H1POSLOC", H1Rise}, {"H1NEGLOC", H1Fall},
        {"H3POSLOC", H3Rise},       {"H3NEGLOC", H3Fall},        {"H1DRV", H1Drive},   {"H2DRV", H2Drive},
        {"H3DRV", H3Drive},         {"H4DRV", H4Drive},          {"RGPOSLOC", RgRise}, {"RGNEGLOC", RgFall},
        {"RGDRV", RgDrive},
    };
    if (!m_registerSet.IsComplete())
        return m_device.link.board.openUncalibrated;
    // The pixel clock is the index into each group, so it has to be checked before the first
    // lookup.
    if (timing.pixelClock >= CcdRecord::kClocks)
        return false;

    const auto calibrated = [&](CcdRecord::Group group) {
        return m_registerSet.groups[group][timing.pixelClock];
    };
    for (const Setting& setting : kSettings)
        Set6(setting.reg, calibrated(setting.group));
    Set6("SHPPOSLOC", calibrated(m_registerSet.IsRetimed() ? ShpPosition : OldShpPosition));
    Set6("SHDPOSLOC", calibrated(m_registerSet.IsRetimed() ? ShdPosition : OldShdPosition));
    // Everything is in the image by now, because one range carries several registers. The first
    // message that fails stops the rest, but the image keeps all the new values.
    return Write("DOUTPHASE") && Write("DOUT_DELAY") && SendCellRange("H1POSLOC", 2) &&
           SendCellRange("H3POSLOC", 6) && SendCellRange("RGPOSLOC", 5);
}

// ---- Numbers

uint8_t PxgaGainCode(int32_t percent)
{
    // Two steps for every 3 percent, at most 63; the wider type keeps the doubling from
    // overflowing. The codes start at 32 and wrap: 0 percent gives 32, 45 gives 62, 48 gives 0,
    // and 100 is held at step 63, code 31.
    const int64_t step = std::min<int64_t>(int64_t{2} * percent / 3, kHighestCell);
    return static_cast<uint8_t>(step < 32 ? step + 32 : step - 32);
}

int32_t ParseNumber(const std::string& text)
{
    // Without the prefix the base is 10 even after a leading zero, so "010" is 10. Reading stops
    // at the first character that does not fit, and text without digits gives 0. "0xFFFFFFFF" is
    // read in 64 bits and becomes -1.
    const bool hexadecimal = text.size() >= 3 && (text.starts_with("0x") || text.starts_with("0X"));
    return static_cast<int32_t>(std::strtoll(text.c_str(), nullptr, hexadecimal ? 16 : 10));
}

}
