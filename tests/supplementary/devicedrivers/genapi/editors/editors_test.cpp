/*
 * Drives the controls for camera features with simulated keys and clicks, and checks what arrives
 * in the memory that stands in for the camera, what the editor shows afterwards and which signals
 * come out. A test describes its features in `camera`, and the first call of `open` turns that
 * description into the node map. Keys then go through a control to its node and on to the port,
 * which counts reads and writes. Calling `camera.set` bypasses that path, so a control learns of
 * such a change when it reads again.
 */
#include "supplementary/devicedrivers/genapi/editors/genapi_controls.h"
#include "tests/print_qt.h"
#include "tests/supplementary/devicedrivers/genapi/described_camera.h"

#include <QCheckBox>
#include <QComboBox>
#include <QDoubleSpinBox>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>
#include <QtTest>

#include <gmock/gmock.h>

#include <array>

using namespace testing;

namespace {

/// Shows the controls for the features of a camera in memory.
class FeatureEditorTest : public Test {
protected:
    // The features must be described before the first call, since the map is built once and later
    // descriptions don't reach it. The fixture owns the control, so the reference stays valid
    // until the test ends.
    template <typename Control, typename... More>
    Control& open(const char* feature, More... more) {
        if (!map)
            map = camera.connect();
        auto* made = new Control(map->GetNode(feature), {.label = feature}, nullptr, more...);
        controls.emplace_back(made);
        // The signals are connected once the control exists, so `errors` and `edits` don't include
        // anything emitted by its constructor.
        QObject::connect(made, &GenApiWidget::error, [this](const QString& text) { errors += text; });
        QObject::connect(made, &GenApiWidget::valueChanged, [this] { ++edits; });
        if (made->isValid())
            made->editorWidget()->show();
        return *made;
    }
    // Returns null if the control uses another kind of input widget, which some tests check for.
    // The editor widget itself is tried last because `findChild` looks at descendants alone.
    template <typename Input>
    static Input* input(const GenApiWidget& control) {
        auto* found = control.editorWidget()->findChild<Input*>();
        return found ? found : dynamic_cast<Input*>(control.editorWidget());
    }
    // Replaces the text but doesn't complete the entry, as no Return follows. A spin box keeps its
    // text in a child line edit, hence the search before the cast.
    static void type(QWidget* input, const QString& text) {
        input->setFocus();
        if (auto* line = input->findChild<QLineEdit*>())
            line->selectAll();
        else if (auto* own = qobject_cast<QLineEdit*>(input))
            own->selectAll();
        QTest::keyClicks(input, text);
    }
    static void enter(QWidget* input, const QString& text) {
        type(input, text);
        QTest::keyClick(input, Qt::Key_Return);
    }
    static QStringList labels(const GenApiWidget& control) {
        QStringList texts;
        for (const QLabel* label : control.editorWidget()->findChildren<QLabel*>())
            if (!label->isHidden())
                texts += label->text();
        return texts;
    }
    // Empties the list, so that the next check sees just the errors reported since.
    QStringList takeErrors() { return std::exchange(errors, {}); }

    DescribedCamera camera;
    std::unique_ptr<GenApi::NodeMap> map;
    // Declared after the map so that the controls are destroyed first, while the nodes they were
    // given still exist.
    std::vector<std::unique_ptr<GenApiWidget>> controls;
    QStringList errors;
    // Counts the `valueChanged` signals of all controls made by `open`.
    int edits = 0;
};

QString limits(const char* minimum, const char* maximum, const QString& more = {}) {
    return QString("<Min>%1</Min><Max>%2</Max>").arg(minimum, maximum) + more;
}

const QString hexadecimal = "<Representation>HexNumber</Representation>";

TEST_F(FeatureEditorTest, ShowsAndAcceptsHexadecimalNumbers) {
    camera.integer("Small", 16, limits("0", "4095", "<Unit>ns</Unit>" + hexadecimal))
        .integer("Large", -255, limits("-4294967296", "4294967295", hexadecimal));

    const auto& small = open<GenApiIntControl>("Small");
    auto* box = input<QSpinBox>(small);
    ASSERT_TRUE(box);
    EXPECT_EQ(labels(small), (QStringList{"(HEX)", "[0, FFF]"}));
    EXPECT_EQ(box->text(), "10 ns");
    enter(box, "a5");
    EXPECT_EQ(camera.get("Small"), 165);
    EXPECT_EQ(box->text(), "a5 ns");
    // The x and the g are refused, and 1, 0, 0 make 100. One more 0 would make 0x1000 = 4096,
    // above the limit of 4095.
    enter(box, "xg1000");
    EXPECT_EQ(camera.get("Small"), 0x100) << "neither letters beyond f nor a digit too many";

    // These limits exceed an `int`, so the control offers a line edit. Negative numbers are shown
    // as a sign and a magnitude: -255 is -FF, and -1A is -26.
    auto* line = input<QLineEdit>(open<GenApiIntControl>("Large"));
    EXPECT_EQ(line->text(), "-FF");
    enter(line, "-1A");
    EXPECT_EQ(camera.get("Large"), -26);
    // Text that isn't a number is replaced by the last value without an error being reported.
    enter(line, "what");
    EXPECT_EQ(line->text(), "-1A");
    EXPECT_EQ(errors, QStringList());
}

// A `QSpinBox` works with `int`. The limit -2147483648 would still fit one, but the control
// already changes to a text field there, so the usable range is symmetric around zero.
TEST_F(FeatureEditorTest, UsesATextFieldForNumbersThatASpinBoxCannotHold) {
    camera.integer("Fits", 0, limits("-2147483647", "2147483647"))
        .integer("TooLow", 0, limits("-2147483648", "0"))
        .integer("TooHigh", 0, limits("0", "2147483648"));
    EXPECT_TRUE(input<QSpinBox>(open<GenApiIntControl>("Fits")));
    EXPECT_FALSE(input<QSpinBox>(open<GenApiIntControl>("TooLow")));
    EXPECT_FALSE(input<QSpinBox>(open<GenApiIntControl>("TooHigh")));
}

TEST_F(FeatureEditorTest, WritesEachCompletedEntryOnce) {
    // Both features end in the same register. `Rounded` shows a quarter of what the register
    // holds, so 20000 appears as 5000.
    camera.integer("Exposure", 10, limits("10", "1000000")).more(R"(
        <Float Name="Rounded"><pValue>Ticks</pValue><Min>0</Min><Max>100000</Max>
            <DisplayPrecision>2</DisplayPrecision></Float>
        <Converter Name="Ticks"><FormulaTo>FROM * 4</FormulaTo><FormulaFrom>TO / 4</FormulaFrom>
            <pValue>ExposureReg</pValue></Converter>)");
    auto* box = input<QSpinBox>(open<GenApiIntControl>("Exposure"));
    enter(box, "20000");
    EXPECT_EQ(camera.port->writes, 1);
    EXPECT_EQ(camera.get("Exposure"), 20000);
    // Completing an entry with the value that the camera already has causes no write.
    enter(box, "20000");
    EXPECT_EQ(camera.port->writes, 1);

    auto* rounded = input<QDoubleSpinBox>(open<GenApiFloatControl>("Rounded"));
    EXPECT_EQ(rounded->value(), 5000);
    // 12.6 * 4 is 50.4, but the register holds whole numbers. It stores 50, which reads back as 50
    // / 4 = 12.5.
    enter(rounded, "12.6");
    EXPECT_EQ(camera.port->writes, 2);
    EXPECT_EQ(rounded->value(), 12.5) << "what the camera made of it";
}

TEST_F(FeatureEditorTest, ReportsRejectedValuesAndRestoresTheCamerasValue) {
    camera.integer("Step", 48, limits("16", "1040", "<Inc>32</Inc>"));
    auto* box = input<QSpinBox>(open<GenApiIntControl>("Step"));
    enter(box, "80");
    EXPECT_EQ(camera.get("Step"), 80);
    // The steps count from the minimum: 80 is 16 + 2 * 32 and the next value is 112, so 96 lies
    // between two steps.
    enter(box, "96");
    EXPECT_EQ(takeErrors(), QStringList("Step: Value must be a multiple of 32"));
    EXPECT_EQ(box->value(), 80);

    camera.port->behavior = MemoryPort::Rejecting;
    // 112 = 16 + 3 * 32 is a permitted value, so this time the refusal comes from the port.
    enter(box, "112");
    EXPECT_THAT(takeErrors(), Not(IsEmpty()));
    EXPECT_EQ(box->value(), 80);
}

TEST_F(FeatureEditorTest, WritesADeferredEntryOnlyWhenApplied) {
    camera.integer("Width", 512, limits("1", "2048"));
    auto& control = open<GenApiIntControl>("Width");
    control.setDeferredApply(true);
    auto* box = input<QSpinBox>(control);
    type(box, "640");
    // One signal for each digit typed, although nothing has been written yet.
    EXPECT_EQ(edits, 3);
    EXPECT_TRUE(control.isChangePending());
    EXPECT_EQ(camera.port->writes, 0);
    control.apply();
    EXPECT_EQ(camera.get("Width"), 640);
    EXPECT_FALSE(control.isChangePending());

    // The camera changes the value itself.
    control.setReportRefreshChanges(true);
    camera.set("Width", 320);
    // `set` went past the node map, so the editor can't know of the 320 until it is refreshed.
    control.refresh(false);
    EXPECT_EQ(box->value(), 320);
    EXPECT_EQ(edits, 4);
}

TEST_F(FeatureEditorTest, AcceptsOnlyAvailableEnumerationEntries) {
    // `Night` is never available, because the feature that decides it is a constant 0.
    camera.choice("Trigger", {"Off", "SoftOff", "On"}).more(R"(
        <Enumeration Name="Light"><EnumEntry Name="Day"><Value>0</Value></EnumEntry>
            <EnumEntry Name="Night"><pIsAvailable>Never</pIsAvailable><Value>1</Value></EnumEntry>
            <Value>0</Value></Enumeration>
        <Integer Name="Never"><Value>0</Value></Integer>)");
    // The list names the values that the program supports. `On` has the value 2, so it is shown
    // with a note and can't be chosen: the box returns to the previous entry and nothing is
    // written.
    const auto& control = open<GenApiEnumerationControl>("Trigger", QVector<std::int64_t>{0, 1});
    auto* box = input<QComboBox>(control);
    box->setCurrentIndex(box->findText("SoftOff"));
    EXPECT_EQ(camera.get("Trigger"), 1);
    box->setCurrentIndex(box->findText("On [NOT SUPPORTED]"));
    EXPECT_EQ(box->currentText(), "SoftOff");
    EXPECT_EQ(camera.get("Trigger"), 1);

    const auto& light = open<GenApiEnumerationControl>("Light");
    EXPECT_EQ(light.entries(), (GenApi::EnumerationEntries{{"Day", "Day"}}));
}

TEST_F(FeatureEditorTest, RefreshesTheDependentEditorAfterAChange) {
    camera.choice("Selector", {"Red", "Blue"}).integer("Gain", 1).more(R"(
        <Integer Name="Selected"><pIndex>Selector</pIndex><ValueIndexed Index="0">10</ValueIndexed>
            <ValueIndexed Index="1">20</ValueIndexed><Min>0</Min><Max>100</Max></Integer>)");
    // Opened while the selector is 0, so it starts with 10. Its value then changes to 20 without
    // anyone writing to it, which it notices only if the selector's control refreshes it.
    auto& gain = open<GenApiIntControl>("Selected");
    auto& selector = open<GenApiEnumerationControl>("Selector");
    selector.setDependentWidget(&gain);
    input<QComboBox>(selector)->setCurrentIndex(1);
    EXPECT_EQ(input<QSpinBox>(gain)->value(), 20);
}

TEST_F(FeatureEditorTest, DisablesFeaturesThatCannotBeChangedWhileLive) {
    camera.integer("Width", 512, limits("1", "2048"));
    // `open` has no way to pass `isEditableWhileLive`, so the test makes the map and the control
    // itself.
    map = camera.connect();
    GenApiIntControl control(map->GetNode("Width"), {.label = "Width", .isEditableWhileLive = false},
                             nullptr);
    const int reads = camera.port->reads;
    control.setCameraLive(true);
    EXPECT_FALSE(control.editorWidget()->isEnabled());
    // Going live must not query the camera; the editor is disabled from what the control already
    // knows.
    EXPECT_EQ(camera.port->reads, reads);
    control.refresh(false);
    EXPECT_TRUE(control.editorWidget()->isEnabled());
}

TEST_F(FeatureEditorTest, WaitsForACommandToFinishOrTimeOut) {
    camera.command("Load");
    auto& control = open<GenApiCommandControl>("Load");
    auto* button = input<QPushButton>(control);
    int ends = 0, timeouts = 0;
    QObject::connect(&control, &GenApiWidget::written, [&] { ++ends; });
    button->click();
    EXPECT_FALSE(button->isEnabled());
    // Runs the event loop for a while. The register still holds the 1 written by the command,
    // which therefore counts as running.
    QTest::qWait(30);
    EXPECT_EQ(ends, 0);
    // Plays the camera's part: the command is over once the register no longer holds the command
    // value.
    camera.set("Load", 0);
    EXPECT_TRUE(QTest::qWaitFor([&] { return ends == 1; }));
    EXPECT_TRUE(button->isEnabled());

    // A command that never ends doesn't block the program.
    QTimer pictures;
    // Counts the ticks of a 10 ms timer, not timeouts of the command. More than 50 ticks mean that
    // the event loop ran for about half a second or longer during the wait.
    QObject::connect(&pictures, &QTimer::timeout, [&] { ++timeouts; });
    pictures.start(10);
    button->click();
    EXPECT_TRUE(QTest::qWaitFor([&] { return !errors.isEmpty(); }, 10'000));
    EXPECT_EQ(errors, QStringList("Command failed to terminate"));
    EXPECT_GT(timeouts, 50);
    // A command that timed out isn't reported as written.
    EXPECT_EQ(ends, 1);
}

TEST_F(FeatureEditorTest, QueriesAnUnresponsiveCameraOnlyOnce) {
    camera.integer("Width", 512, limits("1", "2048")).choice("Trigger", {"Off", "On"});
    auto& width = open<GenApiIntControl>("Width");
    // The control was opened while the camera still answered. Now its first failed read must end
    // the refresh, since waiting again for the limits and other properties would add up.
    camera.port->behavior = MemoryPort::Unresponsive;
    const int reads = camera.port->reads;
    width.refresh(false);
    EXPECT_FALSE(width.hasCameraResponded());
    EXPECT_EQ(camera.port->reads, reads + 1);
    EXPECT_EQ(errors, QStringList("Could not read 'Width' from device. Device may be disconnected."));
    // Here the constructor meets the silent camera, and it too gives up after one read.
    const auto& trigger = open<GenApiEnumerationControl>("Trigger");
    EXPECT_FALSE(trigger.isValid());
    EXPECT_FALSE(trigger.hasCameraResponded());
    EXPECT_EQ(camera.port->reads, reads + 2);
}

TEST_F(FeatureEditorTest, IsInvalidIfTheValueIsOutsideItsLimits) {
    // 1 lies below its minimum. The limits of `Turned` are reversed, so no value can satisfy them,
    // not even the 15 between them.
    camera.integer("Low", 1, limits("10", "20")).integer("Turned", 15, limits("20", "10"));
    EXPECT_FALSE(open<GenApiIntControl>("Low").isValid());
    EXPECT_FALSE(open<GenApiIntControl>("Turned").isValid());
}

TEST_F(FeatureEditorTest, EditsStringAndBooleanFeatures) {
    // These values lie in the description itself, so the results are read from the nodes and not
    // from the camera's memory.
    camera.more(R"(<String Name="Name"><Value>left</Value></String>
                   <Boolean Name="Mirror"><Value>0</Value></Boolean>)");
    auto* line = input<QLineEdit>(open<GenApiStringControl>("Name"));
    EXPECT_EQ(line->text(), "left");
    enter(line, "right");
    EXPECT_EQ(GenApi::CStringPtr(map->GetNode("Name"))->ToString(), "right");
    input<QCheckBox>(open<GenApiBoolControl>("Mirror"))->click();
    EXPECT_TRUE(GenApi::CBooleanPtr(map->GetNode("Mirror"))->GetValue());
}

TEST_F(FeatureEditorTest, KeepsLatin1TextUnchangedUntilItIsEdited) {
    constexpr std::uint64_t address = 512;
    // 0xFC is ü in Latin-1 but isn't valid UTF-8. The other elements are zero and end the text.
    constexpr std::array<char, 8> latin1{'S', '\xFC', 'd'};
    camera.port->set(address, latin1);
    camera.more(R"(<StringReg Name="Place"><Address>512</Address><Length>8</Length><AccessMode>RW</AccessMode>
                       <pPort>Device</pPort></StringReg>)");
    auto* line = input<QLineEdit>(open<GenApiStringControl>("Place"));
    EXPECT_EQ(line->text(), "Süd");
    line->setFocus();
    // Return without an edit must not write: encoding the text as UTF-8 would turn the byte FC
    // into C3 BC.
    QTest::keyClick(line, Qt::Key_Return);
    EXPECT_EQ((camera.port->get<std::array<char, 8>>(address)), latin1);
    // Nothing is selected, so the keys extend the text, and `\r` completes the entry. It is now
    // stored as UTF-8, whose 6 bytes fit into the register's 8.
    QTest::keyClicks(line, " 2\r");
    EXPECT_EQ(GenApi::CStringPtr(map->GetNode("Place"))->ToString(), "Süd 2");
    EXPECT_EQ(line->text(), "Süd 2");
}

} // namespace
