/// A module that has a label but no type.
extern "C" __attribute__((visibility("default"))) void qvGetFilterLabel(char16_t* label) {
    label[0] = 0;
}
