#include "correction/hot_pixels.h"

struct CSoftwareBadPixel::Lists
{
    SharedHotpixelList camera, software; // in sensor coordinates
};

struct CSoftwareBadPixel::Adaptive
{
    bool on = false;
};

CSoftwareBadPixel::CSoftwareBadPixel(IHotPixelStore* store)
    : m_store(store), m_lists(std::make_unique<Lists>()), m_adaptive(std::make_unique<Adaptive>())
{
}

CSoftwareBadPixel::~CSoftwareBadPixel() = default;

bool CSoftwareBadPixel::IsAdaptiveEnabled() const
{
    return m_adaptive->on;
}
