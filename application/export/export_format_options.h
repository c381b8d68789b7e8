#pragma once

#include "application/engine/export/export_settings.h"
#include "application/engine/settings.h"

#include <QGroupBox>
#include <QMap>

class QCheckBox;
class QComboBox;
class QPushButton;

namespace Ostrel {

/// The file format of an export, and how its files are made and named.
class ExportFormatOptions : public QGroupBox {
    Q_OBJECT

public:
    explicit ExportFormatOptions(const Application::ExportSettings& settings);

    /// They were changed elsewhere.
    void apply(const Application::ExportSettings& settings);
    /// Lists the formats anew; the chosen one stays.
    void refreshFormats();
    /// With a filter of its own, as the former one may still be busy.
    void reopenFormat();
    /// Its label; empty without any format.
    QString format() const;
    /// Empty when the format can't be used.
    const ExportFilterWrapper::Handle& filter() const { return m_filter; }

    /// Adds its part to a request, or to what is stored.
    void addTo(ExportSettings& request) const;
    void addTo(Application::ExportSettings& settings) const;

    /// Before an export: shows the format's settings, if the user wants that. False: cancelled.
    bool confirmSettings();
    void setIdle(bool idle);

signals:
    /// The format, or what it writes.
    void sigFormatChanged();
    /// Anything that is stored.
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
    /// What the user has chosen for each format that leaves a choice.
    QMap<QString, bool> m_splitsFrames;
    ExportFilterWrapper::Handle m_filter;
    bool m_isIdle = true;
};

} // namespace Ostrel
