#include "application/recordings/recordings_widget.h"

namespace Ostrel {

struct RecordingsWidget::Impl {};

RecordingsWidget::RecordingsWidget(VideoWindow*) : m_impl(new Impl) {}
RecordingsWidget::~RecordingsWidget() = default;

int RecordingsWidget::refresh() {
    return 0;
}

} // namespace Ostrel
