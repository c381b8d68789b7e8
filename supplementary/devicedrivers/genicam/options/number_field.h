#pragma once

#include <QLineEdit>

/// A text field for an integer. The new value takes effect when the user finishes the entry. If the user
/// leaves the field with an invalid entry, it shows the last value again.
class NumberField : public QLineEdit {
    Q_OBJECT

public:
    NumberField(int minimum, int maximum);

    void setValue(int value);
    int value() const { return m_value; }

signals:
    /// The user has entered a different value.
    void entered();

protected:
    void focusOutEvent(QFocusEvent* event) override;

private:
    int m_value = 0;
};
