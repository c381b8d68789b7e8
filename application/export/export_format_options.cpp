/*
 * Lets the user choose the export format and how its files are split and named. The filter of the
 * selected format drives the controls: its capabilities and settings decide what is enabled. When
 * another format is selected, a new filter is opened, the controls are updated and then the
 * signals are emitted. If each frame gets its own file, the frame number or the timestamp is kept
 * in the names, so that they differ.
 */
#include "application/export/export_format_options.h"

#include "application/engine/hosting/export_filter_manager.h"
#include "application/engine/status_messages.h"

#include <boost/make_shared.hpp>

#include <QCheckBox>
#include <QComboBox>
#include <QLabel>
#include <QPushButton>
#include <QSignalBlocker>
#include <QVBoxLayout>

namespace Ostrel {

using FileNameTimestamp = ExportSettings::FileNameTimestamp;

ExportFormatOptions::ExportFormatOptions(const Application::ExportSettings& settings)
    : QGroupBox("Format and Options"),
      m_formats(new QComboBox),
      m_configure(new QPushButton("Configure...")),
      m_showConfiguration(new QCheckBox("Show Configuration Dialog on Export")),
      m_oneFramePerFile(new QCheckBox("One Frame Per File")),
      m_frameNumber(new QCheckBox("Frame Number")),
      m_timestamp(new QComboBox) {
    setToolTip("Choose an export format and set options");
    m_formats->setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Preferred);
    m_configure->setToolTip("Change the settings of the format");
    m_showConfiguration->setToolTip("Show the format configuration dialog\nbefore the start of export");
    m_oneFramePerFile->setToolTip("Export each frame to a separate file");
    m_frameNumber->setToolTip("Append the frame number to each exported frame");
    m_timestamp->setToolTip(
        "Append the frame timestamp to each exported frame using one of the following formats\n"
        "  None: Do not append the timestamp\n"
        "  Automatic: Use the application 'Format' setting found in the 'Time Display' settings\n"
        "  Raw: A 64-bit raw base 10 number\n"
        "  Ms Since Start of Day: Milliseconds from the start of the day");
    m_timestamp->addItem("None", FileNameTimestamp::None);
    m_timestamp->addItem("Automatic", FileNameTimestamp::Automatic);
    m_timestamp->addItem("Raw", FileNameTimestamp::Raw);
    m_timestamp->addItem("Ms Since Start of Day", FileNameTimestamp::MillisecondsSinceStartOfDay);

    // Puts the saved format into the list so that refreshFormats(), which keeps the current text,
    // selects it and opens its filter. The apply() call below can't do this, because the handler
    // that opens a filter on a new selection isn't connected yet.
    m_formats->addItem(settings.Format);
    refreshFormats();
    apply(settings);

    auto* formatRow = new QHBoxLayout;
    formatRow->addWidget(m_formats);
    formatRow->addWidget(m_configure);
    auto* nameRow = new QHBoxLayout;
    nameRow->addWidget(m_frameNumber);
    nameRow->addSpacing(5);
    nameRow->addWidget(new QLabel("Timestamp"));
    nameRow->addWidget(m_timestamp);
    nameRow->addStretch();
    auto* layout = new QVBoxLayout(this);
    layout->addLayout(formatRow);
    layout->addWidget(m_showConfiguration);
    layout->addWidget(m_oneFramePerFile);
    layout->addLayout(nameRow);

    // This signal also follows changes made by code, so a later apply() with another format opens
    // that format's filter here too. Only this group's own signals are blocked then.
    connect(m_formats, qOverload<int>(&QComboBox::currentIndexChanged), this, [this] {
        reopenFormat();
        emit sigFormatChanged();
        emit sigChanged();
    });
    connect(m_configure, &QPushButton::clicked, this, &ExportFormatOptions::configure);
    connect(m_showConfiguration, &QCheckBox::toggled, this, &ExportFormatOptions::sigChanged);
    // Uses clicked() and not toggled(), because updateControls() also sets this box. Only the
    // user's own clicks may change the choice remembered for the format.
    connect(m_oneFramePerFile, &QCheckBox::clicked, this, [this](bool isChecked) {
        m_splitsFrames[format()] = isChecked;
        ensureDifferentNames();
        updateControls();
        emit sigChanged();
    });
    // Turning off the number while the timestamp is "None" selects "Automatic", so the names still
    // contain one of the two. The handler below does the reverse when the user selects "None".
    connect(m_frameNumber, &QCheckBox::toggled, this, [this](bool isChecked) {
        if (!isChecked && m_timestamp->currentData() == FileNameTimestamp::None)
            m_timestamp->setCurrentIndex(m_timestamp->findData(FileNameTimestamp::Automatic));
        emit sigChanged();
    });
    connect(m_timestamp, qOverload<int>(&QComboBox::activated), this, [this] {
        if (m_timestamp->currentData() == FileNameTimestamp::None)
            m_frameNumber->setChecked(true);
        emit sigChanged();
    });
}

void ExportFormatOptions::apply(const Application::ExportSettings& settings) {
    // Don't emit signals, because these settings are already saved.
    const QSignalBlocker blocker(this);
    // Must come before the format is selected, because selecting it can run updateControls(),
    // which reads this map to set the box.
    m_splitsFrames[settings.Format] = settings.OneFramePerFile;
    // A saved format that is no longer in the list gives -1 from findText(), which becomes 0, the
    // first format. An unknown timestamp setting likewise becomes "None".
    m_formats->setCurrentIndex(qMax(0, m_formats->findText(settings.Format)));
    m_timestamp->setCurrentIndex(qMax(0, m_timestamp->findData(settings.AddTimestamp)));
    m_frameNumber->setChecked(settings.AddFrameNumber);
    m_showConfiguration->setChecked(settings.ShowFormatConfig);
    updateControls();
    // Comes last because it looks at the box for one frame per file, which updateControls() has
    // just set, and may override the saved frame number setting.
    ensureDifferentNames();
}

void ExportFormatOptions::refreshFormats() {
    // Read before the list is cleared, because clearing it also loses the selected text.
    const QString format = m_formats->currentText();
    {
        // Without this, clearing and refilling the list would open filters for selections that
        // exist only for a moment.
        const QSignalBlocker blocker(m_formats);
        m_formats->clear();
        m_formats->addItems(theApplication->exportFilterManager()->labels());
        m_formats->setCurrentIndex(qMax(0, m_formats->findText(format)));
    }
    // A filter that still matches the selection is kept, along with any settings made in it.
    if (!m_filter || m_filter->label() != this->format())
        reopenFormat();
}

QString ExportFormatOptions::format() const {
    return m_formats->currentText();
}

void ExportFormatOptions::reopenFormat() {
    // Reset first, so that a format that fails to open leaves no filter, rather than the one of
    // the previous format.
    m_filter.reset();
    if (!format().isEmpty()) {
        try {
            const QString module = theApplication->exportFilterManager()->modulePath(format());
            m_filter = boost::make_shared<ExportFilterWrapper>(format(), module, theApplication.get(),
                                                               Operation::Export);
        } catch (...) {
            showMessage(Common::Log::Error, "Invalid export format. " + Common::currentExceptionText());
        }
    }
    // The order matters: updateControls() may check the box for one frame per file, and
    // ensureDifferentNames() then has to see it.
    updateControls();
    ensureDifferentNames();
}

void ExportFormatOptions::addTo(ExportSettings& request) const {
    request.format = format();
    request.filter = m_filter;
    request.oneFramePerFile = m_oneFramePerFile->isChecked();
    request.addFrameNumber = m_frameNumber->isChecked();
    request.fileNameTimestamp = FileNameTimestamp(m_timestamp->currentData().toInt());
}

void ExportFormatOptions::addTo(Application::ExportSettings& settings) const {
    settings.Format = format();
    settings.OneFramePerFile = m_oneFramePerFile->isChecked();
    settings.AddFrameNumber = m_frameNumber->isChecked();
    settings.AddTimestamp = m_timestamp->currentData().toInt();
    settings.ShowFormatConfig = m_showConfiguration->isChecked();
}

// Also returns true when there is no filter, because updateControls() has then unchecked the box.
// A true result therefore doesn't mean that the format can be used.
bool ExportFormatOptions::confirmSettings() {
    return !m_showConfiguration->isChecked() || configure();
}

bool ExportFormatOptions::configure() {
    const bool isAccepted = m_filter && m_filter->configure(window());
    if (isAccepted)
        emit sigFormatChanged();
    return isAccepted;
}

/// Makes sure that the file names differ: if each frame has its own file, the name must contain the frame's
/// number or time.
void ExportFormatOptions::ensureDifferentNames() {
    if (m_oneFramePerFile->isChecked() && m_timestamp->currentData() == FileNameTimestamp::None)
        m_frameNumber->setChecked(true);
}

void ExportFormatOptions::setIdle(bool idle) {
    m_isIdle = idle;
    updateControls();
}

void ExportFormatOptions::updateControls() {
    m_formats->setEnabled(m_isIdle);

    const bool hasSettings =
        m_filter && (m_filter->hasSettingsDialog() || !m_filter->settingNames().isEmpty());
    // A running operation uses these settings.
    m_configure->setEnabled(hasSettings && m_isIdle);
    m_showConfiguration->setEnabled(hasSettings);
    // Keeps confirmSettings() from calling configure(), which returns false without a filter and
    // would look as if the user had cancelled.
    if (!hasSettings)
        m_showConfiguration->setChecked(false);

    const int capabilities = m_filter ? m_filter->capabilities() : 0;
    const bool joinsFrames = capabilities & Lumetra::ExportFilter::MultipleFramesPerFile;
    const bool splitsFrames = capabilities & Lumetra::ExportFilter::SingleFramePerFile;
    // The user has a choice only if the format supports both ways. Then the box shows the choice
    // remembered for this format, or unchecked if there is none. A format that only writes single
    // frames shows a checked, disabled box; one that only joins frames shows an unchecked,
    // disabled box, as does a missing filter.
    m_oneFramePerFile->setEnabled(joinsFrames && splitsFrames);
    m_oneFramePerFile->setChecked(joinsFrames && splitsFrames ? m_splitsFrames.value(format())
                                                              : m_filter && !joinsFrames);
    // The number and the timestamp can only be edited when each frame has its own file.
    const bool hasNames = m_oneFramePerFile->isChecked() && m_isIdle;
    m_frameNumber->setEnabled(hasNames);
    m_timestamp->setEnabled(hasNames);
}

} // namespace Ostrel
