/*
 * Checks the ccdata codec through the host's `CompressionFilter`, with 8-bit frames of 64x48
 * pixels. The helpers build frames with or without a leading record, and `open` gives a filter
 * whose data type is already set. The tests compare stored sizes and restored bytes, and read the
 * settings back as hexadecimal text to see how the config block, ccdata.ini and the dialog affect
 * them. The ini file outlives a filter, so the test that writes it also deletes it.
 */
#include "application/engine/hosting/compression_filter.h"

#include "common/data/video_data_type.h"
#include "common/system/profile_file.h"
#include "interfaces/compressed_frame.h"
#include "interfaces/streaming_device_info.h"

#include <gmock/gmock.h>

#include <QAbstractButton>
#include <QApplication>
#include <QDialog>
#include <QTimer>

#include <cstring>

namespace {

constexpr std::uint32_t frameSize = 64 * 48;

/// Returns a frame whose pixels begin with this number.
Common::FrameHandle frame(std::uint32_t firstPixels) {
    const Common::BufferHandle buffer = Common::Buffer::create(frameSize);
    // The fill value isn't 0, so that kept bytes differ from cleared ones.
    std::memset(buffer->getData(), 7, frameSize);
    std::memcpy(buffer->getData(), &firstPixels, sizeof firstPixels);
    return Common::Frame::create(
        Common::VideoDataType::create(8, 64, 64, 48, Common::VideoFormat::Monochrome), buffer,
        Common::Timestamp(77), 5);
}

/// Returns a frame that begins with a record of this size.
Common::FrameHandle compressedFrame(std::uint32_t length) {
    const Common::FrameHandle result = frame(0);
    std::uint8_t* const bytes = result->getBuffer()->getData();
    CompressedFrame record;
    // `length` counts the header too, so it must be at least `headerSize`. The bytes after the
    // record stay 7.
    record.picture = {bytes + CompressedFrame::headerSize, length - CompressedFrame::headerSize};
    record.write(bytes);
    return result;
}

/// A block of settings: its tag, then whether unused bytes are cleared.
QByteArray settings(const CompressionFilter& filter) {
    return QByteArray(reinterpret_cast<const char*>(filter.config()->getData()), 12).toHex();
}

CompressionFilter open(const char* config = nullptr) {
    QByteArray block = QByteArray::fromHex(config);
    block.resize(StreamingDeviceInfo::configSize);
    CompressionFilter filter(0, "ccdata.dll", config ? block.data() : nullptr);
    EXPECT_TRUE(filter.setDataType(frame(0)->getDataType()));
    return filter;
}

TEST(Ccdata, StoresOnlyTheUsedBytesOfCompressedFrames) {
    CompressionFilter filter = open();
    EXPECT_EQ(filter.label(), "ccdata");
    // The last three start with 0, 1279 and 0xffffffff but have no record. All 3072 bytes must be
    // kept, even where the number could pass for a size.
    const std::pair<Common::FrameHandle, std::uint32_t> frames[] = {{compressedFrame(1279), 1279},
                                                                    {compressedFrame(frameSize), frameSize},
                                                                    // cameras that send uncompressed pixels
                                                                    {frame(0), frameSize},
                                                                    {frame(1279), frameSize},
                                                                    {frame(0xffffffff), frameSize}};
    for (const auto& [in, stored] : frames) {
        const Common::FrameHandle compressed = filter.compress(in, true, nullptr);
        ASSERT_EQ(compressed->getBuffer()->getSize(), stored);
        const Common::FrameHandle restored = filter.decompress(compressed);
        EXPECT_EQ(restored->getBuffer()->getSize(), frameSize);
        // Only the stored part is compared, because this test doesn't fix the bytes after it.
        EXPECT_EQ(std::memcmp(restored->getBuffer()->getData(), in->getBuffer()->getData(), stored), 0);
    }
}

TEST(Ccdata, ClearsUnusedBytesIfConfigured) {
    CompressionFilter filter = open("379fe3a401000000");
    const Common::FrameHandle restored =
        filter.decompress(filter.compress(compressedFrame(1000), false, nullptr));
    const std::uint8_t* bytes = restored->getBuffer()->getData();
    // Byte 999 is the last of the 1000-byte record and must survive; clearing starts right after
    // it.
    EXPECT_EQ(bytes[999], 7);
    EXPECT_THAT(std::vector(bytes + 1000, bytes + frameSize), testing::Each(0));
}

TEST(Ccdata, ReadsSettingsFromTheConfigBlockAndTheIniFile) {
    EXPECT_EQ(settings(open()), "379fe3a40000000000000000");
    // Without the right tag, the 1 after it is ignored and the setting stays 0.
    EXPECT_EQ(settings(open("0000000001000000")), "379fe3a40000000000000000");
    EXPECT_EQ(settings(open("379fe3a401000000")), "379fe3a40100000000000000");
    const Common::ProfileFile file("ccdata.ini");
    file.writeText("Settings", "bZeroUnused", "0");
    // The file wins over the block, which asks for 1.
    EXPECT_EQ(settings(open("379fe3a401000000")), "379fe3a40000000000000000");
    std::remove(file.path().c_str());
}

TEST(Ccdata, DialogSavesChangesOnlyWhenAccepted) {
    CompressionFilter filter = open();
    const auto click = [&](const QStringList& buttons) {
        // `showDialog` blocks, so the clicks are queued first and run in the dialog's own event
        // loop. `buttons` still exists then, although it is captured by reference.
        QTimer::singleShot(0, [&] {
            QWidget* dialog = QApplication::activeModalWidget();
            EXPECT_EQ(dialog->windowTitle(), "ccdata Settings");
            for (const QString& text : buttons)
                for (auto* button : dialog->findChildren<QAbstractButton*>())
                    if (button->text().remove('&') == text)
                        button->click();
        });
        return filter.showDialog(nullptr);
    };
    const QString clear = "Clear unused contents of image buffer";
    EXPECT_EQ(click({clear, "Cancel"}), 0);
    EXPECT_EQ(settings(filter), "379fe3a40000000000000000");
    // The cancelled click left the setting off, so a single click turns it on.
    EXPECT_EQ(click({clear, "OK"}), 1);
    EXPECT_EQ(settings(filter), "379fe3a40100000000000000");
}

} // namespace
