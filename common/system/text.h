#pragma once

#include <cstddef>
#include <string>
#include <string_view>

/// Converts text between UTF-8 and UTF-16. The program uses UTF-8 in `std::string` and `Bastra::String`, and
/// UTF-16 in `char16_t` in binary blocks, on disk and in plain C interfaces.
namespace Common {

/// Copies as much text as fits in `capacity` characters, including the terminating zero. Never writes only a
/// part of a character. Returns false and writes nothing if a pointer is null or if `capacity` is 0.
bool toWide(const char* source, char16_t* destination, std::size_t capacity);
bool toNarrow(const char16_t* source, char* destination, std::size_t capacity);

std::string toUtf8(std::u16string_view text);
std::u16string toUtf16(std::string_view text);

} // namespace Common
