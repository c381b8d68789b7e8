#include "tests/supplementary/devicedrivers/dshowcam/simulation/simulated_webcam.h"

#include <cstdlib>
#include <thread>

#include <signal.h>

namespace {

/// Simulates webcams for the program itself, which must load this library before all others.
/// `SIMULATED_WEBCAMS` is the number of webcams that are plugged in. Each SIGUSR1 unplugs the first one, or
/// plugs it in again. Each SIGUSR2 stops its pictures, or lets them continue.
///   SIMULATED_WEBCAMS=2 LD_PRELOAD=…/libsimulated_webcam.so ostrel
[[maybe_unused]] const bool isReady = [] {
    const char* const count = std::getenv("SIMULATED_WEBCAMS");
    if (!count)
        return false;
    sigset_t signals;
    sigemptyset(&signals);
    sigaddset(&signals, SIGUSR1);
    sigaddset(&signals, SIGUSR2);
    // All threads inherit this, so that only the thread below receives the signals.
    pthread_sigmask(SIG_BLOCK, &signals, nullptr);

    const auto first = std::make_shared<SimulatedWebcam>();
    const bool startsPluggedIn = std::atoi(count) > 0;
    if (startsPluggedIn)
        plug(0, first);
    for (int i = 1; i < std::atoi(count); ++i)
        plug(i, std::make_shared<SimulatedWebcam>("usb-0000:00:14.0-" + std::to_string(i + 1)));
    std::thread([=] {
        for (bool isPluggedIn = startsPluggedIn, deliversNoFrames = false;;) {
            int signal;
            sigwait(&signals, &signal);
            if (signal == SIGUSR2)
                first->setDeliversNoFrames(deliversNoFrames = !deliversNoFrames);
            else if ((isPluggedIn = !isPluggedIn))
                plug(0, first);
            else
                unplug(0);
        }
    }).detach();
    return true;
}();

} // namespace
