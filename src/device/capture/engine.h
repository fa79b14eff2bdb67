#pragma once
#include "device/driver_base.h"
class CImage;
namespace renderer {
class CEngine;
}
class CCaptureEngine
{
public:
    explicit CCaptureEngine(CDriverBase& base, renderer::CEngine& engine, CImage& images);
};
