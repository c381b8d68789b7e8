#include "supplementary/devicedrivers/genicam/options/number_field.h"

#include <QFocusEvent>
#include <QIntValidator>

#include <utility>

NumberField::NumberField(int minimum, int maximum) {
    setValidator(new QIntValidator(minimum, maximum, this));
    connect(this, &QLineEdit::editingFinished, this, [this] {
        const int before = std::exchange(m_value, text().toInt());
        if (m_value != before)
            emit entered();
    });
}

void NumberField::setValue(int value) {
    m_value = value;
    setText(QString::number(value));
}

void NumberField::focusOutEvent(QFocusEvent* event) {
    QLineEdit::focusOutEvent(event);
    if (event->reason() != Qt::PopupFocusReason)
        setText(QString::number(m_value));
}
