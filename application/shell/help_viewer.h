#pragma once

#include <QUrl>

#include <memory>

class QHelpEngineCore;
class QProcess;

namespace Ostrel {

/// Shows pages of the help collection beside the program, in Qt's viewer for such collections.
/// Each request starts the viewer anew.
class HelpViewer {
public:
    HelpViewer();
    ~HelpViewer();

    /// Tells the user when there is nothing to show.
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
