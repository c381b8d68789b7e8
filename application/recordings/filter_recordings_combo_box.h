#pragma once

#include <QComboBox>

namespace Ostrel {

/// Chooses the review directory whose recordings are listed, or all. It follows the recordings
/// manager and tells it of a choice: who shows recordings listens to
/// `RecordingsManager::sigReviewFilterChanged`.
class FilterRecordingsComboBox : public QComboBox {
    Q_OBJECT

public:
    FilterRecordingsComboBox();

    /// Takes what room the others leave, and no more than its texts need.
    QSize minimumSizeHint() const override;

private:
    void refill();
    void selectFilter(int directory);
};

} // namespace Ostrel
