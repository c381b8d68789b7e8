#pragma once

#include <QWidget>

namespace Ostrel {

/// A bar that shows how full a drive is. Its color changes from green to red.
class StorageMeter : public QWidget {
public:
    StorageMeter(bool showFree, QWidget* parent);

    void setShowFree(bool showFree);
    /// `fraction` is between 0 and 1.
    void setUsedFraction(double fraction);

protected:
    void paintEvent(QPaintEvent* event) override;

private:
    bool m_showFree;
    double m_usedFraction = 0;
};

} // namespace Ostrel
