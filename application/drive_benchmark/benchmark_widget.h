#pragma once

#include <QWidget>

namespace Ostrel {

/// The right pane's page that measures whether a drive keeps up with the cameras.
class BenchmarkWidget : public QWidget {
    Q_OBJECT

public:
    BenchmarkWidget();
};

} // namespace Ostrel
