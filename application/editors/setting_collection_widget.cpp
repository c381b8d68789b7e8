#include "application/editors/setting_collection_widget.h"

#include "application/editors/setting_widget.h"

#include <QGridLayout>
#include <QLabel>

namespace Ostrel {

using namespace Common::Setting;

namespace {

// In the left pane.
constexpr int nameWidth = 90;
constexpr int rowWidth = 250;

/// A long name makes no room for itself beside other settings: it stands above its control, or
/// beside it if that is small.
void addRow(QGridLayout* form, QLabel* label, QWidget* editor) {
    const int row = form->rowCount();
    const int width = label->sizeHint().width();
    if (width <= nameWidth) {
        form->addWidget(label, row, 0, Qt::AlignRight | Qt::AlignVCenter);
        form->addWidget(editor, row, 1);
        return;
    }
    const bool isSmall = width + editor->sizeHint().width() <= rowWidth;
    auto* both = new QBoxLayout(isSmall ? QBoxLayout::LeftToRight : QBoxLayout::TopToBottom);
    both->setSpacing(isSmall ? form->horizontalSpacing() : 0);
    both->addWidget(label);
    both->addWidget(editor, isSmall);
    form->addLayout(both, row, 0, 1, 2);
}

} // namespace

SettingCollectionWidget::SettingCollectionWidget(const MetaDataMap& descriptions, const Values& values)
    : m_descriptions(descriptions) {
    auto* form = new QGridLayout(this);
    form->setContentsMargins(4, 4, 4, 4);
    form->setVerticalSpacing(2);
    form->setColumnStretch(1, 1);
    const auto valueOf = [&](const DisplayOrder::Element& setting) {
        const auto found = values.find(setting.first);
        return found == values.end() ? defaultValue(*setting.second) : found->second;
    };
    const DisplayOrder settings(descriptions);
    for (const DisplayOrder::Element& setting : settings.list()) {
        const Name& name = setting.first;
        auto* editor = new SettingWidget(*setting.second, valueOf(setting));
        auto* label = new QLabel(QString::fromUtf8(name.c_str()));
        addRow(form, label, editor);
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
