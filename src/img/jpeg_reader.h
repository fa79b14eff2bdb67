// Reads a JPEG picture line by line, from a file or from a camera. Whatever is wrong is thrown as FileError.
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstdio>
#include <memory>
#include <span>
#include <vector>

#include <jpeglib.h>

// Warnings count as errors: a damaged picture is no picture.
jpeg_error_mgr* UseExceptions(jpeg_error_mgr& errors);

struct JpegReader
{
    explicit JpegReader(std::span<const uint8_t> file); // reads the header
    void Start();                                       // after that the output's format is fixed
    std::span<const uint8_t> NextLine();

    struct Destroy
    {
        void operator()(jpeg_decompress_struct* jpeg) const { jpeg_destroy_decompress(jpeg); }
    };

    jpeg_error_mgr errors;
    jpeg_decompress_struct jpeg{};
    std::unique_ptr<jpeg_decompress_struct, Destroy> created; // also when the header is damaged
    std::vector<uint8_t> line;
};
