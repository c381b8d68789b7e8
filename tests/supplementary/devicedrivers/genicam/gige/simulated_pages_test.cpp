/*
 * Shows the feature pages for a camera that runs as a process of its own, and compares what the
 * user would read with what that camera offers. The values go from the camera through the manager
 * and the camera handle to the widgets, and for the width also back to the camera. The camera
 * needs its MAC address before the manager lists it, because the address is the name by which it
 * is connected.
 */
#include "supplementary/devicedrivers/genicam/feature_pages.h"

#include "supplementary/devicedrivers/genicam/gige/gige_camera_manager.h"
#include "tests/print_qt.h"
#include "tests/supplementary/devicedrivers/genicam/form_field.h"
#include "tests/supplementary/devicedrivers/genicam/gige/simulated_camera.h"
#include "tests/supplementary/devicedrivers/genicam/gige/test_services.h"

#include <QComboBox>
#include <QGroupBox>
#include <QLineEdit>
#include <QPushButton>
#include <QSpinBox>
#include <QTreeWidget>

#include <gmock/gmock.h>

#include <map>

using namespace testing;

namespace {

/// Returns the number next to a label and its limits, as the user sees them.
QString shown(const QWidget& page, const QString& label) {
    const auto* box = formField<QAbstractSpinBox>(page, label);
    // A missing field becomes a text, so it fails only its own comparison and the test goes on.
    if (!box)
        return "nothing";
    // The limits are the last label beside the box, which gives a text like "512 [1, 2048]".
    return box->text() + ' ' + box->parentWidget()->findChildren<QLabel*>().last()->text();
}

TEST(FeaturePages, ShowsTheFeaturesOfASimulatedCamera) {
    if (const QByteArray& problem = CameraNetwork::instance()->problem(); !problem.isEmpty())
        GTEST_SKIP() << "Not tested: " << problem.constData();
    TestServices services;
    // Declared before the manager and the camera handle, so it is destroyed after them and its
    // process outlives their connection.
    const SimulatedCamera simulated;
    ASSERT_TRUE(simulated.waitAndSetMacAddress(1234, services));
    GigeCameraManager manager(services);
    ASSERT_EQ(manager.deviceList(), QStringList("1234"));
    const GenicamCameraHandle camera = manager.connectCamera("1234", nullptr);
    ASSERT_TRUE(camera);
    FeaturePages pages(manager, camera, false, false);

    const QWidget& basic = *pages.basicPage();
    const auto* format = formField<QComboBox>(basic, "Pixel Format");
    ASSERT_TRUE(format);
    EXPECT_EQ(format->count(), 7);
    EXPECT_EQ(format->currentText(), "Mono8");
    EXPECT_EQ(shown(basic, "Width"), "512 [1, 2048]");
    EXPECT_EQ(shown(basic, "Height"), "512 [1, 2048]");
    EXPECT_EQ(shown(basic, "Binning Horizontal"), "1 [1, 16]");
    EXPECT_EQ(shown(basic, "Binning Vertical"), "1 [1, 16]");
    EXPECT_THAT(shown(basic, "Exposure Time").toStdString(),
                AllOf(StartsWith("10000.000000"), EndsWith("[10.000000, 10000000.000000]")));
    EXPECT_EQ(shown(basic, "Gain"), "0 [0, 10]");
    EXPECT_TRUE(formField<QComboBox>(basic, "Acquisition Mode"));
    // isHidden() tells whether the group itself was hidden. isVisible() would be false for all
    // groups, as the page isn't on the screen.
    for (const QGroupBox* group : basic.findChildren<QGroupBox*>())
        EXPECT_EQ(group->isHidden(), group->title() == "User Set" || group->title() == "Bandwidth");

    QWidget* const advanced = pages.advancedPage();
    pages.onPageShown(advanced);
    auto* tree = advanced->findChild<QTreeWidget*>();
    ASSERT_TRUE(tree);
    const QTreeWidgetItem& root = *tree->topLevelItem(0);
    std::map<QString, int> features;
    for (int category = 0; category < root.childCount(); ++category)
        features[root.child(category)->text(0)] = root.child(category)->childCount();
    EXPECT_EQ(features, (std::map<QString, int>{{"AcquisitionControl", 9},
                                                {"Debug", 1},
                                                {"DeviceControl", 5},
                                                {"ImageFormatControl", 9},
                                                {"TransportLayerControl", 1}}));
    tree->keyboardSearch("payl");
    EXPECT_EQ(tree->currentItem()->text(0), "PayloadSize");
    const auto* payload = formField<QLineEdit>(*advanced, "PayloadSize");
    ASSERT_TRUE(payload);
    EXPECT_FALSE(payload->isEnabled());
    // 512 x 512 pixels of one byte each, as in Mono8, are 262144 bytes.
    EXPECT_EQ(payload->text(), "262144");

    formField<QSpinBox>(basic, "Width")->setValue(640);
    for (QPushButton* button : basic.findChildren<QPushButton*>())
        if (button->text() == "Apply")
            button->click();
    EXPECT_TRUE(waitFor([&] { return camera->width() == 640; }));
    // 640 x 512 is 327680. The pointer to the field is used again, so showing the page anew must
    // update the field and not replace it.
    pages.onPageShown(advanced);
    EXPECT_EQ(payload->text(), "327680");
    EXPECT_EQ(services.takeMessages(), QStringList());
}

} // namespace
