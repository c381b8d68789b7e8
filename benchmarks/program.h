#pragma once

#include "application/engine/application.h"
#include "application/shell/start_up.h"
#include "application/shell/window_manager.h"

#include <boost/make_shared.hpp>

#include <QApplication>
#include <QTemporaryDir>

#include <cstdio>
#include <cstdlib>
#include <functional>

#include <unistd.h>

/// If there is no screen, starts the benchmark again with a virtual one.
inline void provideScreen(char** argv) {
    if (qEnvironmentVariableIsSet("DISPLAY"))
        return;
    execlp("xvfb-run", "xvfb-run", "-a", "-s", "-screen 0 1920x1080x24", argv[0], argv[1], nullptr);
    std::perror("xvfb-run");
    std::exit(1);
}

/// Measures something in the complete program, which gets a temporary home folder. This is created in the
/// folder that was passed to the benchmark, if any.
inline int measureProgram(int argc, char** argv, const std::function<void(const QString& home)>& measure) {
    using namespace Ostrel;
    provideScreen(argv);
    const QTemporaryDir home(argc > 1 ? QString(argv[1]) + "/XXXXXX" : QString());
    qputenv("HOME", home.path().toLocal8Bit());
    QApplication application(argc, argv);
    nameApplication();
    theApplication = boost::make_shared<Application>();
    initialise();
    measure(home.path());
    theApplication->windowManager()->closeAllWindows();
    QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
    shutDown();
    return 0;
}
