#pragma once

#include "application/engine/export/export_settings.h"

#include <QWidget>

#include <memory>

namespace Ostrel {

class FrameLocator;

/// The left pane's page that exports the active recording.
class ExportWidget : public QWidget {
    Q_OBJECT

public:
    /// Raises when it can't be used.
    explicit ExportWidget(FrameLocator* timeLine);
    ~ExportWidget() override;

    void connectSignals();
    void disconnectSignals();

    void refreshFormats();
    /// What the user has chosen.
    ExportSettingsHandle exportSettings();

private:
    struct Impl;
    std::unique_ptr<Impl> m_impl;
};

} // namespace Ostrel
