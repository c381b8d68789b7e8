#pragma once

#include "application/engine/recording/file_sink.h"

#include <QWidget>

#include <memory>

namespace Ostrel {

/// Edits the settings of one recording format.
class FileSinkSettingsWidget : public QWidget {
    Q_OBJECT

public:
    /// `index` is the position among the recording formats, starting at 0.
    explicit FileSinkSettingsWidget(int index);
    ~FileSinkSettingsWidget() override;

    void setIndex(int index);
    /// Doesn't emit `sigChanged`.
    void setSettings(const FileSink::Settings& settings);
    FileSink::Settings settings() const;

signals:
    void sigChanged(int index);

private:
    struct Impl;
    std::unique_ptr<Impl> m_impl;
};

} // namespace Ostrel
