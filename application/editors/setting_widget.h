#pragma once

#include "common/data/setting.h"

#include <QWidget>

namespace Ostrel {

class TypeWidget;

/// The editor of one setting, made from its description, with what that says about the setting.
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
