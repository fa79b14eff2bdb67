// The image memory that functions mean when the application names none.
#pragma once

#include <cstdint>

class CDevice;

uint32_t ActiveImage(CDevice& device); // throws what the capture engine refuses
