/*
 * Runs a calibration dialog from start to end without a person, by feeding it synthetic frames and
 * answering its message boxes. One timer does both jobs, and it keeps ticking in the event loops
 * of the modal boxes while the click that started the calibration is still being handled. Each
 * answered box decides whether the next frames are lit or dark, and is recorded so that tests can
 * compare the messages with the files written. A test calls open() before calibrate(), which
 * returns after the last box has closed.
 */
#include "common/common_qt/nuc_widget.h"

#include "common/data/video_data_type.h"
#include "common/system/file.h"
#include "common/video_processor/nuc_conversion.h"

#include <gmock/gmock.h>

#include <QAbstractButton>
#include <QApplication>
#include <QCheckBox>
#include <QFile>
#include <QFileDialog>
#include <QLineEdit>
#include <QMessageBox>
#include <QPointer>
#include <QPushButton>
#include <QStandardPaths>
#include <QTemporaryDir>
#include <QTimer>

#include <cstring>
#include <utility>

using namespace Common;
using testing::Each;

namespace {

/// A camera with 8 x 2 pixels, and a user who lights or covers it as the dialog requests.
class NucWidgetTest : public testing::Test {
protected:
    NucWidgetTest() {
        QObject::connect(&time, &QTimer::timeout, [this] {
            deliver();
            answer();
        });
        time.start(1);
    }

    void deliver() {
        // The timer can tick before a test has called open().
        if (!dialog)
            return;
        // One byte for each of the 8 x 2 pixels. A covered sensor still reads 10, against 210 in
        // the light.
        std::vector<std::uint8_t> samples = isCovered ? std::vector<std::uint8_t>(16, 10) : light;
        dialog->onFrame(Frame::create(VideoDataType::create(8, 8, 8, 2, format),
                                      Buffer::create(samples.data(), samples.size()), Timestamp(), ++number));
    }
    void answer() {
        auto* box = qobject_cast<QMessageBox*>(QApplication::activeModalWidget());
        // Ticks come every millisecond, so the same box is seen many times but must be recorded
        // and answered once.
        if (!box || box == answered)
            return;
        answered = box;
        // For "Calibration failed!\n\nreason", the message is "Calibration failed!" and the
        // failure is "reason".
        messages += box->text().section('\n', 0, 0);
        failure = box->text().section('\n', 2);
        // Boxes that ask to wait leave the light as it is, so the frames captured after "Cover"
        // stay dark. Any other box lights the sensor again, for example the first one of the next
        // calibration.
        if (!box->text().startsWith("Please wait"))
            isCovered = box->text().startsWith("Cover");
        // This box has just been added, so the size of the list is its number, starting at 1.
        if (cancelsAt == messages.size())
            return box->reject();
        // Standard buttons may contain a mnemonic, as in "&OK", so their texts are searched rather
        // than compared.
        for (QAbstractButton* button : box->buttons())
            if (button->text() == "Capture" || button->text().contains("OK") ||
                button->text().contains("Yes"))
                button->click();
    }
    /// Runs a calibration. Returns the dialog's result, which is `QDialog::Accepted` if the files were
    /// written.
    int calibrate() {
        messages.clear();
        // Without this, a run that fails after a successful one would still return the earlier
        // `Accepted`.
        dialog->setResult(QDialog::Rejected);
        dialog->show();
        // The button is checked right away, so a frame must arrive without waiting for the timer.
        deliver();
        for (auto* button : dialog->findChildren<QPushButton*>())
            if (button->text() == "Calibrate...") {
                EXPECT_TRUE(button->isEnabled());
                // This blocks until the calibration has ended, while the timer answers the boxes.
                button->click();
            }
        return dialog->result();
    }
    void open(const QString& gain, const QString& offset, const QString& defect) {
        dialog = std::make_unique<CommonQt::NUCWidget>(gain, offset, defect, nullptr);
    }
    QString path(const char* name) const { return folder.filePath(name); }
    /// Returns the values after the header.
    std::vector<std::uint16_t> gains() const {
        // The file must exist, with a header followed by 16-bit values. They are copied because
        // the bytes after the header needn't be aligned for 16-bit access.
        const BufferHandle file = File::readBuffer(path("a.gdf").toStdString());
        std::vector<std::uint16_t> words((file->getSize() - sizeof(Nuc::CalibrationHeader)) / 2);
        std::memcpy(words.data(), file->getData(sizeof(Nuc::CalibrationHeader)), 2 * words.size());
        return words;
    }

    const QTemporaryDir folder;
    std::unique_ptr<CommonQt::NUCWidget> dialog;
    QTimer time;
    std::vector<std::uint8_t> light = std::vector<std::uint8_t>(16, 210);
    VideoFormat format = VideoFormat::Monochrome;
    std::uint64_t number = 0;
    bool isCovered = false;
    /// The message box at which the user cancels, starting at 1. If this is 0, the user doesn't cancel.
    int cancelsAt = 0;
    // Becomes null when the box is deleted, so a later box at the same address still counts as
    // new.
    QPointer<QWidget> answered;
    QStringList messages;
    QString failure;
};

const char waitForFrames[] = "Please wait while the frames are being captured";
const char waitForNuc[] = "Please wait while the NUC is being calculated";

TEST_F(NucWidgetTest, CapturesNewFramesForEachCalibration) {
    open(path("a.gdf"), path("a.shf"), path("a.sdf"));
    EXPECT_EQ(calibrate(), QDialog::Accepted);
    EXPECT_EQ(messages.size(), 5);
    // The first message is only counted, not compared.
    EXPECT_EQ(messages.mid(1),
              (QStringList{waitForFrames, "Cover the camera sensor.", waitForFrames, waitForNuc}));
    EXPECT_THAT(gains(), Each(8191));
    QFile defects(path("a.sdf"));
    ASSERT_TRUE(defects.open(QIODevice::ReadOnly));
    EXPECT_EQ(defects.readAll(), "sdf 8 2 0 ");

    // 105 is half the light of the other pixels, so this pixel needs twice their gain. Frames kept
    // from the first run would give 8191 again.
    light[3] = 105;
    EXPECT_EQ(calibrate(), QDialog::Accepted);
    EXPECT_EQ(gains()[3], 2 * 8191);
    EXPECT_EQ(gains()[4], 8191);
}

TEST_F(NucWidgetTest, AddsTheMissingFileExtension) {
    const auto chosen = [this](QString name) {
        open("", path("a.shf"), "");
        QTimer person;
        QObject::connect(&person, &QTimer::timeout, [&] {
            auto* files = qobject_cast<QFileDialog*>(QApplication::activeModalWidget());
            if (!files)
                return;
            EXPECT_EQ(files->labelText(QFileDialog::Accept), "Select");
            // When the dialog opens again, it already contains the name.
            if (!name.isEmpty())
                files->findChild<QLineEdit*>()->setText(folder.filePath(std::exchange(name, {})));
            // `accept` is a protected slot of QFileDialog, but it can be invoked by name.
            QMetaObject::invokeMethod(files, "accept");
        });
        person.start(1);
        for (auto* button : dialog->findChildren<QPushButton*>())
            if (button->toolTip().contains("gain"))
                button->click();
        return dialog->gainFile();
    };
    EXPECT_EQ(chosen("lamp"), path("lamp.gdf"));
    EXPECT_EQ(chosen("lamp.GDF"), path("lamp.GDF"));
    // The dot in "1.5" must not be taken for the start of an extension.
    EXPECT_EQ(chosen("lamp 1.5 m"), path("lamp 1.5 m.gdf"));
    EXPECT_EQ(messages, QStringList());
    // Once the file exists, the question about replacing it appears, and answer() confirms it.
    ASSERT_TRUE(QFile(path("lamp 1.5 m.gdf")).open(QFile::WriteOnly));
    EXPECT_EQ(chosen("lamp 1.5 m"), path("lamp 1.5 m.gdf"));
    EXPECT_EQ(messages, QStringList("lamp 1.5 m.gdf already exists."));
}

TEST_F(NucWidgetTest, SavesFilesWithoutAPathInTheDocumentsFolder) {
    const QByteArray home = qgetenv("HOME");
    // Moves the documents folder into the temporary folder, so it must be set before the location
    // is queried.
    qputenv("HOME", folder.path().toLocal8Bit());
    const QString documents = QStandardPaths::writableLocation(QStandardPaths::DocumentsLocation);
    ASSERT_TRUE(QDir().mkpath(documents));
    open("", "typed.shf", "");
    EXPECT_EQ(calibrate(), QDialog::Accepted);
    EXPECT_EQ(dialog->offsetFile(), documents + "/typed.shf");
    EXPECT_TRUE(QFile::exists(documents + "/typed.shf"));
    qputenv("HOME", home);
}

TEST_F(NucWidgetTest, StaysOpenWhenCalibrationFails) {
    QFile file(path("file"));
    ASSERT_TRUE(file.open(QIODevice::WriteOnly));
    // "file" is a regular file, so nothing can be created below it.
    open(path("file/a.gdf"), "", "");
    EXPECT_EQ(calibrate(), QDialog::Rejected);
    EXPECT_TRUE(dialog->isVisible());
    EXPECT_EQ(messages.last(), "Calibration failed!");
    EXPECT_TRUE(failure.contains(path("file"))) << failure.toStdString();

    // Common file systems allow 255 bytes in a name.
    open("", QString(256, 'x'), "");
    EXPECT_EQ(calibrate(), QDialog::Rejected);
    EXPECT_TRUE(failure.endsWith("is too long.")) << failure.toStdString();

    // The dialog still has the name that is too long, so this also shows that the format is
    // rejected first, before any frames are requested.
    format = VideoFormat::YCbCr422Bt601;
    EXPECT_EQ(calibrate(), QDialog::Rejected);
    EXPECT_EQ(messages, QStringList("Calibration failed!"));
    EXPECT_TRUE(failure.endsWith("not supported.")) << failure.toStdString();
}

TEST_F(NucWidgetTest, CanBeCanceledAtEveryStep) {
    open(path("a.gdf"), path("a.shf"), "");
    for (const int step : {1, 2, 4}) {
        cancelsAt = step;
        EXPECT_EQ(calibrate(), QDialog::Rejected);
        // No further box may appear after the canceled one. In the order expected by the first
        // test, boxes 2 and 4 wait for the lit and the dark frames.
        EXPECT_EQ(messages.size(), cancelsAt);
    }
    EXPECT_FALSE(QFile::exists(path("a.gdf")));
}

TEST_F(NucWidgetTest, CalibratesOnlyIfGainOrOffsetIsSelected) {
    // From here on, the only frame is the one delivered below, which must not enable the button
    // while only a defect file is selected.
    time.stop();
    open("", "", path("a.sdf"));
    const QPushButton* start = nullptr;
    for (const auto* button : dialog->findChildren<QPushButton*>())
        if (button->text() == "Calibrate...")
            start = button;
    deliver();
    EXPECT_FALSE(start->isEnabled());
    for (auto* box : dialog->findChildren<QCheckBox*>())
        if (box->text() == "Offset")
            box->setChecked(true);
    EXPECT_TRUE(start->isEnabled());
}

} // namespace
