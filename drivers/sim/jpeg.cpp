/*
 * Compresses a frame line by line with libjpeg into memory that the library allocates, and copies
 * the result to the caller only if it fits as a whole.
 */
#include "drivers/sim/jpeg.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <vector>

#include <jpeglib.h>

namespace sim {

uint32_t CompressJpeg(const JpegFrame& frame, const std::function<void(int y, uint8_t* rgb)>& line,
                      std::span<uint8_t> room)
{
    // The standard error handler of libjpeg ends the process on larger images.
    if (std::max(frame.width, frame.height) > JPEG_MAX_DIMENSION)
        return 0;
    jpeg_error_mgr errors;
    jpeg_compress_struct compressor{};
    compressor.err = jpeg_std_error(&errors);
    jpeg_create_compress(&compressor);
    unsigned char* bytes = nullptr;
    unsigned long length = 0;
    jpeg_mem_dest(&compressor, &bytes, &length);

    compressor.image_width = frame.width;
    compressor.image_height = frame.height;
    compressor.input_components = 3;
    compressor.in_color_space = JCS_RGB;
    jpeg_set_defaults(&compressor);
    jpeg_set_quality(&compressor, frame.quality, TRUE);
    // The default of 2 would halve the colour lines, too.
    compressor.comp_info[0].v_samp_factor = 1; // 4:2:2
    jpeg_start_compress(&compressor, TRUE);

    constexpr JOCTET comment[8]{};
    // Markers go between the start and the first line. Frame 7 gets 8 bytes of comment, frame 8
    // gets 1.
    jpeg_write_marker(&compressor, JPEG_COM, comment, 1 + frame.number % sizeof comment);
    std::vector<uint8_t> rgb(3 * frame.width);
    JSAMPROW row = rgb.data();
    for (int y = 0; y < frame.height; ++y) {
        line(y, row);
        jpeg_write_scanlines(&compressor, &row, 1);
    }
    jpeg_finish_compress(&compressor);
    jpeg_destroy_compress(&compressor);

    const size_t sent = length <= room.size() ? length : 0;
    std::copy_n(bytes, sent, room.begin());
    // Given a null pointer, jpeg_mem_dest allocates with malloc and leaves the freeing to its
    // caller.
    std::free(bytes);
    return static_cast<uint32_t>(sent);
}

}
