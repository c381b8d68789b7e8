/*
 * Edits an address in a row of line edits that behave like a single input. Key presses pass
 * through `eventFilter` before the field sees them, which handles moves across field borders,
 * separators and pasted addresses; other keys reach the field and its validator, and an accepted
 * change arrives in `onEdited`. Both paths move the focus with `goTo` or `replaceNext`. User edits
 * end in `reportEdit`, whereas `setText` emits only `textChanged`.
 */
#include "supplementary/devicedrivers/genapi/editors/ip_ctrl.h"

#include <QClipboard>
#include <QGuiApplication>
#include <QHBoxLayout>
#include <QKeyEvent>
#include <QLabel>
#include <QLineEdit>
#include <QRegExpValidator>

#include <algorithm>

IPCtrl::IPCtrl(QWidget* parent, int maxFieldLength, int fieldCount, const QString& separator,
               const QRegExp& fieldPattern, const QString& zeroText, int pointSize, int fieldWidth)
    : QFrame(parent),
      m_maxFieldLength(maxFieldLength),
      m_separator(separator),
      m_fieldPattern(fieldPattern),
      m_zeroText(zeroText) {
    setFrameShape(StyledPanel);
    setFrameShadow(Sunken);
    auto* row = new QHBoxLayout(this);
    row->setContentsMargins(1, 1, 1, 1);
    row->setSpacing(1);
    for (int i = 0; i < fieldCount; ++i) {
        if (i > 0) {
            auto* label = new QLabel(separator);
            label->setStyleSheet("background: white");
            row->addWidget(label);
        }
        auto* field = new QLineEdit;
        field->setFrame(false);
        field->setAlignment(Qt::AlignCenter);
        if (pointSize != -1) {
            QFont font = field->font();
            font.setStyleHint(QFont::Monospace, QFont::PreferDefault);
            font.setFixedPitch(true);
            font.setPointSize(pointSize);
            field->setFont(font);
        }
        field->setValidator(new QRegExpValidator(fieldPattern, field));
        field->installEventFilter(this);
        // `textEdited` isn't emitted for `setText`, so filling the fields from code doesn't move
        // the cursor.
        connect(field, &QLineEdit::textEdited, this, [this, i] { onEdited(i); });
        // The 6 additional pixels are for the margins that the field draws itself.
        field->setMinimumWidth(field->fontMetrics().horizontalAdvance(QString(maxFieldLength, '0')) + 6);
        row->addWidget(field, 1);
        m_fields.append(field);
    }
    // With the defaults, the limit is 4 * 28 + 2 = 114 pixels, or more if the fields need it.
    if (fieldWidth > 0)
        setMaximumWidth(std::max(fieldCount * fieldWidth + 2, minimumSizeHint().width()));
}

QString IPCtrl::text() const {
    QStringList parts;
    for (const QLineEdit* field : m_fields)
        parts += field->text();
    return parts.join(m_separator);
}

void IPCtrl::setText(const QString& text) {
    const QStringList parts = text.split(m_separator);
    for (int i = 0; i < std::min(parts.size(), m_fields.size()); ++i)
        m_fields[i]->setText(parts[i].left(m_maxFieldLength));
    emit textChanged(this->text());
}

bool IPCtrl::eventFilter(QObject* object, QEvent* event) {
    if (event->type() != QEvent::KeyPress)
        return false;
    const auto* key = static_cast<QKeyEvent*>(event);
    const int field = m_fields.indexOf(static_cast<QLineEdit*>(object));
    const QLineEdit& line = *m_fields[field];
    // With a selection, the arrow keys and Backspace act on the selected text, so the field must
    // handle them itself.
    const bool isAtStart = line.cursorPosition() == 0 && !line.hasSelectedText();
    const bool isAtEnd = line.cursorPosition() == line.text().size() && !line.hasSelectedText();

    // If the clipboard holds no address, false lets the field paste the text itself.
    if (key->matches(QKeySequence::Paste))
        return pasteAddress(field);
    if (isAtStart && (key->key() == Qt::Key_Left || key->key() == Qt::Key_Backspace)) {
        if (field > 0)
            goTo(field - 1, m_fields[field - 1]->text().size());
        return true;
    }
    if (isAtEnd && key->key() == Qt::Key_Right) {
        if (!line.text().isEmpty())
            goTo(field + 1, 0);
        return true;
    }
    const bool isZeroAgain = line.text() == m_zeroText && key->text() == m_zeroText;
    if (isZeroAgain || key->text() == "," || key->text() == m_separator) {
        // When a field is full, the cursor has already moved here. Ignore a separator that the user then
        // types out of habit.
        const bool isUntouched = line.selectedText() == line.text();
        // With the defaults, typing "192." fills the field at "192" and selects the next one,
        // where the dot is ignored. After "10.", the dot itself moves on. An empty field counts as
        // untouched, so a separator can't skip it.
        if (isZeroAgain || !isUntouched)
            replaceNext(field);
        return true;
    }
    return false;
}

void IPCtrl::goTo(int field, int cursor) {
    if (field >= m_fields.size())
        return;
    m_fields[field]->setFocus(Qt::OtherFocusReason);
    m_fields[field]->setCursorPosition(cursor);
}

void IPCtrl::onEdited(int field) {
    const QLineEdit& line = *m_fields[field];
    // The cursor must be at the end, so that a correction inside the field doesn't jump away:
    // inserting 1 before "25" gives "125" with the cursor at 1, and it stays there.
    const bool isComplete = line.text() == m_zeroText || (line.text().size() == m_maxFieldLength &&
                                                          line.cursorPosition() == m_maxFieldLength);
    if (isComplete)
        replaceNext(field);
    reportEdit();
}

/// Moves the cursor to the field after `field` and selects its text, so that typing replaces it.
void IPCtrl::replaceNext(int field) {
    if (field + 1 == m_fields.size())
        return;
    m_fields[field + 1]->setFocus(Qt::OtherFocusReason);
    m_fields[field + 1]->selectAll();
}

bool IPCtrl::pasteAddress(int field) {
    const QStringList parts = QGuiApplication::clipboard()->text().trimmed().split(m_separator);
    if (parts.size() < 2)
        return false;
    // A complete address replaces all fields, wherever the cursor is. A shorter one starts at the
    // current field: with four fields, "10.0" at index 2 fills the last two, but at index 3 it
    // doesn't fit, as 3 + 2 > 4.
    const int first = parts.size() == m_fields.size() ? 0 : field;
    const bool isAddress = first + parts.size() <= m_fields.size() &&
                           std::all_of(parts.begin(), parts.end(), [this](const QString& part) {
                               return part.size() <= m_maxFieldLength && m_fieldPattern.exactMatch(part);
                           });
    if (!isAddress)
        return false;
    for (int i = 0; i < parts.size(); ++i)
        m_fields[first + i]->setText(parts[i]);
    goTo(first + parts.size() - 1, parts.last().size());
    reportEdit();
    return true;
}

void IPCtrl::reportEdit() {
    const QString text = this->text();
    const bool isFull =
        text.size() >= (m_maxFieldLength + m_separator.size()) * m_fields.size() - m_separator.size();
    if (isFull != m_isFull) {
        m_isFull = isFull;
        emit sigTextFull(isFull);
    }
    emit textEdited(text);
    emit textChanged(text);
}
