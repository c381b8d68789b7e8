#pragma once

#include "supplementary/devicedrivers/genicam/genicam_camera_manager.h"

#include <vector>

class QFormLayout;
class QGroupBox;
class QWidget;

/// The transport's settings of a USB3 Vision camera, on the page that `changed` tells of each edit.
class Usb3Options : public QObject {
    Q_OBJECT

public:
    Usb3Options(const GenicamCameraManager& manager, const U3VConfig& config);

    /// For the camera in use.
    QGroupBox* makeAdvancedGroup();
    void addMiscellaneous(QFormLayout& form, bool selectionOnly);

    const U3VConfig& config() const { return m_config; }
    void show(const U3VConfig& config);
    void setCameraLive(bool isLive);

signals:
    void changed();
    void clearHaltRequested();
    void setHaltRequested();
    void haltStatusRequested();
    void reconnectionRequested();

private:
    struct Option;
    struct Control {
        const Option& option;
        QWidget* widget;
    };

    void addRow(QFormLayout& form, const Option& option);
    void onEdited(const Control& control);
    void updateEnabled();

    const GenicamCameraManager& m_manager;
    /// Packed, it would stand anywhere.
    alignas(std::int32_t) U3VConfig m_config;
    bool m_isLive = false;
    std::vector<Control> m_controls;
};
