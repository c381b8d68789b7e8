#pragma once

#include "application/engine/export/export_settings.h"

#include <QGroupBox>
#include <QTimer>

#include <chrono>
#include <filesystem>
#include <future>
#include <memory>
#include <optional>
#include <system_error>
#include <utility>

class QLabel;
class QLineEdit;

namespace Ostrel {

class SpaceRequiredUpdater;

/// Compares the space that an export needs with the free space in its folder. This is only information: the
/// user can start the export regardless.
class ExportSpace : public QGroupBox {
    Q_OBJECT

public:
    ExportSpace();
    ~ExportSpace() override;

    /// Starts an estimate. A previous one that is still running is abandoned.
    void estimate(const ExportSettingsHandle& request);
    bool isEstimating() const { return m_updater != nullptr; }
    /// Ends the estimate without a result.
    void stop();

signals:
    void sigFinished();

private:
    void start(const ExportSettings& request);
    void abandonUpdater();
    void onFinished();
    void queryFreeSpace(const QString& folder);
    void showFree(std::chrono::milliseconds timeout);
    void showRequired(const std::optional<double>& bytes, const QString& error);
    void showStatus();
    void showIcon(const QString& name);

    QLineEdit* const m_required;
    QLineEdit* const m_free;
    QLabel* const m_status;
    std::optional<double> m_requiredBytes;
    std::optional<double> m_freeBytes;
    /// The pending query of the folder's free space, and the timer that checks whether the drive has
    /// responded.
    std::future<std::pair<std::filesystem::space_info, std::error_code>> m_freeSpaceQuery;
    QTimer m_freeSpacePollTimer;

    std::unique_ptr<SpaceRequiredUpdater> m_updater;
    /// Animates the status icon during an estimate. The animation starts late enough that quick estimates
    /// don't make the icon flicker.
    QTimer m_busy;
    int m_busyPicture = 0;
};

} // namespace Ostrel
