/*
 * Leads "What's This?" clicks to a replaceable function. `addHelp` stores the id in the widget,
 * `eventFilter` reads it on a click, and `showHelp` passes it on, or does nothing before
 * `installHelp` was called.
 */
#include "application/widgets/help_filter.h"

#include <QHelpEvent>
#include <QWhatsThis>
#include <QWidget>

namespace Ostrel {

namespace {
std::function<void(const QString&)> showPage;
}

void showHelp(const QString& helpId) {
    if (showPage)
        showPage(helpId);
}

void installHelp(std::function<void(const QString&)> show) {
    showPage = std::move(show);
}

void HelpFilter::addHelp(QObject* object, const QString& helpId) {
    auto* widget = qobject_cast<QWidget*>(object);
    Q_ASSERT_X(widget, "addHelp", "Only widgets have a page of the help.");
    widget->setWhatsThis(helpId);
    // The id is read at the click, so one filter per widget is enough.
    if (!widget->findChild<HelpFilter*>({}, Qt::FindDirectChildrenOnly))
        widget->installEventFilter(new HelpFilter(widget));
}

bool HelpFilter::eventFilter(QObject* watched, QEvent* event) {
    if (event->type() != QEvent::WhatsThis)
        return QObject::eventFilter(watched, event);
    showHelp(qobject_cast<QWidget*>(watched)->whatsThis());
    QWhatsThis::leaveWhatsThisMode();
    // Otherwise the widget would show the id as its text.
    return true;
}

} // namespace Ostrel
