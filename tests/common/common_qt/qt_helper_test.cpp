/*
 * Checks small helpers for texts, cursors, signals and icons. The guards for cursors and signals
 * are tested by scope: each block creates one, looks at the global or object state, and looks
 * again after the guard is gone. The icon test builds its own file in memory, so that the sizes in
 * it are known.
 */
#include "common/common_qt/qt_helper.h"
#include "tests/print_qt.h"

#include <gtest/gtest.h>

#include <QBuffer>
#include <QCursor>
#include <QDataStream>
#include <QFile>
#include <QGuiApplication>
#include <QImage>
#include <QTemporaryDir>
#include <QTextDocument>

using namespace CommonQt;

namespace {

TEST(QtHelper, FormatsByteSizes) {
    // The unit is chosen before rounding, so one byte less than 1 GB is shown as 1024.0 MB.
    // Negative sizes count as unsigned: -1 is 2^64 - 1, and divided by 2^40 that rounds to
    // 16777216 TB.
    const struct {
        qint64 bytes;
        int decimals;
        const char* text;
    } cases[] = {
        {0, 1, "0"},
        {512, 1, "0.5 KB"},
        {1536, 2, "1.50 KB"},
        {1048576, 0, "1 MB"},
        {1073741823, 1, "1024.0 MB"},
        {1073741824, 1, "1.0 GB"},
        {1099511627776, 1, "1.0 TB"},
        {-1, 0, "16777216 TB"},
    };
    for (const auto& [bytes, decimals, text] : cases)
        EXPECT_EQ(byteSizeText(bytes, decimals), text) << bytes;
}

TEST(QtHelper, ShowsMarkupInToolTipsAsPlainText) {
    EXPECT_EQ(plainToolTip("Gain < 3 & Top"), "Gain < 3 & Top");
    const QString markup = "Cam<img src=/dev/zero>\nTop";
    QTextDocument shown;
    // Interprets the result as rich text, as a tool tip does. The tag must come out as text
    // instead of an image.
    shown.setHtml(plainToolTip(markup));
    EXPECT_EQ(shown.toPlainText(), "Cam<img src=/dev/zero>\nTop");
}

TEST(QtHelper, RestoresThePreviousOverrideCursor) {
    const auto shape = [] {
        const QCursor* cursor = QGuiApplication::overrideCursor();
        // `LastCursor` stands for no override here.
        return cursor ? cursor->shape() : Qt::LastCursor;
    };
    {
        const OverrideCursor wait(Qt::WaitCursor);
        {
            const OverrideCursor arrow(Qt::ArrowCursor);
            EXPECT_EQ(shape(), Qt::ArrowCursor);
        }
        EXPECT_EQ(shape(), Qt::WaitCursor);
    }
    EXPECT_EQ(shape(), Qt::LastCursor);
}

TEST(QtHelper, BlocksSignalsOfAllDescendants) {
    QObject root;
    auto* child = new QObject(&root);
    auto* grandchild = new QObject(child);
    // Blocked before the guard exists, yet expected to be unblocked after it: the guard doesn't
    // restore the earlier state of descendants.
    grandchild->blockSignals(true);
    {
        const SignalBlocker blocker(&root, true);
        EXPECT_TRUE(root.signalsBlocked() && child->signalsBlocked() && grandchild->signalsBlocked());
    }
    EXPECT_FALSE(root.signalsBlocked() || child->signalsBlocked() || grandchild->signalsBlocked());
    {
        // Without the second argument, only the object itself is blocked. A null object is
        // accepted.
        const SignalBlocker blocker(&root), none(nullptr, true);
        EXPECT_TRUE(root.signalsBlocked() && !child->signalsBlocked());
    }
}

/// Returns an icon file with one image for each size.
QByteArray iconFile(const QList<int>& sizes) {
    QByteArray file, pictures;
    QDataStream header(&file, QIODevice::WriteOnly);
    header.setByteOrder(QDataStream::LittleEndian);
    header << quint16(0) << quint16(1) << quint16(sizes.size());
    for (const int size : sizes) {
        QImage image(size, size, QImage::Format_RGB32);
        image.fill(Qt::red);
        QByteArray png;
        QBuffer buffer(&png);
        image.save(&buffer, "PNG");
        // Each entry takes 16 bytes after a header of 6, and ends with the position of its
        // picture. With three sizes, the first picture starts at 6 + 48 = 54, and the next one
        // follows directly after it. The position is written before the picture is appended, since
        // it counts only the earlier ones.
        header << quint8(size) << quint8(size) << quint16(0) << quint16(1) << quint16(32)
               << quint32(png.size()) << quint32(6 + 16 * sizes.size() + pictures.size());
        pictures += png;
    }
    return file + pictures;
}

TEST(QtHelper, LoadsTheMatchingSizeFromAnIconFile) {
    const QTemporaryDir folder;
    const QString path = folder.filePath("icon.ico");
    QFile file(path);
    ASSERT_TRUE(file.open(QIODevice::WriteOnly));
    file.write(iconFile({16, 32, 48}));
    // Writes the buffered data to the disk before the file is read by its path.
    file.close();
    for (const int size : {16, 32, 48})
        EXPECT_EQ(pixmapFromIconFile(path, size).width(), size);
    EXPECT_TRUE(pixmapFromIconFile(folder.filePath("missing.ico"), 16).isNull());
}

} // namespace
