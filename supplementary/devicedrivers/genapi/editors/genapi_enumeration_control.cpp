/*
 * Offers the entries of a GenApi enumeration in a combo box. Each item shows a text and carries
 * the entry's symbolic name as its data. Reading, showing and comparing use this name, and
 * `entryValue` turns it into the number that is written to the node.
 */
#include "common/common_qt/qt_helper.h"
#include "common/common_qt/wheel_filter.h"
#include "supplementary/devicedrivers/genapi/editors/genapi_controls.h"

#include <QComboBox>

GenApiEnumerationControl::GenApiEnumerationControl(const GenApi::CEnumerationPtr& node,
                                                   const GenApiWidgetOptions& options, QWidget* parent,
                                                   const QVector<std::int64_t>& supportedValues)
    : GenApiWidget(node.node(), options, parent),
      m_enumeration(node),
      m_supportedValues(supportedValues),
      m_box(new QComboBox) {
    m_box->setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Preferred);
    m_box->setSizeAdjustPolicy(QComboBox::AdjustToContents);
    // Long texts must not widen the page.
    m_box->setMinimumWidth(m_box->fontMetrics().averageCharWidth() * 16);
    if (camera())
        CommonQt::WheelFilter::install(m_box);
    begin(m_box);
    connect(m_box, qOverload<int>(&QComboBox::currentIndexChanged), this,
            &GenApiEnumerationControl::updateNode);
}

void GenApiEnumerationControl::readTexts() {
    // The items are added without clearing the box, so a second call would list them twice.
    m_entries = GenApi::listEntries(*m_enumeration.operator->(), m_supportedValues);
    for (const auto& [text, symbolic] : m_entries) {
        m_box->addItem(text, symbolic);
        m_box->setItemData(m_box->count() - 1, CommonQt::plainToolTip(text), Qt::ToolTipRole);
    }
}

void GenApiEnumerationControl::readFeature() {
    if (!isReadable())
        return;
    // The current number may have no entry. The name is then empty.
    const GenApi::IEnumEntry* const entry = m_enumeration->GetEntry(m_enumeration->GetIntValue());
    m_symbolic = entry ? QString::fromStdString(entry->GetSymbolic()) : QString();
}

void GenApiEnumerationControl::writeFeature() {
    m_enumeration->SetIntValue(entryValue(shownSymbolic()));
}

void GenApiEnumerationControl::showFeature() {
    // If the name isn't in the list, `findData` returns -1 and the box shows no selection.
    m_box->setCurrentIndex(
        m_box->findData(m_symbolic, Qt::UserRole, Qt::MatchExactly | Qt::MatchCaseSensitive));
}

void GenApiEnumerationControl::updateNode() {
    // Such entries are listed but can't be chosen. The box goes back to the known entry and
    // nothing is written.
    if (m_box->currentText().contains("[NOT SUPPORTED]"))
        showKnown();
    else
        GenApiWidget::updateNode();
}

QString GenApiEnumerationControl::shownSymbolic() const {
    return m_box->currentData().toString();
}

std::int64_t GenApiEnumerationControl::entryValue(const QString& symbolic) const {
    const GenApi::IEnumEntry* const entry = m_enumeration->GetEntryByName(symbolic.toStdString());
    return entry ? entry->GetValue() : -1;
}

// An empty selection comes from an unknown or unlisted entry, not from the user, so it isn't an
// edit.
bool GenApiEnumerationControl::isEdited() const {
    return m_box->currentIndex() >= 0 && shownSymbolic() != m_symbolic;
}

// A deferred control is locked while `isLive()` holds, even if the node itself could be written.
bool GenApiEnumerationControl::isEditable() const {
    return GenApiWidget::isEditable() && !(isLive() && isDeferred());
}

// Compares the selection with the node's present value instead of `m_symbolic`. An unreadable node
// counts as 0, and without a selection nothing is pending.
bool GenApiEnumerationControl::isChangePending() {
    bool isPending = false;
    if (m_box->currentIndex() >= 0)
        attempt([&] {
            isPending = entryValue(shownSymbolic()) != (isReadable() ? m_enumeration->GetIntValue() : 0);
        });
    return isPending;
}

QString GenApiEnumerationControl::lockedProblem() const {
    return label() + ": Command cannot be sent to camera. Node is read only";
}
