/*
 * Exports the C functions with which a host creates, configures and runs a filter. `comfOpen`
 * returns the object as an untyped pointer, which the host passes to the other calls until
 * `comfClose` deletes it. Errors take two ways: setting the format and compressing log exceptions
 * and return 0, while decompressing throws if a frame can't be restored.
 */
#include "common/system/raise.h"
#include "common/system/text.h"
#include "software/compression_filters/waveletcodec/wavelet_dialog.h"
#include "software/compression_filters/waveletcodec/wavelet_filter.h"

#include <algorithm>
#include <cstring>

namespace {

// `context` must come from `comfOpen`, because the cast can't check it.
WaveletFilter& filterOf(void* context) {
    return *static_cast<WaveletFilter*>(context);
}

/// If `call` throws, logs the error and returns 0.
template <typename Call>
int guarded(Call call) {
    try {
        // A `bool` becomes 1 or 0, so the host can't distinguish an exception from a refusal. Only
        // the log shows it.
        return call();
    } catch (...) {
        Common::report(Common::Log::Error, Common::currentExceptionText());
        return 0;
    }
}

} // namespace

extern "C" {

Q_DECL_EXPORT void qvGetFilterType(char16_t* type) {
    Common::toWide("COMPRESSION_FILTER", type, 256);
}
Q_DECL_EXPORT void qvGetFilterLabel(char16_t* label) {
    Common::toWide("Wavelet", label, 256);
}
Q_DECL_EXPORT void qvGetErrorString(void*, char16_t* text) {
    *text = 0;
}

Q_DECL_EXPORT void* comfOpen(DeviceDriver::HostHandle host, DeviceDriver::HostCallback callback) {
    return new WaveletFilter(host, callback);
}
Q_DECL_EXPORT void comfClose(void* filter) {
    delete &filterOf(filter);
}

Q_DECL_EXPORT int comfGetConfig(void* filter, void* config) {
    const WaveletConfig current = filterOf(filter).config();
    // The host's buffer must have space for all 12 bytes of the structure.
    std::memcpy(config, &current, sizeof current);
    return 1;
}
Q_DECL_EXPORT int comfSetConfig(void* filter, const void* config) {
    WaveletConfig stored;
    // Copied into a local object, so `config` may have any alignment.
    std::memcpy(&stored, config, sizeof stored);
    filterOf(filter).setConfig(stored);
    return 1;
}
Q_DECL_EXPORT int comfGetFlags() {
    return 0;
}
Q_DECL_EXPORT void comfSetFlags(int) {}

Q_DECL_EXPORT int comfSetDataType(void* filter, const StreamingDeviceInfo* info) {
    return guarded([&] { return filterOf(filter).setDataType(*info); });
}
Q_DECL_EXPORT int comfCompress(void* filter, const void* source, void* destination, int* length,
                               std::uint64_t, std::uint64_t) {
    return guarded([&] {
        return filterOf(filter).compress(static_cast<const std::uint8_t*>(source),
                                         static_cast<std::uint8_t*>(destination), *length);
    });
}
Q_DECL_EXPORT int comfDecompress(void* filter, const void* source, void* destination, int length,
                                 std::uint64_t, std::uint64_t frameNumber) {
    // A negative length becomes an empty span. Without `max`, -1 would turn into the greatest
    // `std::size_t`.
    const std::span stored(static_cast<const std::uint8_t*>(source), std::size_t(std::max(length, 0)));
    // This also fails if no format is set.
    if (!filterOf(filter).restore(stored, static_cast<std::uint8_t*>(destination)))
        Common::raiseUnlogged(Common::text("Frame ", frameNumber, " is damaged. It can't be shown."));
    return 1;
}

/// While the dialog is open, frames are processed with the previous settings.
Q_DECL_EXPORT int comfShowDialog(void* filter, void* parent) {
    WaveletFilter& editedFilter = filterOf(filter);
    WaveletDialog dialog(static_cast<QWidget*>(parent), editedFilter.config(), editedFilter.refreshSource());
    if (dialog.exec() != QDialog::Accepted)
        return 0;
    // The dialog only edits a copy, so canceling leaves the filter's settings as they were.
    editedFilter.setConfig(dialog.config());
    return 1;
}

} // extern "C"
