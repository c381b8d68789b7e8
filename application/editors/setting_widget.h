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
    /// Shows the default where the value is none of the setting's type. Raises when the setting
    /// can't be edited as it is described.
    SettingWidget(const Common::Setting::MetaData& description, const Common::Setting::Value& value);

signals:
    /// The user has changed it.
    void valueChanged(Common::Setting::Value value);

private:
    /// Null for a kind without an editor.
    static TypeWidget* createTypeWidget(const Common::Setting::MetaData& description,
                                        const Common::Setting::Value& value);
};

} // namespace Ostrel
