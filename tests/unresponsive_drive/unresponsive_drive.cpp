#include "tests/unresponsive_drive/unresponsive_drive.h"

#include <array>
#include <atomic>
#include <chrono>
#include <cstdlib>
#include <cstring>
#include <fstream>
#include <mutex>
#include <thread>
#include <utility>

#include <dlfcn.h>
#include <execinfo.h>
#include <signal.h>
#include <sys/syscall.h>
#include <unistd.h>

namespace {

struct Drive {
    std::atomic<bool> isWatched = false;
    std::atomic<bool> isUnresponsive = false;
    /// True if the library was loaded into the program itself. The callers are printed then.
    bool isProgram = false;
    char folder[4096] = {};
    /// True for the descriptors of files on the drive.
    std::array<std::atomic<bool>, 65536> files{};

    std::mutex mutex;
    std::vector<std::string> calls;
};

/// Never destroyed, because files are closed until the very end of the process.
Drive& drive() {
    static auto* const one = new Drive;
    return *one;
}

bool isBelow(const char* path) {
    // Check this first, because the folder's name is set before `isWatched`.
    if (!path || !drive().isWatched)
        return false;
    const std::size_t length = std::strlen(drive().folder);
    return std::strncmp(path, drive().folder, length) == 0 && (path[length] == '/' || path[length] == 0);
}

bool isBelow(int file) {
    return file >= 0 && std::size_t(file) < drive().files.size() && drive().files[std::size_t(file)];
}

std::string nameOf(const char* path) {
    return path;
}

std::string nameOf(int file) {
    char path[4096] = {};
    return ::readlink(("/proc/self/fd/" + std::to_string(file)).c_str(), path, sizeof path - 1) > 0 ? path
                                                                                                    : "";
}

void printCallers(int = 0) {
    void* callers[40];
    ::backtrace_symbols_fd(callers, ::backtrace(callers, 40), STDERR_FILENO);
}

template <typename File>
void call(const char* function, File file) {
    if (!isBelow(file))
        return;
    if (::gettid() != ::getpid()) {
        while (drive().isUnresponsive)
            std::this_thread::sleep_for(std::chrono::milliseconds(10));
        return;
    }
    const std::string text = std::string(function) + ' ' + nameOf(file) + '\n';
    const std::lock_guard lock(drive().mutex);
    drive().calls.push_back(text.substr(0, text.size() - 1));
    if (!drive().isProgram)
        return;
    [[maybe_unused]] const auto written = ::write(STDERR_FILENO, text.data(), text.size());
    printCallers();
}

int opened(int file, bool isThere) {
    if (file >= 0 && std::size_t(file) < drive().files.size())
        drive().files[std::size_t(file)] = isThere;
    return file;
}

template <typename Function>
Function* next(const char* name) {
    return reinterpret_cast<Function*>(::dlsym(RTLD_NEXT, name));
}

} // namespace

// These functions replace those of the C library. They have different names in C++, because the headers of
// the C library already declare the original ones.

#define HELD(result, name, parameters, arguments, place)                                                     \
    extern "C" result held_##name parameters __asm__(#name);                                                 \
    result held_##name parameters {                                                                          \
        static const auto real = next<result parameters>(#name);                                             \
        call(#name, place);                                                                                  \
        return real arguments;                                                                               \
    }
#define HELD_OPEN(name, parameters, arguments)                                                               \
    extern "C" int held_##name parameters __asm__(#name);                                                    \
    int held_##name parameters {                                                                             \
        static const auto real = next<int parameters>(#name);                                                \
        call(#name, path);                                                                                   \
        return opened(real arguments, isBelow(path));                                                        \
    }

HELD_OPEN(open, (const char* path, int flags, unsigned mode), (path, flags, mode))
HELD_OPEN(open64, (const char* path, int flags, unsigned mode), (path, flags, mode))
HELD_OPEN(__open_2, (const char* path, int flags), (path, flags))
HELD_OPEN(__open64_2, (const char* path, int flags), (path, flags))
HELD_OPEN(openat, (int folder, const char* path, int flags, unsigned mode), (folder, path, flags, mode))
HELD_OPEN(openat64, (int folder, const char* path, int flags, unsigned mode), (folder, path, flags, mode))

HELD(void*, opendir, (const char* path), (path), path)
HELD(int, stat, (const char* path, void* status), (path, status), path)
HELD(int, stat64, (const char* path, void* status), (path, status), path)
HELD(int, lstat, (const char* path, void* status), (path, status), path)
HELD(int, lstat64, (const char* path, void* status), (path, status), path)
HELD(int, statx, (int folder, const char* path, int flags, unsigned mask, void* status),
     (folder, path, flags, mask, status), path)
HELD(int, statvfs, (const char* path, void* status), (path, status), path)
HELD(int, statvfs64, (const char* path, void* status), (path, status), path)
HELD(int, statfs64, (const char* path, void* status), (path, status), path)
HELD(int, access, (const char* path, int mode), (path, mode), path)
HELD(int, mkdir, (const char* path, unsigned mode), (path, mode), path)
HELD(int, rmdir, (const char* path), (path), path)
HELD(int, unlink, (const char* path), (path), path)
HELD(int, remove, (const char* path), (path), path)
HELD(int, rename, (const char* path, const char* name), (path, name), path)
HELD(int, renameat2, (int from, const char* path, int to, const char* name, unsigned flags),
     (from, path, to, name, flags), path)
HELD(char*, realpath, (const char* path, char* result), (path, result), path)

HELD(ssize_t, read, (int file, void* data, std::size_t size), (file, data, size), file)
HELD(ssize_t, __read_chk, (int file, void* data, std::size_t size, std::size_t bufferSize),
     (file, data, size, bufferSize), file)
HELD(ssize_t, pread64, (int file, void* data, std::size_t size, long offset), (file, data, size, offset),
     file)
HELD(ssize_t, pread, (int file, void* data, std::size_t size, long offset), (file, data, size, offset), file)
HELD(ssize_t, __pread64_chk, (int file, void* data, std::size_t size, long offset, std::size_t bufferSize),
     (file, data, size, offset, bufferSize), file)
HELD(ssize_t, __pread_chk, (int file, void* data, std::size_t size, long offset, std::size_t bufferSize),
     (file, data, size, offset, bufferSize), file)
HELD(ssize_t, write, (int file, const void* data, std::size_t size), (file, data, size), file)
HELD(ssize_t, pwrite, (int file, const void* data, std::size_t size, long offset), (file, data, size, offset),
     file)
HELD(ssize_t, pwrite64, (int file, const void* data, std::size_t size, long offset),
     (file, data, size, offset), file)
HELD(int, fstat, (int file, void* status), (file, status), file)
HELD(int, fstat64, (int file, void* status), (file, status), file)
HELD(int, flock, (int file, int operation), (file, operation), file)
HELD(int, ftruncate, (int file, long size), (file, size), file)
HELD(int, ftruncate64, (int file, long size), (file, size), file)
HELD(int, fsync, (int file), (file), file)
HELD(int, fdatasync, (int file), (file), file)

extern "C" int held_close(int file) __asm__("close");
int held_close(int file) {
    static const auto real = next<int(int)>("close");
    call("close", file);
    opened(file, false);
    return real(file);
}

UnresponsiveDrive::UnresponsiveDrive(const std::string& folder) {
    folder.copy(drive().folder, sizeof drive().folder - 1);
    drive().folder[folder.size()] = 0;
    const std::lock_guard lock(drive().mutex);
    drive().calls.clear();
    drive().isWatched = true;
    // Some files on the drive may already be open.
    for (int file = 0; file < 1024; ++file)
        opened(file, isBelow(nameOf(file).c_str()));
    drive().isUnresponsive = true;
}

UnresponsiveDrive::~UnresponsiveDrive() {
    drive().isWatched = drive().isUnresponsive = false;
}

std::vector<std::string> UnresponsiveDrive::callsOfMainThread() {
    const std::lock_guard lock(drive().mutex);
    return drive().calls;
}

namespace {

/// Prints the call stack of the main thread if it has been waiting for another thread for some time. The wait
/// in its event loop is different and doesn't count.
void watchMainThread() {
    const std::string path = "/proc/self/task/" + std::to_string(::getpid()) + '/';
    const auto lineOf = [&](const char* name, const std::string& start) {
        std::ifstream file(path + name);
        std::string line;
        while (std::getline(file, line) && !line.starts_with(start)) {
        }
        return line;
    };
    ::signal(SIGUSR2, printCallers);
    std::string switches;
    for (int times = 0;; std::this_thread::sleep_for(std::chrono::milliseconds(20))) {
        const bool waits = !lineOf("syscall", std::to_string(SYS_futex) + ' ').empty();
        const std::string previousSwitches =
            std::exchange(switches, lineOf("status", "voluntary_ctxt_switches"));
        times = waits && switches == previousSwitches ? times + 1 : 0;
        if (times != 15)
            continue;
        const std::string_view text = "The main thread stands.\n";
        [[maybe_unused]] const auto written = ::write(STDERR_FILENO, text.data(), text.size());
        ::syscall(SYS_tgkill, ::getpid(), ::getpid(), SIGUSR2);
    }
}

/// Allows this library to be used with the program itself. It must be loaded before the program's other
/// libraries. The signal SIGUSR1 makes the drive unresponsive, or responsive again. All calls of the main
/// thread on this drive are printed with their callers. The main thread's call stack is also printed if it is
/// waiting for another thread, because that one may be waiting for the drive.
///   SILENT_DRIVE=/tmp/recordings LD_PRELOAD=…/libunresponsive_drive.so ostrel
[[maybe_unused]] const bool isReady = [] {
    const char* const folder = std::getenv("SILENT_DRIVE");
    if (!folder)
        return false;
    sigset_t signals;
    sigemptyset(&signals);
    sigaddset(&signals, SIGUSR1);
    // All threads inherit this mask, so that only the thread below receives the signal.
    pthread_sigmask(SIG_BLOCK, &signals, nullptr);
    std::strncpy(drive().folder, folder, sizeof drive().folder - 1);
    drive().isProgram = drive().isWatched = true;
    std::thread([=] {
        for (int signal; sigwait(&signals, &signal) == 0;)
            drive().isUnresponsive = !drive().isUnresponsive;
    }).detach();
    std::thread(watchMainThread).detach();
    return true;
}();

} // namespace
