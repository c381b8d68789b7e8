#pragma once

#include <QObject>

#include <functional>

namespace Ostrel {

/// Shows the page of the help with that id; "Main" is the first one.
void showHelp(const QString& helpId);
/// The shell's part of `showHelp`.
void installHelp(std::function<void(const QString& helpId)> show);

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
