// A sensor of the classic generation; what a class leaves out answers as below.
#pragma once

#include "device/driver_base.h"
#include "device/now.h"

#include <cstdint>
#include <memory>

using SensorPort = CDriverBase;
struct SensorFacts;

class ClassicSensor
{
public:
    ClassicSensor(uint16_t sensorId, SensorPort& sensorPort) : id(sensorId), port(sensorPort) {}
    virtual ~ClassicSensor() = default;

    virtual int SetAoi(int32_t, int32_t, int32_t, int32_t, uint32_t) { return 32; }
    virtual int SetGainBoost(uint32_t) { return 7; }
    virtual int StartStream() { return 7; }
    virtual int StopStream() { return 0; }
    virtual int GetAoiPosXInc(uint32_t* out)
    {
        *out = 4;
        return 0;
    }
    virtual int SetFrameRate(double, const Now&, double* out)
    {
        *out = -1.0;
        return 0;
    }

    const uint16_t id;

protected:
    SensorPort& port;
};

std::unique_ptr<ClassicSensor> MakeClassicSensor(uint16_t id, SensorPort& port); // never null
const SensorFacts* FactsOf(uint16_t id);
