/*
 * Checks the editors for single settings, the mapping between slider positions and floating-point
 * values, and the collection that hides settings which don't apply. Most tests build an editor
 * from a description and a value, operate its controls and compare the reported values with an
 * exact list. A missing, repeated or rounded report therefore fails a test. Controls are found by
 * their type, so the tests depend on which controls an editor contains.
 */
#include "application/editors/setting_widget.h"

#include "application/editors/floating_point_value_map.h"
#include "application/editors/setting_collection_widget.h"
#include "common/system/general_exception.h"
#include "tests/application/shell/running_program.h"
#include "tests/mouse_input.h"

#include <boost/make_shared.hpp>

#include <gmock/gmock.h>

#include <QCheckBox>
#include <QComboBox>
#include <QLabel>
#include <QLineEdit>
#include <QSlider>
#include <QSpinBox>
#include <QTest>

namespace Common {
/// Used for the messages of failed checks.
static std::ostream& operator<<(std::ostream& stream, const Color& color) {
    // The conversions print channels as numbers, since a byte-sized one would otherwise appear as
    // a character. The operator has to be in the namespace of Color to be found by
    // argument-dependent lookup.
    return stream << int(color.red) << ',' << int(color.green) << ',' << int(color.blue);
}
} // namespace Common

using namespace Ostrel;
using namespace Common::Setting;
using testing::ElementsAre;
using testing::IsEmpty;

namespace {

// Limits left empty mean that the setting has none. The default value is what the reset button
// restores.
FloatingPointType::MetaData floatingPoint(boost::optional<double> minimum, boost::optional<double> maximum,
                                          bool linear,
                                          boost::optional<FloatingPointType::Midpoint> midpoint = {},
                                          double defaultValue = 1) {
    return {"Gamma", defaultValue, {}, {}, {}, minimum, maximum, linear, midpoint};
}

/// A setting's editor, and the changes that it has reported.
struct Editor {
    // Connects after the widget is built, so `changes` holds only what is reported afterwards.
    Editor(const MetaData& description, const Value& value) : widget(description, value) {
        QObject::connect(&widget, &SettingWidget::valueChanged,
                         [this](const Value& changed) { changes.push_back(changed); });
    }
    template <typename Control>
    Control& control() const {
        // The control must exist, as the pointer isn't checked. Tests for a missing control call
        // findChild() themselves.
        return *widget.findChild<Control*>();
    }
    // Selecting the old text makes the keys replace it, and Return finishes the edit.
    void type(const QString& text) const {
        auto& field = control<QLineEdit>();
        field.selectAll();
        QTest::keyClicks(&field, text);
        QTest::keyClick(&field, Qt::Key_Return);
    }
    // Relies on the reset button being the last one. A color editor also has a button that shows
    // the color, and that comes first.
    void reset() const { widget.findChildren<QPushButton*>().last()->click(); }

    SettingWidget widget;
    std::vector<Value> changes;
};

} // namespace

TEST(FloatingPointValueMap, MapsSliderPositionsToValues) {
    using Midpoint = FloatingPointType::Midpoint;
    // Positions run from 0 to 199. A midpoint at 0.5 falls on 99.5 and takes position 99. On the
    // curve from 1 to 10, position 149 is halfway between 99 and 199, which gives the square root
    // of 10, 3.16228. A curve can't start at 0, so the numbers fit one that starts at position 1
    // with the linear step: 1 / 99 at position 1, 1 at 99, and halfway, at 50, the square root of
    // 1 / 99, 0.100504.
    const struct {
        FloatingPointType::MetaData description;
        int position;
        double value;
    } cases[] = {
        {floatingPoint(0., 100., true), 199, 100},
        {floatingPoint(0., 100., true), 1, 100 / 199.},
        {floatingPoint(1., 1000., false), 100, std::pow(1000, 100 / 199.)},
        {floatingPoint(0., 100., false), 1, 100 / 199.},
        {floatingPoint(0., 100., true, Midpoint(0.5, 10)), 99, 10},
        {floatingPoint(.1, 10., false, Midpoint(0.5, 1)), 0, .1},
        {floatingPoint(.1, 10., false, Midpoint(0.5, 1)), 99, 1},
        {floatingPoint(.1, 10., false, Midpoint(0.5, 1)), 149, 3.16228},
        {floatingPoint(.1, 10., false, Midpoint(0.5, 1)), 199, 10},
        {floatingPoint(0., 10., false, Midpoint(0.5, 1)), 50, .100504},
        {floatingPoint(0., 100., true, Midpoint(1, 5)), 199, 5},
    };
    for (const auto& [description, position, value] : cases) {
        const FloatingPointWidget::ValueMap map(description);
        EXPECT_NEAR(map.valueAt(position), value, value * 1e-5) << position;
        // The way back must be exact, or a slider would jump after it is moved.
        EXPECT_EQ(map.positionOf(map.valueAt(position)), position);
    }
    const FloatingPointWidget::ValueMap map(floatingPoint(0., 100., true));
    // 50 lies at 99.5 and is rounded up. Values outside the limits go to the nearest end.
    EXPECT_EQ(map.positionOf(50), 100);
    EXPECT_EQ(map.positionOf(-1), 0);
    EXPECT_EQ(map.positionOf(101), 199);

    // Impossible: a curve from 0 to 0, a curve from a negative to a positive value, and two values at the
    // same position.
    for (const auto& impossible : {floatingPoint({}, {}, false), floatingPoint(-1., 1., false),
                                   floatingPoint(0., 1., true, Midpoint(0, 5))})
        EXPECT_THROW(FloatingPointWidget::ValueMap{impossible}, Common::GeneralException);
}

TEST(SettingWidget, ReportsEachFloatingPointChangeOnce) {
    const Editor editor(floatingPoint(.1, 10., false, FloatingPointType::Midpoint(0.5, 1)), 0.1234567);
    auto& field = editor.control<QLineEdit>();
    // The field shows six significant digits. Leaving it unedited must not replace the value with
    // this rounded text.
    EXPECT_EQ(field.text(), "0.123457");
    // Moving the focus through the field and typing invalid numbers don't change the value.
    emit field.editingFinished();
    editor.type("nonsense");
    editor.type("inf");
    EXPECT_EQ(field.text(), "0.123457");
    EXPECT_THAT(editor.changes, IsEmpty());

    // A value between two positions of the slider.
    editor.type("2.5");
    EXPECT_EQ(field.text(), "2.5");
    // 1 is at position 99, so 2.5 lies near 99 + 100 * log10(2.5) = 138.8. Position 139 stands for
    // about 2.512, and this must neither replace the typed value nor be reported.
    EXPECT_GT(editor.control<QSlider>().value(), 99);
    editor.control<QSlider>().setValue(199);
    EXPECT_EQ(field.text(), "10");
    editor.reset();
    // The default value of 1 is the midpoint and so returns the slider to 99.
    EXPECT_EQ(editor.control<QSlider>().value(), 99);
    EXPECT_THAT(editor.changes, ElementsAre(Value(2.5), Value(10.), Value(1.)));

    // Without limits there is no slider, so it doesn't matter that there is no curve.
    EXPECT_EQ(Editor(floatingPoint({}, {}, false), 1.).widget.findChild<QSlider*>(), nullptr);
}

TEST(SettingWidget, ReportsValuesInTheTypeOfTheSetting) {
    const IntegerType::MetaData number("Size", 3, {}, {}, {}, 0, 10);
    // The value has the wrong type for an integer setting, so the editor starts with the default
    // of 3.
    const Editor size(number, Bastra::String("none"));
    EXPECT_EQ(size.control<QSpinBox>().value(), 3);
    size.control<QSlider>().setValue(7);
    size.reset();
    EXPECT_THAT(size.changes, ElementsAre(Value(7), Value(3)));
    const Editor offset(IntegerType::MetaData("Offset", 0, {}, {}, {}, -10, {}), -5);
    EXPECT_EQ(offset.control<QSpinBox>().minimum(), -10);
    // A slider needs both limits, and this setting has only a minimum.
    EXPECT_EQ(offset.widget.findChild<QSlider*>(), nullptr);

    const Editor text(StringType::MetaData("Text", "", {}, {}, {}, {}), Bastra::String("Überall"));
    EXPECT_EQ(text.control<QLineEdit>().text(), QString::fromUtf8("Überall"));
    // Finishing without an edit reports nothing. setText() doesn't emit this signal itself, so the
    // test does so after the change, and only that second one counts.
    emit text.control<QLineEdit>().editingFinished();
    text.control<QLineEdit>().setText(QString::fromUtf8("Größe"));
    emit text.control<QLineEdit>().editingFinished();
    EXPECT_THAT(text.changes, ElementsAre(Value(Bastra::String("Größe"))));

    const Editor check(BooleanType::MetaData("Crop", true, {}, {}, {}), false);
    check.control<QCheckBox>().click();
    EXPECT_THAT(check.changes, ElementsAre(Value(true)));

    const Editor color(ColorType::MetaData("Color", Common::Color(0, 0, 255), {}, {}, {}),
                       Common::Color(1, 2, 3));
    EXPECT_EQ(color.control<QPushButton>().text(), "Red:1 Green:2 Blue:3");
    color.reset();
    EXPECT_THAT(color.changes, ElementsAre(Value(Common::Color(0, 0, 255))));

    const Editor large(LargeIntegerType::MetaData("Count", 1, {}, {}, {}, {}, {}), std::int64_t(2));
    // This type gets no controls, so the widget stays empty.
    EXPECT_THAT(large.widget.children(), IsEmpty());
}

TEST(SettingWidget, ShowsTheErrorOfAFailedCommand) {
    TestQuestions::Script questions;
    Questions::install(std::make_unique<TestQuestions>(questions));
    CommandType::MetaData command("Defaults", 0, {}, {}, {});
    const Editor unconnected(command, 0);
    // No signal is assigned to the command yet. The click must do nothing, as the list of messages
    // below has no entry for it.
    QTest::mouseClick(&unconnected.control<QPushButton>(), Qt::LeftButton);
    command.command = boost::make_shared<CommandType::Signal>();
    // The exception must be caught within the click and shown to the user as a message.
    command.command->connect([](const Value&) { throw std::runtime_error("No editor"); });
    const Editor editor(command, 0);
    QTest::mouseClick(&editor.control<QPushButton>(), Qt::LeftButton);
    EXPECT_EQ(questions.shownTexts, QStringList("No editor"));
    // `questions` is a local variable, so the object that reports to it is removed first.
    Questions::install(nullptr);
}

TEST(SettingWidget, LetsTheMouseWheelScrollThePage) {
    QWidget page;
    auto* layout = new QVBoxLayout(&page);
    auto* editor = new SettingWidget(IntegerType::MetaData("Size", 3, {}, {}, {}, 0, 10), 3);
    layout->addWidget(editor);
    layout->addWidget(new QLineEdit);
    page.show();
    auto& box = *editor->findChild<QSpinBox*>();
    page.activateWindow();
    // The spin box contains a line edit of its own, so the separate field is the last one found.
    // The wheel must be left to the page even while the box has the focus.
    for (QWidget* focused : std::initializer_list<QWidget*>{page.findChildren<QLineEdit*>().last(), &box}) {
        focused->setFocus();
        QCoreApplication::processEvents();
        EXPECT_FALSE(takesWheel(box));
        EXPECT_EQ(box.value(), 3);
    }
}

TEST(SettingCollectionWidget, HidesSettingsThatDoNotApplyToTheSelectedOption) {
    SelectionType::MetaData mode("Mode", SelectionType::PossibleValue("auto", {}), DisplayKey(0u), {}, {});
    mode.possibleValues.insert(SelectionType::PossibleValue("manual", {}));
    // Lists the settings to hide while "auto" is selected. A name without a description must be
    // tolerated.
    mode.dependencies["Mode"]["auto"] = {"Gain", "No such setting"};
    MetaDataMap descriptions;
    descriptions["Mode"] = boost::make_shared<MetaData>(mode);
    descriptions["Gain"] =
        boost::make_shared<MetaData>(IntegerType::MetaData("Gain", 1, DisplayKey(1u), {}, {}, {}, {}));
    SettingCollectionWidget widget(descriptions, {});
    std::vector<std::pair<Name, Value>> changes;
    QObject::connect(&widget, &SettingCollectionWidget::valueChanged,
                     [&](const Name& name, const Value& value) { changes.emplace_back(name, value); });

    const auto isGainShown = [&] {
        bool isLabelShown = false;
        for (const QLabel* label : widget.findChildren<QLabel*>())
            isLabelShown = isLabelShown || (label->text() == "Gain" && !label->isHidden());
        // The widget is never shown, so isVisible() would be false in either case. isVisibleTo()
        // tells whether the box would appear together with the widget, including hidden parents in
        // between.
        const bool isShown = widget.findChild<QSpinBox*>()->isVisibleTo(&widget);
        EXPECT_EQ(isShown, isLabelShown);
        return isShown;
    };
    EXPECT_FALSE(isGainShown());
    auto& choice = *widget.findChild<QComboBox*>();
    choice.setCurrentText("manual");
    EXPECT_TRUE(isGainShown());
    choice.setCurrentText("auto");
    EXPECT_FALSE(isGainShown());
    // Hiding and showing "Gain" reports no change of its value.
    EXPECT_THAT(changes, ElementsAre(std::pair(Name("Mode"), Value(Bastra::String("manual"))),
                                     std::pair(Name("Mode"), Value(Bastra::String("auto")))));
}
