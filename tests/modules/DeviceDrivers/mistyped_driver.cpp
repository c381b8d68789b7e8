#include <QtGlobal>

#include <algorithm>
#include <iterator>

/// A module whose type only begins like that of a driver.

extern "C" {

Q_DECL_EXPORT void qvGetFilterType(char16_t* type) {
    static constexpr char16_t text[] = u"STREAMING_DEVICE_2";
    std::copy_n(text, std::size(text), type);
}
Q_DECL_EXPORT void qvGetFilterLabel(char16_t*) {}

} // extern "C"
