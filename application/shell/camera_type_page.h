#pragma once

#include <QWizardPage>

#include <functional>
#include <memory>

class QComboBox;
class StreamingDevice;

namespace Ostrel {

/// The new camera wizard's page with the models that the installed drivers know. Leaving it
/// opens the driver.
class CameraTypePage : public QWizardPage {
    Q_OBJECT

public:
    explicit CameraTypePage(std::function<QString()> cameraName);
    ~CameraTypePage() override;

    /// The driver that was opened, for the caller to keep or close; null before.
    std::unique_ptr<StreamingDevice>& device() { return m_device; }

    void initializePage() override;
    bool validatePage() override;
    bool isComplete() const override;

private:
    void addModels(const QString& module);
    void openDriver(const QString& module, const QString& model);

    const std::function<QString()> m_cameraName;
    /// Models, with their modules as data.
    QComboBox* const m_models;
    std::unique_ptr<StreamingDevice> m_device;
};

} // namespace Ostrel
