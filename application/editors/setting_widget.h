#pragma once

#include "common/data/setting.h"

#include <QWidget>

namespace Ostrel {

class TypeWidget;

/// Edits one setting of a conversion filter. The filter's description of the setting determines which control
/// is used, its limits, and the text that explains it.
class SettingWidget : public QWidget {
    Q_OBJECT

public:
    /// If `value` doesn't have the setting's type, the default is shown. Throws if the limits in
    /// `description` don't allow a slider. If there is no editor for this kind of setting, the widget stays
    /// empty.
    SettingWidget(const Common::Setting::MetaData& description, const Common::Setting::Value& value);

signals:
    /// Emitted when the user changes the setting.
    void valueChanged(Common::Setting::Value value);

private:
    /// Returns null if there is no editor for this kind of setting.
    static TypeWidget* createTypeWidget(const Common::Setting::MetaData& description,
                                        const Common::Setting::Value& value);
};

} // namespace Ostrel
