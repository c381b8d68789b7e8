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

/// Without a screen the benchmark starts anew on one of its own.
inline void provideScreen(char** argv) {
    if (qEnvironmentVariableIsSet("DISPLAY"))
        return;
    execlp("xvfb-run", "xvfb-run", "-a", "-s", "-screen 0 1920x1080x24", argv[0], argv[1], nullptr);
    std::perror("xvfb-run");
    std::exit(1);
}

/// Measures something in the whole program, which starts with a home of its own: in the folder that
/// the benchmark is given, if any.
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
