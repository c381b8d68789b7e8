/*
 * Compresses frames by run-length coding of 32-bit words, while a test steers and inspects it
 * through one shared `FakeCodec` object. The frame size is the only state kept for each opened
 * filter. `comfSetDataType` must run before frames are compressed or decompressed, because both
 * take their limits from that size, which starts at 0.
 */
#include "tests/modules/fake_codec.h"

#include "common/system/raise.h"
#include "common/system/text.h"

#include <QtGlobal>

#include <cstring>

namespace {

// One entry of the compressed data, copied as it lies in memory. It takes 8 bytes, so it saves
// space only from three equal words on.
struct Run {
    std::uint32_t count;
    std::uint32_t word;
};

/// The object that `comfOpen` returns.
struct Filter {
    std::size_t frameSize = 0;
};

} // namespace

extern "C" {

Q_DECL_EXPORT FakeCodec& fakeCodec() {
    static FakeCodec codec;
    return codec;
}

Q_DECL_EXPORT void qvGetFilterType(char16_t* type) {
    Common::toWide("COMPRESSION_FILTER", type, 256);
}
Q_DECL_EXPORT void qvGetFilterLabel(char16_t* label) {
    Common::toWide("Fake codec", label, 256);
}
Q_DECL_EXPORT void* comfOpen(DeviceDriver::HostHandle host, DeviceDriver::HostCallback callback) {
    fakeCodec().calls.push_back("comfOpen");
    fakeCodec().host = host;
    fakeCodec().callback = callback;
    return fakeCodec().opens ? new Filter : nullptr;
}
Q_DECL_EXPORT void comfClose(void* filter) {
    // The filter is deleted before the possible exception, so its pointer is invalid even if
    // closing throws.
    delete static_cast<Filter*>(filter);
    fakeCodec().calls.push_back("comfClose");
    if (fakeCodec().throwsAtClose)
        Common::raiseUnlogged("comfClose throws.");
}
Q_DECL_EXPORT int comfSetConfig(void*, const void* config) {
    fakeCodec().calls.push_back("comfSetConfig");
    fakeCodec().config = *static_cast<const std::uint8_t*>(config);
    return 1;
}
Q_DECL_EXPORT int comfGetConfig(void*, void* config) {
    *static_cast<std::uint8_t*>(config) = fakeCodec().config;
    return 1;
}
Q_DECL_EXPORT int comfShowDialog(void*, void*) {
    if (fakeCodec().throws)
        Common::raiseUnlogged("comfShowDialog throws.");
    return 5;
}
Q_DECL_EXPORT int comfSetDataType(void* filter, const StreamingDeviceInfo* info) {
    if (fakeCodec().throws)
        Common::raiseUnlogged("comfSetDataType throws.");
    // The format is stored even when the return value rejects it.
    fakeCodec().info = *info;
    static_cast<Filter*>(filter)->frameSize = info->frameSize;
    return info->dataKind == StreamingDeviceInfo::Video && info->rowPadding == 0;
}

Q_DECL_EXPORT int comfCompress(void* filter, const void* source, void* destination, int* length,
                               std::uint64_t, std::uint64_t) {
    // Reports success but leaves the length and the destination as the caller set them.
    if (fakeCodec().storesNothing)
        return 1;
    const std::size_t size = static_cast<Filter*>(filter)->frameSize;
    std::vector<Run> runs;
    for (std::size_t i = 0; i + 4 <= size; i += 4) {
        std::uint32_t word;
        std::memcpy(&word, static_cast<const char*>(source) + i, 4);
        if (runs.empty() || runs.back().word != word)
            runs.push_back({0, word});
        ++runs.back().count;
    }
    // The output may never exceed the frame size. Words A A A B give two runs, 16 bytes for 16,
    // and pass; A A B C give 24 bytes and are refused before anything is written.
    if (runs.size() * sizeof(Run) > size)
        return 0;
    *length = static_cast<int>(runs.size() * sizeof(Run));
    std::memcpy(destination, runs.data(), *length);
    return 1;
}
Q_DECL_EXPORT int comfDecompress(void* filter, const void* source, void* destination, int length,
                                 std::uint64_t, std::uint64_t) {
    std::size_t left = static_cast<Filter*>(filter)->frameSize / 4;
    char* out = static_cast<char*>(destination);
    for (int i = 0; i + int(sizeof(Run)) <= length; i += sizeof(Run)) {
        Run run;
        std::memcpy(&run, static_cast<const char*>(source) + i, sizeof run);
        // Checked before writing, so that a run can't go past the frame. With 4 words, a run of 3
        // leaves 1, and a following run of 2 raises.
        if (run.count > left)
            Common::raiseUnlogged("The frame is damaged.");
        left -= run.count;
        for (; run.count > 0; --run.count, out += 4)
            std::memcpy(out, &run.word, 4);
    }
    return 0; // ignored by the host
}

} // extern "C"
