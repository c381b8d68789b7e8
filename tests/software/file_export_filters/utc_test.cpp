/*
 * Writes timestamps with the UTC filter and compares the resulting file byte by byte or at fixed
 * offsets. The helper write() passes the settings as a saved block, runs a whole export and also
 * checks that the filter saves the same block again. The last test limits the file size to see
 * what a failed write leaves behind.
 */
#include "tests/software/file_export_filters/export_filter_test.h"

#include <QDataStream>
#include <QtEndian>

namespace {

struct UtcFilter : ExportFilterTest {
    // The cases list these values by position, so the order of the fields matters.
    struct Settings {
        int format = 0;
        bool frameCount = false;
        bool frameNumbers = false;
        bool microseconds = false;
        int precision = 0;
    };
    QByteArray write(const Settings& settings, const std::vector<std::int64_t>& times) {
        QByteArray block;
        // QDataStream writes big-endian numbers and one byte per bool, which gives 18 bytes here.
        QDataStream stream(&block, QIODevice::WriteOnly);
        stream << qint32(12) << qint16(1) << qint32(settings.format) << settings.frameCount
               << settings.frameNumbers << settings.microseconds << false << qint32(settings.precision);
        const auto filter = open("utc", block);
        EXPECT_TRUE(start(*filter, path("a.utc"), false, nullptr));
        for (const std::int64_t time : times)
            EXPECT_TRUE(filter->writeTimestamp("", std::uint64_t(time), 0));
        // The file is read only after closing, because the number of frames follows the last time.
        EXPECT_TRUE(filter->closeInstance(0));
        QByteArray saved;
        filter->saveSettings(&saved);
        EXPECT_EQ(saved, block);
        return read(path("a.utc"));
    }
};

TEST_F(UtcFilter, WritesTimesAsText) {
    // POSIX reverses the sign: this zone is 2:30 hours ahead of UTC, so format 3 gives 11:00 for
    // 08:30. The C library adopts the change with tzset().
    qputenv("TZ", "XYZ-02:30");
    tzset();
    const struct {
        Settings settings;
        QByteArray text;
    } cases[] = {
        {{1}, "133604082001234560\r\n"},
        {{2}, "05/17/2024 08:30:00:123\r\n"},
        {{2, false, false, true}, "05/17/2024 08:30:00:123:456\r\n"},
        {{3}, "05/17/2024 11:00:00:123\r\n"},
        {{5}, "00133604082001234560\r\n"},
        {{1, true, true}, "1) 133604082001234560\r\n# of Frames: 1\r\n"},
    };
    for (const auto& [settings, text] : cases)
        EXPECT_EQ(write(settings, {time}), text);
    EXPECT_EQ(write({1, true, true}, {1, 2, 3}), "1) 1\r\n2) 2\r\n3) 3\r\n# of Frames: 3\r\n");
}

TEST_F(UtcFilter, WritesTimesInBinaryFormats) {
    EXPECT_EQ(write({0}, {time}).toHex(), "80ca396834a8da01");
    // Three times of 8 bytes are followed by 8 more bytes for the whole file, 32 in all. Frame
    // numbers add nothing per time.
    EXPECT_EQ(write({0, true, true, true, 2}, {1, 2, 3}).size(), 8 * 3 + 8);

    // The times are 400,000 units of 100 ns apart. That is 40 in milliseconds (0), 40,000 in
    // microseconds (1) and 400,000 unconverted (2). The unknown precision 7 counts as 0.
    const std::pair<int, qint64> precisions[] = {{0, 40}, {1, 40'000}, {2, 400'000}, {7, 40}};
    for (const auto& [precision, distance] : precisions) {
        const QByteArray content = write({4, false, false, false, precision}, {time, time + 400'000});
        ASSERT_EQ(content.size(), 176);
        EXPECT_EQ(content.mid(4, 8).toHex(), "80ca396834a8da01");
        EXPECT_EQ(content.mid(12, 8), QByteArray(8, '\0'));
        EXPECT_STREQ(content.constData() + 20, "Written by Lumetra UTC File Filter");
        EXPECT_EQ(qFromLittleEndian<qint64>(content.constData() + 100), distance);
    }
}

TEST_F(UtcFilter, ReportsAFullDisk) {
    const auto filter = open("utc");
    ASSERT_TRUE(start(*filter, path("a.utc"), false, nullptr));
    {
        // The first time fills 8 of 12 bytes, and the second would end at 16. No part of it may
        // remain, so the file must have 8 bytes at the end.
        const FullDisk disk(12);
        EXPECT_TRUE(filter->writeTimestamp("", 1, 0));
        EXPECT_FALSE(filter->writeTimestamp("", 2, 0));
    }
    EXPECT_EQ(reports, QStringList("0 UTC: Failed to write timestamp. File too large"));
    EXPECT_TRUE(filter->closeInstance(0));
    EXPECT_EQ(read(path("a.utc")).size(), 8);
    EXPECT_FALSE(filter->writeTimestamp("", 3, 0));
    EXPECT_FALSE(filter->writeTimestamp("", 3, 1));
}

} // namespace
