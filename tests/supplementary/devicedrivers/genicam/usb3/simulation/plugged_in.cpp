#include "tests/supplementary/devicedrivers/genicam/usb3/simulation/simulated_camera.h"

#include <cstdlib>
#include <sstream>

#include <signal.h>

namespace {

/// For running the program itself with simulated cameras. Load this library before all others, and list the
/// cameras' serial numbers as shown below. Each SIGUSR1 unplugs the first camera, or plugs it in again.
///   SIMULATED_CAMERAS="U3V01 U3V02" LD_PRELOAD=…/libsimulated_usb.so ostrel
[[maybe_unused]] const bool isReady = [] {
    const char* const names = std::getenv("SIMULATED_CAMERAS");
    if (!names)
        return false;
    sigset_t signals;
    sigemptyset(&signals);
    sigaddset(&signals, SIGUSR1);
    // All threads inherit this. Only one of them waits for the signal.
    pthread_sigmask(SIG_BLOCK, &signals, nullptr);

    std::vector<std::shared_ptr<SimulatedCamera>> cameras;
    std::istringstream serials(names);
    for (std::string serial; serials >> serial;) {
        cameras.push_back(std::make_shared<SimulatedCamera>(serial, 640, 480));
        // Send pictures as fast as the camera's clock says. Otherwise, their timestamps would differ more and
        // more from the real time.
        cameras.back()->framePause = std::chrono::microseconds(SimulatedCamera::nanosecondsOfBlock / 1000);
        bus().plug(cameras.back());
    }
    std::thread([=] {
        for (bool isPluggedIn = true;; isPluggedIn = !isPluggedIn) {
            int signal;
            sigwait(&signals, &signal);
            isPluggedIn ? bus().unplug(cameras.front()) : bus().plug(cameras.front());
        }
    }).detach();
    return true;
}();

} // namespace
