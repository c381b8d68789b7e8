#pragma once

#include "application/editors/type_widget.h"

class QLineEdit;
class QSlider;

namespace Ostrel {

/// A field, and for a setting with limits a slider beside it.
class FloatingPointWidget : public TypeWidget {
    Q_OBJECT

public:
    class ValueMap;

    /// Raises when there can't be a slider.
    FloatingPointWidget(const Common::Setting::FloatingPointType::MetaData& description, double value);
    ~FloatingPointWidget() override;

private:
    void onTyped();
    void change(double value);
    void show(double value);

    /// The one in force.
    double m_value;
    QLineEdit* const m_field;
    QSlider* m_slider = nullptr;
    std::unique_ptr<ValueMap> m_map;
};

} // namespace Ostrel
