#pragma once

#include "application/editors/type_widget.h"

class QLineEdit;
class QSlider;

namespace Ostrel {

/// A text field and, if the setting has limits, a slider.
class FloatingPointWidget : public TypeWidget {
    Q_OBJECT

public:
    class ValueMap;

    /// Throws if the setting has limits but no slider is possible.
    FloatingPointWidget(const Common::Setting::FloatingPointType::MetaData& description, double value);
    ~FloatingPointWidget() override;

private:
    void onTyped();
    void change(double value);
    void show(double value);

    /// The current value of the setting.
    double m_value;
    QLineEdit* const m_field;
    QSlider* m_slider = nullptr;
    std::unique_ptr<ValueMap> m_map;
};

} // namespace Ostrel
