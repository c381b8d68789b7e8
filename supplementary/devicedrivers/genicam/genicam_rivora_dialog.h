#pragma once

#include <QDialog>

#include <memory>

class GenicamCameraManager;
class QListWidget;

/// The cameras that there are, for the user to choose one. Accepted, it is connected.
class GenicamRivoraDialog : public QDialog {
    Q_OBJECT

public:
    GenicamRivoraDialog(QWidget* parent, std::shared_ptr<GenicamCameraManager> manager);
    ~GenicamRivoraDialog() override;

    void accept() override;

private:
    const std::shared_ptr<GenicamCameraManager> m_manager;
    QListWidget* const m_cameras;
};
