/*
 * Keeps a copy of one format's settings and a form that edits it. Changes by the user go from a
 * control through `change`, or through `onFormatChosen` for the format, into the copy, and
 * `sigChanged` then tells the owner to fetch it with `settings`. `fill` goes the other way and
 * shows the copy in the controls while `isUpdating` blocks their handlers. `updateBoxes` then
 * adapts the options to the format, which can alter the copy, and `showOwnSettings` attaches the
 * controls that the format itself provides.
 */
#include "application/settings/file_sink_settings_widget.h"

#include "application/engine/hosting/export_filter_manager.h"
#include "application/engine/hosting/export_filter_wrapper.h"
#include "application/engine/operation_manager.h"
#include "application/engine/questions.h"
#include "application/engine/recording/destination_check.h"
#include "application/engine/settings.h"
#include "application/engine/status_messages.h"
#include "common/common_qt/qt_helper.h"
#include "common/common_qt/wheel_filter.h"

#include <boost/make_shared.hpp>

#include <QCheckBox>
#include <QComboBox>
#include <QDir>
#include <QFormLayout>
#include <QGroupBox>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>
#include <QScopedValueRollback>
#include <QSpinBox>

#include <limits>

namespace Ostrel {

namespace {

constexpr char noFormat[] = "None";

/// Returns nothing if the format's module can't be used.
std::optional<int> capabilitiesOf(const QString& format, const QString& modulePath) {
    // Creating the wrapper or asking it can throw. Any exception becomes an empty result, and
    // `updateBoxes` then leaves the box for single frames as it is.
    try {
        return boost::make_shared<ExportFilterWrapper>(format, modulePath, theApplication.get(),
                                                       Operation::None)
            ->capabilities();
    } catch (...) {
        return {};
    }
}

QHBoxLayout* makeRow(std::initializer_list<QWidget*> widgets) {
    auto* row = new QHBoxLayout;
    row->setContentsMargins(0, 0, 0, 0);
    for (QWidget* widget : widgets)
        row->addWidget(widget);
    return row;
}

} // namespace

struct FileSinkSettingsWidget::Impl {
    Impl(FileSinkSettingsWidget& owner, int initialIndex) : widget(owner), index(initialIndex) {}

    FileSinkSettingsWidget& widget;
    // Sent with `sigChanged`, and used to leave out this format's own entry in the search for
    // duplicates.
    int index;
    FileSink::Settings settings;
    /// Index of the last valid selection in `format`.
    int formatItem = 0;
    /// True while the form is being filled, because the signals of its controls then don't come from changes
    /// by the user.
    bool isUpdating = false;

    QComboBox* format = new QComboBox;
    QLineEdit* destination = new QLineEdit;
    QSpinBox* sizeLimit = new QSpinBox;
    QCheckBox* applyConversion = new QCheckBox("Apply Conversion");
    QCheckBox* oneFile = new QCheckBox("One Frame Per File");
    /// Contains the format's own form, if it has one. Otherwise `configure` may open a dialog.
    QGroupBox* ownSettings = new QGroupBox("Settings");
    QWidget* ownForm = nullptr;
    QPushButton* configure = new QPushButton("Configure...");

    void build();
    void fill();
    void updateBoxes();
    void showOwnSettings();
    void onFormatChosen();
    void onBrowseClicked();
    template <typename Value>
    void change(Value FileSink::Settings::*field, Value value);
};

FileSinkSettingsWidget::FileSinkSettingsWidget(int index) : m_impl(new Impl(*this, index)) {
    m_impl->build();
    m_impl->fill();
    connect(theApplication->operationManager(), &OperationManager::sigRecordFileSinksCreated, this, [this] {
        m_impl->updateBoxes();
        // The current form edits a filter that is no longer used for recordings.
        m_impl->showOwnSettings();
    });
}

FileSinkSettingsWidget::~FileSinkSettingsWidget() = default;

void FileSinkSettingsWidget::setIndex(int index) {
    m_impl->index = index;
}

// The copy may differ from `settings` afterwards, because `fill` adapts it to the format: a native
// format turns `applyConversion` off even if it was passed as true. No signal reports this.
void FileSinkSettingsWidget::setSettings(const FileSink::Settings& settings) {
    m_impl->settings = settings;
    m_impl->fill();
}

FileSink::Settings FileSinkSettingsWidget::settings() const {
    return m_impl->settings;
}

void FileSinkSettingsWidget::Impl::build() {
    format->setToolTip("Recording file format");
    CommonQt::WheelFilter::install(format);
    format->addItem(noFormat, QString());
    for (const auto& [module, label] : theApplication->modules(Application::FileFilter))
        format->addItem(label, module);
    // Connect after adding the items: the first item added to an empty box becomes current, which
    // would call `onFormatChosen` before any settings are shown.
    connect(format, qOverload<int>(&QComboBox::currentIndexChanged), &widget, [this] { onFormatChosen(); });

    destination->setReadOnly(true);
    destination->setToolTip("Destination folder for the recording files");
    auto* browse = new QPushButton("Browse");
    browse->setToolTip("Browse to select a destination folder for the recording files");
    connect(browse, &QPushButton::clicked, &widget, [this] { onBrowseClicked(); });

    sizeLimit->setRange(0, std::numeric_limits<int>::max());
    sizeLimit->setSuffix(" MB");
    sizeLimit->setFixedWidth(CommonQt::widthForFont(100));
    sizeLimit->setToolTip("Limit the size of recording files (Enter 0 for no limit)");
    connect(sizeLimit, qOverload<int>(&QSpinBox::valueChanged), &widget,
            [this](int limit) { change(&FileSink::Settings::sizeLimit, limit); });

    applyConversion->setToolTip("Apply conversion filter to recording outputs");
    connect(applyConversion, &QCheckBox::toggled, &widget,
            [this](bool checked) { change(&FileSink::Settings::applyConversion, checked); });
    oneFile->setToolTip("Create one file per frame");
    connect(oneFile, &QCheckBox::toggled, &widget,
            [this](bool checked) { change(&FileSink::Settings::oneFramePerFile, checked); });

    configure->setToolTip("Manage format settings");
    connect(configure, &QPushButton::clicked, &widget, [this] {
        if (const auto recorder = theApplication->operationManager()->recordFileSink(settings.format))
            recorder->configure(&widget);
    });

    auto* form = new QFormLayout(&widget);
    form->addRow("Format", format);
    form->addRow("Destination", makeRow({destination, browse}));
    form->addRow("Size Limit", sizeLimit);
    // The row must exist before its label can be found. Hiding only the field would leave the
    // label visible. The hidden box is still filled, and the stored limit is kept.
    for (QWidget* hidden : std::initializer_list<QWidget*>{form->labelForField(sizeLimit), sizeLimit})
        hidden->hide();
    QHBoxLayout* boxes = makeRow({applyConversion, oneFile});
    boxes->addStretch();
    form->addRow(boxes);
    new QVBoxLayout(ownSettings);
    form->addRow(ownSettings);
    QHBoxLayout* button = makeRow({configure});
    button->addStretch();
    form->addRow(button);
}

void FileSinkSettingsWidget::Impl::fill() {
    {
        const QScopedValueRollback updating(isUpdating, true);
        // A format that isn't in the list gives -1, which leaves the box without a selection.
        // `formatItem` then holds -1 too, so a rejected choice returns to the empty box.
        format->setCurrentIndex(format->findText(settings.format));
        formatItem = format->currentIndex();
        destination->setText(QDir::toNativeSeparators(settings.destination));
        sizeLimit->setValue(settings.sizeLimit);
        // Enable the box first. If it were disabled, `updateBoxes` would replace its value with the default
        // for a newly selected format.
        applyConversion->setEnabled(true);
        applyConversion->setChecked(settings.applyConversion);
        oneFile->setChecked(settings.oneFramePerFile);
    }
    updateBoxes();
    showOwnSettings();
}

/// Disables the options that the format doesn't support.
void FileSinkSettingsWidget::Impl::updateBoxes() {
    const QString label = format->currentText();
    const QString modulePath = theApplication->exportFilterManager()->modulePath(label);
    // Without a module, the boxes and the copied settings stay as they are.
    if (modulePath.isEmpty())
        return;
    const QScopedValueRollback updating(isUpdating, true);

    const bool isNative = ExportFilterManager::isNativeFormat(label);
    // A native format turns conversion off and locks the box. Coming from one, the box is still
    // disabled here, so the new format starts with conversion on. Between two other formats the
    // box is enabled and keeps the user's choice.
    if (isNative || !applyConversion->isEnabled())
        applyConversion->setChecked(!isNative);
    applyConversion->setEnabled(!isNative);
    // Write the field directly, because `change` does nothing while `isUpdating` is set. No signal
    // is emitted here; `onFormatChosen` emits it afterwards.
    settings.applyConversion = applyConversion->isChecked();

    if (const std::optional<int> capabilities = capabilitiesOf(label, modulePath)) {
        const bool hasMany = *capabilities & Lumetra::ExportFilter::MultipleFramesPerFile;
        // The user has a choice only if both flags are set. With only `MultipleFramesPerFile` the
        // box is cleared, and without that flag it is checked. In both cases it is disabled.
        const bool hasChoice = hasMany && (*capabilities & Lumetra::ExportFilter::SingleFramePerFile);
        oneFile->setEnabled(hasChoice);
        if (!hasChoice)
            oneFile->setChecked(!hasMany);
        settings.oneFramePerFile = oneFile->isChecked();
    }
}

void FileSinkSettingsWidget::Impl::showOwnSettings() {
    ownSettings->hide();
    configure->hide();
    if (QWidget* old = std::exchange(ownForm, nullptr)) {
        ownSettings->layout()->removeWidget(old);
        // The old form lives until control returns to the event loop, so it is hidden at once.
        old->hide();
        old->deleteLater();
    }
    const auto recorder = theApplication->operationManager()->recordFileSink(settings.format);
    if (!recorder)
        return;
    ownForm = recorder->settingsWidget();
    if (ownForm)
        ownSettings->layout()->addWidget(ownForm);
    ownSettings->setVisible(ownForm);
    // The button is only for formats that have settings but no form to embed.
    configure->setVisible(!ownForm && recorder->hasSettings());
}

void FileSinkSettingsWidget::Impl::onFormatChosen() {
    if (isUpdating)
        return;
    const QString label = format->currentText();
    // Compare with the saved settings of the other formats. `noFormat` may be chosen more than
    // once.
    const QVector<FileSink::Settings> formats = theApplication->recordSettings().FileSinkSettings;
    for (int i = 0; i < formats.size(); ++i) {
        if (label == noFormat || i == index || formats[i].format != label)
            continue;
        showMessage(Common::Log::Warning, Common::text("Recording format \"", label.toStdString(),
                                                       "\" is already selected as Format ", i + 1, "."));
        // Go back to the last accepted item without handling that as a new choice. If Format 1
        // uses item 2 and the user picks it in Format 2, whose `formatItem` is 0, the box returns
        // to item 0.
        const QScopedValueRollback updating(isUpdating, true);
        format->setCurrentIndex(formatItem);
        return;
    }
    settings.format = label;
    formatItem = format->currentIndex();
    // The order matters: adapt the options first so that the receivers of the signal save them
    // with the new format, and let them save before `showOwnSettings` looks up the sink.
    updateBoxes();
    emit widget.sigChanged(index);
    showOwnSettings();
}

void FileSinkSettingsWidget::Impl::onBrowseClicked() {
    const QString folder = Questions::instance().chooseFolder("Select record path", settings.destination);
    if (folder.isEmpty())
        return;
    DestinationCheck::acceptDrive(folder);
    destination->setText(QDir::toNativeSeparators(folder));
    change(&FileSink::Settings::destination, folder);
    showOwnSettings();
}

template <typename Value>
void FileSinkSettingsWidget::Impl::change(Value FileSink::Settings::*field, Value value) {
    if (isUpdating || settings.*field == value)
        return;
    settings.*field = value;
    emit widget.sigChanged(index);
}

} // namespace Ostrel
