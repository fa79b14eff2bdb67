/*
 * Replaces the code of a failed open with one that tells the cause, if the network shows it.
 * DiagnoseNetworkOpenFailure finds the camera that was meant and tests its status step by step,
 * from pairing through addresses to frame sizes and adapter; the first test that fails gives the
 * answer. The given code comes back when no camera is found or no test fails.
 */
#include "api/network_diagnosis.h"

#include "base/errors.h"
#include "core/library.h"
#include "devicedriver/driver.h"
#include "devicedriver/network_requests.h"

#include <vyra/vyra.h>

#include <optional>

namespace {

constexpr uint32_t kPairedFlag = 0x400;
// Two bits, of which one is enough.
constexpr uint32_t kReachable = 0x6;
constexpr uint32_t kCompatible = 0x20;
constexpr uint32_t kAdapterValid = 0x80;
constexpr uint32_t kFrameOverhead = 50;

std::optional<VY_DEVICE_INFO> ReadInfo(uint32_t deviceId)
{
    VY_DEVICE_INFO info{};
    if (deviceId == 0 || vy_GetEthDeviceInfo(deviceId | VY_BY_DEVICE, &info, sizeof info) != 0)
        return std::nullopt;
    return info;
}

// The camera that the application meant: the first that fits.
std::optional<VY_DEVICE_INFO> FindCamera(uint32_t handleWord)
{
    if (handleWord & VY_BY_DEVICE)
        return ReadInfo(handleWord & ~VY_BY_DEVICE);
    for (const CameraInfoRecord& camera : GetLibrary().ListCameras(devicedriver::AllTechnologies)) {
        // A handle word of 0 means any camera, so paired ones are skipped here; a camera named by
        // its number is taken even when paired.
        if (handleWord != 0) {
            if (camera.cameraId == handleWord && camera.deviceId > devicedriver::kFirstNetworkId)
                return ReadInfo(camera.deviceId);
        } else if (camera.deviceId >= devicedriver::kFirstNetworkId) {
            if (const auto info = ReadInfo(camera.deviceId); info && !(info->flags & kPairedFlag))
                return info;
        }
    }
    return std::nullopt;
}

// What is wrong if the camera can't be reached.
int32_t CompareAddresses(const VY_DEVICE_INFO& info, int32_t nothingFound)
{
    if (info.mask != info.adapter_mask)
        return kSubnetMasksDiffer;
    const bool sameSubnet = ((info.ip ^ info.adapter_ip) & info.adapter_mask) == 0;
    return sameSubnet ? nothingFound : kSubnetsDiffer;
}

}

int32_t DiagnoseNetworkOpenFailure(uint32_t handleWord, int32_t code)
{
    const std::optional<VY_DEVICE_INFO> info = FindCamera(handleWord);
    if (!info)
        return code;
    if (info->device_id >= devicedriver::kFirstZentId) // it tells no status, and may even be on USB
        return code == kDeviceInUse ? code : CompareAddresses(*info, code);
    if (info->flags & kPairedFlag)
        return kAlreadyPaired;
    if (!(info->adapter_status & kReachable))
        return CompareAddresses(*info, kInvalidIpConfiguration);
    if (!(info->adapter_status & kCompatible))
        return kDeviceIncompatible;
    // A camera frame of 1500 needs 1550 at the adapter. An adapter size of 0 skips the test.
    if (info->adapter_frame_size != 0 && info->adapter_frame_size < info->frame_size + kFrameOverhead)
        return kFrameSizesIncompatible;
    if (!(info->adapter_status & kAdapterValid))
        return kInvalidAdapterConfiguration;
    return code;
}
