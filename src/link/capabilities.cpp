// What the camera can do, and the settings of its firmware that are only passed on.
#include "base/board_types.h"
#include "base/errors.h"
#include "base/sensor_traits.h"
#include "img/pixel_types.h"
#include "link/control.h"
#include "link/driver_base.h"
#include "link/queue.h"
#include "link/timing.h"
#include "link/transfer_control.h"
#include "oslib/one_of.h"
#include "platform/registry.h"

#include <vyra/vyra.h>

#include <algorithm>
#include <array>
#include <cstring>

namespace {

constexpr uint32_t kMaxPrescaler = 64;

// Direct writes to the camera's FPGA can destroy it. Only who has read this may switch them on.
constexpr uint32_t kFpgaWriteKey = 0x46504741;

}

// ---- capabilities

int CDrvQueueMgr::ReadCapabilityTriple(uint32_t* a, uint32_t* b, uint32_t* c)
{
    constexpr uint32_t valid = 1;
    std::array<uint32_t, 3> words{};
    uint32_t id = 0;
    if (int code = m_driver.GetFeature(kCapabilityGroup, words, &id))
        return code;
    *a = words[0];
    *b = words[1];
    *c = words[2];
    // The three words are handed over even when the valid bit is missing, so callers must look at
    // the code before they use them.
    return id & valid ? kSuccess : kFailure;
}

int CDrvQueueMgr::ReadCapabilities()
{
    uint32_t word = 0, unused;
    if (int code = ReadCapabilityTriple(&word, &unused, &unused))
        return code; // the camera still has what it had
    // The answer depends on the pixel type that is set at this moment. After a change between raw
    // and other types the bit is right only once the capabilities have been read again.
    if (!CanCorrectHotPixels())
        word &= ~capability::HotPixelCorrection;
    m_board.capabilities = word;
    return kSuccess;
}

// Some cameras announce a correction of hot pixels that doesn't work on raw images.
bool CDrvQueueMgr::CanCorrectHotPixels() const
{
    if (board.IsNewGigE())
        return false;
    const bool restricted = !TraitsOf(board.sensorId).boardCorrectsRawPixels;
    // Either reason is enough, but both count for raw images only: a board with blockStatus keeps
    // the correction for a type that isn't raw and loses it for a raw one.
    return !((board.blockStatus || restricted) && IsRawPixelType(m_geometry->GetPixelTypeIndex()));
}

bool CDrvQueueMgr::GetFormatMask(uint64_t* pixelTypes, bool force)
{
    // With force the mask is handed out before the camera is open; otherwise a closed one yields 0
    // and false.
    const bool answers = m_open || force;
    *pixelTypes = answers ? m_pixelTypes : 0;
    return answers;
}

// Binning and subsampling of the board, as mode bits of the C interface: vertical and horizontal ones take
// turns, in the order 2, 4 and so on of each answer.
int CDrvQueueMgr::ReadSupportedFactors()
{
    struct Bit
    {
        uint32_t answer, vertical; // the horizontal mode is the next bit
    };
    // Answer bit 0x04 stands for mode 0x10 when the vertical group is read, and for 0x10 << 1 =
    // 0x20 when the horizontal one is.
    static constexpr Bit bits[]{{0x02, 0x1},   {0x04, 0x10},  {0x08, 0x4},     {0x10, 0x40},
                                {0x20, 0x100}, {0x80, 0x400}, {0x8000, 0x1000}};
    // Binning uses the first five rows alone, so the rows for 0x80 and 0x8000 must stay at the end
    // of the table.
    constexpr size_t binningBits = 5;

    auto read = [&](uint32_t group, size_t count, uint32_t shift, uint32_t* modes) {
        std::array<uint8_t, 8> answer{};
        if (int code = m_driver.GetFeature(group, answer))
            return code;
        // Only the first two bytes count, the low one first. An answer of 06 80 makes 0x8006,
        // which for vertical subsampling gives 0x10 | 0x1 | 0x1000 = 0x1011.
        const uint32_t factors = answer[0] | answer[1] << 8;
        for (const Bit& bit : std::span(bits, count)) {
            if (factors & bit.answer)
                *modes |= bit.vertical << shift;
        }
        return int{kSuccess};
    };
    uint32_t binning = 0, subsampling = 0;
    int code = kSuccess;
    // One of the two capabilities is enough to ask for both directions. The first failure ends the
    // reading, and subsampling is then not asked for at all.
    if (board.capabilities & (capability::BinningX | capability::BinningY)) {
        code = read(capability::BinningY, binningBits, 0, &binning);
        if (!code)
            code = read(capability::BinningX, binningBits, 1, &binning);
    }
    if (!code && board.capabilities & (capability::SubsamplingX | capability::SubsamplingY)) {
        code = read(capability::SubsamplingY, std::size(bits), 0, &subsampling);
        if (!code)
            code = read(capability::SubsamplingX, std::size(bits), 1, &subsampling);
    }
    // Stored after a failure, too: the modes found up to then replace the earlier ones, and the
    // returned code tells that some may be missing.
    m_board.binningModes = binning;
    m_board.subsamplingModes = subsampling;
    return code;
}

bool CDrvQueueMgr::IsWriteFpgaRegisterAllowed()
{
    // The setting is looked up on the first call and the answer kept, whether yes or no, so a
    // later change of the setting has no effect here. A setting that is absent compares unequal to
    // the key and means no.
    if (!m_fpgaWriteAllowed)
        m_fpgaWriteAllowed =
            platform::LibrarySetting(platform::Root::Machine, "WriteFPGARegisterAllowed") == kFpgaWriteKey;
    return *m_fpgaWriteAllowed;
}

// ---- features

int CDrvQueueMgr::SetCapabilities(uint32_t value)
{
    constexpr uint32_t all = 0xFFFFFFFF;
    // Changes the camera alone. The copy in board.capabilities stays as it is until
    // ReadCapabilities runs again.
    return m_driver.SetFeature(kCapabilityGroup, FeatureHeader::kOn, std::array{value, all, 0u});
}

int CDrvQueueMgr::SetFirmwareRgbGains(double red, double green, double blue)
{
    auto fixedPoint = [](double gain) {
        // Fixed point with 8 bits for the fraction, in 12 bits altogether: 1.5 becomes 384, or
        // 0x180. The mask cuts off and doesn't clamp, so gains must stay below 16; 16.0 would be
        // 4096 and leave 0.
        return static_cast<uint32_t>(static_cast<int64_t>(gain * 256)) & 0xFFF;
    };
    return m_driver.SetFeature(capability::ColourGains, FeatureHeader::kOn,
                               std::array{1u, fixedPoint(red), fixedPoint(green), fixedPoint(blue)});
}

int CDrvQueueMgr::ClearHorizontalCrop()
{
    return m_driver.SetFeature(capability::CropX, FeatureHeader::kOff, std::array<uint16_t, 2>{});
}

int CDrvQueueMgr::SetHorizontalCrop(uint16_t a, uint16_t b)
{
    return m_driver.SetFeature(capability::CropX, FeatureHeader::kOn, std::array{a, b});
}

int CDrvQueueMgr::ClearVerticalCrop()
{
    return m_driver.SetFeature(capability::CropY, FeatureHeader::kOff, std::array<uint16_t, 2>{});
}

int CDrvQueueMgr::SetVerticalCrop(uint16_t a, uint16_t b)
{
    return m_driver.SetFeature(capability::CropY, FeatureHeader::kOn, std::array{a, b});
}

int CDrvQueueMgr::SetAreaMerge(uint32_t a, uint32_t b, uint32_t c, uint32_t d)
{
    const int code = m_driver.SetFeature(capability::LineScan, FeatureHeader::kOn, std::array{a, b, c, d});
    return m_open ? code : kFailure;
}

int CDrvQueueMgr::SendMultiExposures(uint32_t command, const uint8_t* buffer, uint32_t size)
{
    struct
    {
        uint32_t command, size;
        uint8_t data[512];
    } block{command, 0, {}};
    // The block goes to the driver as it lies in memory, so there must be no padding: 4 + 4 + 512
    // bytes.
    static_assert(sizeof block == 520);
    constexpr uint32_t write = 1;
    if (command == write) {
        // A write of nothing succeeds without a request. Commands other than write go on with size
        // 0 and a zeroed block.
        if (size == 0)
            return kSuccess;
        block.size = size;
        std::memcpy(block.data, buffer, sizeof block.data);
    }
    return m_driver.SetFeature(capability::MultiExposure, FeatureHeader::kOn, block);
}

int CDrvQueueMgr::ReadTriggerPrescalers(uint32_t* frames, uint32_t* lines)
{
    if (!board.Has(capability::Prescalers))
        return kNotSupported;
    // The camera keeps the lines first and the frames second, the reverse of the parameters here;
    // SetTriggerPrescalers sends them in the same order.
    std::array<uint32_t, 2> words{};
    const int code = m_driver.GetFeature(capability::Prescalers, words);
    *lines = words[0];
    *frames = words[1];
    return code;
}

int CDrvQueueMgr::SetTriggerPrescalers(uint32_t frames, uint32_t lines)
{
    if (!board.Has(capability::Prescalers))
        return kNotSupported;
    CheckRange(frames, 1, kMaxPrescaler, 1);
    CheckRange(lines, 1, kMaxPrescaler, 1);
    const int code =
        m_driver.SetFeature(capability::Prescalers, FeatureHeader::kOn, std::array{lines, frames});
    // Remembered only once the camera has accepted them, because RestoreTriggerPrescalers sends
    // these values again and GetTriggerPrescalers reports them without asking the camera.
    if (!code) {
        m_triggerPrescalers[0] = frames;
        m_triggerPrescalers[1] = lines;
    }
    return code;
}

void CDrvQueueMgr::RestoreTriggerPrescalers()
{
    // A camera without prescalers ends up here as well, since the setter answers kNotSupported.
    // Both then fall back to 1, so that GetTriggerPrescalers doesn't report values that the camera
    // hasn't got.
    if (SetTriggerPrescalers(m_triggerPrescalers[0], m_triggerPrescalers[1]) != kSuccess)
        m_triggerPrescalers[0] = m_triggerPrescalers[1] = 1;
}

int CDrvQueueMgr::GetTriggerPrescalers(uint32_t* frames, uint32_t* lines)
{
    *frames = m_triggerPrescalers[0];
    *lines = m_triggerPrescalers[1];
    return kSuccess;
}

int CDrvQueueMgr::GetTriggerPrescalerRange(ValueRange* range)
{
    if (!board.Has(capability::Prescalers))
        return kNotSupported;
    *range = {1, kMaxPrescaler, 1, 1, 0};
    return kSuccess;
}

int CDrvQueueMgr::SetFeature40000(uint64_t mode, int32_t option)
{
    constexpr uint32_t hasValue = 1, hasOption = 2, always = 4, noValue = 0xFFFFFFFF, maxValue = 3;
    // The mode holds two numbers: the lower half must be 1, the upper half is a value from 0 to 3,
    // or all ones for none.
    const auto value = static_cast<uint32_t>(mode >> 32);
    if (static_cast<uint32_t>(mode) != 1 || option < -1 || option > 1 ||
        (value != noValue && value > maxValue))
        return kInvalidParameter;

    // The first word tells which of the others count. Mode 0x0000000200000001 with option 1 gives
    // 4 | 2 | 1 = 7, then 2 and 1; with neither value nor option the words are 4, 0, 0.
    std::array words{always, 0u, 0u};
    if (option != -1) {
        words[0] |= hasOption;
        words[2] = static_cast<uint32_t>(option);
    }
    if (value != noValue) {
        words[0] |= hasValue;
        words[1] = value;
    }
    const int code = m_driver.SetFeature(capability::SpecialCapture, FeatureHeader::kOn, words);
    // An accepted mode has 1 in its lower half and so is never 0. RestoreBoardFeatures relies on
    // that and takes 0 for a mode that was never set.
    if (!code) {
        m_feature40000 = mode;
        m_feature40000Option = option;
    }
    return code;
}

int CDrvQueueMgr::GetFeature40000(uint64_t* mode, int32_t* option)
{
    *mode = m_feature40000;
    *option = m_feature40000Option;
    return kSuccess;
}

int CDrvQueueMgr::SetBusDevice(const BusDeviceRecord& record)
{
    constexpr size_t kFirstUnsent = 7, kUnsent = 11; // the camera gets zeros for these bytes
    BusDeviceRecord sent = record;
    std::fill_n(sent.begin() + kFirstUnsent, kUnsent, 0);
    const int code = m_driver.SetFeature(capability::BusDevice, FeatureHeader::kOn, sent);
    // The whole record is kept, with the bytes that were blanked in the copy. Sending it again
    // from RestoreBoardFeatures blanks them anew.
    if (!code)
        m_busDevice = record;
    return code;
}

int CDrvQueueMgr::SetMemoryMode(uint32_t value)
{
    const int code = m_driver.SetFeature(capability::MemoryModes, FeatureHeader::kOn, value);
    if (!code)
        m_memoryMode = value;
    return code;
}

int CDrvQueueMgr::RestoreBoardFeatures()
{
    // Sends again what the camera had accepted, and stops at the first failure. The debounce needs
    // a flag of its own, because mode 0 with delay 0 is a valid setting; for the other two, zero
    // means that there is nothing to restore.
    int result = m_debounceWasSent ? SendDebounce(m_debounceMode, m_debounceRaw) : kSuccess;
    if (result == kSuccess && m_feature40000 != 0)
        result = SetFeature40000(m_feature40000, m_feature40000Option);
    if (result == kSuccess && m_busDevice != BusDeviceRecord{})
        result = SetBusDevice(m_busDevice);
    return result;
}

// ---- transfer parameters

NtStatus CDrvQueueMgr::StartTransfer(bool keep)
{
    return board.HasTransferControl() ? m_transfer->Start(keep) : kStatusNotSupported;
}

void CDrvQueueMgr::StopTransfer()
{
    m_transfer->Stop();
}

int CDrvQueueMgr::Transfer(uint32_t command, void* parameter, uint32_t size)
{
    // Boards with transfer control get every command passed on, and the driver's status is reduced
    // to three codes. The others answer only the query for capabilities, with 0 for none, so that
    // an application can ask without an error.
    if (board.HasTransferControl()) {
        const NtStatus status = m_transfer->Command(command, parameter, size);
        if (status == kStatusInvalidParameter)
            return kInvalidParameter;
        return status == kStatusSuccess ? kSuccess : kFailure;
    }
    if (command != VY_TRANSFER_CAPS)
        return kNotSupported;
    if (!parameter || size != sizeof(uint32_t))
        return kInvalidParameter;
    std::memset(parameter, 0, sizeof(uint32_t));
    return kSuccess;
}

// ---- trigger debounce

bool CDrvQueueMgr::IsDebounceAvailable() const
{
    constexpr uint32_t canDebounce = 2;
    if (board.IsZent())
        return m_ioFlags & canDebounce;
    // Compared under a mask, so each type that contains all bits of kUsb3KB counts, not just that
    // one as with board.Is.
    const bool isCompact = (board.type & ::board::kUsb3KB) == ::board::kUsb3KB;
    return !(isCompact && !TraitsOf(board.sensorId).compactBoardDebounces) && !board.lacksTrigger &&
           !(board.blockStatus && board.IsUsb2());
}

int CDrvQueueMgr::SendDebounce(uint8_t mode, uint32_t rawDelay)
{
    constexpr uint32_t length = 11;
    CameraMessage message{.number = 0x3340, .data = {}};
    // Modes 4 and 8 travel as 3 and 4, the others unchanged. The four bytes before stay zero, and
    // the raw delay follows directly in bytes 5 to 8.
    message.data[4] = mode == 4 ? 3 : mode == 8 ? 4 : mode;
    std::memcpy(message.data + 5, &rawDelay, sizeof rawDelay);
    if (int code = m_driver.SendMessage(&message, length))
        return code;
    // Noted only after the message went out, so that a refused setting is neither reported nor
    // restored. The mode is kept as the caller gave it, not as it was sent.
    m_debounceWasSent = true;
    m_debounceMode = mode;
    m_debounceRaw = rawDelay;
    return kSuccess;
}

int CDrvQueueMgr::SetDebounceMode(uint32_t mode)
{
    // Switching off what isn't there counts as done, and nothing is sent.
    if (!IsDebounceAvailable())
        return mode == 0 ? kSuccess : kInvalidParameter;
    // With an adjustable delay the modes 0, 1, 2, 4 and 8 are accepted, without it only 0 and 8.
    // The message carries mode and delay together, so the last raw delay goes along with the new
    // mode.
    const bool known = HasDebounceDelay() ? mode <= 2 || mode == 4 || mode == 8 : mode == 0 || mode == 8;
    return known ? SendDebounce(static_cast<uint8_t>(mode), m_debounceRaw) : kInvalidParameter;
}

int CDrvQueueMgr::SetDebounceDelay(uint32_t microseconds)
{
    if (!IsDebounceAvailable())
        return kNotSupported;
    // Without an adjustable delay the number asked for is ignored: the present mode is sent with
    // 0, and m_debounceDelay stays as it was.
    if (!HasDebounceDelay())
        return SendDebounce(m_debounceMode, 0);
    if (microseconds < 1 || microseconds > kMaxDebounceDelay)
        return kInvalidParameter;
    const uint32_t nanoseconds = microseconds * 1000;
    // Network cameras count in steps of 16 ns, USB 3 ones in steps of 50 ns and the rest in
    // nanoseconds: 100 microseconds become 6250, 2000 or 100000.
    const uint32_t raw = board.IsGigE() ? nanoseconds / 16 : board.IsUsb3() ? nanoseconds / 50 : nanoseconds;
    const int code = SendDebounce(m_debounceMode, raw);
    // Kept in microseconds beside the raw value, as the division may round: 1 microsecond is 62
    // steps of 16 ns, which is only 992 ns.
    if (!code)
        m_debounceDelay = microseconds;
    return code;
}

int CDrvQueueMgr::TriggerDebounce(uint32_t command, void* parameter, uint32_t size)
{
    if (!parameter || size != sizeof(uint32_t))
        return kInvalidParameter;
    uint32_t value;
    // The parameter serves for input and output. It is copied both ways because a void pointer
    // need not be aligned for a uint32_t.
    std::memcpy(&value, parameter, sizeof value);
    if (command == VY_TRIGGER_DEBOUNCE_SET_MODE)
        return SetDebounceMode(value);
    if (command == VY_TRIGGER_DEBOUNCE_SET_DELAY)
        return SetDebounceDelay(value);

    const bool available = IsDebounceAvailable();
    const bool aboutDelay =
        IsOneOf(command, {VY_TRIGGER_DEBOUNCE_GET_DELAY, VY_TRIGGER_DEBOUNCE_DELAY_DEFAULT,
                          VY_TRIGGER_DEBOUNCE_DELAY_MIN, VY_TRIGGER_DEBOUNCE_DELAY_MAX,
                          VY_TRIGGER_DEBOUNCE_DELAY_INC});
    // Only questions about the delay are refused. Those about modes are answered without debounce,
    // too, and the set of modes is then 0.
    if (aboutDelay && !(available && HasDebounceDelay()))
        return kNotSupported;
    switch (command) {
    case VY_TRIGGER_DEBOUNCE_MODES:
        // Each mode is a bit of this mask: 15 is 1 | 2 | 4 | 8, while 8 offers that mode alone.
        // Mode 0 has no bit.
        value = !available ? 0 : board.IsGigE() || board.IsUsb3() ? 15 : 8;
        break;
    case VY_TRIGGER_DEBOUNCE_GET_MODE:
        value = m_debounceMode;
        break;
    case VY_TRIGGER_DEBOUNCE_GET_DELAY:
        value = m_debounceDelay;
        break;
    case VY_TRIGGER_DEBOUNCE_DELAY_MIN:
    case VY_TRIGGER_DEBOUNCE_DELAY_INC:
    case VY_TRIGGER_DEBOUNCE_DELAY_DEFAULT:
        value = 1;
        break;
    case VY_TRIGGER_DEBOUNCE_DELAY_MAX:
        value = kMaxDebounceDelay;
        break;
    case VY_TRIGGER_DEBOUNCE_MODE_DEFAULT:
        value = 0;
        break;
    }
    std::memcpy(parameter, &value, sizeof value);
    return kSuccess;
}
