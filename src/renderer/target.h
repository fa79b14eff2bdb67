// Where the pixels of an area go in the target memory.
#pragma once

#include "renderer/request.h"

namespace renderer {
namespace { // pixel kernels are compiled for several instruction sets: each has its own copy

// The pixel for line 0, column 0, and the steps from there: they turn and mirror the image.
template <class Word>
struct Target
{
    Target(const ConversionRequest& request, int wordsPerPixel)
        : Target(request, wordsPerPixel, request.target.pitch)
    {
    }

    Target(const ConversionRequest& request, int wordsPerPixel, size_t pitchInBytes)
        : first(reinterpret_cast<Word*>(request.target.address)),
          pitch(ptrdiff_t(pitchInBytes / sizeof(Word))),
          step(wordsPerPixel)
    {
        if (request.orientationFlags & BottomUp) {
            first += (request.height() - 1) * pitch;
            pitch = -pitch;
        }
        if (request.orientationFlags & Mirrored) {
            first += (request.width() - 1) * step;
            step = -step;
        }
    }

    Word* Line(int y) const { return first + y * pitch; }
    bool IsMirrored() const { return step < 0; }

    Word* first;
    ptrdiff_t pitch, step; // in words
};

}
}
