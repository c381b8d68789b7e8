/*
 * Checks how `CompressionFilter` loads a compression module, hands it the configuration and image
 * format, and passes frames through it in both directions. The modules are fakes: one records its
 * calls and fails on request, and a bare one lacks the optional functions. Failures while opening,
 * compressing or decompressing raise, whereas those in the dialog, the format check or closing are
 * only logged. The recording fake and the installed `Questions` object are shared by the tests, so
 * each test undoes the changes that it makes to them.
 */
#include "application/engine/hosting/compression_filter.h"

#include "application/engine/hosting/streaming_device.h"
#include "application/engine/questions.h"
#include "tests/log_lines.h"
#include "tests/modules/fake_modules.h"
#include "tests/print_qt.h"
#include "tests/raised_text.h"

#include <gmock/gmock.h>

#include <cstring>
#include <numeric>

using namespace testing;
using Common::VideoDataType;
using Common::VideoFormat;

namespace {

const Common::DataTypeHandle dataType = VideoDataType::create(8, 64, 64, 48, VideoFormat::Monochrome);

// Creates an image that the fake codec can compress, with the same value everywhere, or one that
// it can't, with values that count up and wrap around after 255. The timestamp 77 and the frame
// number 5 are looked up again by the tests.
Common::FrameHandle frame(bool compressible = true) {
    const Common::BufferHandle image = Common::Buffer::create(64 * 48);
    if (compressible)
        std::memset(image->getData(), 9, image->getSize());
    else
        std::iota(image->getData(), image->getData() + image->getSize(), std::uint8_t(0));
    return Common::Frame::create(dataType, image, Common::Timestamp(77), 5);
}

/// Simulates a user who is asked for a missing module and selects the file `found`.
struct Finder : Ostrel::Questions {
    QString found;
    // Points to a variable of the test, because the installed object itself is owned by
    // `Questions`.
    QString* informed;
    Finder(const QString& found, QString* informed) : found(found), informed(informed) {}
    QString findModule(const QString&) override { return found; }
    void inform(const QString&, const QString& text) override { *informed = text; }
};

TEST(CompressionFilter, OpensAndClosesItsModuleAndLogsExceptions) {
    FakeCodec& codec = fakeCodec();
    codec.calls.clear();
    const std::array<std::uint8_t, StreamingDeviceInfo::configSize> configuration{42};
    {
        // The case of the name doesn't matter for finding the module, but `moduleName` returns it
        // as it was given.
        CompressionFilter filter(123, "FAKE_codec.dll", configuration.data());
        EXPECT_EQ(filter.moduleName(), "FAKE_codec.dll");
        EXPECT_EQ(filter.label(), "Fake codec");
        EXPECT_EQ(filter.config()->getSize(), 4096u);
        EXPECT_EQ(filter.config()->getData()[0], 42);
        EXPECT_EQ(filter.showDialog(nullptr), 5);
    }
    EXPECT_EQ(codec.host, 123u);
    EXPECT_EQ(codec.callback, &StreamingDevice::hostCallback);
    // The configuration is handed over right after opening. Closing happens at the end of the
    // block above.
    EXPECT_THAT(codec.calls, ElementsAre("comfOpen", "comfSetConfig", "comfClose"));

    codec.throwsAtClose = true;
    LogLines log;
    // This temporary object is destroyed at the end of the line, so `comfClose` throws inside a
    // destructor. The exception has to be caught and logged there, since leaving a destructor
    // would end the program.
    CompressionFilter(0, "fake_codec.dll", nullptr);
    EXPECT_THAT(log.take(), ElementsAre("ERR Module \"fake_codec.dll\" failed. comfClose throws."));
    codec.throwsAtClose = false;

    CompressionFilter filter(0, "fake_codec.dll", nullptr);
    codec.throws = true;
    // After an exception, the caller gets the same values as from a module that has no such
    // function.
    EXPECT_EQ(filter.showDialog(nullptr), 0);
    EXPECT_FALSE(filter.setDataType(dataType));
    codec.throws = false;
    EXPECT_THAT(log.take(), ElementsAre("ERR Module \"fake_codec.dll\" failed. comfShowDialog throws.",
                                        "ERR Module \"fake_codec.dll\" failed. comfSetDataType throws."));
}

TEST(CompressionFilter, ReportsWhyItsModuleCannotBeOpened) {
    const auto raised = [](const char* module) {
        return raisedText([&] { CompressionFilter(0, module, nullptr); });
    };
    EXPECT_EQ(raised("missing.dll"), "Module \"missing.dll\" cannot be located. ");
    fakeCodec().opens = false;
    EXPECT_EQ(raised("fake_codec.dll"), "Module \"fake_codec.dll\" did not open properly");
    fakeCodec().opens = true;

    QString informed;
    const QString program = QCoreApplication::applicationDirPath();
    // The user is asked because "x.dll" doesn't exist, and then picks a wrong file: two modules of
    // other kinds and one file that is no library. The messages name the module that was wanted,
    // not the selected file.
    const std::pair<QString, const char*> cases[] = {
        {program + "/DeviceDrivers/fake_camera.so",
         "Module \"x.dll\" does not appear to be a compression filter"},
        {program + "/DeviceDrivers/untyped_driver.so",
         "Module \"x.dll\" does not appear to be a compression filter"},
        {"/etc/passwd", "Module \"x.dll\" did not load properly. "},
    };
    for (const auto& [found, text] : cases) {
        Ostrel::Questions::install(std::make_unique<Finder>(found, &informed));
        // Only the beginning is compared, as details from the system may follow.
        EXPECT_THAT(raised("x.dll"), StartsWith(text));
    }
    // Removes the finder before `informed`, to which it points, goes out of scope.
    Ostrel::Questions::install(nullptr);
}

TEST(CompressionFilter, PassesTheImageFormatToItsModule) {
    CompressionFilter filter(0, "fake_codec", nullptr);
    EXPECT_TRUE(filter.setDataType(dataType));
    const StreamingDeviceInfo& info = fakeCodec().info;
    EXPECT_EQ(info.size, StreamingDeviceInfo::blockSize);
    EXPECT_EQ(info.frameSize, 64u * 48);
    EXPECT_EQ(std::uint64_t(info.extensionTag), StreamingDeviceInfo::validExtension);
    // The filter gets only the format, not the other fields.
    EXPECT_EQ(info.entry1Module[0], 0);
    // The module's refusal of a format is passed on as the result.
    EXPECT_FALSE(filter.setDataType(VideoDataType::create(8, 60, 64, 48, VideoFormat::Monochrome)));
    EXPECT_FALSE(filter.setDeviceInfo(nullptr));
}

TEST(CompressionFilter, RestoresCompressedFrames) {
    CompressionFilter filter(0, "fake_codec", nullptr);
    ASSERT_TRUE(filter.setDataType(dataType));
    for (const bool exactCopy : {true, false}) {
        int length = 0;
        const Common::FrameHandle stored = filter.compress(frame(), exactCopy, &length);
        // The 3072 bytes of the uniform image shrink to 8, with or without `exactCopy`.
        EXPECT_EQ(length, 8);
        EXPECT_EQ(stored->getBuffer()->getSize(), 8u);
        // Timestamp and number belong to the frame rather than to the image, so they have to
        // survive both directions.
        EXPECT_EQ(stored->getTimestamp().ticks(), 77);
        EXPECT_EQ(stored->getFrameNumber(), 5u);
        const Common::FrameHandle restored = filter.decompress(stored);
        EXPECT_EQ(restored->getFrameNumber(), 5u);
        EXPECT_EQ(restored->getBuffer()->getSize(), 64u * 48);
        EXPECT_EQ(std::memcmp(restored->getBuffer()->getData(), frame()->getBuffer()->getData(), 64 * 48), 0);
    }
}

TEST(CompressionFilter, ThrowsIfCompressionOrDecompressionFails) {
    CompressionFilter filter(0, "fake_codec", nullptr);
    ASSERT_TRUE(filter.setDataType(dataType));
    EXPECT_EQ(raisedText([&] { filter.compress(frame(false), true, nullptr); }),
              "Module \"fake_codec\" did not compress frame 5.");
    // An uncompressed image isn't valid input for decompression. The module's own message arrives
    // unchanged.
    EXPECT_EQ(raisedText([&] { filter.decompress(frame(false)); }), "The frame is damaged.");

    // An empty result is not a failure. `length` starts at 1 to show that 0 is really written to
    // it.
    fakeCodec().storesNothing = true;
    int length = 1;
    EXPECT_EQ(filter.compress(frame(), true, &length)->getBuffer()->getSize(), 0u);
    EXPECT_EQ(length, 0);
    fakeCodec().storesNothing = false;
}

TEST(CompressionFilter, HandlesAModuleWithoutOptionalFunctions) {
    QString informed;
    // An empty file name stands for a user who selects nothing.
    Ostrel::Questions::install(std::make_unique<Finder>("", &informed));
    CompressionFilter filter(0, "bare_codec", nullptr);
    EXPECT_EQ(filter.label(), "");
    EXPECT_EQ(filter.showDialog(nullptr), 0);
    EXPECT_EQ(informed, "No settings exist for this filter");
    EXPECT_FALSE(filter.setDataType(dataType));
    const auto config = filter.config();
    // Without a configuration, the filter provides a block of zeros in full size.
    EXPECT_THAT(std::vector(config->getData(), config->getData() + 4096), Each(0));
    EXPECT_EQ(raisedText([&] { filter.compress(frame(), true, nullptr); }),
              "Module \"bare_codec\" cannot compress.");

    // The stored data is larger than the frame.
    const auto stored = Common::Frame::create(dataType, Common::Buffer::create(5000), {}, 0);
    // The result has room for all 5000 stored bytes, although an image of this type needs only
    // 3072.
    const auto image = filter.decompress(stored)->getBuffer();
    EXPECT_THAT(std::vector(image->getData(), image->getData() + image->getSize()),
                AllOf(SizeIs(5000), Each(0)));
    Ostrel::Questions::install(nullptr);
}

} // namespace
