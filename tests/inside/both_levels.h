#pragma once

#include "platform/vectorized.h"

#include <gtest/gtest.h>

// Runs the checks twice; on a processor without AVX2 both times without.
void WithAndWithoutAvx2(auto check)
{
    const bool uses = UsesAvx2();
    for (const bool now : {false, uses}) {
        SCOPED_TRACE(now ? "with AVX2" : "without AVX2");
        UsesAvx2() = now;
        check();
    }
}
