// Values of a parameter record that are device features: one question tells each.
#pragma once

class CDevice;
struct CameraParameterRecord;

void CollectFeatures(CDevice& device, CameraParameterRecord& record);         // as they are now
void ProvideStandardFeatures(CDevice& device, CameraParameterRecord& record); // as the camera proposes them
void ApplyFeatures(CDevice& device, const CameraParameterRecord& record);     // that may come in any order
