#include "application/editors/setting_collection_widget.h"

#include "application/editors/setting_widget.h"

#include <QFormLayout>
#include <QLabel>

namespace Ostrel {

using namespace Common::Setting;

SettingCollectionWidget::SettingCollectionWidget(const MetaDataMap& descriptions, const Values& values)
    : m_descriptions(descriptions) {
    auto* form = new QFormLayout(this);
    form->setLabelAlignment(Qt::AlignRight);
    form->setContentsMargins(4, 4, 4, 4);
    form->setVerticalSpacing(2);
    form->setRowWrapPolicy(QFormLayout::WrapLongRows);
    const auto valueOf = [&](const DisplayOrder::Element& setting) {
        const auto found = values.find(setting.first);
        return found == values.end() ? defaultValue(*setting.second) : found->second;
    };
    const DisplayOrder settings(descriptions);
    for (const DisplayOrder::Element& setting : settings.list()) {
        const Name& name = setting.first;
        auto* editor = new SettingWidget(*setting.second, valueOf(setting));
        auto* label = new QLabel(QString::fromUtf8(name.c_str()));
        label->setSizePolicy(QSizePolicy::Fixed, QSizePolicy::Expanding);
        label->setAlignment(Qt::AlignVCenter);
        form->addRow(label, editor);
        m_rows[name] = {label, editor};
        connect(editor, &SettingWidget::valueChanged, this, [this, name](const Value& value) {
            emit valueChanged(name, value);
            applyDependencies(name, value);
        });
    }
    for (const DisplayOrder::Element& setting : settings.list())
        applyDependencies(setting.first, valueOf(setting));
}

void SettingCollectionWidget::applyDependencies(const Name& name, const Value& value) {
    const auto* selection = boost::get<SelectionType::MetaData>(m_descriptions.find(name)->second.get());
    const auto* current = boost::get<Bastra::String>(&value);
    if (!selection || !current || !selection->dependencies.contains(name))
        return;
    const auto& choices = selection->dependencies.at(name);
    for (const auto& [choice, dependents] : choices)
        for (const Name& dependent : dependents)
            setRowVisible(dependent, true);
    if (const auto chosen = choices.find(*current); chosen != choices.end())
        for (const Name& dependent : chosen->second)
            setRowVisible(dependent, false);
}

void SettingCollectionWidget::setRowVisible(const Name& name, bool visible) {
    const auto row = m_rows.find(name);
    if (row == m_rows.end())
        return;
    row->second.label->setVisible(visible);
    row->second.editor->setVisible(visible);
}

} // namespace Ostrel
