/*
 * Provides a filter, a file name and a frame type, and the steps for recording and checking with
 * them. start creates the recording, write adds frames and clearInstances ends it; record does all
 * three for one camera but leaves the file closed. expectFrames needs an open recording and
 * creates each frame anew to compare it, so tests needn't keep what they wrote.
 */
#pragma once

#include "common/system/raise.h"
#include "tests/software/file_export_filters/export_filter_test.h"

/// Records small monochrome frames and reads them back. Each frame's bytes and time depend on its number and
/// stream.
class ReelfileTest : public ExportFilterTest {
protected:
    static constexpr std::uint64_t firstTime = time;
    static constexpr std::uint64_t interval = 10'000;
    // This applies if one block describes all cameras. Four cameras need a second block of 0x24000
    // bytes, which moves the first frame to 0x54000.
    static constexpr std::uint64_t framesBegin = 0xC000 + 0x24000;

    static Common::DataTypeHandle monochrome(std::uint32_t width, std::uint32_t height) {
        return Common::VideoDataType::create(8, width, width, height, Common::VideoFormat::Monochrome);
    }

    bool start(int cameras = 1) {
        const std::size_t count = std::size_t(cameras);
        std::vector<QString> names;
        for (int camera = 0; camera < cameras; ++camera)
            names.push_back(QString("Camera %1").arg(camera));
        return filter->createInstances(file, std::vector(count, type),
                                       std::vector<Common::Conversion::Sequence>(count), names, {});
    }
    Common::FrameHandle frame(std::uint64_t number, unsigned stream = 0) const {
        // The byte wraps around: frame 40 of stream 2 gives 282, which becomes 26. It repeats
        // after 256 frames, but the time still differs.
        return ExportFilterTest::frame(type, char(number * 7 + stream),
                                       std::int64_t(firstTime + number * interval));
    }
    /// Also adds the texts of exceptions to `reports`.
    bool write(std::uint64_t begin, std::uint64_t end, unsigned stream = 0) {
        bool isWritten = true;
        for (std::uint64_t number = begin; number < end; ++number)
            try {
                // The call comes before the flag, so the remaining frames are written even after a
                // failure.
                isWritten = filter->writeFrame({}, frame(number, stream), stream) && isWritten;
            } catch (...) {
                reports << QString::fromStdString(Common::currentExceptionText());
                isWritten = false;
            }
        return isWritten;
    }
    bool record(std::uint64_t frames) { return start() && write(0, frames) && filter->clearInstances(); }

    /// Checks that the open recording has exactly these frames.
    void expectFrames(std::uint64_t count, unsigned stream = 0) const {
        const auto cameras = filter->cameraData();
        ASSERT_TRUE(cameras && cameras->size() > stream);
        EXPECT_EQ((*cameras)[stream]->frameCount, count);
        EXPECT_FALSE(filter->readFrame(int(stream), count));
        // Reads all frames of a short recording, and some frames of a long one.
        for (std::uint64_t number = 0; number < count;
             number += number + 100 < count && number > 10 ? 97 : 1) {
            const auto read = filter->readFrame(int(stream), number);
            ASSERT_TRUE(read) << number;
            const auto written = frame(number, stream);
            ASSERT_EQ(read->getBuffer()->getSize(), written->getBuffer()->getSize());
            ASSERT_EQ(std::memcmp(read->getBuffer()->getData(), written->getBuffer()->getData(),
                                  written->getBuffer()->getSize()),
                      0)
                << number;
            ASSERT_EQ(read->getTimestamp(), written->getTimestamp());
            ASSERT_EQ(read->getFrameNumber(), number);
        }
    }

    const QString file = path("Recording_1.vl");
    // This is used for writing and for comparing, so it must not change in between. The default
    // has 4096 bytes, and such a frame takes 8192 in the file.
    Common::DataTypeHandle type = monochrome(64, 64);
    Lumetra::ExportFilterHandle filter = open("Ostrel_Video_Library");
};

/// A value in the bytes of a file.
template <typename Value>
Value valueAt(const QByteArray& bytes, std::uint64_t offset) {
    Value value{};
    // An offset too close to the end gives zero. Copying also works for offsets that aren't
    // aligned for the type.
    if (offset + sizeof value <= std::uint64_t(bytes.size()))
        std::memcpy(&value, bytes.constData() + offset, sizeof value);
    return value;
}
