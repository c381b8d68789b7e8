#pragma once

#include <QMenu>

namespace Ostrel {

class CameraView;

/// What a camera window's "Settings" button offers. It shows the view's settings as they are
/// when it is made.
class CameraSettingsMenu : public QMenu {
    Q_OBJECT

public:
    explicit CameraSettingsMenu(CameraView& view);

signals:
    void sigBackgroundColor();
    void sigApplyToAll();
};

} // namespace Ostrel
