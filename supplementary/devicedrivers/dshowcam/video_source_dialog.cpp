/*
 * Builds a dialog from what the device reports about its inputs, video standards, digital timings
 * and controls. Changes go to the device at once, and accepted inputs, standards and control
 * values are also recorded in the `SourceSettings`. Afterwards the widgets are filled again from
 * the device, so they show its real state. Changes of the signal take a longer path through
 * `changeSignal`, which stops the live picture and hands the request to `m_change`.
 */
#include "supplementary/devicedrivers/dshowcam/video_source_dialog.h"

#include "common/common_qt/wheel_filter.h"
#include "supplementary/devicedrivers/dshowcam/live_picture.h"

#include <QCheckBox>
#include <QComboBox>
#include <QDialogButtonBox>
#include <QFormLayout>
#include <QLabel>
#include <QPushButton>
#include <QScopeGuard>
#include <QScrollArea>
#include <QScrollBar>
#include <QSlider>
#include <QSpinBox>

#include <algorithm>

namespace DirectShow {

namespace {

/// Requests items from the device until there are no more, and calls `use` with each of them.
template <typename Item, typename Use>
void forEachItem(const VideoNode& node, unsigned long request, Use use) {
    // Any error ends the loop, so a device that doesn't know the request simply has no items.
    for (Item item{}; node.request(request, &item) == 0; ++item.index)
        use(item);
}

// The rate is the pixel clock divided by the size of the whole frame, including blanking. For 1920
// x 1080 with a whole frame of 2200 x 1125 and a clock of 148500000, that is 60 Hz. If the frame
// size is 0, the rate is left out instead of dividing by zero.
QString describe(const v4l2_dv_timings& timings) {
    const v4l2_bt_timings& signal = timings.bt;
    const double pixels = double(V4L2_DV_BT_FRAME_WIDTH(&signal)) * V4L2_DV_BT_FRAME_HEIGHT(&signal);
    const QString size = QString("%1 x %2").arg(signal.width).arg(signal.height);
    return pixels > 0 ? size + QString(", %1 Hz").arg(double(signal.pixelclock) / pixels, 0, 'f', 0) : size;
}

} // namespace

VideoSourceDialog::VideoSourceDialog(const DeviceDriver::Host& host, CaptureSource& source,
                                     SourceSettings& settings, const SignalChange& change, QWidget* parent)
    : QDialog(parent), m_host(host), m_node(source.node()), m_settings(settings), m_change(change) {
    const std::string& model = source.device().name;
    // Settings of another model don't fit this device, so they are reset. Only as many characters
    // as the field can hold are compared: with 32 bytes, names that share their first 31
    // characters count as equal.
    if (model.compare(0, sizeof settings.model - 1, settings.model) != 0)
        settings = {};
    // `copy` writes no terminating zero. The last byte is left alone for it.
    model.copy(settings.model, sizeof settings.model - 1);
    setWindowTitle("Configure Video Source");
    auto* page = new QWidget;
    auto* form = new QFormLayout(page);
    addSignal(*form);
    addControls(*form);
    if (form->rowCount() == 0)
        form->addRow(new QLabel("This device has nothing to set."));
    // The controls were created without values and get them here.
    refresh();

    auto* area = new QScrollArea;
    area->setWidget(page);
    area->setWidgetResizable(true);
    area->setFrameShape(QFrame::NoFrame);
    area->setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    const QSize whole = page->sizeHint();
    // The page can't be scrolled sideways, so its full width and the vertical scroll bar must fit.
    // The height is limited: a page of 900 pixels gets at least 500 and scrolls, one of 300 gets
    // 300.
    area->setMinimumWidth(whole.width() + area->verticalScrollBar()->sizeHint().width());
    area->setMinimumHeight(std::min(whole.height(), 500));
    auto* buttons = new QDialogButtonBox(QDialogButtonBox::Close);
    connect(buttons, &QDialogButtonBox::rejected, this, &QDialog::reject);
    auto* row = new QHBoxLayout;
    // A source that is already streaming gets no live picture, so `m_picture` must be tested
    // before each use.
    if (!source.isStreaming()) {
        m_picture = new LivePicture(source);
        m_picture->start();
        row->addWidget(m_picture, 1);
    }
    row->addWidget(area);
    auto* column = new QVBoxLayout(this);
    column->addLayout(row);
    column->addWidget(buttons);
}

// The signal of a frame grabber

void VideoSourceDialog::changeSignal(const std::function<int()>& request) try {
    if (m_picture)
        m_picture->stop();
    // The guard also runs if `m_change` throws, and before the exception is handled. So the lists
    // show the device's real state again and the picture is restarted by the time the message
    // appears.
    const auto restart = qScopeGuard([this] {
        showSignal();
        refresh();
        if (m_picture)
            m_picture->start();
    });
    m_change(request);
} catch (...) {
    m_host.showProblem(DeviceDriver::problemFromException(), this);
}

void VideoSourceDialog::addSignal(QFormLayout& form) {
    std::vector<QString> inputs;
    forEachItem<v4l2_input>(m_node, VIDIOC_ENUMINPUT, [&](const v4l2_input& input) {
        inputs.push_back(QString::fromStdString(videoText(input.name)));
    });
    // With a single input there is nothing to choose, and `showSignal` skips the list.
    if (inputs.size() > 1) {
        m_input = addList(form, "Input:", [this](int index) {
            const int error = m_node.request(VIDIOC_S_INPUT, &index);
            if (error == 0) {
                // Input 0 is stored as 1, so a stored 0 never stands for a chosen input. The
                // standard is cleared because it was chosen for the previous input.
                m_settings.input = index + 1;
                m_settings.standard = 0;
            }
            return error;
        });
        for (const QString& input : inputs)
            m_input->addItem(input);
    }
    v4l2_standard first{};
    // Asking for the first standard is enough to know whether the list is needed. `showSignal`
    // fills it.
    if (m_node.request(VIDIOC_ENUMSTD, &first) == 0)
        m_standard = addList(form, "Standard:", [this](int index) {
            // The lambda uses `m_standard` only once the user picks an entry, when the assignment
            // has long been made.
            v4l2_std_id identifier = m_standard->itemData(index).toULongLong();
            const int error = m_node.request(VIDIOC_S_STD, &identifier);
            if (error == 0)
                m_settings.standard = identifier;
            return error;
        });
    addDetection(form);
    // Must come after all three widgets have been created, because it fills them.
    showSignal();
}

/// Shows the device's current settings. The standards are listed again, because each input has its own.
void VideoSourceDialog::showSignal() {
    int input = 0;
    // `setCurrentIndex` doesn't emit `activated`, so showing the input doesn't switch it again.
    if (m_input && m_node.request(VIDIOC_G_INPUT, &input) == 0)
        m_input->setCurrentIndex(input);
    if (m_standard) {
        // Stays 0 if the request fails. Then no standard matches, and nothing is selected.
        v4l2_std_id current = 0;
        m_node.request(VIDIOC_G_STD, &current);
        m_standard->clear();
        int similar = -1;
        forEachItem<v4l2_standard>(m_node, VIDIOC_ENUMSTD, [&](const v4l2_standard& standard) {
            // Standards are sets of bits. If the device reports a single variant and the list has
            // only an entry that covers several, the first entry sharing a bit is selected.
            // `count` is the index that the entry is about to get.
            if (similar < 0 && (standard.id & current))
                similar = m_standard->count();
            m_standard->addItem(QString::fromStdString(videoText(standard.name)), qulonglong(standard.id));
        });
        // Prefer an exact match, because "PAL", for example, includes all its variants.
        const int same = m_standard->findData(qulonglong(current));
        m_standard->setCurrentIndex(same >= 0 ? same : similar);
    }
    v4l2_dv_timings timings{};
    if (m_timings && m_node.request(VIDIOC_G_DV_TIMINGS, &timings) == 0)
        m_timings->setText(describe(timings));
}

QComboBox* VideoSourceDialog::addList(QFormLayout& form, const char* label,
                                      const std::function<int(int)>& choose) {
    auto* list = new QComboBox;
    list->setObjectName(label);
    // Without a function for changing the signal, the list only displays the current state.
    list->setEnabled(bool(m_change));
    CommonQt::WheelFilter::install(list);
    // The inner lambda refers to variables of the outer one, so `m_change` must be done with the
    // request before it returns.
    connect(list, qOverload<int>(&QComboBox::activated), this,
            [this, choose](int index) { changeSignal([&] { return choose(index); }); });
    form.addRow(label, list);
    return list;
}

void VideoSourceDialog::addDetection(QFormLayout& form) {
    v4l2_dv_timings timings{};
    // A device without digital timings gets neither the label nor the button.
    if (m_node.request(VIDIOC_G_DV_TIMINGS, &timings) != 0)
        return;
    m_timings = new QLabel;
    auto* detect = new QPushButton("Detect");
    detect->setObjectName("detect");
    detect->setEnabled(bool(m_change));
    detect->setAutoDefault(false);
    connect(detect, &QPushButton::clicked, this, [this] {
        changeSignal([&] {
            v4l2_dv_timings detected{};
            // The query only measures the incoming signal. The device doesn't use the result until
            // the second request sets it. If there is no usable signal, the error goes to
            // `m_change` and the old timings stay.
            if (const int error = m_node.request(VIDIOC_QUERY_DV_TIMINGS, &detected))
                return error;
            return m_node.request(VIDIOC_S_DV_TIMINGS, &detected);
        });
    });
    auto* row = new QHBoxLayout;
    row->addWidget(m_timings, 1);
    row->addWidget(detect);
    form.addRow("Signal:", row);
}

// The device's controls

void VideoSourceDialog::addControls(QFormLayout& form) {
    v4l2_queryctrl control{};
    // With this flag, the device returns the first control whose identifier is greater than the
    // given one, and writes that identifier into `control`. After 0x980900, for example, the next
    // request finds the first control above it. The flag has to be added again each time. The loop
    // ends with the first error, after the last control.
    for (control.id = V4L2_CTRL_FLAG_NEXT_CTRL; m_node.request(VIDIOC_QUERYCTRL, &control) == 0;
         control.id |= V4L2_CTRL_FLAG_NEXT_CTRL) {
        const QString name = QString::fromStdString(videoText(control.name));
        if (control.flags & V4L2_CTRL_FLAG_DISABLED)
            continue;
        // A class isn't a setting but the heading of the controls that follow. Its name is escaped
        // because the label contains markup.
        if (control.type == V4L2_CTRL_TYPE_CTRL_CLASS) {
            auto* title = new QLabel("<b>" + name.toHtmlEscaped() + "</b>");
            form.addRow(title);
            continue;
        }
        const Control created = createControl(control);
        // Types that have no editor here are skipped.
        if (!created.editor)
            continue;
        created.editor->setObjectName(name);
        // Check boxes and buttons carry their names themselves, so the label beside them stays
        // empty.
        const bool hasOwnText =
            control.type == V4L2_CTRL_TYPE_BUTTON || control.type == V4L2_CTRL_TYPE_BOOLEAN;
        auto* const label = new QLabel(hasOwnText ? "" : name + ":");
        label->setTextFormat(Qt::PlainText);
        form.addRow(label, created.editor);
        m_controls.push_back(created);
    }
}

VideoSourceDialog::Control VideoSourceDialog::createControl(const v4l2_queryctrl& control) {
    const QString name = QString::fromStdString(videoText(control.name));
    const std::uint32_t id = control.id;
    switch (control.type) {
    case V4L2_CTRL_TYPE_INTEGER:
        return createNumber(control);
    case V4L2_CTRL_TYPE_MENU:
    case V4L2_CTRL_TYPE_INTEGER_MENU:
        return createList(control);
    case V4L2_CTRL_TYPE_BOOLEAN: {
        auto* box = new QCheckBox(name);
        // `clicked` is emitted only for the user's clicks, so `setChecked` in `refresh` doesn't
        // send the value back to the device.
        connect(box, &QCheckBox::clicked, this, [this, id](bool isChecked) { set(id, isChecked); });
        return {id, box, [box](int value) { box->setChecked(value); }};
    }
    case V4L2_CTRL_TYPE_BUTTON: {
        auto* button = new QPushButton(name);
        button->setAutoDefault(false);
        connect(button, &QPushButton::clicked, this, [this, id] {
            // A button has no value, so the press isn't recorded in the settings. It can change
            // other controls, which is why all are read again.
            v4l2_control press{id, 1};
            m_node.request(VIDIOC_S_CTRL, &press);
            refresh();
        });
        return {id, button, [](int) {}};
    }
    default:
        return {};
    }
}

// The slider and the number never set each other directly. Either one calls `set`, and the
// `refresh` in it updates both. If the user chooses 43 and the device adjusts it to 40, both show
// 40.
VideoSourceDialog::Control VideoSourceDialog::createNumber(const v4l2_queryctrl& control) {
    const std::uint32_t id = control.id;
    auto* slider = new QSlider(Qt::Horizontal);
    auto* number = new QSpinBox;
    slider->setMinimumWidth(200);
    slider->setRange(control.minimum, control.maximum);
    number->setRange(control.minimum, control.maximum);
    slider->setSingleStep(std::max(control.step, 1));
    number->setSingleStep(std::max(control.step, 1));
    // Typing 120 sends just 120 when the entry is finished, not 1 and 12 on the way.
    number->setKeyboardTracking(false);
    CommonQt::WheelFilter::install(slider);
    CommonQt::WheelFilter::install(number);
    connect(slider, &QSlider::valueChanged, this, [this, id](int value) { set(id, value); });
    connect(number, qOverload<int>(&QSpinBox::valueChanged), this, [this, id](int value) { set(id, value); });

    auto* editor = new QWidget;
    auto* row = new QHBoxLayout(editor);
    row->setContentsMargins(0, 0, 0, 0);
    row->addWidget(slider, 1);
    row->addWidget(number);
    return {id, editor, [slider, number](int value) {
                // Without the blockers, showing an adjusted value would emit `valueChanged` and
                // call `set` again from within `refresh`.
                const QSignalBlocker sliderBlocker(slider), numberBlocker(number);
                slider->setValue(value);
                number->setValue(value);
            }};
}

// Each entry carries its menu index, because gaps shift the rows. If 1 is missing from the range 0
// to 3, the rows 0, 1 and 2 stand for 0, 2 and 3. So `set` gets the entry's data, not its row.
VideoSourceDialog::Control VideoSourceDialog::createList(const v4l2_queryctrl& control) {
    const std::uint32_t id = control.id;
    auto* list = new QComboBox;
    for (int index = control.minimum; index <= control.maximum; ++index) {
        v4l2_querymenu entry{};
        entry.id = id;
        entry.index = static_cast<std::uint32_t>(index);
        // Some values in the range don't exist.
        if (m_node.request(VIDIOC_QUERYMENU, &entry) != 0)
            continue;
        const char* const name = reinterpret_cast<const char*>(&entry.name);
        // The entries of an ordinary menu have names, those of an integer menu have numbers.
        list->addItem(control.type == V4L2_CTRL_TYPE_MENU
                          ? QString::fromUtf8(name, int(strnlen(name, sizeof entry.name)))
                          : QString::number(qlonglong(entry.value)),
                      index);
    }
    CommonQt::WheelFilter::install(list);
    connect(list, qOverload<int>(&QComboBox::activated), this,
            [this, id, list] { set(id, list->currentData().toInt()); });
    // A value without an entry isn't found, which gives -1 and leaves the list without a
    // selection.
    return {id, list, [list](int value) { list->setCurrentIndex(list->findData(value)); }};
}

void VideoSourceDialog::set(std::uint32_t id, int value) {
    v4l2_control control{id, value};
    // If the device rejects or adjusts the value, `refresh` shows that immediately.
    if (m_node.request(VIDIOC_S_CTRL, &control) == 0)
        m_settings.set(id, value);
    // All controls are read again, because one can affect others: automatic exposure, for example,
    // often locks the exposure time.
    refresh();
}

void VideoSourceDialog::refresh() {
    constexpr std::uint32_t locked =
        V4L2_CTRL_FLAG_INACTIVE | V4L2_CTRL_FLAG_GRABBED | V4L2_CTRL_FLAG_READ_ONLY;
    // Runs after each change, so a `show` function must never cause another call of `set`.
    for (const Control& control : m_controls) {
        v4l2_queryctrl query{};
        query.id = control.id;
        v4l2_control value{control.id, 0};
        if (m_node.request(VIDIOC_QUERYCTRL, &query) == 0)
            control.editor->setEnabled(!(query.flags & locked));
        // A control that can't be read keeps what its editor shows. Locked controls are still
        // read, because the device may change them itself.
        if (query.type != V4L2_CTRL_TYPE_BUTTON && m_node.request(VIDIOC_G_CTRL, &value) == 0)
            control.show(value.value);
    }
}

} // namespace DirectShow
