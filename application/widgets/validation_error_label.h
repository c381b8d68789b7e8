#pragma once

#include <QLabel>

namespace Ostrel {

/// Tells below a field what is wrong with its text, and is hidden while nothing is.
class ValidationErrorLabel : public QLabel {
public:
    ValidationErrorLabel();

    /// Empty for nothing.
    void setError(const QString& error);
};

} // namespace Ostrel
