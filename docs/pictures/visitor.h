#pragma once

#include <QImage>
#include <QPoint>
#include <QRect>
#include <QString>

#include <functional>
#include <vector>

class QWidget;

/// Uses the program as a person does, and takes pictures of the screen. It has a thread of its
/// own: dialogs wait for it.
class Visitor {
public:
    /// Serves the program's events until the visit is over.
    static void run(const std::function<void(Visitor&)>& visit);

    /// A visible panel by its page of the help, or a widget by the beginning of its tool tip; a button
    /// without one by its text. The number counts those that are alike.
    QWidget* find(const QString& name, int number = 0) const;

    void click(const QString& name, int number = 0, Qt::KeyboardModifiers keys = {});
    /// At a part of the widget's width.
    void clickAt(const QString& name, double x);
    void clickTab(const QString& name);
    /// An entry of the open menu; one with a submenu opens that.
    void choose(const QString& entry);
    void closeDialog();
    void wait(int milliseconds);

    /// A part of the screen, or a widget with all that lies over it; no more than its upper part
    /// with a height.
    void takePicture(const QRect& area, const QString& path) const;
    void takePicture(const QWidget* widget, const QString& path, int height = 0) const;
    /// From here on each click is a part of the animation.
    void beginAnimation();
    /// What happens by itself meanwhile is a part of it.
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
    /// As it was after the last click.
    QImage m_screen;
    std::vector<Picture> m_pictures;
};

/// Runs something in the program's thread.
void inProgram(const std::function<void()>& call);
