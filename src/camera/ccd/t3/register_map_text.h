// Which registers the T3 core has.
#pragma once

#include "camera/ccd/t3/register_access.h"

#include <string>
#include <string_view>

namespace ccd {

std::string T3RegisterMapText(); // for CRegisterMap::LoadFromText

// From the text; only if that doesn't describe the core, from "regmap.ini" in the current folder.
// Throws kFailure when neither does. Sends nothing to the camera.
CRegisterMapT3Access CreateRegisterMap(CSPI& spi, std::string_view text = T3RegisterMapText());

}
