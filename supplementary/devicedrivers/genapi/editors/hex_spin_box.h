#pragma once

#include <QSpinBox>

/// Shows and reads its value in hexadecimal.
class QHexSpinBox : public QSpinBox {
    Q_OBJECT

public:
    explicit QHexSpinBox(QWidget* parent = nullptr);

    QString textFromValue(int value) const override;
    int valueFromText(const QString& text) const override;
    QValidator::State validate(QString& text, int& position) const override;

private:
    /// Without the unit.
    QString digits(const QString& text) const;
};
