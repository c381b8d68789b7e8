#pragma once

#include <QLabel>

namespace Ostrel {

/// A picture of 32 x 32 pixels that shows a state. Call `clear` to remove it.
class StatusIcon : public QLabel {
public:
    StatusIcon();

    void setIcon(const QString& path);
};

} // namespace Ostrel
