// Cameras that switch by themselves, image by image, between sets of exposure, gain, position and flash.
#pragma once

#include "base/errors.h"
#include "link/recording.h"

#include <cstdint>
#include <memory>

class CDevice;

namespace sequencer {

struct Path // which set follows, and on what trigger
{
    uint32_t triggerSource = 0, triggerActivation = 0;
    uint32_t nextIndex = 0;
};

// Failures are thrown as internal return codes. The bodies here are the answers of cameras without a
// sequencer.
class ISequencerControl
{
public:
    static constexpr uint32_t kSets = 32, kPaths = 2;

    virtual ~ISequencerControl() = default;
    virtual bool IsSupported() { return false; }

    // Either runs, or its configuration can be edited.
    virtual void SetSequencerEnabled(bool /*on*/) { Refuse(); }
    virtual bool IsSequencerEnabled() { return Refuse(); }
    virtual void SetConfigurationMode(bool /*on*/) { Refuse(); }
    virtual bool IsConfigurationMode() { return Refuse(); }
    virtual uint32_t GetFirmwareStatus() { return Refuse(); }
    virtual uint32_t GetCapabilities() { return Refuse(); }
    virtual void Reset() { Refuse(); }

    virtual void SelectSet(uint32_t /*index*/) { Refuse(); }
    virtual uint32_t GetCurrentSet() { return Refuse(); }
    virtual void SetStartSet(uint32_t /*index*/) { Refuse(); }
    virtual uint32_t GetStartSet() { return Refuse(); }
    virtual void SendCurrentSetCommand() { Refuse(); }
    virtual void SaveCurrentSet() { Refuse(); } // the camera's settings as they are now
    virtual uint32_t GetMaxSets() { return Refuse(); }

    virtual void SelectFeature(uint64_t /*feature*/) { Refuse(); }
    virtual uint64_t GetSelectedFeature() { return Refuse(); }
    virtual void SetFeatureEnabled(bool /*on*/) { Refuse(); }
    virtual bool IsFeatureEnabled() { return Refuse(); }
    virtual FeatureValue GetFeatureValue() { return Refuse(); }
    virtual uint64_t GetSupportedFeatures() { return Refuse(); }
    virtual uint64_t GetEnabledFeatures() { return Refuse(); }

    virtual void SetPath(uint32_t /*index*/, const Path&) { Refuse(); }
    virtual Path GetPath(uint32_t /*index*/)
    {
        Refuse();
        return {};
    }
    virtual uint32_t GetMaxPaths() { return Refuse(); }

    virtual void RestoreToCamera() {} // after the camera was away
    virtual void SaveConfiguration(const wchar_t* /*file*/) { Refuse(); }
    virtual void LoadConfiguration(const wchar_t* /*file*/) { Refuse(); }

private:
    static int32_t Refuse() { throw VYIErrorException(kNotSupported); }
};

std::shared_ptr<ISequencerControl> CreateSequencerControl(CDevice& device);

// The running sequencer places images by registers that hold their size, too: another one would be undone.
bool KeepsImageSize(CDevice& device);

// What vy_Sequencer does; answers an internal return code.
int SequencerCommand(CDevice& device, uint32_t command, void* parameter, uint32_t size);

}
