// Wrong pixels: lists of the application's and the camera's, and those found in the images.
#include "api/command.h"
#include "api/frame.h"
#include "base/file_bytes.h"
#include "base/sensor_family.h"
#include "correction/hot_pixels.h"
#include "device/board.h"
#include "device/capture/engine.h"
#include "device/conversion/engine.h"
#include "device/device.h"
#include "device/functions/functions.h"
#include "device/sensor/sensor_base.h"
#include "platform/system.h"

#include <vyra/vyra.h>

#include <filesystem>
#include <mutex>
#include <optional>

namespace {

// Refuses with a code of its own, so that an application can tell a camera without this correction
// from a wrong parameter.
void CheckSupport(CDevice& device)
{
    Require(device.sensor.SupportsHotPixelCorrection(), kNotSupportedByCamera);
}

// ---- lists on their way to and from applications: 16-bit words, a count, then x and y of each

size_t BytesOf(const HotpixelList& list)
{
    // One word for the count and two for each pixel: a list of 3 pixels takes 2 * 3 + 1 = 7 words,
    // 14 bytes. An empty list still takes 2 bytes.
    return (2 * list.size() + 1) * sizeof(uint16_t);
}

// A missing list and an empty one both write 0; only the return code tells them apart, kFailure
// for the missing one and kSuccess for the empty one.
int32_t CountOut(const std::optional<HotpixelList>& list, const CommandBuffer& parameter)
{
    parameter.Out<uint32_t>([&] { return list ? static_cast<uint32_t>(list->size()) : 0; });
    return list ? kSuccess : kFailure;
}

// The list is taken by value because it is sorted here before it goes out; the caller's list keeps
// its order.
int32_t ListOut(std::optional<HotpixelList> list, const CommandBuffer& parameter)
{
    if (!list)
        return kFailure;
    // The size must be checked before ToWords, which gets only a bare pointer and so can't know
    // where the application's buffer ends.
    parameter.Check(BytesOf(*list));
    SortHotpixelList(*list);
    ToWords(*list, static_cast<uint16_t*>(parameter.data));
    return kSuccess;
}

// More than one pixel in two hundred is no list of defects.
void CheckLength(CDevice& device, size_t count)
{
    const SensorInfoRecord sensor = SensorInfo(device);
    // The product is formed in 64 bits so that it can't overflow, and the division rounds down:
    // 1280 x 1024 gives 1310720 / 200 = 6553 pixels at most.
    Require(count <= uint64_t{sensor.width} * sensor.height / 200);
}

HotpixelList ListIn(CDevice& device, const CommandBuffer& parameter)
{
    // The count in the first word may be read only after the buffer is known to hold at least that
    // word.
    Require(parameter.data && parameter.size >= sizeof(uint16_t));
    const auto* words = static_cast<const uint16_t*>(parameter.data);
    // The size has to match the count exactly, not just suffice: a count of 2 needs 5 words, so 10
    // bytes pass while 8 or 12 are refused. After this FromWords can rely on the count.
    Require(parameter.size == (2 * size_t{*words} + 1) * sizeof(uint16_t));
    CheckLength(device, *words);
    return FromWords(words);
}

// A null shared list becomes nullopt, which CountOut and ListOut report as kFailure. The copy lets
// ListOut sort without touching the list that the correction uses.
std::optional<HotpixelList> Copy(const SharedHotpixelList& list)
{
    return list ? std::optional(*list) : std::nullopt;
}

// ---- what the device corrects by

// Between two images; a camera that corrects by itself gets the new list.
int ChangeLists(CDevice& device, auto change)
{
    // The conversion mutex is held only while the change runs and is released before
    // UpdateHotPixelGeometry. If the change fails, its code is returned and the geometry is left
    // as it was.
    std::unique_lock lock(device.conversion.Mutex());
    const int code = change(device.conversion.HotPixels());
    lock.unlock();
    return code != kSuccess ? code : device.UpdateHotPixelGeometry();
}

int SetSoftwareList(CDevice& device, const HotpixelList& list)
{
    return ChangeLists(device, [&](CSoftwareBadPixel& pixels) { return pixels.SetSoftwareList(list); });
}

// WriteSecondList looks at this result: kFailure from LoadCameraList is its first hint that the
// camera has no usable list yet.
int ReloadCameraList(CDevice& device)
{
    return ChangeLists(device, [&](CSoftwareBadPixel& pixels) { return pixels.LoadCameraList(); });
}

// These sensors share a bus with the memory that holds the lists: they are off while it is used.
class SensorOffBus
{
public:
    // The need is decided once and kept in m_needed, so the destructor undoes exactly what the
    // constructor did. For sensors that don't share the bus both do nothing.
    explicit SensorOffBus(CDevice& device)
        : m_device(device), m_needed(device.sensor.Traits().sharesBusWithMemory)
    {
        if (m_needed)
            device.base.SetSwitchState(true);
    }

    ~SensorOffBus()
    {
        if (!m_needed)
            return;
        // The switch goes back before the sensor is set up again, because SensorBaseReinit has to
        // reach a sensor that is on.
        m_device.base.SetSwitchState(false);
        // A destructor has no way to return a code, so a sensor that doesn't come back is handed
        // to RecoverLater instead of being reported to the caller.
        if (m_device.sensor.SensorBaseReinit(StartWith::Settings, FitToLink::Yes) != kSuccess)
            m_device.RecoverLater();
    }

    // A copy would run the destructor a second time and set the sensor up again in the middle of
    // other work.
    SensorOffBus(const SensorOffBus&) = delete;
    SensorOffBus& operator=(const SensorOffBus&) = delete;

private:
    CDevice& m_device;
    bool m_needed;
};

// The camera's memory is written first. If that fails, the list used for correction stays as it
// was, so the two don't drift apart; only after a successful write does the same list replace it,
// without being read back.
int WriteCameraList(CDevice& device, const HotpixelList& list)
{
    if (int code = device.functions.WriteFactoryList(list))
        return code;
    return ChangeLists(device, [&](CSoftwareBadPixel& pixels) {
        pixels.SetCameraList(list);
        return kSuccess;
    });
}

// A camera without a first list of its own gets an empty one: the second counts only beside it.
int WriteSecondList(CDevice& device, const HotpixelList& list)
{
    Check(device.functions.WriteSecondHotPixelList(list));
    // Both conditions are needed. A failed reload alone may have another cause, and writing an
    // empty first list then would erase one that exists; a negative GetBadCount shows that there
    // is none.
    if (ReloadCameraList(device) == kFailure && device.functions.GetBadCount() < 0) {
        // The sensor is off only up to the end of this block. It is set up again before the last
        // reload, whose code becomes the result of the whole operation.
        const SensorOffBus off(device);
        WriteCameraList(device, {});
    }
    return ReloadCameraList(device);
}

// One path for the narrow, the wide and the older file functions. Saving writes the lists that the
// conversion holds; loading replaces the software list, and when nothing could be loaded the
// current one stays and the answer is kFailure.
int LoadOrSave(CDevice& device, const std::filesystem::path& name, bool save)
{
    const SensorInfoRecord sensor = SensorInfo(device);
    // An empty name stays empty instead of being completed to a full path, since the file
    // functions must still be able to see that no name was given.
    const std::filesystem::path file = name.empty() ? name : WholePath(name);
    const uint32_t owner = device.capture.GetDisplayWindow();
    if (save)
        return device.conversion.HotPixels().SaveHotpixelList(sensor, file, owner);
    const std::optional<HotpixelList> list = LoadHotpixelList(sensor, file, owner);
    return list ? SetSoftwareList(device, *list) : kFailure;
}

std::filesystem::path NarrowName(const void* name)
{
    return name ? std::filesystem::path(static_cast<const char*>(name)) : std::filesystem::path();
}

// The untyped parameter is read as wchar_t here and as char in NarrowName, so the command alone
// decides how the same pointer is understood. Mixing them up would read the name wrongly.
std::filesystem::path WideName(const void* name)
{
    return name ? platform::ToPath(static_cast<const wchar_t*>(name)) : std::filesystem::path();
}

// ---- vy_HotPixel

uint32_t CurrentMode(CDevice& device)
{
    // With this query mode SetHotPixelCorrection changes nothing in the request's other arguments
    // and answers with the mode itself, not a return code, hence the cast.
    const auto mode =
        static_cast<uint32_t>(device.SetHotPixelCorrection(VY_GET_HOT_PIXEL_MODE, 0, nullptr, 0));
    // Starts at 0 because the result of the query below isn't looked at: if the sensor fills in
    // nothing, the bit for its own correction stays clear.
    uint32_t inSensor = 0;
    device.sensor.GetSensorHotPixelState(&inSensor);
    return mode | (inSensor ? VY_HOT_PIXEL_SENSOR_ON : 0);
}

// The software list is offered for each camera, a camera list only over USB 2, USB 3 or GigE. The
// mask is filled in even when the sensor's query fails, and that query's code is what the caller
// gets.
int SupportedModes(CDevice& device, uint32_t& modes)
{
    const CDrvQueueMgr& link = device.link;
    const bool hasLists = link.board.IsUsb2() || link.board.IsUsb3() || link.board.IsGigE();
    modes = VY_HOT_PIXEL_SOFTWARE_LIST | (hasLists ? VY_HOT_PIXEL_CAMERA_LIST : 0);
    uint32_t inSensor = 0;
    const int result = device.sensor.IsSensorHotPixelSupported(&inSensor);
    // Only an answer of exactly 1 counts as support, unlike in CurrentMode, where any value but 0
    // means on.
    if (inSensor == 1)
        modes |= VY_HOT_PIXEL_SENSOR_ON;
    return result;
}

// These lists have the same layout as the others but in 32-bit words: 3 pixels take 7 words, 28
// bytes. The member pointer selects which of the device's two lists is copied.
int32_t AdaptiveListOut(CDevice& device, const CommandBuffer& parameter, uint64_t count,
                        int (CDevice::*copy)(std::span<uint32_t>))
{
    parameter.Check((2 * count + 1) * sizeof(uint32_t));
    // The span covers just the size that was checked above, so the copy is bounded by the count
    // asked for beforehand even if detection finds more in the meantime.
    return (device.*copy)({static_cast<uint32_t*>(parameter.data), 2 * count + 1});
}

int32_t FoundCountOut(const CommandBuffer& parameter, uint64_t count)
{
    uint32_t* target = WordIn(parameter);
    Require(target);
    *target = static_cast<uint32_t>(count);
    return kSuccess;
}

// HotPixelCommand sends here what it doesn't know itself, so the default below is the final answer
// for an unknown command of either switch.
int32_t AdaptiveCommand(CDevice& device, uint32_t command, const CommandBuffer& parameter)
{
    const auto out = [&](uint32_t value) { return parameter.Out<uint32_t>([&] { return value; }); };
    switch (command) {
    case VY_HOT_PIXEL_GET_ADAPTIVE:
        return out(device.GetAdaptiveHotPixelEnable());
    case VY_HOT_PIXEL_ADAPTIVE_DEFAULT:
        return out(CDevice::kAdaptiveDefaultEnable);
    case VY_HOT_PIXEL_SET_ADAPTIVE:
        return device.SetAdaptiveHotPixelEnable(parameter.In<uint32_t>());
    case VY_HOT_PIXEL_GET_ADAPTIVE_MODE:
        return out(device.GetAdaptiveHotPixelMode());
    case VY_HOT_PIXEL_ADAPTIVE_MODE_DEFAULT:
        return out(CDevice::kAdaptiveDefaultMode);
    case VY_HOT_PIXEL_SET_ADAPTIVE_MODE:
        return device.SetAdaptiveHotPixelMode(parameter.In<uint32_t>());
    case VY_HOT_PIXEL_GET_ADAPTIVE_LEVEL:
        return out(device.GetAdaptiveHotPixelLevel());
    case VY_HOT_PIXEL_ADAPTIVE_LEVEL_DEFAULT:
        return out(CDevice::kAdaptiveDefaultLevel);
    case VY_HOT_PIXEL_ADAPTIVE_LEVEL_MIN:
        return out(CDevice::kAdaptiveMinLevel);
    case VY_HOT_PIXEL_ADAPTIVE_LEVEL_MAX:
        return out(CDevice::kAdaptiveMaxLevel);
    case VY_HOT_PIXEL_SET_ADAPTIVE_LEVEL:
        return device.SetAdaptiveHotPixelLevel(parameter.In<uint32_t>());
    case VY_HOT_PIXEL_DETECT:
        device.RequestAdaptiveHotPixelDetection();
        // Success means only that detection was requested. What it finds is fetched with the count
        // and list commands further down.
        return kSuccess;
    case VY_HOT_PIXEL_DETECT_CLUSTERS:
        device.conversion.HotPixels().adaptive.RequestDetection(true);
        return kSuccess;
    case VY_HOT_PIXEL_FOUND_COUNT:
        return FoundCountOut(parameter, device.GetAdaptiveHotPixelCount());
    case VY_HOT_PIXEL_CLUSTER_COUNT:
        return FoundCountOut(parameter, device.GetAdaptiveHotPixelCount2());
    case VY_HOT_PIXEL_GET_FOUND:
        return AdaptiveListOut(device, parameter, device.GetAdaptiveHotPixelCount(),
                               &CDevice::GetAdaptiveHotPixelList);
    case VY_HOT_PIXEL_GET_CLUSTERS:
        return AdaptiveListOut(device, parameter, device.GetAdaptiveHotPixelCount2(),
                               &CDevice::GetAdaptiveHotPixelList2);
    default:
        return kInvalidParameter;
    }
}

// Software and active lists come from the conversion's memory, while the camera and factory
// commands go through device.functions. Commands that alter a list end in ChangeLists, so that the
// correction follows.
int32_t HotPixelCommand(CDevice& device, uint32_t command, const CommandBuffer& parameter)
{
    CSoftwareBadPixel& pixels = device.conversion.HotPixels();
    // For the commands that ask whether a list exists the return code is the whole answer; the
    // parameter isn't touched.
    const auto exists = [](bool found) { return found ? int{kSuccess} : int{kFailure}; };
    switch (command) {
    case VY_HOT_PIXEL_OFF:
    case VY_HOT_PIXEL_CAMERA_LIST:
    case VY_HOT_PIXEL_SOFTWARE_LIST:
        // The command's number is passed on as the mode, so these three constants must keep the
        // values that SetHotPixelCorrection understands.
        return device.SetHotPixelCorrection(static_cast<int32_t>(command), 0, nullptr, 0);
    case VY_HOT_PIXEL_SENSOR_ON:
        return device.sensor.SetHotPixelMode(1);
    case VY_HOT_PIXEL_SENSOR_OFF:
        return device.sensor.SetHotPixelMode(0);
    case VY_HOT_PIXEL_GET:
        return parameter.Out<uint32_t>([&] { return CurrentMode(device); });
    case VY_HOT_PIXEL_CAPS:
        return parameter.Out<uint32_t>([&](uint32_t& modes) { return SupportedModes(device, modes); });

    case VY_HOT_PIXEL_HAS_SOFTWARE:
        return exists(pixels.GetSoftwareList() != nullptr);
    case VY_HOT_PIXEL_SOFTWARE_COUNT:
        return CountOut(Copy(pixels.GetSoftwareList()), parameter);
    case VY_HOT_PIXEL_GET_SOFTWARE:
        return ListOut(Copy(pixels.GetSoftwareList()), parameter);
    case VY_HOT_PIXEL_SET_SOFTWARE:
        return SetSoftwareList(device, ListIn(device, parameter));

    case VY_HOT_PIXEL_HAS_CAMERA:
        // A negative count means that there is no list. Zero is a list without entries and counts
        // as existing.
        return exists(device.functions.GetUbpCount() >= 0);
    case VY_HOT_PIXEL_CAMERA_COUNT:
        return CountOut(device.functions.ReadCameraUserList(), parameter);
    case VY_HOT_PIXEL_GET_CAMERA:
        return ListOut(device.functions.ReadCameraUserList(), parameter);
    case VY_HOT_PIXEL_HAS_FACTORY:
        return exists(device.functions.GetBadCount() >= 0);
    case VY_HOT_PIXEL_FACTORY_COUNT:
        return CountOut(device.functions.ReadFactoryList(), parameter);
    case VY_HOT_PIXEL_GET_FACTORY:
        return ListOut(device.functions.ReadFactoryList(), parameter);

    case VY_HOT_PIXEL_SET_CAMERA:
        return WriteSecondList(device, ListIn(device, parameter));
    case VY_HOT_PIXEL_CAMERA_ROOM:
        // The capacity is signed because a negative number stands for failure, which becomes the
        // return code here.
        return parameter.Out<int32_t>([&](int32_t& room) {
            room = device.functions.GetSecondHotPixelCapacity();
            return room < 0 ? kFailure : kSuccess;
        });
    case VY_HOT_PIXEL_CLEAR_CAMERA:
        // The reload makes the correction forget the erased pixels too; without it they would be
        // corrected until the list is next loaded.
        Check(device.functions.ClearSecondHotPixelList());
        return ReloadCameraList(device);
    case VY_HOT_PIXEL_ACTIVE_COUNT:
        return CountOut(Copy(pixels.GetCameraList()), parameter);
    case VY_HOT_PIXEL_GET_ACTIVE:
        return ListOut(Copy(pixels.GetCameraList()), parameter);

    case VY_HOT_PIXEL_SAVE:
    case VY_HOT_PIXEL_LOAD:
        // Here the parameter is the name itself and its size isn't passed on, so the string must
        // end with a zero.
        return LoadOrSave(device, NarrowName(parameter.data), command == VY_HOT_PIXEL_SAVE);
    case VY_HOT_PIXEL_SAVE_WIDE:
    case VY_HOT_PIXEL_LOAD_WIDE:
        return LoadOrSave(device, WideName(parameter.data), command == VY_HOT_PIXEL_SAVE_WIDE);
    default:
        return AdaptiveCommand(device, command, parameter);
    }
}

// ---- the older functions

// What the camera's memory has room for. Behind the list stands the calibration without which a CCD doesn't
// open again.
size_t LongestCameraList(CDevice& device)
{
    // The order of the tests matters: a CCD gets 20 entries even when hotPixelFlag is set, and the
    // flag's 50 goes before the family's limit. In bytes, 20 entries are 41 words or 82 bytes,
    // 1014 entries are 2029 words or 4058 bytes.
    const SensorFamily family = device.sensor.Family();
    if (IsCcd(family))
        return 20;
    if (device.controls.hotPixelFlag)
        return 50;
    return family == SensorFamily::Tb3 ? 502 : 1014;
}

}

int32_t vy_HotPixel(uint32_t camera, uint32_t command, void* parameter, uint32_t size)
{
    return Call("vy_HotPixel", camera, [&](CDevice& device) -> Answer {
        // Reading the current mode is exempt, so an application can ask for it on a camera that
        // has no correction without getting an error.
        if (command != VY_HOT_PIXEL_GET)
            CheckSupport(device);
        return HotPixelCommand(device, command, {parameter, size});
    });
}

int32_t vy_SetBadPixelCorrection(uint32_t camera, int32_t mode, int32_t threshold)
{
    return Call("vy_SetBadPixelCorrection", camera, [&](CDevice& device) -> Answer {
        CheckSupport(device);
        const int result = device.SetHotPixelCorrection(mode, static_cast<uint32_t>(threshold), nullptr, 0);
        // In this range of modes the result is the number asked for, not a return code, so it is
        // wrapped in Value; other modes set something and answer with a code.
        return mode >= VY_GET_HOT_PIXEL_MODE && mode <= VY_GET_HOT_PIXEL_THRESHOLD + 1 ? Value(result)
                                                                                       : Answer(result);
    });
}

int32_t vy_SetBadPixelCorrectionTable(uint32_t camera, int32_t mode, uint16_t* list)
{
    return Call("vy_SetBadPixelCorrectionTable", camera, [&](CDevice& device) -> Answer {
        const CSoftwareBadPixel& pixels = device.conversion.HotPixels();
        // The software list goes before the camera's, which counts only when there is none. Count
        // and get both use this one choice, so their answers belong together.
        SharedHotpixelList current = pixels.GetSoftwareList();
        if (!current)
            current = pixels.GetCameraList();
        // Answered before the null check, because a caller asks for the count first, without a
        // buffer, to learn how much room it needs.
        if (mode == VY_BAD_PIXELS_COUNT)
            return Value(current ? static_cast<int32_t>(current->size()) : 0);
        if (!list)
            return kInvalidParameter;
        switch (mode) {
        case VY_BAD_PIXELS_SET:
            // No size comes with this pointer: the first word is all that tells how much will be
            // read, so it is checked before FromWords follows it. The caller must supply 2 * count
            // + 1 words.
            CheckLength(device, *list);
            return SetSoftwareList(device, FromWords(list));
        case VY_BAD_PIXELS_GET:
            // Without any list an empty one is written, so the caller finds a count of 0 and not
            // old contents.
            ToWords(current ? *current : HotpixelList{}, list);
            return kSuccess;
        default:
            return kInvalidParameter;
        }
    });
}

int32_t vy_SetBadPixelEEPROMList(uint32_t camera, int32_t mode, uint16_t* list)
{
    return Call("vy_SetBadPixelEEPROMList", camera, [&](CDevice& device) -> Answer {
        // Must stand before the first access to the memory, and even counting is one. It lasts to
        // the end of the lambda, so each way out, refusals included, sets the sensor up again.
        const SensorOffBus off(device);
        if (mode == VY_BAD_PIXELS_COUNT)
            return Value(device.functions.GetBadCount());
        if (!list)
            return kInvalidParameter;
        switch (mode) {
        case VY_BAD_PIXELS_SET:
            // The limit here is the room in the camera's memory and not the share of the sensor's
            // pixels that CheckLength allows.
            Require(*list <= LongestCameraList(device));
            return WriteCameraList(device, FromWords(list));
        case VY_BAD_PIXELS_GET: {
            const auto stored = device.functions.ReadFactoryList();
            if (!stored)
                return kFailure;
            ToWords(*stored, list);
            return kSuccess;
        }
        default:
            return kInvalidParameter;
        }
    });
}

int32_t vy_LoadBadPixelCorrectionTable(uint32_t camera, const char* file)
{
    return Call("vy_LoadBadPixelCorrectionTable", camera,
                [&](CDevice& device) -> Answer { return LoadOrSave(device, NarrowName(file), false); });
}

int32_t vy_SaveBadPixelCorrectionTable(uint32_t camera, const char* file)
{
    return Call("vy_SaveBadPixelCorrectionTable", camera,
                [&](CDevice& device) -> Answer { return LoadOrSave(device, NarrowName(file), true); });
}
