#pragma once

#include <QValidator>

#include <algorithm>

namespace CommonQt {

/// A validator for text fields that contain a number. Only digits can be typed, and numbers above `limit` are
/// replaced with `limit` immediately.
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
