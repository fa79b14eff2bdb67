// Parameter files: all settings of a camera as text that people can read and edit.
#pragma once

#include <SimpleIni.h>

#include <filesystem>

class CDevice;
struct CameraParameterRecord;

// Fills a new record: 0, 30 no memory, 50 no file or no text, 554 it names no sensor. The text also holds
// what CColormodeInf reads from it.
int ParameterFileReader(const std::filesystem::path& path, CameraParameterRecord& record, CSimpleIniA& text);

// What a camera can't do is left out. An existing file is replaced when the new one is complete.
int ParameterFileWriter(const std::filesystem::path& path, const CameraParameterRecord& record,
                        CDevice& device);
