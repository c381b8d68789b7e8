/*
 * Tests the wavelet module through CompressionFilter, as the application uses it. A filter is
 * opened with settings, told the image format by setDeviceInfo() or setDataType(), and only then
 * compresses or restores frames. describe() and setFormat() build the format, frameOf() fills a
 * matching frame, and layoutIn() reads the Bayer layout back from the compressed bytes. Errors
 * surface in three ways that are checked separately: a false return value, a raised text and a
 * message of the application.
 */
#include "application/engine/hosting/compression_filter.h"
#include "common/data/video_data_type.h"
#include "interfaces/device_data_type.h"
#include "tests/application/engine/running_application.h"
#include "tests/print_qt.h"
#include "tests/raised_text.h"

#include <gmock/gmock.h>

#include <QApplication>
#include <QComboBox>
#include <QDialog>
#include <QLabel>
#include <QTimer>

#include <array>
#include <cstring>
#include <functional>

using Common::PackType;
using Common::VideoDataType;
using Common::VideoFormat;
using testing::Each;
using testing::ElementsAre;

namespace {

using Bytes = std::vector<std::uint8_t>;

/// Returns a filter with these settings: quality, Bayer type, transform.
CompressionFilter open(std::array<std::uint8_t, 3> settings) {
    // Each setting occupies four bytes with the low byte first, so the three values go to offsets
    // 0, 4 and 8 and the remaining bytes stay 0.
    std::array<std::uint8_t, StreamingDeviceInfo::configSize> config{};
    for (std::size_t i = 0; i < settings.size(); ++i)
        config[4 * i] = settings[i];
    return CompressionFilter(0, "waveletcodec.dll", config.data());
}
// Quality 0 is exact for 8-bit gray and raw frames. Samples deeper than 10 bits and RGB pixels can
// still lose their lowest bits.
constexpr std::array<std::uint8_t, 3> lossless{0, 0, 0};

// Reads the low byte of each setting, which is enough because the values used here are below 256.
std::vector<int> settings(const CompressionFilter& filter) {
    const Common::BufferHandle config = filter.config();
    return {config->getData()[0], config->getData()[4], config->getData()[8]};
}

StreamingDeviceInfo describe(std::uint32_t model, std::uint32_t bytes, std::uint32_t bits,
                             std::uint32_t width, std::uint32_t height) {
    StreamingDeviceInfo info{};
    info.size = StreamingDeviceInfo::blockSize;
    // Assumes rows without padding. Tests that need a mismatch change the fields afterwards.
    info.frameSize = width * height * bytes;
    info.dataKind = StreamingDeviceInfo::Video;
    info.colorModel = model;
    info.width = width;
    info.height = height;
    info.bytesPerPixel = bytes;
    info.bitsPerPixel = bits;
    // Red lies in the lowest byte, as its shift stays 0, followed by green and blue.
    if (model == StreamingDeviceInfo::Rgb) {
        info.redBits = info.greenBits = info.blueBits = 8;
        info.greenShift = 8;
        info.blueShift = 16;
    }
    return info;
}
// The tag has to be set together with the fields, as it marks the extended part of the description
// as valid.
void setFormat(StreamingDeviceInfo& info, VideoFormat format, PackType packType = PackType::None) {
    info.extensionTag = StreamingDeviceInfo::validExtension;
    info.videoFormat = std::uint32_t(format);
    info.packType = std::uint32_t(packType);
}

// The pattern runs on across row ends, so with a width of 64 and three values each row starts at
// another value. The frame number 5 reappears in the error texts below.
Common::FrameHandle frameOf(const StreamingDeviceInfo& info, const Bytes& pattern) {
    const Common::BufferHandle buffer = Common::Buffer::create(info.frameSize);
    for (std::size_t i = 0; i < info.frameSize; ++i)
        buffer->getData()[i] = pattern[i % pattern.size()];
    return Common::Frame::create(dataTypeFromInfo(info), buffer, Common::Timestamp(7), 5);
}
Bytes bytesOf(const Common::FrameHandle& frame) {
    const std::uint8_t* bytes = frame->getBuffer()->getData();
    return {bytes, bytes + frame->getBuffer()->getSize()};
}
/// Returns the Bayer layout that is stored in the trailer.
int layoutIn(const Bytes& stored) {
    // The trailer has 45 bytes and the layout is its byte 8, which leaves 37 bytes from there to
    // the end. The result means something only if the frame was really compressed, since an
    // unchanged frame has no trailer.
    return stored.at(stored.size() - 37);
}

TEST(Waveletcodec, KeepsItsStoredFormatAndDefaultSettings) {
    // Without a configuration the filter starts with quality 4, automatic Bayer type and no
    // transform.
    CompressionFilter filter(0, "waveletcodec.dll", nullptr);
    EXPECT_EQ(filter.label(), "Wavelet");
    EXPECT_THAT(settings(filter), ElementsAre(4, 0, 0));
    const StreamingDeviceInfo info = describe(StreamingDeviceInfo::Monochrome, 1, 8, 64, 64);
    ASSERT_TRUE(filter.setDeviceInfo(&info));
    Bytes expected = {0x44, 0x46, 0x46, 0x46, 6, 0, 0, 0, 0xC4, 0x1A, 0x3F,
                      0x60, 2,    0,    0,    0, 0, 0, 0, 0,    100};
    // These are the same 53 bytes that the codec's own test expects for this frame, so the filter
    // adds nothing around them.
    expected.resize(53);
    EXPECT_EQ(bytesOf(filter.compress(frameOf(info, {100}), true, nullptr)), expected);
}

TEST(Waveletcodec, ChoosesTheBayerLayoutByFormatAndSettings) {
    struct Case {
        std::uint32_t model;
        std::array<std::uint8_t, 3> settings;
        VideoFormat format;
        int layout;
    };
    constexpr auto raw = StreamingDeviceInfo::ColorRaw;
    constexpr auto gray = StreamingDeviceInfo::Monochrome;
    // Raw color frames obey the second setting: 0 derives the layout from the format, while 1 and
    // 2 force it, even against the format. Monochrome frames ignore that setting and obey the
    // third one: 0 means no layout, and 1 derives it, giving 1 if the format names no Bayer
    // pattern.
    const Case cases[] = {
        {raw, {0, 0, 0}, VideoFormat::BayerRggb, 2},  {raw, {0, 0, 0}, VideoFormat::BayerBggr, 2},
        {raw, {0, 0, 0}, VideoFormat::BayerGrbg, 1},  {raw, {0, 1, 0}, VideoFormat::BayerRggb, 1},
        {raw, {0, 2, 0}, VideoFormat::BayerGbrg, 2},  {gray, {0, 0, 0}, VideoFormat::BayerRggb, 0},
        {gray, {0, 2, 0}, VideoFormat::BayerRggb, 0}, {gray, {0, 0, 1}, VideoFormat::BayerRggb, 2},
        {gray, {0, 0, 1}, VideoFormat::Monochrome, 1}};
    for (const Case& c : cases) {
        StreamingDeviceInfo info = describe(c.model, 1, 8, 64, 64);
        setFormat(info, c.format);
        CompressionFilter filter = open(c.settings);
        ASSERT_TRUE(filter.setDeviceInfo(&info));
        const Common::FrameHandle stored = filter.compress(frameOf(info, {9, 7, 1}), true, nullptr);
        EXPECT_EQ(layoutIn(bytesOf(stored)), c.layout) << int(c.format) << ' ' << c.model;
        // Whatever layout was chosen, forced or derived, the frame must return exactly.
        EXPECT_EQ(bytesOf(filter.decompress(stored)), bytesOf(frameOf(info, {9, 7, 1})));
    }

    StreamingDeviceInfo info = describe(raw, 1, 8, 64, 64);
    setFormat(info, VideoFormat::BayerRggb);
    // The pattern is only a placeholder; the loop below overwrites it with an RGGB cell of 200,
    // 100 / 100, 50.
    const Common::FrameHandle frame = frameOf(info, {0});
    for (std::size_t i = 0; i < info.frameSize; ++i)
        frame->getBuffer()->getData()[i] = i / 64 % 2 == 0 ? (i % 2 == 0 ? 200 : 100) : i % 2 == 0 ? 100 : 50;
    // Bayer type 0 finds the layout that fits RGGB and gives 489 bytes. Type 1 forces the other
    // one and gives 1213, which shows that the setting reaches the codec.
    for (const auto& [bayerType, size] : {std::pair<std::uint8_t, int>(0, 489), {1, 1213}}) {
        CompressionFilter filter = open({0, bayerType, 0});
        ASSERT_TRUE(filter.setDeviceInfo(&info));
        int length = 0;
        filter.compress(frame, true, &length);
        EXPECT_EQ(length, size);
    }
}

/// A camera is recorded with its driver's description, but restored with one that is created from the data
/// type.
TEST(Waveletcodec, RestoresFramesUsingOnlyTheirDataType) {
    struct Case {
        std::uint32_t model, bytes, bits;
        Bytes pattern, restored;
    };
    // The second pattern is what remains of the first. 0xABF at 12 bits returns as 0xABC and
    // 0xABFF at 16 bits as 0xABC0, as ten bits are kept, while 0x2BF at 10 bits is exact. In RGB
    // the blue value 60 becomes 59.
    const Case cases[] = {
        {StreamingDeviceInfo::Monochrome, 1, 8, {1, 2, 200}, {1, 2, 200}},
        {StreamingDeviceInfo::Monochrome, 2, 10, {0xBF, 2}, {0xBF, 2}},
        {StreamingDeviceInfo::Monochrome, 2, 12, {0xBF, 0xA}, {0xBC, 0xA}},
        {StreamingDeviceInfo::Monochrome, 2, 16, {0xFF, 0xAB}, {0xC0, 0xAB}},
        {StreamingDeviceInfo::Rgb, 3, 0, {200, 30, 60}, {200, 30, 59}},
        {StreamingDeviceInfo::ColorRaw, 1, 8, {1, 2, 200}, {1, 2, 200}},
        {StreamingDeviceInfo::ColorRaw, 2, 8, {16, 128, 235, 90}, {16, 128, 235, 90}},
    };
    for (const Case& c : cases) {
        const StreamingDeviceInfo info = describe(c.model, c.bytes, c.bits, 72, 48);
        CompressionFilter camera = open(lossless);
        ASSERT_TRUE(camera.setDeviceInfo(&info));
        const Common::FrameHandle stored = camera.compress(frameOf(info, c.pattern), true, nullptr);
        // This filter has the default quality of 4 although the frame was compressed with 0, so
        // restoring must not depend on its own settings.
        CompressionFilter review(0, "waveletcodec.dll", nullptr);
        ASSERT_TRUE(review.setDataType(dataTypeFromInfo(info)));
        Bytes restored = bytesOf(frameOf(info, c.restored));
        // The first byte is always stored unchanged.
        restored[0] = c.pattern[0];
        EXPECT_EQ(bytesOf(review.decompress(stored)), restored) << c.model << ' ' << c.bytes << ' ' << c.bits;
        // The 40 bytes that are left are fewer than the trailer alone has.
        Common::FrameHandle damaged = Common::Frame::create(
            stored->getDataType(), Common::Buffer::create(stored->getBuffer()->getData(), 40),
            Common::Timestamp(7), 5);
        EXPECT_EQ(raisedText([&] { review.decompress(damaged); }), "Frame 5 is damaged. It can't be shown.");
    }
}

TEST(Waveletcodec, RejectsUnsupportedImagesAndReportsInvalidWidths) {
    const RunningApplication application;
    // Each change spoils a single aspect of a valid description. The wrong frame size, for
    // example, is 6144 bytes instead of 4096.
    const std::function<void(StreamingDeviceInfo&)> changes[] = {
        [](auto& info) { info.dataKind = StreamingDeviceInfo::PackedVideo; },
        [](auto& info) { info.rowPadding = 4; },
        [](auto& info) { info.frameSize = 64 * 64 * 3 / 2; },
        [](auto& info) { info.bitsPerPixel = 7; },
        [](auto& info) { info.bytesPerPixel = 4; },
        [](auto& info) { info.height = 0; },
        [](auto& info) { setFormat(info, VideoFormat::Monochrome, PackType::BitwiseLsb); },
        [](auto& info) { setFormat(info, VideoFormat::Yuv420Planar); },
        [](auto& info) {
            setFormat(info, VideoFormat::Monochrome);
            std::strcpy(info.conversionFilters, "h264cvt");
        },
    };
    CompressionFilter filter = open(lossless);
    StreamingDeviceInfo info = describe(StreamingDeviceInfo::Monochrome, 1, 8, 64, 64);
    const Common::FrameHandle frame = frameOf(info, {1});
    for (const auto& change : changes) {
        info = describe(StreamingDeviceInfo::Monochrome, 1, 8, 64, 64);
        // The valid format is accepted again before each change. This proves that the change alone
        // causes the rejection, and that the filter doesn't go on compressing with the format it
        // had before.
        ASSERT_TRUE(filter.setDeviceInfo(&info));
        change(info);
        EXPECT_FALSE(filter.setDeviceInfo(&info)) << &change - changes;
        EXPECT_EQ(raisedText([&] { filter.compress(frame, true, nullptr); }),
                  "Module \"waveletcodec.dll\" did not compress frame 5.");
    }
    // The rejections so far are silent. Only an unsuitable width is worth a message to the user.
    EXPECT_EQ(application.messages(), QStringList());
    // 1004 is 8 * 125 + 4 and so isn't divisible by 8. The second attempt fails too but must not
    // repeat the message.
    info = describe(StreamingDeviceInfo::Monochrome, 1, 8, 1004, 64);
    EXPECT_FALSE(filter.setDeviceInfo(&info));
    EXPECT_FALSE(filter.setDeviceInfo(&info)) << "told once all the same";
    EXPECT_EQ(
        application.messages(),
        QStringList("Unable to compress image. Wavelet compression can only be done on images with widths "
                    "divisible by 8."));
}

/// Returns the texts that the dialog shows, and selects the last entry of each list.
QStringList useDialog(CompressionFilter& filter, bool accepts) {
    QStringList shown;
    // The timer has to be started before showDialog(), which blocks until the dialog is closed.
    // Its event loop then runs the lambda, which finds the dialog as the active modal widget and
    // closes it.
    QTimer::singleShot(0, [&] {
        auto* dialog = qobject_cast<QDialog*>(QApplication::activeModalWidget());
        shown += dialog->windowTitle();
        for (const QLabel* label : dialog->findChildren<QLabel*>())
            shown += label->text();
        for (QComboBox* list : dialog->findChildren<QComboBox*>()) {
            // The text is read before the selection changes, so it shows the setting that the
            // dialog was opened with.
            shown += list->currentText();
            list->setCurrentIndex(list->count() - 1);
        }
        accepts ? dialog->accept() : dialog->reject();
    });
    EXPECT_EQ(filter.showDialog(nullptr), accepts);
    return shown;
}

TEST(Waveletcodec, DialogShowsTheSettingsForTheImageFormat) {
    CompressionFilter filter(0, "waveletcodec.dll", nullptr);
    const QStringList forBayer = {"Wavelet Compression Settings", "Compression Quality",
                                  "Bayer type:", "4 - Default", "Auto-detect"};
    // Without a known image format the dialog offers the Bayer list. Rejecting it discards the
    // entries that useDialog() has selected.
    EXPECT_EQ(useDialog(filter, false), forBayer);
    EXPECT_THAT(settings(filter), ElementsAre(4, 0, 0));

    StreamingDeviceInfo info = describe(StreamingDeviceInfo::ColorRaw, 1, 8, 64, 64);
    ASSERT_TRUE(filter.setDeviceInfo(&info));
    EXPECT_EQ(useDialog(filter, true), forBayer);
    // The last entries are quality 7 and Bayer type 2. The transform isn't offered for raw color
    // frames and keeps its 0.
    EXPECT_THAT(settings(filter), ElementsAre(7, 2, 0));
    // A look at the settings changes nothing else.
    EXPECT_EQ(layoutIn(bytesOf(filter.compress(frameOf(info, {1}), true, nullptr))), 2);

    info = describe(StreamingDeviceInfo::Monochrome, 1, 8, 64, 64);
    ASSERT_TRUE(filter.setDeviceInfo(&info));
    // The dialog opens with quality 7 from the previous round. Monochrome frames get the transform
    // list in place of the Bayer list, so the Bayer type stays at 2 while the transform becomes 1.
    EXPECT_EQ(useDialog(filter, true),
              QStringList({"Wavelet Compression Settings", "Compression Quality",
                           "Pre-Compression Transform:", "7 - Lowest quality", "None"}));
    EXPECT_THAT(settings(filter), ElementsAre(7, 2, 1));
}

} // namespace
