#pragma once

#include <QFrame>
#include <QRegExp>
#include <QVector>

class QLineEdit;

/// Edits an address field by field. Without further arguments: an IPv4 address.
class IPCtrl : public QFrame {
    Q_OBJECT

public:
    /// `zeroText` completes a field at once. A `pointSize` of -1 keeps the font; a `fieldWidth` of 0
    /// sets no greatest width.
    explicit IPCtrl(
        QWidget* parent = nullptr, int maxFieldLength = 3, int fieldCount = 4, const QString& separator = ".",
        const QRegExp& fieldPattern = QRegExp("^(0|[1-9]|[1-9][0-9]|1[0-9][0-9]|2([0-4][0-9]|5[0-5]))$"),
        const QString& zeroText = "0", int pointSize = -1, int fieldWidth = 28);

    /// With empty parts for empty fields: "..." for an empty IPv4 address.
    QString text() const;
    /// Fields without a part keep their text.
    void setText(const QString& text);

    bool eventFilter(QObject* field, QEvent* event) override;

signals:
    void textChanged(QString text);
    /// By the user.
    void textEdited(QString text);
    /// Every field has all its characters, or no longer.
    void sigTextFull(bool isFull);

private:
    /// What the user typed there.
    void onEdited(int field);
    /// False: it isn't one.
    bool pasteAddress(int field);
    void goTo(int field, int cursor);
    void replaceNext(int field);
    void reportEdit();

    const int m_maxFieldLength;
    const QString m_separator;
    const QRegExp m_fieldPattern;
    const QString m_zeroText;
    QVector<QLineEdit*> m_fields;
    bool m_isFull = false;
};
