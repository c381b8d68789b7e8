#pragma once

#include <cstddef>
#include <cstdint>
#include <string>

/// Types of the units that an H.264 stream consists of. Each unit begins with 00 00 01.
enum NalUnitType { SequenceParameterSet = 7, PictureParameterSet = 8 };

/// Returns the first unit of this type with its start code, or an empty string.
std::string nalUnit(const std::uint8_t* data, std::size_t size, NalUnitType type);
