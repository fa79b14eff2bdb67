// The ways of a finished picture into a window. A presenter belongs to the thread that opens it.
#pragma once

#include "base/errors.h"
#include "display/pixels.h"

#include <cstdint>
#include <memory>

class Presenter
{
public:
    virtual ~Presenter() = default;

    virtual int Open(uint32_t window, platform::Size largest) = 0; // largest picture that will be shown
    virtual void SetPicture(const WindowPicture& picture) = 0;     // stays as it is until the next one
    // Stretched over the whole window, or pixel by pixel from its first one on.
    virtual void Show(platform::Size window, bool stretched, bool waitForRefresh) = 0;
};

std::unique_ptr<Presenter> MakeSoftwarePresenter();
std::unique_ptr<Presenter> MakeOpenGlPresenter();
