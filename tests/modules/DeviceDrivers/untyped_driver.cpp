/// Tells its label, but not what kind of module it is.
extern "C" __attribute__((visibility("default"))) void qvGetFilterLabel(char16_t* label) {
    label[0] = 0;
}
