#pragma once

#include <QWizardPage>

#include <functional>

class QLineEdit;

namespace Ostrel {

class ValidationErrorLabel;

/// A page of a wizard on which the user enters the name of a camera or a group. It shows why a name is
/// invalid.
class NamePage : public QWizardPage {
    Q_OBJECT

public:
    struct Texts {
        QString title;
        QString subtitle;
        QString toolTip;
        QString isTaken;
    };
    /// `propose` returns the initial name. It is called each time the user comes from the previous page.
    NamePage(const Texts& texts, std::function<QString()> propose,
             std::function<bool(const QString&)> isTaken);

    QString name() const;

    void initializePage() override;
    bool isComplete() const override;

private:
    /// Returns why the name is invalid, or an empty string if it is valid.
    QString validationError() const;

    const QString m_takenText;
    const std::function<QString()> m_propose;
    const std::function<bool(const QString&)> m_isTaken;
    QLineEdit* const m_edit;
    ValidationErrorLabel* const m_message;
};

} // namespace Ostrel
