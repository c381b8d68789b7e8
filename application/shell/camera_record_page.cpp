/*
 * Lets the user choose and configure a compression filter, and creates it when the wizard leaves
 * the page. configure() opens a temporary filter for its dialog and keeps only the configuration.
 * validatePage() then opens the final filter with that configuration. Both run in attempt(), so an
 * exception becomes a message, and in validatePage() also a false result that keeps the wizard on
 * the page.
 */
#include "application/shell/camera_record_page.h"

#include "application/engine/application.h"
#include "application/engine/hosting/compression_filter.h"
#include "application/engine/questions.h"
#include "application/widgets/frame_skip_edit.h"
#include "common/system/raise.h"

#include <QComboBox>
#include <QCoreApplication>
#include <QFormLayout>
#include <QPushButton>

namespace Ostrel {

namespace {

/// Runs `action`. If it throws, shows the error to the user and returns false.
bool attempt(const std::function<void()>& action) {
    try {
        action();
        return true;
    } catch (...) {
        Questions::instance().complain(QCoreApplication::applicationName(),
                                       QString::fromStdString(Common::currentExceptionText()));
        return false;
    }
}

} // namespace

CameraRecordPage::CameraRecordPage(std::function<QString()> wantedFilter)
    : m_wantedFilter(std::move(wantedFilter)), m_filters(new QComboBox), m_frameSkip(new FrameSkipEdit) {
    setTitle("Record");
    setSubTitle("Choose how to modify recorded data for this camera");
    m_filters->setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Preferred);
    m_filters->setToolTip("Compression filter");
    auto* configureButton = new QPushButton("Configure");
    configureButton->setToolTip("Configure the filter settings");
    configureButton->setSizePolicy(QSizePolicy::Fixed, QSizePolicy::Fixed);
    connect(configureButton, &QPushButton::clicked, this, &CameraRecordPage::configure);
    connect(m_filters, QOverload<int>::of(&QComboBox::currentIndexChanged), this, [this, configureButton] {
        // A configuration can only be used for the filter that it was made with.
        m_config.reset();
        // "No compression" has no module, so there is nothing to configure. The first entry that
        // initializePage() adds changes the index from -1 to 0, so this also sets the button's
        // initial state.
        configureButton->setEnabled(!m_filters->currentData().toString().isEmpty());
    });

    auto* form = new QFormLayout(this);
    form->addRow("Compression", m_filters);
    form->addRow("", configureButton);
    form->addRow("Frame skip", m_frameSkip);
}

CameraRecordPage::~CameraRecordPage() = default;

int CameraRecordPage::frameSkip() const {
    // A text that isn't a number gives 0.
    return m_frameSkip->text().toInt();
}

void CameraRecordPage::initializePage() {
    // Rebuilding the list changes the index, which also discards the configuration from an earlier
    // visit.
    m_filters->clear();
    m_filters->addItem("No compression");
    for (const auto& [module, label] : theApplication->modules(Application::CompressionFilter))
        m_filters->addItem(label, module);
    const QString wanted = m_wantedFilter();
    // findData() returns -1 for a filter that isn't in the list, and max() turns this into 0, "No
    // compression".
    m_filters->setCurrentIndex(wanted.isEmpty() ? 0 : std::max(0, m_filters->findData(wanted)));
    m_frameSkip->setText("0");
}

std::unique_ptr<::CompressionFilter> CameraRecordPage::openFilter() const {
    const QString module = m_filters->currentData().toString();
    if (module.isEmpty())
        return nullptr;
    return std::make_unique<::CompressionFilter>(0, module, m_config ? m_config->getData() : nullptr);
}

void CameraRecordPage::configure() {
    attempt([this] {
        const auto filter = openFilter();
        // If the dialog returns 0, the previous configuration stays.
        if (filter && filter->showDialog(this) != 0)
            m_config = filter->config();
    });
}

bool CameraRecordPage::validatePage() {
    // If openFilter() throws, the assignment doesn't take place, and m_filter keeps its old value.
    return attempt([this] { m_filter = openFilter(); });
}

} // namespace Ostrel
