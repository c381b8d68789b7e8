#pragma once

#include "application/engine/settings.h"
#include "common/common_qt/wheel_filter.h"

#include <QCheckBox>
#include <QComboBox>
#include <QSpinBox>

#include <algorithm>
#include <functional>
#include <limits>
#include <type_traits>

namespace Ostrel {

/// Creates the controls on the tabs of the application settings. Most controls are tied to a field of
/// `Application::Settings`: they show the field's value at `sigLoad`, and save every change by the user at
/// once.
///
/// To add a setting, add a field in `application/engine/settings.h` and its key in `settings.cpp` beside it,
/// otherwise the value is lost when the program exits. Then create the control in one of the
/// `settings_*_tab.cpp` files: this usually takes one call to `addCheck`, `addChoice` or `addNumber`.
class SettingsControls : public QObject {
    Q_OBJECT

public:
    using Settings = Application::Settings;

    /// Shows the current settings.
    void load();
    /// Called by the handlers of controls to change and save a setting. Does nothing while the controls are
    /// being loaded.
    void change(const std::function<void(Settings&)>& change);

    template <typename Group>
    QCheckBox* addCheck(const QString& text, const QString& toolTip, bool Group::*field) {
        auto* box = prepare(new QCheckBox(text), toolTip);
        connect(this, &SettingsControls::sigLoad, box,
                [=](const Settings& settings) { box->setChecked(group<Group>(settings).*field); });
        connect(box, &QCheckBox::toggled, this, [=, this](bool checked) { set(field, checked); });
        return box;
    }

    /// The field contains the position of the selected item.
    template <typename Group, typename Field>
    QComboBox* addChoice(const QStringList& items, const QString& toolTip, Field Group::*field) {
        auto* box = prepare(new QComboBox, toolTip);
        box->addItems(items);
        connect(this, &SettingsControls::sigLoad, box,
                [=](const Settings& settings) { box->setCurrentIndex(int(group<Group>(settings).*field)); });
        connect(box, qOverload<int>(&QComboBox::activated), this,
                [=, this](int index) { set(field, index); });
        return box;
    }

    template <typename Group, typename Field>
    QSpinBox* addNumber(int minimum, int maximum, const QString& suffix, const QString& toolTip,
                        Field Group::*field) {
        auto* box = addNumber(minimum, maximum, suffix, toolTip);
        connect(this, &SettingsControls::sigLoad, box, [=](const Settings& settings) {
            // Show the value within the limits, but don't change the setting.
            constexpr qint64 maxInt = std::numeric_limits<int>::max();
            box->setValue(int(std::min<qint64>(group<Group>(settings).*field, maxInt)));
        });
        connect(box, qOverload<int>(&QSpinBox::valueChanged), this,
                [=, this](int value) { set(field, value); });
        return box;
    }
    /// Creates a control that isn't tied to a field.
    QSpinBox* addNumber(int minimum, int maximum, const QString& suffix, const QString& toolTip);

    /// Sets the tool tip, and makes sure that scrolling the page doesn't change the control's value.
    template <typename Control>
    Control* prepare(Control* control, const QString& toolTip) {
        control->setToolTip(toolTip);
        CommonQt::WheelFilter::install(control);
        return control;
    }

signals:
    void sigLoad(const Ostrel::Application::Settings& settings);
    /// Emitted after loading and after each change by the user, for controls that depend on several settings.
    void sigShown(const Ostrel::Application::Settings& settings);

private:
    template <typename Group>
    static auto& group(auto& settings) {
        if constexpr (std::is_same_v<Group, Application::RecordSettings>)
            return settings.Record;
        else if constexpr (std::is_same_v<Group, Application::ReviewSettings>)
            return settings.Review;
        else
            return settings;
    }
    template <typename Group, typename Field, typename Value>
    void set(Field Group::*field, Value value) {
        change([&](Settings& settings) { group<Group>(settings).*field = Field(value); });
    }

    bool m_isLoading = false;
};

} // namespace Ostrel
