#pragma once

#include <QMenu>

namespace Ostrel {

class CameraView;

/// The menu of a camera window's "Settings" button. It shows the view's settings at the time it is created.
class CameraSettingsMenu : public QMenu {
    Q_OBJECT

public:
    explicit CameraSettingsMenu(CameraView& view);

signals:
    void sigBackgroundColor();
    void sigApplyToAll();
};

} // namespace Ostrel
