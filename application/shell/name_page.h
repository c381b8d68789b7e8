#pragma once

#include <QWizardPage>

#include <functional>

class QLineEdit;

namespace Ostrel {

class ValidationErrorLabel;

/// A wizard's page that asks for the name of a camera or a group, and tells what is wrong
/// with it.
class NamePage : public QWizardPage {
    Q_OBJECT

public:
    struct Texts {
        QString title;
        QString subtitle;
        QString toolTip;
        QString isTaken;
    };
    /// The proposal is asked for each time the user comes from the page before.
    NamePage(const Texts& texts, std::function<QString()> propose,
             std::function<bool(const QString&)> isTaken);

    QString name() const;

    void initializePage() override;
    bool isComplete() const override;

private:
    /// Empty for a good name.
    QString validationError() const;

    const QString m_takenText;
    const std::function<QString()> m_propose;
    const std::function<bool(const QString&)> m_isTaken;
    QLineEdit* const m_edit;
    ValidationErrorLabel* const m_message;
};

} // namespace Ostrel
