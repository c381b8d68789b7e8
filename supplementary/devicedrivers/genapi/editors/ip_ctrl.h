#pragma once

#include <QFrame>
#include <QRegExp>
#include <QVector>

class QLineEdit;

/// Edits an address that consists of several fields. By default, this is an IPv4 address.
class IPCtrl : public QFrame {
    Q_OBJECT

public:
    /// When a field contains `zeroText`, it is complete, and the cursor moves to the next field. If
    /// `pointSize` is -1, the font isn't changed. If `fieldWidth` is 0, the maximum width isn't limited.
    explicit IPCtrl(
        QWidget* parent = nullptr, int maxFieldLength = 3, int fieldCount = 4, const QString& separator = ".",
        const QRegExp& fieldPattern = QRegExp("^(0|[1-9]|[1-9][0-9]|1[0-9][0-9]|2([0-4][0-9]|5[0-5]))$"),
        const QString& zeroText = "0", int pointSize = -1, int fieldWidth = 28);

    /// Returns all fields, even if they are empty. For an empty IPv4 address, this is "...".
    QString text() const;
    /// Fields without a corresponding part in `text` keep their text.
    void setText(const QString& text);

    bool eventFilter(QObject* field, QEvent* event) override;

signals:
    void textChanged(QString text);
    /// Emitted only if the user has changed the text.
    void textEdited(QString text);
    /// Emitted when the user has filled all fields to their maximum length, and when this is no longer the
    /// case.
    void sigTextFull(bool isFull);

private:
    /// Called when the user has changed the text of `field`.
    void onEdited(int field);
    /// Pastes a whole address from the clipboard, or several parts of one, beginning at `field`. Returns
    /// false if the clipboard doesn't contain either.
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
