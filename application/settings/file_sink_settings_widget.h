#pragma once

#include "application/engine/recording/file_sink.h"

#include <QWidget>

#include <memory>

namespace Ostrel {

/// Edits one of the recording formats.
class FileSinkSettingsWidget : public QWidget {
    Q_OBJECT

public:
    /// Its place among the formats, from 0.
    explicit FileSinkSettingsWidget(int index);
    ~FileSinkSettingsWidget() override;

    void setIndex(int index);
    /// Nobody is told.
    void setSettings(const FileSink::Settings& settings);
    FileSink::Settings settings() const;

signals:
    void sigChanged(int index);

private:
    struct Impl;
    std::unique_ptr<Impl> m_impl;
};

} // namespace Ostrel
