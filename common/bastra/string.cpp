/*
 * Keeps the text in a heap-allocated std::string that each String owns, and reads other Strings
 * through c_str(), while length and iteration cover all of its own bytes.
 */
#include "common/bastra/string.h"

#include <ostream>

namespace Bastra {

struct String::Impl {
    std::string text;
};

String::String() : m_impl(new Impl) {}
String::String(const char* text) : m_impl(new Impl{text}) {}
// Takes exactly `count` bytes, including NULs.
String::String(const char* bytes, unsigned count) : m_impl(new Impl{{bytes, count}}) {}
String::String(const std::string& text) : m_impl(new Impl{text}) {}
String::String(StringConstIterator first, StringConstIterator last) : m_impl(new Impl{{&*first, &*last}}) {}
// Copies up to the first NUL: a text of the three bytes a, NUL, b becomes a copy of length 1.
String::String(const String& other) : String(other.c_str()) {}
String::~String() {
    delete m_impl;
}

String& String::operator=(const String& other) {
    return *this = other.c_str();
}

String& String::operator=(const char* text) {
    m_impl->text = std::string(text); // copy first, because `text` may be part of this string
    return *this;
}

const char* String::c_str() const {
    return m_impl->text.c_str();
}
unsigned String::length() const {
    return static_cast<unsigned>(m_impl->text.size());
}
int String::compare(const char* text) const {
    // Uses the full length of this string, but `text` only up to its NUL.
    return m_impl->text.compare(text);
}

StringIterator String::begin() {
    return StringIterator(m_impl->text.data());
}
StringIterator String::end() {
    // Based on the length, not on a NUL, so that iteration also reaches the bytes after an
    // embedded NUL.
    return StringIterator(m_impl->text.data() + length());
}
StringConstIterator String::begin() const {
    return StringConstIterator(c_str());
}
StringConstIterator String::end() const {
    return StringConstIterator(c_str() + length());
}

bool operator==(const String& left, const String& right) {
    return left.compare(right) == 0;
}
bool operator==(const String& left, const char* right) {
    return left.compare(right) == 0;
}
bool operator<(const String& left, const String& right) {
    return left.compare(right) < 0;
}
std::ostream& operator<<(std::ostream& stream, const String& text) {
    return stream << text.c_str();
}

} // namespace Bastra
