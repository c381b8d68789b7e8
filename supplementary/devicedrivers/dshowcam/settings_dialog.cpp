/*
 * Lets the user edit a copy of a camera's settings in widgets and writes them back only when
 * `apply` is called. The constructor fills both pages from the configuration, and `showDevices`
 * then adds the device list, whose first selection is the reference for `chosenDevice`. Selecting
 * another device disables the two source buttons and proposes a pixel type that suits the device.
 * `accept` checks the pixel type before it lets the dialog close.
 */
#include "supplementary/devicedrivers/dshowcam/settings_dialog.h"

#include "supplementary/devicedrivers/common/with_object_name.h"
#include "supplementary/devicedrivers/dshowcam/capture_mode.h"

#include <QCheckBox>
#include <QComboBox>
#include <QDialogButtonBox>
#include <QFormLayout>
#include <QLabel>
#include <QLineEdit>
#include <QMessageBox>
#include <QPushButton>
#include <QRegularExpressionValidator>
#include <QTabWidget>

#include <algorithm>
#include <cstring>

namespace DirectShow {

using DeviceDriver::withObjectName;

namespace {

QCheckBox* checkBox(int identifier, const char* text, bool isChecked) {
    auto* box = withObjectName(identifier, new QCheckBox(text));
    box->setChecked(isChecked);
    return box;
}

// The text may fill the whole array without a terminating zero, so at most `size` characters are
// read. The field accepts one character less, which leaves room for the zero when `takeText`
// writes it back.
template <std::size_t size>
QLineEdit* textField(int identifier, const char (&text)[size]) {
    auto* edit =
        withObjectName(identifier, new QLineEdit(QString::fromLatin1(text, int(strnlen(text, size)))));
    edit->setMaxLength(size - 1);
    return edit;
}

// Clears the array first, because `copy` adds no terminating zero. In an array of 8 bytes, "COM12"
// takes 5 and is followed by 3 zeros. Latin-1 has one byte per character, so the length limit of
// the field is also the limit in bytes.
template <std::size_t size>
void takeText(const QLineEdit& edit, char (&text)[size]) {
    std::memset(text, 0, size);
    edit.text().toLatin1().left(size - 1).toStdString().copy(text, size - 1);
}

} // namespace

// The dialog keeps a reference to `host`, which must outlive it. Both pages have to exist before
// `enableSourceDialogs` is called, because that uses their widgets.
SettingsDialog::SettingsDialog(const DeviceDriver::Host& host, const DirectShowConfig& config,
                               QWidget* parent)
    : QDialog(parent), m_host(host) {
    setWindowTitle("DirectShow Configuration");
    auto* pages = new QTabWidget;
    pages->addTab(createGeneralPage(config), "General");
    pages->addTab(createPortPage(config), "COM Port");
    auto* buttons = new QDialogButtonBox(QDialogButtonBox::Ok | QDialogButtonBox::Cancel);
    withObjectName(1, buttons->button(QDialogButtonBox::Ok));
    withObjectName(2, buttons->button(QDialogButtonBox::Cancel));
    connect(buttons, &QDialogButtonBox::accepted, this, &SettingsDialog::accept);
    connect(buttons, &QDialogButtonBox::rejected, this, &SettingsDialog::reject);
    auto* column = new QVBoxLayout(this);
    column->addWidget(pages);
    column->addWidget(buttons);
    enableSourceDialogs();
}

QWidget* SettingsDialog::createGeneralPage(const DirectShowConfig& config) {
    m_device = withObjectName(1000, new QComboBox);
    m_device->setMinimumContentsLength(40);
    // This slot uses the two source buttons, so the list must stay empty until they have been
    // created below.
    connect(m_device, qOverload<int>(&QComboBox::currentIndexChanged), this,
            &SettingsDialog::enableSourceDialogs);
    connect(m_device, qOverload<int>(&QComboBox::activated), this, &SettingsDialog::proposePixelType);
    m_frameSize = withObjectName(1001, new QLabel);
    m_configureSource = withObjectName(1002, new QPushButton("Configure Video Source"));
    m_configurePin = withObjectName(1003, new QPushButton("Configure Capture Pin"));
    // An auto-default button with the focus would be pressed by Enter instead of OK.
    for (QPushButton* button : {m_configureSource, m_configurePin})
        button->setAutoDefault(false);

    m_rotation = withObjectName(1073, new QComboBox);
    m_rotation->addItems({"Automatically flip images", "Do not flip images", "Flip images vertically"});
    // The index is cast back to `FlipMode` in `apply`, so the entries must be in the order of its
    // values. An unknown mode such as 7 selects the last entry.
    m_rotation->setCurrentIndex(std::clamp(int(config.flipMode), 0, 2));
    m_timeout = withObjectName(1006, new QLineEdit(QString::number(config.timeout)));
    // Ten digits can exceed 32 bits, and the field can be left empty. `apply` deals with both.
    m_timeout->setValidator(new QRegularExpressionValidator(QRegularExpression("[0-9]{1,10}"), m_timeout));
    m_timeout->setAlignment(Qt::AlignRight);
    m_timeout->setFixedWidth(m_timeout->fontMetrics().horizontalAdvance('0') * 14);
    m_pixelType = withObjectName(1007, new QComboBox);
    for (const PixelType& type : pixelTypes)
        m_pixelType->addItem(type.name);
    // Goes through `pixelTypeAt` so that an invalid index becomes 0. The distance from the start
    // of the array is then a valid index for both the list and `pixelTypes`.
    m_wantedType = int(&pixelTypeAt(config.pixelType) - pixelTypes.data());
    m_pixelType->setCurrentIndex(m_wantedType);
    // `activated` is emitted for the user's choices but not by `setCurrentIndex`. So
    // `m_wantedType` survives when `proposePixelType` selects another type.
    connect(m_pixelType, qOverload<int>(&QComboBox::activated), this,
            [this](int index) { m_wantedType = index; });

    m_showsErrors = checkBox(1008, "Display Error Messages in pop-up window.", config.showsErrors);
    m_restarts = checkBox(1014, "Device cannot perform continual capture properly.", config.restarts);
    m_discardsZeros = checkBox(1067, "Examine frames and discard if pixels are zero", config.discardsZeros);

    auto* buttons = new QHBoxLayout;
    buttons->addWidget(m_configureSource);
    buttons->addWidget(m_configurePin);
    buttons->addStretch();
    auto* timeout = new QHBoxLayout;
    timeout->addWidget(m_timeout);
    timeout->addWidget(new QLabel("ms"));
    timeout->addStretch();

    auto* page = new QWidget;
    auto* form = new QFormLayout(page);
    form->addRow("Acquisition Device:", m_device);
    form->addRow("", m_frameSize);
    form->addRow("", buttons);
    form->addRow("Image Rotation", m_rotation);
    form->addRow("Acquisition Timeout:", timeout);
    form->addRow("Pixel Type:", m_pixelType);
    for (QCheckBox* box : {m_showsErrors, m_restarts, m_discardsZeros})
        form->addRow(box);
    return page;
}

QWidget* SettingsDialog::createPortPage(const DirectShowConfig& config) {
    m_sendsText = checkBox(1069, "Send String to COM port at start of recording", config.sendsText);
    m_text = textField(1070, config.text);
    m_baudRate = withObjectName(1071, new QComboBox);
    for (const int rate : baudRates)
        m_baudRate->addItem(QString::number(rate));
    m_baudRate->setCurrentIndex(std::clamp(config.baudRate, 0, m_baudRate->count() - 1));
    m_port = textField(1072, config.port);
    m_port->setToolTip("\"COM1\" is /dev/ttyS0. Any other port by its name, such as ttyUSB0.");

    auto* page = new QWidget;
    auto* form = new QFormLayout(page);
    form->addRow(m_sendsText);
    form->addRow("Text to send:", m_text);
    form->addRow("Baud Rate:", m_baudRate);
    form->addRow("COM Port:", m_port);
    return page;
}

void SettingsDialog::showDevices(const std::vector<CaptureDevice>& devices, std::optional<std::size_t> chosen,
                                 const DeviceLocation* used) {
    m_devices = devices;
    m_device->clear();
    for (const CaptureDevice& device : devices) {
        // The device that this camera has opened itself is reserved as well, but isn't shown as
        // being in use.
        const bool isTaken =
            DeviceReservation::isReserved(device.location) && !(used && *used == device.location);
        // The count includes the device itself. Two devices called "Webcam" are told apart by
        // their paths, as in "Webcam, /dev/video0".
        const bool hasTwin = std::ranges::count(devices, device.name, &CaptureDevice::name) > 1;
        m_device->addItem(QString::fromStdString(device.name + (hasTwin ? ", " + device.path : "") +
                                                 (isTaken ? " (in use)" : "")));
    }
    // Without a chosen device this is -1, so that selecting any device counts as a change.
    m_firstDevice = chosen ? int(*chosen) : -1;
    m_device->setCurrentIndex(m_firstDevice);
    // `setCurrentIndex` doesn't trigger `proposePixelType`, so the gray type is read here, and the
    // configured pixel type stays selected.
    readGrayType();
    // Needed even after `setCurrentIndex`. Adding the first item already selects index 0, so if
    // that is the chosen device, no signal follows the change of `m_firstDevice`.
    enableSourceDialogs();
}

// The list and `m_devices` have the same order, so one index serves both. The device's file is
// open only during the statement that reads its modes.
void SettingsDialog::readGrayType() {
    const int index = m_device->currentIndex();
    m_grayType.reset();
    if (index >= 0)
        m_grayType = grayPixelType(captureModes(VideoNode(m_devices[index].path)));
}

// A gray device gets its own type. Otherwise the user's type returns, unless it is a deep gray
// one, which is replaced by type 0. `m_wantedType` doesn't change, so going back to the first
// device restores the user's choice.
void SettingsDialog::proposePixelType() {
    readGrayType();
    const bool isOfGrayDevices = pixelTypes[m_wantedType].isDeepGray();
    m_pixelType->setCurrentIndex(m_grayType.value_or(isOfGrayDevices ? 0 : m_wantedType));
}

void SettingsDialog::showFrameSize(const FrameFormat& format) {
    m_frameSize->setText(QString("Camera Frame Size: %1 x %2").arg(format.width).arg(format.height));
}

// The lambdas keep copies of both functions, so the caller's may be temporary. Each call adds
// connections, so a second call would make one click run both the old and the new action.
void SettingsDialog::allowSourceDialogs(const std::function<void()>& configureSource,
                                        const std::function<void()>& configurePin) {
    m_hasSourceDialogs = true;
    connect(m_configureSource, &QPushButton::clicked, this, [=, this] { guarded(configureSource); });
    connect(m_configurePin, &QPushButton::clicked, this, [=, this] { guarded(configurePin); });
    enableSourceDialogs();
}

// Exceptions must not escape into Qt's event loop, which can't handle them.
void SettingsDialog::guarded(const std::function<void()>& action) try { action(); } catch (...) {
    m_host.showProblem(DeviceDriver::problemFromException(), this);
}

void SettingsDialog::lockFormat() {
    m_isFormatLocked = true;
    // The casts give the list one common element type. The tooltip must be set before
    // `enableSourceDialogs` runs, which copies it from the device list.
    for (QWidget* control : {static_cast<QWidget*>(m_restarts), static_cast<QWidget*>(m_device),
                             static_cast<QWidget*>(m_pixelType)}) {
        control->setEnabled(false);
        control->setToolTip("Not while the camera is being recorded.");
    }
    enableSourceDialogs();
}

void SettingsDialog::enableSourceDialogs() {
    // An empty `chosenDevice` means that the selection is still the first one. The source button
    // stays usable while the format is locked, but the pin button doesn't.
    const bool isOwnDevice = m_hasSourceDialogs && !chosenDevice();
    m_configureSource->setEnabled(isOwnDevice);
    m_configurePin->setEnabled(isOwnDevice && !m_isFormatLocked);
    for (QPushButton* button : {m_configureSource, m_configurePin})
        button->setToolTip(isOwnDevice ? "" : "Once the camera uses this device: press OK first.");
    if (m_isFormatLocked)
        m_configurePin->setToolTip(m_device->toolTip());
}

// If `m_firstDevice` is 1, index 1 returns nothing and index 0 returns 0. An empty selection
// returns nothing, too.
std::optional<std::size_t> SettingsDialog::chosenDevice() const {
    const int index = m_device->currentIndex();
    if (index < 0 || index == m_firstDevice)
        return {};
    return index;
}

void SettingsDialog::accept() {
    // Older hosts can convert all pixel types. The type of a gray device is accepted, too, because it
    // preserves everything the device delivers.
    const int type = m_pixelType->currentIndex();
    // An empty `m_grayType` differs from every index, so without a gray device only the usual
    // types pass here.
    if (!m_host.needsConversionEntries() && !pixelTypes[type].isUsual && type != m_grayType) {
        QMessageBox::warning(this, "Warning",
                             "The selected pixel format is not supported by the software or the camera");
        // Without the call of `QDialog::accept`, the dialog stays open and keeps all entries.
        return;
    }
    QDialog::accept();
}

void SettingsDialog::apply(DirectShowConfig& config) const {
    config.flipMode = static_cast<FlipMode>(m_rotation->currentIndex());
    // An empty field restores the default. The text is parsed with 64 bits and then limited, so
    // 5000000000 becomes 4294967295 instead of wrapping around.
    config.timeout = m_timeout->text().isEmpty()
                         ? DirectShowConfig().timeout
                         : std::uint32_t(std::min(m_timeout->text().toULongLong(), 0xFFFFFFFFull));
    config.pixelType = m_pixelType->currentIndex();
    // If the selection hasn't changed, the old index is kept, even when the camera's device isn't
    // connected.
    if (const auto device = chosenDevice())
        config.deviceIndex = static_cast<std::int32_t>(*device);
    config.showsErrors = m_showsErrors->isChecked();
    config.restarts = m_restarts->isChecked();
    config.discardsZeros = m_discardsZeros->isChecked();
    config.sendsText = m_sendsText->isChecked();
    takeText(*m_text, config.text);
    config.baudRate = m_baudRate->currentIndex();
    takeText(*m_port, config.port);
}

} // namespace DirectShow
