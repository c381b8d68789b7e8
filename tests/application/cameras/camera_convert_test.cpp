/*
 * Tests the page on which a camera's conversion steps are edited, in a complete running program.
 * The fixture adds one camera and builds the page for it. The tests then change the steps through
 * the editor, the camera or the page's buttons, and compare what the editor and the camera hold
 * afterwards. Calibration opens a modal dialog, so whatever should happen inside it must be queued
 * before the click that opens it.
 */
#include "application/cameras/camera_convert.h"

#include "application/cameras/camera_window.h"
#include "application/cameras/video_area.h"
#include "application/editors/conversion_sequence_widget.h"
#include "application/engine/operation_manager.h"
#include "application/shell/right_pane.h"
#include "common/common_qt/nuc_widget.h"
#include "tests/application/engine/recording/recorded_frames.h"
#include "tests/application/shell/running_program.h"
#include "tests/conversion_steps.h"
#include "tests/modules/fake_modules.h"
#include "tests/wait_for.h"

#include <gmock/gmock.h>

#include <QApplication>
#include <QPushButton>
#include <QTimer>

using namespace Ostrel;
using Common::Conversion::Sequence;
using Common::Conversion::Step;

namespace {

class CameraConvertTest : public testing::Test {
protected:
    CameraConvertTest() { page.connectSignals(); }

    QPushButton& button(const QString& text) {
        for (QPushButton* button : page.findChildren<QPushButton*>())
            if (button->text() == text)
                return *button;
        // Throws because a reference can't express that nothing was found. The test then fails
        // with this text.
        throw std::runtime_error("no button");
    }
    /// Opens the calibration dialog, calls `whileDialogIsOpen`, and closes the dialog with `result`.
    void calibrate(int result, const std::function<void()>& whileDialogIsOpen) {
        // Queued before the click, because the click returns only after the dialog has closed. The
        // timer fires in the dialog's own event loop. For the same reason, the lambda may refer to
        // the parameters.
        QTimer::singleShot(0, [&] {
            auto* dialog = qobject_cast<CommonQt::NUCWidget*>(QApplication::activeModalWidget());
            ASSERT_TRUE(dialog);
            whileDialogIsOpen();
            dialog->done(result);
        });
        button("Non-Uniformity").click();
    }

    // The order of these members matters. Each one is built from those above it, and the page is
    // destroyed before the program.
    RunningProgram program;
    const CameraKey key = program.addCamera("Left");
    const CameraHandle camera = program.cameras().camera(key);
    CameraConvert page{camera, program.control().rightPane()->videoArea()};
    ConversionSequenceWidget& editor = *page.findChild<ConversionSequenceWidget*>();
};

} // namespace

TEST_F(CameraConvertTest, KeepsTheEditorAndTheCameraInSync) {
    int changes = 0;
    QObject::connect(camera.get(), &Camera::sigConversionChanged, [&] { ++changes; });
    const Sequence steps = sequenceOf({Step("test filter")});
    editor.setSequence(steps);
    EXPECT_EQ(camera->conversion(), steps);
    EXPECT_EQ(changes, 1);
    // The other direction: the camera changes and the editor follows. A total of 2 shows that the
    // editor's update isn't written back to the camera as a further change.
    camera->setConversion({});
    EXPECT_EQ(editor.sequence(), Sequence());
    EXPECT_EQ(changes, 2);

    // Puts a step back first, so that Reset has something to replace even if the default is an
    // empty sequence.
    camera->setConversion(steps);
    button("Reset").click();
    EXPECT_EQ(editor.sequence(), camera->defaultConversion());
}

TEST_F(CameraConvertTest, KeepsTheCorrectionUntilANewCalibrationIsAccepted) {
    // The button isn't necessarily enabled at once. Its tool tip is printed if it stays disabled.
    ASSERT_TRUE(waitFor([this] { return button("Non-Uniformity").isEnabled(); }))
        << button("Non-Uniformity").toolTip().toStdString();
    Step correction("nuccvt");
    correction.settings["Gain"] = Bastra::String("/tmp/gain.gdf");
    correction.settings["Dark Level"] = 5;
    const Step other("test filter");
    const Sequence before = sequenceOf({correction, other});
    camera->setConversion(before);

    // The camera keeps its correction during the calibration, because the program could end suddenly.
    const auto isCorrected = [&] { EXPECT_EQ(camera->conversion(), before); };
    calibrate(QDialog::Rejected, isCorrected);
    EXPECT_EQ(camera->conversion(), before);

    calibrate(QDialog::Accepted, isCorrected);
    // An accepted calibration keeps the gain and the dark level, adds the two missing settings as
    // empty strings, and moves the correction from the first place to the last.
    correction.settings["Offset"] = Bastra::String();
    correction.settings["Sensor Defect"] = Bastra::String();
    EXPECT_EQ(camera->conversion(), sequenceOf({other, correction}));
}

TEST_F(CameraConvertTest, UpdatesItsButtonsForTheFrameTypeAfterAReview) {
    QPushButton& updated = button("Non-Uniformity");
    const auto isUpdated = [&] { return !updated.toolTip().isEmpty(); };
    // An empty tool tip serves as a marker: it gets a text again when the page updates the button.
    updated.setToolTip({});
    ASSERT_TRUE(waitFor(isUpdated)) << "not even at first";
    for (const auto perspective : {Application::ReviewPerspective, Application::RecordPerspective}) {
        theApplication->setPerspective(perspective, false);
        QCoreApplication::processEvents();
    }
    updated.setToolTip({});
    // The signal is emitted by hand with the data type of the recorded frames. A buffer of one
    // byte is enough, as no picture is needed here.
    const auto frame = Common::Frame::create(RecordedFrames::dataType(), Common::Buffer::create(1), {}, 0);
    emit program.control().rightPane()->videoArea()->cameraWindow(key)->sigFrameReceived(key, frame,
                                                                                         Operation::None);
    EXPECT_TRUE(waitFor(isUpdated));
}
