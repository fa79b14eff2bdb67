// Values of a parameter record that are device features: one question tells each.
#pragma once

#include <cstdint>
#include <functional>

class CDevice;
struct CameraParameterRecord;

void CollectFeatures(CDevice& device, CameraParameterRecord& record);         // as they are now
void ProvideStandardFeatures(CDevice& device, CameraParameterRecord& record); // as the camera proposes them

// Tells the command and the value of each that may be set in any order.
void ForEachFeature(const CameraParameterRecord& record,
                    const std::function<void(uint32_t command, uint32_t value)>& set);
