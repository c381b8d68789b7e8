#pragma once

#include "application/engine/cameras/camera.h"

#include <QDialog>

#include <map>
#include <set>

namespace Ostrel {

class SingleExportConversionWidget;

/// Asks for the conversions of recorded streams that are to be exported, with a tab for each.
class ExportConversionWidget : public QDialog {
    Q_OBJECT

public:
    ExportConversionWidget(QWidget* parent, const std::set<CameraKey>& cameras);

    /// Gives the streams what was chosen for them.
    void apply() const;

private:
    void onOkClicked();

    std::map<CameraKey, SingleExportConversionWidget*> m_tabs;
};

} // namespace Ostrel
