/*
 * Operates the program's windows from a second thread and captures the screen. A click looks up
 * its widget on the program's thread through `inProgram`, moves the pointer there, posts the mouse
 * events and then sleeps while the program reacts. Between `beginAnimation` and `endAnimation`,
 * the same path also collects pictures: `m_screen` holds the last screen, `addPicture` draws the
 * pointer over it, and `endAnimation` turns the list into a file with ImageMagick's `convert`. A
 * widget that can't be found ends the whole process.
 */
#include "docs/pictures/visitor.h"

#include "application/widgets/process_events_for.h"

#include <QAbstractButton>
#include <QApplication>
#include <QDialog>
#include <QMenu>
#include <QMouseEvent>
#include <QPainter>
#include <QProcess>
#include <QScreen>
#include <QTabBar>
#include <QTemporaryDir>
#include <QThread>

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <memory>

namespace {

/// The position of the control window on the screen.
constexpr QRect animatedArea(0, 0, 1120, 700);
constexpr QSize animationSize(640, 400);

QImage grabScreen() {
    QImage image;
    // Window 0 is the whole screen. Pixmaps belong to the program's thread, so the result is an
    // image, which the visitor's thread can use.
    inProgram([&image] { image = QGuiApplication::primaryScreen()->grabWindow(0).toImage(); });
    return image;
}

/// Draws a mouse pointer with its tip at `position`.
void drawPointer(QPainter& painter, const QPointF& position) {
    painter.setRenderHint(QPainter::Antialiasing);
    painter.translate(position);
    painter.setPen(QPen(Qt::white, 1.5));
    painter.setBrush(Qt::black);
    painter.drawPolygon(
        QPolygonF({{0, 0}, {0, 19}, {4.5, 15}, {8, 22.5}, {11, 21}, {7.5, 14}, {13.5, 13.5}}));
}

[[noreturn]] void exitNotFound(const QString& missing) {
    std::fprintf(stderr, "The program doesn't show \"%s\".\n", qPrintable(missing));
    std::_Exit(1);
}

} // namespace

void inProgram(const std::function<void()>& call) {
    // Blocks until the call is done, so `call` may use references to the caller's variables. It
    // must not come from the program's own thread, which would wait for itself.
    QMetaObject::invokeMethod(qApp, call, Qt::BlockingQueuedConnection);
}

void Visitor::run(const std::function<void(Visitor&)>& visit) {
    Visitor visitor;
    const std::unique_ptr<QThread> thread(QThread::create([&] { visit(visitor); }));
    thread->start();
    // Waiting for the thread without processing events would block both, because `inProgram` needs
    // the program's event loop.
    while (!thread->isFinished())
        Ostrel::processEventsFor(10);
}

QWidget* Visitor::find(const QString& name, int number) const {
    QWidget* found = nullptr;
    inProgram([&] {
        std::vector<QWidget*> panels, others;
        for (QWidget* widget : QApplication::allWidgets()) {
            const auto* button = qobject_cast<QAbstractButton*>(widget);
            // A button's text loses the mark of its shortcut: "&Stop" is found as "Stop".
            const QString text =
                button && button->toolTip().isEmpty() ? button->text().remove('&') : widget->toolTip();
            if (widget->isVisible() && widget->whatsThis() == name)
                panels.push_back(widget);
            else if (widget->isVisible() && text.startsWith(name))
                others.push_back(widget);
        }
        // One panel with this id is enough to ignore all matching tool tips and texts.
        std::vector<QWidget*>& alike = panels.empty() ? others : panels;
        // Sort them in reading order.
        std::ranges::sort(alike, {}, [](const QWidget* widget) {
            // Compares the height first: a widget at x 300, y 100 comes before one at x 10, y 120.
            const QPoint position = widget->mapToGlobal({0, 0});
            return std::pair(position.y(), position.x());
        });
        found = number < int(alike.size()) ? alike[std::size_t(number)] : nullptr;
    });
    return found ? found : (exitNotFound(name), nullptr);
}

void Visitor::click(const QString& name, int number, Qt::KeyboardModifiers keys) {
    QWidget* widget = find(name, number);
    press(widget, widget->rect().center(), keys);
}

void Visitor::clickAt(const QString& name, double x) {
    QWidget* widget = find(name);
    press(widget, QPoint(int(widget->width() * x), widget->height() / 2));
}

void Visitor::clickTab(const QString& name) {
    QTabBar* tabs = nullptr;
    int index = 0;
    inProgram([&] {
        for (QWidget* widget : QApplication::allWidgets())
            if (auto* bar = qobject_cast<QTabBar*>(widget); bar && bar->isVisible())
                for (int i = 0; i < bar->count(); ++i)
                    if (bar->tabText(i).remove('&') == name) {
                        tabs = bar;
                        index = i;
                    }
    });
    if (!tabs)
        exitNotFound(name);
    press(tabs, tabs->tabRect(index).center());
}

void Visitor::choose(const QString& entry) {
    QMenu* menu = nullptr;
    QAction* action = nullptr;
    inProgram([&] {
        // Menus and their open submenus are windows of their own, so after opening a submenu, the
        // next call finds its entries in the same way.
        for (QWidget* window : QApplication::topLevelWidgets())
            if (auto* open = qobject_cast<QMenu*>(window); open && open->isVisible())
                for (QAction* each : open->actions())
                    if (each->text().startsWith(entry)) {
                        menu = open;
                        action = each;
                    }
    });
    if (!action)
        exitNotFound(entry);
    if (action->menu()) {
        inProgram([&] { menu->setActiveAction(action); });
        wait(300);
    } else {
        press(menu, menu->actionGeometry(action).center());
    }
}

void Visitor::press(QWidget* widget, const QPoint& position, Qt::KeyboardModifiers keys) {
    QPoint global;
    inProgram([&] { global = widget->mapToGlobal(position); });
    pointAt(global);
    // Post the events instead of sending them, because a click may open a dialog, which doesn't return until
    // it is closed.
    for (const auto type : {QEvent::MouseButtonPress, QEvent::MouseButtonRelease}) {
        // The buttons of a mouse event are those held after it, so there are none when the only
        // one is released.
        const Qt::MouseButton held = type == QEvent::MouseButtonPress ? Qt::LeftButton : Qt::NoButton;
        QCoreApplication::postEvent(
            widget, new QMouseEvent(type, position, position, global, Qt::LeftButton, held, keys));
    }
    wait(700);
    if (m_isAnimated) {
        m_screen = grabScreen().copy(animatedArea);
        addPicture(m_pointer, 1200);
    }
}

void Visitor::pointAt(const QPoint& position) {
    if (m_isAnimated) {
        // Don't update the picture of the screen, because other changes would only make the file larger.
        constexpr int steps = 5;
        // From (500, 400) to (600, 400), the pointer is drawn at x 520, 540, 560, 580 and 600:
        // four pictures of 70 ms, and 600 ms at the target.
        for (int step = 1; step <= steps; ++step)
            addPicture(m_pointer + (position - m_pointer) * step / steps, step < steps ? 70 : 600);
    }
    m_pointer = position;
    inProgram([&] { QCursor::setPos(position); });
}

void Visitor::closeDialog() {
    inProgram([] {
        // A dialog is closed through the event queue, and `inProgram` doesn't wait for that. The
        // pause below gives it time. Without a dialog, an open menu is closed.
        if (auto* dialog = qobject_cast<QDialog*>(QApplication::activeModalWidget()))
            QMetaObject::invokeMethod(dialog, &QDialog::reject, Qt::QueuedConnection);
        else if (QWidget* popup = QApplication::activePopupWidget())
            popup->close();
    });
    wait(300);
}

void Visitor::wait(int milliseconds) {
    QThread::msleep(unsigned(milliseconds));
}

void Visitor::takePicture(const QRect& area, const QString& path) const {
    if (!grabScreen().copy(area).save(path))
        exitNotFound(path);
}

void Visitor::takePicture(const QWidget* widget, const QString& path, int height) const {
    QRect area;
    inProgram([&] { area = QRect(widget->mapToGlobal({0, 0}), widget->size()); });
    if (height > 0)
        area.setHeight(height);
    takePicture(area, path);
}

void Visitor::beginAnimation() {
    m_isAnimated = true;
    m_pictures.clear();
    m_pointer = {500, 400};
    m_screen = grabScreen().copy(animatedArea);
}

void Visitor::addPicture(const QPoint& pointer, int milliseconds) {
    QImage picture = m_screen.scaled(animationSize, Qt::KeepAspectRatio, Qt::SmoothTransformation);
    QPainter painter(&picture);
    // The pointer's position shrinks with the picture: (560, 350) becomes (320, 200). Its size
    // doesn't, because it is drawn after scaling.
    drawPointer(painter, QPointF(pointer) * picture.width() / m_screen.width());
    painter.end();
    m_pictures.push_back({picture, milliseconds});
}

void Visitor::watch(int milliseconds) {
    wait(milliseconds);
    m_screen = grabScreen().copy(animatedArea);
    addPicture(m_pointer, 1500);
}

void Visitor::endAnimation(const QString& path) {
    m_isAnimated = false;
    const QTemporaryDir folder;
    QStringList files, animation;
    for (const Picture& picture : m_pictures) {
        // The number is the count of files so far, so the pictures are called 0.png, 1.png and so
        // on. `convert` counts delays in hundredths of a second: 70 ms become 7.
        files += folder.filePath(QString("%1.png").arg(files.size()));
        picture.image.save(files.back());
        animation << "-delay" << QString::number(picture.milliseconds / 10) << files.back();
    }
    // Use the same colors for all pictures. Otherwise, each picture would differ from the previous one
    // everywhere.
    const QString palette = folder.filePath("palette.png");
    // The first command stacks all pictures and reduces them to 96 common colors, which the second
    // one needs as its palette. Without dithering, equal areas stay equal from picture to picture,
    // so `Optimize` can leave them out.
    const QStringList commands[] = {
        files + QStringList{"+dither", "-append", "-colors", "96", "-unique-colors", palette},
        animation + QStringList{"+dither", "-remap", palette, "-layers", "Optimize", path},
    };
    for (const QStringList& arguments : commands)
        if (QProcess::execute("convert", arguments) != 0)
            exitNotFound(path);
}
