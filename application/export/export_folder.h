#pragma once

#include "application/engine/settings.h"

#include <QGroupBox>

class QCheckBox;
class QLineEdit;
class QPushButton;

namespace Ostrel {

/// The folder that exports go to.
class ExportFolder : public QGroupBox {
    Q_OBJECT

public:
    explicit ExportFolder(const Application::ExportSettings& settings);

    /// They were changed elsewhere.
    void apply(const Application::ExportSettings& settings);
    QString path() const;
    bool hasCameraFolders() const;
    /// In the desktop's file browser.
    void open();
    /// Nothing but `open` is possible while the program is busy.
    void setIdle(bool idle);

signals:
    /// Also when the same folder was chosen again.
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
