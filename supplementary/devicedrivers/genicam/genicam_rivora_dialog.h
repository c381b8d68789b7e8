#pragma once

#include <QDialog>

#include <memory>

class GenICamOptionsWidget;
class GenicamCameraManager;

/// The cameras that there are, for the user to choose one. Accepted, its manager has been asked to
/// connect it.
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
