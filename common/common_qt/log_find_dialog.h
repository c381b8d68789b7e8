#pragma once

#include <QDialog>

class QCheckBox;
class QLineEdit;
class QToolButton;

namespace CommonQt {

/// Lets the user search for texts, any number of times. Deletes itself when it is closed.
class LogFindDialog : public QDialog {
    Q_OBJECT

public:
    LogFindDialog(QWidget* parent, const QString& text, bool startAtSelectedRow, const QIcon& icon);

signals:
    void sigFind(QString text, bool startAtSelectedRow);

private:
    QLineEdit* const m_text;
    QToolButton* const m_find;
    QCheckBox* const m_startAtSelectedRow;
};

} // namespace CommonQt
