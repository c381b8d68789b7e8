#include "application/editors/conversion_sequence_widget.h"

#include "application/editors/conversion_step_widget.h"
#include "application/editors/setting_collection_widget.h"
#include "application/engine/application.h"
#include "application/engine/hosting/data_conversion_wrapper.h"
#include "application/engine/questions.h"
#include "application/engine/status_messages.h"

#include <QCoreApplication>
#include <QMenu>
#include <QPointer>
#include <QPushButton>
#include <QVBoxLayout>

#include <algorithm>

namespace Ostrel {

using Bastra::DataConversionWrapper;
using Common::Conversion::Step;

struct ConversionSequenceWidget::Impl {
    using Rows = std::vector<ConversionStepWidget*>;

    Impl(ConversionSequenceWidget& itsOwner, FilterNames names, FilterSettings settings)
        : owner(itsOwner), filterNames(std::move(names)), filterSettings(std::move(settings)) {}

    ConversionSequenceWidget& owner;
    const FilterNames filterNames;
    const FilterSettings filterSettings;
    /// The rows contain the steps and are in the same order.
    Rows rows;
    QVBoxLayout* layout = nullptr;
    /// Shown while there are no steps.
    QPushButton* newStep = nullptr;

    ConversionStepWidget* makeRow(const Step& step);
    SettingCollectionWidget* makeSettings(const Step& step) const;
    void dismiss(ConversionStepWidget* row) const;
    /// Arranges the rows in their order, and emits `sigChanged`.
    void update();

    /// Lets the user choose a filter that isn't in the sequence yet. Returns an empty string if the user
    /// cancels. Throws if there is none to choose from.
    Bastra::String chooseFilter() const;
    bool isUsed(const Bastra::String& filter) const;
    /// Lets the user choose a new step, and inserts it before or after `row`. If `row` is null, the step is
    /// added at the end.
    void insertStep(const ConversionStepWidget* row, bool after);
    Rows::iterator find(const ConversionStepWidget* row) { return std::find(rows.begin(), rows.end(), row); }
};

ConversionSequenceWidget::ConversionSequenceWidget(FilterNames filterNames, FilterSettings filterSettings,
                                                   const Common::Conversion::Sequence& sequence,
                                                   QWidget* parent)
    : QGroupBox("Conversion Sequence", parent),
      m_impl(new Impl(*this, std::move(filterNames), std::move(filterSettings))) {
    setToolTip("Image conversion sequence");
    setFocusPolicy(Qt::ClickFocus);
    m_impl->newStep = new QPushButton("New Conversion Step");
    m_impl->newStep->setToolTip("Add a new conversion step");
    m_impl->newStep->setMaximumHeight(30);
    m_impl->newStep->setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Preferred);
    m_impl->newStep->setAutoDefault(false);
    connect(m_impl->newStep, &QPushButton::clicked, this, [this] { m_impl->insertStep(nullptr, false); });
    m_impl->layout = new QVBoxLayout(this);
    m_impl->layout->setSpacing(4);
    m_impl->layout->setContentsMargins(2, 4, 2, 4);
    m_impl->layout->addWidget(m_impl->newStep);
    setSequence(sequence);
}

ConversionSequenceWidget::ConversionSequenceWidget(const Common::Conversion::Sequence& sequence)
    : ConversionSequenceWidget(
          [] { return theApplication->conversionFilters(); },
          [](const Bastra::String& filter) { return theApplication->conversionFilterSettingsInfo(filter); },
          sequence) {}

ConversionSequenceWidget::~ConversionSequenceWidget() = default;

Common::Conversion::Sequence ConversionSequenceWidget::sequence() const {
    Common::Conversion::Sequence sequence;
    for (const ConversionStepWidget* row : m_impl->rows)
        sequence.push_back(row->step());
    return sequence;
}

void ConversionSequenceWidget::setSequence(const Common::Conversion::Sequence& sequence) {
    if (sequence == this->sequence())
        return;
    Impl::Rows before = std::exchange(m_impl->rows, {});
    for (const Step& step : sequence) {
        const auto known = std::find_if(before.begin(), before.end(), [&](const ConversionStepWidget* row) {
            return row->step().name == step.name;
        });
        const bool isKnown = known != before.end();
        if (isKnown && (*known)->step() == step) {
            m_impl->rows.push_back(*known);
        } else {
            m_impl->rows.push_back(m_impl->makeRow(step));
            m_impl->rows.back()->showSettings(isKnown && (*known)->areSettingsShown());
            if (isKnown)
                m_impl->dismiss(*known);
        }
        if (isKnown)
            before.erase(known);
    }
    for (ConversionStepWidget* row : before)
        m_impl->dismiss(row);
    m_impl->update();
}

ConversionStepWidget* ConversionSequenceWidget::Impl::makeRow(const Step& step) {
    bool isAvailable = false;
    for (const Bastra::String& name : filterNames())
        isAvailable = isAvailable || DataConversionWrapper::isSameFilter(name, step.name);
    auto* row = new ConversionStepWidget(step, isAvailable, makeSettings(step));
    connect(row, &ConversionStepWidget::sigChanged, &owner,
            [this] { emit owner.sigChanged(owner.sequence()); });
    connect(row, &ConversionStepWidget::sigInsertRequested, &owner,
            [this, row](bool after) { insertStep(row, after); });
    connect(row, &ConversionStepWidget::sigRemoveRequested, &owner, [this, row] {
        const auto next = rows.erase(find(row));
        // For keyboard users, move the focus to the next row. The tab order wouldn't lead there, because rows
        // that were added later come after the page's other buttons.
        if (next != rows.end() && row->isAncestorOf(owner.window()->focusWidget()))
            (*next)->findChild<QPushButton*>()->setFocus();
        dismiss(row);
        update();
    });
    connect(row, &ConversionStepWidget::sigDropped, &owner, [this, row](const ConversionStepWidget* dropped) {
        std::iter_swap(find(row), find(dropped));
        update();
    });
    return row;
}

SettingCollectionWidget* ConversionSequenceWidget::Impl::makeSettings(const Step& step) const try {
    const Common::Setting::MetaDataMap descriptions = filterSettings(step.name);
    return descriptions.size() == 0 ? nullptr : new SettingCollectionWidget(descriptions, step.settings);
} catch (...) {
    showMessage(Common::Log::Warning, Common::text("Can't determine settings for conversion step \"",
                                                   step.name, "\". ", Common::currentExceptionText()));
    return nullptr;
}

void ConversionSequenceWidget::Impl::dismiss(ConversionStepWidget* row) const {
    // Disconnect the row first, because a field that loses the focus would report a change.
    row->disconnect(&owner);
    // Keep the focus here. Otherwise the next button would get it, and pressing the space bar would click
    // that button.
    if (row->isAncestorOf(owner.window()->focusWidget()))
        owner.setFocus();
    row->hide();
    layout->removeWidget(row);
    row->deleteLater();
}

void ConversionSequenceWidget::Impl::update() {
    for (std::size_t position = 0; position < rows.size(); ++position) {
        layout->removeWidget(rows[position]);
        layout->insertWidget(static_cast<int>(position), rows[position]);
    }
    newStep->setVisible(rows.empty());
    emit owner.sigChanged(owner.sequence());
}

// New steps

bool ConversionSequenceWidget::Impl::isUsed(const Bastra::String& filter) const {
    return std::any_of(rows.begin(), rows.end(), [&](const ConversionStepWidget* row) {
        return DataConversionWrapper::isSameFilter(row->step().name, filter);
    });
}

Bastra::String ConversionSequenceWidget::Impl::chooseFilter() const {
    const auto names = filterNames();
    if (names.size() == 0)
        Common::raise("No conversion modules are installed!");
    QMenu menu;
    menu.setWindowTitle("Select Conversion");
    menu.setToolTipsVisible(true);
    for (const Bastra::String& name : names)
        if (!isUsed(name))
            menu.addAction(QString::fromUtf8(name.c_str()))
                ->setToolTip(ConversionStepWidget::purposeOf(name));
    if (menu.isEmpty())
        Common::raise("No conversion modules are available (a module can only be added once)!");
    const QAction* chosen = menu.exec(QCursor::pos());
    return chosen ? chosen->text().toStdString() : std::string();
}

void ConversionSequenceWidget::Impl::insertStep(const ConversionStepWidget* row, bool after) try {
    const QPointer<QObject> alive(&owner);
    const Bastra::String filter = chooseFilter();
    if (filter.empty() || !alive)
        return;
    // Throws if the filter can't be used.
    filterSettings(filter);
    // The row may have been removed while the menu was open.
    const auto position = find(row);
    rows.insert(position == rows.end() ? position : position + after, makeRow(Step(filter)));
    update();
} catch (...) {
    Questions::instance().warn(QCoreApplication::applicationName(),
                               QString::fromStdString(Common::currentExceptionText()));
}

} // namespace Ostrel
