/*
 * Operates the editor for a sequence of conversion steps through its buttons, menus and keyboard,
 * and compares the sequences it reports with the expected ones. The editor gets its filter names
 * and their settings from two static functions of the fixture, so no real filters are loaded.
 * Reported sequences collect in `changes` and messages to the user in `questions`. Rows are looked
 * up again after an edit, because editing adds, removes or reorders them.
 */
#include "application/editors/conversion_sequence_widget.h"

#include "application/editors/conversion_step_widget.h"
#include "application/engine/questions.h"
#include "common/system/raise.h"
#include "tests/application/shell/running_program.h"
#include "tests/conversion_steps.h"
#include "tests/mouse_input.h"

#include <gmock/gmock.h>

#include <QApplication>
#include <QKeyEvent>
#include <QLayout>
#include <QMenu>
#include <QPushButton>
#include <QSpinBox>
#include <QTimer>
#include <QVBoxLayout>

using namespace Ostrel;
using namespace Common::Setting;
using Common::Conversion::Sequence;
using Common::Conversion::Step;
using testing::ElementsAre;
using testing::IsEmpty;

namespace {

Values amount(int value) {
    Values values;
    values["Amount"] = value;
    return values;
}

class ConversionSequenceWidgetTest : public testing::Test {
protected:
    ConversionSequenceWidgetTest() {
        Questions::install(std::make_unique<TestQuestions>(questions));
        QObject::connect(&editor, &ConversionSequenceWidget::sigChanged,
                         [this](const Sequence& sequence) { changes.push_back(sequence); });
    }
    // Uninstalls the test's questions before the script they report to is destroyed with the
    // fixture.
    ~ConversionSequenceWidgetTest() override { Questions::install(nullptr); }

    static Bastra::Set<Bastra::String> filters() {
        Bastra::Set<Bastra::String> names;
        for (const char* name : {"broken", "rgbmap", "scale", "unpack"})
            names.insert(name);
        return names;
    }
    // Stands for three kinds of filters: "broken" fails when it is asked for its settings,
    // "unpack" has none, and the others have one integer named "Amount".
    static MetaDataMap settingsOf(const Bastra::String& filter) {
        if (filter == "broken")
            Common::raise("It is broken.");
        MetaDataMap descriptions;
        if (!(filter == "unpack"))
            descriptions["Amount"] =
                boost::make_shared<MetaData>(IntegerType::MetaData("Amount", 0, {}, {}, {}, {}, {}));
        return descriptions;
    }

    /// Returns the rows in their order on the screen.
    QList<ConversionStepWidget*> rows() {
        QList<ConversionStepWidget*> rows;
        // Goes through the layout because findChildren() follows the order of the child objects,
        // which needn't be the order on the screen. Items without a step row, such as spacers or
        // other widgets, give a null pointer and are skipped.
        for (int item = 0; item < editor.layout()->count(); ++item)
            if (auto* row = qobject_cast<ConversionStepWidget*>(editor.layout()->itemAt(item)->widget()))
                rows += row;
        return rows;
    }
    QStringList names() {
        QStringList names;
        for (const Step& step : editor.sequence())
            names += step.name.c_str();
        return names;
    }
    static QPushButton& button(const QWidget* parent, const QString& toolTip) {
        for (QPushButton* button : parent->findChildren<QPushButton*>())
            if (button->toolTip().startsWith(toolTip))
                return *button;
        throw std::runtime_error("no button " + toolTip.toStdString());
    }
    /// Clicks `button` and selects `filter` in its menu. Returns all filters in the menu.
    QStringList add(QPushButton& button, const QString& filter) {
        QStringList offered;
        // The menu blocks the click in an event loop of its own, so the selection is queued first
        // and runs once the menu is open. Return triggers the active action. If `filter` isn't
        // offered, close() still ends the menu and lets the click return.
        QTimer::singleShot(0, [&] {
            auto* menu = qobject_cast<QMenu*>(QApplication::activePopupWidget());
            ASSERT_TRUE(menu);
            for (QAction* action : menu->actions()) {
                offered += action->text();
                if (action->text() == filter)
                    menu->setActiveAction(action);
            }
            QKeyEvent enter(QEvent::KeyPress, Qt::Key_Return, Qt::NoModifier);
            QCoreApplication::sendEvent(menu, &enter);
            menu->close();
        });
        button.click();
        return offered;
    }
    QPushButton& newStep() { return button(&editor, "Add a new"); }

    TestQuestions::Script questions;
    ConversionSequenceWidget editor{filters, settingsOf, {}};
    std::vector<Sequence> changes;
};

} // namespace

TEST_F(ConversionSequenceWidgetTest, AddsStepsAtTheChosenPositionAndRemovesThem) {
    EXPECT_EQ(add(newStep(), "scale"), (QStringList{"broken", "rgbmap", "scale", "unpack"}));
    EXPECT_TRUE(newStep().isHidden());
    // Filters already in the sequence are no longer offered, so "scale" is missing here. Inserting
    // after row 0 and then before row 1 puts "rgbmap" between the two other steps.
    EXPECT_EQ(add(button(rows()[0], "Insert a new conversion step after"), "unpack"),
              (QStringList{"broken", "rgbmap", "unpack"}));
    add(button(rows()[1], "Insert a new conversion step before"), "rgbmap");
    EXPECT_EQ(names(), (QStringList{"scale", "rgbmap", "unpack"}));
    EXPECT_EQ(changes.size(), 3);
    EXPECT_EQ(changes.back(), sequenceOf({Step("scale"), Step("rgbmap"), Step("unpack")}));

    // A filter that can't be used isn't added, and the user sees the reason.
    add(button(rows()[0], "Insert a new conversion step after"), "broken");
    // "broken" is offered like the other filters, since its error only appears when its settings
    // are requested. The failed attempt must not report a change.
    EXPECT_EQ(questions.shownTexts, QStringList("It is broken."));
    EXPECT_EQ(changes.size(), 3);

    while (!rows().isEmpty())
        button(rows()[0], "Remove").click();
    EXPECT_EQ(changes.back(), Sequence());
    EXPECT_FALSE(newStep().isHidden());
}

TEST_F(ConversionSequenceWidgetTest, RemovesOnlyOneStepOnADoubleClickOrDoubleKeyPress) {
    QWidget page;
    auto* layout = new QVBoxLayout(&page);
    // The layout makes the page the parent of the editor, which is a member of the fixture. The
    // editor has to be detached before the page is destroyed, or the page would delete it.
    layout->addWidget(&editor);
    auto* reset = new QPushButton("Reset");
    layout->addWidget(reset);
    // Catches focus that moves too far: if the second key press reached this button, the sequence
    // would become empty.
    QObject::connect(reset, &QPushButton::clicked, [this] { editor.setSequence({}); });
    editor.setSequence(sequenceOf({Step("unpack"), Step("scale"), Step("rgbmap"), Step("broken")}));
    page.show();
    page.activateWindow();
    doubleClick(button(rows()[0], "Remove"));
    EXPECT_EQ(names(), (QStringList{"scale", "rgbmap", "broken"}));
    // This also works with the keyboard.
    for (const char* left : {"scale,rgbmap", "scale"}) {
        button(rows().last(), "Remove").setFocus();
        // The second press goes to whichever widget has the focus after the removal. It must not
        // be the Remove button of another row, so each round shortens the sequence by exactly one
        // step.
        for (int time = 0; time < 2; ++time)
            QTest::keyClick(page.focusWidget(), Qt::Key_Space);
        EXPECT_EQ(names().join(','), left);
    }
    editor.setParent(nullptr);
}

TEST_F(ConversionSequenceWidgetTest, MatchesFilterNamesIgnoringCase) {
    editor.setSequence(
        sequenceOf({Step("Unpack"), Step("gone"), Step("broken"), Step("Scale"), Step("rgbmap")}));
    QStringList titles;
    for (const ConversionStepWidget* row : rows())
        titles += row->toolTip().section(':', 0, 0);
    // Only "gone" is marked, as it isn't among the filter names. "broken" is a known name, even
    // though its settings can't be read.
    EXPECT_EQ(titles, (QStringList{"Unpack", "gone (unavailable)", "broken", "Scale", "rgbmap"}));
    // The sequence already uses the four known filters, two of them in different case. Nothing is
    // left for a menu, so a message appears instead.
    button(rows()[0], "Insert a new conversion step after").click();
    EXPECT_EQ(questions.shownTexts,
              QStringList("No conversion modules are available (a module can only be added once)!"));
}

TEST_F(ConversionSequenceWidgetTest, DescribesEveryBuiltInFilter) {
    const QStringList filters = QString(CONVERSION_FILTERS).split(',');
    // Shows that the list was really split into names before the loop relies on it.
    EXPECT_TRUE(filters.contains("tsoverlay"));
    for (const QString& filter : filters)
        EXPECT_FALSE(ConversionStepWidget::purposeOf(filter.toStdString()).isEmpty()) << filter.toStdString();
    EXPECT_EQ(ConversionStepWidget::purposeOf("Scale"), "makes the picture smaller or larger");
    // Only a whole name matches, not the beginning of one.
    EXPECT_EQ(ConversionStepWidget::purposeOf("sca"), "");
}

TEST_F(ConversionSequenceWidgetTest, KeepsSettingsWhenStepsAreSwapped) {
    const Step first("rgbmap", amount(1)), second("scale"), third("rgbmap", amount(3));
    editor.setSequence(sequenceOf({first, second, third}));
    changes.clear();
    // Emits the signal of a drop instead of simulating the drag. Rows 0 and 2 trade places in a
    // single change. Both use the same filter, so only their amounts of 1 and 3 tell whether the
    // settings moved along.
    emit rows()[2]->sigDropped(rows()[0]);
    EXPECT_THAT(changes, ElementsAre(sequenceOf({third, second, first})));
    rows()[0]->findChild<QSpinBox*>()->setValue(5);
    EXPECT_EQ(changes.back(), sequenceOf({Step("rgbmap", amount(5)), second, first}));
}

TEST_F(ConversionSequenceWidgetTest, ShowsANewSequenceAndKeepsOpenSettingsOpen) {
    Values off = amount(2);
    off["Visibility"] = false;
    const Step scale("scale", off);
    editor.setSequence(sequenceOf({scale, Step("unpack")}));
    editor.setSequence(sequenceOf({scale, Step("unpack")}));
    // Setting an equal sequence again reports nothing.
    EXPECT_EQ(changes.size(), 1);
    auto& onOff = button(rows()[0], "Show/Hide Filter");
    EXPECT_FALSE(onOff.isChecked());
    onOff.click();
    Values on = amount(2);
    on["Visibility"] = true;
    // The button changes only "Visibility". The amount of 2 must survive.
    EXPECT_EQ(changes.back(), sequenceOf({Step("scale", on), Step("unpack")}));

    // Expanded settings stay expanded.
    button(rows()[0], "Show settings").click();
    editor.setSequence(sequenceOf({Step("unpack"), Step("rgbmap"), Step("scale", amount(7))}));
    EXPECT_FALSE(rows()[1]->areSettingsShown());
    // "scale" moves from row 0 to row 2 and gets a new amount. Its open state follows the filter
    // and not the position, so row 1 stays closed.
    EXPECT_TRUE(rows()[2]->areSettingsShown());
    EXPECT_EQ(rows()[2]->findChild<QSpinBox*>()->value(), 7);
}
