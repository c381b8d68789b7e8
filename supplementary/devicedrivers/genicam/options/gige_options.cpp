/*
 * Builds the controls for the network settings of a camera, keeps `m_config` in step with them and
 * emits a signal for each change by the user. `show` takes the opposite way and fills the controls
 * from a configuration. `addConnection` and `addMiscellaneous` must have run before `show` or
 * `updateEnabled`, which use their controls unchecked, whereas the groups for multicast and the
 * forced IP address are optional. Edits in these two groups wait for Apply: the hint label shows
 * that something is unsaved or wrong, and `setEdited` tells the manager. What is enabled is
 * decided in `updateEnabled` alone.
 */
#include "supplementary/devicedrivers/genicam/options/gige_options.h"

#include "common/common_qt/wheel_filter.h"
#include "supplementary/devicedrivers/genapi/editors/ip_ctrl.h"
#include "supplementary/devicedrivers/genicam/options/number_field.h"

#include <QCheckBox>
#include <QComboBox>
#include <QFormLayout>
#include <QGroupBox>
#include <QLabel>
#include <QPushButton>

#include <algorithm>

namespace {

constexpr char forceIpHint[] = "Click Apply to save IP and subnet changes.";

// Only looks for empty parts: a text with nothing between two dots, or no text at all, is
// incomplete. The range of the numbers isn't checked here.
bool isAddress(const IPCtrl& field) {
    return !field.text().split('.').contains(QString());
}

} // namespace

GigeOptions::GigeOptions(GenicamCameraManager& manager, const GigeConfig& config)
    : m_manager(manager), m_config(config) {}

// Edits that were not applied vanish with the controls, so the manager must not go on treating
// them as pending.
GigeOptions::~GigeOptions() {
    m_manager.setNetworkSettingsPending(false);
}

// The controls

void GigeOptions::addConnection(QFormLayout& form) {
    m_access = new QComboBox;
    // The order must match the values of `accessMode`, because the index is stored as the mode and
    // `show` turns the mode back into an index.
    m_access->addItems({"Exclusive", "Control", "Read Only"});
    m_access->setToolTip(
        "Change access mode for the selected camera:\n"
        "Exclusive: Read and control the camera. Other users are denied access to the camera.\n"
        "Control: Read and control the camera. Other users may only read from the camera.\n"
        "Read Only: Read from the camera. This does not impact other users' access.");
    m_packetSize = new QComboBox;
    // The size in bytes is attached to the item, and `show` finds the item by it, so the order of
    // these items is free.
    m_packetSize->addItem("Normal", 1444);
    m_packetSize->addItem("Large", 8150);
    m_packetSize->setToolTip(
        "Packet size determines the amount of data transferred from the camera to the system \n"
        "per packet. Larger packet sizes will result in faster and more consistent streaming \n"
        " from the camera. Some cameras can not handle large packet sizes.");
    for (QComboBox* box : {m_access, m_packetSize})
        CommonQt::WheelFilter::install(box);
    form.addRow("Camera Access", m_access);
    form.addRow("Packet Size", m_packetSize);
    // `activated` is emitted only for choices by the user, so `show` can't trigger it. It also
    // comes when the same item is chosen again, which the comparison filters out.
    connect(m_access, qOverload<int>(&QComboBox::activated), this, [this](int index) {
        if (m_config.accessMode == std::uint32_t(index))
            return;
        m_config.accessMode = std::uint32_t(index);
        // The access mode decides whether the address may be forced, so that group has to follow.
        updateEnabled();
        emit connectionChanged(true);
    });
    connect(m_packetSize, qOverload<int>(&QComboBox::activated), this, [this] {
        const std::uint32_t size = m_packetSize->currentData().toUInt();
        if (m_config.packetSize == size)
            return;
        m_config.packetSize = size;
        emit connectionChanged(false);
    });
}

// Creates what both groups have in common. The caller still has to add the address field to the
// form, under its own label, and to connect the signals.
QFormLayout* GigeOptions::makeGroup(NetworkGroup& group, const QString& title, const QString& toolTip) {
    group.box = new QGroupBox(title);
    group.isOn = new QCheckBox("Enable");
    group.isOn->setToolTip(toolTip);
    group.apply = new QPushButton("Apply");
    group.apply->setSizePolicy(QSizePolicy::Fixed, QSizePolicy::Fixed);
    group.hint = new QLabel;
    group.hint->setStyleSheet("QLabel { color: red }");
    group.hint->setWordWrap(true);
    // The hidden state carries meaning: `show` and `onCameraShown` take a hint that isn't hidden
    // as a sign of unfinished input.
    group.hint->hide();
    group.address = new IPCtrl;

    auto* form = new QFormLayout(group.box);
    form->setFieldGrowthPolicy(QFormLayout::FieldsStayAtSizeHint);
    auto* row = new QHBoxLayout;
    row->addWidget(group.isOn);
    row->addWidget(group.apply);
    row->addStretch();
    form->addRow(row);
    form->addRow(group.hint);
    return form;
}

QGroupBox* GigeOptions::makeMulticastGroup() {
    QFormLayout* const form =
        makeGroup(m_multicast, "Multicast", "Use multicast to stream one camera to multiple systems.");
    constexpr int maxPort = 65535;
    m_port = new NumberField(1, maxPort);
    form->addRow("IP Address", m_multicast.address);
    form->addRow("Port", m_port);

    const auto onEdited = [this] {
        onNetworkEdited(m_multicast, "Click Apply to save multicast IP and port changes");
    };
    connect(m_multicast.address, &IPCtrl::textEdited, this, onEdited);
    connect(m_port, &QLineEdit::textEdited, this, onEdited);
    // `clicked` comes from the user only, so the `setChecked` in `updateEnabled` doesn't lead back
    // here.
    connect(m_multicast.isOn, &QCheckBox::clicked, this, [this](bool isOn) {
        m_config.multicastEnabled = isOn;
        updateEnabled();
        // Switching off discards the pending state, as there is nothing left to apply.
        if (!isOn)
            beginApplying(m_multicast, true, "");
        // The last argument tells this signal from the one of the Apply button, which passes true.
        emit multicastChanged(isOn, m_multicast.address->text(), m_port->text(), false);
    });
    connect(m_multicast.apply, &QPushButton::clicked, this, [this] {
        // An empty port, or one outside 1 to 65535, isn't acceptable input.
        const bool isComplete = isAddress(*m_multicast.address) && m_port->hasAcceptableInput();
        if (beginApplying(m_multicast, isComplete, "The multicast IP address or port is incomplete."))
            emit multicastChanged(true, m_multicast.address->text(), m_port->text(), true);
    });
    return m_multicast.box;
}

QGroupBox* GigeOptions::makeForceIpGroup() {
    QFormLayout* const form =
        makeGroup(m_forceIp, "Force IP",
                  "Change the IP address of the selected camera. You may need to do this to ensure that the "
                  "camera has an IP address that is on the same subnet as your computer.");
    m_subnet = new IPCtrl;
    m_forceIp.address->setToolTip("New IP address to use on your camera.");
    m_subnet->setToolTip("New subnet to use on your camera.");
    form->addRow("IP address", m_forceIp.address);
    form->addRow("Subnet", m_subnet);

    for (const IPCtrl* field : {m_forceIp.address, m_subnet})
        connect(field, &IPCtrl::textEdited, this, [this] { onNetworkEdited(m_forceIp, forceIpHint); });
    connect(m_forceIp.isOn, &QCheckBox::clicked, this, [this](bool isOn) {
        m_config.forceIpEnabled = isOn;
        updateEnabled();
        // Switching on changes nothing at the camera yet, it only asks for Apply. Switching off
        // takes effect at once.
        if (isOn)
            return onNetworkEdited(m_forceIp, forceIpHint);
        beginApplying(m_forceIp, true, "");
        emit forceIpSwitchedOff(m_forceIp.address->text(), m_subnet->text());
    });
    connect(m_forceIp.apply, &QPushButton::clicked, this, [this] {
        const bool isComplete = isAddress(*m_forceIp.address) && isAddress(*m_subnet);
        if (beginApplying(m_forceIp, isComplete, "The IP address or subnet is incomplete."))
            emit forceIpApplied(m_forceIp.address->text(), m_subnet->text());
    });
    return m_forceIp.box;
}

void GigeOptions::addMiscellaneous(QFormLayout& form) {
    // The label below repeats this range as text, so both must be changed together.
    constexpr int maxHeartbeat = 10000, width = 50;
    m_heartbeat = new NumberField(1, maxHeartbeat);
    m_heartbeat->setFixedWidth(width);
    m_heartbeat->setAlignment(Qt::AlignCenter);
    auto* row = new QHBoxLayout;
    row->addWidget(m_heartbeat);
    row->addWidget(new QLabel("[1, 10000] ms"), 1);
    auto* label = new QLabel("Heartbeat timeout");
    label->setBuddy(m_heartbeat);
    form.addRow(label, row);
    m_logFrameDrops = new QCheckBox("Log frame drops");
    form.addRow(m_logFrameDrops);
    connect(m_heartbeat, &NumberField::entered, this, [this] {
        m_config.heartbeatTimeout = std::uint32_t(m_heartbeat->value());
        emit heartbeatChanged(m_heartbeat->value());
    });
    connect(m_logFrameDrops, &QCheckBox::clicked, this, [this](bool isOn) {
        m_config.logFrameDrops = isOn;
        emit logFrameDropsChanged(isOn);
    });
}

// Network settings

void GigeOptions::setEdited(NetworkGroup& group, bool isEdited) {
    group.isEdited = isEdited;
    // The manager knows a single state for both groups. If both are edited and only multicast is
    // applied, the settings stay pending because of the other group.
    m_manager.setNetworkSettingsPending(m_multicast.isEdited || m_forceIp.isEdited);
}

void GigeOptions::onNetworkEdited(NetworkGroup& group, const char* hint) {
    group.hint->setText(hint);
    group.hint->show();
    setEdited(group, true);
}

// Returns whether the caller may go on and emit its signal. If the input is incomplete, the
// problem replaces the hint and the group stays edited. The check boxes call it with true and an
// empty text just to clear the state.
bool GigeOptions::beginApplying(NetworkGroup& group, bool isComplete, const char* problem) {
    group.hint->setText(isComplete ? "" : problem);
    group.hint->setVisible(!isComplete);
    if (isComplete)
        setEdited(group, false);
    return isComplete;
}

bool GigeOptions::isMulticastOn() const {
    // The box is tested first, because the group may not have been made, and then its check box
    // doesn't exist either.
    return m_multicast.box && m_multicast.isOn->isChecked();
}
bool GigeOptions::isIpForced() const {
    return m_forceIp.box && m_forceIp.isOn->isChecked();
}
// Unlike `isMulticastOn`, this requires that the group has been made. The same holds for
// `forcedIp`.
std::pair<QString, QString> GigeOptions::multicast() const {
    return {m_multicast.address->text(), m_port->text()};
}
std::pair<QString, QString> GigeOptions::forcedIp() const {
    return {m_forceIp.address->text(), m_subnet->text()};
}

// Showing the settings

void GigeOptions::show(const GigeConfig& config) {
    // Must be read before `m_config` is replaced. `isHidden` is right here, as `isVisible` would
    // also be false while the surrounding window isn't shown.
    const bool isForceIpEdited = m_forceIp.box && !m_forceIp.hint->isHidden();
    const auto editedForceIp = m_config.forceIpEnabled;
    m_config = config;
    // Otherwise a user who has just ticked "Enable", but not yet clicked Apply, would see the tick
    // vanish when the settings are shown again.
    if (isForceIpEdited)
        m_config.forceIpEnabled = editedForceIp;
    m_access->setCurrentIndex(int(config.accessMode));
    // An unknown size gives -1, which becomes the first item. A size of 1500 is shown as "Normal",
    // but stays in `m_config`, so choosing "Normal" then still counts as a change to 1444.
    m_packetSize->setCurrentIndex(std::max(0, m_packetSize->findData(config.packetSize)));
    m_heartbeat->setValue(int(config.heartbeatTimeout));
    m_logFrameDrops->setChecked(config.logFrameDrops);
    // Doesn't overwrite what the user is typing.
    if (m_multicast.box && m_multicast.hint->isHidden()) {
        m_multicast.address->setText(config.multicastAddress);
        m_port->setValue(config.multicastPort);
    }
    if (m_forceIp.box && !isForceIpEdited) {
        m_forceIp.address->setText(config.forceIpAddress);
        m_subnet->setText(config.forceIpSubnet);
    }
    // Comes last, because it sets the check boxes from the new `m_config`.
    updateEnabled();
}

void GigeOptions::setCameraLive(bool isLive) {
    m_isLive = isLive;
    updateEnabled();
}

void GigeOptions::onCameraShown(const GenicamCamera* camera, const QString& address) {
    if (!m_multicast.box)
        return;
    m_multicast.box->setVisible(camera && camera->supportsMulticast());
    // The address was not accepted if the camera still has another one after the driver has
    // finished opening. An empty address means that it isn't known. A hint that is already shown
    // is left alone, so it can't replace the one about unsaved edits.
    if (isIpForced() && m_forceIp.hint->isHidden() && !address.isEmpty() &&
        address != m_forceIp.address->text() && m_manager.isDriverOpenFinished()) {
        m_forceIp.hint->setText("Failed to set IP address. Press Apply to retry.");
        m_forceIp.hint->show();
    }
}

void GigeOptions::updateEnabled() {
    for (QWidget* control :
         std::initializer_list<QWidget*>{m_access, m_packetSize, m_heartbeat, m_logFrameDrops})
        control->setEnabled(!m_isLive);
    const auto update = [this](const NetworkGroup& group, QWidget* second, bool isAllowed, bool isOn) {
        if (!group.box)
            return;
        // `m_config` keeps the wish even if it isn't allowed. With "Read Only" the tick for the
        // forced address disappears, and it returns when the user goes back to "Control".
        group.isOn->setChecked(isAllowed && isOn);
        group.isOn->setEnabled(isAllowed && !m_isLive);
        // Reads the check box, so its state has to be set before. The fields are open only if the
        // box is ticked and may be changed.
        for (QWidget* control : std::initializer_list<QWidget*>{group.address, second, group.apply})
            control->setEnabled(group.isOn->isEnabled() && group.isOn->isChecked());
    };
    update(m_multicast, m_port, true, m_config.multicastEnabled);
    // With read-only access, the address must not be changed, because another program may be using the
    // camera.
    update(m_forceIp, m_subnet, m_config.accessMode != GigeConfig::ReadOnly, m_config.forceIpEnabled);
}
