#include "device/sequencer/control.h"

#include "device/device.h"

bool IsSequencerActive(CDevice& device)
{
    const auto control = device.GetSequencerControl();
    return control->IsSupported() && (control->IsConfigurationMode() || control->IsSequencerEnabled());
}
