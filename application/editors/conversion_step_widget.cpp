/*
 * Shows one conversion step as a header with buttons above a collapsible settings area, and keeps
 * its own copy of the step. Edited settings and the on/off button both go through `change`, which
 * stores the value and then signals it. Inserting, removing and swapping are only requested by
 * signals, because the surrounding sequence widget keeps the order of the rows. In a drag, the row
 * itself is the source, and the row under the mouse checks that source on entering and again on
 * dropping.
 */
#include "application/editors/conversion_step_widget.h"

#include "application/editors/icon_button.h"
#include "application/editors/setting_collection_widget.h"
#include "application/engine/hosting/data_conversion_sequence.h"
#include "application/widgets/double_click_filter.h"
#include "common/common_qt/qt_helper.h"

#include <QDrag>
#include <QDragEnterEvent>
#include <QFile>
#include <QLabel>
#include <QMimeData>
#include <QTextDocumentFragment>
#include <QVBoxLayout>

namespace Ostrel {

namespace {

using Steps = Bastra::DataConversionWrapper::Sequence;

constexpr char dragFormat[] = "text/step";

QLabel* titleLabel(const QString& name, bool isAvailable) {
    QLabel* label = CommonQt::plainLabel(isAvailable ? name : name + " (unavailable)");
    label->setMargin(4);
    label->setWordWrap(true);
    label->setFont(QFont("TimesNewRoman", 9, QFont::Bold));
    label->setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Preferred);
    label->setStyleSheet(
        QString("QLabel {background-color: gray; color: %1 }").arg(isAvailable ? "white" : "red"));
    return label;
}

/// Returns the dragged step if it belongs to the same conversion as `target`, otherwise null.
ConversionStepWidget* draggedRow(const QDropEvent* event, const ConversionStepWidget* target) {
    // The source is null for a drag from another program, and the cast turns other kinds of
    // objects into null as well.
    auto* row = qobject_cast<ConversionStepWidget*>(event->source());
    const bool isBeside = row && row != target && row->parentWidget() == target->parentWidget();
    return isBeside && event->mimeData()->hasFormat(dragFormat) ? row : nullptr;
}

} // namespace

QString ConversionStepWidget::purposeOf(const Bastra::String& filter) {
    // The help page has a table of the filters.
    static const QString page = [] {
        QFile file(":/help/control_panel_conversion.html");
        return file.open(QIODevice::ReadOnly) ? QString::fromUtf8(file.readAll()) : QString();
    }();
    // The name is escaped because the search runs on the page's HTML source. For the name "Crop",
    // this text has 8 + 4 + 9 = 21 characters, so a match at 100 means that the purpose starts at
    // 121.
    const QString row = "<tr><td>" + QString::fromUtf8(filter.c_str()).toHtmlEscaped() + "</td><td>";
    const int start = page.indexOf(row, 0, Qt::CaseInsensitive);
    if (start < 0)
        return {};
    const int text = start + row.size();
    const QString purpose = page.mid(text, page.indexOf("</td>", text) - text);
    return QTextDocumentFragment::fromHtml(purpose).toPlainText();
}

ConversionStepWidget::ConversionStepWidget(const Common::Conversion::Step& step, bool isAvailable,
                                           SettingCollectionWidget* settings)
    : m_step(step), m_settings(settings) {
    setFrameShape(Box);
    setFrameShadow(Sunken);
    setLineWidth(2);
    setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Fixed);
    setAcceptDrops(true);

    auto* header = new QHBoxLayout;
    header->setContentsMargins(2, 0, 0, 0);
    header->setSpacing(0);
    QLabel* const title = titleLabel(QString::fromUtf8(step.name.c_str()), isAvailable);
    const QString purpose = purposeOf(step.name);
    setToolTip(CommonQt::plainToolTip(purpose.isEmpty() ? title->text() : title->text() + ": " + purpose));
    header->addWidget(title);
    const auto addButton = [&](const char* icon, const QString& toolTip, const auto& slot) {
        QPushButton* const button = iconButton(icon, toolTip);
        connect(button, &QPushButton::clicked, this, slot);
        header->addWidget(button);
        return button;
    };
    if (settings)
        m_settingsButton =
            addButton("down_arrow", "Show settings", [this] { showSettings(!areSettingsShown()); });
    const auto iconOf = [](bool isOn) { return isOn ? "check" : "uncheck"; };
    const QString onOffTip = "Show/Hide Filter";
    // The click handler is empty because the work is done on `toggled`, which also passes the new
    // state.
    auto* onOff = addButton(iconOf(Steps::isEnabled(step)), onOffTip, [] {});
    onOff->setCheckable(true);
    // Set before `toggled` is connected, so that building the row doesn't report a change.
    onOff->setChecked(Steps::isEnabled(step));
    connect(onOff, &QPushButton::toggled, this, [=, this](bool isOn) {
        setButtonIcon(onOff, iconOf(isOn), onOffTip);
        change(Steps::enabledSetting, isOn);
    });
    QPushButton* const remove =
        addButton("close", "Remove this conversion step", [this] { emit sigRemoveRequested(); });
    // After a click, the next row moves under the mouse, so a double click would remove that one, too.
    DoubleClickFilter::install(remove);
    // A click leaves the focus where it was, but the button can still be reached with the Tab key.
    remove->setFocusPolicy(Qt::TabFocus);
    addButton("insert_before", "Insert a new conversion step before this step",
              [this] { emit sigInsertRequested(false); });
    addButton("insert_after", "Insert a new conversion step after this step",
              [this] { emit sigInsertRequested(true); });

    auto* layout = new QVBoxLayout(this);
    layout->setAlignment(Qt::AlignTop);
    layout->setContentsMargins(0, 0, 0, 0);
    layout->setSpacing(0);
    layout->addLayout(header);
    if (settings) {
        settings->hide();
        layout->addWidget(settings);
        connect(settings, &SettingCollectionWidget::valueChanged, this, &ConversionStepWidget::change);
    }
}

bool ConversionStepWidget::areSettingsShown() const {
    // `isHidden` tells whether the settings are collapsed even while the row itself isn't on
    // screen yet; `isVisible` would be false then.
    return m_settings && !m_settings->isHidden();
}

void ConversionStepWidget::showSettings(bool show) {
    if (!m_settings)
        return;
    m_settings->setVisible(show);
    setButtonIcon(m_settingsButton, show ? "up_arrow" : "down_arrow",
                  show ? "Hide settings" : "Show settings");
}

void ConversionStepWidget::change(const Common::Setting::Name& name, const Common::Setting::Value& value) {
    // Store the value first, because receivers of the signal read the step back through `step()`.
    m_step.settings[name] = value;
    emit sigChanged();
}

// Drag and drop

void ConversionStepWidget::mousePressEvent(QMouseEvent* event) {
    m_press.reset();
    if (event->button() == Qt::LeftButton)
        m_press = event->pos();
    else
        QFrame::mousePressEvent(event);
}

void ConversionStepWidget::mouseMoveEvent(QMouseEvent* event) {
    // Only vertical movement starts a drag: after a press at y = 10, y = 11 is still ignored and y
    // = 12 starts it.
    if (!m_press || std::abs(event->y() - m_press->y()) <= 1)
        return;
    // One press starts at most one drag.
    m_press.reset();
    auto* data = new QMimeData;
    // The row must already be in its parent's layout here. A drop target checks for this format
    // but doesn't read the number.
    data->setData(dragFormat, QByteArray::number(parentWidget()->layout()->indexOf(this)));
    // The drag object deletes itself.
    auto* drag = new QDrag(this);
    drag->setMimeData(data);
    drag->setPixmap(QPixmap(":/images/graphics/convert.bmp"));
    drag->exec(Qt::MoveAction);
}

void ConversionStepWidget::dragEnterEvent(QDragEnterEvent* event) {
    // Qt delivers the drop only if the drag has been accepted.
    if (draggedRow(event, this))
        event->acceptProposedAction();
    else
        event->ignore();
}

void ConversionStepWidget::dropEvent(QDropEvent* event) {
    ConversionStepWidget* const row = draggedRow(event, this);
    if (!row) {
        event->ignore();
        return;
    }
    event->acceptProposedAction();
    // This row moves nothing itself: the sequence widget swaps the two rows.
    emit sigDropped(row);
}

} // namespace Ostrel
