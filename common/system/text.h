#pragma once

#include <cstddef>
#include <string>
#include <string_view>

/// Between UTF-16, as texts lie in blocks, on disk and in plain-function interfaces,
/// and UTF-8, as we hold them.
namespace Common {

/// At most `capacity` characters with the terminating zero, which is always written; a
/// pair of surrogates is never cut in half. False, writing nothing, for a null pointer
/// or no capacity.
bool toWide(const char* source, char16_t* destination, std::size_t capacity);
bool toNarrow(const char16_t* source, char* destination, std::size_t capacity);

std::string toUtf8(std::u16string_view text);
std::u16string toUtf16(std::string_view text);

} // namespace Common
