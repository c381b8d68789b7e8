/*
 * Puts simulated webcams in the place of the system's video device files by defining `open`,
 * `close`, `ioctl` and `mmap`. Opening such a path creates an `OpenWebcam`, which is entered in a
 * table under its descriptor; later calls find it there, and other calls go on to the system.
 * `plug` and `unplug` decide which device files exist. Changes to a webcam happen under the common
 * mutex and are passed on to its openings, so that waiting programs notice them.
 */
#include "tests/supplementary/devicedrivers/dshowcam/simulation/simulated_webcam.h"

#include "tests/supplementary/devicedrivers/dshowcam/simulation/open_webcam.h"

#include <algorithm>
#include <array>
#include <cerrno>
#include <cstdarg>
#include <cstdlib>
#include <cstring>

#include <fcntl.h>
#include <sys/syscall.h>
#include <unistd.h>

namespace {

/// The open webcams by file descriptor. All other descriptors belong to the system.
std::array<std::atomic<OpenWebcam*>, 1024> openWebcams;

// The map is created at the first call, because `plug` may run while static objects of other files
// are still being initialized.
std::map<int, std::shared_ptr<SimulatedWebcam>>& pluggedIn() {
    static std::map<int, std::shared_ptr<SimulatedWebcam>> webcams;
    return webcams;
}

// Runs without the mutex for any descriptor of the program, hence the atomic entries. Numbers
// outside the table, such as the -1 of anonymous mappings, belong to the system.
OpenWebcam* openWebcam(int descriptor) {
    return descriptor >= 0 && std::size_t(descriptor) < openWebcams.size() ? openWebcams[descriptor].load()
                                                                           : nullptr;
}

void setTimersOf(const SimulatedWebcam& webcam) {
    for (const auto& open : openWebcams) {
        OpenWebcam* const each = open;
        if (!each || &each->webcam() != &webcam)
            continue;
        // The time must be simulated first, since the timer depends on whether a buffer is filled.
        each->makeUpForTime();
        each->setTimer();
    }
}

constexpr char nodes[] = "/dev/video";

int openNode(const char* path, int flags) {
    const std::lock_guard lock(OpenWebcam::mutex);
    // The node is the number after the prefix: "/dev/video2" yields 2.
    const auto found = pluggedIn().find(std::atoi(path + std::strlen(nodes)));
    if (found == pluggedIn().end() || found->second->isForbidden) {
        errno = found == pluggedIn().end() ? ENOENT : EACCES;
        return -1;
    }
    // Without `O_NONBLOCK`, fetching waits for a picture instead of returning EAGAIN.
    auto* const webcam = new OpenWebcam(found->second, !(flags & O_NONBLOCK));
    openWebcams.at(webcam->descriptor()) = webcam;
    return webcam->descriptor();
}

} // namespace

// The list is sorted by id, as `describeControl` requires. A control can name another one that
// locks it at a certain value. At first the white balance temperature, exposure time and focus are
// locked, because their automatic modes are on.
std::vector<SimulatedWebcam::Control> SimulatedWebcam::usualControls() {
    constexpr std::uint32_t number = V4L2_CTRL_TYPE_INTEGER, aSwitch = V4L2_CTRL_TYPE_BOOLEAN,
                            list = V4L2_CTRL_TYPE_MENU, title = V4L2_CTRL_TYPE_CTRL_CLASS;
    return {
        {V4L2_CID_USER_CLASS, title, "User Controls", 0, 0, 0},
        {V4L2_CID_BRIGHTNESS, number, "Brightness", 0, 255, 128},
        {V4L2_CID_AUTO_WHITE_BALANCE, aSwitch, "White Balance, Automatic", 0, 1, 1},
        {V4L2_CID_DO_WHITE_BALANCE, V4L2_CTRL_TYPE_BUTTON, "Do White Balance", 0, 0, 0},
        {V4L2_CID_POWER_LINE_FREQUENCY,
         list,
         "Power Line Frequency",
         0,
         2,
         1,
         0,
         0,
         {"Disabled", "50 Hz", "60 Hz"}},
        {V4L2_CID_WHITE_BALANCE_TEMPERATURE, number, "White Balance Temperature", 2800, 6500, 4000,
         V4L2_CID_AUTO_WHITE_BALANCE, 1},
        {V4L2_CID_CAMERA_CLASS, title, "Camera Controls", 0, 0, 0},
        {V4L2_CID_EXPOSURE_AUTO,
         list,
         "Auto Exposure",
         0,
         3,
         V4L2_EXPOSURE_APERTURE_PRIORITY,
         0,
         0,
         {nullptr, "Manual Mode", nullptr, "Aperture Priority Mode"}},
        {V4L2_CID_EXPOSURE_ABSOLUTE, number, "Exposure Time, Absolute", 3, 2047, 250, V4L2_CID_EXPOSURE_AUTO,
         V4L2_EXPOSURE_APERTURE_PRIORITY},
        {V4L2_CID_FOCUS_ABSOLUTE, number, "Focus, Absolute", 0, 250, 0, V4L2_CID_FOCUS_AUTO, 1},
        {V4L2_CID_FOCUS_AUTO, aSwitch, "Focus, Automatic Continuous", 0, 1, 1},
    };
}

void SimulatedWebcam::setDeliversNoFrames(bool deliversNoFrames) {
    const std::lock_guard lock(OpenWebcam::mutex);
    m_deliversNoFrames = deliversNoFrames;
    setTimersOf(*this);
}

void SimulatedWebcam::fail() {
    const std::lock_guard lock(OpenWebcam::mutex);
    for (const auto& open : openWebcams) {
        OpenWebcam* const each = open;
        if (each && &each->webcam() == this)
            each->fail();
    }
}

// The openings fail before the modes are replaced, because `fail` still calculates due pictures
// with the old rate. A stored mode that isn't in the new list then gives way to the new one,
// unless the webcam takes any size.
void SimulatedWebcam::changeSignal(const Mode& mode) {
    const std::lock_guard lock(OpenWebcam::mutex);
    fail();
    modes = {mode};
}

void SimulatedWebcam::send(std::uint64_t pictures) {
    const std::lock_guard lock(OpenWebcam::mutex);
    // Demands add up and aren't reset by a start, so pictures can be sent before the program
    // starts streaming.
    m_demanded += pictures;
    setTimersOf(*this);
}

// The webcam must have the control, because the result of the search isn't checked. The cast is
// needed for the search, which changes nothing.
int SimulatedWebcam::controlValue(std::uint32_t id) const {
    const std::lock_guard lock(OpenWebcam::mutex);
    return const_cast<SimulatedWebcam*>(this)->control(id)->value;
}

int SimulatedWebcam::input() const {
    const std::lock_guard lock(OpenWebcam::mutex);
    return int(m_input);
}

// Returns 0 until a program has read or set the standard of the current input.
v4l2_std_id SimulatedWebcam::standard() const {
    const std::lock_guard lock(OpenWebcam::mutex);
    const auto chosen = m_standards.find(m_input);
    return chosen == m_standards.end() ? 0 : chosen->second;
}

SimulatedWebcam::Control* SimulatedWebcam::control(std::uint32_t id) {
    const auto found =
        std::find_if(controls.begin(), controls.end(), [id](const Control& each) { return each.id == id; });
    return found == controls.end() ? nullptr : &*found;
}

void plug(int node, const std::shared_ptr<SimulatedWebcam>& webcam) {
    const std::lock_guard lock(OpenWebcam::mutex);
    webcam->m_isUnplugged = false;
    // Remembers the controls, so that `unplug` can undo what programs change.
    webcam->m_presets = webcam->controls;
    pluggedIn()[node] = webcam;
}

void unplug(int node) {
    const std::lock_guard lock(OpenWebcam::mutex);
    // The extracted entry keeps the webcam alive until the end of the function, even if nothing
    // else refers to it. An unknown node is ignored.
    const auto removed = pluggedIn().extract(node);
    if (removed.empty())
        return;
    SimulatedWebcam& webcam = *removed.mapped();
    webcam.m_isUnplugged = true;
    // Settings are lost as if the device had no power. The empty mode makes the first one apply
    // again.
    webcam.controls = webcam.m_presets;
    webcam.m_mode = {};
    webcam.m_input = 0;
    webcam.m_standards.clear();
    // The timers of the openings expire now, so a waiting program wakes up and gets ENODEV.
    setTimersOf(webcam);
}

// These functions replace those of the C library.

extern "C" {

int open(const char* path, int flags, ...) {
    if (std::strncmp(path, nodes, std::strlen(nodes)) == 0)
        return openNode(path, flags);
    va_list arguments;
    va_start(arguments, flags);
    // The third argument may be read only if the caller had to pass it. `O_TMPFILE` consists of
    // several bits, one of them shared with `O_DIRECTORY`, so all must be compared.
    const bool makesFile = (flags & O_CREAT) || (flags & O_TMPFILE) == O_TMPFILE;
    const mode_t mode = makesFile ? va_arg(arguments, mode_t) : 0;
    va_end(arguments);
    return static_cast<int>(syscall(SYS_openat, AT_FDCWD, path, flags, mode));
}
// Programs built for large files call this name instead.
int open64(const char* path, int flags, ...) __attribute__((alias("open")));

int close(int descriptor) {
    OpenWebcam* const webcam = openWebcam(descriptor);
    if (!webcam)
        return static_cast<int>(syscall(SYS_close, descriptor));
    const std::lock_guard lock(OpenWebcam::mutex);
    // The entry goes first, because the system can reuse the number as soon as the destructor has
    // closed it.
    openWebcams[descriptor] = nullptr;
    delete webcam;
    return 0;
}

int ioctl(int descriptor, unsigned long code, ...) {
    va_list arguments;
    va_start(arguments, code);
    void* const argument = va_arg(arguments, void*);
    va_end(arguments);
    OpenWebcam* const webcam = openWebcam(descriptor);
    if (!webcam)
        return static_cast<int>(syscall(SYS_ioctl, descriptor, code, argument));
    // `request` returns the error itself, whereas callers of `ioctl` expect -1 and `errno`.
    const int error = webcam->request(code, argument);
    if (error == 0)
        return 0;
    errno = error;
    return -1;
}

void* mmap(void* address, std::size_t size, int protection, int flags, int descriptor, off_t offset) {
    if (OpenWebcam* const webcam = openWebcam(descriptor))
        return webcam->map(address, size, protection, flags, offset);
    return reinterpret_cast<void*>(syscall(SYS_mmap, address, size, protection, flags, descriptor, offset));
}
void* mmap64(void*, std::size_t, int, int, int, off_t) __attribute__((alias("mmap")));

} // extern "C"
