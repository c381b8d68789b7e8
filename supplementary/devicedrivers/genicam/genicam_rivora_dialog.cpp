#include "supplementary/devicedrivers/genicam/genicam_rivora_dialog.h"

#include "supplementary/devicedrivers/genicam/genicam_camera_manager.h"

#include <QDialogButtonBox>
#include <QLabel>
#include <QListWidget>
#include <QPushButton>
#include <QVBoxLayout>

GenicamRivoraDialog::GenicamRivoraDialog(QWidget* parent, std::shared_ptr<GenicamCameraManager> manager)
    : QDialog(parent), m_manager(std::move(manager)), m_cameras(new QListWidget) {
    setWindowTitle("Camera");
    auto* buttons = new QDialogButtonBox(QDialogButtonBox::Ok);
    QPushButton* const ok = buttons->button(QDialogButtonBox::Ok);
    ok->setEnabled(false);
    auto* column = new QVBoxLayout(this);
    column->addWidget(new QLabel("Choose a camera:"));
    column->addWidget(m_cameras);
    column->addWidget(buttons);
    connect(buttons, &QDialogButtonBox::accepted, this, &GenicamRivoraDialog::accept);
    connect(m_cameras, &QListWidget::itemActivated, this, &GenicamRivoraDialog::accept);
    connect(m_cameras, &QListWidget::currentItemChanged, ok, [ok](auto* item) { ok->setEnabled(item); });

    QStringList names;
    const QStringList identifiers = m_manager->deviceList(&names);
    const QString current = m_manager->currentCamera() ? m_manager->currentIdentifier() : QString();
    for (int i = 0; i < identifiers.size(); ++i) {
        auto* item = new QListWidgetItem(names.value(i, identifiers[i]), m_cameras);
        item->setData(Qt::UserRole, identifiers[i]);
        if (identifiers[i] != current && GenicamCameraManager::isCameraInUse(identifiers[i])) {
            item->setText(item->text() + " (in use)");
            item->setFlags(Qt::NoItemFlags);
        } else if (identifiers[i] == current || !m_cameras->currentItem()) {
            m_cameras->setCurrentItem(item);
        }
    }
}

GenicamRivoraDialog::~GenicamRivoraDialog() = default;

void GenicamRivoraDialog::accept() {
    const QListWidgetItem* const item = m_cameras->currentItem();
    if (!item)
        return;
    const QString identifier = item->data(Qt::UserRole).toString();
    const bool isConnected = m_manager->currentCamera() && m_manager->canStartStreaming() &&
                             m_manager->currentIdentifier() == identifier;
    // The manager tells why it can't be connected.
    if (isConnected || m_manager->connectCamera(identifier, nullptr))
        QDialog::accept();
}
