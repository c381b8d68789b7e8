#pragma once

class QWidget;

namespace DeviceDriver {

/// For a camera with settings that the host shows in its own window.
class EmbeddedDialog {
public:
    virtual ~EmbeddedDialog() noexcept(false);

    /// For the host's window, which may delete it; the camera deletes what is left. Null when there
    /// is none. `recreate` asks for a new one.
    virtual QWidget* embedDialog(bool recreate) = 0;
};

} // namespace DeviceDriver
