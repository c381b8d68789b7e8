#pragma once

#include "supplementary/devicedrivers/dshowcam/capture_source.h"

#include <QImage>
#include <QSocketNotifier>
#include <QWidget>

#include <memory>
#include <optional>

namespace DirectShow {

/// What a device sees, while its host shows no pictures.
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
    Common::WakeUp m_wakeUp;
    std::optional<PictureConverter> m_converter;
    std::unique_ptr<QSocketNotifier> m_notifier;
    QImage m_picture;
    /// Why there is none.
    QString m_problem;
};

} // namespace DirectShow
