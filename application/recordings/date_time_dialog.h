#pragma once

#include "common/system/timestamp.h"

#include <QDialog>

#include <memory>

namespace Ostrel {

/// Asks for a time within a recording.
class DateTimeDialog : public QDialog {
    Q_OBJECT

public:
    /// Nothing as initial time means now. `relative`: as time since the lower bound.
    DateTimeDialog(QWidget* parent, const QString& title, Common::OptTimestamp initial, bool showMicroseconds,
                   Common::Timestamp lower, Common::Timestamp upper, bool relative);
    ~DateTimeDialog() override;

    void setTime(Common::Timestamp time);
    /// Once it was accepted.
    Common::Timestamp time() const;

private:
    void onClick_Ok();

    struct Impl;
    std::unique_ptr<Impl> m_impl;
};

} // namespace Ostrel
