#pragma once

#include <QLabel>

namespace Ostrel {

/// Shows below an input field why its text is invalid. Hidden while the text is valid.
class ValidationErrorLabel : public QLabel {
public:
    ValidationErrorLabel();

    /// Shows `error`. An empty string hides the label.
    void setError(const QString& error);
};

} // namespace Ostrel
