#pragma once

#include "application/engine/export/export_settings.h"
#include "application/engine/settings.h"

#include <QGroupBox>
#include <QMap>

class QCheckBox;
class QComboBox;
class QPushButton;

namespace Ostrel {

/// Selects the file format of an export, and how its files are written and named.
class ExportFormatOptions : public QGroupBox {
    Q_OBJECT

public:
    explicit ExportFormatOptions(const Application::ExportSettings& settings);

    /// Shows settings that were changed elsewhere.
    void apply(const Application::ExportSettings& settings);
    /// Updates the list of formats. Keeps the selected format if it still exists.
    void refreshFormats();
    /// Creates a new filter for the selected format, because the previous one may still be in use.
    void reopenFormat();
    /// Returns the name of the selected format, or an empty string if there are no formats.
    QString format() const;
    /// Null if the selected format can't be used.
    const ExportFilterWrapper::Handle& filter() const { return m_filter; }

    /// Adds the user's choices to the settings of an export, or to the saved settings.
    void addTo(ExportSettings& request) const;
    void addTo(Application::ExportSettings& settings) const;

    /// Called before an export. Shows the format's settings if the user has enabled this, and returns false
    /// if the user cancels.
    bool confirmSettings();
    void setIdle(bool idle);

signals:
    /// Emitted when the user selects another format or changes its settings.
    void sigFormatChanged();
    /// Emitted when a setting that is saved changes.
    void sigChanged();

private:
    bool configure();
    void ensureDifferentNames();
    void updateControls();

    QComboBox* const m_formats;
    QPushButton* const m_configure;
    QCheckBox* const m_showConfiguration;
    QCheckBox* const m_oneFramePerFile;
    QCheckBox* const m_frameNumber;
    QComboBox* const m_timestamp;
    /// Whether the user wants one file per frame, for each format that can also write several frames to a
    /// file.
    QMap<QString, bool> m_splitsFrames;
    ExportFilterWrapper::Handle m_filter;
    bool m_isIdle = true;
};

} // namespace Ostrel
