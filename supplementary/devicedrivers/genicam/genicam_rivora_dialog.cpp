/*
 * Wraps the settings page in a window with an OK button. While the dialog is open, the page itself
 * connects cameras. `accept` checks the selected entry, then sends what is still pending to the
 * manager: a reconnection, the multicast settings and the forced IP address.
 */
#include "supplementary/devicedrivers/genicam/genicam_rivora_dialog.h"

#include "supplementary/devicedrivers/genicam/genicam_camera_manager.h"
#include "supplementary/devicedrivers/genicam/genicam_options_widget.h"

#include <QCoreApplication>
#include <QMessageBox>
#include <QPushButton>
#include <QVBoxLayout>

// `m_manager` must be declared before `m_options`, because the page is created from the member
// after the parameter has been moved from.
GenicamRivoraDialog::GenicamRivoraDialog(QWidget* parent, std::shared_ptr<GenicamCameraManager> manager,
                                         bool selectionOnly, bool cameraLive)
    : QDialog(parent, Qt::Window | Qt::WindowTitleHint | Qt::CustomizeWindowHint),
      m_manager(std::move(manager)),
      m_options(new GenICamOptionsWidget(m_manager, selectionOnly, cameraLive)) {
    setWindowTitle("Camera");
    auto* ok = new QPushButton("OK");
    ok->setObjectName("ok");
    ok->setDefault(true);
    connect(ok, &QPushButton::clicked, this, &GenicamRivoraDialog::accept);
    auto* buttons = new QHBoxLayout;
    buttons->addStretch();
    buttons->addWidget(ok);
    if (m_manager->isPylon()) {
        auto* cancel = new QPushButton("Cancel");
        connect(cancel, &QPushButton::clicked, this, &GenicamRivoraDialog::reject);
        buttons->addWidget(cancel);
    }
    buttons->addStretch();
    auto* column = new QVBoxLayout(this);
    column->addWidget(m_options);
    column->addLayout(buttons);
}

GenicamRivoraDialog::~GenicamRivoraDialog() = default;

void GenicamRivoraDialog::accept() {
    const auto showError = [this](const QString& text) {
        QMessageBox::critical(this, QCoreApplication::applicationName(), text);
    };
    // Returning without calling `QDialog::accept` keeps the dialog open, so the user can choose
    // again.
    if (m_options->selectedCamera().isEmpty())
        return showError("Please select a camera");
    const QString camera = m_options->selectedCameraText();
    // The state is read from the suffix that `showCameras` appends to the name.
    if (camera.contains("in use"))
        return showError("Camera is already in use!");
    if (camera.contains("disconnected"))
        m_manager->forceReconnection({});
    // The second string holds the port for multicast and then the subnet for the forced address.
    // Each request fills it before it is used.
    QString address, portOrSubnet;
    std::uint64_t key = 0;
    if (m_options->multicastRequest(address, portOrSubnet))
        m_manager->multicast(address, portOrSubnet);
    if (m_options->forceIpRequest(address, portOrSubnet, key))
        m_manager->forceIP(address, portOrSubnet, key);
    QDialog::accept();
}
