#pragma once

#include <QLineEdit>

/// A whole number that counts once it is entered. Left with anything else it shows the last one again.
class NumberField : public QLineEdit {
    Q_OBJECT

public:
    NumberField(int minimum, int maximum);

    void setValue(int value);
    int value() const { return m_value; }

signals:
    /// Another one, by the user.
    void entered();

protected:
    void focusOutEvent(QFocusEvent* event) override;

private:
    int m_value = 0;
};
