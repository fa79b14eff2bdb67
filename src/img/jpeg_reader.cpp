/*
 * Decodes a JPEG from memory: the constructor reads the header, Start sizes the line buffer, and
 * each NextLine overwrites it, so a returned span lasts only until the next call.
 */
#include "img/jpeg_reader.h"

#include "img/file_error.h"

jpeg_error_mgr* UseExceptions(jpeg_error_mgr& errors)
{
    jpeg_std_error(&errors);
    errors.error_exit = [](j_common_ptr) { throw FileError{kStatusRefused}; };
    errors.emit_message = [](j_common_ptr, int level) {
        if (level < 0)
            throw FileError{kStatusRefused};
    };
    return &errors;
}

JpegReader::JpegReader(std::span<const uint8_t> file)
{
    jpeg.err = UseExceptions(errors);
    jpeg_create_decompress(&jpeg);
    created.reset(&jpeg);
    // The bytes are not copied, so they must stay valid until the last line is read.
    jpeg_mem_src(&jpeg, file.data(), file.size());
    jpeg_read_header(&jpeg, true);
}

void JpegReader::Start()
{
    if (!jpeg_start_decompress(&jpeg))
        throw FileError{kStatusFailed};
    line.resize(size_t(jpeg.output_width) * jpeg.output_components);
}

std::span<const uint8_t> JpegReader::NextLine()
{
    JSAMPROW row = line.data();
    jpeg_read_scanlines(&jpeg, &row, 1);
    return line;
}
