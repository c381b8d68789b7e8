#pragma once

#include <QValidator>

#include <algorithm>

namespace CommonQt {

/// For text fields that hold a number: nothing but digits can be typed, and what is too large becomes
/// the limit before anybody reads it.
class NumberUpTo : public QValidator {
public:
    NumberUpTo(quint64 limit, QObject* parent) : QValidator(parent), m_limit(limit) {}

    State validate(QString& text, int&) const override {
        if (std::ranges::any_of(text, [](QChar character) { return character < '0' || character > '9'; }))
            return Invalid;
        bool isNumber = false;
        if (!text.isEmpty() && (text.toULongLong(&isNumber) > m_limit || !isNumber))
            text = QString::number(m_limit);
        return Acceptable;
    }

private:
    const quint64 m_limit;
};

} // namespace CommonQt
