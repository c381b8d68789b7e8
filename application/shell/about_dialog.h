#pragma once

#include <QDialog>

namespace Ostrel {

/// What this program is, and the documents that come with it. A button whose file isn't there
/// is disabled.
class AboutDialog : public QDialog {
    Q_OBJECT

public:
    explicit AboutDialog(QWidget* parent);
};

} // namespace Ostrel
