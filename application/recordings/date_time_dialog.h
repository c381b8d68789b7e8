#pragma once

#include "common/system/timestamp.h"

#include <QDialog>

#include <memory>

namespace Ostrel {

/// Lets the user enter a time within a recording.
class DateTimeDialog : public QDialog {
    Q_OBJECT

public:
    /// If `initial` isn't set, the fields start with the system time. If `relative` is true, times are
    /// entered relative to `lower`, unless the recording is a day or longer.
    DateTimeDialog(QWidget* parent, const QString& title, Common::OptTimestamp initial, bool showMicroseconds,
                   Common::Timestamp lower, Common::Timestamp upper, bool relative);
    ~DateTimeDialog() override;

    void setTime(Common::Timestamp time);
    /// Returns the entered time after the dialog has been accepted.
    Common::Timestamp time() const;

private:
    void onClick_Ok();

    struct Impl;
    std::unique_ptr<Impl> m_impl;
};

} // namespace Ostrel
