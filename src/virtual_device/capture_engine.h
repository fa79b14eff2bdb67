// Images of a camera of the SDK: they are written straight into the buffers of the device layer.
#pragma once

#include "devicedriver/user_space/capture_engine.h"
#include "zent/device.h"
#include "zent/nodes.h"

#include <cstdint>
#include <string>

namespace virtual_device::zent {

struct FrameCounters
{
    uint32_t deliveredFrames = 0, missedTriggers = 0;
};

class CaptureEngine : public devicedriver::VirtualCaptureEngine
{
public:
    // Opens the camera's first data stream; without one every start fails.
    CaptureEngine(devicedriver::CaptureSignals& signals, const ::zent::core::Device& camera,
                  const ::zent::core::NodeMap& features);
    ~CaptureEngine() override;

    NtStatus ApplyCaptureConfig(const CaptureConfigRecord& config) override;
    NtStatus ApplyGeometry(const CaptureGeometryRecord& geometry) override;
    NtStatus HandleStateRequest(CaptureStateRequest& request) override;

    // What the device layer changes while images come.
    NtStatus SetTriggerRecord(const CaptureTimingRecord& timing);
    NtStatus SetFlashBlock(const CaptureIoBlock& block);

    NtStatus SetPixelType(uint64_t pixelType);
    NtStatus GetOrSetStoredTimeout(uint32_t& ms); // 0 asks
    std::string GetStatusText() const;
    FrameCounters GetFrameCounters();
    void ResetFrameCounters();
};

}
