/*
 * Lets the user edit a copy of a camera's configuration. The constructor builds two groups of
 * widgets from `m_config`, and `enableFields` then matches their state to the selected rate and
 * pixel format. `m_numbers` links input fields to members of the configuration, so that the same
 * list serves to enable, correct and read them. On OK, `enteredConfig` collects the input, and the
 * function given to `onAccept` decides whether the dialog may close. `m_config` itself stays as it
 * was.
 */
#include "supplementary/devicedrivers/virtcam/settings_dialog.h"

#include "common/common_qt/number_up_to.h"
#include "supplementary/devicedrivers/common/with_object_name.h"
#include "supplementary/devicedrivers/virtcam/pixel_format.h"

#include <QComboBox>
#include <QDialogButtonBox>
#include <QFileDialog>
#include <QFormLayout>
#include <QGridLayout>
#include <QGroupBox>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>
#include <QRadioButton>
#include <QVBoxLayout>

#include <algorithm>

namespace VirtualCamera {

using DeviceDriver::withObjectName;

// The dialog keeps a reference to `host`, which must therefore outlive it.
SettingsDialog::SettingsDialog(const DeviceDriver::Host& host, const CameraConfig& config, bool readOnly,
                               QWidget* parent)
    : QDialog(parent), m_host(host), m_config(config), m_isReadOnly(readOnly) {
    const QString name = QString::fromStdString(host.cameraName());
    setWindowTitle(name.isEmpty() ? "Virtual Frame Grabber" : "Settings for " + name);

    auto* buttons = new QDialogButtonBox;
    auto* ok = withObjectName(1, buttons->addButton("OK", QDialogButtonBox::AcceptRole));
    auto* cancel = withObjectName(2, buttons->addButton("Cancel", QDialogButtonBox::RejectRole));
    ok->setDefault(true);
    // A read-only dialog has nothing to discard, so OK is the button that closes it.
    cancel->setEnabled(!readOnly);
    connect(buttons, &QDialogButtonBox::accepted, this, &SettingsDialog::accept);
    connect(buttons, &QDialogButtonBox::rejected, this, &SettingsDialog::reject);

    auto* column = new QVBoxLayout(this);
    column->addWidget(createSourceGroup());
    column->addWidget(createFormatGroup());
    column->addStretch();
    column->addWidget(buttons);
    // This uses widgets of both groups, so it must come after both have been created.
    enableFields();
}

QLineEdit* SettingsDialog::createNumber(int identifier, std::int32_t value, int digits) {
    auto* edit = withObjectName(identifier, new QLineEdit(QString::number(value)));
    // The limit stays below 2,147,483,647, the largest value of the 32-bit members that receive
    // these numbers.
    edit->setValidator(new CommonQt::NumberUpTo(999'999'999, edit));
    edit->setAlignment(Qt::AlignRight);
    edit->setFixedWidth(edit->fontMetrics().horizontalAdvance('0') * (digits + 3));
    return edit;
}

QWidget* SettingsDialog::createSourceGroup() {
    m_path = withObjectName(1003, new QLineEdit(QString::fromStdString(m_config.clip())));
    m_path->setMinimumWidth(m_path->fontMetrics().averageCharWidth() * 50);
    m_path->setEnabled(!m_isReadOnly);
    auto* browseButton = withObjectName(1004, new QPushButton("&Browse"));
    browseButton->setEnabled(!m_isReadOnly);
    // Push buttons in a dialog are auto-default. Without this, Browse would replace OK as the
    // default button while it has the focus.
    browseButton->setAutoDefault(false);
    connect(browseButton, &QPushButton::clicked, this, &SettingsDialog::browse);

    m_useFileRate = withObjectName(1062, new QRadioButton("Capture at AVI file's frame rate"));
    m_useOwnRate = withObjectName(1021, new QRadioButton("Specify frame rate"));
    (m_config.useFileRate ? m_useFileRate : m_useOwnRate)->setChecked(true);
    // The two radio buttons exclude each other, so the signal of one covers both directions. It is
    // connected after the initial `setChecked` because `enableFields` needs `m_frameRate` and
    // `m_pixelFormat`, which don't exist at that point.
    connect(m_useOwnRate, &QRadioButton::toggled, this, &SettingsDialog::enableFields);
    m_frameRate = createNumber(1071, m_config.frameRate, 6);

    auto* clip = new QHBoxLayout;
    auto* label = new QLabel("AVI File:");
    label->setBuddy(m_path);
    clip->addWidget(label);
    clip->addWidget(m_path, 1);
    clip->addWidget(browseButton);
    auto* rate = new QHBoxLayout;
    rate->addWidget(m_useOwnRate);
    rate->addWidget(m_frameRate);
    rate->addWidget(new QLabel("fps"));
    rate->addStretch();

    auto* group = new QGroupBox("Virtual Frame Grabber Image Source");
    auto* column = new QVBoxLayout(group);
    column->addLayout(clip);
    column->addWidget(m_useFileRate);
    column->addLayout(rate);
    return group;
}

QWidget* SettingsDialog::createFormatGroup() {
    m_pixelFormat = withObjectName(1060, new QComboBox);
    for (int i = 0; i < pixelFormatCount; ++i)
        m_pixelFormat->addItem(pixelFormatName(i));
    // A number outside the list selects the nearest entry, for example 13 for 20, rather than
    // leaving the box without a selection.
    m_pixelFormat->setCurrentIndex(std::clamp(m_config.pixelFormat, 0, pixelFormatCount - 1));
    // Connected after the initial selection, so that only later changes can trigger a proposal.
    connect(m_pixelFormat, qOverload<int>(&QComboBox::currentIndexChanged), this, [this] {
        proposeLayout();
        enableFields();
    });

    auto* group = new QGroupBox("Image Format");
    auto* grid = new QGridLayout(group);
    auto* label = new QLabel("Pixel Type");
    label->setBuddy(m_pixelFormat);
    grid->addWidget(label, 0, 0);
    grid->addWidget(m_pixelFormat, 0, 1, 1, 4);

    using Config = CameraConfig;
    // `row` and `column` give the place of the label, and the input field goes one column further
    // right. Column 2 remains free as a gap between the two halves. The member pointer serves both
    // to show a number here and to store it in `enteredConfig`.
    const struct {
        int row, column, identifier;
        const char* label;
        std::int32_t Config::*number;
        std::vector<int> pixelFormats;
    } fields[] = {
        {1, 0, 1063, "Start Bit Red", &Config::redStart, {RgbOfAnyLayout}},
        {2, 0, 1065, "Start Bit Green", &Config::greenStart, {RgbOfAnyLayout}},
        {3, 0, 1064, "Start Bit Blue", &Config::blueStart, {RgbOfAnyLayout}},
        {1, 3, 1066, "Red Bits", &Config::redBits, {RgbOfAnyLayout}},
        {2, 3, 1068, "Green Bits", &Config::greenBits, {RgbOfAnyLayout}},
        {3, 3, 1067, "Blue Bits", &Config::blueBits, {RgbOfAnyLayout}},
        {4, 0, 1052, "Bytes Per Pixel", &Config::bytesPerPixel, {RgbOfAnyLayout, GrayOfAnyDepth}},
        {4, 3, 1069, "Grayscale Bits", &Config::grayBits, {GrayOfAnyDepth}},
    };
    for (const auto& field : fields) {
        QLineEdit* edit = createNumber(field.identifier, m_config.*field.number, 3);
        auto* fieldLabel = new QLabel(field.label);
        fieldLabel->setBuddy(edit);
        grid->addWidget(fieldLabel, field.row, field.column);
        grid->addWidget(edit, field.row, field.column + 1);
        // The layout makes the group the parent of the input field, so `m_numbers` holds plain
        // pointers that it doesn't own.
        m_numbers.push_back({field.number, edit, field.pixelFormats});
    }
    grid->setColumnMinimumWidth(2, 20);
    grid->setColumnStretch(5, 1);
    return group;
}

// Must run again whenever the frame rate choice or the pixel format changes. The path and the
// Browse button are missing here because they depend only on `m_isReadOnly`, which is constant.
// With "N-bit Grayscale" selected, only the numbers for bytes per pixel and gray bits can be
// edited.
void SettingsDialog::enableFields() {
    m_useFileRate->setEnabled(!m_isReadOnly);
    m_useOwnRate->setEnabled(!m_isReadOnly);
    m_frameRate->setEnabled(!m_isReadOnly && m_useOwnRate->isChecked());
    m_pixelFormat->setEnabled(!m_isReadOnly);
    for (const NumberField& field : m_numbers) {
        const auto& formats = field.pixelFormats;
        field.edit->setEnabled(
            !m_isReadOnly && std::count(formats.begin(), formats.end(), m_pixelFormat->currentIndex()) != 0);
    }
}

/// Suggests valid numbers if those entered don't suit the selected pixel format. This is necessary because
/// "RGB XYZ" and "N-bit Grayscale" share the field for bytes per pixel, and because more than 16 bits of gray
/// can't be displayed.
void SettingsDialog::proposeLayout() {
    const CameraConfig entered = enteredConfig();
    const bool isGray = entered.pixelFormat == GrayOfAnyDepth;
    // The formats with a fixed layout pass this test, so selecting one leaves the numbers alone.
    // After a change from "RGB XYZ" with 8 bytes to "N-bit Grayscale" with 8 bits, the test fails,
    // as 8 bits need 1 byte, and the fields become 2 bytes and 16 bits.
    if (isPossible(pixelFormatOf(entered)) && !(isGray && entered.grayBits > 16))
        return;
    for (const NumberField& field : m_numbers) {
        // Color bits and start bits stay as entered. Only the shared size is replaced, with 8
        // bytes for colors.
        if (field.number == &CameraConfig::bytesPerPixel)
            field.edit->setText(isGray ? "2" : "8");
        if (field.number == &CameraConfig::grayBits && isGray)
            field.edit->setText("16");
    }
}

// Starts from a copy of `m_config`, so that members without an input field keep their values. An
// empty number field counts as 0, since `toInt` returns 0 for text that isn't a number. The path
// isn't included, because setting it can fail; `accept` does that.
CameraConfig SettingsDialog::enteredConfig() const {
    CameraConfig entered = m_config;
    entered.useFileRate = m_useFileRate->isChecked();
    entered.frameRate = m_frameRate->text().toInt();
    entered.pixelFormat = m_pixelFormat->currentIndex();
    for (const NumberField& field : m_numbers)
        entered.*field.number = field.edit->text().toInt();
    return entered;
}

// The handler covers the whole function because exceptions must not pass from a slot into Qt's
// event loop.
void SettingsDialog::browse() try {
    const QString path = QFileDialog::getOpenFileName(
        this, "Select AVI File", QString::fromStdString(clipFolder()), "AVI (*.avi *.AVI)");
    // The path is empty if the user cancels the file dialog.
    if (path.isEmpty())
        return;
    // The path is shown before the folder is saved, so a failure to save doesn't lose the
    // selection.
    m_path->setText(path);
    saveClipFolder(QFileInfo(path).path().toStdString());
} catch (...) {
    m_host.showProblem(DeviceDriver::problemFromException(), this);
}

void SettingsDialog::accept() {
    // Nothing is read or passed on in this case, so no function from `onAccept` is needed.
    if (m_isReadOnly)
        return QDialog::accept();
    CameraConfig changed = enteredConfig();
    // The dialog stays open with its input, so the user can shorten the path and try again.
    if (!changed.setClip(m_path->text().toStdString()))
        return m_host.showProblem(
            {"Virtual camera interface settings: The path of the AVI file is too long!"}, this);
    // `onAccept` must have been called by now, as calling an empty `std::function` throws. The
    // numbers are passed on as entered, without a call of `isPossible` here.
    if (m_use(changed))
        QDialog::accept();
}

} // namespace VirtualCamera
