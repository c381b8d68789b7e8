/*
 * Edits an integer GenApi node, in decimal or hexadecimal. The input field doesn't exist at first:
 * `showFeature` has `makeInput` create it after the limits have been read, as a spin box if they
 * fit into an `int` and as a text field otherwise. `shownValue` hides this difference from the
 * methods that compare or write the number. Values are kept in 64 bits, and only the spin box gets
 * narrowed ones.
 */
#include "common/common_qt/wheel_filter.h"
#include "supplementary/devicedrivers/genapi/editors/genapi_controls.h"
#include "supplementary/devicedrivers/genapi/editors/hex_spin_box.h"
#include "supplementary/devicedrivers/genapi/editors/range_label.h"
#include "supplementary/devicedrivers/genapi/exceptions.h"

#include <QHBoxLayout>
#include <QLineEdit>

#include <algorithm>
#include <climits>

GenApiIntControl::GenApiIntControl(const GenApi::CIntegerPtr& node, const GenApiWidgetOptions& options,
                                   QWidget* parent)
    : GenApiWidget(node.node(), options, parent),
      m_integer(node),
      m_hexadecimal(new QLabel("(HEX)")),
      m_range(new RangeLabel) {
    auto* editor = new QWidget;
    auto* row = new QHBoxLayout(editor);
    row->setContentsMargins(0, 0, 0, 0);
    row->addWidget(m_hexadecimal);
    row->addWidget(m_range, 1);
    begin(editor);
}

// The limits, the value and the increment are read first or checked before use, and a
// contradiction throws before any member changes. If the node can't be read, the last value stays.
void GenApiIntControl::readFeature() {
    const std::int64_t minimum = m_integer->GetMin(), maximum = m_integer->GetMax();
    const bool isReadable = this->isReadable();
    const std::int64_t value = isReadable ? m_integer->GetValue() : m_value;
    if (minimum > maximum || (isReadable && !isValid() && (value < minimum || value > maximum)))
        throw GenICam_3_1::OutOfRangeException("The camera's own value lies outside its limits.");
    // An increment below 1 would be useless as the step of the spin box.
    m_increment = std::max<std::int64_t>(m_integer->GetInc(), 1);
    m_isHexadecimal = m_integer->GetRepresentation() == GenApi::HexNumber;
    m_minimum = minimum;
    m_maximum = maximum;
    m_value = value;
}

/// Creates the input field. Called once the limits are known, because its type depends on them.
void GenApiIntControl::makeInput() {
    QWidget* input = nullptr;
    if (m_minimum < -INT_MAX || m_maximum > INT_MAX) {
        input = m_line = new QLineEdit;
        // Emitted only for the user's typing, not for `setText`. A deferred control follows each
        // keystroke, any other one waits until the editing is finished.
        connect(m_line, &QLineEdit::textEdited, this, [this] {
            if (isDeferred())
                updateNode();
        });
        connect(m_line, &QLineEdit::editingFinished, this, [this] {
            if (isDeferred())
                return;
            // Text that isn't a number doesn't count as edited either, so typing "abc" brings back
            // the known value.
            if (isEdited())
                updateNode();
            else
                showKnown();
        });
    } else {
        input = m_box = m_isHexadecimal ? new QHexSpinBox : new QSpinBox;
        m_box->setKeyboardTracking(false);
        if (const std::string unit = m_integer->GetUnit(); !unit.empty())
            m_box->setSuffix(" " + QString::fromStdString(unit));
        if (camera())
            CommonQt::WheelFilter::install(m_box);
        connect(m_box, qOverload<int>(&QSpinBox::valueChanged), this, &GenApiIntControl::updateNode);
    }
    // The cast relies on the constructor, which gives the editor a `QHBoxLayout`. Position 0 puts
    // the input before the labels.
    static_cast<QHBoxLayout*>(editorWidget()->layout())->insertWidget(0, input);
}

void GenApiIntControl::showFeature() {
    if (!m_box && !m_line)
        makeInput();
    if (m_line) {
        m_line->setText(inBase(m_value));
    } else {
        // The kind of input is chosen only once, but the limits may grow later, and the increment
        // is never checked against 32 bits. Narrowing without a clamp could turn a large number
        // into a negative one.
        const auto fitting = [](std::int64_t value) {
            return int(std::clamp<std::int64_t>(value, -INT_MAX, INT_MAX));
        };
        // `setRange` and `setValue` can emit `valueChanged`, which would call `updateNode` as if
        // the user had changed the value.
        const QSignalBlocker blocker(m_box);
        m_box->setRange(fitting(m_minimum), fitting(m_maximum));
        m_box->setSingleStep(fitting(m_increment));
        m_box->setValue(fitting(m_value));
    }
    m_hexadecimal->setVisible(m_isHexadecimal);
    m_range->setRange(inBase(m_minimum), inBase(m_maximum));
}

int GenApiIntControl::base() const {
    return m_isHexadecimal ? 16 : 10;
}

QString GenApiIntControl::inBase(std::int64_t value) const {
    // Show negative numbers with a minus sign, because `toLongLong` can't read their two's complement.
    const std::uint64_t size = value < 0 ? 0 - std::uint64_t(value) : std::uint64_t(value);
    return (value < 0 ? "-" : "") + QString::number(size, base()).toUpper();
}

std::optional<std::int64_t> GenApiIntControl::shownValue() const {
    if (m_box)
        return m_box->value();
    bool isNumber = false;
    // Before `makeInput` has run there is no field at all, which also gives no value.
    const std::int64_t value = m_line ? m_line->text().toLongLong(&isNumber, base()) : 0;
    return isNumber ? std::optional(value) : std::nullopt;
}

void GenApiIntControl::writeFeature() {
    const std::int64_t value = *shownValue();
    const std::int64_t minimum = m_integer->GetMin(), increment = m_integer->GetInc();
    // Steps count from the minimum. With minimum 1 and increment 4, 9 is accepted because 8 % 4 is
    // 0, but 7 is rejected because 6 % 4 is 2. The difference is unsigned because it may exceed
    // the signed range. A value below the minimum is left to `SetValue`.
    if (increment > 1 && value >= minimum &&
        (std::uint64_t(value) - std::uint64_t(minimum)) % std::uint64_t(increment))
        throw GenICam_3_1::OutOfRangeException("Value must be a multiple of " + std::to_string(increment));
    m_integer->SetValue(value);
    // Some cameras need a moment before they return the new value.
    for (int i = 0; i < 10 && isReadable() && m_integer->GetValue(false, true) != value; ++i)
        ;
}

bool GenApiIntControl::isEdited() const {
    const std::optional<std::int64_t> value = shownValue();
    return value && *value != m_value;
}

// Compares with the node's present value, not with `m_value`. Text that isn't a number and an
// unreadable node both count as 0, and a node that can't be written has nothing pending.
bool GenApiIntControl::isChangePending() {
    bool isPending = false;
    if (isWritable())
        attempt([&] { isPending = shownValue().value_or(0) != (isReadable() ? m_integer->GetValue() : 0); });
    return isPending;
}

QString GenApiIntControl::readingProblem() const {
    return "Could not read '" + label() + "' from device. Device may be disconnected.";
}
