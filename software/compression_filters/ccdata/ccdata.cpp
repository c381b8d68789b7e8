#include "common/system/profile_file.h"
#include "common/system/text.h"
#include "interfaces/compressed_frame.h"
#include "interfaces/compression_filter.h"

#include <QCheckBox>
#include <QDialog>
#include <QDialogButtonBox>
#include <QVBoxLayout>

#include <algorithm>
#include <atomic>
#include <cstring>

namespace {

/// The configuration, as stored in recordings and with cameras.
struct PassThroughConfig {
    static constexpr std::uint32_t validTag = 0xa4e39f37;

    std::uint32_t tag = validTag;
    std::uint32_t bZeroUnused = 0;
};
static_assert(sizeof(PassThroughConfig) == 8);

/// Settings of the filter ccdata. This filter stores frames that the camera itself has compressed. It stores
/// only the record (`CompressedFrame`) at the beginning of the buffer, because the rest has no meaning.
/// Frames with pixels are stored completely.
struct PassThroughState {
    std::uint32_t frameSize = 0;
    /// If this is 1, restoring a frame clears the rest of its buffer. The dialog can change this while other
    /// threads process frames.
    std::atomic<std::uint32_t> zeroUnused = 0;
};

PassThroughState& state(void* filter) {
    return *static_cast<PassThroughState*>(filter);
}

} // namespace

extern "C" {

Q_DECL_EXPORT void qvGetFilterType(char16_t* type) {
    Common::toWide("COMPRESSION_FILTER", type, 256);
}
Q_DECL_EXPORT void qvGetFilterLabel(char16_t* label) {
    Common::toWide("ccdata", label, 256);
}
Q_DECL_EXPORT void qvGetErrorString(void*, char16_t* text) {
    Common::toWide("Unknown Error", text, 256);
}

Q_DECL_EXPORT void* comfOpen(DeviceDriver::HostHandle, DeviceDriver::HostCallback) {
    return new PassThroughState;
}
Q_DECL_EXPORT void comfClose(void* filter) {
    delete &state(filter);
}

Q_DECL_EXPORT int comfGetConfig(void* filter, void* config) {
    const PassThroughConfig stored{.bZeroUnused = state(filter).zeroUnused};
    std::memcpy(config, &stored, sizeof stored);
    return 1;
}
Q_DECL_EXPORT int comfSetConfig(void* filter, const void* config) {
    PassThroughConfig stored;
    std::memcpy(&stored, config, sizeof stored);
    if (stored.tag != PassThroughConfig::validTag)
        stored = {};
    // The value in this file applies to all cameras.
    state(filter).zeroUnused = Common::ProfileFile("ccdata.ini")
                                   .readInt("Settings", "bZeroUnused", std::int32_t(stored.bZeroUnused));
    return 1;
}

Q_DECL_EXPORT int comfSetDataType(void* filter, const StreamingDeviceInfo* info) {
    state(filter).frameSize = info->frameSize;
    return info->dataKind == StreamingDeviceInfo::PackedVideo || info->dataKind == StreamingDeviceInfo::Video;
}

Q_DECL_EXPORT int comfCompress(void* filter, const void* source, void* destination, int* length,
                               std::uint64_t, std::uint64_t) {
    const std::uint32_t frameSize = state(filter).frameSize;
    const auto record = CompressedFrame::read({static_cast<const std::uint8_t*>(source), frameSize});
    const std::size_t size = record ? record->recordSize() : frameSize;
    std::memcpy(destination, source, size);
    *length = static_cast<int>(size);
    return 1;
}
Q_DECL_EXPORT int comfDecompress(void* filter, const void* source, void* destination, int length,
                                 std::uint64_t, std::uint64_t) {
    const std::size_t frameSize = state(filter).frameSize;
    const std::size_t size = std::min<std::size_t>(std::max(length, 0), frameSize);
    if (state(filter).zeroUnused == 1)
        std::memset(static_cast<char*>(destination) + size, 0, frameSize - size);
    std::memcpy(destination, source, size);
    return 1;
}

Q_DECL_EXPORT int comfShowDialog(void* filter, void* parent) {
    QDialog dialog(static_cast<QWidget*>(parent));
    dialog.setWindowTitle("ccdata Settings");
    auto* column = new QVBoxLayout(&dialog);
    auto* zeroUnused = new QCheckBox("Clear unused contents of image buffer");
    zeroUnused->setChecked(state(filter).zeroUnused == 1);
    column->addWidget(zeroUnused);
    auto* buttons = new QDialogButtonBox(QDialogButtonBox::Ok | QDialogButtonBox::Cancel);
    QObject::connect(buttons, &QDialogButtonBox::accepted, &dialog, &QDialog::accept);
    QObject::connect(buttons, &QDialogButtonBox::rejected, &dialog, &QDialog::reject);
    column->addWidget(buttons);
    if (dialog.exec() != QDialog::Accepted)
        return 0;
    state(filter).zeroUnused = zeroUnused->isChecked();
    return 1;
}

} // extern "C"
