#include "camera/sensor_table.h"
#include "link/driver_base.h"
#include "link/event_record.h"

#include <gtest/gtest.h>

#include <vector>

namespace {

struct RecordingDriver : devicedriver::CDriver
{
    explicit RecordingDriver(std::vector<uint32_t>& written) : log(written) {}
    NtStatus Open() override { return 0; }
    NtStatus Close() override { return 0; }
    bool IsOpen() override { return true; }
    NtStatus IoControl(uint32_t code, void* buffer, uint32_t, uint32_t*, uint32_t*) override
    {
        auto& request = *static_cast<BusRegisterRequest*>(buffer);
        if (code == request::BusRegister)
            log.push_back(request.data[0] << 8 | request.data[1]);
        return 0;
    }
    NtStatus RegisterRemoteEvent(devicedriver::IRemoteEvent**, uint32_t, uint32_t, uint32_t,
                                 uint32_t) override
    {
        return 0;
    }
    NtStatus UnregisterRemoteEvent(devicedriver::IRemoteEvent**, uint32_t) override { return 0; }
    std::vector<uint32_t>& log;
};

TEST(Sensors, HaveKeysOfThreeDigits)
{
    EXPECT_EQ(camera::SensorKey(7), "sid_007");
    EXPECT_EQ(camera::SensorKey(2048), "sid_2048");
}

TEST(Buses, WordsGoOutHighByteFirst)
{
    std::vector<uint32_t> log;
    DeviceHost host;
    CEventHandler events;
    CDriverBase device(host, events, std::make_unique<RecordingDriver>(log));
    EXPECT_EQ(device.bus.WriteRegister16(0x5C, 3, 0x01, 0xEA, 0), 0);
    EXPECT_EQ(log, std::vector<uint32_t>{0x01EA});
}

}
