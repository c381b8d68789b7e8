#pragma once

#include "application/editors/type_widget.h"

namespace Ostrel {

/// A button that shows a color and lets the user choose another one.
class ColorWidget : public TypeWidget {
    Q_OBJECT

public:
    ColorWidget(const Common::Setting::ColorType::MetaData& description, const Common::Color& value);

private:
    void choose();
    void change(const Common::Color& color);
    void show(const Common::Color& color);

    Common::Color m_color;
    QPushButton* const m_button;
};

} // namespace Ostrel
