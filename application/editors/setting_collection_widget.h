#pragma once

#include "common/data/setting.h"

#include <QWidget>

#include <map>

namespace Ostrel {

/// Edits the settings of one conversion filter, with a row for each setting. Some choices hide other
/// settings.
class SettingCollectionWidget : public QWidget {
    Q_OBJECT

public:
    /// Settings without a value start with their default. Throws if `SettingWidget` does for one of the
    /// settings.
    SettingCollectionWidget(const Common::Setting::MetaDataMap& descriptions,
                            const Common::Setting::Values& values);

signals:
    /// Emitted when the user changes a setting.
    void valueChanged(Common::Setting::Name name, Common::Setting::Value value);

private:
    struct Row {
        QWidget* label;
        QWidget* editor;
    };

    void applyDependencies(const Common::Setting::Name& name, const Common::Setting::Value& value);
    void setRowVisible(const Common::Setting::Name& name, bool visible);

    const Common::Setting::MetaDataMap m_descriptions;
    std::map<Common::Setting::Name, Row> m_rows;
};

} // namespace Ostrel
