#pragma once

#include "application/editors/icon_button.h"
#include "common/common_qt/wheel_filter.h"
#include "common/data/setting.h"

#include <QHBoxLayout>
#include <QWidget>

namespace Ostrel {

/// The control of one setting. There is a class for each kind of setting.
class TypeWidget : public QWidget {
    Q_OBJECT

signals:
    /// The user has changed it.
    void valueChanged(Common::Setting::Value value);

protected:
    TypeWidget();

    /// To the right of those before.
    template <typename Control>
    Control* add(Control* control) {
        CommonQt::WheelFilter::install(control);
        m_layout->addWidget(control);
        return control;
    }
    /// At the far end.
    template <typename Slot>
    void addReset(const Slot& reset, const QString& toolTip = "Restore setting to default value") {
        if (!isFilled())
            m_layout->addStretch();
        connect(add(iconButton("undo", toolTip)), &QPushButton::clicked, this, reset);
    }

private:
    bool isFilled() const { return layout()->expandingDirections() & Qt::Horizontal; }

    QHBoxLayout* const m_layout;
};

} // namespace Ostrel
