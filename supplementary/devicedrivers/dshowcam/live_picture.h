#pragma once

#include "supplementary/devicedrivers/dshowcam/capture_source.h"
#include "supplementary/devicedrivers/dshowcam/picture_converter.h"

#include <QElapsedTimer>
#include <QImage>
#include <QSocketNotifier>
#include <QWidget>

#include <memory>
#include <optional>

namespace DirectShow {

/// Shows a device's pictures while the host doesn't show any.
class LivePicture : public QWidget {
public:
    explicit LivePicture(CaptureSource& source) : m_source(source) {}
    ~LivePicture() override { stop(); }

    void start();
    void stop();

protected:
    QSize sizeHint() const override { return {560, 420}; }
    void paintEvent(QPaintEvent*) override;

private:
    void takePicture();

    CaptureSource& m_source;
    Common::WakeUpEvent m_wakeUp;
    std::optional<PictureReader> m_reader;
    std::optional<PictureConverter> m_converter;
    QElapsedTimer m_sinceLatest;
    std::unique_ptr<QSocketNotifier> m_notifier;
    QImage m_picture;
    /// Why there is no picture; empty if there is one.
    QString m_problem;
};

} // namespace DirectShow
