/*
 * Scales each picture to the label's fixed height and keeps its proportions.
 */
#include "application/shell/status_icon.h"

namespace Ostrel {

StatusIcon::StatusIcon() {
    setFixedSize(32, 32);
}

void StatusIcon::setIcon(const QString& path) {
    setPixmap(QPixmap(path).scaledToHeight(32));
}

} // namespace Ostrel
