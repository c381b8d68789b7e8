/*
 * Builds the form for the MP4 settings and keeps it in step with the settings store. The
 * constructor creates the controls, fills them from the store, enables those that suit the codec
 * and only then connects their signals. After that, a change by the user writes the values of the
 * whole form to the store. The codec decides which controls can be used, and it can force the
 * choice between quality and bit rate, so the user's own choice is remembered separately in
 * `m_choseBitRate`.
 */
#include "software/file_export_filters/mp4/default_settings_widget.h"

#include "common/common_qt/qt_helper.h"
#include "common/common_qt/wheel_filter.h"
#include "software/file_export_filters/mp4/hardware_probes.h"
#include "software/file_export_filters/mp4/mp4_settings.h"

#include <QButtonGroup>
#include <QCheckBox>
#include <QComboBox>
#include <QDoubleSpinBox>
#include <QFormLayout>
#include <QGroupBox>
#include <QIcon>
#include <QLabel>
#include <QPushButton>
#include <QRadioButton>
#include <QSlider>
#include <QStandardItemModel>

#include <limits>

namespace Lumetra {

namespace {

// Compared with the beginning of a codec's name, so it covers all codecs that start with it.
const QString mpeg4Codec = QStringLiteral("MPEG-4");
// The first entry in the lists of speeds and profiles. The store gets an empty text instead of
// this one.
const QString notSpecified = QStringLiteral("Not Specified");

/// Selects a text. Returns false and changes nothing if the list doesn't contain it.
bool select(QComboBox* list, const QString& text) {
    const int index = list->findText(text, Qt::MatchExactly | Qt::MatchCaseSensitive);
    if (index >= 0)
        list->setCurrentIndex(index);
    return index >= 0;
}

QComboBox* makeList(const QStringList& choices, const QString& toolTip) {
    auto* list = new QComboBox;
    list->addItems(choices);
    list->setToolTip(toolTip);
    return list;
}

QSpinBox* makeBitRate(int value, const QString& toolTip) {
    auto* number = new QSpinBox;
    const auto [minimum, maximum] = Mp4Settings::bitRates;
    // The range must come before the value, because a spin box forces its value into the current
    // range, which ends at 99 by default.
    number->setRange(minimum, maximum);
    number->setValue(value);
    number->setFixedWidth(CommonQt::widthForFont(80));
    number->setAlignment(Qt::AlignCenter);
    number->setToolTip(toolTip.arg(minimum).arg(maximum));
    return number;
}

/// Like `select`, but selects nothing if the list doesn't contain the text.
void selectOrNothing(QComboBox* list, const QString& text) {
    // An empty text in the store stands for "Not Specified". An unknown text leaves the list at
    // index -1, which `updateSettings` treats like "Not Specified".
    if (!select(list, text.isEmpty() ? notSpecified : text))
        list->setCurrentIndex(-1);
}

/// Creates the layout for a row in a form, without margins.
QHBoxLayout* makeRow(QWidget* row) {
    auto* layout = new QHBoxLayout(row);
    layout->setContentsMargins(0, 0, 0, 0);
    return layout;
}

} // namespace

DefaultSettingsWidget::DefaultSettingsWidget(QWidget* parent, const QString& title,
                                             std::shared_ptr<ExportSettingsStore> settings, bool serverHosted)
    : QWidget(parent), m_settings(std::move(settings)), m_serverHosted(serverHosted) {
    setWindowIcon(QIcon(":/images/icons/config.ico"));
    setWindowTitle(QStringLiteral("%1 Settings").arg(title));
    setToolTip(QStringLiteral("%1 settings").arg(title));
    auto* column = new QVBoxLayout(this);
    column->setContentsMargins(0, 0, 0, 0);
    auto* form = new QFormLayout;
    column->addLayout(form);

    m_frameRate = new QDoubleSpinBox;
    m_frameRate->setFixedWidth(CommonQt::widthForFont(100));
    m_frameRate->setToolTip("Frame rate\n(frames/second)");
    // Must come before the value, which is rounded to the decimals in force. With the two decimals
    // that are the default, 23.976 would become 23.98.
    m_frameRate->setDecimals(3);
    m_frameRate->setAlignment(Qt::AlignCenter);
    // Zero is allowed and means that the rate is determined from the frames during the export.
    m_frameRate->setRange(0, std::numeric_limits<int>::max());
    m_frameRate->setValue(stored(Mp4Settings::frameRate).toDouble());
    form->addRow("Frame Rate", m_frameRate);

    m_codec = makeList(Mp4Settings::codecs(), "Compression codec");
    // Some entries are shown but can't be picked by the user. That doesn't keep `select` from
    // choosing them, so a stored codec of this kind stays selected. The cast relies on the model
    // that `QComboBox` creates by default.
    for (int i = 0; i < m_codec->count(); ++i)
        if (const QString codec = m_codec->itemText(i);
            i == 0 || Mp4Settings::isFfv1Codec(codec) || Mp4Settings::isVc3Codec(codec))
            static_cast<QStandardItemModel*>(m_codec->model())->item(i)->setEnabled(false);
    select(m_codec, stored(Mp4Settings::codec).toString());
    // A filled list starts at index 0, and `select` leaves it there if the stored codec is
    // unknown. So this catches unknown codecs as well as the first entry itself. The replacement
    // is stored at once, which means that merely opening the form can change the settings.
    if (m_codec->currentIndex() <= 0) {
        select(m_codec, defaultOf(Mp4Settings::codec).toString());
        m_settings->set(Mp4Settings::codec, m_codec->currentText());
    }
    form->addRow("Compression", m_codec);

    m_vc3Profile = makeList(Mp4Settings::vc3Profiles(), "Select the SMPTE VC3 codec profile.");
    // If the stored profile isn't in the list, the first one remains selected.
    select(m_vc3Profile, stored(Mp4Settings::vc3Profile).toString());
    form->addRow("SMPTE VC3 Profile", m_vc3Profile);

    auto* bitDepth = new QGroupBox("Output Bit Depth");
    bitDepth->setToolTip("Try selecting no compression or FFV1 to output as a 8-bit or 16 bit grayscale\n");
    m_pixelFormat = makeList(Mp4Settings::pixelFormats(), "Select the preferred output pixel format.");
    select(m_pixelFormat, stored(Mp4Settings::pixelFormat).toString());
    (new QFormLayout(bitDepth))->addRow("Pixel Format", m_pixelFormat);
    column->addWidget(bitDepth);

    // Both status rows start without text. They are filled when a codec that needs them is
    // selected for the first time.
    m_quickSync = makeStatus(
        "Export to H.264 using Quick Sync is only available on some Intel CPUs\n"
        "For a list of Intel processors that support Quick Sync see\n"
        "https://ark.intel.com/content/www/us/en/ark/search/featurefilter.html?0_QuickSyncVideo=True\n"
        "A discrete graphics adapter may prevent the use of Quick Sync during export.\n"
        "If you are using a discrete graphics adapter ensure that the Intel graphic adapter\n"
        "is enabled in the PC BIOS and a monitor is connected to this adapter.");
    column->addWidget(m_quickSync.row);
    m_nvidia =
        makeStatus("Export to H.264/5 using NVIDIA encoding (NVENC) is only available on some NVIDIA GPUs\n"
                   "For a list of NVIDIA GPUs that support H264 and HEVC NVENC see\n"
                   "https://developer.nvidia.com/video-encode-and-decode-gpu-support-matrix-new\n"
                   "You may need to update your NVIDIA drivers for NVENC support to be enabled.");
    column->addWidget(m_nvidia.row);

    m_compression = makeCompressionGroup();
    column->addWidget(m_compression);

    auto* buttons = new QWidget;
    auto* defaults = new QPushButton("Defaults");
    defaults->setToolTip("Restore settings to default values");
    connect(defaults, &QPushButton::clicked, this, &DefaultSettingsWidget::onClicked_Defaults);
    QHBoxLayout* row = makeRow(buttons);
    row->addStretch();
    row->addWidget(defaults);
    column->addWidget(buttons);

    // With MPEG-4, the user has no choice, so don't use the stored value.
    m_choseBitRate = (m_codec->currentText().startsWith(mpeg4Codec) ? defaultOf(Mp4Settings::useBitRate)
                                                                    : stored(Mp4Settings::useBitRate))
                         .toBool();
    // Needs all controls and `m_choseBitRate`. It stores the settings if the codec forces another
    // way of control than the stored one.
    updateControlStates();
    updateQuickSyncStatus();
    updateNvidiaStatus();
    // Comes last, because filling the controls would otherwise store the values of a form that is
    // only partly filled.
    connectControls();
}

QWidget* DefaultSettingsWidget::makeQualityRow() {
    // The lower end of the range is the best quality: a smaller rate factor means less loss.
    const auto [best, worst] = Mp4Settings::qualities;
    auto* row = new QWidget;
    row->setToolTip(QStringLiteral("Compression quality\n%1 (worst) to %2 (best)\nRecommended range is 18-23")
                        .arg(worst)
                        .arg(best));
    m_quality = new QSlider(Qt::Horizontal);
    m_quality->setMinimumWidth(150);
    // Puts small numbers on the right, next to "High". So 18 is closer to that label than 23.
    m_quality->setInvertedAppearance(true);
    m_quality->setRange(best, worst);
    m_quality->setValue(stored(Mp4Settings::quality).toInt());
    m_qualityValue = new QLabel;
    m_qualityValue->setFrameShape(QFrame::Box);
    m_qualityValue->setFrameShadow(QFrame::Sunken);
    m_qualityValue->setFixedWidth(CommonQt::widthForFont(50));
    m_qualityValue->setAlignment(Qt::AlignCenter);
    // The signal isn't connected yet, so the label must get its first number by hand.
    onValueChanged_Quality(m_quality->value());
    QHBoxLayout* layout = makeRow(row);
    for (QWidget* widget :
         std::initializer_list<QWidget*>{new QLabel("Low"), m_quality, new QLabel("High"), m_qualityValue})
        layout->addWidget(widget);
    return row;
}

QWidget* DefaultSettingsWidget::makeBitRateRow() {
    auto* row = new QWidget;
    row->setToolTip("Target and maximum bit rates");
    m_targetBitRate =
        makeBitRate(stored(Mp4Settings::targetBitRate).toInt(), "Target bit rate (kbps).\nRange: %1 to %2");
    m_maximumBitRate =
        makeBitRate(stored(Mp4Settings::maximumBitRate).toInt(), "Maximum bit rate (kbps)\nRange: %1 to %2");
    QHBoxLayout* layout = makeRow(row);
    for (QWidget* widget : std::initializer_list<QWidget*>{new QLabel("Target"), m_targetBitRate,
                                                           new QLabel("Max"), m_maximumBitRate})
        layout->addWidget(widget);
    layout->addStretch();
    return row;
}

QGroupBox* DefaultSettingsWidget::makeCompressionGroup() {
    auto* group = new QGroupBox("Compression Settings");
    group->setToolTip("Compression settings");
    auto* form = new QFormLayout(group);

    m_useQuality = new QRadioButton("Quality: Constant Rate Factor");
    m_useQuality->setToolTip(
        "Use constant rate factor (CRF) encoding\n"
        "This is the most efficient way to encode H.264 video and is the recommended setting.");
    form->addRow(m_useQuality);
    m_qualityRow = makeQualityRow();
    form->addRow("Quality", m_qualityRow);
    m_useBitRate = new QRadioButton("Quality: Set Bit Rate");
    m_useBitRate->setToolTip("Use bitrate as the determining compression factor.\n"
                             "This will target the average bitrate to the value specified.\n"
                             "Quality cannot be guaranteed with this setting on.");
    form->addRow(m_useBitRate);
    // The group makes the two buttons exclusive. Their numbers match the stored truth value: false
    // gives button 0 for quality, true gives button 1 for the bit rate.
    auto* ways = new QButtonGroup(this);
    ways->addButton(m_useQuality, 0);
    ways->addButton(m_useBitRate, 1);
    ways->button(stored(Mp4Settings::useBitRate).toBool())->setChecked(true);
    // `idClicked` is only emitted when the user clicks, not when `updateControlStates` checks a
    // button. A choice forced by the codec therefore isn't mistaken for the user's.
    connect(ways, &QButtonGroup::idClicked, this, &DefaultSettingsWidget::onStateChanged_BitRateSetsQuality);
    form->addRow("Bit Rates (kbps)", makeBitRateRow());

    m_useGroups = new QCheckBox("Use Group of Pictures");
    m_useGroups->setToolTip(
        "Use Group of Pictures (Highly recommended).\n"
        "Group of Pictures is inter-frame compression for H.264\n"
        "Group of Pictures results in much lower file sizes but may take longer to seek.\n"
        "When using Group of Pictures, areas with little or no motion appear much crisper as the algorithm\n"
        "uses fewer compressed frames as the base which get altered by significant motion in successive "
        "frames.");
    m_useGroups->setChecked(stored(Mp4Settings::useGroups).toBool());
    form->addRow(m_useGroups);

    // "Not Specified" must remain the first entry, because `updateSettings` takes an index above 0
    // for a real choice.
    m_speed = makeList(QStringList(notSpecified) + Mp4Settings::speeds(),
                       "Compression speed.\n"
                       "The faster the speed the larger the file size will be.\n"
                       "\n"
                       "Note: Speed takes priority over the profile values.\n"
                       "If this value is set to ultrafast the 'baseline' profile will be forced.\n"
                       "If this value is set to superfast the 'main' profile will be forced.\n"
                       "If this value is set to veryfast the 'high' profile will be forced.");
    selectOrNothing(m_speed, stored(Mp4Settings::speed).toString());
    form->addRow("Speed", m_speed);
    m_profile = makeList(QStringList(notSpecified) + Mp4Settings::profiles(),
                         "x264 profiles which change the complexity of encoding/decoding.\n"
                         "It is recommended to use high, main or baseline.\n"
                         "Note that other constraints, such as the level or encoder preset,\n"
                         "may result in the encoded profile being different to what is selected.");
    selectOrNothing(m_profile, stored(Mp4Settings::profile).toString());
    form->addRow("Profile", m_profile);
    m_level =
        makeList(Mp4Settings::encoderLevels(),
                 "This setting limits the features of the encoder which can be used.\n"
                 "It should be left to auto unless the file needs to be used on a device which supports "
                 "a lower level.");
    select(m_level, stored(Mp4Settings::encoderLevel).toString());
    form->addRow("Encoder Level", m_level);
    return group;
}

// The row becomes the parent of both labels through its layout, and the caller has to add the row
// to the form. The returned structure holds just pointers, so copying it is cheap and doesn't copy
// any widgets.
DefaultSettingsWidget::Status DefaultSettingsWidget::makeStatus(const QString& toolTip) {
    const Status status{new QWidget, new QLabel, new QLabel};
    status.row->setToolTip(toolTip);
    status.text->setWordWrap(true);
    QHBoxLayout* layout = makeRow(status.row);
    layout->addWidget(status.icon);
    // The text gets all the spare width, while the icon keeps its own size.
    layout->addWidget(status.text, 1);
    return status;
}

void DefaultSettingsWidget::connectControls() {
    // `valueChanged` is also emitted when the program sets another value. The "Defaults" button
    // thus stores the settings several times while it resets the numbers.
    connect(m_frameRate, qOverload<double>(&QDoubleSpinBox::valueChanged), this,
            &DefaultSettingsWidget::updateSettings);
    for (QSpinBox* number : {m_targetBitRate, m_maximumBitRate})
        connect(number, qOverload<int>(&QSpinBox::valueChanged), this,
                &DefaultSettingsWidget::updateSettings);
    connect(m_quality, &QSlider::valueChanged, this, &DefaultSettingsWidget::updateSettings);
    connect(m_quality, &QSlider::valueChanged, this, &DefaultSettingsWidget::onValueChanged_Quality);
    for (QAbstractButton* button :
         std::initializer_list<QAbstractButton*>{m_useBitRate, m_useQuality, m_useGroups})
        connect(button, &QAbstractButton::toggled, this, &DefaultSettingsWidget::updateSettings);
    // `activated` is only emitted for a choice by the user. Code that uses `select` has to store
    // the settings and update the other controls itself, as `onClicked_Defaults` does.
    for (QComboBox* list : {m_codec, m_profile, m_speed, m_level, m_pixelFormat, m_vc3Profile})
        connect(list, qOverload<int>(&QComboBox::activated), this, &DefaultSettingsWidget::updateSettings);
    // Connected after `updateSettings`. Qt calls slots in the order of their connection, so the
    // new codec is in the store before the other controls adapt to it.
    connect(m_codec, qOverload<int>(&QComboBox::activated), this, &DefaultSettingsWidget::onActivated_Codec);
    // Finds only widgets that already belong to the form, so it must run after all rows have been
    // added. The slider is named separately because it's neither a spin box nor a list.
    for (QWidget* control : findChildren<QWidget*>())
        if (qobject_cast<QAbstractSpinBox*>(control) || qobject_cast<QComboBox*>(control) ||
            control == m_quality)
            CommonQt::WheelFilter::install(control);
}

QVariant DefaultSettingsWidget::defaultOf(const char* setting) const {
    QVariant value, defaultValue;
    m_settings->get(setting, &value, &defaultValue);
    return defaultValue;
}

// Stores the whole form, whichever control has changed. If a stored text wasn't in its list, the
// first change of any control therefore replaces it with what the form shows.
void DefaultSettingsWidget::updateSettings() {
    using namespace Mp4Settings;
    // Gives an empty text for "Not Specified" at index 0 and for a list without a selection at
    // index -1. The flags `setSpeed` and `setProfile` use the same limit, so flag and text always
    // agree.
    const auto chosen = [](const QComboBox* list) {
        return list->currentIndex() > 0 ? list->currentText() : QString();
    };
    const std::pair<const char*, QVariant> values[] = {
        {frameRate, m_frameRate->value()},
        {codec, m_codec->currentText()},
        {quality, m_quality->value()},
        {useBitRate, m_useBitRate->isChecked()},
        {targetBitRate, m_targetBitRate->value()},
        {maximumBitRate, m_maximumBitRate->value()},
        {useGroups, m_useGroups->isChecked()},
        {setSpeed, m_speed->currentIndex() > 0},
        {setProfile, m_profile->currentIndex() > 0},
        {speed, chosen(m_speed)},
        {profile, chosen(m_profile)},
        {pixelFormat, m_pixelFormat->currentText()},
        {vc3Profile, m_vc3Profile->currentText()},
        {encoderLevel, m_level->currentText()},
    };
    for (const auto& [name, value] : values)
        m_settings->set(name, value);
}

void DefaultSettingsWidget::onActivated_Codec() {
    updateControlStates();
    updateQuickSyncStatus();
    updateNvidiaStatus();
}

void DefaultSettingsWidget::onStateChanged_BitRateSetsQuality(int) {
    // Quality can be chosen only with H.264 and H.265. With MPEG-4, the bit rate is forced, and a
    // click on its button must not replace the choice remembered for the other codecs.
    if (m_useQuality->isEnabled())
        m_choseBitRate = m_useBitRate->isChecked();
    updateControlStates();
}

void DefaultSettingsWidget::onValueChanged_Quality(int value) {
    m_qualityValue->setText(QString::number(value));
}

void DefaultSettingsWidget::onClicked_Defaults() {
    using namespace Mp4Settings;
    m_frameRate->setValue(defaultOf(frameRate).toDouble());
    m_targetBitRate->setValue(defaultOf(targetBitRate).toInt());
    m_maximumBitRate->setValue(defaultOf(maximumBitRate).toInt());
    // Only the remembered choice is reset here. The buttons follow in `updateControlStates`, which
    // also takes the default codec into account.
    m_choseBitRate = defaultOf(useBitRate).toBool();
    m_useGroups->setChecked(defaultOf(useGroups).toBool());
    select(m_codec, defaultOf(codec).toString());
    select(m_level, defaultOf(encoderLevel).toString());
    select(m_pixelFormat, defaultOf(pixelFormat).toString());
    select(m_vc3Profile, defaultOf(vc3Profile).toString());
    m_quality->setValue(defaultOf(quality).toInt());
    // The default consists of a flag and a text. The text counts only if the flag is set.
    select(m_speed, defaultOf(setSpeed).toBool() ? defaultOf(speed).toString() : notSpecified);
    select(m_profile, defaultOf(setProfile).toBool() ? defaultOf(profile).toString() : notSpecified);
    // Selecting the codec by program doesn't emit `activated`, so the dependent controls are
    // updated by hand.
    onActivated_Codec();
    // Stores the lists, whose changes emit no connected signal. Values stored in between came from
    // a form that was only partly reset; this call replaces them.
    updateSettings();
}

void DefaultSettingsWidget::updateControlStates() {
    // The first entry doesn't count as a codec. With an empty name, the group for compression is
    // disabled.
    const QString codec = m_codec->currentIndex() > 0 ? m_codec->currentText() : QString();
    const bool h26x = Mp4Settings::isH264Codec(codec) || Mp4Settings::isH265Codec(codec);
    const bool mpeg4 = codec.startsWith(mpeg4Codec);

    m_pixelFormat->setEnabled(false); // MP4 files don't offer this choice
    m_vc3Profile->setEnabled(Mp4Settings::isVc3Codec(codec));
    m_compression->setEnabled(h26x || mpeg4);
    m_useBitRate->setEnabled(h26x || mpeg4);
    for (QWidget* control :
         std::initializer_list<QWidget*>{m_useQuality, m_useGroups, m_level, m_speed, m_profile})
        control->setEnabled(h26x);
    // Suppose the user has chosen quality with H.264 and switches to MPEG-4. This becomes true,
    // and the bit rate is selected and stored. `m_choseBitRate` is still false, so switching back
    // to H.264 selects quality again.
    const bool byBitRate = mpeg4 || m_choseBitRate;
    if (byBitRate != m_useBitRate->isChecked()) {
        (byBitRate ? m_useBitRate : m_useQuality)->setChecked(true);
        // Needed for the call from the constructor, when the buttons aren't connected yet. Later,
        // the buttons' own signals have already stored the change, and storing it again does no
        // harm. `updateSettings` doesn't call this method, so there is no endless loop.
        updateSettings();
    }
    // These controls lie inside `m_compression`. If that group is disabled, they stay disabled
    // whatever is set here.
    m_targetBitRate->setEnabled(byBitRate);
    m_maximumBitRate->setEnabled(byBitRate);
    m_qualityRow->setEnabled(h26x && !byBitRate);
}

void DefaultSettingsWidget::updateQuickSyncStatus() {
    const bool isNeeded = Mp4Settings::isQuickSyncCodec(m_codec->currentText());
    m_quickSync.row->setVisible(isNeeded);
    // Text in the label shows that the status has been determined before. It doesn't depend on
    // which Quick Sync codec is selected, so once is enough.
    if (!isNeeded || !m_quickSync.text->text().isEmpty())
        return;
    m_quickSync.icon->setPixmap(QIcon(Mp4::quickSyncStatusIcon()).pixmap(16));
    m_quickSync.text->setText(Mp4::quickSyncStatusText(m_serverHosted));
}

void DefaultSettingsWidget::updateNvidiaStatus() {
    const QString codec = m_codec->currentText();
    const bool isNeeded = Mp4Settings::isNvidiaCodec(codec);
    m_nvidia.row->setVisible(isNeeded);
    if (!isNeeded)
        return;
    // The icon is set only the first time. This check must come before the text is set, because
    // the empty label is what marks the first time.
    if (m_nvidia.text->text().isEmpty())
        m_nvidia.icon->setPixmap(QIcon(Mp4::nvencStatusIcon(false)).pixmap(16));
    // Set on every call, unlike the text for Quick Sync, because it differs between H.264 and
    // H.265.
    m_nvidia.text->setText(Mp4::nvencStatusText(Mp4Settings::isH265Codec(codec)));
}

} // namespace Lumetra
