/*
 * Builds the camera page and keeps its controls in step with the manager's camera and the stored
 * configuration. A newly chosen camera, for example, goes from the list through a queued call to
 * `applySettings`, which runs the manager's work inside `perform`. Afterwards `perform` queues
 * `showAll`, which fills the controls again and replaces the feature tabs if the camera object has
 * changed. The page can be deleted during such work, so code after it may use members only if
 * `perform` returned true. A page for a new device keeps its choice in `chosen` and connects
 * directly instead of emitting a signal.
 */
#include "supplementary/devicedrivers/genicam/genicam_options_widget.h"

#include "common/common_qt/qt_helper.h"
#include "common/common_qt/wheel_filter.h"
#include "supplementary/devicedrivers/genicam/feature_pages.h"
#include "supplementary/devicedrivers/genicam/options/gige_options.h"
#include "supplementary/devicedrivers/genicam/options/usb3_options.h"

#include <QApplication>
#include <QComboBox>
#include <QFormLayout>
#include <QGroupBox>
#include <QMessageBox>
#include <QPlainTextEdit>
#include <QPushButton>
#include <QSignalBlocker>
#include <QTabWidget>
#include <QTimer>
#include <QVBoxLayout>

#include <algorithm>
#include <optional>
#include <tuple>
#include <utility>

struct GenICamOptionsWidget::Impl {
    Impl(GenICamOptionsWidget& itsPage, std::shared_ptr<GenicamCameraManager> itsManager,
         bool itsSelectionOnly, bool itsIsLive);

    GenICamOptionsWidget& page;
    const std::shared_ptr<GenicamCameraManager> manager;
    const bool selectionOnly;
    // Follows the camera's state through `setCameraLive`. While it is true, the camera list, the
    // rescan button and the driver's settings are disabled.
    bool isLive;

    QTabWidget* const tabs = new QTabWidget;
    QComboBox* const cameras = new QComboBox;
    QPushButton* const rescan = new QPushButton("Reconnect/Rescan");
    QPlainTextEdit* const information = new QPlainTextEdit;
    // The settings of the transport. Both are null for pylon cameras.
    std::unique_ptr<GigeOptions> gige;
    std::unique_ptr<Usb3Options> usb3;
    /// The previously stored settings, while the user's changes haven't been applied yet.
    std::optional<U3VConfig> usb3Before;
    QList<QWidget*> driverSettings;
    /// Null if no camera is connected.
    std::unique_ptr<FeaturePages> features;

    // The results of the last search
    bool isSearched = false;
    // Parallel lists: `names[i]` belongs to `identifiers[i]`. Only `search` replaces them, and
    // always both together.
    QStringList identifiers, names;
    /// The camera chosen for a new device.
    QString chosen;

    // The controls
    QWidget* makeConnectPage();
    QGroupBox* makeCameraGroup();
    void connectGige();
    void connectUsb3();

    // The cameras
    template <typename Work>
    bool perform(Work work);
    bool search();
    void searchOnce();
    void chooseFreeCamera();
    // For a new device the user's choice counts, even if the manager has a different camera or
    // none.
    QString current() const { return selectionOnly ? chosen : manager->currentIdentifier(); }
    bool isCurrentThere() const { return manager->currentCamera() && manager->canStartStreaming(); }
    void onCameraChosen(const QString& identifier);
    void onRescan();
    void applySettings(const QString& identifier, bool restartsAcquisition, bool isOtherCamera);

    // Updating the page
    void showAll();
    void showCameras();
    void showInformation();
    void showFeatures();
    void refreshFeatures();
    void onTabChanged();
    void setCameraLive(bool isCameraLive);
};

// The controls

GenICamOptionsWidget::GenICamOptionsWidget(std::shared_ptr<GenicamCameraManager> manager, bool selectionOnly,
                                           bool cameraLive)
    : m_impl(new Impl(*this, std::move(manager), selectionOnly, cameraLive)) {
    auto* column = new QVBoxLayout(this);
    column->setContentsMargins(0, 0, 0, 0);
    column->addWidget(m_impl->tabs);
    m_impl->tabs->addTab(m_impl->makeConnectPage(), "Connect");
    if (selectionOnly) {
        // The search must come first, because `chooseFreeCamera` picks from the lists it fills. It
        // also sets `isSearched`, so showing the page doesn't search again.
        m_impl->search();
        m_impl->chooseFreeCamera();
    }
    m_impl->showAll();

    // Connect this only now. Adding the first tab makes it current, and `onTabChanged` would then
    // store index 0 before `showFeatures` has read the index of the tab to restore.
    connect(m_impl->tabs, &QTabWidget::currentChanged, this, [this] { m_impl->onTabChanged(); });
    if (selectionOnly)
        return;
    GenicamCameraManager* const itsManager = m_impl->manager.get();
    connect(itsManager, &GenicamCameraManager::sigCameraStateChanged, this,
            [this](bool isLive) { m_impl->setCameraLive(isLive); });
    connect(itsManager, &GenicamCameraManager::sigCameraDisconnected, this,
            [this] { m_impl->showCameras(); });
}

GenICamOptionsWidget::~GenICamOptionsWidget() {
    // The tabs would otherwise emit signals while they are being deleted.
    m_impl->tabs->disconnect(this);
}

GenICamOptionsWidget::Impl::Impl(GenICamOptionsWidget& itsPage,
                                 std::shared_ptr<GenicamCameraManager> itsManager, bool itsSelectionOnly,
                                 bool itsIsLive)
    : page(itsPage), manager(std::move(itsManager)), selectionOnly(itsSelectionOnly), isLive(itsIsLive) {
    const GenicamConfigBlock& config = manager->services().config();
    if (manager->isUsb3Vision())
        usb3 = std::make_unique<Usb3Options>(*manager, config.usb3);
    else if (!manager->isPylon())
        gige = std::make_unique<GigeOptions>(*manager, config.gige);
}

QWidget* GenICamOptionsWidget::Impl::makeConnectPage() {
    auto* connectPage = new QWidget;
    auto* column = new QVBoxLayout(connectPage);
    column->addWidget(makeCameraGroup());
    if (!selectionOnly && gige) {
        column->addWidget(gige->makeMulticastGroup());
        column->addWidget(gige->makeForceIpGroup());
    } else if (!selectionOnly && usb3) {
        column->addWidget(usb3->makeAdvancedGroup());
    }

    if (gige || usb3) {
        auto* miscellaneous = new QGroupBox("Miscellaneous");
        auto* form = new QFormLayout(miscellaneous);
        if (gige)
            gige->addMiscellaneous(*form);
        else
            usb3->addMiscellaneous(*form, selectionOnly);
        column->addWidget(miscellaneous);
    }

    auto* device = new QGroupBox("Device Information");
    constexpr int height = 100;
    information->setReadOnly(true);
    information->setFixedHeight(height);
    (new QVBoxLayout(device))->addWidget(information);
    column->addWidget(device);
    column->addStretch();
    if (gige)
        connectGige();
    else if (usb3)
        connectUsb3();
    return connectPage;
}

QGroupBox* GenICamOptionsWidget::Impl::makeCameraGroup() {
    constexpr int width = 200;
    cameras->setObjectName("cameras");
    cameras->setMinimumWidth(width);
    // The width doesn't follow the contents, so long camera names can't widen the page.
    cameras->setSizeAdjustPolicy(QComboBox::AdjustToMinimumContentsLengthWithIcon);
    CommonQt::WheelFilter::install(cameras);
    rescan->setToolTip("Search for cameras");
    rescan->setSizePolicy(QSizePolicy::Fixed, QSizePolicy::Fixed);

    auto* group = new QGroupBox("Select Camera");
    auto* form = new QFormLayout(group);
    form->setFieldGrowthPolicy(QFormLayout::AllNonFixedFieldsGrow);
    form->addRow("Camera", cameras);
    if (gige)
        gige->addConnection(*form);
    driverSettings = manager->services().addSettings(*form);
    form->addRow(rescan);
    // Queue these calls, because the host may delete the controls during them.
    connect(cameras, qOverload<int>(&QComboBox::activated), &page, [this](int index) {
        // `activated` is emitted only when the user picks an entry, so refilling the list in
        // `showCameras` doesn't lead here. The identifier is read now, because the list may have
        // been refilled by the time the queued call runs. The entry "None" has no data and gives
        // an empty identifier.
        QTimer::singleShot(0, &page, [this, identifier = cameras->itemData(index).toString()] {
            onCameraChosen(identifier);
        });
    });
    connect(
        rescan, &QPushButton::clicked, &page, [this] { onRescan(); }, Qt::QueuedConnection);
    return group;
}

void GenICamOptionsWidget::Impl::connectGige() {
    // `page` is the context of these queued calls, so Qt drops them if the page is deleted before
    // they run.
    const auto on = [this](auto signal, auto slot) {
        connect(gige.get(), signal, &page, slot, Qt::QueuedConnection);
    };
    // Store these settings immediately. The page may show the stored settings again before the queued call
    // runs.
    connect(gige.get(), &GigeOptions::connectionChanged, &page, [this] {
        GigeConfig& stored = manager->services().config().gige;
        stored.accessMode = gige->config().accessMode;
        stored.packetSize = gige->config().packetSize;
    });
    // This runs after the direct slot above has stored the values. `isOtherAccess` serves as both
    // flags: if it is true, the host is told to restart the acquisition and to treat the camera as
    // another one. Without a camera, the values are only stored.
    on(&GigeOptions::connectionChanged, [this](bool isOtherAccess) {
        if (!current().isEmpty())
            applySettings(current(), isOtherAccess, isOtherAccess);
    });
    // Store the value immediately, because the Enter key may close the dialog, too.
    connect(gige.get(), &GigeOptions::heartbeatChanged, &page, [this](int milliseconds) {
        manager->services().config().gige.heartbeatTimeout = std::uint32_t(milliseconds);
    });
    on(&GigeOptions::heartbeatChanged,
       [this](int milliseconds) { emit page.sigHeartbeatTimeoutValueChanged(milliseconds); });
    on(&GigeOptions::logFrameDropsChanged,
       [this](bool isOn) { emit page.sigLogFrameDropsStateChanged(isOn); });
    on(&GigeOptions::multicastChanged,
       [this](bool isOn, const QString& address, const QString& port, bool isApplied) {
           // The captured references stay valid, because `perform` runs the work before it
           // returns.
           perform([&, this] { emit page.sigMulticast(isOn, address, port, isApplied); });
       });
    on(&GigeOptions::forceIpSwitchedOff, [this](const QString& address, const QString& subnet) {
        perform([&, this] { emit page.sigForceIPCheckStateChanged(false, address, subnet); });
    });
    on(&GigeOptions::forceIpApplied, [this](const QString& address, const QString& subnet) {
        // The key is 0 if no camera is selected or if its identifier isn't a decimal number.
        const quint64 key = current().toULongLong();
        perform([&, this] { emit page.sigApplyForceIP(address, subnet, key, true); });
    });
}

void GenICamOptionsWidget::Impl::connectUsb3() {
    const auto on = [this](auto signal, auto slot) {
        connect(usb3.get(), signal, &page, slot, Qt::QueuedConnection);
    };
    connect(usb3.get(), &Usb3Options::changed, &page, [this] {
        // Store the settings immediately, because the Enter key may close the dialog, too.
        if (U3VConfig& stored = manager->services().config().usb3; !selectionOnly) {
            // Keep the oldest settings if several changes arrive before the queued calls run. If A
            // is stored and the user sets B and then C, `usb3Before` remains A. The first queued
            // call restores A and applies B. The second finds `usb3Before` empty, restores nothing
            // and applies C.
            usb3Before = usb3Before.value_or(stored);
            stored = usb3->config();
        }
        // Pass the new settings to the queued call, because the page may show the stored ones again before it
        // runs.
        QTimer::singleShot(0, &page, [this, wanted = usb3->config()] {
            // Restore the previous settings, because the new ones must not take effect before they are
            // applied.
            if (usb3Before)
                manager->services().config().usb3 = *std::exchange(usb3Before, std::nullopt);
            // `applySettings` reads the settings from `usb3`, so the wanted ones must be shown
            // there first.
            usb3->show(wanted);
            applySettings(current(), false, false);
        });
    });
    on(&Usb3Options::clearHaltRequested, [this] { emit page.sigClearHalt(current()); });
    on(&Usb3Options::setHaltRequested, [this] { emit page.sigSetHalt(current()); });
    on(&Usb3Options::haltStatusRequested, [this] { emit page.sigGetHaltStatus(current()); });
    on(&Usb3Options::reconnectionRequested, [this] { emit page.sigForceReconnection(); });
}

void GenICamOptionsWidget::showEvent(QShowEvent* event) {
    QWidget::showEvent(event);
    m_impl->searchOnce();
}

QString GenICamOptionsWidget::selectedCameraText() const {
    return m_impl->cameras->currentText();
}

QString GenICamOptionsWidget::selectedCamera() const {
    // This is the entry visible in the list, which can differ from the manager's camera. "None"
    // gives an empty string.
    return m_impl->cameras->currentData().toString();
}

bool GenICamOptionsWidget::forceIpRequest(QString& address, QString& subnet, std::uint64_t& deviceKey) const {
    if (!m_impl->gige || !m_impl->gige->isIpForced())
        return false;
    std::tie(address, subnet) = m_impl->gige->forcedIp();
    // As in `connectGige`, the key is the identifier read as a number, and 0 if none is selected.
    // The arguments remain unchanged when the function returns false.
    deviceKey = selectedCamera().toULongLong();
    return true;
}

bool GenICamOptionsWidget::multicastRequest(QString& address, QString& port) const {
    if (!m_impl->gige || !m_impl->gige->isMulticastOn())
        return false;
    std::tie(address, port) = m_impl->gige->multicast();
    return true;
}

// The cameras

/// Runs `work`, in which the manager may take seconds. The main thread processes events in the meantime, so
/// the host may delete the page. Returns false in that case.
template <typename Work>
bool GenICamOptionsWidget::Impl::perform(Work work) {
    // The pointer becomes null when the page is deleted. `this` is deleted along with the page, so
    // after `work` only local variables may be used until the pointer has been checked.
    const QPointer<GenICamOptionsWidget> itsPage = &page;
    // This copy keeps the manager alive for logging, even if the page held the last other
    // reference.
    const std::shared_ptr<GenicamCameraManager> itsManager = manager;
    QApplication::setOverrideCursor(Qt::WaitCursor);
    try {
        work();
    } catch (const std::exception& problem) {
        itsManager->logToHost(CameraServices::Error, "Camera settings", problem.what());
    }
    QApplication::restoreOverrideCursor();
    // Update the page later, so that the host can replace it first.
    if (itsPage)
        QTimer::singleShot(0, itsPage, [this] { showAll(); });
    return itsPage;
}

bool GenICamOptionsWidget::Impl::search() {
    // Set this before the search, not after it. Events are processed meanwhile, and `searchOnce`
    // could otherwise start a second search inside the first.
    isSearched = true;
    // The results go to local variables, because the members may be gone when the search returns.
    QStringList foundNames, found;
    const std::shared_ptr<GenicamCameraManager> itsManager = manager;
    if (!perform([&] { found = itsManager->deviceList(&foundNames); }))
        return false;
    // If the search threw an exception, `perform` has logged it and still returned true, so the
    // list of identifiers becomes empty. The `showAll` call that `perform` queued runs after this
    // and displays the new lists.
    identifiers = found;
    names = foundNames;
    return true;
}

/// Searches for cameras when the list is shown for the first time, but never while the camera is live.
void GenICamOptionsWidget::Impl::searchOnce() {
    if (!isSearched && !isLive && page.isVisible() && tabs->currentIndex() == 0)
        QTimer::singleShot(0, &page, [this] {
            // Check again, because showing the page and changing the tab can each queue a call
            // before the first one runs.
            if (!isSearched)
                search();
        });
}

void GenICamOptionsWidget::Impl::chooseFreeCamera() {
    const auto free =
        std::find_if_not(identifiers.begin(), identifiers.end(),
                         [this](const QString& identifier) { return manager->isInUse(identifier); });
    // If every camera is in use, or none was found, the previous choice stays.
    if (free == identifiers.end())
        return;
    chosen = *free;
    applySettings(chosen, true, true);
}

void GenICamOptionsWidget::Impl::onCameraChosen(const QString& identifier) {
    // There are four outcomes. The current camera is left alone if it is there, and connected
    // again if it isn't. A different camera that is in use is refused, and one that is free is
    // applied.
    const bool isOther = identifier != manager->currentIdentifier();
    // Store the choice even if the camera turns out to be in use. For a new device, the list then
    // keeps showing it with "(in use)", which is the text the dialog looks for.
    chosen = identifier;
    if (!isOther && (identifier.isEmpty() || isCurrentThere()))
        return;
    if (isOther && manager->isInUse(identifier)) {
        // The dialog for a new device reports this when the user closes it.
        if (selectionOnly)
            return;
        // `chosen` doesn't count here, so this moves the selection back to the manager's camera.
        showCameras();
        // Use the window as parent, because the host may replace the page while the message is open.
        QMessageBox::critical(page.window(), QCoreApplication::applicationName(),
                              "Camera is already in use!");
        // Leave without using any member, because this object may have been deleted while the
        // message was open.
        return;
    }
    if (!isOther && !selectionOnly)
        return manager->forceReconnection(identifier);
    // The forced IP address was meant for the previous camera.
    manager->services().config().gige.forceIpEnabled = false;
    applySettings(identifier, true, true);
}

void GenICamOptionsWidget::Impl::onRescan() {
    // The search processes events, so a second click could otherwise start another one inside it.
    rescan->setEnabled(false);
    // The page is gone in this case, and the button with it.
    if (!search())
        return;
    rescan->setEnabled(true);
    const QString identifier = current();
    if (selectionOnly)
        return identifier.isEmpty() ? chooseFreeCamera() : applySettings(identifier, true, true);
    if (identifier.isEmpty())
        return;
    const std::shared_ptr<GenicamCameraManager> itsManager = manager;
    perform([&] { itsManager->reconnectCamera(identifier, nullptr); });
}

void GenICamOptionsWidget::Impl::applySettings(const QString& identifier, bool restartsAcquisition,
                                               bool isOtherCamera) {
    // Copy the settings, because the page may be deleted during the call.
    GigeConfig gigeSettings;
    U3VConfig usb3Settings;
    // This stays null for pylon cameras. Otherwise it points to a local `GigeConfig` or
    // `U3VConfig`, depending on the transport, so the receiver may use it only during the call.
    void* settings = nullptr;
    if (gige)
        settings = &(gigeSettings = gige->config());
    else if (usb3)
        settings = &(usb3Settings = usb3->config());
    const std::shared_ptr<GenicamCameraManager> itsManager = manager;
    // Both flags matter only to the signal. Another camera passes true and true, a changed image
    // format true and false, and changed USB3 settings false and false.
    perform([&, this] {
        if (selectionOnly)
            itsManager->connectCamera(identifier, settings);
        else
            emit page.sigCameraSettingsChanged(identifier, restartsAcquisition, isOtherCamera, settings);
    });
}

// Updating the page

void GenICamOptionsWidget::Impl::showAll() {
    const GenicamConfigBlock& config = manager->services().config();
    if (gige) {
        gige->show(config.gige);
        gige->setCameraLive(isLive);
    } else if (usb3) {
        // The settings of a new device aren't stored until it has a camera.
        usb3->show(selectionOnly ? usb3->config() : config.usb3);
        usb3->setCameraLive(isLive);
    }
    // `onRescan` may have just enabled the button, so this also disables it again if the camera is
    // live.
    for (QWidget* control : QList<QWidget*>{cameras, rescan} + driverSettings)
        control->setEnabled(!isLive);
    showCameras();
    showInformation();
    showFeatures();
}

void GenICamOptionsWidget::Impl::showCameras() {
    // For a new device these two can differ: `selected` is the user's choice, while `own` is the
    // manager's camera.
    const QString selected = current(), own = manager->currentIdentifier();
    // `GenicamRivoraDialog::accept` searches the entry's text for "in use" and "disconnected", so
    // these words must change in both places.
    const QString ownSuffix = selectionOnly ? "" : isCurrentThere() ? " (selected)" : " (disconnected)";
    cameras->clear();
    cameras->addItem("None");
    // The manager's own camera gets its own suffix even if it counts as in use. With cameras A and
    // B, where A is connected here and B elsewhere, the list reads "None", "A (selected)", "B (in
    // use)".
    for (int i = 0; i < identifiers.size(); ++i) {
        const bool isInUse = manager->isInUse(identifiers[i]);
        cameras->addItem(names.value(i) + (identifiers[i] == own ? ownSuffix
                                           : isInUse             ? " (in use)"
                                                                 : ""),
                         identifiers[i]);
    }
    // Keep the selected camera in the list even if the last search didn't find it or there hasn't
    // been one yet. Otherwise the list would show "None" although a camera is set.
    if (!selected.isEmpty() && !identifiers.contains(selected))
        cameras->addItem(manager->displayName({}) + ownSuffix, selected);
    // `findData` returns -1 if nothing matches, so without a selected camera this ends at index 0,
    // "None".
    cameras->setCurrentIndex(std::max(0, cameras->findData(selected)));
    cameras->setToolTip(CommonQt::plainToolTip(cameras->currentText()));
}

void GenICamOptionsWidget::Impl::showInformation() {
    GenicamCameraManager::DeviceInformation deviceInformation;
    const GenicamCameraHandle camera = manager->currentCamera();
    // Show this even if the camera can't be connected, because its IP address may be the reason.
    manager->currentIdentifier(&deviceInformation);
    // These names are bound by position, so they must follow the order of the members of
    // `DeviceInformation`.
    const auto& [manufacturer, model, version, more, address, hostAddress, standard] = deviceInformation;
    QStringList lines{"Manufacturer: " + manufacturer, "Model: " + model};
    const auto add = [&lines](const char* label, const QString& text) {
        // Cameras don't provide all of these values, so a line without a value is left out.
        // Manufacturer and model are always shown.
        if (!text.isEmpty())
            lines += label + text;
    };
    add("Version: ", version);
    add("GigE Specification Version: ", standard);
    add("", more);
    add("IP Address: ", address);
    if (!address.isEmpty())
        lines += "Connected Host IP Address: " + hostAddress;
    information->setPlainText(lines.join('\n'));
    if (gige)
        gige->onCameraShown(camera.get(), address);
}

/// Creates the feature pages again if there is a different camera, or if the camera has come back as a new
/// object.
void GenICamOptionsWidget::Impl::showFeatures() {
    const GenicamCameraHandle camera = manager->currentCamera();
    // Nothing changes if the pages already belong to this camera object, or if there are neither
    // pages nor a camera. If the camera has gone, the code below removes the pages without
    // creating new ones.
    if (selectionOnly || (features ? features->camera() == camera : !camera))
        return;
    const int shown = std::max(0, manager->lastTabIndex());
    {
        // Replacing tabs changes the current index. Without the blocker, `onTabChanged` would
        // store these intermediate values as the last tab.
        const QSignalBlocker blocker(tabs);
        features.reset();
        if (camera) {
            const bool isReadOnly = gige && gige->config().accessMode == GigeConfig::ReadOnly;
            features = std::make_unique<FeaturePages>(*manager, camera, isLive, isReadOnly);
            tabs->addTab(features->basicPage(), "Basic");
            tabs->addTab(features->advancedPage(), "Advanced");
            tabs->setCurrentIndex(shown);
        }
    }
    if (!features)
        return;
    // The blocked signal would normally have done this, so tell the new pages explicitly which one
    // is visible.
    features->onPageShown(tabs->currentWidget());
    // These connections end with the `FeaturePages` object, so they must be made again for each
    // new one.
    const auto on = [this](auto signal, auto slot) { connect(features.get(), signal, &page, slot); };
    const auto onFormatChanged = [this] { applySettings(current(), true, false); };
    on(&FeaturePages::refreshRequested, [this] { refreshFeatures(); });
    on(&FeaturePages::formatApplied, onFormatChanged);
    on(&FeaturePages::userSetChanged, onFormatChanged);
    on(&FeaturePages::startupUserSetChanged, [this] { manager->services().notifyConfigChanged(false); });
}

void GenICamOptionsWidget::Impl::refreshFeatures() {
    // If the camera has come back as a new object, the pages still refer to the old one and must
    // be replaced, not refreshed.
    if (features && features->camera() == manager->currentCamera())
        features->refresh();
    else
        showFeatures();
}

void GenICamOptionsWidget::Impl::onTabChanged() {
    // The manager outlives this page, so a page that replaces it can open the same tab.
    manager->setLastTabIndex(tabs->currentIndex());
    searchOnce();
    if (features)
        features->onPageShown(tabs->currentWidget());
}

void GenICamOptionsWidget::Impl::setCameraLive(bool isCameraLive) {
    if (isLive == isCameraLive)
        return;
    isLive = isCameraLive;
    // Pages of a previous camera aren't told. `showAll` replaces them, and the new ones receive
    // `isLive` when they are created, which is why it is set first.
    if (features && features->camera() == manager->currentCamera())
        features->setCameraLive(isLive);
    showAll();
    // Make up for a search that was skipped because the camera was live.
    searchOnce();
}
