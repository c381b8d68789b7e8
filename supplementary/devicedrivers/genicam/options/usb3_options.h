#pragma once

#include "supplementary/devicedrivers/genicam/genicam_camera_manager.h"

#include <vector>

class QFormLayout;
class QGroupBox;
class QWidget;

/// The USB3 Vision settings on a camera's settings page. Each edit emits `changed`.
class Usb3Options : public QObject {
    Q_OBJECT

public:
    Usb3Options(const GenicamCameraManager& manager, const U3VConfig& config);

    /// Only used for existing devices, not when choosing the camera of a new one.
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
    /// `U3VConfig` is packed, so without `alignas` its fields could be misaligned.
    alignas(std::int32_t) U3VConfig m_config;
    bool m_isLive = false;
    std::vector<Control> m_controls;
};
