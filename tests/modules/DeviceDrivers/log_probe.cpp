#include "common/system/raise.h"

/// A module that reports whether it has a log, and throws an exception to its caller.

extern "C" __attribute__((visibility("default"))) bool hasLogInstance() {
    return Common::Log::instance() != nullptr;
}

extern "C" __attribute__((visibility("default"))) void raiseFromModule() {
    Common::raise("raised in a module");
}
