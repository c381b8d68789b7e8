#pragma once

class QWidget;

namespace DeviceDriver {

/// Interface for cameras with settings that the host shows in its own window.
class EmbeddedDialog {
public:
    virtual ~EmbeddedDialog() noexcept(false);

    /// Returns the settings widget for the host's window, or null if there is none. If `recreate` is true,
    /// creates a new widget. The host's window may delete the widget; otherwise the camera does.
    virtual QWidget* embedDialog(bool recreate) = 0;
};

} // namespace DeviceDriver
