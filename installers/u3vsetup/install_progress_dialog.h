#pragma once

#include <QProgressDialog>
#include <QStringList>

/// Shown while another program changes the computer as root.
class InstallProgressDialog : public QProgressDialog {
    Q_OBJECT
public:
    enum Result { Success, Failure, NotPermitted, Canceled };

    InstallProgressDialog(const QString& text, QWidget* parent);

    /// Runs `command` and returns when it exits. The user can cancel it while being asked for the password.
    Result run(const QStringList& command);
    /// Returns what the program printed.
    QString output() const { return m_output; }

private:
    QString m_output;
};
