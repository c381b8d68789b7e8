#include "tests/supplementary/filefilt/other_program.h"

#include <gmock/gmock.h>
#include <gst/gst.h>

#include <fstream>

#include <sched.h>
#include <sys/mount.h>
#include <unistd.h>

namespace {

/// Gives this process its own shared memory, because other tests use the same names at the same time. This
/// works without any special rights.
bool makeOwnSharedMemory() {
    const auto user = getuid(), group = getgid();
    if (unshare(CLONE_NEWNS) != 0) {
        if (unshare(CLONE_NEWUSER | CLONE_NEWNS) != 0)
            return false;
        std::ofstream("/proc/self/setgroups") << "deny";
        std::ofstream("/proc/self/uid_map") << "0 " << user << " 1";
        std::ofstream("/proc/self/gid_map") << "0 " << group << " 1";
    }
    return mount("none", "/", nullptr, MS_REC | MS_PRIVATE, nullptr) == 0 &&
           mount("none", "/dev/shm", "tmpfs", 0, nullptr) == 0;
}

} // namespace

/// GLib never frees its first table of names, which it creates while it is being loaded. The leak can only be
/// recognized in a complete call stack.
extern "C" __attribute__((visibility("default"))) const char* __asan_default_options() {
    return "fast_unwind_on_malloc=0";
}
extern "C" __attribute__((visibility("default"))) const char* __lsan_default_suppressions() {
    return "leak:ld-linux";
}

int main(int argc, char** argv) {
    testing::InitGoogleMock(&argc, argv);
    if (testing::GTEST_FLAG(list_tests))
        return RUN_ALL_TESTS();
    OtherProgram::isPossible = makeOwnSharedMemory();
    gst_init(nullptr, nullptr);
    for (const char* source : {"/dsvideo.so", "/dsaudio.so"})
        if (!gst_plugin_load_file((SOURCES_FOLDER + std::string(source)).c_str(), nullptr))
            return 1;
    return RUN_ALL_TESTS();
}
