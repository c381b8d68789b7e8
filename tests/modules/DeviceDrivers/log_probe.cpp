#include "common/system/raise.h"

/// A module that tells what it sees of the log and lets an exception out.

extern "C" __attribute__((visibility("default"))) bool hasLogInstance() {
    return Common::Log::instance() != nullptr;
}

extern "C" __attribute__((visibility("default"))) void raiseFromModule() {
    Common::raise("raised in a module");
}
