#pragma once

#include <QLabel>

namespace Ostrel {

/// A picture of 32 x 32 that tells a state; `clear` takes it away.
class StatusIcon : public QLabel {
public:
    StatusIcon();

    void setIcon(const QString& path);
};

} // namespace Ostrel
