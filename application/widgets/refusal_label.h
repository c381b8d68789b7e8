#pragma once

#include <QLabel>

namespace Ostrel {

/// Tells below a field what is wrong with its text, and is hidden while nothing is.
class RefusalLabel : public QLabel {
public:
    RefusalLabel();

    /// Empty for nothing.
    void setRefusal(const QString& refusal);
};

} // namespace Ostrel
