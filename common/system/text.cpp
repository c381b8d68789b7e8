#include "common/system/text.h"

#include <QString>

#include <algorithm>

namespace Common {
namespace {

/// Copies as much of the text as fits before the terminating zero. `continues` returns true for units that
/// continue the previous character, so that no character is cut in half.
template <typename Unit, typename Continues>
void copyTruncated(const std::basic_string<Unit>& text, Unit* destination, std::size_t capacity,
                   Continues continues) {
    std::size_t length = std::min(text.size(), capacity - 1);
    while (length > 0 && length < text.size() && continues(text[length]))
        --length;
    std::copy_n(text.data(), length, destination);
    destination[length] = 0;
}

} // namespace

bool toWide(const char* source, char16_t* destination, std::size_t capacity) {
    if (!source || !destination || capacity == 0)
        return false;
    copyTruncated(toUtf16(source), destination, capacity,
                  [](char16_t unit) { return QChar::isLowSurrogate(unit); });
    return true;
}

bool toNarrow(const char16_t* source, char* destination, std::size_t capacity) {
    if (!source || !destination || capacity == 0)
        return false;
    copyTruncated(toUtf8(source), destination, capacity, [](char unit) { return (unit & 0xC0) == 0x80; });
    return true;
}

std::string toUtf8(std::u16string_view text) {
    return QString(reinterpret_cast<const QChar*>(text.data()), static_cast<int>(text.size())).toStdString();
}

std::u16string toUtf16(std::string_view text) {
    return QString::fromUtf8(text.data(), static_cast<int>(text.size())).toStdU16String();
}

} // namespace Common
