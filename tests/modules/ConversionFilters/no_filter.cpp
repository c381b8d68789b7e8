/// A whole library that offers no filter.
extern "C" __attribute__((visibility("default"))) void somethingElse() {}
