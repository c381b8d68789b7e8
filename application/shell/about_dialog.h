#pragma once

#include <QDialog>

namespace Ostrel {

/// What this program is, and the documents that come with it. Updates are offered where an
/// updater lies beside the program.
class AboutDialog : public QDialog {
    Q_OBJECT

public:
    explicit AboutDialog(QWidget* parent);
};

} // namespace Ostrel
