#pragma once

#include <QObject>

#include <functional>

namespace Ostrel {

/// Shows the page of the help with this id. "Main" is the first page.
void showHelp(const QString& helpId);
/// Sets the function that `showHelp` calls. The help viewer belongs to `application/shell`, which this folder
/// can't include.
void installHelp(std::function<void(const QString& helpId)> show);

/// Opens a widget's page of the help when the user clicks the widget in "What's This?" mode. The page's id is
/// stored in the widget's `whatsThis` property.
///
/// Every panel has a page. For a new panel, call `addHelp` with a new id, write a page in `docs/help`, list
/// the page and its id in `docs/help/ostrel.qhp`, and add the panel's picture to
/// `docs/pictures/take_pictures.cpp`.
class HelpFilter : public QObject {
    Q_OBJECT

public:
    /// Assigns a page to `object`, which must be a widget. Another call replaces the page.
    static void addHelp(QObject* object, const QString& helpId);

    bool eventFilter(QObject* watched, QEvent* event) override;

private:
    using QObject::QObject;
};

} // namespace Ostrel
