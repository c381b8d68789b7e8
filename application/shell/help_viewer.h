#pragma once

#include <QUrl>

#include <memory>

class QHelpEngineCore;
class QProcess;

namespace Ostrel {

/// Shows the help, which is in the folder `Docs` beside the program, in Qt Assistant. Each call to `showHelp`
/// restarts this viewer.
class HelpViewer {
public:
    HelpViewer();
    ~HelpViewer();

    /// Shows the page that `docs/help/ostrel.qhp` lists under `helpId`, or the first page if there is none.
    /// On failure, shows an error message.
    void showHelp(const QString& helpId);

private:
    QUrl helpUrl(const QString& helpId);
    void startHelpViewer();
    void closeHelpViewer();

    const QString m_helpCollectionFile;
    /// Opened when it is first needed.
    std::unique_ptr<QHelpEngineCore> m_helpEngine;
    std::unique_ptr<QProcess> m_helpProcess;
};

} // namespace Ostrel
