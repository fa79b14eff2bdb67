/*
 * Gives the answers of a camera model that lacks most functions; a model overrides the virtual
 * methods for what its sensor can do. Queries about module functions succeed with 0, while other
 * commands for them return an error code. The image format commands work from the format list made
 * in the constructor. Helpers for models fill a sensor record or change bits of the capture word,
 * and these and the board calls go through the device reference that the object holds but doesn't
 * own.
 */
#include "camera/camera.h"

#include "base/command_buffer.h"
#include "camera/formats.h"
#include "camera/white_balance_command.h"

#include <cstring>

namespace camera {

namespace {

void SetStatus(VY_AOI_LIST* list, uint32_t status)
{
    for (uint32_t i = 0; i < list->count; ++i)
        list->areas[i].status = status;
}

// Returns success unconditionally, so a wrong size or missing buffer shows only as an exception
// from the buffer wrapper.
int AnswerWord(void* buffer, uint32_t size, uint32_t value)
{
    CommandBuffer{buffer, size, kNullPointer}.Put(value);
    return kSuccess;
}

// A model without the function says so when asked what there is.
int NothingThere(bool asked, void* buffer, uint32_t size)
{
    return asked ? AnswerWord(buffer, size, 0) : kNotSupportedByCamera;
}

}

CCamera::CCamera(uint16_t sensorId, CDriverBase& device)
    : m_device(device), m_formats(std::make_unique<CImageFormatList>(true)), m_sensorId(sensorId)
{
}

// Defined here because the header only forward-declares CImageFormatList, and unique_ptr needs the
// complete type to delete it.
CCamera::~CCamera() = default;

std::shared_ptr<sequencer::Sequencer>& CCamera::GetSequencer()
{
    if (!m_sequencer)
        throw VYIErrorException(kNotSupported);
    return m_sequencer;
}

// Sets just the id and the name; the record's other fields keep what the caller had in them.
int CCamera::GetSensorInfo(SensorInfoRecord* info)
{
    info->sensorId = m_sensorId;
    std::strcpy(info->model, "Sensor");
    return kSuccess;
}

int CCamera::FillSensorInfo(SensorInfoRecord* info, const SensorInfo& sensor) const
{
    *info = {};
    info->sensorId = m_sensorId;
    // Copies no terminator: the cleared record supplies it, and a longer name is cut to leave the
    // last byte zero.
    sensor.model.copy(info->model, sizeof info->model - 1);
    info->colour = sensor.color;
    info->width = sensor.width;
    info->height = sensor.height;
    info->masterGain = 1;
    info->redGain = info->greenGain = info->blueGain = sensor.color == VY_SENSOR_BAYER;
    info->globalShutter = sensor.globalShutter;
    info->pixelSize = sensor.pixelSize;
    info->firstPixel = sensor.firstPixel;
    return kSuccess;
}

// Reads, changes and writes back, so the other bits survive: word 0x5 with bit 0x4 cleared becomes
// 0x1. A failed read throws before anything is written.
void CCamera::ChangeCaptureWord(uint32_t bit, bool set)
{
    uint32_t word = 0;
    Check(m_device.link.GetCaptureAoiMode(&word));
    Check(m_device.link.SetCaptureAoiMode(set ? word | bit : word & ~bit));
}

int CCamera::GetMultiAoiSupport(VY_AOI_LIST* list)
{
    SetStatus(list, VY_AOI_AREA_FREE);
    return kSuccess;
}

// The statuses are filled in even though the call reports failure.
int CCamera::GetDefaultMultiAoi(VY_AOI_LIST* list)
{
    SetStatus(list, VY_AOI_AREA_FREE);
    return kNotSupported;
}

int CCamera::ApplyMultiAoi(VY_AOI_LIST* list)
{
    SetStatus(list, VY_AOI_AREA_OUTSIDE);
    return kFailure;
}

int CCamera::GetColorCorrectionMatrix(uint32_t* kind, std::array<ColorCorrectionSet, 3>& sets)
{
    *kind = 0;
    sets = {};
    return kSuccess;
}

int CCamera::ImageFormat(uint32_t command, void* buffer, uint32_t size)
{
    switch (command) {
    case VY_IMAGE_FORMAT_COUNT:
        return AnswerWord(buffer, size, m_formats->GetCount());
    case VY_IMAGE_FORMAT_LIST:
        // Needs room for at least one entry, and reports a missing or short buffer by return code.
        return buffer && size >= kShortestFormatList ? m_formats->FillFormatList(buffer, size)
                                                     : kInvalidParameter;
    case VY_IMAGE_FORMAT_ANY_SIZE:
        return AnswerWord(buffer, size, 1);
    case VY_IMAGE_FORMAT_GET:
        // FillFormat gets no size, so the buffer has to be checked first.
        CommandBuffer{buffer, size, kNullPointer}.Expect<VY_IMAGE_FORMAT>();
        return FillFormat(buffer);
    default:
        return kInvalidParameter;
    }
}

int CCamera::FillFormat(void* buffer) const
{
    VY_IMAGE_FORMAT answer{};
    // The buffer carries the id in and the whole answer out. An unknown id leaves it untouched.
    std::memcpy(&answer.id, buffer, sizeof answer.id);
    const CImageFormatEl* format = m_formats->GetFormat(answer.id);
    if (!format)
        return kFailure;
    answer.width = format->width;
    answer.height = format->height;
    answer.x = format->x;
    answer.y = format->y;
    answer.modes = format->modeA;
    answer.binning = format->modeB;
    answer.subsampling = format->modeC;
    std::memcpy(buffer, &answer, sizeof answer);
    return kSuccess;
}

int CCamera::Sharpness(uint32_t command, void* buffer, uint32_t size)
{
    return NothingThere(command == 0, buffer, size);
}

int CCamera::Saturation(uint32_t command, void* buffer, uint32_t size)
{
    return NothingThere(command == 0, buffer, size);
}

int CCamera::Zoom(uint32_t command, void* buffer, uint32_t size)
{
    return NothingThere(command == 0, buffer, size);
}

int CCamera::FaceDetection(uint32_t command, void* buffer, uint32_t size)
{
    return NothingThere(command == 0, buffer, size);
}

int CCamera::DeviceFeature(uint32_t command, void* buffer, uint32_t size)
{
    return NothingThere(command == 1, buffer, size);
}

int CCamera::Focus(uint32_t command, void* buffer, uint32_t size)
{
    return NothingThere(command == 0, buffer, size);
}

int CCamera::ImageStabilization(uint32_t command, void* buffer, uint32_t size)
{
    return NothingThere(command == 0, buffer, size);
}

// Two commands ask here, and both get 0.
int CCamera::SensorAutoCommand(uint32_t command, void* buffer, uint32_t size)
{
    return NothingThere(command == AskWb || command == AskFunctions, buffer, size);
}

int CCamera::CallBoardFeature(uint32_t a, uint32_t b, uint32_t c, uint32_t d)
{
    // A closed link gives kFailure before the board's capabilities are consulted.
    if (!m_device.link.IsOpen())
        return kFailure;
    if (!m_device.link.board.Has(capability::LineScan))
        return kNotSupported;
    return m_device.link.SetAreaMerge(a, b, c, d);
}

int CCamera::WaitForBoard(uint32_t frames)
{
    // With a period of 33 ms and 2 frames, the values sent are 16, 33 and 66; the halving rounds
    // down.
    const uint32_t period = m_device.link.GetFramePeriodMs();
    return m_device.messages.SendTimedCommand(1, static_cast<uint16_t>(period / 2),
                                              static_cast<uint16_t>(period), frames * period);
}

}
