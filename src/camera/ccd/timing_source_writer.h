// A timing structure as the source text of a class whose constructor fills it: the form in which the timing
// of a sensor is handed on and compared. For calling from a debugger: the library itself writes none.
#pragma once

#include "camera/ccd/timing_structure.h"

#include <iosfwd>

namespace ccd {

// Leaves the stream at decimal. The extra words and the frame count mode are not written.
std::ostream& WriteTimingStructureSource(std::ostream& out, const CCcdTimingStructure& timing);

}
