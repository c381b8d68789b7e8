#include "application/shell/bottom_pane.h"

#include "application/engine/announce.h"
#include "application/engine/application.h"
#include "application/engine/operations/operation_manager.h"
#include "application/recordings/filter_recordings_combo_box.h"
#include "application/recordings/frame_locator.h"
#include "application/shell/connections.h"
#include "application/shell/pellix_button.h"
#include "application/shell/video_window.h"
#include "common/system/raise.h"

#include <QHBoxLayout>

namespace Ostrel {

struct BottomPane::Impl {
    PellixButton* record = nullptr;
    PellixButton* review = nullptr;
    PellixButton* stop = nullptr;
    FrameLocator* frameLocator = nullptr;
    Connections connections;
};

BottomPane::BottomPane(VideoWindow* window) : m_impl(new Impl) {
    setSizePolicy(QSizePolicy::Preferred, QSizePolicy::Fixed);
    setFixedHeight(130);
    auto* layout = new QHBoxLayout(this);
    layout->setContentsMargins(2, 2, 2, 2);
    const auto add = [&](const QString& icon, const QString& toolTip, auto action) {
        auto* button = new PellixButton(icon, toolTip, 126, false);
        connect(button, &QPushButton::clicked, this, [action] {
            try {
                action(*theApplication->operationManager());
            } catch (...) {
                announce(Common::Log::Error, Common::currentExceptionText());
            }
        });
        layout->addWidget(button);
        return button;
    };
    m_impl->record = add("record.ico", "Record Selected Cameras (Ctrl+R)",
                         [](OperationManager& operations) { operations.startRecording(); });
    m_impl->review = add("review.ico", "Review (Ctrl+P)",
                         [](OperationManager& operations) { operations.startReview(true); });
    m_impl->stop =
        add("stop.ico", "Stop (Ctrl+S)", [](OperationManager& operations) { operations.stop(false); });
    layout->addWidget(m_impl->frameLocator = new FrameLocator(window), 1);
    updateControls();
}

BottomPane::~BottomPane() = default;

void BottomPane::connectSignals() {
    if (!m_impl->connections.isEmpty())
        return;
    m_impl->connections += connect(theApplication.get(), &Application::sigPerspectiveChanged, this, [this] {
        updateControls();
        m_impl->frameLocator->reset();
    });
    m_impl->frameLocator->connectSignals();
}

void BottomPane::disconnectSignals() {
    m_impl->connections.clear();
    m_impl->frameLocator->disconnectSignals();
}

void BottomPane::updateControls() {
    m_impl->record->setVisible(theApplication->isRecordPerspective());
    m_impl->review->setVisible(theApplication->isReviewPerspective());
}

void BottomPane::setVideoAreaVisible(bool) {}

FrameLocator* BottomPane::frameLocator() const {
    return m_impl->frameLocator;
}

} // namespace Ostrel
