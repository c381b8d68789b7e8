#pragma once

#include "application/engine/cameras/camera.h"

#include <QDialog>

#include <map>
#include <set>

namespace Ostrel {

class SingleExportConversionWidget;

/// A dialog in which the user changes how recorded streams are converted for an export. There is a tab for
/// each stream.
class ExportConversionWidget : public QDialog {
    Q_OBJECT

public:
    ExportConversionWidget(QWidget* parent, const std::set<CameraKey>& cameras);

    /// Sets the chosen conversion for each stream.
    void apply() const;

private:
    void onOkClicked();

    std::map<CameraKey, SingleExportConversionWidget*> m_tabs;
};

} // namespace Ostrel
