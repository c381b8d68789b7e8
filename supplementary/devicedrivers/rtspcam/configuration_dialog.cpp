#include "supplementary/devicedrivers/rtspcam/configuration_dialog.h"

#include "common/common_qt/number_up_to.h"
#include "supplementary/devicedrivers/common/run_processing_events.h"
#include "supplementary/devicedrivers/rtspcam/password_store.h"

#include <QCheckBox>
#include <QDialogButtonBox>
#include <QFormLayout>
#include <QGroupBox>
#include <QHostAddress>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>
#include <QSpinBox>
#include <QVBoxLayout>

namespace {

template <typename Control>
Control* withObjectName(const char* name, Control* control) {
    control->setObjectName(name);
    return control;
}

QLayout* createUrlHelp() {
    auto* formats = new QVBoxLayout;
    formats->setContentsMargins(22, 0, 0, 0);
    formats->setSpacing(0);
    for (const char* format : {"rtsp://ip_address", "rtsp://user_name:password@ip_address"})
        formats->addWidget(new QLabel(format));
    auto* help = new QVBoxLayout;
    help->setContentsMargins(11, 0, 0, 0);
    help->setSpacing(0);
    help->addWidget(new QLabel("Common URL Formats:"));
    help->addLayout(formats);
    return help;
}

DeviceDriver::Problem inputProblem(const std::string& text) {
    return {text, "IP Camera Settings"};
}

/// Throws an error message for the user if the URL is invalid.
void check(const CameraUrl& url) {
    const QByteArray hostAndPort = url.hostAndPort(), host = hostAndPort.split(':').first(),
                     port = hostAndPort.mid(host.size() + 1);
    if (!url.url.toLower().startsWith("rtsp://") || host.isEmpty())
        throw inputProblem(
            "The URL begins with \"rtsp://\" and the camera's address, as rtsp://192.168.0.90");
    if (hostAndPort.startsWith('[') ||
        QHostAddress(QString::fromUtf8(hostAndPort)).protocol() == QAbstractSocket::IPv6Protocol)
        throw inputProblem('"' + hostAndPort.toStdString() +
                           "\" is an IPv6 address. Enter the camera's IPv4 address, as 192.168.0.90");
    if (QHostAddress(QString::fromUtf8(host)).protocol() != QAbstractSocket::IPv4Protocol)
        throw inputProblem('"' + host.toStdString() +
                           "\" is no numeric address. Enter the camera's own, as 192.168.0.90");
    if (hostAndPort != host && port.toUShort() == 0)
        throw inputProblem('"' + port.toStdString() +
                           "\" is no port. Enter a number up to 65535, as in rtsp://192.168.0.90:554");
    if (url.user.isEmpty() && !url.password.isEmpty())
        throw inputProblem("The password needs a user name, as in rtsp://user_name@ip_address");
}

/// Called if the user confirmed the dialog without entering a password. Passwords are stored by address, so
/// this function stores the one for `previous` for the address in `url`, too. Does nothing if the user name
/// has changed, or if the new address already has a password.
void storeUnchangedPassword(const CameraUrl& previous, const CameraUrl& url) {
    const bool isSameUser = !url.user.isEmpty() && url.user == previous.user;
    const bool isStored = previous.password.isEmpty() && url.hostAndPort() == previous.hostAndPort();
    if (!isSameUser || isStored)
        return;
    const PasswordStore store;
    // Settings saved by older versions may still contain the password.
    const QByteArray password = previous.password.isEmpty()
                                    ? store.password(previous.user, previous.hostAndPort())
                                    : previous.password;
    if (!password.isEmpty() && store.password(url.user, url.hostAndPort()).isEmpty())
        store.setPassword(url.user, url.hostAndPort(), password);
}

} // namespace

ConfigurationDialog::ConfigurationDialog(const DeviceDriver::Host& host, const IpCameraConfig& config,
                                         QWidget* parent)
    : QDialog(parent), m_host(host), m_config(config) {
    setWindowTitle("IP Camera Settings");
    setMinimumWidth(480);

    const CameraUrl url = config.cameraUrl();
    m_url = withObjectName("url", new QLineEdit(QString::fromUtf8(url.withoutPassword())));
    m_password = withObjectName("password", new QLineEdit);
    m_password->setEchoMode(QLineEdit::Password);
    if (!url.user.isEmpty())
        m_password->setPlaceholderText("Unchanged");
    m_timeout = createNumber("timeout", config.frameTimeout, 10, 1'000'000);
    m_imageBufferSize =
        withObjectName("imageBufferSize", new QLineEdit(QString::number(config.imageBufferSize)));
    m_imageBufferSize->setValidator(new CommonQt::NumberUpTo(1'000'000'000, m_imageBufferSize));
    m_allKeyFrames = withObjectName("allKeyFrames", new QCheckBox("Assume all frames are I-frames"));
    m_allKeyFrames->setChecked(config.allKeyFrames != 0);
    m_cachedFrames = createNumber("cachedFrames", config.cachedFrames, 0, 1000);

    auto* form = new QFormLayout(this);
    form->addRow("URL", m_url);
    form->addRow(createUrlHelp());
    form->addRow("Password", m_password);
    form->addRow("Timeout (ms)", m_timeout);
    form->addRow("Image Buffer Size", m_imageBufferSize);
    form->addRow(m_allKeyFrames);
    form->addRow("Cache Frame Count", m_cachedFrames);
    if (host.needsConversionEntries()) {
        m_width = createNumber("width", config.width, 0, 100'000'000);
        m_height = createNumber("height", config.height, 0, 100'000'000);
        auto* resolution = new QGroupBox("Camera Resolution");
        auto* sizes = new QFormLayout(resolution);
        sizes->addRow("Width", m_width);
        sizes->addRow("Height", m_height);
        form->addRow(resolution);
    }

    auto* buttons = new QDialogButtonBox;
    withObjectName("ok", buttons->addButton("OK", QDialogButtonBox::AcceptRole))->setDefault(true);
    withObjectName("cancel", buttons->addButton("Cancel", QDialogButtonBox::RejectRole));
    connect(buttons, &QDialogButtonBox::accepted, this, &ConfigurationDialog::acceptSettings);
    connect(buttons, &QDialogButtonBox::rejected, this, &ConfigurationDialog::reject);
    form->addRow(buttons);
}

QSpinBox* ConfigurationDialog::createNumber(const char* name, int value, int minValue, int maxValue) {
    auto* number = withObjectName(name, new QSpinBox);
    number->setRange(minValue, maxValue);
    number->setValue(value);
    return number;
}

void ConfigurationDialog::acceptSettings() try {
    useInput();
    accept();
} catch (...) {
    m_host.showProblem(DeviceDriver::problemFromException(), this);
}

void ConfigurationDialog::useInput() {
    CameraUrl url(m_url->text().toUtf8());
    if (!m_password->text().isEmpty())
        url.password = m_password->text().toUtf8();
    check(url);

    IpCameraConfig changed = m_config;
    if (!changed.setUrl(url))
        throw inputProblem("The URL is too long.");
    changed.frameTimeout = m_timeout->value();
    changed.imageBufferSize = m_imageBufferSize->text().toInt();
    changed.allKeyFrames = m_allKeyFrames->isChecked();
    changed.cachedFrames = m_cachedFrames->value();
    if (m_width) {
        changed.width = m_width->value();
        changed.height = m_height->value();
    }
    runProcessingEvents([&] {
        if (url.password.isEmpty())
            storeUnchangedPassword(m_config.cameraUrl(), url);
        else
            PasswordStore().setPassword(url.user, url.hostAndPort(), url.password);
    });
    m_config = changed;
}
