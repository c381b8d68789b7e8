#pragma once

#include <QGroupBox>

namespace Ostrel {

/// A box with the title "Tip" and a text.
class InfoTip : public QGroupBox {
public:
    explicit InfoTip(const QString& text);
};

} // namespace Ostrel
