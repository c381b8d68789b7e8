#include "application/widgets/help_filter.h"

#include "common/system/log.h"

#include <QHelpEvent>
#include <QWhatsThis>
#include <QWidget>

namespace Ostrel {

void HelpFilter::addHelp(QObject* object, const QString& helpId) {
    auto* widget = qobject_cast<QWidget*>(object);
    Q_ASSERT_X(widget, "addHelp", "Only widgets have a page of the help.");
    widget->setWhatsThis(helpId);
    if (!widget->findChild<HelpFilter*>({}, Qt::FindDirectChildrenOnly))
        widget->installEventFilter(new HelpFilter(widget));
}

bool HelpFilter::eventFilter(QObject* watched, QEvent* event) {
    if (event->type() != QEvent::WhatsThis)
        return QObject::eventFilter(watched, event);
    // Else Qt would show the page's id.
    QWhatsThis::leaveWhatsThisMode();
    return true;
}

} // namespace Ostrel
