/*
 * Builds a small dialog with a text field, a find button and a check box. It doesn't search by
 * itself: the button emits sigFind with the current text and option, and the dialog stays open for
 * the next search.
 */
#include "common/common_qt/log_find_dialog.h"

#include <QCheckBox>
#include <QLineEdit>
#include <QToolButton>
#include <QVBoxLayout>

namespace CommonQt {

LogFindDialog::LogFindDialog(QWidget* parent, const QString& text, bool startAtSelectedRow, const QIcon& icon)
    : QDialog(parent, Qt::CustomizeWindowHint | Qt::WindowTitleHint | Qt::WindowCloseButtonHint),
      m_text(new QLineEdit(text)),
      m_find(new QToolButton),
      m_startAtSelectedRow(new QCheckBox("Start Search at Selected Row")) {
    setAttribute(Qt::WA_DeleteOnClose);
    setWindowTitle("Find");
    setWindowIcon(icon);
    setToolTip("Search for text in the log");
    m_text->setMinimumWidth(100);
    m_text->selectAll();
    m_find->setIcon(icon);
    m_find->setIconSize({20, 20});
    m_find->setAccessibleName("Find");
    m_find->setAutoRaise(true);
    // textEdited reports only the user's changes, so the initial state is set here.
    m_find->setEnabled(!text.isEmpty());
    m_startAtSelectedRow->setChecked(startAtSelectedRow);

    auto* layout = new QVBoxLayout(this);
    auto* row = new QHBoxLayout;
    row->addWidget(m_text);
    row->addWidget(m_find);
    layout->addLayout(row);
    layout->addWidget(m_startAtSelectedRow);

    connect(m_text, &QLineEdit::textEdited, m_find,
            [this](const QString& edited) { m_find->setEnabled(!edited.isEmpty()); });
    // A disabled button ignores click(), so Enter does nothing while the text is empty.
    connect(m_text, &QLineEdit::returnPressed, m_find, &QToolButton::click);
    connect(m_find, &QToolButton::clicked, this,
            [this] { emit sigFind(m_text->text(), m_startAtSelectedRow->isChecked()); });
}

} // namespace CommonQt
