#pragma once

#include "application/editors/icon_button.h"
#include "common/common_qt/wheel_filter.h"
#include "common/data/setting.h"

#include <QHBoxLayout>
#include <QWidget>

namespace Ostrel {

/// The control for one setting. There is a subclass for each kind of setting.
class TypeWidget : public QWidget {
    Q_OBJECT

signals:
    /// Emitted when the user changes the setting.
    void valueChanged(Common::Setting::Value value);

protected:
    TypeWidget();

    /// Adds a control to the right of the previous ones.
    template <typename Control>
    Control* add(Control* control) {
        CommonQt::WheelFilter::install(control);
        m_layout->addWidget(control);
        return control;
    }
    /// Adds a button at the right end that resets the setting.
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
