/// A library without a filter.
extern "C" __attribute__((visibility("default"))) void somethingElse() {}
