// A simulated image-processing library of the Zent SDK: what tests hold. Any thread may call.
#pragma once

#include <cstdint>
#include <string>

#define IPL_SIM_API [[gnu::visibility("default")]]

namespace ipl_sim {

// The next call of the function (without its prefix ZENT_IPL_; "" for any) fails with this last error.
IPL_SIM_API void FailOnce(const std::string& function, int32_t code);
IPL_SIM_API uint64_t CallsOf(const std::string& function);
IPL_SIM_API int64_t ObjectsInUse(); // that were not given back

}
