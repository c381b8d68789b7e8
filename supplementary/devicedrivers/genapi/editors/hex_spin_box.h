#pragma once

#include <QSpinBox>

/// A spin box in which the value is shown and entered in hexadecimal.
class QHexSpinBox : public QSpinBox {
    Q_OBJECT

public:
    explicit QHexSpinBox(QWidget* parent = nullptr);

    QString textFromValue(int value) const override;
    int valueFromText(const QString& text) const override;
    QValidator::State validate(QString& text, int& position) const override;

private:
    /// Returns `text` without the unit.
    QString digits(const QString& text) const;
};
