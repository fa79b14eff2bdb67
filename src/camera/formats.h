// The image formats that a camera offers, each a named size at a place on the sensor.
#pragma once

#include "base/now.h"

#include <cstdint>
#include <map>
#include <span>
#include <string>

struct ImageFormatRecord
{
    static constexpr uint32_t kMaximum = 36;             // the whole sensor; the camera sets its size
    static constexpr uint32_t kEveryCaptureMode = 0x333; // for modeA

    uint32_t id;
    int32_t x = 0, y = 0;
    uint32_t modeA = 0, modeB = 0, modeC = 0; // capture modes, binning, subsampling
    double factor = 0;
    int32_t position = -1; // in the application's list
};

struct CImageFormatEl : ImageFormatRecord
{
    uint32_t width = 0, height = 0;
    std::string caption;
};

// A format in the middle of the sensor, with the modes of subsampling and binning that it is taken in.
struct CenteredFormat
{
    uint32_t id;
    uint32_t subsampling = 0, binning = 0;
};

class CImageFormatList
{
public:
    explicit CImageFormatList(bool sorted = false) : m_sorted(sorted) {} // sorted: the largest first

    void AddFormat(const ImageFormatRecord& record); // the first of an identifier stays
    // In this order, each for every capture mode.
    void AddInOrder(std::span<const ImageFormatRecord> formats);
    // In this order, at positions that are multiples of the steps. kMaximum gets the sensor's size.
    void AddCentered(std::span<const CenteredFormat> formats, uint32_t sensorWidth, uint32_t sensorHeight,
                     uint32_t stepX, uint32_t stepY);
    void Clear() { m_formats.clear(); }
    uint32_t GetCount() const { return static_cast<uint32_t>(m_formats.size()); }
    const CImageFormatEl* GetFormat(uint32_t id) const; // null: not there
    const CImageFormatEl* GetFormatByRect(const Rect& area) const;
    bool HasFormatWithRect(const Rect& area) const { return GetFormatByRect(area); }
    void SetMaxFormatCaption(const std::string& caption);
    void SetMaxFormatSize(uint32_t width, uint32_t height);
    int FillFormatList(void* list, uint32_t size) const; // VY_IMAGE_FORMAT_LIST

private:
    std::map<uint32_t, CImageFormatEl> m_formats;
    bool m_sorted;
};
