/*
 * Shows help pages by running the help viewer as a child process and writing a command to its
 * standard input. `showHelp` first turns the help ID into a URL, then replaces a running viewer
 * with a new one, and finally sends it the URL. Exceptions from these steps end in `showHelp` as
 * an error message. The help engine is kept for later calls, whereas the process is new each time.
 */
#include "application/shell/help_viewer.h"

#include "application/engine/application.h"
#include "application/engine/questions.h"
#include "common/system/raise.h"

#include <QCoreApplication>
#include <QFileInfo>
#include <QHelpEngineCore>
#include <QHelpLink>
#include <QLibraryInfo>
#include <QProcess>
#include <QStandardPaths>
#include <QWhatsThis>

#include <algorithm>

namespace Ostrel {

namespace {

constexpr char mainPage[] = "Ostrel.html";
/// In milliseconds.
constexpr int viewerTimeout = 30000;

void logForDevelopers(const QString& text) {
    if (const auto log = Common::Log::instance(); log && log->debugEnabled())
        Common::report(Common::Log::Information, text.toStdString());
}

/// Deletes the viewer's own copy of the help collection if it is outdated. The copy contains the paths of the
/// pages, so the help would be empty after the program's folder was moved.
void removeOutdatedCopy(const QString& collectionFile) {
    const QString copy = QStandardPaths::writableLocation(QStandardPaths::GenericDataLocation) + "/Ostrel/" +
                         QFileInfo(collectionFile).fileName();
    if (!QFileInfo::exists(copy))
        return;
    // The engine lives only inside the lambda, so the copy is no longer open when it is deleted
    // below.
    const auto pages = [](const QString& file) {
        QHelpEngineCore engine(file);
        return engine.documentationFileName(engine.registeredDocumentations().value(0));
    };
    if (pages(copy) != pages(collectionFile))
        QFile::remove(copy);
}

} // namespace

HelpViewer::HelpViewer() : m_helpCollectionFile(Application::directory(Application::Docs) + "/main.qhc") {}

HelpViewer::~HelpViewer() {
    closeHelpViewer();
}

void HelpViewer::showHelp(const QString& helpId) {
    try {
        // The URL is determined before the viewer is restarted, so an exception during the lookup
        // leaves an open viewer as it is.
        const QUrl url = helpId.isEmpty() || helpId == "Main" ? QUrl(mainPage) : helpUrl(helpId);
        startHelpViewer();
        // The zero byte marks the end of the command for the viewer.
        m_helpProcess->write("setSource " + url.toString().toUtf8() + '\0');
    } catch (...) {
        // In this mode, the next click would ask for help instead of reaching the message box.
        QWhatsThis::leaveWhatsThisMode();
        Questions::instance().complain(QCoreApplication::applicationName(),
                                       QString::fromStdString(Common::currentExceptionText()));
    }
}

QUrl HelpViewer::helpUrl(const QString& helpId) {
    if (!m_helpEngine)
        m_helpEngine = std::make_unique<QHelpEngineCore>(m_helpCollectionFile);
    const QList<QHelpLink> pages = m_helpEngine->documentsForIdentifier(helpId);
    if (pages.isEmpty()) {
        logForDevelopers("Warning: No help URL exists for ID \"" + helpId + '"');
        // The name of the first registered documentation is the host part of the fallback URL,
        // which leads to the main page.
        const QString collection = m_helpEngine->registeredDocumentations().value(0);
        return "qthelp://" + collection + "/doc/" + mainPage;
    }
    if (pages.size() > 1)
        logForDevelopers("Warning: Multiple URLs exist for ID \"" + helpId + '"');
    // Takes the page whose title sorts first, so the choice doesn't depend on the order of the
    // results: of "Export" and "Cameras", it is "Cameras".
    return std::ranges::min_element(pages, {}, &QHelpLink::title)->url;
}

void HelpViewer::closeHelpViewer() {
    if (!m_helpProcess)
        return;
    m_helpProcess->kill();
    // Waits up to 30 seconds for the process to end, because its object is replaced or destroyed
    // next.
    m_helpProcess->waitForFinished(viewerTimeout);
}

void HelpViewer::startHelpViewer() {
    if (!QFileInfo::exists(m_helpCollectionFile))
        Common::raise("The help file wasn't installed correctly.");
    closeHelpViewer();
    QString viewer = QCoreApplication::applicationDirPath() + "/assistant";
    // If the program's folder was copied with a USB stick, the link to the viewer may be missing or not
    // executable.
    const QString qtViewer = QLibraryInfo::location(QLibraryInfo::BinariesPath) + "/assistant";
    if (!QFileInfo(viewer).isExecutable() && QFileInfo::exists(qtViewer))
        viewer = qtViewer;
    if (!QFileInfo::exists(viewer))
        Common::raise(Common::text("The on-line help viewer \"", viewer.toStdString(),
                                   "\" is missing. Please re-install the Pellix software."));
    // Must come after the old viewer is closed and before the new one starts, which would
    // otherwise read the outdated paths.
    removeOutdatedCopy(m_helpCollectionFile);
    m_helpProcess = std::make_unique<QProcess>();
    m_helpProcess->start(viewer, {"-collectionFile", m_helpCollectionFile, "-enableRemoteControl",
                                  "-stylesheet", Application::directory(Application::Docs) + "/viewer.qss"});
    if (!m_helpProcess->waitForStarted(viewerTimeout))
        Common::raise(Common::text("The help viewer \"", viewer.toStdString(), "\" failed to open!"));
}

} // namespace Ostrel
