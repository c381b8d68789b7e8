#include "supplementary/devicedrivers/genicam/options/usb3_options.h"

#include "supplementary/devicedrivers/genicam/options/number_field.h"

#include <QCheckBox>
#include <QFormLayout>
#include <QGroupBox>
#include <QLabel>
#include <QPushButton>

#include <limits>

/// A checkbox, or a number that may depend on a checkbox.
struct Usb3Options::Option {
    const char* label;
    const char* toolTip;
    std::uint8_t U3VConfig::*flag = nullptr;
    std::int32_t U3VConfig::*number = nullptr;
    int minimum = 0, maximum = 0;
    const char* unit = nullptr;
};

namespace {

constexpr int maxValue = std::numeric_limits<int>::max();
/// The connected camera determines the maximum.
constexpr int cameraMaximum = -1;

} // namespace

Usb3Options::Usb3Options(const GenicamCameraManager& manager, const U3VConfig& config)
    : m_manager(manager), m_config(config) {}

QGroupBox* Usb3Options::makeAdvancedGroup() {
    static const Option options[] = {
        {"Packet transfer timeout",
         "If transfer stalls are occuring, the transfer timeout can be lowered to reduce the "
         "number of frames dropped while reconnecting.\n"
         "A stable value is different for each camera but is typically close to 15-20 times the "
         "frame period.\n"
         "Set the transfer timeout to 0 for an unlimited timeout.\n"
         "Example: 200 frames per second = 5 ms frame period = 75-100 ms stable transfer timeout "
         "time.\n"
         "Warning: If set too low the camera may become unresponsive. If this occurs power cycle "
         "the camera and click rescan.",
         nullptr, &U3VConfig::transferTimeout, 0, maxValue, "ms"},
        {"Acquisition restart",
         "If transfer stalls are occuring but the camera is not reconnecting a recovery delay "
         "should be added.\n"
         "On reconnection, a warning message will appear in the log specifying that this problem "
         "is occurring.\n"
         "Please gradually increase this value until failed reconnects stop. \n"
         "A reasonable increment is 10-20 ms however a final value may be anywhere up to 100-200 "
         "ms.",
         nullptr, &U3VConfig::stallRecoveryDelay, 0, 1000, "ms"},
        {"Force acquisition restart on read error",
         "If an asynchronous transfer fails during a read this will trigger a recovery and force "
         "the camera to reconnect.\n"
         "When unchecked, the camera will not force a recovery during asynchronous transfer fails.",
         &U3VConfig::restartOnReadError},
        {"Set max transfer size",
         "Specify the maximum number of bytes that can be transferred by the camera in a single "
         "transfer.\n"
         "When unchecked, each image will be a single transfer.",
         &U3VConfig::maxTransferSizeEnabled},
        {"Transfer size",
         "Specify the maximum number of bytes that can be transferred by the camera in a single "
         "transfer.\n"
         "When set to 0 each image will be a single transfer.",
         &U3VConfig::maxTransferSizeEnabled, &U3VConfig::transferSize, 0, cameraMaximum, "Bytes"},
        {"Force high exposure value on streaming start",
         "Some cameras can fail to properly start streaming with a low exposure value.  Checking "
         "this box temporarily allows streaming to start with a specified exposure value, and "
         "then quickly changes the exposure back to the original value",
         &U3VConfig::forceExposure},
        {"Exposure time", "The exposure time to start all streaming operations with",
         &U3VConfig::forceExposure, &U3VConfig::forceExposureValue, 1, maxValue, "us"},
        {"Set a transfer limit",
         "Warning: Do not change this limit unless instructed to do so by support!\n"
         "This could cause your camera to stop streaming or drastically reduce performance.",
         &U3VConfig::maxQueuedTransfersEnabled},
        {"Transfer limit", "The maximum number of transfers queued for this camera",
         &U3VConfig::maxQueuedTransfersEnabled, &U3VConfig::maxQueuedTransfers, 1, maxValue, "transfers"},
        {"Force acquisition restart after no data received",
         "Warning: If your expected frame rate is low (such as a triggered camera) you should not "
         "use this feature!\n",
         &U3VConfig::restartOnNoData},
        {"Reconnection delay",
         "If the live feed is freezing and the camera is not recovering a reconnection delay "
         "should be added.\n",
         &U3VConfig::restartOnNoData, &U3VConfig::noDataTimeout, 1, 10000, "ms"},
        {"Allow short frame transfers",
         "Warning: Do not change this setting unless instructed to do so by support!\n"
         "This could cause frame drops and transfer stalls.",
         &U3VConfig::allowShortTransfers},
    };
    auto* group = new QGroupBox("Advanced");
    auto* form = new QFormLayout(group);
    form->setRowWrapPolicy(QFormLayout::WrapLongRows);
    for (const Option& option : options)
        addRow(*form, option);
    if (!m_manager.streamingDebugEnabled())
        return group;
    const auto addButton = [&](const char* text, const char* toolTip, auto signal) {
        auto* button = new QPushButton(text);
        button->setToolTip(toolTip);
        button->setSizePolicy(QSizePolicy::Fixed, QSizePolicy::Fixed);
        connect(button, &QPushButton::clicked, this, signal, Qt::QueuedConnection);
        form->addRow(button);
    };
    addButton("Clear Halt",
              "Warning: This will clear halts on the streaming address. It could cause device issues if used "
              "incorrectly.!\n",
              &Usb3Options::clearHaltRequested);
    addButton("Set Halt",
              "Warning: This will set a Halt on the streaming address and cause transfer stalls.!\n",
              &Usb3Options::setHaltRequested);
    addButton("Get Halt Status", "", &Usb3Options::haltStatusRequested);
    addButton("Force Reconnection", "", &Usb3Options::reconnectionRequested);
    return group;
}

void Usb3Options::addMiscellaneous(QFormLayout& form, bool selectionOnly) {
    static const Option options[] = {
        {"Log frame drops", "", &U3VConfig::logFrameDrops},
        {"Log Acquisition Read Error", "", &U3VConfig::logAcquisitionReadError},
        {"Use the camera timestamp",
         "Check to use the camera timestamp. If unchecked, or if the camera does not support "
         "timestamps, system time will be used.\n"
         "Camera timestamp is set in the leader by the camera. The system timestamp is set when "
         "the leader is received.",
         &U3VConfig::useCameraTimestamp},
        {"Enable events", "Check to enable events. If checked, events (under the advanced tab) can be used.",
         &U3VConfig::enableEvents},
    };
    constexpr int whileSelecting = 2;
    for (const Option& option : options)
        if (!selectionOnly || &option < options + whileSelecting)
            addRow(form, option);
}

void Usb3Options::addRow(QFormLayout& form, const Option& option) {
    if (!option.number) {
        auto* box = new QCheckBox(option.label);
        box->setToolTip(option.toolTip);
        form.addRow(box);
        const Control control{option, box};
        m_controls.push_back(control);
        connect(box, &QCheckBox::clicked, this, [this, control] { onEdited(control); });
        return;
    }
    const bool isTransfer = option.maximum == cameraMaximum;
    const int maximum = isTransfer ? m_manager.cameraBufferSize() : option.maximum;
    auto* field = new NumberField(option.minimum, maximum);
    constexpr int width = 150;
    field->setFixedWidth(width);
    field->setToolTip(option.toolTip);
    auto* row = new QHBoxLayout;
    row->setSpacing(5);
    row->addWidget(field);
    row->addWidget(new QLabel(isTransfer ? QString("[0, %1] Bytes").arg(maximum) : QString(option.unit)), 1);
    auto* label = new QLabel(option.label);
    label->setBuddy(field);
    form.addRow(label, row);
    const Control control{option, field};
    m_controls.push_back(control);
    connect(field, &NumberField::entered, this, [this, control] { onEdited(control); });
}

void Usb3Options::onEdited(const Control& control) {
    const Option& option = control.option;
    if (option.number)
        m_config.*option.number = static_cast<NumberField*>(control.widget)->value();
    else
        m_config.*option.flag = static_cast<QCheckBox*>(control.widget)->isChecked();
    if (option.flag == &U3VConfig::maxQueuedTransfersEnabled && !m_config.maxQueuedTransfersEnabled)
        m_config.maxQueuedTransfers = U3VConfig().maxQueuedTransfers;
    show(m_config);
    emit changed();
}

void Usb3Options::show(const U3VConfig& config) {
    m_config = config;
    for (const auto& [option, widget] : m_controls)
        if (option.number)
            static_cast<NumberField*>(widget)->setValue(m_config.*option.number);
        else
            static_cast<QCheckBox*>(widget)->setChecked(m_config.*option.flag);
    updateEnabled();
}

void Usb3Options::setCameraLive(bool isLive) {
    m_isLive = isLive;
    updateEnabled();
}

void Usb3Options::updateEnabled() {
    for (const auto& [option, widget] : m_controls)
        widget->setEnabled(!m_isLive && (!option.number || !option.flag || m_config.*option.flag));
}
