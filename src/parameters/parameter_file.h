// Parameter files: all settings of a camera as text that people can read and edit.
#pragma once

#include <SimpleIni.h>

#include <filesystem>

class CDevice;
struct CameraParameterRecord;

constexpr double kHalfLastDigit = 5e-7; // how far a number in a file may lie from the one that was saved

// Fills a new record. kCannotOpenFile: no file or no text; kInvalidCameraType: it names no sensor. The text
// also holds what CColormodeInf reads from it.
int ParameterFileReader(const std::filesystem::path& path, CameraParameterRecord& record, CSimpleIniA& text);

// What a camera can't do is left out. An existing file is replaced when the new one is complete.
int ParameterFileWriter(const std::filesystem::path& path, const CameraParameterRecord& record,
                        CDevice& device);
