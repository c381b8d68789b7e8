#pragma once

#include <QGroupBox>

namespace Ostrel {

/// A box "Tip" with a text.
class InfoTip : public QGroupBox {
public:
    explicit InfoTip(const QString& text);
};

} // namespace Ostrel
