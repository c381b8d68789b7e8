#pragma once

#include <QDialog>

#include <memory>

class GenICamOptionsWidget;
class GenicamCameraManager;

/// A dialog with the settings page (`GenICamOptionsWidget`), in which the user chooses a camera. When the
/// dialog is accepted, the manager has already received the request to connect that camera.
class GenicamRivoraDialog : public QDialog {
    Q_OBJECT

public:
    GenicamRivoraDialog(QWidget* parent, std::shared_ptr<GenicamCameraManager> manager, bool selectionOnly,
                        bool cameraLive);
    ~GenicamRivoraDialog() override;

    GenICamOptionsWidget* optionsWidget() const { return m_options; }

    void accept() override;

private:
    const std::shared_ptr<GenicamCameraManager> m_manager;
    GenICamOptionsWidget* const m_options;
};
