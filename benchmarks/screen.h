#pragma once

#include <QtGlobal>

#include <cstdio>
#include <cstdlib>

#include <unistd.h>

/// For benchmarks with windows: without a screen the program starts anew on one of its own.
inline void provideScreen(char** argv) {
    if (qEnvironmentVariableIsSet("DISPLAY"))
        return;
    execlp("xvfb-run", "xvfb-run", "-a", "-s", "-screen 0 1920x1080x24", argv[0], argv[1], nullptr);
    std::perror("xvfb-run");
    std::exit(1);
}
