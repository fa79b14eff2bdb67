// What the factory leaves in the memory of a Tb3 camera. Results are return codes.
#pragma once

#include <cstdint>
#include <span>

class CDriver;

namespace calibration {

// The block "TC3", for CCalibration::ParseBlock. kNotCalibrated: there is none.
int ReadTc3Block(CDriver& driver, std::span<uint8_t> buffer);

// The code of the sensor's substrate voltage, from the record "VSC". kEepromNotProgrammed: there is none.
int ReadVersionStamp(CDriver& driver, uint32_t* code);

}
