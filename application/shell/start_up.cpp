#include "application/shell/start_up.h"

#include "application/engine/cameras/camera_manager.h"
#include "application/engine/configuration_file.h"
#include "application/engine/library/recordings_manager.h"
#include "application/engine/operation_manager.h"
#include "application/engine/settings.h"
#include "application/shell/first_steps.h"
#include "application/shell/help_viewer.h"
#include "application/shell/keep_awake.h"
#include "application/shell/message_boxes.h"
#include "application/shell/open_dialogs.h"
#include "application/shell/single_application.h"
#include "application/shell/splash_screen.h"
#include "application/shell/window_displays.h"
#include "application/shell/window_manager.h"
#include "application/shell/window_time_line.h"
#include "application/widgets/decimal_comma_filter.h"
#include "application/widgets/help_filter.h"
#include "application/widgets/theme_style.h"
#include "common/system/raise.h"

#include <boost/make_shared.hpp>

#include <QDeadlineTimer>
#include <QFontInfo>
#include <QLocale>
#include <QMoveEvent>
#include <QScreen>
#include <QSessionManager>
#include <QSocketNotifier>
#include <QStyle>
#include <QThread>
#include <QWindow>

#include <cerrno>
#include <clocale>
#include <csignal>
#include <cstdlib>

#include <fcntl.h>
#include <sys/resource.h>
#include <unistd.h>

namespace Ostrel {

namespace {

void raisePriority() {
    // This fails without the necessary permission. The program then runs with normal priority.
    constexpr int high = -10;
    setpriority(PRIO_PROCESS, 0, high);
}

/// Creates the application so that it uses X11 even on a Wayland desktop, because Wayland doesn't let
/// programs place their windows or bring them to the front. If the user has set the environment variables,
/// the user's values are used instead. Programs that this one starts don't inherit the values set here.
std::unique_ptr<SingleApplication> createApplication(int& argc, char** argv) {
    std::vector<const char*> preferred;
    for (const auto& [variable, value] :
         {std::pair("QT_QPA_PLATFORM", "xcb;wayland"), {"GDK_BACKEND", "x11,wayland"}})
        if (!qEnvironmentVariableIsSet(variable) && qputenv(variable, value))
            preferred.push_back(variable);
    // On Wayland, Plasma turns off scaling for X11 programs and only enlarges their fonts. Everything else
    // would stay small, so turn scaling on again for this program.
    constexpr char scaling[] = "QT_AUTO_SCREEN_SCALE_FACTOR";
    const bool isOff = qEnvironmentVariableIsSet("WAYLAND_DISPLAY") && qgetenv(scaling) == "0";
    if (isOff)
        qunsetenv(scaling);
    auto application = std::make_unique<SingleApplication>(argc, argv);
    if (isOff)
        qputenv(scaling, "0");
    for (const char* variable : preferred)
        qunsetenv(variable);
    return application;
}

/// Lays out all windows again whenever the desktop's scale changes. On X11, Qt 5 then converts the position
/// and size of each window to the new scale, but doesn't notify its widgets.
void followDesktopScale() {
    const auto layOutWindows = [] {
        for (QWindow* window : QGuiApplication::topLevelWindows()) {
            QMoveEvent move(window->position(), window->position());
            QCoreApplication::sendEvent(window, &move);
            QResizeEvent resize(window->size(), window->size());
            QCoreApplication::sendEvent(window, &resize);
        }
    };
    const auto followScreen = [layOutWindows](const QScreen* screen) {
        QObject::connect(screen, &QScreen::logicalDotsPerInchChanged, qApp, layOutWindows);
    };
    for (const QScreen* screen : QGuiApplication::screens())
        followScreen(screen);
    QObject::connect(qApp, &QGuiApplication::screenAdded, qApp, followScreen);
}

/// Returns false if another process is already running the program. Its window has then been brought to the
/// front.
bool tryBecomePrimaryInstance(SingleApplication& application) {
    if (!application.isRunning())
        return true;
    if (!application.arguments().contains("-restart")) {
        application.sendMessage({});
        return false;
    }
    const QDeadlineTimer deadline(5000);
    while (application.isRunning() && !deadline.hasExpired())
        QThread::msleep(50);
    return true;
}

/// Blocks all events for windows, so that none of them uses the connection to an X server that has gone away.
class WindowEventBlocker : public QObject {
public:
    WindowEventBlocker() {
        qApp->installEventFilter(this);
        Questions::install(nullptr);
        for (VideoWindow* window : theApplication->windowManager()->videoWindows())
            window->disconnectSignals();
    }
    bool eventFilter(QObject* object, QEvent*) override {
        return object->isWidgetType() || object->isWindowType();
    }
};

/// Called by `exit` if the program has to end immediately, because its X server has gone away or the system
/// requests it. Finishes the recording and writes the settings, but doesn't destroy any objects, because
/// threads are still using them. Does nothing if the program exits normally.
void finishAtExit() {
    if (!theApplication)
        return;
    // If a window uses the X server in spite of this, `exit` is called again. Then end the process
    // immediately.
    std::atexit([] { std::_Exit(1); });
    if (OperationManager* operations = theApplication->operationManager()) {
        const WindowEventBlocker windowEventBlocker;
        operations->stopWaitingForEventName();
        operations->stop(true);
        // Writing a recording in memory can take a while. The system waits for 90 seconds.
        const QDeadlineTimer deadline(80000);
        while (operations->isRecording(0) && !deadline.hasExpired()) {
            // Don't run the event loop, because it would read events from the X server.
            QCoreApplication::sendPostedEvents();
            QThread::msleep(5);
        }
    }
    ConfigurationFile::waitUntilStored();
    std::_Exit(1);
}

int signalPipe[2];

/// Exits when the user logs out, shuts the computer down, presses Ctrl+C or closes the terminal.
void exitOnSignals() {
    if (::pipe2(signalPipe, O_CLOEXEC | O_NONBLOCK) != 0)
        return;
    QObject::connect(new QSocketNotifier(signalPipe[0], QSocketNotifier::Read, qApp),
                     &QSocketNotifier::activated, [] { std::exit(1); });
    for (const int signal : {SIGTERM, SIGINT, SIGHUP}) {
        const auto before = std::signal(signal, [](int) {
            const int error = errno;
            [[maybe_unused]] const ssize_t written = ::write(signalPipe[1], "", 1);
            errno = error;
        });
        // Keep ignoring signals that were ignored before, such as by "nohup".
        if (before == SIG_IGN)
            std::signal(signal, SIG_IGN);
    }
}

/// Ends the program when the user logs out, if the desktop asks its programs first. Nothing is closed when it
/// asks, because the user can still cancel. The end itself arrives as a request to quit while the windows are
/// open.
class SessionEnd : public QObject {
public:
    /// Must be called before any events are processed. Otherwise Qt closes all windows when the desktop asks.
    SessionEnd() {
        QGuiApplication::setFallbackSessionManagementEnabled(false);
        connect(qApp, &QGuiApplication::commitDataRequest, this, [](QSessionManager& session) {
            if (theApplication->isInitialized() && session.allowsInteraction() &&
                !theApplication->windowManager()->canClose())
                session.cancel();
        });
        qApp->installEventFilter(this);
    }
    bool eventFilter(QObject* object, QEvent* event) override {
        if (object != qApp || event->type() != QEvent::Quit)
            return false;
        if (!theApplication->isInitialized()) {
            m_hasEndedDuringStart = true;
            return false;
        }
        const VideoWindow* const control = theApplication->windowManager()->controlWindow();
        if (control && control->isVisible())
            std::exit(1);
        return false;
    }
    /// Returns true if the session ended before the program was initialized. The program has to exit then, as
    /// soon as `finishAtExit` is registered.
    bool hasEndedDuringStart() const { return m_hasEndedDuringStart; }

private:
    bool m_hasEndedDuringStart = false;
};

int run(SingleApplication& application) {
    const SessionEnd sessionEnd;
    auto splash = std::make_unique<SplashScreen>();
    Questions::install(std::make_unique<MessageBoxes>(splash.get()));
    {
        const WaitCursor wait;
        splash->show();
        theApplication->showSplashMessage("Initializing interface", 0);
        // A message box shown during the initialization can be the only window. Closing it must not quit the
        // program.
        QApplication::setQuitOnLastWindowClosed(false);
        initialise();
        // Register this after everything else has been created, because static objects created later would be
        // destroyed before the function is called.
        std::atexit(finishAtExit);
        exitOnSignals();
        if (sessionEnd.hasEndedDuringStart())
            std::exit(1);
        QApplication::setQuitOnLastWindowClosed(true);
        application.setActivationWindow(theApplication->windowManager()->videoWindow(0));
        splash->finishSplash();
        splash.reset();
        if (theApplication->recordSettings().FileSinkSettings.isEmpty())
            theApplication->setDefaultRecordFormat();
    }
    const KeepAwake keepAwake;
    if (!application.hasFailed()) {
        showOverviewWizard(true);
        if (!isOverviewWizardOpen())
            offerFirstCamera();
    }
    return application.hasFailed() ? -1 : application.exec();
}

} // namespace

void nameApplication() {
    QCoreApplication::setOrganizationName("Ventrock Inc.");
    QCoreApplication::setOrganizationDomain("ventrock.example");
    QCoreApplication::setApplicationName("Ostrel");
    QCoreApplication::setApplicationVersion("2.0.5.8");

    // All texts are in English, so numbers always use the same format, even in libraries.
    QLocale::setDefault(QLocale::c());
    std::setlocale(LC_NUMERIC, "C");

    // The icons are designed for a light background, regardless of the desktop's colors.
    QApplication::setStyle(new ThemeStyle);
    QApplication::setPalette(QApplication::style()->standardPalette());
    QApplication::setWindowIcon(QIcon(":/images/icons/ostrel.ico"));
    // There is no font with this name. Use the application's font instead. Its name may only be an alias,
    // such as "Sans Serif", so look up the real one.
    QFont::insertSubstitution("TimesNewRoman", QFontInfo(QApplication::font()).family());
}

void initialise() {
    theApplication->startLog();
    Application::Managers& managers = theApplication->managers();
    managers.window = boost::make_shared<WindowManager>();
    Displays::install(std::make_unique<WindowDisplays>(*managers.window));
    theApplication->createManagers();
    ReviewTimeLine::install(std::make_unique<WindowTimeLine>());
    installHelp(
        [viewer = std::make_shared<HelpViewer>()](const QString& helpId) { viewer->showHelp(helpId); });

    managers.camera->restore();
    managers.window->restoreWindows();
    managers.recordings->loadRecordings();
    managers.operation->connectSignals();
    managers.camera->connectSignals();
    managers.recordings->connectSignals();
    theApplication->setInitialized();
}

void shutDown() {
    theApplication->close();
    installHelp({});
    ReviewTimeLine::install(nullptr);
    Displays::install(nullptr);
    Questions::install(nullptr);
    theApplication.reset();
}

int runApplication(int argc, char** argv) {
    raisePriority();
    // Libraries may write warnings after the program that reads them has exited.
    std::signal(SIGPIPE, SIG_IGN);
    QCoreApplication::setAttribute(Qt::AA_EnableHighDpiScaling);
    QCoreApplication::setAttribute(Qt::AA_UseHighDpiPixmaps);
    // Without this, a scale of 150% would be rounded to 100% or 200%.
    QGuiApplication::setHighDpiScaleFactorRoundingPolicy(Qt::HighDpiScaleFactorRoundingPolicy::PassThrough);
    const std::unique_ptr<SingleApplication> application = createApplication(argc, argv);
    followDesktopScale();
    const OpenDialogs openDialogs;
    const DecimalCommaFilter decimalComma;
    nameApplication();

    theApplication = boost::make_shared<Application>();
    int result = 0;
    try {
        if (tryBecomePrimaryInstance(*application))
            result = run(*application);
    } catch (...) {
        SingleApplication::complain("Ostrel cannot continue due to the following software exception ...\n\n" +
                                    QString::fromStdString(Common::currentExceptionText()));
        result = -1;
    }
    shutDown();
    return result;
}

} // namespace Ostrel
