/* The smallest program of README.md. */
#include "readme_example.inc"
