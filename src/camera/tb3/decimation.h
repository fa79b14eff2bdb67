// The modes of binning and subsampling that a model offers.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <vector>

namespace camera {

enum DecMode : uint32_t
{
    dec_none,
    dec_binning,
    dec_subsampling,
};

struct DecInfoStruct
{
    uint32_t Code = 0; // one mode bit of the C interface
    int32_t Factor = 1;
    int32_t Aux = 0;
    DecMode Mode = dec_none;
    uint32_t Pattern = 0xFF; // the sensor gates that take part

    bool operator==(const DecInfoStruct&) const = default;
};

std::string ToText(const DecInfoStruct& entry);

// Those of one direction, and which of them is in force.
class DecimationAxis
{
public:
    static DecimationAxis Horizontal(std::span<const DecInfoStruct> modes);
    static DecimationAxis Vertical(std::span<const DecInfoStruct> modes);

    // The mode that this direction's bits of the codes ask for; throws kFailure when there is none.
    const DecInfoStruct& Find(uint32_t codes, DecMode mode) const;
    uint32_t Supported(DecMode mode) const;
    uint32_t Code(DecMode mode) const { return current.Mode == mode ? current.Code : 0; }
    uint32_t Factor() const { return current.Factor; }

    DecInfoStruct current;

private:
    struct Limits
    {
        uint32_t codes;
        int32_t binning, subsampling; // the greatest factors
    };
    DecimationAxis(std::span<const DecInfoStruct> modes, Limits limits);

    uint32_t m_codes;
    std::vector<DecInfoStruct> m_modes; // by factor
};

}
