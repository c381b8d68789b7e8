#pragma once

#include "application/engine/settings.h"

#include <QGroupBox>

class QCheckBox;
class QLineEdit;
class QPushButton;

namespace Ostrel {

/// Selects the folder for exported files.
class ExportFolder : public QGroupBox {
    Q_OBJECT

public:
    explicit ExportFolder(const Application::ExportSettings& settings);

    /// Shows settings that were changed elsewhere.
    void apply(const Application::ExportSettings& settings);
    QString path() const;
    bool hasCameraFolders() const;
    /// Opens the folder in the desktop's file browser.
    void open();
    /// While the program is busy, the user can only open the folder.
    void setIdle(bool idle);

signals:
    /// Also emitted when the user selects the same folder again.
    void sigChanged();

private:
    void setPath(const QString& path);
    void browse();
    void choose(const QString& path);

    QLineEdit* const m_path;
    QCheckBox* const m_cameraFolders;
    QPushButton* m_browse;
    QPushButton* m_default;
};

} // namespace Ostrel
