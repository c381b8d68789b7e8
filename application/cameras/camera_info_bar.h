#pragma once

#include "application/engine/operations/camera_state.h"

#include <QWidget>

namespace Ostrel {

/// The strip of a camera's entry in the list, with its state's icon and its name.
class CameraInfoBar : public QWidget {
    Q_OBJECT

public:
    /// Members of a group show no state.
    explicit CameraInfoBar(bool showState);

    void setName(const QString& name);
    void setState(const CameraState& state);
    void setSelected(bool selected);

protected:
    void paintEvent(QPaintEvent* event) override;

private:
    const bool m_showState;
    QString m_name;
    CameraState m_state;
    bool m_isSelected = false;
};

} // namespace Ostrel
