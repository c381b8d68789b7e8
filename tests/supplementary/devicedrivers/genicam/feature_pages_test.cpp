/*
 * Two pages of camera features are tested against a camera that the test describes and whose
 * memory counts reads and writes. A test adds features, calls open(), edits controls that it finds
 * by their labels, and then compares the memory, the red labels, the messages and the recorded
 * signals. Much of the work is done in the event loop, so most checks follow a wait; a check
 * without one shows what must be true as soon as a call returns.
 */
#include "supplementary/devicedrivers/genicam/feature_pages.h"

#include "tests/print_qt.h"
#include "tests/supplementary/devicedrivers/genapi/described_camera.h"
#include "tests/supplementary/devicedrivers/genicam/form_field.h"
#include "tests/supplementary/devicedrivers/genicam/gige/test_services.h"
#include "tests/supplementary/devicedrivers/genicam/memory_camera.h"
#include "tests/supplementary/devicedrivers/genicam/stub_camera/stub_camera.h"

#include <QComboBox>
#include <QGroupBox>
#include <QLabel>
#include <QPushButton>
#include <QSpinBox>
#include <QTextDocument>
#include <QTreeWidget>
#include <QtTest>

#include <gmock/gmock.h>

using namespace testing;

namespace {

MATCHER_P(HasText, text, "") {
    return arg.contains(text);
}

/// Both pages in a window, for a camera that the test describes.
class FeaturePagesTest : public Test {
protected:
    // Tests can call this again to replace the pages. The camera handle is kept, so the new pages
    // meet the same camera in the same state, for example one that doesn't respond.
    void open() {
        // Without this, the old pages would still exist while the new ones are being constructed,
        // as the assignment below destroys them only afterwards.
        pages.reset();
        if (!handle)
            handle = std::make_shared<MemoryCamera>(camera.connect());
        pages = std::make_unique<FeaturePages>(manager, handle, false, false);
        // The pages only ask for a refresh and leave it to their owner. This connection takes the
        // owner's part, so that the button "Refresh" has an effect.
        QObject::connect(pages.get(), &FeaturePages::refreshRequested, pages.get(), &FeaturePages::refresh);
        QObject::connect(pages.get(), &FeaturePages::formatApplied, [this] { emittedSignals += "format"; });
        QObject::connect(pages.get(), &FeaturePages::userSetChanged,
                         [this] { emittedSignals += "user set"; });
        QObject::connect(pages.get(), &FeaturePages::startupUserSetChanged,
                         [this] { emittedSignals += "start"; });
        pages->basicPage()->show();
    }
    /// Waits until all features have been read and all signals have been emitted.
    static void waitUntilUpdated() { QTest::qWait(100); }

    template <typename Input>
    Input* input(const QString& label, QWidget* page = nullptr) const {
        return formField<Input>(*(page ? page : pages->basicPage()), label);
    }
    // The text must match exactly. Tests use the result without a check where the button has to
    // exist.
    QPushButton* button(const QString& text) const {
        for (QPushButton* each : pages->basicPage()->findChildren<QPushButton*>())
            if (each->text() == text)
                return each;
        return nullptr;
    }
    void click(const QString& text) {
        button(text)->click();
        waitUntilUpdated();
    }
    /// Returns the error messages, which are red.
    static QStringList problems(const QWidget* page) {
        QStringList texts;
        for (const QLabel* label : page->findChildren<QLabel*>())
            if (label->styleSheet().contains("red") && !label->isHidden())
                texts += label->text();
        return texts;
    }
    // Taking the signals also clears the list, so that the next check covers only what has
    // happened since.
    QStringList takeSignals() { return std::exchange(emittedSignals, {}); }

    DescribedCamera camera;
    TestServices services;
    StubManager manager{services};
    // Null until the first open(), unless a test supplies its own camera beforehand.
    GenicamCameraHandle handle;
    // Declared after the manager and the handle, so that the pages are destroyed before the
    // objects they were given.
    std::unique_ptr<FeaturePages> pages;
    QStringList emittedSignals;
};

const QString size = "<Min>16</Min><Max>2048</Max>";

TEST_F(FeaturePagesTest, WritesFormatChangesOnlyWhenApplied) {
    // The user can't edit the binning because of its imposed access mode, but the camera can still
    // change it. The acquisition mode is no part of the format, which makes it the counterexample
    // to the width.
    camera.integer("Width", 512, size)
        .integer("BinningHorizontal", 2, "<Min>1</Min><Max>4</Max><ImposedAccessMode>RO</ImposedAccessMode>")
        .choice("AcquisitionMode", {"Continuous", "SingleFrame"});
    open();
    EXPECT_FALSE(button("Apply")->isEnabled());

    // Changes by the camera itself aren't edits.
    camera.set("Width", 320);
    // A refresh must also read features that are read-only on the page.
    camera.set("BinningHorizontal", 4);
    click("Refresh");
    EXPECT_EQ(input<QSpinBox>("Width")->value(), 320);
    EXPECT_EQ(input<QSpinBox>("Binning Horizontal")->value(), 4);
    EXPECT_FALSE(button("Apply")->isEnabled());

    input<QSpinBox>("Width")->setValue(640);
    EXPECT_TRUE(button("Apply")->isEnabled());
    // This is written at once, while the new width keeps waiting for "Apply". Hence there is one
    // write, and the button stays enabled.
    input<QComboBox>("Acquisition Mode")->setCurrentIndex(1);
    waitUntilUpdated();
    EXPECT_EQ(camera.port->writes, 1);
    EXPECT_EQ(camera.get("AcquisitionMode"), 1);
    EXPECT_TRUE(button("Apply")->isEnabled());
    EXPECT_EQ(takeSignals(), QStringList());

    click("Apply");
    EXPECT_EQ(camera.get("Width"), 640);
    // Applying adds a single write, for the width. The binning and the acquisition mode aren't
    // written again.
    EXPECT_EQ(camera.port->writes, 2);
    EXPECT_FALSE(button("Apply")->isEnabled());
    EXPECT_EQ(takeSignals(), QStringList("format"));
}

TEST_F(FeaturePagesTest, ShowsAnErrorUntilTheCameraAcceptsAValue) {
    // Steps count from the minimum, so the valid values are 1, 3, 5 and so on. 4 is rejected, as 4
    // - 1 = 3 is not divisible by 2, but 5 is accepted, as 5 - 1 = 4 is.
    camera.integer("GainRaw", 1, "<Min>1</Min><Max>99</Max><Inc>2</Inc>");
    open();
    // There is no wait before the checks: the error and the return to the old value must be there
    // when setValue returns.
    input<QSpinBox>("Gain")->setValue(4);
    EXPECT_EQ(problems(pages->basicPage()), QStringList("Gain: Value must be a multiple of 2"));
    EXPECT_EQ(services.takeMessages().size(), 1);
    EXPECT_EQ(input<QSpinBox>("Gain")->value(), 1);
    // A value that the camera accepts removes the earlier error.
    input<QSpinBox>("Gain")->setValue(5);
    EXPECT_EQ(problems(pages->basicPage()), QStringList());
}

TEST_F(FeaturePagesTest, DiscardsUnappliedFormatChangesWhenGoingLive) {
    camera.integer("Width", 512, size).integer("GainRaw", 1, size);
    // The description gives 1, which is less than the minimum of 16 in `size`, so the camera gets
    // a valid value before the page reads it.
    camera.set("GainRaw", 16);
    open();
    input<QSpinBox>("Width")->setValue(640);
    // The count is compared right after going live. The discarded width must be replaced by the
    // camera's value later, in the event loop, and not within the call.
    const int reads = camera.port->reads;
    pages->setCameraLive(true);
    EXPECT_EQ(camera.port->reads, reads) << "nobody waits for the camera";
    EXPECT_FALSE(input<QSpinBox>("Width")->isEnabled());
    EXPECT_TRUE(input<QSpinBox>("Gain")->isEnabled());
    EXPECT_FALSE(button("Apply")->isEnabled());
    EXPECT_THAT(services.takeMessages(), ElementsAre(HasText("Settings have not been saved.")));
    waitUntilUpdated();
    // The control shows the camera's width again, and 640 was never written.
    EXPECT_EQ(input<QSpinBox>("Width")->value(), 512);
    EXPECT_EQ(camera.port->writes, 0);
    pages->setCameraLive(false);
    EXPECT_TRUE(input<QSpinBox>("Width")->isEnabled());
}

TEST_F(FeaturePagesTest, LoadsAndSavesUserSets) {
    camera.integer("Width", 512, size)
        .choice("UserSetSelector", {"Default", "UserSet1"})
        .command("UserSetLoad")
        .command("UserSetSave");
    // UserSet1 has the number 1 here, while the first entry of the box is stored as -1, as the
    // check after the selection shows.
    manager.setStartupUserSet(1);
    open();
    auto* startup = input<QComboBox>("User Set Startup Selector");
    EXPECT_EQ(startup->currentText(), "UserSet1");
    // Signals could come late, so the test waits before it concludes that there are none.
    waitUntilUpdated();
    EXPECT_EQ(takeSignals(), QStringList()) << "opening the page changes nothing";
    startup->setCurrentIndex(0);
    waitUntilUpdated();
    EXPECT_EQ(manager.startupUserSet(), -1);
    EXPECT_EQ(takeSignals(), QStringList("start"));

    // The selector is still at its first entry, "Default". The page itself must refuse to save,
    // without writing anything to the camera.
    click("Save");
    EXPECT_EQ(camera.port->writes, 0);
    EXPECT_THAT(problems(pages->basicPage()), ElementsAre(HasText("can't be overwritten")));

    // The command is written, but it counts as done only when its register reads 0 again. Until
    // then, no signal may be emitted.
    click("Load");
    EXPECT_EQ(takeSignals(), QStringList()) << "it isn't done yet";
    // The test now acts as the camera. The width has to change before the command is reported as
    // done, because the page reads the new values once it notices the end.
    camera.set("Width", 320);
    camera.set("UserSetLoad", 0);
    EXPECT_TRUE(QTest::qWaitFor([this] { return !emittedSignals.isEmpty(); }));
    // After the first signal, this leaves time for the features to be read and for a superfluous
    // second signal to show up.
    waitUntilUpdated();
    EXPECT_EQ(takeSignals(), QStringList("user set"));
    EXPECT_EQ(input<QSpinBox>("Width")->value(), 320);
    // Loading successfully also removes the error that saving has left.
    EXPECT_EQ(problems(pages->basicPage()), QStringList());
}

TEST_F(FeaturePagesTest, StopsReadingFromAnUnresponsiveCamera) {
    camera.integer("Width", 512, size).integer("Height", 512, size).integer("GainRaw", 16, size);
    open();
    // The pages were created while the camera still answered, so this affects only the refresh and
    // the second open().
    camera.port->behavior = MemoryPort::Unresponsive;
    int reads = camera.port->reads;
    click("Refresh");
    // Three features would need several reads. A single one shows that the first failure ends the
    // refresh, instead of a timeout for each feature.
    EXPECT_EQ(camera.port->reads, reads + 1);
    EXPECT_EQ(services.takeMessages().size(), 1);
    reads = camera.port->reads;
    // New pages on the same handle try once more, and give up after one read as well.
    open();
    waitUntilUpdated();
    EXPECT_EQ(camera.port->reads, reads + 1);
    EXPECT_EQ(services.takeMessages().size(), 1);
    EXPECT_EQ(problems(pages->basicPage()).size(), 1);
}

/// The main thread is waiting for the camera. Features that have been read are shown, even if they were slow.
TEST_F(FeaturePagesTest, ShowsFeaturesReadFromASlowCameraWithinTenSeconds) {
    // The order matters: the first four features are expected on the page, and the last one is
    // not.
    const QStringList names{"Width", "Height", "BinningHorizontal", "BinningVertical", "GainRaw"};
    for (const QString& name : names)
        camera.integer(name, 64, size);
    // With one slow read for each feature, 7.8 s have passed after three of them, so the fourth is
    // still read. It ends after 10.4 s, beyond the limit of ten seconds, and the fifth is left
    // out.
    camera.port->delay = std::chrono::milliseconds(2600);
    open();
    // Later reads from the event loop shall not slow down the rest of the test.
    camera.port->delay.store({});
    EXPECT_EQ(input<QSpinBox>("Width")->value(), 64);
    EXPECT_EQ(input<QSpinBox>("Binning Vertical")->value(), 64);
    // The gain wasn't read in time. Instead of a control, there is a message that refers to the
    // other page.
    EXPECT_FALSE(input<QSpinBox>("Gain"));
    EXPECT_THAT(problems(pages->basicPage()), ElementsAre(HasText("is on the page \"Advanced\"")));
}

/// Responds to this number of reads, and then no more.
class FailingPort : public MemoryPort {
public:
    explicit FailingPort(int successfulReads) : MemoryPort(1024), m_successfulReads(successfulReads) {}
    void read(void* bytes, std::uint64_t address, std::size_t length) override {
        // The check comes before the read is counted, so with 0 even the first read fails. The
        // port never recovers, since nothing resets the behavior.
        if (reads == m_successfulReads)
            behavior = Unresponsive;
        MemoryPort::read(bytes, address, length);
    }

private:
    const int m_successfulReads;
};

TEST_F(FeaturePagesTest, SurvivesLosingTheCameraWhileCreatingThePages) {
    // Whether the width exists depends on a register that isn't cached. Asking for it therefore
    // reads from the port too, which adds places where the camera can get lost.
    camera.integer("Width", 512, size + "<pIsImplemented>HasWidth</pIsImplemented>")
        .more(R"(<IntReg Name="HasWidth"><Address>512</Address><Length>4</Length><AccessMode>RO</AccessMode>
            <pPort>Device</pPort><Cachable>NoCache</Cachable><Endianess>LittleEndian</Endianess></IntReg>)");
    constexpr int maxReads = 20;
    // Each round loses the camera one read later than the round before: at the first read, at the
    // second, and so on up to the twentieth.
    for (int successfulReads = 0; successfulReads < maxReads; ++successfulReads) {
        SCOPED_TRACE(successfulReads);
        // Every round needs a new port, as the read counter and the behavior of the last one are
        // used up.
        const auto port = std::make_shared<FailingPort>(successfulReads);
        // The first line sets the value of the width to 512. The second one writes to address 512,
        // where HasWidth is located; without the 1, the width would count as not implemented.
        port->set(0, std::int64_t(512));
        port->set(512, 1);
        std::unique_ptr<GenApi::NodeMap> nodes = camera.connect();
        nodes->connectPort(port);
        // As the handle is set here, open() uses this camera and doesn't connect one with an
        // ordinary port.
        handle = std::make_shared<MemoryCamera>(std::move(nodes));
        EXPECT_NO_THROW(open());
    }
}

TEST_F(FeaturePagesTest, OmitsEnumerationsWithInvalidDescriptions) {
    // The value "one" isn't a number. One such entry makes the whole enumeration unusable, but it
    // must not affect the width or the creation of the pages.
    camera.integer("Width", 512, size).more(R"(
        <Enumeration Name="UserSetSelector"><Value>0</Value>
            <EnumEntry Name="Default"><Value>0</Value></EnumEntry>
            <EnumEntry Name="Broken"><Value>one</Value></EnumEntry></Enumeration>)");
    ASSERT_NO_THROW(open());
    EXPECT_TRUE(input<QSpinBox>("Width"));
    EXPECT_FALSE(input<QComboBox>("User Set To Load/Save"));
}

TEST_F(FeaturePagesTest, ShowsOnlyFeaturesThatTheCameraHas) {
    // The selector for the gain has nothing to select, because the camera has no gain.
    camera.integer("ExposureTime", 16, size)
        .integer("ExposureTimeRaw", 16, size)
        .choice("GainSelector", {"All"})
        .choice("DeviceLinkThroughputLimitMode", {"On"});
    open();
    EXPECT_TRUE(input<QSpinBox>("Exposure Time"));
    EXPECT_FALSE(input<QComboBox>("Select Gain")) << "without a gain";
    QStringList groups;
    for (const QGroupBox* group : pages->basicPage()->findChildren<QGroupBox*>())
        if (!group->isHidden())
            groups += group->title();
    EXPECT_EQ(groups, (QStringList{"Format and Resolution", "Display and Acquisition", "Bandwidth"}));
}

TEST_F(FeaturePagesTest, ListsAllFeaturesAndFindsThemByTyping) {
    // The tree has to cope with several oddities: "Format" contains "Root" again, which would be
    // an endless recursion, a display name looks like HTML, one feature is invisible, and one is a
    // plain register without a suitable control.
    camera.integer("Width", 512, size)
        .integer("PayloadSize", 262144, "<Min>0</Min><Max>1000000</Max>")
        .command("UserSetLoad")
        .more(R"(
        <Category Name="Root"><pFeature>Transport</pFeature><pFeature>Format</pFeature></Category>
        <Category Name="Format"><pFeature>Width</pFeature><pFeature>Root</pFeature>
            <pFeature>Pictured</pFeature></Category>
        <Integer Name="Pictured"><DisplayName>&lt;img src='/dev/zero'&gt;</DisplayName><Value>1</Value></Integer>
        <Category Name="Transport"><pFeature>UserSetLoad</pFeature><pFeature>Hidden</pFeature>
            <pFeature>Table</pFeature><pFeature>PayloadSize</pFeature></Category>
        <Integer Name="Hidden"><Visibility>Invisible</Visibility><Value>1</Value></Integer>
        <Register Name="Table"><Address>0</Address><Length>8</Length><AccessMode>RW</AccessMode>
            <pPort>Device</pPort></Register>)");
    open();
    QWidget* const page = pages->advancedPage();
    // Building the tree needs only the description, so showing the page must not cause any reads.
    const int reads = camera.port->reads;
    pages->onPageShown(page);
    EXPECT_EQ(camera.port->reads, reads);
    auto* tree = page->findChild<QTreeWidget*>();
    ASSERT_TRUE(tree);
    QStringList names;
    for (QTreeWidgetItemIterator item(tree); *item; ++item)
        names += (*item)->text(0);
    // The entries of each category are sorted by name, not in the order of the description. "Root"
    // isn't repeated below "Format", and "Hidden" is missing.
    EXPECT_EQ(names, (QStringList{"Root", "Format", "<img src='/dev/zero'>", "Width", "Transport",
                                  "PayloadSize", "Table", "UserSetLoad"}));
    // The branch is collapsed at first. Typing must find a feature in it nevertheless, and expand
    // the branch.
    EXPECT_FALSE(tree->findItems("Transport", Qt::MatchRecursive)[0]->isExpanded());
    QTest::keyClicks(tree, "payl");
    EXPECT_EQ(tree->currentItem()->text(0), "PayloadSize");
    EXPECT_TRUE(tree->currentItem()->parent()->isExpanded());
    EXPECT_TRUE(tree->findItems("Hidden", Qt::MatchRecursive).isEmpty());
    EXPECT_EQ(input<QWidget>("PayloadSize", page)->isEnabled(), true);

    // A format that is set on this page is reported in the same way as an applied one.
    tree->setCurrentItem(tree->findItems("Width", Qt::MatchRecursive)[0]);
    // The control of the feature selected before is gone as soon as the selection changes.
    EXPECT_FALSE(input<QWidget>("PayloadSize", page));
    input<QSpinBox>("Width", page)->setValue(640);
    waitUntilUpdated();
    EXPECT_EQ(camera.get("Width"), 640);
    EXPECT_EQ(takeSignals(), QStringList("format"));

    tree->setCurrentItem(tree->findItems("Table", Qt::MatchRecursive)[0]);
    EXPECT_EQ(problems(page), QStringList("This kind of feature can't be edited."));

    // The names of features must not be interpreted as HTML.
    tree->setCurrentItem(tree->findItems("<img src='/dev/zero'>", Qt::MatchRecursive)[0]);
    ASSERT_TRUE(input<QWidget>("<img src='/dev/zero'>", page));
    for (const QLabel* label : page->findChildren<QLabel*>())
        EXPECT_TRUE(label->textFormat() == Qt::PlainText || !Qt::mightBeRichText(label->text()));

    // A command continues when the user selects a different feature.
    tree->setCurrentItem(tree->findItems("UserSetLoad", Qt::MatchRecursive)[0]);
    // The command is now pending, because its register doesn't become 0 until the test sets it.
    page->findChild<QPushButton*>()->click();
    tree->setCurrentItem(tree->findItems("Table", Qt::MatchRecursive)[0]);
    // The button is hidden but must still exist while the command runs. Once the end has been
    // reported, it is deleted, as the last check of this part shows.
    EXPECT_FALSE(page->findChild<QPushButton*>()->isVisible());
    camera.set("UserSetLoad", 0);
    waitUntilUpdated();
    EXPECT_EQ(takeSignals(), QStringList("user set"));
    EXPECT_FALSE(page->findChild<QPushButton*>());

    // The next page opens at the same feature.
    open();
    // The position has to outlive the pages, since open() has destroyed the old ones.
    pages->onPageShown(pages->advancedPage());
    EXPECT_EQ(pages->advancedPage()->findChild<QTreeWidget*>()->currentItem()->text(0), "Table");
}

TEST_F(FeaturePagesTest, ReportsFormatChangesCausedByOtherFeatures) {
    // The width is calculated: 20480 / 16 = 1280 at first, and 20480 / 32 = 640 after the
    // decimation has changed. No one writes to the width itself, so the page has to notice the
    // effect.
    camera.integer("Decimation", 16, size).integer("Gain", 16, size).more(R"(
        <Category Name="Root"><pFeature>Decimation</pFeature><pFeature>Gain</pFeature></Category>
        <IntSwissKnife Name="Width"><pVariable Name="D">Decimation</pVariable><Formula>20480 / D</Formula>
        </IntSwissKnife>)");
    open();
    QWidget* const page = pages->advancedPage();
    pages->onPageShown(page);
    auto* tree = page->findChild<QTreeWidget*>();
    // The gain comes first. The check for signals in the second round then shows that changing the
    // gain wasn't reported as a new format.
    for (const QString name : {"Gain", "Decimation"}) {
        tree->setCurrentItem(tree->findItems(name, Qt::MatchRecursive)[0]);
        EXPECT_EQ(takeSignals(), QStringList());
        input<QSpinBox>(name, page)->setValue(32);
        waitUntilUpdated();
    }
    EXPECT_EQ(takeSignals(), QStringList("format"));
}

} // namespace
