/*
 * Builds a form with a label and an editor for each setting, and shows or hides rows as the user
 * picks choices. The constructor first creates the rows and stores them in `m_rows`, then arranges
 * them, then applies the dependencies of the starting values. Later, a change is passed on as a
 * signal before `applyDependencies` updates the rows.
 */
#include "application/editors/setting_collection_widget.h"

#include "application/editors/setting_widget.h"

#include <QGridLayout>
#include <QLabel>
#include <QSlider>

#include <algorithm>
#include <vector>

namespace Ostrel {

using namespace Common::Setting;

namespace {

struct FormRow {
    QLabel* label;
    QWidget* editor;

    // These widths are chosen for the left pane.
    bool isLong() const { return label->sizeHint().width() > 90; }
    bool isSmall() const { return label->sizeHint().width() + editor->sizeHint().width() < 250; }
    bool hasSlider() const { return editor->findChild<QSlider*>(); }
};

/// Arranges the settings in two columns. To keep the left column narrow, a long name isn't placed there: it
/// is above its control, or next to it if the control is small. If a slider has a long name, all sliders are
/// below their names, so that they have the same length.
void arrange(QGridLayout* form, const std::vector<FormRow>& rows) {
    const bool areSlidersBelow = std::any_of(
        rows.begin(), rows.end(), [](const FormRow& row) { return row.hasSlider() && row.isLong(); });
    for (const FormRow& row : rows) {
        // Each row lands below the last, because `rowCount` grows with what is placed there.
        const int position = form->rowCount();
        // Rows with a slider share one decision, so a short name also goes above its slider if
        // another slider's name is long. Other rows go by their own name.
        if (row.hasSlider() ? !areSlidersBelow : !row.isLong()) {
            form->addWidget(row.label, position, 0, Qt::AlignRight | Qt::AlignVCenter);
            form->addWidget(row.editor, position, 1);
            continue;
        }
        const bool isBeside = row.isSmall() && !row.hasSlider();
        auto* both = new QBoxLayout(isBeside ? QBoxLayout::LeftToRight : QBoxLayout::TopToBottom);
        both->setSpacing(isBeside ? form->horizontalSpacing() : 0);
        both->addWidget(row.label);
        both->addWidget(row.editor, isBeside);
        form->addLayout(both, position, 0, 1, 2);
    }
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
    std::vector<FormRow> rows;
    for (const DisplayOrder::Element& setting : settings.list()) {
        const Name& name = setting.first;
        auto* editor = new SettingWidget(*setting.second, valueOf(setting));
        editor->setParent(this);
        auto* label = new QLabel(QString::fromUtf8(name.c_str()), this);
        rows.push_back({label, editor});
        m_rows[name] = {label, editor};
        // `name` is copied, since the reference points to an element of a list that is gone after
        // the constructor.
        connect(editor, &SettingWidget::valueChanged, this, [this, name](const Value& value) {
            emit valueChanged(name, value);
            applyDependencies(name, value);
        });
    }
    arrange(form, rows);
    // Needs the complete `m_rows`, because `setRowVisible` skips names that it doesn't find.
    for (const DisplayOrder::Element& setting : settings.list())
        applyDependencies(setting.first, valueOf(setting));
}

// `name` must be a key of `m_descriptions`. Settings that aren't selections return early, as they
// have no dependencies.
void SettingCollectionWidget::applyDependencies(const Name& name, const Value& value) {
    const auto* selection = boost::get<SelectionType::MetaData>(m_descriptions.find(name)->second.get());
    const auto* current = boost::get<Bastra::String>(&value);
    if (!selection || !current || !selection->dependencies.contains(name))
        return;
    const auto& choices = selection->dependencies.at(name);
    // Shows the dependents of all choices first, then hides those of the current one. If A hides
    // Size, and B hides Size and Rate, going from B to A shows both and hides Size again. The
    // reverse order would leave both visible.
    for (const auto& [choice, dependents] : choices)
        for (const Name& dependent : dependents)
            setRowVisible(dependent, true);
    if (const auto chosen = choices.find(*current); chosen != choices.end())
        for (const Name& dependent : chosen->second)
            setRowVisible(dependent, false);
}

// Changes only what is visible: the editor keeps its value. Dependents without a row are ignored.
void SettingCollectionWidget::setRowVisible(const Name& name, bool visible) {
    const auto row = m_rows.find(name);
    if (row == m_rows.end())
        return;
    row->second.label->setVisible(visible);
    row->second.editor->setVisible(visible);
}

} // namespace Ostrel
