// A GenICam camera names its pixel formats in the node "PixelFormat" and numbers them in its buffers (PFNC).
// Here they meet the rows of pixel_types.h and the colour modes.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>

// Both answer 0 for what has no partner.
uint32_t PixelTypeIndexFromPfnc(uint32_t pfnc);
uint32_t PfncFromPixelTypeIndex(uint32_t index);

// The pixel types that a camera with these formats can deliver.
uint64_t PixelTypeMaskFromFormatNames(std::span<const std::string> names);

// The format to ask a camera for; empty: none.
std::string_view FormatNameOfPixelTypeIndex(uint32_t index, bool colorCamera);

// What will do in its place where the image-processing library can read it, the best first.
std::span<const std::string_view> PixelFormatAliases(std::string_view name);

// The colour mode that goes with a format which a camera's stored settings have chosen.
std::optional<uint16_t> ColorModeOfFormatName(std::string_view name);
