#pragma once

#include <QProgressDialog>
#include <QStringList>

/// Is there while another program changes the computer, as root.
class InstallProgressDialog : public QProgressDialog {
    Q_OBJECT
public:
    enum Result { Success, Failure, NotPermitted, Canceled };

    InstallProgressDialog(const QString& text, QWidget* parent);

    /// Returns when the program has ended. It can be cancelled as long as the password is asked for.
    Result run(const QStringList& command);
    /// What the program said.
    QString output() const { return m_output; }

private:
    QString m_output;
};
