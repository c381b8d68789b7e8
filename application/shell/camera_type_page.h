#pragma once

#include <QWizardPage>

#include <functional>
#include <memory>

class QComboBox;
class StreamingDevice;

namespace Ostrel {

/// The page of the new camera wizard that lists the camera models supported by the installed drivers. When
/// the user continues, the page opens the driver of the selected model.
class CameraTypePage : public QWizardPage {
    Q_OBJECT

public:
    explicit CameraTypePage(std::function<QString()> cameraName);
    ~CameraTypePage() override;

    /// The opened driver, which the caller may take. Null if none has been opened yet.
    std::unique_ptr<StreamingDevice>& device() { return m_device; }

    void initializePage() override;
    bool validatePage() override;
    bool isComplete() const override;

private:
    void addModels(const QString& module);
    void openDriver(const QString& module, const QString& model);

    const std::function<QString()> m_cameraName;
    /// The names of the models, with their drivers' modules as data.
    QComboBox* const m_models;
    std::unique_ptr<StreamingDevice> m_device;
};

} // namespace Ostrel
