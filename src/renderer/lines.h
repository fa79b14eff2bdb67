// The lines of a request's source and target, and how threads share them.
#pragma once

#include "img/conversion_request.h"
#include "platform/parallel.h"

namespace renderer {
namespace { // pixel kernels are compiled for several instruction sets: each has its own copy

template <class Sample>
inline const Sample* SourceLine(const ConversionRequest& request, int y)
{
    return reinterpret_cast<const Sample*>(request.sourceBuffer + y * request.sourcePitch);
}

// The first word of the target line that receives line y of the source.
template <class Word>
inline Word* TargetLine(const ConversionRequest& request, int y, size_t pitch)
{
    const int line = request.orientationFlags & BottomUp ? request.height() - 1 - y : y;
    return reinterpret_cast<Word*>(request.target.address) + line * (pitch / sizeof(Word));
}

// Calls work(first, end) for bands of the lines from 0 to before "lines", on many threads if the request
// allows it. Single lines would keep the threads waiting for their turn, and have each fetch its neighbours'
// samples.
template <class Work>
inline void ForEachBand(const ConversionRequest& request, int lines, const Work& work)
{
    constexpr int band = 32;
    platform::ForEachTurn(0, lines, band, request.useOpenMp && lines > band,
                          [&](int first) { work(first, first + band < lines ? first + band : lines); });
}

template <class Work>
inline void ForEachLine(const ConversionRequest& request, const Work& work)
{
    ForEachBand(request, request.height(), [&](int first, int end) {
        for (int y = first; y < end; ++y)
            work(y);
    });
}

}
}
