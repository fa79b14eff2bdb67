// What the codecs of image files throw.
#pragma once

#include "oslib/nt_status.h"

struct FileError
{
    NtStatus status;
};
