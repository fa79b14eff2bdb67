#!/bin/sh
# The library shows its 286 functions and their 266 older names, each written out (T, not weak), and nothing else.
set -eu
found=$(nm -D --defined-only "$1" | sed -E 's/^[0-9a-f]+ //; s/^(T vys?_)[A-Za-z0-9_]+$/\1/' | LC_ALL=C sort | uniq -c |
    sed 's/^ *//')
echo "$found"
test "$found" = "286 T vy_
266 T vys_" || {
    echo "A new function is counted here and in README.md, and has no older name: cmake/exports.cmake, without_twin."
    exit 1
}
