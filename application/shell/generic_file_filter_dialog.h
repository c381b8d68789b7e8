#pragma once

#include <QDialog>

namespace Ostrel {

/// Shows a file format's settings with the buttons "OK" and "Cancel". Takes ownership of `settings`.
class GenericFileFilterDialog : public QDialog {
    Q_OBJECT

public:
    /// Returns when the dialog is closed.
    GenericFileFilterDialog(QWidget* parent, QWidget* settings);

    bool wasAccepted() const;
};

} // namespace Ostrel
