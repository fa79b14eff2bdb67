/*
 * Translates between the device layer's fixed binary records and the camera's named features. Each
 * request reads or writes nodes of the camera's node map; a lacking feature mostly leaves a field
 * at its former value, and Guard turns exceptions into a status. Requests for device features are
 * told apart by the group in their header, and the size of the record must then fit that group
 * exactly. Answers are worked out in a copy of the record and written back at the end. Features
 * behind a selector need the selector set before the value is read or written.
 */
#include "virtual_device/device_requests.h"

#include "base/errors.h"
#include "base/sensor_family.h"
#include "devicedriver/user_space/records.h"
#include "img/genicam_formats.h"
#include "virtual_device/acquisition_stop.h"
#include "virtual_device/camera_info.h"
#include "virtual_device/device.h"
#include "virtual_device/features.h"
#include "virtual_device/insist.h"
#include "virtual_device/io_settings.h"

#include <algorithm>
#include <cstring>
#include <iterator>
#include <stdexcept>
#include <string_view>

namespace virtual_device::zent {

using devicedriver::Answer;
using devicedriver::Load;

namespace {

// ---- the board

enum BoardFlag : uint8_t
{
    HasBoard = 0x02,
    HasColor = 0x10,
};

// Leaves triggerInputs at the zero of the fresh record unless the camera can trigger an exposure
// or a readout. A camera that offers both edges gives 1 | 2 = 3.
void FillTrigger(BoardInformationRecord& board, const NodeMap& features)
{
    enum Edge : uint8_t
    {
        Falling = 1,
        Rising = 2,
    };
    if (!features.HasNodes("TriggerActivation", "TriggerSelector"))
        return;
    const auto selector = features.FindNodeAs<EnumerationNode>("TriggerSelector");
    if (!selector.HasEntry("ExposureStart") && !selector.HasEntry("ReadOutStart"))
        return;
    const auto activation = features.FindNodeAs<EnumerationNode>("TriggerActivation");
    board.triggerInputs =
        (activation.HasEntry("FallingEdge") ? Falling : 0) | (activation.HasEntry("RisingEdge") ? Rising : 0);
}

void FillLines(BoardInformationRecord& board, const NodeMap& features)
{
    const auto selector = FindIfPresent<EnumerationNode>(features, "LineSelector");
    if (!selector || !selector->IsReadable() || !features.HasNode("LineMode"))
        return;
    constexpr std::pair<const char*, uint8_t> lines[] = {{"Line2", 1}, {"Line3", 2}};
    for (const auto& [line, bit] : lines) {
        if (!selector->HasEntry(line))
            continue;
        // LineMode speaks for the selected line, so it is asked only after the selection. A line
        // that can be either sets its bit in both fields: Line3 then gives 2 in gpioInputs and 2
        // in gpioOutputs.
        selector->SetCurrentEntry(line);
        const auto mode = features.FindNodeAs<EnumerationNode>("LineMode");
        board.gpioInputs |= mode.HasEntry("Input") ? bit : 0;
        board.gpioOutputs |= mode.HasEntry("Output") ? bit : 0;
    }
}

// ---- the bus at the camera's connector

constexpr uint32_t kBusBytes = 8; // that one transfer carries

// Sets the whole transfer up before it executes it, and returns when the command is done; the
// caller reads the outcome from I2COperationStatus. The length must have passed CanCarry, because
// the data are copied into a single 64-bit integer.
void StartBusTransfer(const NodeMap& features, const BusRegisterRequest& request)
{
    enum Flag : uint8_t
    {
        PollsAcknowledge = 1,
        HasNoRegister = 2,
        HasWideRegister = 4,
    };
    const auto set = [&](const char* name, int64_t value) {
        features.FindNodeAs<IntegerNode>(name).SetValue(value);
    };
    const bool isWrite = request.operation == 1;
    SetEnumerationEntry(features, "I2COperationSelector", isWrite ? "Write" : "Read");
    if (isWrite) {
        // Starts at zero, so that bytes beyond the length are zero. The first byte lands in the
        // lowest place on a little-endian machine: 12 34 becomes 0x3412.
        int64_t data = 0;
        std::memcpy(&data, request.data, request.length);
        set("I2CData", data);
    }
    set("I2CDataLength", request.length);
    set("I2CAddress", request.device);
    set("I2CRegisterAddress", request.address);
    set("I2CRegisterAddressLength", request.flags & HasWideRegister ? 2
                                    : request.flags & HasNoRegister ? 0
                                                                    : 1);
    features.FindNodeAs<BooleanNode>("I2CAckPollingEnable").SetValue(request.flags & PollsAcknowledge);
    features.FindNodeAs<CommandNode>("I2COperationExecute").ExecuteAndWait();
}

// The order of the tests matters: a camera without the bus feature is turned down before its
// I2CDataLength is looked for, which would throw.
bool CanCarry(const NodeMap& features, uint8_t length)
{
    return length <= kBusBytes && features.HasNode("I2COperationSelector") &&
           length <= features.FindNodeAs<IntegerNode>("I2CDataLength").Maximum();
}

// ---- device features

// That a camera has, though here other ways lead to them.
constexpr uint32_t kIdleGroups[] = {capability::ColourGains,  capability::BinningX,     capability::BinningY,
                                    capability::SubsamplingX, capability::SubsamplingY, capability::CropX,
                                    capability::CropY};

// The header takes 12 bytes, so this is 12 + 4 + 8 = 24. The sizes are part of the interface,
// since WithRecord and SetDeviceFeature compare them with what the caller sent.
struct CapabilityAnswer
{
    FeatureHeader header;
    uint32_t capabilities;
    uint32_t reserved[2];
};
static_assert(sizeof(CapabilityAnswer) == 24);

struct DividerRecord
{
    FeatureHeader header;
    uint32_t lines, images; // that a trigger counts for
};
static_assert(sizeof(DividerRecord) == 20);

using Gains = uint32_t[9]; // of 12 bits, 8 of them behind the point

// Differs from the answer by hasGains, which moves the gains 4 bytes on; the two can't stand in
// for each other.
struct MatrixOrder
{
    FeatureHeader header;
    uint32_t hasGains;
    Gains gains;
};
static_assert(sizeof(MatrixOrder) == 52);

struct MatrixAnswer
{
    FeatureHeader header;
    Gains gains;
};
static_assert(sizeof(MatrixAnswer) == 48);

// The position of a name is the index of its gain, row by row: Gain10 is gains[3].
constexpr std::string_view kGainNames[] = {"Gain00", "Gain01", "Gain02", "Gain10", "Gain11",
                                           "Gain12", "Gain20", "Gain21", "Gain22"};
static_assert(std::size(kGainNames) == std::extent_v<Gains>);

constexpr double kOne = 256;

// Reads the low 12 bits as two's complement and ignores the rest. 0x180 is 384 / 256 = 1.5; 0xF00
// is (0x700 - 0x800) / 256 = -1. The range is thus from -8 to just under 8.
double FromFixedPoint(uint32_t gain)
{
    constexpr int32_t sign = 0x800;
    const auto bits = static_cast<int32_t>(gain);
    return ((bits & (sign - 1)) - (bits & sign)) / kOne;
}

// The inverse for gains within that range. The cast cuts towards zero, so 0.999 becomes 255, and
// the mask keeps 12 bits of a negative number: -1 is -256, which gives 0xF00.
uint32_t ToFixedPoint(double gain)
{
    constexpr uint32_t mask = 0xFFF;
    return static_cast<uint32_t>(static_cast<int32_t>(gain * kOne)) & mask;
}

// Calls the action with the number of each gain while the camera's selector stands on it.
void ForEachGain(const NodeMap& features, const auto& action)
{
    const auto selector = features.FindNodeAs<EnumerationNode>("ColorCorrectionMatrixValueSelector");
    for (size_t i = 0; i < std::size(kGainNames); ++i) {
        const std::string name(kGainNames[i]);
        // A gain that the camera doesn't offer is passed over, so the action doesn't see its
        // number and a reader's array keeps the old value there.
        if (!selector.HasEntry(name))
            continue;
        selector.SetCurrentEntry(name);
        action(i);
    }
}

void WriteMatrix(CaptureEngine& engine, const NodeMap& features, const Gains& gains)
{
    // The gains go into the matrix Custom0, so it is chosen before them; it is written only if
    // another is in use.
    const auto matrix = features.FindNodeAs<EnumerationNode>("ColorCorrectionMatrix");
    if (matrix.Value() != "Custom0")
        matrix.SetCurrentEntry("Custom0");
    const auto selector = features.FindNode("ColorCorrectionMatrixValueSelector");
    const auto value = features.FindNode("ColorCorrectionMatrixValue");
    // Either node may be the locked one. The value stands for both when the selector is free.
    WriteStopped(engine, IsNodeLocked(selector) ? selector : value, [&] {
        ForEachGain(features, [&](size_t i) {
            // SetFloatClamped answers false if the value is missing or not writable. The exception
            // leaves the loop, and the Guard in SetDeviceFeature makes an invalid parameter of it.
            if (!SetFloatClamped(features, "ColorCorrectionMatrixValue", FromFixedPoint(gains[i])))
                throw std::runtime_error("The camera doesn't take a matrix");
        });
    });
}

// Writes the gains before the mode, so that the correction is switched on with the new matrix in
// place. An order without gains changes only the mode, and a camera without the mode node is done
// after the matrix.
void SetColorCorrectionMatrix(Device& device, const MatrixOrder& order)
{
    const NodeMap& features = device.NodeMap();
    if (order.hasGains == 1 && features.HasNode("ColorCorrectionMatrix"))
        WriteMatrix(device.Engine(), features, order.gains);
    const auto mode = FindIfPresent<EnumerationNode>(features, "ColorCorrectionMode");
    if (!mode)
        return;
    const bool inCamera = order.header.id == FeatureHeader::kOn;
    WriteStopped(device.Engine(), *mode, [&] { mode->SetCurrentEntry(inCamera ? "Auto" : "Off"); });
}

// The camera shows the gains of the matrix that it uses. At the end it has its own again.
class CustomMatrixForAWhile
{
public:
    // The former entry is read before the body selects Custom0. Only a reference to the node is
    // kept, so the node must outlive this object.
    explicit CustomMatrixForAWhile(const EnumerationNode& matrix) : m_matrix(matrix), m_chosen(matrix.Value())
    {
        m_matrix.SetCurrentEntry("Custom0");
    }
    // Runs also when reading a gain throws, so the camera doesn't stay on Custom0 merely because
    // of that.
    ~CustomMatrixForAWhile()
    {
        Insist([&] { m_matrix.SetCurrentEntry(m_chosen); });
    }
    CustomMatrixForAWhile(const CustomMatrixForAWhile&) = delete;

private:
    const EnumerationNode& m_matrix;
    const std::string m_chosen;
};

// Without a matrix feature the gains stay as they came in the caller's record, and the request
// still succeeds.
void GetColorCorrectionMatrix(const NodeMap& features, Gains& gains)
{
    const auto matrix = FindIfPresent<EnumerationNode>(features, "ColorCorrectionMatrix");
    if (!matrix)
        return;
    const CustomMatrixForAWhile custom(*matrix);
    ForEachGain(features, [&](size_t i) {
        gains[i] = ToFixedPoint(features.FindNodeAs<FloatNode>("ColorCorrectionMatrixValue").Value());
    });
}

// Collects one bit for each feature that the camera's node map has, whether or not it can be
// written at the moment.
uint32_t GetFeatureCapabilities(const NodeMap& features)
{
    constexpr std::pair<const char*, uint32_t> rows[] = {
        {"Gain", capability::ColourGains},           {"ColorCorrectionMode", capability::ColourCorrection},
        {"BinningHorizontal", capability::BinningX}, {"BinningVertical", capability::BinningY},
        {"TriggerDivider", capability::Prescalers},
    };
    uint32_t capabilities = 0;
    for (const auto& [name, group] : rows)
        capabilities |= features.HasNode(name) ? group : 0;
    return capabilities;
}

// Answers a record of this size only.
template <class Record>
NtStatus WithRecord(std::span<uint8_t> bytes, const auto& fill)
{
    // A record of any other size is turned down untouched.
    if (bytes.size() != sizeof(Record))
        return kStatusIoError;
    auto record = Load<Record>(bytes);
    const NtStatus status = fill(record);
    // Writes the record back whatever the status, so fill must leave sensible content in it even
    // when it fails.
    Answer(bytes, record);
    return status;
}

// The default argument is evaluated at the call, so the slip is told with the place of the request
// and not with this function.
NtStatus Guard(NtStatus whenFailed, const auto& action,
               std::source_location where = std::source_location::current())
{
    try {
        return action();
    } catch (const std::exception&) {
        TellSlip(where);
        return whenFailed;
    }
}

// Idle groups succeed without any effect: a set is ignored, and a get leaves the caller's bytes as
// they are.
NtStatus AnswerOther(uint32_t group)
{
    return std::ranges::count(kIdleGroups, group) ? kStatusSuccess : kStatusNotSupported;
}

}

BoardInformationRecord GetBoardInfo(Device& device)
{
    const NodeMap& features = device.NodeMap();
    BoardInformationRecord board{};
    board.flags = HasBoard;
    // CameraIdOfName gives at most 255, so the identifier fits into the byte.
    board.cameraId = static_cast<uint8_t>(device.Entry().cameraId);
    board.boardType = BoardTypeFromTransportLayer(device.CoreDevice().TLType());
    board.sensorId = sensor::kZent;
    // Copies no more than the field holds and adds no terminator; behind a shorter number the
    // zeros of the fresh record remain.
    device.CoreDevice().SerialNumber().copy(board.serial, sizeof board.serial);
    // The status is dropped on purpose of the flow: if a feature throws here, the board is still
    // returned with the fields set above and whatever was filled until then.
    Guard(kStatusIoError, [&] {
        board.flags |= HasColorSensor(features) ? HasColor : 0;
        FillTrigger(board, features);
        FillLines(board, features);
        return kStatusSuccess;
    });
    return board;
}

uint64_t GetPixelFormatInfo(Device& device)
{
    const auto formats = FindIfPresent<EnumerationNode>(device.NodeMap(), "PixelFormat");
    return formats ? PixelTypeMaskFromFormatNames(AvailableEntries(*formats)) : 0;
}

NtStatus AccessBusRegister(Device& device, std::span<uint8_t> bytes)
{
    constexpr uint8_t read = 2;
    const NodeMap& features = device.NodeMap();
    auto request = Load<BusRegisterRequest>(bytes);
    // A separate guard from the one below, so that a failure while asking for the abilities counts
    // as not supported, and one during the transfer as an I/O error.
    const NtStatus supported = Guard(kStatusNotSupported, [&] {
        return CanCarry(features, request.length) ? kStatusSuccess : kStatusNotSupported;
    });
    if (supported != kStatusSuccess)
        return supported;
    return Guard(kStatusIoError, [&]() -> NtStatus {
        StartBusTransfer(features, request);
        const std::string status = features.FindNodeAs<EnumerationNode>("I2COperationStatus").Value();
        // The command may finish without the transfer having succeeded, so the status decides: a
        // timeout is told apart, and anything else but Ready is a failure.
        if (status != "Ready")
            return status == "Timeout" ? kStatusTimeout : kStatusFailed;
        // CanCarry has limited the length to the 8 bytes of the integer. The first byte read comes
        // from its lowest place, as in StartBusTransfer.
        if (request.operation == read) {
            const int64_t data = features.FindNodeAs<IntegerNode>("I2CData").Value();
            std::memcpy(request.data, &data, request.length);
            std::memcpy(bytes.data(), &request, sizeof request); // which may have more behind it
        }
        return kStatusSuccess;
    });
}

NtStatus SetDeviceFeature(Device& device, std::span<const uint8_t> record)
{
    const auto group = Load<FeatureHeader>(record).group;
    // The capabilities can't be changed; a set of the right size succeeds without doing anything.
    if (group == kCapabilityGroup)
        return record.size() == sizeof(CapabilityAnswer) ? kStatusSuccess : kStatusIoError;
    if (group == capability::ColourCorrection) {
        if (record.size() != sizeof(MatrixOrder))
            return kStatusIoError;
        return Guard(kStatusInvalidParameter, [&] {
            SetColorCorrectionMatrix(device, Load<MatrixOrder>(record));
            return kStatusSuccess;
        });
    }
    if (group == capability::Prescalers) {
        if (record.size() != sizeof(DividerRecord))
            return kStatusIoError;
        // Only the images go to the camera. The lines of the record aren't used, and
        // GetDeviceFeature answers 1 for them.
        return SetTriggerDivider(device.NodeMap(), Load<DividerRecord>(record).images);
    }
    return AnswerOther(group);
}

NtStatus GetDeviceFeature(Device& device, std::span<uint8_t> bytes)
{
    const NodeMap& features = device.NodeMap();
    const auto group = Load<FeatureHeader>(bytes).group;
    if (group == kCapabilityGroup)
        return WithRecord<CapabilityAnswer>(bytes, [&](CapabilityAnswer& answer) {
            constexpr uint32_t valid = 1;
            // Filled before the features are asked, so a failure answers zero capabilities rather
            // than the caller's bytes.
            answer = {.header = {0, valid, 0}, .capabilities = 0, .reserved = {}};
            return Guard(kStatusIoError, [&] {
                answer.capabilities = GetFeatureCapabilities(features);
                return kStatusSuccess;
            });
        });
    if (group == capability::ColourCorrection)
        return WithRecord<MatrixAnswer>(bytes, [&](MatrixAnswer& answer) {
            return Guard(kStatusInvalidParameter, [&] {
                GetColorCorrectionMatrix(features, answer.gains);
                return kStatusSuccess;
            });
        });
    if (group == capability::Prescalers)
        return WithRecord<DividerRecord>(bytes, [&](DividerRecord& answer) {
            std::optional<uint32_t> images;
            const NtStatus status = GetTriggerDivider(features, images);
            // Without a divider the record goes back as it came; the status tells why. Otherwise
            // the caller's header is kept and only the numbers are new.
            if (images)
                answer = {.header = answer.header, .lines = 1, .images = *images};
            return status;
        });
    return AnswerOther(group);
}

}
