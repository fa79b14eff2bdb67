/*
 * Finds a gain and an offset for each column of the sensor from images at a dark and a bright
 * level. CalibrateFpnSoftware prepares colour mode and sensor, then for each level captures frames
 * until their brightness suits and averages them into one ColumnLevel; the fit uses all levels at
 * the end. The capture sequence of the device is shared state: CalibrationImage puts its single
 * memory there and brings the former ones back when it is destroyed, also if a step throws.
 */
#include "device/fpn_calibration.h"

#include "base/errors.h"
#include "correction/fpn_fit.h"
#include "device/capture/engine.h"
#include "device/device.h"
#include "device/sensor/sensor_base.h"
#include "pictures/image_memory.h"
#include "process/process.h"

#include <iterator>

namespace {

using Frame = std::vector<float>;

constexpr double kProfileSigma = 16.5; // columns
constexpr int kAttempts = 10;          // to capture an image
constexpr int kBatches = 3;            // of images, before the exposure is changed
constexpr int kMostExposures = 100;    // steps of a tenth: far more than from the shortest to the longest

// The only image of the capture sequence while it lives.
class CalibrationImage
{
public:
    CalibrationImage(CDevice& device, uint32_t colorMode) : m_device(device)
    {
        const Rect& area = device.sensor.geometry.image;
        m_memory.memoryType = kLibraryMemory;
        m_memory.width = static_cast<int32_t>(area.width());
        m_memory.height = static_cast<int32_t>(area.height());
        m_memory.bitsPerPixel = colorMode == VY_CM_SENSOR_RAW8 ? 8 : 16;
        // The ids must be noted before Show, which clears the sequence.
        for (uint32_t i = 0, id; i < device.sequence.GetLength(); i++)
            if (device.sequence.GetImageAt(i, &id) == kSuccess)
                m_before.push_back(id);
        Check(device.memory.AllocateMemory(m_memory));
        const int result = Show({m_memory.memoryId});
        if (result != kSuccess) {
            // A constructor that throws gets no destructor call, so the sequence and the memory
            // are put right here.
            Show(m_before);
            device.memory.FreeMemory(m_memory.memoryId);
            throw VYIErrorException(result);
        }
    }

    ~CalibrationImage()
    {
        // The former sequence comes back first, so that the memory is no longer in use when it is
        // freed.
        Show(m_before);
        m_device.memory.FreeMemory(m_memory.memoryId);
    }

    CalibrationImage(const CalibrationImage&) = delete;
    CalibrationImage& operator=(const CalibrationImage&) = delete;

    void CopyTo(Frame& frame) const
    {
        auto pixel = frame.begin();
        for (int32_t y = 0; y < m_memory.height; y++) {
            // Lines are pitch bytes apart, which may be more than the pixels need. With 16 bits
            // the low byte comes first and two bits of the next count: 0x34, 0x02 gives 52 + 512 =
            // 564.
            const uint8_t* line = m_memory.address + size_t{m_memory.pitch} * y;
            for (int32_t x = 0; x < m_memory.width; x++)
                *pixel++ = m_memory.bitsPerPixel == 8 ? line[x] : line[2 * x] + 256 * (line[2 * x + 1] & 3);
        }
    }

private:
    int Show(const std::vector<uint32_t>& memories)
    {
        int result = m_device.sequence.Clear();
        for (size_t i = 0; i < memories.size() && result == kSuccess; i++)
            result = m_device.sequence.AddImage(memories[i]);
        // The first memory becomes the current one; an empty list has none to name.
        if (result == kSuccess && !memories.empty())
            m_device.capture.SetImageMemoryChanged(memories.front());
        // Reported after a failure too, because the clearing has already changed the sequence.
        m_device.capture.MarkSequenceChanged();
        return result;
    }

    CDevice& m_device;
    ImageMemoryDescriptor m_memory;
    std::vector<uint32_t> m_before;
};

// Called before anything on the device is changed, so a colour mode other than the two raw ones
// throws without side effects.
uint32_t FullScale(uint32_t colorMode)
{
    switch (colorMode) {
    case VY_CM_SENSOR_RAW8:
        return 255;
    case VY_CM_SENSOR_RAW10:
        return 1023;
    default:
        throw VYIErrorException(kInvalidParameter);
    }
}

void SetColorMode(CDevice& device, uint32_t colorMode)
{
    const auto mode = static_cast<int32_t>(colorMode);
    device.capture.SetColorModeValue(colorMode);
    // The sensor's own mode follows only if it is set to automatic; otherwise the user's choice
    // stays.
    if (device.sensor.settings.outputModeAutomatic)
        Check(device.SetSensorColorMode(mode));
    Check(device.SetColorMode(mode, 1));
}

// Level 0 is dark, level 1 bright: 0 asks for the longest exposure.
void SetCalibrationExposure(CDevice& device, uint32_t level)
{
    constexpr double kExposures[] = {0.15, 0}; // ms
    // Only two levels exist, so a levelCount above 2 ends in this exception.
    if (level >= std::size(kExposures))
        throw VYIErrorException(kInvalidParameter);
    Require(device.sensor.ApplyExposureAndTrigger(kExposures[level], 0) != -1.0, kFailure);
}

void Capture(CDevice& device)
{
    constexpr int32_t kWait = 1;
    int result = kFailure;
    for (int i = 0; i < kAttempts && result != kSuccess; i++)
        result = device.capture.FreezeVideo(kWait);
    // Throws the error of the last attempt once all of them have failed.
    Check(result);
}

CalibrationVerdict CaptureBatch(CDevice& device, const CalibrationImage& image, CalibrationLimits limits,
                                std::vector<Frame>& frames)
{
    CalibrationVerdict all;
    for (Frame& frame : frames) {
        Capture(device);
        image.CopyTo(frame);
        const CalibrationVerdict verdict = JudgeCalibrationFrame(frame, device.sensor.geometry.image.width(),
                                                                 device.sensor.GetColorFlag(), limits);
        // One bad frame is enough to reject the batch, and both marks can be set by different
        // frames.
        all.isTooDark |= verdict.isTooDark;
        all.isTooBright |= verdict.isTooBright;
    }
    return all;
}

void CaptureCalibrationFrames(CDevice& device, const CalibrationImage& image, CalibrationLimits limits,
                              std::vector<Frame>& frames)
{
    for (int exposure = 0; exposure < kMostExposures; exposure++) {
        CalibrationVerdict verdict;
        for (int batch = 0; batch < kBatches; batch++) {
            verdict = CaptureBatch(device, image, limits, frames);
            // The accepted images stay in frames for the caller; a rejected batch is overwritten
            // by the next.
            if (!verdict.isTooDark && !verdict.isTooBright)
                return;
        }
        // Dark and bright at once can't be cured by exposure, as either direction makes one of
        // them worse.
        if (verdict.isTooDark && verdict.isTooBright)
            break;
        Check(verdict.isTooDark ? device.sensor->BrightenForFpnCalibration()
                                : device.sensor->DarkenForFpnCalibration());
    }
    throw VYIErrorException(kFailure);
}

// Changes the frames in place, so they can't be judged again afterwards. At least one frame is
// needed.
ColumnLevel MeasureColumns(std::vector<Frame>& frames, uint32_t width, bool isColor)
{
    std::vector<double> sums(width);
    for (Frame& frame : frames) {
        // Comes before the shading is removed, so that this step sees one colour and not the
        // pattern of the filter.
        if (isColor)
            FillWithGreen(frame, width);
        RemoveFrameShading(frame, width, GetProcess().IsOpenMPEnabled());
        for (size_t line = 0; line < frame.size(); line += width)
            for (uint32_t x = 0; x < width; x++)
                sums[x] += frame[line + x];
    }
    ColumnLevel level;
    // The number of values in one column, not in the image: 4 frames of 100 lines make 400.
    const double pixels = static_cast<double>(frames.size()) * (frames.front().size() / width);
    for (const double sum : sums)
        level.means.push_back(static_cast<float>(sum / pixels));
    level.smooth = GaussianSmooth1D(level.means, kProfileSigma);
    return level;
}

}

// Level 0 must stay below four tenths of full scale and above 0, level 1 between six tenths and
// full scale. The division is in whole numbers: 255 gives 102 and 153, 1023 gives 409 and 613.
CalibrationLimits CalibrationLimits::Of(uint32_t level, uint32_t fullScale)
{
    const auto full = static_cast<float>(fullScale);
    switch (level) {
    case 0:
        return {0, static_cast<float>(fullScale * 4 / 10)};
    case 1:
        return {static_cast<float>(fullScale * 6 / 10), full};
    default:
        throw VYIErrorException(kInvalidParameter);
    }
}

CalibrationVerdict JudgeCalibrationFrame(const std::vector<float>& frame, uint32_t width, bool isColor,
                                         CalibrationLimits limits)
{
    size_t dark = 0, bright = 0;
    for (size_t y = 0; y < frame.size() / width; y++) {
        // On a colour sensor only green is judged. It starts at column 1 in even lines and at
        // column 0 in odd ones, with every second pixel.
        const uint32_t firstGreen = (y + 1) % 2;
        for (uint32_t x = isColor ? firstGreen : 0; x < width; x += isColor ? 2 : 1) {
            // The limits themselves count as bad, so with a dark limit of 0 a pixel of 0 is too
            // dark.
            dark += frame[y * width + x] <= limits.dark;
            bright += frame[y * width + x] >= limits.bright;
        }
    }
    // Up to half a percent may be off, such as 5000 of a million pixels. The whole frame is the
    // base for colour as well, though only half of it is counted there.
    const size_t allowed = frame.size() / 200;
    return {dark > allowed, bright > allowed};
}

void FillWithGreen(std::vector<float>& frame, uint32_t width)
{
    for (size_t y = 0; y + 1 < frame.size() / width; y += 2) {
        float* upper = &frame[y * width];
        float* lower = upper + width;
        for (uint32_t x = 0; x + 1 < width; x += 2) {
            // Each red or blue pixel takes the green one of its own column in the same pair of
            // lines. A neighbour from the next column would mix the column means that are to be
            // measured. An odd last line or column is left as it is.
            upper[x] = lower[x];
            lower[x + 1] = upper[x + 1];
        }
    }
}

// frameCount must be at least 1, since the columns are averaged over the frames. Errors are
// thrown, and gains and offsets are then not yet touched if the capture failed.
void CalibrateFpnSoftware(CDevice& device, uint32_t colorMode, uint32_t frameCount, uint32_t levelCount,
                          uint32_t pass, std::vector<double>& gains, std::vector<double>& offsets)
{
    const uint32_t fullScale = FullScale(colorMode);
    SetColorMode(device, colorMode);
    Check(device.sensor->BeginFpnCalibration(pass));
    device.capture.SetFrameRate(device.sensor.GetFrameRate()); // time-outs follow it

    const uint32_t width = device.sensor.geometry.image.width(),
                   height = device.sensor.geometry.image.height();
    // Must live through all captures, as its memory is the only one in the sequence.
    const CalibrationImage image(device, colorMode);
    std::vector<Frame> frames(frameCount, Frame(size_t{width} * height));
    std::vector<ColumnLevel> levels;
    for (uint32_t level = 0; level < levelCount; level++) {
        SetCalibrationExposure(device, level);
        device.reapplyAoi = true;
        Check(device.ApplyImageAoi(0, 0, static_cast<int32_t>(width), static_cast<int32_t>(height), 0));
        CaptureCalibrationFrames(device, image, CalibrationLimits::Of(level, fullScale), frames);
        levels.push_back(MeasureColumns(frames, width, device.sensor.GetColorFlag()));
    }
    gains.resize(width);
    offsets.resize(width);
    // Needs the levels complete, and both vectors already sized to one entry for each column.
    FitColumnGainOffset(levels, gains, offsets);
    NormalizeFpnCoefficients(gains, offsets, fullScale);
}
