#pragma once

#include "common/data/buffer.h"

#include <QWizardPage>

#include <functional>
#include <memory>

class CompressionFilter;
class QComboBox;
class QLineEdit;

namespace Ostrel {

/// The page of the new camera wizard that sets how the camera is recorded: which filter compresses its
/// frames, and how many frames are skipped.
class CameraRecordPage : public QWizardPage {
    Q_OBJECT

public:
    /// `wantedFilter` returns the compression filter that the camera's driver prefers.
    explicit CameraRecordPage(std::function<QString()> wantedFilter);
    ~CameraRecordPage() override;

    /// Null if the user chose no compression.
    const CompressionFilter* filter() const { return m_filter.get(); }
    int frameSkip() const;

    void initializePage() override;
    bool validatePage() override;

private:
    /// Creates the selected filter. Returns null for no compression.
    std::unique_ptr<CompressionFilter> openFilter() const;
    void configure();

    const std::function<QString()> m_wantedFilter;
    /// The names of the filters, with their modules as data.
    QComboBox* const m_filters;
    QLineEdit* const m_frameSkip;
    /// The user's configuration of the selected filter. Null if it hasn't been configured.
    Common::BufferHandle m_config;
    std::unique_ptr<CompressionFilter> m_filter;
};

} // namespace Ostrel
