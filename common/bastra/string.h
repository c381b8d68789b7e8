#pragma once

#include <iosfwd>
#include <memory>
#include <string>

namespace Bastra {

/// A position in a `String`. Valid until the string is changed or destroyed.
template <typename Char>
class BasicStringIterator {
public:
    explicit BasicStringIterator(Char* position) : m_position(new Char*(position)) {}
    BasicStringIterator(const BasicStringIterator& other) : m_position(new Char*(*other.m_position)) {}
    virtual ~BasicStringIterator() { delete m_position; }
    BasicStringIterator& operator=(const BasicStringIterator& other) {
        *m_position = *other.m_position;
        return *this;
    }

    Char& operator*() const { return **m_position; }
    BasicStringIterator& operator++() {
        ++*m_position;
        return *this;
    }
    BasicStringIterator& operator--() {
        --*m_position;
        return *this;
    }
    bool operator==(const BasicStringIterator& other) const { return *m_position == *other.m_position; }

private:
    Char** m_position;
};

using StringIterator = BasicStringIterator<char>;
using StringConstIterator = BasicStringIterator<const char>;

/// A string that modules can pass to each other. It can contain any bytes, but usually contains UTF-8.
/// Copying and comparing use the other string only up to its first NUL.
class String {
public:
    String();
    String(const char* text); // NOLINT: implicit, so that string literals can be passed
    String(const char* bytes, unsigned count);
    String(const std::string& text); // NOLINT
    String(StringConstIterator first, StringConstIterator last);
    String(const String& other);
    virtual ~String();
    String& operator=(const String& other);
    String& operator=(const char* text);

    const char* c_str() const;
    unsigned length() const;
    bool empty() const { return length() == 0; }

    /// Returns a negative value, 0 or a positive value. Compares bytes as unsigned values. A string is less
    /// than a longer one that begins with it.
    int compare(const String& other) const { return compare(other.c_str()); }
    int compare(const char* text) const;

    StringIterator begin();
    StringIterator end();
    StringConstIterator begin() const;
    StringConstIterator end() const;

private:
    struct Impl;
    Impl* m_impl;
};

bool operator==(const String& left, const String& right);
bool operator==(const String& left, const char* right);
bool operator<(const String& left, const String& right);
std::ostream& operator<<(std::ostream& stream, const String& text);

} // namespace Bastra
