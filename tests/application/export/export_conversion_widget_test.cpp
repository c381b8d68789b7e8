/*
 * Drives the dialog for export conversions the way a user does, with one tab for each of two
 * review cameras. The tests put step sequences into a tab, read the resulting format from its
 * label and click buttons. A sequence passes through three stages: the editor in the tab, the
 * check when OK is clicked, and the camera, which receives it from apply(). "Reset" takes a
 * shorter path and changes the camera at once.
 */
#include "application/export/export_conversion_widget.h"

#include "application/editors/conversion_sequence_widget.h"
#include "application/export/single_export_conversion_widget.h"
#include "tests/application/engine/recording/recorded_frames.h"
#include "tests/application/shell/running_program.h"
#include "tests/conversion_steps.h"

#include <gmock/gmock.h>

#include <QLabel>
#include <QPushButton>
#include <QTabWidget>

using namespace Ostrel;
using Common::Conversion::Sequence;
using Common::Conversion::Step;

namespace {

/// Returns a step whose filter rejects all formats.
Sequence rejectingSteps(bool isOn) {
    Step step("test filter");
    step.settings["Mode"] = Bastra::String("Refuse");
    // Decides whether the refusal counts: if true, the output format becomes "Unknown"; if false,
    // the step is skipped and the format stays as recorded.
    step.settings["Visibility"] = isOn;
    return sequenceOf({step});
}

class ExportConversionWidgetTest : public testing::Test {
protected:
    ExportConversionWidgetTest() {
        theApplication->setPerspective(Application::ReviewPerspective, false);
        for (const char* name : {"Left", "Right"}) {
            const auto stream = boost::make_shared<Lumetra::ExportFilter::CameraData>();
            // The set grows with each camera, so "Left" becomes stream 0 and "Right" stream 1.
            stream->stream = int(keys.size());
            stream->name = name;
            stream->dataType = RecordedFrames::dataType();
            keys.insert(program.cameras().addReviewCamera(stream, {}));
        }
        dialog = std::make_unique<ExportConversionWidget>(nullptr, keys);
        dialog->setResult(QDialog::Rejected);
    }

    CameraHandle camera(int stream) {
        // Picks by position in the sorted set, which equals the stream number as long as later
        // cameras get higher keys.
        return program.cameras().reviewCamera(*std::next(keys.begin(), stream));
    }
    QWidget* tab(int index) { return dialog->findChild<QTabWidget*>()->widget(index); }
    void edit(int index, const Sequence& sequence) {
        tab(index)->findChild<ConversionSequenceWidget*>()->setSequence(sequence);
    }
    std::string format(int index) {
        // Cuts off the 15 characters of the prefix, so "Output Format: Unknown" gives "Unknown".
        // Without such a label the result is empty and the comparison in the test fails.
        for (const QLabel* label : tab(index)->findChildren<QLabel*>())
            if (label->text().startsWith("Output Format: "))
                return label->text().mid(15).toStdString();
        return {};
    }
    void click(QWidget* parent, const QString& text) {
        // Searches below `parent` only, because a caption such as "Reset" may occur in several
        // tabs.
        for (QPushButton* button : parent->findChildren<QPushButton*>())
            if (button->text() == text)
                button->click();
    }

    RunningProgram program;
    std::set<CameraKey> keys;
    // Declared last, so that the dialog is destroyed before the program whose cameras it edits.
    std::unique_ptr<ExportConversionWidget> dialog;
};

} // namespace

TEST_F(ExportConversionWidgetTest, AcceptsOnlyValidConversions) {
    const std::string recorded = RecordedFrames::dataType()->toString().c_str();
    EXPECT_EQ(dialog->findChild<QTabWidget*>()->tabText(1), "Right");
    EXPECT_EQ(format(1), recorded);
    for (const Sequence& broken : {rejectingSteps(true), sequenceOf({Step("nowhere")})}) {
        // Cleared in each round, so that the count below covers just the message for this
        // sequence.
        program.questions.shownTexts.clear();
        edit(1, broken);
        EXPECT_EQ(format(1), "Unknown");
        click(dialog.get(), "OK");
        EXPECT_EQ(program.questions.shownTexts.size(), 1);
        EXPECT_EQ(dialog->result(), QDialog::Rejected);
    }

    // A disabled step doesn't matter.
    edit(1, rejectingSteps(false));
    EXPECT_EQ(format(1), recorded);
    click(dialog.get(), "OK");
    EXPECT_EQ(dialog->result(), QDialog::Accepted);
    // OK has closed the dialog, but the camera keeps its empty sequence until apply() is called.
    EXPECT_EQ(camera(1)->exportConversion(), Sequence());
    dialog->apply();
    EXPECT_EQ(camera(1)->exportConversion(), rejectingSteps(false));
    EXPECT_EQ(camera(0)->exportConversion(), Sequence());
}

TEST_F(ExportConversionWidgetTest, ResetAppliesTheReviewConversionImmediately) {
    camera(0)->setConversion(rejectingSteps(false));
    // Gives the two conversions different values after the dialog was built, so "Reset" has to
    // fetch the camera's current review conversion.
    camera(0)->setExportConversion({});
    click(tab(0), "Reset");
    EXPECT_EQ(camera(0)->exportConversion(), rejectingSteps(false));
    EXPECT_EQ(tab(0)->findChild<ConversionSequenceWidget*>()->sequence(), rejectingSteps(false));
}
