#pragma once

#include "common/common_qt/video_viewer_impl.h"
#include "common/system/raise.h"

#include <QMouseEvent>

namespace CommonQt {

/// Base class for the views of all display modes. `Widget` is the Qt class that the view extends.
///
/// A view shows the viewer's frame when it becomes visible, and then every new frame. When it is hidden, it
/// releases the frame.
template <typename Widget>
class VideoViewer::Impl::FrameView : public Widget {
protected:
    explicit FrameView(Impl& impl) : m_impl(impl) {
        this->setMouseTracking(true);
        this->setFocusPolicy(impl.focusPolicy);
        QObject::connect(&impl, &Impl::sigNewFrame, this, [this] {
            if (this->isVisible())
                refresh();
        });
    }

    /// Shows the viewer's current frame. Throws if this isn't possible.
    virtual void showFrame() = 0;
    virtual void releaseFrame() = 0;
    /// Called when `error` has changed. It is shown instead of the frame, unless it is empty.
    virtual void onErrorChanged() = 0;
    const QString& error() const { return m_error; }

    void refresh() {
        QString error;
        try {
            showFrame();
        } catch (...) {
            error = QString::fromStdString(Common::currentExceptionText());
        }
        // Report an error once, not for each frame that has it.
        if (setError(error) && !error.isEmpty())
            emit m_impl.owner->sigError(error);
        updatePoint();
    }

    /// Emits the point of the frame at the position `mouse`. Called again when the frame moves under the
    /// mouse. The position is the center of a physical pixel, because pictures are drawn in physical pixels.
    virtual void emitPointAt(const QPointF& mouse) = 0;
    virtual void clearPoint() { emit m_impl.owner->sigNewCursorPoint(boost::none); }
    void updatePoint() {
        if (m_mouse)
            emitPointAt(*m_mouse);
    }
    void loseMouse() {
        m_mouse = boost::none;
        clearPoint();
    }

    void showEvent(QShowEvent* event) override {
        Widget::showEvent(event);
        refresh();
    }
    void hideEvent(QHideEvent* event) override {
        Widget::hideEvent(event);
        releaseFrame();
        setError({});
        loseMouse();
    }
    void leaveEvent(QEvent* event) override {
        Widget::leaveEvent(event);
        loseMouse();
    }
    void mouseMoveEvent(QMouseEvent* event) override {
        // Within the view, Qt only reports whole points, which may consist of several physical pixels. So
        // calculate the position from that in the window.
        const double ratio = this->devicePixelRatioF();
        const QPoint corner = (QPointF(event->windowPos().toPoint() - event->pos()) * ratio).toPoint();
        m_mouse = (event->windowPos() * ratio - corner + QPointF(0.5, 0.5)) / ratio;
        Widget::mouseMoveEvent(event);
        event->accept();
        updatePoint();
    }
    void mouseDoubleClickEvent(QMouseEvent* event) override { emit m_impl.owner->sigMouseDoubleClick(event); }

    Impl& m_impl;

private:
    bool setError(const QString& error) {
        if (error == m_error)
            return false;
        m_error = error;
        if (!error.isEmpty())
            releaseFrame();
        onErrorChanged();
        return true;
    }

    QString m_error;
    boost::optional<QPointF> m_mouse;
};

/// A view that can show a part of the frame and scroll.
template <typename ScrollArea>
class VideoViewer::Impl::ScrollingView : public FrameView<ScrollArea> {
protected:
    using FrameView<ScrollArea>::FrameView;

    void scrollContentsBy(int dx, int dy) override {
        ScrollArea::scrollContentsBy(dx, dy);
        this->updatePoint();
    }
    bool viewportEvent(QEvent* event) override {
        if (event->type() == QEvent::Leave) // also when the mouse moves to a scroll bar
            this->loseMouse();
        return ScrollArea::viewportEvent(event);
    }
};

} // namespace CommonQt
