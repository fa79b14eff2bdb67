// All sensors, by the ids that boards tell.
#pragma once

#include "base/sensor_traits.h"

#include <initializer_list>
#include <string>
#include <vector>

namespace camera {

class SensorTable
{
public:
    SensorTable();

    void Add(std::initializer_list<uint16_t> ids, const SensorTraits& traits);
    const SensorTraits& operator[](uint16_t id) const;

private:
    std::vector<SensorTraits> m_sensors; // by id
};

std::string SensorKey(uint16_t id); // "sid_007", where a text has to name a sensor

// Each family adds its models where they are described. A new family has its line here, too.
void AddClassicSensors(SensorTable& table);
namespace aptina {
void AddSensors(SensorTable& table);
}
namespace cmosis {
void AddSensors(SensorTable& table);
}
namespace imx {
void AddSensors(SensorTable& table);
}
namespace python {
void AddSensors(SensorTable& table);
}
namespace tb3 {
void AddSensors(SensorTable& table);
}

}
