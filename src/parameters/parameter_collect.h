// The part of CollectCameraParameters (parameters/parameter_sets.h) that has a file of its own.
#pragma once

class CDevice;
struct CameraParameterRecord;

// What only some cameras have. Answers what the camera says about its sequence of areas.
int CollectSpecialFeatures(CDevice& device, CameraParameterRecord& record);
