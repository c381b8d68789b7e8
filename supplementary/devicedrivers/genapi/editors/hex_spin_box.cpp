#include "supplementary/devicedrivers/genapi/editors/hex_spin_box.h"

QHexSpinBox::QHexSpinBox(QWidget* parent) : QSpinBox(parent) {}

QString QHexSpinBox::textFromValue(int value) const {
    return (value < 0 ? "-" : "") + QString::number(qAbs(qint64(value)), 16);
}

QString QHexSpinBox::digits(const QString& text) const {
    return (text.endsWith(suffix()) ? text.chopped(suffix().size()) : text).trimmed();
}

int QHexSpinBox::valueFromText(const QString& text) const {
    return digits(text).toInt(nullptr, 16);
}

QValidator::State QHexSpinBox::validate(QString& text, int&) const {
    const QString digits = this->digits(text);
    if (digits.isEmpty() || (digits == "-" && minimum() < 0))
        return QValidator::Intermediate;
    bool isNumber = false;
    const qint64 value = digits.toLongLong(&isNumber, 16);
    if (!isNumber || digits.contains('x', Qt::CaseInsensitive))
        return QValidator::Invalid;
    if (value >= minimum() && value <= maximum())
        return QValidator::Acceptable;
    // Typing more digits only moves the value further away from 0. So it can still become valid only if it is
    // too close to 0 now.
    const bool mayGetThere = value < 0 ? value > maximum() : value < minimum();
    return mayGetThere ? QValidator::Intermediate : QValidator::Invalid;
}
