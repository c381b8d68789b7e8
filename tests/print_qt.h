#pragma once

#include <QString>

#include <ostream>

// Lets GoogleTest print Qt's texts as texts.

inline std::ostream& operator<<(std::ostream& stream, const QString& text) {
    return stream << '"' << text.toStdString() << '"';
}
