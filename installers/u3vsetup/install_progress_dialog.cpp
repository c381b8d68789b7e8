#include "installers/u3vsetup/install_progress_dialog.h"

#include <QEventLoop>
#include <QLabel>
#include <QProcess>

InstallProgressDialog::InstallProgressDialog(const QString& text, QWidget* parent) : QProgressDialog(parent) {
    // The text contains camera names, which come from the devices and may look like HTML.
    auto* const label = new QLabel(text);
    label->setTextFormat(Qt::PlainText);
    setLabel(label);
    setWindowTitle("USB3 Vision Installer");
    setCancelButtonText("Cancel");
    setRange(0, 0);
    setWindowModality(Qt::ApplicationModal);
}

InstallProgressDialog::Result InstallProgressDialog::run(const QStringList& command) {
    QProcess process;
    process.setProcessChannelMode(QProcess::MergedChannels);
    QEventLoop events;
    connect(&process, qOverload<int, QProcess::ExitStatus>(&QProcess::finished), &events, &QEventLoop::quit);
    connect(this, &QProgressDialog::canceled, &process, [&] {
        process.terminate();
        // A program that already runs as root can't be terminated. Keep the dialog open until it exits, so
        // that the user can't start another change in the meantime.
        show();
    });
    process.start(command[0], command.mid(1));
    if (!process.waitForStarted())
        return NotPermitted;
    show();
    if (process.state() != QProcess::NotRunning)
        events.exec();
    const bool isCanceled = wasCanceled();
    reset();
    m_output = QString::fromLocal8Bit(process.readAll()).trimmed();
    // Exit codes of `pkexec` if it didn't start the program.
    constexpr int isDismissed = 126, isForbidden = 127;
    if (process.exitStatus() != QProcess::NormalExit)
        return isCanceled ? Canceled : Failure;
    if (process.exitCode() == isDismissed || process.exitCode() == isForbidden)
        return isCanceled ? Canceled : NotPermitted;
    return process.exitCode() == 0 ? Success : Failure;
}
