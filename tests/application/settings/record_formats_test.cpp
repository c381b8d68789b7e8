/*
 * Tests the form for one recording format and the tabbed widget that holds up to two of them.
 * Tests put formats into the application settings with store(), operate the combo boxes, check
 * boxes and buttons as a user would, and then compare either the settings that the form returns or
 * the names that storedFormats() reads back from the application. A form knows its position in the
 * stored list, which starts at 0, while messages and tab titles count from 1.
 */
#include "application/settings/file_sink_settings_widget.h"

#include "application/engine/configuration_file.h"
#include "application/settings/record_formats_widget.h"
#include "application/settings/settings_viewer.h"
#include "application/shell/right_pane.h"
#include "tests/application/recordings/library/library_test.h"
#include "tests/mouse_input.h"

#include <QAction>
#include <QCheckBox>
#include <QComboBox>
#include <QPointer>
#include <QPushButton>
#include <QTabWidget>
#include <QToolButton>

using namespace Ostrel;
using namespace testing;

namespace {

// The combo box is searched for this exact text, and the same name is stored in the settings.
constexpr char native[] = "Ostrel Video Library";

// Takes the first child with exactly this text, hidden ones included. A missing button throws, so
// the test fails with a message instead of using a null pointer.
template <typename Button>
Button& button(const QWidget& parent, const QString& text) {
    for (Button* button : parent.findChildren<Button*>())
        if (button->text() == text)
            return *button;
    throw std::runtime_error("no such button");
}

class RecordFormatsTest : public LibraryTest {
protected:
    // Keeps the stored order, so the result also shows the position of each format. An empty list
    // gives an empty string.
    static QString storedFormats() {
        QStringList formats;
        for (const FileSink::Settings& format : theApplication->recordSettings().FileSinkSettings)
            formats += format.format;
        return formats.join(", ");
    }
    // Replaces the whole list through the application settings, so that forms which are already
    // open are notified as well.
    void store(const QVector<FileSink::Settings>& formats) const {
        change([&](Application::Settings& settings) { settings.Record.FileSinkSettings = formats; });
    }
};

/// Creates a new form for each filter.
struct Forms : TestQuestions {
    using TestQuestions::TestQuestions;
    // The new form has no parent yet. Its object name is what the test searches for to count the
    // forms that a widget holds.
    QWidget* settingsForm(ExportFilterWrapper&, bool) override {
        auto* form = new QWidget;
        form->setObjectName("FormatsOwn");
        return form;
    }
};

} // namespace

TEST_F(RecordFormatsTest, OffersOnlyOptionsThatTheFormatSupports) {
    FileSinkSettingsWidget form(0);
    int changes = 0;
    QObject::connect(&form, &FileSinkSettingsWidget::sigChanged, [&] { ++changes; });
    form.setSettings({native, path("Here")});
    EXPECT_EQ(changes, 0);

    // A disabled box can still be checked: bitmap needs one file per frame, so the user sees the
    // option but can't turn it off.
    struct Box {
        bool isEnabled, isChecked;
        bool operator==(const Box&) const = default;
    };
    struct Case {
        const char* format;
        Box applyConversion, oneFile;
    };
    // The order matters. Native follows tiff to show that both options are cleared again, and utc
    // follows native to show that the conversion comes back.
    const Case cases[] = {
        {native, {false, false}, {false, false}}, {"bitmap", {true, true}, {false, true}},
        {"tiff", {true, true}, {true, true}},     {native, {false, false}, {false, false}},
        {"utc", {true, true}, {false, false}},
    };
    for (const Case& expected : cases) {
        form.findChild<QComboBox*>()->setCurrentText(expected.format);
        const auto box = [&](const char* text) {
            const auto& box = button<QCheckBox>(form, text);
            return Box{box.isEnabled(), box.isChecked()};
        };
        EXPECT_EQ(box("Apply Conversion"), expected.applyConversion) << expected.format;
        EXPECT_EQ(box("One Frame Per File"), expected.oneFile) << expected.format;
        const FileSink::Settings settings = form.settings();
        EXPECT_EQ(settings.format, expected.format);
        EXPECT_EQ(settings.applyConversion, expected.applyConversion.isChecked);
        EXPECT_EQ(settings.oneFramePerFile, expected.oneFile.isChecked);
    }
    // There are five cases but four changes, as the first one selects the format that the form
    // already has.
    EXPECT_EQ(changes, 4);

    // The chosen options aren't replaced with the defaults of a new format.
    form.setSettings({native, path("Here")});
    form.setSettings({"tiff", path("Here")});
    EXPECT_EQ(form.settings(), (FileSink::Settings{"tiff", path("Here")}));
}

TEST_F(RecordFormatsTest, RejectsAFormatThatIsAlreadySelected) {
    store({{native, path("A")}, {"tiff", path("A")}});
    // This form edits the second format, so the native format at position 0 belongs to another
    // form.
    FileSinkSettingsWidget form(1);
    form.setSettings({"tiff", path("A")});
    int changes = 0;
    QObject::connect(&form, &FileSinkSettingsWidget::sigChanged, [&] { ++changes; });
    form.findChild<QComboBox*>()->setCurrentText(native);
    EXPECT_THAT(messages,
                ElementsAre("Recording format \"Ostrel Video Library\" is already selected as Format 1."));
    // The refused choice is undone in the box too, otherwise it would differ from the stored
    // format.
    EXPECT_EQ(form.findChild<QComboBox*>()->currentText(), "tiff");

    auto& browse = button<QPushButton>(form, "Browse");
    program.questions.folder = path("A");
    // Remembers a place for this folder under its path without the first character. Browsing to
    // the folder again has to drop the entry even though the path stays the same.
    ConfigurationFile("Drives").setValue(path("A").mid(1), path("A"));
    browse.click();
    EXPECT_FALSE(ConfigurationFile("Drives").contains(path("A").mid(1))) << "it may lie elsewhere now";
    // An empty answer leaves the folder as it was and isn't reported as a change.
    program.questions.folder.clear();
    browse.click();
    EXPECT_EQ(changes, 0);
    program.questions.folder = path("B");
    browse.click();
    EXPECT_EQ(changes, 1);
    EXPECT_EQ(form.settings(), (FileSink::Settings{"tiff", path("B")}));
}

TEST_F(RecordFormatsTest, ShowsTheSettingsFormOfTheRecordingFilter) {
    Questions::install(std::make_unique<Forms>(program.questions));
    store({{"tiff", path("A")}});
    FileSinkSettingsWidget form(0);
    form.setSettings({"tiff", path("A")});
    // A QPointer becomes null when its widget is deleted, so it can tell later whether the old
    // form is gone.
    const QPointer<QWidget> first = form.findChild<QWidget*>("FormatsOwn");
    ASSERT_TRUE(first);
    store({{"tiff", path("B")}});
    // Widgets released with deleteLater() live until the event loop handles their deletion. No
    // loop runs here, so these events are sent by hand.
    QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
    EXPECT_FALSE(first);
    EXPECT_EQ(form.findChildren<QWidget*>("FormatsOwn").size(), 1);

    // A format without a form of its own has a dialog, or no settings.
    Questions::install(std::make_unique<TestQuestions>(program.questions));
    for (const char* format : {"tiff", "None"}) {
        store({{format, path("A")}});
        form.setSettings({format, path("A")});
        // The form is never shown, so isVisible() would be false for both formats. isHidden()
        // tells whether the button itself was hidden.
        EXPECT_EQ(button<QPushButton>(form, "Configure...").isHidden(), QString(format) == "None");
    }
}

TEST_F(RecordFormatsTest, AllowsAtMostTwoFormats) {
    store({{native, path("A")}});
    program.control().rightPane()->setPage(RightPane::ApplicationSettings);
    auto& viewer = *program.control().rightPane()->settingsViewer();
    viewer.findChild<QTabWidget*>()->setCurrentIndex(1);
    auto& formats = *viewer.findChild<RecordFormatsWidget*>();
    // Tab widgets are nested: the outer one of the viewer switches settings pages, and this inner
    // one has a tab for each format.
    auto& tabs = *formats.findChild<QTabWidget*>();
    const auto action = [&](const char* text) -> QAction& {
        for (QAction* action : formats.findChildren<QAction*>())
            if (action->text() == text)
                return *action;
        throw std::runtime_error("no such action");
    };
    action("Add Format").trigger();
    // A new format is appended as "None" and becomes the current tab. With two formats, adding
    // another is disabled.
    EXPECT_EQ(storedFormats(), "Ostrel Video Library, None");
    EXPECT_FALSE(action("Add Format").isEnabled());
    EXPECT_EQ(tabs.currentIndex(), 1);
    tabs.currentWidget()->findChild<QComboBox*>()->setCurrentText("bitmap");
    EXPECT_EQ(storedFormats(), "Ostrel Video Library, bitmap");

    tabs.setCurrentIndex(0);
    QCoreApplication::processEvents();
    for (QToolButton* button : formats.findChildren<QToolButton*>())
        if (button->defaultAction() == &action("Remove Format"))
            doubleClick(*button);
    // The double click removes just one format. The other tab, formerly the second, is renumbered.
    EXPECT_EQ(tabs.tabText(0), "Format 1");
    EXPECT_TRUE(action("Add Format").isEnabled());
    // The remaining tab has a new position.
    tabs.currentWidget()->findChild<QComboBox*>()->setCurrentText("tiff");
    // The tab was created for position 1. If it still wrote there, the choice of tiff wouldn't end
    // up in the only entry left.
    EXPECT_EQ(storedFormats(), "tiff");
    action("Remove Format").trigger();
    EXPECT_FALSE(action("Remove Format").isEnabled());
    EXPECT_EQ(storedFormats(), "");
}
