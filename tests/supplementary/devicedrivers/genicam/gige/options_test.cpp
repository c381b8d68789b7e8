/*
 * Operates the GigE Vision settings page through its real controls and checks what reaches the
 * stored configuration, the camera manager and the page itself. Controls are found by the text
 * shown to the user, not by object names. The fixture connects the manager to a simulated camera
 * before it opens the page, so every test that isn't skipped starts with a connected camera.
 * Changes that the manager applies in the background are polled with `waitFor`, the others are
 * checked at once.
 */
#include "supplementary/devicedrivers/genapi/editors/ip_ctrl.h"
#include "supplementary/devicedrivers/genicam/genicam_options_widget.h"
#include "supplementary/devicedrivers/genicam/gige/gige_camera_manager.h"
#include "tests/print_qt.h"
#include "tests/supplementary/devicedrivers/genicam/gige/camera_network.h"
#include "tests/supplementary/devicedrivers/genicam/gige/camera_peer.h"
#include "tests/supplementary/devicedrivers/genicam/gige/test_services.h"
#include "tests/wait_for.h"

#include <gmock/gmock.h>

#include <QCheckBox>
#include <QComboBox>
#include <QGroupBox>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>
#include <QtTest/QTest>

#include <cstring>
#include <optional>

using namespace testing;

namespace {

/// The settings page with a real camera manager.
struct GigeOptionsTest : Test {
    // The simulated camera must exist before the manager lists its devices, since the first one
    // listed is connected. On an empty list, `value(0)` yields a default element instead of
    // reading out of range.
    void SetUp() override {
        const QByteArray& problem = CameraNetwork::instance()->problem();
        if (!problem.isEmpty())
            GTEST_SKIP() << "Not tested: " << problem.constData();
        peer.emplace(CameraPeer::Setup{});
        ASSERT_TRUE(manager->connectCamera(manager->deviceList().value(0), nullptr));
        openPage();
    }
    // Can be called again to replace the page. The new page is built before the assignment
    // destroys the old one, and `services.page` must then follow because it is a plain pointer.
    void openPage() {
        page = std::make_unique<GenICamOptionsWidget>(manager, false, false);
        services.page = page.get();
        manager->settingsDialogCreated(true);
        page->show();
    }
    // Callers name `Widget` explicitly, since it can't be deduced from a lambda. The first match
    // wins; if there is none, the exception fails the test instead of a null pointer being used.
    template <typename Widget>
    Widget& find(const QObject& parent, std::function<bool(const Widget&)> isWanted) const {
        for (auto* widget : parent.findChildren<Widget*>())
            if (isWanted(*widget))
                return *widget;
        throw std::runtime_error("The page lacks a control.");
    }
    QComboBox& boxWith(const char* item) const {
        return find<QComboBox>(*page, [=](const QComboBox& box) { return box.findText(item) >= 0; });
    }
    // A line edit shows no fixed text to search for, so it is reached through the label whose
    // buddy it is.
    QLineEdit& heartbeat() const {
        return *qobject_cast<QLineEdit*>(find<QLabel>(*page, [](const QLabel& label) {
                                             return label.text() == "Heartbeat timeout";
                                         }).buddy());
    }
    void choose(const char* item) const {
        QComboBox& box = boxWith(item);
        box.setCurrentText(item);
        // Qt emits `activated` only when the user picks an item, not when code sets it, so the
        // signal is sent by hand.
        emit box.activated(box.currentIndex());
    }
    // Reads 32 bits at a byte offset in the configuration, so the tests also depend on its memory
    // layout. Copying avoids alignment and aliasing problems.
    std::uint32_t stored(std::size_t offset) {
        std::uint32_t value = 0;
        std::memcpy(&value, reinterpret_cast<const char*>(&services.config()) + offset, sizeof value);
        return value;
    }

    // Members are destroyed in reverse order: first the page, then the manager, then the services
    // that the manager was given, and finally the camera.
    std::optional<CameraPeer> peer;
    TestServices services;
    const std::shared_ptr<GigeCameraManager> manager = std::make_shared<GigeCameraManager>(services);
    std::unique_ptr<GenICamOptionsWidget> page;
};

} // namespace

TEST_F(GigeOptionsTest, StoresAndRestoresConnectionSettings) {
    choose("Large");
    ASSERT_TRUE(waitFor([&] { return stored(1304) == 8150; }));
    // Without the selection, the typed digits would be added to the old value instead of replacing
    // it.
    heartbeat().selectAll();
    QTest::keyClicks(&heartbeat(), "2500\r");
    EXPECT_EQ(stored(1312), 2500u) << "at once: the same key may end a dialog";
    EXPECT_TRUE(manager->canStartStreaming());
    // Only the configuration and the manager outlive the first page, so the new one can't take the
    // values from old widgets.
    openPage();
    EXPECT_EQ(boxWith("Large").currentText(), "Large");
    EXPECT_EQ(heartbeat().text(), "2500");
}

TEST_F(GigeOptionsTest, ForcesAnIpAddressOnlyIfItIsComplete) {
    const auto group =
        &find<QGroupBox>(*page, [](const QGroupBox& box) { return box.title() == "Force IP"; });
    auto& isOn = *group->findChild<QCheckBox*>();
    auto& apply = *group->findChild<QPushButton*>();
    auto& address = *group->findChild<IPCtrl*>();
    isOn.click();
    // The third number is missing, so applying must show the hint and leave the setting off.
    address.setText("10.78..9");
    apply.click();
    QCoreApplication::processEvents();
    const auto hasHint = [&](const char* hint) {
        // `find` throws if no label has this text, so the result only tells whether an existing
        // label is shown.
        return find<QLabel>(*group, [=](const QLabel& label) { return label.text() == hint; }).isVisible();
    };
    EXPECT_TRUE(hasHint("The IP address or subnet is incomplete."));
    EXPECT_FALSE(services.config().gige.forceIpEnabled);

    address.setText("10.78.0.9");
    apply.click();
    const auto currentAddress = [&] {
        GenicamCameraManager::DeviceInformation deviceInformation;
        manager->currentIdentifier(&deviceInformation);
        return deviceInformation[4];
    };
    // Changing the address takes a while. Both conditions must hold together: the new address is
    // reported and the camera can stream again.
    EXPECT_TRUE(waitFor([&] { return manager->canStartStreaming() && currentAddress() == "10.78.0.9"; }));
    EXPECT_TRUE(services.config().gige.forceIpEnabled);

    choose("Read Only");
    EXPECT_TRUE(waitFor([&] { return !isOn.isEnabled(); }));
    EXPECT_FALSE(isOn.isChecked());
}

TEST_F(GigeOptionsTest, DiscardsPendingSettingsOfDisabledGroups) {
    const auto groupOf = [this](const char* title) {
        return &find<QGroupBox>(*page, [=](const QGroupBox& box) { return box.title() == title; });
    };
    const auto* multicast = groupOf("Multicast");
    auto& isMulticast = *multicast->findChild<QCheckBox*>();
    auto& isIpForced = *groupOf("Force IP")->findChild<QCheckBox*>();
    isMulticast.click();
    // Reports an edited address without typing it; this line doesn't change the control's own
    // text.
    emit multicast->findChild<IPCtrl*>()->textEdited("239.1.2.3");
    isIpForced.click();
    EXPECT_TRUE(manager->networkSettingsPending());
    isMulticast.click();
    // Switching Multicast off drops only its own change; Force IP keeps the settings pending until
    // it is switched off too.
    EXPECT_TRUE(manager->networkSettingsPending());
    isIpForced.click();
    EXPECT_FALSE(manager->networkSettingsPending());
    isIpForced.click();
    // Closing the page without applying must also discard what is pending.
    page.reset();
    EXPECT_FALSE(manager->networkSettingsPending());
}
