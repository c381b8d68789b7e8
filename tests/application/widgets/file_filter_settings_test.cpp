/*
 * Checks the form that edits the settings of an export filter, both on its own and inside the
 * filter's dialog. The filter is a fake that records its calls, and the tests look at the
 * "setSetting" calls among them to see when values are really written. Editing a field writes
 * nothing. Values reach the filter when the form is applied or the dialog is accepted.
 */
#include "application/widgets/file_filter_settings.h"

#include "application/shell/generic_file_filter_dialog.h"
#include "application/shell/message_boxes.h"
#include "tests/application/engine/running_application.h"
#include "tests/modules/fake_export_filter.h"
#include "tests/mouse_input.h"
#include "tests/raised_text.h"

#include <gmock/gmock.h>

#include <boost/make_shared.hpp>

#include <QApplication>
#include <QCheckBox>
#include <QComboBox>
#include <QDoubleSpinBox>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>
#include <QTest>
#include <QTimer>

using namespace Ostrel;
using namespace testing;

namespace {

class FileFilterSettingsTest : public Test {
protected:
    FileFilterSettingsTest() {
        // The fake is shared by all tests, so it is reset before the wrapper can call it.
        fakeExportFilter.reset();
        Questions::install(std::make_unique<MessageBoxes>(nullptr));
        filter = boost::make_shared<ExportFilterWrapper>(
            "Fake", Application::modulePath(Application::FileFilter, "fake_export_filter", false),
            theApplication.get(), Operation::Export);
    }
    ~FileFilterSettingsTest() override { Questions::install(nullptr); }

    /// Returns the settings that were written into the filter.
    static std::vector<std::string> written() {
        // Taking the calls also clears the record, so each check sees only what was written since
        // the previous one.
        std::vector<std::string> calls = fakeExportFilter.takeCalls();
        std::erase_if(calls, [](const std::string& call) { return !call.starts_with("setSetting"); });
        return calls;
    }
    static QPushButton* button(const QWidget& parent, const QString& text) {
        for (QPushButton* button : parent.findChildren<QPushButton*>())
            if (button->text() == text)
                return button;
        return nullptr;
    }
    /// Opens the filter's dialog and calls `whileOpen`. Returns true if the dialog was accepted.
    bool configure(const std::function<void(QWidget& dialog)>& whileOpen) const {
        // configure() blocks while the dialog is open, so the callback is queued first. It has to
        // close the dialog, or configure() doesn't return.
        QTimer::singleShot(0, [&] { whileOpen(*QApplication::activeModalWidget()); });
        return filter->configure(nullptr);
    }

    // Declared before the filter, so the application exists when the filter is created and
    // outlives it.
    const RunningApplication application;
    ExportFilterWrapper::Handle filter;
};

} // namespace

TEST_F(FileFilterSettingsTest, HasAnEditorForEachType) {
    FileFilterSettings form(filter, false);
    QStringList labels;
    for (const QLabel* label : form.findChildren<QLabel*>())
        labels += label->text();
    // Underscores in setting names are shown as spaces, as in "Include_Header". "Count" has no
    // range and therefore no range label.
    EXPECT_THAT(labels, UnorderedElementsAre("Level", "Range: 0 to 10", "Mode", "Include Header", "Scale",
                                             "Range: 0.00 to 1.00", "Title", "Count"));
    EXPECT_EQ(form.findChild<QComboBox*>()->currentText(), "Slow");
    form.findChild<QComboBox*>()->setCurrentIndex(1);
    form.findChild<QCheckBox*>()->setChecked(false);
    form.findChild<QDoubleSpinBox*>()->setValue(0.25);
    // A QDoubleSpinBox is not a QSpinBox, so this finds only the editors of "Level" and "Count".
    const QList<QSpinBox*> numbers = form.findChildren<QSpinBox*>();
    ASSERT_EQ(numbers.size(), 2);
    // Scrolling the form with the wheel must not change a value under the mouse pointer.
    EXPECT_FALSE(takesWheel(*numbers[0]) || takesWheel(*form.findChild<QComboBox*>()));
    // Above the maximum, so the editor limits it to 10, which "Apply" then writes.
    numbers[0]->setValue(11);
    EXPECT_EQ(numbers[1]->maximum(), 99);
    EXPECT_THAT(written(), IsEmpty());

    button(form, "Apply")->click();
    EXPECT_THAT(written(), ElementsAre("setSetting(Level, 10)", "setSetting(Mode, 1)",
                                       "setSetting(Include_Header, false)", "setSetting(Scale, 0.25)",
                                       "setSetting(Title, Title)", "setSetting(Count, 12)"));
    // Only puts the default values back into the editors, for example 5 instead of 10 for "Level".
    // They are written by the next apply().
    button(form, "Default")->click();
    EXPECT_THAT(written(), IsEmpty());
    form.apply();
    EXPECT_THAT(written(),
                ElementsAre("setSetting(Level, 5)", "setSetting(Mode, 0)", "setSetting(Include_Header, true)",
                            "setSetting(Scale, 0.5)", "setSetting(Title, Title)", "setSetting(Count, 12)"));
}

TEST_F(FileFilterSettingsTest, ThrowsIfTheFilterHasNoSettings) {
    fakeExportFilter.results["settingNames"] = false;
    EXPECT_EQ(raisedText([&] { FileFilterSettings(filter, false); }), "Filter has no settings.");
}

TEST_F(FileFilterSettingsTest, WritesSettingsOnlyIfTheDialogIsAccepted) {
    const auto setLevel = [](QWidget& dialog, int level) {
        // Inside the dialog, "OK" and "Cancel" decide whether values are written, so the form's
        // own button is hidden.
        EXPECT_FALSE(button(dialog, "Apply")->isVisible());
        dialog.findChild<QSpinBox*>()->setValue(level);
    };
    EXPECT_FALSE(configure([&](QWidget& dialog) {
        setLevel(dialog, 7);
        button(dialog, "Cancel")->click();
    }));
    EXPECT_FALSE(configure([&](QWidget& dialog) {
        setLevel(dialog, 7);
        dialog.close();
    }));
    EXPECT_THAT(written(), IsEmpty());
    // Pressing Enter clicks "OK", not the first button of the form.
    EXPECT_TRUE(configure([&](QWidget& dialog) {
        setLevel(dialog, 7);
        QTest::keyClick(dialog.findChild<QSpinBox*>(), Qt::Key_Return);
    }));
    EXPECT_THAT(written(), Contains("setSetting(Level, 7)"));
}
