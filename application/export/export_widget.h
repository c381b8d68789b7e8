#pragma once

#include "application/engine/export/export_settings.h"

#include <QWidget>

#include <memory>

namespace Ostrel {

class FrameLocator;

/// The left pane's page that exports the active recording.
///
/// Each group of controls is a class of its own, such as `ExportFormatOptions`. `exportSettings` collects the
/// user's choices: `ExportSpace` estimates the required space from them, and the operation manager carries
/// them out.
class ExportWidget : public QWidget {
    Q_OBJECT

public:
    /// The user can export the range or the selection of `timeLine`. Throws if the page can't be created.
    explicit ExportWidget(FrameLocator* timeLine);
    ~ExportWidget() override;

    void connectSignals();
    void disconnectSignals();

    void refreshFormats();
    /// Returns the user's choices.
    ExportSettingsHandle exportSettings();

private:
    struct Impl;
    std::unique_ptr<Impl> m_impl;
};

} // namespace Ostrel
