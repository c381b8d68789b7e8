#pragma once

#include <cstddef>
#include <cstdint>
#include <string>

/// What the pieces of an H.264 stream are, which all begin with 00 00 01.
enum NalUnitType { SequenceParameterSet = 7, PictureParameterSet = 8 };

/// The first unit of that type with its start code, or nothing.
std::string nalUnit(const std::uint8_t* data, std::size_t size, NalUnitType type);
