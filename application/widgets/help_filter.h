#pragma once

#include <QObject>

namespace Ostrel {

/// Gives widgets their page of the help: the id stands in their whatsThis property.
class HelpFilter : public QObject {
    Q_OBJECT

public:
    /// For a widget; a second call changes its page.
    static void addHelp(QObject* object, const QString& helpId);

    bool eventFilter(QObject* watched, QEvent* event) override;

private:
    using QObject::QObject;
};

} // namespace Ostrel
