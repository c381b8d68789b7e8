#pragma once

#include <QDialog>

namespace Ostrel {

/// Shows a file format's settings, whose widget it takes over, until "OK" or "Cancel".
class GenericFileFilterDialog : public QDialog {
    Q_OBJECT

public:
    /// Runs until it is closed.
    GenericFileFilterDialog(QWidget* parent, QWidget* settings);

    bool wasAccepted() const;
};

} // namespace Ostrel
