#pragma once

#include <QDialog>

namespace Ostrel {

/// Shows information about the program, and the documents that come with it. If there is an updater next to
/// the program, the dialog also offers updates.
class AboutDialog : public QDialog {
    Q_OBJECT

public:
    explicit AboutDialog(QWidget* parent);
};

} // namespace Ostrel
