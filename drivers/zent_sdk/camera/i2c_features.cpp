// The I2C bus at the camera's connector.
#include "drivers/zent_sdk/camera/camera.h"

namespace zent_sim {
namespace {

// Answers the status. Polling waits in vain for a chip that is not there.
const char* Transfer(CameraState& camera)
{
    Features& f = camera.features;
    const auto chip = camera.i2cChips.find(static_cast<uint8_t>(f.Int("I2CAddress")));
    if (chip == camera.i2cChips.end())
        return f.Int("I2CAckPollingEnable") ? "Timeout" : "Error";

    const bool write = f.Text("I2COperationSelector") == "Write";
    // The length picks how many bytes of the address count: 1 keeps 0xFF, so 0x1234 becomes 0x34,
    // 2 keeps all 16 bits, and 0 leaves register 0.
    const int64_t address = f.Int("I2CRegisterAddress") & ((1 << 8 * f.Int("I2CRegisterAddressLength")) - 1);
    uint64_t data = write ? f.Int("I2CData") : 0; // the first byte is the lowest
    // No more than the 8 bytes of the data word are moved, or the shifts below would leave its 64
    // bits. Writing 0x1234 with length 2 puts 0x34 at the address and 0x12 at the next one; after
    // 0xFFFF the cast goes on at 0.
    for (int i = 0; i < std::min<int64_t>(f.Int("I2CDataLength"), sizeof data); ++i) {
        uint8_t& byte = chip->second[static_cast<uint16_t>(address + i)];
        if (write)
            byte = static_cast<uint8_t>(data >> 8 * i);
        else
            data |= uint64_t{byte} << 8 * i;
    }
    // After a read the bytes beyond the length are zero; after a write the same value goes back.
    f.Set("I2CData", static_cast<int64_t>(data));
    return "Ready";
}

}

void AddI2cFeatures(CameraState& camera)
{
    using enum Keeping;
    Features& f = camera.features;
    f.Enumeration("I2COperationSelector", {"Read", "Write"}).Kept(Transient);
    f.Enumeration("I2COperationStatus", {"Ready", "Error", "Timeout"}).ReadOnly().Kept(Transient);
    f.Integer("I2CAddress").Within(0, UINT8_MAX, 1).Kept(Transient);
    f.Integer("I2CRegisterAddress").Within(0, UINT16_MAX, 1).Kept(Transient);
    f.Integer("I2CRegisterAddressLength", 1).Within(0, 2, 1).Kept(Transient);
    f.Integer("I2CDataLength", 1).Within(0, 8, 1).Kept(Transient);
    f.Integer("I2CData").Kept(Transient);
    f.Boolean("I2CAckPollingEnable").Kept(Transient);
    // The command holds the camera by reference, so the camera must outlive it.
    f.Command("I2COperationExecute", [&] { f.Set("I2COperationStatus", Transfer(camera)); }).TakesTime();
}

}
