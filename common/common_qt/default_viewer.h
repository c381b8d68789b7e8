#pragma once

#include "common/common_qt/video_viewer_impl.h"

namespace CommonQt {

/// Shows a message on a black background while there is no frame.
class VideoViewer::Impl::DefaultViewer : public QWidget {
public:
    explicit DefaultViewer(Impl& impl);
    void setMessage(const QString& text);
    const QString& message() const { return m_message; }

protected:
    void paintEvent(QPaintEvent* event) override;
    void mouseDoubleClickEvent(QMouseEvent* event) override;

private:
    Impl& m_impl;
    QString m_message = "No Frame Available";
};

} // namespace CommonQt
