#pragma once

#include "common/data/buffer.h"

#include <QWizardPage>

#include <functional>
#include <memory>

class CompressionFilter;
class QComboBox;
class QLineEdit;

namespace Ostrel {

/// The new camera wizard's page about how the camera is recorded: compressed by which filter,
/// and with which frames left out.
class CameraRecordPage : public QWizardPage {
    Q_OBJECT

public:
    /// Asks for the filter that the camera's driver wants.
    explicit CameraRecordPage(std::function<QString()> wantedFilter);
    ~CameraRecordPage() override;

    /// Null for no compression.
    const CompressionFilter* filter() const { return m_filter.get(); }
    int frameSkip() const;

    void initializePage() override;
    bool validatePage() override;

private:
    /// The chosen one; null for no compression.
    std::unique_ptr<CompressionFilter> openFilter() const;
    void configure();

    const std::function<QString()> m_wantedFilter;
    /// Labels, with the filters' modules as data.
    QComboBox* const m_filters;
    QLineEdit* const m_frameSkip;
    /// As the user has configured the filter; empty before.
    Common::BufferHandle m_config;
    std::unique_ptr<CompressionFilter> m_filter;
};

} // namespace Ostrel
