#pragma once

#include <QImage>
#include <QPoint>
#include <QRect>
#include <QString>

#include <functional>
#include <vector>

class QWidget;

/// Uses the program as a person does, and takes pictures of the screen. Runs on its own thread, because
/// dialogs don't return until the visitor closes them.
class Visitor {
public:
    /// Runs `visit` on another thread, and processes the program's events until it is finished.
    static void run(const std::function<void(Visitor&)>& visit);

    /// Returns a visible panel by the id of its help page, or another visible widget by the beginning of its
    /// tool tip. A button without a tool tip is found by its text. If several widgets match, `number` selects
    /// one of them in reading order.
    QWidget* find(const QString& name, int number = 0) const;

    void click(const QString& name, int number = 0, Qt::KeyboardModifiers keys = {});
    /// Clicks at a fraction `x` of the widget's width.
    void clickAt(const QString& name, double x);
    void clickTab(const QString& name);
    /// Selects an entry of the open menu. If the entry has a submenu, opens that.
    void choose(const QString& entry);
    void closeDialog();
    void wait(int milliseconds);

    /// Save a picture of a part of the screen, or of a widget including everything in front of it. If
    /// `height` isn't 0, only the upper part of the widget is saved.
    void takePicture(const QRect& area, const QString& path) const;
    void takePicture(const QWidget* widget, const QString& path, int height = 0) const;
    /// From now on, each click becomes a part of the animation.
    void beginAnimation();
    /// Waits, and adds what the screen shows then to the animation.
    void watch(int milliseconds);
    void endAnimation(const QString& path);

private:
    struct Picture {
        QImage image;
        int milliseconds;
    };

    void press(QWidget* widget, const QPoint& position, Qt::KeyboardModifiers keys = {});
    void pointAt(const QPoint& position);
    void addPicture(const QPoint& pointer, int milliseconds);

    QPoint m_pointer;
    bool m_isAnimated = false;
    /// The screen after the last click.
    QImage m_screen;
    std::vector<Picture> m_pictures;
};

/// Runs a function on the program's thread, and waits until it returns.
void inProgram(const std::function<void()>& call);
