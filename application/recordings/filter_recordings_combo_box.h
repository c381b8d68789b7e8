#pragma once

#include <QComboBox>

namespace Ostrel {

/// Selects the review directory whose recordings are listed, or all directories. The selection is stored in
/// the recordings manager. Widgets that list recordings connect to
/// `RecordingsManager::sigReviewFilterChanged`.
class FilterRecordingsComboBox : public QComboBox {
    Q_OBJECT

public:
    FilterRecordingsComboBox();

    /// The box takes up the space that other widgets leave, but not more than its texts need.
    QSize minimumSizeHint() const override;

private:
    void refill();
    void selectFilter(int directory);
};

} // namespace Ostrel
