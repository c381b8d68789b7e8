#pragma once

#include <QString>

#include <ostream>

// Makes GoogleTest print Qt's strings as text.

inline std::ostream& operator<<(std::ostream& stream, const QString& text) {
    return stream << '"' << text.toStdString() << '"';
}
