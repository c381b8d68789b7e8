#pragma once

#include "installers/u3vsetup/device_manager.h"
#include "installers/u3vsetup/intro_page.h"

#include <QLabel>
#include <QListWidget>
#include <QWizardPage>

/// The cameras to choose from. "Next" installs or uninstalls them.
class SelectU3VDevicePage : public QWizardPage {
    Q_OBJECT
public:
    SelectU3VDevicePage(const DeviceManager& manager, const IntroPage& intro);

    void initializePage() override;
    bool isComplete() const override;
    bool validatePage() override;

private:
    void refreshList();
    void listPluggedIn();
    void listInstalled();
    QListWidgetItem* addText(const QString& text);
    void addHeader(const QString& text);
    void addCamera(const DeviceManager::Camera& camera, const QString& label);
    std::vector<DeviceManager::Camera> selected() const;
    bool installUSBDrivers();
    bool uninstallUSBDrivers();

    const DeviceManager& m_manager;
    const IntroPage& m_intro;
    QLabel* const m_instructions;
    QListWidget* const m_deviceList;
    /// The cameras that can be selected. The data of each list item contains its camera's index.
    std::vector<DeviceManager::Camera> m_cameras;
};
