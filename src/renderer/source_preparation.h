// Brings raw images into the form that the converters take: unpacked, lines in their order, white-balanced.
// The camera's own buffer stays as it is.
#pragma once

#include "renderer/engine_tables.h"
#include "renderer/request.h"

#include <vector>

class CSensorBase;

namespace renderer {

class SourcePreparation
{
public:
    void Unpack(ConversionRequest& image); // three 10-bit samples in 32 bits
    void OrderLines(ConversionRequest& image, CSensorBase& sensor);
    void WhiteBalance(ConversionRequest& image, const WhiteBalanceTables& tables);

private:
    uint8_t* BufferFor(const ConversionRequest& image, size_t pitch);
    template <class Function>
    void MoveLines(ConversionRequest& image, Function sourceLineOf);

    std::vector<uint8_t> m_buffers[2]; // a step reads one and writes the other
};

}
